/*
 * Loads megaraid.ko on a simulated adapter with four small disks, runs a script of commands and
 * compares the text that comes back. The fixture joins the disks, further settings of the adapter
 * and the module's parameters into one command line. What a program would ask of the driver's
 * device file is put together byte by byte and becomes one more line of such a script. As the
 * disks are filled with their own numbers, the answers show which drive was read, and the files
 * show where a write went.
 */
#include <gmock/gmock.h>

#include "drivers/kload/tests/run_kload.h"

using testing::AllOf;
using testing::HasSubstr;

namespace {

/// Four small disks; the first bytes of each are its number.
class Megaraid : public testing::Test {
 protected:
  // gtest makes a new fixture for each test, so the disks are written afresh and a test may change
  // them. Disk 2, for example, holds 0x12 in all of its 64 sectors.
  Megaraid() {
    for (int i = 0; i < 4; ++i) {
      const std::string number = std::to_string(i);
      disks_ += ",disk" + number + "=" +
                scratch_.write("disk" + number, std::string(64 * 512, static_cast<char>(0x10 + i)));
    }
  }
  // The keys are joined to the last disk's without a separator, so they must begin with a comma,
  // as in ",boot=2".
  std::string Run(const std::string& keys, const std::string& commands,
                  const std::string& parameters = "") const {
    return Kload("-d megaraid" + disks_ + keys + " megaraid.ko " + parameters, commands);
  }

  const house::ScratchFolder scratch_;
  std::string disks_;
};

/// A program's request to the device file, in hexadecimal digits, with more of its memory behind.
class Request {
 public:
  // What is put at offset 110 and beyond lies behind the record, from 0x0804806E on; the tests
  // have their buffers there.
  static constexpr uint32_t ADDRESS = 0x08048000, SIZE = 110;  // in the program's memory

  // Stores the value with its lowest byte first: put(10, 2, 0x6D00) sets byte 10 to 00 and byte 11
  // to 6D. The memory grows with zeros as needed, and a later call may overwrite an earlier one.
  Request& put(size_t at, size_t size, uint32_t value) {
    if (bytes_.size() < at + size) bytes_.resize(at + size);
    for (; size > 0; --size, ++at, value >>= 8) bytes_[at] = static_cast<char>(value);
    return *this;
  }
  std::string command() const { return "ioctl 6D00 " + Hex(bytes_) + "\n"; }

 private:
  std::string bytes_ = std::string(SIZE, 0);
};

// The adapter's number is combined with 0x6D00 by exclusive or, so adapter 5 gives 0x6D05.
Request MakeRequest(uint8_t code, uint16_t adapter = 0) {
  return Request().put(8, 1, code).put(10, 2, adapter ^ 0x6D00);
}
Request DeleteDrive(uint8_t drive) {
  return MakeRequest(0x80).put(24, 1, 0xA4).put(26, 1, 0x1C).put(27, 1, drive);
}

const std::string READ = " 28000000000000000100 r512\n";
// The decimal digits are meant to be read as hexadecimal ones: disk 2 gives " data 121212", the
// text of its bytes 0x12.
std::string DataOf(int disk) {
  const std::string digits = std::to_string(10 + disk);
  return " data " + digits + digits + digits;
}

}  // namespace

// The output is compared as a whole, so an additional or reordered message fails, too. The two
// sizes lie on both sides of a change of geometry: 2097151 / (64 * 32) gives 1023 cylinders,
// 2097152 / (255 * 63) gives 130.
TEST_F(Megaraid, SaysWhatItFinds) {
  EXPECT_EQ(Run(",bar=ports",
                "log\ncat /proc/megaraid/hba0/config\ngeom 0:0:1:0 2097151\n"
                "geom 0:0:1:0 2097152\nunload\n"),
            "load 0\n"
            "<5>megaraid: found 0x8086:0x1960:bus 0:slot 8:func 0\n"
            "<5>scsi0:Found MegaRAID controller at 0xc010, IRQ:11\n"
            "<5>megaraid: [1.00:2.00] detected 4 logical drives.\n"
            "<5>megaraid: supports extended CDBs.\n"
            "<6>megaraid: channel[0] is raid.\n"
            "<6>megaraid: channel[1] is raid.\n"
            "<5>scsi0: scanning scsi channel 0 for logical drives.\n"
            "<5>scsi0: scanning scsi channel 1 for logical drives.\n"
            "<5>scsi0: scanning scsi channel 2 for logical drives.\n"
            "<5>scsi0: scanning scsi channel 4 [P0] for physical devices.\n"
            "<5>scsi0: scanning scsi channel 5 [P1] for physical devices.\n"
            "v2.00.4 (Release Date: Thu Feb 9 08:51:30 EST 2006)\n"
            "Simulated RAID\n"
            "Controller Type: 418/428/434\n"
            "Controller Supports 40 Logical Drives\n"
            "Controller is not using 64-bit memory addressing\n"
            "Base = 0000c010, Irq = 11, Logical Drives = 4, Channels = 2\n"
            "Version =1.00:2.00, DRAM = 64Mb\n"
            "Controller Queue Depth = 200, Driver Queue Depth = 126\n"
            "support_ext_cdb    = 1\n"
            "support_random_del = 1\n"
            "boot_ldrv_enabled  = 0\n"
            "boot_ldrv          = 0\n"
            "boot_pdrv_enabled  = 0\n"
            "boot_pdrv_ch       = 0\n"
            "boot_pdrv_tgt      = 0\n"
            "quiescent          = 0\n"
            "has_cluster        = 0\n"
            "\n"
            "Module Parameters:\n"
            "max_cmd_per_lun    = 63\n"
            "max_sectors_per_io = 128\n"
            "64/32/1023\n255/63/130\nclean\n0\n");
}

