/*
 * Drives the control by its text commands and compares the answers, in which a letter for the type
 * stands before the value: "e" for an error, "S" for a list, "- " for no value. A test is one
 * conversation, so its lines depend on the chainsetup, the selections and the engine state that
 * earlier lines left behind. The engine works in a thread of its own, which is why tests wait for
 * a status or a position before they judge. Disk trouble is played by FULL_DISK, which limits file
 * sizes for the whole process, and by an fsync defined here that counts its calls and can fail on
 * demand.
 */
#include "control/vmr-control.h"

#include <sys/resource.h>

#include <cerrno>
#include <csignal>
#include <random>

#include "base/hxu_utils.h"
#include "control/tests/interpreter-fixture.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

class ControlTest : public INTERPRETER_TEST {
 protected:
  struct CASE {
    std::string line, answer;
  };
  // The cases run from first to last on the same control, so moving or removing one can change the
  // answers after it. A mismatch names the command line, and the rest still run.
  void expect(const std::vector<CASE>& cases) {
    for (const auto& [line, answer] : cases) EXPECT_EQ(run(line), answer) << line;
  }
};

/// While it exists, no file can become longer.
class FULL_DISK {
 public:
  // Without SIG_IGN the first write past the limit would end the process by SIGXFSZ. With it the
  // write fails with EFBIG, which is the "File too large" that tests look for. Just the soft limit
  // is lowered: the hard one stays as it was, so that the destructor may raise the soft one again
  // without privileges.
  explicit FULL_DISK(rlim_t bytes) {
    std::signal(SIGXFSZ, SIG_IGN);
    getrlimit(RLIMIT_FSIZE, &before_);
    const rlimit full = {bytes, before_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
  }
  // Gives back the old limit, after which files can grow again within the same test. SIGXFSZ stays
  // ignored.
  ~FULL_DISK() { setrlimit(RLIMIT_FSIZE, &before_); }
  // A copy would lift the limit as soon as the first of the two is destroyed.
  FULL_DISK(const FULL_DISK&) = delete;
  FULL_DISK& operator=(const FULL_DISK&) = delete;

 private:
  rlimit before_;
};

bool loses_cache = false;  ///< as a disk that is pulled out, or smaller than it says
// Counts calls of the fsync below. A test sets it to 0 right before the step it measures, since
// setting up the recording may add to it.
int disk_waits = 0;

}  // namespace

// Takes the place of the C library's function for calls that are linked to it, so these tests
// don't wait for a real disk. Setting errno on success as well does no harm, because its value has
// a meaning only after a result of -1.
extern "C" int fsync(int) {
  ++disk_waits;
  errno = EIO;
  return loses_cache ? -1 : 0;
}

TEST_F(ControlTest, KnowsItsCommands) {
  const std::vector<std::string> names = VMR_CONTROL::registered_commands();
  // A new command has to change this number here and at the end of the test.
  EXPECT_EQ(names.size(), 188);
  EXPECT_EQ(names.front(), "?");
  EXPECT_TRUE(std::is_sorted(names.begin(), names.end()));
  // Programs may use ids, so none may move.
  const std::map<std::string, int> ids = {{"h", 1},
                                          {"t", 3},
                                          {"s", 4},
                                          {"cs-add", 10},
                                          {"st", 26},
                                          {"cs-option", 38},
                                          {"c-add", 39},
                                          {"cs", 52},
                                          {"fs", 54},
                                          {"ai-add", 55},
                                          {"ao-add", 74},
                                          {"cop-add", 94},
                                          {"es", 101},
                                          {"ctrl-add", 110},
                                          {"int-cmd-list", 124},
                                          {"dump-target", 138},
                                          {"dump-cop-value", 152},
                                          {"nonsense", 0}};
  // An unknown name gives 0, so 0 can't be the id of a command.
  for (const auto& [name, id] : ids) EXPECT_EQ(VMR_CONTROL::command_id(name), id) << name;
  // Counted again after the lookups: asking for "nonsense" must not add it to the commands, as
  // operator[] of a map would.
  EXPECT_EQ(VMR_CONTROL::registered_commands().size(), 188);
}

