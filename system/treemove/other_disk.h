// Moves files to other disks. Many share the two flushes that this takes.
#pragma once

#include <sys/stat.h>

#include <string>

/// For the beginning: from now on, signals that end the program remove what is half moved.
/// `program` is its name in messages.
void begin_moves(const char* program);

/// Copies a file, which is moved at the latest by `finish_moves`. `status` is from before. Reports
/// what stays, and why.
void move_to_other_disk(const std::string& path, const std::string& destination,
                        const struct stat& status);

/// Now all files are moved, or reported.
void finish_moves();

/// For who finds it in a workshop. It may wait for this one, too: so this one finishes first.
void wait_for_other_run();
