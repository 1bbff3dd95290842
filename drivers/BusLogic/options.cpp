// The option string: groups separated by ";", one for each adapter, with options separated by ",".

#include "drivers/BusLogic/buslogic.h"

namespace buslogic {

// Entries are filled in the order of the groups. The count lives on between calls of
// BusLogic_Setup, so a second string adds entries behind the first one's.
DriverOptions BusLogic_DriverOptions[MAX_PROBES];
int BusLogic_DriverOptionsCount = 0;
ProbeOptions BusLogic_ProbeOptions;
uint8_t BusLogic_GlobalOptions = 0;

namespace {

constexpr int DEEPEST_QUEUE = 64, LONGEST_SETTLE_TIME = 300;

char lower(char letter) {
  return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter - 'A' + 'a') : letter;
}

/// Whether the keyword stands at the cursor, which then goes behind it.
bool BusLogic_ParseKeyword(const char** cursor, const char* keyword) {
  // The caller's cursor moves only after a full match, so the next keyword can be tried at the
  // same place.
  const char* text = *cursor;
  for (; *keyword; ++keyword, ++text) {
    // The zero at the end of the text differs from each keyword letter, so a text that is too
    // short fails here and nothing behind it is read.
    if (lower(*text) != lower(*keyword)) return false;
  }
  *cursor = text;
  // The keyword may be just the beginning of a word: "Debugging" matches "Debug" and leaves
  // "ging", which read_group then reports.
  return true;
}

template <typename... Values>
bool refuse(const char* format, Values... values) {
  BusLogic_Message(ERROR, nullptr, format, values...);
  return false;
}

// Each reads the value of an option. False ends the parsing: an error was reported.

bool read_io_address(const char** cursor) {
  const auto address = static_cast<uint32_t>(kern::parse_number(*cursor, cursor));
  // Set before the address is checked. Several "IO:" options add their bits to one set, where bit
  // `i` stands for entry `i` of the table.
  BusLogic_ProbeOptions.limited_isa = true;
  for (int i = 0; i < ISA_COUNT; ++i) {
    if (address != ISA_ADDRESSES[i]) continue;
    BusLogic_ProbeOptions.isa_addresses |= static_cast<uint8_t>(1 << i);
    return true;
  }
  return refuse("BusLogic: Invalid Driver Options (invalid I/O Address 0x%X)\n", address);
}

bool refuse_depth(int depth) {
  return refuse("BusLogic: Invalid Driver Options (invalid Queue Depth %d)\n", depth);
}

// Depths go to the targets from 0 up, and targets behind the end of the list keep what they had.
// Unlike the common depth, an entry may be 0.
bool read_queue_depths(const char** cursor, DriverOptions& options) {
  for (uint8_t& depth : options.queue_depth) {
    const auto value = static_cast<int>(kern::parse_number(*cursor, cursor));
    if (value < 0 || value > DEEPEST_QUEUE) return refuse_depth(value);
    depth = static_cast<uint8_t>(value);
    if (**cursor == ',') {
      ++*cursor;
    } else if (**cursor == ']') {
      break;
    } else {
      return refuse("BusLogic: Invalid Driver Options (',' or ']' expected at '%s')\n", *cursor);
    }
  }
  // Reached without a bracket when a comma follows the last target's depth, so a list with too
  // many entries is refused here.
  if (**cursor != ']')
    return refuse("BusLogic: Invalid Driver Options (']' expected at '%s')\n", *cursor);
  ++*cursor;
  return true;
}

bool read_common_depth(const char** cursor, DriverOptions& options) {
  const auto value = static_cast<int>(kern::parse_number(*cursor, cursor));
  if (value < 1 || value > DEEPEST_QUEUE) return refuse_depth(value);
  options.common_queue_depth = static_cast<uint8_t>(value);
  // Overwrites a list given earlier in the group, while a list given later overwrites this.
  for (uint8_t& depth : options.queue_depth) depth = options.common_queue_depth;
  return true;
}

// The mask tells for which targets the user decided, and the permitted bits tell what. "YNX" adds
// 0x0001 to the permitted bits and 0x0003 to the mask, so target 2 stays undecided.
void read_tagged_queuing(const char** cursor, DriverOptions& options) {
  if (BusLogic_ParseKeyword(cursor, "Default")) {
    options.tagged_queuing_permitted = options.tagged_queuing_mask = 0;
  } else if (BusLogic_ParseKeyword(cursor, "Enable")) {
    options.tagged_queuing_permitted = options.tagged_queuing_mask = ALL_TARGETS;
  } else if (BusLogic_ParseKeyword(cursor, "Disable")) {
    options.tagged_queuing_permitted = 0;
    options.tagged_queuing_mask = ALL_TARGETS;
  } else {
    for (int target = 0; target < MAX_TARGETS; ++target, ++*cursor) {
      const auto bit = static_cast<uint16_t>(1 << target);
      const char letter = lower(**cursor);
      // Fewer letters than targets are fine. The cursor stays at the foreign character, and
      // read_group judges it.
      if (letter != 'y' && letter != 'n' && letter != 'x') break;
      if (letter == 'y') options.tagged_queuing_permitted |= bit;
      if (letter != 'x') options.tagged_queuing_mask |= bit;
    }
  }
}

bool read_settle_time(const char** cursor, DriverOptions& options) {
  const auto value = static_cast<int>(kern::parse_number(*cursor, cursor));
  if (value < 0 || value > LONGEST_SETTLE_TIME)
    return refuse("BusLogic: Invalid Driver Options (invalid Bus Settle Time %d)\n", value);
  options.bus_settle_time = static_cast<uint16_t>(value);
  return true;
}

/// The first keyword that fits wins, so the longer one of two comes first. An unknown one leaves
/// the cursor.
bool read_option(const char** cursor, DriverOptions& options) {
  ProbeOptions& probe = BusLogic_ProbeOptions;
  const auto is = [&](const char* keyword) { return BusLogic_ParseKeyword(cursor, keyword); };
  if (is("IO:")) return read_io_address(cursor);
  // The value of the assignment, true, is also the answer that parsing may go on.
  if (is("NoProbeISA")) return probe.no_isa = true;
  if (is("NoProbePCI")) return probe.no_pci = true;
  // Tried earlier, this would take the front of "NoProbeISA" and leave "ISA" as an unexpected
  // option.
  if (is("NoProbe")) return probe.no_probe = true;
  if (is("NoSortPCI")) return true;  // accepted, but changes nothing
  if (is("MultiMasterFirst")) return probe.multimaster_first = true;
  if (is("FlashPointFirst")) return probe.flashpoint_first = true;
  if (is("QueueDepth:[") || is("QD:[")) return read_queue_depths(cursor, options);
  if (is("QueueDepth:") || is("QD:")) return read_common_depth(cursor, options);
  if (is("TaggedQueuing:") || is("TQ:")) {
    read_tagged_queuing(cursor, options);
  } else if (is("BusSettleTime:") || is("BST:")) {
    return read_settle_time(cursor, options);
  } else if (is("InhibitTargetInquiry")) {
    options.inhibit_target_inquiry = true;
  } else if (is("TraceProbe")) {
    BusLogic_GlobalOptions |= TRACE_PROBE;
  } else if (is("TraceHardwareReset")) {
    BusLogic_GlobalOptions |= TRACE_HARDWARE_RESET;
  } else if (is("TraceConfiguration")) {
    BusLogic_GlobalOptions |= TRACE_CONFIGURATION;
  } else if (is("TraceErrors")) {
    BusLogic_GlobalOptions |= TRACE_ERRORS;
  } else if (is("Debug")) {
    BusLogic_GlobalOptions |=
        TRACE_PROBE | TRACE_HARDWARE_RESET | TRACE_CONFIGURATION | TRACE_ERRORS;
  }
  // An unknown option gets here too. Its cursor hasn't moved, which read_group notices because
  // neither a comma nor the group's end stands there.
  return true;
}

/// Reads up to the end of the group. False ends the parsing.
bool read_group(const char** cursor, DriverOptions& options) {
  // An empty group does nothing here but has its entry already, so ";QD:9" gives the depth to the
  // second adapter.
  while (**cursor && **cursor != ';') {
    if (!read_option(cursor, options)) return false;
    if (**cursor == ',') {
      ++*cursor;
    } else if (**cursor && **cursor != ';') {
      return refuse("BusLogic: Unexpected Driver Option '%s' ignored\n", *cursor);
    }
  }
  // Tags make no sense with one command at a time.
  for (int target = 0; target < MAX_TARGETS; ++target) {
    // Done after the whole group, so the order of its options doesn't matter: "QD:1,TQ:Enable"
    // still ends with tags off for each target.
    if (options.queue_depth[target] != 1) continue;
    const auto bit = static_cast<uint16_t>(1 << target);
    options.tagged_queuing_permitted &= static_cast<uint16_t>(~bit);
    options.tagged_queuing_mask |= bit;
  }
  return true;
}

}  // namespace

void BusLogic_Setup(const char* text) {
  if (kern::starts_with_integers(text)) {
    refuse("BusLogic: Obsolete Command Line Entry Format Ignored\n");
    return;
  }
  // An entry is taken before its group is read. An error ends the whole string, but what was read
  // up to there stays in force, and groups beyond MAX_PROBES are not looked at.
  while (*text && BusLogic_DriverOptionsCount < MAX_PROBES) {
    DriverOptions& options = BusLogic_DriverOptions[BusLogic_DriverOptionsCount++];
    if (!read_group(&text, options)) return;
    if (*text == ';') ++text;
  }
}

}  // namespace buslogic
