#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <functional>
#include <optional>
#include <stdexcept>

#include "support/command.h"
#include "support/running_program.h"
#include "tools/common/tests/test_client.h"

using house::WaitFor;
using testing::HasSubstr;

namespace {

constexpr int SERVER_RATE = 48000;
constexpr double PITCH = 997;

/// Seconds of the longest piece of the sine without a click.
double Longest(const std::vector<float>& sound, int rate) {
  const double next = 2 * std::cos(2 * M_PI * PITCH / rate);
  size_t begin = 0, longest = 0;
  for (size_t i = 1; i + 1 < sound.size(); ++i) {
    const bool click = std::abs(sound[i - 1] + sound[i + 1] - next * sound[i]) > 1e-3;
    if (click || (sound[i - 1] == 0 && sound[i] == 0)) begin = i;
    longest = std::max(longest, i - begin);
  }
  return static_cast<double>(longest) / rate;
}

/// The time of a stand-in sound card (SOUNDCARD_CLOCK), in a file of its own.
class CardClock {
 public:
  explicit CardClock(const std::string& path) {
    const int file = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (ftruncate(file, sizeof *time_) != 0) throw std::runtime_error("No clock can be made.");
    time_ = static_cast<std::atomic<int64_t>*>(
        mmap(nullptr, sizeof *time_, PROT_WRITE, MAP_SHARED, file, 0));
    close(file);
  }
  ~CardClock() { munmap(time_, sizeof *time_); }
  CardClock(const CardClock&) = delete;
  CardClock& operator=(const CardClock&) = delete;

  void Set(double seconds) { *time_ = static_cast<int64_t>(seconds * 1e9); }

 private:
  std::atomic<int64_t>* time_;
};

/// Pcmtether with a sound card of its own, which records a sine, and a client that plays one. The
/// card's time is that of the audio server, so that no delay of a busy machine is heard.
class Tether {
 public:
  struct Options {
    std::string line = {};   // of Pcmtether
    int rate = SERVER_RATE;  // the card's
    std::string card = {};   // what makes it special
    int silence = 0;         // seconds before both sines
    int period = 4096;       // the server's
  };

  explicit Tether(const Options& options)
      : rate_(options.rate),
        client_(("client" + std::to_string(++count)).c_str(), 1, 1,
                [this, silence = options.silence](size_t frame, size_t) {
                  clock_.Set(static_cast<double>(frame) / SERVER_RATE);
                  if (!connected_) begin_ = frame;
                  const double time = static_cast<double>(frame - begin_) / SERVER_RATE;
                  return time < silence ? 0 : 0.5 * std::sin(2 * M_PI * PITCH * time);
                }) {
    jack_set_buffer_size(client_.client(), options.period);
    const std::string in = folder_.path("in.wav"), name = "tether" + std::to_string(count);
    const auto sox =
        house::Run("sox -n -D -b 16 -r " + std::to_string(rate_) + " " + in + " synth 60 sine " +
                   std::to_string(PITCH) + " vol 0.5 pad " + std::to_string(options.silence));
    EXPECT_EQ(sox.output, "");
    client_.SlowDown(100);  // The card's silence shall not be over before the program runs.
    program_.emplace(
        "env LD_LIBRARY_PATH=\"$HOUSE_BUILD/lib\" SOUNDCARD_CLOCK=" + folder_.path("clock") +
        " SOUNDCARD_CAPTURE=" + in + " SOUNDCARD_PLAYBACK=" + folder_.path("out.wav") + " " +
        options.card + " Pcmtether -j " + name + " " + options.line);
    const std::string client = jack_get_client_name(client_.client());
    card_ = name + ":capture_1";
    ear_ = client + ":in_1";
    // In this order, the client is the first in each period: it sets the card's time.
    EXPECT_TRUE(client_.Connect(client + ":out_1", name + ":playback_1"));
    EXPECT_TRUE(client_.Connect(card_, ear_));
    client_.SlowDown(0);
    connected_ = true;
  }

  house::RunningProgram& program() { return *program_; }

