// What belongs to a file beside its content.
#pragma once

#include <sys/stat.h>

#include <string>

/// Gives a copy the file's owner, mode, access list, extended attributes and times, as far as its
/// disk and the user's rights allow it: a lack is only told, under the name `shown`.
void keep_attributes(const std::string& path, const struct stat& status, const std::string& copy,
                     const std::string& shown);
