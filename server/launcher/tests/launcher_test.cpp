/*
 * Runs the built program as a child process and judges it from outside: by its exit status, by
 * what it prints and by the files it leaves in /dev/shm. A Launcher starts its program when it is
 * made and kills it, if need be, when it goes out of scope. Most tests wait for Serves before they
 * send a signal or start a second server. Since /dev/shm is shared by the whole machine, another
 * server that runs meanwhile would change the results.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "support/wait_for.h"

using house::WaitFor;

namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

// Read before main runs, so HOUSE_BUILD must be in the environment: a std::string can't be made
// from null.
const std::string PROGRAM = std::string(getenv("HOUSE_BUILD")) + "/bin/tessaly";

/// A run of the program, with all that it prints.
class Launcher {
 public:
  // The prefix is a command that runs the program in its turn: {"nohup"} with TIMER gives nohup,
  // PROGRAM, -m, -S and so on. It is looked up in PATH.
  explicit Launcher(std::vector<std::string> arguments, std::vector<std::string> prefix = {})
      : log_("launcher-" + std::to_string(++count_) + ".log") {
    prefix.push_back(PROGRAM);
    arguments.insert(arguments.begin(), prefix.begin(), prefix.end());
    std::vector<char*> argv;
    // These pointers lead into the strings of `arguments`, which must not change from here until
    // the spawn.
    for (std::string& argument : arguments) {
      argv.push_back(argument.data());
    }
    argv.push_back(nullptr);
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_addopen(&files, 1, Log().c_str(), O_CREAT | O_TRUNC | O_WRONLY, 0666);
    // The actions run in the order they were added, so 1 is the log file by now and both streams
    // end up in it.
    posix_spawn_file_actions_adddup2(&files, 1, 2);
    // The test itself may run under nohup.
    sigset_t hang_up;
    sigemptyset(&hang_up);
    sigaddset(&hang_up, SIGHUP);
    posix_spawnattr_t defaults;
    posix_spawnattr_init(&defaults);
    posix_spawnattr_setflags(&defaults, POSIX_SPAWN_SETSIGDEF);
    // An ignored signal stays ignored in a new program, and the server would then leave SIGHUP out
    // of those it waits for.
    posix_spawnattr_setsigdefault(&defaults, &hang_up);
    EXPECT_EQ(posix_spawnp(&pid_, argv[0], &files, &defaults, argv.data(), environ), 0);
    posix_spawnattr_destroy(&defaults);
    posix_spawn_file_actions_destroy(&files);
  }
  // Wait sets pid_ to 0, so a run that was waited for gets no signal here. The check matters: kill
  // with 0 would reach the test's whole process group.
  ~Launcher() {
    if (pid_ > 0) {
      Stop(SIGKILL);
    }
    fs::remove(Log());
  }

  /// The exit status, or minus the signal that ended it.
  int Wait() {
    int status;
    waitpid(pid_, &status, 0);
    pid_ = 0;
    // For example 1 after a failed start, and -9 after SIGKILL.
    return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
  }
  int Stop(int signal) {
    Signal(signal);
    return Wait();
  }
  void Signal(int signal) const { kill(pid_, signal); }
  // WNOWAIT leaves the child to be collected, so Wait still gets its status afterwards. While the
  // child runs, WNOHANG returns 0 as well, and then si_pid tells the difference.
  bool HasEnded() const {
    siginfo_t info = {};
    return waitid(P_PID, pid_, &info, WEXITED | WNOHANG | WNOWAIT) == 0 && info.si_pid == pid_;
  }
  std::string Output() const {
    std::ostringstream text;
    text << std::ifstream(Log()).rdbuf();
    return text.str();
  }
  // A killed server leaves this file behind, so tests that kill one remove it before they wait for
  // the next.
  static bool Serves() { return fs::exists("/dev/shm/jack_fifo.loopback"); }

 private:
  // The test's process id and the count keep the logs of parallel test programs and of several
  // launchers apart.
  std::string Log() const { return fs::temp_directory_path() / (std::to_string(getpid()) + log_); }

  inline static int count_ = 0;
  const std::string log_;
  pid_t pid_ = 0;
};

// A period of 1024 frames at 48000 a second lasts about 21 ms.
const std::vector<std::string> TIMER = {"-m", "-S", "-d", "timer", "-p", "1024", "-r", "48000"};

std::vector<std::string> FilesLeft() {
  std::vector<std::string> names;
  for (const auto& entry : fs::directory_iterator("/dev/shm")) {
    const std::string name = entry.path().filename();
    if (name.starts_with("jack")) names.push_back(name);
  }
  return names;
}

// All three signals must end the server with status 0, and a second server must be refused without
// disturbing the first. Of the files only the registry may remain.
TEST(Launcher, RunsQuietlyUntilItIsStopped) {
  for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
    Launcher server(TIMER);
    ASSERT_TRUE(WaitFor(Launcher::Serves));
    Launcher second(TIMER);
    EXPECT_EQ(second.Wait(), 1);
    EXPECT_EQ(second.Output(), "tessaly: an audio server is running already\n");
    EXPECT_TRUE(Launcher::Serves());
    EXPECT_EQ(server.Stop(signal), 0);
    EXPECT_EQ(server.Output(), "");
    EXPECT_THAT(FilesLeft(), testing::ElementsAre("jack-shm-registry"));
  }
}

// nohup ignores SIGHUP for the program it runs. That a second server is still refused shows that
// the first one outlived the signal.
TEST(Launcher, OutlivesItsTerminalUnderNohup) {
  Launcher server(TIMER, {"nohup"});
  ASSERT_TRUE(WaitFor(Launcher::Serves));
  server.Signal(SIGHUP);
  EXPECT_EQ(Launcher(TIMER).Wait(), 1);  // it is running already
  EXPECT_TRUE(Launcher::Serves());
  EXPECT_EQ(server.Stop(SIGTERM), 0);
}

TEST(Launcher, NamesTheOwnerOfWhatIsInItsWay) {
  constexpr uid_t kDaemon = 1, kNobody = 65534;
  constexpr char kSocket[] = "/dev/shm/jack_0";
  // Closing a bound socket leaves its file in place with nobody listening.
  const int fd = socket(AF_UNIX, SOCK_STREAM, 0);
  constexpr sockaddr_un kAddress = {.sun_family = AF_UNIX, .sun_path = "/dev/shm/jack_0"};
  ASSERT_EQ(bind(fd, reinterpret_cast<const sockaddr*>(&kAddress), sizeof kAddress), 0);
  close(fd);
  // Only a file's owner and the folder's may remove it.
  if (chown(kSocket, kDaemon, 0) < 0 || chown("/dev/shm", kNobody, 0) < 0) {
    fs::remove(kSocket);
    GTEST_SKIP() << "only root can give files away";
  }
  // Without its capabilities even root is held to the rules of ownership, and can't remove the
  // file.
  Launcher server(TIMER, {"setpriv", "--inh-caps=-all", "--bounding-set=-all"});
  EXPECT_EQ(server.Wait(), 1);
  EXPECT_THAT(server.Output(), HasSubstr("/dev/shm/jack_0 is in the way: the user daemon"));
  // The tests that follow need the folder as it was.
  EXPECT_EQ(chown("/dev/shm", 0, 0), 0);
  fs::remove(kSocket);
}

TEST(Launcher, StartsAfterOneThatWasKilled) {
  Launcher first(TIMER);
  ASSERT_TRUE(WaitFor(Launcher::Serves));
  first.Stop(SIGKILL);
  // With this gone, Serves can turn true only through the second server.
  fs::remove("/dev/shm/jack_fifo.loopback");
  Launcher server(TIMER);
  ASSERT_TRUE(WaitFor(Launcher::Serves));
  EXPECT_EQ(server.Stop(SIGTERM), 0);
  EXPECT_EQ(server.Output(), "");
  EXPECT_THAT(FilesLeft(), testing::ElementsAre("jack-shm-registry"));
}

// Every user may write there.
TEST(Launcher, GoesByTheSocketAndNotByTheRegistry) {
  constexpr char kRegistry[] = "/dev/shm/jack-shm-registry";
  Launcher killed(TIMER);
  ASSERT_TRUE(WaitFor(Launcher::Serves));
  killed.Stop(SIGKILL);
  fs::remove("/dev/shm/jack_fifo.loopback");
  // Its process id is another program's by now.
  std::fstream(kRegistry).seekp(24).write("\1\0\0\0", 4);
  // The bytes make the number 1 on a little-endian machine, and process 1 is running. A server
  // that believed the registry would take it for another server and refuse to start.
  Launcher server(TIMER);
  ASSERT_TRUE(WaitFor([&] { return Launcher::Serves() || server.HasEnded(); }));
  EXPECT_EQ(server.Output(), "");

  const std::vector<std::string> files = FilesLeft();
  // Opening the file for writing empties it. The second server must still notice the first, and
  // must leave the files that the first one uses alone.
  std::ofstream(kRegistry).close();
  Launcher second(TIMER);
  EXPECT_EQ(second.Wait(), 1);
  EXPECT_EQ(second.Output(), "tessaly: an audio server is running already\n");
  EXPECT_EQ(FilesLeft(), files) << "new clients need them";
  EXPECT_EQ(server.Stop(SIGTERM), 0);
}

// Each case is run to its end and compared by status and by a part of its output. The periods 0
// and 8193 lie just outside the range of 1 to 8192.
TEST(Launcher, SaysWhyItCannotStart) {
  const struct {
    std::vector<std::string> arguments;
    int status;
    const char* output;
  } cases[] = {
      {{"-h"}, 0, "Usage: tessaly"},
      {{"-h"}, 0, "Drivers: alsa, portaudio, timer\n"},
      {{}, 1, "no driver was named; use -d with one of these: alsa, portaudio, timer"},
      {{"-S", "-d", "kazoo"},
       1,
       "tessaly: unknown driver 'kazoo'; there are: alsa, portaudio, timer"},
      {{"-p", "256", "-d", "timer", "-h"}, 0, "go behind the driver's name: -d DRIVER -p 256"},
      {{"-X", "-d", "timer"}, 1, "unknown option character X"},
      {{"-P", "1000", "-d", "timer"}, 1, "option -P needs a number from 1 to 99, not '1000'"},
      {{"-d", "timer", "-h"}, 0, "--period"},
      {{"-d", "timer", "-z"}, 1, "Options for driver 'timer'"},
      {{"-m", "-d", "timer", "-p", "0"}, 1, "A period must have 1 to 8192 frames, not 0"},
      {{"-m", "-d", "timer", "-p", "8193"}, 1, "A period must have 1 to 8192 frames, not 8193"},
      {{"-m", "-d", "timer", "-r", "0"}, 1, "sample rate"},
      {{"-m", "-d", "timer", "-r", "48"}, 1, "The sample rate must be at least 1000 Hz, not 48"},
      {{"-m", "-d", "timer", "-i", "257"}, 1, "0 to 256 channels"},
      {{"-m", "-d", "timer", "-o-5"}, 1, "A device has 0 to 256 channels"},
  };
  for (const auto& [arguments, status, output] : cases) {
    Launcher launcher(arguments);
    EXPECT_EQ(launcher.Wait(), status) << output;
    EXPECT_THAT(launcher.Output(), HasSubstr(output));
  }
  // A loop and not a fixed list, because the registry itself need not exist after runs that
  // failed.
  for (const std::string& name : FilesLeft()) {
    EXPECT_EQ(name, "jack-shm-registry");
  }
}

// The seed is fixed, so the same 60 command lines come up in each run and a failure can be
// repeated. Each has up to three pairs of option and value.
TEST(Launcher, SurvivesAnyDriverOptions) {
  const char* const letters[] = {"-p", "-r", "-i", "-o", "-l", "-d", "-?", "--period", "--rate="};
  const char* const values[] = {"",     "0",    "1",          "2",           "256",
                                "8192", "-1",   "4294967295", "99999999999", "48000",
                                "%n",   "null", "\xff",       "192000"};
  std::mt19937 random(1);
  for (int i = 0; i < 60; i++) {
    std::vector<std::string> arguments = {"-m", "-S", "-d", random() % 2 ? "timer" : "alsa"};
    for (unsigned k = random() % 4; k > 0; k--) {
      arguments.emplace_back(letters[random() % std::size(letters)]);
      arguments.emplace_back(values[random() % std::size(values)]);
    }
    SCOPED_TRACE(testing::PrintToString(arguments));
    Launcher launcher(arguments);
    ASSERT_TRUE(WaitFor([&] { return Launcher::Serves() || launcher.HasEnded(); }))
        << launcher.Output();
    // Asked before Stop, which collects the child. Status 1 is accepted only from a run that ended
    // by itself; one that was serving must answer SIGTERM with 0.
    const bool ended = launcher.HasEnded();
    const int status = launcher.Stop(SIGTERM);
    EXPECT_TRUE(status == 0 || (ended && status == 1)) << status << ": " << launcher.Output();
    // A sanitizer's status is 1, too.
    EXPECT_THAT(launcher.Output(), testing::Not(HasSubstr("Sanitizer")));
  }
}

TEST(Launcher, WorksForAUserWithoutRights) {
  // Not as another user, who may be unable to read the build folder.
  const Launcher server({"-R", "-S", "-d", "timer"}, {"setpriv", "--inh-caps=-sys_nice,-ipc_lock",
                                                      "--bounding-set=-sys_nice,-ipc_lock"});
  ASSERT_TRUE(WaitFor(Launcher::Serves));
  // Without -m the program may also try to lock memory, for which the right is missing too, yet a
  // single line of warning is expected.
  const std::string warning = server.Output();
  EXPECT_THAT(warning, HasSubstr("no right to real-time scheduling"));
  EXPECT_EQ(std::count(warning.begin(), warning.end(), '\n'), 1) << warning;
}

}  // namespace