  /// Waits for what happens within 30 seconds of sound. On a busy machine these take longer.
  template <class Condition>
  bool Becomes(Condition condition) const {
    const size_t end = client_.Frames() + 30 * SERVER_RATE;
    while (!condition()) {
      const size_t frames = client_.Frames();
      if (frames > end || !WaitFor([&] { return client_.Frames() > frames; })) return false;
    }
    return true;
  }
  /// Waits until both directions have had so many seconds without a click.
  bool Carries(double seconds) const {
    return Becomes([&] {
      return Longest(client_.Heard(), SERVER_RATE) >= seconds &&
             Longest(Played(), rate_) >= seconds;
    });
  }
  /// Whether it goes on without clicks and in tune when the server has another period.
  bool FollowsPeriod(jack_nframes_t frames) {
    jack_set_buffer_size(client_.client(), frames);
    const size_t before = client_.Heard().size();
    std::vector<float> heard;
    const bool goes_on = Becomes([&] {
      heard = client_.Heard();
      return Longest({heard.begin() + before, heard.end()}, SERVER_RATE) >= 1.1;
    });
    // After a second the sine is where it was.
    const auto last = heard.end() - SERVER_RATE / 100;
    return goes_on && std::equal(last, heard.end(), last - SERVER_RATE,
                                 [](float a, float b) { return std::abs(a - b) < 0.05; });
  }
  /// Whether who connects to the card after a pause hears it at once, and nothing old before.
  bool WakesForListeners() {
    jack_client_t* const client = client_.client();
    jack_set_freewheel(client, 1);  // The pause is over in a moment.
    client_.SlowDown(10);
    jack_disconnect(client, card_.c_str(), ear_.c_str());
    const size_t pause = client_.Frames();
    Becomes([&] { return client_.Frames() > pause + 25 * SERVER_RATE; });
    const size_t silence = client_.Frames();
    client_.Connect(card_, ear_);
    jack_port_connected(jack_port_by_name(client, ear_.c_str()));  // waits until it has an effect
    const size_t latest = client_.Frames() + 2 * jack_get_buffer_size(client);
    if (!Becomes([&] { return client_.Heard().size() > latest + SERVER_RATE; })) return false;
    const std::vector<float> heard = client_.Heard();
    const auto first = std::find_if(heard.begin() + silence, heard.end(), std::identity());
    return first <= heard.begin() + latest &&
           Longest({first, first + SERVER_RATE}, SERVER_RATE) > 0.9999;
  }
  /// Frames of the shortest sound that was heard before a silence.
  size_t Shortest() const {
    size_t shortest = SIZE_MAX, sound = 0, silence = 0;
    for (const float sample : client_.Heard()) {
      silence = sample == 0 ? silence + 1 : 0;
      if (silence == 0) ++sound;
      if (silence == 100 && sound > 0) shortest = std::min(shortest, std::exchange(sound, 0));
    }
    return shortest;
  }
  /// Waits until the program has printed this so often.
  bool Says(const std::string& text, int times = 1) const {
    return Becomes([&] { return program_->Count(text) >= times; });
  }

 private:
  /// The card's first channel.
  std::vector<float> Played() const {
    const std::string file = folder_.read("out.wav");
    std::vector<float> sound;
    for (size_t at = 44; at + 4 <= file.size(); at += 4) {
      int16_t sample;
      std::memcpy(&sample, &file[at], sizeof sample);
      sound.push_back(sample / 32768.0f);
    }
    return sound;
  }

  static inline int count = 0;
  const house::ScratchFolder folder_;
  const int rate_;
  std::string card_, ear_;  // the ports between which its sound comes in
  CardClock clock_{folder_.path("clock")};
  std::atomic<bool> connected_ = false;
  size_t begin_ = 0;  // the audio thread's: the first frame since then
  TestClient client_;
  std::optional<house::RunningProgram> program_;
};

}  // namespace

// Their clocks are so wrong that without a correction there was a click every three seconds.
TEST(Pcmtether, CarriesSoundBetweenClocks) {
  Tether same({.line = "-f 5", .card = "SOUNDCARD_PPM=12000"});
  Tether slower({.line = "-f 5 -r 44100 -p 256", .rate = 44100, .card = "SOUNDCARD_PPM=-12000"});
  Tether faster({.line = "-f 1 -r 96000", .rate = 96000, .card = "SOUNDCARD_PPM=12000"});
  for (Tether* tether : {&same, &slower, &faster}) {
    EXPECT_TRUE(tether->Carries(4)) << tether->program().Output();
    EXPECT_EQ(tether->program().End(SIGTERM), 0);
  }
}

TEST(Pcmtether, GoesOnAfterLosses) {
  // The card is opened anew after the last one, and all of them come again.
  Tether tether({.card = "SOUNDCARD_UNREADY=2 "
                         "SOUNDCARD_EVENTS='overrun@30000 suspend@50000 unplug@70000'"});
  for (const std::string direction : {"capture", "playback"}) {
    for (const std::string& loss : {"ALSA buffer underrun in " + direction + " for tether",
                                    "ALSA buffer suspend in " + direction + " for tether",
                                    "ALSA " + direction + " device lost for tether"}) {
      EXPECT_TRUE(tether.Says(loss, 2)) << loss;
    }
  }
  // What is in the way after a loss is said once.
  const int complaints =
      tether.program().Count("Unable to set hw params: Device or resource busy\n");
  EXPECT_GE(complaints, 1);
  EXPECT_LE(complaints, tether.program().Count("device lost"));
  EXPECT_TRUE(tether.Carries(0.3));
  EXPECT_EQ(tether.program().End(SIGINT), 0);
}