TEST_F(Megaraid, KnowsAllKindsOfFirmware) {
  // Each row is a run of its own. The version "\x07\x01H" is three bytes, which the driver shows
  // in reverse as H01.07. With boot=a3 it shall name the physical device 3 on channel 2, with
  // boot=5 the logical drive 5. A max_cmd_per_lun of 500 is cut to 126.
  const struct {
    const char *keys, *parameters, *commands, *answer;
  } CASES[] = {
      {"", "max_sectors_per_io=0", "blk 0:0:0:0 r 0 64 /dev/null\n", "load 0\nok\n"},
      {"", "max_cmd_per_lun=500", "cat /proc/megaraid/hba0/config\n", "max_cmd_per_lun    = 126\n"},
      {",subsystem=103c60e7,version=\x07\x01H", "", "log\n",
       "<4>megaraid: Firmware H.01.07, H.01.08, and H.01.09 on 1M/2M controllers\n"
       "megaraid: do not support 64 bit addressing.\nmegaraid: DISABLING 64 bit support.\n"},
      {",subsystem=103c60e7,version=\x07\x01H", "", "log\n", "megaraid: [H01.07:"},
      {",subsystem=11111111,version=3.01", "", "log\n",
       "<4>megaraid: Your  card is a Dell PERC 2/SC RAID controller with  firmware\n"},
      {",boot=a3", "", "cat /proc/megaraid/hba0/config\n",
       "boot_pdrv_enabled  = 1\nboot_pdrv_ch       = 2\nboot_pdrv_tgt      = 3\n"},
      {",boot=5", "", "cat /proc/megaraid/hba0/config\n",
       "boot_ldrv_enabled  = 1\nboot_ldrv          = 5\n"},
      {",cluster=6", "", "log\n", "<5>megaraid: Cluster driver, initiator id:6\n"},
      // Without a cluster, nothing is sent to find out whether a drive is ready.
      {"", "", "io\nscsi 0:0:0:0 000000000000\nio\n", " data \n0\n"},
      {",cluster=6", "", "io\nscsi 0:0:0:0 000000000000\nio\n", " data \n6\n"},
      // What logical drives don't know never reaches the firmware.
      {"", "", "io\nscsi 0:0:0:0 1A0000000400 r4\nio\n", "result 00000000"},
      {"", "", "io\nscsi 0:0:0:0 160000000000\nio\n", "result 00040000"},
      {"", "", "io\nscsi 0:0:0:0 550000000000\nio\n", " data \n0\n"},
      {"", "", "io\nscsi 0:0:0:0 28000000000000000200 r512\nio\n", "result 00070000"},
      {"", "", "cat /proc/megaraid/hba0/stat\n", "pend_cmds = 0\n"},
      {"", "", "cat /proc/megaraid/hba0/mailbox\n", "  Fw Command   = 0x"},
      {",drives=8", "", "cat /proc/megaraid/hba0/rebuild-rate\n", "Rebuild Rate: [30%]\n"},
      {",drives=8", "",
       "cat /proc/megaraid/hba0/raiddrives-0-9\ncat /proc/megaraid/hba0/raiddrives-10-19\n",
       "Logical drive: 3:, state: optimal\n"
       "Span depth:  1, RAID level:  0, Stripe size: 48, Row size:  1\n"
       "Read Policy: No read ahead, Write Policy: Write back, Cache Policy: Direct IO\n\n0\n0\n"},
      {"", "", "cat /proc/megaraid/hba0/diskdrives-ch0\ncat /proc/megaraid/hba0/diskdrives-ch3\n",
       "Channel: 0 Id: 3 State: Online.\n"
       "  Vendor: SIM       Model: DISK              Rev: 1.00\n"
       "  Type:   Direct-Access                      ANSI SCSI revision: 02\n0\n0\n"},
      {"", "", "cat /proc/megaraid/hba0/battery-status\n",
       "Battery Status:[17] Module Missing Charge In-progress\n"},
  };
  for (const auto& test : CASES) {
    EXPECT_THAT(Run(test.keys, test.commands, test.parameters),
                AllOf(HasSubstr(test.answer), testing::EndsWith("\n0\n")))
        << test.keys;
  }
}

