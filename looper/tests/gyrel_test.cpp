#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <jack/jack.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <csignal>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "support/command.h"
#include "support/keyboard.h"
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

/// Plays into the looper and listens to it. Time is counted in frames that were played: on a busy
/// machine they come late, but none is left out.
class Musician {
 public:
  /// The audio server gets that period.
  explicit Musician(int period = kPeriod)
      : client_(jack_client_new("musician")),
        out_(jack_port_register(client_, "out", JACK_DEFAULT_AUDIO_TYPE, JackPortIsOutput, 0)),
        in_(jack_port_register(client_, "in", JACK_DEFAULT_AUDIO_TYPE, JackPortIsInput, 0)),
        heard_(std::make_unique_for_overwrite<float[]>(kLongest)) {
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
  size_t now() const { return now_; }
  /// Answers the first of the next frames, when they have been heard. What was done before has had
  /// its effect by then.
  const float* Listen(double seconds) const {
    const size_t begin = now_ + 4 * kPeriod, end = begin + static_cast<size_t>(seconds * kRate);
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
    if (now_ + nframes > kLongest) return;
    std::copy_n(in, nframes, &heard_[now_]);
    now_ += nframes;
  }

  static constexpr size_t kLongest = 900 * kRate;  // CTest ends a test after that time

  jack_client_t* const client_;
  jack_port_t *const out_, *const in_;
  const std::unique_ptr<float[]> heard_;
  std::atomic<size_t> now_ = 0;
};

/// The program, with a user's home folder.
class Looper {
 public:
  /// Files can grow to that size, as if the disk were full.
  explicit Looper(const house::ScratchFolder& home, rlim_t room = RLIM_INFINITY)
      : home_(home), room_(room), process_([&] { return Run(); }) {
    EXPECT_TRUE(WaitForMessage("OKIE DOKIE")) << GetMessages();
    EXPECT_TRUE(WaitForMessage("SDL Ready")) << GetMessages();
    Press("ctrl+d");  // from here on it says what it does
  }
  ~Looper() { close(messages_); }

  /// Presses keys and lets them go, and returns when the looper has obeyed.
  void Press(const std::string& keys) { Type("key " + keys, std::ranges::count(keys, '+') + 1); }
  /// The same with xdotool's own words, for that many keys.
  void Type(const std::string& words, int keys) {
    released_ += keys;
    house::Run("xdotool " + words);
    EXPECT_TRUE(WaitForMessage("KEYBOARD: Key released", released_)) << GetMessages();
  }
  std::string GetMessages() const { return home_.read("messages"); }
  /// Until it has said it that many times, or has ended.
  bool WaitForMessage(const std::string& text, int times = 1) const {
    return house::WaitFor([&] {
      const std::string messages = GetMessages();
      int said = 0;
      for (size_t at = 0; (at = messages.find(text, at)) != messages.npos; ++at) ++said;
      return said >= times || process_.HasEnded();
    });
  }
  int End(int signal) { return process_.End(signal); }
  int Wait() { return process_.Wait(); }

 private:
  int Run() const {
    dup2(messages_, STDOUT_FILENO);
    dup2(messages_, STDERR_FILENO);
    setenv("HOME", home_.path().c_str(), 1);
    const rlimit limit = {room_, RLIM_INFINITY};
    setrlimit(RLIMIT_FSIZE, &limit);
    std::signal(SIGXFSZ, SIG_IGN);
    // Xlib's own.
    const std::string leaks = home_.write("leaks", "leak:libX11\n");
    setenv("LSAN_OPTIONS", ("suppressions=" + leaks).c_str(), 1);
    execl((house::BuildFolder() + "/bin/gyrel").c_str(), "gyrel", nullptr);
    return 127;
  }

