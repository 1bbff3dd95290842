#pragma once

#include <jack/types.h>

#include <memory>
#include <vector>

#include "common/channels.h"
#include "common/constants.h"
#include "common/control.h"
#include "common/graph_manager.h"
#include "common/synchro.h"
#include "core/driver.h"
#include "core/driver_loader.h"
#include "core/engine.h"

/// A running audio server: the shared records, the engine, the drivers and the request channel.
/// Open, Close, Start and Stop belong to the thread that owns the server; the others may come from
/// any thread but the driver's.
class JackServer {
 public:
  /// `timeout` is in milliseconds; 0 lets the driver derive it from the period. Throws
  /// std::bad_alloc when the shared records cannot be made.
  JackServer(bool sync, int timeout, bool rt, int priority, int loopback, bool verbose,
             bool memoryLock);
  ~JackServer();
  JackServer(const JackServer&) = delete;
  JackServer& operator=(const JackServer&) = delete;

  /// Loads the driver and opens everything; undoes all of it on failure.
  int Open(const jack_driver_desc_t* driverDesc, const JSList* driverParams);
  int Close();
  int Start();
  int Stop();

  int SetBufferSize(jack_nframes_t frames);
  /// For the client `refnum`: freewheel mode ends with it, if nobody ends it before.
  int SetFreewheel(bool onoff, int refnum);

  /// Acts on what the driver's thread posted and on clients whose socket is gone.
  void Notify(int refnum, int notify, int value);

  JackEngine* GetEngine() { return fEngine.get(); }
  JackEngineControl* GetEngineControl() { return fEngineControl.get(); }
  JackGraphManager* GetGraphManager() { return fGraphManager.get(); }
  JackSynchro** GetSynchroTable() { return fSynchroTable; }

  void PrintState() const;

  /// The server of this process; null when none is open.
  static JackServer* fInstance;

 private:
  static constexpr int NO_CLIENT = -1;

  int OpenAll(const jack_driver_desc_t* driverDesc, const JSList* driverParams);
  int OpenDrivers(const jack_driver_desc_t* driverDesc, const JSList* driverParams);
  void LockMemory();
  JackDriverClientInterface* GetMaster() const;
  int StartMaster();
  int StopMaster();
  void ReconnectAudioDriver();
  void ClientLeft(int refnum);

  // Destroyed from the last to the first: the driver's code lives in the driver file.
  std::unique_ptr<jack_driver_info_t, DriverFileCloser> fDriverInfo;
  std::unique_ptr<JackGraphManager> fGraphManager;
  std::unique_ptr<JackEngineControl> fEngineControl;
  std::unique_ptr<JackSynchro> fSynchros[CLIENT_NUM];
  JackSynchro* fSynchroTable[CLIENT_NUM];
  std::unique_ptr<JackEngine> fEngine;
  std::unique_ptr<JackDriverClientInterface> fFreewheelDriver, fLoopbackDriver, fAudioDriver;
  std::unique_ptr<JackServerChannelInterface> fChannel;
  std::vector<JackGraphManager::Connection> fAudioConnections;  // while freewheel is on
  const bool fSync, fRealTime;                                  // outside freewheel mode
  const int fLoopback;                                          // channels
  int fFreewheelClient = NO_CLIENT;                             // who turned it on
  bool fRunning = false;
  bool fEnding = false;  // stopped for good, unless it is started again
  // From Open to Start clients wait: the drivers need the first refnums, and a client needs a
  // cycle.
  std::unique_lock<std::recursive_mutex> fStarting;
};
