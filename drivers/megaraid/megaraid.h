// MegaRAID controllers of the older kind. Their firmware takes commands through one mailbox in our
// memory and shows RAID (logical) drives, and on its SCSI channels physical devices.
#pragma once

#include <atomic>

#include "drivers/kern/device.h"
#include "drivers/kern/files.h"
#include "drivers/kern/list.h"
#include "drivers/kern/lock.h"
#include "drivers/kern/memory.h"
#include "drivers/kern/module.h"
#include "drivers/kern/scsi.h"

namespace megaraid {

using kern::ScsiCommand;

constexpr int MAX_CONTROLLERS = 32, MAX_COMMANDS = 126, MAX_SEGMENTS = 64;
constexpr uint32_t SECTOR = 512, INQUIRY_SIZE = 1024, BUFFER_SIZE = 2048;
/// How long the firmware may take for what concerns disks or a full cache.
constexpr uint32_t LONGEST_COMMAND = 300'000;  // milliseconds

enum Opcode : uint8_t {
  READ_DRIVE = 0x01,
  WRITE_DRIVE = 0x02,
  PASSTHROUGH = 0x03,
  EXTENDED_PASSTHROUGH = 0xE3,
  PASSTHROUGH_64 = 0xC3,
  ADAPTER_INQUIRY = 0x04,
  READ_CONFIGURATION_OLD = 0x07,
  FLUSH_ADAPTER = 0x0A,
  BIOS_PRIVATE_DATA = 0x40,
  BIOS_STATE = 0x62,
  READ_CONFIGURATION = 0x67,
  CLUSTER = 0x6E,
  CLUSTER_ID = 0x7D,
  FIRMWARE = 0xA1,
  MANAGE = 0xA4,
  READ_DRIVE_64 = 0xA7,
  WRITE_DRIVE_64 = 0xA8,
  CHANNEL_CLASS = 0xA9,
  FLUSH_SYSTEM = 0xFE
};
enum FirmwareCode : uint8_t { CONFIGURATION = 0x04, PRODUCT_INFO = 0x0E, ENQUIRY_3 = 0x0F };
constexpr uint8_t ENQUIRY_3_FULL = 0x02;
enum ManageCode : uint8_t {
  MOST_SEGMENTS = 0x01,
  SUPPORTS_LONG_CDB = 0x16,
  DELETE_DRIVE = 0x1C,
  SUPPORTS_DELETION = 0x2A
};
enum ClusterCode : uint8_t { RESERVE = 1, RELEASE = 2, RESET_RESERVATIONS = 3, RESERVATIONS = 4 };

/// What a command puts into the mailbox. In commands without sectors, the count's first byte is a
/// sub-code, and the second a further one.
struct [[gnu::packed]] MailboxHead {
  uint8_t command, id;
  uint16_t sectors;
  uint32_t block, address;
  uint8_t drive, segments, reserved;
};

/// The mailbox itself. The firmware writes to all that follows the head.
struct [[gnu::packed]] Mailbox {
  MailboxHead head;
  uint8_t busy, count, status, completed[46], poll, acknowledged;
};
static_assert(sizeof(MailboxHead) == 15 && sizeof(Mailbox) == 66);

/// A command that the driver itself, or a management program, sends.
struct [[gnu::packed]] mega_command {
  MailboxHead head;
  uint8_t busy, count, status;
};
static_assert(sizeof(mega_command) == 18);

/// A head with its sub-codes.
constexpr MailboxHead make_head(uint8_t command, uint8_t code = 0, uint8_t further_code = 0) {
  return {.command = command,
          .id = 0,
          .sectors = static_cast<uint16_t>(code | further_code << 8),
          .block = 0,
          .address = 0,
          .drive = 0,
          .segments = 0,
          .reserved = 0};
}

/// A SCSI command that the firmware passes on.
struct [[gnu::packed]] mega_pthru_record {
  uint8_t flags, drive, channel, target, tag, action;
  uint8_t cdb[10], cdb_length, sense_length, sense[32], segments, status;
  uint32_t address, length;
};
struct [[gnu::packed]] mega_ext_pthru_record {
  uint8_t flags, drive, channel, target, tag, action, cdb_length, reserved;
  uint8_t cdb[16], segments, status, sense_length, sense[32], reserved_2;
  uint32_t address, length;
};
static_assert(sizeof(mega_pthru_record) == 60 && sizeof(mega_ext_pthru_record) == 68);
constexpr uint8_t LONG_TIME_OUT = 2, AUTOMATIC_SENSE = 0x08, LOGICAL = 0x80;  // `flags`
constexpr uint8_t SENSE_LENGTH = 14;

struct SegmentEntry {
  uint32_t address, length;
};
/// The firmware could also want longer ones.
constexpr uint32_t SEGMENT_ROOM = 12;

enum BlockState : int {
  FREE = 0,
  ACTIVE = 1,
  PENDING = 2,
  ISSUED = 4,
  ABORT_REQUESTED = 8,
  RESET_REQUESTED = 0x10
};

/// A command on its way.
struct mega_scb {
  int index;  ///< its id for the firmware
  int state;
  kern::Link link;
  MailboxHead head;
  ScsiCommand* command;
  bool is_mapped;
  uint32_t buffer_address;  ///< of a single buffer, once it is mapped
  bool is_list;
  SegmentEntry* list;
  uint32_t list_address;
  mega_pthru_record* record;
  uint32_t record_address;
  mega_ext_pthru_record* long_record;
  uint32_t long_record_address;
};
constexpr int INTERNAL_ID = 0x7F, BLOCKING_ID = 0xFE;

/// The CDB byte of commands that carry a ready block.
constexpr uint8_t INTERNAL_COMMAND = 0xE1;

struct [[gnu::packed]] ProductInfo {
  uint32_t size, signature;
  char firmware_version[16], bios_version[16], product_name[80];
  uint8_t max_commands, channels, fibre_loops, memory_type;
  uint32_t signature_2;
  uint16_t dram_size, subsystem_device, subsystem_vendor;
  uint8_t counters, reserved[1024 - 135];
};
static_assert(sizeof(ProductInfo) == 1024 && offsetof(ProductInfo, max_commands) == 120);

/// Where the two kinds of firmware have the same things in their inquiry data.
struct InquiryLayout {
  int rebuild_rate, battery, drives, drive_states, device_states;
};
constexpr InquiryLayout LAYOUT_40LD = {132, 136, 137, 353, 393}, LAYOUT_8LD = {1, 22, 24, 68, 76};
/// The longest of the configurations that the firmware answers with.
constexpr uint32_t CONFIGURATION_SIZE = 23964;

/// Memory for the controller and its driver.
struct DmaMemory {
  uint8_t* memory;
  uint32_t address;
  size_t size;
};

/// A controller, in the private data of its host.
struct mega_adapter {
  kern::ScsiHost* host;
  kern::PciDevice* device;
  int own_id;
  bool is_memory_mapped;
  bool has_40_drives;  ///< or 8
  bool can_64_bit;
  uint32_t scanned_channels;  ///< whose scan was announced
  uintptr_t base;             ///< device memory, or the first port

