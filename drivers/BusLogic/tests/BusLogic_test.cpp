/*
 * Loads the driver module with simulated adapters, runs a script of commands against it and
 * compares the text that comes back. Each test goes through Load, which joins the adapter models,
 * the module with its option string, and the script. The answers mix the results of commands with
 * kernel log lines, whose level stands in front as in "<3>", so most tests look for pieces, and a
 * few match the whole output to rule out anything extra. Many scripts go on with an ordinary read
 * or an unload, which shows that the driver still works after the trouble.
 */
#include <gmock/gmock.h>

#include "drivers/kload/tests/run_kload.h"

using testing::AllOf;
using testing::ContainsRegex;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

namespace {

std::string Load(const std::string& models, const std::string& commands,
                 const std::string& options = "") {
  return Kload(models + " BusLogic.ko 'BusLogic=" + options + "'", commands);
}

// Each ends in "disk3=", so a test can append either a comma with more keys or the name of a file
// for the disk. The disk is target 3, hence the 0:0:3:0 in the scripts.
const std::string PCI = "-d multimaster,disk3=", ISA = "-d multimaster,bus=isa,disk3=",
                  FLASHPOINT = "-d flashpoint,disk3=";

std::string Repeat(int count, const std::string& text) {
  std::string all;
  for (; count > 0; --count) all += text;
  return all;
}

}  // namespace

TEST(BusLogic, SaysWhatItFinds) {
  // The same lines are expected twice: plain in the proc file and with level and host name in the
  // log.
  const std::string about =
      "Configuring BusLogic Model BT-958 PCI Wide Ultra SCSI Host Adapter\n"
      "  Firmware Version: 5.06L, I/O Address: 0xC000, IRQ Channel: 11/Level\n"
      "  PCI Bus: 0, Device: 8, Address: 0xF0000000, Host Adapter SCSI ID: 7\n"
      "  Parity Checking: Enabled, Extended Translation: Enabled\n"
      "  Synchronous Negotiation: Ultra, Wide Negotiation: Enabled\n"
      "  Disconnect/Reconnect: Enabled, Tagged Queuing: Enabled\n"
      "  Scatter/Gather Limit: 128 of 8192 segments, Mailboxes: 211\n"
      "  Driver Queue Depth: 211, Host Adapter Queue Depth: 192\n"
      "  Tagged Queue Depth: Automatic, Untagged Queue Depth: 3\n"
      "  SCSI Bus Termination: Both Enabled, SCAM: Enabled, Level 2\n"
      "*** BusLogic BT-958 Initialized Successfully ***\n";
  std::string logged;
  // Puts the prefix before each line. The text must end with a line feed: then the last search
  // gives its size and the loop ends. Without one, `npos + 1` would be 0 and the loop would start
  // over forever.
  for (size_t begin = 0; begin < about.size(); begin = about.find('\n', begin) + 1)
    logged += "<5>scsi0: " + about.substr(begin, about.find('\n', begin) + 1 - begin);
  EXPECT_THAT(Load(PCI, "log\ncat /proc/scsi/BusLogic/0\n"),
              AllOf(HasSubstr("<5>scsi: ***** BusLogic SCSI Driver Version 2.1.16 of 18 July 2002 "
                              "*****\n"),
                    HasSubstr(logged), HasSubstr(about),
                    HasSubstr("   3\t  Permitted\t     28         0            2\t        2\n")));
}

