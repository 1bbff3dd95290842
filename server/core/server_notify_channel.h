#pragma once

#include "common/channels.h"
#include "common/sockets.h"

/// The engine's connection to its own server's request socket.
class JackSocketServerNotifyChannel : public JackServerNotifyChannelInterface {
 public:
  int Open() override;
  void Close() override;
  void ClientNotify(int refnum, int notify, int value) override;

 private:
  JackClientSocket fRequestSocket;
};
