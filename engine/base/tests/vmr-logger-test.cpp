/*
 * Checks what the logger prints, what its history keeps and what logging costs in allocations. The
 * fixture detaches the logger around a test, so that masks and history lengths set through
 * VMR_LOGGER::instance() don't reach the next test. Printed text is compared as a whole, so a
 * capture has to start before the first message and be read after the last.
 */
#include "base/vmr-logger.h"

#include <gmock/gmock.h>

#include <thread>

#include "base/dbc.h"
#include "base/tests/allocations.h"

using testing::ElementsAre;
using testing::internal::CaptureStderr;
using testing::internal::CaptureStdout;
using testing::internal::GetCapturedStderr;
using testing::internal::GetCapturedStdout;

namespace {

/// Starts each test with a new default logger.
class Logger : public testing::Test {
 protected:
  void SetUp() override { VMR_LOGGER::detach_logger(); }
  void TearDown() override { VMR_LOGGER::detach_logger(); }

  static void Log(int level, const std::string& text) {
    VMR_LOGGER::instance().log_message(level, "vmr-engine.cpp", text);
  }
};

}  // namespace

TEST_F(Logger, PrintsOnlyEnabledLevels) {
  CaptureStderr();
  Log(VMR_LOGGER::INFO, "silent");
  VMR_LOGGER::instance().set_log_level(VMR_LOGGER::INFO, true);
  Log(VMR_LOGGER::INFO, "plain");
  Log(VMR_LOGGER::ERROR, "silent");
  // MODULE in the mask puts "(vmr-engine) " before the INFO line; the SUBSYSTEM and IAMODE lines
  // come without it.
  VMR_LOGGER::instance().set_level_mask(VMR_LOGGER::INFO | VMR_LOGGER::SUBSYSTEM |
                                        VMR_LOGGER::MODULE | VMR_LOGGER::IAMODE);
  Log(VMR_LOGGER::INFO, "prefixed");
  Log(VMR_LOGGER::SUBSYSTEM, "Engine");
  Log(VMR_LOGGER::IAMODE, "5");
  VMR_LOGGER::instance().disable_all_log_levels();
  Log(VMR_LOGGER::INFO, "silent");
  EXPECT_EQ(GetCapturedStderr(), "plain\n(vmr-engine) prefixed\n[* Engine *]\n5\n");
}

TEST_F(Logger, KeepsTheLatestMessages) {
  // No level is enabled here, yet the history fills: it also takes messages that aren't printed.
  // It holds five by default, so the first of the six drops out. The IAMODE answer isn't kept.
  for (int i = 1; i <= 6; i++) Log(VMR_LOGGER::INFO, std::to_string(i));
  Log(VMR_LOGGER::IAMODE, "answer");
  EXPECT_THAT(VMR_LOGGER::instance().log_history(),
              ElementsAre("[INFO] (vmr-engine) 2", "[INFO] (vmr-engine) 3", "[INFO] (vmr-engine) 4",
                          "[INFO] (vmr-engine) 5", "[INFO] (vmr-engine) 6"));
  VMR_LOGGER::instance().set_log_history_length(2);
  Log(3, "odd");
  EXPECT_THAT(VMR_LOGGER::instance().log_history(),
              ElementsAre("[INFO] (vmr-engine) 6", "[UNKNOWN] (vmr-engine) odd"));
  // Length 0 ends the recording but leaves the two entries that are already held.
  VMR_LOGGER::instance().set_log_history_length(0);
  Log(VMR_LOGGER::INFO, "lost");
  EXPECT_EQ(VMR_LOGGER::instance().log_history().size(), 2u);
}