  Mailbox* mailbox;  ///< null until it is there
  uint32_t mailbox_address;
  void* mailbox_block;
  uint32_t mailbox_block_address;
  uint8_t* buffer;  ///< for blocking commands; later answers of theirs do no harm
  uint32_t buffer_address;
  bool is_silent;  ///< a blocking command got no answer: no other is sent

  mega_scb* blocks;
  int command_limit;
  int segment_limit;
  ProductInfo product;
  int logical_drives;
  char firmware_version[7], bios_version[7];

  bool has_long_cdb, has_cluster, can_delete_drives;
  bool boots_logical, boots_physical;
  int boot_drive, boot_channel, boot_target;
  bool is_logical_channel[9];
  uint32_t channel_class;  ///< a bit for each channel: 1 RAID, 0 SCSI
  bool reads_drive_map;    ///< a drive was deleted: numbers are those of a map now

  /// Guards the lists, the blocks' states and the mailbox. It is taken inside the host's lock.
  kern::SpinLock lock;
  kern::List<mega_scb, &mega_scb::link> free_list, pending_list;
  ScsiCommand *first_completed, *last_completed;
  bool has_missed_report;       ///< the last one that was announced never came
  std::atomic<int> pend_cmds;   ///< with the firmware
  std::atomic<bool> quiescent;  ///< a drive is being deleted: nothing else is posted

