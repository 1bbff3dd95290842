// Mastering: what is played, in a file for a CD, with a WAV header, or as it is.

#include <fcntl.h>
#include <unistd.h>

#include <utility>

#include "tools/zorbel/device.h"

// Writes played samples to a file as raw data, as a WAV file or in the layout for a CD. The calls
// go openMaster, then writeMaster for each block, then closeMaster with the total of bytes, which
// the caller has to add up. A WAV file starts with a header for zero bytes that closing overwrites
// with the real size; a CD file is padded at its end instead. The header struct is written just as
// it lies in memory, hence the check that it has no padding.
static_assert(sizeof(WaveHeader) == 44);
WaveHeader header;

namespace {

constexpr int CD_SECTOR = 2352;

// The kind is a number in the second byte, not a set of bits: 0x300 gives 3, which is neither CD
// nor WAV and is written raw.
bool is_cdr(int type) { return (type >> 8 & 0xff) == 1; }
bool is_wav(int type) { return (type >> 8 & 0xff) == 2 || (type >> 8 & 0xff) == 4; }

/// Answers the bytes written; -1 when there are none because of an error.
int write_all(int fd, const void* data, int size) {
  int done = 0;
  // A write may take less than it was given, so the loop goes on from there. A result of 0 ends it
  // too, or it could spin forever.
  while (done < size) {
    const ssize_t part = write(fd, static_cast<const char*>(data) + done, size - done);
    if (part <= 0) return done > 0 ? done : -1;
    done += static_cast<int>(part);
  }
  return done;
}

}  // namespace

int openMaster(duplexDev* dev, int type, const char* fileName, int) {
  const int fd = open(fileName, O_WRONLY | O_CREAT | O_TRUNC, 0644);
  if (fd >= 0 && is_wav(type) && writeWaveHdr(dev, fd, 0) < 0) {
    close(fd);
    return -1;
  }
  return fd;
}

int writeMaster(duplexDev*, int type, int fd, void* buffer, int size) {
  // Four bytes make a frame. The swap happens in the caller's buffer, so passing the same bytes
  // again would swap them back.
  if (is_cdr(type)) cdrFormat(buffer, size / 4);
  return write_all(fd, buffer, size);
}

int closeMaster(duplexDev* dev, int fd, int type, int count) {
  int result = 0;
  if (is_wav(type)) {
    // The header goes over the first 44 bytes, so the file must be seekable.
    result = lseek(fd, 0, SEEK_SET) == 0 ? writeWaveHdr(dev, fd, count) : -1;
  } else if (is_cdr(type)) {
    result = cdrPad(fd, count);
  }
  // The descriptor is closed whatever happened before, and a failing close also makes the result
  // -1.
  return close(fd) < 0 ? -1 : result;
}

int writeWaveHdr(duplexDev* dev, int fd, int count) {
  const int channels = dev->channels > 0 ? dev->channels : 2;
  const auto size = static_cast<uint32_t>(count);
  header = {.riff = {'R', 'I', 'F', 'F'},
            .riffSize = size + 36,
            .wave = {'W', 'A', 'V', 'E'},
            .fmt = {'f', 'm', 't', ' '},
            .fmtSize = 16,
            .format = 1,
            .channels = static_cast<uint16_t>(channels),
            .rate = static_cast<uint32_t>(dev->writeSampleRate),
            .byteRate = static_cast<uint32_t>(dev->writeSampleRate * channels * 2),
            .blockAlign = static_cast<uint16_t>(channels * 2),
            .bits = 16,
            .data = {'d', 'a', 't', 'a'},
            .dataSize = size};
  return write_all(fd, &header, sizeof header) == sizeof header ? 0 : -1;
}

int cdrFormat(void* buffer, int frames) {
  auto* const bytes = static_cast<char*>(buffer);
  for (int i = 0; i < 4 * frames; i += 2) std::swap(bytes[i], bytes[i + 1]);
  return 0;
}

int cdrPad(int fd, int size) {
  constexpr char zeros[CD_SECTOR] = {};
  // For 5000 bytes the remainder is 296, so 2056 zeros fill up the third sector. The unsigned cast
  // keeps the remainder right for a total that has wrapped below zero.
  const int rest = static_cast<int>(static_cast<uint32_t>(size) % CD_SECTOR);
  if (rest == 0) return 0;
  return write_all(fd, zeros, CD_SECTOR - rest) == CD_SECTOR - rest ? 0 : -1;
}
