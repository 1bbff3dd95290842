#pragma once

#include <sys/types.h>

#include <bitset>
#include <memory>
#include <mutex>

#include "client/shared_record.h"
#include "common/constants.h"
#include "common/control.h"
#include "common/graph_manager.h"
#include "common/synchro.h"

/// What all clients of this process share that are open on the same run of the server: its records
/// and the objects by which they wake each other and other processes' clients.
class JackLibGlobals {
 public:
  ~JackLibGlobals();

  /// What belongs to the run whose records have these registry indexes, for one more client that
  /// hears the server's notifications; made by the first one. Clients of an earlier run keep
  /// theirs. Null on failure.
  static std::shared_ptr<JackLibGlobals> Join(int shared_engine, int shared_graph);
  /// The client won't hear of new and closed clients any more. When none of this process does, the
  /// wake-up objects grow old and no new client gets them.
  void Leave();
  /// That of the newest run, or null.
  static JackLibGlobals* Current();

  /// Opens and gives up the wake-up object of another client of the server.
  bool Connect(int refnum, const char* name);
  void Disconnect(int refnum);

  JackGraphManager* GetGraphManager() const { return fGraphManager.Get(); }
  JackEngineControl* GetEngineControl() const { return fEngineControl.Get(); }
  JackSynchro** GetSynchroTable() { return fSynchroTable; }

 private:
  JackLibGlobals();
  int Map(int shared_engine, int shared_graph);

  JackShmReadWritePtr<JackGraphManager> fGraphManager;
  JackShmReadWritePtr<JackEngineControl> fEngineControl;
  std::unique_ptr<JackSynchro> fSynchros[CLIENT_NUM];
  JackSynchro* fSynchroTable[CLIENT_NUM];
  std::mutex fConnectLock;             // guards the wake-up objects' connections
  std::bitset<CLIENT_NUM> fAbandoned;  // their clients are gone
  ino_t fGraphFile = 0;                // tells a later run, whose registry indexes are the same
  int fMembers = 0;
};
