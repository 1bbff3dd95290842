/*
 * Mixes sound with earlier samples kept in lines or rings, for echoes, reverbs and modulated
 * delays. Delay times in milliseconds become lengths through `in_samples`, and `init` fits the
 * storage to the bound buffer before `process` runs. `make_room` reserves memory for a coming
 * parameter value without changing the delay in use. EFFECT_DELAY, EFFECT_FAKE_STEREO and
 * EFFECT_REVERB need two channels and leave a buffer with fewer alone; the others keep a store for
 * each channel.
 */
#include "operators/audiofx_timebased.h"

#include <cmath>
#include <random>

#include "base/hxu_utils.h"
#include "base/sample-conversion.h"
#include "base/vmr-logger.h"

namespace {

constexpr MODULE_LOG Log("audiofx_timebased");

constexpr int kMostDelays = 1000;
/// Samples that the delay lines of an EFFECT_DELAY hold for one channel: 128 MB. Its n delays need
/// n (n + 1) / 2 delay times.
constexpr size_t kLineMemory = size_t{1} << 25;

/// How many samples an EFFECT_MULTITAP_DELAY works on at a time.
constexpr size_t kTapBlock = 256;
// The extra block is there because input is written before the taps read. With a delay of 500 and
// 2 taps the ring holds 1256: writing places 0 to 255 leaves 256, the sample from 1000 ago,
// intact.
constexpr size_t RingLength(size_t delay, int count) { return delay * count + kTapBlock; }

constexpr PARAMETER_RANGE DelayTime(float ms) { return {.default_value = ms, .lower = 0}; }
constexpr PARAMETER_RANGE kPercent = {.default_value = 50, .lower = 0, .upper = 100};
constexpr PARAMETER_RANGE kSurroundMode = {
    .default_value = 0, .lower = 0, .upper = 1, .toggled = true, .integer = true};
constexpr PARAMETER_RANGE kNumberOfDelays = {.default_value = 1, .lower = 1, .integer = true};

int DelayCount(float value) { return std::clamp(whole_number(value), 1, kMostDelays); }

/// How many samples a line must hold to delay by that many.
size_t LineLength(double samples) { return std::max<size_t>(1, std::ceil(samples)); }

/// The same for the n-th echo of an EFFECT_DELAY, counted from 0.
size_t TapLength(double samples, int n) { return LineLength((n + 1) * samples); }

/// What is fed back.
float Stored(float sample) { return finite_sample(flush_tiny(sample)); }

/// Beyond 1 the line would grow without end.
float StableFeedback(float feedback) { return std::clamp(feedback, -1.0f, 1.0f); }

/// For a new delay time: keeps the oldest samples.
template <typename T>
void Shorten(DELAY_LINE<T>& line, float samples) {
  if (line.size() > samples) line.cut(samples);
}

/// Adds four signals at a time, so that each sum is read and written only once. Inlined, the
/// compiler wouldn't use vectors.
[[gnu::noinline]] void AddTaps(const float* a, const float* b, const float* c, const float* d,
                               const float* gains, float* sums, size_t count) {
  const float ga = gains[0], gb = gains[1], gc = gains[2], gd = gains[3];
#pragma GCC ivdep
  for (size_t n = 0; n < count; ++n)
    sums[n] = sums[n] + a[n] * ga + b[n] * gb + c[n] * gc + d[n] * gd;
}

}  // namespace

float EFFECT_TIME_BASED::in_samples(float milliseconds) const {
  // 100 ms at 48000 samples per second gives 4800. A negative time counts as no delay.
  const double samples = milliseconds * (samples_per_second() * double{0.001f});
  return std::max(0.0, std::min<double>(samples, kLongestDelay));
}

