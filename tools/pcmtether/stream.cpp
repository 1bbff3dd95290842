/*
 * Carries sound between a card and the JACK server, whose clocks drift apart. In each server
 * period the audio thread measures how full the card's buffer is, compares that with a target and
 * bends the resampling ratio a little to steer back; after a start or a large deviation it jumps
 * there by skipping frames or writing silence. Capture converts from card to server and keeps
 * unconverted frames for the next period; Playback converts the other way. Both stop converting
 * after ten seconds of silence. Without a card the converter is cleared once, and the next period
 * with a card jumps.
 */
#include "tools/pcmtether/stream.h"

#include <tessaly/limits.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <utility>

#include "basics/relaxed.h"
#include "tools/common/program.h"
#include "tools/pcmtether/settings.h"

namespace {

constexpr float NOISE_FLOOR = 1e-9f;

/// The newest correction, for those who watch.
Relaxed<double> shown_factor, shown_diff, shown_offset;
int print_counter = 10;

/// For those who watch.
void tell(void (*print)(int, int), int first = 0, int second = 0) {
  if (settings.debug_mode) report(print, first, second);
}

}  // namespace

// card_frames_ is the number of card frames per server frame. With a card at 44100 Hz and a server
// at 48000 Hz it is 0.91875; the nominal factor, output per input, is then 1.0884 for capture and
// 0.91875 for playback.
Stream::Stream(jack_client_t* client, bool capture)
    : capture_(capture),
      card_(capture ? SND_PCM_STREAM_CAPTURE : SND_PCM_STREAM_PLAYBACK),
      jack_sample_rate_(dynamic_jack_get_sample_rate(client)),
      card_frames_(static_cast<double>(settings.sample_rate) / jack_sample_rate_),
      period_size_(settings.period_size),
      first_period_(dynamic_jack_get_buffer_size(client)),
      converter_(src_new(SRC_SINC_FASTEST, settings.num_channels, nullptr)),
      nominal_factor_(capture ? 1 / card_frames_ : card_frames_) {
  for (int i = 1; i <= settings.num_channels; ++i) {
    const std::string name = (capture ? "capture_" : "playback_") + std::to_string(i);
    jack_port_t* const port =
        dynamic_jack_port_register(client, name.c_str(), JACK_DEFAULT_AUDIO_TYPE,
                                   capture ? JackPortIsOutput : JackPortIsInput, 0);
    if (!port) {
      std::fprintf(stderr, "Pcmtether: cannot register port for %s", settings.jack_name.c_str());
      break;
    }
    ports_.push_back(port);
  }

  plan_delay(first_period_);
  most_frames_ =
      std::max(std::lround(2 * BUFFER_SIZE_MAX * std::max(card_frames_, 1.0)) + 64, target_delay_);
  input_.resize(most_frames_ * settings.num_channels);
  output_.resize(input_.size());
  samples_.resize(input_.size());
  fill_converter(most_frames_);  // with silence
}

// Starts from the settings each time, so earlier, longer periods leave no trace in the plan. With
// 1024 frames on both sides at equal rates, swing is 1024, two periods make room for 2048,
// playback aims at 512, capture at 1536, and max_diff_ is 512.
void Stream::plan_delay(jack_nframes_t frames) {
  num_periods_ = settings.num_periods;
  target_delay_ = settings.target_delay;
  max_diff_ = settings.max_diff;
  // The server moves one of its periods at once. The delay swings by as much, in the middle of the
  // card's buffer. Who chose how long that is did so for the first period.
  const double swing = frames * card_frames_;
  if (!num_periods_ || frames > first_period_) {
    num_periods_ = std::max({2, num_periods_, int(std::ceil(2 * swing / period_size_))});
  }
  const double room = 1.0 * period_size_ * num_periods_;
  // The delay is measured before the transfer: capture falls from 1536 to 512 by reading, playback
  // rises from 512 to 1536 by writing, so both swing around the middle.
  if (!target_delay_) target_delay_ = std::lround((capture_ ? room + swing : room - swing) / 2);
  if (!max_diff_) max_diff_ = std::lround(swing / 2);
}

