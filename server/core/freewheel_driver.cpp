#include "core/freewheel_driver.h"

#include "common/log.h"
#include "common/time.h"
#include "core/engine.h"

namespace {

// Without a device nobody is late: a client may take its time, but not for ever.
constexpr jack_time_t kTimeOut = 10'000'000;

}  // namespace

int JackFreewheelDriver::Process() {
  if (GetMaster()) {
    JackLog("JackFreewheelDriver::Process master %lu\n",
            static_cast<jack_time_t>(fSettings.fTimeOutUsecs));
    fLastWaitUst = GetMicroSeconds();
    fEngine->Process(fLastWaitUst);
    StartGraph();
    // The sound card rests. Who connects to it meanwhile must not wait for it.
    fSynchroTable[AUDIO_DRIVER]->Discard();
    fGraphManager->ResumeRefNum(AUDIO_DRIVER, fSynchroTable);
    ProcessSlaves();
    if (WaitForGraph(fLastWaitUst + kTimeOut) < 0) {
      jack_error("JackFreewheelDriver::ProcessSync SuspendRefNum error");
    }
    return 0;
  }
  StartGraph();
  if (fSettings.fSyncMode && WaitForGraph(fEngine->GetDeadline()) < 0) {
    jack_error("JackFreewheelDriver::ProcessSync SuspendRefNum error");
    return -1;
  }
  return 0;
}
