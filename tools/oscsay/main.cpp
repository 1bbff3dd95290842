// Sends one OSC message, for trying out whatever listens.

#include <cfloat>
#include <cstdio>

#include "basics/number_text.h"
#include "tools/common/liblo.h"
#include "tools/common/program.h"

namespace {

[[noreturn]] void usage(const char* program) {
  fail(
      "\nusage: %s <OSC URL> [<values>]\n\n"
      "example OSC URLs:\n\n"
      "  osc.udp://localhost:19383/path/test 1.0 4.2\n"
      "  osc.udp://studio.example.org:10000/3/13/load file\n\n"
      "numeric arguments will be treated as OSC 'f' floating point types.\n\n",
      program);
}

}  // namespace

int main(int argc, char** argv) {
  const auto url = argc > 1 ? read_osc_url(argv[1]) : std::nullopt;
  // Comes before any liblo object is made; a missing argument, a URL that can't be read and one
  // without a path end the same way.
  if (!url || url->path.empty()) usage(argv[0]);

  const LoMessage message(lo_message_new());
  for (int i = 2; i < argc; ++i) {
    const auto number = ReadNumber<double>(argv[i], 0, FLT_MAX);
    // Text such as -3, .5 or inf has no digit in front and goes out as a string, whatever
    // ReadNumber makes of it. The limit of FLT_MAX keeps the cast to float in range.
    if (number && argv[i][0] >= '0' && argv[i][0] <= '9') {
      lo_message_add_float(message.get(), static_cast<float>(*number));
    } else {
      lo_message_add_string(message.get(), argv[i]);
    }
  }
  const LoAddress address(lo_address_new(url->host.c_str(), url->port.c_str()));
  lo_send_message(address.get(), url->path.c_str(), message.get());
  // Whether sending worked is read from the address; a failure is printed, but the exit status
  // stays 0.
  if (lo_address_errno(address.get()))
    std::printf("liblo error: %s\n", lo_address_errstr(address.get()));
}
