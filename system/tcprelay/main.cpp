// Sends back what it gets over TCP, for testing a network. With -c it passes connections on to the
// address that their peers meant, where the network redirects them to it.

#include <netinet/in.h>
#include <sys/socket.h>
#include <syslog.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "system/tcprelay/relay.h"

namespace {

constexpr char VERSION[] = "0.5";

[[noreturn]] void fail_start(const char* call) {
  std::fprintf(stderr, "%s failed %d:%s\n", call, errno, std::strerror(errno));
  std::exit(1);
}

uint16_t read_port(const char* text) {
  char* end;
  errno = 0;
  const long port = std::strtol(text, &end, 0);
  if (end == text || *end != 0 || errno != 0 || port < 0 || port > 65535) {
    std::fprintf(stderr, "bad: -p %s\n", text);
    std::exit(1);
  }
  return static_cast<uint16_t>(port);
}

int listen_at(uint16_t port) {
  struct sigaction reaped = {};
  reaped.sa_handler = SIG_IGN;
  reaped.sa_flags = SA_NOCLDWAIT;
  if (sigaction(SIGCHLD, &reaped, nullptr) != 0) fail_start("sigaction");
  std::signal(SIGPIPE, SIG_IGN);  // a lost peer is a failed write

  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (listener < 0) fail_start("socket");
  const int on = 1;
  if (setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0) fail_start("setsockopt");
  if (setsockopt(listener, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on) != 0) fail_start("setcoskopt");
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  if (bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
    fail_start("bind");
  if (listen(listener, 10) != 0) fail_start("listen");
  return listener;
}

sockaddr_in address_of(int socket, int (*ask)(int, sockaddr*, socklen_t*), const char* call) {
  sockaddr_in address = {};
  socklen_t size = sizeof address;
  if (ask(socket, reinterpret_cast<sockaddr*>(&address), &size) != 0) fail_call(call);
  return address;
}

/// Whether a connection to that address comes back to this program.
bool is_ourselves(sockaddr_in address, in_port_t own_port) {
  if (address.sin_port != own_port) return false;
  address.sin_port = 0;  // only addresses of this machine can be bound
  const int probe = socket(AF_INET, SOCK_DGRAM, 0);
  const bool local = bind(probe, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
  close(probe);
  return local;
}

void serve(int socket, in_port_t own_port, bool passes_on) {
  const sockaddr_in local = address_of(socket, getsockname, "getsockname");
  const Connection connection{socket, address_of(socket, getpeername, "getpeername"), local};
  log_connection("connect", connection);
  if (!passes_on) {
    echo(connection);
  } else if (is_ourselves(local, own_port)) {
    relay_log(LOG_ERR, getpid(), "nothing redirects this connection: not relayed to ourselves");
  } else {
    relay(connection, local);
  }
  close(socket);
  log_connection("disconnect", connection);
}

}  // namespace

int main(int argc, char** argv) {
  const char* const program = program_invocation_short_name;
  uint16_t port = 0;
  bool detached = false, passes_on = false;
  opterr = 0;
  for (int letter; (letter = getopt(argc, argv, "p:h?vVDc")) != -1;) {
    switch (letter) {
      case 'p':
        port = read_port(optarg);
        break;
      case 'v':
        ++verbosity;
        break;
      case 'D':
        detached = true;
        break;
      case 'c':
        passes_on = true;
        break;
      case 'V':
        std::printf("%s: version %s", program, VERSION);
        return 0;
      default:
        std::printf("usage: %s [-V] [-v] [-h] [-D] [-c] [-p port]\n", program);
        return 1;
    }
  }
  const int listener = listen_at(port);
  if (detached) {
    if (daemon(0, 0) != 0) fail_start("daemon");
    openlog(program, LOG_PID, LOG_DAEMON);
  }
  if (verbosity > 0) relay_log(LOG_DEBUG, getpid(), "ready");
  const in_port_t own_port = address_of(listener, getsockname, "getsockname").sin_port;
  for (;;) {
    const int socket = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
    if (socket < 0) {
      if (errno == EINTR) continue;
      relay_log(LOG_ERR, getpid(), "accept failed %d:%s", errno, std::strerror(errno));
      return 1;
    }
    if (fork() == 0) {
      close(listener);
      serve(socket, own_port, passes_on);
      return 0;
    }
    close(socket);
  }
}
