// The network tap: what is played, as plain UDP datagrams.

#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "tools/zorbel/duplexdev.h"

// Sends audio buffers of one chosen type to a UDP port, one datagram per call. Setting up the tap
// replaces an earlier one and stores the socket and the type, which sending then checks. A failed
// send closes the tap, and later sends answer 0 until it is set up again.
int socket_descriptor = -1;
int direction;

namespace {

constexpr int LONGEST_DATAGRAM = 1024;

void close_tap() {
  if (socket_descriptor >= 0) close(socket_descriptor);
  socket_descriptor = -1;
}

}  // namespace

int initAudioNetTap(const char* host, int port, int type) {
  close_tap();
  direction = type;
  char local[33] = {};
  if (!host) {
    // One byte less than the array, so a cut-off name still ends in a zero.
    gethostname(local, sizeof local - 1);
    host = local;
  }
  if (port == 0) port = 5001;
  std::printf("hostname is %s, %s\n", host, "audionet");
  std::printf("port is %i\n", port);

  socket_descriptor = socket(AF_INET, SOCK_DGRAM, 0);
  if (socket_descriptor < 0) {
    std::perror("socket failed");
    std::exit(1);
  }
  addrinfo wanted = {};
  wanted.ai_family = AF_INET;
  wanted.ai_socktype = SOCK_DGRAM;
  addrinfo* found = nullptr;
  if (getaddrinfo(host, nullptr, &wanted, &found) != 0) {
    std::fprintf(stderr, "%s: %s\n", host, "Unknown host?!");
    close_tap();
    return -1;
  }
  // The lookup was given no service, so the port has to be filled in here, in network byte order.
  reinterpret_cast<sockaddr_in*>(found->ai_addr)->sin_port = htons(port);
  // For UDP this just fixes the destination for send; success doesn't mean that somebody listens.
  const bool connected = connect(socket_descriptor, found->ai_addr, found->ai_addrlen) == 0;
  if (!connected) {
    std::perror("connect failed");
    close_tap();
  }
  freeaddrinfo(found);
  return connected ? socket_descriptor : -2;
}

int sendAudioBuffer(const void* buffer, int size, int type) {
  if (socket_descriptor < 0 || type != direction) return 0;
  // Of 1500 bytes 1024 go out, and the caller has to send the rest.
  const ssize_t sent = send(socket_descriptor, buffer, std::clamp(size, 0, LONGEST_DATAGRAM), 0);
  if (sent < 0) {
    std::perror("send failed");
    close_tap();
  }
  return static_cast<int>(sent);
}
