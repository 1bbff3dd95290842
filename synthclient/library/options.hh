#pragma once

#include <string>
#include <vector>

namespace LibPeloClient {

/// The command line that the client's programs share.
struct Options {
  std::string engine_url;
  int client_port = 0;             ///< 0: any free one
  std::vector<std::string> words;  ///< what follows the options
};

/// Answers --help and --version, and refuses a wrong line, by ending the program. Without a URL it
/// says that it takes the default one. `description` stands in its messages; `usage` is what may
/// follow the options there, as "[FILES]...".
Options read_options(int argc, char** argv, const std::string& description,
                     const std::string& usage = {});

}  // namespace LibPeloClient
