/*
 * Runs the 8250 driver module through Kload, which takes load options and a script and returns the
 * text that the run printed. The scripts act from both ends: tty commands use the port as a
 * program would, while wire commands put hexadecimal characters on the line or show what was sent.
 * Between them run lets time pass, and poke disturbs the port or its modem lines. A test compares
 * the output in whole or in part, so the number and order of the result lines matter as much as
 * the data.
 */
#include <gmock/gmock.h>

#include "drivers/kload/tests/run_kload.h"

using testing::HasSubstr;
using testing::MatchesRegex;

namespace {

// The result is empty when times is zero or less, as the count is tested before the first append.
std::string Repeat(const std::string& text, int times) {
  std::string all;
  while (times-- > 0) all += text;
  return all;
}

}  // namespace

TEST(Uart, IsRecognizedAndEchoes) {
  const struct {
    const char* type;
    const char* registers;  ///< what its row of the driver's table makes of it
    // Messages expected between the driver's banner and the reply to the open; here only the
    // 16c950 adds one.
    const char* log;
  } TYPES[] = {
      {"8250", "ier 0D fcr 00 lcr 03 mcr 0B efr 00", ""},
      {"16450", "ier 0D fcr 00 lcr 03 mcr 0B efr 00", ""},
      {"16550", "ier 0D fcr 00 lcr 03 mcr 0B efr 00", ""},
      {"16550a", "ier 0D fcr 81 lcr 03 mcr 0B efr 00", ""},
      {"16650", "ier 0D fcr 00 lcr 03 mcr 0B efr 00", ""},
      {"16650v2", "ier 0D fcr 41 lcr 03 mcr 0B efr 00", ""},
      {"16654", "ier 0D fcr 61 lcr 03 mcr 0B efr 00", ""},
      {"16750", "ier 0D fcr A1 lcr 03 mcr 0B efr 00", ""},
      {"16850", "ier 0D fcr 81 lcr 03 mcr 0B efr 00", ""},
      {"16c950", "ier 0D fcr 81 lcr 03 mcr 0B efr 10",
       "<4>ttyS0: detected caps 00000700 should be 00000100\n"},
      {"ns16550a", "ier 0D fcr 81 lcr 03 mcr 0B efr 00", ""},
      {"xscale", "ier 5D fcr 81 lcr 03 mcr 0B efr 00", ""},
  };
  // These are 7500 characters. At ten bits each for 8N1 they last about 651 ms at 115200 baud, far
  // more than one FIFO load.
  const std::string text = Repeat("0123456789 over and out. ", 300);
  for (const auto& type : TYPES) {
    for (const std::string& interrupts : EARLY_AND_LATE) {
      SCOPED_TRACE(interrupts + type.type);
      EXPECT_EQ(
          Kload(interrupts + "-d uart,type=" + type.type + " 8250.ko nr_uarts=8",
                "log\ntty 0 open\ntty 0 set 115200 8N1\ndump 0\ntty 0 write " + text + "\nwire 0 " +
                    Hex(text) + "\nrun 1000\nwire 0\ntty 0 read\ntty 0 close\nunload\n"),
          "load 0\n<6>Serial: 8250/16550 driver $Revision: 1.90 $ 4 ports, IRQ sharing disabled\n" +
              std::string(type.log) + "0\n0\n115200 8N1\n" + type.registers +
              "\n0 to send, 0 received\n0\n0\n0\n" + Hex(text) + "\n" + text + "\n0\nclean\n0\n");
    }
  }
}

