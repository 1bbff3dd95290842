/*
 * Holds what drivers have in common: entering the engine as a client, setting the period, starting
 * the graph and waiting for it. Open obtains the refnum and the graph manager that StartGraph,
 * WaitForGraph and Close work with, so it has to succeed first. JackThreadedDriver wraps such a
 * driver and calls its Process from a thread, once per Execute.
 */
#include "core/driver.h"

#include <algorithm>
#include <cassert>
#include <cstring>
#include <utility>

#include "common/channels.h"
#include "common/log.h"
#include "common/time.h"
#include "core/engine.h"

// JackDriverClient

int JackDriverClient::ProcessSlaves() {
  int result = 0;
  // One failing slave doesn't keep the others from running.
  for (JackDriverInterface* slave : fSlaveList) {
    if (slave->Process() < 0) {
      result = -1;
    }
  }
  return result;
}

// JackDriver

JackDriver::JackDriver(const char* name, JackEngine* engine, JackSynchro** table)
    : fEngine(engine),
      fSettings(engine->GetSettings()),
      fSynchroTable(table),
      fClientControl(new JackClientControl(name, -1)) {
  assert(strlen(name) < 64);
}

JackDriver::~JackDriver() { JackLog("~JackDriver\n"); }

int JackDriver::OpenClient() {
  JackEngineControl* control;
  if (fEngine->ClientInternalOpen(fClientControl->fName, &fRefNum, &control, &fGraphManager, this) <
      0) {
    jack_error("Cannot allocate internal client for audio driver");
    return -1;
  }
  fClientControl->fActive = true;
  fClientControl->fRefNum = fRefNum;
  return 0;
}

void JackDriver::EnterGraph() {
  fGraphManager->DirectConnect(fRefNum, fRefNum);
  if (!fSettings.fSyncMode) {
    for (int i = 0; i < DRIVER_NUM; i++) {
      fSynchroTable[i]->SetFlush(true);
    }
  }
}

int JackDriver::Open() {
  if (OpenClient() < 0) {
    return -1;
  }
  EnterGraph();
  return 0;
}

int JackDriver::Open(jack_nframes_t nframes, jack_nframes_t samplerate, bool, bool, int, int, bool,
                     const char* capture_driver_name, const char* playback_driver_name,
                     jack_nframes_t capture_latency, jack_nframes_t playback_latency) {
  JackLog("JackDriver::Open capture_driver_name = %s\n", capture_driver_name);
  JackLog("JackDriver::Open playback_driver_name = %s\n", playback_driver_name);
  if (OpenClient() < 0) {
    return -1;
  }
  assert(strlen(capture_driver_name) < sizeof fCaptureDriverName);
  assert(strlen(playback_driver_name) < sizeof fPlaybackDriverName);
  strcpy(fCaptureDriverName, capture_driver_name);
  strcpy(fPlaybackDriverName, playback_driver_name);
  fCaptureLatency = capture_latency;
  fPlaybackLatency = playback_latency;
  // Kept before SetPeriod puts a number in place of the 0, so that later period changes still
  // adapt the time-out.
  fTimeOutFromPeriod = fSettings.fTimeOutUsecs == 0;
  SetPeriod(nframes, samplerate);
  EnterGraph();
  return 0;
}

void JackDriver::SetPeriod(jack_nframes_t nframes, jack_nframes_t samplerate) {
  JackEngineSettings settings = fSettings;
  settings.fBufferSize = nframes;
  settings.fSampleRate = samplerate;
  // 1024 frames at 48000 Hz give 21333 microseconds, and a derived time-out of 42666. The product
  // needs the wider type, as in 32 bits it would overflow from 4295 frames on. The sample rate
  // must not be 0.
  settings.fPeriodUsecs = jack_time_t{nframes} * 1'000'000 / samplerate;
  if (fTimeOutFromPeriod) {
    settings.fTimeOutUsecs = 2 * settings.fPeriodUsecs;
  }
  fEngine->SetSettings(settings);
}

int JackDriver::Close() {
  JackLog("JackDriver::Close\n");
  // Clearing the refnum first makes a second Close do nothing.
  const int refnum = std::exchange(fRefNum, -1);
  if (refnum < 0) {
    return 0;  // never opened
  }
  fGraphManager->DirectDisconnect(refnum, refnum);
  fClientControl->fActive = false;
  fClientControl->fRefNum = -1;
  return fEngine->ClientInternalCloseIm(refnum);
}

void JackDriver::NotifyXRun(jack_time_t callbackUsecs) { fEngine->NotifyXRun(callbackUsecs); }

int JackDriver::StartGraph() {
  // Done before the graph runs, as afterwards it could throw away this cycle's wake-up instead of
  // a stale one.
  fSynchroTable[fRefNum]->Discard();
  return fGraphManager->ResumeRefNum(fRefNum, fSynchroTable);
}

int JackDriver::WaitForGraph(jack_time_t deadline) {
  const jack_time_t period = std::max<jack_time_t>(fSettings.fPeriodUsecs, 800);
  // With a period of 21333 microseconds the first wait lasts up to 10666, and those after a wait
  // in vain up to 2666.
  jack_time_t part = period / 2;  // most periods are done by then
  // The wake-up itself may come late, from an earlier cycle, or never, when its sender was killed.
  while (fGraphManager->ReadCurrentState()->GetActivation(fRefNum) > 0) {
    const jack_time_t now = GetMicroSeconds();
    // Must precede the subtraction below, which is unsigned and would wrap.
    if (now >= deadline) {
      return -1;
    }
    if (fSynchroTable[fRefNum]->IsSignaled(std::min(part, deadline - now))) {
      // The loop then looks at the activation count again, so a stale wake-up costs just another
      // turn.
      fSynchroTable[fRefNum]->Discard();
    } else {
      fEngine->LookForIdleClients();
      part = period / 8;
    }
  }
  return 0;
}

// JackThreadedDriver

JackThreadedDriver::JackThreadedDriver(std::unique_ptr<JackDriver> driver)
    : fDriver(std::move(driver)), fThread(JackGlobals::fInstance->MakeThread(this)) {}

JackThreadedDriver::~JackThreadedDriver() = default;

int JackThreadedDriver::Start() {
  JackLog("JackThreadedDriver::Start\n");
  if (const int result = fDriver->Start(); result < 0) {
    jack_error("Cannot start driver");
    return result;
  }
  // Comes second, since the thread calls the driver's Process as soon as it runs. If it can't
  // start, the driver is stopped again.
  if (const int result = fThread->Start(); result < 0) {
    jack_error("Cannot start thread");
    fDriver->Stop();
    return result;
  }
  if (fDriver->IsRealTime()) {
    JackLog("JackThreadedDriver::Start IsRealTime\n");
    if (fThread->AcquireRealTime(fDriver->GetPriority()) < 0) {
      // Not fatal: the driver goes on without real-time scheduling.
      jack_error("AcquireRealTime error");
    }
  }
  return 0;
}

int JackThreadedDriver::Stop() {
  JackLog("JackThreadedDriver::Stop\n");
  // Lets the current Process end, so that the driver isn't stopped in the middle of it. On failure
  // the driver stays started, as the thread may still be using it.
  if (const int result = fThread->Stop(); result < 0) {
    jack_error("Cannot stop thread");
    return result;
  }
  if (const int result = fDriver->Stop(); result < 0) {
    jack_error("Cannot stop driver");
    return result;
  }
  return 0;
}

bool JackThreadedDriver::Execute() { return fDriver->Process() == 0; }
