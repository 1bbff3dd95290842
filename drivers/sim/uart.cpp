// A serial port of a PC: a UART of the 8250 family, its interrupt behind OUT2, and somebody at the
// other end of the cable who uses the same speed.

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <utility>

#include "drivers/sim/models.h"

namespace sim {
namespace {

using Bytes = std::vector<uint8_t>;

/// What the members of the family differ in.
enum Feature : unsigned {
  SCRATCH = 0x01,
  EARLY_FIFO = 0x02,      ///< the first one, which shows itself but doesn't work
  EFR = 0x04,             ///< enhanced registers behind LCR 0xBF
  EFR_BY_DIVISOR = 0x08,  ///< and behind the divisor's bit too
  DEVICE_ID = 0x10,       ///< in place of a divisor of 0
  INDEXED = 0x20,         ///< more registers behind the scratch register
  BANKS = 0x40,           ///< more registers behind LCR 0xE0, and a faster clock
  SWITCHED_FIFO = 0x80,   ///< 64 bytes only after a bit that needs access to the divisor
  UNIT_BIT = 0x100,       ///< off until IER has bit 0x40
  SLEEPS = 0x200,         ///< with IER bit 0x10
};
struct Type {
  const char* name;
  size_t fifo;
  unsigned features;
};
// A fifo of 1 means no working FIFO: IsFifoOn() then stays false whatever FCR holds. The features
// decide which registers a driver finds when it probes, so they must agree with the size beside
// them.
constexpr Type TYPES[] = {
    {"8250", 1, 0},
    {"16450", 1, SCRATCH},
    {"16550", 1, SCRATCH | EARLY_FIFO},
    {"16550a", 16, SCRATCH},
    {"16650", 32, SCRATCH | EFR | EFR_BY_DIVISOR | SLEEPS},
    {"16650v2", 32, SCRATCH | EFR | SLEEPS},
    {"16654", 64, SCRATCH | EFR | SLEEPS},
    {"16750", 64, SCRATCH | SWITCHED_FIFO | SLEEPS},
    {"16850", 128, SCRATCH | EFR | DEVICE_ID | SLEEPS},
    {"16c950", 128, SCRATCH | EFR | INDEXED | SLEEPS},
    {"ns16550a", 16, SCRATCH | BANKS},
    {"xscale", 32, SCRATCH | UNIT_BIT},
};

// A speed is the clock / 16 / the divisor: 1843200 / 16 / 12 = 9600.
constexpr uint32_t PORTS = 8, CLOCK = 1843200, FAST_CLOCK = 14745600;
constexpr uint8_t LOOP = 0x10, OUT2 = 0x08;                             // MCR
constexpr uint8_t OVERRUN = 0x02, PARITY = 0x04, BREAK = 0x10;          // LSR
constexpr uint8_t CTS = 0x10, DSR = 0x20, RING = 0x40, CARRIER = 0x80;  // MSR

// Registers change in Read() and Write(), time passes in callbacks of kern::after, and both are
// followed by Update(), which works out the interrupt line anew. The callbacks hold `this`, so the
// object has to live until the last one has run.
class Uart : public kern::Model {
 public:
  Uart(const Type& type, uint32_t port, int irq) : type_(type), irq_(irq) {
    kern::occupy(*this, port, PORTS);
    port_ = port;
  }

  uint32_t read(uint32_t address, int size) override {
    CheckSize(size);
    const uint8_t value = Read(address - port_);
    Update();
    return value;
  }

  void write(uint32_t address, int size, uint32_t value) override {
    CheckSize(size);
    Write(address - port_, static_cast<uint8_t>(value));
    Update();
  }

  std::string dump() override {
    const uint32_t bits = 5 + (lcr_ & 3);
    char text[160];
    std::snprintf(
        text, sizeof text,
        "%u %u%c%d\nier %02X fcr %02X lcr %02X mcr %02X efr %02X\n%zu to send, %zu received\n",
        Clock() / 16 / std::max(divisor_, 1u), bits, lcr_ & 8 ? (lcr_ & 0x10 ? 'E' : 'O') : 'N',
        lcr_ & 4 ? 2 : 1, ier_, fcr_, lcr_, mcr_, efr_, to_send_.size() + is_shifting_,
        received_.size());
    return text;
  }

