// Recordings that somebody or something interrupts.
#include <sys/prctl.h>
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

constexpr int kRead = AUDIO_IO::io_read, kWrite = AUDIO_IO::io_write,
              kUpdate = AUDIO_IO::io_readwrite;

/// As other programs see it; 0 while there is nothing to see.
int64_t Length(const std::string& name) {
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
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    const std::unique_ptr<AUDIO_IO> files[] = {
        Make<WAVEFILE>(wave, kUpdate), Make<SNDFILE_INTERFACE>(aiff, kUpdate),
        Make<SNDFILE_INTERFACE>(au, kUpdate), Make<AUDIOFILE_INTERFACE>(aif, kWrite)};
    for (const auto& file : files) file->open();
    while (true) {
      for (const auto& file : files) Write(*file, Ramp(2, kBlock), kBlock);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  }
  // Each second it leaves what it has by then, however little that is on a busy machine.
  for (const std::string& name : {wave, aiff, au, aif})
    while (Length(name) <= 10 * kBlock) std::this_thread::yield();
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

TEST(LostTakes, APipeEndsWithItsReader) {
  std::signal(SIGPIPE, SIG_IGN);  // as the engine does
  const house::ScratchFolder directory;
  const std::string pipe = directory.path("pipe");
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  const auto test = [&](auto object, int64_t wanted) {
    std::string heard;
    std::thread reader([&] { heard = Output("head -c " + std::to_string(wanted) + " " + pipe); });
    object->open();
    for (int i = 0; i < 1000 && !object->finished(); ++i) Write(*object, Ramp(2, 1024));
    object->flush(true);
    object->close();
    reader.join();
    EXPECT_EQ(heard.size(), static_cast<size_t>(wanted)) << object->name();
    EXPECT_EQ(object->error(), "Unable to write all of \"" + pipe + "\": Broken pipe.");
  };
  for (const int mode : {kWrite, kUpdate}) {
    test(Make<WAVEFILE>(pipe, mode), 100'000);
    test(Make<RAWFILE>(pipe, mode), 100'000);
  }
}

}  // namespace
