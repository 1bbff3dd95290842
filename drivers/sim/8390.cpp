// An Ethernet card with an 8390: the chip's registers, the station's address and a way to reset it
// at its ports, and 16 KB of memory that the processor reaches too.

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <utility>

#include "drivers/sim/models.h"
#include "drivers/sim/wire.h"

namespace sim {
namespace {

// RESET lies in the range from PROM on, so read asks for it first.
constexpr uint32_t BASE = 0x280, PORTS = 0x20, PROM = 0x10, RESET = 0x18;
constexpr int IRQ = 5;
constexpr uint32_t MEMORY = 0xD0000, MEMORY_SIZE = 0x4000;
// The chip counts its memory in pages from 0x40 on: page 0x46 is at offset 0x600, and END_PAGE is
// 0x80, one past the last.
constexpr int PAGE = 256, FIRST_PAGE = 0x40, END_PAGE = FIRST_PAGE + MEMORY_SIZE / PAGE;
constexpr uint8_t STATION[6] = {0x02, 0x00, 0x00, 0x83, 0x90, 0x01};

constexpr uint8_t STOP = 0x01, START = 0x02, SEND = 0x04;  // command
constexpr uint8_t RECEIVED = 0x01, SENT = 0x02, RX_ERROR = 0x04, TX_ERROR = 0x08, OVERRUN = 0x10,
                  COUNTERS = 0x20;  // interrupt status
constexpr uint8_t TAKES_BROADCASTS = 0x04, TAKES_GROUPS = 0x08, TAKES_ALL = 0x10,
                  MONITORS = 0x20;  // receive configuration

/// The checksum's first 6 bits choose one of 64 groups of addresses.
unsigned GroupOf(const uint8_t address[6]) {
  // Shifts the address through the Ethernet polynomial, the lowest bit of a byte first. A result
  // of 29 means bit 5 of groups_[3].
  uint32_t crc = UINT32_MAX;
  for (int i = 0; i < 48; ++i) {
    const bool bit = (crc >> 31 ^ address[i / 8] >> i % 8) & 1;
    crc = crc << 1 ^ (bit ? 0x04C11DB7 : 0);
  }
  return crc >> 26;
}

// The driver sets up the ring and the station's address while the chip is stopped, then starts it
// through Command. Frames to send are taken from the card's memory at tx_page_; received ones go
// into the ring from ring_start_ to ring_stop_, where the chip moves current_ on and the driver
// boundary_. Events collect in status_, and Update turns them into the interrupt.
class Card8390 : public NetworkChip {
 public:
  Card8390() {
    kern::occupy(*this, BASE, PORTS);
    kern::occupy(*this, MEMORY, MEMORY_SIZE);
  }

  uint32_t read(uint32_t address, int size) override {
    uint32_t value = 0;
    if (address >= MEMORY) {
      std::memcpy(&value, &memory_[address - MEMORY], size);
      return value;
    }
    CheckSize(size);
    const uint32_t place = address - BASE;
    // Reading this port is what resets the card; Update below then lets the interrupt fall.
    if (place == RESET) {
      Reset();
    } else if (place >= PROM) {
      value = place < PROM + 6 ? STATION[place - PROM] : 0xFF;
    } else {
      value = page() == 0 ? ReadPage0(place) : ReadPage1(place);
    }
    Update();
    return value;
  }

  void write(uint32_t address, int size, uint32_t value) override {
    if (address >= MEMORY) {
      WriteMemory(address - MEMORY, size, value);
      return;
    }
    CheckSize(size);
    const uint32_t place = address - BASE;
    const auto byte = static_cast<uint8_t>(value);
    // The command register is the same on all pages, since it selects the page.
    if (place == 0) {
      Command(byte);
    } else if (place < PROM) {
      page() == 0 ? WritePage0(place, byte) : WritePage1(place, byte);
    }
    Update();
  }

