/*
 * Loads a100u2w.ko through Kload with a described adapter and a script of commands, one to a line,
 * and compares the text that comes back. The cases go from starting with different firmware and
 * nvram keys, through reported errors, to writes that overlap with error handling.
 */
#include <gmock/gmock.h>

#include "drivers/kload/tests/run_kload.h"

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;

TEST(A100u2w, BringsEveryAdapterUp) {
  for (const std::string keys : {"", "firmware=none", "firmware=old", "nvram=bad"}) {
    const std::string model = "a100u2w,disk3=" + (keys.empty() ? "" : "," + keys);
    // The command is a READ(10) of one block at address 9, and the data must begin with that
    // number, so a read from the wrong place shows.
    EXPECT_THAT(
        Kload("-d " + model + " a100u2w.ko", "log\nscsi 0:0:3:0 28000000000900000100 r512\n"),
        AllOf(HasSubstr("load 0\n0\nresult 00000000"), HasSubstr(" data 00000009"),
              EndsWith("\n0\n")))
        << keys;
  }
  EXPECT_EQ(Kload("-d a100u2w,firmware=broken a100u2w.ko", "log\nunload\n"),
            "load 0\ninia100: initial orchid fail!!\nclean\n0\n");
}

TEST(A100u2w, ReportsWhatFails) {
  // Status 2 is CHECK CONDITION; the sense bytes hold key 4, a hardware error, with code 44 hex.
  EXPECT_THAT(Kload("-d a100u2w,disk3= a100u2w.ko", "poke 0 error\nscsi 0:0:3:0 000000000000\n"),
              HasSubstr("result 00000002 sense 700004000000000A000000004400"));
  EXPECT_EQ(Kload("-d a100u2w a100u2w.ko", "poke 0 bogus\nrun 1\nlog\nunload\n"),
            "load 0\n0\n0\ninia100SCBPost: SRB pointer is empty\nclean\n0\n");
  // A block has room for 15 bytes of a command.
  EXPECT_THAT(Kload("-d a100u2w,disk3= a100u2w.ko",
                    "scsi 0:0:3:0 28000000000900000100000000000000 r512\nlog\n"),
              AllOf(HasSubstr("result 00000000"), HasSubstr("max cdb length= 10\b\n")));
}

TEST(A100u2w, TakesNoOldEndForANewCommand) {
  // The disks come back while error handling is at work, a bit sooner or later.
  const house::ScratchFolder scratch;
  // 200 blocks of 512 bytes, as many as each blk command below writes.
  const std::string bytes(200 * 512, 'n');
  const std::string file = scratch.write("new", bytes) + " &\n";
  for (int i = 0; i < 40; ++i) {
    std::string model = "a100u2w,seed=" + std::to_string(i), commands = "poke 0 stall\n";
    for (const std::string id : {"0", "1", "2", "3"}) {
      model += ",disk" + id + "=" + scratch.write(id, std::string(bytes.size(), 0));
      // Only the last write comes after the pause, which grows from 7500 to 9840 in steps of 60,
      // so that it meets the recovery of the first three at different moments.
      if (id == "3") commands += "run " + std::to_string(7500 + 60 * i) + "\n";
      commands += "blk 0:0:" + id + ":0 w 0 200 " + file;
    }
    EXPECT_THAT(Kload("-i late -d " + model + " a100u2w.ko", commands + "wait\nunload\n"),
                EndsWith("\nok\nok\nok\nok\nclean\n0\n"))
        << i;
    for (const char* id : {"0", "1", "2", "3"}) EXPECT_TRUE(scratch.read(id) == bytes) << i;
  }
}
