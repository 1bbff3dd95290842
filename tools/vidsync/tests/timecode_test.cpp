/*
 * Checks that frame numbers and timecodes convert into each other at 25 frames a second, in
 * drop-frame counting, and where a timecode's type and the film differ in rate. The tables run
 * their pairs in both directions, so a label and its frame must agree. In the last test the order
 * of calls matters, since `smpte_to_frame` leaves `have_dropframes` behind for later strings.
 */
#include "tools/vidsync/timecode.h"

#include <gtest/gtest.h>

TEST(Timecode, PlainCounting) {
  Timecode timecode;  // 25 frames a second
  const struct {
    int64_t frame;
    const char* text;
  } cases[] = {{149, "00:00:05:24"}, {90000, "01:00:00:00"}, {2159999, "23:59:59:24"}};
  for (const auto& [frame, text] : cases) {
    EXPECT_EQ(timecode.frame_to_smptestring(frame, true), text);
    EXPECT_EQ(timecode.smptestring_to_frame(text, true), frame);
  }
  // A day has 24 * 3600 * 25 = 2160000 frames. The text starts again there, and only the fifth
  // field keeps the day.
  EXPECT_EQ(timecode.frame_to_smptestring(2160000, true), "00:00:00:00");
  EXPECT_EQ(timecode.parse_int(2160000).v[4], 1);

  using Fields = std::array<int64_t, 5>;
  // Only the last four fields are read, so the 9 is dropped.
  EXPECT_EQ(timecode.parse_string("9:1:02:03:04").v, (Fields{4, 3, 2, 1, 0}));
  EXPECT_EQ(timecode.parse_string("100").v, (Fields{0, 4, 0, 0, 0}));
  // An empty field, a number too large for an int and a letter all count as 0.
  EXPECT_EQ(timecode.parse_string("x:99999999999:").v, Fields{});
  EXPECT_EQ(timecode.parse_string("-1").v, (Fields{24, 59, 59, 23, -1}));
  EXPECT_EQ(timecode.smptestring_to_frame("-1", true), -1);
  const bcd second = timecode.parse_string("1:0"), frame = timecode.parse_string("1");
  EXPECT_EQ(timecode.sub(second, frame).v, (Fields{24, 0, 0, 0, 0}));
  EXPECT_EQ(timecode.add(timecode.sub(second, frame), frame).v, second.v);
}

TEST(Timecode, DropFrameCounting) {
  Timecode timecode;
  timecode.framerate = 30000 / 1001.0;
  timecode.want_dropframes = true;
  const struct {
    int64_t frame;
    const char* text;
  } cases[] = {{1799, "00:00:59:29"},   {1800, "00:01:00:02"},    {17981, "00:09:59:29"},
               {17982, "00:10:00:00"},  {1006992, "09:20:00:00"}, {1078920, "10:00:00:00"},
               {2589407, "23:59:59:29"}};
  for (const auto& [frame, text] : cases) {
    EXPECT_EQ(timecode.frame_to_smptestring(frame, false), text);
    EXPECT_EQ(timecode.smptestring_to_frame(text, false), frame);
  }
  EXPECT_EQ(timecode.smptestring_to_frame("-1", false), -1);
  // The label's number is -1801, which borrows from the seconds up to the day before.
  EXPECT_EQ(timecode.frame_to_smptestring(-1799, false), "23:58:59:29");
}

TEST(Timecode, OtherRates) {
  Timecode timecode;
  EXPECT_EQ(timecode.smpte_to_frame(SMPTE_DROP, 2, 0, 1, 0), 1800);
  EXPECT_TRUE(timecode.have_dropframes);  // and so strings are counted like that, when they may
  timecode.framerate = 30;
  EXPECT_EQ(timecode.frame_to_smptestring(1800, true), "00:01:00:02");
  EXPECT_EQ(timecode.frame_to_smptestring(1800, false), "00:01:00:00");
  timecode.framerate = 50;
  EXPECT_EQ(timecode.smpte_to_frame(SMPTE_25, 5, 0, 0, 1), 90005);
  EXPECT_FALSE(timecode.have_dropframes);
  timecode.midi_clkconvert = 2;
  EXPECT_EQ(timecode.smpte_to_frame(SMPTE_25, 5, 1, 0, 0), 55);
  timecode.midi_clkconvert = 3;
  // One second and 5 frames are 30 frames at 25 a second, which last as long as 60 at 50.
  EXPECT_EQ(timecode.smpte_to_frame(SMPTE_25, 5, 1, 0, 0), 60);
}
