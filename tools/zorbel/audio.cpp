// The engine's sound device: floats on this side, 16-bit frames on the other.

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cinttypes>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "tools/zorbel/duplexdev.h"
#include "tools/zorbel/samples.h"
#include "tools/zorbel/zorbel.h"

// Plays and records stereo float blocks through one global device record, one period per call.
// Opening fills the record and gets it a transfer buffer, and a non-null buffer is what marks the
// device as open. Writing encodes floats into that buffer and sends it off; reading fills the same
// buffer and decodes it, so a transfer overwrites what the last one left there. With dupfd above
// 0, played samples also go to that descriptor.
int dupfd = -1;

namespace {

constexpr int FRAME_BYTES = 2 * sizeof(int16_t);
duplexDev device;

bool is_open() { return device.fragBuf; }

/// Whether so many frames are no more than a period.
bool fits(int frames) { return is_open() && frames >= 0 && frames <= device.samplecount; }

/// The period that was just played, unless it is silent.
void copy_period(const int16_t* samples) {
  const int16_t* const end = samples + 2 * device.samplecount;
  // Silent periods are left out, so the copy can be shorter than what was played.
  if (std::all_of(samples, end, [](int16_t sample) { return sample == 0; })) return;
  const ssize_t size = device.samplecount * FRAME_BYTES;
  if (write(dupfd, samples, size) != size) std::puts("Copying output failed");
}

}  // namespace

int zorbelAudioOpen(const char* name, int rate, int count, int flags) {
  std::printf("zorbelAudioOpen(%s, %i, %i, %x)\n", name, rate, count, flags);
  // Closing comes first because the reset below would lose an open descriptor and buffer. A call
  // refused for its arguments has therefore closed the old device too.
  zorbelAudioClose();
  // The name needs room for its terminator, and the limit on count keeps count * FRAME_BYTES
  // within an int.
  if (std::strlen(name) >= sizeof device.devName || count <= 0 || count > INT32_MAX / FRAME_BYTES) {
    return -1;
  }
  device = {};
  std::strcpy(device.devName, name);
  device.channels = 2;
  device.samplecount = count;
  device.writeSampleRate = rate;
  device.preLoad = flags & 0xff ? flags & 0xff : 4;
  device.fd2 = -1;
  device.fragSize = device.OSegmentSize = count * FRAME_BYTES;
  device.siflags = flags & ZORBEL_OSS ? 0 : DEV_ALSA;
  device.cflags = DEV_FRAGMENTS | DEV_TRACE;
  device.flags = DEV_DUPLEX;
  if (audioOpen(&device, 0, DEV_OPEN_DUPLEX) < 0) return -1;
  std::printf("opened audio device with a fragment size of %i, buffer %" PRIxPTR ", fd %i/%i\n",
              device.fragSize, reinterpret_cast<uintptr_t>(device.fragBuf), device.fd, device.fd2);
  return device.fragSize;
}

int zorbelAudioStart() {
  if (!is_open()) return -1;
  // Must precede the call: for OSS, setAudioStart2 sends no trigger unless Command is 1.
  device.Command = 1;
  return setAudioStart2(&device, 0);
}

int zorbelAudioClose() {
  if (!is_open()) return 0;
  const int result = audioClose(&device);
  std::free(device.fragBuf);
  device.fragBuf = nullptr;
  return result;
}

int zorbelAudioWrite(const float* buffer, int count) {
  if (!fits(count)) {
    std::printf("Write Failed: %i\n", -EINVAL);
    return -EINVAL;
  }
  auto* const samples = reinterpret_cast<int16_t*>(device.fragBuf);
  const bool clipped = encode(buffer, samples, 2 * count);
  // The device gets a whole period whatever count is. With a period of 256 and a count of 100,
  // samples 200 to 511 become silence.
  std::fill(samples + 2 * count, samples + 2 * device.samplecount, 0);
  if (const int result = audioWrite(&device, samples, device.samplecount); result < 0) {
    std::printf("Write Failed: %i\n", result);
    return result;
  }
  if (dupfd > 0) copy_period(samples);
  if (clipped) std::puts("Clipping output");
  return 0;
}

int zorbelAudioRead(float* buffer, int count) {
  // A short read counts as a failure. When count is below the period, the remaining frames are
  // read and dropped.
  if (!fits(count) || audioRead(&device, device.fragBuf, device.samplecount) < device.samplecount) {
    std::printf("Read Failed: fs %i, %" PRIxPTR "\n", device.fragSize,
                reinterpret_cast<uintptr_t>(device.fragBuf));
    return -6;
  }
  decode(reinterpret_cast<const int16_t*>(device.fragBuf), buffer, buffer + count, count);
  return 0;
}