std::span<const PARAMETER<EFFECT_DELAY>> EFFECT_DELAY::parameters() {
  using E = EFFECT_DELAY;
  // Feedback is kept as a fraction, 50 as 0.5, but 0 and anything over 100 are stored as 1.
  static constexpr PARAMETER<E> table[] = {
      {"delay-time-msec", [](const E& e) { return e.delay_time_; },
       [](E& e, float value) { e.set_delay_time(value); }, DelayTime(100)},
      plain<&E::surround_mode_>("surround-mode", kSurroundMode),
      {"number-of-delays", [](const E& e) { return static_cast<float>(e.number_of_delays_); },
       [](E& e, float value) { e.set_number_of_delays(value); }, kNumberOfDelays},
      percent<&E::mix_>("mix-%", kPercent),
      {"feedback-%", [](const E& e) { return static_cast<float>(e.feedback_ * 100.0); },
       [](E& e, float value) { e.feedback_ = value == 0 || value > 100 ? 1 : value * 0.01; },
       PARAMETER_RANGE{.default_value = 100, .lower = 0, .upper = 100}},
  };
  return table;
}

void EFFECT_DELAY::set_delay_time(float milliseconds) {
  delay_time_ = milliseconds;
  const float samples = in_samples(milliseconds);
  if (samples == dtime_) return;
  dtime_ = samples;
  for (auto& lines : lines_)
    for (DELAY_LINE<float>& line : lines) Shorten(line, dtime_);
  prepare_lines();
}

void EFFECT_DELAY::set_number_of_delays(float count) {
  number_of_delays_ = DelayCount(count);
  prepare_lines();
}

void EFFECT_DELAY::make_room(int param, float value) {
  // Remembered, so that later calls of `prepare_lines` keep lines for this count even before it is
  // set.
  if (param == 3) room_ = DelayCount(value);
  reserve(param == 1 ? in_samples(value) : dtime_);
}

// Provides lines for as many delays as fit in kLineMemory and returns their number, or 0 while no
// buffer is bound. With a delay time of 48000 samples, 36 delays take 31968000 samples, and a 37th
// would pass the limit of 33554432.
int EFFECT_DELAY::reserve(float delay_time) {
  if (!sbuf_repp) return 0;
  const int wanted = std::max(number_of_delays_, room_);
  int count = 0;
  for (size_t total = 0; count < wanted; ++count)
    if ((total += TapLength(delay_time, count)) > kLineMemory) break;
  for (auto& lines : lines_) {
    if (static_cast<int>(lines.size()) < count) lines.resize(count);
    for (int n = 0; n < count; ++n) lines[n].reserve(TapLength(delay_time, n));
  }
  return count;
}

// `reserve` comes first, as its count limits the taps. Lines past `taps_` are room for later, and
// are emptied so that a delay switched on again doesn't start with old sound.
void EFFECT_DELAY::prepare_lines() {
  const int count = reserve(dtime_);
  taps_ = std::min(number_of_delays_, count);
  for (auto& lines : lines_) {
    lines.resize(count);
    for (int n = taps_; n < count; ++n) lines[n].cut(0);
  }
}

void EFFECT_DELAY::forget_sound() {
  for (auto& lines : lines_)
    for (DELAY_LINE<float>& line : lines) line.cut(0);
}

void EFFECT_DELAY::init(SAMPLE_BUFFER* sbuf) {
  EFFECT_BASE::init(sbuf);
  prepare_lines();
  if (taps_ < number_of_delays_)
    Log(VMR_LOGGER::INFO, "(audiofx_timebased) WARNING! Memory for only ", taps_, " of ",
        number_of_delays_, " delays; the others are silent.");
}

