// Turns a device in place into the image that lies in a file on it, as Mapseed recorded it. When it
// was cut off, it completes the work at its next start.

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdio>
#include <exception>
#include <system_error>

#include "system/remap/relocation.h"

int main(int argc, char** argv) try {
  if (argc != 2) {
    std::fprintf(stderr, "Usage: %s DEVICE\n", argv[0]);
    return 1;
  }
  struct stat status;
  const bool is_device = stat(argv[1], &status) == 0 && S_ISBLK(status.st_mode);
  // So that a device that is in use, a mounted one for instance, is refused.
  File device("opening", argv[1], O_RDWR | (is_device ? O_EXCL : 0));
  if (!is_device && flock(device.descriptor(), LOCK_EX | LOCK_NB) != 0)
    throw std::system_error(errno, std::generic_category(), "flock");
  std::setvbuf(stdout, nullptr, _IONBF, 0);
  relocate(device, stdout);
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s: %s\n", argv[0], error.what());
  return 1;
}
