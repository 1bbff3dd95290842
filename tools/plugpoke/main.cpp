// Sends a DSSI plug-in or its GUI one message, as its other half would.

#include <algorithm>
#include <cerrno>
#include <cfloat>
#include <cstdint>
#include <cstdio>
#include <iterator>
#include <string>

#include "tools/common/liblo.h"
#include "tools/common/program.h"

namespace {

// Both names are passed once and picked by position, `%1$s` for the first line and `%2$s` for the
// examples. As this never returns, callers need no `return` after it.
[[noreturn]] void usage() {
  fail(
      "usage: %1$s <option> <OSC URL> <values>\n\n"
      "example OSC URLs:\n\n"
      "  osc.udp://localhost:19383/dssi/test.1\n"
      "  osc.udp://studio.example.org:10000/dssi/synth/warm/chan00\n\n"
      "example 'control' message (set control port 1 to 0.1):\n\n"
      "  %2$s -c <OSC URL> 1 0.1\n\n"
      "example 'program' message (select bank 0 program number 7):\n\n"
      "  %2$s -p <OSC URL> 0 7\n\n"
      "example 'midi' message (send a note on, middle C, velocity 64):\n\n"
      "  %2$s -m <OSC URL> 0 144 60 64\n\n"
      "example 'configure' message (send key 'load' and value '/tmp/patches.pat'):\n\n"
      "  %2$s -C <OSC URL> load /tmp/patches.pat\n\n"
      "messages requiring no additional arguments:\n\n"
      "  %2$s -s <OSC URL>      (send 'show' message)\n"
      "  %2$s -h <OSC URL>      (send 'hide' message)\n"
      "  %2$s -q <OSC URL>      (send 'quit' message)\n"
      "  %2$s -e <OSC URL>      (send 'exiting' message)\n",
      program_invocation_name, program_invocation_short_name);
}

struct Option {
  char letter;  // 0: none
  const char* method;
  int least, most;  // values behind the URL
};
// The first row stands for a call without an option: its empty method leaves the URL's path as it
// is. `-m` takes two to four values, `-s` none.
constexpr Option OPTIONS[] = {
    {'\0', "", 2, 2},     {'c', "/control", 2, 2},   {'p', "/program", 2, 2},
    {'m', "/midi", 2, 4}, {'C', "/configure", 2, 2}, {'s', "/show", 0, 0},
    {'h', "/hide", 0, 0}, {'q', "/quit", 0, 0},      {'e', "/exiting", 0, 0},
};

int integer(const char* text) { return read_argument<int>(text, usage); }
// The range keeps the cast within what a float can hold, and `nan`, which lies in no range, ends
// in `usage` too.
float real(const char* text) {
  return static_cast<float>(read_argument<double>(text, usage, -FLT_MAX, FLT_MAX));
}

}  // namespace

int main(int argc, char** argv) {
  // With `argv[1]` and `argv[2]` present, `values` below is at most `argv + argc`, so `count`
  // can't be negative.
  if (argc < 3) usage();
  const char letter = argv[1][0] == '-' ? argv[1][1] : '\0';
  const auto* const option = std::find_if(std::begin(OPTIONS), std::end(OPTIONS),
                                          [&](const Option& o) { return o.letter == letter; });
  // The URL is right before the values in both forms: `-p URL 0 7` gives `argv + 3`, `URL 2 0.5`
  // gives `argv + 2`, and `count` is 2 for each.
  char** const values = argv + (letter ? 3 : 2);
  const auto count = argv + argc - values;
  if (option == std::end(OPTIONS) || count < option->least || count > option->most) usage();
  const auto url = read_osc_url(values[-1]);
  if (!url) usage();

  const std::string path = url->path + option->method;
  // Only without an option can this be empty, when the URL has no path.
  if (path.empty()) usage();
  const LoAddress address(lo_address_new(url->host.c_str(), url->port.c_str()));
  const std::string line = "sending osc.udp://" + url->host + ":" + url->port + path;
  // Each case reads its numbers before it prints or sends, so a bad one leaves just the usage
  // text.
  switch (letter) {
    case '\0':
    case 'c': {
      const int port = integer(values[0]);
      const float value = real(values[1]);
      std::printf("%s %d %f\n", line.c_str(), port, value);
      lo_send(address.get(), path.c_str(), "if", port, value);
      break;
    }
    case 'p': {
      const int bank = integer(values[0]), program = integer(values[1]);
      std::printf("%s %d %d\n", line.c_str(), bank, program);
      lo_send(address.get(), path.c_str(), "ii", bank, program);
      break;
    }
    case 'm': {
      uint8_t midi[4] = {};
      // The table allows four values at most, so they fit, and bytes that aren't given stay 0.
      // Each number keeps its low eight bits: 320 becomes 0x40.
      std::transform(values, argv + argc, midi, integer);
      std::printf("%s [%02x %02x %02x %02x]\n", line.c_str(), midi[0], midi[1], midi[2], midi[3]);
      lo_send(address.get(), path.c_str(), "m", midi);
      break;
    }
    case 'C':
      std::printf("%s \"%s\" \"%s\"\n", line.c_str(), values[0], values[1]);
      lo_send(address.get(), path.c_str(), "ss", values[0], values[1]);
      break;
    default:
      std::printf("%s\n", line.c_str());
      lo_send(address.get(), path.c_str(), "");
  }
  // liblo keeps the error of a failed send in the address, so one check serves all cases.
  if (lo_address_errno(address.get()))
    std::printf("liblo error: %s\n", lo_address_errstr(address.get()));
}
