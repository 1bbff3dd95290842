/*
 * Holds the chain setups of a session and keeps track of the selected and the connected one. Both
 * are plain pointers into the owning list and may differ: editing and saving go to the selected
 * setup, while connecting enables it and first disables the one connected before. The constructor
 * with a command line loads the files named there or, when there are none, builds one setup from
 * the remaining options. Adding, loading or selecting moves the selection, and a failure leaves
 * nothing selected.
 */
#include "setup/vmr-session.h"

#include <algorithm>

#include "base/command-line-args.h"
#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-error.h"
#include "base/vmr-logger.h"
#include "base/vmr-resources.h"
#include "formats/audioio-aac.h"
#include "formats/audioio-flac.h"
#include "formats/audioio-mikmod.h"
#include "formats/audioio-mp3.h"
#include "formats/audioio-ogg.h"
#include "formats/audioio-timidity.h"
#include "setup/vmr-chainsetup.h"

namespace {

constexpr char kUnit[] = "vmr-session";
constexpr MODULE_LOG Log(kUnit);

/// The settings that tell how to run the programs which read and write compressed files.
constexpr std::pair<const char*, void (*)(const std::string&)> kCoderCommands[] = {
    {"ext-cmd-mp3-input", MP3FILE::set_mp3_input_cmd},
    {"ext-cmd-mp3-output", MP3FILE::set_mp3_output_cmd},
    {"ext-cmd-mikmod", MIKMOD_INTERFACE::set_mikmod_cmd},
    {"ext-cmd-timidity", TIMIDITY_INTERFACE::set_timidity_cmd},
    {"ext-cmd-ogg-input", OGG_VORBIS_INTERFACE::set_ogg_input_cmd},
    {"ext-cmd-ogg-output", OGG_VORBIS_INTERFACE::set_ogg_output_cmd},
    {"ext-cmd-flac-input", FLAC_FORKED_INTERFACE::set_flac_input_cmd},
    {"ext-cmd-flac-output", FLAC_FORKED_INTERFACE::set_flac_output_cmd},
    {"ext-cmd-aac-input", AAC_FORKED_INTERFACE::set_aac_input_cmd},
    {"ext-cmd-aac-output", AAC_FORKED_INTERFACE::set_aac_output_cmd},
};

// A bare "-s:" names no file and is passed on with the ordinary options.
bool IsFileOption(const std::string& word) { return word.starts_with("-s:") && word.size() > 3; }
bool IsDebugOption(const std::string& word) {
  return word.starts_with("-d") || word.starts_with("-q");
}

}  // namespace

VMR_SESSION::VMR_SESSION() {
  Log(VMR_LOGGER::SUBSYSTEM, "Session created (empty)");
  set_defaults();
}

VMR_SESSION::VMR_SESSION(const COMMAND_LINE_ARGS& cline) {
  // Done first, so that the commands of the coders are in place before a chain setup is loaded.
  set_defaults();
  std::vector<std::string> words = COMMAND_LINE_ARGS::merge_option_values(cline.words());
  // The first word, by convention the program's name, isn't interpreted.
  if (!words.empty()) words.erase(words.begin());

  for (std::string& word : words) {
    // A plain "song.vmc" becomes "-s:song.vmc" and is loaded by the loop below like any other file
    // option.
    if (word.starts_with('-') || !word.ends_with(".vmc")) continue;
    Log(VMR_LOGGER::INFO, "Note! Interpreting option ", word, " as -s:", word, ".");
    word.insert(0, "-s:");
  }
  // All of these count from the start; the last one wins.
  for (const std::string& word : words)
    if (IsDebugOption(word)) interpret_debug_option(word);

  // A bad file doesn't end the loop: the rest are still tried, so that each failure is logged
  // before the constructor throws.
  bool failed = false;
  std::vector<std::string> options;
  for (const std::string& word : words) {
    if (!IsFileOption(word)) {
      if (!IsDebugOption(word)) options.push_back(word);
      continue;
    }
    const std::string filename = hxu_get_argument(1, word);
    load_chainsetup(filename);
    // load_chainsetup() leaves nothing selected when it fails, so this one test covers both a file
    // that can't be read and a setup that can't be connected.
    if (selected_chainsetup() && selected_chainsetup()->is_valid_for_connection(true)) {
      // Takes the connection over from the file before, as a session has one connected setup at
      // most.
      connect_chainsetup();
    } else {
      Log(VMR_LOGGER::INFO, "Chainsetup loaded from '", filename, "' is not valid!");
      failed = true;
    }
  }
  Log(VMR_LOGGER::SUBSYSTEM, "Session created");
  if (failed)
    throw VMR_ERROR("VMR-SESSION",
                    "Errors parsing session-level options. Unable to create session.");
  // Once a file has been loaded, the other options collected above aren't used.
  if (!chainsetups_rep.empty()) return;

  auto csetup = std::make_unique<VMR_CHAINSETUP>(options);
  // Options that can't be understood end the construction. A setup that is understood but not yet
  // valid, for example one still lacking parts, is kept and merely noted below.
  if (!csetup->interpret_result())
    throw VMR_ERROR("VMR-SESSION", csetup->interpret_result_verbose());
  add_chainsetup(std::move(csetup));
  if (selected_chainsetup() && !selected_chainsetup()->is_valid())
    Log(VMR_LOGGER::INFO,
        "Note! Unable to create a valid chainsetup from the "
        "command-line arguments.");
}

