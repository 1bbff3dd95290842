#include <gmock/gmock.h>

#include "support/command.h"
#include "support/running_program.h"

using house::RunningProgram;

namespace {

/// An animation of these colours, a frame each, and a screen of 8x8 pixels in a file.
class Reel : public testing::Test {
 protected:
  Reel() { setenv("FRAMEBUFFER", ("8x8x32:" + scratch_.path("screen")).c_str(), 1); }

  std::string Animation(const std::string& name, const std::string& colours,
                        const std::string& options = "-delay 2 -loop 1") {
    const std::string path = scratch_.path(name + ".mng");
    EXPECT_EQ(house::Run("convert -size 4x4 " + options + " " + colours + " " + path).status, 0);
    return path;
  }
  /// The pixel as hexadecimal digits: red, green, blue.
  std::string Pixel(int x, int y) const {
    const std::string screen = scratch_.read("screen");
    const size_t at = (size_t{8} * y + x) * 4;
    if (at + 3 > screen.size()) return "";
    char text[7];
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
  RunningProgram program("Splashreel -s -x 6 -y -2 -a 50 " + red + " " + blue);
  EXPECT_TRUE(Shows(6, 0, "7e0000"));  // half of it over black
  EXPECT_EQ(Pixel(7, 1), "7e0000");
  EXPECT_EQ(Pixel(0, 1), "000000");  // not on the next line
  EXPECT_EQ(Pixel(6, 2), "000000");
  program.End(SIGUSR1);
  EXPECT_EQ(Pixel(6, 0), "000000");
}

TEST_F(Reel, FadesAndEndsBySignals) {
  const std::string long_one = Animation("long", "xc:red xc:lime", "-loop 0 -delay 1");
  for (const int signal : {SIGINT, SIGTERM}) {
    RunningProgram program("Splashreel -x 0 -y 0 -d 20 " + long_one);
    EXPECT_TRUE(house::WaitFor([&] { return Pixel(0, 0) > "000000"; }));
    EXPECT_EQ(program.End(signal), 0) << program.Output();
    EXPECT_EQ(Pixel(0, 0), "000000");
  }
}

TEST_F(Reel, PlaysALargerFileAfterOneThatFaded) {
  const std::string red = Animation("red", "xc:red xc:red", "-loop 0 -delay 1"),
                    large = Animation("large", "xc:blue -resize 300x300!");
  RunningProgram program("Splashreel -v -s -x 0 -y 0 -l 2 -d 50 " + red + " " + large + " " + red);
  EXPECT_TRUE(program.Says("playing " + red));
  program.Signal(SIGUSR1);
  EXPECT_TRUE(Shows(7, 7, "0000fe"));
  EXPECT_EQ(program.End(SIGUSR1), 0);
  EXPECT_EQ(Pixel(7, 7), "000000");
}

TEST_F(Reel, OnlyOnItsConsole) {
  const std::string red = Animation("red", "xc:red"), blue = Animation("blue", "xc:blue");
  for (const auto& [console, pixel] : {std::pair{"2", "000000"}, {"3", "fe0000"}}) {
    RunningProgram program("env FOREGROUND_CONSOLE=" + std::string(console) +
                           " Splashreel -v -s -c 3 -x 0 -y 0 " + red + " " + blue + " " + red);
    program.Says("playing " + red);
    if (*pixel == 'f') {
      EXPECT_TRUE(Shows(0, 0, pixel));
    }
    program.Signal(SIGUSR1);
    EXPECT_TRUE(program.Says("playing " + blue));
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
      {"FRAMEBUFFER=8x8x8:" + scratch_.path("x") + " Splashreel " + red, "depth not supported.1\n"},
      {"Splashreel -V 2>/dev/null", "0\n"},
  };
  for (const auto& [line, output] : cases) EXPECT_EQ(house::Run(line + "; echo $?").output, output);
  const std::string cut = scratch_.write("cut.mng", scratch_.read("red.mng").substr(0, 60));
  EXPECT_THAT(house::Run("Splashreel " + cut + "; echo $?").output, testing::EndsWith("1\n"));
}