TEST(BusLogic, TakesOptions) {
  // A case passes when its text occurs anywhere in the output. In the tagging texts the letters
  // stand for targets from 0 up, with "#" at the adapter's own ID 7. "QD:[4,0,1]" therefore shows
  // N for target 2, whose depth of 1 rules tags out. "NoProbe" makes the load itself fail, while
  // switching off both buses loads a driver without adapters.
  const struct {
    const char *models, *options, *expected;
  } CASES[] = {
      {"", "", "load 0\n0\n"},
      {PCI.c_str(), "NoProbe", "load -19\n"},
      {PCI.c_str(), "noprobepci", "I/O Address: 0x330, IRQ Channel: 11/Level\n"},
      {PCI.c_str(), "noprobepci,noprobeisa", "load 0\n0\n"},
      {PCI.c_str(), "TQ:YNX", "Tagged Queuing: YNYYYYY#YYYYYYYY\n"},
      {PCI.c_str(), "tq:disable", "Tagged Queuing: Disabled\n"},
      {PCI.c_str(), "QD:[4,0,1]", "Tagged Queuing: YYNYYYY#YYYYYYYY\n"},
      {PCI.c_str(), "QD:1", "Tagged Queue Depth: 1, Untagged Queue Depth: 1\n"},
      {PCI.c_str(), "QD:0", "<3>BusLogic: Invalid Driver Options (invalid Queue Depth 0)\n"},
      {PCI.c_str(), "QD:[1;", "<3>BusLogic: Invalid Driver Options (',' or ']' expected at ';')\n"},
      {PCI.c_str(), "BST:301", "(invalid Bus Settle Time 301)\n"},
      {PCI.c_str(), "TQ:Enable!", "<3>BusLogic: Unexpected Driver Option '!' ignored\n"},
      {PCI.c_str(), "1,2", "<3>BusLogic: Obsolete Command Line Entry Format Ignored\n"},
      {ISA.c_str(), "IO:0x340", "<3>BusLogic: Invalid Driver Options (invalid I/O Address 0x340)"},
      {ISA.c_str(), "IO:0x334", "load 0\n0\n"},
      {ISA.c_str(), "IO:0x330,TraceProbe", "<5>BusLogic_Check(0x330): MultiMaster Found\n"},
  };
  for (const auto& test : CASES)
    EXPECT_THAT(Load(test.models, "log\n", test.options), HasSubstr(test.expected)) << test.options;

  // What is too long for a line is cut, and the next line begins as usual.
  EXPECT_THAT(Load(PCI, "log\n", "TQ:Enable" + std::string(400, '!')),
              ContainsRegex("Unexpected Driver Option '!+\n<5>scsi: "));

  // The second group is for the second adapter.
  EXPECT_THAT(Load("-d multimaster -d multimaster,port=334", "log\n", "QD:7;QD:9"),
              AllOf(HasSubstr("scsi0:   Tagged Queue Depth: 7,"),
                    HasSubstr("scsi1:   Tagged Queue Depth: 9,")));
}

TEST(BusLogic, FollowsTheBiosInTheOrderOfAdapters) {
  // The first drive is the MultiMaster's.
  const std::string models = "-d flashpoint -d multimaster";
  // Only the host numbers tell the order, so each model is looked for together with its number.
  const auto order = [](const std::string& first, const std::string& second) {
    return AllOf(HasSubstr("scsi0: Configuring BusLogic Model " + first),
                 HasSubstr("scsi1: Configuring BusLogic Model " + second));
  };
  // The FlashPoint comes first on the command line, yet the MultiMaster gets host 0. Only the
  // option in the next check turns this round.
  EXPECT_THAT(Load(models, "log\n"), order("BT-958", "BT-950"));
  EXPECT_THAT(Load(models, "log\n", "FlashPointFirst"), order("BT-950", "BT-958"));
}

TEST(BusLogic, FindsEveryCard) {
  // The command is a READ(10) of one block at address 9, with room for 512 bytes. `ok` accepts
  // whatever sense and data follow a zero result on that line.
  const std::string read = " 28000000000900000100 r512\n", ok = "result 00000000[^\n]*\n";
  for (const std::string seed : {",seed=1", ",seed=2", ",seed=3"}) {
    // Each has its own address on the ISA bus, or both say the first one.
    for (const std::string port : {"", ",port=330"}) {
      // The same text is used for both cards, so they differ in nothing that the test sets. One
      // read from each host shows that both work.
      const std::string card = PCI + seed + port;
      EXPECT_THAT(Load(card + " " + card, "scsi 0:0:3:0" + read + "scsi 1:0:3:0" + read),
                  testing::MatchesRegex("load 0\n" + ok + ok + "0\n"))
          << card;
    }
  }
  EXPECT_THAT(Load("-d multimaster,vanish=0", "log\n"),
              HasSubstr("<3>BusLogic: No answer from PCI Bus 0 Device 8 I/O Address 0xC000\n"));
  // The driver knows eight FlashPoints. The ninth leaves the line that it shares alone.
  EXPECT_THAT(Load(Repeat(9, FLASHPOINT + " "), "log\nscsi 0:0:3:0" + read + "unload\n"),
              ContainsRegex("Probe Function failed to validate it.\n(.*\n)*" + ok + "clean\n0\n"));
}

