/*
 * Keeps a named pipe in /tmp for as long as the object lives, with its reading end open
 * throughout. The path stays the same across reopen(), so a writer can use it again.
 */
#include "tools/crossplug/fifo.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <utility>

#include "tools/common/program.h"

Fifo::Fifo() {
  const int file = mkstemp(path_.data());
  if (file < 0) fail("Failed to obtain temporary filename\n");
  close(file);
  // mkstemp() leaves a regular file, and mkfifo() refuses a name that exists.
  unlink(path_.c_str());
  if (mkfifo(path_.c_str(), 0666) < 0) {
    std::perror(path_.c_str());
    fail("Failed to create FIFO\n");
  }
  descriptor_ = open_reader();
}

Fifo::~Fifo() {
  close(descriptor_);
  unlink(path_.c_str());
}

// The new end is opened before the old one is closed.
void Fifo::reopen() {
  // A plug-in that comes back meanwhile always finds a reader; without one it would be killed.
  close(std::exchange(descriptor_, open_reader()));
}

int Fifo::open_reader() const {
  // With O_NONBLOCK opening doesn't wait for a writer.
  const int descriptor = open(path_.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  if (descriptor < 0) {
    std::perror(path_.c_str());
    unlink(path_.c_str());
    fail("Failed to open FIFO\n");
  }
  return descriptor;
}
