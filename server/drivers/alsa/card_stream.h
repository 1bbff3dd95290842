#pragma once

#include <alsa/asoundlib.h>
#include <jack/types.h>

#include <memory>
#include <string>
#include <vector>

#include "drivers/alsa/sample_format.h"

/// One direction of a sound card. It moves whole periods between the card and a buffer of its own,
/// whose channels are read or written as floats. Answers are 0 or ALSA's negative error numbers.
class CardStream {
 public:
  explicit CardStream(snd_pcm_stream_t direction) : direction_(direction) {}

  /// Takes the card, with at most so many channels: see Channels() for how many it has.
  int Open(const char* device, jack_nframes_t frames, jack_nframes_t rate, int channels);
  /// Takes it anew, after it was away.
  int Reopen();
  int Channels() const { return channels_; }

  /// Changes the period of an open stream that is stopped.
  int SetPeriod(jack_nframes_t frames);

  /// Stops the card and makes it ready: playback gets two periods of silence.
  int Prepare();
  int Start() { return snd_pcm_start(pcm_.get()); }
  void Stop();

  // What follows is for the audio thread.

  /// Sleeps until the card has recorded a period, or has room for one.
  int Wait();
  /// Moves a period from or to the card.
  int Transfer();
  void Get(int channel, float* to) const {
    format_->decode(&buffer_[channel * channel_step_], frame_step_, to, frames_);
  }
  void Put(int channel, const float* from) {
    format_->encode(from, &buffer_[channel * channel_step_], frame_step_, frames_);
  }

 private:
  struct Closer {
    void operator()(snd_pcm_t* pcm) const { snd_pcm_close(pcm); }
  };

  int SetUp();
  snd_pcm_sframes_t Move(jack_nframes_t from);

  const snd_pcm_stream_t direction_;
  std::string device_;
  std::unique_ptr<snd_pcm_t, Closer> pcm_;
  const SampleFormat* format_ = nullptr;
  bool interleaved_ = true;
  int channels_ = 0;
  jack_nframes_t frames_ = 0, rate_ = 0;
  snd_pcm_uframes_t wanted_ = 0;  // frames that ALSA must call available for a period to fit

  std::vector<char> buffer_;
  size_t channel_step_ = 0, frame_step_ = 0;  // bytes from one channel and frame to the next
  std::vector<void*> places_;                 // for cards that take each channel on its own
};
