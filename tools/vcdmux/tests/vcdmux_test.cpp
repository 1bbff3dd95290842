/*
 * Runs the `vcdmux` program on small films and sounds made here and takes its output apart again.
 * `Sequence`, `PictureOf` and `Sound` build the input; `Streams` walks the output sector by
 * sector, checks the clock as it goes and collects content, times and arrivals. The tests compare
 * these with the input, replay a player's buffer, and look for messages and the exit status.
 */
#include <gmock/gmock.h>

#include <cstdint>
#include <string>
#include <vector>

#include "support/command.h"
#include "support/scratch_folder.h"

using namespace std::string_literals;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

constexpr size_t SECTOR = 2324;
const std::string START_CODE = "\0\0\1"s, END = START_CODE + '\xb7',
                  GROUP = START_CODE + "\xb8\1\2\3\4";

std::string Sequence(int bit_rate = 2880, int picture_rate = 3) {
  // 18 bits of bit rate in units of 400 bits a second, a marker bit, then the buffer size and
  // three flags: 2880 gives 02 d0 20 a0.
  const uint32_t rest = bit_rate << 14 | 1 << 13 | 20 << 3;
  std::string header = START_CODE + "\xb3\x16\x01\x20"s + static_cast<char>(0x10 | picture_rate);
  for (int shift = 24; shift >= 0; shift -= 8) header += static_cast<char>(rest >> shift);
  return header;
}

// `place` is the picture's place in its group as it is seen, ten bits over two bytes, with three
// bits of type behind them: P at place 5 gives 01 50. `size` includes the 6 bytes of the header
// and can't be less.
std::string PictureOf(char type, int place, size_t size) {
  const int code = type == 'I' ? 1 : type == 'P' ? 2 : 3;
  return START_CODE + '\0' + static_cast<char>(place >> 2) +
         static_cast<char>((place & 3) << 6 | code << 3) + std::string(size - 6, 'U');
}

/// Frame headers of layer II, 44.1 kHz, stereo; the rest is what the test can tell apart.
std::string Sound(size_t size, char bit_rate = '\xb0') {
  std::string sound = "\xff\xfd"s + bit_rate + '\0';
  while (sound.size() < size) sound += static_cast<char>(sound.size() * 7 / 5 % 251);
  return sound;
}

// Undoes `SectorFile::add_time`: prefix and marker bits fall away, so 21 00 03 19 41 is 36000
// again.
int64_t Time(const uint8_t* bytes) {
  return int64_t{bytes[0] >> 1 & 7} << 30 | bytes[1] << 22 | bytes[2] >> 1 << 15 | bytes[3] << 7 |
         bytes[4] >> 1;
}

/// What a player finds in the file.
struct Streams {
  std::string video, sound;
  std::vector<std::vector<int64_t>> picture_times;  // presentation, and decoding when it differs
  std::vector<int64_t> sound_times;
  std::vector<std::pair<int64_t, size_t>> deliveries;  // when a sector came, all film until then
  std::string kinds;                                   // of each sector: a, v, p(adding), and e(nd)

