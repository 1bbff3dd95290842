/*
 * Carries messages between processes over local stream sockets. A listening socket takes its name
 * in the file system, and Accept turns each incoming connection into a client socket object; the
 * connecting side reaches the same state through Connect. From then on both ends exchange whole
 * buffers with Read and Write, which loop until everything has moved or the connection fails. Each
 * object owns one descriptor, with -1 for closed, and opening again first closes the old one.
 */
#include "common/sockets.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

#include "common/files.h"
#include "common/log.h"
#include "common/process.h"

namespace {

std::string Path(const char* dir, const std::string& file) { return std::string(dir) + "/" + file; }

// Copies at most one byte less than `sun_path` holds; the zeros from the initialization then end
// the string.
sockaddr_un Address(const std::string& path) {
  sockaddr_un address = {};
  address.sun_family = AF_UNIX;
  path.copy(address.sun_path, sizeof(address.sun_path) - 1);
  return address;
}

void SetTimeOut(int fd, int option, const char* name, long sec) {
  const timeval time = {.tv_sec = sec, .tv_usec = 0};
  if (setsockopt(fd, SOL_SOCKET, option, &time, sizeof(time)) < 0) {
    JackLog("setsockopt %s fd = %ld err = (%s)\n", name, static_cast<long>(fd), strerror(errno));
  }
}

}  // namespace

int JackClientSocket::Connect(const char* dir, int which) {
  return Connect(Path(dir, JackFileName(which)));
}

int JackClientSocket::Connect(const char* dir, const char* name, int /*which*/) {
  return Connect(Path(dir, JackFileName(JackFile::Socket, name)));
}

// The descriptor is new each time, so a stored write time-out has to be set again, and before
// `connect`, which obeys it while the listener's queue is full.
int JackClientSocket::Connect(const std::string& path) {
  Close();
  fSocket = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (fSocket < 0) {
    jack_error("Cannot create socket (%s)", strerror(errno));
    return -1;
  }
  const sockaddr_un address = Address(path);
  JackLog("Connect: addr.sun_path %s\n", address.sun_path);
  if (fWriteTimeOut > 0) {
    SetWriteTimeOut(fWriteTimeOut);
  }
  int result;
  do {
    result = connect(fSocket, reinterpret_cast<const sockaddr*>(&address), sizeof(address));
  } while (result < 0 && errno == EINTR);
  if (result < 0) {
    jack_error("Cannot connect to server socket (%s)", strerror(errno));
    Close();
    return -1;
  }
  return 0;
}

int JackClientSocket::Close() {
  if (fSocket < 0) {
    return -1;
  }
  JackLog("JackClientSocket::Close\n");
  close(fSocket);
  fSocket = -1;
  return 0;
}

// Gathers exactly `len` bytes, as a stream may deliver them in pieces. If 8 of 12 bytes arrive
// before the time-out, the answer is -1, because the rest would be taken for the start of the next
// message; with none arrived it is 0.
int JackClientSocket::Read(void* data, int len) {
  fTimedOut = false;
  int count = 0;
  while (count < len) {
    const ssize_t got = recv(fSocket, static_cast<char*>(data) + count, len - count, 0);
    if (got > 0) {
      count += got;
    } else if (got == 0 || errno != EINTR) {
      // An orderly end of the connection sets no `errno`, so one is chosen for the report.
      const int error = got == 0 ? ECONNRESET : errno;
      fTimedOut = error == EAGAIN;
      if (fTimedOut && count == 0) {
        JackLog("JackClientSocket::Read time out\n");
        return 0;
      }
      jack_error("Cannot read socket %d %d (%s)", len, count, strerror(error));
      return -1;
    }
  }
  return 0;
}

// On -1 part of the data may already have gone out; the caller isn't told how much.
int JackClientSocket::Write(const void* data, int len) {
  fTimedOut = false;
  int count = 0;
  while (count < len) {
    const ssize_t sent =
        send(fSocket, static_cast<const char*>(data) + count, len - count, MSG_NOSIGNAL);
    if (sent >= 0) {
      count += sent;
    } else if (errno != EINTR) {
      fTimedOut = errno == EAGAIN;
      if (!fTimedOut) {
        jack_error("Cannot write socket fd %ld (%s)", static_cast<long>(fSocket), strerror(errno));
      }
      return -1;
    }
  }
  return 0;
}

void JackClientSocket::SetReadTimeOut(long sec) {
  SetTimeOut(fSocket, SO_RCVTIMEO, "SO_RCVTIMEO", sec);
}

