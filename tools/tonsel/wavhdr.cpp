/*
 * Reads and writes the RIFF header in front of PCM sound, and gives callers loops that carry
 * partial reads and writes to the end. To play, `init_wav_read` walks the chunks and leaves the
 * file at the first byte of sound. To record, `open_wav_rec` places the file behind the header
 * without touching an old take, `empty_wav` drops that take, and `rewrite_head` stores the header
 * with the present `total`. `measure_frames` must run before a header is built, as the header
 * copies what it reckons.
 */
#include "tools/tonsel/wavhdr.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string_view>

namespace {

struct Chunk {
  char name[4];
  uint32_t size;
  bool is(std::string_view text) const { return text == std::string_view(name, sizeof name); }
};

struct Format {
  uint16_t tag, channels;
  uint32_t rate, bytes_per_second;
  uint16_t block_align, depth;
};

struct Head {
  Chunk riff;
  char wave[4];
  Chunk format_chunk;
  Format format;
  Chunk data;
};
// `init_head` copies the struct byte for byte, so no padding may creep in: 8 + 4 + 8 + 16 + 8 =
// 44.
static_assert(sizeof(Head) == sizeof(WavParams::head));

constexpr uint16_t PCM = 1;

template <typename Record>
bool read_record(int file, Record& record) {
  // A short read fails, and so does -1, which turns into the largest `size_t` in this comparison.
  return read_all(file, {reinterpret_cast<char*>(&record), sizeof record}) == sizeof record;
}

bool read_format(int file, WavParams& params) {
  Format format;
  if (!read_record(file, format) || format.tag != PCM || format.channels == 0 ||
      format.channels > 32 || format.rate == 0 || (format.depth != 8 && format.depth != 16)) {
    return false;
  }
  params.rate = format.rate;
  params.channels = format.channels;
  params.depth = format.depth;
  measure_frames(params);
  return true;
}

/// Finds the format and then the sound; other chunks may lie around them.
bool read_head(int file, WavParams& params) {
  Chunk chunk;
  char wave[4];
  if (!read_record(file, chunk) || !chunk.is("RIFF") || !read_record(file, wave) ||
      std::memcmp(wave, "WAVE", sizeof wave) != 0) {
    return false;
  }
  bool has_format = false;
  while (read_record(file, chunk)) {
    if (chunk.is("data")) {
      params.length = chunk.size;
      return has_format;
    }
    // Chunks begin at even places, so 5 bytes of content take up 6. The sum is made in `off_t`,
    // where the largest size can't wrap.
    off_t rest = off_t{chunk.size} + chunk.size % 2;
    if (chunk.is("fmt ")) {
      if (chunk.size < sizeof(Format) || !read_format(file, params)) return false;
      has_format = true;
      // `read_format` took 16 bytes; of a format chunk of 18 bytes, 2 are left to skip.
      rest -= sizeof(Format);
    }
    if (lseek(file, rest, SEEK_CUR) < 0) return false;
  }
  return false;
}

}  // namespace

void measure_frames(WavParams& params) {
  params.block_align = params.depth / 8 * params.channels;
  params.bytes_per_second = params.block_align * params.rate;
}

int open_wav_rec(WavParams& params) {
  params.file = open(params.name.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0666);
  const off_t size = lseek(params.file, 0, SEEK_END);
  // After a failed `open` the file is -1, so `lseek` fails too and one test covers both.
  if (size < 0 || (size == 0 && rewrite_head(params) < 0)) return -1;
  return lseek(params.file, sizeof params.head, SEEK_SET) < 0 ? -1 : 0;
}

bool has_sound(const WavParams& params) {
  struct stat file;
  return fstat(params.file, &file) == 0 && file.st_size > off_t{sizeof params.head};
}

int empty_wav(WavParams& params) {
  if (ftruncate(params.file, 0) < 0 && errno != EINVAL) return -1;  // a device has nothing to lose
  return rewrite_head(params);
}

void init_head(WavParams& params) {
  // The RIFF size counts all that follows its own 8 bytes: 4 + 8 + 16 + 8 = 36 and the sound, so
  // 8000 bytes give 8036. Beyond `LONGEST_SOUND` the sum would wrap.
  const Head head = {.riff = {{'R', 'I', 'F', 'F'}, params.total + 36},
                     .wave = {'W', 'A', 'V', 'E'},
                     .format_chunk = {{'f', 'm', 't', ' '}, sizeof(Format)},
                     .format = {PCM, params.channels, params.rate, params.bytes_per_second,
                                params.block_align, params.depth},
                     .data = {{'d', 'a', 't', 'a'}, params.total}};
  std::memcpy(params.head.data(), &head, sizeof head);
}

int rewrite_head(WavParams& params) {
  init_head(params);
  const ssize_t size = params.head.size();
  return pwrite(params.file, params.head.data(), size, 0) == size ? 0 : -1;
}

int init_wav_read(const std::string& name, WavParams& params) {
  params.name = name;
  params.file = open(name.c_str(), O_RDONLY | O_CLOEXEC);
  return params.file >= 0 && read_head(params.file, params) ? 0 : -1;
}

ssize_t read_all(int file, std::span<char> data) {
  size_t done = 0;
  while (done < data.size()) {
    const ssize_t part = read(file, data.data() + done, data.size() - done);
    if (part < 0 && errno == EINTR) continue;
    if (part < 0) return -1;
    if (part == 0) break;
    done += part;
  }
  return static_cast<ssize_t>(done);
}

bool write_all(int file, std::span<const char> data) {
  while (!data.empty()) {
    const ssize_t part = write(file, data.data(), data.size());
    if (part < 0 && errno == EINTR) continue;
    // Zero counts as failure, since trying again might never end.
    if (part <= 0) return false;
    data = data.subspan(part);
  }
  return true;
}
