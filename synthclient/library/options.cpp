/*
 * Turns a command line into Options with getopt_long. Help, version and errors end the program
 * inside the function, so a caller that gets a result can go on with it. The URL falls back to a
 * default, while the port is merely brought into the range of an int and judged later by whoever
 * opens it.
 */
#include "synthclient/library/options.hh"

#include <getopt.h>

#include <algorithm>
#include <cstdlib>
#include <iostream>

namespace LibPeloClient {

Options read_options(int argc, char** argv, const std::string& description,
                     const std::string& usage) {
  // getopt_long needs the empty entry to find the table's end.
  static constexpr option kOptions[] = {
      {"help", no_argument, nullptr, 'h'},
      {"version", no_argument, nullptr, 'V'},
      {"engine-url", required_argument, nullptr, 'u'},
      {"client-port", required_argument, nullptr, 'p'},
      {},
  };
  const std::string version = description + " 0.2.0\n";
  const auto refuse_second = [&](const char* option) {
    std::cerr << description << ": " << option << " option given more than once\n";
    exit(1);
  };

  Options options;
  bool has_url = false, has_port = false;
  for (int option; (option = getopt_long(argc, argv, "hVu:p:", kOptions, nullptr)) != -1;) {
    switch (option) {
      case 'h':
        std::cout << version << "\nUsage: " << description << " [OPTIONS]..."
                  << (usage.empty() ? "" : " ") << usage
                  << "\n"
                     "   -h         --help               Print help and exit\n"
                     "   -V         --version            Print version and exit\n"
                     "   -uSTRING   --engine-url=STRING  Pelo engine URL to connect to\n"
                     "   -pINT      --client-port=INT    Client port to listen on\n";
        exit(0);
      case 'V':
        std::cout << version;
        exit(0);
      case 'u':
        if (has_url) refuse_second("`--engine-url' (`-u')");
        has_url = true;
        options.engine_url = optarg;
        break;
      case 'p':
        if (has_port) refuse_second("`--client-port' (`-p')");
        has_port = true;
        // One that is out of range is refused when it is used.
        options.client_port = int(std::clamp(strtol(optarg, nullptr, 0), -1L, 65536L));
        break;
      default:  // getopt_long has said why
        exit(1);
    }
  }
  // By now getopt_long has moved the other words behind the options, and optind is the first of
  // them.
  options.words.assign(argv + optind, argv + argc);
  if (!has_url) {
    options.engine_url = "osc.udp://localhost:16180";
    std::cout << "[Main] No engine URL specified.  Attempting to use " << options.engine_url
              << std::endl;
  }
  return options;
}

}  // namespace LibPeloClient
