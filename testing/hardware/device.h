#pragma once

#include <poll.h>
#include <sys/types.h>

#include <cstddef>
#include <memory>

/// Devices that a machine without hardware lacks, played by the library that
/// testing/with-hardware loads into programs.
class Device {
 public:
  virtual ~Device() = default;

  /// The descriptor that the program gets; it is closed by the program.
  virtual int descriptor() const = 0;

  // These answer what the system call answers, or a negative error number.
  virtual int Control(unsigned long command, void* record) = 0;
  virtual ssize_t Write(const void* bytes, size_t size) = 0;
  virtual ssize_t Read(void* bytes, size_t size) = 0;

  /// What the program's poll has to wait for so that `events` come true: entries of the system's
  /// own poll, and a longest time in milliseconds (-1: none).
  virtual int Prepare(short events, pollfd (&entries)[2]) = 0;
  /// Which of `events` are true now, given the result of those entries.
  virtual short Ready(short events, const pollfd (&entries)[2]) = 0;
};

/// Each opens its device, or answers nothing and sets errno.
std::unique_ptr<Device> OpenSequencer(int flags);
std::unique_ptr<Device> OpenDsp(int flags);
std::unique_ptr<Device> OpenMixer(int flags);
std::unique_ptr<Device> OpenFramebuffer(int flags);
std::unique_ptr<Device> OpenConsole(int flags);
