// The program as its user has it: a display, a keyboard and a mouse.
#include <gmock/gmock.h>

#include <fstream>

#include "support/command.h"
#include "support/scratch_folder.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr char kDesk[] = R"sh(
    export HOME=$PWD XDG_RUNTIME_DIR=$PWD DBUS_SESSION_BUS_ADDRESS=none:
    export ASAN_OPTIONS=verify_asan_link_order=0  # the sound card's library is loaded before
    wait_a_moment() { kill -0 $stompra && sleep 0.01 || exit 1; }
    open() {
      stompra "$@" &
      stompra=$!
      until window=$(xdotool search --onlyvisible --name "real audio processor" 2>/dev/null); do
        wait_a_moment
      done
      xdotool windowfocus --sync $window
    }
    close() { xdotool key ctrl+q; wait $stompra; }
)sh";

/// Runs shell text in a folder, with a sound card.
house::Outcome RunAtDesk(const house::ScratchFolder& folder, const std::string& text) {
  return house::RunWithHardware("cd " + folder.path() + kDesk + text);
}

TEST(Stompra, AnswersWithoutADisplay) {
  house::Outcome run = house::Run("unset DISPLAY; stompra in.wav --version --help");
  EXPECT_EQ(run.status, 0);
  EXPECT_EQ(run.output, "stompra v0.4.4 (libvolmira v2.4.4)\n");
  run = house::Run("unset DISPLAY; stompra --help");
  EXPECT_EQ(run.status, 0);
  EXPECT_THAT(run.output, HasSubstr("USAGE: stompra [options] [<input> <output>]\n"));
}

TEST(Stompra, FollowsItsUserWhileItPlays) {
  const house::ScratchFolder folder;
  // Half a minute at one level, then a lower one. Nothing here depends on how fast keys and clicks
  // follow each other: typed letters or triple clicks would, and a busy machine is slow.
  const house::Outcome run = RunAtDesk(folder, R"sh(
    sox -D -r 44100 -c 2 -n -b 16 loud.wav trim 0 30 dcshift 0.5
    sox -D -r 44100 -c 2 -n -b 16 quiet.wav trim 0 60 dcshift 0.125
    sox loud.wav quiet.wav in.wav
    export SOUNDCARD_PLAYBACK=played.wav
    hear() {
      until [ "$(tail -c 2 played.wav 2>/dev/null | od -An -td2)" -eq $1 ] 2>/dev/null; do
        wait_a_moment
      done
    }
    open in.wav /dev/dsp
    xdotool key ctrl+t; hear 16384
    xdotool key ctrl+i alt+c Down Down  # Amplify
    xdotool mousemove --window $window 140 309 click 1 key ctrl+a type 50
    xdotool key Return; hear 8192
    xdotool mousemove --window $window 558 478 click --repeat 6 1; hear 2048  # Forward
    xdotool key ctrl+g; hear 8192
    xdotool key ctrl+s
    close
)sh");
  EXPECT_EQ(run.status, 0) << run.output;

  std::ifstream file(folder.path("played.wav"), std::ios::binary);
  file.seekg(44);
  std::vector<int> levels;  // between silences, when the engine starts anew
  for (int16_t sample; file.read(reinterpret_cast<char*>(&sample), sizeof sample);)
    if (sample != 0 && (levels.empty() || levels.back() != sample)) levels.push_back(sample);
  EXPECT_THAT(levels, ElementsAre(16384, 8192, 2048, 8192));
}

TEST(Stompra, CompletesItsTakeWhenItIsEndedFromOutside) {
  const house::ScratchFolder folder;
  const house::Outcome run = RunAtDesk(folder, R"sh(
    open /dev/dsp take.wav
    xdotool key ctrl+t
    until [ "$(stat -c %s take.wav 2>/dev/null)" -gt 100000 ] 2>/dev/null; do wait_a_moment; done
    kill $stompra
    wait $stompra
    [ $? = 143 ]
)sh");
  EXPECT_EQ(run.status, 0) << run.output;
  std::ifstream file(folder.path("take.wav"), std::ios::binary | std::ios::ate);
  const std::streamoff size = file.tellg();
  uint32_t sound = 0;
  file.seekg(40).read(reinterpret_cast<char*>(&sound), sizeof sound);
  EXPECT_EQ(sound, size - 44) << "what the file says of itself";
}

}  // namespace