// Each tap has its own line per channel. The lines store the dry input, so echoes aren't fed back
// and can't build up. They are summed apart and mixed in last, because every tap still has to read
// the unchanged input.
void EFFECT_DELAY::process() {
  if (sbuf_repp->number_of_channels() < 2) return;
  constexpr int kBlock = 256;
  const int mode = whole_number(surround_mode_);
  const std::span<float> channels[] = {samples(0), samples(1)};
  const int length = channels[0].size();
  for (int start = 0; start < length; start += kBlock) {
    const int count = std::min(kBlock, length - start);
    float echoes[2][kBlock] = {};
    double gain = 1;
    for (int tap = 0; tap < taps_; ++tap) {
      gain *= feedback_;
      // Dividing by the number of delays averages the echoes: a feedback of 0.5 and 2 delays give
      // weights of 0.25 and 0.125. In mode 2 both channels feed the same side, hence the half.
      const float weight = gain / number_of_delays_ * (mode == 2 ? 0.5 : 1);
      for (int c = 0; c < 2; ++c) {
        // Mode 0 keeps the side, 1 swaps the sides, and 2 sends the echoes left and right in turn.
        const int side = mode == 0 ? c : mode == 1 ? 1 - c : tap % 2;
        const float* const input = channels[c].data() + start;
        float* const sum = echoes[side];
        lines_[c][tap].run(TapLength(dtime_, tap), count, [=](size_t n, float oldest) {
          sum[n] += weight * oldest;
          return input[n];
        });
      }
    }
    const float wet = mode < 0 || mode > 2 ? 0 : mix_, dry = 1 - mix_;
    for (int c = 0; c < 2; ++c) {
      float* const sample = channels[c].data() + start;
      for (int n = 0; n < count; ++n) sample[n] = dry * sample[n] + wet * echoes[c][n];
    }
  }
}

std::span<const PARAMETER<EFFECT_MULTITAP_DELAY>> EFFECT_MULTITAP_DELAY::parameters() {
  using E = EFFECT_MULTITAP_DELAY;
  static constexpr PARAMETER<E> table[] = {
      {"delay-time-msec", [](const E& e) { return e.delay_time_; },
       [](E& e, float value) { e.change(value, e.number_of_delays_); }, DelayTime(100)},
      {"number-of-delays", [](const E& e) { return static_cast<float>(e.number_of_delays_); },
       [](E& e, float value) { e.change(e.delay_time_, DelayCount(value)); }, kNumberOfDelays},
      percent<&E::mix_>("mix-%", kPercent),
  };
  return table;
}

int EFFECT_MULTITAP_DELAY::in_samples(float delay_time, int number_of_delays) const {
  // The last tap lies at the delay times the count, so that product is what has to stay within
  // kLongestDelay.
  return std::min<int>(EFFECT_TIME_BASED::in_samples(delay_time), kLongestDelay / number_of_delays);
}

void EFFECT_MULTITAP_DELAY::make_room(int param, float value) {
  const float delay_time = param == 1 ? value : delay_time_;
  const int count = param == 2 ? DelayCount(value) : number_of_delays_;
  for (auto& ring : rings_) ring.reserve(RingLength(in_samples(delay_time, count), count));
}

void EFFECT_MULTITAP_DELAY::change(float delay_time, int number_of_delays) {
  delay_time_ = delay_time;
  const int samples = in_samples(delay_time, number_of_delays);
  if (samples == dtime_ && number_of_delays == number_of_delays_) return;
  dtime_ = samples;
  number_of_delays_ = number_of_delays;
  reset();
}

void EFFECT_MULTITAP_DELAY::init(SAMPLE_BUFFER* sbuf) {
  EFFECT_BASE::init(sbuf);
  rings_.resize(channels());
  reset();
}

void EFFECT_MULTITAP_DELAY::reset() {
  // Rings never shrink, and all have the same size.
  size_t length = RingLength(dtime_, number_of_delays_);
  if (!rings_.empty()) length = std::max(length, rings_[0].size());
  for (auto& ring : rings_) ring.resize(length);
  position_ = 0;
  // With nothing counted as written, `process` skips what the rings still hold, so they needn't be
  // cleared.
  written_ = 0;
}

