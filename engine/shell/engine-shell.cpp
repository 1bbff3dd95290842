// Runs interactive commands from standard input, one a line, and prints what each of them has left:
// its type, a blank and the value. Messages go to standard error. Options are those of a session.
// The end of the input or "quit" ends it; the exit status is 1 when the session can't be made, the
// last "run" or "start" was refused, or a file is incomplete.
#include <algorithm>
#include <clocale>
#include <csignal>
#include <iostream>

#include "base/command-line-args.h"
#include "base/hxu_utils.h"
#include "base/vmr-error.h"
#include "base/vmr-logger.h"
#include "control/vmr-control.h"
#include "setup/vmr-chainsetup.h"
#include "setup/vmr-session.h"

int main(int argc, char** argv) {
  std::setlocale(LC_ALL, "");
  std::signal(SIGPIPE, SIG_IGN);  // An encoder that fails must not end the engine.
  VMR_LOGGER::instance().set_level_mask(VMR_LOGGER::ERROR | VMR_LOGGER::INFO);
  try {
    VMR_SESSION session(COMMAND_LINE_ARGS(argc, argv));
    VMR_CONTROL control(&session);
    bool was_refused = false;
    for (std::string line; std::getline(std::cin, line);) {
      control.command(line);
      std::cout << control.last_value_type() << " " << control.last_value_to_string() << std::endl;
      const std::vector<std::string> words = hxu_split_words_quoted(line);
      const int id = words.empty() ? 0 : VMR_CONTROL::command_id(words[0]);
      if (id == VMR_CONTROL::command_id("run") || id == VMR_CONTROL::command_id("start"))
        was_refused = control.last_value_type() == "e";
      if (id == VMR_CONTROL::command_id("quit")) break;
    }
    // The last chance to hear of a full disk.
    control.clear_last_values();
    control.disconnect_chainsetup();
    if (!control.last_error().empty()) throw VMR_ERROR("ENGINE-SHELL", control.last_error());
    return was_refused || std::ranges::any_of(session.chainsetups(), [](const auto& csetup) {
             return !csetup->error().empty();
           });
  } catch (const VMR_ERROR& error) {
    std::cout << "ERROR: " << error.message() << std::endl;
    return 1;
  }
}
