#pragma once

#include <vector>

#include "tools/vcdmux/input.h"

struct Picture {
  std::vector<uint8_t> bytes;  ///< with the headers that stand between it and the next one
  size_t size = 0;             ///< without these
  int64_t decode_index = 0;    ///< its place in the stream
  int64_t display_index = 0;   ///< its place on the screen
  int type = 0;                ///< 1: I, 2: P, 3: B
};

/// A film's pictures, from a video stream of MPEG-1 or MPEG-2. Those of an interlaced one are taken
/// for fields.
class VideoStream {
 public:
  /// Prints what the stream's header says; ends the program when it is no film that can be used.
  explicit VideoStream(const char* path);

  /// In units of 400 bits a second.
  int bit_rate() const { return bit_rate_; }
  /// From the first picture to that one, in 1/90000 s.
  int64_t ticks(int64_t pictures) const { return ticks_ * pictures / fields_; }

  /// Puts the next picture into `picture`, with a sequence header before each group of pictures;
  /// false when there is none.
  bool read_picture(Picture& picture);
  /// Back to the first one.
  void rewind();
  /// The file ended within the picture that was read last.
  bool is_cut_off() const { return is_cut_off_; }

 private:
  void check_header();
  bool fill(size_t count);
  void pass(size_t count, std::vector<uint8_t>* passed);
  bool find_start_code(std::vector<uint8_t>* passed);
  /// What stands at the place that was reached.
  const uint8_t* here() const { return buffer_.data() + begin_; }

  Input input_;
  std::vector<uint8_t> buffer_;  // from `begin_` to `end_`: read, but not passed yet
  size_t begin_ = 0, end_ = 0;

  std::vector<uint8_t> sequence_header_;
  int bit_rate_ = 0, ticks_ = 0, fields_ = 1;
  int64_t pictures_ = 0, group_base_ = 0;
  bool has_sequence_header_ = false;  // since the last group began
  bool is_cut_off_ = false;
};