void EFFECT_MULTITAP_DELAY::process() {
  if (rings_.empty()) return;
  const size_t size = rings_[0].size();
  const size_t length = sbuf_repp->length_in_samples();
  const float dry = 1 - mix_, wet = mix_ / number_of_delays_;
  for (size_t start = 0; start < length; start += kTapBlock) {
    const size_t count = std::min(kTapBlock, length - start);
    for (int c = 0; c < bound_channels(); ++c) {
      const std::span<float> block = samples(c).subspan(start, count);
      float* const ring = rings_[c].data();
      const size_t first = std::min(count, size - position_);
      // Input goes into the ring before the taps read it: a delay shorter than the block needs
      // samples of this same block, and a delay of 0 needs only those.
      std::copy_n(block.data(), first, ring + position_);
      std::copy_n(block.data() + first, count - first, ring);

      float sum[kTapBlock] = {};
      for (int tap = 1; tap <= number_of_delays_; ++tap) {
        const int64_t delay = int64_t{1} * tap * dtime_;
        // Nothing has been written yet for the first ones after a reset.
        size_t n = std::clamp<int64_t>(delay - written_, 0, count);
        // Adding `size` keeps the unsigned value from falling below 0. As `n` starts no higher
        // than the delay, the result is below twice the size and one subtraction wraps it.
        size_t from = position_ + n + size - delay;
        if (from >= size) from -= size;
        while (n < count) {
          const size_t piece = std::min(count - n, size - from);
          for (size_t i = 0; i < piece; ++i) sum[n + i] += ring[from + i];
          n += piece;
          from = 0;
        }
      }
      for (size_t n = 0; n < count; ++n) block[n] = dry * block[n] + wet * sum[n];
    }
    // Moved only after the last channel, as all rings share one position.
    position_ = (position_ + count) % size;
    written_ += count;
  }
}

template <typename T>
void ONE_LINE_EFFECT<T>::set_delay_time(float milliseconds) {
  delay_time_ = milliseconds;
  const float samples = in_samples(milliseconds);
  if (samples == dtime_) return;
  dtime_ = samples;
  Shorten(line_, dtime_);
  if (sbuf_repp) line_.reserve(LineLength(dtime_));
}

template <typename T>
void ONE_LINE_EFFECT<T>::make_room(int param, float value) {
  if (param == 1) line_.reserve(LineLength(in_samples(value)));
}

template <typename T>
void ONE_LINE_EFFECT<T>::init(SAMPLE_BUFFER* sbuf) {
  EFFECT_BASE::init(sbuf);
  line_.reserve(LineLength(dtime_));
}

template class ONE_LINE_EFFECT<float>;
template class ONE_LINE_EFFECT<STEREO_SAMPLE>;

std::span<const PARAMETER<EFFECT_FAKE_STEREO>> EFFECT_FAKE_STEREO::parameters() {
  using E = EFFECT_FAKE_STEREO;
  static constexpr PARAMETER<E> table[] = {
      {"delay-time-msec", [](const E& e) { return e.delay_time_; },
       [](E& e, float value) { e.set_delay_time(value); }, DelayTime(20)}};
  return table;
}

void EFFECT_FAKE_STEREO::process() {
  if (sbuf_repp->number_of_channels() < 2) return;
  float* const left = samples(0).data();
  float* const right = samples(1).data();
  line_.run(LineLength(dtime_), samples(0).size(), [=](size_t n, float oldest) {
    const float mono = (left[n] + right[n]) * 0.5f;
    left[n] = mono;
    right[n] = oldest;
    return mono;
  });
  // Even a time of 0 runs a line of one sample, so this case is handled apart and makes the right
  // channel silent.
  if (dtime_ == 0) std::ranges::fill(samples(1), 0.0f);
}

std::span<const PARAMETER<EFFECT_REVERB>> EFFECT_REVERB::parameters() {
  using E = EFFECT_REVERB;
  static constexpr PARAMETER<E> table[] = {
      {"delay-time", [](const E& e) { return e.delay_time_; },
       [](E& e, float value) { e.set_delay_time(value); }, DelayTime(20)},
      plain<&E::surround_mode_>("surround-mode", kSurroundMode),
      percent<&E::feedback_>("feedback-%", kPercent),
  };
  return table;
}

