// The server on the sound card's stand-in, which plays into one file and records another.

#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "client/tests/test_server.h"
#include "support/command.h"
#include "support/scratch_folder.h"

namespace {

constexpr int FRAMES = 1024;
// 31744, which fits into 16 bits with either sign. As a multiple of FRAMES it keeps whole lost
// periods recognizable across the wrap.
constexpr int CYCLE = 31 * FRAMES;

/// Sound whose samples count from 1 to CYCLE and start again. No zero is among them, so silence can
/// be told from it. The busiest machine may make the card lose sound, but only whole periods.
class Count {
 public:
  int Next() { return last_ = last_ % CYCLE + 1; }

  // Sorts what was heard into silence, the expected next number, and gaps. A gap is a fault unless
  // it spans whole periods and silence came before it.
  void Hear(int sample) {
    if (sample == 0) {
      silent_ = true;
      pause_ = last_ > 0 ? pause_ + 1 : 0;
      longest_pause_ = std::max<int>(longest_pause_, pause_);
      return;
    }
    pause_ = 0;
    // Counts the numbers left out, across the wrap: after 31744 a 1 gives 31744 % 31744 = 0. After
    // 2048 a 1025, the start of a period played twice, gives 30720: whole periods, yet a fault if
    // no silence came between.
    const int skipped = (sample - last_ - 1 + 2 * CYCLE) % CYCLE;
    if (last_ > 0 && (skipped % FRAMES != 0 || (skipped > 0 && !silent_))) {
      faults_++;
    }
    in_a_row_ = skipped == 0 && !silent_ ? in_a_row_ + 1 : 0;
    longest_ = std::max<int>(longest_, in_a_row_);
    silent_ = false;
    last_ = sample;
  }

  int Faults() const { return faults_; }
  /// The most samples without a gap.
  int Longest() const { return longest_; }
  /// The most silent samples in a row after the first sound.
  int LongestPause() const { return longest_pause_; }
  void Forget() { longest_ = in_a_row_ = 0; }

 private:
  // Atomic, as a client's audio thread calls Hear while the test reads the counts.
  std::atomic<int> last_ = 0, faults_ = 0, in_a_row_ = 0, longest_ = 0;
  std::atomic<int> pause_ = 0, longest_pause_ = 0;
  std::atomic<bool> silent_ = true;
};

/// A client on one of the card's channels: counts to it and listens to its counting.
class Channel {
 public:
  // The second channel counts with the opposite sign. If the channels were swapped, the numbers
  // would run backwards, no two would follow each other, and HearsOn would wait in vain.
  Channel(int number, int sign)
      : player_(("client" + std::to_string(number)).c_str(),
                [this, sign](const float* in, float* out, jack_nframes_t frames) {
                  for (jack_nframes_t i = 0; i < frames; i++) {
                    heard.Hear(static_cast<int>(std::lrint(in[i] * sign * 32768)));
                    // Dividing by 32768 is exact in a float, so each number comes back as itself
                    // through 16 bits or more.
                    out[i] = static_cast<float>(sign * played_.Next()) / 32768;
                  }
                  return 0;
                }) {
    // JACK wants callbacks set before the client is activated. The comma yields the 0 that the
    // callback must return.
    jack_set_xrun_callback(
        player_, [](void* arg) { return static_cast<Channel*>(arg)->xruns++, 0; }, this);
    const std::string name = "client" + std::to_string(number);
    EXPECT_TRUE(player_.Activate());
    EXPECT_TRUE(player_.Connect(("alsa_pcm:capture_" + std::to_string(number)).c_str(),
                                (name + ":in").c_str()));
    EXPECT_TRUE(player_.Connect((name + ":out").c_str(),
                                ("alsa_pcm:playback_" + std::to_string(number)).c_str()));
  }

  bool HearsOn(int periods = 20) {
    heard.Forget();
    return WaitFor([&] { return heard.Longest() >= periods * FRAMES; });
  }
  Player& player() { return player_; }

  Count heard;
  std::atomic<int> xruns = 0;

