// For programs that open disks or sockets, and may be started with a standard descriptor closed.
#pragma once

#include <fcntl.h>
#include <unistd.h>

/// Takes those of descriptors 0 to 2 that are free. Else what the program opens next would get one
/// of them, and its messages be written there.
inline void OpenStandardDescriptors() {
  int descriptor;
  do {
    descriptor = open("/dev/null", O_RDWR);
  } while (descriptor >= 0 && descriptor <= STDERR_FILENO);
  close(descriptor);
}
