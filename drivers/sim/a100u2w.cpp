// A PCI host adapter with a processor and firmware of its own, which executes control blocks in
// the driver's memory.
//
// Keys: firmware=none, where it has to be loaded from the flash, =old, where what runs is of no
// use, or =broken, where there is none in the flash either; nvram=bad, with a wrong sum.

#include <algorithm>
#include <deque>
#include <map>

#include "drivers/sim/dma.h"
#include "drivers/sim/models.h"

namespace sim {
namespace {

enum Register : uint32_t {
  INTERRUPT_MASK = 0xA1,
  CONFIGURATION = 0xA2,
  HOST_DATA = 0xA4,
  HOST_CONTROL = 0xA5,
  HOST_STATUS = 0xA6,
  POST_QUEUE = 0xA8,
  REPLY_QUEUE = 0xAA,
  REPLY_COUNT = 0xAB,
  FIRMWARE_BASE = 0xAC,
  FLASH_ADDRESS = 0xB0,
  FLASH_ADDRESS_HIGH = 0xB2,
  FLASH_DATA = 0xB3,
  BLOCK_COUNT = 0xB7,
  BLOCKS = 0xB8,
  BLOCKS_AGAIN = 0xBC,
  RISC_CONTROL = 0xE0,
  RISC_MEMORY = 0xEC
};
constexpr uint32_t PORTS = 256;
constexpr uint8_t RESET = 0x01, IS_STOPPED = 0x02, BYTE_OUT = 0x40, BUS_RESET = 0x80;  // control
constexpr uint8_t IS_RUNNING = 0x01, BYTE_IN = 0x02;                                   // status
constexpr uint8_t REPLIES_MASKED = 0x04;

// Control blocks.
constexpr uint32_t BLOCK_SIZE = 64, HOST_RESULT = 28, TARGET_RESULT = 29, STATUS = 30;
// What End() writes at HOST_RESULT. The status of the disk is separate, at TARGET_RESULT, so a
// command that fails with CHECK CONDITION still has DONE here.
constexpr uint8_t DONE = 0, NOBODY = 0x11, WAS_RESET = 0x14, ABORTED = 0x1A;

constexpr uint32_t FIRMWARE_SIZE = 4096, FIRMWARE_PLACE = 0x1230;

Bytes MakeFlash() {
  Bytes flash(FIRMWARE_PLACE + FIRMWARE_SIZE);
  flash[0] = 0x55;
  flash[1] = 0xAA;
  put_number(flash, 0x10, 3, FIRMWARE_PLACE);
  // 7 * 256 is a multiple of 256, so without `i / 256` all pages of 256 bytes would be equal. With
  // it, byte 0 is 0 and byte 256 is 1, and a page loaded to the wrong place shows.
  for (uint32_t i = 0; i < FIRMWARE_SIZE; ++i)
    flash[FIRMWARE_PLACE + i] = static_cast<uint8_t>(i * 7 + i / 256);
  return flash;
}

/// Own ID 7, with its sum in the last byte.
Bytes MakeNvram() {
  Bytes nvram(64);
  nvram[11] = 1;
  nvram[16] = 7;
  nvram[63] = 8;
  return nvram;
}

// A driver writes the index of a block to POST_QUEUE. Post() keeps a copy in `running_`; after a
// delay Execute() carries it out on `disks_`, and End() writes the result into the block and moves
// the index to `ended_`, which holds the interrupt until REPLY_QUEUE is read empty. Bytes for the
// firmware go another way, through HOST_DATA, TakeByte() and `replies_`. Resets can empty
// `running_` while callbacks are pending, so these ask Runs() whether their command is still
// there.
class A100u2w : public kern::Model {
 public:
  explicit A100u2w(ModelOptions& options)
      : disks_(options), flash_(MakeFlash()), nvram_(MakeNvram()) {
    const std::string firmware = take_text(options, "firmware", "runs");
    is_running_ = firmware != "none" && firmware != "broken";
    has_version_ = firmware != "old";
    if (firmware == "broken") flash_[0] = 0;
    // Adds 1 to bytes that sum to 1 + 7 = 8, while byte 63 still says 8.
    if (take_text(options, "nvram", "good") == "bad") nvram_[20] = 1;
    const kern::PciDevice device = kern::place_pci_device(0x1101, 0x1060, {{0, PORTS, false}});
    base_ = device.resources[0].start;
    irq_ = device.irq;
    kern::occupy(*this, base_, PORTS);
    kern::add_pci_device(device);
  }

