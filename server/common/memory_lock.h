#pragma once

#include <cstddef>
#include <string_view>

// Keeps memory from being paged out, so that real-time threads never wait for the disk.

/// Log success in verbose mode and report failure.
void LockMemoryImp(void* address, size_t size);
void UnlockMemoryImp(void* address, size_t size);
// For outside programs.
void LockAllMemory();
void UnlockAllMemory();

class JackMemoryLock {
 public:
  virtual ~JackMemoryLock() = default;

  /// Answer 0, or -1 on failure.
  virtual int LockMemory(void* address, size_t size) = 0;
  /// Locks all memory of this process, present and future, but the parts that no audio thread
  /// touches: window toolkits and other large libraries.
  virtual int LockJackMemory() = 0;
};

class JackLinuxMemoryLock : public JackMemoryLock {
 public:
  int LockMemory(void* address, size_t size) override;
  int LockJackMemory() override;

  /// Whether a library's mapping of `size` bytes may be paged out.
  static bool IsSpared(std::string_view path, size_t size);
};
