/*
 * Loads the driver module with Kload against an emulated card and a disk at 0:0:3:0, then compares
 * the text that its command script prints. The cases cover finding the card, transfers of awkward
 * sizes and recovery after a fault. A load or unload that goes wrong shows up in the same text.
 */
#include <gmock/gmock.h>

#include "drivers/kload/tests/run_kload.h"

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;

TEST(NCR53c406a, FindsItsCard) {
  const std::string commands =
      "scsi 0:0:3:0 28000000000900000100 r512\ngeom 0:0:3:0 2099199\ngeom 0:0:3:0 "
      "2099200\nunload\n";
  // The two geometries come from either side of a limit: 2099199 / (64 * 32) is 1024 cylinders,
  // but 2099200 would give 1025, so it becomes 255/63 with 130.
  for (const std::string keys : {"port=230", "port=350,irq=5"}) {
    EXPECT_THAT(Kload("-d ncr53c406a,disk3=," + keys + " NCR53c406a.ko", commands),
                AllOf(HasSubstr("load 0\nresult 00000000"), HasSubstr(" data 00000009"),
                      EndsWith("\n64/32/1024\n255/63/130\nclean\n0\n")))
        << keys;
  }
  // With no card to find, loading must fail with -19, which is -ENODEV.
  EXPECT_EQ(Kload("NCR53c406a.ko", ""), "load -19\n1\n");
}

TEST(NCR53c406a, FollowsItsTarget) {
  // The data comes in drops, in an odd number of bytes, or is less or more than was wanted.
  const house::ScratchFolder scratch;
  std::string bytes(600 * 512, 0);
  // i * 7 alone repeats every 256 bytes. Adding i / 256 makes neighbouring sectors differ, so a
  // shifted or swapped one shows.
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<char>(i * 7 + i / 256);
  const std::string commands = "blk 0:0:3:0 w 5 600 " + scratch.write("new", bytes) +
                               "\nblk 0:0:3:0 r 5 600 " + scratch.path("read") +
                               "\nscsi 0:0:3:0 120000002100 r33\nscsi 0:0:3:0 12000000FF00 r255\n"
                               "scsi 0:0:3:0 120000002400 r5\nscsi 0:0:3:0 28000000000000000200\n";
  for (const std::string interrupts : {"early", "late"}) {
    EXPECT_THAT(Kload("-i " + interrupts + " -d ncr53c406a,slow=1,disk3= NCR53c406a.ko", commands),
                AllOf(HasSubstr("load 0\nok\nok\nresult 00000000"),
                      HasSubstr(" data 000002021F00003253494D20202020204449534B20202020202020202020"
                                "202031\n"),
                      HasSubstr("2020312E3030000000"),
                      HasSubstr(" data 000002021F\nresult 00000000"), EndsWith(" data \n0\n")));
    EXPECT_TRUE(scratch.read("read") == bytes) << interrupts;
  }
}

TEST(NCR53c406a, GivesUpWhatGoesWrong) {
  // The target is in the middle of a command then, and must not take the next one's data for it.
  const house::ScratchFolder scratch;
  const std::string write = scratch.write("new", std::string(512, 'n')) + " &\n";
  // Host byte 6 reports the parity error to the raw command, while the two writes still end well
  // and the last read returns sector 9.
  EXPECT_THAT(Kload("-d ncr53c406a,disk3= NCR53c406a.ko",
                    "poke 0 parity\nscsi 0:0:3:0 28000000000900000100 r512\n"
                    "poke 0 parity\nblk 0:0:3:0 w 7 1 " +
                        write + "blk 0:0:3:0 w 8 1 " + write +
                        "wait\nscsi 0:0:3:0 28000000000900000100 r512\nlog\n"),
              AllOf(HasSubstr("result 00060000"), HasSubstr("\nok\nok\nresult 00000000"),
                    HasSubstr(" data 00000009"),
                    EndsWith("\nNCR53c406a: Warning: parity error!\n"
                             "NCR53c406a: Warning: parity error!\n0\n")));
  // The text must match exactly here, so a single extra line fails the test.
  for (const std::string event : {"hang", "lost"}) {
    EXPECT_EQ(Kload("-d ncr53c406a,disk3= NCR53c406a.ko",
                    "poke 0 " + event + "\nblk 0:0:3:0 w 7 1 " + write + "wait\npoke 0 " + event +
                        "\nblk 0:0:3:0 r 0 99 /dev/null\nunload\n"),
              "load 0\n0\nok\n0\nok\nclean\n0\n");
  }
}
