/*
 * Turns frame numbers into timecodes and back by way of `bcd`, whose fields `normalised` carries
 * into their ranges. Drop-frame counting adds a step: `insert_drop_frames` turns a frame into the
 * number of its label before it is split up, and `smpte_to_frame` undoes this with the frame
 * counts of whole minutes. `smpte_to_frame` also records whether it counted so, which decides how
 * later strings are treated.
 */
#include "tools/vidsync/timecode.h"

#include <charconv>
#include <cmath>
#include <cstdio>

namespace {

// Drop-frame timecode: frames in a minute, in ten minutes and in a day.
constexpr int64_t MINUTE = 1798, TEN_MINUTES = 17982, DAY = 144 * TEN_MINUTES;

// Rounds down for a positive `b`, where C++ rounds towards zero: -1 / 25 gives -1 and not 0.
int64_t floor_div(int64_t a, int64_t b) { return a / b - (a % b < 0); }

}  // namespace

bcd Timecode::normalised(bcd timecode) const {
  // A rate of 29.97 has 30 labels to the second, hence the rounding.
  const int64_t limits[] = {std::llrint(framerate), 60, 60, 24};
  for (int i = 0; i < 4; ++i) {
    const int64_t carry = floor_div(timecode.v[i], limits[i]);
    timecode.v[i] -= carry * limits[i];
    timecode.v[i + 1] += carry;
  }
  return timecode;
}

bool Timecode::drops(bool autodrop) const {
  return want_dropframes || (have_dropframes && autodrop && want_autodrop);
}

bcd Timecode::parse_int(int64_t frame) const { return normalised({{frame}}); }

bcd Timecode::parse_string(std::string_view text) const {
  bcd result;
  for (int i = 0; i < 4; ++i) {
    const size_t colon = text.rfind(':');
    const std::string_view field = text.substr(colon + 1);  // all of it without a colon
    // Stays 0 if `from_chars` finds no number or one that doesn't fit.
    int number = 0;
    std::from_chars(field.data(), field.data() + field.size(), number);
    result.v[i] = number;
    if (colon == text.npos) break;
    text = text.substr(0, colon);
  }
  return normalised(result);
}

bcd Timecode::add(const bcd& a, const bcd& b) const {
  bcd sum;
  for (int i = 0; i < 5; ++i) sum.v[i] = a.v[i] + b.v[i];
  return normalised(sum);
}

bcd Timecode::sub(const bcd& a, const bcd& b) const {
  bcd difference;
  for (int i = 0; i < 5; ++i) difference.v[i] = a.v[i] - b.v[i];
  return normalised(difference);
}

int64_t Timecode::to_frame(const bcd& timecode) const {
  const auto& [frames, seconds, minutes, hours, days] = timecode.v;
  // Of the days only the sign matters: at 25 frames, "-1" is 23:59:59:24 of the day before, or -25
  // + 24 = -1.
  const int64_t time = hours * 3600 + minutes * 60 + seconds - (days < 0 ? 86400 : 0);
  return framerate * time + frames;
}

int64_t Timecode::smpte_to_frame(int type, int64_t frame, int64_t second, int64_t minute,
                                 int64_t hour) {
  const int64_t time = second + 60 * minute + 3600 * hour;
  have_dropframes = type == SMPTE_DROP || want_dropframes;
  double rate = type == SMPTE_24 ? 24 : type == SMPTE_25 ? 25 : type == SMPTE_30 ? 30 : framerate;
  int64_t result = frame + rate * time;
  if (have_dropframes) {
    rate = 30;
    // 00:01:00:02 is 2 + 1798 = 1800, the frame right after 00:00:59:29.
    result = frame + 30 * second + MINUTE * (minute % 10) + TEN_MINUTES * (minute / 10 + 6 * hour);
  }
  switch (midi_clkconvert) {
    case 2:
      return frame + std::floor(framerate * time);
    case 3:
      return std::llrint(framerate * result / rate);
    default:
      return result;
  }
}

int64_t Timecode::insert_drop_frames(int64_t frame) {
  // Rounding down keeps `rest` from 0 to 17981 for negative frames too.
  const int64_t tens = floor_div(frame, TEN_MINUTES), rest = frame - tens * TEN_MINUTES;
  // The first of ten minutes has all its 1800 labels.
  return rest + 18000 * tens + (rest < 1800 ? 0 : 2 * ((rest - 1800) / MINUTE) + 2);
}

std::string Timecode::frame_to_smptestring(double frame, bool autodrop) const {
  const auto number = static_cast<int64_t>(std::floor(frame));
  const bcd timecode = parse_int(drops(autodrop) ? insert_drop_frames(number) : number);
  // Leaves room for a third digit of frames, at rates above 100.
  char text[13];
  std::snprintf(text, sizeof text, "%02i:%02i:%02i:%02i", static_cast<int>(timecode.v[3]),
                static_cast<int>(timecode.v[2]), static_cast<int>(timecode.v[1]),
                static_cast<int>(timecode.v[0]));
  return text;
}

int64_t Timecode::smptestring_to_frame(std::string_view text, bool autodrop) {
  const bcd timecode = parse_string(text);
  // This way leaves `have_dropframes` as it was; the one below sets it.
  if (!drops(autodrop)) return to_frame(timecode);
  const auto& [frames, seconds, minutes, hours, days] = timecode.v;
  return smpte_to_frame(SMPTE_DROP, frames, seconds, minutes, hours) - (days < 0 ? DAY : 0);
}
