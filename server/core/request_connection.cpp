/*
 * Turns the bytes that one client sends into calls on the engine or the server, and writes the
 * results back. HandleRequest gathers first the type and then as many bytes as BodySize gives for
 * it; the message classes then take their fields from that buffer through Read, while Write sends
 * results straight to the socket. Nothing here waits, so an incomplete request stays in fRequest
 * until the next call. The refnum that OpenClient stores is what later requests are checked
 * against.
 */
#include "core/request_connection.h"

#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "common/log.h"
#include "core/engine.h"
#include "core/server.h"

namespace {

constexpr int kTypeSize = sizeof(JackRequest::fType);

// The fold compares the type with the kType of each class in the list and keeps the body size of
// the one that matches; without a match the -1 stays.
template <typename... Request>
constexpr int BodySizeOf(int type) {
  int size = -1;
  ((type == Request::kType ? size = Request::BodySize() : 0), ...);
  return size;
}

/// Bytes that follow a request's type; -1: there is no such request.
int BodySize(int type) {
  // A request has to be in this list as well as in Dispatch: one that is missing here is dropped
  // as unknown before Dispatch sees it. The largest body must fit into fRequest together with the
  // type.
  return BodySizeOf<JackPortRegisterRequest, JackPortUnRegisterRequest, JackPortConnectRequest,
                    JackPortDisconnectRequest, JackPortConnectNameRequest,
                    JackPortDisconnectNameRequest, JackActivateRequest, JackDeactivateRequest,
                    JackReleaseTimebaseRequest, JackSetTimebaseCallbackRequest,
                    JackSetBufferSizeRequest, JackSetFreeWheelRequest, JackClientOpenRequest,
                    JackClientCloseRequest, JackClientNotificationRequest>(type);
}

// Port indexes come from another process, so they are checked before the engine gets them: 1 to
// PORT_NUM - 1 pass, 0 doesn't.
bool IsPort(jack_port_id_t port) { return port > 0 && port < PORT_NUM; }

}  // namespace

RequestConnection::RequestConnection(JackServer* server, std::unique_ptr<JackClientSocket> socket)
    : fServer(server), fSocket(std::move(socket)), fProcess(fSocket->GetPeer()) {}

// The engine runs in the server's process, so its connection has this process as its peer. An
// unknown peer is 0, which is no process's own id.
bool RequestConnection::IsEngine() const { return fProcess == getpid(); }

bool RequestConnection::IsOrphan() const { return !fSocket->PeerLives(); }

// Each call starts from the type again, whatever has come before. If 5 bytes of a 12-byte body are
// there, fReceived stays at kTypeSize + 5 and the result is Open; the next call finds the type in
// the buffer, decodes it once more and asks for the missing 7 bytes.
RequestConnection::Outcome RequestConnection::HandleRequest(bool hung_up) {
  Progress progress = Receive(kTypeSize);
  if (progress != Complete) {
    // After a hang-up the end of the data is expected and not worth a message.
    if (progress == Lost && !hung_up) {
      jack_error("HandleRequest: cannot read header");
    }
    return progress == Partial ? Open : Broken;
  }
  // Reading the header moves fRead past the type, so that the handlers in Dispatch go on with the
  // body.
  fRead = 0;
  JackRequest header;
  header.Read(this);
  const int size = BodySize(header.fType);
  // The length of an unknown request isn't known either, so only its type is dropped. It gets no
  // answer.
  if (size < 0) {
    JackLog("Unknown request %ld\n", static_cast<long>(header.fType));
    fReceived = 0;
    return Open;
  }
  // Broken makes the channel report the client as dead, which takes the place of whatever else it
  // still asked for.
  if (hung_up && header.fType != JackRequest::kClientClose) {
    return Broken;
  }
  progress = Receive(kTypeSize + size);
  if (progress != Complete) {
    return progress == Partial ? Open : Broken;
  }
  // Reset before the handlers run, which is possible because they count with fRead and the bytes
  // stay in the buffer. The next call then starts a new request.
  fReceived = 0;
  const bool answered = Dispatch(header.fType);
  // fClosed comes first: the engine knows already that this client has closed, and Broken would
  // have it reported as dead as well.
  return fClosed ? Closed : answered ? Open : Broken;
}

