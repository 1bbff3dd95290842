/*
 * Tests that load a driver module through Kload and judge it by the text it gives back. Each call
 * takes options and a script that brings eth0 up, lets frames arrive or depart, pokes faults into
 * the chip and prints what came of it. Frames come in pairs: what BOARD.Sends puts in is looked
 * for as BOARD.Out, and what BOARD.Arrives puts in as BOARD.In. Loops over EARLY_AND_LATE repeat a
 * script under different interrupt options, and the result must be the same.
 */
#include "drivers/kload/tests/ethernet.h"

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::MatchesRegex;

const Station BOARD{"000049082596"};

TEST(Ethernet82596, Echoes) { ExpectEcho("-d 82596 82596.ko", BOARD); }

TEST(Ethernet82596, MissesNoInterrupt) { ExpectNoLostInterrupt("-d 82596 82596.ko", BOARD); }

// Frames 1 to 3 arrive spoiled and frame 4 arrives whole, so one is received and three are errors.
// Frame 5 is lost to collisions, and the wire shows frame 6 alone. Each poke has its own run,
// which keeps it to the frame after it.
TEST(Ethernet82596, CountsWhatGoesWrong) {
  for (const std::string& interrupts : EARLY_AND_LATE) {
    const std::string output = Kload(
        interrupts + "-d 82596 82596.ko debug=0x28",
        "if eth0 up\nrun 9\npoke 0 error\n" + BOARD.Arrives(60, 1) + "run 9\npoke 0 long\n" +
            BOARD.Arrives(60, 2) + "run 9\npoke 0 overrun\n" + BOARD.Arrives(60, 3) + "run 9\n" +
            BOARD.Arrives(60, 4) + "run 9\npoke 0 collisions\n" + BOARD.Sends(60, 5) +
            BOARD.Sends(60, 6) + "run 9\npoke 0 stray\nif eth0 got\nwire 0\nif eth0 show\nlog\n");
    EXPECT_THAT(output,
                HasSubstr("\n0\n" + BOARD.In(60, 4) + "\n" + BOARD.Out(60, 6) + "\naddress"));
    // The counters must come in this order, with other lines allowed between them. The expected
    // tx_packets of 2 includes the aborted frame, which is counted in tx_errors as well.
    EXPECT_THAT(output,
                ContainsRegex("rx_packets 1\ntx_packets 2\n(.*\n)*rx_errors 3\ntx_errors 1\n"
                              "(.*\n)*rx_crc_errors 1\n(.*\n)*rx_fifo_errors 1\n(.*\n)*"
                              "tx_aborted_errors 1\n"));
    EXPECT_THAT(output, HasSubstr("\n<6>eth0: link ok.\n<7>eth0: Error, rfd.stat = 0x8800\n"));
  }
}

// The watchdog resets a chip that hangs. What it had is lost, its settings and what waits aren't.
TEST(Ethernet82596, RecoversFromAStall) {
  std::string sends, sent;
  for (int i = 0; i < 80; ++i) sends += BOARD.Sends(60, i);
  // Frame 100 goes first, so the 64 that are lost are it and frames 0 to 62. The 17 from 63 to 79
  // were still waiting and must go out in order after the reset.
  for (int i = 63; i < 80; ++i) sent += BOARD.Out(60, i) + "\n";
  for (const std::string& interrupts : EARLY_AND_LATE) {
    const std::string output =
        Kload(interrupts + "-d 82596 82596.ko",
              "if eth0 up\nif eth0 mcast 01:00:5e:00:00:01\nrun 9\npoke 0 stall\n" +
                  BOARD.Sends(60, 100) + sends + "run 999\nwire 0\ndump 0\n" +
                  BOARD.Arrives(60, 1) + "run 9\nif eth0 got\nif eth0 show\n");
    // The one group shows that the setting outlived the reset, and frame 1 that the receiver works
    // again.
    EXPECT_THAT(output, HasSubstr("\n0\n" + sent +
                                  "commands stopped, receiver running, status 0000\n1 groups\n"
                                  "0\n0\n" +
                                  BOARD.In(60, 1) + "\n"));
    EXPECT_THAT(output, HasSubstr("\ntx_aborted_errors 64\n"));
  }
}

