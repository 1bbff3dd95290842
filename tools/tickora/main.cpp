// Tells programs that ask for it, by OSC messages, what the audio server's transport does.

#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "tools/common/program.h"
#include "tools/common/udp.h"
#include "tools/tickora/requests.h"

namespace {

void usage() {
  std::puts(
      "Usage: Tickora [ options ]\n"
      "   -c  Set the drift correction interval in periods (default=64).\n"
      "   -p  Set the port number (default=57130).");
  // Never returns, so the options that end here need nothing after the call.
  std::exit(1);
}

}  // namespace

int main(int argc, char** argv) {
  int correction_interval = 64, port = 57130;
  // Keeps getopt() from printing its own message; the default case below prints one from `optopt`.
  opterr = 0;
  for (int option; (option = getopt(argc, argv, "c:hp:")) != -1;) {
    switch (option) {
      case 'c':
        correction_interval = read_argument(optarg, usage, 1);
        break;
      case 'h':
        usage();
        break;
      case 'p':
        port = read_argument(optarg, usage, 1, 65535);
        break;
      default:
        std::printf("Tickora: Illegal option %c.\n", optopt);
        usage();
    }
  }

  signal_setup({SIGINT, SIGTERM});
  const int socket = socket_udp();
  bind_inet(socket, port);
  // Shared because the thread that looks up hosts is detached and keeps its own reference. The
  // clock only borrows the object, and being declared later it is destroyed first.
  const auto subscribers = std::make_shared<Subscribers>(socket);
  Clock clock(*subscribers, correction_interval);
  serve_requests(socket, clock, subscribers);
}
