#pragma once

#include "support/command.h"
#include "support/running_program.h"

/// Somebody who listens for OSC messages and writes them down: `/path if 1 0.500000`.
class OscDump {
 public:
  OscDump() {
    house::WaitFor([this] {
      house::Run("oscsend localhost " + port_ + " /listening");
      return dump_.Output().find("/listening") != std::string::npos;
    });
  }

  std::string Url(const std::string& path) const { return "osc.udp://localhost:" + port_ + path; }
  /// Waits until a message has come.
  bool Gets(const std::string& message) const { return dump_.Says(" " + message + "\n"); }
  std::string All() const { return dump_.Output(); }

 private:
  const std::string port_ = house::FreePort();
  const house::RunningProgram dump_{"stdbuf -oL oscdump " + port_};
};
