/*
 * Reads an MPEG video stream front to back through one sliding buffer and cuts it into pictures at
 * its start codes. The constructor parses the headers once, keeps their bytes and settles the
 * timing, then rewinds, so that reading begins again at the first byte. fill() brings bytes in,
 * pass() moves over them and can copy them out, and find_start_code() joins the two.
 * read_picture() relies on where the call before it stopped: on the next picture's start code, or
 * at the end.
 */
#include "tools/vcdmux/video.h"

#include <cstring>

#include "tools/common/program.h"

namespace {

// The buffer never grows, so BLOCK must stay above the largest count asked of fill(), 12 + 64 + 64
// = 140 bytes.
constexpr size_t BLOCK = 1 << 17, LONGEST_PICTURE = 524287;
constexpr int VARIABLE_BIT_RATE = 0x3ffff;
constexpr double PICTURES_PER_SECOND[16] = {0, 23.976, 24, 25, 29.97, 30, 50, 59.94, 60};

/// The fourth byte of a start code.
enum { PICTURE = 0x00, SEQUENCE = 0xb3, EXTENSION = 0xb5, SEQUENCE_END = 0xb7, GROUP = 0xb8 };

}  // namespace

VideoStream::VideoStream(const char* path)
    : input_(path, ("Error opening " + std::string(path) + "\nopen").c_str()), buffer_(BLOCK) {
  check_header();
  rewind();
}

// Keeps the sequence header, rate and field count, so the header needn't be parsed again.
void VideoStream::rewind() {
  input_.rewind();
  begin_ = end_ = 0;
  pictures_ = group_base_ = 0;
  has_sequence_header_ = is_cut_off_ = false;
}

void VideoStream::check_header() {
  if (!fill(12)) fail("Error reading %s\n", input_.path());
  const uint8_t* const header = here();
  if (std::memcmp(header, "\0\0\1\xb3", 4) != 0) {
    fail("Error: File %s is not a MPEG 1 video stream\n", input_.path());
  }
  const int picture_rate = header[7] & 15;
  // 18 bits over three bytes: 0x02, 0xce, 0xc0 give 2048 + 824 + 3 = 2875, or 1150000 bits/sec.
  bit_rate_ = header[8] << 10 | header[9] << 2 | header[10] >> 6;
  std::printf(
      "Opened MPEG 1 file %s\n\n"
      "Horizontal size: %5d\n"
      "Vertical size:   %5d\n"
      "Aspect ratio:    %5d\n"
      "Frame rate:      %5d = %.3f Pictures/sec\n"
      "bitrate:         %5d = %d bits/sec\n"
      "%s"
      "marker bit:      %5d\n"
      "VBV buffer size: %5d\n"
      "CSPF:            %5d\n",
      input_.path(), header[4] << 4 | header[5] >> 4, (header[5] & 15) << 8 | header[6],
      header[7] >> 4, picture_rate, PICTURES_PER_SECOND[picture_rate], bit_rate_, bit_rate_ * 400,
      bit_rate_ == VARIABLE_BIT_RATE ? "*** This is variable bitrate ***\n" : "",
      header[10] >> 5 & 1, (header[10] & 31) << 5 | header[11] >> 3, header[11] >> 2 & 1);

  // Each of the two matrices is announced by the last bit before it.
  size_t length = 12;
  if (header[11] & 2) length += 64;
  if (fill(length) && here()[length - 1] & 1) length += 64;
  if (!fill(length)) fail("Unexpected EOF in header\n");
  pass(length, &sequence_header_);

  // The search would find the same start code again, so one byte is passed to step off it.
  while (find_start_code(nullptr) && here()[3] != PICTURE && here()[3] != EXTENSION) {
    pass(1, nullptr);
  }
  if (!fill(4) || (here()[3] == EXTENSION && !fill(10))) fail("Unexpected EOF in header\n");
  if (here()[3] == EXTENSION) {
    const int progressive = here()[5] >> 3 & 1;
    std::printf("*** this is a MPEG-2 stream ***\nProgressive:     %5d\n", progressive);
    // ticks() divides by this: at 25 frames a second a field lasts 3600 / 2 = 1800 ticks.
    fields_ = progressive ? 1 : 2;
    pass(10, &sequence_header_);
  }

  if (bit_rate_ == 0 || bit_rate_ == VARIABLE_BIT_RATE) fail("Variable Bitrate not supported!\n");
  ticks_ = picture_rate == 3 ? 3600 : picture_rate == 4 ? 3003 : 0;
  if (ticks_ == 0) fail("Picture rate not supported!\n");
  std::printf("MPEG clock ticks/frame: %d, fields/frame: %d\n", ticks_, fields_);
}

