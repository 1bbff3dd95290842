// An ISA host adapter whose chip leads a command through the phases of the SCSI bus, one interrupt
// for each. The data goes through a FIFO of 128 bytes.
//
// Keys: port=HEX, irq=N; slow=1 for targets that are slower than the driver.

#include <algorithm>
#include <cstdio>
#include <deque>
#include <utility>

#include "drivers/sim/disk.h"
#include "drivers/sim/models.h"

namespace sim {
namespace {

constexpr uint32_t PORTS = 16, BANK = 0xD;
constexpr uint8_t BANK_0 = 0x04, BANK_1 = 0xB6;

// Bank 0.
constexpr uint32_t COUNTER = 0x0, SCSI_FIFO = 0x2, COMMAND = 0x3, STATUS = 0x4, TARGET = 0x4,
                   INTERRUPT = 0x5, SEQUENCE = 0x6, FIFO_FLAGS = 0x7, CONFIG_1 = 0x8,
                   COUNTER_HIGH = 0xE;
constexpr uint8_t IS_PENDING = 0x80, PARITY = 0x20;  // STATUS
constexpr uint8_t BUS_RESET = 0x80, ILLEGAL = 0x40, DISCONNECTED = 0x20,
                  SERVICE = 0x10;  // INTERRUPT
// Bank 1.
constexpr uint32_t PIO_FIFO = 0x4, PIO_STATUS = 0x8, PIO_FLAG = 0xB, SIGNATURE = 0xE;
constexpr uint8_t PIO_INTERRUPT = 0x40;

constexpr size_t FIFO_SIZE = 128, SCSI_FIFO_SIZE = 16;

// STATUS shows the phase in three bits. FREE lies outside them and reads there as 0, the same as
// DATA_OUT.
enum Phase : uint8_t {
  DATA_OUT = 0,
  DATA_IN = 1,
  COMMAND_PHASE = 2,
  STATUS_PHASE = 3,
  MESSAGE_IN = 7,
  FREE = 8
};

// The driver loads a command into the SCSI FIFO and starts it with 0x41. From then on each step
// ends in an interrupt, and phase_ decides what may come next: 0x90 for data, 0x11 for the status,
// 0x12 to let the target go. Flow moves the data on whenever something has changed.
class Ncr53c406a : public kern::Model {
 public:
  explicit Ncr53c406a(ModelOptions& options)
      : disks_(options),
        base_(take_number(options, "port", 0x330, 16)),
        irq_(take_irq(options, 11)),
        is_slow_(take_number(options, "slow", 0) != 0) {
    kern::occupy(*this, base_, PORTS);
  }

  uint32_t read(uint32_t address, int size) override {
    const uint32_t place = address - base_;
    if (is_bank_1_ && place == PIO_FIFO) {
      const uint32_t value = ReadData(size);
      // Reading has made room in the FIFO, so the target may send more.
      Flow();
      return value;
    }
    if (size == 1 && is_bank_1_) {
      // The level begins at bit 1: a full FIFO reads as 7 << 1 = 0x0E, an empty one as 8 << 1 =
      // 0x10.
      if (place == PIO_STATUS) return (interrupt_ ? PIO_INTERRUPT : 0) | Level() << 1;
      // Successive reads alternate, 0x5F first and then 0x58.
      if (place == SIGNATURE) return signature_ ^= 0x07;
    } else if (size == 1) {
      switch (place) {
        case SCSI_FIFO: {
          if (scsi_fifo_.empty()) kern::finding("a byte is read from the empty SCSI FIFO");
          const uint8_t byte = scsi_fifo_.empty() ? 0 : scsi_fifo_.front();
          if (!scsi_fifo_.empty()) scsi_fifo_.pop_front();
          return byte;
        }
        case STATUS:
          return (interrupt_ ? IS_PENDING : 0) | errors_ | (phase_ & 7);
        case INTERRUPT: {
          const uint8_t causes = interrupt_;
          // One read clears the causes, the errors and the interrupt line together. A driver that
          // wants to know of a parity error must read STATUS before.
          interrupt_ = errors_ = 0;
          kern::set_interrupt(*this, irq_, false, kern::Trigger::EDGE);
          return causes;
        }
        case SEQUENCE:
          return 0;
        case FIFO_FLAGS:
          return static_cast<uint32_t>(scsi_fifo_.size());
      }
    }
    kern::finding("bank %d has no register of %d bytes to read at %#x", is_bank_1_, size, place);
    return 0;
  }

