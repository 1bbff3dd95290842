/*
 * Follows the JACK transport in the process callback and sends subscribers what has changed, the
 * beats and a status. In each period clock_process() first corrects the time base if that is due,
 * then compares the transport with `now_`, broadcasts, and last moves `now_` on to the next
 * period's start. The messages therefore carry the time at which the period begins. `now_` belongs
 * to the audio thread: a new sample rate comes in through the atomic `new_rate_`, and state()
 * reads a copy made under a lock.
 */
#include "tools/tickora/clock.h"

#include <sys/time.h>

#include <cmath>

#include "tools/common/osc.h"
#include "tools/common/program.h"

namespace {

// The constant is the seconds from 1900 to 1970. 4294.967296 is 2^32 / 10^6: 500000 microseconds
// become 2147483648, half of the lower 32 bits.
uint64_t ntp_time(int64_t seconds, int64_t microseconds) {
  return static_cast<uint64_t>(seconds + 2208988800) << 32 |
         static_cast<uint64_t>(microseconds * 4294.967296);
}

uint64_t ntp_from_seconds(double time) {
  const auto seconds = static_cast<int64_t>(time);
  return ntp_time(seconds, static_cast<int64_t>((time - seconds) * 1000000));
}

// Beat 3 at tick 480 of 1920 is 3.25. A master that counts no ticks would cause a division by
// zero.
double beat_of(const jack_position_t& position) {
  const bool has_ticks = position.ticks_per_beat > 0;
  return position.beat + (has_ticks ? position.tick / position.ticks_per_beat : 0);
}

}  // namespace

// The count starts at the interval, so the first period sets the time base before it sends
// anything.
Clock::Clock(Subscribers& subscribers, int correction_interval)
    : subscribers_(subscribers),
      correction_interval_(correction_interval),
      periods_since_correction_(correction_interval),
      client_(client_open_plain("Tickora")) {
  // Some servers never call it, and say so by -1.
  jack_set_sample_rate_callback(
      client_.get(),
      [](jack_nframes_t rate, void* new_rate) {
        *static_cast<std::atomic<double>*>(new_rate) = rate;
        return 0;
      },
      &new_rate_);
  client_set_process<&Clock::clock_process>(client_, this);
  // Before activation no process callback runs, so `now_` can be written here. The tempo and the
  // time are divided by this rate from the first period on.
  now_.sample_rate = copy_.sample_rate = jack_get_sample_rate(client_.get());
  client_activate(client_);
}

clock_state Clock::state() {
  const std::lock_guard lock(copying_);
  return copy_;
}

template <typename... Arguments>
void Clock::broadcast(MessageClass message_class, const char* address, const char* dsc,
                      Arguments... arguments) {
  // On the stack, as the audio thread should not allocate. The longest message, the pulse, takes 8
  // + 12 + 52 = 72 bytes.
  std::array<char, 256> message;
  const size_t length = osc_construct_message(
      address, dsc, {now_.ntp_time, now_.time_seconds, now_.frame_count, arguments...}, message);
  subscribers_.client_register_send(std::span(message).first(length), message_class);
}

void Clock::clock_process(jack_nframes_t frames) {
  if (periods_since_correction_ >= correction_interval_) correct_drift();

  jack_position_t position = {};
  const jack_transport_state_t state = jack_transport_query(client_.get(), &position);
  // It may have to wait for clients that need time to get ready: subscribers know then that it will
  // roll, but there are no beats yet.
  const bool moves = state == JackTransportRolling;
  const int32_t rolling = moves || state == JackTransportStarting;
  if (rolling != now_.rolling) {
    now_.rolling = rolling;
    broadcast(ROLLING, "/tkq_rc", ",tdhi", rolling);
  }
  // Taking the rate leaves 0, so each change is handled once. The beats per frame depend on the
  // rate and are worked out again.
  if (const double rate = new_rate_.exchange(0); rate != 0) {
    now_.sample_rate = rate;
    set_tempo(now_.tempo);
    broadcast(FRAME_RATE, "/tkq_fc", ",tdhd", rate);
  }
  if (position.valid & JackPositionBBT) {
    if (position.beats_per_minute != now_.tempo) {
      set_tempo(position.beats_per_minute);
      broadcast(TEMPO, "/tkq_tc", ",tdhd", now_.tempo);
    }
    if (position.beats_per_bar != now_.beats_per_bar || position.beat_type != now_.beat_type) {
      now_.beats_per_bar = position.beats_per_bar;
      now_.beat_type = position.beat_type;
      broadcast(METER, "/tkq_mc", ",tdhdd", now_.beats_per_bar, now_.beat_type);
    }
    // While the transport rolls on, the counter runs by itself and send_pulse() sets it right at
    // beats. It is read from the position only when standing or just started.
    if (!moves || beat_ == 0) now_.beat_counter = beat_of(position);
    if (moves) send_pulse(position, frames);
    broadcast(STATUS, "/tkq_st", ",tdhhd", int64_t{position.frame}, now_.beat_counter);
  }
  if (moves) {
    now_.beat_counter += frames * now_.beats_per_frame;
    // In a bar of four the counter goes from 1 up to 5: 5.02 becomes 1.02.
    if (now_.beat_counter > now_.beats_per_bar + 1) now_.beat_counter -= now_.beats_per_bar;
  } else {
    beat_ = 0;
  }

  now_.time_seconds += frames / now_.sample_rate;
  now_.ntp_time = ntp_from_seconds(now_.time_seconds);
  now_.frame_count += frames;
  now_.transport_frame = position.frame;
  ++periods_since_correction_;
  // The audio thread must not wait. If state() holds the lock, the copy stays a period older.
  if (copying_.try_lock()) {
    copy_ = now_;
    copying_.unlock();
  }
}

