// A SCSI bus with disks as its targets, for adapters that leave the protocol to their driver.
#pragma once

#include <array>
#include <deque>
#include <map>
#include <optional>
#include <span>

#include "drivers/sim/disk.h"
#include "drivers/sim/scam_devices.h"

namespace sim {

enum Phase : uint8_t {
  DATA_OUT = 0,
  DATA_IN = 1,
  COMMAND = 4,
  STATUS = 5,
  MESSAGE_OUT = 6,
  MESSAGE_IN = 7
};

enum ScsiMessage : uint8_t {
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

/// Targets do all that the protocol lets them: they disconnect in the middle, come back in another
/// order, negotiate, refuse. What the initiator may not do is a finding.
class ScsiBus {
 public:
  /// The initiator, with ID 7, is told what happens.
  class Initiator {
   public:
    virtual bool answers() const = 0;  ///< to its ID
    virtual void on_selected() = 0;    ///< the target that it has called
    virtual void on_time_out() = 0;    ///< there is no such target
    virtual void on_reselected(unsigned target) = 0;
    virtual void on_request() = 0;  ///< the target wants to move a byte
    virtual void on_free() = 0;

   protected:
    ~Initiator() = default;
  };

  /// How a target and the initiator transfer data. An offset of 0: asynchronously.
  struct Agreement {
    bool is_wide = false;
    uint8_t period = 0, offset = 0;
    bool has_asked = false;
  };

  /// The keys of the disks, and cable=bad, with which more goes wrong.
  ScsiBus(ModelOptions& options, Initiator& initiator);

  /// Calls a target as soon as the bus is free, if no other one comes back before.
  void call(unsigned target, bool attention, uint64_t patience);
  void stop_calling() { is_calling_ = false; }
  /// All targets forget everything.
  void reset();
  bool poke(std::string_view event) { return disks_.poke(event); }
  std::string dump() const;

  ScamDevices& scam_devices() { return scam_devices_; }

  /// Whether a target has the bus. All that follows is about this one.
  bool is_busy() const { return connection_.has_value(); }
  unsigned target() const { return connection_->target; }
  const Agreement& agreement() const { return agreements_[connection_->target]; }
  Phase phase() const { return connection_->phase; }
  bool requests() const { return connection_ && connection_->requests; }
  /// The initiator wants to send a message.
  bool has_attention() const { return has_attention_; }
  void set_attention(bool on) { has_attention_ = on; }
  /// The byte that it offers.
  uint8_t offered() const;
  /// Moves one byte over the bus; answers the target's.
  uint8_t exchange(uint8_t out);
  /// The data that it moves until the phase ends, and how much of them was moved.
  std::span<uint8_t> data();
  void move(size_t size);
  /// It goes on with its next byte or phase, a bit later. Not needed in the middle of data.
  void proceed();
  /// Whether something goes wrong now.
  bool fails();
  /// A number below `limit`, by the seed.
  uint32_t random(uint32_t limit) { return disks_.random(limit); }

 private:
  /// A command in a disk.
  struct Task {
    unsigned target;
    int tag;  ///< -1: none
    bool may_disconnect;
    Bytes cdb;
    bool sends = false;  ///< the initiator
    bool has_begun = false, has_run = false;
    Bytes data = {};
    size_t at = 0, saved_at = 0;
    uint8_t status = GOOD;
  };

  /// A target on the bus.
  struct Connection {
    unsigned target;
    uint64_t task = 0;  ///< 0: there is no command yet
    Phase phase = MESSAGE_OUT;
    bool requests = false;       ///< a byte, in this phase
    bool waits = false;          ///< for its disk
    bool is_identified = false;  ///< without that the initiator knows no messages
    bool may_disconnect = false, asks = false, leaves = false;
    int tag = -1;
    Bytes command = {}, from_initiator = {};
    std::deque<uint8_t> to_initiator = {};
    size_t chunk = 0;  ///< data bytes until the phase ends
  };

  /// What a target can do.
  struct Talent {
    bool knows_width, knows_rate, knows_tags;
    bool asks;  ///< for its best rate by itself, with the first command
    Agreement best;
  };

  template <typename Function>
  void After(uint64_t microseconds, Function function);
  void Arbitrate();
  void Reselect(std::deque<uint64_t>::iterator next);
  int UnusedTag() const;
  void Free();
  void Enter(Phase phase);
  void Continue();
  void TakeCommand();
  bool TakeMessages(const Bytes& messages);
  void Negotiate(std::span<const uint8_t> request);
  void Leave(Task& task);
  void Begin(uint64_t id);
  void Run(Task& task);

  DiskSet disks_;
  ScamDevices scam_devices_{disks_};
  Initiator& initiator_;
  const bool is_bad_;
  std::array<Talent, 16> talents_;
  unsigned resets_ = 0;

  struct {
    unsigned target;
    bool attention;
    uint64_t patience;
  } call_{};
  bool is_calling_ = false;  ///< as soon as the bus is free
  bool is_waiting_ = false;  ///< for a target that isn't there
  bool has_attention_ = false;
  std::optional<Connection> connection_;

  std::map<uint64_t, Task> tasks_;
  std::deque<uint64_t> ready_;  ///< to come back to the bus
  uint64_t last_task_ = 0;
  std::array<Agreement, 16> agreements_{};
  /// The only command that a target works for: one that has failed, then the next, which asks why.
  std::array<uint64_t, 16> first_{};
};

}  // namespace sim
