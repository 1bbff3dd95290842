/*
 * Carries a client's requests to the server over one socket and takes the server's notices from
 * another, which the client binds and the server connects to. Open must come first, then Start,
 * whose thread accepts that connection and afterwards passes on one notice for each call of
 * Execute. Requests from any thread go through ServerSyncCall, which holds fRequestLock until the
 * answer is read. A callback that makes a request goes on answering notices while it waits, and
 * those that may need a callback are kept in fPostponed until it returns. fEnding tells a wanted
 * end from a lost server.
 */
#include "client/socket_client_channel.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <string>
#include <utility>

#include "common/client.h"
#include "common/files.h"
#include "common/log.h"
#include "common/shm.h"

namespace {

// The channel whose notice this thread passes on to the application.
thread_local JackSocketClientChannel* notice_channel = nullptr;

}  // namespace

bool ClientNameLock::Take(const char* name) {
  // Any byte behind the registry's end can be locked, and is free again when its holder dies.
  fFile = open((std::string(SERVER_DIR) + kRegistryName).c_str(), O_RDWR | O_CLOEXEC);
  // Cut to 32 bits, so the byte lies between 2^32 and 2^33 - 1: number 5 locks byte 4294967301.
  // Two names with the same number exclude each other, too.
  const uint32_t number = std::hash<std::string>()(name);
  flock byte = {.l_type = F_WRLCK,
                .l_whence = SEEK_SET,
                .l_start = (off_t{1} << 32) + number,
                .l_len = 1,
                .l_pid = 0};
  // The lock belongs to the open file, not to the process, so threads of one program exclude each
  // other as well. It doesn't wait. Without a registry file there is no lock, and the name counts
  // as taken by the caller.
  return fFile < 0 || fcntl(fFile, F_OFD_SETLK, &byte) == 0;
}

void ClientNameLock::Release() {
  if (fFile >= 0) {
    // Not by closing alone: a child that was forked meanwhile has the file open, too.
    flock all = {.l_type = F_UNLCK, .l_whence = SEEK_SET, .l_start = 0, .l_len = 0, .l_pid = 0};
    // A length of 0 reaches past any end of the file, so the number of the byte need not be kept.
    fcntl(fFile, F_OFD_SETLK, &all);
    close(fFile);
    fFile = -1;
  }
}

JackSocketClientChannel::JackSocketClientChannel()
    : fThread(JackGlobals::fInstance->MakeThread(this)) {}

JackSocketClientChannel::~JackSocketClientChannel() = default;

int JackSocketClientChannel::Open(const char* name, JackClient* client) {
  JackLog("JackSocketClientChannel::Open name = %s\n", name);
  if (fRequestSocket.Connect(SERVER_DIR, 0) < 0) {
    jack_error("Cannot connect to server socket");
    return -1;
  }
  if (!fNameLock.Take(name)) {
    jack_error("Another client called %s is opening at the same time", name);
    fRequestSocket.Close();
    return JackClientOpenResult::kNameTaken;
  }
  // Only with the name's lock, which stays held after success until ClientOpen has its answer.
  if (fNotificationListenSocket.Bind(SERVER_DIR, name, 0) < 0) {
    jack_error("Cannot bind socket");
    fRequestSocket.Close();
    return -1;
  }
  fClient = client;
  return 0;
}

void JackSocketClientChannel::Close() {
  fRequestSocket.Shutdown();  // Another thread's request fails and gives the lock back.
  // Waits until that request has left the socket, so that its descriptor isn't closed under a
  // read.
  const std::lock_guard lock(fRequestLock);
  fRequestSocket.Close();
  fNotificationListenSocket.Close();
  if (fNotificationSocket) {
    fNotificationSocket->Close();
  }
}

int JackSocketClientChannel::Start() {
  JackLog("JackSocketClientChannel::Start\n");
  if (fThread->Start() < 0) {
    jack_error("Cannot start Jack client listener");
    return -1;
  }
  return 0;
}

void JackSocketClientChannel::Stop() {
  JackLog("JackSocketClientChannel::Stop\n");
  // Before the thread is ended, because it looks at this when its wait breaks off.
  fEnding = true;
  fThread->Kill();
}

// The notification thread.

void JackSocketClientChannel::WakeUp() {
  // Keeps Accept and HangUp from replacing or closing a socket between the test and the shutdown.
  // Shutdown ends a wait but leaves the descriptor valid for the thread that still uses it.
  const std::lock_guard lock(fSocketLock);
  fNotificationListenSocket.Shutdown();
  if (fNotificationSocket) {
    fNotificationSocket->Shutdown();
  }
}