  uint32_t read(uint32_t address, int size) override {
    const uint32_t place = address - base_;
    if (place == RISC_MEMORY && size == 4) return ReadRisc();
    if (size == 1) {
      switch (place) {
        case CONFIGURATION:
          return configuration_;
        case HOST_DATA:
          if (replies_.empty()) kern::finding("a firmware's reply is read before it is there");
          // Reading leaves the reply where it is. Writing BYTE_IN to HOST_STATUS removes it and
          // brings up the next one.
          return replies_.empty() ? 0 : replies_.front();
        case HOST_CONTROL:
          return (is_stopped_ ? IS_STOPPED : 0) | (has_byte_ ? BYTE_OUT : 0) |
                 (is_bus_resetting_ ? BUS_RESET : 0);
        case HOST_STATUS:
          return (is_running_ ? IS_RUNNING : 0) | (replies_.empty() ? 0 : BYTE_IN);
        case REPLY_QUEUE: {
          if (ended_.empty()) kern::finding("the empty queue of finished blocks is read");
          const uint8_t index = ended_.empty() ? 0xFF : ended_.front();
          if (!ended_.empty()) ended_.pop_front();
          Update();
          return index;
        }
        case REPLY_COUNT:
          return static_cast<uint32_t>(ended_.size());
        case FLASH_DATA:
          if (!(configuration_ & 1)) kern::finding("the flash is read without access to it");
          return flash_address_ < flash_.size() ? flash_[flash_address_] : 0xFF;
      }
    }
    kern::finding("the adapter has no register of %d bytes to read at %#x", size, place);
    return 0;
  }

  void write(uint32_t address, int size, uint32_t value) override {
    const uint32_t place = address - base_;
    const auto byte = static_cast<uint8_t>(value);
    if (size == 1 && place == INTERRUPT_MASK) {
      mask_ = byte;
      Update();
    } else if (size == 1 && place == CONFIGURATION) {
      configuration_ = byte;
    } else if (size == 1 && place == HOST_DATA) {
      if (has_byte_) kern::finding("a byte for the firmware is overwritten");
      host_data_ = byte;
    } else if (size == 1 && place == HOST_CONTROL) {
      Control(byte);
    } else if (size == 1 && place == HOST_STATUS) {
      if (byte & BYTE_IN && !replies_.empty()) replies_.pop_front();
    } else if (size == 1 && place == POST_QUEUE) {
      Post(byte);
    } else if (size == 2 && place == FLASH_ADDRESS) {
      // The address has 24 bits, set in two writes that keep each other's part: 0x2210 here and
      // 0x01 to FLASH_ADDRESS_HIGH give 0x012210. Reads of FLASH_DATA don't advance it.
      flash_address_ = (flash_address_ & 0xFF0000) | value;
    } else if (size == 1 && place == FLASH_ADDRESS_HIGH) {
      flash_address_ = (flash_address_ & 0xFFFF) | value << 16;
    } else if (size == 1 && place == BLOCK_COUNT) {
      block_count_ = byte;
    } else if (size == 4 && (place == BLOCKS || place == BLOCKS_AGAIN)) {
      (place == BLOCKS ? blocks_ : blocks_again_) = value;
    } else if (size == 4 && place == FIRMWARE_BASE) {
      firmware_base_ = value;
    } else if (size == 1 && place == RISC_CONTROL) {
      if (!is_stopped_) kern::finding("firmware is loaded while the processor runs");
      // 3 opens the processor's memory, any other value closes it. Each write here rewinds
      // `risc_at_`, which reads and writes share, so a driver writes 3 again to read back what it
      // has loaded.
      is_loading_ = byte == 3;
      risc_at_ = 0;
    } else if (size == 4 && place == RISC_MEMORY && is_loading_ && risc_at_ < FIRMWARE_SIZE) {
      put_number(risc_, risc_at_, 4, value);
      risc_at_ += 4;
    } else {
      kern::finding("the adapter doesn't take %#x in %d bytes at %#x", value, size, place);
    }
  }

