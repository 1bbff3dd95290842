#pragma once

#include <memory>

#include "common/channels.h"
#include "common/client_interface.h"
#include "common/control.h"

/// The server's proxy of a client in another process.
class JackExternalClient : public JackClientInterface {
 public:
  JackExternalClient();

  /// Connects to the client's notification socket and makes its control record, whose registry
  /// index goes to `sharedClient`.
  int Open(const char* name, int refnum, int* sharedClient);
  int Close() override;
  int ClientNotify(int refnum, const char* name, int notify, int sync, int value) override;
  /// The process that the client lives in; 0 when it can't be told anything any more.
  int GetProcess() const { return fChannel->GetProcess(); }
  JackClientControl* GetClientControl() const override { return fClientControl.get(); }

 private:
  std::unique_ptr<JackNotifyChannelInterface> fChannel;
  std::unique_ptr<JackClientControl> fClientControl;
};
