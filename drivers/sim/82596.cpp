// An Apricot board's Ethernet: an i82596, which finds everything else in memory, the station's
// address and a latch that keeps its interrupt.

#include <algorithm>
#include <cstdio>
#include <set>
#include <utility>

#include "drivers/sim/models.h"
#include "drivers/sim/wire.h"

namespace sim {
namespace {

constexpr uint32_t BASE = 0x300, PORTS = 17, ATTENTION = 4, PROM = 8, CONTROL = 15, LATCH = 16;
constexpr int IRQ = 10;
constexpr uint8_t STATION[8] = {0x00, 0x00, 0x49, 0x08, 0x25, 0x96, 0x00, 0xF4};
// Stands for a missing address. A unit whose command_ or frame_ is NOWHERE is stopped.
constexpr uint32_t NOWHERE = UINT32_MAX;

// The control block's status, and where its parts are.
constexpr uint16_t COMMAND_DONE = 0x8000, FRAME_RECEIVED = 0x4000, COMMANDS_STOPPED = 0x2000,
                   RECEIVER_STOPPED = 0x1000, EVENTS = 0xF000;
constexpr uint32_t COMMAND_WORD = 2, COMMAND_LIST = 4, FRAME_LIST = 8, ERRORS = 12;
enum Counter : uint32_t { CRC_ERRORS, ALIGNMENT_ERRORS, RESOURCE_ERRORS };

// Of a command, and of a frame's descriptor.
constexpr uint16_t COMPLETE = 0x8000, BUSY = 0x4000, OK = 0x2000, ABORTED = 0x1000;  // status
constexpr uint16_t END_OF_LIST = 0x8000, SUSPEND = 0x4000, INTERRUPT = 0x2000, FLEXIBLE = 0x0008;

// The driver gives the address of its configuration in two halves at ports 0 and 2, then calls
// Attention. The first call after a reset makes Begin follow the pointers to the control block,
// later ones make TakeCommand read a command word there. Commands run one after the other from
// StartCommand to EndCommand, while Take fills a list of descriptors with frames. Both write their
// results to memory and call Report, which raises the interrupt.
class Chip82596 : public NetworkChip {
 public:
  Chip82596() { kern::occupy(*this, BASE, PORTS); }

  uint32_t read(uint32_t address, int size) override {
    const uint32_t place = address - BASE;
    if (size != 1 || place < PROM) kern::finding("port %#x can't be read so", address);
    if (place == LATCH) {
      // The pin falls, but has_interrupt_ stays set: new events raise the pin again only after the
      // driver has acknowledged some, or after a reset.
      kern::set_interrupt(*this, IRQ, false, kern::Trigger::EDGE);
      return 0;
    }
    return place >= PROM ? STATION[place - PROM] : 0xFF;
  }

  void write(uint32_t address, int size, uint32_t value) override {
    const uint32_t place = address - BASE;
    if (place == 0 && size == 2) {
      port_ = value;
    } else if (place == 2 && size == 2) {
      // The lower half must come first, as the upper one carries the command out: 0x2342 and then
      // 0x0001 give 0x00012342, which sets the configuration to 0x00012340.
      Port(port_ | value << 16);
    } else if (place == ATTENTION && size == 2 && value == 0) {
      Attention();
    } else if (place != CONTROL || size != 1 || value != 4) {
      kern::finding("port %#x can't be written so", address);
    }
  }

  std::string dump() override {
    char text[160];
    std::snprintf(text, sizeof text, "commands %s, receiver %s, status %04X\n%s%s%zu groups\n",
                  command_ == NOWHERE ? "stopped" : "running",
                  frame_ == NOWHERE ? "stopped" : "running", status_,
                  takes_all_ ? "all frames, " : "", takes_groups_ ? "all groups, " : "",
                  groups_.size());
    return text;
  }

  /// "error": the next frame arrives damaged. "overrun": there is no descriptor for it. "long": its
  /// length is nonsense. "collisions": the next frame can't be sent. "stall": it never ends.
  bool poke(std::string_view event) override {
    if (event == "stray") {
      kern::stray_interrupt(IRQ);
      return true;
    }
    return Expect(event, {"error", "overrun", "long", "collisions", "stall"});
  }

