#pragma once

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstdlib>
#include <stdexcept>
#include <string>
#include <vector>

#include "support/process.h"
#include "support/wait_for.h"

namespace house {

/// An audio server of the test's own, for tests that run in a /dev/shm of their own (SPACE).
class AudioServer {
 public:
  /// The timer drives it at 48000 Hz. It waits `timeout` milliseconds for a client; with 0 it runs
  /// in real time, and waits for two periods.
  explicit AudioServer(int frames = 256, int timeout = 500)
      : AudioServer({"-m", timeout ? "-S" : "-RS", "-t", std::to_string(timeout), "-d", "timer",
                     "-p", std::to_string(frames), "-r", "48000"}) {}
  /// With these options.
  explicit AudioServer(std::vector<std::string> options)
      : process_([&options] {
          std::string program = std::string(getenv("HOUSE_BUILD")) + "/bin/tessaly";
          std::vector<char*> arguments = {program.data()};
          for (std::string& option : options) arguments.push_back(option.data());
          arguments.push_back(nullptr);
          execv(program.c_str(), arguments.data());
        }) {
    WaitFor([this] { return Listens() || process_.HasEnded(); });
    if (!Listens()) throw std::runtime_error("The audio server does not start.");
  }

  void Signal(int signal) { process_.Signal(signal); }
  /// SIGTERM for an orderly end, SIGKILL for a crash.
  int End(int signal) { return process_.End(signal); }

 private:
  static bool Listens() {
    const int fd = socket(AF_UNIX, SOCK_STREAM, 0);
    const sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = "/dev/shm/jack_0"};
    const bool listens =
        connect(fd, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0;
    close(fd);
    return listens;
  }

  Process process_;
};

}  // namespace house
