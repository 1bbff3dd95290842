// What the clock's messages cost in the audio thread, against bare `sendto` calls. There are 16
// subscribers, periods of 64 frames, and five messages to each in every period.

#include <array>
#include <cstdio>
#include <vector>

#include "basics/own_files.h"
#include "support/running_program.h"
#include "tools/common/audio_client.h"
#include "tools/common/osc.h"
#include "tools/common/tests/processor_time.h"
#include "tools/common/udp.h"

namespace {

// At 48000 frames a second a period of 64 makes 750 periods, hence 750 * 5 * 16 = 60000 messages a
// second.
constexpr int SUBSCRIBERS = 16, MESSAGES = 5, PERIOD = 64;

/// Another tempo, meter and beat in every period.
void Fill(jack_transport_state_t, jack_nframes_t, jack_position_t* position, int, void*) {
  // Frames 0 to 63 give 0 and 64 to 127 give 1, so neighbouring periods differ in beat (1 or 2),
  // meter (4 or 5) and tempo (120 or 121). The clock then always has a change to report.
  const int odd = position->frame / PERIOD % 2;
  position->valid = JackPositionBBT;
  position->bar = 1;
  position->beat = 1 + odd;
  position->tick = 0;
  position->beats_per_bar = 4 + odd;
  position->beat_type = 4;
  position->ticks_per_beat = 1920;
  position->beats_per_minute = 120 + odd;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc == 1) {
    // Without arguments the program replaces itself with one that starts it again with "inside",
    // so the second run has argc 2 and goes on below. execl returns only when it fails.
    execl(PRIVATE_SPACE, PRIVATE_SPACE, "--server", OwnFile("").c_str(), argv[0], "inside",
          nullptr);
    perror(PRIVATE_SPACE);
    return 1;
  }
  const Client master = client_open_plain("master");
  client_activate(master);
  jack_set_buffer_size(master.get(), PERIOD);
  jack_set_timebase_callback(master.get(), 0, Fill, master.get());
  jack_transport_start(master.get());

  const std::string port = house::FreePort();
  const sockaddr_in tickora = *init_sockaddr_in("127.0.0.1", std::stoi(port));
  std::array<char, 256> message;
  const size_t length = osc_construct_message("/tkq_rn", ",i", {127}, message);
  std::vector<sockaddr_in> addresses;
  std::vector<int> sockets;
  for (int i = 0; i < SUBSCRIBERS; ++i) {
    const std::string own = house::FreePort();
    sockets.push_back(socket_udp());
    bind_inet(sockets.back(), std::stoi(own));
    addresses.push_back(*init_sockaddr_in("127.0.0.1", std::stoi(own)));
  }
  // They register when the clock has started.
  std::thread registration([&] {
    // A thread of its own, because the main thread is busy inside ProcessorTimeASecond meanwhile.
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    // Sent from each subscriber's own socket, so that the clock sees 16 different senders.
    for (const int socket : sockets)
      send_datagram(socket, std::span(message).first(length), tickora);
  });
  const double clock = ProcessorTimeASecond("'" + OwnFile("bin/Tickora") + "' -c 1 -p " + port);
  registration.join();

  constexpr int CALLS = 48000 / PERIOD * MESSAGES * SUBSCRIBERS;
  const double before = ProcessorTime();
  // As many datagrams as the clock owes in a second, spread over the same 16 addresses, which
  // makes the two times comparable.
  for (int i = 0; i < CALLS; ++i) {
    send_datagram(sockets[0], std::span(message).first(60), addresses[i % SUBSCRIBERS]);
  }
  const double bare = ProcessorTime() - before;
  printf("sendto, %d messages      %6.2f ms\n", CALLS, bare);
  printf("a second of Tickora         %6.2f ms   %.2f times sendto\n", clock, clock / bare);
}