  const house::ScratchFolder& home_;
  const rlim_t room_;
  int released_ = 0;  ///< keys since the looper began to tell
  const int messages_ = creat(home_.path("messages").c_str(), 0600);
  house::Process process_;
};

/// Where these frames come from in the other sound, or -1.
template <typename Sound>
int64_t Find(const float* frames, Sound sound, int64_t from, int64_t to, int64_t count = 500) {
  for (int64_t at = from; at < to; ++at) {
    int64_t i = 0;
    while (i < count && IsEqual(frames[i], sound(at + i))) ++i;
    if (i == count) return at;
  }
  return -1;
}

/// Checks that a part of the melody goes round and round, and answers it as it is heard first. It
/// was recorded between these frames.
std::vector<float> ExpectLoop(const Musician& musician, size_t begin, size_t end) {
  int64_t frames = 2 * (end - begin) + kRate;
  const float* heard = musician.Listen(static_cast<double>(frames) / kRate);
  int64_t melody = -1;
  for (int tries = 0; melody < 0 && tries < 5; ++tries) {  // the first frames may be the seam
    heard += 1000;
    frames -= 1000;
    melody = Find(heard, Melody, begin, end);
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
    const size_t begin = musician.now();
    musician.Listen(0.1);
    looper.Press("1");
    musician.Listen(1);
    looper.Press("1");
    ASSERT_TRUE(looper.WaitForMessage("DISK: Opening"));  // it has ended
    const size_t end = musician.now();
    musician.plays = false;
    loop = ExpectLoop(musician, begin, end);
    ASSERT_FALSE(loop.empty());
    EXPECT_EQ((loop.size() + kSeam) % kPeriod, 0);
    EXPECT_EQ(looper.End(SIGTERM), 0) << looper.GetMessages();
  }
  Looper looper(home);
  ASSERT_TRUE(musician.Connect());
  looper.Press("Return");
  looper.Press("Return");  // once more, since it only says when a loop is there already
  ASSERT_TRUE(looper.WaitForMessage("already loaded"));
  looper.Press("1");
  const int frames = static_cast<int>(2 * loop.size());
  const float* const heard = musician.Listen(static_cast<double>(frames) / kRate);
  const int64_t at = Find(
      heard, [&](int64_t i) { return loop[i % loop.size()]; }, 0, loop.size());
  ASSERT_GE(at, 0);
  for (int i = 0; i < frames; ++i) ASSERT_NEAR(heard[i], loop[(at + i) % loop.size()], kExact) << i;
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
  const size_t begin = musician.now();
  looper.Press("p");
  musician.Listen(0.4);
  looper.Press("p");
  musician.Listen(0.5);
  looper.Press("1");
  musician.Listen(0.9);
  looper.Press("1");
  ASSERT_TRUE(looper.WaitForMessage("reclen:"));
  const size_t end = musician.now();
  musician.plays = false;
  const std::vector<float> loop = ExpectLoop(musician, begin, end);
  ASSERT_FALSE(loop.empty());
  EXPECT_EQ(loop.size() % kPeriod, 0);

  // Overdubbing silence and moving the loop change nothing.
  looper.Press("shift+1");
  musician.Listen(1);
  looper.Press("1");
  looper.Type("keydown Insert key 1 key 2 keyup Insert", 3);
  const std::vector<float> moved = ExpectLoop(musician, begin, end);
  EXPECT_EQ(moved.size(), loop.size());
  looper.Type("keydown Delete key 2 keyup Delete", 2);
  EXPECT_TRUE(house::WaitFor([&] {  // another thread erases it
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
    const int64_t start = musician.now();
    const int64_t live = Find(heard, Melody, 0, start);
    ASSERT_GE(live, 0);
    const auto loop = [=](int64_t i) { return heard[i] - Melody(live + i); };
    looper.Press("1");
    musician.Listen(0.7);
    looper.Press("1");
    const int64_t rounds = 2 * (musician.now() - start) + kRate / 2;  // two of any length
    const int64_t last = musician.Listen(static_cast<double>(rounds) / kRate) + rounds - heard;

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

/// The built-in synthesizer is heard and recorded like any other input.
TEST(GyrelTest, PedalRecordsTheMidiKeyboard) {
  const house::ScratchFolder home;
  Musician musician;
  musician.plays = false;
  Looper looper(home);
  ASSERT_TRUE(musician.Connect());
  house::Keyboard keyboard("Gyrelle");
  // Answers between which frames the looper has obeyed: it speaks of one message when the one
  // before is done.
  auto step_on_pedal = [&, times = 0]() mutable {
    const int64_t before = musician.now();
    keyboard.Control(64, 127);
    keyboard.Control(64, 0);
    EXPECT_TRUE(looper.WaitForMessage("MIDI: Controller 64 channel 0 value 0", ++times));
    return std::pair<int64_t, int64_t>(before, musician.now() + 4 * kPeriod);
  };
  const auto begin = step_on_pedal();
  musician.Listen(0.1);
  keyboard.Press(60, 100);
  musician.Listen(0.5);
  keyboard.Press(60, 0);
  musician.Listen(0.4);
  const auto end = step_on_pedal();
  musician.Listen(2);  // until the note has died away
  const int64_t shortest = end.first - begin.second, longest = end.second - begin.first;
  const float* const heard = musician.Listen(3.0 * longest / kRate);
  const float* const loudest = std::max_element(heard, heard + longest);  // silence is everywhere
  EXPECT_GT(*loudest, 0.01f);
  const auto again = [=](int64_t i) { return loudest[i]; };
  EXPECT_GT(Find(loudest, again, shortest, longest, longest), 0);
}

TEST(GyrelTest, SaysAtTheEndWhatFoundNoRoom) {
  const house::ScratchFolder home;
  Musician musician;
  Looper looper(home, 150'000);
  ASSERT_TRUE(musician.Connect());
  looper.Press("1");
  musician.Listen(1);
  looper.Press("1");
  ASSERT_TRUE(looper.WaitForMessage("isn't saved!"));
  EXPECT_EQ(looper.End(SIGTERM), 1);
  EXPECT_THAT(looper.GetMessages(),
              HasSubstr("MAIN: end\nMAIN: ERROR: Loop 1 isn't saved: File too large\n"));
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
  // As in testing/with-display. With -displayfd it also leaves no lock file, which would keep a
  // later server with the same process id from starting.
  house::Process display([&] {
    dup2(creat(home.path("display").c_str(), 0600), STDOUT_FILENO);
    const std::string number = ":" + std::to_string(getpid());
    execlp("Xvfb", "Xvfb", number.c_str(), "-displayfd", "1", "-noreset", "-r", nullptr);
    return 127;
  });
  std::string number;
  ASSERT_TRUE(house::WaitFor([&] { return (number = home.read("display")).ends_with('\n'); }));
  setenv("DISPLAY", (":" + number.substr(0, number.size() - 1)).c_str(), 1);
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
