#pragma once

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>

#include "support/process.h"
#include "support/wait_for.h"

/// An audio server of the test's own, at 48000 Hz, which waits for slow clients. Its driver is
/// `timer`, or `alsa` for the sound card.
class AudioServer {
 public:
  explicit AudioServer(const char* driver = "timer")
      : process_([driver] {
          const std::string program = std::string(getenv("HOUSE_BUILD")) + "/bin/tessaly";
          execl(program.c_str(), "tessaly", "-m", "-S", "-t", "5000", "-d", driver, "-p", "256",
                "-r", "48000", nullptr);
        }) {
    EXPECT_TRUE(house::WaitFor([] {
      const int file = socket(AF_UNIX, SOCK_STREAM, 0);
      const sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = "/dev/shm/jack_0"};
      const auto* const to = reinterpret_cast<const sockaddr*>(&address);
      const bool listens = connect(file, to, sizeof(address)) == 0;
      close(file);
      return listens;
    }));
  }
  /// SIGTERM for an orderly end, SIGKILL for a crash.
  void End(int signal) { process_.End(signal); }

 private:
  house::Process process_;
};
