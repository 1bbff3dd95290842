// Leads a video player through the audio server's transport: tells it which film to show, then
// which frame, by text commands on standard output. Commands from standard input are passed on.

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <iterator>
#include <string>
#include <string_view>

#include "basics/number_text.h"
#include "tools/common/audio_client.h"
#include "tools/common/program.h"

namespace {

std::atomic<bool> jack_connected = false;

Client open_jack() {
  jack_set_error_function([](const char*) {});  // without a server each name would complain
  for (int i = 0; i <= 16; ++i) {
    Client client(jack_client_new(("vidlume-" + std::to_string(i)).c_str()));
    if (!client) continue;
    jack_connected = true;
    jack_on_shutdown(
        client.get(),
        [](void*) {
          std::fputs("jack server shutdown\n", stderr);
          jack_connected = false;  // The other thread may end the program as soon as it knows.
        },
        nullptr);
    return client;
  }
  std::fputs("could not connect to jack server.\n", stderr);
  return nullptr;
}

/// The film's frame that belongs to the transport's position; -1 without a server.
long jack_poll_frame(const Client& client, int framerate) {
  if (!jack_connected) return -1;
  jack_position_t position = {};
  jack_transport_query(client.get(), &position);
  if (position.frame_rate == 0) return 0;  // before the server's first period
  // In this order a position at the very start of a frame never rounds to the frame before.
  return std::floor(static_cast<double>(position.frame) * framerate / position.frame_rate);
}

/// Where a line of the input asks for the end; `npos` when none does.
size_t find_exit(std::string_view input) {
  if (input.starts_with("exi")) return 0;
  const size_t line = input.find("\nexi");
  return line == input.npos ? line : line + 1;
}

void flush_commands() {
  if (std::fflush(stdout) != 0) fail("vidlume-remote: standard output: %m\n");
}

void run(const Client& client, int framerate) {
  const int microseconds = 1000000 / framerate;
  const timespec period = {.tv_sec = microseconds / 1000000,
                           .tv_nsec = microseconds % 1000000 * 1000};
  pollfd files[] = {{.fd = STDIN_FILENO, .events = POLLIN, .revents = 0},
                    {.fd = STDOUT_FILENO, .events = 0, .revents = 0}};
  pollfd &input = files[0], &player = files[1];
  long last_frame = -2;  // none yet
  for (bool running = true; running;) {
    if (ppoll(files, std::size(files), &period, nullptr) > 0) {
      if (player.revents != 0) return;  // has ended, which only the next command would tell
      char buffer[8192];
      const ssize_t size = read(STDIN_FILENO, buffer, sizeof buffer);
      if (size <= 0) input.fd = -1;  // has ended: from now on only the time counts
      const std::string_view text(buffer, std::max<ssize_t>(size, 0));
      const size_t exit = find_exit(text);
      std::fwrite(text.data(), 1, std::min(exit, text.size()), stdout);
      if (exit != text.npos) {
        std::puts("quit");
        running = false;
      }
    }
    const long frame = jack_poll_frame(client, framerate);
    if (frame != last_frame) std::printf("seek %li\n", frame);
    last_frame = frame;
    flush_commands();
  }
}

}  // namespace

int main(int argc, char** argv) {
  const int framerate = argc == 3 ? ReadNumber<int>(argv[1], 1).value_or(0) : 25;
  if (argc < 2 || argc > 3 || framerate == 0) {
    std::printf("usage %s [fps-num:=25] [fps-den:=1]\n", argv[0]);
    return 1;
  }
  const Client client = open_jack();
  std::printf(
      "jack disconnect\n"
      "load %s\n"
      "window mouse off\n"
      "window letterbox on\n"
      "window fullscreen on\n"
      "osd font /usr/share/fonts/truetype/freefont/FreeMonoBold.ttf\n"
      "osd off\n"
      "osd smpte 100\n"
      "set fps %d\n",
      argv[argc - 1], framerate);
  if (client) run(client, framerate);
  flush_commands();
}
