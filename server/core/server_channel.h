#pragma once

#include <poll.h>

#include <atomic>
#include <memory>
#include <vector>

#include "common/channels.h"
#include "common/sockets.h"

class RequestConnection;

/// The server's request socket and the one thread that carries out all requests of clients in other
/// processes, one after another. What comes in is checked here: whatever a client sends, it can
/// only fail itself. No client makes the thread wait for the rest of a request or for room for an
/// answer.
class JackSocketServerChannel : public JackServerChannelInterface, public JackRunnableInterface {
 public:
  JackSocketServerChannel();
  ~JackSocketServerChannel() override;

  int Open(JackServer* server) override;
  /// Waits for the request in progress.
  void Close() override;

 private:
  bool Execute() override;
  void WakeUp() override;

  void BuildPoolTable();
  void CreateClient();
  /// Answers whether the connection goes on.
  bool HandleEvents(RequestConnection& connection, int events);
  void KillClient(const RequestConnection& connection);

  JackServerSocket fRequestListenSocket;
  std::unique_ptr<JackThread> fThread;
  JackServer* fServer = nullptr;
  std::vector<std::unique_ptr<RequestConnection>> fSocketTable;  // the oldest first
  std::vector<pollfd> fPollTable;  // the listening socket, then those of fSocketTable, if any
  bool fRebuild = true;            // fPollTable is out of date
  std::atomic<bool> fClosing = false;
};
