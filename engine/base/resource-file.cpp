/*
 * Keeps a settings file in two forms: a map for looking up values, and a list of entries with the
 * text to write back. `load` and `set_resource` update both, while `save` writes the entries
 * alone, so a change made only to the map would not reach the file.
 */
#include "base/resource-file.h"

#include <fstream>

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"
#include "basics/safe_file.h"

namespace {
constexpr MODULE_LOG Log("resource-file.cpp");
}  // namespace

RESOURCE_FILE::RESOURCE_FILE(const std::string& file_name) : file_name_(file_name) {
  if (!file_name.empty()) load();
}

void RESOURCE_FILE::load() {
  Log(VMR_LOGGER::FUNCTION, "Loading file ", file_name_, ".");
  entries_.clear();
  modified_ = false;
  std::ifstream file(file_name_);
  for (std::string line; std::getline(file, line);) {
    if (line.starts_with('#')) {
      entries_.push_back({std::nullopt, line});
      continue;
    }
    const std::string setting = hxu_remove_leading_spaces(line);
    // An equals sign anywhere goes before a space: "a b = c" has the key "a b", while "a b" has
    // the key "a". A line with neither, such as a blank one, gets no entry and isn't written back.
    size_t separator = setting.find('=');
    if (separator == setting.npos) separator = setting.find(' ');
    if (separator == setting.npos) continue;

    const std::string key = hxu_remove_trailing_spaces(setting.substr(0, separator));
    std::string value = hxu_remove_surrounding_spaces(setting.substr(separator + 1));
    // A backslash at the end joins the next line: "a = 1,\" and "2" give the value "1,2". The
    // entry keeps both lines, with the backslash, for saving.
    while (value.ends_with('\\')) {
      value.pop_back();
      std::string next;
      if (!std::getline(file, next)) break;
      next = hxu_remove_surrounding_spaces(next);
      value += next;
      line += "\n" + next;
    }
    values_[key] = value;
    entries_.push_back({key, line});
  }
}

void RESOURCE_FILE::save() {
  Log(VMR_LOGGER::OBJECTS, "Saving file ", file_name_, ".");
  std::string content;
  for (const Entry& entry : entries_) content += entry.text + "\n";
  const std::error_code error = ReplaceFile(file_name_, content);
  modified_ = static_cast<bool>(error);
  if (error) Log(VMR_LOGGER::ERROR, "Unable to save file ", file_name_, ": ", error.message(), ".");
}

std::string RESOURCE_FILE::resource(const std::string& key) const {
  const auto found = values_.find(key);
  // Looked up with `find`, because operator[] would add the unknown key.
  return found == values_.end() ? "" : found->second;
}

void RESOURCE_FILE::set_resource(const std::string& key, const std::string& value) {
  values_[key] = value;
  const std::string text = key + " = " + value;
  bool found = false;
  // No stop at the first match: a key that the file holds twice has two entries, and the last one
  // decides at the next load. Comments have no key and so never match, not even an empty one.
  for (Entry& entry : entries_) {
    if (entry.key != key) continue;
    entry.text = text;
    found = true;
  }
  if (!found) entries_.push_back({key, text});
  modified_ = true;
}

std::vector<std::string> RESOURCE_FILE::keys() const {
  std::vector<std::string> keys;
  for (const auto& [key, value] : values_) keys.push_back(key);
  return keys;
}
