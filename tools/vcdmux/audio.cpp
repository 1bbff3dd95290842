/*
 * Checks that a file begins with a frame of MPEG-1 Layer II sound, prints the fields of that
 * frame's header and keeps its bit rate for the multiplexer. Only the first four bytes are looked
 * at; the file is then rewound, so that `read` hands out the sound from its very first byte.
 * Values that don't suit a Video CD bring warnings, while another layer or an unlisted bit rate
 * ends the program.
 */
#include "tools/vcdmux/audio.h"

#include <array>

#include "tools/common/program.h"

namespace {

// By layer, from I on; 0 for free rates and for what doesn't exist.
constexpr int KBITS[4][16] = {
    {0, 32, 64, 96, 128, 160, 192, 224, 256, 288, 320, 352, 384, 416, 448, 0},
    {0, 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384, 0},
    {0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 0},
    {}};
constexpr double KILOHERTZ[] = {44.1, 48, 32, 0};
constexpr const char* MODES[] = {"stereo", "joint stereo", "dual channel", "single channel"};
constexpr const char* COPYRIGHTS[] = {"no copyright", "copyright protected"};
constexpr const char* ORIGINALS[] = {"copy", "original"};
constexpr const char* EMPHASES[] = {"none", "50/15 microseconds", "reserved", "CCITT J.17"};

}  // namespace

AudioStream::AudioStream(const char* path) : input_(path, "Open audio file") {
  std::array<uint8_t, 4> header = {};
  input_.read(header);
  const auto [sync, type, rates, modes] = header;
  // The 12 bits of the sync word and the bit for MPEG-1 must be set. An empty file leaves `header`
  // at zero and fails here.
  if (sync != 0xff || type < 0xf8) fail("Audio input file is not a 11172-3 Audio stream\n");

  // The layer bits count downwards: 0xfd holds 2 and gives layer 2, 0xfb holds 1 and gives layer
  // 3. The reserved 0 gives 4, for which `KBITS` has a row of zeros.
  const int layer = 4 - (type >> 1 & 3), bit_rate = rates >> 4, frequency = rates >> 2 & 3;
  const int mode = modes >> 6, copyright = modes >> 3 & 1, original = modes >> 2 & 1;
  const int emphasis = modes & 3;
  kbits_ = KBITS[layer - 1][bit_rate];
  std::printf(
      "\nAudio input file properties:\n"
      "layer:               %3d\n"
      "protection:          %3d\n"
      "bit_rate:            %3d = %d KB/s\n"
      "frequency:           %3d = %2.1f kHz\n"
      "mode:                %3d = %s\n"
      "mode_extension:      %3d\n"
      "copyright:           %3d = %s\n"
      "original_copy:       %3d = %s\n"
      "emphasis:            %3d = %s\n\n",
      layer, type & 1, bit_rate, kbits_, frequency, KILOHERTZ[frequency], mode, MODES[mode],
      modes >> 4 & 3, copyright, COPYRIGHTS[copyright], original, ORIGINALS[original], emphasis,
      EMPHASES[emphasis]);
  if (layer != 2) fail("*** Can not handle layer %d files!\n", layer);
  // The multiplexer divides by `kbits() / 8`, so zero must not get through.
  if (kbits_ == 0) fail("*** Audio bitrate not supported!\n");

  const struct {
    bool differs;
    const char* warning;
  } rules[] = {{kbits_ != 224, "Warning: Bitrate for VCD should be 224 KBit/sec!\n"},
               {frequency != 0, "Warning: Frequency for VCD should be 44.1 kHz!\n"},
               {mode != 0, "Warning: Mode for VCD should be Stereo!\n"}};
  bool complies = true;
  for (const auto& [differs, warning] : rules) {
    if (!differs) continue;
    std::fputs(warning, stderr);
    complies = false;
  }
  if (!complies) {
    std::fputs(
        "*** The audio file does not comply with VCD requirements ***\n"
        "*** Resulting output might not be readable everywhere ***\n",
        stderr);
  }
  input_.rewind();
}
