#include "sampler/engine/mixer.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <map>
#include <mutex>
#include <tuple>

#include "basics/denormals.h"
#include "sampler/engine/patch_table.h"

namespace {

/// How often everything was silenced. Events and previews note it, so that the audio thread knows
/// those that are to go with the next one.
std::atomic<uint32_t> flushes = 0;

bool is_before(uint32_t flush, uint32_t other) { return static_cast<int32_t>(other - flush) > 0; }

enum EventType { NOTE_ON, NOTE_OFF, NOTE_LOST, DIRECT_NOTE_ON, DIRECT_NOTE_OFF, CONTROL };

struct MixerEvent {
  EventType type;
  int target;  // a channel, or the patch of a direct one
  int which;   // note or controller
  float value;
  uint32_t flush, tick;
};

/// From one posting thread to the audio thread.
class EventQueue {
 public:
  /// A full queue refuses new notes. All else waits in this thread until there is room.
  void post(EventType type, int target, int which, float value = 0) {
    catch_up();
    if (waiting_.empty() && push(type, target, which, value)) return;
    if (type == NOTE_ON || type == DIRECT_NOTE_ON) return;
    waiting_[{type, target, which}] = value;
    waiting_flush_ = flushes;
  }

  /// Posts what waits, as far as there is room. The posting thread's, as the one above.
  void catch_up() {
    if (waiting_flush_ != flushes) waiting_.clear();
    while (!waiting_.empty()) {
      const auto& [event, value] = *waiting_.begin();
      if (!push(std::get<0>(event), std::get<1>(event), std::get<2>(event), value)) return;
      waiting_.erase(waiting_.begin());
    }
  }

  /// The oldest event, or null.
  const MixerEvent* front() const {
    const uint32_t read = read_.load(std::memory_order_relaxed);
    if (read == write_.load(std::memory_order_acquire)) return nullptr;
    return &events_[read % events_.size()];
  }
  void pop() { read_.store(read_.load(std::memory_order_relaxed) + 1, std::memory_order_release); }

 private:
  /// Answers whether there was room.
  bool push(EventType type, int target, int which, float value) {
    const uint32_t write = write_.load(std::memory_order_relaxed);
    if (write - read_.load(std::memory_order_acquire) == events_.size()) return false;
    // The flush is read first: a driver that changes the rate drops all ticks of the old one.
    const uint32_t flush = flushes;
    events_[write % events_.size()] = {type, target, which, value, flush, ticks_get_ticks()};
    write_.store(write + 1, std::memory_order_release);
    return true;
  }

  std::array<MixerEvent, 1024> events_;
  std::atomic<uint32_t> read_ = 0, write_ = 0;

  /// The notes that have ended and where each controller stands now, so there are never many.
  std::map<std::tuple<EventType, int, int>, float> waiting_;
  uint32_t waiting_flush_ = 0;
};

EventQueue from_midi, from_gtk;

struct Preview {
  AudioLock lock;  // guards what follows
  Sample sample;
  int pos = 0;
  uint32_t flush = 0;
  bool stops = false;
  float level = 1;  // until it has stopped
};
Preview preview;

Relaxed<float> master_volume = 0.7f;

/// The queue with the next event to apply now, or null.
EventQueue* next_queue(uint32_t now, uint32_t flush) {
  EventQueue* next = nullptr;
  for (EventQueue* const queue : {&from_midi, &from_gtk}) {
    const MixerEvent* event = queue->front();
    while (event && is_before(event->flush, flush)) {
      queue->pop();
      event = queue->front();
    }
    // What comes after this period's beginning, or a flush since then, waits for the next one.
    if (!event || event->flush != flush || ticks_between(event->tick, now) < 0) continue;
    if (!next || ticks_between(event->tick, next->front()->tick) > 0) next = queue;
  }
  return next;
}

void apply(const MixerEvent& event) {
  switch (event.type) {
    case NOTE_ON:
      return patch_trigger(event.target, event.which, event.value, event.tick);
    case NOTE_OFF:
    case NOTE_LOST:
      return patch_release(event.target, event.which, event.type == NOTE_LOST);
    case DIRECT_NOTE_ON:
      return patch_trigger_patch(event.target, event.which, event.value, event.tick);
    case DIRECT_NOTE_OFF:
      return patch_release_patch(event.target, event.which);
    case CONTROL:
      return patch_control(event.target, event.which, event.value);
  }
}

void add_preview(float* buffer, int frames, uint32_t flush) {
  const std::unique_lock lock(preview.lock, std::try_to_lock);
  if (!lock || is_before(flush, preview.flush)) return;
  if (is_before(preview.flush, flush)) preview.pos = preview.sample.count;
  const int count = std::min(frames, preview.sample.count - preview.pos);
  const float* const from = preview.sample.frames() + 2 * preview.pos;
  const float step = preview.stops ? 1.0f / FADE_FRAMES : 0;
  for (int i = 0; i < count; ++i) {
    preview.level = std::max(preview.level - step, 0.0f);
    for (const int side : {0, 1}) buffer[2 * i + side] += preview.level * from[2 * i + side];
  }
  preview.pos = preview.level > 0 ? preview.pos + count : preview.sample.count;
}

}  // namespace

