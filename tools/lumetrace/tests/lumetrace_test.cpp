/*
 * Starts Lumetrace with a tiny picture, feeds it from a test client and compares the result, as
 * letters, with pictures typed into the tests. Pictures are read from the files that the program
 * writes, and once from the screen itself. Modes, styles and numbers are changed by OSC messages
 * while the program runs. As sound, messages and files take their time, the tests wait until the
 * wanted picture appears.
 */
#include <gmock/gmock.h>

#include <array>
#include <atomic>
#include <filesystem>
#include <map>

#include "support/command.h"
#include "support/running_program.h"
#include "tools/common/tests/test_client.h"

using house::WaitFor;
using testing::HasSubstr;

namespace {

// The command line, the header in Picture() and the crop of the screen have the 12 written out and
// must change with it.
constexpr int SIZE = 12;

/// A picture as letters: g and l are the grid's grey and light grey, 1 to 4 the signals. It looks
/// at the three highest bits of each colour, which every screen shows.
std::string Letters(const std::string& pixels) {
  // The keys are the colours divided by 32: the first signal's 128, 32, 32 becomes 4, 1, 1, and
  // the white of 255 becomes 7.
  const std::map<std::array<int, 3>, char> letters = {
      {{7, 7, 7}, '.'}, {{4, 4, 4}, 'g'}, {{6, 6, 6}, 'l'}, {{4, 1, 1}, '1'},
      {{1, 1, 4}, '2'}, {{4, 7, 7}, '3'}, {{7, 7, 4}, '4'}};
  // A char may be signed, and 255 would then be shifted as -1.
  const auto high_bits = [&](size_t at) { return static_cast<unsigned char>(pixels[at]) >> 5; };
  std::string text;
  // Added on the left, since size() - 2 would wrap around for an empty string.
  for (size_t at = 0; at + 2 < pixels.size(); at += 3) {
    // Each row begins with a line break and the last one ends without, just like the raw strings
    // below.
    if (at % (3 * SIZE) == 0) text += '\n';
    const auto letter = letters.find({high_bits(at), high_bits(at + 1), high_bits(at + 2)});
    text += letter == letters.end() ? '?' : letter->second;
  }
  return text;
}

// Each test gets a folder and a port of its own, so one test's pictures cannot pass for another's.
class Lumetrace : public testing::Test {
 protected:
  // The options come last, so they override those given here: the later of two "-f" counts.
  std::string CommandLine(const std::string& options) {
    return "Lumetrace -w 12 -b 12 -d 50 -p " + port_ + " -f " + scratch_.path() + " " + options;
  }
  // Success means only that the message was sent. Whether it worked shows in a later picture or in
  // the program's output.
  void Send(const std::string& message) {
    ASSERT_EQ(house::Run("oscsend localhost " + port_ + " " + message).status, 0);
  }
  /// The newest picture file that is complete.
  std::string Picture() {
    const std::string header = "P6 12 12 255\n";
    std::string newest;
    for (const auto& file : std::filesystem::directory_iterator(scratch_.path())) {
      // 13 bytes of header and 432 of pixels, 445 in all. A file that is still being written is
      // shorter.
      if (file.file_size() != header.size() + 3 * SIZE * SIZE) continue;
      // The numbers in the names are padded to six digits, so the greatest name is the latest
      // picture.
      newest = std::max(newest, file.path().filename().string());
    }
    // Before the first picture this gives an empty text, which equals no wanted picture, and the
    // wait goes on.
    const std::string content = newest.empty() ? "" : scratch_.read(newest);
    return content.starts_with(header) ? Letters(content.substr(header.size())) : content;
  }
  void ExpectPicture(const std::string& wanted) {
    EXPECT_TRUE(WaitFor([&] { return Picture() == wanted; })) << Picture() << "\nnot" << wanted;
  }

  house::ScratchFolder scratch_;
  const std::string port_ = house::FreePort();
};

}  // namespace

TEST_F(Lumetrace, EveryWayToDraw) {
  // Set here while the client's callback reads it, hence atomic.
  std::atomic<bool> swings = false;
  TestClient client("client", 0, 1,
                    [&](size_t frame, size_t) { return swings && frame % 2 ? -0.5f : 0.5f; });
  house::RunningProgram scope(CommandLine(""));
  ASSERT_TRUE(client.Connect("client:out_1", "Lumetrace-.*:in_1"));
  const std::string constant = R"(
............
............
l..l..l..l..
111111111111
............
............
g..g..g..g..
............
............
............
l..l..l..l..
............)";
  ExpectPicture(constant);
  // Filled from row 3 down to the middle, whose row 6 is left out and still shows the grid.
  Send("/lmq_st s fill");
  ExpectPicture(R"(
............
............
l..l..l..l..
111111111111
111111111111
111111111111
g..g..g..g..
............
............
............
l..l..l..l..
............)");
  // For a constant signal, a line from one column to the next has no height, so this equals the
  // dots.
  Send("/lmq_st s line");
  ExpectPicture(constant);

  swings = true;
  // One frame apart, the values are always opposite: 0.5 then -0.5 gives column 9, row 9, and -0.5
  // then 0.5 gives column 3, row 3.
  Send("/lmq_ef i 1");
  Send("/lmq_md s embed");
  const std::string embedded = R"(