 private:
  Count played_;
  // The last member, so it is destroyed first, while the counts that its callback uses still
  // exist.
  Player player_;
};

class AlsaDriverTest : public testing::Test {
 protected:
  AlsaDriverTest() {
    std::vector<int16_t> sound;
    Count count;
    for (int i = 0; i < 60 * 48000; i++) {
      const int sample = count.Next();
      sound.push_back(static_cast<int16_t>(sample));
      sound.push_back(static_cast<int16_t>(-sample));
    }
    const uint32_t size = static_cast<uint32_t>(sound.size() * 2);
    // The header has 11 words, 44 bytes: ListenToCard skips as many. Its size field leaves out its
    // first 8 bytes, hence 36.
    const uint32_t header[] = {0x46464952, size + 36, 0x45564157, 0x20746d66, 16,  0x20001,
                               48000,      192000,    0x100004,   0x61746164, size};
    std::ofstream(scratch_.path("in.wav"), std::ios::binary)
        .write(reinterpret_cast<const char*>(header), sizeof header)
        .write(reinterpret_cast<const char*>(sound.data()), size);
    Set("SOUNDCARD_CAPTURE", scratch_.path("in.wav"));
    Set("SOUNDCARD_PLAYBACK", scratch_.path("out.wav"));
    Set("SOUNDCARD_PPM", "300");
    Set("SOUNDCARD_EVENTS", "");
    // The file is not there yet: tests with events write it after their clients have been set up.
    Set("SOUNDCARD_EVENTS_FROM", scratch_.path("ready"));
  }
  static void Set(const char* name, const std::string& value) { setenv(name, value.c_str(), 1); }

  /// Waits until the card has played some periods without a gap, and finds no fault in all that it
  /// has played.
  bool PlaysWell(const std::string& format = "S32_LE", int clients = 2) {
    int faults = 0;
    // Each look reads the file from its start with fresh counts. A fault found once would be found
    // again, so it ends the waiting.
    return WaitFor([&] {
             Count channels[2];
             ListenToCard(format, channels);
             faults = channels[0].Faults() + channels[1].Faults();
             return faults > 0 ||
                    std::all_of(channels, channels + clients, [](const Count& channel) {
                      return channel.Longest() >= 9 * FRAMES;
                    });
           }) &&
           faults == 0;
  }
  void ListenToCard(const std::string& format, Count (&channels)[2]) {
    std::ifstream file(scratch_.path("out.wav"), std::ios::binary);
    const std::string text(std::istreambuf_iterator<char>(file), {});
    if (text.size() <= 44) {
      return;
    }
    const size_t bytes = text[34] / 8;
    for (size_t at = 44, i = 0; at + bytes <= text.size(); at += bytes, i++) {
      int32_t value = 0;
      // Puts the sample into the upper bytes, whatever its width: 3 bytes land at offset 1, and
      // the lowest stays 0.
      memcpy(reinterpret_cast<char*>(&value) + 4 - bytes, &text[at], bytes);
      if (format == "FLOAT_LE") {
        float sample;
        memcpy(&sample, &value, 4);
        value = static_cast<int32_t>(sample * 0x1p31f);
      } else if (format == "S24_LE") {
        // This format keeps its 24 bits in the lower bytes of four, so they are moved up by 8.
        value *= 256;
      }
      // The clients send 16 bits, so the lower half must be 0. A failure leaves only this
      // function.
      ASSERT_EQ(value % 65536, 0);
      channels[i % 2].Hear(value / 65536 * (i % 2 ? -1 : 1));
    }
  }

