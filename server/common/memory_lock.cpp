/*
 * Pins memory with mlock and mlockall and turns their outcome into a verbose log line or an error
 * message with the system's reason. LockJackMemory goes further: it first locks the whole process,
 * then walks the process's own map list and unlocks the library mappings that IsSpared picks. The
 * choice rests on parts of the path and on the mapping's size, through the tables at the top.
 */
#include "common/memory_lock.h"

#include <sys/mman.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <memory>

#include "common/log.h"

using std::string_view;

namespace {

constexpr size_t kLargeLibrary = 1048576;  // bytes

constexpr std::array<string_view, 6> kLibraryFolders = {
    "/lib/", "/usr/lib/", "/usr/local/lib/", "/usr/X11R6/lib/", "/opt/lib/", "/opt/local/lib/"};

constexpr std::array<string_view, 15> kSparedLibraries = {
    "/libgtk",      "/libgdk",          "/libqt",
    "/libQt",       "/libkde",          "/libX",
    "/libfreetype", "/libfltk",         "/libpango",
    "/libssl",      "/plugins/styles/", "/plugins/imageformats/",
    "/fonts/",      "/engines/",        "/wine/"};

constexpr std::array<string_view, 6> kNeededLibraries = {
    "/libc-", "/libc.so", "/libstdc++", "/libQtCore", "/libQt5Core", "/libQt6Core"};

template <size_t Size>
bool HoldsOneOf(string_view path, const std::array<string_view, Size>& parts) {
  return std::any_of(parts.begin(), parts.end(),
                     [path](string_view part) { return path.find(part) != string_view::npos; });
}

void UnlockLargeLibraries() {
  const std::unique_ptr<FILE, int (*)(FILE*)> maps(fopen("/proc/self/maps", "re"), fclose);
  if (!maps) {
    fprintf(stderr, "can't open map file\n");
    return;
  }
  // Room for a path of 4096 bytes and for the columns that stand before it.
  char line[4096 + 128];
  while (fgets(line, sizeof(line), maps.get())) {
    unsigned long start, end, inode;
    int path_at = 0;
    // The starred columns and %n don't count, so a good line gives 3. Inode 0 marks mappings
    // without a file, such as heap and stacks, which stay locked. If the match ends early, path_at
    // keeps its 0.
    if (sscanf(line, "%lx-%lx %*s %*x %*s %lu %n", &start, &end, &inode, &path_at) != 3 ||
        inode == 0 || path_at == 0) {
      continue;
    }
    line[strcspn(line, "\n")] = 0;
    const char* const path = line + path_at;
    if (JackLinuxMemoryLock::IsSpared(path, end - start)) {
      JackLog("unlocking %s (%d bytes)\n", path, static_cast<int>(end - start));
      munlock(reinterpret_cast<void*>(start), end - start);
    }
  }
}

}  // namespace

void LockMemoryImp(void* address, size_t size) {
  if (mlock(address, size) < 0) {
    jack_error("Cannot lock down memory area (%s)", strerror(errno));
  } else {
    JackLog("Succeeded in locking %u byte memory area\n", static_cast<unsigned>(size));
  }
}

void UnlockMemoryImp(void* address, size_t size) {
  if (munlock(address, size) < 0) {
    jack_error("Cannot unlock down memory area (%s)", strerror(errno));
  } else {
    JackLog("Succeeded in unlocking %u byte memory area\n", static_cast<unsigned>(size));
  }
}

void LockAllMemory() {
  if (mlockall(MCL_CURRENT | MCL_FUTURE) < 0) {
    jack_error("Cannot lock down memory area (%s)", strerror(errno));
  } else {
    JackLog("Succeeded in locking all memory\n");
  }
}

void UnlockAllMemory() {
  if (munlockall() < 0) {
    jack_error("Cannot unlock down memory area (%s)", strerror(errno));
  } else {
    JackLog("Succeeded in unlocking all memory\n");
  }
}

int JackLinuxMemoryLock::LockMemory(void* address, size_t size) {
  if (mlock(address, size) < 0) {
    jack_error("Cannot lock down memory area (%s)", strerror(errno));
    return -1;
  }
  JackLog("succeeded in locking %u-byte memory area\n", static_cast<unsigned>(size));
  return 0;
}

int JackLinuxMemoryLock::LockJackMemory() {
  if (mlockall(MCL_CURRENT | MCL_FUTURE) < 0) {
    jack_error("Cannot lock down memory for RT thread (%s)", strerror(errno));
    return -1;
  }
  JackLog("succeeded in locking memory\n");
  // Must follow mlockall, which would lock these pages again. If the map list can't be opened, all
  // stays locked and the answer is still 0.
  UnlockLargeLibraries();
  return 0;
}

bool JackLinuxMemoryLock::IsSpared(string_view path, size_t size) {
  // The size is that of one mapping, so parts of one library can fare differently.
  // "/usr/lib/libgtk-3.so" is spared even at 4096 bytes, "/usr/lib/libc.so.6" at no size. Another
  // library there stays locked at 1048576 bytes and is spared from 1048577 on.
  return HoldsOneOf(path, kLibraryFolders) && !HoldsOneOf(path, kNeededLibraries) &&
         (HoldsOneOf(path, kSparedLibraries) || size > kLargeLibrary);
}
