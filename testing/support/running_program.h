#pragma once

#include <arpa/inet.h>
#include <unistd.h>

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

/// A port that nobody uses now, of UDP (SOCK_DGRAM) or TCP (SOCK_STREAM).
inline std::string FreePort(int type = SOCK_DGRAM) {
  const int fd = socket(AF_INET, type, 0);
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  socklen_t length = sizeof address;
  if (bind(fd, reinterpret_cast<sockaddr*>(&address), length) < 0 ||
      getsockname(fd, reinterpret_cast<sockaddr*>(&address), &length) < 0) {
    abort();
  }
  close(fd);
  return std::to_string(ntohs(address.sin_port));
}

}  // namespace house