bool JackSocketClientChannel::Accept() {
  // Waits without fSocketLock; otherwise WakeUp could not get it to end the wait.
  pollfd listening = {.fd = fNotificationListenSocket.GetFd(), .events = POLLIN, .revents = 0};
  while (poll(&listening, 1, -1) < 0 && errno == EINTR) {
  }
  // A listening socket that was shut down ends the poll as well, with no connection to accept.
  if (fEnding) {
    return false;
  }
  std::unique_ptr<JackClientSocket> socket = fNotificationListenSocket.Accept();
  const std::lock_guard lock(fSocketLock);
  fNotificationListenSocket.Close();
  fNotificationSocket = std::move(socket);
  if (!fNotificationSocket) {
    jack_error("JackSocketClientChannel: cannot establish notication socket");
    return false;
  }
  return true;
}

bool JackSocketClientChannel::Execute() {
  if (!fNotificationSocket) {
    return Accept();
  }
  // What was answered during a callback came earlier than what the socket holds now, so the
  // application hears the notices in their order.
  if (!fPostponed.empty()) {
    fNotice = fPostponed.front();
    fPostponed.pop_front();
  } else {
    char first;
    // Waits for a notice but leaves its first byte for Read. A signal means another round; an end
    // or error is silent if it was expected, and otherwise Read fails on it and HangUp reports it.
    const ssize_t waiting = recv(fNotificationSocket->GetFd(), &first, 1, MSG_PEEK);
    if (waiting < 0 && errno == EINTR) {
      return true;
    }
    if (waiting <= 0 && fEnding) {
      return false;
    }
    if (fNotice.Read(fNotificationSocket.get()) < 0) {
      return HangUp("JackSocketClientChannel read fail");
    }
  }
  // Set just while the callback runs, so that a request made in it finds this channel and keeps
  // the server answered.
  notice_channel = this;
  const int result = Notify(fNotice);
  notice_channel = nullptr;
  if (fNotificationSocket->GetFd() < 0) {  // Its own callback has closed the client.
    return false;
  }
  return Answer(fNotice, result) || HangUp("JackSocketClientChannel write fail");
}

int JackSocketClientChannel::Notify(const JackClientNotification& notice) {
  return fClient->ClientNotify(notice.fRefNum, notice.fName, notice.fNotify, notice.fSync,
                               notice.fValue);
}

bool JackSocketClientChannel::Answer(JackClientNotification& notice, int result) {
  JackResult answer;
  answer.fResult = result;
  // The exchange makes a second answer to the same notice do nothing and succeed. If a callback
  // made a request, AnswerUntil has already answered 0, and the callback's own result is not sent.
  return !std::exchange(notice.fSync, 0) || answer.Write(fNotificationSocket.get()) == 0;
}

void JackSocketClientChannel::AnswerUntil(int fd, int milliseconds) {
  // The server may be waiting for this very notice, and would not come to the request before.
  Answer(fNotice, 0);
  pollfd events[] = {{.fd = fd, .events = POLLIN, .revents = 0},
                     {.fd = fNotificationSocket->GetFd(), .events = POLLIN, .revents = 0}};
  int ready;
  // A descriptor of -1 is passed over by poll, so AnswerUntil(-1, 1) ends after one millisecond
  // without a notice. The time starts anew after each notice or signal.
  while ((ready = poll(events, 2, milliseconds)) != 0 && events[0].revents == 0) {
    if (ready > 0 && !AnswerNext()) {
      // A lost connection stays readable and would keep this loop spinning; the answer on `fd` is
      // still waited for.
      events[1].fd = -1;
    }
  }
}

bool JackSocketClientChannel::AnswerNext() {
  JackClientNotification notice;
  if (notice.Read(fNotificationSocket.get()) < 0) {
    return false;
  }
  if (notice.fNotify == kAddClient || notice.fNotify == kRemoveClient) {
    return Answer(notice, Notify(notice));  // No callback belongs to these.
  }
  // Before the copy is queued: it clears fSync, so Execute won't answer the notice again after its
  // callback.
  const bool answered = Answer(notice, 0);
  fPostponed.push_back(notice);
  return answered;
}

bool JackSocketClientChannel::HangUp(const char* message) {
  {
    // Given back before ShutDown, since a std::mutex can't be taken twice by one thread.
    const std::lock_guard lock(fSocketLock);
    fNotificationSocket->Close();
  }
  if (!fEnding) {
    jack_error("%s", message);
    fClient->ShutDown();
  }
  return false;
}

