/*
 * Joins the engine, the drivers, the shared records and the request channel into one server, and
 * makes the changes for which the drivers have to stand still. Such a change takes the engine's
 * lock, calls StopMaster, alters settings and drivers and calls StartMaster; GetMaster picks the
 * driver by the freewheel setting. Open keeps the lock until Start, so that requests wait for a
 * running server. fRunning tells whether there is something to stop, and fEnding keeps a late
 * request from starting the driver again.
 */
#include "core/server.h"

#include "common/log.h"
#include "common/time.h"
#include "core/factory.h"
#include "core/freewheel_driver.h"
#include "core/loopback_driver.h"

JackServer* JackServer::fInstance = nullptr;

JackServer::JackServer(bool sync, int timeout, bool rt, int priority, int loopback, bool verbose,
                       bool memoryLock)
    : fSync(sync), fRealTime(rt), fLoopback(loopback) {
  jack_verbose = verbose;
  JackLog("JackGlobals InitServer\n");
  // The synchros and the channel below come from this factory, so it has to exist first.
  if (!JackGlobals::fInstance) {
    JackGlobals::fInstance = std::make_unique<JackFactoryLinuxServer>();
  }
  for (int i = 0; i < CLIENT_NUM; i++) {
    fSynchros[i] = JackGlobals::fInstance->MakeSynchro();
    fSynchroTable[i] = fSynchros[i].get();
  }
  fGraphManager.reset(new JackGraphManager);
  fEngineControl.reset(
      new JackEngineControl(JackEngineSettings(sync, timeout, rt, priority, verbose, memoryLock)));
  // The engine works with the graph, the table and the control record through plain pointers; they
  // are made before it and have to outlive it. Through the callback it tells when a client has
  // left.
  fEngine = std::make_unique<JackEngine>(fGraphManager.get(), fSynchroTable, fEngineControl.get(),
                                         [this](int refnum) { ClientLeft(refnum); });
  fFreewheelDriver = std::make_unique<JackThreadedDriver>(
      std::make_unique<JackFreewheelDriver>(fEngine.get(), fSynchroTable));
  fLoopbackDriver = std::make_unique<JackLoopbackDriver>(fEngine.get(), fSynchroTable);
  fChannel = JackGlobals::fInstance->MakeServerChannel();
  // Set last, so that nobody finds a half-built server here.
  fInstance = this;
}

JackServer::~JackServer() {
  JackLog("JackGlobals Destroy\n");
  fInstance = nullptr;
  // The members are destroyed after this body, when the factory is gone already; their destructors
  // must not use it.
  JackGlobals::fInstance.reset();
}

int JackServer::Open(const jack_driver_desc_t* driverDesc, const JSList* driverParams) {
  // Taken before the channel listens, so that no client's request gets ahead of the drivers. It
  // stays locked when Open succeeds, and Start releases it.
  fStarting = std::unique_lock(fEngine->GetLock());
  if (OpenAll(driverDesc, driverParams) < 0) {
    // Close stops the request thread, which may be waiting for this very lock.
    fStarting.unlock();
    Close();
    return -1;
  }
  if (fEngine->GetSettings().fMemoryLock) {
    LockMemory();
  }
  return 0;
}

int JackServer::OpenAll(const jack_driver_desc_t* driverDesc, const JSList* driverParams) {
  // The socket must listen before the engine connects to it.
  if (fChannel->Open(this) < 0) {
    jack_error("Server channel open error");
    return -1;
  }
  if (fEngine->Open() < 0) {
    jack_error("Cannot open engine");
    return -1;
  }
  return OpenDrivers(driverDesc, driverParams);
}

