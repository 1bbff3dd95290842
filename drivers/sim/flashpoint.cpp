// A host adapter without firmware: a chip with a small sequencer and a bus master, behind which the
// driver speaks the SCSI protocol itself.

#include <algorithm>
#include <array>
#include <utility>

#include "drivers/sim/dma.h"
#include "drivers/sim/models.h"
#include "drivers/sim/scsi_bus.h"

namespace sim {
namespace {

/// Those that do something; the others only keep what is written.
enum Register : uint32_t {
  POWER = 0x0F,
  HOST_COUNT = 0x18,
  HOST_CONTROL = 0x1B,
  HOST_ADDRESS = 0x1C,
  EEPROM = 0x22,
  LIST_SIZE = 0x28,
  PAGE = 0x29,
  REVISION = 0x33,
  STACK = 0x34,
  STACK_ADDRESS = 0x35,
  MASTER_STATUS = 0x36,
  HOST_STATUS = 0x37,
  FIFO_COUNT = 0x38,
  ENABLES = 0x40,
  INTERRUPTS = 0x42,
  SIGNALS = 0x44,
  CONTROL = 0x45,
  PORT = 0x46,
  COUNT = 0x48,
  FIFO = 0x4C,
  SEQUENCER_PLACE = 0x4F,
  OWN_IDS = 0x50,
  ARBITRATION_ID = 0x52,
  TARGET = 0x53,
  RATES = 0x54,
  START_DATA = 0x64,
  START_MESSAGE = 0x65,
  START = 0x67,
  STATUS_BYTE = 0x68,
  LAST_MESSAGE = 0x69,
  TIMER = 0x6C,
  CLOCK = 0x6D,
  FIFO_PENDING = 0x70,
  FIFO_STATUS = 0x71,
  GATE = 0x73,
  DATA = 0x74,
  // From here to the end of the ports lies a window onto 128 bytes of memory_. PROGRAM_PAGE in
  // PAGE picks which of the two arrays, so the driver has to set it before it writes a list or a
  // program.
  MEMORY = 0x80
};
constexpr uint32_t PORTS = 256;

// Interrupts.
constexpr uint16_t TIMED_OUT = 0x0001, RESELECTED = 0x0002, PARITY_ERROR = 0x0020,
                   BUS_WAS_RESET = 0x0080, DISCONNECTED = 0x0100, PHASE_CHANGED = 0x0200,
                   COMPLETED = 0x0800, UNEXPECTED = 0x1000, REQUESTED = 0x2000,
                   COUNT_IS_ZERO = 0x4000, BUS_IS_FREE = 0x8000;
constexpr uint8_t LIST_ON = 0x01, PROGRAM_PAGE = 0x02, HELD = 0x08, IS_NARROW = 0x10;  // PAGE
constexpr uint8_t ATTENTION = 0x08, ACKNOWLEDGE = 0x10, REQUEST = 0x20, BUSY = 0x40;   // SIGNALS
constexpr uint8_t FIFO_IS_EMPTY = 0x40, HOST_IS_DONE = 0x01, INTERRUPTS_NOW = 0x20;
constexpr uint8_t SELECT = 0x55, SELECT_PLAINLY = 0x44;  // CONTROL; plainly: without attention
constexpr uint8_t TO_HOST = 0xE0, FROM_HOST = 0xB0, TAKE_BYTES = 0xC8, SEND_PADS = 0x8C;  // PORT
// RUN_ALL lacks 0x20, so it waits for a selection; on_selected() adds the bit, and Start() then
// sees 0x74.
constexpr uint8_t RUN_ALL = 0x54, MOVE_DATA = 0xCA;  // starts of the sequencer

/// The part of the sequencer's program that stays; the words before it are written each time.
constexpr uint32_t FIXED_PROGRAM = 0x10, LAST_COMES = 0x6800;
// These words aren't interpreted. Start() compares the driver's copy with them, from byte 0x20 of
// memory_[1] on, and what the chip does in this part is written out in Advance() and Follow().
constexpr uint16_t PROGRAM[] = {0x4812, 0x2C13, 0x8802, 0x4912, 0x571D, 0x0C02, 0x2219,
                                0x4401, 0x571D, 0x0C04, 0x2224, 0x4407, 0x8801, 0x5524,
                                0x4400, 0x5725, 0x0C00, 0x2225, 0x4407, 0x8808, 0x8810,
                                0x8810, 0x8804, 0x8810, 0x1307, 0x2100, 0x8810};

/// Words by a clock and a data line, with a command before each.
class SerialMemory {
 public:
  explicit SerialMemory(std::vector<uint16_t> words) : words_(std::move(words)) {}

