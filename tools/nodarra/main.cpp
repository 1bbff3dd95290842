// Shows the FireWire bus as a tree of its nodes, and talks to them.

#include <gtk/gtk.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <new>

#include "basics/usage.h"
#include "tools/nodarra/main_window.h"

namespace {

constexpr char USAGE[] =
    "Usage: Nodarra [-v[LEVEL]]\n"
    "   -v  Print what goes on, in more detail with a higher level (default=1).\n";

raw1394handle_t open_bus() {
  errno = 0;
  const raw1394handle_t handle = raw1394_new_handle();
  if (!handle && errno != 0) {
    std::perror("couldn't get handle");
    std::fputs(
        "This probably means that you don't have raw1394 support in the kernel or that\n"
        "you haven't loaded the raw1394 module.\n",
        stderr);
    std::exit(1);
  }
  if (!handle) {
    std::fputs(
        "This libraw1394 does not work with your version of Linux. You need a different\n"
        "version that matches your kernel (see kernel help text for the raw1394 option to\n"
        "find out which is the correct version).\n",
        stderr);
    std::exit(1);
  }
  debug(0, "successfully got handle\ncurrent generation number: %d\n",
        raw1394_get_generation(handle));
  if (raw1394_set_port(handle, 0) < 0) {
    std::perror("couldn't set port");
    std::fputs("There is no FireWire card, or its driver (firewire-ohci) isn't loaded.\n", stderr);
    std::exit(1);
  }
  const int local = raw1394_get_local_id(handle) & 0x3F;
  debug(0, "using first card found: %d nodes on bus, local ID is %d\n",
        raw1394_get_nodecount(handle), local);
  quadlet_t quadlet;
  if (cooked1394_read(handle, node_address(local), CSR_BASE + 0x200, sizeof quadlet, &quadlet) <
      0) {
    std::fputs("something is wrong here\n", stderr);
  }
  return handle;
}

}  // namespace

int main(int argc, char** argv) {
  if (AnswerHelp(argc, argv, USAGE)) return 0;
  std::set_new_handler([] { fatal("out of memory!"); });
  opterr = 0;
  for (int option; (option = getopt(argc, argv, "v::")) != -1;) {
    if (option != 'v') continue;
    const long level = optarg ? std::clamp(std::strtol(optarg, nullptr, 10), -128L, 127L) : 1;
    std::fprintf(stderr, "Debug level: %li\n", level);
    set_debug_level(level);
  }
  const raw1394handle_t handle = open_bus();
  gtk_init(&argc, &argv);
  const MainWindow window(handle);
  gtk_main();
  debug(0, "Closing down.");
  return 0;
}
