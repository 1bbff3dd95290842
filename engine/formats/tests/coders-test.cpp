// Files that outside programs read and write: with scripts in their place, and with the programs
// that the installed settings name.
#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "base/hxu_utils.h"
#include "base/resource-file.h"
#include "base/vmr-logger.h"
#include "formats/audioio-aac.h"
#include "formats/audioio-flac.h"
#include "formats/audioio-mikmod.h"
#include "formats/audioio-mp3.h"
#include "formats/audioio-ogg.h"
#include "formats/audioio-timidity.h"
#include "formats/tests/sound-files.h"
#include "support/scratch_folder.h"

namespace {

using FORMAT = VMR_AUDIO_FORMAT;
using testing::HasSubstr;
using testing::Not;

constexpr int kRead = AUDIO_IO::io_read, kWrite = AUDIO_IO::io_write;

// Each test gets a new object of this fixture, so it starts with an emptied log and works in its
// own directory_. The command lines are set through static functions instead and belong to the
// whole process: a test that depends on a program sets that program's command before it opens a
// file.
class Coders : public testing::Test {
 protected:
  Coders() {
    // Without this, writing to an encoder that has already ended would kill the whole test
    // program; with it the write fails with an error that the object can report.
    std::signal(SIGPIPE, SIG_IGN);  // as the engine does
    // Forgets the messages of the test before.
    VMR_LOGGER::instance().set_log_history_length(1);
    // With room for one message, this empty one pushes out whatever was there. The length is
    // raised again afterwards so that a test's own messages are all kept.
    VMR_LOGGER::instance().log_message(VMR_LOGGER::INFO, "", "");
    VMR_LOGGER::instance().set_log_history_length(1000);
  }

  /// A program that stands in for a coder; $D is the test's directory. It takes every format.
  std::string Script(const std::string& name, const std::string& lines) const {
    // A call whose arguments name something in /dev/shm reads its input to the end and succeeds
    // without reaching the given lines, because exec replaces the shell. Files that the lines
    // write, such as "arguments" or "starts", therefore record only the other calls.
    const std::string path = directory_.write(
        name, "#!/bin/sh\nD='" + directory_.path() +
                  "'\ncase \"$*\" in */dev/shm/*) exec cat > /dev/null;; esac\n" + lines + "\n");
    // The file must be executable, because its path is used as a command.
    std::filesystem::permissions(path, std::filesystem::perms::owner_all);
    return path;
  }
  static std::string Log() { return hxu_join_strings(VMR_LOGGER::instance().log_history(), "\n"); }

