// A host adapter without firmware: a chip with a small sequencer and a bus master, behind which the
// driver speaks the SCSI protocol itself. The disks are targets on a real bus: they disconnect,
// come back, and negotiate.

#include <algorithm>
#include <array>
#include <deque>
#include <map>
#include <optional>
#include <utility>

#include "drivers/sim/dma.h"
#include "drivers/sim/models.h"

namespace sim {
namespace {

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
constexpr uint8_t RUN_ALL = 0x54, MOVE_DATA = 0xCA;  // starts of the sequencer

enum Phase : uint8_t {
  DATA_OUT = 0,
  DATA_IN = 1,
  COMMAND = 4,
  STATUS = 5,
  MESSAGE_OUT = 6,
  MESSAGE_IN = 7
};

// SCSI messages.
enum : uint8_t {
  COMMAND_COMPLETE = 0,
  EXTENDED = 1,
  SAVE_POINTER = 2,
  RESTORE_POINTER = 3,
  DISCONNECT = 4,
  ABORT = 6,
  REJECT = 7,
  NO_OPERATION = 8,
  RESET_DEVICE = 12,
  ABORT_TAG = 13,
  TAG = 0x20,
  IDENTIFY = 0x80
};
enum : uint8_t { RATE = 1, WIDTH = 3 };  // extended ones

constexpr uint8_t IS_FULL = 0x28;  ///< a status

/// The part of the sequencer's program that stays; the words before it are written each time.
constexpr uint32_t FIXED_PROGRAM = 0x10, LAST_COMES = 0x6800;
constexpr uint16_t PROGRAM[] = {0x4812, 0x2C13, 0x8802, 0x4912, 0x571D, 0x0C02, 0x2219,
                                0x4401, 0x571D, 0x0C04, 0x2224, 0x4407, 0x8801, 0x5524,
                                0x4400, 0x5725, 0x0C00, 0x2225, 0x4407, 0x8808, 0x8810,
                                0x8810, 0x8804, 0x8810, 0x1307, 0x2100, 0x8810};

/// Words by a clock and a data line, with a command before each.
class SerialMemory {
 public:
  explicit SerialMemory(std::vector<uint16_t> words) : words_(std::move(words)) {}

  size_t size() const { return words_.size(); }
  bool data() const { return out_ >> 15 & 1; }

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
      const uint32_t head = HeadSize();
      if (count_ == head) {
        command_ = bits_ >> (head - 3);
        address_ = bits_ & (words_.size() - 1);
      } else if (count_ > head && command_ == READ) {
        out_ = count_ == head + 1 ? words_[address_] : out_ << 1;
      }
    }
  }

 private:
  enum : uint32_t { ENABLE = 4, WRITE = 5, READ = 6 };
  uint32_t HeadSize() const { return words_.size() > 256 ? 3 + 10 : 3 + 8; }

  void Finish() {
    const uint32_t head = HeadSize();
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
  for (size_t i = 1; i < words.size(); ++i) words[0] = static_cast<uint16_t>(words[0] + words[i]);
  if (take_text(options, "eeprom", "good") == "bad") ++words[0];
  return words;
}

class Flashpoint : public kern::Model {
 public:
  explicit Flashpoint(ModelOptions& options)
      : disks_(options),
        settings_(MakeSettings(options)),
        is_narrow_(settings_.size() == 256),
        is_bad_(take_text(options, "cable", "good") == "bad") {
    const kern::PciDevice device =
        kern::place_pci_device(0x104B, 0x8130, {{0, PORTS, false}, {0, 4096, true}});
    base_ = device.resources[0].start;
    irq_ = device.irq;
    for (Talent& talent : talents_) {
      const auto rarely = [&] { return disks_.random(4) == 0; };
      talent = {!rarely(), !rarely(), !rarely(), rarely(), {!rarely(), uint8_t{12}, uint8_t{15}}};
      if (rarely()) talent.best = {false, 50, 8};
    }
    stack_[0] = 1;  // as the BIOS leaves it when it doesn't use the card
    if (take_text(options, "bios", "idle") == "active") {
      constexpr std::array<uint8_t, 5> USED = {0x03, 0x1F, 0x1C, 0x00, 0x07};
      std::ranges::copy(USED, stack_.begin());
      std::fill_n(stack_.begin() + USED.size(), 8, is_narrow_ ? 0x77 : 0xFF);
      registers_[ARBITRATION_ID] = 7;
      registers_[CLOCK] = 0x13;
      registers_[TIMER] = 0xB1;
    }
    kern::occupy(*this, base_, PORTS);
    kern::add_pci_device(device);
  }

