/*
 * Plays disks that compete for IDs on lines which they drive together. What the adapter drives
 * goes through follow() to Follow() a moment later, which joins the offers of the devices and,
 * once a value is taken, passes it to Take(), the state machine of each device. The highest
 * identification wins a round, and its device can then be given an ID.
 */
#include "drivers/sim/scam_devices.h"

#include <bit>
#include <utility>

namespace sim {
namespace {

constexpr unsigned FIRST = 16, MOST = 4;
constexpr uint8_t MESSAGE = 0x02, BUSY = 0x40, SELECT = 0x80;  // signals
// Data lines: five carry a value, the others say how far each device is with it.
constexpr uint8_t VALUE = 0x1F, IS_OFFERED = 0x20, IS_TAKEN = 0x40;

// Values.
constexpr uint8_t SYNCHRONISATION = 0x1F, ASSIGN_ID = 0x00, LOW_IDS = 0x18, HIGH_IDS = 0x11;
constexpr uint8_t ZERO = 1, ONE = 2;  // bits of an identification

/// It wants an ID, and which one; then who it is.
Bytes Identification(unsigned disk) {
  return {0x02, 5, 'S', 'I', 'M', ' ', 'D', 'I', 'S', 'K', ' ', static_cast<uint8_t>('0' + disk)};
}

}  // namespace

ScamDevices::ScamDevices(DiskSet& disks) : disks_(disks) {
  for (unsigned disk = FIRST; disk < FIRST + MOST; ++disk) {
    if (disks_.at(disk)) devices_.push_back({disk, Identification(disk - FIRST)});
  }
}

void ScamDevices::reset() {
  ++resets_;
  is_selected_ = false;
  signals_ = data_ = 0;
  for (Device& device : devices_) {
    if (device.id >= 0) disks_.exchange(device.disk, static_cast<unsigned>(device.id));
    device.id = -1;
    device.state = WAITING;
  }
}

void ScamDevices::follow(uint8_t signals, uint8_t data) {
  if (devices_.empty()) return;
  kern::after(3, [this, signals, data, resets = resets_] {
    // A reset in between has raised resets_, and these lines are out of date.
    if (resets == resets_) Follow(signals, data);
  });
}

void ScamDevices::Follow(uint8_t signals, uint8_t data) {
  if (signals == 0) is_selected_ = false;
  // BUSY matters just for the start; after that the devices stay until all signals are off.
  if ((signals & (SELECT | MESSAGE | BUSY)) == (SELECT | MESSAGE)) is_selected_ = true;
  if (!is_selected_) {
    signals_ = data_ = 0;
    return;
  }
  signals_ = signals & (SELECT | MESSAGE);
  uint8_t offered = 0;
  if (data & IS_OFFERED) {
    // Offers are joined by OR: if one device offers ZERO and another ONE, all see 3.
    for (const Device& device : devices_) offered |= Offer(device);
  }
  // Read before data_ changes: a value counts once, when IS_TAKEN comes on, however often the same
  // lines are reported.
  const bool was_taken = data_ & IS_TAKEN;
  data_ = (data & ~VALUE) | offered;
  if (was_taken || !(data & IS_TAKEN) || !(data & IS_OFFERED)) return;
  for (Device& device : devices_) Take(device, (data & VALUE) | offered);
}

uint8_t ScamDevices::Offer(const Device& device) {
  if (device.state != SENDING || device.bit == device.identification.size() * 8) return 0;
  // The highest bit goes first: of 0x02, bits 0 to 5 are offered as ZERO and bit 6 as ONE.
  return device.identification[device.bit / 8] >> (7 - device.bit % 8) & 1 ? ONE : ZERO;
}

void ScamDevices::Take(Device& device, uint8_t value) {
  const uint8_t offered = Offer(device);
  if (value == SYNCHRONISATION) {
    device.state = LISTENING;
    return;
  }
  switch (device.state) {
    case WAITING:
      return;
    case LISTENING:
      device.state = value == ASSIGN_ID && device.id < 0 ? SENDING : WAITING;
      device.bit = 0;
      return;
    case SENDING:
      // Nothing is left to offer after 12 bytes, which are 96 values, so no other device has
      // beaten it.
      if (offered == 0) {
        device.state = WON;
      } else if (offered == ZERO && (value & ONE)) {
        device.state = WAITING;
      }
      ++device.bit;
      return;
    case WON:
      device.state = value == LOW_IDS || value == HIGH_IDS ? NAMED : WAITING;
      device.first_id = value == HIGH_IDS ? 8 : 0;
      return;
    case NAMED: {
      const unsigned number = value & 7;
      // The two upper bits count the zeros in the lower three: 5 is 101 with one zero, so it comes
      // as 0x0D, and after HIGH_IDS the same value means ID 13.
      if (value >> 3 != 3 - std::popcount(number))
        kern::finding("a device gets %#x for an ID", value);
      device.id = static_cast<int>(device.first_id + number);
      if (disks_.at(static_cast<unsigned>(device.id)))
        kern::finding("a device gets the ID %d, which another one has", device.id);
      disks_.exchange(device.disk, static_cast<unsigned>(device.id));
      device.state = WAITING;
    }
  }
}

}  // namespace sim
