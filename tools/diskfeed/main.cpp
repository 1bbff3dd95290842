// Plays a sound file through the audio server, on one output port for each of its channels.

#include <unistd.h>

#include <cstdio>

#include "tools/common/program.h"
#include "tools/diskfeed/player.h"

namespace {

// Ends the program through fail(), so the code after a call can rely on valid arguments.
void usage() {
  fail(
      "Usage: Diskfeed [ options ] sound-file\n"
      "    -b N : Set the ring buffer size in frames ( default=4096).\n"
      "    -m N : Set the minimal disk read size in frames ( default=32).\n");
}

}  // namespace

int main(int argc, char** argv) {
  int ring_frames = 4096, min_frames = 32;
  // Keeps getopt() from printing its own complaint besides the one below.
  opterr = 0;
  for (int option; (option = getopt(argc, argv, "b:hm:")) != -1;) {
    switch (option) {
      case 'b':
        ring_frames = read_argument(optarg, usage, 1, LONGEST_RING);
        break;
      case 'm':
        // Player limits this to half the ring: with 4096 and 3000 it reads from 2048 free frames
        // on.
        min_frames = read_argument(optarg, usage, 1, LONGEST_RING);
        break;
      case 'h':
        usage();
        break;
      default:
        std::fprintf(stderr, "Diskfeed: illegal option , %c\n", optopt);
        usage();
    }
  }
  // Exactly one argument has to be left after the options, the file.
  if (optind + 1 != argc) usage();

  signal_setup();
  Player(argv[optind], ring_frames, min_frames).play();
}