  uint32_t read(uint32_t address, int size) override {
    uint32_t value = 0;
    for (int i = size - 1; i >= 0; --i)
      value = value << 8 | ReadByte(address - base_ + static_cast<uint32_t>(i));
    return value;
  }

  void write(uint32_t address, int size, uint32_t value) override {
    for (int i = 0; i < size; ++i, value >>= 8)
      WriteByte(address - base_ + static_cast<uint32_t>(i), static_cast<uint8_t>(value));
  }

  std::string dump() override {
    return std::to_string(tasks_.size()) + " commands in the disks, " +
           std::to_string(ready_.size()) + " ready, " +
           (bus_ ? "phase " + std::to_string(bus_->phase) : "bus free") + "\n";
  }

  bool poke(std::string_view event) override {
    if (event == "reset") {
      is_resetting_ = true;
      kern::after(100, [this] { is_resetting_ = false; });
      ResetBus();
    } else if (event == "stray") {
      kern::set_interrupt(*this, irq_, true, kern::Trigger::EDGE);
      Update();
    } else {
      return disks_.poke(event);
    }
    return true;
  }

 private:
  /// A command in a disk.
  struct Task {
    unsigned target;
    int tag;  ///< -1: none
    bool may_disconnect;
    Bytes cdb;
    bool comes_after_error;  ///< others wait, so that it can ask what was wrong
    bool sends = false;      ///< the initiator
    bool has_begun = false, has_run = false;
    Bytes data = {};
    size_t at = 0, saved_at = 0;
    uint8_t status = GOOD;
  };

  /// The chip and a target, until that leaves the bus.
  struct Connection {
    unsigned target;
    uint64_t task = 0;  ///< 0: there is no command yet
    Phase phase = MESSAGE_OUT;
    bool requests = false;  ///< a byte, in this phase
    bool waits = false;     ///< for its disk
    bool may_disconnect = false, asks = false, leaves = false;
    int tag = -1;
    Bytes command = {}, from_initiator = {};
    std::deque<uint8_t> to_initiator = {};
    size_t chunk = 0;  ///< data bytes until the phase ends
  };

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

  struct Agreement {
    bool is_wide = false;
    uint8_t period = 0, offset = 0;
    bool has_asked = false;
  };

  /// What a target can do.
  struct Talent {
    bool knows_width, knows_rate, knows_tags;
    bool asks;  ///< for its best rate by itself, with the first command
    Agreement best;
  };

  // Registers.

  uint32_t Number(uint32_t place, uint32_t size) const {
    return get_number(registers_, place, size);
  }