TEST_F(Megaraid, FindsTheDriveThatIsMeant) {
  // The one that the machine starts from comes first, and the others keep their order.
  std::string commands;
  for (const char* id : {"0", "1", "2", "3"})
    commands += std::string("scsi 0:0:") + id + ":0" + READ;
  std::string answers = Run(",boot=2", commands);
  // Cutting the answers at each find makes the next search start there, so the loop checks the
  // order as well: if disk 0 came before disk 2, it wouldn't be found any more.
  for (const int disk : {2, 0, 1, 3}) {
    const size_t place = answers.find(DataOf(disk));
    ASSERT_NE(place, answers.npos) << disk;
    answers = answers.substr(place);
  }
  // A deleted drive takes no other's number with it, for none of the commands.
  commands = "blk 0:0:3:0 w 8 56 " + scratch_.write("new", std::string(56 * 512, 'n')) + " &\n" +
             DeleteDrive(1).command() + "scsi 0:0:2:0" + READ +
             "scsi 0:0:2:0 080000000100 r512\nscsi 0:0:2:0 A80000000000000000010000 r512\n"
             "scsi 0:0:1:0" +
             READ + "wait\nunload\n";
  // The write to drive 3 is started in the background before drive 1 is deleted. Then drive 2 is
  // read with the 10-, 6- and 12-byte commands, which makes three answers, and drive 1 has to
  // fail.
  answers = Run("", commands);
  EXPECT_THAT(answers, AllOf(HasSubstr("load 0\n0 "), HasSubstr("result 000400F0"),
                             testing::EndsWith("ok\nclean\n0\n")));
  size_t count = 0;
  for (size_t at = 0; (at = answers.find(DataOf(2), at)) != answers.npos; ++at) ++count;
  EXPECT_EQ(count, 3);
  // The 56 blocks must land in sectors 8 to 63 of the same disk, although a drive before it was
  // deleted.
  EXPECT_EQ(scratch_.read("disk3"), std::string(8 * 512, 0x13) + std::string(56 * 512, 'n'));
}

