/*
 * Runs the 8390 module in the Kload harness and compares the text that comes out. A test passes a
 * script of commands that bring eth0 up, let frames arrive or be sent, provoke faults with `poke`
 * and let time pass with `run`. The expected text covers frames received, frames on the wire,
 * statistics and the log. CARD builds the frames from a length and a number, which tells them
 * apart in the output. Order matters in the scripts, as a `poke` concerns what follows it.
 */
#include "drivers/kload/tests/ethernet.h"

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::MatchesRegex;

const Station CARD{"020000839001"};

TEST(Ethernet8390, Echoes) { ExpectEcho("-d 8390 8390.ko", CARD); }

TEST(Ethernet8390, MissesNoInterrupt) { ExpectNoLostInterrupt("-d 8390 8390.ko", CARD); }

TEST(Ethernet8390, KnowsBadFrames) {
  // Frame 1 is a byte shorter than the minimum of 60, frame 2 has the greatest length, and 3 and 4
  // each follow a fault. Frame 5 shows that reception goes on afterwards.
  const std::string output = Kload(
      "-d 8390 8390.ko", "if eth0 up\n" + CARD.Arrives(59, 1) + "run 9\n" + CARD.Arrives(1518, 2) +
                             "run 9\npoke 0 error\n" + CARD.Arrives(60, 3) +
                             "run 9\npoke 0 garbage\n" + CARD.Arrives(60, 4) + "run 9\n" +
                             CARD.Arrives(60, 5) + "run 9\nif eth0 got\nif eth0 show\nlog\n");
  EXPECT_THAT(output, HasSubstr("\n" + CARD.In(1518, 2) + "\n" + CARD.In(60, 5) + "\naddress"));
  // Three frames are missing but only two errors are counted, one of length and one of checksum.
  EXPECT_THAT(output, ContainsRegex("rx_packets 2\n(.*\n)*rx_errors 2\n(.*\n)*rx_length_errors 1\n"
                                    "(.*\n)*rx_crc_errors 1\n"));
  // The size includes the chip's header of 4 bytes: 59 + 4 = 63. The ring begins at page 0x4C, so
  // the next page is 0x4D.
  EXPECT_THAT(output, HasSubstr("\n<7>eth0: bogus packet size: 63, status=0x1 nxpg=0x4d.\n0\n"));
}

// What waited for the cable when the chip had to be stopped is sent all the same, and once.
TEST(Ethernet8390, RecoversFromAnOverrun) {
  for (const std::string& interrupts : EARLY_AND_LATE) {
    const std::string output =
        Kload(interrupts + "-d 8390 8390.ko",
              "if eth0 up\npoke 0 overrun\n" + CARD.Arrives(60, 1) + CARD.Arrives(1514, 2) +
                  CARD.Sends(60, 3) + CARD.Sends(60, 4) + "run 99\n" + CARD.Arrives(60, 5) +
                  "run 9\nif eth0 got\nwire 0\ndump 0\nif eth0 show\n");
    // The lines must be adjacent, so a second copy of frame 3 or 4 between them would fail the
    // test, as would frame 1 or 2 just before frame 5.
    EXPECT_THAT(output, HasSubstr("\n0\n" + CARD.In(60, 5) + "\n" + CARD.Out(60, 3) + "\n" +
                                  CARD.Out(60, 4) + "\nrunning, ring 4C to 80"));
    EXPECT_THAT(output, HasSubstr("\nrx_over_errors 1\n"));
  }
}

TEST(Ethernet8390, CountsWhatIsNotSent) {
  const std::string output =
      Kload("-d 8390 8390.ko", "if eth0 up\npoke 0 collisions\n" + CARD.Sends(60, 1) +
                                   "run 9\npoke 0 stall\n" + CARD.Sends(60, 2) + CARD.Sends(60, 3) +
                                   CARD.Sends(60, 4) + "run 999\nwire 0\nif eth0 show\nlog\n");
  // Only frame 4 gets to the wire. Frame 1 is given up after collisions; frames 2 and 3 together
  // add just one more to `tx_errors`.
  EXPECT_THAT(output, HasSubstr("\n0\n" + CARD.Out(60, 4) + "\naddress"));
  EXPECT_THAT(output,
              ContainsRegex("tx_packets 1\n(.*\n)*tx_errors 2\n(.*\n)*collisions 17\n(.*\n)*"
                            "tx_aborted_errors 1\n"));
  EXPECT_THAT(output, ContainsRegex(
                          "\n<7>eth0: Tx timed out, cable problem\\? TSR= 0, ISR= 0, t=[0-9]+.\n"));
}

