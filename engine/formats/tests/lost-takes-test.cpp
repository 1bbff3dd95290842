// Recordings that somebody or something interrupts.
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <functional>
#include <thread>

#include "formats/audioio-af.h"
#include "formats/audioio-raw.h"
#include "formats/audioio-sndfile.h"
#include "formats/audioio-wave.h"
#include "formats/tests/sound-files.h"
#include "support/scratch_folder.h"

namespace {

// Interrupts recordings through the system and checks what is left: SIGKILL for a forked child, a
// lowered RLIMIT_FSIZE in place of a full disk, and a pipe whose reader exits. Sound goes in
// through Make() and Write() and is examined with Read(), soxi or the bytes that head received.
// The size limit and the ignored signals apply to the whole process, so the limit is put back
// before anything else has to be written.
constexpr int kRead = AUDIO_IO::io_read, kWrite = AUDIO_IO::io_write,
              kUpdate = AUDIO_IO::io_readwrite;

/// As other programs see it; 0 while there is nothing to see.
int64_t Length(const std::string& name) {
  // While soxi can't make sense of a file it fails, and that counts as 0, so this can be polled
  // while the file is still being created.
  const house::Outcome outcome = house::Run("soxi -V1 -s " + name);
  return outcome.status == 0 ? std::atoll(outcome.output.c_str()) : 0;
}

TEST(LostTakes, AKilledProgramLeavesWhatItHasRecordedSoFar) {
  const house::ScratchFolder directory;
  const std::string wave = directory.path("a.wav"), aiff = directory.path("a.aiff"),
                    au = directory.path("a.au"), aif = directory.path("b.aif");
  constexpr int kBlock = 1024;
  const pid_t recorder = fork();
  if (recorder == 0) {
    // Without this, the endless loop below would outlive a test program that dies, and go on
    // filling the disk.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    const std::unique_ptr<AUDIO_IO> files[] = {
        Make<WAVEFILE>(wave, kUpdate), Make<SNDFILE_INTERFACE>(aiff, kUpdate),
        Make<SNDFILE_INTERFACE>(au, kUpdate), Make<AUDIOFILE_INTERFACE>(aif, kWrite)};
    for (const auto& file : files) file->open();
    while (true) {
      // The ramp starts again with each block, so samples 1024 to 2047 of a file repeat the first
      // 1024. The check after the kill relies on that.
      for (const auto& file : files) Write(*file, Ramp(2, kBlock), kBlock);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  }
  // Each second it leaves what it has by then, however little that is on a busy machine.
  for (const std::string& name : {wave, aiff, au, aif})
    while (Length(name) <= 10 * kBlock) std::this_thread::yield();
  // SIGKILL can't be caught, so the child runs neither close() nor a destructor. Waiting for it
  // ensures that nothing is written any more when the files are read.
  kill(recorder, SIGKILL);
  waitpid(recorder, nullptr, 0);

  const auto test = [](auto object) {
    object->open();
    const SOUND sound = Read(*object);
    EXPECT_GT(sound[0].size(), 10U * kBlock) << object->label();
    EXPECT_TRUE(
        IsSame({{sound[0].begin() + kBlock, sound[0].begin() + 2 * kBlock}}, {Ramp(1, kBlock)}))
        << object->label();
  };
  test(Make<WAVEFILE>(wave, kRead));
  test(Make<SNDFILE_INTERFACE>(aiff, kRead));
  test(Make<SNDFILE_INTERFACE>(au, kRead));
  test(Make<AUDIOFILE_INTERFACE>(aif, kRead));
}

TEST(LostTakes, AfterAFullDiskASeekLetsARecordingGoOn) {
  // By default this signal ends a process that writes beyond its limit. Ignored, the write fails
  // with "File too large" instead.
  std::signal(SIGXFSZ, SIG_IGN);
  rlimit disk;
  getrlimit(RLIMIT_FSIZE, &disk);
  const house::ScratchFolder directory;
  constexpr int kEnd = 32'000, kBuffered = 1 << 16;
  const SOUND more = Ramp(2, 1000);
  const VMR_AUDIO_FORMAT format(2, 44100, VMR_AUDIO_FORMAT::sfmt_s24_le, true);
  const auto leave = [&](rlim_t room) {
    // Only the soft limit moves: an unprivileged process could not raise a lowered hard limit
    // again.
    const rlimit full = {room, disk.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
  };
  const auto test = [&](auto recorder, const char* name, rlim_t room) {
    recorder->set_label(directory.path(name));
    leave(room);
    recorder->open();
    // 32,000 frames of 6 bytes are 192,000 bytes, far more than the room of 100,000.
    Write(*recorder, Ramp(2, kEnd));
    recorder->flush(true);
    EXPECT_TRUE(recorder->finished()) << name;
    EXPECT_NE(recorder->take_error(), "") << name;
    setrlimit(RLIMIT_FSIZE, &disk);

    recorder->seek_position_in_samples(kEnd);
    EXPECT_FALSE(recorder->finished()) << name;
    Write(*recorder, more);
    recorder->close();
    EXPECT_EQ(recorder->take_error(), "") << name;

    recorder->set_io_mode(kRead);
    recorder->set_position_in_samples(0);
    recorder->open();
    SOUND sound = Read(*recorder), expected = Ramp(2, kEnd);
    for (size_t c = 0; c < expected.size(); ++c) {
      // What found no room is silent. The sample before it may have lost some of its bytes.
      const auto silence = std::find(sound[c].begin() + 1, sound[c].end(), 0.0f);
      // The ramp itself has no zero, so the first one marks the gap. Starting the search at the
      // second sample keeps this from being negative.
      const auto lost = silence - sound[c].begin() - 1;
      sound[c][lost] = 0;
      // For a room of 100,000 at least (100,000 - 65,536) / 6 = 5744 frames must have survived.
      // For 20 nothing need have.
      EXPECT_GE(lost * format.frame_size() + kBuffered, room) << name;
      std::fill(expected[c].begin() + lost, expected[c].end(), 0.0f);
      expected[c].insert(expected[c].end(), more[c].begin(), more[c].end());
    }
    EXPECT_TRUE(IsSame(sound, expected)) << name;
  };
  test(Make<WAVEFILE>("", kUpdate, format), "a.wav", 100'000);
  directory.write("b.wav", "old");
  test(Make<WAVEFILE>("", kWrite, format), "b.wav", 20);  // not even for the header
  test(Make<RAWFILE>("", kUpdate, format), "a.raw", 100'000);
  for (const char* name : {"a.aiff", "a.au", "a.w64"})
    test(Make<SNDFILE_INTERFACE>("", kUpdate, format), name, 100'000);

  leave(20);
  const std::string path = directory.path("new.wav"),
                    error = OpenError(*Make<WAVEFILE>(path, kUpdate));
  setrlimit(RLIMIT_FSIZE, &disk);
  EXPECT_EQ(error, "AUDIOIO-WAVE: Unable to write \"" + path + "\": File too large.");
}

TEST(LostTakes, APipeEndsWithItsReader) {
  std::signal(SIGPIPE, SIG_IGN);  // as the engine does
  const house::ScratchFolder directory;
  const std::string pipe = directory.path("pipe");
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  const auto test = [&](auto object, int64_t wanted) {
    std::string heard;
    // Opening a pipe for writing waits for a reader, so head has to run beside open(). `heard` may
    // be used only after the join.
    std::thread reader([&] { heard = Output("head -c " + std::to_string(wanted) + " " + pipe); });
    object->open();
    // The bound of 1000 blocks, about 4 MB, makes the test fail rather than hang if the broken
    // pipe goes unnoticed.
    for (int i = 0; i < 1000 && !object->finished(); ++i) Write(*object, Ramp(2, 1024));
    object->flush(true);
    object->close();
    reader.join();
    EXPECT_EQ(heard.size(), static_cast<size_t>(wanted)) << object->name();
    EXPECT_EQ(object->error(), "Unable to write all of \"" + pipe + "\": Broken pipe.");
  };
  // A pipe that this process also held open for reading would never break, so an update has to end
  // just like plain writing.
  for (const int mode : {kWrite, kUpdate}) {
    test(Make<WAVEFILE>(pipe, mode), 100'000);
    test(Make<RAWFILE>(pipe, mode), 100'000);
  }
}

}  // namespace