TEST_F(ControlTest, SaysWhatIsMissing) {
  const std::string missing = "e Can't perform requested action; ";
  // The rows build on each other. Up to "cs-add a" there is no chainsetup to work on. "c-add x,y"
  // leaves two chains selected, so adding an operator is refused until "c-select x". Later,
  // parameter 2 is selected for -eac, and since -ea has no second one, "copp-set 1" is refused. A
  // refused command keeps what was selected: after "cop-select 9" the answer is still 2.
  expect({{"", "- "},
          {" \t ", "- "},
          {"nonsense", "e Unknown command!"},
          {"Start", "e Unknown command!"},
          {"cs-add", missing + "argument omitted."},
          {"start", missing + "no chainsetup connected."},
          {"cs-save", missing + "no chainsetup selected."},
          {"ai-list", missing + "no chainsetup selected."},
          {"c-select-all", missing + "no chainsetup selected."},
          {"c-add a", missing + "no chainsetup selected."},
          {"-ea:100", missing + "no chainsetup selected."},
          {"-b:256", missing + "no chainsetup selected."},
          {"ai-describe", missing + "no audio input selected."},
          {"cs-add a", "- "},
          {"cs-connect",
           "e Unable to connect: No inputs in the current chainsetup. (1.1-NO-INPUTS) Can't "
           "connect; chainsetup not valid!"},
          {"start",
           "e Unable to connect: No inputs in the current chainsetup. (1.1-NO-INPUTS) Selected "
           "chainsetup cannot be connected. Can't perform requested action. "},
          {"ao-remove", missing + "no audio output selected."},
          {"cop-list", missing + "no chain selected."},
          {"cs-set-length -5", missing + "the length is negative."},
          {"cs-set-length-samples -5", missing + "the length is negative."},
          {"c-rename x", "e When renaming chains, only one chain canbe selected."},
          {"-ea:100", "e When adding chain operators, only one chain can be selected."},
          {"-kos:1,0,100,1,0", "e When adding controllers, only one chain can be selected."},
          {"c-add x,y", "- "},
          {"cop-add -ea:100", missing + "only one chain can be selected."},
          {"c-select x", "- "},
          {"c-rename y", missing + "chain name \"y\" is taken."},
          {"c-rename all", missing + "chain name \"all\" is taken."},
          {"c-add z,all", missing + "chain name \"all\" is taken."},
          {"c-list", "S x,y"},
          {"c-rename x", "- "},
          {"cop-remove", missing + "no chain operator selected."},
          {"ctrlp-list", missing + "no controller selected."},
          {"cop-add -nonsense", "e Interpreting option \"-nonsense\" failed."},
          {"cop-add ea:50", "e Interpreting option \"ea:50\" failed: it doesn't begin with \"-\"."},
          {"cop-add -pn:hal:200", "e Unknown preset \"hal:200\"."},
          {"cs-set-param -y:3", "e Interpreting option \"-y:3\" failed."},
          {"cop-list", "S "},
          {"cop-set 1,2", "e Not enough parameters!"},
          {"cop-set 0,1,5", "e Chain operator indexing starts from 1."},
          {"cop-set 7,1,5", missing + "no such chain operator parameter."},
          {"cop-add -eac:50,2", "- "},
          {"copp-select 2", "- "},
          {"cop-add -ea:50", "- "},
          {"cop-set 2,2,1", missing + "no such chain operator parameter."},
          {"copp-set 1", missing + "no such chain operator parameter."},
          {"copp-select 9", missing + "no such chain operator parameter."},
          {"cop-select 9", missing + "no such chain operator."},
          {"cop-selected", "i 2"},
          {"ctrl-add -kos:1,0,100,1,0", "- "},
          {"ctrlp-select 9", missing + "no such controller parameter."}});
  // The ways in by number and by id must give the same error as a typed line. Id 0 is what
  // command_id returns for an unknown name.
  control.command_with_number("nonsense", 1);
  EXPECT_EQ(control.last_error(), "Unknown command!");
  control.action(0);
  EXPECT_EQ(control.last_error(), "Unknown command!");
}

TEST_F(ControlTest, TakesArguments) {
  expect({{"cs-add \"two   words\"", "- "},
          {"cs-selected", "s two   words"},
          {"c-add  a\\ b,c   d", "- "},
          {"c-list", "S a b,c d"},
          {"c-select c d", "- "},
          {"c-select-add a b", "- "},
          {"c-selected", "S a b,c d"},
          {"c-iselect 2", "- "},
          {"-ea:50", "- "},
          {"  -eac:200,2", "- "},
          {"cop-list", "S Amplify,Channel amplify"},
          {"cop-set 1,1,12.5", "- "},
          {"copp-get", "f 12.500"},
          {"int-set-float-to-string-precision 1", "- "},
          {"copp-get", "f 12.5"},
          {"cop-describe", "s -ea:12.50"},
          {"-kos:1,0,100,2,0", "- "},
          {"ctrl-get-target", "i 1"},
          {"-b:256", "- "},
          {"-y:3", "e Invalid argument, unable to parse: '-y:3'"},
          {"cs-option -i:\"your song.wav\" -y:1", "- "},
          {"ai-list", "S your song.wav"},
          {"ai-add \"my song.wav\"", "- "},
          {"ai-selected", "s my song.wav"},
          {"ai-describe", "s  \"-i:my song.wav,\""},
          {"ai-get-format", "s s16_le,2,44100"},
          {"ao-add loop,1", "- "},
          {"ao-describe", "s  -o:loop,1"},
          {"debug 0", "s Debug level set to 0."},
          {"int-version-string", "s 2.4.4"},
          {"int-version-lib-current", "i 16"}});
  control.command_with_number("setpos", 1);
  EXPECT_EQ(control.last_value_type(), "e") << "there is no such file";
  // The answer 2.5 also shows that the failed setpos before has not moved the position to 1.
  control.command_with_number("fw", 2.5);
  EXPECT_EQ(run("getpos"), "f 2.5");
  // Arguments given as a list are joined by one space: "two  " with its two spaces, one more and
  // "words" make the name with three spaces that was added at the start of the test.
  control.action(VMR_CONTROL::command_id("cs-select"), {"two  ", "words"});
  EXPECT_EQ(run("cs-selected"), "s two   words");
}