// The lcr value follows from the settings: 7E2 is 02 for seven bits, 04 for two stop bits, 08 for
// parity and 10 for even, together 1E. With local the modem status bit 08 leaves ier, so 0D
// becomes 05. Speed 0 keeps 9600 in the report. The last dump shows ier and mcr cleared by the
// close, and 656E64 that the word end was sent.
TEST(Uart, GoesBySettings) {
  EXPECT_THAT(Kload("-d uart 8250.ko",
                    "tty 0 open\ntty 0 set 1200 7E2\ndump 0\ntty 0 set 9600 8N1 local\ndump 0\n"
                    "tty 0 set 0 5O1\ndump 0\ntty 0 set 57600 8N1\ntty 0 write end\ntty 0 close\n"
                    "dump 0\nwire 0\n"),
              HasSubstr("1200 7E2\nier 0D fcr 01 lcr 1E mcr 0B efr 00\n0 to send, 0 received\n"
                        "0\n9600 8N1\nier 05 fcr 81 lcr 03 mcr 0B efr 00\n0 to send, 0 received\n"
                        "0\n9600 5O1\nier 0D fcr 81 lcr 08 mcr 0B efr 00\n0 to send, 0 received\n"
                        "0\n0\n0\n57600 8N1\nier 00 fcr 00 lcr 03 mcr 00 efr 00\n"
                        "0 to send, 0 received\n656E64\n0\n"));
}

// 600 characters of ten bits need about 54.5 seconds at 110 baud. No run stands between the write
// and the close, so the close itself has to wait until the last one is out.
TEST(Uart, SendsAllBeforeItCloses) {
  const std::string text = Repeat("Slow but sure. ", 40);
  for (const std::string type : {"16550a", "16750"}) {
    EXPECT_THAT(Kload("-d uart,type=" + type + " 8250.ko",
                      "tty 0 open\ntty 0 set 110 8N1\nwire 0 41\nrun 99\ntty 0 read\ntty 0 write " +
                          text + "\ntty 0 close\nwire 0\n"),
                HasSubstr("\n0\nA\n0\n0\n" + Hex(text) + "\n"));
  }
}

TEST(Uart, ReportsBadCharacters) {
  // Replayed under three settings. The bad A comes out marked as <3:41>, vanishes with ignpar, and
  // is a plain A without inpck. The mark of the break, <1:00>, is missing only with ignbrk.
  const std::string bad =
      "poke 0 error\nwire 0 414243\nrun 10\npoke 0 overrun\nwire 0 44\nrun 10\npoke 0 break\n"
      "run 10\ntty 0 read\n";
  EXPECT_THAT(Kload("-d uart 8250.ko", "tty 0 open\ntty 0 set 9600 8E1 inpck parmrk\n" + bad +
                                           "tty 0 set 9600 8E1 inpck parmrk ignpar\n" + bad +
                                           "tty 0 set 9600 8E1 ignbrk\n" + bad),
              MatchesRegex("(.*\n)*<3:41>BCD<4:00><1:00>\n(.*\n)*BCD<4:00><1:00>\n(.*\n)*"
                           "ABCD<4:00>\n0\n"));
}

// The exclamation mark, 21 in hexadecimal, is held too, but leaves once rtscts is switched off.
// After the carrier has changed, a write fails with -5.
TEST(Uart, MindsTheModem) {
  // What was written before the other side is full goes when it has room again.
  EXPECT_THAT(
      Kload("-d uart 8250.ko",
            "tty 0 open\npoke 0 cts\ntty 0 set 9600 8N1 rtscts\ntty 0 write later\nrun 99\n"
            "wire 0\npoke 0 cts\nrun 99\nwire 0\n"
            "poke 0 cts\nrun 1\ntty 0 write !\nrun 99\nwire 0\ntty 0 set 9600 8N1\nrun 99\n"
            "wire 0\npoke 0 carrier\nrun 1\ntty 0 write lost\n"),
      HasSubstr("0\n0\n0\n0\n0\n0\n0\n0\n6C61746572\n0\n0\n0\n0\n0\n0\n0\n21\n0\n0\n-5\n0\n"));
}

