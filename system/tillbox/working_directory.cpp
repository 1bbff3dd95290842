/*
 * Remembers the working directory and returns to it, even where its name exceeds what one system
 * call takes. A SavedDirectory holds a descriptor or, failing that, the name, which goes back
 * through chdir_long. That tries a plain chdir first and walks the name piece by piece only if it
 * is refused as too long. The calls at the end swap FROM_WORKING_DIRECTORY for the system's own
 * constant.
 */
#include "system/tillbox/working_directory.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cassert>
#include <cerrno>
#include <cstdlib>
#include <memory>
#include <string_view>
#include <utility>

namespace {

constexpr size_t TOO_LONG = 4096;  // bytes, for the system

int for_system(int directory) { return directory == FROM_WORKING_DIRECTORY ? AT_FDCWD : directory; }

std::string working_directory_name() {
  const std::unique_ptr<char, decltype(&std::free)> name(getcwd(nullptr, 0), std::free);
  return name ? name.get() : "";
}

/// A directory on the way to another one.
class Waypoint {
 public:
  ~Waypoint() { leave(); }

  bool enter(std::string_view name) {
    const int next = open_at(descriptor_, std::string(name).c_str(), O_PATH | O_DIRECTORY);
    if (next < 0) return false;
    // Only now, since the new name was looked up relative to the old descriptor.
    leave();
    descriptor_ = next;
    return true;
  }
  int descriptor() const { return descriptor_; }

 private:
  void leave() {
    if (descriptor_ == FROM_WORKING_DIRECTORY) return;
    // The destructor runs after a failed step, too, and close must not replace the error that the
    // caller will read.
    const int error = errno;
    close(descriptor_);
    errno = error;
  }
  int descriptor_ = FROM_WORKING_DIRECTORY;
};

/// Takes a part from the front of the name, with the slashes behind it.
std::string_view take(std::string_view& name, size_t length) {
  const std::string_view part = name.substr(0, length);
  // With "a//b" and length 1 the part is "a" and "b" remains. A slash left in front would make the
  // next step start at the root again.
  name.remove_prefix(std::min(name.find_first_not_of('/', length), name.size()));
  return part;
}

int too_long() {
  errno = ENAMETOOLONG;
  return -1;
}

/// `chdir` in steps that are short enough.
int chdir_in_steps(std::string_view name) {
  assert(name.size() >= TOO_LONG);
  Waypoint place;
  const size_t slashes = name.find_first_not_of('/');
  if (slashes == name.npos) return too_long();
  if (slashes == 2) {  // "//host/share" may be a root of its own
    const size_t end = name.find('/', 3);
    if (end == name.npos) return too_long();
    if (!place.enter(take(name, end))) return -1;
  } else if (slashes > 0) {
    if (!place.enter("/")) return -1;
    name.remove_prefix(slashes);
  }
  while (name.size() >= TOO_LONG) {
    // The part has at most 4095 bytes, which leaves one for the terminating null.
    const size_t end = name.rfind('/', TOO_LONG - 1);
    if (end == name.npos) return too_long();
    if (!place.enter(take(name, end))) return -1;
  }
  // Nothing is left if the name ended in slashes behind the last part.
  if (!name.empty() && !place.enter(name)) return -1;
  // The working directory changes only here, so a failed step leaves it as it was.
  return fchdir(place.descriptor());
}

}  // namespace

SavedDirectory::SavedDirectory() : descriptor_(open(".", O_PATH | O_DIRECTORY | O_CLOEXEC)) {
  if (descriptor_ < 0) name_ = working_directory_name();
}

SavedDirectory::~SavedDirectory() {
  if (descriptor_ >= 0) close(descriptor_);
}

int SavedDirectory::restore() const {
  return descriptor_ >= 0 ? fchdir(descriptor_) : chdir_long(name_);
}

int chdir_long(const std::string& name) {
  const int result = chdir(name.c_str());
  // A short name can get this error for a single overlong component, which steps can't help.
  if (result == 0 || errno != ENAMETOOLONG || name.size() < TOO_LONG) return result;
  return chdir_in_steps(name);
}

int open_at(int directory, const char* name, int flags, mode_t mode) {
  return openat(for_system(directory), name, flags, mode);
}

int status_at(int directory, const char* name, struct stat* status, int flags) {
  return fstatat(for_system(directory), name, status,
                 flags == STATUS_OF_LINK ? AT_SYMLINK_NOFOLLOW : 0);
}

int remove_at(int directory, const char* name, int flags) {
  return unlinkat(for_system(directory), name, flags == REMOVE_DIRECTORY ? AT_REMOVEDIR : 0);
}

DIR* read_at(int descriptor) { return fdopendir(descriptor); }
