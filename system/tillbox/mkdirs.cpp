/*
 * Creates a directory together with its missing parents, or adjusts one that exists. A missing
 * path is walked with one `chdir` per component, creating what isn't there, then the last
 * directory is made and the process goes back to where it started. Parents that need a temporary
 * mode are collected on the way and get their final one after that return. Working directory and
 * umask belong to the whole process, so other threads would notice the changes in between.
 */
#include "system/tillbox/mkdirs.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <vector>

#include "system/tillbox/message.h"
#include "system/tillbox/names.h"
#include "system/tillbox/working_directory.h"

namespace {

constexpr mode_t SPECIAL_BITS = S_ISUID | S_ISGID | S_ISVTX;

bool is_directory(const std::string& name) {
  struct stat status;
  return stat(name.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

class DirectoryMaker {
 public:
  DirectoryMaker(const std::string& path, const NewDirectories& wanted)
      : path_(path), wanted_(wanted) {
    // With a slash left at the end, `make_parents` would take the last directory for a parent and
    // find no component after it.
    strip_trailing_slashes(path_);
  }

  /// For a path that doesn't exist.
  bool make(int& return_error) {
    const SavedDirectory start;
    // Without a known way back nothing is entered, and every step uses the whole path up to its
    // component.
    if (start.is_known()) enter_root();
    // Parents get exactly the mode asked for. The umask is back before `make_last`, so it does
    // limit the last directory: 0777 under 022 becomes 0755.
    const mode_t old_umask = umask(0);
    const bool has_parents = make_parents();
    umask(old_umask);
    bool success = has_parents && make_last();

    int error = 0;
    if (walks_ && start.restore() != 0) return_error = error = errno;
    // Deepest first: once an upper directory loses its search permission, those below it can't be
    // reached by name.
    for (auto parent = protected_.rbegin(); parent != protected_.rend(); ++parent) {
      // After a failed return a relative name would start from the wrong directory; an absolute
      // one still holds.
      if (error != 0 && path_[0] != '/') {
        report(0, "cannot change permissions of %s", {*parent});
      } else if (chmod(parent->c_str(), wanted_.parent_mode) != 0) {
        report(errno, "cannot change permissions of %s", {*parent});
      } else {
        continue;
      }
      success = false;
    }
    return success;
  }

  /// Gives the last directory its owner and mode. It is called `shown` in messages.
  bool finish(const std::string& name, const std::string& shown, int flags = 0) const {
    // The owner comes first, since a change of owner can clear the set-id bits that `chmod` then
    // sets.
    bool success = change_owner(name, shown, flags);
    if ((wanted_.mode & SPECIAL_BITS) != 0 && chmod(name.c_str(), wanted_.mode) != 0) {
      report(errno, "cannot change permissions of %s", {shown});
      success = false;
    }
    return success;
  }

 private:
  /// Short steps, from one directory into the next, work for paths of any length.
  void enter_root() {
    // Counts the leading slashes. None means a relative path, which is walked from here. Exactly
    // two are kept apart, because POSIX allows "//" a meaning of its own; three or more equal one.
    const size_t slashes = std::min(path_.find_first_not_of('/'), path_.size());
    walks_ = slashes == 0 || chdir(slashes == 2 ? "//" : "/") == 0;
  }

  // Makes and enters each component that a slash follows, and leaves `last_` at the final one. For
  // "a//b/c" the prefixes are "a" and "a//b", and `last_` goes from 0 to 3 to 5.
  bool make_parents() {
    // Only the user may come in before all is as it should be.
    const bool protects = (wanted_.parent_mode & (S_IWUSR | S_IXUSR)) != (S_IWUSR | S_IXUSR) ||
                          (changes_owner() && (wanted_.parent_mode & SPECIAL_BITS) != 0);
    // 0555 lacks the user's write bit, so nothing could be made inside; such a parent is 0700
    // until the end. 0755 needs no detour.
    const mode_t mode = protects ? S_IRWXU : wanted_.parent_mode;

    last_ = std::min(path_.find_first_not_of('/'), path_.size());
    for (size_t end; (end = path_.find('/', last_)) != path_.npos;) {
      const std::string prefix = path_.substr(0, end), name = reachable(end);
      const int error = mkdir(name.c_str(), mode) == 0 ? 0 : errno;
      if (error == 0) {
        announce(prefix);
        // Noted before the owner changes, so that it gets its mode even if that fails.
        if (protects) protected_.push_back(prefix);
        if (!change_owner(name, prefix, AT_SYMLINK_NOFOLLOW)) return false;
      }
      // An existing parent makes `mkdir` fail and is still fine if it can be entered. When both
      // calls fail, the reason from `mkdir` is reported.
      if (walks_ ? chdir(name.c_str()) != 0 : error != 0 && !is_directory(name)) {
        if (error == 0) {
          report(errno, "cannot chdir to directory %s", {prefix});
        } else {
          report(error, "cannot create directory %s", {prefix});
        }
        return false;
      }
      last_ = path_.find_first_not_of('/', end);
    }
    return true;
  }

  bool make_last() {
    const std::string name = reachable(path_.size());
    int flags = AT_SYMLINK_NOFOLLOW;
    if (mkdir(name.c_str(), wanted_.mode) != 0) {
      const int error = errno;
      if (!is_directory(name)) {
        report(error, "cannot create directory %s", {path_});
        return false;
      }
      // Something else was there first, perhaps a link to a directory, which is then followed.
      flags = 0;
    }
    announce(path_);
    return finish(name, path_, flags);
  }

  /// The name, from here, of the component that begins at `last_` and ends there.
  std::string reachable(size_t end) const {
    return walks_ ? path_.substr(last_, end - last_) : path_.substr(0, end);
  }

  void announce(const std::string& name) const {
    if (wanted_.announcement) report(0, wanted_.announcement, {name});
  }

  bool changes_owner() const {
    return wanted_.owner != static_cast<uid_t>(-1) || wanted_.group != static_cast<gid_t>(-1);
  }

  /// `flags`: AT_SYMLINK_NOFOLLOW for a new directory. The parent's owner may have replaced it.
  bool change_owner(const std::string& name, const std::string& shown, int flags) const {
    if (!changes_owner() ||
        fchownat(AT_FDCWD, name.c_str(), wanted_.owner, wanted_.group, flags) == 0)
      return true;
    report(errno, "cannot change owner and/or group of %s", {shown});
    return false;
  }

  std::string path_;
  // Not a copy: the caller's object has to live as long as this one.
  const NewDirectories& wanted_;
  // Whether the working directory is the one that holds the component at `last_`.
  bool walks_ = false;
  size_t last_ = 0;                     ///< where the next component begins
  std::vector<std::string> protected_;  ///< they get their mode when all is in them
};

}  // namespace

bool make_directories(const std::string& path, const NewDirectories& wanted, int& return_error) {
  struct stat status;
  if (stat(path.c_str(), &status) == 0) {
    if (!S_ISDIR(status.st_mode)) {
      report(0, "%s exists but is not a directory", {path});
      return false;
    }
    return wanted.keeps_existing || DirectoryMaker(path, wanted).finish(path, path);
  }
  // An empty path gives ENOENT too, but there is nothing to create.
  if (errno != ENOENT || path.empty()) {
    report(errno, "%s", {path});
    return false;
  }
  return DirectoryMaker(path, wanted).make(return_error);
}