std::optional<long> Stream::card_delay(jack_nframes_t frames) {
  auto delay = card_.delay();
  const long last_target = target_delay_;
  // What was planned first does for shorter periods, too.
  plan_delay(std::max(frames, first_period_));
  // grow needs a card, hence the test of delay first. Once it answers true, this period has no
  // card either.
  if (delay && card_.grow(num_periods_)) delay.reset();
  if (!delay) {
    await_card();
  } else if (target_delay_ != last_target) {
    settled_ = false;  // Steering there would be out of tune for a minute.
  }
  return delay;
}

float* Stream::port_buffer(size_t channel, jack_nframes_t frames) const {
  return static_cast<float*>(dynamic_jack_port_get_buffer(ports_[channel], frames));
}

bool Stream::must_jump(long offset) {
  if (std::exchange(settled_, true) && std::abs(offset) <= max_diff_) return false;
  resample_factor_ = nominal_factor_;
  // Setting the ratio makes it take effect at once; src_process alone would glide there from the
  // last one.
  src_set_ratio(converter_.get(), nominal_factor_);
  return true;
}

void Stream::steer(double ideal, long offset) {
  // The cube leaves small deviations nearly alone: with a catch_factor of 1000, a factor of 1 and
  // an ideal of 1.1, it moves by 0.001 / 1000, to 1.000001.
  const double diff = std::pow(resample_factor_ - ideal, 3) / settings.catch_factor;
  resample_factor_ = std::clamp(resample_factor_ - diff, nominal_factor_ / 2, nominal_factor_ * 2);
  if (--print_counter >= 0) return;
  print_counter = 10;
  shown_factor = resample_factor_;
  shown_diff = diff;
  shown_offset = offset;
  tell([](int, int) {
    std::printf("res: %f, \tdiff = %f, \toffset = %f \n", double{shown_factor}, double{shown_diff},
                double{shown_offset});
  });
}

bool Stream::is_awake(bool signal, jack_nframes_t frames) {
  silence_ += frames;
  // At 48000 Hz the limit is 480000 frames. It is compared before the counter is cleared, so the
  // first signal after a pause is noticed as waking up.
  const bool asleep = silence_ > uint64_t{10} * jack_sample_rate_;
  if (!signal) return !asleep;
  silence_ = 0;
  if (asleep) {
    report([](int capture,
              int) { std::printf("switching on %s\n", capture ? "capture" : "playback"); },
           capture_);
  }
  return true;
}

long Stream::whole_frames(double frames) {
  double whole;
  // The fraction is carried over: 940.8 twice gives 940, then 941.
  rest_ = std::modf(rest_ + frames, &whole);
  return static_cast<long>(whole);
}

bool Stream::resample(long& used, long in_frames, long& made, long out_frames) {
  SRC_DATA data = {};
  data.data_in = &input_[used * settings.num_channels];
  data.input_frames = in_frames;
  data.data_out = &output_[made * settings.num_channels];
  data.output_frames = out_frames;
  data.src_ratio = resample_factor_;
  src_process(converter_.get(), &data);
  used += data.input_frames_used;
  made += data.output_frames_gen;
  // When nothing was taken in or made, false ends the callers' loops, which would otherwise spin.
  return data.input_frames_used + data.output_frames_gen > 0;
}

// Runs the last frames before end through the converter to give it a past; what comes out is
// thrown away.
void Stream::fill_converter(long end) {
  const long most = std::lround(64 * std::max(1 / nominal_factor_, 1.0));
  long used = std::max(end - most, 0L), made = 0;
  src_set_ratio(converter_.get(), resample_factor_);
  resample(used, end - used, made, most_frames_);
}

void Stream::await_card() {
  if (!std::exchange(settled_, false)) return;
  std::fill(input_.begin(), input_.end(), 0.0f);
  fill_converter(most_frames_);
}

void Capture::process_capture(jack_nframes_t frames) {
  const auto delay = card_delay(frames);
  const size_t ready = delay ? record(frames, *delay) : 0, channels = settings.num_channels;
  for (size_t channel = 0; channel < ports_.size(); ++channel) {
    float* const out = port_buffer(channel, frames);
    for (size_t i = 0; i < ready; ++i) out[i] = output_[i * channels + channel];
    std::fill(out + ready, out + frames, 0.0f);
  }
}