 private:
  template <typename Number>
  static Number Read(uint32_t address) {
    Number number{};
    kern::read_memory(address, &number, sizeof number);
    return number;
  }
  // Callers name the type where they compute the value: status_ | units is an int, and four bytes
  // of it would overwrite the command word behind the status.
  template <typename Number>
  static void Write(uint32_t address, Number number) {
    kern::write_memory(address, &number, sizeof number);
  }

  /// Calls the function later, unless the chip was reset or its work aborted meanwhile.
  template <typename Function>
  void After(uint64_t microseconds, Function function) {
    // The function keeps the life_ of this moment. Abort counts life_ up, so what was due before
    // it finds another number and does nothing.
    kern::after(microseconds, [this, function, life = life_] {
      if (life == life_) function();
    });
  }

  // Its ports.

  void Port(uint32_t value) {
    switch (value & 15) {
      case 0:
        Abort();
        status_ = 0;
        control_block_ = configuration_ = NOWHERE;
        is_called_ = has_interrupt_ = false;
        break;
      case 2:
        configuration_ = value & ~15u;
        break;
      default:
        kern::finding("the 82596 gets the port command %#x", value);
    }
  }

  void Attention() {
    if (configuration_ == NOWHERE) {
      kern::finding("the 82596 is called but doesn't know where to look");
    } else if (std::exchange(is_called_, true)) {
      kern::finding("the 82596 is called again before it has taken a command");
    } else if (control_block_ == NOWHERE) {
      After(30, [this] { Begin(); });
    } else {
      After(3, [this] { TakeCommand(); });
    }
  }

  // The configuration has the address of a second block at offset 8, which has that of the control
  // block at offset 4. The busy word is cleared last, so a driver that waits for the zero knows
  // that control_block_ is set.
  void Begin() {
    is_called_ = false;
    // Bits 17 and 18 are the memory model; 0x00040000, for example, gives 2.
    if ((Read<uint32_t>(configuration_) >> 17 & 3) != 2)
      kern::finding("the 82596 shall use another memory model than the linear one");
    const auto pointer = Read<uint32_t>(configuration_ + 8);
    if (Read<uint32_t>(pointer) != 1) kern::finding("the 82596 isn't told to clear its busy byte");
    control_block_ = Read<uint32_t>(pointer + 4);
    Write<uint32_t>(pointer, 0);
  }

  // The word holds acknowledgements in its upper four bits, the order for the commands in bits 8
  // to 10 and that for the receiver in bits 4 to 6, so 0x0110 starts both. It is cleared last:
  // when the driver reads 0, Report has already renewed the status.
  void TakeCommand() {
    is_called_ = false;
    const auto command = Read<uint16_t>(control_block_ + COMMAND_WORD);
    // The pin falls, and rises again for what isn't acknowledged.
    status_ &= ~(command & EVENTS);
    if (command & EVENTS) has_interrupt_ = false;
    switch (command >> 8 & 7) {
      case 0:
        break;
      case 1:
        if (command_ != NOWHERE) kern::finding("the 82596 shall start commands while it runs some");
        StartCommand(Read<uint32_t>(control_block_ + COMMAND_LIST));
        break;
      case 4:
        // Abort sets command_ and frame_ to NOWHERE, so which unit ran must be noted before.
        if (command_ != NOWHERE) status_ |= COMMANDS_STOPPED;
        if (frame_ != NOWHERE && (command >> 4 & 7) == 4) status_ |= RECEIVER_STOPPED;
        Abort();
        break;
      default:
        kern::finding("the 82596 gets the command %#x", command);
    }
    if ((command >> 4 & 7) == 1) StartReceiver();
    Report(0);
    Write<uint16_t>(control_block_ + COMMAND_WORD, 0);
  }

  /// Both units forget what they do. A frame on the cable goes on to its end.
  void Abort() {
    ++life_;
    wire_.cancel();
    command_ = frame_ = NOWHERE;
    lacks_frames_ = false;
  }

