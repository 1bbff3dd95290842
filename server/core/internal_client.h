/*
 * Declares a client that owns its control record itself but borrows the graph manager and engine
 * control from the server.
 */
#pragma once

#include <memory>

#include "common/client.h"
#include "common/control.h"

class JackServer;

/// A client inside the server's process.
class JackInternalClient : public JackClient {
 public:
  JackInternalClient(JackServer* server, JackSynchro** table);
  ~JackInternalClient() override;

  int Open(const char* name) override;
  JackGraphManager* GetGraphManager() const override { return fGraphManager; }
  JackEngineControl* GetEngineControl() const override { return fEngineControl; }
  JackClientControl* GetClientControl() const override { return fClientControl.get(); }

 private:
  std::unique_ptr<JackClientControl> fClientControl;
  // Null until Open has succeeded in getting them from the engine, and never deleted here.
  JackGraphManager* fGraphManager = nullptr;
  JackEngineControl* fEngineControl = nullptr;
};