  void Update() {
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
        interrupts_ &= static_cast<uint16_t>(~(value << 8 * (place - INTERRUPTS)));
        Update();
        break;
      case SIGNALS:
        SetSignals(before, value);
        break;
      case CONTROL:
        is_selecting_ = value == SELECT || value == SELECT_PLAINLY;
        if (value == 2) ResetBus();
        if (is_selecting_ && registers_[POWER] & 1)
          kern::finding("the card shall select a target without power");
        After(5, [this] { Arbitrate(); });
        break;
      case PORT:
        ++timers_;
        if (value & 1)
          kern::after(registers_[TIMER] == 0x99 ? 250'000 : 1000, [this, timer = timers_] {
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

  /// The sequencer's program, or lists for the bus master.
  std::array<uint8_t, 128>& Memory() { return memory_[(registers_[PAGE] & PROGRAM_PAGE) != 0]; }

  /// Unless the bus is reset before.
  template <typename Function>
  void After(uint64_t microseconds, Function function) {
    kern::after(microseconds, [this, function, resets = resets_] {
      if (resets == resets_) function();
    });
  }

  // The bus, as the driver sees it and moves it by hand.

  /// Who drives a line sees it too.
  uint8_t Signals() const {
    const uint8_t own = registers_[SIGNALS];
    if (!bus_) return own;
    return static_cast<uint8_t>((own & ACKNOWLEDGE) | (has_attention_ ? ATTENTION : 0) | BUSY |
                                (bus_->requests ? REQUEST : 0) | bus_->phase);
  }
  uint8_t DataLines() const {
    if (bus_ && bus_->requests && bus_->phase == MESSAGE_IN) return bus_->to_initiator.front();
    if (bus_ && bus_->requests && bus_->phase == STATUS) return tasks_.at(bus_->task).status;
    return registers_[PORT] & 2 ? registers_[DATA] : 0;
  }

  void SetSignals(uint8_t before, uint8_t now) {
    if (!bus_) return;
    has_attention_ = now & ATTENTION;
    if (now & ~before & ACKNOWLEDGE) {
      if (!bus_->requests)
        return kern::finding("a byte is acknowledged that the target hasn't sent");
      Exchange(registers_[DATA]);
    } else if (before & ~now & ACKNOWLEDGE) {
      Proceed();
    }
  }

  /// Whether the chip empties the present phase byte by byte.
  bool Flushes(uint8_t port) const {
    return bus_ && bus_->requests && registers_[PORT] == port &&
           bus_->phase == (registers_[SIGNALS] & 7) && (bus_->phase & 1) == (port == TAKE_BYTES);
  }
  uint8_t FlushByte(uint8_t out) {
    const uint8_t in = Exchange(out);
    if (!bus_->requests) Proceed();
    return in;
  }

  /// All targets forget everything.
  void ResetBus() {
    ++resets_;
    bus_.reset();
    tasks_.clear();
    ready_.clear();
    agreements_ = {};
    failed_ = {};
    is_selecting_ = is_calling_ = has_attention_ = false;
    Raise(BUS_WAS_RESET);
  }

  // Who has the bus.

  void Arbitrate() {
    if (bus_ || is_calling_ || (ready_.empty() && !is_selecting_)) return;
    if (!ready_.empty() && (!is_selecting_ || disks_.random(2) == 0)) {
      if (registers_[OWN_IDS] & 0x80 && !(registers_[SIGNALS] & 0xC0)) return Reselect();
      return After(1000, [this] { Arbitrate(); });  // there is nobody with ID 7
    }
    if (!is_selecting_) return;
    is_selecting_ = false;
    const unsigned target = registers_[TARGET] & 0x0Fu;
    if (disks_.at(target)) {
      bus_ = Connection{target};
      has_attention_ = registers_[CONTROL] == SELECT;
      Start(registers_[START] | 0x20);
      return Proceed();
    }
    is_calling_ = true;
    After(250'000, [this] {
      is_calling_ = false;
      Raise(TIMED_OUT);
      Arbitrate();
    });
  }

  void Reselect() {
    const uint64_t id = ready_.front();
    ready_.pop_front();
    Task& task = tasks_.at(id);
    bus_ = Connection{task.target, id, MESSAGE_IN};
    bus_->may_disconnect = true;
    bus_->to_initiator = {IDENTIFY};
    if (task.tag >= 0) {
      const int tag = Fails() ? UnusedTag() : task.tag;
      bus_->to_initiator.insert(bus_->to_initiator.end(), {TAG, static_cast<uint8_t>(tag)});
    }
    if (task.at != task.saved_at) bus_->to_initiator.push_back(RESTORE_POINTER);
    task.at = task.saved_at;
    reselecting_ = task.target;
    mode_ = NOTHING;
    Raise(RESELECTED);
    Proceed();
  }

  int UnusedTag() const {
    int tag = 1;
    while (std::ranges::any_of(tasks_, [&](const auto& task) { return task.second.tag == tag; }))
      ++tag;
    return tag;
  }

  void Free() {
    if (const auto task = tasks_.find(bus_->task); task != tasks_.end()) Begin(task->first);
    bus_.reset();
    has_attention_ = false;
    mode_ = NOTHING;
    Raise(BUS_IS_FREE);
    After(5, [this] { Arbitrate(); });
  }

  // The sequencer.

  void Start(uint8_t value) {
    const auto word = static_cast<uint32_t>(value & 0x1F) * 2;
    if (!(value & 0x20) && value != MOVE_DATA) return;  // after a selection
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
    After(1, [this] { Advance(); });
  }

  void Report(uint16_t cause) {
    mode_ = NOTHING;
    Raise(cause);
  }

  /// The target requests a byte, or the sequencer has something to do with the last request.
  void Advance() {
    if (!bus_ || !bus_->requests) return;
    const bool has_data = bus_->phase <= DATA_IN;
    const bool is_followed = !has_data && bus_->phase != COMMAND && disks_.random(2) == 0;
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
        if (bus_->phase != MESSAGE_IN || bus_->to_initiator.front() != COMMAND_COMPLETE)
          return Report(UNEXPECTED);
        Exchange(0);
        Report(COMPLETED);
        return Proceed();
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
        next_word_ = (word & 0xFF) - 1;
      } else if (kind != 0x84 && kind != 0x86) {
        kern::finding("the sequencer doesn't know %#x", word);
        return Report(UNEXPECTED);
      } else if (bus_->phase != (kind == 0x84 ? COMMAND : MESSAGE_OUT)) {
        return Report(PHASE_CHANGED);
      } else {
        if (std::exchange(last_comes_, false)) has_attention_ = false;
        ++next_word_;
        Exchange(static_cast<uint8_t>(word));
        return Proceed();
      }
    }
  }

