// Daemon mode: the process in the background, its pid file, the port, and a thread for each client.
#pragma once

#include <atomic>

/// Connections being served.
extern std::atomic<int> clients;

/// Descriptors from this number on are refused.
extern int descriptor_limit;

/// Listens on the port of -d for ever.
[[noreturn]] void run_daemon();

/// Removes the pid file and ends the process, whatever other threads do.
[[noreturn]] void end_process(int status);
