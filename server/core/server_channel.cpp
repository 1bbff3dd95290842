#include "core/server_channel.h"

#include <cerrno>
#include <cstring>
#include <filesystem>

#include "common/client_interface.h"
#include "common/constants.h"
#include "common/files.h"
#include "common/log.h"
#include "core/request_connection.h"
#include "core/server.h"

namespace {

constexpr int kPollTimeOut = 10000;  // milliseconds
constexpr size_t kMaxConnections = 2 * CLIENT_NUM;

/// Removes the sockets and FIFOs of processes that were killed. Only for who knows that no server
/// runs.
void RemoveLeftovers() {
  std::error_code error;
  for (const auto& file : std::filesystem::directory_iterator(SERVER_DIR, error)) {
    if (file.path().filename().string().starts_with("jack_") &&
        (file.is_fifo(error) ||
         (file.is_socket(error) && !JackServerSocket::IsServed(file.path())))) {
      std::filesystem::remove(file.path(), error);
    }
  }
}

}  // namespace

JackSocketServerChannel::JackSocketServerChannel()
    : fThread(JackGlobals::fInstance->MakeThread(this)) {}

JackSocketServerChannel::~JackSocketServerChannel() = default;

int JackSocketServerChannel::Open(JackServer* server) {
  JackLog("JackSocketServerChannel::Open \n");
  const std::string path = std::string(SERVER_DIR) + "/" + JackFileName(0);
  if (!JackServerSocket::IsServed(path)) {
    RemoveLeftovers();
  }
  if (fRequestListenSocket.Bind(SERVER_DIR, 0) < 0) {
    JackLog("JackSocketServerChannel::Open : cannot create result listen socket\n");
    return -1;
  }
  fServer = server;
  fClosing = false;
  fRebuild = true;
  BuildPoolTable();
  if (fThread->Start() < 0) {
    jack_error("Cannot start Jack server listener");
    fRequestListenSocket.Close();
    return -1;
  }
  return 0;
}

void JackSocketServerChannel::Close() {
  fThread->Stop();
  fSocketTable.clear();
  if (fRequestListenSocket.Close() == 0) {
    RemoveLeftovers();
  }
}

void JackSocketServerChannel::WakeUp() {
  fClosing = true;
  fRequestListenSocket.Shutdown();
}

bool JackSocketServerChannel::Execute() {
  if (poll(fPollTable.data(), fPollTable.size(), kPollTimeOut) < 0) {
    if (errno == EINTR) {
      return true;
    }
    jack_error("Engine poll failed err = %s request thread quits...", strerror(errno));
    return false;
  }
  for (size_t i = 1; i < fPollTable.size() && !fClosing; ++i) {
    const pollfd& entry = fPollTable[i];
    if (entry.revents != 0) {
      JackLog("fPollTable i = %ld fd = %ld\n", static_cast<long>(i), static_cast<long>(entry.fd));
      HandleEvents(entry.fd, entry.revents);
    } else if (fSocketTable.at(entry.fd)->IsOrphan()) {
      KillClient(entry.fd);
    }
  }
  if (fClosing) {
    return false;
  }
  const int events = fPollTable[0].revents;
  if (events & ~POLLIN) {
    jack_error("Error on server request socket err = %s", strerror(errno));
  } else if (events & POLLIN) {
    CreateClient();
  }
  BuildPoolTable();
  return true;
}

void JackSocketServerChannel::BuildPoolTable() {
  if (!fRebuild) {
    return;
  }
  fRebuild = false;
  fPollTable.clear();
  fPollTable.push_back(
      {.fd = fRequestListenSocket.GetFd(), .events = POLLIN | POLLERR, .revents = 0});
  for (const auto& [fd, connection] : fSocketTable) {
    JackLog("fSocketTable i = %ld fd = %ld\n", static_cast<long>(fPollTable.size()),
            static_cast<long>(fd));
    fPollTable.push_back(
        {.fd = fd, .events = POLLIN | POLLPRI | POLLERR | POLLHUP | POLLNVAL, .revents = 0});
  }
  JackLog("JackSocketServerChannel::BuildPoolTable size = %d\n",
          static_cast<int>(fPollTable.size()));
}

void JackSocketServerChannel::CreateClient() {
  JackLog("JackSocketServerChannel::CreateClient socket\n");
  auto socket = fRequestListenSocket.Accept();
  if (!socket) {
    jack_error("Client socket cannot be created");
    return;
  }
  if (fSocketTable.size() >= kMaxConnections) {
    // Too many processes connect and never open a client: the first of them makes room.
    for (const auto& [fd, connection] : fSocketTable) {
      if (connection->GetRefNum() < 0 && !connection->IsEngine()) {
        KillClient(fd);
        break;
      }
    }
  }
  const int fd = socket->GetFd();
  fSocketTable[fd] = std::make_unique<RequestConnection>(fServer, std::move(socket));
  fRebuild = true;
}

void JackSocketServerChannel::HandleEvents(int fd, int events) {
  const auto connection = fSocketTable.find(fd);
  if (connection == fSocketTable.end()) {
    return;
  }
  const auto outcome = events & POLLIN ? connection->second->HandleRequest(events & POLLHUP)
                                       : RequestConnection::Broken;
  if (outcome == RequestConnection::Broken) {
    KillClient(fd);
  } else if (outcome == RequestConnection::Closed) {
    RemoveClient(fd);
  }
}

void JackSocketServerChannel::KillClient(int fd) {
  const int refnum = fSocketTable.at(fd)->GetRefNum();
  JackLog("JackSocketServerChannel::KillClient ref = %d\n", refnum);
  if (refnum < 0) {
    jack_error("Client not opened");
  } else {
    fServer->Notify(refnum, kDeadClient, 0);
  }
  RemoveClient(fd);
}

void JackSocketServerChannel::RemoveClient(int fd) {
  JackLog("JackSocketServerChannel::RemoveClient ref = %d\n", fSocketTable.at(fd)->GetRefNum());
  fSocketTable.erase(fd);
  fRebuild = true;
}
