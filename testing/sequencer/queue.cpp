#include "sequencer/queue.h"

#include <algorithm>
#include <cmath>
#include <ctime>

namespace sequencer {

namespace {

constexpr Nanoseconds kSecond = 1'000'000'000;

Nanoseconds FromRealTime(snd_seq_real_time time) { return time.tv_sec * kSecond + time.tv_nsec; }

double NanosecondsPerTick(const snd_seq_queue_tempo& tempo) {
  return 1000.0 * tempo.tempo / tempo.ppq;
}

bool HasRealTime(const Event& event) { return event.head.flags & SNDRV_SEQ_TIME_STAMP_REAL; }

}  // namespace

Nanoseconds Now() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec * kSecond + now.tv_nsec;
}

Queue::Queue(int number) {
  info.queue = number;
  tempo_.queue = number;
  tempo_.tempo = 500000;
  tempo_.ppq = 96;
}

Nanoseconds Queue::Position(Nanoseconds now) const {
  return base_position_ + (running_ ? now - base_ : 0);
}

double Queue::TickPosition(Nanoseconds now) const {
  return base_tick_ + (running_ ? (now - base_) / NanosecondsPerTick(tempo_) : 0);
}

uint32_t Queue::Tick(Nanoseconds now) const { return static_cast<uint32_t>(TickPosition(now)); }

snd_seq_real_time Queue::Time(Nanoseconds now) const {
  const Nanoseconds position = Position(now);
  return {static_cast<unsigned>(position / kSecond), static_cast<unsigned>(position % kSecond)};
}

void Queue::Rebase(Nanoseconds now) {
  base_tick_ = TickPosition(now);
  base_position_ = Position(now);
  base_ = now;
}

void Queue::Start(Nanoseconds now) {
  base_ = now;
  base_position_ = 0;
  base_tick_ = 0;
  running_ = true;
}

void Queue::Continue(Nanoseconds now) {
  Rebase(now);
  running_ = true;
}

void Queue::Stop(Nanoseconds now) {
  Rebase(now);
  running_ = false;
}

void Queue::SetTick(uint32_t tick, Nanoseconds now) {
  Rebase(now);
  base_tick_ = tick;
}

void Queue::SetTime(snd_seq_real_time time, Nanoseconds now) {
  Rebase(now);
  base_position_ = FromRealTime(time);
}

void Queue::SetTempo(const snd_seq_queue_tempo& tempo, Nanoseconds now) {
  Rebase(now);
  tempo_ = tempo;
}

Nanoseconds Queue::DueAt(const Event& event) const {
  if (HasRealTime(event)) return base_ + FromRealTime(event.head.time.time) - base_position_;
  return base_ + std::llround((event.head.time.tick - base_tick_) * NanosecondsPerTick(tempo_));
}

void Queue::Add(Event event, Nanoseconds now) {
  if (event.head.flags & SNDRV_SEQ_TIME_MODE_REL) {
    event.head.flags &= ~SNDRV_SEQ_TIME_MODE_REL;
    if (HasRealTime(event)) {
      const Nanoseconds time = Position(now) + FromRealTime(event.head.time.time);
      event.head.time.time = {static_cast<unsigned>(time / kSecond),
                              static_cast<unsigned>(time % kSecond)};
    } else {
      event.head.time.tick += Tick(now);
    }
  }
  const Nanoseconds due = DueAt(event);
  auto after = events_.end();
  while (after != events_.begin() && DueAt(*std::prev(after)) > due) --after;
  events_.insert(after, std::move(event));
}

int Queue::CountOf(int owner) const {
  return static_cast<int>(
      std::count_if(events_.begin(), events_.end(),
                    [owner](const Event& event) { return event.owner == owner; }));
}

std::optional<Nanoseconds> Queue::NextDue() const {
  if (!running_ || events_.empty()) return {};
  // A new tempo can change the order of events with ticks and events with seconds.
  Nanoseconds due = DueAt(events_.front());
  for (const Event& event : events_) due = std::min(due, DueAt(event));
  return due;
}

std::optional<Event> Queue::TakeDue(Nanoseconds now) {
  if (!running_) return {};
  for (auto event = events_.begin(); event != events_.end(); ++event) {
    if (DueAt(*event) <= now) {
      Event due = std::move(*event);
      events_.erase(event);
      return due;
    }
  }
  return {};
}

}  // namespace sequencer