TEST(Ethernet8390, FillsShortFramesUp) {
  // 42 bytes are filled up with 18 zero bytes, which are 36 hex digits, to make 60.
  EXPECT_THAT(
      Kload("-d 8390 8390.ko", "if eth0 up\nif eth0 send " + CARD.Out(42, 1) + "\nrun 9\nwire 0\n"),
      HasSubstr("\n" + CARD.Out(42, 1) + std::string(36, '0') + "\n"));
}

TEST(Ethernet8390, FiltersAddresses) {
  const std::string group = MakeFrame("01005E000001", OTHER, 60);
  // One frame goes to the group and one to a foreign station, so each filter setting shows which
  // of the two it lets through.
  const std::string tries = "wire 0 " + group + "\nwire 0 " + MakeFrame(OTHER, OTHER, 60) +
                            "\nrun 9\ndump 0\nif eth0 got\n";
  const std::string output =
      Kload("-d 8390 8390.ko", "if eth0 up\nif eth0 mcast 01:00:5e:00:00:01 0100\n" + tries +
                                   "if eth0 mcast allmulti\n" + tries + "if eth0 mcast promisc\n" +
                                   tries + "if eth0 mcast\n" + tries + "log\n");
  // A single group sets exactly one of the 64 filter bits, hence one digit of 1, 2, 4 or 8 among
  // zeros. The two-byte address 0100 is refused with the logged message and sets no bit.
  EXPECT_THAT(output, MatchesRegex("(.*\n)*.* rcr 0C .*\ngroups [0]*[1248][0]*\n" + group +
                                   "\n(.*\n)*.* rcr 0C .*\ngroups F{16}\n" + group +
                                   "\n(.*\n)*.* rcr 1C .*\ngroups F{16}\n" + group + "\n" +
                                   MakeFrame(OTHER, OTHER, 60) +
                                   "\n(.*\n)*.* rcr 04 .*\ngroups 0{16}\n0\n"
                                   "<6>eth0: invalid multicast address length given.\n0\n"));
}

TEST(Ethernet8390, SurvivesItsCard) {
  const std::string output =
      Kload("-d 8390 8390.ko", "if eth0 up\npoke 0 stray\npoke 0 remove\nrun 999\nlog\nunload\n");
  // Taking the card away must neither hang the handler nor keep the module from unloading cleanly.
  EXPECT_THAT(output, testing::EndsWith("\nclean\n0\n"));
  EXPECT_THAT(output, testing::Not(HasSubstr("Too much work")));
}

TEST(Ethernet8390, LeavesNothingBehind) {
  const std::string commands = "if eth0 up\nif eth0 up\n" + CARD.Arrives(60, 1) + "run 9\n" +
                               CARD.Arrives(60, 2) + "run 9\nif eth0 got\nunload\n";
  const std::string frames = CARD.In(60, 1) + "\n" + CARD.In(60, 2) + "\nclean\n0\n";
  // Each round makes a different request fail. The first five hit loading, which ends with -12
  // (ENOMEM) or -16 (EBUSY); the sixth hits the first `up`, and the seventh still delivers both
  // frames.
  for (int i = 1; i <= 7; ++i) {
    // The line can be had at the second try, and a frame without memory waits in the ring.
    const std::string expected = i <= 5   ? "load -(12|16)\n1\n"
                                 : i == 6 ? "load 0\n-16\n0\n0\n0\n0\n0\n" + frames
                                          : "load 0\n0\n0\n0\n0\n0\n0\n" + frames;
    EXPECT_THAT(Kload("-x " + std::to_string(i) + " -d 8390 8390.ko", commands),
                MatchesRegex(expected))
        << i;
  }
}
