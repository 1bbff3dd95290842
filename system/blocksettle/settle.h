// The whole work: which content goes where, and its move.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "system/blocksettle/mover.h"

struct Settings {
  bool is_read_only = false, shows_summary = false, shows_steps = false;
  int verbose = 0;
  int64_t pool_size = 512;                ///< buffers
  std::optional<int64_t> bad_inode;       ///< its content stays where it is
  std::optional<std::string> priorities;  ///< "=5 12 13": inodes 12 and 13 have priority 5
};

/// Decides on a place for everything, file by file. Only reads, and may be cut off. Throws a
/// Failure when the file system is damaged, since to move anything would then do more harm.
Relocation make_plan(FileSystem& files, const Settings& settings, Display& display);

/// Moves everything to its place. Whatever ends the program meanwhile destroys the file system.
/// Answers how many errors there were; the user was told.
int carry_out(const Relocation& relocation, FileSystem& files, Device& device,
              const Settings& settings, Display& display);
