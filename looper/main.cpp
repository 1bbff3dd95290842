// The live looper: records, overdubs and plays loops, by keyboard, mouse, pedals and MIDI.
#include <csignal>
#include <cstdio>
#include <string>

#include "basics/usage.h"
#include "looper/core/gyrel_config.h"
#include "looper/session.h"
#include "looper/ui/gyrel_sdlio.h"

namespace {

constexpr char kUsage[] =
    "Usage: gyrel\n"
    "Keys, pedals, inputs and folders are set in ~/.gyrel/.gyrel.rc. F1 shows the keys.\n";

}  // namespace

int main(int argc, char** argv) {
  if (AnswerHelp(argc, argv, kUsage)) return 0;
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  // Whoever ends it from outside gets everything saved, too.
  for (const int signal : {SIGHUP, SIGINT, SIGTERM})
    std::signal(signal, [](int) { SDLIO::Leave(); });
  std::signal(SIGPIPE, SIG_IGN);  // nobody reads what we print any more
  std::printf("Gyrelle %s\n", kGyrelleVersion);
  std::puts("Record, overdub and play.");
  int status;
  std::string trouble;
  {
    Session session;
    status = session.setup();
    if (status == 0) trouble = session.go();
  }
  std::fputs(status == 0 ? "MAIN: end\n" : "Error starting Gyrelle!", stdout);
  if (trouble.empty()) return status;
  std::printf("MAIN: ERROR: %s\n", trouble.c_str());
  return 1;
}
