// Directories with all their missing parents.
#pragma once

#include <sys/types.h>

#include <string>

struct NewDirectories {
  mode_t mode = 0755;         ///< of the last one
  mode_t parent_mode = 0755;  ///< of those above it, as far as they are new
  uid_t owner = -1;           ///< -1: the user
  gid_t group = -1;
  /// An existing directory stays as it is. Otherwise it gets owner and group, and the mode when
  /// that has set-id or sticky bits.
  bool keeps_existing = false;
  const char* announcement = nullptr;  ///< for `report`, with each new directory's name
};

/// Reports what fails. Umask and working directory are the same afterwards; `return_error` is set
/// to an errno when there was no way back to the working directory, and else left alone.
bool make_directories(const std::string& path, const NewDirectories& wanted, int& return_error);
