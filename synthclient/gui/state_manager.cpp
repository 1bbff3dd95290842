/*
 * Keeps the patch path in a small text file and hands it to the controller, and picks colours for
 * ports. load replaces patch_path only after the keys and the version have proved right, and
 * applies it at once; save writes what the member holds. Both use the controller, so
 * program.controller must be set before.
 */
#include "synthclient/gui/state_manager.hh"

#include <glibmm/miscutils.h>

#include <cstdlib>
#include <fstream>
#include <iostream>

#include "basics/safe_file.h"
#include "synthclient/gui/controller.hh"
#include "synthclient/library/text.hh"

namespace PeloGtk {

namespace {

std::string or_default(const std::string& filename) {
  if (!filename.empty()) return filename;
  const char* home = std::getenv("HOME");
  // HOME goes first, and Glib is asked only when it is unset.
  return (home ? home : Glib::get_home_dir()) + "/.pelogtkrc";
}

}  // namespace

void StateManager::load(const std::string& filename) {
  const std::string path = or_default(filename);
  std::ifstream file(path);
  file.imbue(std::locale::classic());
  if (!file) {
    std::cout << "[StateManager] Unable to open settings file " << path << std::endl;
    return;
  }
  std::cout << "[StateManager] Loading settings from " << path << std::endl;

  std::string version_key, version, path_key, folders;
  file >> version_key >> version >> path_key;
  // Skipping white space first drops the blank after the key; "patch_path /a b:/c" gives "/a
  // b:/c".
  std::getline(file >> std::ws, folders);  // may have blanks
  folders.erase(folders.find_last_not_of(kWhiteSpace) + 1);
  // Words that a short file lacks stay empty, so the first missing one decides which fault is
  // told.
  const char* const fault = version_key != "file_version" ? "Corrupt settings file"
                            : version != "1"              ? "Unknown settings file version number"
                            : path_key != "patch_path"    ? "Corrupt settings file"
                                                          : nullptr;
  if (fault) {
    std::cerr << "[StateManager] " << fault << ", load aborted." << std::endl;
    return;
  }
  patch_path = folders;
  apply_patch_path();
}

void StateManager::save(const std::string& filename) {
  const std::string path = or_default(filename);
  // The error code counts as true when writing failed.
  if (const auto error = ReplaceFile(path, "file_version 1\npatch_path " + patch_path + "\n")) {
    std::cout << "[StateManager] Unable to write to setting file " << path << std::endl;
    program.controller->report("Unable to write to setting file " + path + ": " + error.message());
  } else {
    std::cout << "[StateManager] Saving settings to " << path << std::endl;
  }
}

void StateManager::apply_patch_path() { program.controller->set_patch_path(patch_path); }

uint32_t StateManager::port_colour(const PortModel& port) const {
  switch (port.type) {
    case PortModel::CONTROL:
      return 0x3F8558FF;
    case PortModel::AUDIO:
      return 0x3F5885FF;
    // Other types still get a usable colour, opaque red.
    default:
      std::cerr << "[StateManager] Unknown port type!  Port will be bright red, this is an error."
                << std::endl;
      return 0xFF0000FF;
  }
}

}  // namespace PeloGtk
