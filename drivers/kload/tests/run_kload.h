// For the drivers' tests.
#pragma once

#include <string>

#include "support/command.h"
#include "support/scratch_folder.h"

/// When interrupts come: what a driver does with data is tested with both.
const std::string EARLY_AND_LATE[] = {"-i early ", "-i late "};

/// The answers to the commands, one a line, with what kload has found, and then its exit status.
inline std::string Kload(const std::string& arguments, const std::string& commands) {
  const house::ScratchFolder scratch;
  return house::Run("kload " + arguments + " <" + scratch.write("commands", commands) + "; echo $?")
      .output;
}