  void write(uint32_t address, int size, uint32_t value) override {
    const uint32_t place = address - base_;
    const auto byte = static_cast<uint8_t>(value);
    // The bank register answers in both banks, so it is looked at before the bank matters.
    if (size == 1 && place == BANK && (byte == BANK_0 || byte == BANK_1)) {
      is_bank_1_ = byte == BANK_1;
    } else if (is_bank_1_ && place == PIO_FIFO) {
      WriteData(size, value);
      Flow();
    } else if (size != 1 || (is_bank_1_ && place != PIO_STATUS && place != PIO_FLAG)) {
      kern::finding("bank %d doesn't take %#x in %d bytes at %#x", is_bank_1_, value, size, place);
    } else if (!is_bank_1_) {
      WriteRegister(place, byte);
    }
  }

  std::string dump() override {
    char text[80];
    std::snprintf(text, sizeof text, "phase %d, %zu bytes in the FIFO, interrupt %02X\n", phase_,
                  fifo_.size(), interrupt_);
    return text;
  }

  /// "parity": the next interrupt comes with a parity error. "hang": the target stops at its next
  /// data, until the bus is reset. "lost": the next interrupt never reaches the processor.
  bool poke(std::string_view event) override {
    if (event == "reset") {
      FreeBus();
      Interrupt(BUS_RESET);
    } else if (event == "stray") {
      if (!interrupt_) kern::stray_interrupt(irq_);
    } else if (event == "lost") {
      loses_next_ = true;
    } else if (event == "hang") {
      hangs_ = true;
    } else if (event == "parity") {
      next_errors_ = PARITY;
    } else {
      return disks_.poke(event);
    }
    return true;
  }

 private:
  void Interrupt(uint8_t cause) {
    interrupt_ |= cause;
    // An injected error is used up by a single interrupt. A lost interrupt still leaves its cause
    // in interrupt_, where a driver that polls can find it.
    errors_ |= std::exchange(next_errors_, 0);
    if (!std::exchange(loses_next_, false))
      kern::set_interrupt(*this, irq_, true, kern::Trigger::EDGE);
  }

  /// Whatever the target was about to do, it doesn't.
  void FreeBus() {
    phase_ = FREE;
    is_moving_ = false;
    // Cancels what Later and Select still have waiting, even if a new command has begun by the
    // time it is due.
    ++connection_;
    fifo_.clear();
  }

  /// Calls a function later, unless the bus was free in between.
  template <typename Function>
  void Later(uint64_t microseconds, Function function) {
    kern::after(microseconds, [this, function, connection = connection_] {
      if (connection == connection_) function();
    });
  }

  void WriteRegister(uint32_t place, uint8_t value) {
    switch (place) {
      case COUNTER:
      case COUNTER + 1:
      case COUNTER_HIGH: {
        const uint32_t shift = place == COUNTER_HIGH ? 16 : 8 * place;
        // Replaces one byte of the 24 bits: 0x00, 0x02 and 0x00, from the lowest up, give 512. A
        // transfer under way isn't affected, as only command 0x90 copies the value to counter_.
        counter_start_ = (counter_start_ & ~(0xFFu << shift)) | uint32_t{value} << shift;
        break;
      }
      case SCSI_FIFO:
        if (scsi_fifo_.size() == SCSI_FIFO_SIZE) kern::finding("the SCSI FIFO is full");
        scsi_fifo_.push_back(value);
        break;
      case COMMAND:
        Execute(value);
        break;
      case TARGET:
        target_ = value & 7;
        break;
      case CONFIG_1:
        own_id_ = value & 7;
        break;
    }
  }

