/*
 * Turns the header of a RIFF wave file into an audio format and the bounds of its samples, and
 * keeps the header's sizes right while samples are written. open() either walks the chunks or
 * writes a new header with provisional sizes; flush() and close() complete them. The methods share
 * data_start_, data_end_ and old_data_end_: data_end_ is 0 as long as the samples reach to the end
 * of the file, and otherwise marks where they stop before something else. The format has to be
 * read before the samples are located, since their number is a division by the frame size.
 */
#include "formats/audioio-wave.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-error.h"
#include "base/vmr-logger.h"

namespace {

constexpr char kUnit[] = "audioio-wave";
constexpr char kSection[] = "AUDIOIO-WAVE: ";

constexpr MODULE_LOG Log(kUnit);

// Numbers in the file are little-endian, like those of the machine.

template <typename Number>
Number Load(const std::string& bytes, size_t position) {
  // Copied because a field can lie at an odd address. There is no range check here: callers first
  // make sure that the text is long enough.
  Number number;
  std::memcpy(&number, bytes.data() + position, sizeof(number));
  return number;
}

// Values too large for the field are cut to its maximum. A data size of 5000000000 is stored as
// 4294967295, which equals kUnknownSize, so that find_samples() later goes by the length of the
// file instead.
template <typename Number>
std::string Store(int64_t value) {
  const Number number =
      static_cast<Number>(std::min<int64_t>(value, std::numeric_limits<Number>::max()));
  return {reinterpret_cast<const char*>(&number), sizeof(number)};
}

constexpr int64_t kFirstChunk = 12;
constexpr int64_t kChunkHeader = 8;
constexpr int64_t kUnknownSize = 0xFFFFFFFF;
constexpr int kMostChunks = 1000;  // a file of zeros would look like millions
constexpr int kFormatSize = 16;
constexpr int kPcm = 1, kFloat = 3, kExtensible = 0xFFFE;
/// In an extensible format this stands behind the tag that counts.
const std::string kStandardFormat("\0\0\0\0\x10\0\x80\0\0\xAA\0\x38\x9B\x71", 14);
constexpr int kExtendedFormatSize = 40;

// Four printable ASCII characters. Samples can look like that by chance, so find_samples() also
// wants the chunk to fit into the file.
bool IsChunkId(const std::string& id) {
  return id.size() == 4 && std::ranges::all_of(id, [](char c) { return c >= ' ' && c <= '~'; });
}

int SampleFormat(int tag, int bits, int align, int channels) {
  using FORMAT = VMR_AUDIO_FORMAT;
  using ERROR = AUDIO_IO::SETUP_ERROR;
  switch (bits) {
    case 8:
      return FORMAT::sfmt_u8;
    case 16:
      return FORMAT::sfmt_s16_le;
    case 24:
      // The block size tells packed samples from padded ones: with 2 channels, 6 bytes are 24-bit
      // samples and 8 bytes are samples in 32-bit words.
      if (align == channels * 3) return FORMAT::sfmt_s24_le;
      if (align == channels * 4) return FORMAT::sfmt_s32_le;
      throw ERROR(ERROR::sample_format,
                  std::string(kSection) + "Invalid 24bit sample format combination.");
    case 32:
      return tag == kFloat ? FORMAT::sfmt_f32_le : FORMAT::sfmt_s32_le;
    default:
      throw ERROR(ERROR::sample_format, std::string(kSection) + "Sample format not supported.");
  }
}

}  // namespace

WAVEFILE::WAVEFILE(const std::string& file_name) {
  set_label(file_name);
  set_parameter(2, "0");
}

WAVEFILE::~WAVEFILE() {
  // The base destructor could no longer reach this class's close(), and the sizes in the header
  // would stay as they were.
  if (is_open()) close();
}

void WAVEFILE::open() {
  const bool use_mmap = get_parameter(2) == "1";
  if (io_mode() == io_read && use_mmap)
    Log(VMR_LOGGER::OBJECTS, "using mmap() mode for file access");
  if (io_mode() == io_write) check_format(kSection, *this);
  open_file(std::string(kSection) + "Couldn't open file \"" + label() + "\"", "w+b", use_mmap);
  data_start_ = data_end_ = old_data_end_ = 0;
  tail_.clear();
  try {
    // An empty file is as good as a new one.
    if (io_mode() == io_read || (io_mode() == io_readwrite && file_->length() > 0))
      read_file();
    else
      write_header();
    // Pushes the header out now, so that a file that can't be written makes open() fail rather
    // than a later write.
    file_->flush();
    if (file_->has_error())
      throw SETUP_ERROR(SETUP_ERROR::io_mode, std::string(kSection) + "Unable to write \"" +
                                                  label() + "\": " + file_->error_text() + ".");
  } catch (...) {
    file_.reset();  // its error is told by this one
    throw;
  }
  AUDIO_IO_SAMPLE_FILE::open();
}

