#include "system/remap/device.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>
#include <string>
#include <system_error>

namespace {

template <typename Result>
Result checked(Result result, const std::string& call) {
  if (result < 0) throw std::system_error(errno, std::generic_category(), call);
  return result;
}

}  // namespace

File::File(const char* purpose, const char* path, int flags, mode_t mode)
    : descriptor_(
          checked(open(path, flags | O_CLOEXEC, mode), std::string(purpose) + " '" + path + "'")) {}

File::~File() { close(descriptor_); }

uint64_t File::size() const { return checked(lseek(descriptor_, 0, SEEK_END), "lseek"); }

void File::expect(uint64_t offset, uint64_t size) {
  posix_fadvise(descriptor_, static_cast<off_t>(offset), static_cast<off_t>(size),
                POSIX_FADV_WILLNEED);
}

void File::read(uint64_t offset, std::span<std::byte> bytes) {
  while (!bytes.empty()) {
    const ssize_t done = pread(descriptor_, bytes.data(), bytes.size(), static_cast<off_t>(offset));
    if (done < 0 && errno == EINTR) continue;
    if (done == 0) errno = EIO;  // beyond the end
    checked(done == 0 ? -1 : done, "pread");
    offset += done;
    bytes = bytes.subspan(done);
  }
}

void File::write(uint64_t offset, std::span<const std::byte> bytes) {
  while (!bytes.empty()) {
    const ssize_t done =
        pwrite(descriptor_, bytes.data(), bytes.size(), static_cast<off_t>(offset));
    if (done < 0 && errno == EINTR) continue;
    checked(done, "pwrite");
    offset += done;
    bytes = bytes.subspan(done);
  }
}

void File::sync() { checked(fdatasync(descriptor_), "fdatasync"); }

void File::truncate(uint64_t size) {
  checked(ftruncate(descriptor_, static_cast<off_t>(size)), "ftruncate");
}

int32_t File::block_size() const {
  int size = 0;
  checked(ioctl(descriptor_, FIGETBSZ, &size), "FIGETBSZ");
  return size;
}
