// Options of the sockets that the tunnel makes.
#pragma once

#include <string>

enum SocketKind { ACCEPT_SOCKET, LOCAL_SOCKET, REMOTE_SOCKET };

/// Takes "a:SO_KEEPALIVE=1", "r:SO_LINGER=1:5" and the like; a, l and r name the kind. False when
/// it is none.
bool set_sockopt(const std::string& text);

/// Sets what was chosen for that kind. False after an error, which is logged.
bool apply_sockopts(int descriptor, SocketKind kind);

/// The chosen values and the system's own, as a table on standard error.
void print_sockopts();
