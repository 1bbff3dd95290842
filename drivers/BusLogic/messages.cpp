// What the driver says: in the log, and in /proc.

#include "drivers/BusLogic/buslogic.h"

namespace buslogic {
namespace {

using kern::TextBuffer;

constexpr const char* BusLogic_MessageLevelMap[] = {"<5>", "<5>", "<5>", "<4>", "<3>"};
constexpr size_t LONGEST_MESSAGE = 256;

bool begins_line = true;
int announced_lines = 0;

void keep(Adapter& adapter, const char* text) {
  char* const end = adapter.messages + adapter.message_length;
  const size_t room = sizeof adapter.messages - adapter.message_length;
  adapter.message_length =
      static_cast<uint16_t>(adapter.message_length + kern::format(end, room, "%s", text));
}

template <typename Function>
void for_existing_targets(const Adapter& adapter, Function function) {
  for (int target = 0; target < adapter.max_targets; ++target) {
    if (adapter.flags[target].exists) function(target, adapter.statistics[target]);
  }
}

const char* tagged_queuing_of(const Adapter& adapter, int target) {
  const TargetFlags& flags = adapter.flags[target];
  if (!flags.supports_tags) return "Not Supported";
  if (flags.uses_tags) return "    Active";
  return adapter.tagged_queuing_permitted >> target & 1 ? "  Permitted" : "   Disabled";
}

void report_transfers(const Adapter& adapter, TextBuffer& report) {
  report.add("\nCurrent Driver Queue Depth:\t%d\nCurrently Allocated CCBs:\t%d\n",
             adapter.driver_queue_depth, adapter.allocated_ccbs);
  report.add(
      "\n\n\t\t\t   DATA TRANSFER STATISTICS\n\n"
      "Target\tTagged Queuing\tQueue Depth  Active  Attempted\tCompleted\n"
      "======\t==============\t===========  ======  =========\t=========\n");
  for_existing_targets(adapter, [&](int target, const TargetStatistics& counts) {
    report.add("  %2d\t%s", target, tagged_queuing_of(adapter, target));
    report.add("\t    %3d       %3u    %9u\t%9u\n", adapter.queue_depth[target],
               adapter.active_commands[target], counts.commands_attempted,
               counts.commands_completed);
  });
  report.add(
      "\nTarget  Read Commands  Write Commands   Total Bytes Read    Total Bytes Written\n"
      "======  =============  ==============  ===================  ===================\n");
  for_existing_targets(adapter, [&](int target, const TargetStatistics& counts) {
    const ByteCounter &read = counts.bytes_read, &written = counts.bytes_written;
    report.add("  %2d\t  %9u\t %9u", target, counts.read_commands, counts.write_commands);
    if (read.billions > 0) {
      report.add("     %9u%09u", read.billions, read.units);
    } else {
      report.add("\t\t%9u", read.units);
    }
    if (written.billions > 0) {
      report.add("   %9u%09u\n", written.billions, written.units);
    } else {
      report.add("\t     %9u\n", written.units);
    }
  });
}

void report_sizes(const Adapter& adapter, TextBuffer& report, int first) {
  for_existing_targets(adapter, [&](int target, const TargetStatistics& counts) {
    const uint32_t* const read = counts.read_sizes + first;
    const uint32_t* const written = counts.write_sizes + first;
    report.add("  %2d\t Read\t %9u  %9u  %9u  %9u  %9u\n", target, read[0], read[1], read[2],
               read[3], read[4]);
    report.add("  %2d\t Write\t %9u  %9u  %9u  %9u  %9u\n", target, written[0], written[1],
               written[2], written[3], written[4]);
  });
}

void report_recovery(const Adapter& adapter, TextBuffer& report) {
  report.add(
      "\n\n\t\t\t   ERROR RECOVERY STATISTICS\n\n"
      "\t  Command Aborts      Bus Device Resets\t  Host Adapter Resets\n"
      "Target\tRequested Completed  Requested Completed  Requested Completed\n"
      "  ID\t\\\\\\\\ Attempted ////  \\\\\\\\ Attempted ////  \\\\\\\\ Attempted ////\n"
      "======\t ===== ===== =====    ===== ===== =====\t   ===== ===== =====\n");
  for_existing_targets(adapter, [&](int target, const TargetStatistics& counts) {
    report.add("  %2d\t %5d %5d %5d    %5d %5d %5d\t   %5d %5d %5d\n", target,
               counts.aborts_requested, counts.aborts_attempted, counts.aborts_completed,
               counts.device_resets_requested, counts.device_resets_attempted,
               counts.device_resets_completed, counts.adapter_resets_requested,
               counts.adapter_resets_attempted, counts.adapter_resets_completed);
  });
  report.add("\nExternal Host Adapter Resets: %d\n", adapter.external_resets);
  report.add("Host Adapter Internal Errors: %d\n", adapter.internal_errors);
}

}  // namespace

void BusLogic_Message(MessageLevel level, Adapter* adapter, const char* format, ...) {
  char text[LONGEST_MESSAGE];
  va_list arguments;
  va_start(arguments, format);
  const size_t length = kern::format_list(text, sizeof text, format, arguments);
  va_end(arguments);
  const char* end = format;
  while (*end) ++end;
  const bool is_cut = length + 1 == sizeof text;
  if (is_cut && end != format && end[-1] == '\n') text[length - 1] = '\n';
  if (level <= INFO && adapter) keep(*adapter, text);

  const char* const prefix = BusLogic_MessageLevelMap[level];
  const bool is_newline = text[0] == '\n' && length == 1;
  if (level == ANNOUNCE) {
    if (announced_lines++ < 2) kern::log("%sscsi: %s", prefix, text);
  } else if (!begins_line) {
    kern::log("%s", text);
  } else if (level == INFO) {
    if (!is_newline && adapter) kern::log("%sscsi%d: %s", prefix, adapter->host->number, text);
  } else if (adapter && adapter->is_initialized) {
    kern::log("%sscsi%d: %s", prefix, adapter->host->number, text);
  } else {
    kern::log("%s%s", prefix, text);
  }
  begins_line = length > 0 && text[length - 1] == '\n';
}

void BusLogic_AnnounceDriver(Adapter& adapter) {
  BusLogic_Message(ANNOUNCE, &adapter,
                   "***** BusLogic SCSI Driver Version 2.1.16 of 18 July 2002 *****\n");
  BusLogic_Message(ANNOUNCE, &adapter,
                   "Host adapters of the MultiMaster and FlashPoint families\n");
}

bool BusLogic_Failure(Adapter& adapter, const char* what) {
  BusLogic_AnnounceDriver(adapter);
  if (adapter.bus == PCI) {
    BusLogic_Message(ERROR, &adapter, "While configuring BusLogic PCI Host Adapter at\n");
    BusLogic_Message(ERROR, &adapter, "Bus %d Device %d I/O Address 0x%X PCI Address 0x%X:\n",
                     adapter.pci_bus, adapter.pci_device, adapter.io_address, adapter.pci_address);
  } else {
    BusLogic_Message(ERROR, &adapter,
                     "While configuring BusLogic Host Adapter at I/O Address 0x%X:\n",
                     adapter.io_address);
  }
  BusLogic_Message(ERROR, &adapter, "%s FAILED - DETACHING\n", what);
  if (BusLogic_CommandFailureReason) {
    BusLogic_Message(ERROR, &adapter, "ADDITIONAL FAILURE INFO - %s\n",
                     BusLogic_CommandFailureReason);
  }
  return false;
}

bool note_silence(Adapter& adapter) {
  if (adapter.bus == PCI) {
    BusLogic_Message(ERROR, &adapter,
                     "BusLogic: No answer from PCI Bus %d Device %d I/O Address 0x%X\n",
                     adapter.pci_bus, adapter.pci_device, adapter.io_address);
  }
  return false;
}

int BusLogic_ProcDirectoryInfo(kern::ScsiHost* host, char* buffer, char** start, long offset,
                               int length, bool writing) {
  Adapter& adapter = adapter_of(host);
  if (writing) {
    adapter.external_resets = adapter.internal_errors = 0;
    for (TargetStatistics& counts : adapter.statistics) counts = {};
    return 0;
  }
  auto* const text = static_cast<char*>(kern::allocate(MESSAGE_BUFFER_SIZE, kern::Wait::MAY_SLEEP));
  if (!text) return 0;
  TextBuffer report(text, MESSAGE_BUFFER_SIZE);
  report.add("%s", adapter.messages);
  report_transfers(adapter, report);
  report.add(
      "\nTarget  Command    0-1KB      1-2KB      2-4KB      4-8KB     8-16KB\n"
      "======  =======  =========  =========  =========  =========  =========\n");
  report_sizes(adapter, report, 0);
  report.add(
      "\nTarget  Command   16-32KB    32-64KB   64-128KB   128-256KB   256KB+\n"
      "======  =======  =========  =========  =========  =========  =========\n");
  report_sizes(adapter, report, 5);
  report_recovery(adapter, report);
  if (report.room() == 0) {
    BusLogic_Message(ERROR, &adapter, "Message Buffer length %d exceeds size %d\n",
                     static_cast<int>(report.length()), MESSAGE_BUFFER_SIZE);
  }
  int count = 0;
  for (; count < length && offset + count < static_cast<long>(report.length()); ++count)
    buffer[count] = text[offset + count];
  *start = buffer;
  kern::free_memory(text);
  return count;
}

}  // namespace buslogic