  std::string dump() override {
    return std::to_string(running_.size()) + " running, " + std::to_string(ended_.size()) +
           " to report\n";
  }

  /// "bogus": a block is reported that isn't there.
  bool poke(std::string_view event) override {
    if (event == "reset") {
      while (!running_.empty()) End(running_.begin()->first, WAS_RESET);
    } else if (event == "bogus") {
      ended_.push_back(250);
      Update();
    } else if (event == "stray") {
      kern::stray_interrupt(irq_);
    } else {
      return disks_.poke(event);
    }
    return true;
  }

 private:
  // One posting of a block. The index alone doesn't identify it, because a block can be posted
  // again while callbacks of its previous use are pending; `number` does.
  struct Running {
    Bytes block;
    uint64_t number;  ///< of all commands
    bool is_aborted = false;
    uint8_t target() const { return block[2]; }
  };

  // The interrupt is a level: it stays up while `ended_` holds anything and REPLIES_MASKED is
  // clear. Call this after every change to `ended_` or `mask_`.
  void Update() {
    kern::set_interrupt(*this, irq_, !ended_.empty() && !(mask_ & REPLIES_MASKED),
                        kern::Trigger::LEVEL);
  }

  uint32_t ReadRisc() {
    if (!is_loading_ || risc_at_ >= FIRMWARE_SIZE) {
      kern::finding("the processor's memory is read while it isn't open");
      return 0;
    }
    risc_at_ += 4;
    return get_number(risc_, risc_at_ - 4, 4);
  }

  void Control(uint8_t value) {
    if (value == RESET) {
      // Commands are dropped without a report, finished ones included. The processor counts as
      // stopped only 1 ms later; loading it before that is a finding.
      is_running_ = false;
      has_byte_ = false;
      replies_.clear();
      running_.clear();
      ended_.clear();
      Update();
      kern::after(1000, [this] { is_stopped_ = true; });
    } else if (value == BUS_RESET) {  // finished blocks can still be read
      // The commands vanish without a result or a reply, and their callbacks then do nothing
      // because Runs() is false. HOST_CONTROL shows BUS_RESET for 250 ms.
      running_.clear();
      is_bus_resetting_ = true;
      kern::after(250'000, [this] { is_bus_resetting_ = false; });
    } else if (is_stopped_ && (value == 0 || value == BYTE_OUT)) {
      // In the stopped state BYTE_OUT starts the processor, too, and hands over no byte.
      is_stopped_ = false;
      kern::after(50'000, [this] {  // it needs its whole program, and knows where to look for work
        const Bytes program(flash_.begin() + FIRMWARE_PLACE, flash_.end());
        // One differing byte, or a FIRMWARE_BASE other than 0x1230, leaves `is_running_` false, so
        // IS_RUNNING stays clear. Success also sets `has_version_`, as the loaded program replaces
        // an old one.
        is_running_ = has_version_ = risc_ == program && firmware_base_ == FIRMWARE_PLACE;
      });
    } else if (value == BYTE_OUT) {
      if (has_byte_) kern::finding("the firmware gets a byte before it has taken the last one");
      has_byte_ = true;
      // TakeByte() clears `has_byte_` 1 to 200 µs later, and with it BYTE_OUT in HOST_CONTROL: the
      // sign that the next byte may come. Without running firmware the bit stays set.
      if (is_running_) kern::after(1 + disks_.random(200), [this] { TakeByte(); });
    } else {
      kern::finding("the adapter doesn't know %#x as a request", value);
    }
  }

