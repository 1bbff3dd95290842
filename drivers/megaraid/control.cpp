// The device file through which management programs send commands to the firmware.

#include "drivers/kern/time.h"
#include "drivers/megaraid/megaraid.h"

namespace megaraid {
namespace {

enum RequestCode : uint8_t { COMMAND = 0x80, COMMAND_WITH_LENGTH = 0x81, QUERY = 0x82 };
constexpr uint16_t NUMBER_MASK = 0x6D00;
constexpr uint32_t DRIVER_VERSION = 0x02000000;

/// A program's request. All addresses are the program's.
struct [[gnu::packed]] mega_user_ioctl {
  uint32_t input_length, output_length;
  uint8_t code, query;
  uint16_t adapter;
  uint32_t buffer, reserved, data_length;
  mega_command command;
  mega_pthru_record record;
  uint32_t data, reserved_2;
};
static_assert(sizeof(mega_user_ioctl) == 110 && offsetof(mega_user_ioctl, command) == 24 &&
              offsetof(mega_user_ioctl, data) == 102);
constexpr uint32_t STATUS_OFFSET = offsetof(mega_user_ioctl, command.status);
constexpr uint32_t ADDRESS_OFFSET = offsetof(mega_user_ioctl, command.head.address);

/// Null when there is no such controller.
mega_adapter* find_adapter(const mega_user_ioctl& request) {
  const kern::LockedIrq locked(tables_lock);
  const int index = request.adapter ^ NUMBER_MASK;
  return index < hba_count ? hba_soft_state[index] : nullptr;
}

bool describe_adapter(const mega_user_ioctl& request, mega_controller_info* out) {
  const kern::LockedIrq locked(tables_lock);
  const int index = request.adapter ^ NUMBER_MASK;
  if (index >= hba_count) return false;
  *out = mcontroller[index];
  return true;
}

int answer_query(const mega_user_ioctl& request) {
  const auto put = [&](const void* bytes, size_t size, int result) {
    return kern::copy_to_user(request.data, bytes, size) ? result : -EFAULT;
  };
  switch (request.query) {
    case 'e':
      return put(&DRIVER_VERSION, sizeof DRIVER_VERSION, 0);
    case 'm':
      return put(&hba_count, sizeof hba_count, hba_count);
    case 'g': {
      mega_controller_info info;
      return describe_adapter(request, &info) ? put(&info, sizeof info, 0) : -ENODEV;
    }
    default:
      return -EINVAL;
  }
}

/// Writes a command's status into the request, and into the program's own record.
int mega_n_to_m(uint32_t argument, const mega_command& command) {
  const uint8_t status = command.status;
  if (!kern::copy_to_user(argument + STATUS_OFFSET, &status, 1)) return -EFAULT;
  if (command.head.command != PASSTHROUGH) return 0;
  uint32_t record;
  if (!kern::copy_from_user(&record, argument + ADDRESS_OFFSET, sizeof record) ||
      !kern::copy_to_user(record + offsetof(mega_pthru_record, status), &status, 1))
    return -EFAULT;
  return 0;
}

int delete_drive(mega_adapter& adapter, uint32_t argument, const MailboxHead& head) {
  const int drive = head.sectors >> 8;
  if (!adapter.can_delete_drives) {
    kern::log("<4>megaraid: logdrv ");
    kern::log("delete on non-supporting F/W.\n");
    return -EINVAL;
  }
  const auto wait_until = [](auto condition) {
    for (uint32_t waited = 0; !condition(); waited += 1000) {
      if (waited >= LONGEST_COMMAND) return false;
      kern::sleep_milliseconds(1000);
    }
    return true;
  };
  // One deletion at a time, and nothing else beside it.
  if (!wait_until([&] { return !adapter.quiescent.exchange(true); })) return -EBUSY;
  mega_command command{make_head(MANAGE, DELETE_DRIVE, static_cast<uint8_t>(drive)), 0, 0, 0};
  const int status = wait_until([&] { return adapter.pend_cmds == 0; })
                         ? mega_internal_command(adapter, command, nullptr)
                         : -EBUSY;
  if (status != 0) kern::log("<4>megaraid: Delete LD-%d failed.", drive);
  if (status == -EBUSY) {  // the firmware knows nothing of it, and will not end it
    const kern::LockedIrq locked(adapter.lock);
    adapter.quiescent = false;
    run_pending(adapter);
  }
  return status != 0 ? status : mega_n_to_m(argument, command);
}

/// Whether the command moves sectors of a drive, whose number alone says how much that is.
bool moves_sectors(const MailboxHead& head) {
  return head.command == READ_DRIVE || head.command == WRITE_DRIVE ||
         head.command == READ_DRIVE_64 || head.command == WRITE_DRIVE_64;
}

/// Sends a command with a buffer of its own in the place of the program's.
int send_command(mega_adapter& adapter, uint32_t argument, const mega_user_ioctl& request,
                 uint32_t length) {
  mega_command command = request.command;
  if (moves_sectors(command.head) && command.head.sectors * SECTOR > length) return -EINVAL;
  const uint32_t data = command.head.address;
  const bool reads = length > 0 && request.output_length > 0,
             writes = length > 0 && request.input_length > 0;
  // The firmware answers other commands with as much as it has to say.
  DmaArea area(adapter, length > CONFIGURATION_SIZE ? length : CONFIGURATION_SIZE);
  if (!area.memory()) return -ENOMEM;
  command.head.segments = 0;  // the data is in one piece
  if (writes && !kern::copy_from_user(area.memory(), data, length)) return -EFAULT;
  if (const int error = mega_internal_command(adapter, command, &area); error < 0) return error;
  if (const int error = mega_n_to_m(argument, command); error != 0) return error;
  return reads && !kern::copy_to_user(data, area.memory(), length) ? -EFAULT : 0;
}

/// The same for a SCSI command, whose record has the address of the data.
int pass_through(mega_adapter& adapter, uint32_t argument, const mega_user_ioctl& request) {
  const uint32_t user_record = request.command.head.address;
  mega_pthru_record record;
  if (!kern::copy_from_user(&record, user_record, sizeof record)) return -EFAULT;
  if (record.cdb_length > sizeof record.cdb || record.sense_length > sizeof record.sense)
    return -EINVAL;
  const uint32_t data = record.address, length = record.length;
  const bool reads = length > 0 && request.output_length > 0,
             writes = length > 0 && request.input_length > 0;
  DmaArea area(adapter, sizeof record + size_t{length});
  if (!area.memory()) return -ENOMEM;
  uint8_t* const buffer = area.memory() + sizeof record;
  record.segments = 0;  // the data is in one piece
  record.address = area.address() + sizeof record;
  auto& sent = *reinterpret_cast<mega_pthru_record*>(area.memory());
  sent = record;
  if (writes && !kern::copy_from_user(buffer, data, length)) return -EFAULT;
  mega_command command = request.command;
  if (const int error = mega_internal_command(adapter, command, &area); error < 0) return error;
  if (const int error = mega_n_to_m(argument, command); error != 0) return error;
  if (reads && !kern::copy_to_user(data, buffer, length)) return -EFAULT;
  const uint32_t sense = user_record + offsetof(mega_pthru_record, sense);
  return kern::copy_to_user(sense, sent.sense, SENSE_LENGTH) ? 0 : -EFAULT;
}

bool begins_with(const char* text, const char* beginning, int length) {
  for (int i = 0; i < length; ++i) {
    if (text[i] != beginning[i]) return false;
  }
  return true;
}

int megadev_ioctl(unsigned command, uint32_t argument) {
  if ((command >> 8 & 0xFF) != 'm' && command != 0xE0) return -EINVAL;
  char signature[7];
  if (!kern::copy_from_user(signature, argument, sizeof signature)) return -EFAULT;
  if (begins_with(signature, "MEGANIT", sizeof signature)) return -EINVAL;
  mega_user_ioctl request;
  if (!kern::copy_from_user(&request, argument, sizeof request)) return -EFAULT;

  uint32_t length = 0;
  switch (request.code) {
    case QUERY:
      return answer_query(request);
    case COMMAND_WITH_LENGTH:
      length = request.data_length;
      break;
    case COMMAND:
      length = request.input_length > request.output_length ? request.input_length
                                                            : request.output_length;
      break;
    default:
      return -EINVAL;
  }
  mega_adapter* const adapter = find_adapter(request);
  if (!adapter) return -ENODEV;
  const MailboxHead& head = request.command.head;
  switch (head.command) {
    case PASSTHROUGH:
      return pass_through(*adapter, argument, request);
    case PASSTHROUGH_64:
    case EXTENDED_PASSTHROUGH:
      kern::log("<4>megaraid: rejected passthru.\n");
      return -EINVAL;
    case MANAGE:
      if ((head.sectors & 0xFF) == DELETE_DRIVE) return delete_drive(*adapter, argument, head);
      break;
  }
  return send_command(*adapter, argument, request, length);
}

int megadev_open() { return kern::caller_is_administrator() ? 0 : -EACCES; }

}  // namespace

const kern::CharacterDevice megadev_fops = {.open = megadev_open, .control = megadev_ioctl};

}  // namespace megaraid
