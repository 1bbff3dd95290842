// Timers, rights, temporary directories and the command line.
#include <gmock/gmock.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/command-line-args.h"
#include "base/hxu_realtime.h"
#include "base/hxu_timer.h"
#include "base/private-temp-directory.h"
#include "support/scratch_folder.h"

using testing::ElementsAre;

namespace {

// Makes add_event and the constructors public, so tests can feed fixed durations instead of
// waiting for a clock.
class TEST_TIMER : public EVENT_DURATION_TIMER {
 public:
  using EVENT_DURATION_TIMER::add_event;
  using EVENT_DURATION_TIMER::EVENT_DURATION_TIMER;
};

}  // namespace

// Events of 5, 20 and 60 ms meet bounds of 10 and 50 ms, so one falls below, one between and one
// above. The average is 85 / 3 = 28.33 ms. The report is compared as a whole, so its digits and
// line order count too.
TEST(EventDurationTimer, CountsAndReports) {
  TEST_TIMER timer(3);
  timer.set_lower_bound_seconds(0.010);
  timer.set_upper_bound_seconds(0.050);
  for (const int64_t microseconds : {5000, 20000, 60000}) timer.add_event(microseconds);
  EXPECT_EQ(timer.min_duration().tv_usec, 5000);
  EXPECT_EQ(timer.to_string(),
            "Timer-3:\n"
            "Number of events: 3\n"
            "Events over bound: 1 (0.05000000sec)\n"
            "Events under bound: 1 (0.01000000sec)\n"
            "Min duration in seconds: 0.0050000000000000\n"
            "Max duration in seconds: 0.0600000000000000\n"
            "Average duration in seconds: 0.0283333333333333\n"
            "Duration of last event: 0.0600000000000000\n");
  // The fraction has to land in the microseconds: 1.25 becomes 1 s and 250000 us.
  timer.set_upper_bound_seconds(1.25);
  EXPECT_EQ(timer.upper_bound().tv_sec, 1);
  EXPECT_EQ(timer.upper_bound().tv_usec, 250000);
  timer.reset();
  EXPECT_EQ(timer.event_count(), 0);
}

// Runs in a child process because giving up the limit and the user can't be undone for the other
// tests. The child leaves through _exit, which skips the exit handlers and stream buffers
// inherited from the test program.
TEST(Realtime, WithoutRightsNothingChanges) {
  const pid_t child = fork();
  if (child == 0) {
    const rlimit none{0, 0};
    setrlimit(RLIMIT_RTPRIO, &none);
    // Root may choose realtime scheduling whatever the limit says, so the child must stop being
    // root first. Code 3 tells a failed change of user from a failed check.
    if (getuid() == 0 && setuid(65534) != 0) _exit(3);
    const bool can = hxu_can_use_sched_fifo() || hxu_can_use_sched_rr();
    const bool set = hxu_set_current_thread_scheduling(SCHED_FIFO, 10) == 0;
    // Exit code 0 needs three things: neither policy is reported as usable, the request failed,
    // and the process still runs under SCHED_OTHER.
    _exit(can || set || sched_getscheduler(0) != SCHED_OTHER);
  }
  int status;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

TEST(PrivateTempDirectory, GivesNewNamesAndGoesAway) {
  house::ScratchFolder base;
  std::string path;
  {
    // The inner scope ends the directory's life before its absence is checked, while the base
    // folder still exists.
    PRIVATE_TEMP_DIRECTORY directory;
    directory.set_base_directory(base.path());
    // Before a directory is created there is no place for a file, so the name is empty.
    EXPECT_EQ(directory.new_file_name("tmp", ".wav"), "");
    directory.create_directory("mine");
    ASSERT_TRUE(directory.is_valid());
    path = directory.path();
    const std::string stem = path + "/tmp-" + std::to_string(getpid()) + "-";
    EXPECT_EQ(directory.new_file_name("tmp", ".wav"), stem + "0.wav");
    // A link that leads nowhere is in the way too.
    std::filesystem::create_symlink("nowhere", stem + "1.wav");
    // std::filesystem::exists follows links and would call this name free. Number 1 is passed over
    // because the link itself counts as taken.
    EXPECT_EQ(directory.new_file_name("tmp", ".wav"), stem + "2.wav");
    std::filesystem::remove(stem + "1.wav");
  }
  EXPECT_FALSE(std::filesystem::exists(path));
}

// A directory that exists already is accepted with mode 0700, but not with 0755. A link is refused
// even though it leads to the private one, and after a refusal the path is empty and the object
// can try another name.
TEST(PrivateTempDirectory, RefusesWhatOthersCouldRead) {
  house::ScratchFolder base;
  std::filesystem::create_directory(base.path("open"));
  // chmod sets the exact mode, while the mode from create_directory depends on the umask.
  chmod(base.path("open").c_str(), 0755);
  std::filesystem::create_directory(base.path("private"));
  chmod(base.path("private").c_str(), 0700);
  std::filesystem::create_symlink("private", base.path("link"));

  PRIVATE_TEMP_DIRECTORY directory;
  directory.set_base_directory(base.path());
  for (const char* name : {"open", "link"}) {
    directory.create_directory(name);
    EXPECT_FALSE(directory.is_valid()) << name;
    EXPECT_EQ(directory.path(), "");
  }
  directory.create_directory("private");
  EXPECT_TRUE(directory.is_valid());
}

// An option takes the next word as its value, joined by a colon, unless that word is an option too
// or it already has a value. An empty word vanishes on its own, but after an option it makes an
// empty value, "-n:".
TEST(CommandLineArgs, JoinsOptionsWithTheirValues) {
  const std::pair<std::vector<std::string>, std::vector<std::string>> cases[] = {
      {{"-i", "in.wav", "-o", "out.wav"}, {"-i:in.wav", "-o:out.wav"}},
      {{"-c", "-i", "a.wav"}, {"-c", "-i:a.wav"}},
      {{"-f:16,2,44100", "set.vmc", "", "-z"}, {"-f:16,2,44100", "set.vmc", "-z"}},
      {{"-n", "", "x"}, {"-n:", "x"}},
  };
  for (const auto& [words, merged] : cases)
    EXPECT_EQ(COMMAND_LINE_ARGS::merge_option_values(words), merged);
}

// A character matches the letter right after the dash, so "-cfoo" has 'c' but not 'f'. A string
// must equal a whole word. The lone "-" has no letter and is kept as a word.
TEST(CommandLineArgs, FindsWordsAndOptions) {
  char program[] = "engine", option[] = "-cfoo";
  char* words[] = {program, option};
  COMMAND_LINE_ARGS arguments(2, words);
  arguments.append("-");
  EXPECT_THAT(arguments.words(), ElementsAre("engine", "-cfoo", "-"));
  EXPECT_TRUE(arguments.has('c'));
  EXPECT_FALSE(arguments.has('f'));
  EXPECT_TRUE(arguments.has("engine"));
  EXPECT_FALSE(arguments.has("-c"));
}