/// False when the file ends before there are that many bytes in the buffer.
bool VideoStream::fill(size_t count) {
  if (end_ - begin_ < count) {
    // Unread bytes move to the front to make room, so a pointer from here() may not outlive this
    // call.
    std::memmove(buffer_.data(), here(), end_ - begin_);
    end_ -= begin_;
    begin_ = 0;
    end_ += input_.read(std::span(buffer_).subspan(end_));
  }
  return end_ - begin_ >= count;
}

// Checks nothing itself: the caller must know that `count` bytes are in the buffer.
void VideoStream::pass(size_t count, std::vector<uint8_t>* passed) {
  if (passed) {
    passed->insert(passed->end(), here(), here() + count);
    if (passed->size() > LONGEST_PICTURE) {
      fail("MPEG buffer overflow - is that really a MPEG file?\n");
    }
  }
  begin_ += count;
}

/// Passes all bytes up to the next start code, which may be right here. False when the file ended.
bool VideoStream::find_start_code(std::vector<uint8_t>* passed) {
  while (fill(4)) {
    // Its third byte is rare, and found in long steps.
    const uint8_t *one = here() + 2, *const last = buffer_.data() + end_ - 1;
    while ((one = static_cast<const uint8_t*>(std::memchr(one, 1, last - one)))) {
      if (one[-2] == 0 && one[-1] == 0) {
        pass(one - 2 - here(), passed);
        return true;
      }
      ++one;
    }
    // Three bytes stay behind, as they may be a 0 0 1 whose fourth byte is still unread.
    pass(end_ - begin_ - 3, passed);
  }
  pass(end_ - begin_, passed);
  return false;
}

bool VideoStream::read_picture(Picture& picture) {
  picture.bytes.clear();
  if (pictures_ == 0) {
    while (find_start_code(&picture.bytes) && here()[3] != PICTURE) pass(1, &picture.bytes);
    if (!fill(4)) fail("Unexpected EOF when searching for 1st frame\n");
  }
  if (!fill(6) || here()[3] == SEQUENCE_END) return false;
  picture.decode_index = pictures_++;
  picture.display_index = group_base_ + (here()[4] << 2 | here()[5] >> 6);
  picture.type = here()[5] >> 3 & 7;
  picture.size = 0;

  while (true) {
    pass(1, &picture.bytes);
    is_cut_off_ = !find_start_code(&picture.bytes);
    const int code = is_cut_off_ ? int{SEQUENCE_END} : here()[3];
    // What comes between is a part of the picture.
    const bool ends_it = code == PICTURE || (code >= SEQUENCE && code != EXTENSION);
    // Only the first code that ends the picture sets the size; headers after it still go into
    // `bytes`.
    if (ends_it && picture.size == 0) picture.size = picture.bytes.size();
    switch (code) {
      case PICTURE:
      case SEQUENCE_END:
        return true;
      case SEQUENCE:
        has_sequence_header_ = true;
        break;
      case GROUP:  // belongs to the next picture
        // pictures_ already counts this picture, so it is the index of the group's first one. The
        // group's own code isn't passed yet, so an inserted sequence header lands before it.
        group_base_ = pictures_;
        if (!has_sequence_header_) {
          picture.bytes.insert(picture.bytes.end(), sequence_header_.begin(),
                               sequence_header_.end());
        }
        has_sequence_header_ = false;
        break;
    }
  }
}
