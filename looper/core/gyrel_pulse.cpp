#include "looper/core/gyrel_pulse.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "looper/events/gyrel_event.h"

Pulse::Pulse(Gyrel& app, nframes_t len) : Processor(app), len_(len) {
  for (nframes_t i = 0; i < kMetroLen; ++i) {
    const float noise = static_cast<float>(std::rand()) / 2147483648.0f - 0.5f;
    metro_[i] = noise * (1 - static_cast<float>(i) / kMetroLen);
  }
}

void Pulse::Tap(bool newlen) {
  app_.queue->Post([this, newlen] {
    const uint64_t now = app_.rp->samplecnt;
    const nframes_t oldlen = len_, pos = GetPos();
    if (newlen) {
      const uint64_t elapsed = prevtap_ ? now - *prevtap_ : 0;
      if (elapsed > 0 && (oldlen < 64 || elapsed < uint64_t{5} * oldlen)) len_ = elapsed;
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

// True when a cycle of the transport begins.
bool Pulse::FollowTransport() {
  const Transport& transport = app_.transport;
  if (app_.sync_type != prev_sync_type_ || app_.sync_speed != prev_sync_speed_) {
    prev_sync_type_ = app_.sync_type;
    prev_sync_speed_ = app_.sync_speed;
    prevbpm_ = 0;
    prev_sync_bb_ = -1;
  }
  if (transport.beats_per_minute != prevbpm_) {
    prevbpm_ = transport.beats_per_minute;
    const double beats = prev_sync_speed_ * (prev_sync_type_ ? 1 : transport.beats_per_bar);
    const double len = beats * app_.srate * 60.0 / prevbpm_;
    len_ = static_cast<nframes_t>(std::clamp(len, 1.0, 4e9));
  }
  const int bb = prev_sync_type_ ? transport.beat : transport.bar;
  if (std::exchange(prev_sync_bb_, bb) == bb || ++sync_cnt_ < prev_sync_speed_) return false;
  sync_cnt_ = 0;
  return true;
}

void Pulse::SendClock(nframes_t oldpos) {
  if (clockrun_ == Clock::kOff || !app_.midisyncxmit) return;
  if (clockrun_ == Clock::kStart) {
    if (!wrapped_) return;
    if (auto ev = NewEvent<MIDIStartStopInputEvent>()) {
      ev->start = 1;
      app_.emg->BroadcastEventNow(std::move(ev), this);
    }
    clockrun_ = Clock::kRuns;
  }
  const uint64_t clocks = app_.sync_speed * (app_.sync_type ? 24 : 96);
  const auto due = [&](nframes_t pos) { return (pos * clocks + len_ - 1) / len_; };
  if (due(oldpos) == due(GetPos())) return;
  if (auto ev = NewEvent<MIDIClockInputEvent>()) {
    app_.emg->BroadcastEventNow(std::move(ev), this);
  }
}

void Pulse::Advance(nframes_t len) {
  wrapped_ = false;
  if (len_ == 0) return;
  const Transport& transport = app_.transport;
  const bool follows = transport.rolling && !transport.master && transport.has_tempo;
  wrapped_ = follows ? FollowTransport() : curpos_ >= len_;
  if (wrapped_) {
    curpos_ = 0;
    metroofs_ = 0;
  }
  downbeat_ = app_.rp->samplecnt - curpos_;
  const nframes_t oldpos = GetPos();
  curpos_ += len;
  SendClock(oldpos);
  if (wrapped_) BroadcastSync(-1);
}

void Pulse::process(bool pre, nframes_t len, AudioBuffers& ab) {
  Volume vol{metrovol_, metrovol_};
  if (!pre) {
    Advance(len);
    vol.to = metrovol_ = metroactive_ ? 0.1f : 0;
  }
  const nframes_t n = std::min(len, kMetroLen - metroofs_);
  const sample_t* const click = metro_.data() + metroofs_;
  for (sample_t* const side : {ab.out.left, ab.out.right}) {
    if (side) vol.ForFrames(n, [=](nframes_t l, float v) { side[l] += v * click[l]; });
  }
  if (!pre) metroofs_ += n;
}