// The size counts from the start of the buffer, not from what has come, so a repeated call goes on
// where the last one stopped.
RequestConnection::Progress RequestConnection::Receive(int size) {
  while (fReceived < size) {
    // Asks for no more than the missing bytes. What belongs to the next request stays in the
    // socket, where poll reports it again.
    const ssize_t count =
        recv(fSocket->GetFd(), fRequest + fReceived, size - fReceived, MSG_DONTWAIT);
    if (count > 0) {
      fReceived += count;
    } else if (count == 0 || errno != EINTR) {
      // A count of 0 is the end of the connection, whatever errno holds from before. Only EAGAIN
      // means that more may come; an interrupted call is simply repeated.
      return count < 0 && errno == EAGAIN ? Partial : Lost;
    }
  }
  return Complete;
}

// Takes from the gathered request and not from the socket. The bound is kept by HandleRequest,
// which dispatches only when the whole body is there; a message must not read more than its
// BodySize.
int RequestConnection::Read(void* data, int len) {
  memcpy(data, fRequest + fRead, len);
  fRead += len;
  return 0;
}

int RequestConnection::Write(const void* data, int len) {
  // A result that fits only in part counts as a failure, since the rest isn't sent later.
  // MSG_NOSIGNAL turns a vanished peer into an error here instead of a SIGPIPE for the server.
  return send(fSocket->GetFd(), data, len, MSG_DONTWAIT | MSG_NOSIGNAL) == len ? 0 : -1;
}

/// Reads the request and answers whether this client may make it: only an open one, for itself.
template <typename Request>
bool RequestConnection::ReadOwn(Request& request) {
  if (request.Read(this) < 0 || fRefNum < 0) {
    return false;
  }
  // Only a request that carries a refnum could name another client. For the others it is enough
  // that this client is open.
  if constexpr (requires { request.fRefNum; }) {
    return request.fRefNum == fRefNum;
  }
  return true;
}

// A refused request is answered too, with the value that JackResult starts with, because the
// client waits for a result.
template <typename Request, typename Action>
bool RequestConnection::Answer(const char* name, Action action) {
  JackLog("JackRequest::%s\n", name);
  Request request;
  JackResult result;
  if (ReadOwn(request)) {
    result.fResult = action(request);
  }
  return result.Write(this) == 0;
}

