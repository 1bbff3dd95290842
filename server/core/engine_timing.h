#pragma once

#include <jack/types.h>

#include <atomic>
#include <cstdint>

#include "common/constants.h"
#include "common/control.h"
#include "common/graph_manager.h"

struct JackTimingMeasureClient {
  int fRefNum;
  jack_time_t fSignaledAt, fAwakeAt, fFinishedAt;
  int fStatus;
};

struct JackTimingMeasure {
  long fAudioCycle;
  jack_time_t fEngineTime;
  JackTimingMeasureClient fClientTable[CLIENT_NUM];
};

/// Measures how much of each period the clients use and publishes the load. Runs in the driver's
/// thread; only ResetRollingUsecs may come from another one.
class JackEngineTiming {
 public:
  JackEngineTiming(JackGraphManager* manager, JackEngineControl* control,
                   const JackEngineSettings& settings);

  /// Once a period, with the time at which the driver woke and a bit for each active client.
  void UpdateTiming(jack_time_t callbackUsecs, uint64_t active);

  /// Starts the window of the load anew with the next period.
  void ResetRollingUsecs() { fReset.store(true, std::memory_order_release); }

 private:
  void GetTimeMeasure(jack_time_t callbackUsecs, uint64_t active);
  void CalcCPULoad(uint64_t active);
  void ClearRollingUsecs();

  static constexpr int kMeasures = 1000;
  static constexpr int kRolling = 32;

  JackGraphManager* const fGraphManager;
  JackEngineControl* const fEngineControl;
  const JackEngineSettings& fSettings;
  JackTimingMeasure fMeasure[kMeasures] = {};  // history, for a debugger
  jack_time_t fLastTime = 0, fCurTime = 0;
  jack_time_t fProcessTime = 0, fLastProcessTime = 0;
  jack_time_t fSpareUsecs = 0, fMaxUsecs = 0;
  float fLoad = 0;  // percent
  uint32_t fAudioCycle = 0;
  jack_time_t fRollingClientUsecs[kRolling] = {};
  int fRollingClientUsecsCnt = 0;
  int fRollingClientUsecsIndex = 0;
  int fRollingInterval = 1;
  std::atomic<bool> fReset = true;
};