  // The firmware's own commands: a code, and parameters after it.

  void TakeByte() {
    if (!has_byte_) return;  // the adapter was reset
    has_byte_ = false;
    if (!replies_.empty()) kern::finding("the firmware gets a byte while a reply waits");
    // The bytes of a command arrive one by one, and the switch runs for each. A case returns
    // without finish() while bytes are missing: 3, 16, 7 stores 7 at place 16 with the third byte.
    request_.push_back(host_data_);
    const auto finish = [this](std::initializer_list<uint8_t> reply) {
      replies_.assign(reply);
      request_.clear();
    };
    switch (request_[0]) {
      case 1:
        return has_version_ ? finish({0x02, 0x01}) : finish({0xFF, 0xFF});
      case 3:
        if (request_.size() < 3) return;
        nvram_[request_[1] % nvram_.size()] = request_[2];
        return finish({});
      case 4:
        if (request_.size() == 2) finish({nvram_[request_[1] % nvram_.size()]});
        return;
      case 6:
        if (request_.size() == 2) finish({Abort(request_[1])});
        return;
      default:
        kern::finding("the firmware has no command %d", request_[0]);
        finish({});
    }
  }

  /// Not every command can be aborted at any time. One that was comes back like all others.
  uint8_t Abort(uint8_t index) {
    // 1 refuses, 0 accepts. Even a running command is refused about half of the time.
    if (!running_.contains(index) || disks_.random(2) == 0) return 1;
    const uint64_t number = running_.at(index).number;
    running_.at(index).is_aborted = true;  // it moves no data any more
    // The scheduled completion skips an aborted command, so this callback ends it, unless a reset
    // has removed it within these 500 µs.
    kern::after(500, [this, index, number] {
      if (Runs(index, number)) End(index, ABORTED);
    });
    return 0;
  }

  // Control blocks.

  bool Runs(uint8_t index, uint64_t number) const {
    // If block 5 runs as number 12, is lost in a bus reset and posted again as 13, the callback
    // for 12 finds 13 and leaves it alone.
    const auto found = running_.find(index);
    return found != running_.end() && found->second.number == number;
  }

  uint32_t AddressOf(uint8_t index) const { return blocks_ + index * BLOCK_SIZE; }

  void Post(uint8_t index) {
    // Such a posting is dropped and gets no reply. Both block registers must hold the same
    // address, and with a count of 8 the indexes are 0 to 7.
    if (!is_running_ || blocks_ == 0 || blocks_ != blocks_again_ || index >= block_count_) {
      kern::finding("block %d is posted to an adapter that isn't set up for it", index);
      return;
    }
    if (std::find(ended_.begin(), ended_.end(), index) != ended_.end())
      kern::finding("block %d is posted again before its end was read", index);
    const Bytes block = read_bytes(AddressOf(index), BLOCK_SIZE);
    const uint64_t number = ++last_number_;
    if (!running_.try_emplace(index, Running{block, number}).second) {
      kern::finding("block %d is posted again while it runs", index);
      return;
    }
    // A wrong field is reported, but the block still runs.
    if (block[STATUS] != 1 || block[31] != 0xFF || block[51] != index || block[1] != 0 ||
        get_number(block, 4, 4) != 0 || get_number(block, 12, 4) != 0)
      kern::finding("block %d has fields that the firmware doesn't know", index);
    if (block[0] == 1) {
      // A target that hangs may need long to see it.
      kern::after(disks_.random(3) == 0 ? 3'000'000 : 1000, [this, index, number] {
        if (Runs(index, number)) ResetTarget(index);
      });
      return;
    }
    if (block[0] != 0 || block[33] == 0 || block[33] > 15 || block[34] != (0xC0 | block[3]) ||
        (block[35] != 0 && block[35] != 0x20))
      kern::finding("block %d has no valid command", index);
    disks_.schedule([this, index, number] {
      // Execute() runs before End(), so data and status are in memory before the block is
      // reported.
      if (Runs(index, number) && !running_.at(index).is_aborted) End(index, Execute(index));
    });
  }

