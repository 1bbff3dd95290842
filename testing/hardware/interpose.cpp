// Loaded into programs by testing/with-hardware: system calls on the devices that we play go to
// them, all others on to the C library.

// With it, open and open64 would be one name here.
#undef _FILE_OFFSET_BITS

#include <dlfcn.h>
#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "hardware/device.h"

namespace {

constexpr int kMaxDescriptors = 4096;
// Indexed by descriptor number; null marks a descriptor that isn't ours. The table owns its
// devices: Open() puts them in and close() takes them out and deletes them. The entries are atomic
// because threads look them up without a lock.
std::array<std::atomic<Device*>, kMaxDescriptors> devices;

Device* Find(int descriptor) {
  if (descriptor < 0 || descriptor >= kMaxDescriptors) return nullptr;
  return devices[descriptor].load(std::memory_order_acquire);
}

/// The C library's own function of that name.
template <typename Function>
Function* Next(const char* name) {
  // RTLD_NEXT searches the libraries after this one, so a wrapper doesn't find itself. Callers
  // keep the result in a static, which limits the search to the first call that needs it.
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

/// Turns a negative error number into the way in which system calls fail.
template <typename Result>
Result Answer(Result result) {
  // Counts and descriptors pass unchanged, while -EAGAIN becomes -1 with errno set to EAGAIN.
  // Devices can therefore return their errors without touching errno.
  if (result >= 0) return result;
  errno = static_cast<int>(-result);
  return -1;
}

using Opener = std::unique_ptr<Device> (*)(int flags);

Opener FindOpener(const char* path) {
  if (std::strncmp(path, "/dev/", 5) != 0) return nullptr;
  if (std::strcmp(path, "/dev/snd/seq") == 0) return OpenSequencer;
  if (std::strcmp(path, "/dev/dsp") == 0 || std::strcmp(path, "/dev/dsp0") == 0 ||
      std::strcmp(path, "/dev/sound/dsp") == 0)
    return OpenDsp;
  if (std::strcmp(path, "/dev/mixer") == 0) return OpenMixer;
  if (std::strcmp(path, "/dev/fb0") == 0) return OpenFramebuffer;
  if (std::strcmp(path, "/dev/tty0") == 0) return OpenConsole;
  return nullptr;
}

int Open(const char* path, int flags, mode_t mode) {
  static const auto next = Next<int(const char*, int, ...)>("open64");
  const Opener opener = FindOpener(path);
  // Both open() and open64() end here, so ordinary files are opened through open64 in either case.
  if (!opener) return next(path, flags, mode);
  std::unique_ptr<Device> device = opener(flags);
  // errno stays as the opener left it.
  if (!device) return -1;
  const int descriptor = device->descriptor();
  // This also catches a device whose own descriptor could not be made. The unique_ptr still owns
  // the device here and destroys it.
  if (descriptor < 0 || descriptor >= kMaxDescriptors) return Answer(-EMFILE);
  // Pairs with the acquire in Find(): a thread that sees the pointer also sees the finished
  // device. The number is a real one from the kernel, so it can't collide with another open file.
  devices[descriptor].store(device.release(), std::memory_order_release);
  return descriptor;
}

/// Where the kernel has no sound card to describe, the stand-in is described. Answers `path` or
/// `place`.
const char* Place(const char* path, std::string& place) {
  constexpr char kCards[] = "/proc/asound";
  if (std::strncmp(path, kCards, std::strlen(kCards)) != 0 ||
      access("/proc/asound/card0", F_OK) == 0)
    return path;
  // /proc/asound/cards becomes SOUND_CARDS followed by /cards. The answer points into `place`, so
  // the caller's string has to outlive its use.
  place = SOUND_CARDS + std::string(path + std::strlen(kCards));
  return place.c_str();
}

mode_t ModeOf(int flags, va_list arguments) {
  return flags & (O_CREAT | O_TMPFILE) ? va_arg(arguments, mode_t) : 0;
}

}  // namespace

extern "C" {

int open(const char* path, int flags, ...) {
  va_list arguments;
  va_start(arguments, flags);
  const mode_t mode = ModeOf(flags, arguments);
  va_end(arguments);
  return Open(path, flags, mode);
}

int open64(const char* path, int flags, ...) {
  va_list arguments;
  va_start(arguments, flags);
  const mode_t mode = ModeOf(flags, arguments);
  va_end(arguments);
  return Open(path, flags, mode);
}

// By these the C++ library opens files and lists folders.
FILE* fopen64(const char* path, const char* mode) {
  static const auto next = Next<FILE*(const char*, const char*)>("fopen64");
  std::string place;
  return next(Place(path, place), mode);
}

int openat(int folder, const char* path, int flags, ...) {
  va_list arguments;
  va_start(arguments, flags);
  const mode_t mode = ModeOf(flags, arguments);
  va_end(arguments);
  static const auto next = Next<int(int, const char*, int, ...)>("openat");
  std::string place;
  return next(folder, Place(path, place), flags, mode);
}

// The fortified headers of the C library call these when open() is given no mode, hence the 0.
int __open_2(const char* path, int flags) { return Open(path, flags, 0); }
int __open64_2(const char* path, int flags) { return Open(path, flags, 0); }

int ioctl(int descriptor, unsigned long command, ...) {
  va_list arguments;
  va_start(arguments, command);
  void* record = va_arg(arguments, void*);
  va_end(arguments);
  if (Device* device = Find(descriptor)) return Answer(device->Control(command, record));
  static const auto next = Next<int(int, unsigned long, ...)>("ioctl");
  return next(descriptor, command, record);
}

ssize_t write(int descriptor, const void* bytes, size_t size) {
  if (Device* device = Find(descriptor)) return Answer(device->Write(bytes, size));
  static const auto next = Next<ssize_t(int, const void*, size_t)>("write");
  return next(descriptor, bytes, size);
}

ssize_t read(int descriptor, void* bytes, size_t size) {
  if (Device* device = Find(descriptor)) return Answer(device->Read(bytes, size));
  static const auto next = Next<ssize_t(int, void*, size_t)>("read");
  return next(descriptor, bytes, size);
}

int close(int descriptor) {
  // The entry is cleared before the real close, because the kernel may give the number to another
  // thread's open() right afterwards. The device's descriptor itself is closed by the call below,
  // so a destructor must not close it too. Sequencer's destructor comes back through here for its
  // other sockets, which have no entry.
  if (Find(descriptor)) delete devices[descriptor].exchange(nullptr);
  static const auto next = Next<int(int)>("close");
  return next(descriptor);
}

int ppoll(pollfd* entries, nfds_t count, const timespec* timeout, const sigset_t* mask) {
  static const auto next = Next<int(pollfd*, nfds_t, const timespec*, const sigset_t*)>("ppoll");
  bool ours = false;
  // Without a device of ours the call goes on untouched, with its full precision.
  for (nfds_t i = 0; i < count; ++i) ours |= Find(entries[i].fd) != nullptr;
  if (!ours) return next(entries, count, timeout, mask);

  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  // Fractions of a millisecond are cut off, so a timeout of 1.9 ms counts as 1.
  const auto milliseconds = [](const timespec& time) {
    return time.tv_sec * 1000 + time.tv_nsec / 1000000;
  };
  const long deadline = timeout ? milliseconds(now) + milliseconds(*timeout) : 0;

  // Each round asks our devices how long to sleep, polls the system, and then asks what is ready.
  // Rounds repeat because a device's wait is an estimate and may end with nothing ready. The
  // deadline is absolute, so repeated rounds don't stretch the timeout.
  for (;;) {
    // Each device of ours stands for two descriptors of the system's.
    std::vector<pollfd> system(2 * count, pollfd{-1, 0, 0});
    long wait = -1;
    if (timeout) {
      clock_gettime(CLOCK_MONOTONIC, &now);
      wait = std::max(0L, deadline - milliseconds(now));
    }
    // Taken before devices shorten the wait: an expired deadline ends the loop, but a device that
    // asks for a wait of 0 does not.
    const bool last = wait == 0;
    for (nfds_t i = 0; i < count; ++i) {
      if (Device* device = Find(entries[i].fd)) {
        // The system ignores entries with a negative descriptor, so slots that a device leaves
        // alone do no harm.
        pollfd own[2] = {{-1, 0, 0}, {-1, 0, 0}};
        const int longest = device->Prepare(entries[i].events, own);
        // The shortest wait wins, and a negative one means no limit: -1 followed by 513 gives 513,
        // and a later 20 gives 20.
        if (longest >= 0 && (wait < 0 || longest < wait)) wait = longest;
        system[2 * i] = own[0];
        system[2 * i + 1] = own[1];
      } else {
        system[2 * i] = entries[i];
      }
    }
    // 1500 ms become 1 s and 500000000 ns. For a negative wait this value isn't used.
    const timespec limit{wait / 1000, wait % 1000 * 1000000};
    if (next(system.data(), system.size(), wait < 0 ? nullptr : &limit, mask) < 0) return -1;

    int ready = 0;
    for (nfds_t i = 0; i < count; ++i) {
      Device* device = Find(entries[i].fd);
      const pollfd own[2] = {system[2 * i], system[2 * i + 1]};
      // Our devices translate their two slots into events of their own; for other descriptors the
      // system's result is copied back.
      entries[i].revents = device ? device->Ready(entries[i].events, own) : own[0].revents;
      ready += entries[i].revents != 0;
    }
    if (ready || last) return ready;
  }
}

int poll(pollfd* entries, nfds_t count, int timeout) {
  // A timeout of 250 becomes 0 s and 250000000 ns. Any negative timeout is passed as null, which
  // waits without limit.
  const timespec limit{timeout / 1000, timeout % 1000 * 1000000L};
  return ppoll(entries, count, timeout < 0 ? nullptr : &limit, nullptr);
}

int __poll_chk(pollfd* entries, nfds_t count, int timeout, size_t) {
  return poll(entries, count, timeout);
}

// The ALSA library looks for cards in /dev/snd, not among its plug-ins.
int snd_card_get_index(const char* name) {
  // ALSA functions return negative error numbers directly, so this doesn't go through Answer().
  return std::strcmp(name, "0") == 0 || std::strcmp(name, "StandIn") == 0 ? 0 : -ENODEV;
}

}  // extern "C"