void WAVEFILE::close() {
  Log(VMR_LOGGER::OBJECTS, "Closing file ", label());
  // Has to come before the base class closes, as it still reads and writes through file_.
  if (io_mode() != io_read) update_header();
  AUDIO_IO_SAMPLE_FILE::close();
}

// update_header() calls the base class's flush by its qualified name; a plain flush() there would
// come back here without end.
void WAVEFILE::flush(bool) { update_header(); }

void WAVEFILE::write_samples(const unsigned char* source, int frames) {
  AUDIO_IO_SAMPLE_FILE::write_samples(source, frames);
  // The maximum, because writing may go on in the middle after a seek, which must not shorten the
  // data. With data_end_ at 0 the end of the file is the end of the data, and nothing needs
  // tracking.
  if (data_end_ > 0) data_end_ = std::max(data_end_, file_->position());
}

/// Shorter at the end of the file.
std::string WAVEFILE::read_text(int64_t position, int64_t size) {
  std::string text(size, '\0');
  file_->seek_to(position);
  file_->read_bytes(text.data(), size);
  text.resize(file_->last_transfer_size());
  return text;
}

/// Without an id when there is none.
WAVEFILE::CHUNK WAVEFILE::read_chunk(int64_t position) {
  const std::string header = read_text(position, kChunkHeader);
  if (header.size() < kChunkHeader) return {};
  return {header.substr(0, 4), position + kChunkHeader, Load<uint32_t>(header, 4)};
}

/// Chunks of odd size are followed by one more byte, but not all programs write it.
int64_t WAVEFILE::position_after(const CHUNK& chunk) {
  if (chunk.size % 2 == 0) return chunk.end();
  // Decided by where the next id stands. Behind a chunk of 3 bytes, "\0fmt " means a padding byte,
  // while "fmt " at once means none. When neither is clear, none is assumed.
  const std::string next = read_text(chunk.end(), 5);
  const bool padded =
      next.size() == 5 && !IsChunkId(next.substr(0, 4)) && IsChunkId(next.substr(1));
  return chunk.end() + (padded ? 1 : 0);
}

// Starts from the first chunk each time, so the order of the chunks in the file doesn't matter.
// Each step goes at least 8 bytes forward, even for a chunk of size 0, and kMostChunks ends the
// walk through a long file without real chunks.
WAVEFILE::CHUNK WAVEFILE::find_chunk(const std::string& id) {
  CHUNK chunk = read_chunk(kFirstChunk);
  for (int count = 1; !chunk.id.empty() && chunk.id != id; ++count)
    chunk = count < kMostChunks ? read_chunk(position_after(chunk)) : CHUNK{};
  if (chunk.id.empty()) Log(VMR_LOGGER::OBJECTS, "invalid RIFF block!");
  return chunk;
}

void WAVEFILE::read_file() {
  // Only the two names are tested. The size between them may be stale after an interrupted
  // recording and is ignored.
  const std::string header = read_text(0, kFirstChunk);
  if (!header.starts_with("RIFF") || !header.ends_with("WAVE"))
    throw SETUP_ERROR(SETUP_ERROR::unexpected,
                      std::string(kSection) + "invalid RIFF-header (read)");
  read_format();
  find_samples();
}

void WAVEFILE::read_format() {
  const CHUNK chunk = find_chunk("fmt ");
  const std::string fields = chunk.id.empty() ? "" : read_text(chunk.start, kExtendedFormatSize);
  if (fields.size() < kFormatSize)
    throw SETUP_ERROR(SETUP_ERROR::unexpected, std::string(kSection) + "no riff fmt-block found");
  int tag = Load<uint16_t>(fields, 0);
  // The size of the chunk counts as well as the bytes read: behind a plain chunk of 16 bytes, the
  // rest of the 40 belongs to whatever follows. The tag that counts is then at 40 - 14 - 2 = 24.
  if (tag == kExtensible && chunk.size >= kExtendedFormatSize &&
      fields.size() == kExtendedFormatSize && fields.ends_with(kStandardFormat))
    tag = Load<uint16_t>(fields, kExtendedFormatSize - kStandardFormat.size() - 2);
  const int channels = Load<uint16_t>(fields, 2);
  const uint32_t rate = Load<uint32_t>(fields, 4), bytes_per_second = Load<uint32_t>(fields, 8);
  const int align = Load<uint16_t>(fields, 12), bits = Load<uint16_t>(fields, 14);
  if (tag != kPcm && tag != kFloat)
    throw SETUP_ERROR(
        SETUP_ERROR::sample_format,
        std::string(kSection) + "Only WAVE_FORMAT_PCM and WAVE_FORMAT_IEEE_FLOAT are supported.");

  const VMR_AUDIO_FORMAT format(channels, static_cast<int>(rate),
                                SampleFormat(tag, bits, align, channels), true);
  check_format(kSection, format);
  assign_audio_format(format);
  DBC_CHECK(bits == this->bits(), "riff_format_rep.bits == bits()");
  DBC_CHECK(bytes_per_second == this->bytes_per_second(),
            "riff_format_rep.byte_second == bytes_per_second()");
  DBC_CHECK(align == frame_size(), "riff_format_rep.align == frame_size()");
}

