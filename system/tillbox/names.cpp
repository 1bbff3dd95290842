/*
 * Splits, trims and joins file names as plain text; only `same_name` asks the file system.
 * `last_component` finds the cut that the other functions build on, and `trimmed` takes the
 * slashes off either side of it. The views returned point into the caller's text and must not
 * outlive it.
 */
#include "system/tillbox/names.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "system/tillbox/message.h"

namespace {

/// Without the slashes at its end, but for one that is all there is.
std::string_view trimmed(std::string_view name) {
  const size_t last = name.find_last_not_of('/');
  return name.substr(0, last == name.npos ? 1 : last + 1);
}

struct stat directory_status(std::string_view name) {
  struct stat status;
  const std::string directory = directory_name(name);
  if (stat(directory.c_str(), &status) != 0) fail(errno, "%s", {directory});
  return status;
}

}  // namespace

std::string_view last_component(std::string_view name) {
  const size_t last = name.find_last_not_of('/');
  // Only slashes, or nothing: "//" gives its last slash and "" stays empty.
  if (last == name.npos) return name.substr(name.size() - std::min<size_t>(name.size(), 1));
  return name.substr(name.rfind('/', last) + 1);  // npos + 1 is 0
}

std::string_view base_name(std::string_view name) { return trimmed(last_component(name)); }

std::string directory_name(std::string_view name) {
  // For "a/b/" this is "a/", for "//" it is "/". An empty rest means the current directory.
  const std::string_view directory = name.substr(0, name.size() - last_component(name).size());
  return directory.empty() ? "." : std::string(trimmed(directory));
}

bool strip_trailing_slashes(std::string& name) {
  const std::string_view component = last_component(name);
  // Computed before `resize`, as `component` points into `name`.
  const size_t surplus = component.size() - trimmed(component).size();
  name.resize(name.size() - surplus);
  return surplus > 0;
}

std::string join_names(std::string_view directory, std::string_view name) {
  const std::string_view component = last_component(directory);
  std::string result(directory.substr(0, directory.size() - component.size()));
  result += trimmed(component);
  // No slash is added to "/" or to an empty directory, which would turn "f" into "/f".
  if (!result.empty() && result.back() != '/') result += '/';
  name.remove_prefix(std::min(name.find_first_not_of('/'), name.size()));
  return result.append(name);
}

// The entries themselves needn't exist, and two hard links with different names are not the same.
// Differing last components settle it before a directory is examined, so a missing one ends the
// program only when they match.
bool same_name(std::string_view a, std::string_view b) {
  if (base_name(a) != base_name(b)) return false;
  const struct stat first = directory_status(a), second = directory_status(b);
  // Inode numbers are unique only within one device.
  return first.st_ino == second.st_ino && first.st_dev == second.st_dev;
}