  void Follow() {
    if (bus_->phase == STATUS) {
      registers_[STATUS_BYTE] = Exchange(0);
      mode_ = COMPLETE;
      return Proceed();
    }
    const uint8_t message = bus_->phase == MESSAGE_IN ? bus_->to_initiator.front() : 0;
    if (message != SAVE_POINTER && message != DISCONNECT) return Report(UNEXPECTED);
    Exchange(0);
    if (message == DISCONNECT) {
      Report(DISCONNECTED);
    } else {
      registers_[LAST_MESSAGE] = message;
    }
    Proceed();
  }

  /// From now on the chip reaches this memory, and no other.
  void StartHost() {
    pieces_.clear();
    if (registers_[PAGE] & LIST_ON) {
      const size_t entries = registers_[LIST_SIZE] ? registers_[LIST_SIZE] / 16 : 16;
      for (size_t i = 0; i < entries; ++i) {
        const uint32_t address = get_number(memory_[0], 8 * i, 4),
                       length = get_number(memory_[0], 8 * i + 4, 4);
        if (length >> 24 != (registers_[PORT] == TO_HOST ? 0xA1 : 0xA0))
          kern::finding("a list has an entry %#x", length);
        pieces_.push_back({address, length & 0xFFFFFF});
      }
    } else if (registers_[HOST_CONTROL] & 0x20) {
      pieces_.push_back({Number(HOST_ADDRESS, 4), Number(HOST_COUNT, 3)});
    }
    host_is_done_ = false;
    After(1, [this] { Advance(); });
  }