  size_t size() const { return words_.size(); }
  uint16_t word(size_t place) const { return words_[place]; }
  bool data() const { return out_ >> 15 & 1; }

  // Takes the state of all three lines at once. A bit counts when the clock rises while the memory
  // stays selected; dropping the selection ends the command, and Finish() carries it out.
  void set(bool selected, bool clock, bool data) {
    const bool rises = !std::exchange(clock_, clock) && clock;
    if (!selected) {
      if (is_selected_) Finish();
      is_selected_ = false;
    } else if (!std::exchange(is_selected_, true)) {
      bits_ = count_ = out_ = 0;
    } else if (rises) {
      bits_ = bits_ << 1 | data;
      ++count_;
      // The head is a start bit, two command bits and the address. With 512 words it has 13 bits:
      // 0x180A gives command 0x180A >> 10 = 6, READ, and address 0x180A & 511 = 10.
      const uint32_t head = HeadSize();
      if (count_ == head) {
        command_ = bits_ >> (head - 3);
        address_ = bits_ & (words_.size() - 1);
      } else if (count_ > head && command_ == READ) {
        // The first clock after the head loads the whole word and the next 15 shift it, so a full
        // read takes head + 16 clocks.
        out_ = count_ == head + 1 ? words_[address_] : out_ << 1;
      }
    }
  }

 private:
  enum : uint32_t { ENABLE = 4, WRITE = 5, READ = 6 };
  uint32_t HeadSize() const { return words_.size() > 256 ? 3 + 10 : 3 + 8; }

  void Finish() {
    const uint32_t head = HeadSize();
    // With a head of 11 bits, 0x4C0 is such a command: bit 11 - 5 = 6 is set and gives leave to
    // write, while 0x400 takes it away.
    if (count_ == head && command_ == ENABLE) {
      can_write_ = bits_ >> (head - 5) & 1;
    } else if (count_ == head + 16 && command_ == WRITE) {
      if (!can_write_) kern::finding("the EEPROM is written without leave to");
      words_[address_] = static_cast<uint16_t>(bits_);
    } else if (count_ > 0 && !(command_ == READ && count_ == head + 16)) {
      kern::finding("the EEPROM gets %u bits", count_);
    }
    count_ = 0;
  }

  std::vector<uint16_t> words_;
  bool is_selected_ = false, clock_ = false, can_write_ = false;
  uint32_t bits_ = 0, count_ = 0, command_ = 0, address_ = 0, out_ = 0;
};

std::vector<uint16_t> MakeSettings(ModelOptions& options) {
  const bool is_narrow = take_text(options, "bus", "wide") == "narrow";
  std::vector<uint16_t> words(is_narrow ? 256 : 512);
  words[1] = 0x4641;
  words[2] = 0x3920;  // 950, or 930
  words[3] = is_narrow ? 0x3033 : 0x3035;
  words[8] = static_cast<uint16_t>(take_number(options, "settings", 0x1C1F, 16));
  constexpr uint16_t SCAM[] = {0, 0x04, 0x0C};
  words[10] = SCAM[take_number(options, "scam", 0) % 3];
  words[12] = 7;
  for (size_t pair = 0; pair < 8; ++pair) words[19 + pair] = is_narrow ? 0x4343 : 0xC3C3;
  // Word 0 is the sum of the others modulo 65536, so it is worked out after they are all filled
  // in. With eeprom=bad it ends up one too high, and the sum doesn't hold.
  for (size_t i = 1; i < words.size(); ++i) words[0] = static_cast<uint16_t>(words[0] + words[i]);
  if (take_text(options, "eeprom", "good") == "bad") ++words[0];
  return words;
}

class Flashpoint : public kern::Model, ScsiBus::Initiator {
 public:
  explicit Flashpoint(ModelOptions& options)
      : bus_(options, *this),
        settings_(MakeSettings(options)),
        is_narrow_(settings_.size() == 256) {
    const kern::PciDevice device =
        kern::place_pci_device(0x104B, 0x8130, {{0, PORTS, false}, {0, 4096, true}});
    base_ = device.resources[0].start;
    irq_ = device.irq;
    stack_[0] = 1;  // as the BIOS leaves it when it doesn't use the card
    if (take_text(options, "bios", "idle") == "active") {
      const auto scam = static_cast<uint8_t>(settings_.word(10));
      const std::array<uint8_t, 5> used = {0x03, 0x1F, 0x1C, scam, 0x07};
      std::ranges::copy(used, stack_.begin());
      std::fill_n(stack_.begin() + used.size(), 8, is_narrow_ ? 0x77 : 0xFF);
      registers_[ARBITRATION_ID] = 7;
      registers_[CLOCK] = 0x13;
      registers_[TIMER] = 0xB1;
    }
    kern::occupy(*this, base_, PORTS);
    kern::add_pci_device(device);
  }

