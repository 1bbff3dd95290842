// Carries sound between two audio servers over the network: one runs "Wirefeed send", the other
// "Wirefeed recv".

#include <unistd.h>

#include <cstdio>
#include <string_view>

#include "tools/common/program.h"
#include "tools/wirefeed/link.h"

namespace {

// Ends the program with status 1, so `main` goes on after a call only when the arguments were
// fine. `read_argument` gets it too, for arguments that don't fit.
void usage() {
  fail(
      "Usage: Wirefeed [ options ] mode\n"
      "   -b  Set the ring buffer size in frames (default=4096).\n"
      "   -p  Set the port number (default=57120).\n"
      "   -n  Set the number of channels (default=2).\n"
      "   -r  Set the remote addrress to send to (default=\"127.0.0.1\").\n");
}

}  // namespace

int main(int argc, char** argv) {
  int ring_frames = 4096, port = 57120, channels = 2;
  const char* host = "127.0.0.1";
  // `getopt` stays silent, since the default case prints its own message. An option whose argument
  // is missing ends up there as well, with its letter in `optopt`.
  opterr = 0;
  for (int option; (option = getopt(argc, argv, "b:hn:p:r:")) != -1;) {
    switch (option) {
      case 'b':
        ring_frames = read_argument(optarg, usage, 1, LONGEST_RING);
        break;
      case 'h':
        usage();
        break;
      case 'n':
        // Has no range here, so that -1 or 33 gets the message below, which names the number, and
        // not the usage text.
        channels = read_argument<int>(optarg, usage);
        break;
      case 'p':
        port = read_argument(optarg, usage, 1, 65535);
        break;
      case 'r':
        host = optarg;
        break;
      default:
        std::printf("Wirefeed: Illegal option %c.\n", optopt);
        usage();
    }
  }
  // Exactly one word, the mode, must be left after the options.
  if (optind + 1 != argc) usage();
  if (channels < 1 || channels > 32) fail("Wirefeed: illegal number of channels: %d\n", channels);

  signal_setup();
  Link link(channels, ring_frames);
  if (argv[optind] == std::string_view("recv")) {
    link.receive(port);
  } else {
    link.send(host, port);
  }
}
