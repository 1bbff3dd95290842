/*
 * Moves a JACK transport and checks the commands that vidlume-remote prints for a player, while
 * the program's standard input stands in for the keyboard. Positions are samples and the expected
 * seeks are pictures, at 48000 samples a second: sample 48000 is picture 25 at the default rate.
 * Further runs take away the input, the server or the reader of the output.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include "support/command.h"
#include "support/running_program.h"
#include "tools/common/tests/lost_server.h"
#include "tools/common/tests/test_client.h"

using testing::EndsWith;
using testing::HasSubstr;

namespace {

constexpr char START[] =
    "jack disconnect\n"
    "load film.avi\n"
    "window mouse off\n"
    "window letterbox on\n"
    "window fullscreen on\n"
    "osd font /usr/share/fonts/truetype/freefont/FreeMonoBold.ttf\n"
    "osd off\n"
    "osd smpte 100\n";

}  // namespace

TEST(VidlumeRemote, FollowsTheTransport) {
  const house::ScratchFolder scratch;
  const std::string input = scratch.path("input");
  ASSERT_EQ(mkfifo(input.c_str(), 0600), 0);
  // Opened for both directions, a fifo doesn't wait for its other end, and the program sees no end
  // of input while this stays open.
  const int keyboard = open(input.c_str(), O_RDWR | O_CLOEXEC);
  const auto type = [&](const std::string& text) {
    (void)!write(keyboard, text.data(), text.size());
  };

  TestClient leader("leader", 0, 0);
  jack_transport_locate(leader.client(), 0);  // wherever another test has left it
  // A locate takes effect later, so the program is started only once the position is 0; otherwise
  // its first seek could be another.
  ASSERT_TRUE(house::WaitFor([&] {
    jack_position_t position;
    jack_transport_query(leader.client(), &position);
    return position.frame == 0;
  }));
  house::RunningProgram program("vidlume-remote film.avi <" + input);
  EXPECT_TRUE(program.Says(START + std::string("set fps 25\nseek 0\n")));
  jack_transport_locate(leader.client(), 48000);
  EXPECT_TRUE(program.Says("seek 25\n"));
  // Sample 55680 is at 1.16 s; times 25 in floating point this can fall just below 29 and be cut
  // to 28.
  jack_transport_locate(leader.client(), 29 * 48000 / 25);  // the first sample of that picture
  EXPECT_TRUE(program.Says("seek 29\n"));
  jack_transport_start(leader.client());
  // Three seeks have come by now, so more than six shows that it follows the moving transport.
  EXPECT_TRUE(house::WaitFor([&] { return program.Count("seek ") > 6; }));
  jack_transport_stop(leader.client());
  // One hour, 3600 * 25 = 90000. The transport is stopped first, so that no later seek follows.
  jack_transport_locate(leader.client(), 48000 * 3600);
  EXPECT_TRUE(program.Says("seek 90000\n"));
  type("osd on\n");
  EXPECT_TRUE(program.Says("osd on\n"));
  // Only a line that is `exit` as a whole ends the program; the one that merely contains it is
  // passed on.
  type("osd text exit\nexit\n");
  EXPECT_EQ(program.Wait(), 0);
  EXPECT_THAT(program.Output(), EndsWith("seek 90000\nosd on\nosd text exit\nquit\n"));
  close(keyboard);
}

TEST(VidlumeRemote, WithoutInputServerOrPlayer) {
  // At the end of its input it goes on, and doesn't ask again.
  const house::ScratchFolder scratch;
  const std::string log = scratch.path("log");
  // With -D the tracer runs apart, and the program itself stays the direct child.
  house::RunningProgram program("strace -D -f -e trace=read -o " + log +
                                " vidlume-remote 100 film.avi </dev/null");
  TestClient leader("leader", 0, 0);
  for (int second = 1; second < 5; ++second) {
    jack_transport_locate(leader.client(), second * 48000);
    EXPECT_TRUE(program.Says("seek " + std::to_string(second * 100) + "\n"));
  }
  // The one read is that which met the end of the input; a program that kept polling would show
  // more.
  EXPECT_EQ(house::Run("grep -c 'read(0,' " + log).output, "1\n");

  auto outcome = house::Run("private-space vidlume-remote 30 film.avi");
  EXPECT_EQ(outcome.status, 0);
  EXPECT_EQ(outcome.output,
            "could not connect to jack server.\n" + std::string(START) + "set fps 30\n");
  // Each write to /dev/full fails as on a full disk.
  outcome = house::Run("vidlume-remote film.avi </dev/null >/dev/full");
  EXPECT_EQ(outcome.status, 1);
  EXPECT_THAT(outcome.output, HasSubstr("vidlume-remote: standard output: No space left"));
  // The player has ended, and the transport stands.
  outcome = house::Run("cd " + scratch.path() +
                       "; { timeout 60 vidlume-remote film.avi </dev/null; echo $? >status; } |"
                       " sed '/^seek/q'; cat status");
  EXPECT_THAT(outcome.output, EndsWith("seek 100\n0\n"));

  // The script types `exit` only after `seek -1`, so the program must still obey its input once
  // the server is gone.
  const std::string output = LoseServer(R"(
      mkfifo in; exec 3<>in
      { vidlume-remote film.avi <&3; echo status $?; } 2>&1 | while read -r line; do
        echo "$line"
        case $line in 'seek 0') touch follows;; 'seek -1') echo exit >&3;; esac
      done)",
                                        "[ -e follows ]");
  EXPECT_THAT(output, HasSubstr("jack server shutdown\n"));
  EXPECT_THAT(output, HasSubstr("seek -1\nquit\nstatus 0\n"));

  // Rates that are zero, negative or no number are refused, and so is a third argument.
  for (const char* arguments : {"", "0 film.avi", "-1 film.avi", "x film.avi", "25 1 film.avi"}) {
    outcome = house::Run("vidlume-remote " + std::string(arguments));
    EXPECT_EQ(outcome.status, 1) << arguments;
    EXPECT_EQ(outcome.output, "usage vidlume-remote [fps-num:=25] [fps-den:=1]\n") << arguments;
  }
}