  house::ScratchFolder directory_;
};

TEST_F(Coders, FieldsOfTheCommandAreFilled) {
  // printf repeats its format for each argument, so every argument ends in a bar and the borders
  // between them show. The cat then takes the sound, so that the program doesn't end before its
  // input does.
  const std::string script =
      Script("coder", R"(printf '%s|' "$@" >> $D/arguments; cat > /dev/null)");
  // A space, quotes and a "%s" in the name: the filled-in name must stay one argument and must not
  // be searched for fields again.
  const std::string name = directory_.path("a \"b\" 100%s.x");
  // Runs a whole take and returns the arguments that the script saw. It can read them right after
  // close() because that waits for the program.
  const auto record = [&](auto object) {
    object->open();
    Write(*object, Ramp(object->channels(), 10));
    object->close();
    const std::string arguments = directory_.read("arguments");
    // The script appends, so the next take would otherwise find these arguments before its own.
    std::filesystem::remove(directory_.path("arguments"));
    return arguments;
  };
  MP3FILE::set_mp3_output_cmd(script + " -%B %s %S \"two words\" one\\ word %f -%f%f");
  const VMR_AUDIO_FORMAT format(2, 48000, FORMAT::sfmt_s16_be, true);
  // %B is the bit rate in kbit/s, %s the rate in Hz and %S the same in kHz. Quotes and a backslash
  // keep words together as in a shell. In the last word only the first %f is filled in and the
  // second stays as it is, while the %f of the word before is filled in as well: a field counts
  // once for each word.
  EXPECT_EQ(record(Make<MP3FILE>(name, kWrite, format)),
            "-128|48000|48.00|two words|one word|" + name + "|-" + name + "%f|");
  FLAC_FORKED_INTERFACE::set_flac_output_cmd(script + " %b %c %s %E %I");
  // Floating-point samples are announced as signed 24-bit integers, since these fields have no
  // word for them. The byte order of the format is kept, and only the 8-bit samples are unsigned.
  const std::pair<int, const char*> cases[] = {{FORMAT::sfmt_s16_le, "16|1|8000|little|signed|"},
                                               {FORMAT::sfmt_u8, "8|1|8000|little|unsigned|"},
                                               {FORMAT::sfmt_f32_be, "24|1|8000|big|signed|"},
                                               {FORMAT::sfmt_s24_le, "24|1|8000|little|signed|"}};
  for (const auto& [sample_format, arguments] : cases)
    EXPECT_EQ(record(Make<FLAC_FORKED_INTERFACE>(name, kWrite, {1, 8000, sample_format, true})),
              arguments);
  OGG_VORBIS_INTERFACE::set_ogg_output_cmd(script + " %B %b");
  const auto ogg = Make<OGG_VORBIS_INTERFACE>(name, kWrite, format);
  // A bit rate that makes no sense leaves the default of 128000 in place.
  ogg->set_parameter(2, "-5");
  EXPECT_EQ(ogg->get_parameter(2), "128000");
  // %B drops the remainder: 64999 / 1000 gives 64 in the arguments below, not 65.
  ogg->set_parameter(2, "64999");
  ogg->open();
  // The format asked for was big-endian. Opening changes it to little-endian, and the object has
  // to say so, because callers go by what it reports after open().
  EXPECT_EQ(ogg->format_string(), "s16_le");
  Write(*ogg, Ramp(2, 10));
  ogg->close();
  EXPECT_EQ(directory_.read("arguments"), "64|16|");
}

// Puts the process into a state that would harm a child, namely blocked signals, spare descriptors
// and real-time scheduling, and lets the program itself tell what has reached it.
TEST_F(Coders, ProgramsDoNotInheritWhatTheEngineHas) {
  sigset_t all, old;
  sigfillset(&all);
  // A new process takes over the signal mask of the thread that starts it, so everything is
  // blocked before the encoder can start.
  pthread_sigmask(SIG_SETMASK, &all, &old);
  int others[2];
  // These two ends aren't marked to be closed on exec, so they would turn up in the program's list
  // unless the engine closes them.
  ASSERT_EQ(pipe(others), 0);
  const sched_param high = {5}, normal = {0};
  // The result isn't checked, as this usually needs a privilege. Where it is refused, the check
  // for SCHED_OTHER below holds anyway.
  sched_setscheduler(0, SCHED_FIFO, &high);  // where it is allowed
  // All output goes to the file "state". grep and ls look at themselves through /proc/self, which
  // works because they inherit mask, ignored signals and descriptors from the script's shell.
  FLAC_FORKED_INTERFACE::set_flac_output_cmd(
      Script("coder",
             "exec > $D/state; grep -E 'Sig(Blk|Ign)' /proc/self/status; chrt -p $$\n"
             "ls /proc/self/fd; cat > /dev/null"));
  const auto flac = Make<FLAC_FORKED_INTERFACE>("a.flac", kWrite);
  flac->open();
  Write(*flac, Ramp(2, 10));
  flac->close();
  sched_setscheduler(0, SCHED_OTHER, &normal);
  for (const int end : others) close(end);
  pthread_sigmask(SIG_SETMASK, &old, nullptr);
  const std::string state = directory_.read("state");
  // No signal may be blocked. The last four hex digits of SigIgn stand for signals 1 to 16;
  // SIGPIPE is number 13, so the one that the constructor ignores would show up there as 1000.
  EXPECT_THAT(state, testing::ContainsRegex("SigBlk:\t0*\nSigIgn:.*0000\n"));
  EXPECT_THAT(state, HasSubstr("SCHED_OTHER"));
  EXPECT_THAT(state, testing::EndsWith("\n0\n1\n2\n3\n"));  // the last one is the folder
}

// The script gives the file its final name 0.3 s after its input has ended. A close() that
// returned any sooner would leave nothing to read under that name.
TEST_F(Coders, ClosingWaitsForTheWholeFile) {
  // Programs that are slow to begin and to end, and two at once.
  FLAC_FORKED_INTERFACE::set_flac_output_cmd(
      Script("slow", "sleep 0.1; cat > $1.part; sleep 0.3; mv $1.part $1") + " %f");
  const auto first = Make<FLAC_FORKED_INTERFACE>(directory_.path("a.flac"), kWrite);
  const auto second = Make<FLAC_FORKED_INTERFACE>(directory_.path("b.flac"), kWrite);
  for (const auto* object : {&first, &second}) {
    (*object)->open();
    // Written while the script is still in its first sleep, so the object has to accept sound
    // before anybody reads it.
    Write(**object, Ramp(2, 30000));
    SAMPLE_BUFFER empty(0, 2);  // what a closed gate delivers
    (*object)->write_buffer(&empty);
    (*object)->seek_position_in_samples(5);  // changes nothing
    // A pipe can't go back, so the seek to 5 is ignored and the next sound still follows sample
    // 30000.
    EXPECT_EQ((*object)->position_in_samples(), 30000);
    (*object)->seek_position_in_samples(30005);  // 5 silent samples
    Write(**object, Ramp(2, 5));
    EXPECT_FALSE((*object)->finished());
  }
  // The second program was started while the first one's pipe was open. If it held a copy of the
  // writing end, the first cat would never see the end of its input and this call would not
  // return.
  first->close();
  // 30000 samples, 5 silent ones and 5 more are 30010; with 2 channels of 2 bytes that makes
  // 120040 bytes.
  EXPECT_EQ(directory_.read("a.flac").size(), 120040U);
  second->close();
  EXPECT_EQ(directory_.read("b.flac").size(), 120040U);
  EXPECT_THAT(Log(), Not(HasSubstr("has failed")));
}

// The encoder reads nothing until the file "go" exists, and that is written after the sound. If
// writing waited for the encoder, the two would wait for each other for good.
TEST_F(Coders, AnEncoderThatStandsStillHoldsNobodyUp) {
  FLAC_FORKED_INTERFACE::set_flac_output_cmd(
      Script("stuck", "until [ -e $D/go ]; do sleep 0.01; done; cat > $1") + " %f");
  const auto flac = Make<FLAC_FORKED_INTERFACE>(directory_.path("a.flac"), kWrite);
  flac->open();
  // These are 1.2 million bytes. What the pipe doesn't take must be kept by the object until the
  // encoder reads on.
  Write(*flac, Ramp(2, 300'000));  // far more than a pipe holds
  EXPECT_FALSE(flac->finished());
  directory_.write("go", "");
  // Has to hand over everything that is still waiting before it ends the encoder's input; the size
  // below shows that nothing was dropped.
  flac->close();
  EXPECT_EQ(flac->error(), "");
  EXPECT_EQ(directory_.read("a.flac").size(), 1'200'000U);
}

// An encoder that ends by itself must finish the object, with a message made from its exit status
// and what it printed. Later sound must not start it anew, as that would replace what the first
// run has left.
TEST_F(Coders, AnEncoderThatFailsIsReportedAndNotStartedAgain) {
  OGG_VORBIS_INTERFACE::set_ogg_output_cmd(
      Script("bad", "echo x >> $D/starts; echo 'Hi\nNo room.' >&2; exit 3"));
  const auto ogg = Make<OGG_VORBIS_INTERFACE>(directory_.path("a.ogg"), kWrite);
  ogg->open();
  while (!ogg->finished()) Write(*ogg, Ramp(2, 1024));
  // Sound that arrives after the failure is dropped. The single line in "starts" proves that no
  // second program ran for it.
  Write(*ogg, Ramp(2, 1024));
  ogg->close();
  // Of the two lines that the script prints to its standard error, only the last one becomes part
  // of the message.
  EXPECT_EQ(ogg->error(), "Unable to write all of \"" + directory_.path("a.ogg") +
                              "\": its program has failed (exit status 3): No room.");
  EXPECT_EQ(directory_.read("starts"), "x\n");

  AAC_FORKED_INTERFACE::set_aac_output_cmd("/no/such/program");
  const auto aac = Make<AAC_FORKED_INTERFACE>(directory_.path("a.aac"), kWrite);
  aac->open();
  Write(*aac, Ramp(2, 1024));
  // A program that can't be started is noticed with the first sound, not only at close().
  EXPECT_TRUE(aac->finished());
  aac->close();
  EXPECT_THAT(Log(), HasSubstr("(audioio-aac) Can't start process \"/no/such/program\". FAAC "
                               "v1.24 or newer is required. Please check"));
  EXPECT_THAT(aac->error(), HasSubstr("\"/no/such/program\" doesn't start: No such file"));
}

/// The pipe takes a short one whole, whatever becomes of the encoder.
TEST_F(Coders, AShortTakeIsASuccessOnlyWhenItsEncoderHasEndedWell) {
  // The 13 samples of a take are 52 bytes, which fit into the pipe at once. No write can fail
  // here, so the exit status alone tells a good take from a bad one.
  for (const bool fails : {true, false}) {
    FLAC_FORKED_INTERFACE::set_flac_output_cmd(
        Script("encoder", std::string("cat > $1; exit ") + (fails ? "1" : "0")) + " %f");
    const auto flac = Make<FLAC_FORKED_INTERFACE>(directory_.path("a.flac"), kWrite);
    flac->open();
    Write(*flac, Ramp(2, 12));
    // With false the encoder stays open for more: the sample written next still becomes part of
    // the same file.
    flac->flush(false);
    Write(*flac, Ramp(2, 1));
    EXPECT_EQ(flac->error(), "");
    // With true it waits for the encoder to end. A bad exit status finishes the object at this
    // point, while a good one leaves it unfinished.
    flac->flush(true);
    EXPECT_EQ(flac->finished(), fails);
    // take_error() hands out a message once and then gives an empty string until there is a new
    // one.
    EXPECT_EQ(flac->take_error() != "", fails);
    Write(*flac, Ramp(2, 1));  // a new encoder would replace the take
    EXPECT_TRUE(flac->finished());
    // The failed take has told its error already. For the good one this is the first error: its
    // encoder has ended, and the additional sample can't be stored.
    EXPECT_EQ(flac->take_error() != "", !fails);  // told once
    flac->close();
    EXPECT_EQ(flac->take_error(), "");
    // 12 + 1 samples of 4 bytes. The sample that came after the end isn't among them.
    EXPECT_EQ(directory_.read("a.flac").size(), 52U);
  }
  EXPECT_EQ(OpenError(*Make<FLAC_FORKED_INTERFACE>("/no/such/a.flac", kWrite)),
            "AUDIOIO-FLAC: Can't open file /no/such/a.flac for writing.");
}

// open() succeeds in all four cases, and the trouble shows in reading: no samples, and an error
// that gives the reason. Even "true", which ends well, counts as a failure because it delivers no
// sound.
TEST_F(Coders, ADecoderThatDoesNotStartEndsTheStream) {
  const std::string name = directory_.write("a.flac", "");
  const std::pair<const char*, const char*> cases[] = {
      {"/no/such/program", "\"/no/such/program\" doesn't start: No such file or directory."},
      {"", "no program is set for it."},
      {"false", "its program has failed (exit status 1)."},
      {"true", "there is no sound in it."}};
  for (const auto& [command, reason] : cases) {
    FLAC_FORKED_INTERFACE::set_flac_input_cmd(command);
    const auto flac = Make<FLAC_FORKED_INTERFACE>(name, kRead);
    flac->open();
    EXPECT_EQ(Read(*flac)[0].size(), 0U);
    flac->close();
    EXPECT_EQ(flac->error(), "Unable to read all of \"" + name + "\": " + reason);
    EXPECT_THAT(Log(), HasSubstr("(audioio-flac) Can't start process \"" + std::string(command) +
                                 "\". Please check your ~/.volmira/volmirarc."));
  }
  EXPECT_EQ(OpenError(*Make<FLAC_FORKED_INTERFACE>("/no/a.flac", kRead)),
            "AUDIOIO-FLAC: Can't open file /no/a.flac.");
  // An address isn't looked up as a local file, so opening it gives no error. The command is still
  // "true" from the last case, so nothing is fetched.
  EXPECT_EQ(OpenError(*Make<FLAC_FORKED_INTERFACE>("http://host/a.flac", kRead)), "");
}

TEST_F(Coders, ShortAndInterruptedStreamsAreReadToTheirEnd) {
  // 3 frames and half of one, in two parts.
  OGG_VORBIS_INTERFACE::set_ogg_input_cmd(
      Script("short", "printf 1234; sleep 0.1; printf 1234567890"));
  const auto ogg = Make<OGG_VORBIS_INTERFACE>(directory_.write("a.ogg", ""), kRead);
  ogg->open();
  // 14 bytes hold 3 frames of 4 bytes, and the 2 left over are dropped. The pause after the first
  // 4 must not be taken for the end.
  EXPECT_EQ(Read(*ogg)[0].size(), 3U);
  EXPECT_THAT(Log(), Not(HasSubstr("Can't start")));
  ogg->seek_position_in_samples(1);
  // The program starts again from its beginning, and 1 of the 3 frames is skipped.
  EXPECT_EQ(Read(*ogg)[0].size(), 2U);
  ogg->seek_position_in_seconds(10);
  EXPECT_EQ(Read(*ogg)[0].size(), 0U);
  // One that never ends is ended.
  OGG_VORBIS_INTERFACE::set_ogg_input_cmd("yes %f");
  // Going back must also work after a read that hit the end, and it picks up the new command.
  ogg->seek_to_beginning();
  EXPECT_EQ(Read(*ogg, 1024)[0].size(), 1024U);
  // "yes" would go on printing for ever, so close() has to stop it and can't just wait.
  ogg->close();
}

// With %F the program writes into a named pipe whose path it is given. Opening such a pipe
// normally waits for the other side, so the reader has to notice programs that end, or fail to
// start, without opening it.
TEST_F(Coders, ANamedPipeTakesThePlaceOfStandardOutput) {
  // The folder for the pipe is made below TMPDIR and named after USER, here volmira-tester. Both
  // must be set before the first open().
  setenv("TMPDIR", directory_.path().c_str(), 1);
  setenv("USER", "tester", 1);
  const std::string name = directory_.write("a.ogg", "");
  const auto read = [&](const std::string& command) {
    OGG_VORBIS_INTERFACE::set_ogg_input_cmd(command);
    const auto ogg = Make<OGG_VORBIS_INTERFACE>(name, kRead);
    ogg->open();
    const size_t length = Read(*ogg)[0].size();
    ogg->close();
    return length;
  };
  // 8 bytes are 2 frames. The script opens the pipe late, so the reader has to wait as long as the
  // program is still running.
  EXPECT_EQ(read(Script("pipe", "sleep 0.1; printf 12345678 > $1") + " %F"), 2U);
  EXPECT_EQ(read("true %F"), 0U);  // never opens it
  EXPECT_EQ(read("/no/such/program %F"), 0U);
  // The folder must be gone after each way of ending, also when the program never started.
  EXPECT_FALSE(std::filesystem::exists(directory_.path("volmira-tester")));
  // Without a user name there is no folder and so no pipe. Reading then ends with no sound and a
  // message in the log.
  unsetenv("USER");
  EXPECT_EQ(read("true %F"), 0U);
  EXPECT_THAT(Log(), HasSubstr("Unable to create temporary directory \"volmira-\"."));
  // Later tests run in the same process and must not use this test's directory.
  unsetenv("TMPDIR");
}

std::string Repeat(int count, const std::string& text) {
  std::string result;
  for (int i = 0; i < count; ++i) result += text;
  return result;
}

/// A frame with this header and no sound.
std::string Frame(const std::string& header, int size) { return header + std::string(size - 4, 0); }

// The sizes follow from the headers: 144 * 128000 / 44100 is 417.9 and is cut to 417 bytes. For
// MPEG-2 the factor is 72, and 72 * 64000 / 22050 gives 208. With other sizes the next header
// would not be where a reader looks for it.
const std::string kFrame = Frame("\xFF\xFB\x90\x04", 417);       // 44100 Hz, 128 kbit/s
const std::string kShortFrame = Frame("\xFF\xFB\x50\x04", 208);  // 64 kbit/s
const std::string kHalfFrame = Frame("\xFF\xF3\x80\x04", 208);   // MPEG-2: 22050 Hz, 64 kbit/s

// Puts an ID3v2.3 header before the content. Its length is stored as four groups of 7 bits, the
// highest first: 300'000 becomes 0, 18, 39, 96, since 18 * 16384 + 39 * 128 + 96 is 300'000. The
// top group isn't masked, so the content must be shorter than 2^28 bytes.
std::string Tag(const std::string& content) {
  const auto size = static_cast<unsigned>(content.size());
  return std::string("ID3\x03\0\0", 6) + static_cast<char>(size >> 21) +
         static_cast<char>(size >> 14 & 127) + static_cast<char>(size >> 7 & 127) +
         static_cast<char>(size & 127) + content;
}

TEST_F(Coders, Mp3HeadersTellRateAndLength) {
  struct CASE {
    std::string content;
    int rate;
    int64_t length;
  };
  // An MPEG-1 frame has 1152 samples and an MPEG-2 frame 576. In the third case the bit rate
  // changes: 31250 bytes divided by the first frame's 417 would give about 75 frames, so the 100
  // can only come from more than the first header. The title's \xFF\xFE looks like the start of a
  // frame but belongs to the tag, and the last case begins with a header that only x's follow.
  // Neither may be taken for sound.
  const CASE cases[] = {
      {Repeat(100, kFrame), 44100, 100 * 1152},
      {Repeat(100, kHalfFrame), 22050, 100 * 576},
      {Repeat(50, kFrame + kShortFrame) + "TAG", 44100, 100 * 1152},
      {Tag(std::string("TIT2\0\0\0\x0D\0\0\x01\xFF\xFEH\0o\0t\0e\0l\0", 23)) + Repeat(100, kFrame),
       44100, 100 * 1152},
      {Tag(std::string(300'000, 'x')) + Repeat(100, kFrame), 44100, 100 * 1152},  // a picture
      {"\xFF\xFF\x98\x04" + std::string(1000, 'x') + Repeat(100, kFrame), 44100, 100 * 1152},
  };
  for (const CASE& c : cases) {
    const auto mp3 = Make<MP3FILE>(directory_.write("a.mp3", c.content), kRead);
    mp3->open();
    EXPECT_EQ(mp3->samples_per_second(), c.rate);
    EXPECT_EQ(mp3->length_in_samples(), c.length);
  }
  // An empty file is refused, and so is one with frames behind 300'000 bytes of something else,
  // although as many bytes are passed over when a tag announces them.
  for (const std::string& content :
       {std::string(), std::string(300'000, 'x') + Repeat(9, kFrame)}) {
    const std::string name = directory_.write("a.mp3", content);
    EXPECT_EQ(OpenError(*Make<MP3FILE>(name, kRead)),
              "AUDIOIO-MP3: Can't open " + name + " for reading.");
  }
}

// The script notes the value of %o at each start, so the number of lines is the number of starts.
TEST_F(Coders, AnMp3DecoderStartsAgainOnlyForAnotherPosition) {
  MP3FILE::set_mp3_input_cmd(Script("decoder", "echo $1 >> $D/skipped; head -c 1000000 /dev/zero") +
                             " %o");
  const auto mp3 = Make<MP3FILE>(directory_.write("a.mp3", Repeat(500, kFrame)), kRead);
  mp3->open();
  Read(*mp3, 1024);
  // The decoder is already there after the first read, so this seek must not cost a new start.
  mp3->seek_position_in_samples(1024);
  Read(*mp3, 1024);
  mp3->seek_position_in_seconds(2);
  Read(*mp3, 1024);
  mp3->close();
  // 2 seconds are 88200 samples, or 76 whole frames of 1152. The second start is told to skip 46,
  // which is 30 fewer: decoding begins ahead of the position that was asked for.
  EXPECT_EQ(directory_.read("skipped"), "0\n46\n");
}

// From here on the programs of the installed settings.

class InstalledCoders : public Coders {
 protected:
  InstalledCoders() {
    const std::string build = house::BuildFolder();
    // Meant for the programs that are started from here on; the test's own libraries are loaded
    // already.
    setenv("LD_LIBRARY_PATH", (build + "/lib").c_str(), 1);
#ifdef __SANITIZE_ADDRESS__  // then our libraries need it in those programs too
    setenv("LD_PRELOAD", "libasan.so.8", 1);
    // Leaks in the outside programs themselves would otherwise turn their exit status into a
    // failure.
    setenv("ASAN_OPTIONS", "detect_leaks=0", 1);
#endif
    // Read anew for each test, which also replaces the script commands that earlier tests have
    // set.
    const RESOURCE_FILE settings(build + "/share/volmira2.2/volmira/volmirarc");
    MP3FILE::set_mp3_input_cmd(settings.resource("ext-cmd-mp3-input"));
    MP3FILE::set_mp3_output_cmd(settings.resource("ext-cmd-mp3-output"));
    OGG_VORBIS_INTERFACE::set_ogg_input_cmd(settings.resource("ext-cmd-ogg-input"));
    OGG_VORBIS_INTERFACE::set_ogg_output_cmd(settings.resource("ext-cmd-ogg-output"));
    FLAC_FORKED_INTERFACE::set_flac_input_cmd(settings.resource("ext-cmd-flac-input"));
    FLAC_FORKED_INTERFACE::set_flac_output_cmd(settings.resource("ext-cmd-flac-output"));
    AAC_FORKED_INTERFACE::set_aac_input_cmd(settings.resource("ext-cmd-aac-input"));
    AAC_FORKED_INTERFACE::set_aac_output_cmd(settings.resource("ext-cmd-aac-output"));
    MIKMOD_INTERFACE::set_mikmod_cmd(settings.resource("ext-cmd-mikmod"));
    TIMIDITY_INTERFACE::set_timidity_cmd(settings.resource("ext-cmd-timidity"));
  }

  /// Writes a tone in some of the engine's formats and hears it in the file, with the same class
  /// and as another program sees it.
  template <typename Object>
  void TestThereAndBack(const std::string& ending, const std::string& codec,
                        const std::vector<int>& formats) {
    // The name contains what shells, wildcards and the command's own fields treat specially. It
    // stays the same for all formats, so each writer also has to replace an existing file.
    const std::string name = directory_.path("it's [a] \"take\" 50%." + ending);
    for (const int sample_format : formats) {
      const VMR_AUDIO_FORMAT format(2, 48000, sample_format, true);
      SCOPED_TRACE(ending + " " + format.format_string());
      const auto writer = Make<Object>(name, kWrite, format);
      writer->open();
      Write(*writer, Sine(2, 48000, 441, 48000));
      writer->close();
      const auto reader = Make<Object>(name, kRead, format);
      reader->open();
      const SOUND sound = Read(*reader);
      EXPECT_EQ(sound.size(), 2U);
      // The encoders may add a little at the ends, hence the tolerance. Together with pitch and
      // peak it still shows a wrong byte order, sample type or number of channels.
      EXPECT_NEAR(LoudLength(sound[1]), 48000, 100);
      EXPECT_NEAR(Frequency(sound[1], 48000), 441, 1);
      EXPECT_NEAR(*std::max_element(sound[0].begin(), sound[0].end()), 0.5, 0.05);
      reader->close();
    }
    // The wildcard spares the shell the difficult name. Only the file of the last format is
    // examined, as each one has replaced the one before.
    const std::string probe =
        Output("cd " + directory_.path() + " && ffprobe -v error -show_streams *." + ending);
    EXPECT_THAT(probe, HasSubstr("codec_name=" + codec));
    EXPECT_THAT(probe, HasSubstr("sample_rate=48000"));
  }
};

TEST_F(InstalledCoders, CompressedFilesAreComplete) {
  const std::vector<int> all = {FORMAT::sfmt_u8, FORMAT::sfmt_s16_le, FORMAT::sfmt_s24_be,
                                FORMAT::sfmt_f32_le};
  TestThereAndBack<MP3FILE>("mp3", "mp3", {FORMAT::sfmt_s24_be});
  TestThereAndBack<OGG_VORBIS_INTERFACE>("ogg", "vorbis", all);
  TestThereAndBack<FLAC_FORKED_INTERFACE>("flac", "flac", all);
  TestThereAndBack<AAC_FORKED_INTERFACE>("aac", "aac", {FORMAT::sfmt_u8});
  TestThereAndBack<AAC_FORKED_INTERFACE>("m4a", "aac", {FORMAT::sfmt_f32_le});
}

TEST_F(InstalledCoders, SoundIsWhereThePositionSays) {
  // Each place sounds different.
  SOUND sweep(2, std::vector<float>(80'000));
  // The pitch rises steadily, from 0.03 to 0.19 radians per sample, so a piece that is heard from
  // a wrong position doesn't match.
  for (auto& channel : sweep)
    for (size_t i = 0; i < channel.size(); ++i)
      channel[i] = 0.5f * std::sin(0.03f * i + 1e-6f * i * i);

  const auto test = [&](auto writer, auto reader) {
    SCOPED_TRACE(writer->label());
    writer->open();
    Write(*writer, sweep);
    writer->close();
    EXPECT_EQ(writer->error(), "");
    reader->open();
    const SOUND whole = Read(*reader);
    // A reader may report 0 in place of a length, but any other value must be exact.
    EXPECT_THAT(reader->length_in_samples(), testing::AnyOf(0, whole[0].size()));
    EXPECT_TRUE(IsSame({{whole[0].begin() + 30'000, whole[0].begin() + 40'000}},
                       {{sweep[0].begin() + 30'000, sweep[0].begin() + 40'000}}, 0.04));
    // Compares with the first full reading and not with the original, so the losses of the codec
    // don't count and the tolerance can be small. The positions go forwards and backwards, to the
    // start, to the edge of an MP3 frame (1152) and into the middle of one (50'001 lies in the
    // 44th).
    for (const int64_t position : {50'001, 60'000, 700, 0, 1152}) {
      reader->seek_position_in_samples(position);
      SOUND rest;
      for (const auto& channel : whole)
        rest.emplace_back(channel.begin() + position, channel.end());
      EXPECT_TRUE(IsSame(Read(*reader), rest, 1e-3)) << "from " << position;
    }
  };
  // The object that is passed in serves only to name the type, since a lambda's template argument
  // is awkward to give in a call.
  const auto both = [&]<typename Object>(const Object&, const char* file) {
    const std::string name = directory_.path(file);
    test(Make<Object>(name, kWrite), Make<Object>(name, kRead));
  };
  both(MP3FILE(), "a.mp3");
  both(OGG_VORBIS_INTERFACE(), "a.ogg");
  both(FLAC_FORKED_INTERFACE(), "a.flac");
  both(AAC_FORKED_INTERFACE(), "a.m4a");
  both(AAC_FORKED_INTERFACE(), "a.mp4");
}

TEST_F(InstalledCoders, FilesOfOtherRatesAndChannelsSoundTheSame) {
  const auto test = [&](auto object, const std::string& name) {
    Output("ffmpeg -v error -y -f lavfi -i sine=441:d=1:r=32000 -ac 1 " + name);
    object->set_parameter(1, name);
    object->open();
    const SOUND sound = Read(*object);
    // The file has one channel at 32000 Hz and lasts one second. It must fill the second channel
    // too and last a second at whatever rate the object reports.
    EXPECT_NEAR(LoudLength(sound[1]), object->samples_per_second(), 1500) << name;
    EXPECT_NEAR(Frequency(sound[1], object->samples_per_second()), 441, 1) << name;
    double power = 0;
    for (const float sample : sound[1]) power += sample * sample;
    // ffmpeg's sine has a peak of 1/8, so its effective value is 0.088. Mono sound that was
    // lowered by 3 dB on its way to two channels would give 0.0625 and fail.
    EXPECT_NEAR(std::sqrt(power / object->samples_per_second()), 0.125 / M_SQRT2, 0.01) << name;
  };
  test(Make<MP3FILE>("", kRead), directory_.path("a.mp3"));
  test(Make<OGG_VORBIS_INTERFACE>("", kRead), directory_.path("a.ogg"));
  test(Make<FLAC_FORKED_INTERFACE>("", kRead), directory_.path("a.flac"));
  test(Make<AAC_FORKED_INTERFACE>("", kRead), directory_.path("a.m4a"));
}

// A limit on the size of files stands in for the full disk. The programs inherit it, so their own
// writes fail.
TEST_F(InstalledCoders, AFullDiskIsReportedAndWhatIsThereIsKept) {
  // Unless it is ignored, this signal ends a process that writes beyond the limit; ignored, the
  // write fails with an error.
  std::signal(SIGXFSZ, SIG_IGN);  // also in the programs
  rlimit old;
  getrlimit(RLIMIT_FSIZE, &old);
  // Only the soft limit is lowered. The hard one stays, because an ordinary process could not
  // raise it again.
  const rlimit full = {200'000, old.rlim_max};
  const auto record = [&](auto object) {
    setrlimit(RLIMIT_FSIZE, &full);
    object->open();
    Write(*object, Sine(2, 20 * 44100, 441));
    object->close();
    setrlimit(RLIMIT_FSIZE, &old);
    EXPECT_THAT(object->error(), HasSubstr("Unable to write all of \"" + object->label()));
  };
  record(Make<MP3FILE>(directory_.path("a.mp3"), kWrite));
  record(Make<AAC_FORKED_INTERFACE>(directory_.path("a.m4a"), kWrite));
  record(Make<FLAC_FORKED_INTERFACE>(directory_.path("a.flac"), kWrite));
  const auto play = [](auto object) {
    object->open();
    // More than 5 of the 20 seconds must be playable from at most 200'000 bytes. At 128 kbit/s,
    // for example, these hold 12.5 seconds.
    EXPECT_GT(LoudLength(Read(*object)[0]), 5 * 44100) << object->label();
  };
  play(Make<MP3FILE>(directory_.path("a.mp3"), kRead));
  play(Make<AAC_FORKED_INTERFACE>(directory_.path("a.m4a"), kRead));
  play(Make<FLAC_FORKED_INTERFACE>(directory_.path("a.flac"), kRead));
}

TEST_F(InstalledCoders, ATakeStaysWhenItsCopyFails) {
  // Takes the place of ffmpeg and fails just the calls with -copyts. The rest go to the real
  // program: cutting the first folder off PATH keeps the script from finding itself again.
  Script("ffmpeg",
         "case \"$*\" in *-copyts*) echo No room. >&2; exit 1;; esac\n"
         "PATH=${PATH#*:} exec ffmpeg \"$@\"");
  // Copied into a string, because the pointer from getenv may no longer be good after setenv.
  const std::string path = std::getenv("PATH");
  setenv("PATH", (directory_.path() + ":" + path).c_str(), 1);
  const auto take = Make<AAC_FORKED_INTERFACE>(directory_.path("a.m4a"), kWrite);
  take->open();
  Write(*take, Sine(2, 44100, 441));
  take->close();
  setenv("PATH", path.c_str(), 1);
  EXPECT_THAT(take->error(), HasSubstr("No room."));
  const auto reader = Make<AAC_FORKED_INTERFACE>(directory_.path("a.m4a"), kRead);
  reader->open();
  EXPECT_NEAR(LoudLength(Read(*reader)[0]), 44100, 1500);
  // The two entries are the script and the take, so no intermediate file may be left behind.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(directory_.path()), {}), 2);
}

// Ten channels are too many for these encoders. The refusal must come from open() already, before
// the existing file is touched.
TEST_F(InstalledCoders, AFormatThatTheEncoderRefusesLeavesTheOldTake) {
  const auto test = [&](auto object, const std::string& name) {
    object->set_parameter(1, directory_.write(name, "yesterday"));
    EXPECT_THAT(OpenError(*object), HasSubstr(name + " for writing: its program has failed"));
    EXPECT_EQ(directory_.read(name), "yesterday");
  };
  const VMR_AUDIO_FORMAT format(10, 44100, FORMAT::sfmt_s16_le, true);
  test(Make<OGG_VORBIS_INTERFACE>("", kWrite, format), "a.ogg");
  test(Make<FLAC_FORKED_INTERFACE>("", kWrite, format), "a.flac");
  test(Make<AAC_FORKED_INTERFACE>("", kWrite, format), "a.m4a");
}

TEST_F(InstalledCoders, AnEncoderMayRefuseFilesThatExist) {
  // Without its option to overwrite, flac itself refuses a name that is taken. The first take
  // succeeds because there is no file yet.
  FLAC_FORKED_INTERFACE::set_flac_output_cmd(
      "flac -s -o %f --force-raw-format --channels=%c --bps=%b --sample-rate=%s --sign=%I "
      "--endian=%E -");
  const auto flac = Make<FLAC_FORKED_INTERFACE>(directory_.path("a.flac"), kWrite);
  flac->open();
  Write(*flac, Sine(2, 44100, 441));
  flac->close();
  EXPECT_EQ(flac->take_error(), "");
  const std::string take = directory_.read("a.flac");
  // The same object is opened once more. The program's own words must reach the error, and the
  // first take has to stay as it is.
  EXPECT_THAT(OpenError(*flac), HasSubstr("already exists"));
  EXPECT_EQ(directory_.read("a.flac"), take);
}

TEST_F(InstalledCoders, TakesOfUnusualFormatsAndNamesAreHeard) {
  const auto test = [&](auto writer, auto reader) {
    writer->open();
    Write(*writer, Sine(writer->channels(), writer->samples_per_second(), 441,
                        writer->samples_per_second()));
    writer->close();
    reader->open();
    const SOUND sound = Read(*reader);
    // back() is the last channel, whether the sound has one or two.
    EXPECT_NEAR(LoudLength(sound.back()), reader->samples_per_second(), 1500) << reader->status();
  };
  const std::string ogg = directory_.path("a.ogg"), mp3 = directory_.path("a.mp3");
  for (const VMR_AUDIO_FORMAT& format : {VMR_AUDIO_FORMAT(2, 96000, FORMAT::sfmt_s16_le, true),
                                         VMR_AUDIO_FORMAT(1, 22050, FORMAT::sfmt_s16_le, true)})
    test(Make<OGG_VORBIS_INTERFACE>(ogg, kWrite, format),
         Make<OGG_VORBIS_INTERFACE>(ogg, kRead, format));
  test(Make<MP3FILE>(mp3, kWrite, {1, 44100, FORMAT::sfmt_s16_le, true}),
       Make<MP3FILE>(mp3, kRead));
  const std::filesystem::path before = std::filesystem::current_path();
  // The name must be given without a folder: ffmpeg takes what stands before a colon for a
  // protocol, and a path in front would hide that. The working folder belongs to the whole
  // process, so it is set back below.
  std::filesystem::current_path(directory_.path());
  test(Make<AAC_FORKED_INTERFACE>("12:30.m4a", kWrite),
       Make<AAC_FORKED_INTERFACE>("12:30.m4a", kRead));
  std::filesystem::current_path(before);
}

TEST_F(InstalledCoders, ADamagedFileIsAnError) {
  const auto test = [&](auto object, const std::string& name, const std::string& header) {
    // Where a header is given, the file begins like a real one, so the error has to come from
    // decoding and not from a look at the first bytes.
    object->set_parameter(1, directory_.write(name, header + std::string(20000, 'x')));
    object->open();
    EXPECT_EQ(Read(*object)[0].size(), 0U);
    EXPECT_THAT(object->error(), HasSubstr("Unable to read all of")) << name;
  };
  test(Make<MP3FILE>("", kRead), "a.mp3", kFrame.substr(0, 4));
  test(Make<OGG_VORBIS_INTERFACE>("", kRead), "a.ogg", "OggS");
  test(Make<FLAC_FORKED_INTERFACE>("", kRead), "a.flac", "fLaC");
  test(Make<AAC_FORKED_INTERFACE>("", kRead), "a.aac", "");
  test(Make<MIKMOD_INTERFACE>("", kRead), "a.mod", "");
  test(Make<TIMIDITY_INTERFACE>("", kRead), "a.mid", "MThd");
}

TEST_F(InstalledCoders, MidiFilesAreHeard) {
  const std::string track(
      "\0\xC0\x10"            // an organ
      "\0\x90\x45\x7F"        // the A of 440 Hz
      "\x83\x00\x80\x45\x40"  // for 384 ticks of 1/192 s
      "\0\xFF\x2F\0",
      17);
  // The lengths are given because the text contains zero bytes. 0x60 stands for 96 ticks per
  // quarter note; at the standard tempo of two quarters per second this makes the 192 ticks per
  // second of the comment above.
  directory_.write("a.mid", std::string("MThd\0\0\0\x06\0\0\0\x01\0\x60", 14) +
                                std::string("MTrk\0\0\0\x11", 8) + track);
  const auto midi = Make<TIMIDITY_INTERFACE>(directory_.path("a.mid"), kRead,
                                             {1, 48000, FORMAT::sfmt_f32_le, true});
  midi->open();
  const SOUND sound = Read(*midi);
  EXPECT_EQ(sound.size(), 2U);
  // The note lasts 2 seconds, or 96000 samples, and at least half of that must be loud. Although
  // one channel was asked for, two are delivered.
  EXPECT_GT(LoudLength(sound[0]), 48000);
}

TEST_F(InstalledCoders, TrackerModulesAreHeard) {
  // One sample, a square wave of 32 bytes in a loop, played as the module's C-2 at 8287 Hz.
  std::string module(1084, '\0');
  // Lengths count words of 2 bytes, so 0x10 means 32 bytes, both for the sample and for its loop.
  // The fields follow the title of 20 bytes and the sample's name of 22.
  const std::string instrument("\0\x10\0\x40\0\0\0\x10", 8);  // length, tuning, volume, loop
  module.replace(20 + 22, 8, instrument);
  // The song plays one pattern.
  module[950] = 1;
  module.replace(1080, 4, "M.K.");
  std::string pattern(1024, '\0');
  // The first note: period 0x1AC, which is 428, with sample number 1. The other rows are empty, so
  // it sounds to the end of the pattern.
  pattern.replace(0, 4, std::string("\x01\xAC\x10\0", 4));
  module += pattern + std::string(16, '\x60') + std::string(16, '\xA0');
  directory_.write("song", module);
  for (const int rate : {48000, 96000}) {
    // The file has no ending that could tell its kind, so the keyword comes first and the path is
    // the second parameter.
    const auto song = Make<MIKMOD_INTERFACE>("mikmod", kRead, {1, rate, FORMAT::sfmt_f32_le, true});
    song->set_parameter(2, directory_.path("song"));
    song->open();
    const SOUND sound = Read(*song);
    // 64 rows of 6 ticks at 1/50 s are 7.68 seconds.
    EXPECT_NEAR(LoudLength(sound[0]), 7.68 * rate, rate / 4);
    // One period of the wave is 32 samples long, so 8287 / 32 gives 259 Hz at either rate.
    EXPECT_NEAR(Frequency(sound[0], rate), 8287 / 32.0, 3);
  }
}

}  // namespace
