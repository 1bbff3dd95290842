/*
 * Runs the program on a framebuffer that is really a file, and reads the pixels back from there.
 * `Animation` makes small films with ImageMagick, and `Damaged` rewrites their bytes with Python.
 * The tests of playing wait until a pixel shows before they compare or send a signal that depends
 * on it, since the program runs at its own pace. Afterwards the screen must be black again, as it
 * was at the start.
 */
#include <gmock/gmock.h>

#include "support/command.h"
#include "support/running_program.h"

using house::RunningProgram;

namespace {

/// An animation of these colours, a frame each, and a screen of 8x8 pixels in a file.
class Reel : public testing::Test {
 protected:
  // Width, height, depth and the file, for the programs that the test starts.
  Reel() { setenv("FRAMEBUFFER", ("8x8x32:" + scratch_.path("screen")).c_str(), 1); }

  // ImageMagick counts the delay in hundredths of a second, and a loop of 0 goes on for ever. The
  // pictures are 4x4, so they cover a quarter of the screen.
  std::string Animation(const std::string& name, const std::string& colours,
                        const std::string& options = "-delay 2 -loop 1") {
    const std::string path = scratch_.path(name + ".mng");
    EXPECT_EQ(house::Run("convert -size 4x4 " + options + " " + colours + " " + path).status, 0);
    return path;
  }
  /// What a Python expression makes of the bytes of another file. `chunk` makes a part of one.
  std::string Damaged(const std::string& path, const std::string& expression) {
    const std::string damaged = scratch_.path("damaged.mng");
    // The expression becomes the argument of `write`. `chunk` adds the length and a correct
    // checksum, so that the decoder gets as far as the damage meant.
    const std::string script = scratch_.write("damage.py", R"(
import struct, sys, zlib
def chunk(type, data):
  return struct.pack('>I', len(data)) + type + data + struct.pack('>I', zlib.crc32(type + data))
film = open(sys.argv[1], 'rb').read()
open(sys.argv[2], 'wb').write()" + expression + ")\n");
    // No output means that Python had nothing to complain about.
    EXPECT_EQ(house::Run("python3 " + script + " " + path + " " + damaged).output, "");
    return damaged;
  }
  /// The pixel as hexadecimal digits: red, green, blue.
  std::string Pixel(int x, int y) const {
    const std::string screen = scratch_.read("screen");
    const size_t at = (size_t{8} * y + x) * 4;
    // A file that is still too short gives an empty string, and `Shows` goes on waiting.
    if (at + 3 > screen.size()) return "";
    char text[7];
    // The bytes stand in the file as blue, green, red.
    std::snprintf(text, sizeof text, "%02x%02x%02x", static_cast<uint8_t>(screen[at + 2]),
                  static_cast<uint8_t>(screen[at + 1]), static_cast<uint8_t>(screen[at]));
    return text;
  }
  bool Shows(int x, int y, const std::string& pixel) const {
    return house::WaitFor([&] { return Pixel(x, y) == pixel; });
  }

  const house::ScratchFolder scratch_;
};

}  // namespace

TEST_F(Reel, BlendsOverTheScreenAndRestoresIt) {
  const std::string red = Animation("red", "xc:red xc:red"), blue = Animation("blue", "xc:blue");
  // At 6, -2 only the picture's two left columns and two lower rows are on the screen: pixels 6
  // and 7 of rows 0 and 1.
  RunningProgram program("Splashreel -s -x 6 -y -2 -a 50 " + red + " " + blue);
  // The weight is 255 * 50 / 100 = 127, and 255 * 127 / 256 = 126, which is 7e.
  EXPECT_TRUE(Shows(7, 1, "7e0000"));  // half of it over black; the last pixel that is drawn
  EXPECT_EQ(Pixel(6, 0), "7e0000");
  EXPECT_EQ(Pixel(0, 1), "000000");  // not on the next line
  EXPECT_EQ(Pixel(6, 2), "000000");
  // Lets the blue film play. As it is the last one, the background comes back right after it.
  program.End(SIGUSR1);
  EXPECT_EQ(Pixel(6, 0), "000000");
}

TEST_F(Reel, FadesAndEndsBySignals) {
  // Endless, so only the signal can end it.
  const std::string long_one = Animation("long", "xc:red xc:lime", "-loop 0 -delay 1");
  // A fade in steps, an immediate stop, and an end without a fade.
  for (const auto& [options, signal] :
       {std::pair{"-d 20 ", SIGINT}, {"-d 20 ", SIGTERM}, {"", SIGINT}}) {
    RunningProgram program("Splashreel -x 0 -y 0 " + (options + long_one));
    // Compared as text, any colour but black is greater, and so the empty string of a missing
    // pixel doesn't count.
    EXPECT_TRUE(house::WaitFor([&] { return Pixel(0, 0) > "000000"; }));
    EXPECT_EQ(program.End(signal), 0) << program.Output();
    EXPECT_EQ(Pixel(0, 0), "000000");
  }
}

