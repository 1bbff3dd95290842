#pragma once

#include <arpa/inet.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "support/process.h"
#include "support/scratch_folder.h"
#include "support/wait_for.h"

namespace house {

/// A program that runs beside the test.
class RunningProgram {
 public:
  /// A line for the shell that starts it; the build's programs come first.
  explicit RunningProgram(const std::string& line)
      : process_([this, line] {
          const std::string whole = "exec >'" + scratch_.path("output") +
                                    "' 2>&1; PATH=$HOUSE_BUILD/bin:$PATH; exec " + line;
          execl("/bin/sh", "sh", "-c", whole.c_str(), nullptr);
        }) {}

  ~RunningProgram() {
    if (ended_) return;
    process_.Signal(SIGTERM);  // so that it can end what it has started
    WaitFor([this] { return process_.HasEnded(); });
  }

  /// What it has printed so far.
  std::string Output() const { return scratch_.read("output"); }
  /// Waits until it has printed this.
  bool Says(const std::string& text) const {
    return WaitFor([&] { return Output().find(text) != std::string::npos; });
  }
  /// How often it has printed this.
  int Count(const std::string& text) const {
    const std::string output = Output();
    int count = 0;
    for (size_t at = 0; (at = output.find(text, at)) != output.npos; ++at) ++count;
    return count;
  }
  void Signal(int signal) { process_.Signal(signal); }
  /// Its exit status.
  int Wait() {
    ended_ = true;
    return process_.Wait();
  }
  int End(int signal) {
    process_.Signal(signal);
    return Wait();
  }

 private:
  ScratchFolder scratch_;
  Process process_;
  bool ended_ = false;
};

/// A port of UDP (SOCK_DGRAM) or TCP (SOCK_STREAM) that nobody uses. No other test gets it while
/// this process lives, and no program by chance: the kernel gives away those from 32768, liblo
/// those below 20000.
inline std::string FreePort(int type = SOCK_DGRAM) {
  constexpr int kFirst = 20'000, kCount = 12'000;
  static int next = getpid();
  for (int tries = 0; tries < kCount; ++tries) {
    const int port = kFirst + next++ % kCount;
    // Stays open: its name, which is no file, tells the other tests.
    const int claim = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_un name = {.sun_family = AF_UNIX, .sun_path = {}};
    std::snprintf(name.sun_path + 1, sizeof name.sun_path - 1, "house-port-%d", port);
    const int fd = socket(AF_INET, type | SOCK_CLOEXEC, 0);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    const bool is_free = bind(claim, reinterpret_cast<sockaddr*>(&name), sizeof name) == 0 &&
                         bind(fd, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
    close(fd);
    if (is_free) return std::to_string(port);
    close(claim);
  }
  abort();
}

}  // namespace house
