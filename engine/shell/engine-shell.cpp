// Runs interactive commands from standard input, one a line, and prints what each of them has left:
// its type, a blank and the value. Options are those of a session.
#include <clocale>
#include <csignal>
#include <iostream>

#include "base/command-line-args.h"
#include "base/vmr-error.h"
#include "control/vmr-control.h"
#include "setup/vmr-session.h"

int main(int argc, char** argv) {
  std::setlocale(LC_ALL, "");
  std::signal(SIGPIPE, SIG_IGN);  // An encoder that fails must not end the engine.
  try {
    VMR_SESSION session(COMMAND_LINE_ARGS(argc, argv));
    VMR_CONTROL control(&session);
    for (std::string line; std::getline(std::cin, line);) {
      control.command(line);
      std::cout << control.last_value_type() << " " << control.last_value_to_string() << std::endl;
    }
  } catch (const VMR_ERROR& error) {
    std::cout << "ERROR: " << error.message() << std::endl;
    return 1;
  }
}
