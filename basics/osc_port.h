// For programs that leave it to liblo which port they get.
#pragma once

#include <unistd.h>

#include <cstdlib>

/// What `lo_server_new` takes for any free port. The library looks for one by std::rand(), sixteen
/// times: of many programs that start in the same second, all would look in the same places, and
/// the last ones find none.
inline const char* AnyOscPort() {
  [[maybe_unused]] static const bool is_seeded = (std::srand(getpid()), true);
  return nullptr;
}
