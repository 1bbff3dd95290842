/*
 * Turns a list of patch files into text, a version line and then one "patch" line for each name,
 * and back. Both ways use start_of, so a name shortened on writing is completed with the session
 * file's folder on reading. The writer leaves out names that the reader, which stops at the line's
 * end and trims blanks, would give back changed.
 */
#include "synthclient/gui/session.hh"

#include <fstream>
#include <iostream>

#include "synthclient/library/text.hh"

namespace PeloGtk {

namespace {

/// With its "/"; "" of a name without any.
std::string start_of(const std::string& file) { return file.substr(0, file.rfind('/') + 1); }

}  // namespace

std::string session_text(const std::string& session_file,
                         const std::vector<std::string>& patch_files, ClientHooks& hooks) {
  const std::string folder = start_of(session_file);
  std::string text = "version 1\n";
  int unnamed = 0;
  for (std::string name : patch_files) {
    if (name.empty()) {
      unnamed++;
      continue;
    }
    // For a name of nothing but blanks the search gives npos, and npos + 1 is 0, so it is caught
    // as well.
    if (name.find('\n') != name.npos || name.find_last_not_of(kWhiteSpace) + 1 < name.size()) {
      hooks.error("Missing in the session, since its name has a line break or ends in a blank: " +
                  clean_text(name));
      continue;
    }
    // For the session "/s/live", "/s/a.pelo" is written as "a.pelo", while "/t/b.pelo" stays
    // whole.
    if (!folder.empty() && name.starts_with(folder)) {
      const std::string rest = name.substr(folder.size());
      // The reader would take these for something else.
      if (rest.find_first_of("/" + std::string(kWhiteSpace)) != 0) name = rest;
    }
    text += "patch " + name + "\n";
  }
  if (unnamed > 0) {
    hooks.error("Patches missing in the session, since they have never been saved: " +
                std::to_string(unnamed) + ". Save them, and then the session once more.");
  }
  return text;
}

std::vector<std::string> read_session(const std::string& session_file, ClientHooks& hooks) {
  std::vector<std::string> patch_files;
  // Each use comes before the first name is read, so the list returned is empty.
  const auto fail = [&](const std::string& text) {
    std::cout << "[Loader] " << text << std::endl;
    hooks.error(clean_text(session_file + ": " + text));
    return patch_files;
  };
  std::ifstream file(session_file);
  file.imbue(std::locale::classic());
  if (!file) return fail("Unable to open session file " + session_file);
  std::cout << "[Loader] Loading session from " << session_file << std::endl;

  std::string word;
  if (!(file >> word) || word != "version") return fail("Corrupt session file.");
  if (!(file >> word) || word != "1") return fail("Unrecognised session file version.");
  while (file >> word) {
    if (word != "patch") {
      hooks.error(clean_text(session_file + ": What follows \"" + word + "\" isn't loaded."));
      break;
    }
    std::string name;
    std::getline(file, name);  // may have blanks
    // If the line has only blanks, npos as the length erases all of it, and the name is skipped
    // below.
    name.erase(0, name.find_first_not_of(kWhiteSpace));
    name.erase(name.find_last_not_of(kWhiteSpace) + 1);
    if (name.empty()) continue;
    patch_files.push_back(name.starts_with("/") ? name : start_of(session_file) + name);
  }
  return patch_files;
}

}  // namespace PeloGtk
