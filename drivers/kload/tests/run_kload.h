// For the drivers' tests.
#pragma once

#include <string>

#include "support/command.h"
#include "support/scratch_folder.h"

/// When interrupts come: what a driver does with data is tested with both.
const std::string EARLY_AND_LATE[] = {"-i early ", "-i late "};

/// As kload's commands take bytes.
inline std::string Hex(const std::string& bytes) {
  std::string digits;
  for (const char byte : bytes) {
    digits += "0123456789ABCDEF"[byte >> 4 & 15];
    digits += "0123456789ABCDEF"[byte & 15];
  }
  return digits;
}

/// The answers to the commands, one a line, with what kload has found, and then its exit status.
inline std::string Kload(const std::string& arguments, const std::string& commands) {
  const house::ScratchFolder scratch;
  return house::Run("kload " + arguments + " <" + scratch.write("commands", commands) + "; echo $?")
      .output;
}