/// Many programs leave a wrong size in the header when they are interrupted, so the samples reach
/// to the end of the file, unless something else can be recognised there.
void WAVEFILE::find_samples() {
  const CHUNK data = find_chunk("data");
  if (data.id.empty()) throw VMR_ERROR("AUDIOIO-WAVE", "no RIFF data block found", 1);
  data_start_ = data.start;
  int64_t end = file_->length();
  // Example: samples start at 56 with size 16 in a file of 84 bytes. A chunk whose header is at 72
  // and whose content ends at 84 fits, so the samples end at 72 and the 12 bytes from there become
  // tail_. If no such chunk is found, the size is disregarded and the samples reach to 84.
  if (data.size != kUnknownSize && data.end() < end) {
    const CHUNK next = read_chunk(position_after(data));
    const bool is_padding = data.size % 2 == 1 && data.end() + 1 == end;
    if (is_padding || (IsChunkId(next.id) && next.end() <= end)) {
      if (io_mode() == io_readwrite && !is_padding)
        tail_ = read_text(next.start - kChunkHeader, end - next.start + kChunkHeader);
      old_data_end_ = data_end_ = end = data.end();
    }
  }
  Log(VMR_LOGGER::OBJECTS, "data length ", end - data_start_, " bytes.");
  set_length_in_samples((end - data_start_) / frame_size());
}

void WAVEFILE::write_header() {
  if (bits() > 8 && sample_endianness() == se_big) {
    set_sample_endianness(se_little);
    Log(VMR_LOGGER::OBJECTS, "forcing little-endian operation (", format_string(), ")");
  }
  // Nobody can complete the header of what goes into a pipe.
  const std::string size = Store<uint32_t>(file_->can_seek() ? 0 : kUnknownSize);
  const std::string header = "RIFF" + size + "WAVE" + "fmt " + Store<uint32_t>(kFormatSize) +
                             Store<uint16_t>(sample_coding() == sc_float ? kFloat : kPcm) +
                             Store<uint16_t>(channels()) + Store<uint32_t>(samples_per_second()) +
                             Store<uint32_t>(bytes_per_second()) + Store<uint16_t>(frame_size()) +
                             Store<uint16_t>(bits()) + "data" + size;
  // data_start_ is set even when nothing is written. The header has 44 bytes, its data size the
  // last four of them.
  if (!is_untouched_) file_->write_bytes(header.data(), static_cast<int64_t>(header.size()));
  data_start_ = static_cast<int64_t>(header.size());
  set_length_in_samples(0);
}

void WAVEFILE::update_header() {
  AUDIO_IO_SAMPLE_FILE::flush(false);
  // A pipe has got kUnknownSize from write_header() already and can't be sought in.
  if (!file_->can_seek() || is_untouched_) return;
  const int64_t place = file_->position();
  // The header has its place already: it can be completed although the disk is full.
  renew_file();
  const auto write = [this](int64_t position, const std::string& text) {
    file_->seek_to(position);
    file_->write_bytes(text.data(), static_cast<int64_t>(text.size()));
  };
  // Grown samples have overwritten the chunks behind them, which are put back after the new end:
  // data from 44 to 49 has 5 bytes, so a zero goes to 49 and the tail to 50. Without growth they
  // are still in place.
  if (data_end_ > old_data_end_)
    write(data_end_, std::string((data_end_ - data_start_) % 2, '\0') + tail_);
  file_->seek_to_end();
  const int64_t end = file_->position();
  // data_end_ can lie beyond what has really reached the file, for example on a full disk; the
  // header must not promise more than is there.
  const int64_t data_end = data_end_ > 0 ? std::min(data_end_, end) : end;
  const int64_t data_size = std::max<int64_t>(data_end - data_start_, 0);
  // With samples from 44 to the end of a file of 1044 bytes, 1000 goes to position 40 and 1036 to
  // position 4.
  write(data_start_ - 4, Store<uint32_t>(data_size));
  write(4, Store<uint32_t>(end - kChunkHeader));
  Log(VMR_LOGGER::OBJECTS, "Wave data size ", data_size);
  set_length_in_samples(data_size / frame_size());
  // Later samples must go on where the last ones stopped, not behind the size field.
  file_->seek_to(place);
}