TEST_F(ControlTest, ChangesAConnectedChainsetupAndGoesOn) {
  set_up({"cs-add live", "c-add a", "ai-add null", "ao-add null", "t"});
  wait_for_status("running");
  EXPECT_EQ(run("cs-connected"), "s live");
  // Empties the log, so that the text found next can only come from the commands that follow.
  log.take();
  // The first change may find the engine running and the second one follows at once, while the
  // restart after the first may still be on its way.
  set_up({"ai-forward 1", "ai-forward 1"});
  EXPECT_THAT(log.take(), HasSubstr("Temporarily disconnecting..."));
  wait_for_status("running");
  EXPECT_EQ(run("ao-selected"), "s null");

  // At once after a start or stop, as a script does it.
  set_up({"s", "cs-toggle-loop"});
  // The stop has to count before the change is made, or the chainsetup would be started again
  // after it.
  EXPECT_EQ(run("engine-status"), "s not started");
  set_up({"t", "cs-toggle-loop"});
  wait_for_status("running");
  // Here the stop follows a start that the engine may not have carried out yet. It must not get
  // lost.
  set_up({"t", "s"});
  wait_for_status("stopped");
  set_up({"t"});
  wait_for_status("running");
  set_up({"s", "t", "cop-add -ea:100"});  // the last one waits for the others
  wait_for_status("running");

  set_up({"t"});
  // Chain "b" has neither input nor output, so the chainsetup is no longer valid and can't be
  // connected again after the change. The error tells the cause first and the consequence last,
  // and the engine is gone.
  const std::string error = run("c-add b");
  EXPECT_THAT(error, StartsWith("e Unable to connect: Chain \"b\" is not valid."));
  EXPECT_THAT(error, EndsWith(" Can't reconnect chainsetup."));
  EXPECT_EQ(run("engine-status"), "s not started");
  // The new chain is the selected one, so c-remove takes away just what made the chainsetup
  // invalid.
  set_up({"c-remove", "cs-connect"});

  // It is selected again where a command needs one.
  EXPECT_EQ(run("cs-select nonsense"), "e Chainsetup \"nonsense\" doesn't exist!");
  set_up({"cs-toggle-loop"});
  EXPECT_EQ(run("cs-selected"), "s live");
}

TEST_F(ControlTest, EveryChainsetupStaysInReach) {
  const std::string taken = "e Can't perform requested action; chainsetup name ";
  // Commands find a chainsetup by its name, so a second "x" or an empty name would put one out of
  // reach. The refused renames leave the list at x,y, and "-n:z" then renames y. At the end the
  // connected one is removed, and disconnecting or halting with nothing left to act on is no
  // error.
  expect({{"cs-add x", "- "},
          {"cs-add y", "- "},
          {"-n:x", taken + "\"x\" is taken."},
          {"-n:", taken + "\"\" is empty."},
          {"cs-set-param -n:x", taken + "\"x\" is taken."},
          {"cs-list", "S x,y"},
          {"-n:z", "- "},
          {"cs-selected", "s z"},
          // A connected one goes without a word about a connection.
          {"-i:null", "- "},
          {"-o:null", "- "},
          {"cs-connect", "- "},
          {"cs-remove", "- "},
          {"cs-list", "S x"},
          {"cs-disconnect", "- "},
          {"engine-halt", "- "}});
}

