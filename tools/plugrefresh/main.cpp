// Asks a DSSI host for a plug-in's state, as a new GUI does, and prints for five seconds what comes
// back.

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "tools/common/liblo.h"
#include "tools/common/osc.h"
#include "tools/common/program.h"

namespace {

using Clock = std::chrono::steady_clock;

void osc_error(int number, const char* message, const char* path) {
  std::printf("liblo server error %d in path %s: %s\n", number,
              printable(path ? path : "(null)").c_str(), message);
}

int print_message(const char* path, const char* types, lo_arg** arguments, int count, lo_message,
                  void*) {
  std::fputs(printable(path).c_str(), stdout);
  if (count == 0) return 0;
  std::putchar(':');
  for (int i = 0; i < count; ++i) {
    std::putchar(' ');
    print_argument(stdout, types[i], arguments[i]);
  }
  std::putchar('\n');
  return 0;
}

}  // namespace

int main(int argc, char** argv) {
  const auto url = argc == 2 ? read_osc_url(argv[1]) : std::nullopt;
  if (!url) fail("usage: %s <osc url>\n", argv[0]);

  signal_setup();
  const LoServer server = open_osc_server(osc_error);
  if (!server) return EXIT_FAILURE;
  lo_server_add_method(server.get(), nullptr, nullptr, print_message, nullptr);

  // The answers come to the path that the plug-in has at its host.
  const std::string own_url =
      osc_server_url(server) + (url->path.size() > 1 ? url->path.substr(1) : url->path);
  const std::string path = url->path + "/update";
  std::printf("sending osc.udp://%s:%s%s \"%s\"\n", url->host.c_str(), url->port.c_str(),
              path.c_str(), own_url.c_str());
  const LoAddress host(lo_address_new(url->host.c_str(), url->port.c_str()));
  lo_send(host.get(), path.c_str(), "s", own_url.c_str());

  const auto end = Clock::now() + std::chrono::seconds(5);
  for (auto now = Clock::now(); now < end; now = Clock::now()) {
    const auto rest = std::chrono::ceil<std::chrono::milliseconds>(end - now);
    if (!wait_for_events({lo_server_get_socket_fd(server.get())}, static_cast<int>(rest.count())))
      break;
    lo_server_recv_noblock(server.get(), 0);
  }
  // What came in that time counts, also when a busy machine let this program sleep.
  while (end_signal() == 0 && lo_server_recv_noblock(server.get(), 0) > 0) {
  }
}
