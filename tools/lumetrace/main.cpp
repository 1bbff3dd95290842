// An oscilloscope for up to four signals of the audio server.

#include <unistd.h>

#include <cstdio>

#include "tools/common/program.h"
#include "tools/lumetrace/scope.h"

namespace {

// Does not come back, since fail() ends the program. That holds for -h too, which therefore ends
// with status 1.
void usage() {
  fail(
      "Usage: Lumetrace [ options ] sound-file\n"
      "   -b  Set the scope size in frames (default=512).\n"
      "   -d  Set the delay time in ms between scope udpates (default=100.0).\n"
      "   -e  Set the embedding length (default=6).\n"
      "   -f  Request that image files be stored at this location (default=NULL).\n"
      "   -i  Set the embedding mode intepolation increment (default=1.0).\n"
      "   -m  Set the scope operating mode (default=signal).\n"
      "   -n  Set the number of channels (default=1).\n"
      "   -p  Set the port number to listen for OSC packets on (default=57140).\n"
      "   -s  Set the drawing style (default=dot).\n"
      "   -w  Set the scope size in pixels (default=512).\n");
}

}  // namespace

int main(int argc, char** argv) {
  Scope scope;
  // Keeps getopt() from printing its own message; the default case prints one with the letter from
  // optopt.
  opterr = 0;
  // A letter with a colon takes an argument. When that is missing, getopt() answers '?' and the
  // default case runs.
  for (int option; (option = getopt(argc, argv, "b:d:e:f:hi:m:n:p:s:w:")) != -1;) {
    switch (option) {
      case 'b':
        scope.frames = read_argument(optarg, usage, 1, Scope::LONGEST);
        break;
      case 'd':
        scope.delay_ms = read_argument(optarg, usage, 0.0f);
        // The lower bound also turns "nan" away, which ends in the usage text.
        break;
      case 'e':
        scope.embed = read_argument(optarg, usage, 0);
        break;
      case 'f':
        // Not looked at here: a folder that does not exist ends the program when the first picture
        // is written.
        scope.image_dir = optarg;
        break;
      case 'h':
        usage();
        break;
      case 'i':
        // No bounds here, since Scope::draw() replaces what is not above 0 by 1.
        scope.increment = read_argument<float>(optarg, usage);
        break;
      case 'm':
        scope.scope_set_mode(optarg);
        break;
      case 'n':
        scope.channels = read_argument(optarg, usage, 1);
        // Four is the number of colours in scope.cpp, and Scope::process() has room for as many
        // inputs.
        if (scope.channels > 4) fail("illegal channel count: %d", scope.channels);
        break;
      case 'p':
        scope.port = read_argument(optarg, usage, 1, 65535);
        break;
      case 's':
        scope.scope_set_style(optarg);
        break;
      case 'w':
        scope.size = read_argument(optarg, usage, 6, 8192);  // there is no grid on fewer than 6
        break;
      default:
        std::fprintf(stderr, "Lumetrace: illegal option, %c\n", optopt);
        usage();
    }
  }

  // Has to come before run(), which blocks until the program shall end.
  signal_setup();
  scope.run();
}