  bool poke(std::string_view event) override {
    if (event == "error") {  // the next character's parity is wrong
      next_error_ = PARITY;
    } else if (event == "break") {
      next_error_ = BREAK;
      return receive({0});
    } else if (event == "overrun") {  // the next character comes after a lost one
      next_error_ = OVERRUN;
    } else if (event == "cts") {
      outside_lines_ ^= CTS;
      // Nothing polls CTS, so a character that waited for it has to be started here.
      Shift();
    } else if (event == "carrier") {
      outside_lines_ ^= CARRIER;
    } else if (event == "stuck") {  // it reports an interrupt that nothing ends, until next time
      is_stuck_ = !is_stuck_;
    } else if (event == "stray") {
      kern::stray_interrupt(irq_);
    } else {
      return false;
    }
    Update();
    return true;
  }

  bool receive(const Bytes& characters) override {
    const bool is_idle = arriving_.empty();
    arriving_.insert(arriving_.end(), characters.begin(), characters.end());
    // A queue that wasn't empty has its timer running already, and Arrive() goes on by itself
    // until the queue is empty. A second chain would deliver too fast and at last take from an
    // empty queue.
    if (is_idle && !arriving_.empty()) Arrive();
    return true;
  }

  std::vector<Bytes> sent() override {
    if (sent_.empty()) return {};
    return {std::exchange(sent_, {})};
  }

 private:
  struct Character {
    uint8_t value, errors;
  };

  bool Has(Feature feature) const { return type_.features & feature; }
  bool HasDivisorAccess() const { return lcr_ & 0x80; }
  bool HasEfrAccess() const {
    return Has(EFR) && (lcr_ == 0xBF || (Has(EFR_BY_DIVISOR) && HasDivisorAccess()));
  }
  bool IsFifoOn() const { return type_.fifo > 1 && (fcr_ & 1); }
  size_t FifoSize() const {
    if (!IsFifoOn()) return 1;
    // On a 16750, FCR 0x01 gives 16 bytes and 0x21 gives 64.
    return Has(SWITCHED_FIFO) && !(fcr_ & 0x20) ? 16 : type_.fifo;
  }
  uint32_t Clock() const {
    // The fast clock is eight times the normal one, so a divisor of 12 then means 76800 instead of
    // 9600.
    return Has(BANKS) && (bank_register_ & 0x30) == 0x10 ? FAST_CLOCK : CLOCK;
  }
  bool IsAwake() const {
    return !(Has(SLEEPS) && (ier_ & 0x10)) && (!Has(UNIT_BIT) || (ier_ & 0x40));
  }
  // Keeps the 5 to 8 bits of a character: format 0 gives 0xFF >> 3 = 0x1F, format 3 gives 0xFF.
  uint8_t Mask() const { return static_cast<uint8_t>(0xFF >> (3 - (format_ & 3))); }

  uint64_t CharacterTime() const {
    // Start bit, data, parity and stop bits. With 8 data bits, no parity and divisor 12 these are
    // 10 bits, and 10 * 16 * 12 * 1000000 / 1843200 is rounded up to 1042 microseconds.
    const uint64_t bits = 1 + 5 + (format_ & 3) + (format_ & 8 ? 1 : 0) + (format_ & 4 ? 2 : 1);
    return (bits * 16 * std::max(divisor_, 1u) * 1'000'000 + Clock() - 1) / Clock();
  }

  void CheckSize(int size) const {
    if (size != 1)
      kern::finding("the UART at %#x knows accesses of 1 byte, not of %d", port_, size);
  }

  uint8_t Read(uint32_t place) {
    // LCR, at place 3, stays reachable, or the driver couldn't leave the bank. Places 0 and 1 go
    // on to the divisor, as 0xE0 includes bit 0x80.
    if (Has(BANKS) && lcr_ == 0xE0 && place >= 2 && place != 3)
      return place == 2 ? mcr_ & LOOP : place == 4 ? bank_register_ : 0;
    if (HasEfrAccess() && place == 2) return efr_;
    if (HasDivisorAccess() && place < 2) {
      if (Has(DEVICE_ID) && divisor_ == 0) return place == 0 ? 0x01 : 0x10;
      // The shift is by 8 * place: of a divisor 0x0180, place 0 gives 0x80 and place 1 gives 0x01.
      return static_cast<uint8_t>(divisor_ >> 8 * place);
    }
    switch (place) {
      case 0:
        return TakeReceived();
      case 1:
        return ier_;
      case 2:
        return ReadInterrupt();
      case 3:
        return lcr_;
      case 4:
        return mcr_;
      case 5:
        return Has(INDEXED) && (acr_ & 0x40) ? ReadIndexed() : ReadLineStatus();
      case 6:
        return ReadModemStatus();
      default:
        return Has(SCRATCH) ? scratch_ : 0xFF;
    }
  }

