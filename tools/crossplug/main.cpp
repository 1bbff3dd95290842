// The GUI of the Crossplug plug-in, as a DSSI host starts it. It has no window: the plug-in opens
// its own when this program tells it to.

#include <algorithm>
#include <csignal>
#include <cstdio>

#include "tools/common/program.h"
#include "tools/crossplug/bridge.h"

int main(int argc, char** argv) {
  const auto host = argc == 5 ? read_osc_url(argv[1]) : std::nullopt;
  if (!host || std::any_of(argv, argv + argc, [](const char* text) { return !*text; })) {
    std::fputs("Usage: crossplug_gui <osc url> <plugin.so> <label> <friendlyname>\n", stderr);
    return 2;
  }
  std::setvbuf(stdout, nullptr, _IOLBF, 0);  // whoever reads it wants to know now
  std::puts("Crossplug plugin GUI controller v0.986");

  signal_setup({SIGHUP, SIGINT, SIGQUIT, SIGTERM});
  Bridge(*host).run();
  std::fputs("crossplug_gui[1]: exiting\n", stderr);
}