  /// Between memory and the target, until the phase ends or the count is zero.
  void MoveData() {
    const bool is_in = bus_->phase == DATA_IN;
    if (pieces_.empty() || registers_[PORT] != (is_in ? TO_HOST : FROM_HOST) ||
        (registers_[SIGNALS] & 7) != bus_->phase)
      return;
    CheckAgreement();
    Task& task = tasks_.at(bus_->task);
    const uint32_t count = Number(COUNT, 3);
    const size_t size = std::min<size_t>(count, bus_->chunk);
    if (length_of(pieces_) < size) kern::finding("the chip has no memory for all data");
    const std::span part = std::span(task.data).subspan(task.at, size);
    if (is_in && Fails()) {
      scatter(pieces_, Bytes(size));
      Raise(PARITY_ERROR);
    } else if (is_in) {
      scatter(pieces_, part);
    } else {
      std::ranges::copy(gather(pieces_, size), part.begin());
    }
    for (size_t rest = size; Piece & piece : pieces_) {
      const auto used = static_cast<uint32_t>(std::min<size_t>(rest, piece.length));
      piece = {piece.address + used, piece.length - used};
      rest -= used;
    }
    task.at += size;
    bus_->chunk -= size;
    put_number(registers_, COUNT, 3, static_cast<uint32_t>(count - size));
    host_is_done_ = count == size;
    if (count == size) {
      mode_ = MOVED;
      Raise(COUNT_IS_ZERO);
    }
    bus_->requests = bus_->chunk > 0;
    if (!bus_->requests) return Proceed();
    After(2, [this] { Advance(); });
  }

  void CheckAgreement() const {
    const Agreement& agreed = agreements_[bus_->target];
    const uint8_t rate = registers_[RATES + (bus_->target ^ 12)];
    if (agreed.is_wide == ((rate & 0x10) != 0) || agreed.offset != (rate & 0x0F))
      kern::finding("the transfers of target %u are set to %#x, which it hasn't agreed to",
                    bus_->target, rate);
  }

  // The targets.

  /// One byte goes over the bus; answers the target's.
  uint8_t Exchange(uint8_t out) {
    Connection& bus = *bus_;
    uint8_t in = 0;
    switch (bus.phase) {
      case DATA_OUT:
      case DATA_IN: {
        Task& task = tasks_.at(bus.task);
        in = task.data[task.at];
        if (bus.phase == DATA_OUT) task.data[task.at] = out;
        ++task.at;
        bus.requests = --bus.chunk > 0;
        return in;
      }
      case COMMAND:
        bus.command.push_back(out);
        break;
      case STATUS:
        in = tasks_.at(bus.task).status;
        tasks_.erase(bus.task);
        bus.to_initiator = {COMMAND_COMPLETE};
        bus.leaves = true;
        break;
      case MESSAGE_OUT:
        bus.from_initiator.push_back(out);
        break;
      case MESSAGE_IN:
        in = bus.to_initiator.front();
        bus.to_initiator.pop_front();
        break;
    }
    bus.requests = false;
    return in;
  }

  /// Whether something goes wrong now, on a bad cable. Until all disks are found it is good.
  bool Fails() { return is_bad_ && last_task_ > 20 && disks_.random(50) == 0; }

  /// The target takes its time until the next byte or phase.
  void Proceed() {
    After(1 + disks_.random(10), [this] {
      if (bus_ && !bus_->requests && !bus_->waits) Continue();
    });
  }

  void Enter(Phase phase) {
    bus_->phase = phase;
    bus_->requests = true;
    Raise(REQUESTED);
    Advance();
  }