TEST_F(ControlTest, AnswersFollowTheCommandsBefore) {
  set_up({"cs-add live", "c-add a", "ai-add null", "ao-add null", "-ea:1", "copp-select 1", "t"});
  wait_for_status("running");
  // There is no wait between the commands although the engine is running: what one has set must be
  // seen by the next, be it a saved file or an answer.
  for (int n = 2; n < 50; ++n) {
    const std::string value = std::to_string(n);
    set_up({"cop-set 1,1," + value, "cs-save-as song.vmc"});
    // The saved option has two decimals, so n = 2 is looked for as " -ea:2.00 ". The spaces around
    // it keep 2 from matching within 12.
    EXPECT_THAT(directory.read("song.vmc"), HasSubstr(" -ea:" + value + ".00 "));
    // Goes back to 1, so that a later round can't pass on a value left over from the round before.
    set_up({"copp-set 1"});
    EXPECT_EQ(run("copp-get"), "f 1.000");
    set_up({"c-mute"});
    // c-mute switches over. The first round, n = 2, mutes the chain and n = 3 unmutes it, hence
    // muted for even n.
    EXPECT_EQ(run("c-status").find("[muted]") != std::string::npos, n % 2 == 0);
  }
}

TEST_F(ControlTest, ParametersMayBecomeMoreWhileTheEngineRuns) {
  set_up({"cs-add live", "c-add a", "ai-add null", "ao-add null", "-ea:1", "-klg:1,0,100,2,0,1,9,0",
          "-ea:1", "-kog:1,0,100,1,1,2,0,1,0.5,0.5", "-ezx:1,0", "t"});
  wait_for_status("running");
  for (int n = 1; n < 60; ++n) {
    // Runs through 51, 101 and so on to 301, then falls back to 1, so the running engine meets
    // both growth and a sudden drop.
    const std::string count = std::to_string(n % 7 * 50 + 1);
    set_up({"ctrl-select 1", "ctrlp-select 4", "ctrlp-set " + count, "ctrl-select 2",
            "ctrlp-select 6", "ctrlp-set " + count, "ctrlp-select 9", "ctrlp-set 0.1",
            "cop-set 3,1," + std::to_string(n % 7 + 1)});
  }
  EXPECT_EQ(run("ctrl-select 1"), "- ");
  EXPECT_EQ(run("ctrlp-select 4"), "- ");
  // The last round is n = 59, and 59 % 7 * 50 + 1 = 3 * 50 + 1 = 151.
  EXPECT_EQ(run("ctrlp-get"), "f 151.000");
  wait_for_status("running");
}

/// One that begins anew with the first sample after it was opened.
TEST_F(ControlTest, ChangesLeaveARecordingWhole) {
  set_up(
      {"cs-add live", "cs-set-param -x", "c-add a", "ai-add rtnull", "ao-add take.raw", "start"});
  while (control.position_in_samples() < 4000) std::this_thread::yield();
  const std::vector<std::string> changes = {"cs-set-length 60", "ai-add null", "cs-connect",
                                            "cs-edit"};
  // Used twice, while the engine runs and after the stop: a recording that stands still would be
  // erased by connecting again just the same.
  const auto expect_refusals = [&] {
    for (const std::string& change : changes)
      EXPECT_THAT(run(change), HasSubstr("it would erase the recording in \"take.raw\"")) << change;
  };
  expect_refusals();
  // A refused change must not have stopped the recording on its way to the refusal.
  EXPECT_EQ(run("engine-status"), "s running");
  set_up({"stop"});
  wait_for_status("stopped");
  expect_refusals();
  // Whoever disconnects first has ended the recording on purpose, so now the length may be
  // changed.
  set_up({"cs-disconnect", "cs-set-length 60"});
  // A sample position covers two channels of 16 bits, which is 4 bytes, so at least 16000 bytes
  // must be left.
  EXPECT_GE(directory.read("take.raw").size(), 4 * 4000);
}

