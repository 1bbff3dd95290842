/*
 * Opens the OSS device, agrees on a format with the driver and prints the programs' status lines.
 * The constructor tries the settings at once and leaves a positive block size only if they
 * succeed, which is how callers learn whether the device is usable. The granted format replaces
 * the wanted one in the caller's params. The time display divides by rate and frame size, so it
 * needs a successful setup first.
 */
#include "tools/tonsel/dsp.h"

#include <fcntl.h>
#include <linux/soundcard.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cstdio>

#include "tools/common/program.h"

void print_banner() {
  std::printf(
      "Tonsel %d.%d, WAV files on the OSS sound device, by the makers of this workstation\n"
      "Tonsel comes with absolutely no warranty.\n",
      1, 3);
  std::fflush(stdout);
}

void print_params(const char* action, const WavParams& params) {
  std::printf("%s [FILE: %s] [LENGTH: %u]\n[RATE: %u] [BPS: %u] [DEPTH: %u] [CHANNELS: %u]\n",
              action, params.name.c_str(), params.length, params.rate, params.bytes_per_second,
              params.depth, params.channels);
  // Whoever reads the output through a pipe or a file sees the line while the sound still runs.
  std::fflush(stdout);
}

void end_time() {
  std::puts("");
  std::fflush(stdout);
}

Dsp::Dsp(int mode, WavParams& params) : mode_(mode), descriptor_(open("/dev/dsp", mode)) {
  if (descriptor_ < 0) {
    std::fputs("Cannot open /dev/dsp.  Do you have permision?\n", stderr);
  } else if (!set_up(params)) {
    // The driver may have filled in a block size before its format was turned down.
    block_ = 0;
  }
}

Dsp::~Dsp() {
  if (descriptor_ >= 0) close(descriptor_);
}

bool Dsp::set_up(WavParams& params) {
  int depth = params.depth;  // also OSS's name of the format
  int channels = params.channels;
  int rate = static_cast<int>(params.rate);
  ioctl(descriptor_, SNDCTL_DSP_RESET, nullptr);
  // Each call overwrites its variable with what the driver grants. The block size comes last, as
  // it can depend on the other three.
  if (ioctl(descriptor_, SNDCTL_DSP_SETFMT, &depth) < 0 ||
      ioctl(descriptor_, SNDCTL_DSP_CHANNELS, &channels) < 0 ||
      ioctl(descriptor_, SNDCTL_DSP_SPEED, &rate) < 0 ||
      ioctl(descriptor_, SNDCTL_DSP_GETBLKSIZE, &block_) < 0) {
    return false;
  }
  ioctl(descriptor_, SNDCTL_DSP_SYNC, nullptr);
  if ((depth != AFMT_U8 && depth != AFMT_S16_LE) || channels <= 0 || rate <= 0) return false;
  params.depth = static_cast<uint16_t>(depth);
  params.channels = static_cast<uint16_t>(channels);
  params.rate = rate;
  measure_frames(params);
  return true;
}

void Dsp::show_time(const WavParams& params) const {
  count_info position = {};
  ioctl(descriptor_, mode_ == O_RDONLY ? SNDCTL_DSP_GETIPTR : SNDCTL_DSP_GETOPTR, &position);
  // Unsigned, so that a count beyond 2^31 does not turn negative.
  const auto bytes = static_cast<uint32_t>(position.bytes);
  // 32000 bytes at 8000 Hz and 2 bytes a frame: 32000 / 1 / 8000 / 2 = 2 seconds. Dividing step by
  // step avoids a product that could overflow.
  const auto units = [&](uint32_t seconds) {
    return static_cast<int>(bytes / seconds / params.rate / params.block_align);
  };
  try_print(STDERR_FILENO, "\r[TIME: %.2d:%.2d:%.2d]", units(3600), units(60) % 60, units(1) % 60);
}
