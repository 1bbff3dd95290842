#include "formats/mp3-header.h"

#include <algorithm>
#include <fstream>
#include <limits>

#include "base/vmr-logger.h"

namespace {

/// So many bytes are searched.
constexpr int kMaxScan = 262144;
constexpr int kMaxFrameSize = 1792;
constexpr int kHeaderSize = 4;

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
  bool is_mono;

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
  frame.is_mono = (header >> 6 & 3) == 3;
  return frame;
}

/// To behind the tags that begin the file.
void SkipTags(std::istream& file) {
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
}

/// The next header among so many bytes; the file is behind it then.
std::optional<FRAME> NextFrame(std::istream& file, int64_t& bytes) {
  for (uint32_t window = 0; bytes > 0; --bytes) {
    const int byte = file.get();
    if (byte == std::istream::traits_type::eof()) break;
    window = window << 8 | byte;
    if (const std::optional<FRAME> frame = ParseHeader(window)) return frame;
  }
  return std::nullopt;
}

/// One header alone can be a coincidence: the frame behind it must be of the same kind. Afterwards
/// the file is at the first frame.
std::optional<FRAME> FindFrames(std::istream& file) {
  std::optional<FRAME> first;
  int64_t bytes = kMaxScan, position = 0;
  while (const std::optional<FRAME> frame = NextFrame(file, bytes)) {
    if (frame->size - kHeaderSize > kMaxFrameSize) {
      Log(VMR_LOGGER::ERROR, "Invalid framesize!");
      continue;
    }
    if (first && frame->is_like(*first)) break;
    first = frame;
    position = static_cast<int64_t>(file.tellg()) - kHeaderSize;
    Log(VMR_LOGGER::OBJECTS, "Found mp3 header at offset ", position);
    file.seekg(frame->size - kHeaderSize, std::ios::cur);
  }
  if (!first && bytes > 0) Log(VMR_LOGGER::ERROR, "End of mp3 file, no valid header data found.");
  file.clear();
  file.seekg(position);
  return first;
}

int64_t CountFrames(std::istream& file, const FRAME& first) {
  int64_t count = 0, bytes = std::numeric_limits<int64_t>::max();
  while (const std::optional<FRAME> frame = NextFrame(file, bytes)) {
    if (!frame->is_like(first)) continue;
    const int rest = frame->size - kHeaderSize;
    if (file.ignore(rest).gcount() == rest) ++count;
  }
  return count;
}

/// In place of sound, the first frame may hold a header that counts the others and names what the
/// encoder has added before and behind the sound.
struct INFO_HEADER {
  int64_t frames = 0;  ///< 0: unknown
  int delay = 0, padding = 0;
};

/// None without one; the file is behind the frame then, else where it was.
std::optional<INFO_HEADER> ReadInfoHeader(std::istream& file, const FRAME& first) {
  const std::istream::pos_type start = file.tellg();
  std::string frame(first.size, '\0');
  file.read(frame.data(), first.size);
  const size_t at =
      kHeaderSize + (first.halvings ? (first.is_mono ? 9 : 17) : (first.is_mono ? 17 : 32));
  const auto number = [&](size_t position, int bytes) {
    int64_t value = 0;
    for (; bytes > 0; --bytes, ++position)
      value =
          value << 8 | (position < frame.size() ? static_cast<unsigned char>(frame[position]) : 0);
    return value;
  };
  const std::string name = at < frame.size() ? frame.substr(at, 4) : "";
  if (first.layer != 3 || (name != "Xing" && name != "Info")) {
    file.clear();
    file.seekg(start);
    return std::nullopt;
  }
  const int64_t fields = number(at + 4, 4);
  if (!(fields & 1)) return INFO_HEADER{};
  // Behind the frames may stand the bytes, a table and the quality; then what the encoder tells.
  const size_t encoder =
      at + 12 + (fields & 2 ? 4 : 0) + (fields & 4 ? 100 : 0) + (fields & 8 ? 4 : 0);
  const int64_t added = number(encoder + 21, 3);
  return INFO_HEADER{number(at + 8, 4), static_cast<int>(added >> 12),
                     static_cast<int>(added & 0xFFF)};
}

}  // namespace

std::optional<MP3_STREAM_INFO> scan_mp3_header(const std::string& file_name) {
  std::ifstream file(file_name, std::ios::binary);
  if (!file) {
    Log(VMR_LOGGER::ERROR, "Unable to open file ", file_name, ".");
    return std::nullopt;
  }
  SkipTags(file);
  const std::optional<FRAME> first = FindFrames(file);
  if (!first) return std::nullopt;

  MP3_STREAM_INFO info = {first->rate, first->samples};
  const INFO_HEADER header = ReadInfoHeader(file, *first).value_or(INFO_HEADER{});
  const int64_t frames = header.frames > 0 ? header.frames : CountFrames(file, *first);
  // The decoder itself is late, too.
  constexpr int kDecoderDelay = 529;
  if (header.delay > 0) info.delay = header.delay + kDecoderDelay;
  info.length = std::max<int64_t>(frames * first->samples - header.delay - header.padding, 0);
  Log(VMR_LOGGER::OBJECTS, "Sampling frequncy (Hz): ", info.rate);
  Log(VMR_LOGGER::OBJECTS, "Total length (frames): ", frames);
  Log(VMR_LOGGER::OBJECTS, "Pcm per mp3 frames: ", info.samples_per_frame);
  return info;
}