  uint32_t read(uint32_t address, int size) override {
    uint32_t value = 0;
    // Goes from the highest byte down: the identity bytes 4B 10 30 81 read as one number give
    // 0x8130104B. Each byte is a read of its own, so FIFO gives up a byte of the target's even as
    // part of a wider access.
    for (int i = size - 1; i >= 0; --i)
      value = value << 8 | ReadByte(address - base_ + static_cast<uint32_t>(i));
    return value;
  }

  void write(uint32_t address, int size, uint32_t value) override {
    // Lowest byte first, each with its own effect: 0x4000 written to INTERRUPTS clears nothing in
    // the lower half and COUNT_IS_ZERO in the upper.
    for (int i = 0; i < size; ++i, value >>= 8)
      WriteByte(address - base_ + static_cast<uint32_t>(i), static_cast<uint8_t>(value));
  }

  std::string dump() override { return bus_.dump(); }

  bool poke(std::string_view event) override {
    if (event == "reset") {
      is_resetting_ = true;
      kern::after(100, [this] { is_resetting_ = false; });
      ResetBus();
    } else if (event == "stray") {
      kern::stray_interrupt(irq_);
    } else {
      return bus_.poke(event);
    }
    return true;
  }

 private:
  /// What the sequencer does when the target requests a byte.
  enum Mode {
    NOTHING,
    RUN,       ///< its program
    WATCH,     ///< what phase there is
    FOLLOW,    ///< a disconnection or a status by itself
    COMPLETE,  ///< the command, after its status
    MOVE,      ///< data
    MOVED      ///< all data that there was
  };

  // Registers.

  uint32_t Number(uint32_t place, uint32_t size) const {
    return get_number(registers_, place, size);
  }

  void Update() {
    // The line is a level made of three things: causes, ENABLES and HELD. Whatever changes one of
    // them has to call this, or the line keeps an old state.
    is_interrupting_ = (interrupts_ & Number(ENABLES, 2)) && !(registers_[PAGE] & HELD);
    kern::set_interrupt(*this, irq_, is_interrupting_, kern::Trigger::LEVEL);
  }
  void Raise(uint16_t cause) {
    interrupts_ |= cause;
    Update();
  }

  uint8_t ReadByte(uint32_t place) {
    constexpr std::array<uint8_t, 4> IDENTITY = {0x4B, 0x10, 0x30, 0x81};
    if (place < IDENTITY.size()) return IDENTITY[place];
    if (place >= MEMORY) return Memory()[place - MEMORY];
    switch (place) {
      case EEPROM:
        return static_cast<uint8_t>((registers_[place] & 0x7E) | 0x80 | settings_.data());
      case PAGE:
        return registers_[place] | (is_narrow_ ? IS_NARROW : 0);
      case REVISION:
        return 0x0F;
      case STACK:
        return stack_[registers_[STACK_ADDRESS]];
      case HOST_STATUS:
        return (host_is_done_ ? HOST_IS_DONE : 0) | (is_interrupting_ ? INTERRUPTS_NOW : 0);
      case INTERRUPTS:
        return static_cast<uint8_t>(interrupts_);
      case INTERRUPTS + 1:
        return static_cast<uint8_t>(interrupts_ >> 8);
      case SIGNALS:
        return Signals();
      case CONTROL:
        return registers_[place] | (is_resetting_ ? 2 : 0);
      case FIFO:
        if (!Flushes(TAKE_BYTES)) kern::finding("the empty FIFO is read");
        return Flushes(TAKE_BYTES) ? FlushByte(0) : 0;
      case TARGET:
        return static_cast<uint8_t>(reselecting_ << 4 | (registers_[place] & 0x0F));
      case FIFO_STATUS:
        return Flushes(TAKE_BYTES) ? 0 : FIFO_IS_EMPTY;
      case DATA:
        return DataLines();
      case MASTER_STATUS:  // it is quick
      case FIFO_COUNT:
      case FIFO_PENDING:
      case SEQUENCER_PLACE:
        return 0;
      default:
        return registers_[place];
    }
  }