TEST(Pcmtether, GoesOnWithAnotherPeriod) {
  Tether tether({.line = "-n 4", .period = 1024});
  EXPECT_TRUE(tether.Carries(0.3));
  EXPECT_TRUE(tether.FollowsPeriod(256));
  EXPECT_EQ(tether.Shortest(), SIZE_MAX);  // For a shorter one the card needn't be opened anew.
  for (const int period : {2048, 1024, 8192}) {
    EXPECT_TRUE(tether.FollowsPeriod(period)) << period << "\n" << tether.program().Output();
  }
}

TEST(Pcmtether, ForgetsALostCardsSound) {
  const house::ScratchFolder scratch;
  // It begins with silence whenever it is opened.
  Tether tether(
      {.card = "SOUNDCARD_EVENTS=unplug@70000 SOUNDCARD_EVENTS_FROM=" + scratch.path("connected"),
       .silence = 1});
  scratch.write("connected", "");
  EXPECT_TRUE(tether.Says("ALSA capture device lost", 2));
  EXPECT_GT(tether.Shortest(), 1000);
}

TEST(Pcmtether, SleepsWhileThereIsSilence) {
  Tether tether({.silence = 15});
  EXPECT_TRUE(tether.Says("switching on capture\n"));
  EXPECT_TRUE(tether.Says("switching on playback\n"));
  EXPECT_TRUE(tether.Carries(1));
  EXPECT_TRUE(tether.WakesForListeners());
}

TEST(Pcmtether, LosesTheServer) {
  const house::ScratchFolder scratch;
  scratch.write("line", R"sh(
    trap 'kill $(jobs -p); wait' EXIT
    serve() {
      tessaly -m -S -d timer >server 2>&1 & server=$!
      until [ -S /dev/shm/jack_0 ]; do sleep 0.01; done
    }
    says() { until grep -q "$1" log; do sleep 0.01; done; }
    tether() {
      : >log
      Pcmtether -v $1 >>log 2>&1 & tether=$!
      says "^delay"  # It moves sound.
      kill $server
      wait $server
    }
    serve
    tether
    wait $tether || exit
    grep -v "^res" log

    serve
    tether -z
    says "JACK setup failed, waiting..."
    : >log
    serve
    says "^delay"
    kill $tether
    wait $tether
)sh");
  const auto outcome = house::Run(
      "cd " + scratch.path() +
      "; export LD_LIBRARY_PATH=\"$HOUSE_BUILD/lib\"; timeout 600 private-space bash line");
  EXPECT_EQ(outcome.status, 0) << scratch.read("log");
  EXPECT_THAT(outcome.output, HasSubstr("jack_shutdown called\n"));
  EXPECT_THAT(outcome.output, HasSubstr("unloading\nINFO: jack-loader: unloaded\n"));
}

TEST(Pcmtether, CommandLines) {
  const house::ScratchFolder scratch;
  std::filesystem::create_symlink(house::BuildFolder() + "/testing/libhardware.so",
                                  scratch.path("libjack.so.1"));
  const struct {
    std::string line, message;
    int status;
  } cases[] = {
      {"Pcmtether -c", "Option -c requires an operand\nusage: Pcmtether [options]\n", 2},
      {"Pcmtether -x -v", "Unrecognized option: -x\nusage: ", 2},
      {"Pcmtether -c 0", "usage: ", 2},
      {"Pcmtether -p -256", "usage: ", 2},
      {"Pcmtether hw:1", "usage: ", 2},
      {"private-space Pcmtether",
       "duplicate client name, or jack server not running?\nJACK setup failed\n", 1},
      {"SOUNDCARD_FORMAT=S24_3LE Pcmtether -d hw:1",
       "Sample format not available: Invalid argument\nSetting of hwparams failed: Invalid "
       "argument\nPcmtether: hw:1 doesn't offer what is needed; this one converts: -d plughw:1\n",
       1},
      {"LD_LIBRARY_PATH=" + scratch.path() + " Pcmtether",
       "WARNING: jack-loader: Failed to locate symbol jack_client_new: ", 1},
  };
  for (const auto& [line, message, status] : cases) {
    const auto outcome = house::Run("export LD_LIBRARY_PATH=\"$HOUSE_BUILD/lib\"; " + line);
    EXPECT_EQ(outcome.status, status) << line;
    EXPECT_THAT(outcome.output, HasSubstr(message));
  }
}
