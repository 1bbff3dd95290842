// What the command line asks for.
#pragma once

#include <netinet/in.h>
#include <syslog.h>

#include <optional>
#include <string>
#include <vector>

struct Endpoint {
  std::vector<in_addr> addresses;  ///< never empty
  uint16_t port;
  std::string name = {};  ///< empty if it was given by address
};

/// An empty text stands for an option that wasn't given.
struct Settings {
  bool client = false;  ///< TLS goes to the remote service; otherwise it comes from the local side
  bool uses_certificate = false;
  bool foreground = false;
  bool transparent = false;
  bool pty = false;
  std::optional<Endpoint> listen;  ///< daemon mode; otherwise inetd mode
  std::optional<Endpoint> remote;
  std::optional<in_addr> source;  ///< of outgoing connections

  std::string program;
  std::vector<std::string> arguments;  ///< of the program, its name included
  std::string service_name;            ///< for access rules, log lines and the pid file

  std::string pem_file = "/etc/ssl/certs/sealpipe.pem";
  std::string ca_file, ca_directory;
  int certificate_sources = 3;  ///< 1: the library's default paths, 2: our own defaults
  std::optional<int> verify_level;
  std::string ciphers;
  long session_timeout = 300;  ///< seconds

  std::string random_file, egd_socket;
  int random_bytes = 64;
  bool overwrites_random_files = true;

  std::string pid_file = "/var/run/sealpipe/";
  std::string log_file;
  int log_level = LOG_NOTICE;
  int log_facility = LOG_DAEMON;

  std::string ident_user, protocol, user, group;
};

constexpr char CERTIFICATE_FOLDER[] = "/etc/ssl/certs";

/// Filled by `read_options` before there are other threads; afterwards only read.
extern Settings settings;

/// Ends the process after -h and -V, and after a message when an option is wrong.
void read_options(int argc, char** argv);

/// "sealpipe 3.26 on ...": the version, and what it was built with.
std::string version_text();
