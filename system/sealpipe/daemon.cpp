#include "system/sealpipe/daemon.h"

#include <fcntl.h>
#include <grp.h>
#include <pwd.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <string>
#include <system_error>
#include <thread>

#include "system/sealpipe/connection.h"
#include "system/sealpipe/log.h"
#include "system/sealpipe/settings.h"
#include "system/sealpipe/sockopts.h"
#include "system/sealpipe/waiting.h"

std::atomic<int> clients = 0;
int descriptor_limit = 16;

namespace {

std::string pid_file;  // empty: there is none

[[noreturn]] void fail_start(const char* call) {
  log_errno(call);
  end_process(1);
}

bool is_folder(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

void create_pid_file() {
  std::string path = settings.pid_file;
  if (path == "none") {
    write_log(LOG_DEBUG, "No pid file being created");
    return;
  }
  if (path.find('/') == path.npos) {
    write_log(LOG_ERR, "Argument to -P (%s) must be full path name", path.c_str());
    end_process(1);
  }
  const bool names_folder = path.back() == '/';
  if (names_folder) path.pop_back();
  if (is_folder(path + '/')) {
    path += "/sealpipe." + settings.service_name + ".pid";
  } else if (names_folder) {
    write_log(LOG_ERR, "Argument to -P (%s/) is not valid a directory name", path.c_str());
    end_process(1);
  }
  unlink(path.c_str());
  const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644);
  const std::string pid = std::to_string(getpid());
  if (file < 0 || write(file, pid.data(), pid.size()) != static_cast<ssize_t>(pid.size())) {
    const int error = errno;
    write_log(LOG_ERR, "Cannot create pid file %s", path.c_str());
    errno = error;
    if (file >= 0) pid_file = path;
    fail_start("create");
  }
  close(file);
  pid_file = path;
  write_log(LOG_DEBUG, "Created pid file %s", path.c_str());
}

/// Answers how many clients can be served at once.
int count_descriptors() {
  rlimit limit = {};
  getrlimit(RLIMIT_NOFILE, &limit);
  const int ulimit = static_cast<int>(limit.rlim_cur);  // -1 when there is none
  descriptor_limit = ulimit >= 16 && ulimit < 1024 ? ulimit : 1024;
  const int most_clients =
      descriptor_limit < 256 ? (descriptor_limit - 8) / 2 : descriptor_limit * 125 / 256;
  write_log(LOG_NOTICE, "FD_SETSIZE=%d, file ulimit=%d%s -> %d clients allowed", 1024, ulimit,
            ulimit < 0 ? " (unlimited)" : "", most_clients);
  return most_clients;
}

int open_listener() {
  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (listener < 0) fail_start("local socket");
  if (!apply_sockopts(listener, ACCEPT_SOCKET)) end_process(1);
  const in_addr address = settings.listen->addresses[0];
  const int port = settings.listen->port;
  const sockaddr_in target = {AF_INET, htons(settings.listen->port), address, {}};
  if (bind(listener, reinterpret_cast<const sockaddr*>(&target), sizeof target) != 0)
    fail_start("bind");
  // Clients that come at once wait here; a short queue would make the kernel reset some of them.
  if (listen(listener, SOMAXCONN) != 0) fail_start("listen");
  write_log(LOG_DEBUG, "%s bound to %s:%d", settings.service_name.c_str(),
            address_text(address).c_str(), port);
  return listener;
}

void change_user() {
  const char* const user_name = settings.user.c_str();
  const char* const group_name = settings.group.c_str();
  if (*group_name) {
    const group* const entry = getgrnam(group_name);
    if (!entry) {
      write_log(LOG_ERR, "Failed to get GID for group %s", group_name);
      end_process(1);
    }
    if (setgid(entry->gr_gid) != 0) fail_start("setgid");
    if (setgroups(1, &entry->gr_gid) != 0) fail_start("setgroups");
  }
  if (*user_name) {
    const passwd* const entry = getpwnam(user_name);
    if (!entry) {
      write_log(LOG_ERR, "Failed to get UID for user %s", user_name);
      end_process(1);
    }
    if (!pid_file.empty() && chown(pid_file.c_str(), entry->pw_uid, -1) != 0)
      write_log(LOG_ERR, "Failed to chown pidfile %s", pid_file.c_str());
    if (!*group_name) {
      if (setgid(entry->pw_gid) != 0) fail_start("setgid");
      if (initgroups(user_name, entry->pw_gid) != 0) fail_start("setgroups");
    }
    if (setuid(entry->pw_uid) != 0) fail_start("setuid");
  }
}

void collect_children() {
  int status;
  while (const pid_t child = waitpid(-1, &status, WNOHANG)) {
    if (child < 0) return;
    if (WIFEXITED(status)) {
      write_log(LOG_INFO, "Local process %d finished with code %d", child, WEXITSTATUS(status));
    } else {
      write_log(LOG_INFO, "Local process %d terminated on signal %d", child, WTERMSIG(status));
    }
  }
}

/// The thread leaves all signals to the main thread.
bool create_client(int descriptor) {
  sigset_t handled, before;
  sigemptyset(&handled);
  for (const int signal : {SIGCHLD, SIGTERM, SIGQUIT, SIGINT, SIGHUP}) sigaddset(&handled, signal);
  pthread_sigmask(SIG_BLOCK, &handled, &before);
  ++clients;  // the thread may have ended before we go on
  bool created = true;
  try {
    std::thread(serve_connection, descriptor).detach();
  } catch (const std::system_error&) {
    --clients;
    created = false;
  }
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  return created;
}

void accept_client(int listener, int most_clients) {
  sockaddr_in peer = {};
  socklen_t size = sizeof peer;
  const int descriptor =
      accept4(listener, reinterpret_cast<sockaddr*>(&peer), &size, SOCK_CLOEXEC | SOCK_NONBLOCK);
  if (descriptor < 0) {
    const int error = errno;
    log_errno("accept");
    // The connection keeps waiting until another one gives its descriptors back.
    pollfd signals = {signal_pipe(), POLLIN, 0};
    if (error == EMFILE || error == ENFILE || error == ENOBUFS || error == ENOMEM)
      poll(&signals, 1, 100);
    return;
  }
  write_log(LOG_DEBUG, "%s accepted FD=%d from %s:%d", settings.service_name.c_str(), descriptor,
            address_text(peer.sin_addr).c_str(), ntohs(peer.sin_port));
  if (clients >= most_clients) {
    write_log(LOG_WARNING, "Connection rejected: too many clients (>=%d)", most_clients);
  } else if (descriptor >= descriptor_limit) {
    write_log(LOG_WARNING, "Connection rejected: file descriptor out of range (>=%d)",
              descriptor_limit);
  } else if (create_client(descriptor)) {
    return;
  } else {
    write_log(LOG_ERR, "Connection rejected: create_client failed");
  }
  close(descriptor);
}

/// Goes on in another process. This one waits until that has started, and ends with its status if
/// it can't. Answers what `leave_terminal` needs.
int enter_background() {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) fail_start("pipe");
  const pid_t daemon = fork();
  if (daemon < 0) fail_start("fork");
  if (daemon == 0) {
    setsid();
    if (chdir("/") != 0) fail_start("chdir");
    return ends[1];
  }
  close(ends[1]);
  char started;
  ssize_t size;
  while ((size = read(ends[0], &started, 1)) < 0 && errno == EINTR) {
  }
  if (size == 1) _exit(0);
  int status = 0;
  while (waitpid(daemon, &status, 0) < 0 && errno == EINTR) {
  }
  _exit(WIFEXITED(status) ? WEXITSTATUS(status) : 1);
}

void leave_terminal(int starter) {
  const int nothing = open("/dev/null", O_RDWR | O_CLOEXEC);
  for (const int descriptor : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
    dup2(nothing, descriptor);
  close(nothing);
  (void)!write(starter, "", 1);
  close(starter);
}

}  // namespace

void end_process(int status) {
  if (!settings.listen) std::exit(status);
  if (!pid_file.empty()) {
    write_log(LOG_DEBUG, "removing pid file %s", pid_file.c_str());
    if (unlink(pid_file.c_str()) != 0) log_errno(pid_file.c_str());
  }
  _exit(status);  // other threads still use what exit() would destroy
}

void run_daemon() {
  const int starter = settings.foreground ? -1 : enter_background();
  const int most_clients = count_descriptors();
  const int listener = open_listener();
  create_pid_file();  // only now: an old one may belong to the process that has the port
  change_user();
  if (starter >= 0) leave_terminal(starter);
  pollfd ends[] = {{signal_pipe(), POLLIN, 0}, {listener, POLLIN, 0}};
  for (;;) {
    if (poll(ends, 2, -1) < 0) continue;
    if (ends[0].revents) {
      take_signals();
      collect_children();
    }
    if (ends[1].revents) accept_client(listener, most_clients);
  }
}