  std::string dump() override {
    char text[200];
    std::snprintf(text, sizeof text,
                  "%s%s, ring %02X to %02X, boundary %02X, current %02X\n"
                  "isr %02X imr %02X rcr %02X tcr %02X dcr %02X\n"
                  "groups %02X%02X%02X%02X%02X%02X%02X%02X\n",
                  is_running_ ? "running" : "stopped", is_sending_ ? ", sending" : "", ring_start_,
                  ring_stop_, boundary_, current_, status_, mask_, rx_configuration_,
                  tx_configuration_, data_configuration_, groups_[0], groups_[1], groups_[2],
                  groups_[3], groups_[4], groups_[5], groups_[6], groups_[7]);
    return text;
  }

  /// "error": the next frame arrives damaged. "overrun": the ring is full for it. "garbage": its
  /// header is nonsense. "collisions": the next frame can't be sent. "stall": it never ends.
  /// "remove": the card is gone.
  bool poke(std::string_view event) override {
    if (event == "remove") {
      // The ports and the memory go first, so the driver's interrupt handler runs when the card is
      // already gone.
      kern::vacate(BASE, PORTS);
      kern::vacate(MEMORY, MEMORY_SIZE);
    }
    if (event == "stray" || event == "remove") {
      kern::stray_interrupt(IRQ);
      return true;
    }
    return Expect(event, {"error", "overrun", "garbage", "collisions", "stall"});
  }

 private:
  static void CheckSize(int size) {
    if (size != 1) kern::finding("the 8390 knows accesses of 1 byte, not of %d", size);
  }

  int page() const { return command_ >> 6; }

  uint8_t ReadPage0(uint32_t place) {
    switch (place) {
      case 0x00:
        // The SEND bit isn't kept in command_ but follows is_sending_, so a driver can watch it
        // fall.
        return command_ | (is_sending_ ? SEND : 0);
      case 0x03:
        return boundary_;
      case 0x04:
        return tx_status_;
      case 0x07:
        return status_;
      case 0x0D:
      case 0x0E:
      case 0x0F:
        // Reading a counter sets it to 0.
        return std::exchange(counters_[place - 0x0D], uint8_t{0});
      default:
        return 0;
    }
  }

  uint8_t ReadPage1(uint32_t place) const {
    if (place == 0) return command_ | (is_sending_ ? SEND : 0);
    if (place < 7) return address_[place - 1];
    return place == 7 ? current_ : groups_[place - 8];
  }

  void WritePage0(uint32_t place, uint8_t value) {
    switch (place) {
      case 0x01:
        ring_start_ = WhenStopped(value);
        break;
      case 0x02:
        ring_stop_ = WhenStopped(value);
        break;
      case 0x03:
        boundary_ = value;
        // The driver moves the boundary while the chip runs. Before the start the ring may not be
        // set yet, so Command checks it then.
        if (is_running_ && !IsInRing(value))
          kern::finding("the 8390's boundary %#x is outside of its ring", value);
        break;
      case 0x04:
        tx_page_ = WhenIdle(value);
        break;
      case 0x05:
        tx_count_ = (tx_count_ & 0xFF00) | WhenIdle(value);
        break;
      case 0x06:
        tx_count_ = (tx_count_ & 0x00FF) | WhenIdle(value) << 8;
        break;
      case 0x07:
        // A 1 clears its bit and a 0 leaves it, so acknowledging 0x01 keeps a SENT that came
        // meanwhile.
        status_ &= ~value;
        break;
      case 0x0C:
        rx_configuration_ = value;
        break;
      case 0x0D:
        tx_configuration_ = value;
        break;
      case 0x0E:
        data_configuration_ = WhenStopped(value);
        break;
      case 0x0F:
        mask_ = value;
        break;
      default:
        break;
    }
  }

  void WritePage1(uint32_t place, uint8_t value) {
    if (place < 7) {
      address_[place - 1] = WhenStopped(value);
    } else if (place == 7) {
      current_ = WhenStopped(value);
    } else {
      groups_[place - 8] = value;
    }
  }

  uint8_t WhenStopped(uint8_t value) const {
    if (is_running_) kern::finding("the 8390 gets a setting that it takes only when stopped");
    return value;
  }

  uint8_t WhenIdle(uint8_t value) const {
    if (is_running_ && is_sending_)
      kern::finding("the 8390 hears of another frame while it sends one");
    return value;
  }