  void Execute(uint8_t command) {
    // After 0x02 the driver must send 0x00 before any other command.
    if (is_reset_ && command != 0x00) kern::finding("a chip in reset gets command %#x", command);
    const auto expect = [&](bool is_right) {
      if (!is_right) kern::finding("command %#x comes in bus phase %d", command, phase_);
      return is_right;
    };
    switch (command) {
      case 0x00:
        is_reset_ = false;
        break;
      case 0x01:
        // STATUS_PHASE begins when the target has sent its last byte, while up to 128 bytes may
        // still wait in the FIFO for the driver.
        if (phase_ == STATUS_PHASE && reads_ && !fifo_.empty())
          kern::finding("%zu bytes of data are thrown away", fifo_.size());
        fifo_.clear();
        scsi_fifo_.clear();
        break;
      case 0x02:
        is_reset_ = true;
        own_id_ = interrupt_ = errors_ = 0;
        is_moving_ = false;
        fifo_.clear();
        scsi_fifo_.clear();
        kern::set_interrupt(*this, irq_, false, kern::Trigger::EDGE);
        break;
      case 0x03:
        // Nothing else ends a hang: neither FreeBus nor the reset of the chip touches it.
        hangs_ = false;
        FreeBus();
        // Not through Later, so the interrupt comes even if the bus is freed once more in between.
        kern::after(30, [this] { Interrupt(BUS_RESET); });
        break;
      case 0x11:
        if (!expect(phase_ == STATUS_PHASE)) break;
        Later(10, [this] {
          phase_ = MESSAGE_IN;
          // The driver finds two bytes in the SCSI FIFO, first the status and then the message.
          scsi_fifo_ = {outcome_.status, 0};  // command complete
          Interrupt(SERVICE);
        });
        break;
      case 0x12:
        if (!expect(phase_ == MESSAGE_IN)) break;
        Later(5, [this] {
          FreeBus();
          Interrupt(DISCONNECTED);
        });
        break;
      case 0x1A:
        break;
      case 0x41:
        if (expect(phase_ == FREE)) Select();
        break;
      case 0x90:
        if (!expect(phase_ == DATA_IN || phase_ == DATA_OUT)) break;
        // A start value of 0 counts as 2^24, one more than three bytes can hold.
        counter_ = counter_start_ > 0 ? counter_start_ : 1 << 24;
        is_moving_ = true;
        Flow();
        break;
      default:
        Interrupt(ILLEGAL);
    }
  }

  // A command on the bus.

  void Select() {
    if (own_id_ != 7) kern::finding("the chip isn't set up");
    if (interrupt_ != 0) kern::finding("a command begins before the last interrupt was read");
    const Bytes cdb(scsi_fifo_.begin(), scsi_fifo_.end());
    scsi_fifo_.clear();
    phase_ = COMMAND_PHASE;
    // An empty SCSI FIFO ends like an absent target: after a quarter of a second the bus is free
    // again and the driver gets DISCONNECTED.
    if (!disks_.at(target_) || cdb.empty()) {
      return Later(250'000, [this] {
        FreeBus();
        Interrupt(DISCONNECTED);
      });
    }
    // The disks choose the time here, so the connection is compared by hand, as Later does.
    disks_.schedule([this, cdb, connection = connection_] {
      if (connection != connection_) return;
      cdb_ = cdb;
      cdb_.resize(16);
      data_.assign(disks_.at(target_)->data_out_length(cdb_), 0);
      at_ = 0;
      reads_ = data_.empty();
      // A command that sends nothing runs now, because its data must exist before DATA_IN; without
      // data, the STATUS_PHASE set by Finish stays. One that sends waits in DATA_OUT until Move
      // has all its bytes. In both cases outcome_ keeps the status for command 0x11.
      if (reads_) {
        Finish();
        data_ = std::move(outcome_.data);
        if (!data_.empty()) phase_ = DATA_IN;
      } else {
        phase_ = DATA_OUT;
      }
      Interrupt(SERVICE);
    });
  }

  void Finish() {
    // The phase decides whether data_ goes along, so it must still be DATA_OUT when a command that
    // sends is finished.
    outcome_ = disks_.execute(target_, cdb_, phase_ == DATA_OUT ? data_ : Bytes());
    phase_ = STATUS_PHASE;
  }

