// Every module beside a card that stops answering, at any moment: nothing waits for ever, nothing
// is left behind, and other cards go on.

#include <gmock/gmock.h>

#include "drivers/kload/tests/ethernet.h"

using testing::AnyOf;
using testing::MatchesRegex;

namespace {

/// The registers keep their last values, or all read as ones.
const std::string HOW[] = {"freeze", "vanish"};

// A count of zero or less gives an empty text.
std::string Repeat(int count, const std::string& text) {
  std::string all;
  for (; count > 0; --count) all += text;
  return all;
}

// A read and a write go on in the background while a READ(10) of one block is sent in the
// foreground. "wait" then collects the first two.
const std::string USE_DISKS =
    "blk 0:0:0:0 r 0 64 /dev/null &\nblk 0:0:2:0 w 0 64 /dev/zero &\nrun 1\n"
    "scsi 0:0:0:0 28000000000000000100 r512\nwait\n";
// Eighty frames of full size are handed over before any time passes, then the interface goes down
// and up and sends once more. Both addresses in them are OTHER, since nobody compares these frames
// here.
const std::string USE_NETWORK = "if eth0 up\n" + Repeat(80, Station{OTHER}.Sends(1514, 1)) +
                                "run 999\nif eth0 down\nif eth0 up\n" +
                                Station{OTHER}.Sends(60, 1) + "run 999\n";
const std::string USE_PORT = "tty 0 open\ntty 0 write " + std::string(999, 'x') +
                             "\nrun 9\ntty 0 set 9600 8N1\ntty 0 close\n";

struct Card {
  std::string name, module, model;
  // The test compares the address of this text with that of USE_DISKS to learn whether the card
  // gets disks, so it has to stay a reference and not become a copy.
  const std::string& use;
};
const Card CARDS[] = {
    {"A100u2w", "a100u2w.ko", "a100u2w", USE_DISKS},
    {"MultimasterPci", "BusLogic.ko", "multimaster", USE_DISKS},
    {"MultimasterIsa", "BusLogic.ko", "multimaster,bus=isa", USE_DISKS},
    {"Flashpoint", "BusLogic.ko", "flashpoint", USE_DISKS},
    {"MegaraidMemory", "megaraid.ko", "megaraid", USE_DISKS},
    {"MegaraidPorts", "megaraid.ko", "megaraid,bar=ports", USE_DISKS},
    {"Ncr53c406a", "NCR53c406a.ko", "ncr53c406a", USE_DISKS},
    {"Ethernet8390", "8390.ko", "8390", USE_NETWORK},
    {"Ethernet82596", "82596.ko", "82596", USE_NETWORK},
    {"Uart", "8250.ko", "uart", USE_PORT},
};

class DeadCard : public testing::TestWithParam<Card> {};

}  // namespace

TEST_P(DeadCard, EndsNothingButItself) {
  const Card& card = GetParam();
  const house::ScratchFolder scratch;
  // One file serves as both disks, as the test never looks at the data.
  const std::string disk = scratch.write("disk", std::string(999 * 512, 0)),
                    module = " " + card.module;
  std::string model = "-d " + card.model;
  if (&card.use == &USE_DISKS) model += ",disk0=" + disk + ",disk2=" + disk;
  for (const std::string& how : HOW) {
    // While the module is loaded.
    for (const int accesses : {0, 1, 60, 250, 3000, 100'000}) {
      // The number says after how many accesses the card dies. If that is during the load, the
      // load may fail with exit status 1; if the module does load, it must still unload cleanly.
      EXPECT_THAT(
          Kload(model + "," + how + "=" + std::to_string(accesses) + module, card.use + "unload\n"),
          AnyOf(MatchesRegex("load -[0-9]+\n1\n"), MatchesRegex("load 0\n(.*\n)*clean\n0\n")))
          << how << " " << accesses;
    }
    // While it is in use.
    for (int accesses = 0; accesses < 300; accesses += 1 + accesses) {
      // The loop gives 0, 1, 3, 7 and so on up to 255. The first three come with early interrupts,
      // the others with late ones: 3 / 4 is 0, 7 / 4 is 1 and 255 / 4 is 63.
      const std::string& interrupts = EARLY_AND_LATE[accesses / 4 % 2];
      const std::string event = "poke 0 " + how + " " + std::to_string(accesses) + "\n";
      // The same commands run before and after the event. What they answer is left open; only the
      // load at the start and the clean end are fixed.
      EXPECT_THAT(Kload(interrupts + model + module, card.use + event + card.use + "unload\n"),
                  MatchesRegex("load 0\n(.*\n)*clean\n0\n"))
          << interrupts << event;
    }
  }
}

INSTANTIATE_TEST_SUITE_P(All, DeadCard, testing::ValuesIn(CARDS),
                         [](const auto& card) { return card.param.name; });

// The ninth card shares its interrupt line with the first one.
TEST(DeadCards, LeaveTheirNeighboursAlone) {
  const struct {
    const char *module, *model, *others;
  } CASES[] = {{"a100u2w.ko", "a100u2w", "megaraid"},
               {"BusLogic.ko", "multimaster", "megaraid"},
               {"BusLogic.ko", "flashpoint", "megaraid"},
               {"megaraid.ko", "megaraid", "a100u2w"},
               {"megaraid.ko", "megaraid,bar=ports", "a100u2w"}};
  const house::ScratchFolder scratch;
  const std::string disk = ",disk0=" + scratch.write("disk", std::string(999 * 512, 0)) + " ";
  for (const auto& test : CASES) {
    // The same card is given first and ninth, with seven of another kind between them that this
    // module doesn't drive. So the module sees two cards, which become hosts 0 and 1.
    const std::string card = std::string("-d ") + test.model + disk;
    for (const std::string& how : HOW) {
      // After the load, "run" and "poke" answer 0 each and the read on the second card says ok.
      // Then "wait" brings the error of the read on the dead card, and the write on the second
      // card still works.
      EXPECT_THAT(
          Kload(card + Repeat(7, std::string("-d ") + test.others + " ") + card + test.module,
                "blk 0:0:0:0 r 0 999 /dev/null &\nrun 1\npoke 0 " + how +
                    " 0\nblk 1:0:0:0 r 0 999 /dev/null\nwait\nblk 1:0:0:0 w 0 999 "
                    "/dev/zero\nunload\n"),
          MatchesRegex("load 0\n0\n0\nok\nerror [0-9A-F]+\nok\nclean\n0\n"))
          << test.model << " " << how;
    }
  }
}