  void WriteByte(uint32_t place, uint8_t value) {
    if (place >= MEMORY) {
      Memory()[place - MEMORY] = value;
      return;
    }
    // Kept for registers with effects too, since later steps read them from here. SIGNALS and PAGE
    // need the old value to tell an edge from a line that stays.
    const uint8_t before = std::exchange(registers_[place], value);
    switch (place) {
      case EEPROM:
        if (value & 0x20) settings_.set(value & 0x08, value & 0x04, value & 0x02);
        break;
      case STACK:
        stack_[registers_[STACK_ADDRESS]] = value;
        break;
      case PAGE:
        Update();
        if (value & ~before & LIST_ON) StartHost();
        if (!(value & LIST_ON) && before & LIST_ON) pieces_.clear();
        break;
      case ENABLES:
      case ENABLES + 1:
        Update();
        break;
      case HOST_CONTROL:
        StartHost();
        break;
      case INTERRUPTS:
      case INTERRUPTS + 1:
        // Ones clear, zeros keep: 0x40 in the second byte becomes 0x4000. The shift depends on
        // which of the two bytes is written.
        interrupts_ &= static_cast<uint16_t>(~(value << 8 * (place - INTERRUPTS)));
        Update();
        break;
      case SIGNALS:
        SetSignals(before, value);
        bus_.scam_devices().follow(value, OwnData());
        break;
      case DATA:
        bus_.scam_devices().follow(registers_[SIGNALS], OwnData());
        break;
      case CONTROL:
        bus_.stop_calling();
        if (value == 2) ResetBus();
        if (value != SELECT && value != SELECT_PLAINLY) break;
        if (registers_[POWER] & 1) kern::finding("the card shall select a target without power");
        bus_.call(registers_[TARGET] & 0x0F, value == SELECT, TimerLength());
        break;
      case PORT:
        // A new number makes timers that already run worthless: their callbacks compare the number
        // they captured and do nothing. So writing PORT without bit 0 stops the timer.
        ++timers_;
        if (value & 1)
          kern::after(TimerLength(), [this, timer = timers_] {
            if (timer == timers_) Raise(TIMED_OUT);
          });
        break;
      case FIFO:
        if (Flushes(SEND_PADS)) FlushByte(value);
        break;
      case TARGET:
        if (registers_[GATE] & 0x08) reselecting_ = value >> 4;
        break;
      case START_DATA:
      case START_MESSAGE:
      case START:
        Start(value);
        break;
      default:
        break;
    }
  }

  /// How long the timer runs, and a target is called that isn't there.
  uint64_t TimerLength() const {
    const uint8_t timer = registers_[TIMER];
    return timer == 0x99 || timer == 0xB1 ? 250'000 : 1000;
  }

  /// The sequencer's program, or lists for the bus master.
  std::array<uint8_t, 128>& Memory() { return memory_[(registers_[PAGE] & PROGRAM_PAGE) != 0]; }

  // The bus, as the driver sees it and moves it by hand.

  /// Who drives a line sees it too.
  uint8_t Signals() {
    const uint8_t own = registers_[SIGNALS];
    // On a free bus the lines are those the driver sets and those of SCAM devices. On a busy one
    // the state of the bus replaces what the driver wrote, except for its ACKNOWLEDGE.
    if (!bus_.is_busy()) return own | bus_.scam_devices().signals();
    return static_cast<uint8_t>((own & ACKNOWLEDGE) | (bus_.has_attention() ? ATTENTION : 0) |
                                BUSY | (bus_.requests() ? REQUEST : 0) | bus_.phase());
  }
  uint8_t DataLines() { return bus_.offered() | bus_.scam_devices().data() | OwnData(); }