void EFFECT_REVERB::process() {
  if (sbuf_repp->number_of_channels() < 2) return;
  float* const left = samples(0).data();
  float* const right = samples(1).data();
  const float feedback = StableFeedback(feedback_), dry = 1 - feedback;
  const bool crossed = surround_mode_ != 0;
  // The mixed output goes into the line and so comes round again: with a feedback of 0.5 an input
  // of 1 gives 0.5, then 0.25 and 0.125, one delay apart. When crossed, each repeat changes sides.
  line_.run(LineLength(dtime_), samples(0).size(), [=](size_t n, STEREO_SAMPLE oldest) {
    left[n] = Stored(dry * left[n] + feedback * (crossed ? oldest.right : oldest.left));
    right[n] = Stored(dry * right[n] + feedback * (crossed ? oldest.left : oldest.right));
    return STEREO_SAMPLE{left[n], right[n]};
  });
}

std::span<const PARAMETER<EFFECT_MODULATING_DELAY>> EFFECT_MODULATING_DELAY::parameters() {
  using E = EFFECT_MODULATING_DELAY;
  static constexpr PARAMETER<E> table[] = {
      {"delay-time-msec", [](const E& e) { return e.delay_time_; },
       [](E& e, float value) { e.set_delay_time(value); }, DelayTime(2)},
      plain<&E::variance_>("variance-time-samples",
                           PARAMETER_RANGE{.default_value = 20, .lower = 0, .integer = true}),
      percent<&E::feedback_>("feedback-%", kPercent),
      {"lfo-freq", [](const E& e) { return e.lfo_.get_parameter(1); },
       [](E& e, float value) { e.lfo_.set_parameter(1, value); },
       PARAMETER_RANGE{.default_value = 0.4, .lower = 0}},
  };
  return table;
}

EFFECT_MODULATING_DELAY::EFFECT_MODULATING_DELAY(float delay_time, int variance, float feedback,
                                                 float lfo_frequency) {
  const float values[] = {delay_time, static_cast<float>(variance), feedback, lfo_frequency};
  // The order of `values` must match the table in `parameters`. Its setters also derive the
  // delay's length and tune the oscillator.
  for (int n = 0; n < 4; ++n) parameters()[n].set(*this, values[n]);
}

int EFFECT_MODULATING_DELAY::in_samples(float milliseconds) const {
  // At least 1, so that the ring's size is never 0 as a divisor in `modulate`; at most half,
  // because a ring holds two delays.
  return std::clamp<int>(EFFECT_TIME_BASED::in_samples(milliseconds), 1, kLongestDelay / 2);
}

void EFFECT_MODULATING_DELAY::make_room(int param, float value) {
  if (param != 1) return;
  for (RING& ring : rings_) ring.samples.reserve(size_t{2} * in_samples(value));
}

void EFFECT_MODULATING_DELAY::set_delay_time(float milliseconds) {
  delay_time_ = milliseconds;
  const int samples = in_samples(milliseconds);
  if (samples == dtime_) return;
  dtime_ = samples;
  reset();
}

void EFFECT_MODULATING_DELAY::reset() {
  for (RING& ring : rings_) {
    // Rings only grow, and `modulate` uses just the first 2 * dtime_ places. Old samples may stay,
    // as `filled` hides them.
    if (ring.samples.size() < size_t{2} * dtime_) ring.samples.resize(size_t{2} * dtime_);
    ring.position = 0;
    ring.filled = false;
  }
}

void EFFECT_MODULATING_DELAY::forget_sound() {
  reset();
  // A new oscillator starts its wave afresh. It is given the old frequency, but needs the sample
  // rate again.
  lfo_ = SINE_OSCILLATOR(lfo_.get_parameter(1));
  lfo_.set_samples_per_second(samples_per_second());
}

void EFFECT_MODULATING_DELAY::init(SAMPLE_BUFFER* sbuf) {
  lfo_.init();
  period_length_ = sbuf->length_in_samples();
  EFFECT_BASE::init(sbuf);
  rings_.resize(channels());
  reset();
}

void EFFECT_MODULATING_DELAY::set_samples_per_second(int rate) {
  EFFECT_BASE::set_samples_per_second(rate);
  lfo_.set_samples_per_second(rate);
}

