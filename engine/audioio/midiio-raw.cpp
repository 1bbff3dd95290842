/*
 * Moves MIDI bytes through a POSIX file descriptor that open() gets and close() gives back.
 */
#include "audioio/midiio-raw.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/vmr-logger.h"

constexpr MODULE_LOG Log("midiio-raw");

MIDI_IO_RAW::~MIDI_IO_RAW() {
  if (is_open()) MIDI_IO_RAW::close();
}

void MIDI_IO_RAW::open() {
  // A terminal device opened here must not become the controlling terminal of the process.
  int flags = O_CLOEXEC | O_NOCTTY;
  flags |= io_mode() == io_read ? O_RDONLY : io_mode() == io_write ? O_WRONLY : O_RDWR;
  if (nonblocking_mode()) flags |= O_NONBLOCK;
  Log(VMR_LOGGER::SYSTEM, "Opening midi device \"", device_name(), "\".");
  descriptor_ = ::open(device_name().c_str(), flags);
  set_open(descriptor_ >= 0);
  finished_ = false;
}

void MIDI_IO_RAW::close() {
  ::close(descriptor_);
  descriptor_ = -1;
  set_open(false);
}

long MIDI_IO_RAW::read_bytes(void* target, long bytes) {
  const ssize_t count = ::read(descriptor_, target, std::min(bytes, 1L));
  // Neither an empty device nor a signal ends the input, so finished_ stays as it is; a count of 0
  // is the end of the file and does set it.
  if (count < 0 && (errno == EAGAIN || errno == EINTR)) return 0;
  finished_ = count <= 0;
  return count;
}

long MIDI_IO_RAW::write_bytes(const void* source, long bytes) {
  const ssize_t count = ::write(descriptor_, source, bytes);
  if (count >= 0) return count;
  finished_ = true;
  return 0;
}
