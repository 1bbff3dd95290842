// Leaving the working directory and coming back, however long its name is.
#pragma once

#include <dirent.h>
#include <sys/stat.h>
#include <sys/types.h>

#include <string>

/// The working directory at the time this was made.
class SavedDirectory {
 public:
  SavedDirectory();
  ~SavedDirectory();
  SavedDirectory(const SavedDirectory&) = delete;
  SavedDirectory& operator=(const SavedDirectory&) = delete;

  /// Without it there is no way back.
  bool is_known() const { return descriptor_ >= 0 || !name_.empty(); }
  /// Makes it the working directory again. 0, or -1 with errno.
  int restore() const;

 private:
  int descriptor_;
  std::string name_;  ///< when there is no descriptor
};

/// Like `chdir`, also for names that are too long for the system. After an error the working
/// directory is the one before.
int chdir_long(const std::string& name);

// Calls that take a name relative to an open directory, or to the working directory.
constexpr int FROM_WORKING_DIRECTORY = static_cast<int>(0xFFD19553);
constexpr int STATUS_OF_LINK = 4096;
constexpr int REMOVE_DIRECTORY = 1;

int open_at(int directory, const char* name, int flags, mode_t mode = 0);
/// `flags`: 0 or STATUS_OF_LINK, which doesn't follow links.
int status_at(int directory, const char* name, struct stat* status, int flags);
/// `flags`: 0 or REMOVE_DIRECTORY.
int remove_at(int directory, const char* name, int flags);
/// The stream closes the descriptor.
DIR* read_at(int descriptor);
