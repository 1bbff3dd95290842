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
  explicit CardStream(snd_pcm_stream_t direction) : fDirection(direction) {}

  /// Takes the card, with at most so many channels: see Channels() for how many it has.
  int Open(const char* device, jack_nframes_t frames, jack_nframes_t rate, int channels);
  /// Takes it anew, after it was away.
  int Reopen();
  int Channels() const { return fChannels; }

  /// Changes the period of an open stream that is stopped.
  int SetPeriod(jack_nframes_t frames);

  /// Stops the card and makes it ready: playback gets two periods of silence.
  int Prepare();
  int Start() { return snd_pcm_start(fPcm.get()); }
  void Stop();

  // What follows is for the audio thread.

  /// Sleeps until the card has recorded a period, or has room for one.
  int Wait();
  /// Moves a period from or to the card.
  int Transfer();
  void Get(int channel, float* to) const {
    fFormat->decode(&fBuffer[channel * fChannelStep], fFrameStep, to, fFrames);
  }
  void Put(int channel, const float* from) {
    fFormat->encode(from, &fBuffer[channel * fChannelStep], fFrameStep, fFrames);
  }

 private:
  struct Closer {
    void operator()(snd_pcm_t* pcm) const { snd_pcm_close(pcm); }
  };

  int SetUp();
  snd_pcm_sframes_t Move(jack_nframes_t from);

  const snd_pcm_stream_t fDirection;
  std::string fDevice;
  std::unique_ptr<snd_pcm_t, Closer> fPcm;
  const SampleFormat* fFormat = nullptr;
  bool fInterleaved = true;
  int fChannels = 0;
  jack_nframes_t fFrames = 0, fRate = 0;
  snd_pcm_uframes_t fWanted = 0;  // frames that ALSA must call available for a period to fit

  std::vector<char> fBuffer;
  size_t fChannelStep = 0, fFrameStep = 0;  // bytes from one channel and frame to the next
  std::vector<void*> fPlaces;               // for cards that take each channel on its own
};
