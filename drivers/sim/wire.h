// The cable behind a network chip: 10 Mbit/s, and one frame at a time, whichever way it goes.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <vector>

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

}  // namespace sim
