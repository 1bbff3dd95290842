#pragma once

#include <string>

/// For tests that use programs as a user would.
namespace house {

struct Outcome {
  int status;          ///< exit status, or 128 + the signal that ended it
  std::string output;  ///< standard output and standard error, in the order they were written
};

/// Runs a line of shell text and waits for its end. The build's programs come first in the PATH,
/// then the launchers of testing/ (`with-display 800x600 stompra`).
Outcome Run(const std::string& line);

/// The same on a machine with the stand-ins for MIDI, a sound card and OSS.
Outcome RunWithHardware(const std::string& line);

/// Whether the test may do all that root may. The root of a space of its own may not.
bool IsRoot();

/// Whether a test with MOUNTS, SPACE or SERVER has spaces of its own, where it may mount. Ordinary
/// containers have none: the test skips what needs them.
bool MayMount();

/// The build folder; programs are in its bin/.
std::string BuildFolder();

}  // namespace house