TEST(BusLogic, ReadsTheSettingsOfFlashPoints) {
  // Each row holds the keys added to the model and what the driver must then say about its name,
  // speed and SCAM level.
  const struct {
    const char *keys, *model, *speed, *scam;
  } CASES[] = {
      {"", "BT-950 PCI Wide Ultra", "Ultra, Wide Negotiation: Enabled", "Disabled"},
      {",bus=narrow", "BT-930 PCI Ultra", "Ultra, Wide Negotiation: Disabled", "Disabled"},
      {",bios=active", "BT-950 PCI Wide Ultra", "Ultra, Wide Negotiation: Enabled", "Disabled"},
      {",scam=1", "BT-950 PCI Wide Ultra", "Ultra, Wide Negotiation: Enabled", "Enabled, Level 1"},
      {",scam=2", "BT-950 PCI Wide Ultra", "Ultra, Wide Negotiation: Enabled", "Enabled, Level 2"},
      // Damaged ones are replaced by the factory's.
      {",eeprom=bad", "BT-930 PCI Wide Ultra", "Fast, Wide Negotiation: Disabled", "Disabled"},
  };
  for (const auto& test : CASES) {
    // Printing the right settings isn't enough: the disk must also answer with block 9, whose data
    // begins with 00000009, and the module must unload cleanly.
    EXPECT_THAT(
        Load(FLASHPOINT + test.keys, "log\nscsi 0:0:3:0 28000000000900000100 r512\nunload\n"),
        AllOf(HasSubstr(std::string("Model ") + test.model + " SCSI Host Adapter\n"),
              HasSubstr(std::string("Synchronous Negotiation: ") + test.speed + "\n"),
              HasSubstr(std::string(", SCAM: ") + test.scam + "\n"), HasSubstr(" data 00000009"),
              EndsWith("\nclean\n0\n")))
        << test.keys;
  }
}

// Both new disks want ID 5, which an old one has. They keep what they get across resets.
TEST(BusLogic, GivesIdsToDisks) {
  // Holds the disks' files, so it has to outlive each Load below.
  const house::ScratchFolder scratch;
  // Each new disk is filled with one letter, which tells them apart: 'a' is 61 and 'b' is 62 in
  // the answers. They are numbered 16 and 17, above the highest ID of a wide bus, and are read at
  // the IDs 3 and 4.
  const std::string read = " 28000000000000000100 r512\n",
                    disks = ",disk5=,disk16=" + scratch.write("a", std::string(512, 'a')) +
                            ",disk17=" + scratch.write("b", std::string(512, 'b')),
                    both = "scsi 0:0:3:0" + read + "scsi 0:0:4:0" + read,
                    found =
                        "result 0+ sense 0+ data (61){512}\nresult 0+ sense 0+ data (62){512}\n";
  for (const std::string keys :
       {",scam=1", ",scam=2", ",scam=2,bios=active", ",scam=1,bus=narrow"}) {
    // The same two reads run before and after the bus reset and must find the same letters at the
    // same IDs. The two zeros between them answer "poke" and "run".
    EXPECT_THAT(Load("-d flashpoint" + keys + disks, both + "poke 0 reset\nrun 9999\n" + both),
                testing::MatchesRegex("load 0\n" + found + "0\n0\n" + found + "0\n"))
        << keys;
  }
}

TEST(BusLogic, TagsCommandsAfterAWhile) {
  // Two commands were the scan's. The 65th is the first one with a tag.
  const std::string test_unit = "scsi 0:0:3:0 000000000000\n";
  for (const std::string& model : {PCI, ISA}) {  // they have the tag in different places
    // 2 commands of the scan and 62 from here make 64. The first "log" takes the older messages
    // away, so the last one shows just what the 65th command caused.
    const std::string answers = Load(model, Repeat(62, test_unit) + "log\n" + test_unit + "log\n");
    EXPECT_THAT(answers, EndsWith(" data \n<5>scsi0: Tagged Queuing now active for Target 3\n0\n"));
  }
  // 70 commands are more than the 65 that were enough above, so a missing message means that this
  // old model gets no tags at all.
  EXPECT_THAT(Load(ISA + ",card=542B,firmware=2.11", Repeat(70, test_unit) + "log\n"),
              AllOf(HasSubstr("Model BT-542B ISA SCSI"), HasSubstr("Mailboxes: 32\n"),
                    Not(HasSubstr("now active"))));
}

TEST(BusLogic, ReportsWhatFails) {
  for (const std::string& model : {PCI, FLASHPOINT}) {
    // The result 2 is the status CHECK CONDITION. In the sense data, key 4 is a hardware error,
    // and code 44 00 an internal target failure.
    EXPECT_THAT(Load(model, "poke 0 error\nscsi 0:0:3:0 000000000000\n"),
                HasSubstr("result 00000002 sense 700004000000000A000000004400"));
    // One block has 512 bytes, but the buffer holds 256.
    EXPECT_THAT(Load(model, "scsi 0:0:3:0 28000000000900000100 r256\n"),
                HasSubstr("result 00070000"));  // more data than room for them
  }
  // The driver prints the status in hexadecimal and the error code in decimal. The last line
  // appears only if the adapter offers a data byte after its failed diagnostics.
  EXPECT_THAT(Load(PCI + ",diagnostics=fail", "log\n"),
              EndsWith("<3>While configuring BusLogic PCI Host Adapter at\n"
                       "<3>Bus 0 Device 8 I/O Address 0xC000 PCI Address 0xF0000000:\n"
                       "<3>HARD RESET DIAGNOSTICS FAILED - DETACHING\n"
                       "<3>HOST ADAPTER STATUS REGISTER = 64\n"
                       "<3>HOST ADAPTER ERROR CODE = 23\n0\n"));
}

