// Opens, runs and closes a device, whichever of the two interfaces it has.

#include "tools/zorbel/device.h"

#include <fcntl.h>
#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

// Sends calls on a device record to ALSA functions or to plain OSS file operations, depending on
// the DEV_ALSA bit in siflags. The record carries the state between calls: opening stores
// descriptors and sizes, reading and writing use them, and closing sets the OSS descriptors back
// to -1. The scheduler function stands apart, as it changes the calling process and not the
// device.
int process_id, user_id, group_id, recvFlag;

// The old buffer is freed first, so its contents are gone even on failure, and fragBuf must be
// null or come from malloc. The larger need wins: 256 stereo frames take 1024 bytes, so a request
// for 4096 gets 4096.
bool replace_buffer(duplexDev* dev, int bytes) {
  std::free(dev->fragBuf);
  const size_t period = static_cast<size_t>(std::max(dev->samplecount, 0)) * frame_bytes(dev);
  dev->fragBuf = static_cast<char*>(std::calloc(std::max<size_t>(bytes, period), 1));
  return dev->fragBuf;
}

int audioOpen(duplexDev* dev, int devID, int openFlags) {
  // Later calls divide by the frame size, which must not be zero.
  if (dev->channels <= 0) dev->channels = 2;
  if (dev->siflags & DEV_ALSA) {
    const int streams = openFlags == DEV_OPEN_CAPTURE    ? 0xb
                        : openFlags == DEV_OPEN_PLAYBACK ? 0x1000
                                                         : 0x100b;
    return alsaDevOpen(dev, devID, streams, dev->fragSize);
  }

  int mode = O_RDWR;
  if (openFlags == DEV_OPEN_CAPTURE) {
    mode = O_RDONLY;
  } else if (openFlags == DEV_OPEN_PLAYBACK) {
    mode = O_WRONLY;
  } else if (openFlags != DEV_OPEN_DUPLEX) {
    std::printf("\tWHAT WERE THOSE FLAGS: %x\n", openFlags);
  }
  // Set before anything can fail, so that audioClose finds no stale capture descriptor.
  dev->fd2 = -1;
  dev->fd = open(dev->devName, mode);
  if (dev->fd < 0) {
    std::printf("Failed to open audio device \"%s\", flags %i\n", dev->devName, openFlags);
    return -10;
  }
  if (dev->fragSize <= 0) dev->fragSize = 1024;
  if (initAudioDevice2(dev, devID, dev->fragSize) < 0) {
    audioClose(dev);
    return -10;
  }
  return dev->fd;
}

int audioClose(duplexDev* dev) {
  if (dev->siflags & DEV_ALSA) return alsaDevClose(dev);
  // Both directions may share one descriptor. Closing it twice could hit a file that has since
  // been given the same number.
  if (dev->fd2 >= 0 && dev->fd2 != dev->fd) close(dev->fd2);
  if (dev->fd >= 0) close(dev->fd);
  dev->fd = dev->fd2 = -1;
  return 0;
}

int audioRead(duplexDev* dev, void* buffer, int frames) {
  if (dev->siflags & DEV_ALSA) return alsa_read(dev, buffer, frames);
  const ssize_t bytes = read(dev->fd2, buffer, static_cast<size_t>(frames) * frame_bytes(dev));
  // Rounds down to whole frames: 1022 bytes of 16-bit stereo count as 255.
  return bytes < 0 ? -1 : static_cast<int>(bytes / frame_bytes(dev));
}

int audioWrite(duplexDev* dev, const void* buffer, int frames) {
  if (dev->siflags & DEV_ALSA) return alsa_write(dev, buffer, frames);
  return static_cast<int>(write(dev->fd, buffer, static_cast<size_t>(frames) * frame_bytes(dev)));
}

duplexDev* channelStatus(duplexDev* dev) {
  return dev->siflags & DEV_ALSA ? alsaChannelStatus(dev) : nullptr;
}

// A device with devID 0 gets null even under ALSA.
duplexDev* headStatus(duplexDev* dev) {
  return dev->devID != 0 && dev->siflags & DEV_ALSA ? alsaHeadStatus(dev) : nullptr;
}

int setscheduler(duplexDev* dev) {
  sched_param parameters;
  if (sched_getparam(0, &parameters) < 0) {
    std::puts("Scheduler getparam failed...");
    return -1;
  }
  // At the top FIFO priority, a loop that doesn't block can keep ordinary processes off its
  // processor.
  parameters.sched_priority = sched_get_priority_max(SCHED_FIFO);
  const int result = sched_setscheduler(0, SCHED_FIFO, &parameters);
  if (traces(dev)) {
    std::printf(result == 0 ? "Scheduler set to FIFO with priority %i...\n"
                            : "!!!Scheduler set to FIFO with priority %i FAILED!!!\n",
                parameters.sched_priority);
  }
  return result;
}
