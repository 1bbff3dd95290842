#pragma once

#include <string>

#include "support/command.h"
#include "support/scratch_folder.h"

/// What a line of shell text prints when the audio server ends under it, as soon as that is
/// `ready`: a condition for the shell. By itself, when the first client is active.
inline std::string LoseServer(const std::string& line,
                              const std::string& ready = "grep -q ClientActivate log") {
  const house::ScratchFolder scratch;
  scratch.write("script", R"(
    tessaly -v -m -S -d timer >log 2>&1 & server=$!
    until [ -S /dev/shm/jack_0 ]; do sleep 0.01; done
    { )" + line + R"(
    } &
    until )" + ready + R"(; do sleep 0.01; done
    kill $server
    wait)");
  // Its clients speak of their work, as it does.
  return house::Run("cd " + scratch.path() + "; private-space sh script 2>&1 | grep -v '^Jack: '")
      .output;
}