  const house::ScratchFolder scratch_;
  // It waits for the clients however busy the machine is: the card may lose whole periods only.
  const std::vector<std::string> options_ = {"-m", "-S", "-t", "60000", "-d", "alsa"};
};

TEST_F(AlsaDriverTest, PlaysAndRecordsEverySample) {
  for (const char* format : {"S16_LE", "S24_3LE", "S24_LE", "S32_LE", "FLOAT_LE"}) {
    SCOPED_TRACE(format);
    Set("SOUNDCARD_FORMAT", format);
    TestServer server(options_);
    {
      Channel left(1, 1), right(2, -1);
      EXPECT_TRUE(left.HearsOn() && right.HearsOn());
      EXPECT_EQ(left.heard.Faults() + right.heard.Faults(), 0);
      EXPECT_TRUE(PlaysWell(format));
    }
    EXPECT_EQ(server.End(SIGTERM), 0);
  }
  // The environment outlives this test, and the constructor does not set the format.
  unsetenv("SOUNDCARD_FORMAT");
}

TEST_F(AlsaDriverTest, GoesOnAfterLosses) {
  // The second one meets a card that has just been started again.
  Set("SOUNDCARD_EVENTS", "overrun@20000 overrun@20001 suspend@50000 overrun@60000 short@90000");
  TestServer server(options_);
  {
    Channel left(1, 1), right(2, -1);
    scratch_.write("ready", "");
    // The driver tells of all that was lost up to a Read in one call, so five events may give
    // fewer.
    EXPECT_TRUE(WaitFor([&] { return left.xruns >= 3; }));
    EXPECT_TRUE(left.HearsOn() && right.HearsOn());
    EXPECT_EQ(left.heard.Faults() + right.heard.Faults(), 0);
    // One second at 48000 Hz, the longest pause between tries after sound was lost.
    EXPECT_LT(left.heard.LongestPause(), 48000);
    EXPECT_TRUE(PlaysWell());
  }
  EXPECT_EQ(server.End(SIGTERM), 0);
}

TEST_F(AlsaDriverTest, KeepsTimeWithoutItsCard) {
  Set("SOUNDCARD_EVENTS", "unplug@1024");
  TestServer server(options_);
  Channel client(1, 1);
  EXPECT_TRUE(client.HearsOn(5));
  const int before = client.xruns;
  const std::string ready = scratch_.write("ready", "");
  EXPECT_TRUE(WaitFor([&] { return client.xruns > before; }));
  const auto start = std::chrono::steady_clock::now();
  EXPECT_TRUE(client.player().PlaysOn(60));
  // 60 periods of 1024 frames last 1.28 seconds at 48000 Hz; with nothing to pace it, the server
  // would be through much sooner.
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(1000));

  // It is looked for when the driver starts again.
  client.heard.Forget();
  EXPECT_TRUE(client.player().PlaysOn(5));
  EXPECT_EQ(client.heard.Longest(), 0);
  std::filesystem::remove(ready);
  // Freewheeling does without the driver; leaving it calls Start, which opens the card anew when
  // the old handle fails.
  jack_set_freewheel(client.player(), 1);
  jack_set_freewheel(client.player(), 0);
  EXPECT_TRUE(client.HearsOn(5));
}

TEST_F(AlsaDriverTest, HasTheDirectionsThatItIsAskedFor) {
  // Without an option a direction gets two channels. Nine are asked for in the last case, and the
  // driver lowers that to the eight of the card.
  const struct {
    std::vector<std::string> options;
    std::vector<std::string> ports;
  } cases[] = {
      {{"-i", "1"}, {"alsa_pcm:capture_1", "alsa_pcm:playback_1", "alsa_pcm:playback_2"}},
      {{"-i", "0", "-o", "1"}, {"alsa_pcm:playback_1"}},
      {{"-o", "0"}, {"alsa_pcm:capture_1", "alsa_pcm:capture_2"}},
      {{"-i", "0", "-o", "9"},
       {"alsa_pcm:playback_1", "alsa_pcm:playback_2", "alsa_pcm:playback_3", "alsa_pcm:playback_4",
        "alsa_pcm:playback_5", "alsa_pcm:playback_6", "alsa_pcm:playback_7",
        "alsa_pcm:playback_8"}},
  };
  for (const auto& [options, ports] : cases) {
    std::vector<std::string> all = options_;
    all.insert(all.end(), options.begin(), options.end());
    TestServer server(all);
    Player client("client");
    EXPECT_TRUE(client.Activate() && client.PlaysOn(5));
    const char** names = jack_get_ports(client, "alsa_pcm", nullptr, 0);
    ASSERT_NE(names, nullptr);
    std::vector<std::string> found;
    for (const char** name = names; *name; name++) {
      found.push_back(*name);
    }
    free(names);
    EXPECT_EQ(found, ports);
  }
}

