/*
 * Once a period, takes the timestamps of the cycle that just ended and turns them into the CPU
 * load. The times are shifted first and the load is computed from the shifted values, so the two
 * steps can't be swapped: the result describes the previous period, whose clients have had their
 * time to finish.
 */
#include "core/engine_timing.h"

#include <algorithm>

#include "common/time.h"

JackEngineTiming::JackEngineTiming(JackGraphManager* manager, JackEngineControl* control,
                                   const JackEngineSettings& settings)
    : fGraphManager(manager), fEngineControl(control), fSettings(settings) {}

void JackEngineTiming::UpdateTiming(jack_time_t callbackUsecs, uint64_t active) {
  // The exchange takes a request exactly once. The clearing happens here because the rolling
  // fields are plain variables of the driver's thread.
  if (fReset.exchange(false, std::memory_order_acquire)) {
    ClearRollingUsecs();
  }
  GetTimeMeasure(callbackUsecs, active);
  CalcCPULoad(active);
}

void JackEngineTiming::GetTimeMeasure(jack_time_t callbackUsecs, uint64_t active) {
  fAudioCycle++;
  fLastTime = fCurTime;
  fCurTime = callbackUsecs;
  fLastProcessTime = fProcessTime;
  fProcessTime = GetMicroSeconds();
  // The first period has no predecessor to record.
  if (fLastTime == 0) {
    return;
  }
  JackTimingMeasure& measure = fMeasure[fAudioCycle % kMeasures];
  measure.fAudioCycle = fAudioCycle;
  measure.fEngineTime = fLastTime;
  for (int i = 0; i < CLIENT_NUM; i++) {
    if ((active >> i & 1) != 0) {
      const JackClientTiming* timing = fGraphManager->GetClientTiming(i);
      measure.fClientTable[i] = {i, timing->fSignaledAt, timing->fAwakeAt, timing->fFinishedAt,
                                 timing->fStatus};
    }
  }
}

void JackEngineTiming::CalcCPULoad(uint64_t active) {
  // Starts from the engine's own time stamp, so a period in which no client finished still counts
  // what the engine needed.
  jack_time_t end = fLastProcessTime;
  for (int i = DRIVER_NUM; i < CLIENT_NUM; i++) {
    if ((active >> i & 1) != 0) {
      const JackClientTiming* timing = fGraphManager->GetClientTiming(i);
      if (timing->fStatus == Finished) {
        end = std::max<jack_time_t>(end, timing->fFinishedAt);
      }
    }
  }
  // Times are unsigned: without the test an end before the start would wrap to a huge value.
  fRollingClientUsecs[fRollingClientUsecsIndex] = end > fLastTime ? end - fLastTime : 0;
  fRollingClientUsecsIndex = (fRollingClientUsecsIndex + 1) % kRolling;
  if (++fRollingClientUsecsCnt % fRollingInterval != 0) {
    return;
  }
  const jack_time_t max = *std::max_element(fRollingClientUsecs, fRollingClientUsecs + kRolling);
  const jack_time_t period = fSettings.fPeriodUsecs;
  fMaxUsecs = std::max(fMaxUsecs, max);
  fSpareUsecs = max < period ? period - max : 0;
  if (period > 0) {
    // Half new value, half old load. With a period of 1000 and a maximum of 250, 750 are spare and
    // 12.5 is added each time, so the load settles at 25 percent.
    fLoad = static_cast<float>(
        (1.0 - static_cast<float>(fSpareUsecs) / static_cast<float>(period)) * 50.0 + 0.5 * fLoad);
    fEngineControl->fCPULoad = fLoad;
  }
}

void JackEngineTiming::ClearRollingUsecs() {
  std::fill_n(fRollingClientUsecs, kRolling, 0);
  fRollingClientUsecsCnt = 0;
  fRollingClientUsecsIndex = 0;
  fSpareUsecs = 0;
  // The load is computed about every 1.024 seconds.
  const jack_time_t period = std::max<jack_time_t>(fSettings.fPeriodUsecs, 1);
  // A period of 1000 gives 1024 cycles between two computations; one above 1'024'000 would give 0,
  // a division by zero in the modulo, hence the minimum of 1.
  fRollingInterval = static_cast<int>(std::max<jack_time_t>(1'024'000 / period, 1));
}