// Calls `work` for each sample with the sample, the delayed one and the ring place to fill. The
// oscillator moves once per call, so apart from the first sample the delay is the same for a whole
// buffer.
template <typename WORK>
void EFFECT_MODULATING_DELAY::modulate(WORK work) {
  lfo_.seek_relative_in_samples(period_length_);
  const size_t size = size_t{2} * dtime_;
  const auto shift = [&] {
    // The ring holds twice the delay, so reading further ahead of the write position means a
    // shorter delay. With dtime_ 100 and an offset of 20, the read is 120 places ahead in a ring
    // of 200, at the sample from 80 ago. Negative oscillator values count as 0 and leave the full
    // 100.
    const size_t samples = std::max(0, whole_number(lfo_.value() * variance_));
    return (dtime_ + samples) % size;
  };
  // The first sample of all still belongs to the period before.
  const size_t first = shift(), later = shift();
  for (int c = 0; c < bound_channels(); ++c) {
    RING& ring = rings_[c];
    const std::span<float> channel = samples(c);
    for (size_t n = 0; n < channel.size();) {
      const bool old = c == 0 && n == 0;
      size_t from = ring.position + (old ? first : later);
      if (from >= size) from -= size;
      // Stops where the channel, the reading or the writing reaches its end, so the loops below
      // need no wrapping.
      const size_t piece =
          old ? 1 : std::min({channel.size() - n, size - from, size - ring.position});
      float* const sample = channel.data() + n;
      float* const to = ring.samples.data() + ring.position;
      const float* const delayed = ring.samples.data() + from;
      // Until the ring has been written through once, silence stands in for its contents. The
      // samples must be handled in order: with a delay of 1, each reads what the one before
      // stored.
      if (ring.filled)
        for (size_t i = 0; i < piece; ++i) work(sample[i], delayed[i], to[i]);
      else
        for (size_t i = 0; i < piece; ++i) work(sample[i], 0.0f, to[i]);
      n += piece;
      ring.position += piece;
      if (ring.position == size) {
        ring.position = 0;
        ring.filled = true;
      }
    }
  }
}

void EFFECT_FLANGER::process() {
  const float feedback = StableFeedback(feedback_), dry = 1 - feedback;
  modulate([=](float& x, float delayed, float& place) {
    place = x = Stored(dry * x + feedback * delayed);
  });
}

void EFFECT_CHORUS::process() {
  // The input is stored, not the result, so there is one echo and no loop that could grow.
  modulate([feedback = feedback_, dry = 1 - feedback_](float& x, float delayed, float& place) {
    place = x;
    x = dry * x + feedback * delayed;
  });
}

void EFFECT_PHASER::process() {
  const float feedback = StableFeedback(feedback_), dry = 1 - feedback;
  modulate([=](float& x, float delayed, float& place) {
    place = x = Stored(dry * x - feedback * delayed);
  });
}

std::span<const PARAMETER<ADVANCED_REVERB>> ADVANCED_REVERB::parameters() {
  using E = ADVANCED_REVERB;
  static constexpr PARAMETER<E> table[] = {
      {"Room-size", [](const E& e) { return e.room_size_; },
       [](E& e, float value) { e.change(value, e.feedback_); },
       PARAMETER_RANGE{.default_value = 10, .lower = 0}},
      // With less the gains of the taps would grow from one to the next.
      {"feedback-%", [](const E& e) { return e.feedback_; },
       [](E& e, float value) { e.change(e.room_size_, std::max(0.1f, value)); }, kPercent},
      percent<&E::wet_>("wet-%", kPercent),
  };
  return table;
}

void ADVANCED_REVERB::change(float room_size, float feedback) {
  // Recomputing would draw new random delays and clear the filters, so equal values must not get
  // there.
  if (room_size == room_size_ && feedback == feedback_) return;
  room_size_ = room_size;
  feedback_ = feedback;
  compute_taps();
}

