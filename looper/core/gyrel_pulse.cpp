#include "looper/core/gyrel_pulse.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <utility>

#include "looper/events/gyrel_event.h"

Pulse::Pulse(Gyrel& app, nframes_t len) : Processor(app), len_(len) {
  for (nframes_t i = 0; i < kMetroLen; ++i) {
    const float noise = static_cast<float>(std::rand()) / 2147483648.0f - 0.5f;
    metro_[i] = noise * (1 - static_cast<float>(i) / kMetroLen);
  }
}

void Pulse::Tap(bool newlen, bool has_loops) {
  app_.queue->Post([this, newlen, has_loops] {
    const uint64_t now = app_.rp->samplecnt;
    const nframes_t oldlen = len_, pos = GetPos();
    if (newlen) {
      const uint64_t elapsed = prevtap_ ? now - *prevtap_ : 0;
      // After a long pause the length stays. One that is too short for a beat gives way to a beat,
      // within a second, but not to a bar: its loops may have such sixteenths.
      const bool is_beat = oldlen >= app_.srate / kMostBeats;
      const uint64_t pause = is_beat ? 5 * uint64_t{oldlen} : (has_loops ? 1 : 2) * app_.srate;
      if (elapsed >= kShortest && (oldlen == 0 || elapsed < pause)) len_ = elapsed;
      prevtap_ = now;
    }
    curpos_ = pos >= oldlen - pos ? nframes_t{len_} : 0;
  });
}

void Pulse::SwitchMetronome(bool active) {
  app_.queue->Post([this, active] { metroactive_ = active; });
}

void Pulse::SetMIDIClock(bool start) {
  app_.queue->Post([this, start] {
    if (!start) clockrun_ = Clock::kOff;
    if (!app_.midisyncxmit) return;
    if (start) {
      clockrun_ = Clock::kStart;
    } else if (auto ev = NewEvent<MIDIStartStopInputEvent>()) {
      app_.emg->BroadcastEventNow(std::move(ev), this);
    }
  });
}

void Pulse::TakeOver(const Pulse& other) {
  app_.queue->Post([this, &other] {
    metroactive_ = metroactive_ || other.metroactive_;
    if (other.clockrun_ <= clockrun_) return;
    clockrun_ = other.clockrun_;
    sent_ = other.sent_;
  });
}

nframes_t Pulse::QuantizeLength(nframes_t src) const {
  const uint64_t len = len_;
  return std::max<uint64_t>((src + len / 2) / len, 1) * len;
}

void Pulse::BroadcastSync(int32_t syncidx) {
  auto ev = NewEvent<PulseSyncEvent>();
  if (!ev) return;
  ev->syncidx = syncidx;
  app_.emg->BroadcastEventNow(std::move(ev), this);
}

// Its own count goes on between two periods, and it is right as long as it lies in the tick that
// the transport names: so cycles hardly differ, though ticks are longer.
void Pulse::FollowTransport() {
  const Transport& transport = app_.transport;
  if (len_ == 0 || !transport.rolling || transport.master || !transport.has_tempo) {
    cycle_ = kNowhere;
    return;
  }
  const double beats = app_.sync_speed * (app_.sync_type ? 1 : transport.beats_per_bar);
  const double passed =
      (transport.bar - 1) * transport.beats_per_bar + transport.beat - 1 + transport.in_beat;
  // All in cycles.
  const double at = passed / beats, here = cycle_ + static_cast<double>(curpos_) / len_;
  const double error = here - at - std::clamp(here - at, 0.0, transport.tick / beats);

  const double len = beats * 60 * app_.srate / transport.beats_per_minute;
  len_ = static_cast<nframes_t>(std::clamp(len, double{kShortest}, 4e9));
  if (std::abs(error) * len_ <= app_.fragmentsize) {
    // A downbeat that came a little early doesn't come again.
    curpos_ = std::lround(std::clamp(here - error - cycle_, 0.0, 1.0) * len_);
  } else {  // the transport was started or moved
    cycle_ = std::floor(at);
    curpos_ = (at - cycle_) * len_;
    if (curpos_ == 0) {
      cycle_ = cycle_ - 1;
      curpos_ = len_;
    }
  }
}

nframes_t Pulse::Begin() {
  wrapped_ = len_ > 0 && curpos_ >= len_;
  if (wrapped_) {
    curpos_ = metroofs_ = 0;
    cycle_ += 1;
  }
  downbeat_ = app_.rp->samplecnt - curpos_;
  return len_ > 0 ? len_ - curpos_ : std::numeric_limits<nframes_t>::max();
}

// All that become due in the next frames; more than one in a frame is no tempo. Who follows a
// transport is moved by a frame now and then, and sends the clock that lies there neither twice nor
// not at all.
void Pulse::SendClock(nframes_t len) {
  if (clockrun_ == Clock::kOff || !app_.midisyncxmit) return;
  const int64_t clocks = app_.sync_speed * (app_.sync_type ? 24 : 96);
  if (wrapped_) sent_ -= clocks;
  if (clockrun_ == Clock::kStart) {
    if (!wrapped_) return;
    if (auto ev = NewEvent<MIDIStartStopInputEvent>()) {
      ev->start = 1;
      app_.emg->BroadcastEventNow(std::move(ev), this);
    }
    clockrun_ = Clock::kRuns;
    sent_ = 0;
  }
  const auto due = [&](int64_t pos) { return (pos * clocks + len_ - 1) / len_; };
  const int64_t begin = due(curpos_), end = std::min(due(curpos_ + len), begin + len);
  if (std::abs(sent_ - begin) > 1) sent_ = begin;  // another place, or another speed
  for (; sent_ < end; ++sent_) {
    if (auto ev = NewEvent<MIDIClockInputEvent>()) {
      app_.emg->BroadcastEventNow(std::move(ev), this);
    }
  }
}

void Pulse::process(bool pre, nframes_t len, AudioBuffers& ab) {
  if (!pre) metrovol_.Set(metroactive_ ? 0.1f : 0);
  const nframes_t n = std::min(len, kMetroLen - metroofs_);
  const sample_t* const click = metro_.data() + metroofs_;
  for (sample_t* const side : {ab.out.left, ab.out.right}) {
    if (side) metrovol_.ForFrames(n, [=](nframes_t l, float v) { side[l] += v * click[l]; });
  }
  if (pre) return;
  metrovol_.Advance(len);
  metroofs_ += n;
  if (len_ == 0) return;
  SendClock(len);
  if (wrapped_) BroadcastSync(-1);
  curpos_ += len;
}
