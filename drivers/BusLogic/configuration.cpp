// Learns what an adapter is and what it permits, reports that, and makes it ready for commands.

#include "drivers/BusLogic/buslogic.h"
#include "drivers/kern/io.h"
#include "drivers/kern/time.h"

namespace buslogic {
namespace {

// The index is the digit that follows "BT-" in the model name, so "BT-542B" gives entry 5, ISA,
// and "BT-958" gives entry 9, PCI. The table needs all ten entries, because read_multimaster
// checks only that the character is a digit.
constexpr BusType BusLogic_HostAdapterBusTypes[] = {
    UNKNOWN_BUS, UNKNOWN_BUS, UNKNOWN_BUS, UNKNOWN_BUS, VESA, ISA, MCA, EISA, UNKNOWN_BUS, PCI};
// The report indexes this with adapter.bus, so the order of the names has to follow the values of
// BusType.
constexpr const char* BUS_NAMES[] = {"Unknown", "ISA", "EISA", "PCI", "VESA", "MCA"};
// 16 MiB, the end of what the 24-bit addresses of ISA DMA can reach.
constexpr uint64_t ISA_END = 16 << 20;

/// What the firmware says of itself.
struct Inquiries {
  // ask takes the expected length from the array type, so changing a size here also changes which
  // replies are accepted and, for setup and extended, the length sent to the firmware.
  uint8_t board[4], configuration[3], setup[34], extended[14];
};

/// Asks for exactly that many bytes; reports the command's name otherwise.
template <int SIZE>
bool ask(Adapter& adapter, Opcode opcode, const char* name, uint8_t (&reply)[SIZE],
         const void* parameters = nullptr, int parameter_length = 0) {
  // A short reply counts as a failure just like a refused command, so after success the whole
  // array is filled.
  return BusLogic_Command(adapter, opcode, parameters, parameter_length, reply, SIZE) == SIZE ||
         BusLogic_Failure(adapter, name);
}

/// The same where the firmware wants the reply's length.
template <int SIZE>
bool ask_with_length(Adapter& adapter, Opcode opcode, const char* name, uint8_t (&reply)[SIZE]) {
  // The length travels as a single parameter byte, so SIZE may not exceed 255.
  const uint8_t length = SIZE;
  return ask(adapter, opcode, name, reply, &length, 1);
}

// Reads two bytes with the low one first: 0x34 followed by 0x12 gives 0x1234. The byte at place +
// 1 must exist as well.
uint16_t word_at(const uint8_t* bytes, int place) {
  return static_cast<uint16_t>(bytes[place] | bytes[place + 1] << 8);
}

// Compares text, not numbers, so "3.4" counts as later than "3.35". The version must have been
// read already.
bool is_at_least(const Adapter& adapter, const char* version) {
  return compare_versions(adapter.firmware_version, version) >= 0;
}

// Adds one character to a zero-terminated text. Blanks and zero bytes are skipped, so an absent
// digit or letter leaves the text as it was, and a character that no longer fits is dropped.
void append(char* text, size_t size, uint8_t letter) {
  if (letter == ' ' || letter == 0) return;
  size_t length = 0;
  while (text[length]) ++length;
  if (length + 1 < size) {
    text[length] = static_cast<char>(letter);
    text[length + 1] = 0;
  }
}

// Some boards are recognised from their board ID and firmware digits, and only the others are
// asked for their model number. This must run before the bus is chosen, which depends on the name
// written here.
bool read_model(Adapter& adapter, const Inquiries& inquiries, uint8_t third_digit) {
  const uint8_t bus = inquiries.extended[0];
  const uint8_t first = inquiries.board[2], second = inquiries.board[3];
  const char* known = nullptr;
  // The third digit matters only for bus 'E' with firmware 2.2: 2.20 is still a 742A, while 2.21
  // has to be asked.
  if (bus == 'A' && first == '2') {
    known = "542B";
  } else if (bus == 'E' && first == '2' &&
             (second < '2' || (second == '2' && third_digit == '0'))) {
    known = "742A";
  } else if (bus == 'E' && first == '0') {
    known = "747A";
  }
  // For an unknown board this leaves just "BT-", to which the letters of the reply are added
  // below.
  kern::format(adapter.model_name, sizeof adapter.model_name, "BT-%s", known ? known : "");
  if (known) return true;
  uint8_t model[5];
  if (!ask_with_length(adapter, INQUIRE_MODEL_NUMBER, "INQUIRE HOST ADAPTER MODEL NUMBER", model))
    return false;
  for (const uint8_t letter : model) {
    // The first blank or zero ends the name. append alone would skip it and join on whatever
    // follows.
    if (letter == ' ' || letter == 0) break;
    append(adapter.model_name, sizeof adapter.model_name, letter);
  }
  return true;
}

// Builds the version piece by piece: '4' and '2', then a third digit '5', then a letter 'G' give
// "4.25G". Later checks compare this text, so they all have to come after it.
bool read_version(Adapter& adapter, const Inquiries& inquiries, uint8_t third_digit) {
  char* const version = adapter.firmware_version;
  constexpr size_t SIZE = sizeof adapter.firmware_version;
  kern::format(version, SIZE, "%c.%c", inquiries.board[2], inquiries.board[3]);
  append(version, SIZE, third_digit);
  // The letter is requested only from 3.3 on, judged by the digits gathered so far. Older firmware
  // keeps a version without a letter, and that is a success.
  if (!is_at_least(adapter, "3.3")) return true;
  uint8_t letter[1];
  if (!ask(adapter, INQUIRE_FIRMWARE_LETTER, "INQUIRE FIRMWARE VERSION LETTER", letter))
    return false;
  append(version, SIZE, letter[0]);
  return true;
}

// Turns bit masks into channel numbers. The bus must be known first, since it decides whether the
// DMA bits are looked at.
void read_channels(Adapter& adapter, const uint8_t configuration[3]) {
  static constexpr struct {
    uint8_t bit, channel;
  } IRQS[] = {{0x01, 9}, {0x02, 10}, {0x04, 11}, {0x08, 12}, {0x20, 14}, {0x40, 15}},
    DMAS[] = {{0x20, 5}, {0x40, 6}, {0x80, 7}};
  for (const auto& irq : IRQS) {
    // An IRQ that is already set is kept. Otherwise the first matching bit wins, so 0x04 gives
    // channel 11.
    if (adapter.irq == 0 && (configuration[1] & irq.bit)) adapter.irq = irq.channel;
  }
  if (adapter.bus != ISA) return;
  for (const auto& dma : DMAS) {
    // Works as for the IRQ: 0x40 gives channel 6, unless a channel was set before.
    if (adapter.dma_channel == 0 && (configuration[0] & dma.bit)) adapter.dma_channel = dma.channel;
  }
}

/// Firmware 4 and later keeps its permissions in a memory that we can read.
bool read_permissions(Adapter& adapter, char generation) {
  const uint8_t place[2] = {64, 64};
  uint8_t settings[64];
  if (!ask(adapter, FETCH_LOCAL_RAM, "FETCH HOST ADAPTER LOCAL RAM", settings, place, 2))
    return false;
  adapter.parity_checking = settings[15] & 0x02;
  adapter.bus_reset = settings[15] & 0x20;
  // Generation 5 has already had its termination from read_termination, which must not be
  // overwritten here.
  if (generation == '4') {
    adapter.knows_termination = true;
    adapter.low_terminated = settings[15] & 0x01;
    adapter.high_terminated = settings[15] & 0x04;
  }
  adapter.wide_permitted = word_at(settings, 21);
  adapter.fast_permitted = word_at(settings, 23);
  adapter.synchronous_permitted = word_at(settings, 25);
  adapter.disconnect_permitted = word_at(settings, 27);
  // The Ultra and SCAM settings are read only where the adapter has the feature, so is_ultra and
  // supports_scam must be set before this call.
  if (adapter.is_ultra) adapter.ultra_permitted = word_at(settings, 34);
  if (adapter.supports_scam) {
    adapter.scam_enabled = settings[42] & 0x04;
    adapter.scam_level_2 = settings[42] & 0x08;
  }
  return true;
}

// Stands in for read_permissions with firmware before generation 4, deriving the masks from a few
// setup bits. A mask here is all or nothing for targets 0 to 7, hence 0xFF.
void assume_permissions(Adapter& adapter, const Inquiries& inquiries) {
  if (inquiries.setup[0] & 0x01) {
    adapter.synchronous_permitted = 0xFF;
    // Fast and wide transfers are considered only on EISA and only when synchronous negotiation is
    // on; otherwise their masks are left untouched.
    if (adapter.bus == EISA) {
      if (inquiries.extended[9] & 0x04) adapter.fast_permitted = 0xFF;
      if (compare_versions(adapter.model_name, "BT-757") == 0) adapter.wide_permitted = 0xFF;
    }
  }
  adapter.disconnect_permitted = 0xFF;
  adapter.parity_checking = inquiries.setup[0] & 0x02;
  adapter.bus_reset = true;
}

// Only generation 5 is asked this. Whether the termination is known at all is itself a bit of the
// reply, and report_termination prints nothing without it.
bool read_termination(Adapter& adapter) {
  uint8_t information[4];
  if (!ask(adapter, INQUIRE_PCI_INFORMATION, "INQUIRE PCI HOST ADAPTER INFORMATION", information))
    return false;
  adapter.knows_termination = information[2] & 0x80;
  adapter.low_terminated = information[2] & 0x01;
  adapter.high_terminated = information[2] & 0x02;
  return true;
}

// Derives the limits from facts gathered earlier, so bus, is_wide, extended_luns and the firmware
// version must be final by now.
void set_limits(Adapter& adapter, char generation) {
  adapter.max_targets = adapter.is_wide ? 16 : 8;
  adapter.max_luns = adapter.extended_luns ? 32 : 8;
  // Generation 5 gets 192, generation 4 gets 50 on ISA and 100 elsewhere, and older firmware gets
  // 30.
  adapter.adapter_queue_depth = generation == '5'   ? 192
                                : generation == '4' ? adapter.bus == ISA ? 50 : 100
                                                    : 30;
  adapter.supports_round_robin = is_at_least(adapter, "3.31");
  // init_mailboxes passes this count to the adapter in one byte, so it has to stay at or below
  // 255.
  adapter.mailbox_count = adapter.supports_round_robin ? 211 : 32;
  adapter.driver_queue_depth = adapter.mailbox_count;
  // Each generation has its own threshold: 4.22 has tags while 4.21 has none, and 3.35 has them
  // although it is older than 4.21.
  const bool has_tags = generation == '5' || (generation == '4' && is_at_least(adapter, "4.22")) ||
                        (generation == '3' && is_at_least(adapter, "3.35"));
  adapter.tagged_queuing_permitted = has_tags ? ALL_TARGETS : 0;
}

// Fills the adapter from a series of firmware commands whose order matters: the board ID gives the
// generation, the model gives the bus, and the flags in the extended reply steer the later steps.
// The first failed command ends it with false and leaves the adapter partly filled.
bool read_multimaster(Adapter& adapter) {
  Inquiries inquiries;
  if (!ask(adapter, INQUIRE_BOARD_ID, "INQUIRE BOARD ID", inquiries.board) ||
      !ask(adapter, INQUIRE_CONFIGURATION, "INQUIRE CONFIGURATION", inquiries.configuration) ||
      !ask_with_length(adapter, INQUIRE_SETUP_INFORMATION, "INQUIRE SETUP INFORMATION",
                       inquiries.setup) ||
      !ask_with_length(adapter, INQUIRE_EXTENDED_SETUP, "INQUIRE EXTENDED SETUP INFORMATION",
                       inquiries.extended))
    return false;
  uint8_t third_digit[1] = {0};
  const char generation = static_cast<char>(inquiries.board[2]);
  // Generation '0' is not asked for a third digit. The zero byte stays in place, and append
  // ignores it.
  if (generation > '0' &&
      !ask(adapter, INQUIRE_FIRMWARE_THIRD_DIGIT, "INQUIRE FIRMWARE 3RD DIGIT", third_digit))
    return false;
  if (!read_model(adapter, inquiries, third_digit[0]) ||
      !read_version(adapter, inquiries, third_digit[0]))
    return false;

  adapter.scsi_id = inquiries.configuration[2] & 0x0F;
  // Character 3 is the first one after "BT-". If the name ended there, the terminating zero would
  // give -48, which falls outside the range and selects UNKNOWN_BUS.
  const int series = adapter.model_name[3] - '0';
  adapter.bus = series >= 0 && series <= 9 ? BusLogic_HostAdapterBusTypes[series] : UNKNOWN_BUS;
  read_channels(adapter, inquiries.configuration);
  adapter.extended_translation = kern::in8(adapter.io_address + GEOMETRY) & 0x80;
  const uint8_t* const extended = inquiries.extended;
  adapter.adapter_segment_limit = word_at(extended, 2);
  // The driver uses the smaller of the adapter's own limit and MAX_SEGMENTS; the report shows both
  // values.
  adapter.driver_segment_limit =
      adapter.adapter_segment_limit < MAX_SEGMENTS ? adapter.adapter_segment_limit : MAX_SEGMENTS;
  adapter.level_interrupt = extended[9] & 0x40;
  adapter.is_wide = extended[13] & 0x01;
  adapter.is_differential = extended[13] & 0x02;
  adapter.supports_scam = extended[13] & 0x04;
  adapter.is_ultra = extended[13] & 0x08;
  // This flag later raises max_luns from 8 to 32 and makes init_mailboxes send SET CCB FORMAT, so
  // it must be settled before set_limits.
  adapter.extended_luns = generation == '5' || (generation == '4' && adapter.is_wide);
  if (generation == '5' && !read_termination(adapter)) return false;
  if (generation < '4') {
    assume_permissions(adapter, inquiries);
  } else if (!read_permissions(adapter, generation)) {
    return false;
  }
  set_limits(adapter, generation);

  // The byte counts units of 4096, so 0xDC becomes 0xDC000. Zero stays zero and is reported as no
  // BIOS address.
  adapter.bios_address = extended[1] * 4096u;
  const bool is_old_445 = compare_versions(adapter.model_name, "BT-445S") == 0 &&
                          adapter.bios_address != 0 && !is_at_least(adapter, "3.37");
  // Bouncing is needed only when memory extends past 16 MiB. Besides ISA boards it covers a
  // BT-445S with a BIOS address and firmware before 3.37. apply_options lowers the queue depths
  // when this is set.
  adapter.bounces_buffers = (adapter.bus == ISA || is_old_445) && kern::top_of_memory() > ISA_END;
  return true;
}

// Sends no commands: everything comes from the card information already held in the adapter or
// from fixed values. For that reason it cannot fail, unlike read_multimaster.
void read_flashpoint(Adapter& adapter) {
  const FPT_CardInfo& card = adapter.flashpoint;
  kern::format(adapter.model_name, sizeof adapter.model_name, "BT-%.3s", card.model);
  kern::format(adapter.firmware_version, sizeof adapter.firmware_version, "5.02");
  adapter.scsi_id = card.scsi_id;
  adapter.extended_translation = card.flags & FPT_EXTENDED_TRANSLATION;
  adapter.parity_checking = card.flags & FPT_PARITY;
  // The flag has the opposite sense: a card marked for soft reset gets no bus reset.
  adapter.bus_reset = !(card.flags & FPT_SOFT_RESET);
  adapter.level_interrupt = adapter.supports_scam = adapter.is_ultra = adapter.extended_luns =
      adapter.knows_termination = true;
  adapter.is_wide = card.flags & FPT_WIDE;
  adapter.low_terminated = card.flags & FPT_LOW_TERMINATED;
  adapter.high_terminated = card.flags & FPT_HIGH_TERMINATED;
  adapter.scam_enabled = card.flags & FPT_SCAM;
  adapter.scam_level_2 = card.flags & FPT_SCAM_LEVEL_2;
  adapter.driver_segment_limit = MAX_SEGMENTS;
  adapter.max_targets = adapter.is_wide ? 16 : 8;
  adapter.max_luns = 32;
  adapter.driver_queue_depth = adapter.adapter_queue_depth = 255;
  adapter.synchronous_permitted = card.synchronous_permitted;
  adapter.fast_permitted = card.fast_permitted;
  adapter.ultra_permitted = card.ultra_permitted;
  adapter.wide_permitted = card.wide_permitted;
  adapter.disconnect_permitted = card.disconnect_permitted;
  adapter.tagged_queuing_permitted = ALL_TARGETS;
}

// Has to run after the adapter has been read, because it depends on bounces_buffers and narrows
// the tag permissions found there. Without options the defaults apply.
void apply_options(Adapter& adapter) {
  const DriverOptions* const options = adapter.options;
  for (int target = 0; target < MAX_TARGETS; ++target) {
    const uint8_t depth = options ? options->queue_depth[target] : 0;
    // A depth of 0 in the options means no choice was made. The result is then 3 with bounced
    // buffers, else 0, which the report calls "Automatic".
    adapter.queue_depth[target] = depth ? depth : adapter.bounces_buffers ? 3 : 0;
  }
  adapter.untagged_queue_depth = adapter.bounces_buffers ? 2 : 3;
  adapter.common_queue_depth = options ? options->common_queue_depth : 0;
  // A common depth caps the untagged depth, so 2 lowers the usual 3 to 2. Zero means no common
  // depth and must not act as a cap.
  if (adapter.common_queue_depth > 0 && adapter.common_queue_depth < adapter.untagged_queue_depth)
    adapter.untagged_queue_depth = adapter.common_queue_depth;
  // By default a target gets tags only if it may also disconnect.
  adapter.tagged_queuing_permitted &= adapter.disconnect_permitted;
  if (options) {
    const uint16_t mask = options->tagged_queuing_mask;
    // Bits inside the mask come from the options and the others keep their value: permitted 0xFFFF
    // with mask 0x0003 and option 0x0001 gives 0xFFFD. This follows the disconnect test, so a
    // choice made in the options stands.
    adapter.tagged_queuing_permitted = static_cast<uint16_t>(
        (options->tagged_queuing_permitted & mask) | (adapter.tagged_queuing_permitted & ~mask));
  }
  // Counted in seconds, as BusLogic_TargetDeviceInquiry multiplies it by 1000 for a delay in
  // milliseconds.
  adapter.bus_settle_time = options && options->bus_settle_time ? options->bus_settle_time : 2;
}

// The report.

[[gnu::format(printf, 2, 3)]] void say(Adapter& adapter, const char* format, ...) {
  char text[200];
  va_list arguments;
  va_start(arguments, format);
  kern::format_list(text, sizeof text, format, arguments);
  va_end(arguments);
  // The finished text goes through "%s" so that a percent sign in it is not taken for another
  // conversion.
  BusLogic_Message(INFO, &adapter, "%s", text);
}

constexpr const char* on_off(bool on) { return on ? "Enabled" : "Disabled"; }

/// One word for masks that are all the same, else a letter for each target.
class TargetText {
 public:
  explicit TargetText(const Adapter& adapter) : adapter_(adapter) {
    // Leaves out the adapter itself, which is no target of its own. With 8 targets and SCSI ID 7
    // this is 0xFF without 0x80, so 0x7F.
    all_ = static_cast<uint16_t>((1u << adapter.max_targets) - 1) &
           static_cast<uint16_t>(~(1u << adapter.scsi_id));
  }
  uint16_t all() const { return all_; }