  uint8_t OwnData() const { return registers_[PORT] & 2 ? registers_[DATA] : 0; }

  void SetSignals(uint8_t before, uint8_t now) {
    if (!bus_.is_busy()) return;
    bus_.set_attention(now & ATTENTION);
    // One byte by hand takes two writes: raising ACKNOWLEDGE exchanges it, dropping it lets the
    // target go on. Only edges count, so other signals can change while the line is held.
    if (now & ~before & ACKNOWLEDGE) {
      if (!bus_.requests())
        return kern::finding("a byte is acknowledged that the target hasn't sent");
      bus_.exchange(registers_[DATA]);
    } else if (before & ~now & ACKNOWLEDGE) {
      bus_.proceed();
    }
  }

  /// Whether the chip empties the present phase byte by byte.
  bool Flushes(uint8_t port) const {
    // The phase in SIGNALS has to match the target's, and its lowest bit, set when bytes come in,
    // has to suit the port: TAKE_BYTES for phases in, SEND_PADS for phases out.
    return bus_.requests() && registers_[PORT] == port &&
           bus_.phase() == (registers_[SIGNALS] & 7) && (bus_.phase() & 1) == (port == TAKE_BYTES);
  }
  uint8_t FlushByte(uint8_t out) {
    const uint8_t in = bus_.exchange(out);
    if (!bus_.requests()) bus_.proceed();
    return in;
  }

  void ResetBus() {
    bus_.reset();
    mode_ = NOTHING;
    Raise(BUS_WAS_RESET);
  }

  bool answers() const override {
    return registers_[OWN_IDS] & 0x80 && !(registers_[SIGNALS] & 0xC0);
  }
  // The start that Start() put off earlier runs now: RUN_ALL, 0x54 in START, becomes 0x74.
  void on_selected() override { Start(registers_[START] | 0x20); }
  void on_time_out() override { Raise(TIMED_OUT); }
  void on_reselected(unsigned target) override {
    reselecting_ = target;
    Report(RESELECTED);
  }
  void on_request() override {
    Raise(REQUESTED);
    Advance();
  }
  void on_free() override { Report(BUS_IS_FREE); }

  // The sequencer.

  void Start(uint8_t value) {
    // The low five bits count pairs of words: 0x28 gives word 16, the beginning of the fixed
    // program, and 0x2A word 20. RUN_ALL with 0x20 would give word 40, so it has a case of its
    // own.
    const auto word = static_cast<uint32_t>(value & 0x1F) * 2;
    if (!(value & 0x20) && value != MOVE_DATA) return;  // it waits for a selection
    last_comes_ = false;
    if (value == MOVE_DATA) {
      mode_ = MOVE;
    } else if (word < FIXED_PROGRAM) {
      mode_ = RUN;
      next_word_ = word;
    } else if (value == 0x28 || value == 0x2A) {
      mode_ = value == 0x28 ? WATCH : FOLLOW;
    } else if (value == (RUN_ALL | 0x20)) {
      mode_ = RUN;
      next_word_ = 0;
    } else {
      kern::finding("the sequencer has no start %#x", value);
    }
    const auto& program = memory_[1];
    for (uint32_t i = 0; i < std::size(PROGRAM); ++i) {
      if (get_number(program, 2 * (FIXED_PROGRAM + i), 2) != PROGRAM[i])
        return kern::finding("the sequencer is started without its program");
    }
    AdvanceSoon();
  }

  // Put off by one tick, so that the register write that led here can return first. Advance()
  // looks at the bus and mode_ afresh, so a call that has been overtaken follows the new state.
  void AdvanceSoon() {
    kern::after(1, [this] { Advance(); });
  }

  void Report(uint16_t cause) {
    // The sequencer rests before the driver hears of it. The other way round, this could undo a
    // start made by the interrupt's handler.
    mode_ = NOTHING;
    Raise(cause);
  }