TEST_F(Reel, EndsThoughAPictureKeepsTheDecoderBusy) {
  const std::string red = Animation("red", "xc:red xc:red");
  // The last 12 bytes are the closing chunk. Before it goes an empty loop of 0x7fffffff rounds, so
  // the decoder is busy within a single step and only the alarm can end it.
  const std::string endless = Damaged(
      red,
      R"(film[:-12] + chunk(b'LOOP', b'\0\x7f\xff\xff\xff') + chunk(b'ENDL', b'\0') + film[-12:])");
  for (const int signal : {SIGINT, SIGTERM}) {
    RunningProgram program("Splashreel -x 0 -y 0 -d 1 " + endless);
    // The picture must be there first, or there would be nothing to put back.
    EXPECT_TRUE(Shows(0, 0, "fe0000"));
    // The status is not compared, as the alarm's handler leaves with 1.
    program.End(signal);
    EXPECT_EQ(Pixel(0, 0), "000000");
  }
}

TEST_F(Reel, PlaysALargerFileAfterOneThatFaded) {
  const std::string red = Animation("red", "xc:red xc:red", "-loop 0 -delay 1"),
                    large = Animation("large", "xc:blue -resize 300x300!");
  // With `-l 2` the first call of `advance` already reaches 1, so the endless red film ends by
  // itself.
  for (const std::string fade : {"-d 50 ", ""}) {  // without a step it is over at once
    RunningProgram program("Splashreel -v -s -x 0 -y 0 -l 2 " + fade + red + " " + large + " " +
                           red);
    EXPECT_TRUE(program.Says("playing " + red));
    // It may come while the red film still plays, and stays pending until the program waits for
    // it.
    program.Signal(SIGUSR1);
    // This pixel lies outside the 4x4 film, so it turns blue only if the larger rectangle was
    // saved and drawn anew.
    EXPECT_TRUE(Shows(7, 7, "0000fe"));
    EXPECT_EQ(program.End(SIGUSR1), 0);
    EXPECT_EQ(Pixel(7, 7), "000000");
  }
}

TEST_F(Reel, OnlyOnItsConsole) {
  const std::string red = Animation("red", "xc:red"), blue = Animation("blue", "xc:blue");
  // The variable counts consoles as `-c` does, so only 3 is the one to draw on.
  for (const auto& [console, pixel] : {std::pair{"2", "000000"}, {"3", "fe0000"}}) {
    RunningProgram program("env FOREGROUND_CONSOLE=" + std::string(console) +
                           " Splashreel -v -s -c 3 -x 0 -y 0 " + red + " " + blue + " " + red);
    program.Says("playing " + red);
    if (*pixel == 'f') {
      EXPECT_TRUE(Shows(0, 0, pixel));
    }
    program.Signal(SIGUSR1);
    EXPECT_TRUE(program.Says("playing " + blue));
    // Once the blue film is announced the red one is over, so black means that it was never drawn,
    // not that it is still to come.
    if (*pixel == '0') {
      EXPECT_EQ(Pixel(0, 0), pixel);
    }
    EXPECT_EQ(program.End(SIGUSR1), 0);
  }
}

TEST_F(Reel, SaysWhatItCannotPlay) {
  const std::string red = Animation("red", "xc:red");
  const struct {
    std::string line, output;
  } cases[] = {
      {"Splashreel", "Which files do you want to play?\n0\n"},
      {"Splashreel /none.mng", "unable to open '/none.mng'\n1\n"},
      {"Splashreel -b /", "unable to open '/'\n1\n"},
      {"FRAMEBUFFER=8x8x8:" + scratch_.path("x") + " Splashreel " + red, "depth not supported.1\n"},
      {"Splashreel -V 2>/dev/null", "0\n"},
  };
  // The shell adds the exit status to the output, so one comparison covers both.
  for (const auto& [line, output] : cases) EXPECT_EQ(house::Run(line + "; echo $?").output, output);
  // The signature and the header chunk take 48 bytes, so the film breaks off 12 bytes later.
  const std::string cut = scratch_.write("cut.mng", scratch_.read("red.mng").substr(0, 60));
  EXPECT_THAT(house::Run("Splashreel " + cut + "; echo $?").output, testing::EndsWith("\n1\n"));
  // More pixels than 32 bits can count the bytes of, and a film that needs too much memory.
  const std::string picture =
      "film[:52] + chunk(b'IHDR', struct.pack('>IIBBBBB', 32768, 32768, 8, 6, 0, 0, 0)) + "
      "chunk(b'IDAT', zlib.compress(bytes(200000))) + chunk(b'IEND', b'') + film[-12:]";
  // Replaces the header chunk, bytes 8 to 47, by one of 10000 x 10000 pixels: more than the 2^25
  // that `process_header` accepts.
  const std::string header =
      "film[:8] + chunk(b'MHDR', struct.pack('>7I', 10000, 10000, 100, 0, 0, 0, 0)) + film[48:]";
  for (const std::string& damage : {picture, header}) {
    EXPECT_THAT(house::Run("Splashreel " + Damaged(red, damage) + "; echo $?").output,
                testing::EndsWith("\n1\n"));
  }
}
