// Every SCSI host adapter with its driver: whatever happens on the way, the disks hold what was
// written.

#include <gmock/gmock.h>

#include <random>
#include <vector>

#include "drivers/kload/tests/run_kload.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;

namespace {

// One kind of card with the module that drives it. The name becomes part of the test's name.
struct Setup {
  const char* name;
  const char* module;
  const char* model;  ///< with its keys
  int accesses;       ///< of ports or device memory, to read one sector; 0: any number
  // Left out of a row, this is the same as `model`. The rows for megaraid.ko give fewer commands
  // instead, because each command block takes several allocations.
  const char* small_model = model;  ///< for which the driver acquires fewer than 40 things
};
const Setup SETUPS[] = {
    {"A100u2w", "a100u2w.ko", "a100u2w", 3 + 1},
    {"MultimasterPci", "BusLogic.ko", "multimaster", 1 + 2},
    {"MultimasterIsa", "BusLogic.ko", "multimaster,bus=isa", 1 + 2},
    {"Flashpoint", "BusLogic.ko", "flashpoint", 0},
    {"FlashpointWithABadCable", "BusLogic.ko", "flashpoint,cable=bad", 0},
    {"MegaraidMemory", "megaraid.ko", "megaraid", 1 + 5, "megaraid,commands=3"},
    {"MegaraidPorts", "megaraid.ko", "megaraid,bar=ports", 2 + 4, "megaraid,bar=ports,commands=3"},
    {"Ncr53c406a", "NCR53c406a.ko", "ncr53c406a", 47 + 512 / 4 + 4},
};

constexpr size_t SECTOR = 512, SECTORS = 2048;
constexpr int DISKS[] = {0, 2, 5};

// Keeps in `images_` what each disk must hold. TransferCommands changes the images while it writes
// the commands, so its commands have to be run, and run in the order in which they were made, for
// disks and images to agree.
class Adapter : public testing::TestWithParam<Setup> {
 protected:
  Adapter() {
    for (const int id : DISKS) {
      images_[id] = RandomBytes(SECTORS);
      scratch_.write(DiskName(id), images_[id]);
    }
  }

  static std::string DiskName(int id) { return "disk" + std::to_string(id); }
  static std::string Address(int id) { return "0:0:" + std::to_string(id) + ":0"; }

  std::string RandomBytes(size_t sectors) {
    std::string bytes(sectors * SECTOR, 0);
    // The generator has a fixed seed, so every run of a test uses the same bytes and the same
    // transfer sizes.
    for (char& byte : bytes) byte = static_cast<char>(random_());
    return bytes;
  }

  /// The answers, and what kload has found.
  std::string Run(const std::string& options, const std::string& commands) const {
    std::string model = GetParam().model;
    for (const int id : DISKS) model += "," + DiskName(id) + "=" + scratch_.path(DiskName(id));
    return Kload(options + " -d " + model + " " + GetParam().module, commands);
  }

  /// Transfers of all sizes on all disks at once; `events` happen between them.
  std::string TransferCommands(const std::vector<std::string>& events) {
    std::string commands;
    size_t event = 0;
    // Transfers start in the first 1024 sectors and are at most 300 long, so the last one ends
    // before sector 1323 and stays within the disk. No two of them overlap on one disk, so the
    // order in which they finish doesn't matter.
    for (uint32_t sector = 0; sector < SECTORS / 2;) {
      const uint32_t count = 1 + random_() % 300;
      for (const int id : DISKS) {
        const std::string file = "new" + std::to_string(id) + "-" + std::to_string(sector);
        const std::string bytes = RandomBytes(count);
        images_[id].replace(sector * SECTOR, bytes.size(), bytes);
        commands += "blk " + Address(id) + " w " + std::to_string(sector) + " " +
                    std::to_string(count) + " " + scratch_.write(file, bytes) + " &\n";
      }
      if (event < events.size()) commands += events[event++] + "\n";
      sector += count;
    }
    // Each round takes one event, and 1024 sectors are sure to need only four rounds. Whether six
    // events find their place depends on the seed, and this notices when they don't.
    EXPECT_EQ(event, events.size());
    return commands;
  }

  /// Reads all disks at once.
  std::string ReadCommands() const {
    std::string commands;
    for (const int id : DISKS) {
      // Each disk is read whole into a file of its own, "read0" for disk 0, which the test
      // compares with the image afterwards.
      commands += "blk " + Address(id) + " r 0 " + std::to_string(SECTORS) + " " +
                  scratch_.path("read" + std::to_string(id)) + " &\n";
    }
    return commands + "wait\n";
  }