long Capture::record(jack_nframes_t frames, long delay) {
  const int channels = settings.num_channels;
  // Frames already read but not yet converted count as delay, too.
  long offset = delay + pending_ - target_delay_;
  if (must_jump(offset)) {
    tell([](int delay, int) { std::printf("delay = %d\n", delay); }, delay);
    card_.skip(offset);
    offset = 0;
  }
  // Too much delay raises the frames due and lowers the factor: 1024 for 1034 gives 0.990.
  const double due = frames * card_frames_ + offset;
  steer(frames / due, offset);

  // Two frames more than computed are held ready for the converter; those pending from last time
  // are taken off.
  const long wanted = std::lround(std::ceil(frames / resample_factor_)) + 2 - pending_;
  const long got = card_.read(samples_.data(), std::max(wanted, 0L));
  if (got < wanted) {
    tell([](int got, int wanted) { std::printf("read = %d (req = %d)\n", got, wanted); }, got,
         wanted);
  }
  const auto end = samples_.begin() + got * channels;
  std::transform(samples_.begin(), end, input_.begin() + pending_ * channels,
                 [](int16_t sample) { return sample / 32767.0f; });
  pending_ += got;
  // Sound that nobody hears isn't converted for long.
  const bool signal =
      std::any_of(ports_.begin(), ports_.end(),
                  [](const jack_port_t* port) { return dynamic_jack_port_connected(port) > 0; }) &&
      std::any_of(samples_.begin(), end, [](int16_t sample) { return sample != 0; });

  long used = 0, made = 0;
  if (is_awake(signal, frames)) {
    // At the end frame by frame, since the converter takes in all that it sees.
    long portion = std::max(std::lround(std::floor(frames / resample_factor_)), 1L);
    while (made < frames && used < pending_ &&
           resample(used, std::min(portion, pending_ - used), made, frames - made)) {
      portion = 1;
    }
    if (made < frames) tell([](int, int) { std::puts("did not fill jack_buffer..."); });
  } else {
    // While asleep, frames are consumed at the same pace, so the delay holds, and the converter
    // still gets the latest ones for waking up.
    used = std::min(whole_frames(frames / resample_factor_), pending_);
    fill_converter(used);
  }
  std::copy(input_.begin() + used * channels, input_.begin() + pending_ * channels, input_.begin());
  pending_ -= used;
  return made;
}

void Playback::process_playback(jack_nframes_t frames) {
  const auto delay = card_delay(frames);
  if (!delay) return;
  long offset = *delay - target_delay_;
  if (must_jump(offset) || *delay <= 0) {
    // With a target of 512, a jump from a delay of 700 rewinds by 188; at -100 the position first
    // moves forward by 100 to the present, then 512 frames of silence follow.
    if (offset > 0) card_.skip(-offset);
    if (*delay < 0) card_.skip(-*delay);
    if (offset < 0) write_silence(target_delay_ - std::max(*delay, 0L));
    tell(
        [](int before, int after) { std::printf("delay = %d... and delay = %d\n", before, after); },
        *delay, card_.delay().value_or(0));
    offset = 0;
  }
  const double due = frames * card_frames_ - offset;
  steer(due / frames, offset);

  const int channels = settings.num_channels;
  bool signal = false;
  for (size_t channel = 0; channel < ports_.size(); ++channel) {
    const float* const in = port_buffer(channel, frames);
    for (size_t i = 0; i < frames; ++i) input_[i * channels + channel] = in[i];
    signal = signal || std::any_of(in, in + frames,
                                   [](float sample) { return std::abs(sample) > NOISE_FLOOR; });
  }
  if (!is_awake(signal, frames)) {
    // The card runs on, so it gets as many silent frames as the sound would have had.
    write_silence(whole_frames(frames * resample_factor_));
    return;
  }
  long used = 0, made = 0;
  const auto room = [&] { return std::lround(std::ceil((frames - used) * resample_factor_)) + 2; };
  while (used < frames && resample(used, frames - used, made, room())) {
  }
  std::transform(output_.begin(), output_.begin() + made * channels, samples_.begin(),
                 [](float sample) {
                   const float clipped = std::clamp(sample, -1.0f, 1.0f);
                   // clamp lets NaN through, and converting that to an integer is undefined.
                   return static_cast<int16_t>(std::isnan(clipped) ? 0 : clipped * 32767);
                 });
  card_.write(samples_.data(), made);
}

void Playback::write_silence(long frames) {
  frames = std::clamp(frames, 0L, most_frames_);
  std::fill_n(samples_.begin(), frames * settings.num_channels, int16_t{0});
  card_.write(samples_.data(), frames);
}
