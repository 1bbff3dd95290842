#include "system/tcprelay/relay.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <syslog.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <thread>

int verbosity = 0;

namespace {

constexpr size_t BLOCK = 1460;

struct Route {
  const sockaddr_in &from, &to;
};

void log_route(int wanted_verbosity, const char* event, const Route& route) {
  if (verbosity < wanted_verbosity) return;
  char from[INET_ADDRSTRLEN], to[INET_ADDRSTRLEN];
  inet_ntop(AF_INET, &route.from.sin_addr, from, sizeof from);
  inet_ntop(AF_INET, &route.to.sin_addr, to, sizeof to);
  relay_log(LOG_DEBUG, getpid(), "%s from %s:%d to %s:%d", event, from, ntohs(route.from.sin_port),
            to, ntohs(route.to.sin_port));
}

void log_block(const char* event, size_t size, const Route& route) {
  char text[32];
  std::snprintf(text, sizeof text, "%s %4zu bytes", event, size);
  log_route(2, text, route);
}

/// Takes one block from `source` to `sink`. False at the end of either.
bool pass_on(int source, const Route& incoming, int sink, const Route& outgoing) {
  std::array<char, BLOCK> block;
  ssize_t size;
  while ((size = read(source, block.data(), block.size())) < 0 && errno == EINTR) {
  }
  if (size <= 0) return false;
  log_block("read ", size, incoming);
  for (ssize_t written = 0; written < size;) {
    const ssize_t part = write(sink, &block[written], size - written);
    if (part < 0 && errno == EINTR) continue;
    if (part <= 0) return false;
    written += part;
  }
  log_block("write", size, outgoing);
  return true;
}

}  // namespace

void relay_log(int level, int pid, const char* format, ...) {
  char text[BLOCK];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  if (verbosity < 2) {
    syslog(level, "%s", text);
    return;
  }
  std::FILE* const stream = level > LOG_ERR ? stdout : stderr;
  std::fprintf(stream, "%5d: %s\n", pid, text);
  std::fflush(stream);  // the processes would share what is left
}

void fail_call(const char* name) {
  relay_log(LOG_ERR, getpid(), "%s failed %d:%s\n", name, errno, std::strerror(errno));
  std::exit(1);
}

void log_connection(const char* event, const Connection& connection) {
  char text[32];
  std::snprintf(text, sizeof text, "%-16s", event);
  log_route(1, text, {connection.peer, connection.local});
}

void echo(const Connection& connection) {
  const Route in{connection.peer, connection.local}, out{connection.local, connection.peer};
  while (pass_on(connection.socket, in, connection.socket, out)) {
  }
}

void relay(const Connection& connection, const sockaddr_in& target) {
  const int far = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (far < 0) fail_call("socket");
  if (connect(far, reinterpret_cast<const sockaddr*>(&target), sizeof target) != 0) {
    relay_log(LOG_ERR, getpid(), "failed to connect to remote addr\n");
    std::exit(1);
  }
  sockaddr_in own;
  socklen_t size = sizeof own;
  if (getsockname(far, reinterpret_cast<sockaddr*>(&own), &size) != 0) fail_call("getsockname");

  // Each direction has its own thread: a side that writes much before it reads would stop both.
  const auto copy = [&](int source, const Route& incoming, int sink, const Route& outgoing) {
    while (pass_on(source, incoming, sink, outgoing)) {
    }
    shutdown(source, SHUT_RDWR);  // ends the other direction, too
    shutdown(sink, SHUT_RDWR);
  };
  std::thread back([&] {
    copy(far, {target, own}, connection.socket, {connection.local, connection.peer});
  });
  copy(connection.socket, {connection.peer, connection.local}, far, {own, target});
  back.join();
  close(far);
}
