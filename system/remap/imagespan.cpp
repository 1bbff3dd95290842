// Creates an empty image file that is as large as a device: the device can become what is built in
// it.

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>

#include <cerrno>
#include <cstdio>
#include <exception>
#include <stdexcept>
#include <string>
#include <system_error>

#include "system/remap/device.h"

namespace {

uint64_t device_size(const char* path) {
  const File device("opening", path, O_RDONLY);
  uint64_t bytes;
  if (ioctl(device.descriptor(), BLKGETSIZE64, &bytes) < 0)
    throw std::system_error(errno, std::generic_category(), std::string("opening '") + path + "'");
  return bytes;
}

}  // namespace

int main(int argc, char** argv) try {
  if (argc != 3) {
    std::printf("Usage: %s DEVICE IMAGE\n", argv[0]);
    return 1;
  }
  const uint64_t bytes = device_size(argv[1]);
  File image("creating", argv[2], O_WRONLY | O_CREAT, 0600);
  // O_CREAT without O_TRUNC also opens a file that already exists, so this check keeps old data
  // from being cut or mixed into the new image.
  if (image.size() > 0) throw std::runtime_error(std::string("'") + argv[2] + "' isn't empty");
  const int32_t bsize = image.block_size();
  // Blocks are counted in int32_t, so a device with more than INT32_MAX whole blocks is refused.
  if (bytes / bsize > INT32_MAX) throw std::runtime_error("the device has too many blocks");
  // A partial block at the device's end is left out: 1,000,000 bytes in blocks of 4096 give 244
  // blocks, hence 999,424 bytes.
  image.truncate(bytes / bsize * bsize);
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s: %s\n", argv[0], error.what());
  return 1;
}
