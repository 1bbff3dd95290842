/*
 * Wraps the system's calls for IPv4 datagrams and sorts their failures. Trouble with a socket
 * itself ends the program, while an unknown host or an unreachable address is reported to the
 * caller. Receiving never blocks, and sending doesn't either with the default flags.
 */
#include "tools/common/udp.h"

#include <netdb.h>

#include <cerrno>

#include "tools/common/program.h"

int socket_udp(const char* complaint) {
  const int result = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  if (result < 0) fail("%s: %m\n", complaint);
  return result;
}

// The address stays zero, which means every interface of the machine.
void bind_inet(int socket, int port, const char* complaint) {
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  if (bind(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) < 0) {
    fail("%s: %m\n", complaint);
  }
}

std::optional<sockaddr_in> init_sockaddr_in(const char* host, int port, bool numeric) {
  addrinfo wanted = {};
  wanted.ai_flags = numeric ? AI_NUMERICHOST : 0;
  wanted.ai_family = AF_INET;
  wanted.ai_socktype = SOCK_DGRAM;
  addrinfo* found = nullptr;
  if (getaddrinfo(host, nullptr, &wanted, &found) != 0) return {};
  // Only the first address found counts. It is copied because freeaddrinfo releases the list it
  // lies in.
  sockaddr_in address = *reinterpret_cast<const sockaddr_in*>(found->ai_addr);
  freeaddrinfo(found);
  address.sin_port = htons(port);
  return address;
}

// The view points into `buffer` and is good until that is reused. A datagram without content gives
// an empty view, not nothing.
std::optional<std::string_view> receive_datagram(int socket, std::span<char> buffer,
                                                 sockaddr_in* sender) {
  socklen_t length = sizeof *sender;
  const ssize_t size = recvfrom(socket, buffer.data(), buffer.size(), MSG_DONTWAIT,
                                reinterpret_cast<sockaddr*>(sender), sender ? &length : nullptr);
  if (size >= 0) return std::string_view(buffer.data(), size);
  if (errno != EAGAIN) fail("%s() failed: %m\n", sender ? "recvfrom" : "recv");
  return {};
}

int send_datagram(int socket, std::span<const char> data, const sockaddr_in& address, int flags) {
  const ssize_t sent = sendto(socket, data.data(), data.size(), flags,
                              reinterpret_cast<const sockaddr*>(&address), sizeof address);
  // A full queue counts as success: the datagram is dropped, and the caller needn't care.
  return sent >= 0 || errno == EAGAIN || errno == ENOBUFS ? 0 : errno;
}
