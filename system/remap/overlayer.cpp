// Turns a device in place into the image that lies in a file on it, as Mapseed recorded it. When it
// was cut off, it completes the work at its next start.

#include <cstdio>
#include <exception>

#include "system/remap/device.h"
#include "system/remap/relocation.h"

int main(int argc, char** argv) try {
  if (argc != 2) {
    std::fprintf(stderr, "Usage: %s DEVICE\n", argv[0]);
    return 1;
  }
  OwnDevice device(argv[1]);
  std::setvbuf(stdout, nullptr, _IONBF, 0);
  relocate(device, stdout);
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s: %s\n", argv[0], error.what());
  return 1;
}