  void Command(uint8_t value) {
    // STOP wins if both bits are set, and START matters just to a stopped chip, so commands that
    // merely change the page keep has_overrun_ and skip the checks. SEND comes last, as Send needs
    // a running chip.
    command_ = value & ~SEND;
    if (value & STOP) {
      Stop();
    } else if ((value & START) && !std::exchange(is_running_, true)) {
      has_overrun_ = false;
      if (ring_start_ < FIRST_PAGE || ring_stop_ > END_PAGE || ring_start_ >= ring_stop_ ||
          !IsInRing(boundary_) || !IsInRing(current_))
        kern::finding("the 8390 starts with a ring from %#x to %#x, boundary %#x, current %#x",
                      ring_start_, ring_stop_, boundary_, current_);
    }
    if (value & SEND) Send();
  }

  /// A frame on the cable goes on to its end; one that waits for the cable is forgotten.
  void Stop() {
    is_running_ = false;
    // A cancelled or stalled frame will not reach EndSending, so is_sending_ is cleared here;
    // otherwise it stays set until the frame's end.
    if (wire_.cancel() || is_stalled_) is_sending_ = is_stalled_ = false;
  }

  void Reset() {
    Stop();
    // A frame on the cable would otherwise report SENT after the reset.
    ++life_;
    is_sending_ = false;
    status_ = mask_ = 0;
  }

  // ring_stop_ is the first page behind the ring.
  bool IsInRing(int page) const { return page >= ring_start_ && page < ring_stop_; }

  void WriteMemory(uint32_t offset, int size, uint32_t value) {
    const int page = FIRST_PAGE + static_cast<int>(offset) / PAGE;
    if (is_running_ && IsInRing(page))
      kern::finding("page %#x of the 8390's ring is written", page);
    // The count is rounded up to whole pages: 300 bytes take 2.
    if (is_sending_ && page >= tx_page_ && page < tx_page_ + (tx_count_ + PAGE - 1) / PAGE)
      kern::finding("page %#x is written while the 8390 sends it", page);
    std::memcpy(&memory_[offset], &value, size);
  }

  // Sending.

  void Send() {
    // The offset is signed because a page below 0x40 gives a negative one, which is refused.
    const int offset = (tx_page_ - FIRST_PAGE) * PAGE;
    if (!is_running_ || is_sending_ || offset < 0 || offset + tx_count_ > int{MEMORY_SIZE} ||
        tx_count_ < 60 || tx_count_ > 1514) {
      kern::finding("the 8390 shall send %d bytes at page %#x while it is %s", tx_count_, tx_page_,
                    is_sending_   ? "sending"
                    : is_running_ ? "idle"
                                  : "stopped");
      return;
    }
    is_sending_ = true;
    tx_status_ = 0;
    // Whatever ends a frame goes through this function, which does nothing after a Reset. Stop
    // leaves life_ alone, so a frame on the cable still ends with its status.
    const auto end = [this, life = life_](uint8_t tx_status, uint8_t interrupt) {
      if (life == life_) EndSending(tx_status, interrupt);
    };
    if (Happens("stall")) {
      is_stalled_ = true;
    } else if (Happens("collisions")) {
      kern::after(1000, [end] { end(0x0C, TX_ERROR); });
    } else if (tx_configuration_ & 0x06) {
      // In this mode Take ignores the cable as well.
      kern::after(100, [end] { end(0x01, SENT); });  // to nobody
    } else {
      wire_.send(Bytes(&memory_[offset], &memory_[offset] + tx_count_), [end] { end(0x01, SENT); });
    }
  }

  void EndSending(uint8_t tx_status, uint8_t interrupt) {
    is_sending_ = false;
    tx_status_ = tx_status;
    status_ |= interrupt;
    Update();
  }

  // Receiving.

  bool IsForUs(const Bytes& frame) const {
    if (frame.size() < 14) return false;
    // A broadcast has the group bit too, but a switch of its own, so it is tested first. TAKES_ALL
    // below doesn't extend to groups.
    if (std::all_of(&frame[0], &frame[6], [](uint8_t byte) { return byte == 0xFF; }))
      return rx_configuration_ & TAKES_BROADCASTS;
    if (frame[0] & 1) {
      const unsigned hash = GroupOf(frame.data());
      return (rx_configuration_ & TAKES_GROUPS) && (groups_[hash / 8] >> hash % 8 & 1);
    }
    return (rx_configuration_ & TAKES_ALL) || std::equal(address_, address_ + 6, frame.data());
  }