  void Write(uint32_t place, uint8_t value) {
    if (Has(BANKS) && lcr_ == 0xE0 && place >= 2 && place != 3) {
      if (place == 4) bank_register_ = value;
      return;
    }
    if (HasEfrAccess() && place == 2) {
      efr_ = value;
      return;
    }
    if (HasDivisorAccess() && place < 2) {
      if (Has(DEVICE_ID) && lcr_ == 0xBF) return;  // trigger levels of its own
      // Replaces one byte and keeps the other: at 0x000C, a 1 written to place 1 makes 0x010C.
      divisor_ = (divisor_ & (0xFF00u >> 8 * place)) | uint32_t{value} << 8 * place;
      return;
    }
    switch (place) {
      case 0:
        Send(value);
        break;
      case 1:
        WriteInterruptEnable(value);
        break;
      case 2:
        WriteFifoControl(value);
        break;
      case 3:
        lcr_ = value;
        // Selecting the bank isn't a change of the character format, so characters on their way
        // keep their length and mask.
        if (!Has(BANKS) || value != 0xE0) format_ = value;
        break;
      case 4:
        // The upper bits stick only on a 16750 or after EFR bit 0x10 is set; elsewhere a driver
        // reads them back as 0. Shift() relies on this for bit 0x20.
        mcr_ = value & (Has(SWITCHED_FIFO) || (efr_ & 0x10) ? 0xFF : 0x1F);
        break;
      case 5:
        if (Has(INDEXED)) WriteIndexed(value);
        break;
      case 7:
        scratch_ = value;
        break;
      default:
        break;
    }
  }

  uint8_t ReadIndexed() const {
    // The scratch register is the index here, so a driver writes that first, and it must have set
    // ACR bit 0x40 through WriteIndexed() to get here at all.
    switch (scratch_) {
      case 0x08:
        return 0x16;
      case 0x09:
        return 0xC9;
      case 0x0A:
        return 0x50;
      case 0x0B:
        return 0x03;
      default:
        return 0;
    }
  }

  void WriteIndexed(uint8_t value) {
    if (scratch_ == 0x00) acr_ = value;
    if (scratch_ == 0x0C && value == 0) {  // a reset
      ier_ = fcr_ = lcr_ = mcr_ = efr_ = acr_ = 0;
      received_.clear();
      to_send_.clear();
    }
    // The write may have cleared the ACR bit that held the transmitter back.
    Shift();
  }

  void WriteInterruptEnable(uint8_t value) {
    uint8_t writable = 0x0F;
    if (Has(UNIT_BIT)) writable |= 0x50;
    // With enhanced registers, the sleep bit can be changed only while EFR bit 0x10 is set; a
    // 16750 has no such lock.
    if (Has(SLEEPS) && (!Has(EFR) || (efr_ & 0x10))) writable |= 0x10;
    // Bits that can't be written keep their old value instead of becoming 0.
    const uint8_t previous = std::exchange(ier_, (ier_ & ~writable) | (value & writable));
    // Switching this interrupt on with nothing queued raises it at once, which is how a driver can
    // get its sending started. Writing the same value again doesn't repeat it.
    if ((ier_ & 2) && !(previous & 2)) is_empty_reported_ = to_send_.empty();
  }

  void WriteFifoControl(uint8_t value) {
    // The early FIFO passes, so that its enable bit is kept and ReadInterrupt() can show it,
    // though it stores no more than one character.
    if (type_.fifo == 1 && !Has(EARLY_FIFO)) return;
    // Without access to the divisor the size bit keeps its old state, whatever is written.
    if (Has(SWITCHED_FIFO) && !HasDivisorAccess()) value = (value & ~0x20) | (fcr_ & 0x20);
    const bool is_switched = (value ^ fcr_) & 1;
    // Turning the FIFO on or off empties both directions, as the two clear bits do for one each.
    if (is_switched || (value & 2)) received_.clear();
    if ((is_switched || (value & 4)) && !to_send_.empty()) {
      to_send_.clear();
      is_empty_reported_ = true;
    }
    // The clear bits 0x02 and 0x04 act once and aren't kept.
    fcr_ = value & 0xF9;
  }

  // Sending.

