#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "client/globals.h"
#include "client/shared_record.h"
#include "common/client.h"

/// A client of a server in another process.
class JackLibClient : public JackClient {
 public:
  JackLibClient();

  /// A name of more than 64 characters is cut.
  int Open(const char* name) override;
  int Close() override;
  int ClientNotifyImp(int refnum, const char* name, int notify, int sync, int value) override;

  JackGraphManager* GetGraphManager() const override { return fGlobals->GetGraphManager(); }
  JackEngineControl* GetEngineControl() const override { return fGlobals->GetEngineControl(); }
  JackClientControl* GetClientControl() const override { return fClientControl.Get(); }

 private:
  int OpenAux(const char* name);
  void SetupDriverSync(bool freewheel) override;
  int ConnectSynchros(const char* name);
  void LeaveGlobals();

  JackShmReadWritePtr1<JackClientControl> fClientControl;
  std::shared_ptr<JackLibGlobals> fGlobals;
  std::atomic<bool> fJoined = false;

  // The process's wake-up objects, but in this client's own place the one on which it waits.
  JackSynchro* fTable[CLIENT_NUM];
  const std::unique_ptr<JackSynchro> fSynchro;

  std::mutex fOthersLock;  // guards what follows
  bool fKnowsServer = false;
  /// The other clients by refnum, as far as the server has told of them before it was known which
  /// run of it this client is open on.
  std::map<int, std::string> fOthers;
};