TEST_F(AlsaDriverTest, ChangesItsPeriod) {
  for (const bool sync : {true, false}) {
    std::vector<std::string> options = options_;
    if (!sync) {
      // Takes out -S, the synchronous mode. Then the card plays what was made a period before,
      // which doubles the playback latency below: 2048 for periods of 1024.
      options.erase(options.begin() + 1);
    }
    TestServer server(options);
    {
      Channel client(1, 1);
      const auto latency = [&](const char* port) {
        return jack_port_get_latency(jack_port_by_name(client.player(), port));
      };
      EXPECT_EQ(latency("alsa_pcm:capture_1"), 1024u);
      EXPECT_EQ(latency("alsa_pcm:playback_1"), sync ? 1024u : 2048u);
      EXPECT_EQ(jack_set_buffer_size(client.player(), 2048), 0);
      EXPECT_EQ(latency("alsa_pcm:capture_2"), 2048u);
      EXPECT_EQ(latency("alsa_pcm:playback_2"), sync ? 2048u : 4096u);
      EXPECT_TRUE(client.HearsOn());
      EXPECT_TRUE(PlaysWell("S32_LE", 1));
    }
    EXPECT_EQ(server.End(SIGTERM), 0);
  }
}

TEST_F(AlsaDriverTest, PlaysNothingTwice) {
  // 8192 frames last 171 ms at 48000 Hz, and the card holds two periods. A delay of 250 ms is
  // longer than one and shorter than both; 130 ms is within one, but past the 100 ms that -t
  // allows a client.
  const struct {
    std::vector<std::string> options;
    int delay;   // microseconds: a client is late, the card still has sound
    bool xruns;  // the clients are told
  } cases[] = {{{"-m", "-t", "500", "-d", "alsa", "-p", "8192"}, 250'000, true},
               {{"-m", "-S", "-t", "100", "-d", "alsa", "-p", "8192"}, 130'000, false}};
  for (const auto& [options, delay, xruns] : cases) {
    SCOPED_TRACE(delay);
    TestServer server(options);
    {
      Channel client(1, 1);
      std::atomic<int> waits = 0;
      Player slow("slow", [&](const float*, float* out, jack_nframes_t frames) {
        std::fill_n(out, frames, 0.0f);
        if (waits > 0) {
          usleep(delay);
          waits--;
        }
        return 0;
      });
      // The connection makes client1 wait for slow in each period; slow's silence adds nothing to
      // the numbers it hears.
      EXPECT_TRUE(slow.Activate() && slow.Connect("slow:out", "client1:in"));
      for (int i = 0; i < 3; i++) {
        EXPECT_TRUE(client.HearsOn(16));
        const int before = client.xruns;
        waits = 1;
        EXPECT_TRUE(WaitFor([&] {
          if (waits > 0) return false;
          if (!xruns || client.xruns > before) return true;
          waits = 1;  // the driver was just as late
          return false;
        }));
      }
      // A period sent twice steps back in the count without silence before it, which Hear takes
      // for a fault.
      EXPECT_TRUE(PlaysWell("S32_LE", 1));
    }
    EXPECT_EQ(server.End(SIGTERM), 0);
  }
}

TEST_F(AlsaDriverTest, SaysWhyACardIsOfNoUse) {
  for (const char* options : {"-d nowhere", "-r 1007", "-i 0 -o 0"}) {
    const house::Outcome run = house::Run(std::string("tessaly -m -d alsa ") + options);
    EXPECT_EQ(run.status, 1);
    EXPECT_THAT(run.output, testing::HasSubstr("Cannot use the sound card"));
    // CardStream::Reopen silences ALSA's own messages while it tries the card.
    EXPECT_THAT(run.output, testing::Not(testing::HasSubstr("ALSA lib")));
  }
}

}  // namespace
