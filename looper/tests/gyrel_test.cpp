#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <jack/jack.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <string>
#include <vector>

#include "support/command.h"
#include "support/process.h"
#include "support/scratch_folder.h"
#include "support/wait_for.h"

namespace {

using testing::HasSubstr;
using testing::StartsWith;

constexpr int kRate = 48000, kPeriod = 1024;  // of the test's audio server
constexpr int kSeam = 64;                     // frames where a loop's end fades into its beginning
/// The looper also plays its inputs, whose DC offset it takes off little by little.
constexpr float kExact = 0.001f;

bool IsEqual(float a, float b) { return std::abs(a - b) < kExact; }

/// Never the same twice.
float Melody(int64_t frame) {
  const double t = static_cast<double>(frame) / kRate;
  return static_cast<float>(0.2 * std::sin(2500 * t + 40 * std::sin(3 * t)) +
                            0.1 * std::sin(1700 * t + 5 * std::sin(7.1 * t)));
}

/// Plays into the looper and listens to it.
class Musician {
 public:
  /// The audio server gets that period.
  explicit Musician(int period = kPeriod)
      : client_(jack_client_new("musician")),
        out_(jack_port_register(client_, "out", JACK_DEFAULT_AUDIO_TYPE, JackPortIsOutput, 0)),
        in_(jack_port_register(client_, "in", JACK_DEFAULT_AUDIO_TYPE, JackPortIsInput, 0)),
        heard_(120 * kRate) {
    jack_set_process_callback(
        client_,
        [](jack_nframes_t nframes, void* self) {
          static_cast<Musician*>(self)->Play(nframes);
          return 0;
        },
        this);
    jack_activate(client_);
    SetPeriod(period);
  }
  ~Musician() { jack_client_close(client_); }

  bool Connect() {
    return jack_connect(client_, "musician:out", "Gyrelle:in_1") == 0 &&
           jack_connect(client_, "Gyrelle:out_1L", "musician:in") == 0;
  }
  /// Answers the first of the next frames, when they have been heard.
  const float* Listen(double seconds) const {
    const size_t begin = now_ + 2 * kPeriod, end = begin + static_cast<size_t>(seconds * kRate);
    EXPECT_TRUE(house::WaitFor([&] { return now_ >= end; }));
    return &heard_[begin];
  }
  void SetPeriod(int frames) { jack_set_buffer_size(client_, frames); }

  std::atomic<bool> plays = true;

 private:
  void Play(jack_nframes_t nframes) {
    auto* const out = static_cast<float*>(jack_port_get_buffer(out_, nframes));
    const auto* const in = static_cast<const float*>(jack_port_get_buffer(in_, nframes));
    for (jack_nframes_t i = 0; i < nframes; ++i) out[i] = plays ? Melody(now_ + i) : 0;
    std::copy_n(in, nframes, &heard_[now_]);
    now_ += nframes;
  }

  jack_client_t* const client_;
  jack_port_t *const out_, *const in_;
  std::vector<float> heard_;
  std::atomic<size_t> now_ = 0;
};

/// The program, with a user's home folder.
class Looper {
 public:
  explicit Looper(const house::ScratchFolder& home) : home_(home), process_([&] { return Run(); }) {
    EXPECT_TRUE(WaitForMessage("OKIE DOKIE")) << GetMessages();
    EXPECT_TRUE(WaitForMessage("SDL Ready")) << GetMessages();
  }
  ~Looper() { close(messages_); }

  static void Press(const std::string& key) { house::Run("xdotool key " + key); }
  std::string GetMessages() const { return home_.read("messages"); }
  bool WaitForMessage(const std::string& text) const {
    return house::WaitFor(
        [&] { return GetMessages().find(text) != std::string::npos || process_.HasEnded(); });
  }
  int End(int signal) { return process_.End(signal); }
  int Wait() { return process_.Wait(); }

 private:
  int Run() const {
    dup2(messages_, STDOUT_FILENO);
    dup2(messages_, STDERR_FILENO);
    setenv("HOME", home_.path().c_str(), 1);
    // Xlib's own.
    const std::string leaks = home_.write("leaks", "leak:libX11\n");
    setenv("LSAN_OPTIONS", ("suppressions=" + leaks).c_str(), 1);
    execl((house::BuildFolder() + "/bin/gyrel").c_str(), "gyrel", nullptr);
    return 127;
  }

