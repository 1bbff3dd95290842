#include "system/sealpipe/connection.h"

#include <fcntl.h>
#include <netdb.h>
#include <sys/socket.h>
#include <tcpd.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <mutex>

#include "system/sealpipe/daemon.h"
#include "system/sealpipe/local_program.h"
#include "system/sealpipe/log.h"
#include "system/sealpipe/negotiation.h"
#include "system/sealpipe/settings.h"
#include "system/sealpipe/sockopts.h"
#include "system/sealpipe/tls.h"
#include "system/sealpipe/waiting.h"

// The access-control library takes these from the program.
int allow_severity = LOG_INFO, deny_severity = LOG_WARNING;

namespace {

int standard_flags[2];

void restore_standard_flags() {
  for (const int descriptor : {0, 1}) fcntl(descriptor, F_SETFL, standard_flags[descriptor]);
}

/// Other processes may share standard input and output, and find them as they were.
void take_standard_flags() {
  // Both may be the same connection, so all is read before anything changes.
  for (const int descriptor : {0, 1}) standard_flags[descriptor] = fcntl(descriptor, F_GETFL);
  for (const int descriptor : {0, 1})
    fcntl(descriptor, F_SETFL, standard_flags[descriptor] | O_NONBLOCK);
  std::atexit(restore_standard_flags);
}

const sockaddr* generic(const sockaddr_in& address) {
  return reinterpret_cast<const sockaddr*>(&address);
}

int port_of(const sockaddr_in& address) { return ntohs(address.sin_port); }

bool passes_access_rules(const Connection& c) {
  static std::mutex library_lock;  // the library is made for one thread
  const std::lock_guard guard(library_lock);
  resident = settings.listen.has_value();  // rules can't replace a daemon by another program
  request_info request;
  request_init(&request, RQ_DAEMON, settings.service_name.c_str(), RQ_FILE, c.local_in, 0);
  sock_host(&request);
  if (hosts_access(&request)) return true;
  write_log(LOG_WARNING, "Connection from %s:%d REFUSED by libwrap",
            address_text(c.peer.sin_addr).c_str(), port_of(c.peer));
  write_log(LOG_DEBUG, "See hosts_access(5) for details");
  return false;
}

bool connect_to_ident(int socket, const sockaddr_in& address) {
  if (connect(socket, generic(address), sizeof address) == 0) {
    write_log(LOG_DEBUG, "IDENT server connected (#1)");
    return true;
  }
  if (errno != EINPROGRESS) {
    log_errno("connect#1 (auth_user)");
    return false;
  }
  const int ready = wait_ready(socket, POLLOUT, DIALOGUE_TIME);
  if (ready == 0) {
    write_log(LOG_ERR, "Select timeout (auth_user)");
  } else if (ready < 0) {
    log_errno("select");
  } else if (connect(socket, generic(address), sizeof address) != 0) {
    log_errno("connect#2 (auth_user))");
  } else {
    write_log(LOG_DEBUG, "IDENT server connected (#2)");
    return true;
  }
  return false;
}

/// Asks the peer's IDENT server for the user at the other end.
bool auth_user(const Connection& c) {
  const int ident = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (ident < 0) {
    log_errno("socket (auth_user)");
    return false;
  }
  sockaddr_in server = c.peer, local = {};
  servent entry;
  servent* service = nullptr;
  char names[1024];
  getservbyname_r("auth", "tcp", &entry, names, sizeof names, &service);
  if (service) {
    server.sin_port = static_cast<in_port_t>(service->s_port);
  } else {
    write_log(LOG_WARNING, "Unknown service 'auth' - using default 113");
    server.sin_port = htons(113);
  }
  socklen_t size = sizeof local;
  getsockname(c.local_in, reinterpret_cast<sockaddr*>(&local), &size);
  char user[LINE_SIZE] = "";
  if (connect_to_ident(ident, server)) {
    if (fdprintf(ident, "%u , %u", port_of(c.peer), port_of(local)) < 0) {
      write_log(LOG_ERR, "fdprintf (auth_user)");
    } else if (fdscanf(ident, "%*[^:]: USERID :%*[^:]:%s", user) != 1) {
      write_log(LOG_ERR, "Incorrect data from IDENT server");
      *user = 0;
    } else {
      write_log(LOG_INFO, "IDENT resolved remote user to %s", printable(user).c_str());
    }
  }
  close(ident);
  return user == settings.ident_user;
}

/// Finds the local side's descriptors and peer, and whether it may come in.
bool admit(Connection& c, int descriptor) {
  if (descriptor != INETD) {
    c.local_in = c.local_out = descriptor;
  } else if (!settings.program.empty() && settings.remote) {
    c.local_in = c.local_out = start_local_program(c);
    if (c.local_in < 0) return false;
  } else {
    take_standard_flags();
    c.local_in = STDIN_FILENO;
    c.local_out = STDOUT_FILENO;
  }
  socklen_t size = sizeof c.peer;
  if (getpeername(c.local_in, reinterpret_cast<sockaddr*>(&c.peer), &size) != 0) {
    if (errno == ENOTSOCK && !settings.transparent) return true;
    log_errno("getpeerbyname");
    return false;
  }
  c.local_is_socket = true;
  if (!apply_sockopts(c.local_in, LOCAL_SOCKET) || !passes_access_rules(c)) return false;
  const std::string peer = address_text(c.peer.sin_addr);
  const int port = port_of(c.peer);
  if (!settings.ident_user.empty() && !auth_user(c)) {
    write_log(LOG_WARNING, "Connection from %s:%d REFUSED by IDENT", peer.c_str(), port);
    return false;
  }
  write_log(LOG_NOTICE, "%s connected from %s:%d", settings.service_name.c_str(), peer.c_str(),
            port);
  return true;
}

/// Answers a socket that is connected to the first address that takes it; -1 if none does.
int connect_to_service(const Connection& c) {
  sockaddr_in target = {};
  target.sin_family = AF_INET;
  target.sin_port = htons(settings.remote->port);
  for (const in_addr address : settings.remote->addresses) {
    const int remote = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (remote < 0) {
      log_errno("remote socket");
      return -1;
    }
    if (c.source_addr) {
      const int on = 1;  // without it, or the right to set it, only our own addresses can be bound
      if (settings.transparent) setsockopt(remote, SOL_IP, IP_TRANSPARENT, &on, sizeof on);
      const sockaddr_in source = {AF_INET, 0, *c.source_addr, {}};
      if (bind(remote, generic(source), sizeof source) != 0) {
        log_errno("bind transparent");
        close(remote);
        return -1;
      }
    }
    target.sin_addr = address;
    write_log(LOG_DEBUG, "%s connecting %s:%d", settings.service_name.c_str(),
              address_text(address).c_str(), settings.remote->port);
    if (connect(remote, generic(target), sizeof target) == 0) return remote;
    if (errno == EINPROGRESS && wait_ready(remote, POLLOUT, IDLE_TIME) > 0 &&
        connect(remote, generic(target), sizeof target) == 0) {
      return remote;
    }
    const int error = errno;
    close(remote);
    errno = error;
  }
  log_errno("remote connect");
  return -1;
}

bool open_remote(Connection& c) {
  c.remote = settings.remote ? connect_to_service(c) : start_local_program(c);
  if (c.remote < 0) {
    write_log(LOG_ERR, "Failed to initialize remote file descriptor");
    return false;
  }
  if (c.remote >= descriptor_limit) {
    write_log(LOG_ERR, "Remote file descriptor out of range (%d>=%d)", c.remote, descriptor_limit);
    return false;
  }
  write_log(LOG_DEBUG, "Remote FD=%d initialized", c.remote);
  return apply_sockopts(c.remote, REMOTE_SOCKET);
}

bool open_both_sides(Connection& c, int descriptor) {
  if (!admit(c, descriptor)) return false;
  if (settings.transparent && !c.source_addr) c.source_addr = c.peer.sin_addr;
  // A program of our own starts for completed handshakes only, and learns who the client is.
  if (!settings.client && !settings.remote && settings.protocol.empty())
    return tls_handshake(c) && open_remote(c);
  if (!open_remote(c)) return false;
  if (negotiate_protocol(settings.protocol.c_str(), settings.client, c) != 0) {
    write_log(LOG_ERR, "Protocol negotiations failed");
    return false;
  }
  return tls_handshake(c);
}

/// Its peer sees a reset instead of an end.
void abort_on_close(int socket, const char* name) {
  const linger at_once = {1, 0};
  if (setsockopt(socket, SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once) != 0)
    log_errno(name, LOG_DEBUG);
}

void clean_up(Connection& c) {
  c.tls.reset();
  if (c.remote >= 0) {
    if (c.failed) abort_on_close(c.remote, "linger (remote)");
    close(c.remote);
  }
  const bool aborts_local = c.failed && c.local_is_socket;
  if (c.local_in != c.local_out) {
    if (aborts_local) abort_on_close(c.local_in, "linger (local_rfd)");
    if (aborts_local) abort_on_close(c.local_out, "linger (local_wfd)");
  } else if (c.local_in >= 0) {
    if (aborts_local) abort_on_close(c.local_in, "linger (local)");
    close(c.local_in);
  }
}

}  // namespace

void serve_connection(int descriptor) {
  const char* const service = settings.service_name.c_str();
  write_log(LOG_DEBUG, "%s started", service);
  Connection connection;
  connection.source_addr = settings.source;
  connection.failed = !open_both_sides(connection, descriptor);
  if (!connection.failed) relay_loop(connection);
  clean_up(connection);
  const int left = --clients;
  write_log(LOG_DEBUG, "%s finished (%d left)", service, left);
}

void close_standard_output() {
  restore_standard_flags();
  close(STDOUT_FILENO);
}