  // Relies on the multiplexer's layout: a pack header of 12 bytes, then a packet with its stream
  // at byte 15, its length at 16 and 17, and its content from 18. Sectors with system headers
  // count as padding, since their byte 15 is 0xbb.
  explicit Streams(const std::string& file) {
    int64_t clock = 0;
    for (size_t at = 0; at + SECTOR <= file.size(); at += SECTOR) {
      const auto* const sector = reinterpret_cast<const uint8_t*>(&file[at]);
      if (sector[3] == 0xb9) {
        kinds += 'e';
        continue;
      }
      EXPECT_EQ(file.substr(at, 4), START_CODE + '\xba');
      EXPECT_GT(Time(sector + 4), clock);
      clock = Time(sector + 4);
      const uint8_t* const data = sector + 18;
      const uint8_t* const end = data + (sector[16] << 8 | sector[17]);
      if (sector[15] == 0xc0) {
        kinds += 'a';
        sound_times.push_back(Time(data + 2));
        EXPECT_GT(sound_times.back(), clock);
        sound.append(data + 7, end);
      } else if (sector[15] == 0xe0) {
        kinds += 'v';
        // 0x0f means no time, 0x60 a buffer size of 2 bytes and two times of 5; anything else is a
        // single time of 5.
        const int header = data[0] == 0x0f ? 1 : data[0] == 0x60 ? 12 : 5;
        if (header == 12) picture_times.push_back({Time(data + 2), Time(data + 7)});
        if (header == 5) picture_times.push_back({Time(data)});
        EXPECT_TRUE(header == 1 || picture_times.back().back() > clock);
        video.append(data + header, end);
        deliveries.emplace_back(clock, video.size());
      } else {
        kinds += 'p';
      }
    }
  }
};

}  // namespace

TEST(Vcdmux, EveryPictureInItsTime) {
  const house::ScratchFolder scratch;
  const std::string first = GROUP + PictureOf('I', 0, 30000) + PictureOf('P', 2, 9000) +
                            PictureOf('B', 1, 100),
                    second = GROUP + PictureOf('I', 1, 2291) + PictureOf('B', 0, 2290),
                    third = GROUP + PictureOf('I', 0, 20000);
  // The second group has a sequence header of its own, the third none, and the end is missing.
  const std::string film = scratch.write("film", Sequence() + first + Sequence() + second + third);
  const std::string sound = scratch.write("sound", Sound(5000)), out = scratch.path("out.mpg");
  const auto outcome = house::Run("vcdmux " + film + " " + sound + " " + out);
  EXPECT_EQ(outcome.status, 0);
  EXPECT_THAT(outcome.output, HasSubstr("Frame rate:          3 = 25.000 Pictures/sec\n"
                                        "bitrate:          2880 = 1152000 bits/sec\n"));
  EXPECT_THAT(outcome.output, HasSubstr("bit_rate:             11 = 224 KB/s\n"));
  EXPECT_THAT(outcome.output, HasSubstr("- Creating 75 sectors/sec with padding\n"
                                        "Muxrate = 1411200 Bit/s\n"));
  EXPECT_THAT(outcome.output, Not(HasSubstr("Warning")));

  const std::string file = scratch.read("out.mpg");
  EXPECT_EQ(file.size() % SECTOR, 0u);
  // Pack, system header and the start of the padding. The clock is 36000; the rate is 75 * 2352 /
  // 50 = 3528, sent as 80 1b 91; the padding's length is 2324 - 27 - 6 = 2291, or 08 f3.
  EXPECT_EQ(file.substr(0, 34), START_CODE + "\xba\x21\0\3\x19\x41\x80\x1b\x91"s + START_CODE +
                                    "\xbb\0\x09\x80\x1b\x91\4\x20\xff\xc0\xc0\x20"s + START_CODE +
                                    "\xbe\x08\xf3\x0f"s);
  EXPECT_EQ(file.substr(SECTOR + 12, 15),
            START_CODE + "\xbb\0\x09\x80\x1b\x91\0\x21\xff\xe0\xe0\x2e"s);
  const Streams streams(file);
  // The two sectors of system headers come first, and in the sixth `audio_is_due` admits the first
  // sound, however early it is.
  EXPECT_THAT(streams.kinds, StartsWith("ppvvva"));
  EXPECT_THAT(streams.kinds, EndsWith("ve"));
  // The third group gets the sequence header that it lacked, and the end code is added.
  EXPECT_TRUE(streams.video == Sequence() + first + Sequence() + second + Sequence() + third + END);
  // The program stops with the film, so the sound may be cut short.
  EXPECT_TRUE(Sound(5000).starts_with(streams.sound));
  EXPECT_EQ(streams.sound_times[0], 72000);
  // At 25 pictures a second each takes 3600 ticks. The P picture is seen third, at 72000 + 2 *
  // 3600 = 79200, but stored second and decoded one picture before that place, at 75600 - 3600 =
  // 72000. B pictures have one time.
  const std::vector<std::vector<int64_t>> times = {{72000, 68400}, {79200, 72000}, {75600},
                                                   {86400, 79200}, {82800},        {90000, 86400}};
  EXPECT_EQ(streams.picture_times, times);
}

