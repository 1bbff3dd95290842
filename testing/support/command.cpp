/*
 * Runs shell text in a child shell and hands back its exit status with everything it printed, and
 * answers from /proc and environment variables what the test may do and where the build is.
 */
#include "support/command.h"

#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <stdexcept>

#include "support/scratch_folder.h"

namespace house {

bool IsRoot() {
  long inside = 0, outside = 0, count = 0;
  // Each line maps a range of user ids. Only a range of 4294967295 ids, as outside any user
  // namespace, counts; an unreadable file leaves count at 0.
  std::ifstream("/proc/self/uid_map") >> inside >> outside >> count;
  return geteuid() == 0 && count == UINT32_MAX;
}

bool MayMount() { return std::getenv("MAY_MOUNT") != nullptr; }

std::string BuildFolder() {
  const char* build = std::getenv("HOUSE_BUILD");
  if (!build) throw std::runtime_error("HOUSE_BUILD is not set: run this test through CTest.");
  return build;
}

Outcome Run(const std::string& line) {
  // One pair of braces around it all, so that redirection and PATH hold for the whole line.
  const std::string whole = "exec 2>&1; export PATH='" + BuildFolder() +
                            "/bin':\"$HOUSE_SOURCE/testing:$PATH\"; { " + line + "\n}";
  // The line break before the last brace lets a line end with a comment or a here-document.
  std::FILE* pipe = popen(whole.c_str(), "r");
  if (!pipe) throw std::runtime_error("The shell does not start.");
  Outcome outcome{};
  std::array<char, 4096> part;
  while (const size_t size = std::fread(part.data(), 1, part.size(), pipe))
    outcome.output.append(part.data(), size);
  const int status = pclose(pipe);
  outcome.status = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
  return outcome;
}

Outcome RunWithHardware(const std::string& line) {
  const ScratchFolder scratch;
  // From a file, the line needs no second quoting, whatever quotes it holds.
  return Run("with-hardware \"$HOUSE_BUILD\" bash '" + scratch.write("line", line) + "'");
}

}  // namespace house
