#include <algorithm>
#include <vector>

#include "common/log.h"
#include "common/time.h"
#include "drivers/alsa/card_stream.h"
#include "drivers/common/device_driver.h"
#include "drivers/common/period_clock.h"

namespace {

constexpr char kDefaultDevice[] = "hw:0";

/// Paces the server by a sound card. While the card fails, the machine's clock takes over and the
/// card is tried again: within a second when it only loses sound; after two seconds, four and so on
/// when it hangs. One that was unplugged is looked for at the next Start.
class AlsaDriver : public DeviceDriver {
 public:
  using DeviceDriver::DeviceDriver;

  int Open(jack_nframes_t frames, jack_nframes_t rate, bool capturing, bool playing, int inputs,
           int outputs, bool monitor, const char* device, const char* playback_device,
           jack_nframes_t capture_latency, jack_nframes_t playback_latency) override {
    int error = -EINVAL;  // no channel in either direction
    for (const auto& [stream, channels] : {std::pair{&fPlayback, &outputs}, {&fCapture, &inputs}}) {
      if (*channels == 0) {
        continue;
      }
      error = stream->Open(device, frames, rate, *channels);
      if (error < 0 && error != -ENOENT) {
        break;
      }
      // Without an entry the card has the other direction only, or there is none.
      const int found = error == 0 ? stream->Channels() : 0;
      if (error == 0) {
        fStreams.push_back(stream);
      }
      if (found < *channels && !fStreams.empty()) {
        jack_error("The sound card %s %s %d channels, not %d", device,
                   stream == &fPlayback ? "plays" : "records", found, *channels);
      }
      *channels = found;
    }
    if (fStreams.empty() || (error < 0 && error != -ENOENT)) {
      jack_error("Cannot use the sound card %s at %u Hz with periods of %u frames (%s)", device,
                 rate, frames, snd_strerror(error));
      return -1;
    }
    if (DeviceDriver::Open(frames, rate, capturing, playing, inputs, outputs, monitor, device,
                           playback_device, capture_latency, playback_latency) < 0) {
      return -1;
    }
    // Without synchronous mode the card gets what the clients made one period before.
    fPlaybackLatency = fSettings.fSyncMode ? 0 : frames;
    return 0;
  }

  int Start() override {
    int error = StartCard();
    if (error < 0) {
      for (CardStream* stream : fStreams) {
        stream->Reopen();
      }
      error = StartCard();
    }
    if (error < 0) {
      jack_error("The sound card %s does not start (%s): the server goes on without it",
                 fCaptureDriverName, snd_strerror(error));
      Fail();
    }
    fRuns = error == 0;
    return 0;
  }

  int Stop() override {
    for (CardStream* stream : fStreams) {
      stream->Stop();
    }
    return 0;
  }

  int SetBufferSize(jack_nframes_t frames) override {
    for (CardStream* stream : fStreams) {
      if (const int error = stream->SetPeriod(frames); error < 0) {
        jack_error("The sound card %s takes no periods of %u frames (%s)", fCaptureDriverName,
                   frames, snd_strerror(error));
        for (CardStream* changed : fStreams) {
          changed->SetPeriod(fSettings.fBufferSize);
        }
        return -1;
      }
    }
    SetPeriod(frames, fSettings.fSampleRate);
    fPlaybackLatency = fPlaybackLatency > 0 ? frames : 0;
    UpdateLatencies();
    return 0;
  }

  int Read() override {
    if (fRuns && ReadCard() < 0) {
      Fail();
    }
    if (!fRuns && fPeriodsToRetry-- == 0) {
      const int error = StartCard() == 0 ? ReadCard() : -EIO;
      fRuns = error == 0;
      fLost |= fRuns;  // its periods begin at other times than the clock's
      // Each try costs time, so the pauses double. A card that started, and only lost sound again,
      // is tried soon: a busy machine is often late several times in a row.
      const bool lost = error == -EPIPE || error == -ESTRPIPE;
      fPause = lost ? std::clamp(2 * fPause, 1.0 / 64, 1.0) : std::clamp(2 * fPause, 2.0, 64.0);
      fPeriodsToRetry = static_cast<int>(fPause * fSettings.fSampleRate / fSettings.fBufferSize);
    }
    if (!fRuns) {
      fLost |= !fClock.Wait();
      for (int i = 0; i < fCaptureChannels; i++) {
        Silence(i);
      }
    }
    fLastWaitUst = GetMicroSeconds();
    if (fLost) {
      fLost = false;
      NotifyXRun(fLastWaitUst);
    }
    return 0;
  }

  int Write() override {
    if (fRuns && fPlaybackChannels > 0) {
      for (int i = 0; i < std::min(fPlaybackChannels, fPlayback.Channels()); i++) {
        fPlayback.Put(i, GetOutputBuffer(i));
      }
      if (fPlayback.Transfer() < 0) {
        Fail();
      }
    }
    return DeviceDriver::Write();
  }

 private:
  int StartCard() {
    int error = 0;
    for (size_t i = 0; i < fStreams.size() && error == 0; i++) {
      error = fStreams[i]->Prepare();
    }
    for (size_t i = 0; i < fStreams.size() && error == 0; i++) {
      error = fStreams[i]->Start();
    }
    return error;
  }

  /// Sleeps until all directions have reached the next period.
  int ReadCard() {
    for (CardStream* stream : fStreams) {
      if (const int error = stream->Wait(); error < 0) {
        return error;
      }
    }
    if (fCaptureChannels == 0) {
      return 0;
    }
    const int error = fCapture.Transfer();
    for (int i = 0; i < fCaptureChannels && error == 0; i++) {
      if (i < fCapture.Channels()) {
        fCapture.Get(i, GetInputBuffer(i));
      } else {
        Silence(i);  // another card than at the start
      }
    }
    return error;
  }

  void Silence(int channel) {
    std::fill_n(GetInputBuffer(channel), static_cast<jack_nframes_t>(fSettings.fBufferSize), 0.0f);
  }

  /// The card lost sound. The next Read tries to start it again.
  void Fail() {
    fRuns = false;
    fLost = true;
    fPause = 0;
    fPeriodsToRetry = 0;
    fClock.Start(fSettings.fBufferSize, fSettings.fSampleRate);
  }

  CardStream fCapture{SND_PCM_STREAM_CAPTURE}, fPlayback{SND_PCM_STREAM_PLAYBACK};
  std::vector<CardStream*> fStreams;  // those in use, playback first

  bool fRuns = false;  // else fClock paces
  bool fLost = false;  // the clients haven't heard of it yet
  double fPause = 0;   // between tries, in seconds
  int fPeriodsToRetry = 0;
  PeriodClock fClock;
};

}  // namespace

extern "C" __attribute__((visibility("default"))) jack_driver_desc_t* driver_get_descriptor() {
  jack_driver_option_desc_t device = {.name = "device",
                                      .character = 'd',
                                      .type = JackDriverParamString,
                                      .value = {},
                                      .short_desc = "Sound card",
                                      .long_desc = "Sound card, by its name in ALSA"};
  std::copy(std::begin(kDefaultDevice), std::end(kDefaultDevice), device.value.str);
  return MakeDeviceDescriptor("alsa", {device});
}

extern "C" __attribute__((visibility("default"))) JackDriverClientInterface* driver_initialize(
    JackEngine* engine, JackSynchro** table, const JSList* params) {
  const auto* device = FindDriverOption(params, 'd');
  return OpenDeviceDriver(std::make_unique<AlsaDriver>(engine, table), ReadDeviceOptions(params),
                          device ? device->str : kDefaultDevice, 0, 0);
}