  // The counter stays at 255 instead of wrapping. From 128 on, each further frame sets COUNTERS.
  void Count(int counter) {
    if (counters_[counter] < 0xFF) ++counters_[counter];
    if (counters_[counter] >= 0x80) status_ |= COUNTERS;
  }

  void Take(const Bytes& frame) override {
    if (!is_running_ || (tx_configuration_ & 0x06) || !IsForUs(frame)) return;
    if (Happens("error")) {
      Count(1);
      status_ |= RX_ERROR;
    } else if (rx_configuration_ & MONITORS) {
      Count(2);
    } else {
      Store(frame);
    }
    Update();
  }

  /// The ring gets a header, the frame and its checksum. The boundary's page stays free.
  void Store(const Bytes& frame) {
    // The count covers the frame and its checksum but not the header: a frame of 300 bytes has a
    // count of 304 and takes 308 bytes, that is 2 pages.
    const auto count = static_cast<uint16_t>(frame.size() + 4);
    Bytes bytes(4);
    bytes.insert(bytes.end(), frame.begin(), frame.end());
    bytes.resize(bytes.size() + 4, 0xCC);
    const int pages = static_cast<int>(bytes.size() + PAGE - 1) / PAGE;
    int page = current_;
    has_overrun_ |= Happens("overrun");
    // Walks over the pages that the frame needs and leaves page behind them. In a ring from 0x46
    // to 0x80 with current_ at 0x7F, two pages are 0x7F and 0x46; if the boundary is one of them,
    // nothing is stored.
    for (int i = 0; i < pages; ++i, page = Next(page)) {
      if (page == boundary_) has_overrun_ = true;
    }
    if (has_overrun_) {  // until it is stopped and started
      status_ |= OVERRUN;
      Count(2);
      return;
    }
    bytes[0] = frame[0] & 1 ? 0x21 : 0x01;
    // The header names the page of the next one, which the loop above has found.
    bytes[1] = static_cast<uint8_t>(Happens("garbage") ? 0xEE : page);
    bytes[2] = static_cast<uint8_t>(count);
    bytes[3] = static_cast<uint8_t>(count >> 8);
    // Copies page by page because the ring may go on at ring_start_ in the middle of a frame.
    // Afterwards current_ equals page.
    for (size_t at = 0; at < bytes.size(); at += PAGE) {
      const size_t size = std::min<size_t>(PAGE, bytes.size() - at);
      std::copy_n(&bytes[at], size, &memory_[(current_ - FIRST_PAGE) * PAGE]);
      current_ = static_cast<uint8_t>(Next(current_));
    }
    status_ |= RECEIVED;
  }

  int Next(int page) const { return page + 1 == ring_stop_ ? ring_start_ : page + 1; }

  // A masked event stays in status_ and raises the pin once the driver sets its bit in mask_. So
  // whatever changes one of the two must be followed by this call.
  void Update() { kern::set_interrupt(*this, IRQ, status_ & mask_, kern::Trigger::EDGE); }

  std::array<uint8_t, MEMORY_SIZE> memory_{};
  // 0x21 has STOP set and selects page 0.
  uint8_t command_ = 0x21, status_ = 0, mask_ = 0;
  uint8_t ring_start_ = 0, ring_stop_ = 0, boundary_ = 0, current_ = 0;
  uint8_t rx_configuration_ = 0, tx_configuration_ = 0, data_configuration_ = 0;
  uint8_t tx_page_ = 0, tx_status_ = 0;
  int tx_count_ = 0;
  uint8_t address_[6] = {}, groups_[8] = {};
  uint8_t counters_[3] = {};  ///< misaligned, damaged and missed frames
  // is_sending_ may outlast is_running_, when a frame is still on the cable.
  bool is_running_ = false, is_sending_ = false, is_stalled_ = false, has_overrun_ = false;
  int life_ = 0;  ///< counts resets
};

}  // namespace

std::unique_ptr<kern::Model> make_8390(ModelOptions&) { return std::make_unique<Card8390>(); }

}  // namespace sim