void mixer_note_on(int channel, int note, float velocity) {
  from_midi.post(NOTE_ON, channel, note, velocity);
}
void mixer_note_off(int channel, int note) { from_midi.post(NOTE_OFF, channel, note); }
void mixer_note_lost(int channel, int note) { from_midi.post(NOTE_LOST, channel, note); }
void mixer_control(int channel, int type, float value) {
  from_midi.post(CONTROL, channel, type, value);
}
void mixer_catch_up() { from_midi.catch_up(); }
void mixer_direct_note_on(int patch, int note, float velocity) {
  from_gtk.post(DIRECT_NOTE_ON, patch, note, velocity);
}
void mixer_direct_note_off(int patch, int note) { from_gtk.post(DIRECT_NOTE_OFF, patch, note); }

void mixer_flush() { ++flushes; }

void mixer_preview_sample(const std::string& file, const std::function<void()>& meanwhile) {
  mixer_preview_stop();
  Sample sample;
  if (sample_load_now(sample, file, meanwhile) != 0) return;
  const std::lock_guard lock(preview.lock);
  std::swap(preview.sample, sample);
  preview.pos = 0;
  preview.flush = flushes;
  preview.stops = false;
  preview.level = 1;
}

void mixer_preview_stop() {
  const std::lock_guard lock(preview.lock);
  preview.stops = true;
}

bool mixer_preview_release() {
  Sample ended;
  const std::lock_guard lock(preview.lock);
  if (preview.pos < preview.sample.count) return true;
  std::swap(preview.sample, ended);
  return false;
}

int mixer_set_volume(float volume) {
  if (!(volume >= 0 && volume <= 1)) return -1;
  master_volume = volume;
  return 0;
}
float mixer_get_volume() { return master_volume; }

void mixer_mixdown(float* buffer, int frames) { mixer_mixdown(buffer, frames, ticks_get_ticks()); }

void mixer_mixdown(float* buffer, int frames, uint32_t now) {
  FlushDenormals();
  static uint32_t last_flush = 0;
  const uint32_t flush = flushes;
  if (flush != last_flush) patch_stop_all();
  last_flush = flush;

  std::fill_n(buffer, 2 * frames, 0.0f);
  int done = 0;
  while (EventQueue* const queue = next_queue(now, flush)) {
    const MixerEvent event = *queue->front();
    queue->pop();
    const int count = frames - ticks_between(event.tick, now) - done;
    if (count > 0) {
      patch_render(buffer + 2 * done, count);
      done += count;
    }
    apply(event);
  }
  patch_render(buffer + 2 * done, frames - done);
  add_preview(buffer, frames, flush);
  static float gain = volume_curve(master_volume);  // follows the slider, whose steps would click
  const float next = volume_curve(master_volume);
  const float step = (next - gain) / static_cast<float>(2 * frames);
  for (int i = 0; i < 2 * frames; ++i) buffer[i] *= gain + step * static_cast<float>(i + 1);
  gain = next;
  last_period_end = std::chrono::steady_clock::now();
}