  // The driver's own commands, one at a time.
  kern::Mutex int_mtx;
  mega_scb int_scb;
  ScsiCommand int_command;
  kern::ScsiDevice int_device;
  kern::Completion int_completion;
  bool int_is_lost;           ///< the firmware has one that nobody waits for any more
  DmaMemory int_lost_memory;  ///< where its answer may still go

  kern::ProcEntry* proc_folder;
  uint32_t reports;  ///< a bit for each file that is in it
};

inline mega_adapter& adapter_of(const kern::ScsiHost* host) {
  return *static_cast<mega_adapter*>(host->private_data);
}

/// The number of logical drives that there can be.
inline int most_drives(const mega_adapter& adapter) { return adapter.has_40_drives ? 40 : 8; }

/// Names a physical device in a record that is passed on to it.
template <typename Record>
void set_device(const mega_adapter& adapter, Record& record, unsigned channel, unsigned target) {
  record.channel = static_cast<uint8_t>(adapter.has_40_drives ? 0 : channel);
  record.target = static_cast<uint8_t>(adapter.has_40_drives ? channel * 16 + target : target);
}

/// What management programs learn of a controller.
struct [[gnu::packed]] mega_controller_info {
  uint64_t base;
  uint8_t irq, drives, bus, padding;
  uint16_t device;
  uint8_t function, padding_2;
  uint16_t pci_id, vendor;
  uint8_t slot, padding_3[3];
  uint32_t unique_id;
};
static_assert(sizeof(mega_controller_info) == 28 &&
              offsetof(mega_controller_info, unique_id) == 24);

extern mega_adapter* hba_soft_state[MAX_CONTROLLERS];
extern mega_controller_info mcontroller[MAX_CONTROLLERS];
extern int hba_count;
extern kern::SpinLock tables_lock;  ///< guards these three while controllers go
extern kern::ProcEntry* mega_proc_dir_entry;
extern kern::HostTemplate megaraid_template;
extern unsigned max_cmd_per_lun;
extern uint16_t max_sectors_per_io, max_mbox_busy_wait;

// adapter.cpp

/// Takes a command while nothing else runs, and waits for it, at most for so many milliseconds. The
/// firmware's status, 0 for success; -1 when it doesn't answer.
int issue_scb_block(mega_adapter& adapter, const MailboxHead& head, uint32_t most = 60'000);
/// Posts the mailbox, whose head is ready.
void ring_doorbell(mega_adapter& adapter);

// commands.cpp

int megaraid_queue(ScsiCommand* command, void (*done)(ScsiCommand*));
int megaraid_abort(ScsiCommand* command);
int megaraid_reset(ScsiCommand* command);
bool megaraid_isr(int irq, void* adapter);
/// Posts what waits. With the adapter's lock.
void run_pending(mega_adapter& adapter);
/// Gives back the memory of commands that the firmware has never ended, at the adapter's end.
void forget_commands(mega_adapter& adapter);

/// Memory that the controller can reach, whatever the device's own mask says.
class DmaArea {
 public:
  DmaArea(const mega_adapter& adapter, size_t size);
  ~DmaArea();
  DmaArea(const DmaArea&) = delete;
  DmaArea& operator=(const DmaArea&) = delete;

  /// Null when there is none.
  uint8_t* memory() const { return own_.memory; }
  uint32_t address() const { return own_.address; }
  /// Somebody else gives it back.
  DmaMemory release();

 private:
  kern::PciDevice device_;
  DmaMemory own_;
};

/// Sends a command of the driver and sleeps until it is done. All that the firmware reads and
/// writes for it is in `area` (may be null), from the beginning on; with PASSTHROUGH that is the
/// record. The firmware's status, which also stands in the command then. -EBUSY: it still has an
/// earlier one, and never got this. -EIO: it doesn't answer, and keeps the area.
int mega_internal_command(mega_adapter& adapter, mega_command& command, DmaArea* area);
/// The inquiry data, INQUIRY_SIZE bytes.
bool mega_adapinq(mega_adapter& adapter, DmaArea& area);

// reports.cpp and control.cpp

void make_reports(mega_adapter& adapter);
void remove_reports(mega_adapter& adapter);
const char* megaraid_info(kern::ScsiHost* host);
int megaraid_biosparam(kern::ScsiDevice* device, kern::BlockDevice* disk, uint32_t sectors,
                       kern::DiskGeometry* out);
extern const kern::CharacterDevice megadev_fops;

}  // namespace megaraid
