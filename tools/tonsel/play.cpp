// tonsel-play and tonsel-gsmplay: play a WAV file on the sound device.

#include <fcntl.h>

#include <algorithm>
#include <cstdio>
#include <vector>

#include "tools/tonsel/codec.h"
#include "tools/tonsel/dsp.h"

namespace {

/// Whether the device plays the file as it sounds: at the same rate, give or take half a semitone.
bool suits(const WavParams& granted, const WavParams& wanted) {
  const double speed = static_cast<double>(granted.rate) / wanted.rate;
  return granted.depth == wanted.depth && granted.channels == wanted.channels && speed > 0.97 &&
         speed < 1.03;
}

/// Plays as much as the header says, or as the file has.
int play(const Dsp& dsp, WavParams& params) {
  std::vector<char> stored(stored_size(block_size(dsp.block())));
  while (params.length > 0) {
    const size_t wanted = std::min<size_t>(block_size(dsp.block()), params.length);
    const ssize_t size = read_all(params.file, {stored.data(), stored_size(wanted)});
    if (size < 0) {
      end_time();
      std::fprintf(stderr, "Error reading file: %s\n", params.name.c_str());
      return FAILURE;
    }
    const std::span<const char> sound = decode({stored.data(), static_cast<size_t>(size)});
    if (sound.empty()) break;
    if (!write_all(dsp.descriptor(), sound)) {
      end_time();
      std::fputs("Error writing /dev/dsp\n", stderr);
      return FAILURE;
    }
    params.length -= wanted;
    dsp.show_time(params);
  }
  end_time();
  return 0;
}

}  // namespace

int main(int argc, char** argv) {
  print_banner();
  if (argc != 2) {
    std::printf("USE: %s <file.wav>\n", argv[0]);
    return FAILURE;
  }
  WavParams params;
  if (init_wav_read(argv[1], params) < 0) {
    std::fprintf(stderr, "Error opening file: %s\n", params.name.c_str());
    return FAILURE;
  }
  params.depth = device_depth(params.depth);
  const WavParams wanted = params;
  const Dsp dsp(O_WRONLY, params);
  if (!dsp.ready() || !suits(params, wanted)) {
    std::fputs("Cannot initialize DSP\n", stderr);
    return FAILURE;
  }
  print_params("Playing", params);
  return play(dsp, params);
}