VMR_SESSION::~VMR_SESSION() = default;

void VMR_SESSION::set_defaults() {
  const VMR_RESOURCES resources;
  // The setters are plain functions that know no session, so the commands hold for the whole
  // program.
  for (const auto& [key, set_command] : kCoderCommands) set_command(resources.resource(key));
}

void VMR_SESSION::interpret_debug_option(const std::string& argu) {
  VMR_LOGGER_INTERFACE& logger = VMR_LOGGER::instance();
  // Needs at least two characters, which IsDebugOption() has made sure of.
  if (argu[1] == 'q') {
    logger.disable_all_log_levels();
    return;
  }
  int mask = VMR_LOGGER::ERROR | VMR_LOGGER::INFO | VMR_LOGGER::SUBSYSTEM | VMR_LOGGER::MODULE |
             VMR_LOGGER::OBJECTS | VMR_LOGGER::IAMODE;
  // A number replaces the default mask: "-d:5" gives 5. More letters add to the default: "-dd"
  // adds SYSTEM, and "-ddd", which starts with "-dd" too, adds SYSTEM, FUNCTION and CONTINUOUS.
  if (argu.starts_with("-d:")) mask = hxu_string_to_int(hxu_get_argument(1, argu));
  if (argu.starts_with("-dd")) mask |= VMR_LOGGER::SYSTEM;
  if (argu.starts_with("-ddd")) mask |= VMR_LOGGER::FUNCTION | VMR_LOGGER::CONTINUOUS;
  logger.set_level_mask(mask);
  Log(VMR_LOGGER::INFO, "Set debug level to: ", mask);
}

std::vector<std::string> VMR_SESSION::chainsetup_names() const {
  std::vector<std::string> names;
  for (const auto& csetup : chainsetups_rep) names.push_back(csetup->name());
  return names;
}

bool VMR_SESSION::has_chainsetup(const std::string& name) const {
  return std::any_of(chainsetups_rep.begin(), chainsetups_rep.end(),
                     [&](const auto& csetup) { return csetup->name() == name; });
}

bool VMR_SESSION::add_chainsetup(const std::string& name) {
  DBC_REQUIRE(name.empty() != true, "name.empty() != true");
  auto csetup = std::make_unique<VMR_CHAINSETUP>();
  // The name must be set before the setup is handed over, since the check for duplicates compares
  // it.
  csetup->set_name(name);
  return add_chainsetup(std::move(csetup));
}

bool VMR_SESSION::add_chainsetup(std::unique_ptr<VMR_CHAINSETUP> comline_setup) {
  DBC_REQUIRE(comline_setup != nullptr, "comline_setup != 0");
  // Cleared before the checks, so a refused setup leaves nothing selected rather than the previous
  // one. The refused setup is destroyed with the parameter.
  selected_chainsetup_repp = nullptr;
  if (!comline_setup) return false;
  if (has_chainsetup(comline_setup->name())) {
    Log(VMR_LOGGER::INFO,
        "Unable to add chainsetup, chainsetup with the same name already exists.");
    return false;
  }
  // Taken before the move. The list holds owning pointers, so the setup keeps its address when the
  // list grows.
  selected_chainsetup_repp = comline_setup.get();
  chainsetups_rep.push_back(std::move(comline_setup));
  return true;
}

