/*
 * Looks up interactive commands by name and tells what state each one needs. Both answers come
 * from the table that vmr_iamode_commands() returns, where a command's id is its place counted
 * from 1. A map from name to id is built from it at first use, and the needs_ methods test one bit
 * of the entry for an id. Reordering the table therefore changes the ids but needs no change here.
 */
#include "control/vmr-iamode-parser.h"

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"
#include "control/vmr-iamode-commands.h"

namespace {

constexpr MODULE_LOG Log("vmr-iamode-parser");

constexpr char kCommandReference[] =
    "\n-------------------------------------------------------------------"
    "\n volmira interactive-mode - command reference"
    "\n-------------------------------------------------------------------"
    "\n'q' - Quits volmira"
    "\n'start', 't' - Processing is started (play)"
    "\n'stop', 's' - Stops processing"
    "\n'rewind time-in-seconds', 'rw time-in-seconds' - Rewind"
    "\n'forward time-in-seconds', 'fw time-in-seconds' - Forward"
    "\n'setpos time-in-seconds' - Sets the current position to 'time-in-seconds' seconds from the "
    "beginning."
    "\n'engine-launch' - Initialize and start engine"
    "\n'engine-status' - Engine status"
    "\n'cs-status', 'st' - Chainsetup status"
    "\n'c-status', 'cs' - Chain status"
    "\n'cop-status', 'es' - Chain operator status"
    "\n'ctrl-status' - Controller status"
    "\n'aio-status', 'fs' - Audio input/output status"
    "\n--- see volmira-iam(1) manual page for more info -----------------\n";

using enum VMR_IAMODE_COMMAND::NEED;

// An id outside the table needs nothing, so the 0 that command_id() returns for an unknown name is
// answered with false. Id 1 reads commands[0].
bool Needs(int id, unsigned need) {
  const auto commands = vmr_iamode_commands();
  return id > 0 && static_cast<size_t>(id) <= commands.size() &&
         (commands[id - 1].needs & need) != 0;
}

}  // namespace

const std::map<std::string, int>& VMR_IAMODE_PARSER::command_map() {
  // Initialised by the first call and const afterwards, so the reference handed out stays valid
  // and later calls only read.
  static const std::map<std::string, int> ids = [] {
    std::map<std::string, int> made;
    int id = 0;
    for (const VMR_IAMODE_COMMAND& command : vmr_iamode_commands()) {
      ++id;
      // Each synonym gets the same id: names "a b" in the third entry give a = 3 and b = 3. A name
      // that occurs twice keeps the id of the later entry.
      for (const std::string& name : hxu_split_words(std::string(command.names))) made[name] = id;
    }
    return made;
  }();
  return ids;
}

int VMR_IAMODE_PARSER::command_id(const std::string& name) {
  const auto found = command_map().find(name);
  return found == command_map().end() ? 0 : found->second;
}

std::vector<std::string> VMR_IAMODE_PARSER::registered_commands() {
  std::vector<std::string> names;
  // The map is sorted, so the names come out in alphabetical order and synonyms appear as separate
  // entries.
  for (const auto& [name, id] : command_map()) names.push_back(name);
  return names;
}

void VMR_IAMODE_PARSER::show_command_reference() { Log(VMR_LOGGER::INFO, kCommandReference); }

bool VMR_IAMODE_PARSER::needs_argument(int id) { return Needs(id, kArgument); }
bool VMR_IAMODE_PARSER::needs_selected_chainsetup(int id) { return Needs(id, kSomeChainsetup); }
bool VMR_IAMODE_PARSER::needs_connected_chainsetup(int id) { return Needs(id, kConnected); }
bool VMR_IAMODE_PARSER::needs_selected_not_connected(int id) { return Needs(id, kDisconnected); }
bool VMR_IAMODE_PARSER::needs_audio_input(int id) { return Needs(id, kInput); }
bool VMR_IAMODE_PARSER::needs_audio_output(int id) { return Needs(id, kOutput); }