int JackServer::OpenDrivers(const jack_driver_desc_t* driverDesc, const JSList* driverParams) {
  fDriverInfo.reset(jack_load_driver(driverDesc));
  if (!fDriverInfo) {
    return -1;
  }
  fAudioDriver.reset(fDriverInfo->initialize(fEngine.get(), fSynchroTable, driverParams));
  if (!fAudioDriver) {
    jack_error("Cannot initialize driver");
    return -1;
  }
  const JackEngineSettings& settings = fEngine->GetSettings();
  // The loopback driver is opened even with 0 channels, and only attaching it and adding it as a
  // slave depend on fLoopback. SetBufferSize and Close can therefore call it without asking.
  if (fFreewheelDriver->Open() < 0 ||
      fLoopbackDriver->Open(settings.fBufferSize, settings.fSampleRate, true, true, fLoopback,
                            fLoopback, false, "loopback", "loopback", 0, 0) < 0) {
    jack_error("Cannot open driver");
    return -1;
  }
  if (fAudioDriver->Attach() < 0) {
    jack_error("Cannot attach audio driver");
    return -1;
  }
  if (fLoopback > 0 && fLoopbackDriver->Attach() < 0) {
    jack_error("Cannot attach loopback driver");
    return -1;
  }
  fFreewheelDriver->SetMaster(false);
  fAudioDriver->SetMaster(true);
  // Either driver can be the master, so loopback is a slave of both and goes on in freewheel mode.
  // It is added before the freewheel driver because it must copy its buffers before that one waits
  // for the clients.
  if (fLoopback > 0) {
    fAudioDriver->AddSlave(fLoopbackDriver.get());
    fFreewheelDriver->AddSlave(fLoopbackDriver.get());
  }
  fAudioDriver->AddSlave(fFreewheelDriver.get());
  return 0;
}

void JackServer::LockMemory() {
  // The factory may have no locker; then nothing is locked and the server opens all the same.
  if (const auto locker = JackGlobals::fInstance->MakeMemoryLocker()) {
    locker->LockMemory(fEngineControl.get(), sizeof(JackEngineControl));
    locker->LockJackMemory();
  }
}

// The channel goes first, so that no request reaches drivers or engine while they close. This also
// cleans up after an Open that failed half-way, when fAudioDriver may be null and the others may
// never have been opened.
int JackServer::Close() {
  JackLog("JackServer::Close\n");
  fChannel->Close();
  if (fAudioDriver) {
    fAudioDriver->Detach();
    fLoopbackDriver->Detach();
    fAudioDriver->Close();
  }
  fFreewheelDriver->Close();
  fLoopbackDriver->Close();
  fEngine->Close();
  return 0;
}

// Follows the current settings, so a change of mode must stop the master before SetSettings and
// start it after: the first call then gets the old driver and the second the new one.
JackDriverClientInterface* JackServer::GetMaster() const {
  return fEngine->GetSettings().fFreewheel ? fFreewheelDriver.get() : fAudioDriver.get();
}

int JackServer::StartMaster() {
  if (fEnding) {  // a client has changed something while the server ends
    return -1;
  }
  fEngineControl->fFrameTimer.InitFrameTime();
  const int result = GetMaster()->Start();
  // After a failed start the next StopMaster has nothing to do, and a later change of size or mode
  // tries to start again.
  fRunning = result >= 0;
  fEngine->SetRunning(fRunning);
  return result;
}

int JackServer::StopMaster() {
  // Lets a change go ahead while the server stands still.
  if (!fRunning) {
    return 0;
  }
  const int result = GetMaster()->Stop();
  // If stopping fails the driver counts as running, and the callers give up their change.
  fRunning = result < 0;
  if (!fRunning) {
    fEngineControl->fFrameTimer.Pause(GetMicroSeconds(), fEngine->GetSettings().fBufferSize);
  }
  fEngine->SetRunning(fRunning);
  return result;
}

int JackServer::Start() {
  JackLog("JackServer::Start\n");
  std::unique_lock lock(fEngine->GetLock());
  fEnding = false;
  const int result = StartMaster();
  // Held only at the first Start after Open. The mutex is recursive, so this thread could lock it
  // again above, and it stays locked until the function returns.
  if (fStarting.owns_lock()) {
    fStarting.unlock();
  }
  return result;
}

int JackServer::Stop() {
  JackLog("JackServer::Stop\n");
  std::lock_guard lock(fEngine->GetLock());
  // Set under the lock: a request that gets the lock after this finds it in StartMaster and can't
  // bring the driver back.
  fEnding = true;
  return StopMaster();
}