// Requests.

void JackSocketClientChannel::ServerSyncCall(JackRequest&& request, JackResult* result,
                                             int* outcome) {
  *outcome = -1;
  // Not locked at once, because a thread in a callback may only try.
  std::unique_lock lock(fRequestLock, std::defer_lock);
  if (notice_channel) {
    // The server may want answers from this thread before it comes to this request, or to that of
    // the thread that holds the lock.
    while (!lock.try_lock()) {
      notice_channel->AnswerUntil(-1, 1);
    }
  } else {
    lock.lock();
  }
  if (request.Write(&fRequestSocket) < 0) {
    jack_error("Could not write request type = %ld", static_cast<long>(request.fType));
    return;
  }
  if (notice_channel) {
    // Returns when the request's answer, or the end of its connection, can be read.
    notice_channel->AnswerUntil(fRequestSocket.GetFd(), -1);
  }
  if (result->Read(&fRequestSocket) < 0) {
    jack_error("Could not read result type = %ld", static_cast<long>(request.fType));
    return;
  }
  *outcome = result->fResult;
}

void JackSocketClientChannel::ServerSyncCall(JackRequest&& request, int* outcome) {
  JackResult result;
  ServerSyncCall(std::move(request), &result, outcome);
}

void JackSocketClientChannel::ClientOpen(const char* name, int* shared_engine, int* shared_client,
                                         int* shared_graph, int* result) {
  JackClientOpenResult opened;
  ServerSyncCall(JackClientOpenRequest(name), &opened, result);
  *shared_engine = opened.fSharedEngine;
  *shared_client = opened.fSharedClient;
  *shared_graph = opened.fSharedGraph;
  // After a failed request as well, so that others can try the name.
  fNameLock.Release();
}

void JackSocketClientChannel::ClientClose(int refnum, int* result) {
  // Before the request, because the server may hang up before its answer has been read here.
  fEnding = true;
  // Reads the answer, so that the name is free again when this returns.
  ServerSyncCall(JackClientCloseRequest(refnum), result);
}

void JackSocketClientChannel::ClientActivate(int refnum, int* result) {
  ServerSyncCall(JackActivateRequest(refnum), result);
}

void JackSocketClientChannel::ClientDeactivate(int refnum, int* result) {
  ServerSyncCall(JackDeactivateRequest(refnum), result);
}

void JackSocketClientChannel::PortRegister(int refnum, const char* name, unsigned flags,
                                           unsigned buffer_size, jack_port_id_t* port,
                                           int* result) {
  // The port is copied from it after a failure, too, so callers have to look at the result first.
  JackPortRegisterResult registered;
  ServerSyncCall(JackPortRegisterRequest(refnum, name, "audio", flags, buffer_size), &registered,
                 result);
  *port = registered.fPortIndex;
}

void JackSocketClientChannel::PortUnRegister(int refnum, jack_port_id_t port, int* result) {
  ServerSyncCall(JackPortUnRegisterRequest(refnum, port), result);
}

void JackSocketClientChannel::PortConnect(int refnum, const char* src, const char* dst,
                                          int* result) {
  ServerSyncCall(JackPortConnectNameRequest(refnum, src, dst), result);
}

void JackSocketClientChannel::PortDisconnect(int refnum, const char* src, const char* dst,
                                             int* result) {
  ServerSyncCall(JackPortDisconnectNameRequest(refnum, src, dst), result);
}

void JackSocketClientChannel::PortConnect(int refnum, jack_port_id_t src, jack_port_id_t dst,
                                          int* result) {
  ServerSyncCall(JackPortConnectRequest(refnum, src, dst), result);
}

void JackSocketClientChannel::PortDisconnect(int refnum, jack_port_id_t src, jack_port_id_t dst,
                                             int* result) {
  ServerSyncCall(JackPortDisconnectRequest(refnum, src, dst), result);
}

void JackSocketClientChannel::SetBufferSize(jack_nframes_t frames, int* result) {
  ServerSyncCall(JackSetBufferSizeRequest(frames), result);
}

void JackSocketClientChannel::SetFreewheel(int onoff, int* result) {
  ServerSyncCall(JackSetFreeWheelRequest(onoff), result);
}

void JackSocketClientChannel::ReleaseTimebase(int refnum, int* result) {
  ServerSyncCall(JackReleaseTimebaseRequest(refnum), result);
}

void JackSocketClientChannel::SetTimebaseCallback(int refnum, int conditional, int* result) {
  ServerSyncCall(JackSetTimebaseCallbackRequest(refnum, conditional), result);
}
