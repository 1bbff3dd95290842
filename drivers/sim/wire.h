// The cable behind a network chip: 10 Mbit/s, and one frame at a time, whichever way it goes.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "drivers/kern/machine.h"

namespace sim {

using Bytes = std::vector<uint8_t>;

class Wire {
 public:
  /// `take` gets each frame that has arrived, without its checksum.
  explicit Wire(std::function<void(const Bytes&)> take) : take_(std::move(take)) {}

  /// Somebody sends us a frame.
  void arrive(Bytes frame);
  /// We send one. `done` is called when the others have it. Only one at a time.
  void send(Bytes frame, std::function<void()> done);
  /// False when our frame has begun, or there is none.
  bool cancel();
  /// All that we have sent since the last call.
  std::vector<Bytes> sent();

 private:
  void Go();

  const std::function<void(const Bytes&)> take_;
  std::deque<Bytes> arriving_;
  Bytes sending_;
  std::function<void()> done_;  ///< null when nothing waits to be sent
  std::vector<Bytes> sent_;
  bool is_busy_ = false;
  int theirs_ = 0;  ///< frames that have arrived in a row
};

/// A chip at its cable, and what shall go wrong there.
class NetworkChip : public kern::Model {
 public:
  bool receive(const Bytes& frame) override {
    wire_.arrive(frame);
    return true;
  }
  std::vector<Bytes> sent() override { return wire_.sent(); }

 protected:
  /// A frame has arrived, without its checksum.
  virtual void Take(const Bytes& frame) = 0;

  /// For `poke`: the event comes next, if it is a known one.
  bool Expect(std::string_view event, std::initializer_list<std::string_view> known);
  /// Whether the next event is this one, which then has happened.
  bool Happens(std::string_view event);

  Wire wire_{[this](const Bytes& frame) { Take(frame); }};

 private:
  std::string next_event_;
};

}  // namespace sim
