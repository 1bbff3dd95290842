// What sending 32 channels costs, against the same number of bare `sendto` calls.

#include <array>
#include <cstdio>

#include "basics/own_files.h"
#include "support/running_program.h"
#include "tools/common/tests/processor_time.h"
#include "tools/common/udp.h"

int main(int argc, char** argv) {
  // Without arguments the program replaces itself by the private space, which gets it as the
  // command to run, now with the argument "inside". `execl` returns only when it has failed.
  if (argc == 1) {
    execl(PRIVATE_SPACE, PRIVATE_SPACE, "--server", OwnFile("").c_str(), argv[0], "inside",
          nullptr);
    perror(PRIVATE_SPACE);
    return 1;
  }
  constexpr int PACKETS = 6000;  // a second: 48000 frames of 32 channels, 256 samples each
  const std::string port = house::FreePort();
  const int receiver = socket_udp(), sender = socket_udp();
  bind_inet(receiver, std::stoi(port));
  const sockaddr_in address = *init_sockaddr_in("127.0.0.1", std::stoi(port));
  const std::array<char, 1032> packet = {};

  const double before = ProcessorTime();
  constexpr int SECONDS = 10;
  // Nobody reads from the receiver. Once its buffer is full the system drops the rest, but the
  // sender pays for each call all the same. 60000 calls divided by ten give the cost of a second.
  for (int i = 0; i < SECONDS * PACKETS; ++i) send_datagram(sender, packet, address);
  const double bare = (ProcessorTime() - before) / SECONDS;
  const double wirefeed =
      ProcessorTimeASecond("'" + OwnFile("bin/Wirefeed") + "' -n 32 -p " + port + " send");
  printf("sendto, %d of 1032 bytes  %6.2f ms\n", PACKETS, bare);
  printf("a second of Wirefeed -n 32  %6.2f ms   %.2f times sendto (goal: 1.5)\n", wirefeed,
         wirefeed / bare);
}
