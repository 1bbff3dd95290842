#pragma once

#include "control/tests/control-fixture.h"
#include "control/vmr-control.h"

/// Types commands. The current directory and that for temporary files are new ones.
class INTERPRETER_TEST : public SETUP_TEST {
 protected:
  INTERPRETER_TEST() {
    std::filesystem::current_path(directory.path());
    setenv("TMPDIR", directory.path().c_str(), 1);
    setenv("USER", "me", 1);
  }
  ~INTERPRETER_TEST() override {
    unsetenv("TMPDIR");
    std::filesystem::current_path("/");
    VMR_LOGGER::detach_logger();
  }

  /// The type and the text of what the command has left.
  std::string run(const std::string& line) {
    control.command(line);
    return control.last_value_type() + " " + control.last_value_to_string();
  }
  /// Runs commands that leave nothing.
  void set_up(const std::vector<std::string>& lines) {
    for (const std::string& line : lines) EXPECT_EQ(run(line), "- ") << line;
  }
  void wait_for_status(const std::string& status) {
    while (run("engine-status") != "s " + status) std::this_thread::yield();
  }

  MESSAGES& log = MESSAGES::install();
  VMR_SESSION session;
  VMR_CONTROL control{&session};
};
