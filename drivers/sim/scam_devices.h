// Disks on a SCSI bus that have no ID until one of the adapters gives them theirs: the SCAM
// protocol, for which adapters move the lines of the bus by hand.
#pragma once

#include <vector>

#include "drivers/sim/disk.h"

namespace sim {

/// The disks from number 16 on. All of them would like to have ID 5.
class ScamDevices {
 public:
  explicit ScamDevices(DiskSet& disks);

  /// The adapter drives these lines now. The devices follow a moment later.
  void follow(uint8_t signals, uint8_t data);
  /// The lines that they drive.
  uint8_t signals() const { return signals_; }
  uint8_t data() const { return data_; }
  /// They forget their IDs.
  void reset();

 private:
  enum State {
    WAITING,    ///< for a synchronisation pattern
    LISTENING,  ///< for the function that follows
    SENDING,    ///< its identification, as long as no other device has a higher one
    WON,        ///< the next value says what to do
    NAMED       ///< the next one is its ID
  };
  struct Device {
    unsigned disk;  ///< while it has no ID
    Bytes identification;
    State state = WAITING;
    size_t bit = 0;
    unsigned first_id = 0;  ///< of those that the next value can name
    int id = -1;
  };

  void Follow(uint8_t signals, uint8_t data);
  static uint8_t Offer(const Device& device);
  void Take(Device& device, uint8_t value);

  DiskSet& disks_;
  std::vector<Device> devices_;
  bool is_selected_ = false;  ///< as all of them are at once
  uint8_t signals_ = 0, data_ = 0;
  unsigned resets_ = 0;
};

}  // namespace sim
