/*
 * Runs the command line programs as a user would and checks their exit status, their output and
 * the files they leave. The Framestamp tests read its pictures back through libtiff. The
 * vidlume-info tests make their films with ffmpeg, so the expected lengths, sizes and rates follow
 * from the options given there. Each test has a scratch folder of its own, and none depends on
 * another.
 */
#include <gmock/gmock.h>
#include <tiffio.h>

#include <algorithm>
#include <string>
#include <vector>

#include "support/command.h"
#include "support/scratch_folder.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

struct Picture {
  uint32_t width = 0, height = 0, rows_per_strip = 0;
  uint16_t compression = 0;
  std::vector<uint32_t> pixels;  // from the bottom up

  // A file that can't be opened leaves the sizes at 0 and no pixels. HasText() then looks at an
  // empty range and is false, so the test fails without reading out of bounds.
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
    // The top row comes last in memory, so rows are counted back from the end: rows 8 to 38 of a
    // picture 336 wide run from end - 12768 to end - 2688. Only full white counts, not the grey
    // edges of letters.
    return std::any_of(pixels.end() - to * width, pixels.end() - from * width,
                       [](uint32_t pixel) { return pixel == 0xffffffff; });
  }
};

}  // namespace

TEST(Framestamp, Pictures) {
  const house::ScratchFolder scratch;
  const auto outcome = house::Run("Framestamp " + scratch.path());
  EXPECT_EQ(outcome.status, 0);
  EXPECT_THAT(outcome.output, StartsWith("writing " + scratch.path("frame_0000000.tif") + " -> " +
                                         scratch.path("frame_0000150.tif") +
                                         "\nwaiting 5 sec. press CTRL-C to interrupt. file: "));
  // The closing picture is written without being announced, so the last stamped one ends the
  // output.
  EXPECT_THAT(outcome.output, EndsWith("frame_0000149.tif\r"));  // and no complaint
  const Picture first(scratch.path("frame_0000000.tif")), last(scratch.path("frame_0000149.tif")),
      credits(scratch.path("frame_0000150.tif"));
  for (const Picture* picture : {&first, &last, &credits}) {
    EXPECT_EQ(picture->width, 336u);
    EXPECT_EQ(picture->height, 192u);
    // More than the 192 rows there are, which puts the whole picture into one strip.
    EXPECT_EQ(picture->rows_per_strip, 336u);
    // The value of libtiff's COMPRESSION_DEFLATE.
    EXPECT_EQ(picture->compression, 32946);
    // A line at 5 percent starts at row 5 * 162 / 100 = 8 and is 30 rows high.
    EXPECT_TRUE(picture->HasText(8, 38));
    // The stamped pictures have their lower line at rows 158 to 188, the closing one at 162 to
    // 192; this range covers both.
    EXPECT_TRUE(picture->HasText(158, 192));
  }
  // Not asked of the closing picture, which has lines at rows 48 and 129 too.
  EXPECT_FALSE(first.HasText(38, 158));
  EXPECT_NE(first.pixels, last.pixels);
}

TEST(Framestamp, FullDisk) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  const house::ScratchFolder full;
  // The small disk is mounted in a mount namespace of its own, so it goes away with the shell. The
  // `cd .` enters the folder again, since the shell would otherwise still stand in the one beneath
  // the mount.
  const auto outcome = house::Run("cd " + full.path() +
                                  "; unshare -m sh -c 'mount -t tmpfs -o size=32k full $PWD; cd .;"
                                  " Framestamp $PWD; echo status $?; ls $PWD'");
  EXPECT_THAT(outcome.output, HasSubstr("could not write output file\nstatus 1\n"));
  // Pictures 0 to 7 fit. As the list ends there, neither the failed picture nor the closing one
  // has left a file under its name.
  EXPECT_THAT(outcome.output, EndsWith("frame_0000006.tif\nframe_0000007.tif\n"));
}