TEST_F(ControlTest, ATakeStaysUntilTheNextOneHasASample) {
  wav("in.wav", 44100, 22050);
  // The outputs cover several ways of writing a file, since one that truncates when it is opened
  // would lose the old take before there is a new one.
  for (const std::string output : {"take.wav", "take.raw", "take.cdr", "sndfile,take.w64",
                                   "sndfile,take.aiff", "audiofile,take.au", "take.flac"}) {
    SCOPED_TRACE(output);
    // Without a comma find gives npos, and npos + 1 wraps to 0, so the whole text is the name. For
    // "sndfile,take.w64" it is "take.w64".
    const std::string name = output.substr(output.find(',') + 1);
    set_up({"cs-add job", "cs-set-param -x", "c-add a", "ai-add in.wav", "ao-add " + output,
            "cs-connect"});
    const bool is_encoded = name == "take.flac";
    // After connecting, the plain formats already have a file, while the encoded one has none
    // until there is sound.
    EXPECT_EQ(std::filesystem::exists(directory.path(name)), !is_encoded);
    set_up({"run", "cs-disconnect"});
    const std::string take = directory.read(name);
    EXPECT_GT(take.size(), 1000);
    // Most of these connect it again.
    set_up({"cs-disconnect", "engine-halt", "setpos 0", "ao-iselect 1"});
    // The output counts as empty and ready for a new take, although the file still holds the old
    // one, as the comparison below shows.
    EXPECT_EQ(run("ao-get-length-samples"), "li 0");
    set_up({"cs-disconnect", "cs-toggle-loop", "engine-launch", "cs-toggle-loop"});
    // Compared with == inside EXPECT_TRUE, so that a failure doesn't print two whole sound files.
    EXPECT_TRUE(directory.read(name) == take);
    // The new take has 0.1 seconds where the old one had 0.5. A smaller file proves that it was
    // replaced and that no tail of the old take is left behind.
    set_up({"cs-set-length 0.1", "run", "cs-disconnect"});
    EXPECT_LT(directory.read(name).size(), take.size());
    set_up({"cs-remove"});
  }
}

