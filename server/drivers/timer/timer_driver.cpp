/*
 * Runs the server at the pace of a PeriodClock instead of a sound card. Read waits for the next
 * period and fills the capture buffers; with -l, Write keeps the played samples in fPlayed for the
 * next Read to give out, channel for channel. Start has to come before both, as it sizes fPlayed
 * and starts the clock.
 */
#include <algorithm>
#include <vector>

#include "common/time.h"
#include "drivers/common/device_driver.h"
#include "drivers/common/period_clock.h"

namespace {

/// Paces the server by the machine's clock, for machines without a sound card. Records silence, or
/// what it plays.
class TimerDriver : public DeviceDriver {
 public:
  TimerDriver(JackEngine* engine, JackSynchro** table, bool loop)
      : DeviceDriver(engine, table), fLoop(loop) {}

  int Start() override {
    // Only channels that exist in both directions are looped: with 2 capture and 1 playback
    // channels, the second capture channel stays silent. Assigning anew also drops the sound of an
    // earlier run, so the first period records silence.
    fPlayed.assign(fLoop ? std::min(fCaptureChannels, fPlaybackChannels) : 0, {});
    for (auto& channel : fPlayed) {
      channel.resize(fSettings.fBufferSize);
    }
    fClock.Start(fSettings.fBufferSize, fSettings.fSampleRate);
    return 0;
  }

  // The new size reaches fPlayed and the clock only with the next Start.
  int SetBufferSize(jack_nframes_t frames) override {
    SetPeriod(frames, fSettings.fSampleRate);
    UpdateLatencies();
    return 0;
  }

  int Read() override {
    const bool inTime = fClock.Wait();
    fLastWaitUst = GetMicroSeconds();
    // A late period is reported but still carried out, so the capture buffers are filled either
    // way.
    if (!inTime) {
      NotifyXRun(fLastWaitUst);
    }
    for (int i = 0; i < fCaptureChannels; i++) {
      float* buffer = GetInputBuffer(i);
      if (i < static_cast<int>(fPlayed.size())) {
        std::copy(fPlayed[i].begin(), fPlayed[i].end(), buffer);
      } else {
        std::fill_n(buffer, static_cast<jack_nframes_t>(fSettings.fBufferSize), 0.0f);
      }
    }
    return 0;
  }

  int Write() override {
    for (size_t i = 0; i < fPlayed.size(); i++) {
      std::copy_n(GetOutputBuffer(i), fPlayed[i].size(), fPlayed[i].begin());
    }
    return DeviceDriver::Write();
  }

 private:
  const bool fLoop;
  std::vector<std::vector<float>> fPlayed;  // by channel; empty without -l
  PeriodClock fClock;
};

}  // namespace

extern "C" __attribute__((visibility("default"))) jack_driver_desc_t* driver_get_descriptor() {
  return MakeDeviceDescriptor("timer", {{.name = "loop",
                                         .character = 'l',
                                         .type = JackDriverParamBool,
                                         .value = {},
                                         .short_desc = "Record what is played",
                                         .long_desc = "Record what is played"}});
}

extern "C" __attribute__((visibility("default"))) JackDriverClientInterface* driver_initialize(
    JackEngine* engine, JackSynchro** table, const JSList* params) {
  const auto* loop = FindDriverOption(params, 'l');
  // Without -l the lookup gives null, which counts as off. Both latencies are 0.
  return OpenDeviceDriver(std::make_unique<TimerDriver>(engine, table, loop && loop->i),
                          ReadDeviceOptions(params), "timer", 0, 0);
}
