#pragma once

#include <atomic>
#include <deque>
#include <memory>
#include <mutex>

#include "common/channels.h"
#include "common/messages.h"
#include "common/sockets.h"
#include "common/thread.h"

/// Lets one program at a time open a client of a name. Others that did it at the same moment would
/// take the file of its notification socket.
class ClientNameLock {
 public:
  ~ClientNameLock() { Release(); }
  /// False while somebody else has it.
  bool Take(const char* name);
  void Release();

 private:
  int fFile = -1;
};

/// A client's connection to a server in another process: one socket for the client's requests, from
/// any thread, and one on which a thread of its own hears the server's notifications.
class JackSocketClientChannel : public JackClientChannelInterface, public JackRunnableInterface {
 public:
  JackSocketClientChannel();
  ~JackSocketClientChannel() override;

  int Open(const char* name, JackClient* client) override;
  /// After Stop.
  void Close() override;
  int Start() override;
  /// Waits until the notification thread has ended, unless that thread is the caller; then a later
  /// call must follow.
  void Stop() override;

  using JackClientChannelInterface::ClientOpen;
  void ClientOpen(const char* name, int* shared_engine, int* shared_client, int* shared_graph,
                  int* result) override;
  /// From here on the server may hang up at any time.
  void ClientClose(int refnum, int* result) override;
  void ClientActivate(int refnum, int* result) override;
  void ClientDeactivate(int refnum, int* result) override;

  void PortRegister(int refnum, const char* name, unsigned flags, unsigned buffer_size,
                    jack_port_id_t* port, int* result) override;
  void PortUnRegister(int refnum, jack_port_id_t port, int* result) override;
  void PortConnect(int refnum, const char* src, const char* dst, int* result) override;
  void PortDisconnect(int refnum, const char* src, const char* dst, int* result) override;
  void PortConnect(int refnum, jack_port_id_t src, jack_port_id_t dst, int* result) override;
  void PortDisconnect(int refnum, jack_port_id_t src, jack_port_id_t dst, int* result) override;

  void SetBufferSize(jack_nframes_t frames, int* result) override;
  void SetFreewheel(int onoff, int* result) override;
  void ReleaseTimebase(int refnum, int* result) override;
  void SetTimebaseCallback(int refnum, int conditional, int* result) override;

 private:
  // The notification thread.
  bool Execute() override;
  void WakeUp() override;
  bool Accept();
  bool HangUp(const char* message);
  int Notify(const JackClientNotification& notice);
  /// Answers if the server waits for it, once.
  bool Answer(JackClientNotification& notice, int result);
  /// For a callback that waits: answers the server until there is something to read from `fd`, for
  /// at most that time. The notices' own callbacks run when this one has returned.
  void AnswerUntil(int fd, int milliseconds);
  bool AnswerNext();

  /// Sends a request and reads its answer.
  void ServerSyncCall(JackRequest&& request, JackResult* result, int* outcome);
  void ServerSyncCall(JackRequest&& request, int* outcome);

  std::mutex fRequestLock;  // held around each request and its answer
  JackClientSocket fRequestSocket;

  ClientNameLock fNameLock;  // until the server has connected
  std::mutex fSocketLock;    // held where the notification thread changes its sockets
  JackServerSocket fNotificationListenSocket;
  std::unique_ptr<JackClientSocket> fNotificationSocket;
  std::unique_ptr<JackThread> fThread;
  std::atomic<bool> fEnding = false;  // the end of the connection is no failure
  JackClient* fClient = nullptr;
  JackClientNotification fNotice;                 // the one that the application hears now
  std::deque<JackClientNotification> fPostponed;  // answered, but not heard yet
};
