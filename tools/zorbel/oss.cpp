// Devices with the OSS interface, such as /dev/dsp. Only opening fails a device: what it refuses
// afterwards is printed.

#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <initializer_list>

#include "tools/zorbel/device.h"

// Sets up an OSS device through ioctl calls, then starts, stops and queries it. initAudioDevice2
// picks one of two set-up paths by cflags; both choose the fragments first, then duplex mode,
// capture descriptor, format and rate, and store in the record what the driver really granted.
// Requests pass through control, which traces them and keeps the error number, except for the
// query of the output space, which fills the shared bufferInfo.
audio_buf_info bufferInfo;

namespace {

/// The device writes into `value` what it really does. False with `errno` on failure.
bool control(const duplexDev* dev, unsigned long request, int* value) {
  // Kept for the trace, because the driver overwrites the value.
  const int asked = *value;
  const int error = ioctl(dev->fd, request, value) < 0 ? errno : 0;
  if (traces(dev)) std::printf("ioctl(%i, %lx, %x): %x\n", dev->fd, request, asked, *value);
  // The printing above may have changed errno, and callers print it after a failure.
  errno = error;
  return error == 0;
}

/// `complaint` has a place for the error number.
void demand(const duplexDev* dev, unsigned long request, int* value, const char* complaint) {
  if (!control(dev, request, value)) std::printf(complaint, errno);
}

bool set_duplex(const duplexDev* dev) {
  int none = 0;
  return control(dev, SNDCTL_DSP_SETDUPLEX, &none);
}

void open_capture(duplexDev* dev) {
  dev->fd2 = dev->cflags & DEV_OWN_CAPTURE_FD ? dup(dev->fd) : dev->fd;
  if (dev->fd2 < 0) {
    std::printf("Failed to duplicate input channel on %s\n", dev->devName);
    // Sharing the playback descriptor keeps audioRead working, and audioClose copes with two equal
    // descriptors.
    dev->fd2 = dev->fd;
  }
}

/// An open device has one format and one rate for both directions.
void set_format(duplexDev* dev, bool eight_bits, int rate) {
  // The order is format, channels, rate, since in OSS an earlier setting can limit what the later
  // ones may be.
  int format = eight_bits ? AFMT_U8 : AFMT_S16_LE;
  demand(dev, SNDCTL_DSP_SETFMT, &format, "Set resolution failed: %i\n");
  int stereo = 1;
  demand(dev, SNDCTL_DSP_STEREO, &stereo, "Set stereo failed: %i\n");
  demand(dev, SNDCTL_DSP_SPEED, &rate, "Set line frequency failed: %i\n");
  // The driver may have rounded the rate. If 44100 was asked for and 44099 granted, both fields
  // say 44099.
  dev->readSampleRate = dev->writeSampleRate = rate;
}

/// Whether both directions can be started and stopped at once.
bool has_trigger(const duplexDev* dev) {
  return dev->fd >= 0 && dev->genCaps & DSP_CAP_TRIGGER && dev->Command == 1;
}

}  // namespace

int initAudioDevice2(duplexDev* dev, int devID, int fragSize) {
  if (dev->siflags & DEV_ALSA) return 0;
  // The classic path is also the default: the other one needs DEV_FRAGMENTS set and DEV_CLASSIC
  // clear.
  const bool classic = dev->cflags & DEV_CLASSIC || !(dev->cflags & DEV_FRAGMENTS);
  return (classic ? ossAudioInit : newInitAudioDevice2)(dev, devID, fragSize);
}

