#pragma once

#include <poll.h>

#include <atomic>
#include <map>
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
  void HandleEvents(int fd, int events);
  void KillClient(int fd);
  void RemoveClient(int fd);

  JackServerSocket fRequestListenSocket;
  std::unique_ptr<JackThread> fThread;
  JackServer* fServer = nullptr;
  std::vector<pollfd> fPollTable;  // the listening socket, then those of fSocketTable
  bool fRebuild = true;            // fPollTable is out of date
  std::map<int, std::unique_ptr<RequestConnection>> fSocketTable;  // by file descriptor
  std::atomic<bool> fClosing = false;
};
