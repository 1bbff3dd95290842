/*
 * Runs the thread that serves the request socket: it polls, lets each RequestConnection carry out
 * what has come, accepts newcomers and reports clients whose connection broke. The first entry of
 * fPollTable is the listening socket, and the others stand in the order of fSocketTable. Changes
 * to the connections set fRebuild, and the poll table is made anew at the end of the round. Open
 * fills it before the thread starts, and Close clears the connections only after the thread has
 * stopped.
 */
#include "core/server_channel.h"

#include <pwd.h>
#include <sys/stat.h>

#include <algorithm>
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

// Also the longest time until an idle connection is looked at again, to see whether its process
// has ended.
constexpr int kPollTimeOut = 10000;  // milliseconds
constexpr size_t kMaxConnections = 2 * CLIENT_NUM;

std::string GetOwner(const std::filesystem::path& file) {
  struct stat status;
  // Not stat: of a symbolic link the owner of the link itself counts, as that is the file in the
  // way.
  if (lstat(file.c_str(), &status) < 0) {
    return "?";
  }
  const passwd* const user = getpwuid(status.st_uid);
  return user ? user->pw_name : std::to_string(status.st_uid);
}

/// Removes the sockets and FIFOs of processes that were killed, and says which of them it can't.
/// Only for who knows that no server runs.
void RemoveLeftovers() {
  std::error_code error;
  // With the error code a directory that can't be opened gives an empty loop instead of an
  // exception.
  for (const auto& file : std::filesystem::directory_iterator(SERVER_DIR, error)) {
    // A socket can be asked whether somebody serves it, a FIFO can't. That is why the caller must
    // know that no server runs.
    if (file.path().filename().string().starts_with("jack_") &&
        (file.is_fifo(error) ||
         (file.is_socket(error) && !JackServerSocket::IsServed(file.path())))) {
      std::filesystem::remove(file.path(), error);
      if (error) {
        jack_error(
            "%s is in the way: the user %s runs an audio server, or must remove what one has left",
            file.path().c_str(), GetOwner(file.path()).c_str());
      }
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
  // A channel that is opened again still has the flag and the poll table from last time. fRebuild
  // forces a table with the new listening socket.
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
  // RemoveLeftovers would also take the FIFOs of another running server, so it has to wait until
  // this server's own listening socket was closed without an error.
  if (fRequestListenSocket.Close() == 0) {
    RemoveLeftovers();
  }
}

void JackSocketServerChannel::WakeUp() {
  // Set before the shutdown wakes the thread, which otherwise might not see it and go on with
  // another round.
  fClosing = true;
  fRequestListenSocket.Shutdown();
}

// One round of the thread; false ends it.
bool JackSocketServerChannel::Execute() {
  if (poll(fPollTable.data(), fPollTable.size(), kPollTimeOut) < 0) {
    if (errno == EINTR) {
      return true;
    }
    jack_error("Engine poll failed err = %s request thread quits...", strerror(errno));
    return false;
  }
  for (size_t i = 1; i < fPollTable.size() && !fClosing; ++i) {
    std::unique_ptr<RequestConnection>& connection = fSocketTable[i - 1];
    if (!HandleEvents(*connection, fPollTable[i].revents)) {
      // Only emptied here, not erased: with three connections, erasing the first would pair the
      // second one's events with the third.
      connection.reset();
      fRebuild = true;
    }
  }
  // Must come before CreateClient and BuildPoolTable, which look into each connection.
  std::erase(fSocketTable, nullptr);
  if (fClosing) {
    return false;
  }
  // The listening socket comes last because CreateClient may erase a connection, which would upset
  // the pairing in the loop above.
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
  // Cleared even if the engine isn't connected yet: the next newcomer, who may be the engine, sets
  // it again.
  fRebuild = false;
  fPollTable.clear();
  fPollTable.push_back(
      {.fd = fRequestListenSocket.GetFd(), .events = POLLIN | POLLERR, .revents = 0});
  // The starting server holds the lock that requests need until the engine is connected.
  if (std::none_of(fSocketTable.begin(), fSocketTable.end(),
                   [](const auto& connection) { return connection->IsEngine(); })) {
    return;
  }
  for (const auto& connection : fSocketTable) {
    JackLog("fSocketTable i = %ld fd = %ld\n", static_cast<long>(fPollTable.size()),
            static_cast<long>(connection->GetFd()));
    fPollTable.push_back({.fd = connection->GetFd(),
                          .events = POLLIN | POLLPRI | POLLERR | POLLHUP | POLLNVAL,
                          .revents = 0});
  }
  JackLog("JackSocketServerChannel::BuildPoolTable size = %d\n",
          static_cast<int>(fPollTable.size()));
}

void JackSocketServerChannel::CreateClient() {
  JackLog("JackSocketServerChannel::CreateClient socket\n");
  // Takes one newcomer a round. Others stay in the queue, and poll reports them again.
  auto socket = fRequestListenSocket.Accept();
  if (!socket) {
    jack_error("Client socket cannot be created");
    return;
  }
  // Not a hard limit: if all connections belong to open clients or the engine, none is dropped and
  // the newcomer is still added.
  if (fSocketTable.size() >= kMaxConnections) {
    // Too many processes connect and never open a client: the first of them makes room.
    const auto idle = std::find_if(fSocketTable.begin(), fSocketTable.end(), [](const auto& other) {
      return other->GetRefNum() < 0 && !other->IsEngine();
    });
    if (idle != fSocketTable.end()) {
      KillClient(**idle);
      fSocketTable.erase(idle);
    }
  }
  fSocketTable.push_back(std::make_unique<RequestConnection>(fServer, std::move(socket)));
  fRebuild = true;
}

bool JackSocketServerChannel::HandleEvents(RequestConnection& connection, int events) {
  RequestConnection::Outcome outcome = RequestConnection::Open;
  // Data goes before a hang-up, since a client's close request may still lie in the socket.
  // Without any event the process is checked, because a child may hold the connection open.
  if (events & POLLIN) {
    outcome = connection.HandleRequest(events & POLLHUP);
  } else if (events != 0 || connection.IsOrphan()) {
    outcome = RequestConnection::Broken;
  }
  // After Closed there is nothing to report, as the engine has closed the client itself.
  if (outcome == RequestConnection::Broken) {
    KillClient(connection);
  }
  return outcome == RequestConnection::Open;
}

// Only tells the server; the callers remove the connection.
void JackSocketServerChannel::KillClient(const RequestConnection& connection) {
  const int refnum = connection.GetRefNum();
  JackLog("JackSocketServerChannel::KillClient ref = %d\n", refnum);
  if (refnum < 0) {
    JackLog("Client not opened\n");  // somebody looked whether there is a server
  } else {
    fServer->Notify(refnum, kDeadClient, 0);
  }
}
