// tonsel-rec and tonsel-gsmrec: record a WAV file from the sound device.

#include <fcntl.h>
#include <linux/soundcard.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <string_view>
#include <vector>

#include "tools/common/program.h"
#include "tools/tonsel/codec.h"
#include "tools/tonsel/dsp.h"

namespace {

// As it never returns, the readers below need no value for bad input.
[[noreturn]] void usage() {
  std::printf(
      "USE: %s <options> \n"
      "\t-c #\t\tNumber of channels. 1, 2. (default 1)\n"
      "\t-d #\t\tSample depth in bits. 8, 16. (default 8)\n"
      "\t-f <name.wav>\tFilename of wav. (default \"untitled.wav\")\n"
      "\t-l #\t\tLength of recording in seconds. (Optional)\n"
      "\t-r #\t\tSample rate.  44100 22050 11025 8000. (default 8000)\n"
      "\t-s <c|l|m>\tRecording source. (default mic)\n"
      "\t\t\tc = cd; l = line; m = mic\n",
      program_invocation_name);
  std::exit(FAILURE);
}

struct Options {
  WavParams params;
  // Absent means until the user interrupts; 0 is a length like others and records nothing.
  std::optional<uint32_t> seconds;
  // 0 leaves the mixer as it is.
  int source = 0;
};

int read_source(std::string_view text) {
  if (text == "c") return SOUND_MASK_CD;
  if (text == "l") return SOUND_MASK_LINE;
  if (text == "m") return SOUND_MASK_MIC;
  usage();
}

Options read_options(int argc, char** argv) {
  Options options;
  // Options come in pairs with their values, so a complete line has an odd argc, and argv[i + 1]
  // exists throughout the loop.
  if (argc == 1 || argc % 2 == 0) usage();
  for (int i = 1; i < argc; i += 2) {
    const std::string_view option = argv[i];
    const char* const value = argv[i + 1];
    if (option == "-c") {
      options.params.channels = read_argument<uint16_t>(value, usage, 1, 2);
    } else if (option == "-d") {
      options.params.depth = read_argument<uint16_t>(value, usage, 8, 16);
      // Of 8 to 16 just the two ends pass.
      if (options.params.depth % 8 != 0) usage();
    } else if (option == "-f") {
      options.params.name = value;
    } else if (option == "-l") {
      options.seconds = read_argument<uint32_t>(value, usage);
    } else if (option == "-r") {
      options.params.rate = read_argument<uint32_t>(value, usage, 1, 1'000'000);
    } else if (option == "-s") {
      options.source = read_source(value);
    } else {
      usage();
    }
  }
  return options;
}

void select_source(int source) {
  const int mixer = open("/dev/mixer", O_WRONLY);
  int selected = source;
  // The driver writes back the sources it really selected, so a missing one shows in the mask. A
  // mixer that did not open fails here too. Either way it is a warning, and the recording goes on.
  if (ioctl(mixer, SOUND_MIXER_WRITE_RECSRC, &selected) < 0 || !(selected & source)) {
    std::fputs("Error initializing MIXER\n", stderr);
  }
  if (mixer >= 0) close(mixer);
}

int fail_writing(const WavParams& params) {
  std::fprintf(stderr, "Error writing file: %s\n", params.name.c_str());
  return FAILURE;
}

/// Records `params.length` bytes, unless the user interrupts. The file is whole after each block,
/// whatever ends the program then; an old take goes when the first one is there.
int record(const Dsp& dsp, WavParams& params) {
  std::vector<char> block(block_size(dsp.block()));
  while (params.length > 0 && end_signal() == 0) {
    // The last read asks for the rest alone: 32040 bytes in blocks of 320 leave 40.
    const ssize_t size =
        read_all(dsp.descriptor(), {block.data(), std::min<size_t>(block.size(), params.length)});
    if (size <= 0) {
      end_time();
      std::fputs("Error reading /dev/dsp\n", stderr);
      return FAILURE;
    }
    // Who stops it at once has seen which file it is.
    if (params.total == 0 && end_signal() != 0 && has_sound(params)) break;
    // The old contents go with the first block, just before its sound is written; later blocks
    // have a total above 0 and skip that.
    const bool written = (params.total > 0 || empty_wav(params) == 0) &&
                         write_all(params.file, encode({block.data(), static_cast<size_t>(size)}));
    // Counts bytes of sound, not of the file: a GSM block adds 320 here and 33 there. The head is
    // rewritten after the sound, so it does not promise bytes that are still to be written.
    if (written) params.total += size;
    if (!written || rewrite_head(params) < 0) {
      end_time();
      return fail_writing(params);
    }
    params.length -= size;
    dsp.show_time(params);
  }
  end_time();
  // A disk that is pulled out, or smaller than it says, tells so only here; a pipe knows nothing.
  if (fsync(params.file) != 0 && errno != EINVAL) return fail_writing(params);
  // An interrupted take has length left and ends with 1.
  return params.length == 0 ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
  print_banner();
  auto [params, seconds, source] = read_options(argc, argv);
  if (source) select_source(source);
  params.depth = device_depth(params.depth);
  const Dsp dsp(O_RDONLY, params);
  // The driver may have granted another depth. Raw files take any that Dsp accepts, whereas GSM
  // needs 16.
  if (!dsp.ready() || params.depth != device_depth(params.depth)) {
    std::fputs("Error initializing DSP\n", stderr);
    return FAILURE;
  }
  // Reckoned from the granted format, and in 64 bits: 4000000 seconds at 8000 bytes a second would
  // not fit in 32.
  const uint64_t length = uint64_t{seconds.value_or(0)} * params.bytes_per_second;
  if (length > LONGEST_SOUND) usage();

  // From here a signal ends the loop in `record`, which leaves a finished file.
  signal_setup();
  if (open_wav_rec(params) < 0) return fail_writing(params);
  params.length = static_cast<uint32_t>(length);
  print_params("Recording", params);
  if (seconds) return record(dsp, params);
  // Whole frames only: with 4 bytes a frame, a limit of 10 would become 8.
  params.length = LONGEST_SOUND / params.block_align * params.block_align;
  const int status = record(dsp, params);
  // Without a given length, reaching the end means that no more fits, which is a failure; an
  // interruption keeps its 1.
  return status == 0 ? fail_writing(params) : status;  // the file is full
}