  /// The target requests a byte, or the sequencer has something to do with the last request.
  void Advance() {
    if (!bus_.requests()) return;
    const bool has_data = bus_.phase() <= DATA_IN;
    // Half of the time the chip goes on to Follow() by itself, and otherwise it reports the phase,
    // so a driver has to cope with both. In WATCH and MOVED, COMMAND and data phases are always
    // reported.
    const bool is_followed = !has_data && bus_.phase() != COMMAND && bus_.random(2) == 0;
    switch (mode_) {
      case NOTHING:
        return;
      case RUN:
        return RunProgram();
      case MOVE:
        if (has_data) return MoveData();
        [[fallthrough]];
      case WATCH:
      case MOVED:
        if (!is_followed) return Report(PHASE_CHANGED);
        [[fallthrough]];
      case FOLLOW:
        mode_ = FOLLOW;
        return Follow();
      case COMPLETE:
        if (bus_.phase() != MESSAGE_IN || bus_.offered() != COMMAND_COMPLETE)
          return Report(UNEXPECTED);
        bus_.exchange(0);
        // Comes before proceed(), which can free the bus: on_free() then adds BUS_IS_FREE to a
        // cause that is already there.
        Report(COMPLETED);
        return bus_.proceed();
    }
  }

  void RunProgram() {
    for (;; ++next_word_) {
      const uint32_t word = get_number(memory_[1], 2 * next_word_, 2), kind = word >> 8;
      if (next_word_ >= FIXED_PROGRAM) {
        mode_ = WATCH;
        return Advance();
      }
      if (word == LAST_COMES) {
        last_comes_ = true;
      } else if (kind == 0x20) {
        // One less, because the loop adds it again: 0x2010 sets 0x0F and goes on at 0x10.
        next_word_ = (word & 0xFF) - 1;
      } else if (kind != 0x84 && kind != 0x86) {
        kern::finding("the sequencer doesn't know %#x", word);
        return Report(UNEXPECTED);
      } else if (bus_.phase() != (kind == 0x84 ? COMMAND : MESSAGE_OUT)) {
        // 0x84 sends its low byte as part of the command and 0x86 as part of a message, so 0x8412
        // sends 0x12. If the target is in another phase, nothing is sent and the driver has to
        // sort it out.
        return Report(PHASE_CHANGED);
      } else {
        // A target keeps asking for message bytes while attention is on, so it has to fall before
        // the last byte is acknowledged.
        if (std::exchange(last_comes_, false)) bus_.set_attention(false);
        // Moved on by hand, as the return skips the loop's step, and before proceed(), whose next
        // request can come back into this method.
        ++next_word_;
        bus_.exchange(static_cast<uint8_t>(word));
        return bus_.proceed();
      }
    }
  }

  void Follow() {
    if (bus_.phase() == STATUS) {
      registers_[STATUS_BYTE] = bus_.exchange(0);
      mode_ = COMPLETE;
      return bus_.proceed();
    }
    const uint8_t message = bus_.phase() == MESSAGE_IN ? bus_.offered() : 0;
    if (message != SAVE_POINTER && message != DISCONNECT) return Report(UNEXPECTED);
    bus_.exchange(0);
    if (message == DISCONNECT) {
      Report(DISCONNECTED);
    } else {
      // SAVE_POINTER needs no interrupt: pieces_ and COUNT already stand behind the last byte
      // moved, and the mode stays FOLLOW for what comes next.
      registers_[LAST_MESSAGE] = message;
    }
    bus_.proceed();
  }

  /// From now on the chip reaches this memory, and no other.
  void StartHost() {
    pieces_.clear();
    if (registers_[PAGE] & LIST_ON) {
      // The size counts 16 for an entry, so 0x30 means three; 0 means 16 entries, the whole 128
      // bytes.
      const size_t entries = registers_[LIST_SIZE] ? registers_[LIST_SIZE] / 16 : 16;
      for (size_t i = 0; i < entries; ++i) {
        const uint32_t address = get_number(memory_[0], 8 * i, 4),
                       length = get_number(memory_[0], 8 * i + 4, 4);
        // The top byte tells the direction, 0xA1 to the host and 0xA0 from it, and must fit PORT,
        // which therefore has to be written first. The lower 24 bits are the length.
        if (length >> 24 != (registers_[PORT] == TO_HOST ? 0xA1 : 0xA0))
          kern::finding("a list has an entry %#x", length);
        pieces_.push_back({address, length & 0xFFFFFF});
      }
    } else if (registers_[HOST_CONTROL] & 0x20) {
      pieces_.push_back({Number(HOST_ADDRESS, 4), Number(HOST_COUNT, 3)});
    }
    host_is_done_ = false;
    // The target may have been waiting in a data phase since before there was memory for it.
    AdvanceSoon();
  }

