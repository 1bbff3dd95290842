#pragma once

#include <memory>

#include "common/sockets.h"

class JackServer;

/// One accepted connection to the request socket: gathers a request until it is complete, checks
/// it, has the server carry it out and answers.
class RequestConnection : private JackChannelTransaction {
 public:
  enum Outcome {
    Open,    // the connection goes on
    Closed,  // the client has closed itself in the engine
    Broken,  // the peer has gone, or doesn't take its answers
  };

  RequestConnection(JackServer* server, std::unique_ptr<JackClientSocket> socket);

  /// Reads what is there, without waiting, and carries out at most one request. Of a peer that
  /// `hung_up` only its close request counts.
  Outcome HandleRequest(bool hung_up);

  int GetFd() const { return fSocket->GetFd(); }
  /// -1 until the client is open.
  int GetRefNum() const { return fRefNum; }
  /// Whether this is the engine's own connection, the only one that may send notices.
  bool IsEngine() const;
  /// Whether its process has ended. A child that the process had may hold the connection open.
  bool IsOrphan() const;

 private:
  enum Progress { Complete, Partial, Lost };

  /// Until `size` bytes of the request are there.
  Progress Receive(int size);
  template <typename Request>
  bool ReadOwn(Request& request);

  // These answer whether the result could be written.
  bool Dispatch(int type);
  template <typename Request, typename Action>
  bool Answer(const char* name, Action action);
  bool RegisterPort();
  bool OpenClient();
  bool CloseClient();
  void Notify();

  // The transaction that messages read from and write to: the gathered request, and the socket.
  int Read(void* data, int len) override;
  int Write(const void* data, int len) override;

  JackServer* const fServer;
  const std::unique_ptr<JackClientSocket> fSocket;
  const int fProcess;  // of the peer; 0: not known
  int fRefNum = -1;
  bool fClosed = false;
  char fRequest[1024];
  int fReceived = 0;  // bytes of fRequest that have come
  int fRead = 0;      // bytes of fRequest that were taken
};
