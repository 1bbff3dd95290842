// Datagrams of IPv4.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

#include <optional>
#include <span>
#include <string_view>

/// The program ends with `complaint` and the system's reason when it fails; so does `bind_inet`.
int socket_udp(const char* complaint = "socket_udp: socket() failed");

/// Lets the socket receive what comes to this port of the machine.
void bind_inet(int socket, int port, const char* complaint = "bind_inet: bind() failed");

/// Nothing when the host is unknown. A name server may take its time to say so: with `numeric` only
/// addresses like "127.0.0.1" are known.
std::optional<sockaddr_in> init_sockaddr_in(const char* host, int port, bool numeric = false);

/// A datagram that has come, cut to the buffer's size; nothing when there is none.
std::optional<std::string_view> receive_datagram(int socket, std::span<char> buffer,
                                                 sockaddr_in* sender = nullptr);

/// Answers 0, or the system's error number when there is no way to the address. While the network
/// is busy, it waits; with MSG_DONTWAIT for nobody, and the datagram is lost.
int send_datagram(int socket, std::span<const char> data, const sockaddr_in& address,
                  int flags = MSG_DONTWAIT);
