#include "audioio/audioio-jack-transport.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "audioio/vmr-engine-driver.h"

namespace {

/// The server takes two periods to start, stop or move the transport, and one more may be under
/// way.
constexpr int kPatience = 3;

bool IsRunning(const VMR_DRIVEN_ENGINE& engine) {
  return engine.status() == VMR_DRIVEN_ENGINE::engine_status_running;
}

bool IsPlaying(int64_t frame, const VMR_DRIVEN_ENGINE& engine) {
  return IsRunning(engine) && engine.current_position_in_samples() == engine.looped(frame);
}

int64_t End(const VMR_DRIVEN_ENGINE& engine) {
  return engine.has_finite_length() ? engine.length_in_samples()
                                    : std::numeric_limits<int64_t>::max();
}

}  // namespace

bool JACK_TRANSPORT_FOLLOWER::is_ready(int64_t frame, const VMR_DRIVEN_ENGINE& engine) const {
  frame = place(JackTransportStarting, frame, engine);
  return !engine.transport_hold() && (IsPlaying(frame, engine) || frame >= End(engine));
}

void JACK_TRANSPORT_FOLLOWER::engine_has_led() {
  patience_ = kPatience;
  standing_ = 0;
  target_ = -1;
  has_played_ = false;
}

JACK_TRANSPORT_FOLLOWER::STEP JACK_TRANSPORT_FOLLOWER::next(jack_transport_state_t state,
                                                            int64_t frame,
                                                            const VMR_DRIVEN_ENGINE& engine) {
  const int64_t position = engine.current_position_in_samples();
  if (expected_ < 0 || position < expected_) expected_ = position;  // the user may have gone back
  const int64_t lead = place(state, frame, engine) - frame;
  const bool was_moved = std::exchange(lead_, lead) != lead;
  frame += lead;
  if (was_moved && goes_on(state, engine)) state = JackTransportRolling;

  const bool is_patient = patience_ > 0;
  if (is_patient) --patience_;
  if (engine.transport_hold()) {
    target_ = -1;
    return {};
  }

  switch (state) {
    case JackTransportRolling:
    case JackTransportLooping:
      standing_ = 0;
      if (IsPlaying(frame, engine)) {
        target_ = -1;
        patience_ = 0;
        has_played_ = true;
        expected_ = frame + period_;
        return {PLAY};
      }
      if (expected_ > 0) expected_ = frame + period_;  // a take may miss periods
      return is_patient ? STEP{} : catch_up(frame, engine);

    case JackTransportStarting:
      if (is_patient || IsPlaying(frame, engine)) return {};
      if (frame < End(engine)) return {START, engine.looped(frame)};
      return {IsRunning(engine) ? STOP : WAIT};

    default:
      if (IsRunning(engine)) return {++standing_ > kPatience ? STOP : WAIT};
      if (is_patient || !std::exchange(has_moved_, false)) return {};
      if (engine.current_position_in_samples() == engine.looped(frame)) return {};
      return {LOCATE, engine.looped(frame)};
  }
}

bool JACK_TRANSPORT_FOLLOWER::goes_on(jack_transport_state_t state,
                                      const VMR_DRIVEN_ENGINE& engine) const {
  return state == JackTransportStarting && has_played_ && standing_ == 0 && IsRunning(engine);
}

int64_t JACK_TRANSPORT_FOLLOWER::place(jack_transport_state_t state, int64_t frame,
                                       const VMR_DRIVEN_ENGINE& engine) const {
  const int64_t position = engine.current_position_in_samples();
  // Both in one place are in step, or the user has just sent the transport there.
  if (expected_ <= 0 || frame == position || !engine.records_live()) return frame;
  frame += lead_;
  // It may have rolled on for some periods that weren't seen here.
  const int64_t unseen = goes_on(state, engine) ? 0 : periods_ahead_ * period_;
  const bool was_moved =
      frame < expected_ || (state != JackTransportRolling && frame > expected_ + unseen);
  return was_moved ? position : frame;
}

/// The transport rolls and the engine isn't there: it is sent ahead, and waits.
JACK_TRANSPORT_FOLLOWER::STEP JACK_TRANSPORT_FOLLOWER::catch_up(int64_t frame,
                                                                const VMR_DRIVEN_ENGINE& engine) {
  const int status = engine.status();
  const bool runs = status == VMR_DRIVEN_ENGINE::engine_status_running;
  if (!runs && status != VMR_DRIVEN_ENGINE::engine_status_stopped) return {};

  if (!engine.has_files()) periods_ahead_ = 1;  // there is nothing to find and to read
  if (target_ != -1) {
    if (target_ > frame && target_ <= frame + periods_ahead_ * period_) return {};
    // It came too late, or the transport has jumped.
    const int64_t most = 65536 / period_;
    periods_ahead_ = periods_ahead_ < most ? 2 * periods_ahead_ : most;
  }
  target_ = frame + periods_ahead_ * period_;
  const int64_t end = End(engine);
  if (target_ < end) return {JOIN, engine.looped(target_)};
  target_ = -1;
  if (!runs) return {};
  // A recording gets its whole length, but not from somebody who comes when all is over.
  if (!has_played_) return {STOP};
  return {FINISH, std::max(engine.current_position_in_samples(), end - period_)};
}
