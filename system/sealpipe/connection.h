// One connection, from its acceptance to its end.
#pragma once

#include <netinet/in.h>
#include <openssl/ssl.h>

#include <memory>
#include <optional>

struct FreeTls {
  void operator()(SSL* tls) const;
};

/// All its descriptors are non-blocking; -1 while there is none.
struct Connection {
  sockaddr_in peer = {};              ///< of the local side
  int local_in = -1, local_out = -1;  ///< the same descriptor for a socket
  int remote = -1;                    ///< the service, or the local program
  bool local_is_socket = false;
  std::unique_ptr<SSL, FreeTls> tls;
  bool failed = false;                 ///< it ends with a reset
  std::optional<in_addr> source_addr;  ///< for the connection to the remote side
};

/// In place of a descriptor: the connection is standard input and output.
constexpr int INETD = -1;

/// Serves a connection until it has ended, and closes the descriptor. It counts as a client
/// (daemon.h) until then.
void serve_connection(int descriptor);

/// Copies both ways between the plain side and the TLS side until both have ended.
void relay_loop(Connection& connection);

/// In inetd mode, where it is no socket: so its reader sees the end.
void close_standard_output();
