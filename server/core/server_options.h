#pragma once

#include <string>
#include <vector>

/// What a server's command line asks for.
struct ServerOptions {
  bool sync = false;
  bool realtime = false;
  int priority = 10;
  int loopback = 0;  // channels
  int timeout = 0;   // of clients, in milliseconds; 0: derived from the period
  bool verbose = false;
  bool memoryLock = true;
  std::vector<std::string> driver;  // the driver's name and its options; empty: none was named
};

enum class ServerCommand { Start, Help, Bad };

/// Reads a command line (argv[0] is the program). Bad has reported why. The process's own use of
/// getopt is left as it was.
ServerCommand ParseServerOptions(const std::vector<std::string>& arguments, ServerOptions* options);

/// Turns off what this process has no right to, with one line of warning.
void DropForbiddenOptions(ServerOptions* options);
