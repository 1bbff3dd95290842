#include "core/engine_timing.h"

#include <algorithm>

#include "common/control.h"
#include "common/time.h"

JackEngineTiming::JackEngineTiming(JackClientInterface** table, JackGraphManager* manager,
                                   JackEngineControl* control)
    : fClientTable(table), fGraphManager(manager), fEngineControl(control) {}

void JackEngineTiming::UpdateTiming(jack_time_t callbackUsecs) {
  if (fReset.exchange(false, std::memory_order_acquire)) {
    ClearRollingUsecs();
  }
  GetTimeMeasure(callbackUsecs);
  CalcCPULoad();
}

void JackEngineTiming::GetTimeMeasure(jack_time_t callbackUsecs) {
  fAudioCycle++;
  fLastTime = fCurTime;
  fCurTime = callbackUsecs;
  fLastProcessTime = fProcessTime;
  fProcessTime = GetMicroSeconds();
  if (fLastTime == 0) {
    return;
  }
  JackTimingMeasure& measure = fMeasure[fAudioCycle % kMeasures];
  measure.fAudioCycle = fAudioCycle;
  measure.fEngineTime = fLastTime;
  for (int i = 0; i < CLIENT_NUM; i++) {
    const JackClientInterface* client = GetClient(fClientTable, i);
    if (client && client->GetClientControl()->fActive) {
      const JackClientTiming* timing = fGraphManager->GetClientTiming(i);
      measure.fClientTable[i] = {i, timing->fSignaledAt, timing->fAwakeAt, timing->fFinishedAt,
                                 timing->fStatus};
    }
  }
}

void JackEngineTiming::CalcCPULoad() {
  jack_time_t end = fLastProcessTime;
  for (int i = DRIVER_NUM; i < CLIENT_NUM; i++) {
    const JackClientInterface* client = GetClient(fClientTable, i);
    if (client && client->GetClientControl()->fActive) {
      const JackClientTiming* timing = fGraphManager->GetClientTiming(i);
      if (timing->fStatus == Finished) {
        end = std::max<jack_time_t>(end, timing->fFinishedAt);
      }
    }
  }
  fRollingClientUsecs[fRollingClientUsecsIndex] = end > fLastTime ? end - fLastTime : 0;
  fRollingClientUsecsIndex = (fRollingClientUsecsIndex + 1) % kRolling;
  if (++fRollingClientUsecsCnt % fRollingInterval != 0) {
    return;
  }
  const jack_time_t max = *std::max_element(fRollingClientUsecs, fRollingClientUsecs + kRolling);
  const jack_time_t period = fEngineControl->fPeriodUsecs;
  fMaxUsecs = std::max(fMaxUsecs, max);
  fSpareUsecs = max < period ? period - max : 0;
  if (period > 0) {
    fEngineControl->fCPULoad = static_cast<float>(
        (1.0 - static_cast<float>(fSpareUsecs) / static_cast<float>(period)) * 50.0 +
        0.5 * fEngineControl->fCPULoad);
  }
}

void JackEngineTiming::ClearRollingUsecs() {
  std::fill_n(fRollingClientUsecs, kRolling, 0);
  fRollingClientUsecsCnt = 0;
  fRollingClientUsecsIndex = 0;
  fSpareUsecs = 0;
  // The load is computed about every 1.024 seconds.
  const jack_time_t period = std::max<jack_time_t>(fEngineControl->fPeriodUsecs, 1);
  fRollingInterval = static_cast<int>(std::max<jack_time_t>(1'024'000 / period, 1));
}