TEST(Framestamp, WhatItCannotWrite) {
  const house::ScratchFolder scratch;
  const std::string file = scratch.write("file", "");
  // A plain file passes stat() but is no directory, so it gets the same message as a missing path.
  auto outcome = house::Run("Framestamp " + file);
  EXPECT_EQ(outcome.status, 1);
  EXPECT_EQ(outcome.output, "directory " + file + " does not exist\n");
  outcome = house::Run("Framestamp");
  EXPECT_EQ(outcome.status, 1);
  EXPECT_THAT(outcome.output, StartsWith("Framestamp -   render time stamps on tiff frames\n"));
}

TEST(VidlumeInfo, Reports) {
  const house::ScratchFolder scratch;
  // The name holds characters that XML must escape, and spaces, hence the quotes for the shell.
  const std::string film = scratch.path("a & b: <1>.avi"), quoted = "'" + film + "'";
  // The title ends in a control character and a byte that is not valid UTF-8; the report must show
  // a single U+FFFD for the two.
  ASSERT_EQ(house::Run(
                "ffmpeg -v error -f lavfi -i color=s=64x48:r=10 -f lavfi -i anullsrc=r=8000:cl=mono"
                " -t 95.5 -c:v mpeg4 -c:a pcm_s16le -metadata title='R&B \x01\xe9' -metadata "
                "date=2008-05-01 " +
                quoted)
                .status,
            0);
  // The length is cut to whole seconds, not rounded: 95.5 becomes 95.
  EXPECT_EQ(house::Run("vidlume-info -x --time " + quoted).output, "95");
  EXPECT_EQ(house::Run("vidlume-info --text " + quoted).output,
            "00:01:35.5 - fps:10.00 w:64 h:48 #mpeg4,yuv420p\n");
  EXPECT_EQ(house::Run("vidlume-info -c " + quoted).output,
            "95,10.00,10.00,64,48,1:1,mpeg4,yuv420p\n");
  // Run inside the folder, so that the reported file name has no path before it.
  const std::string xml = house::Run("cd " + scratch.path() + "; vidlume-info *.avi").output;
  // The same 95.5 seconds appear in two units: 95500000 in millionths for the file, and 955 in
  // tenths for the video stream, whose time base is 1/10.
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

  // Ogg files keep their tags with a stream; elsewhere a stream's title is only that of a track.
  for (const auto& [name, title] :
       {std::pair("film.ogv", "<title>Film</title>"), std::pair("film.mkv", "<title></title>")}) {
    const std::string path = scratch.path(name);
    // `-metadata:s:v` gives the title to the video stream, not to the file.
    ASSERT_EQ(house::Run("ffmpeg -v error -f lavfi -i color=s=64x48:r=10 -t 1 -c:v libtheora "
                         "-metadata:s:v title=Film " +
                         path)
                  .status,
              0);
    EXPECT_THAT(house::Run("vidlume-info " + path).output, HasSubstr(title));
  }

  const std::string song = scratch.path("song.wav");
  house::Run("ffmpeg -v error -i " + quoted + " -vn " + song);
  // A file with sound alone has nothing to report for these two options.
  EXPECT_EQ(house::Run("vidlume-info -v " + song + "; vidlume-info -c " + song).output, "");
}

TEST(VidlumeInfo, WhatItCannotRead) {
  const house::ScratchFolder scratch;
  using namespace std::string_literals;
  // The suffix keeps the zero bytes; as a plain C string the header would end after RIFF. The file
  // starts like an AVI but breaks off at its first list, so opening gets as far as the header.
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
  // Messages are compared by their beginning only, so the rest of the usage text may change.
  for (const auto& [arguments, message] : cases) {
    const auto outcome = house::Run("vidlume-info " + arguments);
    EXPECT_EQ(outcome.status, 1) << arguments;
    EXPECT_THAT(outcome.output, StartsWith(message)) << arguments;
  }
  // The number after 0x depends on the installed library, so the comparison stops there.
  EXPECT_THAT(house::Run("vidlume-info --version").output,
              StartsWith("vidlume-info version 0.4.0.rc3\ncompiled with LIBAVFORMAT_BUILD 0x"));
}