// A target may want to send far more than there is room for, and even never end.
TEST(BusLogic, EndsEndlessAnswers) {
  // Follows each bad command: the adapter must still read a block, and the unload must leave
  // nothing behind.
  const std::string next = "scsi 0:0:3:0 28000000000900000100 r512\nunload\n",
                    ok = "result 00000000[^\n]*\nclean\n0\n";
  // Asks for 0x0400 blocks, which is 1024 times 512 bytes, with room for a single block. The
  // surplus can be taken and dropped, so the command ends with an error but without a reset.
  EXPECT_THAT(Load(FLASHPOINT, "scsi 0:0:3:0 28000000000000040000 r512\n" + next),
              ContainsRegex("result 00070000[^\n]*\n" + ok));
  // 0xFFFF blocks are nearly 32 MiB. This one ends with a time-out result, and the log must show
  // the bus reset that got the adapter out of it.
  EXPECT_THAT(Load(FLASHPOINT, "scsi 0:0:3:0 28000000000000FFFF00 r512\nlog\n" + next),
              ContainsRegex("result 00030000[^\n]*\n(.*\n)*<4>scsi0: Resetting BusLogic BT-950 "
                            "due to External SCSI Bus Reset\n(.*\n)*" +
                            ok));
}

TEST(BusLogic, CountsResets) {
  const std::string show = "cat /proc/scsi/BusLogic/0\n";
  // The first "log" takes away the messages from loading, so the success message after the reset
  // must come from the new initialisation. Writing to the proc file sets the counters back, hence
  // 1 and then 0.
  EXPECT_THAT(
      Load(PCI,
           "log\npoke 0 reset\nrun 1000\nlog\n" + show + "put /proc/scsi/BusLogic/0 0\n" + show),
      ContainsRegex("<4>scsi0: Resetting BusLogic BT-958 due to External SCSI Bus Reset\n"
                    "<4>scsi0: \\*\\*\\* BusLogic BT-958 Initialized Successfully \\*\\*\\*\n"
                    "(.|\n)*External Host Adapter Resets: 1\n"
                    "(.|\n)*External Host Adapter Resets: 0\n"));
}

TEST(BusLogic, KnowsGeometries) {
  const house::ScratchFolder scratch;
  std::string sector(512, 0);
  // These two bytes mark the sector as one with a partition table, which begins at byte 446.
  sector[510] = 0x55;
  sector[511] = static_cast<char>(0xAA);
  // Heads count from 0 and sectors from 1, so an end at head 127 and sector 32 means a geometry of
  // 128/32.
  sector[446 + 5] = 127;  // the end of the first partition: head and sector
  sector[446 + 6] = 32;
  // Cylinders are rounded down: 5242880 / (255 * 63) gives 326. The other two sizes are one sector
  // below 2 GiB and 1 GiB, the last ones before the next larger geometry is due.
  EXPECT_THAT(Load(PCI, "geom 0:0:3:0 5242880\ngeom 0:0:3:0 4194303\ngeom 0:0:3:0 2097151\n"),
              HasSubstr("\n255/63/326\n128/32/1023\n64/32/1023\n"));
  // The size that gave 255/63 above now follows the partition table: 5242880 / (128 * 32) is 1280.
  EXPECT_THAT(Load(PCI + scratch.write("disk", sector), "geom 0:0:3:0 5242880\nlog\n"),
              AllOf(HasSubstr("\n128/32/1280\n"),
                    HasSubstr("<4>scsi0: Adopting Geometry 128/32 from Partition Table\n")));
  // An end at head 15 means 16 heads, which the driver doesn't adopt. It warns and keeps the
  // geometry that it chose by size.
  sector[446 + 5] = 15;
  EXPECT_THAT(
      Load(PCI + scratch.write("disk", sector), "geom 0:0:3:0 5242880\nlog\n"),
      AllOf(HasSubstr("\n255/63/326\n"),
            HasSubstr(
                "Partition Table appears to have Geometry 16/32 which is\n"
                "<4>scsi0: not compatible with current BusLogic Host Adapter Geometry 255/63\n")));
}
