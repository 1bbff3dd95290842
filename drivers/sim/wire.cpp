/*
 * Simulates a half-duplex cable on the timers of the kernel model. Frames from outside queue up in
 * arriving_, while one of ours waits in sending_ with its callback in done_. Go() starts whichever
 * is next and is called again after each frame, and is_busy_ keeps two from overlapping.
 */
#include "drivers/sim/wire.h"

#include <algorithm>
#include <utility>

namespace sim {
namespace {

/// With preamble, checksum and gap.
uint64_t Microseconds(const Bytes& frame) { return (frame.size() + 24) * 8 / 10; }

}  // namespace

void Wire::arrive(Bytes frame) {
  arriving_.push_back(std::move(frame));
  Go();
}

void Wire::send(Bytes frame, std::function<void()> done) {
  sending_ = std::move(frame);
  done_ = std::move(done);
  Go();
}

bool Wire::cancel() {
  const bool waits = done_ != nullptr;
  // Go() empties done_ when it starts a frame, so one under way can't be cancelled.
  done_ = nullptr;
  return waits;
}

std::vector<Bytes> Wire::sent() { return std::exchange(sent_, {}); }

/// The others are two against us.
void Wire::Go() {
  if (is_busy_ || (arriving_.empty() && !done_)) return;
  is_busy_ = true;
  // Ours goes after at most two of theirs in a row.
  if (done_ && (arriving_.empty() || theirs_ == 2)) {
    theirs_ = 0;
    // 60 bytes take (60 + 24) * 8 / 10 = 67 microseconds.
    const uint64_t duration = Microseconds(sending_);
    kern::after(duration,
                [this, frame = std::move(sending_), done = std::exchange(done_, nullptr)] {
                  is_busy_ = false;
                  sent_.push_back(frame);
                  done();
                  Go();
                });
    return;
  }
  theirs_ = std::min(theirs_ + 1, 2);
  kern::after(Microseconds(arriving_.front()), [this] {
    is_busy_ = false;
    // Taken out of the queue first, as take_ may call send() or arrive() and so start the next
    // frame.
    const Bytes frame = std::move(arriving_.front());
    arriving_.pop_front();
    take_(frame);
    Go();
  });
}

bool NetworkChip::Expect(std::string_view event, std::initializer_list<std::string_view> known) {
  if (std::find(known.begin(), known.end(), event) == known.end()) return false;
  next_event_ = event;
  return true;
}

bool NetworkChip::Happens(std::string_view event) {
  if (next_event_ != event) return false;
  next_event_.clear();
  return true;
}

}  // namespace sim