// Only the rise of the line counts there: a port that is forgotten once stays silent for ever.
TEST(Uart, SharesAnInterrupt) {
  const std::string text = Repeat("You take the high road. ", 200);
  // The port at 3e8 is tty 2 for the driver but wire 1 for the script, being the second device
  // given.
  const std::string busy = "tty 0 write " + text + "\ntty 2 write " + text + "\nwire 0 " +
                           Hex(text) + "\nwire 1 " + Hex(text) + "\nrun 6000\n";
  const std::string sent = Hex(text) + "\n";
  for (const std::string& interrupts : EARLY_AND_LATE) {
    // After tty 0 is closed, tty 2 must still send, as 6F6E6C79 shows: closing one port may not
    // silence the other.
    const std::string output = Kload(
        interrupts + "-d uart -d uart,port=3e8 8250.ko",
        "tty 0 open\ntty 2 open\ntty 2 set 19200 8N1\n" + busy +
            "poke 0 stray\nwire 0\nwire 1\ntty 0 read\ntty 2 read\ntty 0 close\ntty 2 write only\n"
            "run 9\nwire 1\ntty 2 close\nunload\n");
    EXPECT_EQ(output, "load 0\n0\n0\n0\n0\n0\n0\n0\n0\n0\n" + sent + sent + text + "\n" + text +
                          "\n0\n0\n0\n6F6E6C79\n0\nclean\n0\n");
  }
}

// The handler has to give up by itself, with one message. After the second poke the port must
// still receive OK, which is 4F4B.
TEST(Uart, GivesUpOnAnEndlessInterrupt) {
  EXPECT_THAT(Kload("-d uart 8250.ko",
                    "tty 0 open\nlog\npoke 0 stuck\nrun 9\nlog\npoke 0 stuck\n"
                    "wire 0 4F4B\nrun 9\ntty 0 read\n"),
              HasSubstr("\n0\n0\n<3>serial8250: too much work for irq4\n0\n0\n0\nOK\n0\n"));
}

// The first count is left open. After it, 16 characters cost 20 accesses and 1600 cost 1802, which
// fits 18 for each load of 16 and 2 more for each write.
TEST(Uart, NeedsFewAccesses) {
  EXPECT_THAT(Kload("-d uart 8250.ko", "tty 0 open\nio\ntty 0 write " + Repeat("x", 16) +
                                           "\nrun 99\nio\ntty 0 write " + Repeat("x", 1600) +
                                           "\nrun 9999\nio\n"),
              MatchesRegex("load 0\n0\n[0-9]+\n0\n0\n20\n0\n0\n1802\n0\n"));
}

TEST(Uart, ServesOtherBoards) {
  // The board module declares no share_irqs parameter, so its load has to fail.
  EXPECT_EQ(Kload("-d uart -d uart,port=e0000000 8250-test-board.ko share_irqs=1", ""),
            "load -2\n1\n");
  EXPECT_EQ(Kload("-d uart -d uart,port=e0000000 8250-test-board.ko",
                  "log\ntty 0 open\ntty 1 open\ntty 1 write polled\nwire 1 414243\nrun 99\nwire 1\n"
                  "tty 1 read\nunload\n"),
            "load 0\n<6>Serial: 8250/16550 driver $Revision: 1.90 $ 4 ports, IRQ sharing disabled\n"
            "<3>serial8250 serial8250: unable to register port at index 1 (IO100 MEM0 IRQ5): -22\n"
            "<6>board: line 0\n0\n0\n0\n0\n0\n706F6C6C6564\nABC\nclean\n0\n");
}

TEST(Uart, LeavesNothingBehind) {
  EXPECT_EQ(Kload("8250.ko", "tty 0 open\ntty 0 read\n"), "load 0\n-5\n-5\n0\n");
  // Ports that can't be claimed stay away, and the others work.
  for (int i = 1; i <= 20; ++i) {
    // Four outcomes are accepted: no load, a port that doesn't open, a first open that is refused
    // before one that works, or no visible effect. Wherever the module loads, its unload must end
    // in clean.
    const std::string output =
        Kload("-d uart -x " + std::to_string(i) + " 8250.ko",
              "tty 0 open\ntty 0 open\ntty 0 write x\nrun 9\nwire 0\nunload\n");
    EXPECT_THAT(output, MatchesRegex("load -12\n1\n|load 0\n(-5\n-5\n-5\n0\n0\n|-16\n0\n0\n0\n78\n|"
                                     "0\n0\n0\n0\n78\n)clean\n0\n"))
        << i;
  }
}