TEST(Vcdmux, KeepsToThePlayersBuffer) {
  constexpr size_t BUFFER = 46 * 1024;
  // The first case nearly fills its rate: 30000 + 14 * 4000 bytes for 15 pictures make 143333
  // bytes a second, and 2880 allows 144000. In the last one a single picture exceeds the buffer,
  // so a higher limit applies.
  const struct {
    int bit_rate;
    size_t first, others;  // pictures of a group
    size_t largest;        // that the buffer must hold
  } cases[] = {
      {2880, 30000, 4000, BUFFER},
      {3750, 30000, 5500, BUFFER},  // without padding
      {2880, 50000, 2200, 55000},   // too large a picture
  };
  for (const auto& [bit_rate, first, others, largest] : cases) {
    const house::ScratchFolder scratch;
    std::string film = Sequence(bit_rate);
    std::vector<size_t> ends;
    for (int i = 0; i < 300; ++i) {
      const int place = i % 15;
      film += place == 0 ? GROUP + PictureOf('I', 0, first) : PictureOf('P', place, others);
      ends.push_back(film.size());
    }
    scratch.write("film", film + END);
    scratch.write("sound", Sound(12 * 28000));
    const auto outcome = house::Run("cd " + scratch.path() + "; vcdmux film sound out.mpg");
    EXPECT_EQ(outcome.status, 0);
    EXPECT_THAT(outcome.output, Not(HasSubstr("underrun")));

    const Streams streams(scratch.read("out.mpg"));
    // Replays the player: `decoded` counts the pictures whose time has passed, `complete` those
    // that have arrived in full. What arrived less what was decoded must fit the buffer, and no
    // picture may be decoded before it is complete.
    size_t decoded = 0, complete = 0;
    for (const auto& [clock, size] : streams.deliveries) {
      while (decoded < ends.size() && streams.picture_times[decoded].back() < clock) ++decoded;
      ASSERT_LE(size - (decoded == 0 ? 0 : ends[decoded - 1]), largest) << first << " at " << clock;
      while (complete < ends.size() && ends[complete] <= size) ++complete;
      ASSERT_LE(decoded, complete) << first << " at " << clock;
    }
  }
}

TEST(Vcdmux, OtherRatesAndFields) {
  const house::ScratchFolder scratch;
  const std::string extension = START_CODE + "\xb5\x14\x80\0\1\0\0"s;  // MPEG-2, interlaced
  std::string film = Sequence(3750, 4) + extension + GROUP;
  for (int i = 0; i < 1000; ++i) film += PictureOf(i == 0 ? 'I' : 'P', i, 3000);
  scratch.write("film", film + END + "more");
  scratch.write("sound", Sound(100000, '\xa0'));
  const auto outcome = house::Run("cd " + scratch.path() + "; vcdmux film sound out.mpg");
  EXPECT_EQ(outcome.status, 0);
  // 3750 * 400 + 192 * 1000 = 1692000 bits a second need 91.9 sectors of 18400 bits, which goes up
  // to the next multiple of 5, 95.
  for (const char* text :
       {"*** this is a MPEG-2 stream ***\nProgressive:         0\n",
        "MPEG clock ticks/frame: 3003, fields/frame: 2\n",
        "Warning: Bitrate for VCD should be 224 KBit/sec!\n",
        "Creating 95 sectors/sec without padding\nMuxrate = 1787200 Bit/s\n", "  10 seconds done\n",
        "------ Audio EOF at 4 secs 100000 bytes -------\n"}) {
    EXPECT_THAT(outcome.output, HasSubstr(text));
  }
  const Streams streams(scratch.read("out.mpg"));
  EXPECT_TRUE(streams.video == film + END);
  EXPECT_TRUE(streams.sound == Sound(100000, '\xa0'));
  // Each picture is a field and takes half of 3003 ticks, rounded down. Without B pictures
  // decoding isn't moved ahead, so the second picture is decoded at the time it is seen.
  EXPECT_EQ(streams.picture_times[1][1], 72000 + 1501);
  EXPECT_EQ(streams.picture_times[999][0], 72000 + 999 * 3003 / 2);
  // Sound is timed in whole milliseconds: 2279 / 24 is 94, so the second sector stands at 72000 +
  // 8460.
  EXPECT_EQ(streams.sound_times[1], 72000 + 90 * (2279 / 24));
}

