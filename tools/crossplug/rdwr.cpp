/*
 * Sends and receives plain values, texts and MIDI data over a pipe. Everything goes through
 * rdwr_tryWrite() and rdwr_tryRead(), which transfer all bytes or throw
 * RemotePluginClosedException. Values carry no tags, so the reader has to ask for the same types
 * in the order in which they were written.
 */
#include "tools/crossplug/rdwr.h"

#include <unistd.h>

#include <cerrno>
#include <cstdio>

namespace {

constexpr uint32_t MOST_BYTES = 1 << 20;  // of a text, and of MIDI data

/// The length of what follows.
uint32_t read_count(int fd, size_t item_bytes, const Wait& wait, Caller caller) {
  uint32_t count;
  rdwr_tryRead(fd, &count, sizeof count, wait, caller);
  // Dividing the limit avoids an overflow: 0x55555556 events of 3 bytes would come to 2 in 32
  // bits. For MIDI data at most 1048576 / 3 = 349525 events pass. A negative length arrives as a
  // huge one and is refused before memory is reserved.
  if (count > MOST_BYTES / item_bytes) throw RemotePluginClosedException();
  return count;
}

}  // namespace

size_t rdwr_tryWrite(int fd, const void* data, size_t count, Caller caller) {
  const ssize_t written = write(fd, data, count);
  if (written < 0) {
    std::fprintf(stderr, "Write failed on fd %d at %s:%u: %m\n", fd, caller.file_name(),
                 caller.line());
    throw RemotePluginClosedException();
  }
  // A partial write isn't continued; the reader would be left with half a value, so the connection
  // counts as lost.
  if (static_cast<size_t>(written) < count) {
    std::fprintf(stderr, "Failed to complete write on fd %d (have %zu, put %zd) at %s:%u\n", fd,
                 count, written, caller.file_name(), caller.line());
    throw RemotePluginClosedException();
  }
  return count;
}

void rdwr_writeOpcode(int fd, RemotePluginOpcode opcode, Caller caller) {
  rdwr_tryWrite(fd, &opcode, sizeof opcode, caller);
}

void rdwr_writeInt(int fd, int32_t value, Caller caller) {
  rdwr_tryWrite(fd, &value, sizeof value, caller);
}

void rdwr_writeFloat(int fd, float value, Caller caller) {
  rdwr_tryWrite(fd, &value, sizeof value, caller);
}

// The length goes first, and no terminating zero follows the text.
void rdwr_writeString(int fd, std::string_view text, Caller caller) {
  rdwr_writeInt(fd, static_cast<int32_t>(text.size()), caller);
  rdwr_tryWrite(fd, text.data(), text.size(), caller);
}

void rdwr_sleep() { usleep(20000); }

void rdwr_tryRead(int fd, void* data, size_t count, const Wait& wait, Caller caller) {
  char* at = static_cast<char*>(data);
  // With a count of 0 nothing is read. That matters for empty texts, because a read() of 0 bytes
  // answers 0, which would look like a closed pipe.
  while (count > 0) {
    const ssize_t got = read(fd, at, count);
    // The end of the pipe is an error even between values; callers take it as the sign that the
    // writer is gone.
    if (got == 0) throw RemotePluginClosedException();
    if (got > 0) {
      at += got;
      count -= got;
    } else if (errno != EAGAIN && errno != EINTR) {
      std::fprintf(stderr, "Read failed on fd %d at %s:%u: %m\n", fd, caller.file_name(),
                   caller.line());
      throw RemotePluginClosedException();
    }
    // Runs after a partial read as well as when nothing was there: if 3 of 4 bytes have come, it
    // waits before asking for the last. An exception from `wait` ends the read.
    if (count > 0) wait();
  }
}

int32_t rdwr_readInt(int fd, const Wait& wait, Caller caller) {
  int32_t value;
  rdwr_tryRead(fd, &value, sizeof value, wait, caller);
  return value;
}

float rdwr_readFloat(int fd, const Wait& wait, Caller caller) {
  float value;
  rdwr_tryRead(fd, &value, sizeof value, wait, caller);
  return value;
}

std::string rdwr_readString(int fd, const Wait& wait, Caller caller) {
  std::string text(read_count(fd, 1, wait, caller), '\0');
  rdwr_tryRead(fd, text.data(), text.size(), wait, caller);
  return text;
}

MidiData rdwr_readMIDIData(int fd, const Wait& wait, Caller caller) {
  const uint32_t count = read_count(fd, 3, wait, caller);
  MidiData midi = {std::vector<uint8_t>(size_t{3} * count), std::vector<uint32_t>(count)};
  // First come the bytes of all events, then all offsets: 2 events take 6 bytes and then 8.
  rdwr_tryRead(fd, midi.data.data(), midi.data.size(), wait, caller);
  rdwr_tryRead(fd, midi.frameoffsets.data(), count * sizeof(uint32_t), wait, caller);
  return midi;
}