// Places each channel's first tap at the distance for the room size and every later one 0 to 511
// samples further on, wrapped at kRing. The generator runs on, so each channel draws its own
// delays.
void ADVANCED_REVERB::compute_taps() {
  thread_local std::minstd_rand random;
  const double distance = samples_per_second() * (room_size_ * double{1.0f / 333});
  for (CHANNEL& channel : channels_) {
    channel.lowpass = channel.average = 0;
    channel.position = 0;
    int delay = std::max(0, whole_number(distance)) % kRing;
    float gain = 0.035f;
    channel.shortest = kRing;
    for (int tap = 0; tap < kTaps; ++tap) {
      channel.delays[tap] = delay;
      channel.gains[tap] = gain;
      // Wrapping can make a later delay shorter than the first, so all are compared. A delay of 0
      // counts as 1, because a block can't be empty.
      channel.shortest = std::min(channel.shortest, std::max(1, delay));
      delay = (delay + (random() & 511)) % kRing;
      // A feedback of 50 gives each tap 0.998 of the gain before it. At the lowest, 0.1, the
      // factor is 0 and only the first tap sounds.
      gain *= 1 - 0.1f / feedback_;
    }
  }
}

void ADVANCED_REVERB::init(SAMPLE_BUFFER* sbuf) {
  sbuf_repp = sbuf;
  channels_.resize(sbuf->number_of_channels());
  compute_taps();
}

void ADVANCED_REVERB::forget_sound() {
  for (CHANNEL& channel : channels_) {
    std::ranges::fill(channel.ring, 0.0f);
    channel.lowpass = channel.average = 0;
    channel.position = 0;
  }
}

void ADVANCED_REVERB::process() {
  const int count = std::min<int>(channels_.size(), sbuf_repp->number_of_channels());
  for (int c = 0; c < count; ++c) {
    CHANNEL& channel = channels_[c];
    for (std::span<float> rest = samples(c); !rest.empty();) {
      // A block is no longer than the shortest delay, so the taps read what earlier blocks stored,
      // and their sums can be made before this block's samples are written.
      const size_t block = std::min<size_t>(rest.size(), std::min(channel.shortest, kBlock));
      process_block(channel, rest.first(block));
      rest = rest.subspan(block);
    }
  }
}

void ADVANCED_REVERB::process_block(CHANNEL& channel, std::span<float> samples) const {
  constexpr int kMask = kRing - 1;
  float* const ring = channel.ring.data();
  const size_t count = samples.size();
  // The mask wraps correctly only if kRing is a power of two.
  const size_t start = (channel.position + 1) & kMask;
  float lowpass = channel.lowpass, average = channel.average;

  // A tap without delay needs the first sample now.
  ring[start] = samples[0] + lowpass;
  float sums[kBlock] = {};
  for (int tap = 0; tap < kTaps; tap += 4) {
    const float* from[4];
    // A read can run past kRing by less than a block, into the copy of the ring's beginning.
    for (int i = 0; i < 4; ++i) from[i] = ring + ((start - channel.delays[tap + i]) & kMask);
    AddTaps(from[0], from[1], from[2], from[3], channel.gains + tap, sums, count);
  }

  const float wet = wet_, dry = 1 - wet_;
  for (size_t n = 0; n < count; ++n) {
    ring[start + n] = samples[n] + lowpass;
    // `average` follows the sums slowly; subtracting it keeps a constant offset out of the
    // feedback. The next step dampens high frequencies.
    average = average * 0.99f + sums[n] * 0.01f;
    lowpass = lowpass * 0.75f + (sums[n] - average) * 0.25f;
    samples[n] = wet * lowpass + dry * samples[n];
  }
  channel.lowpass = lowpass;
  channel.average = average;
  channel.position = (start + count - 1) & kMask;

  // What stands at the ring's beginning stands at its end too.
  const size_t end = start + count;
  // What ran past the end belongs at the beginning, where later blocks look for it.
  if (end > kRing) std::copy(ring + kRing, ring + end, ring);
  // The reverse case: samples written near the beginning are repeated behind the end, up to the
  // kBlock places kept there.
  if (start < kBlock)
    std::copy(ring + start, ring + std::min<size_t>(end, kBlock), ring + start + kRing);
}
