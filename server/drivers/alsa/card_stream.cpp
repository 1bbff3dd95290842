/*
 * Opens one direction of an ALSA device, agrees on a layout with it and carries whole periods
 * through fBuffer. Open keeps what was asked for, so that Reopen can ask again; both lead to
 * SetUp, which derives the steps that Get, Put and Move use to find a sample. Then come Prepare,
 * Start and, for each period, Wait and Transfer: a recorder calls Get after Transfer, a player
 * calls Put before it. After an error in Wait or Transfer nothing is started again here: that is
 * up to the caller, by Prepare and Start.
 */
#include "drivers/alsa/card_stream.h"

#include <algorithm>
#include <ctime>

// Who gets ALSA's own messages in this thread. Its header gives the function C++ linkage.
snd_local_error_handler_t SetReporter(snd_local_error_handler_t) __asm__("snd_lib_error_set_local");

namespace {

constexpr int kPeriods = 2;  // in the card's buffer

void Ignore(const char*, int, const char*, int, const char*, va_list) {}

}  // namespace

int CardStream::Open(const char* device, jack_nframes_t frames, jack_nframes_t rate, int channels) {
  fDevice = device;
  fFrames = frames;
  fRate = rate;
  fChannels = channels;
  return Reopen();
}

int CardStream::Reopen() {
  // The caller says what is wrong.
  const snd_local_error_handler_t reporter = SetReporter(Ignore);
  // The old handle goes first, as a card that takes one user at a time would refuse the new one.
  fPcm.reset();
  snd_pcm_t* pcm;
  int error = snd_pcm_open(&pcm, fDevice.c_str(), fDirection, SND_PCM_NONBLOCK);
  if (error == 0) {
    fPcm.reset(pcm);
    error = SetUp();
  }
  if (error < 0) {
    fPcm.reset();
  }
  SetReporter(reporter);
  return error;
}

int CardStream::SetPeriod(jack_nframes_t frames) {
  if (!fPcm) {
    return -ENODEV;
  }
  const jack_nframes_t before = fFrames;
  fFrames = frames;
  const int error = SetUp();
  if (error < 0) {
    fFrames = before;
    // Puts the old period back; the answer stays the error of the first try.
    SetUp();
  }
  return error;
}

int CardStream::SetUp() {
  snd_pcm_t* const pcm = fPcm.get();
  snd_pcm_hw_params_t* hardware;
  snd_pcm_hw_params_alloca(&hardware);
  int error = snd_pcm_hw_params_any(pcm, hardware);
  if (error < 0) {
    return error;
  }
  fInterleaved = snd_pcm_hw_params_set_access(pcm, hardware, SND_PCM_ACCESS_RW_INTERLEAVED) == 0;
  if (!fInterleaved &&
      (error = snd_pcm_hw_params_set_access(pcm, hardware, SND_PCM_ACCESS_RW_NONINTERLEAVED)) < 0) {
    return error;
  }
  fFormat = std::find_if(std::begin(kSampleFormats), std::end(kSampleFormats), [&](const auto& f) {
    return snd_pcm_hw_params_set_format(pcm, hardware, f.alsa) == 0;
  });
  if (fFormat == std::end(kSampleFormats)) {
    return -EINVAL;
  }
  // Some cards have all their channels or none: those that nobody asked for stay silent.
  unsigned card_channels = fChannels;
  snd_pcm_uframes_t period = fFrames, room = kPeriods * fFrames;
  if ((error = snd_pcm_hw_params_set_channels_near(pcm, hardware, &card_channels)) < 0 ||
      (error = snd_pcm_hw_params_set_rate(pcm, hardware, fRate, 0)) < 0 ||
      (error = snd_pcm_hw_params_set_period_size_near(pcm, hardware, &period, nullptr)) < 0 ||
      (error = snd_pcm_hw_params_set_buffer_size_min(pcm, hardware, &room)) < 0 ||
      (error = snd_pcm_hw_params_set_buffer_size_first(pcm, hardware, &room)) < 0 ||
      (error = snd_pcm_hw_params(pcm, hardware)) < 0) {
    return error;
  }
  fChannels = std::min<int>(fChannels, card_channels);

  // Playback waits until one period at most is left to play. With periods of 1024 in room for 2048
  // that is 1024 free frames; if the card's smallest room is 3000, it is 1976, so a larger buffer
  // adds no delay.
  fWanted = fDirection == SND_PCM_STREAM_CAPTURE ? fFrames : room - (kPeriods - 1) * fFrames;
  snd_pcm_uframes_t never;
  snd_pcm_sw_params_t* software;
  snd_pcm_sw_params_alloca(&software);
  // No fill level reaches the boundary, so reading and writing never start the card: only Start
  // does.
  if ((error = snd_pcm_sw_params_current(pcm, software)) < 0 ||
      (error = snd_pcm_sw_params_get_boundary(software, &never)) < 0 ||
      (error = snd_pcm_sw_params_set_start_threshold(pcm, software, never)) < 0 ||
      (error = snd_pcm_sw_params_set_avail_min(pcm, software, fWanted)) < 0 ||
      (error = snd_pcm_sw_params(pcm, software)) < 0) {
    return error;
  }

  // Two channels of 2 bytes, interleaved: 4 bytes to the next frame, 2 to the next channel. Kept
  // apart, with 1024 frames: 2 and 2048.
  fFrameStep = fFormat->bytes * (fInterleaved ? card_channels : 1);
  fChannelStep = fFormat->bytes * (fInterleaved ? 1 : fFrames);
  fBuffer.assign(fFormat->bytes * card_channels * fFrames, 0);
  fPlaces.resize(fInterleaved ? 0 : card_channels);
  return 0;
}

