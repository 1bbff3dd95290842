#include "drivers/alsa/card_stream.h"

#include <algorithm>
#include <ctime>

// Who gets ALSA's own messages in this thread. Its header gives the function C++ linkage.
snd_local_error_handler_t SetReporter(snd_local_error_handler_t) __asm__("snd_lib_error_set_local");

namespace {

constexpr int PERIODS = 2;  // in the card's buffer

void Ignore(const char*, int, const char*, int, const char*, va_list) {}

}  // namespace

int CardStream::Open(const char* device, jack_nframes_t frames, jack_nframes_t rate, int channels) {
  device_ = device;
  frames_ = frames;
  rate_ = rate;
  channels_ = channels;
  return Reopen();
}

int CardStream::Reopen() {
  // The caller says what is wrong.
  const snd_local_error_handler_t reporter = SetReporter(Ignore);
  pcm_.reset();
  snd_pcm_t* pcm;
  int error = snd_pcm_open(&pcm, device_.c_str(), direction_, SND_PCM_NONBLOCK);
  if (error == 0) {
    pcm_.reset(pcm);
    error = SetUp();
  }
  if (error < 0) {
    pcm_.reset();
  }
  SetReporter(reporter);
  return error;
}

int CardStream::SetPeriod(jack_nframes_t frames) {
  if (!pcm_) {
    return -ENODEV;
  }
  const jack_nframes_t before = frames_;
  frames_ = frames;
  const int error = SetUp();
  if (error < 0) {
    frames_ = before;
    SetUp();
  }
  return error;
}

int CardStream::SetUp() {
  snd_pcm_t* const pcm = pcm_.get();
  snd_pcm_hw_params_t* hardware;
  snd_pcm_hw_params_alloca(&hardware);
  int error = snd_pcm_hw_params_any(pcm, hardware);
  if (error < 0) {
    return error;
  }
  interleaved_ = snd_pcm_hw_params_set_access(pcm, hardware, SND_PCM_ACCESS_RW_INTERLEAVED) == 0;
  if (!interleaved_ &&
      (error = snd_pcm_hw_params_set_access(pcm, hardware, SND_PCM_ACCESS_RW_NONINTERLEAVED)) < 0) {
    return error;
  }
  format_ = std::find_if(std::begin(SAMPLE_FORMATS), std::end(SAMPLE_FORMATS), [&](const auto& f) {
    return snd_pcm_hw_params_set_format(pcm, hardware, f.alsa) == 0;
  });
  if (format_ == std::end(SAMPLE_FORMATS)) {
    return -EINVAL;
  }
  // Some cards have all their channels or none: those that nobody asked for stay silent.
  unsigned card_channels = channels_;
  snd_pcm_uframes_t period = frames_, room = PERIODS * frames_;
  if ((error = snd_pcm_hw_params_set_channels_near(pcm, hardware, &card_channels)) < 0 ||
      (error = snd_pcm_hw_params_set_rate(pcm, hardware, rate_, 0)) < 0 ||
      (error = snd_pcm_hw_params_set_period_size_near(pcm, hardware, &period, nullptr)) < 0 ||
      (error = snd_pcm_hw_params_set_buffer_size_min(pcm, hardware, &room)) < 0 ||
      (error = snd_pcm_hw_params_set_buffer_size_first(pcm, hardware, &room)) < 0 ||
      (error = snd_pcm_hw_params(pcm, hardware)) < 0) {
    return error;
  }
  channels_ = std::min<int>(channels_, card_channels);

  wanted_ = direction_ == SND_PCM_STREAM_CAPTURE ? frames_ : room - (PERIODS - 1) * frames_;
  snd_pcm_uframes_t never;
  snd_pcm_sw_params_t* software;
  snd_pcm_sw_params_alloca(&software);
  if ((error = snd_pcm_sw_params_current(pcm, software)) < 0 ||
      (error = snd_pcm_sw_params_get_boundary(software, &never)) < 0 ||
      (error = snd_pcm_sw_params_set_start_threshold(pcm, software, never)) < 0 ||
      (error = snd_pcm_sw_params_set_avail_min(pcm, software, wanted_)) < 0 ||
      (error = snd_pcm_sw_params(pcm, software)) < 0) {
    return error;
  }

  frame_step_ = format_->bytes * (interleaved_ ? card_channels : 1);
  channel_step_ = format_->bytes * (interleaved_ ? 1 : frames_);
  buffer_.assign(format_->bytes * card_channels * frames_, 0);
  places_.resize(interleaved_ ? 0 : card_channels);
  return 0;
}

void CardStream::Stop() {
  if (pcm_) {
    snd_pcm_drop(pcm_.get());
  }
}

int CardStream::Prepare() {
  if (!pcm_) {
    return -ENODEV;
  }
  Stop();
  int error = snd_pcm_prepare(pcm_.get());
  if (direction_ == SND_PCM_STREAM_PLAYBACK) {
    std::fill(buffer_.begin(), buffer_.end(), 0);
    for (int i = 0; i < PERIODS && error == 0; i++) {
      error = Transfer();
    }
  }
  return error;
}

int CardStream::Wait() {
  snd_pcm_t* const pcm = pcm_.get();
  bool woken = false;
  for (int tries = 0; tries < 16; tries++) {
    const snd_pcm_sframes_t available = snd_pcm_avail(pcm);
    if (available < 0) {
      return static_cast<int>(available);
    }
    if (static_cast<snd_pcm_uframes_t>(available) >= wanted_) {
      return 0;
    }
    if (!woken) {
      const int patience = static_cast<int>(100 + 2000 * uint64_t{frames_} / rate_);
      const int result = snd_pcm_wait(pcm, patience);
      if (result <= 0) {
        return result < 0 ? result : -EIO;
      }
      woken = true;
    } else {
      // The card wakes its listeners less exactly than it counts: its next call would be late.
      const auto time = (wanted_ - available) * 1'000'000'000 / rate_;
      const timespec rest = {static_cast<time_t>(time / 1'000'000'000),
                             static_cast<long>(time % 1'000'000'000)};
      clock_nanosleep(CLOCK_MONOTONIC, 0, &rest, nullptr);
    }
  }
  return -EIO;
}

snd_pcm_sframes_t CardStream::Move(jack_nframes_t from) {
  snd_pcm_t* const pcm = pcm_.get();
  const bool capture = direction_ == SND_PCM_STREAM_CAPTURE;
  char* const start = &buffer_[from * frame_step_];
  const snd_pcm_uframes_t rest = frames_ - from;
  if (interleaved_) {
    return capture ? snd_pcm_readi(pcm, start, rest) : snd_pcm_writei(pcm, start, rest);
  }
  for (size_t i = 0; i < places_.size(); i++) {
    places_[i] = start + i * channel_step_;
  }
  return capture ? snd_pcm_readn(pcm, places_.data(), rest)
                 : snd_pcm_writen(pcm, places_.data(), rest);
}

int CardStream::Transfer() {
  for (jack_nframes_t done = 0; done < frames_;) {
    const snd_pcm_sframes_t moved = Move(done);
    if (moved <= 0) {
      return moved < 0 ? static_cast<int>(moved) : -EIO;
    }
    done += moved;
  }
  return 0;
}