TEST_F(Megaraid, ServesPrograms) {
  const uint32_t behind = Request::ADDRESS + Request::SIZE;
  const auto query = [&](char what, uint16_t adapter = 0) {
    return MakeRequest(0x82, adapter).put(9, 1, what).put(102, 4, behind).put(110, 4, 0).command();
  };
  const std::string two = "-d megaraid -d megaraid megaraid.ko";
  // The 220 digits are the record's 110 bytes; what follows is the memory behind it. The number of
  // adapters comes back twice, as the result and as a little-endian 2 in that memory.
  EXPECT_THAT(Kload(two, query('m')), testing::ContainsRegex("\n2 [0-9A-F]{220}02000000\n"));
  EXPECT_THAT(Kload(two, query('e')), testing::ContainsRegex("\n0 [0-9A-F]{220}00000002\n"));
  EXPECT_THAT(Kload(two, query('g', 5)), HasSubstr("\n-19 "));
  EXPECT_THAT(Kload(two, query('x')), HasSubstr("\n-22 "));

  // An INQUIRY for the physical device 2, whose answer goes behind the program's record.
  Request inquiry = MakeRequest(0x80);
  // The record has the answer's length at 4 and, at 32, the address of a second record, which
  // begins at offset 110. That one has the device at 113, the SCSI command from 116 on with its
  // length at 126, and the address and length of the data at 162 and 166. The data start at 110 +
  // 60 = 170, so byte 205 is the last of the 36.
  inquiry.put(4, 4, 36).put(24, 1, 0x03).put(32, 4, behind);
  inquiry.put(110, 1, 0x08).put(113, 1, 2).put(116, 1, 0x12).put(120, 1, 36).put(126, 1, 6);
  inquiry.put(127, 1, 14).put(160, 1, 9).put(162, 4, behind + 60).put(166, 4, 36).put(205, 1, 0);
  EXPECT_THAT(Run("", inquiry.command()), testing::ContainsRegex("\n0 .*53494D20202020204449534B"));
  // Its status comes back when there is no such device, and an address that leads nowhere does
  // no harm.
  EXPECT_THAT(Run("", inquiry.put(113, 1, 9).command()), testing::ContainsRegex("\n0 .{82}F0"));
  EXPECT_THAT(Run("", inquiry.put(32, 4, 16).command()), HasSubstr("\n-14 "));

  // Of all other commands the program gets the firmware's answer, here the kinds of the channels.
  Request classes = MakeRequest(0x81);
  classes.put(4, 4, 2).put(20, 4, 2).put(24, 1, 0xA9).put(32, 4, behind).put(110, 2, 0x5555);
  EXPECT_THAT(Run("", classes.command()), testing::ContainsRegex("\n0 [0-9A-F]{220}FF00\n"));
  // Whatever the firmware has to say, the program gets its length of it, and nobody else anything.
  Request enquiry = MakeRequest(0x81);
  enquiry.put(4, 4, 2).put(20, 4, 2).put(24, 1, 0xA1).put(26, 1, 0x0F).put(27, 1, 2);
  // Four bytes are marked but two are asked for, so the last two must keep their 55.
  enquiry.put(32, 4, behind).put(110, 4, 0x55555555);
  EXPECT_THAT(Run("", enquiry.command()), testing::ContainsRegex("\n0 [0-9A-F]{220}00005555\n0"));
  // A read and a write of 16 sectors, for one of which there is room; even as a list.
  for (const uint8_t opcode : {0x01, 0x02}) {
    Request transfer = MakeRequest(0x80);
    // 16 sectors need 16 * 512 = 8192 bytes, but the request names 512. One sector, below, fits
    // exactly.
    transfer.put(0, 4, 512).put(4, 4, 512).put(24, 1, opcode).put(26, 2, 16).put(32, 4, behind);
    transfer.put(110 + 511, 1, 0);
    EXPECT_THAT(Run("", transfer.command()), HasSubstr("\n-22 "));
    EXPECT_THAT(Run("", transfer.put(26, 2, 1).put(37, 1, 1).command()),
                testing::ContainsRegex("\n0 [0-9A-F]+\n0\n"));
  }
  // The address is valid again, so what is refused now is the length 200 in byte 127.
  EXPECT_THAT(Run("", inquiry.put(32, 4, behind).put(127, 1, 200).command()), HasSubstr("\n-22 "));

  EXPECT_THAT(Run(",drives=8", DeleteDrive(1).command() + "log\n"),
              AllOf(HasSubstr("\n-22 "), HasSubstr("delete on non-supporting F/W.\n")));
  EXPECT_THAT(Run("", MakeRequest(0x80).put(24, 1, 0xE3).command() + "log\n"),
              AllOf(HasSubstr("\n-22 "), HasSubstr("<4>megaraid: rejected passthru.\n")));
}

TEST_F(Megaraid, ReportsWhatFails) {
  // In sense data that start with 70 the third byte is the sense key: B, aborted command, for the
  // read, and 4, hardware error, for the INQUIRY below.
  EXPECT_THAT(Run("", "poke 0 error\nscsi 0:0:0:0" + READ),
              HasSubstr("result 00000002 sense 70000B"));
  EXPECT_THAT(Run("", "poke 0 error\nscsi 0:0:0:0 120000002400 r36\n"),
              HasSubstr("result 08000002 sense 700004"));
  // An answer for an unknown command is logged, but the read must still succeed and nothing may
  // stay pending.
  EXPECT_THAT(
      Run("", "poke 0 bogus\nscsi 0:0:0:0" + READ + "log\ncat /proc/megaraid/hba0/stat\n"),
      AllOf(HasSubstr("result 00000000"), HasSubstr("<2>megaraid: invalid command Id 200, "),
            HasSubstr("pend_cmds = 0\n")));
  // What waits for the end of a deletion is still the driver's.
  const std::string one = " w 0 1 " + scratch_.write("one", std::string(512, 'o')) + " &\n";
  // Two writes start in the background, the first of them stalled, before drive 1 is deleted. Both
  // must end with ok in spite of the abort.
  EXPECT_THAT(Run("", "poke 0 stall\nblk 0:0:0:0" + one + "run 1\nblk 0:0:2:0" + one +
                          DeleteDrive(1).command() + "log\nwait\nunload\n"),
              AllOf(testing::ContainsRegex("ABORTING[^\n]*, driver owner"),
                    testing::EndsWith("ok\nok\nclean\n0\n")));
  EXPECT_EQ(scratch_.read("disk2"), std::string(512, 'o') + std::string(63 * 512, 0x12));
  // Error handling doesn't wait for a program whose command hangs.
  EXPECT_THAT(Run("",
                  "poke 0 stall\nblk 0:0:0:0 r 0 64 /dev/null &\n"
                  "cat /proc/megaraid/hba0/diskdrives-ch0\nwait\nunload\n"),
              AllOf(HasSubstr("Id: 3 State: Online"), testing::EndsWith("ok\nclean\n0\n")));
}