  /// The target forgets its commands: some of them come back, the others don't.
  void ResetTarget(uint8_t index) {
    const uint8_t target = running_.at(index).target();
    for (auto next = running_.begin(); next != running_.end();) {
      // `next` moves on first because the entry may be erased below; in a map the other iterators
      // stay valid.
      const auto [other, running] = *next++;
      if (other == index || running.target() != target) continue;
      if (disks_.random(2) == 0) {
        End(other, WAS_RESET);
      } else {
        // No reply comes for this one. The reset's own DONE is queued after those that do come
        // back.
        running_.erase(other);
      }
    }
    End(index, DONE);
  }

  uint8_t Execute(uint8_t index) {
    const Bytes& block = running_.at(index).block;
    if (!disks_.at(block[2]) || block[3] != 0) return NOBODY;
    // The copy from Post() is carried out in either case; a difference is only reported.
    if (read_bytes(AddressOf(index), BLOCK_SIZE) != block)
      kern::finding("block %d is changed while it runs", index);

    const uint32_t length = get_number(block, 8, 4), list_length = get_number(block, 16, 4),
                   list = get_number(block, 20, 4);
    if (list_length % 8 != 0 || list_length > 32 * 8)
      kern::finding("block %d has a list of %u bytes", index, list_length);
    const std::vector<Piece> pieces = read_list(list, list_length / 8);
    if (length_of(pieces) != length)
      kern::finding("block %d has a list of another length than it says", index);
    // Bytes 36 to 50, whatever length byte 33 gives; byte 51 holds the index.
    const std::span cdb(&block[36], 15);
    const Disk::Outcome outcome =
        disks_.execute(block[2], cdb, gather(pieces, disks_.at(block[2])->data_out_length(cdb)));
    scatter(pieces, outcome.data);
    kern::write_memory(AddressOf(index) + TARGET_RESULT, &outcome.status, 1);
    if (outcome.status == CHECK_CONDITION) {
      const auto sense = disks_.at(block[2])->take_sense();
      // The sense data overwrite the list itself, whose pieces have been read by now. They take 18
      // bytes, or fewer if byte 32 of the block says so.
      kern::write_memory(list, sense.data(), std::min<size_t>(sense.size(), block[32]));
    }
    return DONE;
  }

  // Takes the index by value, since poke() passes the key of the very entry that is erased here.
  // The result has to be written before Update() raises the interrupt, or the driver could read an
  // old one.
  void End(uint8_t index, uint8_t result) {
    kern::write_memory(AddressOf(index) + HOST_RESULT, &result, 1);
    running_.erase(index);
    ended_.push_back(index);
    Update();
  }

  DiskSet disks_;
  Bytes flash_, nvram_, risc_ = Bytes(FIRMWARE_SIZE);
  uint32_t base_;
  int irq_;

  uint8_t mask_ = 0xFF, configuration_ = 0x10, host_data_ = 0;
  uint32_t flash_address_ = 0, firmware_base_ = 0, risc_at_ = 0;
  uint32_t blocks_ = 0, blocks_again_ = 0;
  uint8_t block_count_ = 0;
  bool is_running_, has_version_;
  bool is_stopped_ = false, is_loading_ = false, is_bus_resetting_ = false;
  bool has_byte_ = false;  ///< in `host_data_`, for the firmware
  Bytes request_;          ///< the bytes of a command that isn't whole
  std::deque<uint8_t> replies_;
  std::map<uint8_t, Running> running_;  ///< by their blocks
  uint64_t last_number_ = 0;
  std::deque<uint8_t> ended_;
};

}  // namespace

std::unique_ptr<kern::Model> make_a100u2w(ModelOptions& options) {
  return std::make_unique<A100u2w>(options);
}

}  // namespace sim
