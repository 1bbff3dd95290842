/*
 * Loads dummy.ko through Kload and checks its counters, its choice of addresses and its cleanup
 * when loading fails.
 */
#include <gmock/gmock.h>

#include "drivers/kload/tests/run_kload.h"

using testing::HasSubstr;
using testing::MatchesRegex;

TEST(Dummy, CountsAndDrops) {
  std::string commands = "if dummy2 up\n";
  // 200 hexadecimal digits are 100 bytes, so ten frames make the 1000 bytes expected below.
  for (int i = 0; i < 10; ++i) commands += "if dummy2 send " + std::string(200, '0') + "\n";
  const std::string output = Kload("dummy.ko numdummies=3", commands +
                                                                "if dummy2 show\nif dummy3 "
                                                                "up\nunload\n");
  EXPECT_THAT(output, HasSubstr("\nrx_packets 0\ntx_packets 10\nrx_bytes 0\ntx_bytes 1000\n"));
  // Three devices are dummy0 to dummy2; dummy3 gives -19, ENODEV.
  EXPECT_THAT(output, HasSubstr("\n-19\nclean\n0\n"));
}

TEST(Dummy, TakesOnlyUnicastAddresses) {
  // The second digit of a random address must be 2, 6, a or e: unicast and locally administered.
  // Multicast and all-zero addresses give -99, EADDRNOTAVAIL.
  EXPECT_THAT(Kload("dummy.ko",
                    "if dummy0 show\nif dummy0 mac 01:00:00:00:00:01\nif dummy0 mac "
                    "00:00:00:00:00:00\nif dummy0 mac 04:05:06:07:08:09\nif dummy0 show\n"),
              MatchesRegex("load 0\naddress .[26ae]:[^\n]*\n(.*\n)*-99\n-99\n0\n"
                           "address 04:05:06:07:08:09\nflags 0x82\nqueue_length 0\n(.*\n)*0\n"));
}

TEST(Dummy, LeavesNothingBehind) {
  EXPECT_EQ(Kload("dummy.ko numdummies=-1", ""), "load -22\n1\n");
  EXPECT_EQ(Kload("dummy.ko numdummies=2147483647", ""), "load -12\n1\n");
  // The table is one acquisition and each of the three devices two, allocating and registering:
  // seven that can fail.
  for (int i = 1; i <= 7; ++i) {
    EXPECT_EQ(Kload("-x " + std::to_string(i) + " dummy.ko numdummies=3", ""), "load -12\n1\n");
  }
  EXPECT_EQ(Kload("-x 8 dummy.ko numdummies=3", ""), "load 0\n0\n");
}
