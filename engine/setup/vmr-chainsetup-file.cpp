/*
 * Turns a chain setup file into a list of options and writes the present setup back as text.
 * Loading skips lines that begin with # and splits the rest into words, which are merged once all
 * lines are read. Saving builds the complete text in memory, section by section, and checks it
 * before the file is touched. Both throw VMR_ERROR on failure, and the caller's options or the
 * remembered file name are assigned only after the checks have passed.
 */
#include <fstream>
#include <iostream>

#include "base/command-line-args.h"
#include "base/vmr-error.h"
#include "basics/safe_file.h"
#include "setup/vmr-chainsetup-impl.h"

namespace {

/// A word that goes on in the next line, where nobody can read it; empty when there is none.
std::string BrokenWord(const std::string& text) {
  size_t start = text.npos;  // behind the quotes that are open
  for (size_t n = 0; n < text.size(); ++n) {
    // A backslash takes the next character with it, so an escaped quote neither opens nor closes a
    // word.
    if (text[n] == '\\')
      ++n;
    else if (text[n] == '"')
      start = start == text.npos ? n + 1 : text.npos;
    else if (text[n] == '\n' && start != text.npos)
      return text.substr(start, text.find('"', n) - start);
  }
  return "";
}

}  // namespace

void VMR_CHAINSETUP::load_from_file(const std::string& filename,
                                    std::vector<std::string>& options) const {
  DBC_REQUIRE(is_enabled() != true, "is_enabled() != true");
  std::ifstream file(filename);
  std::vector<std::string> words;
  for (std::string line; std::getline(file, line);) {
    // Only a # in the first column makes a comment; one further in is split with its line.
    if (line.starts_with('#')) continue;
    for (std::string& word : hxu_split_words_quoted(line)) {
      Log(VMR_LOGGER::SYSTEM, "Adding \"", word, "\" to options (loaded from \"", filename, "\").");
      words.push_back(std::move(word));
    }
  }
  // A directory opens, but doesn't read.
  if (!file.is_open() || file.bad())
    throw VMR_ERROR("VMR_CHAINSETUP", "Couldn't open setup read file: \"" + filename + "\".");
  options = COMMAND_LINE_ARGS::merge_option_values(words);
}

void VMR_CHAINSETUP::save_to_file(const std::string& filename) {
  std::string text = "# volmira chainsetup file\n\n";
  const auto section = [&](const char* title, const std::string& options) {
    text += std::string("# ") + title + " \n" + options + "\n\n";
  };
  section("general", parser_rep.general_options_to_string());
  if (const std::string midi = parser_rep.midi_to_string(); !midi.empty()) section("MIDI", midi);
  section("audio inputs", parser_rep.inputs_to_string());
  section("audio outputs", parser_rep.outputs_to_string());
  if (const std::string options = parser_rep.chains_to_string(); !options.empty())
    section("chain operators and controllers", options);

  // Loading goes line by line, so a quoted word with a line break would come back in pieces.
  // Checking first keeps the old file intact.
  if (const std::string word = BrokenWord(text); !word.empty())
    throw VMR_ERROR("VMR_CHAINSETUP", "A name with a line break can't be saved: \"" +
                                          hxu_replace_all(word, "\n", "\\n") + "\".");
  // A true result means failure here.
  if (ReplaceFile(filename, text)) {
    std::cerr << "Going to throw an exception...\n";
    throw VMR_ERROR("VMR_CHAINSETUP", "Couldn't open setup save file: \"" + filename + "\".");
  }
  setup_filename_rep = filename;
}

void VMR_CHAINSETUP::save() {
  // Without a remembered file name, a setup called mix goes to mix.vmc, which save_to_file() then
  // remembers.
  save_to_file(setup_filename_rep.empty() ? name() + ".vmc" : setup_filename_rep);
}
