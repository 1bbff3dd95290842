#include "system/sealpipe/local_program.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "system/sealpipe/log.h"
#include "system/sealpipe/settings.h"
#include "system/sealpipe/tls.h"

namespace {

struct Channel {
  int ours = -1, program = -1;
  bool is_open() const { return ours >= 0 && program >= 0; }
};

Channel open_terminal() {
  char path[64];
  const int ours = posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC | O_NONBLOCK);
  if (ours < 0 || grantpt(ours) != 0 || unlockpt(ours) != 0) {
    log_errno("openpty");
    return {ours};
  }
  if (ptsname_r(ours, path, sizeof path) != 0) {
    write_log(LOG_ERR, "openpty returns device for which ttyname fails");
    return {ours};
  }
  const int program = open(path, O_RDWR | O_NOCTTY | O_CLOEXEC);
  if (program < 0) {
    log_errno("openpty");
  } else {
    write_log(LOG_DEBUG, "%s allocated", path);
  }
  return {ours, program};
}

/// Accepts the connection of that socket of ours. Others may have been quicker, and are turned
/// away.
int accept_from(int listener, int socket) {
  sockaddr_in own = {}, peer = {};
  socklen_t size = sizeof own;
  if (getsockname(socket, reinterpret_cast<sockaddr*>(&own), &size) != 0) {
    log_errno("getsockname");
    return -1;
  }
  for (;;) {
    const int accepted =
        accept4(listener, reinterpret_cast<sockaddr*>(&peer), &size, SOCK_CLOEXEC | SOCK_NONBLOCK);
    if (accepted < 0) {
      if (errno == EINTR || errno == ECONNABORTED) continue;
      log_errno("accept");
      return -1;
    }
    if (peer.sin_port == own.sin_port && peer.sin_addr.s_addr == own.sin_addr.s_addr)
      return accepted;
    close(accepted);
  }
}

/// Answers a new socket that is connected to `program`.
int connect_pair(int listener, int program) {
  sockaddr_in loopback = {};
  loopback.sin_family = AF_INET;
  loopback.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof loopback;
  const auto address = reinterpret_cast<sockaddr*>(&loopback);
  if (bind(listener, address, size) != 0) log_errno("bind#1", LOG_DEBUG);
  if (bind(program, address, size) != 0) log_errno("bind#2", LOG_DEBUG);
  if (listen(listener, 5) != 0) {
    log_errno("listen");
  } else if (getsockname(listener, address, &size) != 0) {
    log_errno("getsockname");
  } else if (connect(program, address, size) != 0) {
    log_errno("connect");
  } else {
    return accept_from(listener, program);
  }
  return -1;
}

Channel open_socket_pair() {
  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (listener < 0) {
    log_errno("socket#1");
    return {};
  }
  Channel channel;
  channel.program = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (channel.program < 0) {
    log_errno("socket#2");
  } else {
    channel.ours = connect_pair(listener, channel.program);
  }
  close(listener);
  return channel;
}

/// Our own environment, with what the program learns from us. Nobody else may tell it that.
std::vector<std::string> environment_of(const Connection& connection) {
  constexpr std::string_view OURS[] = {
      "REMOTE_HOST=", "SSL_CLIENT_DN=", "SSL_CLIENT_I_DN=", "LD_PRELOAD=", "_RLD_LIST="};
  const std::span ours(OURS, connection.source_addr ? 5 : 3);
  std::vector<std::string> result;
  for (char** entry = environ; *entry; ++entry) {
    const std::string_view text = *entry;
    if (std::none_of(ours.begin(), ours.end(), [&](auto name) { return text.starts_with(name); }))
      result.emplace_back(text);
  }
  const auto add = [&](const std::string& entry) { result.push_back(entry.substr(0, 1023)); };
  add("REMOTE_HOST=" + address_text(connection.peer.sin_addr));
  if (connection.source_addr) {
    add("LD_PRELOAD=/usr/lib/libsealpipe.so");
    add("_RLD_LIST=/usr/lib/libsealpipe.so:DEFAULT");
  }
  X509* const peer = connection.tls ? SSL_get1_peer_certificate(connection.tls.get()) : nullptr;
  if (peer) {
    add("SSL_CLIENT_DN=" + name_line(X509_get_subject_name(peer)));
    add("SSL_CLIENT_I_DN=" + name_line(X509_get_issuer_name(peer)));
    X509_free(peer);
  }
  return result;
}

std::vector<char*> pointers(std::vector<std::string>& texts) {
  std::vector<char*> result;
  result.reserve(texts.size() + 1);
  for (std::string& text : texts) result.push_back(text.data());
  result.push_back(nullptr);
  return result;
}

/// In the child. Other threads may have held any lock at the fork, so there are only system calls.
[[noreturn]] void run(int descriptor, char* const* arguments, char* const* environment,
                      int report) {
  dup2(descriptor, STDIN_FILENO);
  dup2(descriptor, STDOUT_FILENO);
  if (!settings.foreground) dup2(descriptor, STDERR_FILENO);
  for (const int signal : {SIGCHLD, SIGPIPE, SIGTERM, SIGQUIT, SIGINT, SIGHUP})
    std::signal(signal, SIG_DFL);
  sigset_t none;
  sigemptyset(&none);
  sigprocmask(SIG_SETMASK, &none, nullptr);
  execvpe(settings.program.c_str(), arguments, environment);
  const int error = errno;
  (void)!write(report, &error, sizeof error);
  _exit(1);
}

/// Answers its process, or -1 after an error.
pid_t start(int descriptor, const Connection& connection) {
  std::vector<std::string> arguments = settings.arguments;
  std::vector<std::string> environment = environment_of(connection);
  const std::vector<char*> argv = pointers(arguments), envp = pointers(environment);
  int report[2];  // brings the child's error; closed without a word when the program runs
  if (pipe2(report, O_CLOEXEC) != 0) {
    log_errno("fork");
    return -1;
  }
  const pid_t child = fork();
  if (child == 0) run(descriptor, argv.data(), envp.data(), report[1]);
  close(report[1]);
  if (child < 0) {
    log_errno("fork");
  } else {
    write_log(LOG_INFO, "Local mode child started (PID=%lu)", static_cast<unsigned long>(child));
    int error;
    if (read(report[0], &error, sizeof error) == sizeof error) {
      errno = error;
      log_errno(settings.program.c_str());
    }
  }
  close(report[0]);
  return child;
}

}  // namespace

int start_local_program(const Connection& connection) {
  const Channel channel = settings.pty ? open_terminal() : open_socket_pair();
  const pid_t child = channel.is_open() ? start(channel.program, connection) : -1;
  if (channel.program >= 0) close(channel.program);
  if (child < 0 && channel.ours >= 0) close(channel.ours);
  return child < 0 ? -1 : channel.ours;
}