TEST(Vcdmux, WhatItRefuses) {
  const house::ScratchFolder scratch;
  const std::string picture = GROUP + PictureOf('I', 0, 3000);
  scratch.write("film", Sequence() + picture + END);
  scratch.write("sound", Sound(3000));
  scratch.write("old", "precious");
  scratch.write("variable", Sequence(0x3ffff) + picture);
  scratch.write("cinema", Sequence(2880, 2) + picture);
  scratch.write("cut", Sequence() + GROUP);
  scratch.write("short", Sequence().substr(0, 11));
  scratch.write("huge", Sequence() + GROUP + PictureOf('I', 0, 600000) + END);
  scratch.write("layer3", "\xff\xfb\xb0\0more"s);
  scratch.write("free", "\xff\xfd\0\0more"s);
  // The cases share the name `out`, which must still be free for each: one that opens the output
  // has to come last, or the next would stop at the check for an existing file.
  const struct {
    const char *arguments, *message;
  } cases[] = {
      {"film sound", "Usage:\n   vcdmux in.m1v in.mp2 out.mpg\n"},
      {"film sound old",
       "Output file old already exists - will not delete it!\n"
       "Please delete file by hand and start again\n"},
      {"none sound out", "Error opening none\nopen: No such file or directory\n"},
      {"short sound out", "Error reading short\n"},
      {"sound sound out", "Error: File sound is not a MPEG 1 video stream\n"},
      {"cut sound out", "Unexpected EOF in header\n"},
      {"variable sound out", "Variable Bitrate not supported!\n"},
      {"cinema sound out", "Picture rate not supported!\n"},
      {"film none out", "Open audio file: No such file or directory\n"},
      {"film film out", "Audio input file is not a 11172-3 Audio stream\n"},
      {"film layer3 out", "*** Can not handle layer 3 files!\n"},
      {"film free out", "*** Audio bitrate not supported!\n"},
      {"film sound none/out", "Open output file: No such file or directory\n"},
      {"huge sound out", "MPEG buffer overflow - is that really a MPEG file?\n"},
  };
  for (const auto& [arguments, message] : cases) {
    const auto outcome = house::Run("cd " + scratch.path() + "; vcdmux " + arguments);
    EXPECT_EQ(outcome.status, 1) << arguments;
    EXPECT_THAT(outcome.output, HasSubstr(message)) << arguments;
  }
  EXPECT_EQ(scratch.read("old"), "precious");

  // 4 KB hold less than two sectors, and so small an output stays in `SectorFile`'s buffer until
  // `close`, where the write fails. The mount lives in a namespace of its own and goes with the
  // shell.
  if (!house::MayMount()) GTEST_SKIP() << "the last case needs the right to mount";
  const auto outcome =
      house::Run("cd " + scratch.path() +
                 "; mkdir full; unshare -m sh -c 'mount -t tmpfs -o size=4k full full;"
                 " vcdmux film sound full/out'");
  EXPECT_EQ(outcome.status, 1);
  EXPECT_THAT(outcome.output, HasSubstr("Can not write to output file\n"));
}
