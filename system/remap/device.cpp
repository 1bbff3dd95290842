/*
 * Reads and writes a device or an image file at given offsets, and makes sure that nobody else
 * uses it meanwhile. Each File owns one descriptor from constructor to destructor, and failed
 * calls become exceptions through `checked`. OwnDevice opens the path first, then locks it if it
 * is a file, and finally tries the loop devices that are attached to it.
 */
#include "system/remap/device.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <linux/loop.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <system_error>

namespace {

// For calls that return a negative number and set errno when they fail; other results pass
// through.
template <typename Result>
Result checked(Result result, const std::string& call) {
  if (result < 0) throw std::system_error(errno, std::generic_category(), call);
  return result;
}

bool is_block_device(const char* path) {
  struct stat status;
  return stat(path, &status) == 0 && S_ISBLK(status.st_mode);
}

}  // namespace

File::File(const char* purpose, const char* path, int flags, mode_t mode)
    : descriptor_(
          checked(open(path, flags | O_CLOEXEC, mode), std::string(purpose) + " '" + path + "'")) {}

File::~File() { close(descriptor_); }

// Seeking to the end also works for a block device, whose st_size is 0. The moved position doesn't
// matter, since pread and pwrite take their own.
uint64_t File::size() const { return checked(lseek(descriptor_, 0, SEEK_END), "lseek"); }

// Only a hint, so its result is ignored.
void File::expect(uint64_t offset, uint64_t size) {
  posix_fadvise(descriptor_, static_cast<off_t>(offset), static_cast<off_t>(size),
                POSIX_FADV_WILLNEED);
}

void File::read(uint64_t offset, std::span<std::byte> bytes) {
  // A call may transfer less than was asked for, so this goes on behind the part that is done, and
  // repeats a call that a signal interrupted.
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

std::vector<std::string> loop_devices(const File& file) {
  struct stat wanted;
  checked(fstat(file.descriptor(), &wanted), "fstat");
  std::vector<std::string> devices;
  std::error_code ignored;
  for (const auto& entry : std::filesystem::directory_iterator("/dev", ignored)) {
    if (!entry.path().filename().string().starts_with("loop") || !entry.is_block_file(ignored))
      continue;
    const int device = open(entry.path().c_str(), O_RDONLY | O_CLOEXEC);
    loop_info64 loop;
    // Fails for a loop device without a file, and also when the open above failed and `device` is
    // -1; both count as unused.
    const bool is_used = ioctl(device, LOOP_GET_STATUS64, &loop) == 0;
    close(device);
    if (is_used && loop.lo_device == wanted.st_dev && loop.lo_inode == wanted.st_ino)
      devices.push_back(entry.path());
  }
  return devices;
}

// O_EXCL refuses a device that is in use, but not one that is so through a loop device, and means
// nothing for a file.
OwnDevice::OwnDevice(const char* path)
    : File("opening", path, O_RDWR | (is_block_device(path) ? O_EXCL : 0)) {
  // The lock lasts as long as the descriptor. A lock held elsewhere is reported as EBUSY, the same
  // error that O_EXCL gives for a device.
  if (!is_block_device(path) && flock(descriptor(), LOCK_EX | LOCK_NB) != 0)
    throw std::system_error(errno == EWOULDBLOCK ? EBUSY : errno, std::generic_category(),
                            std::string("another program is at work on '") + path + "'");
  // Opening is the whole test: it throws if the loop device is mounted, and the temporary File
  // closes it again at once.
  for (const std::string& loop : loop_devices(*this))
    File("opening", loop.c_str(), O_RDONLY | O_EXCL);
}