  const house::ScratchFolder scratch_;
  std::mt19937 random_{20};
  std::map<int, std::string> images_;
};

}  // namespace

TEST_P(Adapter, KeepsEverySector) {
  const std::vector<std::string> MISHAPS[] = {
      {"run 1", "poke 0 error", "run 2", "poke 0 reset", "run 3", "poke 0 stray"},
      {"run 1", "poke 0 stall"},
  };
  // The disks aren't made anew between the four runs: each starts with what the one before it
  // left, and the images follow.
  for (const auto& mishaps : MISHAPS) {
    for (const std::string& interrupts : EARLY_AND_LATE) {
      SCOPED_TRACE(interrupts + mishaps.back());
      const std::string commands = TransferCommands(mishaps) + "wait\n" + ReadCommands();
      const std::string answers = Run(interrupts, commands + "unload\n");
      EXPECT_THAT(answers, Not(HasSubstr("error")));
      EXPECT_THAT(answers, EndsWith("ok\nclean\n0\n"));
      for (const auto& [id, image] : images_) {
        // Compared inside EXPECT_TRUE, because EXPECT_EQ would print a megabyte of random bytes
        // when they differ.
        EXPECT_TRUE(scratch_.read("read" + std::to_string(id)) == image) << "read from disk " << id;
        EXPECT_TRUE(scratch_.read(DiskName(id)) == image) << "disk " << id;
      }
    }
  }
}

TEST_P(Adapter, EndsItsCommandsBeforeItIsUnloaded) {
  // There is no "wait" between the transfers and "unload", so the module is unloaded while they
  // are under way. "clean" followed by "ok" in the answers shows that the last "wait" still got
  // their results.
  const std::string commands = ReadCommands() + TransferCommands({}) + "unload\nwait\n";
  const std::string answers = Run("", commands);
  EXPECT_THAT(answers, HasSubstr("clean\nok\n"));
  EXPECT_THAT(answers, EndsWith("ok\n0\n"));
  for (const auto& [id, image] : images_)
    EXPECT_TRUE(scratch_.read(DiskName(id)) == image) << "disk " << id;
}

TEST_P(Adapter, UsesFewPorts) {
  if (GetParam().accesses == 0) GTEST_SKIP() << "its driver speaks the SCSI protocol by itself";
  // The command is a READ(10) of one block at address 10. The first "io" leaves the accesses made
  // while loading out of the second's answer, which comes right before the exit status.
  EXPECT_THAT(Run("", "io\nscsi 0:0:2:0 28000000000A00000100 r512\nio\n"),
              HasSubstr("\n" + std::to_string(GetParam().accesses) + "\n0\n"));
}

INSTANTIATE_TEST_SUITE_P(All, Adapter, testing::ValuesIn(SETUPS),
                         [](const auto& setup) { return setup.param.name; });

TEST(Adapters, LeaveNothingBehind) {
  const house::ScratchFolder scratch;
  const std::string disk = ",disk5=" + scratch.write("disk", std::string(9 * SECTOR, 0));
  for (const auto& setup : SETUPS) {
    // Some things may fail without harm. After ten loads in a row none was left that could.
    for (int i = 1, loads = 0; i <= 40 && loads < 10; ++i) {
      // The option -x makes the i-th thing that the driver acquires fail.
      const std::string answers =
          Kload("-x " + std::to_string(i) + " -d " + setup.small_model + disk + " " + setup.module,
                "blk 0:0:5:0 r 0 9 /dev/null\nunload\n");
      // Either the load fails and the exit status is 1, or it succeeds and the module unloads
      // cleanly. In the second case the disk may be missing, which gives -19, ENODEV.
      EXPECT_THAT(answers, MatchesRegex("load -[0-9]+\n1\n|load 0\n(ok|-19)\nclean\n0\n"))
          << setup.name << " " << i;
      // Anything but a load with a working disk starts the count again.
      loads = answers.starts_with("load 0\nok") ? loads + 1 : 0;
    }
  }
}

TEST(Adapters, TakeNoFolders) {
  // An unreadable disk ends kload itself with status 2 before any load; an unreadable module is a
  // failed load with status 1.
  EXPECT_EQ(Kload("-d megaraid,disk0=/ megaraid.ko", ""), "kload: / can't be read\n2\n");
  EXPECT_EQ(Kload("/", ""), "load -2\n1\n");
}