  void Send(uint8_t value) {
    if (!IsAwake()) kern::finding("the UART at %#x gets a character while it sleeps", port_);
    if (divisor_ == 0) kern::finding("the UART at %#x shall send without a divisor", port_);
    // A new character ends the report of an empty queue, even if no driver has read it.
    is_empty_reported_ = false;
    if (to_send_.size() < FifoSize()) {
      to_send_.push_back(value & Mask());
    } else if (!(mcr_ & LOOP)) {  // where it is the way to measure the FIFO
      kern::finding("the UART at %#x gets a character when it has no room", port_);
    }
    // Until this delay is over nothing leaves the queue, so a quick burst of writes meets the full
    // FIFO size: a 16550A in loopback keeps 16 characters and drops the rest. Of the calls that a
    // burst schedules, those that find a character under way return at once.
    kern::after(CharacterTime() / 10, [this] {  // with the next bit
      Shift();
      Update();
    });
  }

  /// Begins with the next character if there is one and it may go.
  void Shift() {
    // Automatic flow control, by EFR or by MCR on a 16750, holds the next character while CTS is
    // off. One already under way is finished.
    const bool waits = ((efr_ & 0x80) || (Has(SWITCHED_FIFO) && (mcr_ & 0x20))) && !(Lines() & CTS);
    if (is_shifting_ || to_send_.empty() || waits || (Has(INDEXED) && (acr_ & 2))) return;
    is_shifting_ = true;
    const uint8_t value = to_send_.front();
    to_send_.pop_front();
    // Reported when the last character leaves the queue, not when it is through. The driver thus
    // has a whole character time to refill without a gap.
    if (to_send_.empty()) is_empty_reported_ = true;
    kern::after(CharacterTime(), [this, value] {
      is_shifting_ = false;
      if (mcr_ & LOOP) {
        Store({value, 0});
      } else {
        sent_.push_back(value);
      }
      Shift();
      Update();
    });
  }

  // Receiving.

  void Arrive() {
    kern::after(CharacterTime(), [this] {
      const auto value = static_cast<uint8_t>(arriving_.front() & Mask());
      arriving_.pop_front();
      // In loopback the outside is cut off: the character is lost, and a prepared error stays for
      // the next one that gets in.
      if (!(mcr_ & LOOP)) Store({value, std::exchange(next_error_, uint8_t{0})});
      Update();
      if (!arriving_.empty()) Arrive();
    });
  }

  void Store(Character character) {
    if (received_.size() >= FifoSize()) {
      has_overrun_ = is_line_reported_ = true;
      // A full FIFO keeps what it has and loses the new character; without a FIFO the new one
      // replaces the old. Both count as an overrun.
      if (IsFifoOn()) return;
      received_.clear();
    }
    received_.push_back(character);
    is_line_reported_ |= character.errors != 0;
    WatchReceiver();
  }

  uint8_t TakeReceived() {
    if (received_.empty()) return 0;
    const uint8_t value = received_.front().value;
    received_.pop_front();
    // Errors belong to a character and show in LSR only while it is at the front. They go with it,
    // so a driver has to read LSR before the data.
    if (!received_.empty() && received_.front().errors) is_line_reported_ = true;
    WatchReceiver();
    return value;
  }

  /// Characters below the trigger level are reported when nothing happens for four of their times.
  void WatchReceiver() {
    is_late_ = false;
    // A timer can't be taken back, so each one remembers its number and does nothing if a
    // character has come or gone since. At 1042 microseconds a character, the report comes after
    // 4168 quiet ones.
    const int watch = ++watch_;
    if (!IsFifoOn() || received_.empty()) return;
    kern::after(4 * CharacterTime(), [this, watch] {
      if (watch != watch_ || received_.empty()) return;
      is_late_ = true;
      Update();
    });
  }

  size_t TriggerLevel() const {
    static constexpr size_t SIXTEENTHS[] = {1, 4, 8, 14};
    const int level = fcr_ >> 6;
    // With 64 bytes the lowest level is one character, too.
    if (!IsFifoOn() || (Has(SWITCHED_FIFO) && level == 0)) return 1;
    // FCR 0x81 selects level 2: 16 * 8 / 16 = 8 characters of 16, or 64 of 128.
    return FifoSize() * SIXTEENTHS[level] / 16;
  }

  uint8_t ReadLineStatus() {
    uint8_t status = 0;
    // Reading clears the errors of the front character, the overrun and the line interrupt, so a
    // second read no longer shows them.
    if (!received_.empty()) status |= 0x01 | std::exchange(received_.front().errors, uint8_t{0});
    if (std::exchange(has_overrun_, false)) status |= OVERRUN;
    // 0x20 says that there is room in the queue, 0x40 that the last bit has left too. A driver
    // that changes the speed must wait for both.
    if (to_send_.empty()) status |= is_shifting_ ? 0x20 : 0x60;
    is_line_reported_ = false;
    return status;
  }