int ossAudioInit(duplexDev* dev, int devID, int) {
  // Gives audioRead a descriptor for devices that aren't opened as duplex, too.
  dev->fd2 = dev->fd;
  if (dev->flags == DEV_DUPLEX) {
    open_capture(dev);
    if (!set_duplex(dev)) std::printf("Failed to set duplex on device %s\n", dev->devName);
  }

  // Two fragments of half the segment; the lower half is the logarithm of their size.
  int fragments = 0x2000e;
  // A segment of 8192 bytes equals 2 << 0xc and gives 0x2000c, two fragments of 4096. Sizes that
  // aren't listed, 32768 among them, keep 0x2000e, two of 16384.
  for (const int exponent : {0xb, 0xc, 0xd, 0xf}) {
    if (dev->OSegmentSize == 2 << exponent) fragments = 0x20000 | exponent;
  }
  // OSS takes the fragment layout only early, before samples flow. A refusal isn't fatal: the
  // driver then keeps its own layout.
  control(dev, SNDCTL_DSP_SETFRAGMENT, &fragments);
  dev->OWorkSpaceSize = dev->OSegmentSize;
  // Without DEV_FRAGMENTS, fragBuf and fragSize stay as the caller set them.
  if (dev->cflags & DEV_FRAGMENTS) {
    dev->fragSize = dev->OSegmentSize;
    if (!replace_buffer(dev, dev->fragSize)) return -1;
  }

  control(dev, SNDCTL_DSP_GETCAPS, &dev->genCaps);
  if (traces(dev)) {
    std::printf("Device %s a trigger\n", dev->genCaps & DSP_CAP_TRIGGER ? "has" : "doesn't have");
  }
  if (dev->genCaps & DSP_CAP_DUPLEX) set_duplex(dev);

  int formats = 0;
  if (!control(dev, SNDCTL_DSP_GETFMTS, &formats)) {
    std::printf("Get sound format failed: %x: %i\n", formats, errno);
  }
  const bool captures = dev->flags == DEV_CAPTURES;
  // Only a pure capture device goes by the recording flag and rate; duplex follows the playback
  // side.
  set_format(dev, dev->cflags & (captures ? DEV_CAPTURE_8BIT : DEV_PLAYBACK_8BIT),
             captures ? dev->readSampleRate : dev->writeSampleRate);

  if (traces(dev) && getAudioOSpace2(dev, devID)) {
    std::printf("Dev %i TBufs %i, FBufs %i, FBts 0x%x, FSze 0x%x\n", devID, bufferInfo.fragstotal,
                bufferInfo.fragments, bufferInfo.bytes, bufferInfo.fragsize);
  }
  return 0;
}

int newInitAudioDevice2(duplexDev* dev, int, int) {
  int fragments = 0x0040000a;  // up to 64, of 1024 bytes
  if (!control(dev, SNDCTL_DSP_SETFRAGMENT, &fragments)) {
    std::printf("ioctl(%i, SNDCTL_DSP_SETFRAGMENT, %x): failed\n", dev->fd, fragments);
  }
  control(dev, SNDCTL_DSP_GETCAPS, &dev->genCaps);
  if (dev->genCaps & DSP_CAP_DUPLEX) set_duplex(dev);
  open_capture(dev);
  // Either flag makes both directions 8-bit, because they share one format.
  set_format(dev, dev->cflags & (DEV_CAPTURE_8BIT | DEV_PLAYBACK_8BIT), dev->writeSampleRate);

  // Asked after format and rate, which can affect the block size. If the driver gives none, size
  // stays 0 and the earlier fragSize remains, so the buffer still gets a length.
  int size = 0;
  demand(dev, SNDCTL_DSP_GETBLKSIZE, &size, "Get frag size failed: %i\n");
  if (size > 0) dev->fragSize = size;
  return replace_buffer(dev, dev->fragSize) ? 0 : -1;
}

int setAudioStart2(duplexDev* dev, int) {
  if (dev->siflags & DEV_ALSA) return alsaDevAudioStart(dev);
  int value = PCM_ENABLE_INPUT | PCM_ENABLE_OUTPUT;
  // A device without a trigger, or whose Command isn't 1, gets no request, and that counts as
  // success.
  return !has_trigger(dev) || control(dev, SNDCTL_DSP_SETTRIGGER, &value) ? 0 : -1;
}

int setAudioStop2(duplexDev* dev, int) {
  if (dev->siflags & DEV_ALSA) {
    if (traces(dev)) std::puts("ALSA device, returning from setAudioStop2");
    return 0;
  }
  if (!has_trigger(dev)) return 0;
  // Clears the two enable bits. Command stays 1, so setAudioStart2 can set the device going again.
  int value = ~(PCM_ENABLE_INPUT | PCM_ENABLE_OUTPUT);
  const bool stopped = control(dev, SNDCTL_DSP_SETTRIGGER, &value);
  // Reads the state back for the trace alone; the result was saved before.
  if (traces(dev)) control(dev, SNDCTL_DSP_GETTRIGGER, &value);
  return stopped ? 0 : -1;
}

audio_buf_info* getAudioOSpace2(duplexDev* dev, int) {
  if (dev->siflags & DEV_ALSA) return nullptr;
  // The answer points to the global, so the next successful query overwrites it, and the caller
  // must not free it.
  return ioctl(dev->fd, SNDCTL_DSP_GETOSPACE, &bufferInfo) < 0 ? nullptr : &bufferInfo;
}