  // Bits outside all_ are dropped first, so they cannot turn "Enabled" into letters. With SCSI ID
  // 7 on a bus of 8, mask 0x03 gives "YYNNNNN#".
  const char* permissions(uint16_t mask) {
    mask &= all_;
    if (mask == 0) return "Disabled";
    if (mask == all_) return "Enabled";
    return letters([=](int target) { return mask >> target & 1 ? 'Y' : 'N'; });
  }

  // Puts three masks into one text. With SCSI ID 7 on a bus of 8, synchronous 0x07, fast 0x03 and
  // ultra 0x01 give "UFSNNNN#".
  const char* synchronous() {
    const uint16_t synchronous = adapter_.synchronous_permitted & all_;
    const uint16_t fast = adapter_.fast_permitted & all_, ultra = adapter_.ultra_permitted & all_;
    // Older firmware on other buses does not fill in the fast mask, so a speed such as "Slow"
    // would claim more than is known.
    const bool knows_speed =
        is_flashpoint(adapter_) || adapter_.bus == EISA || adapter_.firmware_version[0] >= '4';
    if (synchronous == 0) return "Disabled";
    if (!knows_speed) return "Enabled";
    if (synchronous == all_ && fast == 0) return "Slow";
    if (fast == all_ && ultra == 0) return "Fast";
    if (ultra == all_) return "Ultra";
    return letters([=](int target) {
      if (!(synchronous >> target & 1)) return 'N';
      if (!(fast >> target & 1)) return 'S';
      return ultra >> target & 1 ? 'U' : 'F';
    });
  }