void Clock::correct_drift() {
  timeval now;
  gettimeofday(&now, nullptr);
  const uint64_t ntp = ntp_time(now.tv_sec, now.tv_usec);
  const double seconds = now.tv_sec + now.tv_usec / 1000000.0;
  // Sent before the time base is replaced, so the message has the old time and the step to the new
  // one. The unsigned difference becomes negative when the time base was ahead.
  broadcast(DRIFT_CORRECTION, "/tkq_dc", ",tdhhd", static_cast<int64_t>(ntp - now_.ntp_time),
            seconds - now_.time_seconds);
  now_.ntp_time = ntp;
  now_.time_seconds = seconds;
  periods_since_correction_ = 0;
}

void Clock::set_tempo(double tempo) {
  now_.tempo = tempo;
  // 120 beats a minute at 48000 Hz are 1/24000 beat per frame.
  now_.beats_per_frame = tempo / 60 / now_.sample_rate;
}

// Finds out whether a beat belongs to this period: at its start, within it, or one tick before it.
// Otherwise it sends nothing.
void Clock::send_pulse(const jack_position_t& position, jack_nframes_t frames) {
  // Another timebase master may count other ticks at the same tempo.
  const double ticks_per_frame = now_.beats_per_frame * position.ticks_per_beat;
  // With 1920 ticks a beat, 120 beats a minute and 48000 Hz, a frame is 0.08 ticks, and 1024
  // frames are 81.92, rounded down to 81.
  const float ticks = std::floor(static_cast<float>(frames * ticks_per_frame));
  const bool new_beat = position.beat != beat_ || position.bar != bar_;
  const bool announced = announced_;
  // Stored before the returns below, so that the next period compares with this one even if no
  // pulse is sent.
  bar_ = position.bar;
  beat_ = position.beat;
  announced_ = false;

  double beat = position.beat;
  double offset = 0;  // frames from here to the beat
  if (position.tick == 0) {
    // Periods that are shorter than a tick may begin in the same one.
    if (ticks == 0 && !new_beat) return;
  } else if (position.tick + ticks > position.ticks_per_beat) {
    announced_ = true;
    ++beat;
    // From tick 1900 with 81 to come, the beat is 20 ticks away: 20 / 0.08 = 250 frames.
    offset = std::trunc(position.ticks_per_beat - position.tick) / ticks_per_frame;
  } else if (position.tick == 1 && new_beat && !announced) {
    // Both periods' ticks were rounded down, and the beat fell between them.
    offset = -1 / ticks_per_frame;
  } else {
    return;
  }
  // A tempo of 0 can make the offset infinite; the negated form also returns for NaN.
  if (!(std::abs(offset) <= frames)) return;  // nonsense from the timebase master
  if (beat > now_.beats_per_bar) beat = 1;
  const double time = now_.time_seconds + offset / now_.sample_rate;
  broadcast(PULSE, "/tkq_pl", ",tdhtdhi", ntp_from_seconds(time), time,
            static_cast<int64_t>(std::floor(now_.frame_count + offset)),
            static_cast<int32_t>(beat));
  // Set back to the period's start, so that it reaches the beat at the offset: beat 3 in 250
  // frames gives 2.9896. Before beat 1 of four, 0.9896 becomes 4.9896, the end of the last bar.
  now_.beat_counter = beat - std::ceil(offset) * now_.beats_per_frame;
  if (now_.beat_counter < 1) now_.beat_counter += now_.beats_per_bar;
}
