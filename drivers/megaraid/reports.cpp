// What /proc says of a controller.

#include "drivers/megaraid/megaraid.h"

namespace megaraid {
namespace {

using kern::TextBuffer;
using Report = void (*)(mega_adapter& adapter, TextBuffer& page);

constexpr size_t ENTRY_SIZE = 240;  ///< what one of the usual size needs

const InquiryLayout& layout_of(const mega_adapter& adapter) {
  return adapter.has_40_drives ? LAYOUT_40LD : LAYOUT_8LD;
}

/// Hands the controller's inquiry data to a report, or says why there is none.
template <typename Function>
void with_inquiry(mega_adapter& adapter, TextBuffer& page, Function report) {
  DmaArea inquiry(adapter, INQUIRY_SIZE);
  if (!inquiry.memory()) return;
  if (mega_adapinq(adapter, inquiry)) {
    report(inquiry.memory());
  } else {
    page.add("Adapter inquiry failed.\n");
    kern::log("<4>megaraid: inquiry failed.\n");
  }
}

void proc_read_config(mega_adapter& adapter, TextBuffer& page) {
  const ProductInfo& product = adapter.product;
  page.add("%s", "v2.00.4 (Release Date: Thu Feb 9 08:51:30 EST 2006)\n");
  if (product.product_name[0]) page.add("%.80s\n", product.product_name);
  page.add("Controller Type: ");
  page.add(adapter.is_memory_mapped ? "438/466/467/471/493/518/520/531/532\n" : "418/428/434\n");
  if (adapter.has_40_drives) page.add("Controller Supports 40 Logical Drives\n");
  if (adapter.can_64_bit) page.add("Controller capable of 64-bit memory addressing\n");
  page.add("Controller is not using 64-bit memory addressing\n");
  page.add("Base = %08lx, Irq = %d, ", adapter.base, adapter.device->irq);
  page.add("Logical Drives = %d, Channels = %d\n", adapter.logical_drives, product.channels);
  page.add("Version =%s:%s, DRAM = %dMb\n", adapter.firmware_version, adapter.bios_version,
           product.dram_size);
  page.add("Controller Queue Depth = %d, Driver Queue Depth = %d\n", product.max_commands,
           adapter.command_limit);
  page.add("support_ext_cdb    = %d\n", adapter.has_long_cdb);
  page.add("support_random_del = %d\n", adapter.can_delete_drives);
  page.add("boot_ldrv_enabled  = %d\n", adapter.boots_logical);
  page.add("boot_ldrv          = %d\n", adapter.boot_drive);
  page.add("boot_pdrv_enabled  = %d\n", adapter.boots_physical);
  page.add("boot_pdrv_ch       = %d\n", adapter.boot_channel);
  page.add("boot_pdrv_tgt      = %d\n", adapter.boot_target);
  page.add("quiescent          = %d\n", adapter.quiescent.load());
  page.add("has_cluster        = %d\n", adapter.has_cluster);
  page.add("\nModule Parameters:\n");
  page.add("max_cmd_per_lun    = %d\n", max_cmd_per_lun);
  page.add("max_sectors_per_io = %d\n", max_sectors_per_io);
}

void proc_read_stat(mega_adapter& adapter, TextBuffer& page) {
  page.add("Statistical Information for this controller\n");
  page.add("pend_cmds = %d\n", adapter.pend_cmds.load());
  page.add("IO and error counters not compiled in driver.\n");
}

void proc_read_mbox(mega_adapter& adapter, TextBuffer& page) {
  const Mailbox mailbox = *adapter.mailbox;
  page.add("Contents of Mail Box Structure\n");
  page.add("  Fw Command   = 0x%02x\n", mailbox.head.command);
  page.add("  Cmd Sequence = 0x%02x\n", mailbox.head.id);
  page.add("  No of Sectors= %04d\n", mailbox.head.sectors);
  page.add("  LBA          = 0x%02x\n", mailbox.head.block);
  page.add("  DTA          = 0x%08x\n", mailbox.head.address);
  page.add("  Logical Drive= 0x%02x\n", mailbox.head.drive);
  page.add("  No of SG Elmt= 0x%02x\n", mailbox.head.segments);
  page.add("  Busy         = %01x\n", mailbox.busy);
  page.add("  Status       = 0x%02x\n", mailbox.status);
}

void proc_rebuild_rate(mega_adapter& adapter, TextBuffer& page) {
  with_inquiry(adapter, page, [&](const uint8_t* inquiry) {
    page.add("Rebuild Rate: [%d%%]\n", inquiry[layout_of(adapter).rebuild_rate]);
  });
}

void proc_battery(mega_adapter& adapter, TextBuffer& page) {
  with_inquiry(adapter, page, [&](const uint8_t* inquiry) {
    static constexpr const char* CONDITIONS[] = {
        " Module Missing",     " Low Voltage", " Temperature High", " Pack Missing",
        " Charge In-progress", " Charge Fail", " Cycles Exceeded"};
    const uint8_t status = inquiry[layout_of(adapter).battery];
    page.add("Battery Status:[%d]", status);
    if (status == 0) page.add(" Charge Done");
    for (int i = 0; i < 7; ++i) {
      if (status >> i & 1) page.add("%s", CONDITIONS[i]);
    }
    page.add("\n");
  });
}

// Physical devices.

/// A SCSI command, and the answer behind it.
struct DeviceInquiry {
  mega_pthru_record record;
  uint8_t answer[256];
};

/// Asks a device what it is. False when none answers.
bool inquire_device(mega_adapter& adapter, unsigned channel, unsigned target, DmaArea& area) {
  auto& inquiry = *reinterpret_cast<DeviceInquiry*>(area.memory());
  inquiry = {};
  mega_pthru_record& record = inquiry.record;
  record.flags = LONG_TIME_OUT | AUTOMATIC_SENSE;
  record.sense_length = SENSE_LENGTH;
  set_device(adapter, record, channel, target);
  record.cdb_length = 6;
  record.cdb[0] = 0x12;
  record.cdb[4] = 0xFF;
  record.address = area.address() + static_cast<uint32_t>(offsetof(DeviceInquiry, answer));
  record.length = sizeof inquiry.answer;
  mega_command command{make_head(PASSTHROUGH), 0, 0, 0};
  return mega_internal_command(adapter, command, &area) == 0;
}

void add_inquiry(TextBuffer& page, const uint8_t* inquiry) {
  const auto text = [&](int first, int last) {
    for (int i = first; i <= last; ++i) page.add("%c", inquiry[i]);
  };
  page.add("  Vendor: ");
  text(8, 15);
  page.add("  Model: ");
  text(16, 31);
  page.add("  Rev: ");
  text(32, 35);
  page.add("\n");
  page.add("  Type:   %s ", kern::scsi_device_type(inquiry[0] & 0x1F));
  page.add("                 ANSI SCSI revision: %02x", inquiry[2] & 7);
  page.add((inquiry[2] & 7) == 1 && (inquiry[3] & 0x0F) == 1 ? " CCS\n" : "\n");
}

const char* state_of_device(uint8_t state) {
  static constexpr const char* STATES[] = {"Online", "Failed", "Rebuild", "Hot spare"};
  const int known = (state & 0x0F) - 3;
  return known >= 0 && known < 4 ? STATES[known] : "Un-configured";
}

void report_channel(mega_adapter& adapter, TextBuffer& page, int channel) {
  with_inquiry(adapter, page, [&](const uint8_t* inquiry) {
    if (channel >= adapter.product.channels) return;
    for (int target = 0; target < 16; ++target) {
      DmaArea area(adapter, sizeof(DeviceInquiry));
      if (!area.memory()) {
        page.add("memory not available for scsi inq.\n");
        return;
      }
      const uint8_t state = inquiry[layout_of(adapter).device_states + channel * 16 + target];
      if (!inquire_device(adapter, channel, target, area)) continue;
      const uint8_t* const answer = reinterpret_cast<DeviceInquiry*>(area.memory())->answer;
      if ((answer[0] & 0x1F) != 0) continue;
      if (page.room() < ENTRY_SIZE) return;
      page.add("Channel:%2d Id:%2d State: %s.\n", channel, target, state_of_device(state));
      add_inquiry(page, answer);
    }
  });
}

template <int CHANNEL>
void proc_pdrv(mega_adapter& adapter, TextBuffer& page) {
  report_channel(adapter, page, CHANNEL);
}

// Logical drives.

const char* state_of_drive(uint8_t state) {
  static constexpr const char* STATES[] = {"state: offline", "state: degraded", "state: optimal",
                                           "state: deleted"};
  return (state & 0x0F) < 4 ? STATES[state & 0x0F] : "state: unknown";
}

void add_drive(TextBuffer& page, int drive, uint8_t state, const uint8_t* parameters) {
  static constexpr const char* READS[] = {"No read ahead, ", "Read ahead, ", "Adaptive, "};
  static constexpr const char* WRITES[] = {"Write thru, ", "Write back, "};
  static constexpr const char* CACHES[] = {"Cached IO\n\n", "Direct IO\n\n"};
  page.add("Logical drive:%2d:, %s", drive, state_of_drive(state));
  if ((state & 0xF0) == 0x20) page.add(", check-consistency in progress");
  if ((state & 0xF0) == 0x10) page.add(", initialization in progress");
  page.add("\n");
  page.add("Span depth:%3d, ", parameters[0]);
  page.add("RAID level:%3d, ", parameters[1]);
  page.add("Stripe size:%3d, ", parameters[3] ? parameters[3] / 2 : 128);
  page.add("Row size:%3d\n", parameters[7]);
  page.add("Read Policy: %s", parameters[2] < 3 ? READS[parameters[2]] : "");
  page.add("Write Policy: %s", parameters[5] < 2 ? WRITES[parameters[5]] : "");
  page.add("Cache Policy: %s", parameters[6] < 2 ? CACHES[parameters[6]] : "");
}

/// False after saying so.
bool read_configuration(mega_adapter& adapter, TextBuffer& page, DmaArea& area) {
  const auto send = [&](const MailboxHead& head) {
    mega_command command{head, 0, 0, 0};
    return mega_internal_command(adapter, command, &area) == 0;
  };
  if (adapter.has_40_drives) {
    if (send(make_head(FIRMWARE, CONFIGURATION))) return true;
    page.add("40LD read config failed.\n");
  } else {
    if (send(make_head(READ_CONFIGURATION)) || send(make_head(READ_CONFIGURATION_OLD))) return true;
    page.add("8LD read config failed.\n");
  }
  return false;
}

void report_drives(mega_adapter& adapter, TextBuffer& page, int first) {
  with_inquiry(adapter, page, [&](const uint8_t* inquiry) {
    const uint32_t record = adapter.has_40_drives ? 584 : 200;
    DmaArea configuration(adapter, CONFIGURATION_SIZE);
    if (!configuration.memory()) {
      page.add("memory not available.\n");
      return;
    }
    if (!read_configuration(adapter, page, configuration)) return;
    const int count = inquiry[layout_of(adapter).drives];
    for (int i = first;
         i < first + 10 && i < count && i < most_drives(adapter) && page.room() >= ENTRY_SIZE;
         ++i) {
      add_drive(page, i, inquiry[layout_of(adapter).drive_states + i],
                configuration.memory() + 4 + static_cast<uint32_t>(i) * record);
    }
  });
}

template <int FIRST>
void proc_rdrv(mega_adapter& adapter, TextBuffer& page) {
  report_drives(adapter, page, FIRST);
}

constexpr struct {
  const char* name;
  Report report;
} REPORTS[] = {
    {"config", proc_read_config},        {"stat", proc_read_stat},
    {"mailbox", proc_read_mbox},         {"rebuild-rate", proc_rebuild_rate},
    {"battery-status", proc_battery},    {"diskdrives-ch0", proc_pdrv<0>},
    {"diskdrives-ch1", proc_pdrv<1>},    {"diskdrives-ch2", proc_pdrv<2>},
    {"diskdrives-ch3", proc_pdrv<3>},    {"raiddrives-0-9", proc_rdrv<0>},
    {"raiddrives-10-19", proc_rdrv<10>}, {"raiddrives-20-29", proc_rdrv<20>},
    {"raiddrives-30-39", proc_rdrv<30>},
};
constexpr int REPORT_COUNT = sizeof REPORTS / sizeof REPORTS[0];

/// The whole text at once, whatever part is asked for.
template <int INDEX>
int read_report(char* page, char**, long, int, int* end, void* context) {
  TextBuffer text(page, kern::PAGE_SIZE);
  REPORTS[INDEX].report(*static_cast<mega_adapter*>(context), text);
  *end = 1;
  return static_cast<int>(text.length());
}

template <int INDEX = 0, typename Function>
void for_each_report(Function function) {
  if constexpr (INDEX < REPORT_COUNT) {
    function(REPORTS[INDEX].name, read_report<INDEX>, 1u << INDEX);
    for_each_report<INDEX + 1>(function);
  }
}

void name_folder(const mega_adapter& adapter, char out[16]) {
  kern::format(out, 16, "hba%d", adapter.host->number);
}

}  // namespace

DmaArea::DmaArea(const mega_adapter& adapter, size_t size) : device_(*adapter.device), own_{} {
  device_.dma_mask = UINT32_MAX;
  own_.size = size;
  own_.memory = static_cast<uint8_t*>(
      kern::allocate_coherent(&device_, size, &own_.address, kern::Wait::MAY_SLEEP));
}

DmaArea::~DmaArea() {
  if (own_.memory) kern::free_coherent(&device_, own_.size, own_.memory, own_.address);
}

DmaMemory DmaArea::release() {
  const DmaMemory released = own_;
  own_ = {};
  return released;
}

void make_reports(mega_adapter& adapter) {
  char name[16];
  name_folder(adapter, name);
  adapter.proc_folder = kern::make_proc_folder(name, mega_proc_dir_entry);
  if (!adapter.proc_folder) {
    kern::log("<4>\nmegaraid: proc_mkdir failed\n");
    return;
  }
  for_each_report([&](const char* file, kern::ProcReader reader, uint32_t bit) {
    if (kern::make_proc_file(file, 0400, adapter.proc_folder, reader, &adapter))
      adapter.reports |= bit;
  });
}

void remove_reports(mega_adapter& adapter) {
  if (!adapter.proc_folder) return;
  for_each_report([&](const char* file, kern::ProcReader, uint32_t bit) {
    if (adapter.reports & bit) kern::remove_proc_entry(file, adapter.proc_folder);
  });
  char name[16];
  name_folder(adapter, name);
  kern::remove_proc_entry(name, mega_proc_dir_entry);
}

const char* megaraid_info(kern::ScsiHost* host) {
  static char text[512];
  const mega_adapter& adapter = adapter_of(host);
  kern::format(text, sizeof text, "Korvane MegaRAID %s %d commands %d targs %d chans %d luns",
               adapter.firmware_version, adapter.product.max_commands, host->max_id,
               host->max_channel, host->max_lun);
  return text;
}

int megaraid_biosparam(kern::ScsiDevice* device, kern::BlockDevice* disk, uint32_t sectors,
                       kern::DiskGeometry* out) {
  const mega_adapter& adapter = adapter_of(device->host);
  if (!(adapter.channel_class >> device->channel & 1)) {
    if (kern::partition_geometry(disk, sectors, out)) return 0;
    kern::log("<6>megaraid: invalid partition on this disk on channel %d\n", device->channel);
  }
  *out = sectors < 0x200000 ? kern::DiskGeometry{64, 32, static_cast<int>(sectors / 2048)}
                            : kern::DiskGeometry{255, 63, static_cast<int>(sectors / 16065)};
  return 0;
}

}  // namespace megaraid