  /// Lets the target take or send what it can.
  void Flow() {
    // flows_slowly_ keeps a slow target to one pending call, however often the driver touches the
    // FIFO.
    if (!is_moving_ || flows_slowly_ || hangs_) return;
    if (!is_slow_) return Move(FIFO_SIZE);
    flows_slowly_ = true;
    kern::after(1 + disks_.random(20), [this] {
      flows_slowly_ = false;
      if (is_moving_) Move(1 + disks_.random(60));
      // Waits for the next step until the transfer is over. A step that moves nothing, because the
      // FIFO is full or empty, is simply followed by another.
      Flow();
    });
  }

  /// Up to so many bytes between the FIFO and the target.
  void Move(size_t most) {
    // With 512 bytes to read and a counter of 512, a fast target sends 128 at once, without an
    // interrupt. When the driver has read 32 of them, 32 more follow.
    most = std::min<size_t>({most, counter_, data_.size() - at_});
    const bool is_in = phase_ == DATA_IN;
    most = std::min(most, is_in ? FIFO_SIZE - fifo_.size() : fifo_.size());
    for (size_t i = 0; i < most; ++i, ++at_) {
      if (is_in) {
        fifo_.push_back(data_[at_]);
      } else {
        data_[at_] = fifo_.front();
        fifo_.pop_front();
      }
    }
    counter_ -= static_cast<uint32_t>(most);
    if (at_ < data_.size() && counter_ > 0) return;
    // If the counter ran out first, the phase stays and the next 0x90 goes on from at_: with a
    // counter of 256, 512 bytes take two rounds.
    is_moving_ = false;
    if (at_ == data_.size()) {
      if (is_in) {
        phase_ = STATUS_PHASE;
      } else {
        Finish();
      }
    }
    Interrupt(SERVICE);
  }

  // The FIFO for data.

  /// Empty, full, and the thirds between.
  uint8_t Level() const {
    if (fifo_.empty()) return 8;
    if (fifo_.size() == FIFO_SIZE) return 7;
    // 100 bytes give 6, 50 give 4, and 1 to 41 give 0, which therefore doesn't mean empty.
    return fifo_.size() >= 84 ? 6 : fifo_.size() >= 42 ? 4 : 0;
  }

  uint32_t ReadData(int size) {
    if (fifo_.size() < static_cast<size_t>(size)) {
      kern::finding("%d bytes are read from a FIFO with %zu", size, fifo_.size());
      return 0;
    }
    uint32_t value = 0;
    for (int i = 0; i < size; ++i) {
      // The first byte out is the lowest: 0x12 and then 0x34 make 0x3412.
      value |= uint32_t{fifo_.front()} << 8 * i;
      fifo_.pop_front();
    }
    return value;
  }

  void WriteData(int size, uint32_t value) {
    // A write that doesn't fit leaves the FIFO as it was; no part of it is taken.
    if (fifo_.size() + static_cast<size_t>(size) > FIFO_SIZE)
      return kern::finding("%d bytes are written to a FIFO with %zu", size, fifo_.size());
    for (; size > 0; --size, value >>= 8) fifo_.push_back(static_cast<uint8_t>(value));
  }

  DiskSet disks_;
  const uint32_t base_;
  const int irq_;
  const bool is_slow_;  ///< the target, beside the driver

  bool is_bank_1_ = false, is_reset_ = false;
  uint8_t signature_ = 0x58, own_id_ = 0, target_ = 0;
  uint8_t interrupt_ = 0;  ///< its causes
  uint8_t errors_ = 0, next_errors_ = 0;
  bool loses_next_ = false;
  uint32_t counter_start_ = 0, counter_ = 0;
  std::deque<uint8_t> scsi_fifo_, fifo_;

  Phase phase_ = FREE;
  unsigned connection_ = 0;  ///< changes when the bus comes free
  bool is_moving_ = false, flows_slowly_ = false;
  bool reads_ = false, hangs_ = false;
  // For a command that reads, data_ holds the disk's whole answer from the start; for one that
  // writes, it has its full size at once and is filled from the FIFO.
  Bytes cdb_, data_;
  size_t at_ = 0;  ///< in the data
  Disk::Outcome outcome_{};
};

}  // namespace

std::unique_ptr<kern::Model> make_ncr53c406a(ModelOptions& options) {
  return std::make_unique<Ncr53c406a>(options);
}

}  // namespace sim