void JackClientSocket::SetWriteTimeOut(long sec) {
  fWriteTimeOut = sec;
  if (fSocket >= 0) {
    SetTimeOut(fSocket, SO_SNDTIMEO, "SO_SNDTIMEO", sec);
  }
}

void JackClientSocket::SetNonBlocking() {
  fcntl(fSocket, F_SETFL, fcntl(fSocket, F_GETFL) | O_NONBLOCK);
}

// The kernel notes these credentials when the connection is made, so they name that process even
// if a child now holds the socket.
int JackClientSocket::GetPeer() const {
  ucred peer = {};
  socklen_t size = sizeof(peer);
  return getsockopt(fSocket, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 ? peer.pid : 0;
}

// An unknown peer counts as living.
bool JackClientSocket::PeerLives() const {
  const int process = GetPeer();
  return process == 0 || ProcessLives(process);
}

// The descriptor stays open, so its number can't be reused under a thread that still waits on it;
// Close must follow.
void JackClientSocket::Shutdown() { shutdown(fSocket, SHUT_RDWR); }

// Listens under a temporary name first, for instance jack_0% for jack_0, then renames. The check
// must come before, because `rename` silently replaces an existing file.
int JackServerSocket::Bind(const char* dir, int which) {
  const std::string path = Path(dir, JackFileName(which));
  if (IsServed(path)) {
    jack_error("Cannot bind server to socket (%s)", strerror(EADDRINUSE));
    return -1;
  }
  // Who finds the file may connect: it gets its name when somebody listens. No client's file is
  // called like the one before (JackFileName).
  const std::string unready = path + "%";
  if (Bind(unready) < 0) {
    return -1;
  }
  if (rename(unready.c_str(), path.c_str()) < 0) {
    jack_error("Cannot bind server to socket (%s)", strerror(errno));
    // `fName` still holds the temporary name here, so Close removes that file and leaves the other
    // alone.
    Close();
    return -1;
  }
  fName = path;
  return 0;
}

int JackServerSocket::Bind(const char* dir, const char* name, int /*which*/) {
  return Bind(Path(dir, JackFileName(JackFile::Socket, name)));
}

// A file left by a dead process refuses the connection, which gives false. Non-blocking, so that a
// full queue answers at once instead of making the caller wait.
bool JackServerSocket::IsServed(const std::string& path) {
  const int fd = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  const sockaddr_un address = Address(path);
  // EAGAIN: its queue is full.
  const bool served =
      connect(fd, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0 ||
      errno == EAGAIN;
  close(fd);
  return served;
}

int JackServerSocket::Bind(const std::string& path) {
  Close();
  const int fd = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (fd < 0) {
    jack_error("Cannot create server socket (%s)", strerror(errno));
    return -1;
  }
  const sockaddr_un address = Address(path);
  JackLog("Bind: addr.sun_path %s\n", address.sun_path);
  // `bind` fails on an existing file, even when nobody listens there.
  unlink(address.sun_path);
  if (bind(fd, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) < 0) {
    jack_error("Cannot bind server to socket (%s)", strerror(errno));
    close(fd);
    return -1;
  }
  if (listen(fd, 1) < 0) {
    jack_error("Cannot enable listen on server socket (%s)", strerror(errno));
    unlink(address.sun_path);
    close(fd);
    return -1;
  }
  // Set only after all steps succeeded, so a failure leaves the object closed.
  fSocket = fd;
  fName = address.sun_path;
  return 0;
}

// The caller owns the new connection. It doesn't inherit close-on-exec from the listening socket,
// hence the flag.
std::unique_ptr<JackClientSocket> JackServerSocket::Accept() {
  int fd;
  do {
    fd = accept4(fSocket, nullptr, nullptr, SOCK_CLOEXEC);
  } while (fd < 0 && errno == EINTR);
  if (fd < 0) {
    jack_error("Cannot accept new connection (%s)", strerror(errno));
    return nullptr;
  }
  return std::make_unique<JackClientSocket>(fd);
}

int JackServerSocket::Close() {
  if (fSocket < 0) {
    return -1;
  }
  JackLog("JackServerSocket::Close %s\n", fName.c_str());
  unlink(fName.c_str());
  close(fSocket);
  fSocket = -1;
  return 0;
}

void JackServerSocket::Shutdown() { shutdown(fSocket, SHUT_RDWR); }