TEST_F(ControlTest, ARecordingGoesOnAfterAFullDisk) {
  std::string sound(400'000, ' ');
  // The values go from 1 to 251 and never are 0, so a zero byte in the take can only be a gap. A
  // period of 251 also shows a shift by a round block size.
  for (size_t n = 0; n < sound.size(); ++n) sound[n] = static_cast<char>(1 + n % 251);
  directory.write("in.raw", sound);
  for (const std::string take : {"take.raw", "take.wav"}) {
    SCOPED_TRACE(take);
    const std::string error = "e Unable to write all of \"" + take + "\": File too large.";
    set_up({"cs-add job", "c-add a", "ai-add in.raw", "ao-add " + take});
    {
      // Room for a quarter of the sound. The limit is lifted at the end of this block, before the
      // run that completes the take.
      const FULL_DISK full(100'000);
      EXPECT_EQ(run("run"), error);
      EXPECT_EQ(run("run"), error) << "the next one has the same words";
    }
    set_up({"run", "cs-disconnect"});
    // The rest could be written, but what was lost in between is not made up for, so the
    // chainsetup must go on saying so.
    EXPECT_NE(control.selected_chainsetup_object()->error(), "") << "the take has a gap";
    const std::string file = directory.read(take);
    ASSERT_GE(file.size(), sound.size());
    // Counts from the end, which skips the header of the .wav and changes nothing for the .raw.
    const std::string written = file.substr(file.size() - sound.size());
    // A byte is the original one or a zero within the gap. The lower bound leaves room for a
    // header: with 44 bytes of it the limit of 100,000 is met at byte 99,956 of the sound. What
    // follows the gap must lie at its old place.
    for (size_t n = 0; n < sound.size(); ++n)
      ASSERT_TRUE(written[n] == sound[n] || (written[n] == 0 && n > 99'900 && n < 300'000)) << n;
    set_up({"cs-remove"});
  }
}

TEST_F(ControlTest, TellsOnceWhatNoCommandHasMet) {
  directory.write("in.raw", std::string(400'000, 'x'));
  set_up({"cs-add job", "c-add a", "ai-add in.raw", "ao-add take.raw"});
  {
    const FULL_DISK full(100'000);
    // start returns before the engine has met the limit, so the failure is no command's own answer
    // and has to be kept for a later one.
    set_up({"start"});
    wait_for_status("error");
  }
  // The kept message must outlive a new run, a changed length, and even the removal of the
  // chainsetup it came from.
  set_up({"run", "cs-set-length 1", "setpos 0", "run", "cs-remove"});
  EXPECT_EQ(run("cs-disconnect"), "e Unable to write all of \"take.raw\": File too large.");
  // Told once, it must not come up again.
  set_up({"cs-disconnect"});
}

TEST_F(ControlTest, WhyItCouldNotConnectIsToldOnce) {
  directory.write("in.raw", std::string(4000, 'x'));
  set_up({"cs-add job", "c-add a", "ai-add in.raw", "ao-add take.wav"});
  {
    // With a limit of 0 the file can be created but takes no byte, so writing the header fails
    // while connecting.
    const FULL_DISK full(0);
    EXPECT_THAT(run("cs-connect"), HasSubstr("File too large"));
  }
  // With room again, neither command may repeat the failure that cs-connect has already answered
  // with.
  set_up({"run", "cs-disconnect"});
}

TEST_F(ControlTest, WhatIsToldAsDoneIsOnTheDisk) {
  directory.write("in.raw", std::string(4000, 'x'));
  for (const std::string take : {"take.wav", "take.aiff", "take.flac"}) {
    set_up({"cs-add job", "c-add a", "ai-add in.raw", "ao-add " + take, "run"});
    // Set after the run, which has written without an error. It is the wait for the disk that
    // fails, and cs-disconnect must not report success then.
    loses_cache = true;
    EXPECT_EQ(run("cs-disconnect"),
              "e Unable to write all of \"" + take + "\": Input/output error.");
    // The failure was the answer of the first cs-disconnect, so the second one has nothing to
    // tell.
    set_up({"cs-disconnect", "cs-remove"});
    loses_cache = false;
  }
}

/// On a slow stick that takes seconds, in which a live effect beside the recording would be silent.
TEST_F(ControlTest, OnlyWhereMusicEndsItWaitsForTheDisk) {
  directory.write("in.raw", std::string(4000, 'x'));
  // Stays for the whole test. The third case selects it and connects it in place of the job.
  set_up({"cs-add next", "c-add a", "ai-add null", "ao-add null"});
  // Each case pairs changes that close or leave the recording without waiting with the command
  // that ends the music and so has to wait for what was put off.
  const struct {
    std::vector<std::string> changes;
    std::string end;
  } cases[] = {{{"cs-set-length 1", "cs-connect"}, "cs-disconnect"},
               {{"ao-add null", "ao-select take.wav", "ao-remove"}, "cs-disconnect"},
               {{"cs-set-length 1", "cs-select next"}, "cs-connect"},
               {{"cs-set-length 1"}, "cs-remove"}};
  for (const auto& [changes, end] : cases) {
    set_up({"cs-add job", "c-add a", "ai-add in.raw", "ao-add take.wav", "run"});
    disk_waits = 0;
    set_up(changes);
    EXPECT_EQ(disk_waits, 0) << end;
    // The output has a relative name. Moving to another directory shows that the wait put off
    // still reaches the right file.
    std::filesystem::current_path("/");
    loses_cache = true;
    const std::string answer = run(end);
    loses_cache = false;
    // One file was recorded, so one wait is due, however many changes came before the end.
    EXPECT_EQ(disk_waits, 1) << end;
    const std::string error = "e Unable to write all of \"take.wav\": Input/output error.";
    // Only cs-disconnect gives the error as its own answer. After cs-connect or cs-remove it is
    // kept until the next cs-disconnect asks.
    EXPECT_EQ(end == "cs-disconnect" ? answer : run("cs-disconnect"), error) << end;
    std::filesystem::current_path(directory.path());
    // Where the end was cs-remove the job is gone already. In the other cases it is selected
    // first, as one of them has left "next" selected.
    if (end != "cs-remove") set_up({"cs-select job", "cs-remove"});
  }

  // Without an output the music can't go on.
  set_up({"cs-add job", "c-add a", "ai-add in.raw", "ao-add take.wav", "run"});
  disk_waits = 0;
  // The one output goes, and with it the connection, so this command is an end of the music like
  // those above.
  run("ao-remove");
  EXPECT_EQ(disk_waits, 1);
}

TEST_F(ControlTest, ATakeThatWasMovedToMakeRoomIsNotWrittenAnyFurther) {
  directory.write("in.raw", std::string(400'000, 'x'));
  set_up({"cs-add job", "c-add a", "ai-add in.raw", "ao-add take.raw"});
  {
    const FULL_DISK full(100'000);
    EXPECT_THAT(run("run"), HasSubstr("File too large"));
  }
  // Stands for a user who moves the unfinished take to another place. An open file keeps its data
  // under the new name, so going on would write into safe.raw.
  std::filesystem::rename("take.raw", "safe.raw");
  EXPECT_THAT(run("run"), StartsWith("e The recording in \"take.raw\" can't go on"));
  // After a disconnect the run opens a new take.raw and begins at the start.
  set_up({"cs-disconnect", "run", "cs-disconnect"});
  // The moved take has exactly the bytes that fitted below the limit, and the new one has the
  // whole input.
  EXPECT_EQ(directory.read("safe.raw").size(), 100'000);
  EXPECT_EQ(directory.read("take.raw").size(), 400'000);
}

/// A new encoder would replace what there is.
TEST_F(ControlTest, AnEncodedTakeStaysAsTheFullDiskHasLeftIt) {
  std::signal(SIGPIPE, SIG_IGN);  // as the engine's programs do
  std::string noise(400'000, ' ');
  // Noise can hardly be compressed, so the encoded file is sure to meet the limit, which 400,000
  // equal bytes would not do. The generator has its default seed, which gives the same noise in
  // every run.
  std::ranges::generate(noise, std::minstd_rand());
  directory.write("in.raw", noise);
  set_up({"cs-add job", "c-add a", "ai-add in.raw", "ao-add take.flac"});
  {
    const FULL_DISK full(100'000);
    EXPECT_THAT(run("run"), StartsWith("e Unable to write all of \"take.flac\": "));
  }
  const std::string take = directory.read("take.flac");
  // Three ways to start the engine, and none may get past the refusal, since each would launch a
  // new encoder.
  for (const std::string command : {"start", "run", "engine-launch"})
    EXPECT_THAT(run(command), StartsWith("e The recording in \"take.flac\" can't go on"));
  set_up({"cs-disconnect"});
  EXPECT_TRUE(directory.read("take.flac") == take);
}

TEST_F(ControlTest, AnEncodedSongIsCompleteAtItsEndAndReplacedFromItsBeginning) {
  wav("in.wav", 44100, 441000);  // more than an encoder takes at once
  set_up({"cs-add job", "c-add a", "ai-add in.wav", "ao-add out.flac", "cs-connect"});
  std::string files[2];
  // The second round writes over the song of the first, again from position 0.
  for (std::string& file : files) {
    set_up({"setpos 0", "start"});
    while (control.is_engine_busy()) std::this_thread::yield();
    // Read as soon as the engine is idle and before a disconnect: by then the encoder must have
    // finished the file.
    file = directory.read("out.flac");
    set_up({"fw 5", "rw 1"});               // who looks for another place writes nothing yet
    set_up({"setpos 0", "fw 5", "start"});  // what begins there would replace the whole song
    while (control.is_engine_busy()) std::this_thread::yield();
  }
  run("cs-disconnect");
  // Both readings equal the final file, so nothing was added after the end was reached, and the
  // second round's start at 5 seconds has not replaced the song.
  for (const std::string& file : files) EXPECT_TRUE(file == directory.read("out.flac"));
}

TEST_F(ControlTest, EffectsInPlaceKeepTheLength) {
  std::string before(100'000, ' ');
  std::ranges::generate(before, std::minstd_rand());
  directory.write("take.raw", before);
  // Input and output are the same file, so reading and writing share one length and one set of
  // places.
  set_up({"cs-add job", "c-add a", "ai-add take.raw", "ao-add take.raw"});
  for (const std::string shift : {"50", "200"}) {
    set_up({"-ei:" + shift});
    // -ei can't keep a sample at its place, so it is refused before a byte is written. The
    // comparison below would show any damage.
    EXPECT_THAT(run("run"), HasSubstr("can't work in place: \"take.raw\""));
    set_up({"cop-remove", "run"});
    EXPECT_TRUE(directory.read("take.raw") == before) << "all sound stays in its place";
    // The run has left the position at the end. The next round must begin at the start.
    set_up({"setpos 0"});
  }
  // -ea changes the bytes but not their number, so it may work in place and only the size is
  // compared.
  set_up({"-ea:50", "run", "cs-disconnect"});
  EXPECT_EQ(directory.read("take.raw").size(), before.size());
}

TEST_F(ControlTest, ProcessesAFile) {
  wav("in.wav", 44100, 22050);
  set_up({"cs-add job", "c-add a", "ai-add in.wav", "ao-add out.wav", "run"});
  // 22050 samples at 44100 a second make half a second.
  EXPECT_EQ(run("cs-get-length"), "f 0.500");
  EXPECT_EQ(run("cs-get-length-samples"), "li 22050");
  set_up({"cs-disconnect"});
  EXPECT_EQ(directory.read("out.wav").size(), directory.read("in.wav").size());

  // Goes back to the beginning but lets the input start at 0.25 seconds, which skips 11025 of its
  // 22050 samples.
  set_up({"rewind 1", "ai-setpos 0.25", "ao-add rest.wav", "run", "cs-disconnect"});
  // The other 11025 samples take 4 bytes each, and the header 44, together 44144 bytes.
  EXPECT_EQ(directory.read("rest.wav").size(), 44 + 11025 * 4);
}

TEST_F(ControlTest, PrintsValues) {
  // Lets through just the messages that carry answers, so the log holds nothing but what
  // print_last_value writes.
  log.set_level_mask(VMR_LOGGER::IAMODE);
  const auto printed = [&] {
    control.print_last_value();
    return log.take();
  };
  control.set_last_string_list({"a,b", "c"});
  // A comma within an element gets a backslash, or "a,b" and "c" would read as three elements.
  EXPECT_EQ(control.last_value_to_string(), "a\\,b,c");
  control.set_last_error("No.");
  EXPECT_EQ(printed(), "ERROR: No.\n");
  control.clear_last_values();
  EXPECT_EQ(printed(), "");

  // In this mode answers go to the standard output instead of the log, so capturing has to begin
  // before the mode is switched on.
  testing::internal::CaptureStdout();
  run("int-output-mode-wellformed");
  control.set_last_integer(3);
  control.print_last_value();
  EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr("i\r\n3"));
}

TEST_F(ControlTest, DumpsRecords) {
  set_up({"dump-target first"});
  // A target that can't be opened leaves the old one in use: the five records that follow still
  // land in "first".
  EXPECT_THAT(run("dump-target missing/directory"), StartsWith("e Unable to open file"));
  set_up({"dump-status", "dump-cs-status", "dump-position", "dump-c-selected", "dump-ai-selected"});
  // The record of -eac:50,2 shows which values exist. "1" lacks the parameter and writes no
  // record, "1 2" gives 2.000, and "1 3" and "2 1" name what isn't there and give records with an
  // empty value.
  set_up({"dump-target second", "cs-add x", "c-add a,b", "ai-add null", "dump-c-selected",
          "dump-cs-status", "dump-length", "dump-ai-selected", "dump-ai-position",
          "dump-ai-open-state", "dump-ao-open-state", "c-select b", "-eac:50,2", "dump-cop-value 1",
          "dump-cop-value 1 2", "dump-cop-value 1 3", "dump-cop-value 2 1"});
  EXPECT_EQ(directory.read("first"),
            "dump-status not started\ndump-cs-status \ndump-position \ndump-c-selected \n"
            "dump-ai-selected \n");
  EXPECT_EQ(directory.read("second"),
            "dump-c-selected a,b\ndump-cs-status selected\ndump-length 0.000\n"
            "dump-ai-selected null\ndump-ai-position 0.000\ndump-ai-open-state closed\n"
            "dump-ao-open-state \ndump-cop-value 2.000\ndump-cop-value \ndump-cop-value \n");
}

/// Commands with odd arguments in an odd order, on chain setups that run and that don't.
TEST_F(ControlTest, NoLineEndsTheProgram) {
  log.set_level_mask(0);
  // Commands that open an editor get the program "true", which ends at once, instead of one that
  // waits for a user.
  setenv("EDITOR", "true", 1);
  std::vector<std::string> arguments = hxu_split_on_char(
      "0;1;2;-1;1,1,50;1 1;0.5;1e300;nan;99999999999999999999;a;a,b;,,,;\";\\;%s%n;-;-:;:;"
      "in.wav;good.vmc;null;loop,1;typeselect,;reverse,in.wav;s16_le,1,8000;"
      "-i:in.wav;-o:out.wav;-a:all;-b:64;-t:1;-z:db;-z:nodb;-kx;"
      "-ea:50;-ete:1,1,1;-pn:hall;-kos:1,0,100,1,0;-kl:1,0,1,1",
      ';');
  // The split text can't hold the empty argument in a readable way, so it is added here. The empty
  // command name below makes lines that begin with a space.
  arguments.push_back("");
  std::vector<std::string> names = VMR_CONTROL::registered_commands();
  // The first one waits for an end that may never come, the others open a program for the user.
  std::erase_if(names, [](const std::string& name) {
    return name == "run" || name == "ai-wave-edit" || name == "ao-wave-edit";
  });
  names.push_back("");

  // A fixed seed repeats the same lines in the same build, so a crash can be looked into.
  std::mt19937 random(7);
  const auto any = [&](const auto& list) { return list[random() % list.size()]; };
  for (int round = 0; round < 100; ++round) {
    // Declared before the control, so it is destroyed after it: the control's destructor still has
    // to halt an engine that works on the session's chainsetup.
    VMR_SESSION odd_session;
    VMR_CONTROL odd(&odd_session);
    for (int n = 0; n < 20; ++n) {
      // Random commands may have removed the chainsetup or overwritten its files, so both files
      // are written anew before loading. The number in the name keeps it apart from those loaded
      // earlier in the round.
      if (!odd.is_selected()) {
        wav("in.wav", 44100, 50000);
        directory.write("good.vmc", "-n:good" + std::to_string(n) +
                                        " -a:1,2 -i:in.wav -a:1 -o:rtnull -a:2 -o:out.wav"
                                        " -a:1 -ea:50 -kos:1,0,100,1,0 -a:2 -efl:500");
        odd.command("cs-load good.vmc");
      }
      if (n % 5 == 0) odd.command("c-select 1");
      // One round in four isn't started here, so commands also meet chainsetups that were never
      // connected.
      if (n % 5 == 0 && round % 4 > 0) odd.command("start");
      odd.command(any(names) + " " + any(arguments));
      // Turning the answer into text must work for whatever type the odd command has left.
      odd.last_value_to_string();
    }
  }
}
