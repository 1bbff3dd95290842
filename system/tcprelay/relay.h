// What one connection's process does.
#pragma once

#include <netinet/in.h>

/// 1: connections are logged. 2: every block, and to the terminal instead of the system log.
extern int verbosity;

/// `level` is one of the system log's. `pid` stands in front of what goes to the terminal.
[[gnu::format(printf, 3, 4)]] void relay_log(int level, int pid, const char* format, ...);

/// Logs "NAME failed NUMBER:REASON" and ends the process.
[[noreturn]] void fail_call(const char* name);

/// An accepted connection.
struct Connection {
  int socket;
  sockaddr_in peer, local;
};

/// Sends back what comes, until the peer closes.
void echo(const Connection& connection);

/// Connects to `target` and copies both ways, until one side closes. The process ends when there is
/// no connection.
void relay(const Connection& connection, const sockaddr_in& target);

/// Logs "connect" or "disconnect".
void log_connection(const char* event, const Connection& connection);
