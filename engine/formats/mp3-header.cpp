#include "formats/mp3-header.h"

#include <filesystem>
#include <fstream>

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

namespace {

/// So many bytes are searched.
constexpr int kMaxScan = 262144;
constexpr int kMaxFrameSize = 1792;

/// kbit/s by layer and bitrate index.
constexpr int kBitrates1[3][15] = {
    {0, 32, 64, 96, 128, 160, 192, 224, 256, 288, 320, 352, 384, 416, 448},
    {0, 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384},
    {0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320}};
constexpr int kBitrates2[3][15] = {
    {0, 32, 48, 56, 64, 80, 96, 112, 128, 144, 160, 176, 192, 224, 256},
    {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160},
    {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160}};
constexpr int kRates[3] = {44100, 48000, 32000};

constexpr MODULE_LOG Log("audioio-mp3");

struct FRAME {
  int halvings;  ///< of the sample rate: MPEG-1 0, MPEG-2 1, MPEG-2.5 2
  int layer, kbps, rate, samples;
  int size;  ///< in bytes, with the header of 4

  bool is_like(const FRAME& other) const {
    return halvings == other.halvings && layer == other.layer && rate == other.rate;
  }
};

/// None unless the 4 bytes can be the header of a frame.
std::optional<FRAME> ParseHeader(uint32_t header) {
  const int version = header >> 19 & 3, layer_code = header >> 17 & 3;
  const int bitrate = header >> 12 & 15, rate = header >> 10 & 3, padding = header >> 9 & 1;
  if (header >> 21 != 0x7FF || layer_code == 0 || bitrate == 0 || bitrate == 15 || rate == 3)
    return std::nullopt;
  FRAME frame;
  frame.halvings = version == 3 ? 0 : version == 2 ? 1 : 2;
  frame.layer = 4 - layer_code;
  frame.rate = kRates[rate] >> frame.halvings;
  frame.kbps = (frame.halvings ? kBitrates2 : kBitrates1)[frame.layer - 1][bitrate];
  frame.samples = frame.layer == 1 ? 384 : frame.layer == 3 && frame.halvings ? 576 : 1152;
  frame.size = frame.layer == 1 ? (frame.kbps * 12000 / frame.rate + padding) * 4
                                : frame.samples * 125 * frame.kbps / frame.rate + padding;
  if (frame.size - 4 <= kMaxFrameSize) return frame;
  Log(VMR_LOGGER::ERROR, "Invalid framesize!");
  return std::nullopt;
}

/// The position behind the tags that begin the file.
int64_t SkipTags(std::istream& file) {
  constexpr int kHeader = 10;
  int64_t position = 0;
  unsigned char tag[kHeader];
  while (file.seekg(position).read(reinterpret_cast<char*>(tag), kHeader)) {
    const bool is_tag = tag[0] == 'I' && tag[1] == 'D' && tag[2] == '3' && tag[3] != 0xFF &&
                        (tag[6] | tag[7] | tag[8] | tag[9]) < 0x80;
    if (!is_tag) break;
    const bool has_footer = tag[5] & 0x10;
    position +=
        kHeader + (tag[6] << 21 | tag[7] << 14 | tag[8] << 7 | tag[9]) + (has_footer ? kHeader : 0);
  }
  file.clear();
  file.seekg(position);
  return position;
}

/// One header alone can be a coincidence: the frame behind it must be of the same kind.
std::optional<FRAME> FindFrames(std::istream& file) {
  std::optional<FRAME> first;
  uint32_t window = 0;
  int in_window = 0;
  for (int count = 1; count <= kMaxScan; ++count) {
    const int byte = file.get();
    if (byte == std::istream::traits_type::eof()) {
      if (!first) Log(VMR_LOGGER::ERROR, "End of mp3 file, no valid header data found.");
      break;
    }
    window = window << 8 | byte;
    if (++in_window < 4) continue;
    const std::optional<FRAME> frame = ParseHeader(window);
    if (!frame) continue;
    Log(VMR_LOGGER::OBJECTS, "Found mp3 header at offset ", static_cast<int64_t>(file.tellg()) - 4);
    if (first && frame->is_like(*first)) break;
    first = frame;
    file.seekg(frame->size - 4, std::ios::cur);
    in_window = 0;
  }
  return first;
}

}  // namespace

std::optional<MP3_STREAM_INFO> scan_mp3_header(const std::string& file_name) {
  std::ifstream file(file_name, std::ios::binary);
  std::error_code error;
  const int64_t size = static_cast<int64_t>(std::filesystem::file_size(file_name, error));
  if (!file || error) {
    Log(VMR_LOGGER::ERROR, "Unable to open file ", file_name, ".");
    return std::nullopt;
  }
  const int64_t tags = SkipTags(file);
  const std::optional<FRAME> frame = FindFrames(file);
  if (!frame) return std::nullopt;

  const double bytes_per_frame = frame->samples * 125.0 * frame->kbps / frame->rate;
  const MP3_STREAM_INFO info = {
      frame->layer, frame->kbps * 1000, frame->rate, frame->samples,
      static_cast<int64_t>(static_cast<double>(size - tags) / bytes_per_frame)};
  const auto log = [](const char* title, double value) {
    Log(VMR_LOGGER::OBJECTS, title + hxu_number_to_string(value, 2));
  };
  log("Total file size (bytes): ", static_cast<double>(size));
  log("Bitrate (bits/s): ", info.bitrate);
  log("Sampling frequncy (Hz): ", info.rate);
  Log(VMR_LOGGER::OBJECTS, "Total length (frames): ", info.frames);
  Log(VMR_LOGGER::OBJECTS, "Pcm per mp3 frames: ", info.samples_per_frame);
  return info;
}