TEST_F(Logger, RecordsForAControllingProgram) {
  // The first line of a record has the level and the length of the text: 12 is "All is well" with
  // its newline. At level 256 the part before the first space moves to that line and isn't
  // counted, so "s a b" gives "3 s" and then "a b".
  const struct {
    int level;
    const char *text, *record;
  } cases[] = {
      {2, "All is well\n", "2 12\r\nAll is well\n\r\n\r\n"},
      {256, "i 5", "256 1 i\r\n5\r\n\r\n"},
      {256, "s a b", "256 3 s\r\na b\r\n\r\n"},
      {256, "-", "256 0 -\r\n\r\n\r\n"},
      {256, "", "256 0 \r\n\r\n\r\n"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(VMR_LOGGER_WELLFORMED::format_record(c.level, c.text), c.record);
}

TEST_F(Logger, AnotherLoggerTakesOverTheLevelsWhileOthersLog) {
  VMR_LOGGER_INTERFACE& old = VMR_LOGGER::instance();
  old.set_level_mask(VMR_LOGGER::INFO);
  CaptureStdout();
  CaptureStderr();
  std::thread other([] {
    for (int i = 0; i < 1000; i++) Log(VMR_LOGGER::CONTINUOUS, "period");
  });
  // The new logger is given no mask, so "new" on stdout shows that it took over INFO. The
  // reference to the old one has to stay usable after this.
  VMR_LOGGER::attach_logger(std::make_unique<VMR_LOGGER_WELLFORMED>());
  Log(VMR_LOGGER::INFO, "new");
  old.log_message(VMR_LOGGER::INFO, "", "old");
  // All 1000 messages must be logged before the captures are read; CONTINUOUS is off, so none may
  // show up in either.
  other.join();
  EXPECT_EQ(GetCapturedStdout(), "2 3\r\nnew\r\n\r\n");
  EXPECT_EQ(GetCapturedStderr(), "old\n");
}

TEST_F(Logger, AllocatesNothingForALevelThatIsOff) {
  constexpr MODULE_LOG Log("vmr-chain", "(chain) ");
  const std::string name = "the name of a chain that is longer than most";
  const auto log = [&] { Log(VMR_LOGGER::OBJECTS, name, " has ", 12, " operators, gain ", 0.5); };
  // Five calls fill the default history first, so the counted sixth one meets a full history.
  for (int n = 0; n < 5; ++n) log();
  const long before = allocations;
  log();
  EXPECT_EQ(allocations, before);
  EXPECT_EQ(VMR_LOGGER::instance().log_history().back(),
            "[OBJECTS] (vmr-chain) (chain) " + name + " has 12 operators, gain 0.500");
}

TEST_F(Logger, PeriodsLeaveTheirMessagesToOtherThreads) {
  constexpr MODULE_LOG Log("audiofx_amplitude");
  VMR_LOGGER::instance().set_level_mask(VMR_LOGGER::INFO);
  const std::string long_text(500, 'x');
  CaptureStderr();
  {
    const PERIOD_SCOPE period;
    const long before = allocations;
    for (int n = 0; n < 1000; ++n) {
      Log(VMR_LOGGER::INFO, "Signal is clipping! ", 11, " consecutive clipped samples.");
      // A message of a level that is off doesn't break the run of equal ones, which comes out as
      // one line with "(1000 times)".
      Log(VMR_LOGGER::OBJECTS, "off");
    }
    // A held message has limited room: 223 of these 500 characters come out.
    Log(VMR_LOGGER::INFO, long_text);
    dbc_warn("DBC_REQUIRE", "to_channel > 0", "audiofx_mixing", 15);
    EXPECT_EQ(allocations, before);
  }
  // Leaving the period prints nothing by itself. The held messages come out with the next one
  // logged outside it, and before it.
  EXPECT_EQ(GetCapturedStderr(), "");

  CaptureStderr();
  Log(VMR_LOGGER::INFO, "stopped");
  EXPECT_EQ(GetCapturedStderr(),
            "Signal is clipping! 11 consecutive clipped samples. (1000 times)\n" +
                long_text.substr(0, 223) + "\n" +
                "Warning: DBC_REQUIRE failed - \"to_channel > 0\", audiofx_mixing, 15.\n"
                "stopped\n");
}
