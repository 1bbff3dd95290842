// The program `carvex`, as it is started from a command line.

#include <gmock/gmock.h>

#include <algorithm>

#include "sampler/engine/tests/sound_file.h"
#include "support/audio_server.h"
#include "support/command.h"
#include "support/keyboard.h"
#include "support/scratch_folder.h"

namespace {

using testing::Contains;
using testing::Each;
using testing::Ge;
using testing::Gt;
using testing::HasSubstr;

// The end of the sample, which lies beyond it at any rate but the server's.
TEST(Program, PlaysTheBankOfItsCommandLine) {
  const house::ScratchFolder folder;
  // One second, loud and negative up to frame 47000 and faintly positive after it. Any negative
  // value on the tape thus shows that something outside of the chosen range was played.
  std::vector<float> sound(48000, -0.9f);
  std::fill(sound.begin() + 47000, sound.end(), 0.01f);
  const std::string bank = folder.write(
      "bank", "<beef><patch><file>" + WriteSound(folder.path("a.wav"), sound, 1, 48000) +
                  "</file><volume>1</volume><sample_start>47000</sample_start>"
                  "<sample_stop>47999</sample_stop></patch></beef>");
  // Has to be set before the processes start that inherit it.
  setenv("SOUNDCARD_PLAYBACK", folder.path("tape.wav").c_str(), 1);
  house::AudioServer server({"-m", "-S", "-t", "5000", "-d", "alsa", "-p", "256", "-r", "48000"});
  house::Process program([&bank] {
    execl((house::BuildFolder() + "/bin/carvex").c_str(), "carvex", bank.c_str(), nullptr);
  });
  house::Keyboard keyboard("Carvex Sampler");
  // Presses the key again on each try, since a note that comes before the audio is running may
  // leave nothing on the tape.
  EXPECT_TRUE(house::WaitFor([&] {
    keyboard.Press(60);
    // The search starts behind the WAV header, whose bytes aren't zero even when all the sound is
    // silence.
    constexpr size_t HEADER = 44;
    return folder.read("tape.wav").find_first_not_of('\0', HEADER) != std::string::npos;
  }));
  // The program ends while its server still runs, and the tape is read only after the server has
  // ended too.
  EXPECT_EQ(program.End(SIGINT), 0);
  server.End(SIGTERM);

  SF_INFO info{};
  SNDFILE* const tape = sf_open(folder.path("tape.wav").c_str(), SFM_READ, &info);
  std::vector<float> played(info.frames * info.channels);
  sf_read_float(tape, played.data(), played.size());
  sf_close(tape);
  // Without this, a silent tape would pass the check below.
  EXPECT_THAT(played, Contains(Gt(0)));
  EXPECT_THAT(played, Each(Ge(0)));
}

TEST(Program, TellsWhatItTakes) {
  const house::Outcome run = house::Run("env -u DISPLAY carvex --help");
  EXPECT_EQ(run.status, 0);
  EXPECT_THAT(run.output, HasSubstr("BANK"));
}

TEST(Program, NeedsNeitherAServerNorABank) {
  // Waits until the sequencer lists the program, so that the signal reaches it in full operation.
  // The last `wait` makes the program's exit status that of the script.
  const house::Outcome run = house::Run(R"sh(
    carvex /no/such.beef & program=$!
    until aconnect -l | grep -q "Carvex Sampler"; do sleep 0.01; done
    kill -TERM $program
    wait $program
)sh");
  EXPECT_EQ(run.status, 0);
  EXPECT_THAT(run.output, HasSubstr("beef_read: Failed to parse /no/such.beef\n"));
  EXPECT_THAT(run.output, HasSubstr("Is the audio server running?\n"));
}

}  // namespace