void VMR_SESSION::select_chainsetup(const std::string& name) {
  DBC_REQUIRE(name.empty() != true, "name.empty() != true");
  // An unknown name therefore ends with nothing selected.
  selected_chainsetup_repp = nullptr;
  for (const auto& csetup : chainsetups_rep)
    if (!selected_chainsetup_repp && csetup->name() == name)
      selected_chainsetup_repp = csetup.get();
}

void VMR_SESSION::remove_selected_chainsetup() {
  const VMR_CHAINSETUP* removed = selected_chainsetup_repp;
  const bool connected = connected_chainsetup_repp == removed;
  DBC_REQUIRE(!connected, "connected_chainsetup_repp != selected_chainsetup_repp");
  // A connected setup is in use and must be disconnected first; erasing it would leave
  // connected_chainsetup_repp dangling.
  if (connected) return;
  // Cleared before the setup is destroyed. `removed` is used only to compare addresses. With
  // nothing selected, nothing is removed.
  selected_chainsetup_repp = nullptr;
  std::erase_if(chainsetups_rep, [&](const auto& csetup) { return csetup.get() == removed; });
}

// Answers an empty text when the setup was added and selected, otherwise the reason why not, which
// is logged too.
std::string VMR_SESSION::load_chainsetup(const std::string& filename) {
  DBC_REQUIRE(filename.empty() != true, "filename.empty() != true");
  auto csetup = std::make_unique<VMR_CHAINSETUP>(filename);
  std::string problem = csetup->interpret_result_verbose();
  if (csetup->interpret_result()) {
    // Files that give no name of their own can share the default one. The first keeps it; a later
    // one is named after its file, so that both fit into the session.
    if (csetup->name() == VMR_CHAINSETUP::command_line_name && has_chainsetup(csetup->name()))
      csetup->set_name(filename);
    // Copied because `csetup` is empty after the move, and the message below needs the name.
    const std::string name = csetup->name();
    if (add_chainsetup(std::move(csetup))) return "";
    problem = "Another chainsetup has the name \"" + name + "\".";
  }
  selected_chainsetup_repp = nullptr;
  Log(VMR_LOGGER::INFO, "Error loading chainsetup: ", problem);
  return problem;
}

void VMR_SESSION::save_selected_chainsetup() {
  DBC_REQUIRE(selected_chainsetup_repp != nullptr, "selected_chainsetup_repp != 0");
  if (selected_chainsetup_repp) selected_chainsetup_repp->save();
}

void VMR_SESSION::save_selected_chainsetup_as(const std::string& filename) {
  // Worked out once, so that the requirement and the guard test the same thing.
  const bool possible = selected_chainsetup_repp && !filename.empty();
  DBC_REQUIRE(possible, "selected_chainsetup_repp != 0 && filename.empty() != true");
  if (possible) selected_chainsetup_repp->save_to_file(filename);
}

void VMR_SESSION::connect_chainsetup() {
  DBC_REQUIRE(selected_chainsetup_repp != nullptr, "selected_chainsetup_repp != 0");
  if (!selected_chainsetup_repp) return;
  const bool valid = selected_chainsetup_repp->is_valid();
  DBC_REQUIRE(valid, "selected_chainsetup_repp->is_valid()");
  if (!valid) return;
  Log(VMR_LOGGER::SUBSYSTEM, "Connecting chainsetup");
  // Connecting the connected setup again changes nothing; it isn't disabled and enabled anew.
  if (connected_chainsetup_repp == selected_chainsetup_repp) return;
  // The old setup is disabled before the new one is enabled, so the two are never enabled together
  // by this function.
  if (connected_chainsetup_repp) disconnect_chainsetup();
  // Recorded as connected only afterwards: if enable() throws, the session has no connected setup.
  selected_chainsetup_repp->enable();
  connected_chainsetup_repp = selected_chainsetup_repp;
  Log(VMR_LOGGER::SUBSYSTEM, "Chainsetup connected");
}

// The setup stays in the session, and the selection doesn't change; after this it may be removed.
void VMR_SESSION::disconnect_chainsetup() {
  DBC_REQUIRE(connected_chainsetup_repp != nullptr, "connected_chainsetup_repp != 0");
  if (!connected_chainsetup_repp) return;
  connected_chainsetup_repp->disable();
  connected_chainsetup_repp = nullptr;
  Log(VMR_LOGGER::SUBSYSTEM, "Chainsetup disconnected");
}
