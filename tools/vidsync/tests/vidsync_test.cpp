/*
 * Runs three command-line programs whole, through the shell, and judges them by their output, exit
 * status and files. `vidlume-remote` must turn the position of the JACK transport, which a second
 * client moves about, into seek commands for a player. `Framestamp` must write numbered TIFF
 * pictures, which `Picture` reads back for comparison. `vidlume-info` must describe a film that
 * ffmpeg makes on the spot, and explain what it cannot read.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <tiffio.h>

#include <algorithm>

#include "support/command.h"
#include "support/running_program.h"
#include "tools/common/tests/lost_server.h"
#include "tools/common/tests/test_client.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

// The commands expected before the frame rate is set, with or without a JACK server. Tests compare
// them as one text, so their order counts.
constexpr char START[] =
    "jack disconnect\n"
    "load film.avi\n"
    "window mouse off\n"
    "window letterbox on\n"
    "window fullscreen on\n"
    "osd font /usr/share/fonts/truetype/freefont/FreeMonoBold.ttf\n"
    "osd off\n"
    "osd smpte 100\n";

// A TIFF file read back into memory. If it cannot be opened, the sizes stay 0 and there are no
// pixels, so `HasText` looks at an empty range and the checks fail without a crash.
struct Picture {
  uint32_t width = 0, height = 0, rows_per_strip = 0;
  // libtiff writes through untyped pointers, so the width of each field must be that of its tag:
  // 16 bits here, 32 for the sizes.
  uint16_t compression = 0;
  std::vector<uint32_t> pixels;  // from the bottom up

  explicit Picture(const std::string& path) {
    TIFF* const file = TIFFOpen(path.c_str(), "r");
    if (!file) return;
    TIFFGetField(file, TIFFTAG_IMAGEWIDTH, &width);
    TIFFGetField(file, TIFFTAG_IMAGELENGTH, &height);
    TIFFGetField(file, TIFFTAG_ROWSPERSTRIP, &rows_per_strip);
    TIFFGetField(file, TIFFTAG_COMPRESSION, &compression);
    pixels.resize(width * height);
    TIFFReadRGBAImage(file, width, height, pixels.data());
    TIFFClose(file);
  }
  /// Whether there is text between these rows, counted from the top.
  bool HasText(int from, int to) const {
    // The top row is the last one in memory, so rows are counted back from the end. Rows 8 to 38
    // begin 38 widths before it and stop 8 widths before it; row 38 itself is left out. One opaque
    // white pixel is enough to count as text.
    return std::any_of(pixels.end() - to * width, pixels.end() - from * width,
                       [](uint32_t pixel) { return pixel == 0xffffffff; });
  }
};

}  // namespace

TEST(VidlumeRemote, FollowsTheTransport) {
  const house::ScratchFolder scratch;
  const std::string input = scratch.path("input");
  ASSERT_EQ(mkfifo(input.c_str(), 0600), 0);
  // Opened for reading too, so that this doesn't block until the program opens its end. As long as
  // it is open, the program finds no end of input.
  const int keyboard = open(input.c_str(), O_RDWR | O_CLOEXEC);
  // The `!` uses the result of `write`, which a cast to void alone would not do for GCC's warning.
  const auto type = [&](const std::string& text) {
    (void)!write(keyboard, text.data(), text.size());
  };

  TestClient leader("leader", 0, 0);
  house::RunningProgram program("vidlume-remote film.avi <" + input);
  EXPECT_TRUE(program.Says(START + std::string("set fps 25\nseek 0\n")));
  jack_transport_locate(leader.client(), 48000);
  EXPECT_TRUE(program.Says("seek 25\n"));
  // 29 * 48000 / 25 is 55680 with no remainder, so the position must not be rounded down to
  // picture 28.
  jack_transport_locate(leader.client(), 29 * 48000 / 25);  // the first sample of that picture
  EXPECT_TRUE(program.Says("seek 29\n"));
  jack_transport_start(leader.client());
  // Three seeks were asked for above, so more than six means that the program sends new ones while
  // the transport rolls.
  EXPECT_TRUE(house::WaitFor([&] { return program.Count("seek ") > 6; }));
  // Stopped before the last jump, for a rolling transport would add seeks after 90000, which is
  // 3600 seconds of 25 pictures.
  jack_transport_stop(leader.client());
  jack_transport_locate(leader.client(), 48000 * 3600);
  EXPECT_TRUE(program.Says("seek 90000\n"));
  type("osd on\n");
  EXPECT_TRUE(program.Says("osd on\n"));
  // Typed lines are passed on to the player. Only a line that is `exit` and nothing else ends the
  // program, which then tells the player to quit.
  type("osd text exit\nexit\n");
  EXPECT_EQ(program.Wait(), 0);
  EXPECT_THAT(program.Output(), EndsWith("seek 90000\nosd on\nosd text exit\nquit\n"));
  close(keyboard);
}

TEST(VidlumeRemote, WithoutInputServerOrPlayer) {
  // At the end of its input it goes on, and doesn't ask again.
  const house::ScratchFolder scratch;
  const std::string log = scratch.path("log");
  // With -D strace stays in the background and the program keeps the process that was started; -f
  // includes its threads.
  house::RunningProgram program("strace -D -f -e trace=read -o " + log +
                                " vidlume-remote 100 film.avi </dev/null");
  TestClient leader("leader", 0, 0);
  for (int second = 1; second < 5; ++second) {
    jack_transport_locate(leader.client(), second * 48000);
    EXPECT_TRUE(program.Says("seek " + std::to_string(second * 100) + "\n"));
  }
  // One read found the end of input. The four seeks show that the program kept working afterwards
  // without another.
  EXPECT_EQ(house::Run("grep -c 'read(0,' " + log).output, "1\n");

  // Without a server the start commands are still printed, but no seek follows, and the status is
  // 0.
  auto outcome = house::Run("private-space vidlume-remote 30 film.avi");
  EXPECT_EQ(outcome.status, 0);
  EXPECT_EQ(outcome.output,
            "could not connect to jack server.\n" + std::string(START) + "set fps 30\n");
  // Writing to /dev/full fails with "No space left on device", so the message can only come by way
  // of standard error.
  outcome = house::Run("vidlume-remote film.avi </dev/null >/dev/full");
  EXPECT_EQ(outcome.status, 1);
  EXPECT_THAT(outcome.output, HasSubstr("vidlume-remote: standard output: No space left"));
  // The player has ended, and the transport stands.
  outcome = house::Run(
      "{ timeout 10 vidlume-remote film.avi </dev/null; echo $? >&2; } | sed '/^seek/q'");
  // The transport was left at 4 seconds, which at the default 25 pictures a second is 100. sed
  // quits at that line, and as no further seek is due, the program must notice the closed pipe by
  // itself. Otherwise `timeout` would end it and give 124 instead of 0.
  EXPECT_THAT(outcome.output, EndsWith("seek 100\n0\n"));

  // The script creates `follows` at the first seek, the file that the last argument tests for. It
  // types `exit` only after `seek -1`, so the program must outlive the server and still listen to
  // its input.
  const std::string output = LoseServer(R"(
      mkfifo in; exec 3<>in
      { vidlume-remote film.avi <&3; echo status $?; } 2>&1 | while read -r line; do
        echo "$line"
        case $line in 'seek 0') touch follows;; 'seek -1') echo exit >&3;; esac
      done)",
                                        "[ -e follows ]");
  EXPECT_THAT(output, HasSubstr("jack server shutdown\n"));
  EXPECT_THAT(output, HasSubstr("seek -1\nquit\nstatus 0\n"));

  // No film, a rate of zero or less, a rate that is no number and a third argument all give the
  // usage line alone, before any command for the player.
  for (const char* arguments : {"", "0 film.avi", "-1 film.avi", "x film.avi", "25 1 film.avi"}) {
    outcome = house::Run("vidlume-remote " + std::string(arguments));
    EXPECT_EQ(outcome.status, 1) << arguments;
    EXPECT_EQ(outcome.output, "usage vidlume-remote [fps-num:=25] [fps-den:=1]\n") << arguments;
  }
}

TEST(Framestamp, Pictures) {
  const house::ScratchFolder scratch;
  const auto outcome = house::Run("Framestamp " + scratch.path());
  EXPECT_EQ(outcome.status, 0);
  EXPECT_THAT(outcome.output, StartsWith("writing " + scratch.path("frame_0000000.tif") + " -> " +
                                         scratch.path("frame_0000150.tif") +
                                         "\nwaiting 5 sec. press CTRL-C to interrupt. file: "));
  EXPECT_THAT(outcome.output, EndsWith("frame_0000149.tif\r"));  // and no complaint
  // The first and last of the counted pictures, and the one after them, which the progress line
  // doesn't end with.
  const Picture first(scratch.path("frame_0000000.tif")), last(scratch.path("frame_0000149.tif")),
      credits(scratch.path("frame_0000150.tif"));
  for (const Picture* picture : {&first, &last, &credits}) {
    EXPECT_EQ(picture->width, 336u);
    EXPECT_EQ(picture->height, 192u);
    // More rows to a strip than the picture has, so all of it lies in a single strip.
    EXPECT_EQ(picture->rows_per_strip, 336u);
    EXPECT_EQ(picture->compression, 32946);
    EXPECT_TRUE(picture->HasText(8, 38));
    EXPECT_TRUE(picture->HasText(158, 192));
  }
  // The middle is empty on the first picture, while all three have text at the top and at the
  // bottom.
  EXPECT_FALSE(first.HasText(38, 158));
  EXPECT_NE(first.pixels, last.pixels);
}

TEST(Framestamp, FullDisk) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  const house::ScratchFolder full;
  // The small file system is mounted in a namespace of its own and goes away with that shell. The
  // shell still stands in the folder beneath the mount until `cd .` looks up the path again.
  const auto outcome = house::Run("cd " + full.path() +
                                  "; unshare -m sh -c 'mount -t tmpfs -o size=32k full $PWD; cd .;"
                                  " Framestamp $PWD; echo status $?; ls $PWD'");
  EXPECT_THAT(outcome.output, HasSubstr("could not write output file\nstatus 1\n"));
  // The listing ends at picture 7, so the run stopped there and didn't go on to the later ones.
  EXPECT_THAT(outcome.output, EndsWith("frame_0000006.tif\nframe_0000007.tif\n"));
}

TEST(Framestamp, WhatItCannotWrite) {
  const house::ScratchFolder scratch;
  const std::string file = scratch.write("file", "");
  // A plain file in place of the folder is refused in the same words as a missing one.
  auto outcome = house::Run("Framestamp " + file);
  EXPECT_EQ(outcome.status, 1);
  EXPECT_EQ(outcome.output, "directory " + file + " does not exist\n");
  outcome = house::Run("Framestamp");
  EXPECT_EQ(outcome.status, 1);
  EXPECT_THAT(outcome.output, StartsWith("Framestamp -   render time stamps on tiff frames\n"));
}

TEST(VidlumeInfo, Reports) {
  const house::ScratchFolder scratch;
  // The name has characters that mean something to the shell, to XML and in addresses.
  const std::string film = scratch.path("a & b: <1>.avi"), quoted = "'" + film + "'";
  // 95.5 seconds at 10 pictures a second make the 955 expected below. In the title, \x01 has to
  // vanish, while \xe9 alone is no valid UTF-8 and has to become U+FFFD.
  ASSERT_EQ(house::Run(
                "ffmpeg -v error -f lavfi -i color=s=64x48:r=10 -f lavfi -i anullsrc=r=8000:cl=mono"
                " -t 95.5 -c:v mpeg4 -c:a pcm_s16le -metadata title='R&B \x01\xe9' -metadata "
                "date=2008-05-01 " +
                quoted)
                .status,
            0);
  // Of several output options the last one counts. The half second is cut off, and no newline
  // follows.
  EXPECT_EQ(house::Run("vidlume-info -x --time " + quoted).output, "95");
  EXPECT_EQ(house::Run("vidlume-info --text " + quoted).output,
            "00:01:35.5 - fps:10.00 w:64 h:48 #mpeg4,yuv420p\n");
  EXPECT_EQ(house::Run("vidlume-info -c " + quoted).output,
            "95,10.00,10.00,64,48,1:1,mpeg4,yuv420p\n");
  // Run inside the folder, so that the file name in the XML comes without a path.
  const std::string xml = house::Run("cd " + scratch.path() + "; vidlume-info *.avi").output;
  for (const char* text :
       {"<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<!DOCTYPE av PUBLIC \"-//ffmpeg//AV file "
        "info//EN\" ",
        "  <filename>a &amp; b: &lt;1&gt;.avi</filename>\n  <length>95</length>\n"
        "  <duration>95500000</duration>\n  <avtimebase>1000000</avtimebase>\n"
        "  <time>00:01:35.5</time>\n",
        "  <title>R&amp;B \uFFFD</title>\n", "  <year>2008</year>\n  <genre></genre>\n",
        "  <streams>2</streams>\n  <video>Video: mpeg4",
        "  <stream id=\"0\" type=\"video\">\n    <codec>mpeg4</codec>\n    "
        "<duration>955</duration>\n"
        "    <timebase>\n      <numerator>1</numerator>\n      <denominator>10</denominator>\n"
        "    </timebase>\n    <timerate>10.00</timerate>\n",
        "    <framerate>10.00</framerate>\n    <pixelformat>yuv420p</pixelformat>\n  </stream>\n"
        "  <audio>Audio: pcm_s16le",
        "    <channels>1</channels>\n    <samplerate>8000</samplerate>\n  </stream>\n</av>\n"}) {
    EXPECT_THAT(xml, HasSubstr(text));
  }

  // A file with sound only has no line to print in either of the two stream formats.
  const std::string song = scratch.path("song.wav");
  house::Run("ffmpeg -v error -i " + quoted + " -vn " + song);
  EXPECT_EQ(house::Run("vidlume-info -v " + song + "; vidlume-info -c " + song).output, "");
}

TEST(VidlumeInfo, WhatItCannotRead) {
  const house::ScratchFolder scratch;
  using namespace std::string_literals;
  // The header is enough to recognise the kind of file but breaks off after that. It needs the
  // `s`, since a plain literal would end at its first zero byte.
  const std::string text = scratch.write("text", "hello\n"),
                    header = scratch.write("header.avi", "RIFF\0\1\0\0AVI LIST"s);
  const struct {
    std::string arguments, message;
  } cases[] = {
      {"",
       "vidlume-info - video file info\nusage: vidlume-info [Options] <video-file>\nOptions:\n"},
      {"a b", "vidlume-info - video file info\n"},
      {"none.avi", "none.avi: Error while opening file\n"},
      {text, text + ": Unknown format\n"},
      {header, header + ": Error while parsing header\n"},
      {"img%.jpg", "img%.jpg: Incorrect image filename syntax.\nUse '%d' to specify"},
  };
  for (const auto& [arguments, message] : cases) {
    const auto outcome = house::Run("vidlume-info " + arguments);
    EXPECT_EQ(outcome.status, 1) << arguments;
    EXPECT_THAT(outcome.output, StartsWith(message)) << arguments;
  }
  // The build number is that of the library, so the comparison stops before it.
  EXPECT_THAT(house::Run("vidlume-info --version").output,
              StartsWith("vidlume-info version 0.4.0.rc3\ncompiled with LIBAVFORMAT_BUILD 0x"));
}