  // status_ keeps the events, while the units' state is computed anew: a received frame with both
  // units running gives 0x4240. With no new events the call renews the status and raises the pin
  // again for what is still open. has_interrupt_ keeps further events from making another edge.
  void Report(uint16_t events) {
    status_ |= events;
    const uint16_t units = (command_ != NOWHERE ? 0x0200 : 0) | (frame_ != NOWHERE ? 0x0040 : 0);
    Write<uint16_t>(control_block_, status_ | units);
    if ((status_ & EVENTS) && !std::exchange(has_interrupt_, true))
      kern::set_interrupt(*this, IRQ, true, kern::Trigger::EDGE);
  }

  // Commands: status, command word and link, then what belongs to each.

  void StartCommand(uint32_t address) {
    command_ = address;
    if (Read<uint16_t>(address) != 0)
      kern::finding("the 82596 finds a command at %#x that has run already", address);
    Write<uint16_t>(address, BUSY);
    // The word is read once and kept until the end, while EndCommand reads the link when the
    // command is over. A driver that clears END_OF_LIST on a running command therefore doesn't
    // make the list go on.
    const auto word = Read<uint16_t>(address + 2);
    const auto end = [this, word](uint16_t status) { EndCommand(word, status); };
    switch (word & 7) {
      case 0:
        break;
      case 1:
        for (uint32_t i = 0; i < 6; ++i) address_[i] = Read<uint8_t>(address + 8 + i);
        break;
      case 2:
        takes_all_ = Read<uint8_t>(address + 8 + 8) & 0x01;
        takes_groups_ = !(Read<uint8_t>(address + 8 + 11) & 0x20);
        break;
      case 3:
        ReadGroups(address + 8);
        break;
      case 4:
        Send(address, word);
        return;
      case 5:
        Write<uint16_t>(address + 8, 0x8000);
        break;
      default:
        kern::finding("the 82596 finds the command %#x", word);
    }
    After(20, [end] { end(COMPLETE | OK); });
  }

  // The status is in memory before the interrupt comes, and the next command starts after that.
  // command_ is cleared before Report, so that the unit shows as stopped after the last command: a
  // word of 0xA00C gives the events 0xA000.
  void EndCommand(uint16_t word, uint16_t status) {
    const uint32_t address = command_;
    Write<uint16_t>(address, status);
    uint16_t events = word & INTERRUPT ? COMMAND_DONE : 0;
    if (word & (END_OF_LIST | SUSPEND)) {
      command_ = NOWHERE;
      events |= COMMANDS_STOPPED;
    }
    Report(events);
    if (command_ != NOWHERE) StartCommand(Read<uint32_t>(address + 4));
  }

  // The size counts bytes, not groups: 12 gives two of them, a remainder is ignored, and 0 leaves
  // the set empty.
  void ReadGroups(uint32_t address) {
    groups_.clear();
    const uint32_t size = Read<uint16_t>(address) & 0x3FFF;
    for (uint32_t at = 0; at + 6 <= size; at += 6) {
      Bytes group(6);
      kern::read_memory(address + 2 + at, group.data(), 6);
      groups_.insert(group);
    }
  }

  void Send(uint32_t address, uint16_t word) {
    if (!(word & FLEXIBLE) || Read<uint32_t>(address + 12) != 0)
      kern::finding("the 82596 shall send a frame that isn't in a buffer");
    const auto buffer = Read<uint32_t>(address + 8);
    const auto size = Read<uint16_t>(buffer);
    Bytes frame(size & 0x3FFF);
    kern::read_memory(Read<uint32_t>(buffer + 8), frame.data(), frame.size());
    if (!(size & 0x8000) || frame.size() < 60 || frame.size() > 1514)
      kern::finding("the 82596 shall send a frame of %zu bytes", frame.size());
    // Without an end the command stays BUSY, and command_ stays set, until an abort or a reset.
    if (Happens("stall")) return;
    if (Happens("collisions")) {
      After(1000, [this, word] { EndCommand(word, COMPLETE | ABORTED | 0x0060); });
      return;
    }
    // A frame that is on the cable during an Abort still comes to its end, so life_ is compared
    // here as in After.
    wire_.send(std::move(frame), [this, word, life = life_] {
      if (life == life_) EndCommand(word, COMPLETE | OK);
    });
  }