  void Continue() {
    Connection& bus = *bus_;
    if (has_attention_) return Enter(MESSAGE_OUT);
    if (!bus.from_initiator.empty() && !TakeMessages(std::exchange(bus.from_initiator, {})))
      return Free();
    if (!bus.to_initiator.empty()) return Enter(MESSAGE_IN);
    if (bus.leaves) return Free();
    if (bus.task == 0) {
      if (bus.command.empty() || bus.command.size() < CommandSize(bus.command[0]))
        return Enter(COMMAND);
      const Talent& talent = talents_[bus.target];
      if (talent.asks && !std::exchange(agreements_[bus.target].has_asked, true)) {
        bus.to_initiator = {EXTENDED, 3, RATE, talent.best.period, talent.best.offset};
        bus.asks = true;
        return Enter(MESSAGE_IN);
      }
      if (bus.asks) kern::finding("target %u gets no answer about its rate", bus.target);
      TakeCommand();
    }
    Task& task = tasks_.at(bus.task);
    if (!task.has_begun || (task.at > 0 && task.at < task.data.size() && bus.phase <= DATA_IN)) {
      task.has_begun = true;
      if (task.may_disconnect && (disks_.random(8) > 0 || failed_[bus.target])) return Leave(task);
      bus.waits = true;
      return Begin(bus.task);
    }
    if (!task.has_run && !task.sends) Run(task);
    if (Fails()) {  // it is simply gone
      tasks_.erase(bus.task);
      return Free();
    }
    if (const size_t rest = task.data.size() - task.at; rest > 0) {
      bus.chunk = task.may_disconnect && rest > 4 && disks_.random(3) == 0
                      ? 2 * (1 + disks_.random(static_cast<uint32_t>(rest / 2 - 1)))
                      : rest;
      return Enter(task.sends ? DATA_OUT : DATA_IN);
    }
    if (!task.has_run) Run(task);
    Enter(STATUS);
  }

  static size_t CommandSize(uint8_t opcode) { return opcode < 0x20 ? 6 : opcode < 0xA0 ? 10 : 12; }

  void TakeCommand() {
    Connection& bus = *bus_;
    uint64_t& failed = failed_[bus.target];
    const bool comes_after_error = failed != 0 && !tasks_.contains(failed);
    if (comes_after_error) failed = 0;
    for (const auto& [id, task] : tasks_) {
      if (task.target == bus.target && (task.tag == bus.tag || (bus.tag < 0 && !comes_after_error)))
        kern::finding("target %u gets a command with tag %d while it has one with %d", bus.target,
                      bus.tag, task.tag);
    }
    bus.task = ++last_task_;
    Task& task = tasks_[bus.task] = {bus.target, bus.tag, bus.may_disconnect, bus.command,
                                     comes_after_error};
    task.cdb.resize(12);
    task.data.resize(disks_.at(task.target)->data_out_length(task.cdb));
    task.sends = !task.data.empty();
    if (task.tag < 0 || comes_after_error || disks_.random(50) > 0) return;
    task.status = IS_FULL;
    task.has_begun = task.has_run = true;
    task.data.clear();
  }

  /// Off the bus while the disk works.
  void Leave(Task& task) {
    bus_->to_initiator = {DISCONNECT};
    if (task.at != task.saved_at && disks_.random(4) > 0) {
      bus_->to_initiator.push_front(SAVE_POINTER);
      task.saved_at = task.at;
    }
    bus_->leaves = true;
    Enter(MESSAGE_IN);
  }

  /// Lets the disk work for a command.
  void Begin(uint64_t id) {
    disks_.schedule([this, id] { Resume(id); });
  }
  void Resume(uint64_t id) {
    const auto found = tasks_.find(id);
    if (found == tasks_.end()) return;
    const uint64_t failed = failed_[found->second.target];
    if (failed != 0 && failed != id && !found->second.comes_after_error)
      return After(1000, [this, id] { Resume(id); });
    if (bus_ && bus_->task == id) {
      bus_->waits = false;
      bus_->phase = COMMAND;
      return Continue();
    }
    ready_.push_back(id);
    Arbitrate();
  }

  void Run(Task& task) {
    Disk::Outcome outcome = disks_.execute(task.target, task.cdb, task.data);
    task.status = outcome.status;
    task.has_run = true;
    if (!task.sends) task.data = std::move(outcome.data);
    if (task.status == CHECK_CONDITION) failed_[task.target] = bus_->task;
  }