int JackServer::SetBufferSize(jack_nframes_t frames) {
  JackLog("JackServer::SetBufferSize nframes = %u\n", frames);
  if (frames == 0 || frames > BUFFER_SIZE_MAX) {
    return -1;
  }
  std::lock_guard lock(fEngine->GetLock());
  const jack_nframes_t current = fEngine->GetSettings().fBufferSize;
  if (StopMaster() < 0) {
    jack_error("Cannot stop audio driver");
    return -1;
  }
  const int result = fAudioDriver->SetBufferSize(frames);
  if (result < 0) {
    // The driver starts again below with the old size. If it runs with 256 frames and refuses 512,
    // the freewheel driver is set to 256 and the caller gets the refusal, whatever the start
    // returns.
    jack_error("Cannot SetBufferSize for audio driver, restore current value %u", current);
    fFreewheelDriver->SetBufferSize(current);
  } else {
    // The loopback driver ignores the number and only updates its latencies, so it has to come
    // after the audio driver. The clients are told while no cycle runs.
    fFreewheelDriver->SetBufferSize(frames);
    fLoopbackDriver->SetBufferSize(frames);
    fEngine->NotifyBufferSize(frames);
  }
  const int started = StartMaster();
  return result < 0 ? result : started;
}

int JackServer::SetFreewheel(bool onoff, int refnum) {
  JackLog("JackServer::SetFreewheel state = %d\n", onoff);
  std::lock_guard lock(fEngine->GetLock());
  // A copy: the engine goes on with the old settings until SetSettings, and StopMaster needs them
  // to find the driver that runs.
  JackEngineSettings settings = fEngine->GetSettings();
  if (onoff == settings.fFreewheel) {
    return -1;
  }
  if (const int result = StopMaster(); result < 0) {
    return result;
  }
  fFreewheelClient = onoff ? refnum : NO_CLIENT;
  if (onoff) {
    // Kept by name, and taken before the ports are disconnected: a client may leave or register
    // its ports anew before the mode ends.
    fAudioConnections = fGraphManager->GetConnectionsOf(AUDIO_DRIVER);
    fGraphManager->DisconnectAllPorts(AUDIO_DRIVER);
    fGraphManager->SilenceOutputs(AUDIO_DRIVER);  // for who connects to it meanwhile
  } else {
    ReconnectAudioDriver();
  }
  settings.fFreewheel = onoff;
  // An asynchronous real-time server becomes synchronous and not real-time while the mode is on;
  // fSync and fRealTime then bring its own values back.
  settings.fSyncMode = onoff || fSync;  // the freewheel driver always waits for the clients
  settings.fRealTime = !onoff && fRealTime;
  fEngine->SetSettings(settings);
  for (int i = 0; i < DRIVER_NUM; i++) {
    fSynchroTable[i]->SetFlush(!settings.fSyncMode);
  }
  fEngine->NotifyFreewheel(onoff);
  fFreewheelDriver->SetMaster(onoff);
  return StartMaster();
}

// Outside freewheel mode fFreewheelClient is NO_CLIENT, which no client has as its refnum.
// SetFreewheel may lock again even if the engine calls this with its lock held, because the mutex
// is recursive.
void JackServer::ClientLeft(int refnum) {
  if (refnum == fFreewheelClient && fRunning) {  // not while the drivers change or the server ends
    SetFreewheel(false, refnum);
  }
}

void JackServer::ReconnectAudioDriver() {
  for (const auto& [src_name, dst_name] : fAudioConnections) {
    const jack_port_id_t src = fGraphManager->GetPort(src_name.c_str());
    const jack_port_id_t dst = fGraphManager->GetPort(dst_name.c_str());
    // A port that has gone in the meantime is passed over, and the remaining connections are still
    // made.
    if (src != NO_PORT && dst != NO_PORT) {
      fEngine->PortConnect(AUDIO_DRIVER, src, dst);
    }
  }
  fAudioConnections.clear();
}

void JackServer::Notify(int refnum, int notify, int) {
  switch (notify) {
    case kXRunCallback:
      fEngine->NotifyXRun(refnum);
      break;
    case kGraphOrderCallback:
      fEngine->NotifyGraphReorder();
      break;
    case kZombifyClient:
      fEngine->ZombifyClient(refnum);
      break;
    // The channel calls this directly when a connection breaks, without a request.
    case kDeadClient:
      JackLog("JackServer: kDeadClient ref = %d\n", refnum);
      fEngine->ClientDied(refnum);
      break;
    default:
      break;
  }
}

void JackServer::PrintState() const {
  // There is no audio driver before Open or after one that failed early.
  if (fAudioDriver) {
    fAudioDriver->PrintState();
  }
  fEngine->PrintState();
}