TEST(Ethernet82596, LosesNothingUnderLoad) {
  std::string sends, sent;
  for (int i = 0; i < 300; ++i) {
    sends += BOARD.Sends(1514, i);
    sent += BOARD.Out(1514, i) + "\n";
  }
  // A new setting waits behind a full ring, and the next one behind that.
  const std::string settings =
      "if eth0 mcast 01:00:5e:00:00:01\nif eth0 mcast 01:00:5e:00:00:01 01:00:5e:00:00:02\n";
  for (const std::string& interrupts : EARLY_AND_LATE) {
    const std::string output =
        Kload(interrupts + "-d 82596 82596.ko",
              "if eth0 up\nrun 9\n" + sends + settings + "run 999\nwire 0\ndump 0\n");
    // A plain find keeps a failure readable: two hex digits a byte make over 900,000 characters of
    // frames, and this prints just the interrupt option.
    EXPECT_TRUE(output.find("\n0\n" + sent + "commands stopped") != output.npos) << interrupts;
    EXPECT_THAT(output, HasSubstr("\n2 groups\n"));
  }
}

TEST(Ethernet82596, FillsShortFramesUp) {
  // The 40 zero digits are 20 bytes, which bring the frame of 40 bytes to 60.
  EXPECT_THAT(Kload("-d 82596 82596.ko", "if eth0 up\n" + BOARD.Sends(40, 1) + "run 9\nwire 0\n"),
              HasSubstr("\n" + BOARD.Out(40, 1) + std::string(40, '0') + "\n"));
}

TEST(Ethernet82596, FiltersAddresses) {
  const std::string group = MakeFrame("01005E000001", OTHER, 60),
                    other = MakeFrame(OTHER, OTHER, 60);
  const std::string tries =
      "run 9\nwire 0 " + group + "\nwire 0 " + other + "\nrun 9\ndump 0\nif eth0 got\n";
  std::string many = "if eth0 mcast";
  // Starting at 10 gives two digits throughout. These are 70 addresses, six more than the driver
  // keeps.
  for (int i = 10; i < 80; ++i) many += " 01:00:5e:00:00:" + std::to_string(i);
  const std::string output = Kload(
      "-d 82596 82596.ko", "if eth0 up\n" + tries + "if eth0 mcast 01:00:5e:00:00:01\n" + tries +
                               "if eth0 mcast promisc\n" + tries + "if eth0 mcast allmulti\n" +
                               tries + many + "\nrun 9\ndump 0\nlog\n");
  // The same two frames are tried under four settings. Expected are neither, the group's, both,
  // and the group's again. The one group stays listed while the wider settings are on.
  EXPECT_THAT(output, MatchesRegex("(.*\n)*0 groups\n0\n(.*\n)*1 groups\n" + group +
                                   "\n(.*\n)*all frames, 1 groups\n" + group + "\n" + other +
                                   "\n(.*\n)*all groups, 1 groups\n" + group +
                                   "\n(.*\n)*64 groups\n(.*\n)*"
                                   "<3>eth0: Only 64 multicast addresses supported\n0\n"));
}

// The first io takes in the setup, whose count may be anything. The next two must be exact: 7 for
// four frames sent, 3 for one received.
TEST(Ethernet82596, NeedsFewAccesses) {
  // The first frame calls the chip. Its interrupt lets the chip go on with the others, and theirs
  // is the second: the call and the latch each time.
  EXPECT_THAT(
      Kload("-d 82596 82596.ko", "if eth0 up\nrun 9\nio\n" + BOARD.Sends(60, 1) +
                                     BOARD.Sends(60, 2) + BOARD.Sends(60, 3) + BOARD.Sends(60, 4) +
                                     "run 9\nio\n" + BOARD.Arrives(60, 5) + "run 9\nio\n"),
      MatchesRegex("load 0\n0\n0\n[0-9]+\n0\n0\n0\n0\n0\n7\n0\n0\n3\n0\n"));
}

TEST(Ethernet82596, LeavesNothingBehind) {
  EXPECT_EQ(Kload("82596.ko", ""), "load -19\n1\n");
  const std::string commands = "if eth0 up\nif eth0 up\nrun 9\n" + BOARD.Arrives(60, 1) +
                               "run 9\n" + BOARD.Arrives(60, 2) + "run 9\nif eth0 got\nunload\n";
  const std::string second = BOARD.In(60, 2) + "\nclean\n0\n";
  const std::string both = BOARD.In(60, 1) + "\n" + second;
  // The number after -x moves the failure along. Up to 4 the load fails. From 5 to 21 the first
  // "if eth0 up" gives -11 and the second one works, so both frames arrive. At 22 just the first
  // frame is lost. The pattern covers the whole output, including the "clean" after the unload.
  for (int i = 1; i <= 22; ++i) {
    const std::string expected = i <= 4    ? "load -(12|16)\n1\n"
                                 : i <= 21 ? "load 0\n-11\n0\n0\n0\n0\n0\n0\n" + both
                                           : "load 0\n0\n0\n0\n0\n0\n0\n0\n" + second;
    EXPECT_THAT(Kload("-x " + std::to_string(i) + " -d 82596 82596.ko", commands),
                MatchesRegex(expected))
        << i;
  }
}