  /// False when they end the connection.
  bool TakeMessages(const Bytes& messages) {
    Connection& bus = *bus_;
    for (size_t i = 0; i < messages.size(); ++i) {
      const uint8_t message = messages[i];
      if (message & IDENTIFY) {
        bus.may_disconnect = message & 0x40;
      } else if ((message & 0xFC) == TAG && i + 1 < messages.size()) {
        ++i;
        if (talents_[bus.target].knows_tags) {
          bus.tag = messages[i];
        } else {
          bus.to_initiator = {REJECT};
        }
      } else if (message == EXTENDED && i + 2 < messages.size()) {
        Negotiate({&messages[i], std::min<size_t>(messages.size() - i, 2u + messages[i + 1])});
        i += 1u + messages[i + 1];
      } else if (message == ABORT || message == RESET_DEVICE) {
        std::erase_if(tasks_, [&](const auto& entry) { return entry.second.target == bus.target; });
      } else if (message == ABORT_TAG) {
        tasks_.erase(bus.task);
      } else if (message != NO_OPERATION && message != REJECT) {
        kern::finding("target %u gets the message %#x", bus.target, message);
      }
      if (message == ABORT || message == RESET_DEVICE || message == ABORT_TAG) {
        std::erase_if(ready_, [&](uint64_t id) { return !tasks_.contains(id); });
        return false;
      }
    }
    return true;
  }

  /// A target takes what it is offered, takes less, or doesn't know what this is about.
  void Negotiate(std::span<const uint8_t> request) {
    Agreement& agreed = agreements_[bus_->target];
    const Talent& talent = talents_[bus_->target];
    std::deque<uint8_t>& answer = bus_->to_initiator;
    if (std::exchange(bus_->asks, false)) {  // this is the answer
      if (request.size() != 5 || request[2] != RATE ||
          (request[4] > 0 && request[3] < talent.best.period) || request[4] > talent.best.offset)
        kern::finding("target %u gets a wrong answer about its rate", bus_->target);
      agreed.period = request[3];
      agreed.offset = request[4];
      return;
    }
    if (request.size() == 4 && request[2] == WIDTH && talent.knows_width) {
      agreed = {.is_wide = talent.best.is_wide && request[3] == 1, .has_asked = agreed.has_asked};
      answer = {EXTENDED, 2, WIDTH, agreed.is_wide};
    } else if (request.size() == 5 && request[2] == RATE && talent.knows_rate) {
      agreed.period = std::max(request[3], talent.best.period);
      agreed.offset = std::min(request[4], talent.best.offset);
      answer = {EXTENDED, 3, RATE, agreed.period, agreed.offset};
    } else {
      answer = {REJECT};
    }
  }

  DiskSet disks_;
  SerialMemory settings_;
  const bool is_narrow_, is_bad_;
  uint32_t base_;
  int irq_;

  std::array<uint8_t, MEMORY> registers_{};
  std::array<uint8_t, 128> memory_[2] = {};  ///< lists; the sequencer's program
  std::array<uint8_t, 256> stack_{};
  std::vector<Piece> pieces_;  ///< of memory, for the data that comes next
  uint16_t interrupts_ = 0;
  bool is_interrupting_ = false, host_is_done_ = false, is_resetting_ = false;
  unsigned reselecting_ = 0;  ///< the target
  unsigned resets_ = 0, timers_ = 0;

  Mode mode_ = NOTHING;
  uint32_t next_word_ = 0;
  bool last_comes_ = false;  ///< the next message byte is the last one

  bool is_selecting_ = false;   ///< as soon as the bus is free
  bool is_calling_ = false;     ///< a target that isn't there
  bool has_attention_ = false;  ///< the initiator wants to send a message
  std::optional<Connection> bus_;
  std::map<uint64_t, Task> tasks_;
  std::deque<uint64_t> ready_;  ///< to come back to the bus
  uint64_t last_task_ = 0;
  std::array<Agreement, 16> agreements_{};
  std::array<Talent, 16> talents_;
  std::array<uint64_t, 16> failed_{};  ///< of each target, until its next command asks why
};

}  // namespace

std::unique_ptr<kern::Model> make_flashpoint(ModelOptions& options) {
  return std::make_unique<Flashpoint>(options);
}

}  // namespace sim