..l...g...l.
............
l..l..l..l..
..l1..g...l.
............
............
g.lg..g..gl.
............
............
..l...g..1l.
l..l..l..l..
............)";
  ExpectPicture(embedded);
  // Limited to the 12 frames there are, which leaves no pair to draw, only the grid.
  Send("/lmq_ef i 2147483647");  // further than the picture is long
  ExpectPicture(R"(
..l...g...l.
............
l..l..l..l..
..l...g...l.
............
............
g.lg..g..gl.
............
............
..l...g...l.
l..l..l..l..
............)");

  // What would take for ever changes nothing.
  for (const char* message :
       {"/lmq_ef i -2147483648", "/lmq_ei f 1e-12", "/lmq_ri f 0", "/lmq_fs i 2147483647",
        "/lmq_md s nonsense", "/lmq_st s dots", "/lmq_xx", "/lmq_ei f -1", "/lmq_ef i 1"}) {
    // The order matters: the step of 1e-12 is raised to 0.01, which would draw more dots, until -1
    // brings the step 1 back. The last message undoes the first.
    Send(message);
  }
  ExpectPicture(embedded);
  // The second blank before /lmq_xx comes from "%8s", as the address has seven characters.
  for (const char* message :
       {"Lumetrace: illegal mode, nonsense\n", "Lumetrace: illegal style, dots\n",
        "Lumetrace: dropped packet:  /lmq_xx\n"}) {
    EXPECT_TRUE(scope.Says(message));
  }
  EXPECT_EQ(scope.End(SIGTERM), 0);
}

TEST_F(Lumetrace, TheWindowShowsThePicture) {
  // The ports get 0.9, 0.4, -0.1 and -0.6, which fall on the rows 0, 3, 6 and 9.
  TestClient client("client", 0, 4, [](size_t, size_t port) { return 0.9f - 0.5f * port; });
  // On screens with 24 and with 16 bits a pixel. The second one gets a number that nobody has.
  const house::RunningProgram screen(
      "Xvfb :$$ -displayfd 1 -noreset -screen 0 64x64x16 2>/dev/null");
  // Xvfb writes its number and a line break once it accepts clients, so nothing may connect
  // earlier.
  ASSERT_TRUE(screen.Says("\n"));
  const std::string shallow = ":" + std::to_string(std::stoi(screen.Output()));
  for (const std::string& display : {std::string(getenv("DISPLAY")), shallow}) {
    const std::string environment = "env DISPLAY=" + display + " ";
    house::RunningProgram scope(environment + CommandLine("-n 4 -m signals"));
    for (const std::string number : {"1", "2", "3", "4"}) {
      ASSERT_TRUE(client.Connect("client:out_" + number, "Lumetrace-.*:in_" + number));
    }
    const std::string wanted = R"(
111111111111
............
l..l..l..l..
222222222222
............
............
333333333333
............
............
444444444444
l..l..l..l..
............)";
    ExpectPicture(wanted);
    std::string window;
    // Reads the upper left corner of the whole screen, where the window is expected, as three
    // bytes a pixel with no header. The comparison after the wait reports a failure.
    WaitFor([&] {
      house::Run(environment +
                 "import -window root -crop 12x12+0+0 -depth 8 rgb:" + scratch_.path("window"));
      return (window = Letters(scratch_.read("window"))) == wanted;
    });
    EXPECT_EQ(window, wanted);
    scope.End(SIGTERM);
    // The next program counts from 0 again, and old files with higher numbers would be taken for
    // its newest.
    house::Run("rm " + scratch_.path("*"));
  }
}

TEST_F(Lumetrace, CommandLines) {
  const struct {
    std::string arguments, message;
  } cases[] = {
      {"-h", "Usage: Lumetrace [ options ] sound-file\n"},
      {"-x", "Lumetrace: illegal option, x\nUsage: "},
      {"-n 5", "illegal channel count: 5"},
      {"-n 0", "Usage: "},
      {"-b -1", "Usage: "},
      {"-d nan", "Usage: "},
      {"-f /no/such/folder", "fopen() failed,/no/such/folder/Lumetrace.000000.ppm\n"},
  };
  // These all end by themselves with status 1, even -h. The bad folder is noticed only once a
  // picture is written.
  for (const auto& [arguments, message] : cases) {
    const auto outcome = house::Run(CommandLine(arguments));
    EXPECT_EQ(outcome.status, 1) << arguments;
    EXPECT_THAT(outcome.output, HasSubstr(message)) << arguments;
  }
  // An empty DISPLAY names no server, so the window cannot be opened.
  EXPECT_EQ(house::Run("DISPLAY= " + CommandLine("")).status, 1);
}