void CardStream::Stop() {
  if (fPcm) {
    snd_pcm_drop(fPcm.get());
  }
}

int CardStream::Prepare() {
  if (!fPcm) {
    return -ENODEV;
  }
  Stop();
  int error = snd_pcm_prepare(fPcm.get());
  if (fDirection == SND_PCM_STREAM_PLAYBACK) {
    // The buffer may still hold the last period that was put there, which would be heard again.
    std::fill(fBuffer.begin(), fBuffer.end(), 0);
    for (int i = 0; i < kPeriods && error == 0; i++) {
      error = Transfer();
    }
  }
  return error;
}

int CardStream::Wait() {
  snd_pcm_t* const pcm = fPcm.get();
  bool woken = false;
  for (int tries = 0; tries < 16; tries++) {
    const snd_pcm_sframes_t available = snd_pcm_avail(pcm);
    if (available < 0) {
      return static_cast<int>(available);
    }
    if (static_cast<snd_pcm_uframes_t>(available) >= fWanted) {
      return 0;
    }
    if (!woken) {
      // Twice the period and 100 ms more: 142 ms for 1024 frames at 48000 Hz. A card that is
      // silent for longer counts as hanging.
      const int patience = static_cast<int>(100 + 2000 * uint64_t{fFrames} / fRate);
      const int result = snd_pcm_wait(pcm, patience);
      if (result <= 0) {
        return result < 0 ? result : -EIO;
      }
      woken = true;
    } else {
      // The card wakes its listeners less exactly than it counts: its next call would be late.
      const auto time = (fWanted - available) * 1'000'000'000 / fRate;
      const timespec rest = {static_cast<time_t>(time / 1'000'000'000),
                             static_cast<long>(time % 1'000'000'000)};
      clock_nanosleep(CLOCK_MONOTONIC, 0, &rest, nullptr);
    }
  }
  return -EIO;
}

snd_pcm_sframes_t CardStream::Move(jack_nframes_t from) {
  snd_pcm_t* const pcm = fPcm.get();
  const bool capture = fDirection == SND_PCM_STREAM_CAPTURE;
  char* const start = &fBuffer[from * fFrameStep];
  const snd_pcm_uframes_t rest = fFrames - from;
  if (fInterleaved) {
    return capture ? snd_pcm_readi(pcm, start, rest) : snd_pcm_writei(pcm, start, rest);
  }
  for (size_t i = 0; i < fPlaces.size(); i++) {
    fPlaces[i] = start + i * fChannelStep;
  }
  return capture ? snd_pcm_readn(pcm, fPlaces.data(), rest)
                 : snd_pcm_writen(pcm, fPlaces.data(), rest);
}

int CardStream::Transfer() {
  for (jack_nframes_t done = 0; done < fFrames;) {
    const snd_pcm_sframes_t moved = Move(done);
    // Nothing moved is an error too, else the loop would not end. If 400 of 1024 frames moved, the
    // next Move starts at frame 400 and asks for 624.
    if (moved <= 0) {
      return moved < 0 ? static_cast<int>(moved) : -EIO;
    }
    done += moved;
  }
  return 0;
}
