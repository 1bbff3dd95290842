// Calls of the system that need a second look.
#pragma once

#include <sys/types.h>

#include <ctime>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Like `open`, but never answers one of the descriptors 0, 1 and 2, even if they are closed.
int safe_open(const std::string& name, int flags, mode_t mode = 0);

/// Writes everything, unless there is an error: errno says which. Answers how many bytes it wrote.
size_t full_write(int descriptor, std::string_view data);

/// What a symbolic link says. Nothing, with errno, when it can't be read.
std::optional<std::string> read_link(const std::string& name);

/// The names of all entries but "." and "..". Nothing, with errno, when they can't be read.
std::optional<std::vector<std::string>> read_directory(const std::string& name);

/// Sets the times in microseconds, through the descriptor (-1: none), or, when that fails, the name
/// (nullptr: none). `times`: access and modification, or nullptr for now. 0, or -1 with errno.
int set_times(int descriptor, const char* name, const timespec* times);

/// Whether the next line of standard input says yes in the user's language.
bool read_yes();