  // Receiving. A frame's descriptor has status, command word, link, buffer and count; a buffer's
  // has count, link, data and size.

  void StartReceiver() {
    if (frame_ != NOWHERE) kern::finding("the 82596 shall start its receiver, which runs");
    frame_ = Read<uint32_t>(control_block_ + FRAME_LIST);
    // A buffer's address in the first descriptor is enough: Take follows the buffers' own links
    // from there and enters the address in each descriptor it fills.
    buffer_ = Read<uint32_t>(frame_ + 8);
  }

  bool IsForUs(const Bytes& frame) const {
    if (frame.size() < 14) return false;
    const Bytes to(frame.begin(), frame.begin() + 6);
    // A broadcast has the group bit too, so it is tested before the groups.
    if (takes_all_ || to == Bytes(6, 0xFF)) return true;
    if (to[0] & 1) return takes_groups_ || groups_.contains(to);
    return std::equal(to.begin(), to.end(), address_);
  }

  void Count(Counter counter) {
    const uint32_t place = control_block_ + ERRORS + 4 * counter;
    Write(place, Read<uint32_t>(place) + 1);
  }

  void Take(const Bytes& frame) override {
    if (control_block_ == NOWHERE || !IsForUs(frame)) return;
    if (frame_ == NOWHERE || Happens("overrun")) {
      // The stop is reported once; frames after it are just counted, and if the receiver wasn't
      // started, not even that.
      if (std::exchange(frame_, NOWHERE) != NOWHERE) {
        lacks_frames_ = true;
        Report(RECEIVER_STOPPED);
      }
      if (lacks_frames_) Count(RESOURCE_ERRORS);
      return;
    }
    if (Read<uint16_t>(frame_) != 0 || (Read<uint16_t>(buffer_) & 0x4000))
      kern::finding("the 82596 has filled the descriptor at %#x before", frame_);
    const auto size = static_cast<uint16_t>(frame.size());
    if (size > Read<uint16_t>(buffer_ + 12)) kern::finding("a buffer of the 82596 is too small");
    kern::write_memory(Read<uint32_t>(buffer_ + 8), frame.data(), size);
    // The upper two bits mark the buffer as filled: 60 bytes give 0xC03C.
    Write<uint16_t>(buffer_, (Happens("long") ? 0x3FFF : size) | 0xC000);
    Write<uint32_t>(frame_ + 8, buffer_);
    buffer_ = Read<uint32_t>(buffer_ + 4);
    const bool is_damaged = Happens("error");
    if (is_damaged) Count(CRC_ERRORS);
    // A damaged frame is stored like a good one and uses up its descriptor, but lacks OK. The
    // status is written after the count and the buffer's address, so a driver that sees COMPLETE
    // finds both.
    Write<uint16_t>(frame_, is_damaged ? COMPLETE | 0x0800 : COMPLETE | OK);
    uint16_t events = FRAME_RECEIVED;
    if (Read<uint16_t>(frame_ + 2) & END_OF_LIST) {
      frame_ = NOWHERE;
      lacks_frames_ = true;
      events |= RECEIVER_STOPPED;
    } else {
      frame_ = Read<uint32_t>(frame_ + 4);
    }
    Report(events);
  }

  uint32_t port_ = 0;  ///< its lower half
  uint32_t configuration_ = NOWHERE, control_block_ = NOWHERE;
  int life_ = 0;
  bool is_called_ = false, has_interrupt_ = false;
  uint16_t status_ = 0;  ///< events that aren't acknowledged
  // buffer_ has a meaning only while frame_ isn't NOWHERE.
  uint32_t command_ = NOWHERE, frame_ = NOWHERE, buffer_ = NOWHERE;
  bool lacks_frames_ = false;  ///< the receiver has stopped for want of descriptors
  uint8_t address_[6] = {};
  bool takes_all_ = false, takes_groups_ = false;
  std::set<Bytes> groups_;
};

}  // namespace

std::unique_ptr<kern::Model> make_82596(ModelOptions&) { return std::make_unique<Chip82596>(); }

}  // namespace sim