  // The modem's lines.

  uint8_t Lines() const {
    // In loopback the chip's own MCR outputs drive its inputs, so a driver can test them without a
    // cable.
    if (!(mcr_ & LOOP)) return outside_lines_;
    return (mcr_ & 0x02 ? CTS : 0) | (mcr_ & 0x01 ? DSR : 0) | (mcr_ & 0x04 ? RING : 0) |
           (mcr_ & OUT2 ? CARRIER : 0);
  }

  uint8_t ModemChanges() const {
    const uint8_t lines = Lines();
    const auto changed = static_cast<uint8_t>(lines ^ seen_lines_);
    // Changes stand four bits below their lines, and the ring line counts only when it goes off.
    // If CTS drops from 0xB0, the lines are 0xA0 and the change is 0x01.
    return (changed & ~RING) >> 4 | (changed & ~lines & RING) >> 4;
  }

  uint8_t ReadModemStatus() {
    const uint8_t changes = ModemChanges();
    // Makes the present lines the new reference, which ends the modem interrupt. As seen_lines_
    // starts at 0, a first read with the default lines gives 0xBB, the next 0xB0.
    seen_lines_ = Lines();
    return seen_lines_ | changes;
  }

  // Interrupts.

  /// The most urgent one, as the chip names it; 1 for none.
  uint8_t PendingInterrupt() const {
    // The order of these tests is the priority; a lower cause shows once the higher ones are dealt
    // with.
    if (is_stuck_) return 0x0C;
    if ((ier_ & 0x04) && is_line_reported_) return 0x06;
    if ((ier_ & 0x01) && !received_.empty() && received_.size() >= TriggerLevel()) return 0x04;
    if ((ier_ & 0x01) && is_late_) return 0x0C;
    if ((ier_ & 0x02) && is_empty_reported_) return 0x02;
    return (ier_ & 0x08) && ModemChanges() ? 0x00 : 0x01;
  }

  uint8_t ReadInterrupt() {
    uint8_t value = PendingInterrupt();
    // Reading ends this cause only, and only when it is the one named. The others last until the
    // line status, the data or the modem status is read.
    if (value == 0x02) is_empty_reported_ = false;
    // The top bits tell a driver which FIFO it has: 0xC1 is a working one with nothing pending,
    // 0x81 the early one.
    if (fcr_ & 1) value |= Has(EARLY_FIFO) ? 0x80 : 0xC0;
    if (Has(SWITCHED_FIFO)) value |= fcr_ & 0x20;
    return value;
  }

  void Update() {
    // On a PC, OUT2 gates the interrupt, and loopback disconnects it. Causes are kept meanwhile
    // and show when the gate opens.
    const bool is_wired = (mcr_ & OUT2) && !(mcr_ & LOOP);
    kern::set_interrupt(*this, irq_, is_wired && PendingInterrupt() != 0x01, kern::Trigger::EDGE);
  }

  // Refers to an entry of TYPES, which lasts as long as the program.
  const Type& type_;
  uint32_t port_;
  const int irq_;

  uint32_t divisor_ = 12;
  uint8_t ier_ = 0, fcr_ = 0, lcr_ = 0, mcr_ = 0, scratch_ = 0, efr_ = 0, acr_ = 0;
  uint8_t bank_register_ = 0;
  uint8_t format_ = 0;  ///< of characters, as LCR has it when it selects no bank

  std::deque<uint8_t> to_send_;  ///< but for the one that is on its way
  bool is_shifting_ = false;
  Bytes sent_;
  std::deque<uint8_t> arriving_;
  std::deque<Character> received_;
  int watch_ = 0;
  uint8_t next_error_ = 0;
  uint8_t outside_lines_ = CTS | DSR | CARRIER, seen_lines_ = 0;

  // What waits for the driver.
  bool is_empty_reported_ = false, is_line_reported_ = false, is_late_ = false;
  bool has_overrun_ = false, is_stuck_ = false;
};

}  // namespace

// The defaults are those of a PC's first serial port. An unknown type ends the program with status
// 2.
std::unique_ptr<kern::Model> make_uart(ModelOptions& options) {
  const std::string name = take_text(options, "type", "16550a");
  const uint32_t port = take_number(options, "port", 0x3F8, 16);
  const int irq = take_irq(options, 4);
  for (const Type& type : TYPES) {
    if (name == type.name) return std::make_unique<Uart>(type, port, irq);
  }
  std::fprintf(stderr, "kload: there is no UART of type %s\n", name.c_str());
  std::exit(2);
}

}  // namespace sim