 private:
  template <typename Function>
  const char* letters(Function letter) {
    // Writes one character per target, with '#' at the adapter's own ID. The result points into
    // text_, so it lasts only as long as the object and is overwritten by the next text that needs
    // letters.
    int target = 0;
    for (; target < adapter_.max_targets; ++target)
      text_[target] = target == adapter_.scsi_id ? '#' : letter(target);
    text_[target] = 0;
    return text_;
  }

  const Adapter& adapter_;
  uint16_t all_;
  char text_[MAX_TARGETS + 1];
};

// A single number is printed only if every target up to max_targets has the same depth as target
// 0. The calls to say together form one line.
void report_queue_depths(Adapter& adapter) {
  bool are_equal = true;
  for (int target = 1; target < adapter.max_targets; ++target)
    are_equal &= adapter.queue_depth[target] == adapter.queue_depth[0];
  say(adapter, "  Tagged Queue Depth: ");
  if (!are_equal) {
    say(adapter, "Individual");
  } else if (adapter.queue_depth[0] > 0) {
    say(adapter, "%d", adapter.queue_depth[0]);
  } else {
    say(adapter, "Automatic");
  }
  say(adapter, ", Untagged Queue Depth: %d\n", adapter.untagged_queue_depth);
}

void report_termination(Adapter& adapter) {
  if (!adapter.knows_termination) return;
  // A wide bus has two halves that are terminated separately, so both are named. For a narrow one
  // only the low half is reported.
  const bool low = adapter.low_terminated, high = adapter.high_terminated;
  const char* const wide = low    ? high ? "Both Enabled" : "Low Enabled"
                           : high ? "High Enabled"
                                  : "Both Disabled";
  say(adapter, "  SCSI Bus Termination: %s", adapter.is_wide ? wide : on_off(low));
  if (adapter.supports_scam) {
    say(adapter, ", SCAM: %s",
        !adapter.scam_enabled  ? "Disabled"
        : adapter.scam_level_2 ? "Enabled, Level 2"
                               : "Enabled, Level 1");
  }
  say(adapter, "\n");
}

}  // namespace

// Works like strcmp: negative, zero or positive at the first difference. A text that ends early
// sorts first, so "4.2" comes before "4.25" and "5.06" before "5.06L". Model names are compared
// for equality with it too.
int compare_versions(const char* a, const char* b) {
  while (*a && *a == *b) ++a, ++b;
  return static_cast<uint8_t>(*a) - static_cast<uint8_t>(*b);
}

// Both kinds of adapter end up with the same fields, after which the options are applied on top.
// After false the adapter is only partly filled and should not be set up further.
bool BusLogic_ReadHostAdapterConfiguration(Adapter& adapter) {
  if (is_flashpoint(adapter)) {
    read_flashpoint(adapter);
  } else if (!read_multimaster(adapter)) {
    return false;
  }
  adapter.initial_ccbs = 28;
  adapter.incremental_ccbs = CcbGroup::COUNT;
  kern::format(adapter.full_model_name, sizeof adapter.full_model_name, "BusLogic %s",
               adapter.model_name);
  apply_options(adapter);
  return true;
}

// Only prints, so the configuration must have been read successfully before. Texts that depend on
// a value being present test it against zero first.
void BusLogic_ReportHostAdapterConfiguration(Adapter& adapter) {
  say(adapter, "Configuring BusLogic Model %s %s%s%s%s SCSI Host Adapter\n", adapter.model_name,
      BUS_NAMES[adapter.bus], adapter.is_wide ? " Wide" : "",
      adapter.is_differential ? " Differential" : "", adapter.is_ultra ? " Ultra" : "");
  say(adapter, "  Firmware Version: %s, I/O Address: 0x%X, IRQ Channel: %d/%s\n",
      adapter.firmware_version, adapter.io_address, adapter.irq,
      adapter.level_interrupt ? "Level" : "Edge");
  if (adapter.bus == PCI) {
    say(adapter, "  PCI Bus: %d, Device: %d, Address: ", adapter.pci_bus, adapter.pci_device);
    if (adapter.pci_address > 0) {
      say(adapter, "0x%X, ", adapter.pci_address);
    } else {
      say(adapter, "Unassigned, ");
    }
  } else {
    say(adapter, "  DMA Channel: ");
    if (adapter.dma_channel > 0) {
      say(adapter, "%d, ", adapter.dma_channel);
    } else {
      say(adapter, "None, ");
    }
    if (adapter.bios_address > 0) {
      say(adapter, "BIOS Address: 0x%X, ", adapter.bios_address);
    } else {
      say(adapter, "BIOS Address: None, ");
    }
  }
  say(adapter, "Host Adapter SCSI ID: %d\n", adapter.scsi_id);
  say(adapter, "  Parity Checking: %s, Extended Translation: %s\n", on_off(adapter.parity_checking),
      on_off(adapter.extended_translation));
  // Two objects are needed because each returns a pointer into its own buffer and both texts go
  // into the same call. They can be reused for the next line, since the previous one has been
  // formatted by then.
  TargetText first(adapter), second(adapter);
  say(adapter, "  Synchronous Negotiation: %s, Wide Negotiation: %s\n", first.synchronous(),
      second.permissions(adapter.wide_permitted));
  say(adapter, "  Disconnect/Reconnect: %s, Tagged Queuing: %s\n",
      first.permissions(adapter.disconnect_permitted),
      second.permissions(adapter.tagged_queuing_permitted));
  // The adapter's segment limit and the mailbox count are set by read_multimaster but not by
  // read_flashpoint, so they are printed only here.
  if (is_multimaster(adapter)) {
    say(adapter, "  Scatter/Gather Limit: %d of %d segments, Mailboxes: %d\n",
        adapter.driver_segment_limit, adapter.adapter_segment_limit, adapter.mailbox_count);
    say(adapter, "  Driver Queue Depth: %d, Host Adapter Queue Depth: %d\n",
        adapter.driver_queue_depth, adapter.adapter_queue_depth);
  } else {
    say(adapter, "  Driver Queue Depth: %d, Scatter/Gather Limit: %d segments\n",
        adapter.driver_queue_depth, adapter.driver_segment_limit);
  }
  report_queue_depths(adapter);
  report_termination(adapter);
}

namespace {

/// New rings of empty mailboxes, at the same place when the adapter was there before.
bool init_mailboxes(Adapter& adapter) {
  // 16 bytes cover one outgoing and one incoming mailbox together: 211 mailboxes take 3376 bytes
  // and 32 take 512.
  const uint32_t size = adapter.mailbox_count * 16u;
  if (!adapter.mailboxes) {
    adapter.mailboxes = kern::allocate_coherent(adapter.device, size, &adapter.mailboxes_address,
                                                kern::Wait::NEVER);
    if (!adapter.mailboxes) return BusLogic_Failure(adapter, "MAILBOX ALLOCATION");
  }
  // The rings are cleared before the adapter is given their address, so it cannot find old entries
  // from an earlier run.
  for (uint32_t i = 0; i < size; ++i) static_cast<uint8_t*>(adapter.mailboxes)[i] = 0;
  // Both positions go back to the first mailbox, because the adapter is told about the rings
  // afresh below. The incoming ring starts right after the last outgoing mailbox.
  adapter.outgoing = adapter.next_outgoing = static_cast<OutgoingMailbox*>(adapter.mailboxes);
  adapter.incoming = adapter.next_incoming =
      reinterpret_cast<IncomingMailbox*>(adapter.outgoing + adapter.mailbox_count);

  // Packed, because the firmware gets these bytes as they lie in memory. Without it, padding after
  // count would move the address and make the request 8 bytes long instead of 5.
  struct [[gnu::packed]] {
    uint8_t count;
    uint32_t address;
  } const request = {static_cast<uint8_t>(adapter.mailbox_count), adapter.mailboxes_address};
  const uint8_t one = 1;
  const auto send = [&](Opcode opcode, const void* parameters, int length, const char* name) {
    // No reply is expected here, so zero bytes is a success and only a negative result is a
    // failure.
    return BusLogic_Command(adapter, opcode, parameters, length, nullptr, 0) >= 0 ||
           BusLogic_Failure(adapter, name);
  };
  // The commands run from left to right and stop at the first failure. A command for a feature the
  // adapter lacks is skipped and counts as done.
  return send(MAILBOX_INITIALIZATION, &request, sizeof request, "MAILBOX INITIALIZATION") &&
         (!adapter.supports_round_robin ||
          send(ENABLE_ROUND_ROBIN, &one, 1, "ENABLE STRICT ROUND ROBIN MODE")) &&
         (!adapter.extended_luns || send(SET_CCB_FORMAT, &one, 1, "SET CCB FORMAT"));
}

}  // namespace

// May run again for an adapter already in use: the per-target state and mailboxes start over,
// while the mailbox memory is kept. The configuration must have been read, since it sets the
// mailbox count and the optional commands.
bool BusLogic_InitializeHostAdapter(Adapter& adapter) {
  adapter.first_completed = adapter.last_completed = nullptr;
  for (int target = 0; target < MAX_TARGETS; ++target) {
    adapter.flags[target].uses_tags = adapter.flags[target].has_succeeded = false;
    adapter.active_commands[target] = 0;
    adapter.commands_since_reset[target] = 0;
  }
  if (is_multimaster(adapter) && !init_mailboxes(adapter)) return false;
  const char* const text = "*** %s Initialized Successfully ***\n";
  // A repeated run is announced as a warning, the first one as information. The flag is set only
  // after the mailboxes have succeeded.
  if (adapter.is_initialized) {
    BusLogic_Message(WARNING, &adapter, text, adapter.full_model_name);
  } else {
    BusLogic_Message(INFO, &adapter, text, adapter.full_model_name);
    BusLogic_Message(INFO, &adapter, "\n");
  }
  adapter.is_initialized = true;
  return true;
}

// Waits for the bus to settle in every case, even when the questions after it are skipped because
// of a FlashPoint or an option.
bool BusLogic_TargetDeviceInquiry(Adapter& adapter) {
  kern::delay_milliseconds(adapter.bus_settle_time * 1000u);
  if (is_flashpoint(adapter) || (adapter.options && adapter.options->inhibit_target_inquiry))
    return true;
  if (is_at_least(adapter, "4.25")) {
    uint8_t targets[2];
    if (!ask(adapter, INQUIRE_TARGET_DEVICES, "INQUIRE TARGET DEVICES", targets)) return false;
    // One bit stands for each target, so a word of 0x0041 marks targets 0 and 6 as present.
    for (int i = 0; i < MAX_TARGETS; ++i) adapter.flags[i].exists = word_at(targets, 0) >> i & 1;
  } else {
    uint8_t targets[8];
    if (!ask(adapter, INQUIRE_INSTALLED_DEVICES, "INQUIRE INSTALLED DEVICES ID 0 TO 7", targets))
      return false;
    // Older firmware answers with one byte per target, and anything but zero means present. Only
    // targets 0 to 7 are covered; the flags of the others stay as they were.
    for (int i = 0; i < 8; ++i) adapter.flags[i].exists = targets[i] != 0;
  }
  uint8_t setup[34];
  if (!ask_with_length(adapter, INQUIRE_SETUP_INFORMATION, "INQUIRE SETUP INFORMATION", setup))
    return false;
  // The letter takes part in the comparison, so "5.06K" does not qualify while "5.06L" and "5.07"
  // do.
  if (is_at_least(adapter, "5.06L")) {
    // Targets 0 to 7 have their bits in one byte and 8 to 15 in another, so target 10 is bit 2 of
    // setup[33].
    for (int i = 0; i < MAX_TARGETS; ++i)
      adapter.flags[i].uses_wide = (i < 8 ? setup[21] >> i : setup[33] >> (i - 8)) & 1;
  }
  uint8_t periods[16];
  // Firmware before generation 3 is not sent this command and succeeds at once.
  return adapter.firmware_version[0] < '3' ||
         ask_with_length(adapter, INQUIRE_SYNCHRONOUS_PERIOD, "INQUIRE SYNCHRONOUS PERIOD",
                         periods);
}

}  // namespace buslogic