  /// Between memory and the target, until the phase ends or the count is zero.
  void MoveData() {
    const bool is_in = bus_.phase() == DATA_IN;
    // Without memory, or with PORT or the phase set differently, the request stays pending.
    // StartHost() or a new start tries again.
    if (pieces_.empty() || registers_[PORT] != (is_in ? TO_HOST : FROM_HOST) ||
        (registers_[SIGNALS] & 7) != bus_.phase())
      return;
    CheckAgreement();
    const uint32_t count = Number(COUNT, 3);
    const std::span<uint8_t> data = bus_.data();
    const size_t size = std::min<size_t>(count, data.size());
    if (length_of(pieces_) < size) kern::finding("the chip has no memory for all data");
    if (is_in && bus_.fails()) {
      scatter(pieces_, Bytes(size));
      Raise(PARITY_ERROR);
    } else if (is_in) {
      scatter(pieces_, data.first(size));
    } else {
      std::ranges::copy(gather(pieces_, size), data.begin());
    }
    // Leaves in pieces_ what is still to come, for a target that disconnects halfway: of two
    // pieces of 512 bytes, 700 used ones leave 0 and 324, the second 188 bytes further on.
    for (size_t rest = size; Piece & piece : pieces_) {
      const auto used = static_cast<uint32_t>(std::min<size_t>(rest, piece.length));
      piece = {piece.address + used, piece.length - used};
      rest -= used;
    }
    // Here the driver finds how many bytes are missing. It is written before the target moves on,
    // which can raise the next interrupt.
    put_number(registers_, COUNT, 3, static_cast<uint32_t>(count - size));
    host_is_done_ = count == size;
    if (host_is_done_) {
      mode_ = MOVED;
      Raise(COUNT_IS_ZERO);
    }
    bus_.move(size);
    // The target has more than the count allowed; in MOVED, Advance() reports that as a phase
    // change.
    if (bus_.requests()) return AdvanceSoon();
    bus_.proceed();
  }

  void CheckAgreement() const {
    const ScsiBus::Agreement& agreed = bus_.agreement();
    // Rates lie in groups of four, the last group first: target 12 has the first byte, target 0
    // the one at 12 and target 5 the one at 9.
    const uint8_t rate = registers_[RATES + (bus_.target() ^ 12)];
    // Bit 0x10 means narrow, so equality is the mismatch: 0x0F is right for a wide target with
    // offset 15.
    if (agreed.is_wide == ((rate & 0x10) != 0) || agreed.offset != (rate & 0x0F))
      kern::finding("the transfers of target %u are set to %#x, which it hasn't agreed to",
                    bus_.target(), rate);
  }

  ScsiBus bus_;
  SerialMemory settings_;
  // Worked out from settings_, which therefore has to be declared before it.
  const bool is_narrow_;
  uint32_t base_;
  int irq_;

  std::array<uint8_t, MEMORY> registers_{};
  std::array<uint8_t, 128> memory_[2] = {};  ///< lists; the sequencer's program
  std::array<uint8_t, 256> stack_{};
  std::vector<Piece> pieces_;  ///< of memory, for the data that comes next
  // Causes that the driver hasn't cleared, whether enabled or not; registers_ keeps only what was
  // last written there.
  uint16_t interrupts_ = 0;
  bool is_interrupting_ = false, host_is_done_ = false, is_resetting_ = false;
  unsigned reselecting_ = 0;  ///< the target
  unsigned timers_ = 0;

  Mode mode_ = NOTHING;
  uint32_t next_word_ = 0;
  bool last_comes_ = false;  ///< the next message byte is the last one
};

}  // namespace

std::unique_ptr<kern::Model> make_flashpoint(ModelOptions& options) {
  return std::make_unique<Flashpoint>(options);
}

}  // namespace sim