  const house::ScratchFolder& home_;
  const int messages_ = creat(home_.path("messages").c_str(), 0600);
  house::Process process_;
};

/// Where these frames come from in the other sound, or -1.
template <typename Sound>
int64_t Find(const float* frames, Sound sound, int64_t from, int64_t to) {
  for (int64_t at = from; at < to; ++at) {
    int i = 0;
    while (i < 500 && IsEqual(frames[i], sound(at + i))) ++i;
    if (i == 500) return at;
  }
  return -1;
}

/// Checks that a part of the melody goes round and round, and answers it as it is heard first.
std::vector<float> ExpectLoop(const Musician& musician, int seconds) {
  const float* heard = musician.Listen(seconds);
  int frames = seconds * kRate;
  int64_t melody = -1;
  for (int tries = 0; melody < 0 && tries < 5; ++tries) {  // the first frames may be the seam
    heard += 1000;
    frames -= 1000;
    melody = Find(heard, Melody, 0, 60 * kRate);
  }
  const auto again = [=](int64_t i) { return heard[i]; };
  const int64_t len = Find(heard, again, 1, frames - 500);
  EXPECT_GE(melody, 0);
  EXPECT_GT(len, 0);
  if (melody < 0 || len < 0) return {};
  int others = 0;
  for (int i = 0; i < len; ++i) {
    others +=
        !IsEqual(heard[i], Melody(melody + i)) && !IsEqual(heard[i], Melody(melody + i - len));
  }
  EXPECT_LE(others, kSeam);
  EXPECT_TRUE(std::equal(heard + len, heard + frames, heard, IsEqual));
  return {heard, heard + len};
}

TEST(GyrelTest, LoopIsPlayedExactlyAndComesBackFromItsFile) {
  const house::ScratchFolder home;
  Musician musician;
  std::vector<float> loop;
  {
    Looper looper(home);
    ASSERT_TRUE(musician.Connect());
    musician.Listen(0.5);
    looper.Press("1");
    musician.Listen(1);
    looper.Press("1");
    ASSERT_TRUE(looper.WaitForMessage("DISK: Opening"));  // it has ended
    musician.plays = false;
    loop = ExpectLoop(musician, 3);
    ASSERT_FALSE(loop.empty());
    EXPECT_EQ((loop.size() + kSeam) % kPeriod, 0);
    EXPECT_EQ(looper.End(SIGTERM), 0) << looper.GetMessages();
  }
  Looper looper(home);
  ASSERT_TRUE(musician.Connect());
  looper.Press("Return");
  ASSERT_TRUE(looper.WaitForMessage("blen:"));
  musician.Listen(0.5);
  looper.Press("1");
  const float* const heard = musician.Listen(3);
  const int64_t at = Find(
      heard, [&](int64_t i) { return loop[i % loop.size()]; }, 0, loop.size());
  ASSERT_GE(at, 0);
  for (int i = 0; i < 2 * kRate; ++i)
    ASSERT_NEAR(heard[i], loop[(at + i) % loop.size()], kExact) << i;
  looper.Press("ctrl+shift+q");
  EXPECT_EQ(looper.Wait(), 0) << looper.GetMessages();
}

TEST(GyrelTest, TellsWhatItTakes) {
  const house::Outcome run = house::Run("env -u DISPLAY gyrel --help");
  EXPECT_EQ(run.status, 0);
  EXPECT_THAT(run.output, StartsWith("Usage: gyrel\n"));
}

TEST(GyrelTest, KeepsTimeWithATappedPulse) {
  const house::ScratchFolder home;
  Musician musician;
  Looper looper(home);
  ASSERT_TRUE(musician.Connect());
  looper.Press("p");
  musician.Listen(0.4);
  looper.Press("p");
  musician.Listen(0.5);
  looper.Press("1");
  musician.Listen(0.9);
  looper.Press("1");
  ASSERT_TRUE(looper.WaitForMessage("reclen:"));
  musician.plays = false;
  const std::vector<float> loop = ExpectLoop(musician, 4);
  ASSERT_FALSE(loop.empty());
  EXPECT_EQ(loop.size() % kPeriod, 0);

  // Overdubbing silence and moving the loop change nothing.
  looper.Press("shift+1");
  musician.Listen(1);
  looper.Press("1");
  house::Run("xdotool keydown Insert key 1 key 2 keyup Insert");
  const std::vector<float> moved = ExpectLoop(musician, 4);
  EXPECT_EQ(moved.size(), loop.size());
  house::Run("xdotool keydown Delete key 2 keyup Delete");
  EXPECT_TRUE(house::WaitFor([&] {
    const float* const heard = musician.Listen(0.1);
    return std::all_of(heard, heard + kRate / 10, [](float x) { return IsEqual(x, 0); });
  }));
  looper.Press("ctrl+shift+q");
  EXPECT_EQ(looper.Wait(), 0) << looper.GetMessages();
}

/// The musician plays on all the time. What is heard beside that is the loop: whole rounds, from
/// the moment when the recording ends.
TEST(GyrelTest, FirstRoundFollowsTheRecordingWithoutAGap) {
  for (const int period : {64, kPeriod}) {
    SCOPED_TRACE(period);
    const house::ScratchFolder home;
    Musician musician(period);
    Looper looper(home);
    ASSERT_TRUE(musician.Connect());
    const float* const heard = musician.Listen(0.2);
    const int64_t live = Find(heard, Melody, 0, 30 * kRate);
    ASSERT_GE(live, 0);
    const auto loop = [=](int64_t i) { return heard[i] - Melody(live + i); };
    looper.Press("1");
    musician.Listen(0.7);
    looper.Press("1");
    const int64_t last = musician.Listen(2) + 2 * kRate - heard;

    int64_t begin = 0;
    while (begin < last && IsEqual(loop(begin), 0)) ++begin;
    std::vector<float> round(500);
    for (int i = 0; i < 500; ++i) round[i] = loop(begin + kSeam + i);
    const int64_t melody = Find(round.data(), Melody, live, live + begin) - kSeam;
    ASSERT_GE(melody, 0);
    const int64_t len = live + begin - melody;
    ASSERT_LT(begin + 2 * len, last);
    for (int64_t i = kSeam; i < 2 * len - 2 * kSeam; ++i) {
      if (i > len - 2 * kSeam && i < len + kSeam) continue;
      ASSERT_NEAR(loop(begin + i), Melody(melody + i % len), kExact) << i << " of " << len;
    }
  }
}

// The pedal goes down, a note sounds for half a second, and the pedal goes down again. The text's
// own end is the song's.
constexpr char kSong[] =
    "MThd\0\0\0\6\0\0\0\1\1\xe0"
    "MTrk\0\0\0\x1a"
    "\0\xb0\x40\x7f"
    "\0\x90\x3c\x64"
    "\x83\x60\x80\x3c\0"
    "\x83\x60\xb0\x40\0"
    "\0\xb0\x40\x7f"
    "\0\xff\x2f";

/// The built-in synthesizer is heard and recorded like any other input.
TEST(GyrelTest, PedalRecordsTheMidiKeyboard) {
  const house::ScratchFolder home;
  Musician musician;
  musician.plays = false;
  Looper looper(home);
  ASSERT_TRUE(musician.Connect());
  const std::string song = home.write("song.mid", std::string(kSong, sizeof(kSong)));
  EXPECT_EQ(house::Run("aplaymidi -p Gyrelle " + song).status, 0);
  musician.Listen(2);  // until the note has died away
  const float* const heard = musician.Listen(2.5);
  const auto again = [=](int64_t i) { return heard[i]; };
  const int64_t len = Find(heard, again, kRate / 2, 2 * kRate);
  EXPECT_NEAR(len, kRate, kRate / 4);
  EXPECT_GT(*std::max_element(heard, heard + len), 0.01f);
}

TEST(GyrelTest, KeepsTheTakeWhenItLosesTheServer) {
  const house::ScratchFolder home;
  Musician musician;
  Looper looper(home);
  ASSERT_TRUE(musician.Connect());
  looper.Press("1");
  musician.Listen(1);
  musician.SetPeriod(kPeriod / 2);
  EXPECT_EQ(looper.Wait(), 1);
  EXPECT_THAT(looper.GetMessages(), HasSubstr("Audio buffer size has changed: 1024->512"));
  EXPECT_THAT(house::Run("ls " + home.path("Gyrelle")).output, HasSubstr(".wav"));
}

TEST(GyrelTest, KeepsTheTakeWhenItLosesTheDisplay) {
  const house::ScratchFolder home;
  const std::string usual = getenv("DISPLAY");
  house::Process display([&] {  // its number is the process id, which nobody else has
    home.write("display", ":" + std::to_string(getpid()));
    execlp("Xvfb", "Xvfb", home.read("display").c_str(), "-noreset", nullptr);
    return 127;
  });
  const std::string connect =
      "DISPLAY=$(cat " + home.path("display") + ") xdotool getmouselocation";
  ASSERT_TRUE(house::WaitFor([&] { return house::Run(connect).status == 0; }));
  setenv("DISPLAY", home.read("display").c_str(), 1);
  Musician musician;
  Looper looper(home);
  EXPECT_TRUE(musician.Connect());
  looper.Press("1");
  musician.Listen(1);
  display.End(SIGKILL);
  EXPECT_EQ(looper.Wait(), 1);
  EXPECT_THAT(house::Run("ls " + home.path("Gyrelle")).output, HasSubstr(".wav"));
  setenv("DISPLAY", usual.c_str(), 1);
}

}  // namespace