bool RequestConnection::Dispatch(int type) {
  JackEngine* const engine = fServer->GetEngine();
  switch (type) {
    case JackRequest::kRegisterPort:
      return RegisterPort();
    case JackRequest::kUnRegisterPort:
      return Answer<JackPortUnRegisterRequest>("UnRegisterPort", [engine](const auto& request) {
        return IsPort(request.fPortIndex)
                   ? engine->PortUnRegister(request.fRefNum, request.fPortIndex)
                   : -1;
      });
    case JackRequest::kConnectPorts:
      return Answer<JackPortConnectRequest>("ConnectPorts", [engine](const auto& request) {
        return IsPort(request.fSrc) && IsPort(request.fDst)
                   ? engine->PortConnect(request.fRefNum, request.fSrc, request.fDst)
                   : -1;
      });
    case JackRequest::kDisconnectPorts:
      return Answer<JackPortDisconnectRequest>("DisconnectPorts", [engine](const auto& request) {
        // ALL_PORTS is let through as the destination only; the source has to be a real index.
        return IsPort(request.fSrc) && (IsPort(request.fDst) || request.fDst == ALL_PORTS)
                   ? engine->PortDisconnect(request.fRefNum, request.fSrc, request.fDst)
                   : -1;
      });
    case JackRequest::kConnectNamePorts:
      return Answer<JackPortConnectNameRequest>("ConnectPorts", [engine](const auto& request) {
        return engine->PortConnect(request.fRefNum, request.fSrc, request.fDst);
      });
    case JackRequest::kDisconnectNamePorts:
      return Answer<JackPortDisconnectNameRequest>(
          "DisconnectPorts", [engine](const auto& request) {
            return engine->PortDisconnect(request.fRefNum, request.fSrc, request.fDst);
          });
    case JackRequest::kActivateClient:
      return Answer<JackActivateRequest>("ActivateClient", [engine](const auto& request) {
        return engine->ClientActivate(request.fRefNum);
      });
    case JackRequest::kDeactivateClient:
      return Answer<JackDeactivateRequest>("DeactivateClient", [engine](const auto& request) {
        return engine->ClientDeactivate(request.fRefNum);
      });
    case JackRequest::kReleaseTimebase:
      return Answer<JackReleaseTimebaseRequest>("kReleaseTimebase", [engine](const auto& request) {
        return engine->ReleaseTimebase(request.fRefNum);
      });
    case JackRequest::kSetTimebaseCallback:
      return Answer<JackSetTimebaseCallbackRequest>(
          "kSetTimebaseCallback", [engine](const auto& request) {
            return engine->SetTimebaseCallback(request.fRefNum, request.fConditionnal);
          });
    case JackRequest::kSetBufferSize:
      // Buffer size and freewheel mode go to the server and not to the engine, because the driver
      // must be stopped and started around the change.
      return Answer<JackSetBufferSizeRequest>("SetBufferSize", [this](const auto& request) {
        return request.fBufferSize > 0 && request.fBufferSize <= BUFFER_SIZE_MAX
                   ? fServer->SetBufferSize(request.fBufferSize)
                   : -1;
      });
    case JackRequest::kSetFreeWheel:
      return Answer<JackSetFreeWheelRequest>("SetFreeWheel", [this](const auto& request) {
        // The server keeps this refnum to end the mode when the client leaves. ReadOwn has ruled
        // out -1, which means no client there.
        return fServer->SetFreewheel(request.fOnOff != 0, fRefNum);
      });
    case JackRequest::kClientOpen:
      return OpenClient();
    case JackRequest::kClientClose:
      return CloseClient();
    case JackRequest::kNotification:
      Notify();
      return true;
    default:
      jack_error("The server has no answer to request type = %d", type);
      return false;  // else the client would wait for one
  }
}

// Doesn't go through Answer because the result carries the port's index besides the return value.
bool RequestConnection::RegisterPort() {
  JackLog("JackRequest::RegisterPort\n");
  JackPortRegisterRequest request;
  JackPortRegisterResult result;
  if (ReadOwn(request)) {
    result.fResult = fServer->GetEngine()->PortRegister(
        request.fRefNum, request.fName, request.fFlags, request.fBufferSize, &result.fPortIndex);
  }
  return result.Write(this) == 0;
}

bool RequestConnection::OpenClient() {
  JackLog("JackRequest::ClientOpen\n");
  JackClientOpenRequest request;
  JackClientOpenResult result;
  // One connection opens at most one client, so fRefNum must still be negative; ReadOwn would
  // demand the opposite.
  if (request.Read(this) == 0 && request.fName[0] != 0 && fRefNum < 0) {
    result.fResult =
        fServer->GetEngine()->ClientExternalOpen(request.fName, &fRefNum, &result.fSharedEngine,
                                                 &result.fSharedClient, &result.fSharedGraph);
  }
  if (result.fResult < 0) {
    jack_error("Cannot create new client");
  }
  // If this fails after the client was opened, the channel reports its refnum as dead, so the
  // engine learns that nobody uses it.
  return result.Write(this) == 0;
}

bool RequestConnection::CloseClient() {
  JackLog("JackRequest::ClientClose\n");
  JackClientCloseRequest request;
  JackResult result;
  if (ReadOwn(request)) {
    result.fResult = fServer->GetEngine()->ClientExternalClose(request.fRefNum);
    // Set whatever the engine has answered: the connection ends in either case.
    fClosed = true;
  }
  // A client that closes doesn't wait for its answer.
  return result.Write(this) == 0 || fClosed;
}

void RequestConnection::Notify() {
  JackLog("JackRequest::Notification\n");
  JackClientNotificationRequest request;
  // A notice may concern any client, so the check of the process stands in for ReadOwn. From
  // another process it is ignored, without an answer.
  if (IsEngine() && request.Read(this) == 0) {
    fServer->Notify(request.fRefNum, request.fNotify, request.fValue);
  }
}
