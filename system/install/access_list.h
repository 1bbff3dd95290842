// Permissions of files with access control lists; where the file system has none, by their mode.
#pragma once

#include <sys/stat.h>

#include <string>

/// Gives the file exactly this mode: entries for further users go. With a descriptor (or else -1),
/// the name may lead elsewhere by now. Reports a failure, under the name `shown`, and answers
/// false.
bool set_permissions(const std::string& file, int descriptor, mode_t mode,
                     const std::string& shown);

/// Gives the file the source's entries, or as much of them as is possible, and this mode. Reports
/// what was lost, and answers false.
bool copy_permissions(const std::string& source, const std::string& file, mode_t mode,
                      const std::string& shown);

/// 1 when the file has entries for more than owner, group and others, 0 when not, -1 with errno.
int has_access_list(const std::string& file, const struct stat& status);
