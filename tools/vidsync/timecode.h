#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

/// A timecode: frames, seconds, minutes, hours, and the days by which these left 0 to 23 hours.
struct bcd {
  std::array<int64_t, 5> v = {};
};

/// What the numbers of `smpte_to_frame` count in. Any other value stands for `framerate`.
enum smpte_type { SMPTE_24, SMPTE_25, SMPTE_DROP, SMPTE_30 };

/// Converts between a film's frame numbers and SMPTE timecodes. Drop-frame timecode skips the
/// labels 0 and 1 of each minute but every tenth, and so keeps to the clock at 29.97 frames a
/// second.
class Timecode {
 public:
  double framerate = 25;         ///< frames a second; at least 1
  bool want_dropframes = false;  ///< always count in drop-frame timecode
  bool want_autodrop = true;     ///< do so when the last timecode converted was a drop-frame one
  int midi_clkconvert = 0;       ///< how `smpte_to_frame` answers: 2, 3, or anything else
  bool have_dropframes = false;  ///< whether the last timecode converted was a drop-frame one

  bcd parse_int(int64_t frame) const;
  /// Reads "HH:MM:SS:FF", or only its last fields. What is no number counts as 0.
  bcd parse_string(std::string_view text) const;
  bcd add(const bcd& a, const bcd& b) const;
  bcd sub(const bcd& a, const bcd& b) const;
  /// Negative for a timecode before the first day; whole days after it are left out.
  int64_t to_frame(const bcd& timecode) const;

  /// A frame number at the type's own rate; with `midi_clkconvert` 2 and 3 at `framerate`, reckoned
  /// from the whole seconds or from the frame number.
  int64_t smpte_to_frame(int type, int64_t frame, int64_t second, int64_t minute, int64_t hour);
  /// The number of the label that a frame has in drop-frame timecode.
  static int64_t insert_drop_frames(int64_t frame);

  /// "HH:MM:SS:FF". With `autodrop`, `want_autodrop` has a say in how it is counted.
  std::string frame_to_smptestring(double frame, bool autodrop) const;
  int64_t smptestring_to_frame(std::string_view text, bool autodrop);

 private:
  bcd normalised(bcd timecode) const;
  bool drops(bool autodrop) const;
};
