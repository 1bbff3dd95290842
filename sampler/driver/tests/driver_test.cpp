// The sampler as it is played: notes come from the MIDI sequencer, and what arrives at the audio
// server or the sound card is compared with what the engine renders by itself.

#include "sampler/driver/driver.h"

#include <gmock/gmock.h>
#include <gtk/gtk.h>
#include <jack/jack.h>

#include <algorithm>
#include <cmath>
#include <mutex>
#include <optional>
#include <thread>

#include "sampler/driver/midi.h"
#include "sampler/engine/tests/engine_fixture.h"
#include "support/audio_server.h"
#include "support/keyboard.h"
#include "tempo.h"

namespace {

using house::WaitFor;
using std::filesystem::file_size;
using testing::HasSubstr;

constexpr int kFrames = 50'000;

/// Listens to both outputs of the sampler.
class Listener {
 public:
  Listener() : client_(jack_client_new("listener")) {
    for (const char* name : {"left", "right"}) {
      ports_.push_back(
          jack_port_register(client_, name, JACK_DEFAULT_AUDIO_TYPE, JackPortIsInput, 0));
    }
    jack_set_process_callback(client_, Process, this);
    jack_activate(client_);
    EXPECT_EQ(jack_connect(client_, "carvex:out_left", "listener:left"), 0);
    EXPECT_EQ(jack_connect(client_, "carvex:out_right", "listener:right"), 0);
    EXPECT_EQ(jack_port_connected(ports_[1]), 1);  // waits until it is
  }
  ~Listener() { jack_client_close(client_); }

  operator jack_client_t*() const { return client_; }

  /// Takes down the next frames from the first sound on.
  void Start() { heard_ = 0; }
  /// Waits until it has so many, kFrames at most.
  std::vector<float> Hear(int frames) {
    EXPECT_TRUE(WaitFor([=, this] { return heard_ >= frames; }));
    return {sound_.begin(), sound_.begin() + 2 * frames};
  }

 private:
  static int Process(jack_nframes_t frames, void* arg) {
    auto& [client, ports, sound, heard] = *static_cast<Listener*>(arg);
    const auto buffer = [&](int side) {
      return static_cast<const float*>(jack_port_get_buffer(ports[side], frames));
    };
    const float *left = buffer(0), *right = buffer(1);
    int count = heard;
    if (count == kFrames) return 0;  // Writing it back could undo a Start that comes just now.
    for (jack_nframes_t i = 0; i < frames && count < kFrames; ++i) {
      if (count == 0 && left[i] == 0) continue;
      sound[2 * count] = left[i];
      sound[2 * count + 1] = right[i];
      ++count;
    }
    heard = count;
    return 0;
  }

  jack_client_t* const client_;
  std::vector<jack_port_t*> ports_;
  std::vector<float> sound_ = std::vector<float>(2 * kFrames);
  std::atomic<int> heard_ = kFrames;
};

/// Says where two sounds part.
testing::AssertionResult AreEqual(const std::vector<float>& heard,
                                  const std::vector<float>& played) {
  if (heard == played) return testing::AssertionSuccess();
  const auto both = std::mismatch(heard.begin(), heard.end(), played.begin(), played.end());
  return testing::AssertionFailure()
         << "from frame " << (both.first - heard.begin()) / 2 << " of " << heard.size() / 2;
}

/// The first widget of a driver's panel that is wanted.
template <class Wanted>
GtkWidget* Find(GtkWidget* widget, Wanted wanted) {
  if (wanted(widget)) return widget;
  if (!GTK_IS_CONTAINER(widget)) return nullptr;
  GList* const children = gtk_container_get_children(GTK_CONTAINER(widget));
  GtkWidget* found = nullptr;
  for (GList* child = children; child && !found; child = child->next) {
    found = Find(static_cast<GtkWidget*>(child->data), wanted);
  }
  g_list_free(children);
  return found;
}

void Click(int driver, const std::string& label) {
  gtk_button_clicked(GTK_BUTTON(Find(driver_get_widget(driver), [&](GtkWidget* widget) {
    return GTK_IS_BUTTON(widget) && gtk_button_get_label(GTK_BUTTON(widget)) == label;
  })));
}

class DriverTest : public EngineTest {
 protected:
  DriverTest() {
    static std::once_flag once;
    std::call_once(once, [] {
      gtk_init(nullptr, nullptr);
      driver_init();
    });
    mixer_set_volume(1);
    EXPECT_EQ(midi_start(), 0);
  }
  ~DriverTest() override {
    driver_stop();
    midi_stop();
  }

  /// What the engine makes of a note at that rate: each frame has a value of its own, some of them
  /// beyond full scale. No driver may run.
  std::vector<float> Sound(int rate) {
    std::vector<float> values(2 * kFrames);
    for (size_t i = 0; i < values.size(); ++i) {
      values[i] = static_cast<float>(1.1 * std::sin(1 + 0.01 * i * (1 + i % 2)));
    }
    patch_set_samplerate(rate);
    const std::string file = WriteSound(folder_.path("test.wav"), values, 2, rate);
    EXPECT_EQ(patch_sample_load(patch_create("test"), file), 0);
    mixer_flush();
    mixer_note_on(0, 60, 1);
    mixer_mixdown(values.data(), kFrames, ticks_get_ticks() + kFrames);
    return values;
  }
};

TEST_F(DriverTest, TheAudioServerGetsWhatTheEnginePlays) {
  testing::internal::CaptureStderr();
  EXPECT_EQ(driver_start(0), -1);
  EXPECT_THAT(
      testing::internal::GetCapturedStderr(),
      HasSubstr("start: Failed to create new jack client.  Is the audio server running?\n"));
  EXPECT_THAT(driver_get_status(), HasSubstr("not running: Failed to create new jack client."));

  const std::vector<float> sound = Sound(48000);
  std::optional<house::AudioServer> server(std::in_place, 256, 5000);
  jack_client_t* const other = jack_client_new("carvex");
  EXPECT_EQ(driver_start(0), -1);
  EXPECT_THAT(driver_get_status(), HasSubstr("Another sampler has its name"));
  jack_client_close(other);
  ASSERT_EQ(driver_start(0), 0);
  EXPECT_EQ(driver_start(2), -1);
  EXPECT_EQ(driver_get_status(), "running");
  house::Keyboard keyboard("Carvex Sampler");
  {
    Listener listener;
    listener.Start();
    keyboard.Press(60);
    for (const int period : {512, 8192, 16, 256}) {
      listener.Hear(kFrames / period);
      EXPECT_EQ(jack_set_buffer_size(listener, period), 0);
    }
    EXPECT_TRUE(AreEqual(listener.Hear(kFrames), sound));
    server->End(SIGKILL);
  }
  EXPECT_TRUE(
      WaitFor([] { return driver_get_status() == "not running: The audio server has ended"; }));
  server.emplace();
  Click(0, "Reconnect");
  Listener listener;
  listener.Start();
  keyboard.Press(60);
  EXPECT_TRUE(AreEqual(listener.Hear(kFrames), sound));
}

TEST_F(DriverTest, TheTransportSetsTheTempoOnDemand) {
  const house::AudioServer server(256, 5000);
  ASSERT_EQ(driver_start(0), 0);
  jack_client_t* const master = jack_client_new("master");
  double tempo = 100;
  const auto fill = [](jack_transport_state_t, jack_nframes_t, jack_position_t* position, int,
                       void* arg) {
    position->valid = JackPositionBBT;
    position->beats_per_minute = *static_cast<double*>(arg);
  };
  ASSERT_EQ(jack_set_timebase_callback(master, 0, fill, &tempo), 0);
  ASSERT_EQ(jack_activate(master), 0);
  jack_transport_start(master);
  const uint32_t expected = ExpectTempo(100);
  Click(0, "Sync to JACK Transport instead of MIDI");
  EXPECT_TRUE(WaitFor([&] { return SyncedLfoSpeed() == expected; }));
  Click(0, "Sync to JACK Transport instead of MIDI");
  EXPECT_FALSE(jack_sync);
  jack_client_close(master);
}

TEST_F(DriverTest, TheSoundCardGetsWhatTheEnginePlays) {
  const std::string tape = folder_.path("tape.wav");
  setenv("SOUNDCARD_PLAYBACK", tape.c_str(), 1);
  setenv("SOUNDCARD_EVENTS", "overrun@20000 short@30000 suspend@40000", 1);
  const struct {
    std::string format, rate;
    float most;
    int unit;  // of a 32-bit number
  } cases[] = {{"S16LE", "44100", 32767, 1 << 16}, {"S24LE", "96000", 8388607, 1 << 8}};
  for (const auto& [format, rate, most, unit] : cases) {
    const std::vector<float> sound = Sound(std::stoi(rate));
    Click(1, format);
    Click(1, rate);
    ASSERT_EQ(driver_start(1), 0);
    house::Keyboard("Carvex Sampler").Press(60);
    constexpr size_t kHeader = 44, kMostBytes = 8;  // of a frame
    size_t first = 0;                               // byte that isn't silent
    EXPECT_TRUE(WaitFor([&] {
      first = folder_.read("tape.wav").find_first_not_of('\0', kHeader);
      return first != std::string::npos;
    }));
    EXPECT_TRUE(WaitFor([&] { return file_size(tape) >= first + kMostBytes * kFrames; }));
    driver_stop();

    SF_INFO info{};
    SNDFILE* const file = sf_open(tape.c_str(), SFM_READ, &info);
    EXPECT_EQ(info.samplerate, std::stoi(rate));
    std::vector<int> played(2 * info.frames);
    sf_read_int(file, played.data(), played.size());
    sf_close(file);
    const auto start = std::find_if(played.begin(), played.end(), [](int x) { return x != 0; });
    ASSERT_GE(played.end() - start, 2 * kFrames);
    std::vector<float> heard(start, start + 2 * kFrames), wanted;
    for (const float value : sound) {
      wanted.push_back(unit * std::trunc(std::clamp(value * most, -most - 1, most)));
    }
    EXPECT_TRUE(AreEqual(heard, wanted)) << format;
  }
  unsetenv("SOUNDCARD_PLAYBACK");
  unsetenv("SOUNDCARD_EVENTS");
}

TEST_F(DriverTest, ASoundCardThatWasLostPlaysAgainAfterARestart) {
  const std::string tape = folder_.path("tape.wav");
  setenv("SOUNDCARD_PLAYBACK", tape.c_str(), 1);
  setenv("SOUNDCARD_EVENTS", "unplug@10000", 1);
  ASSERT_EQ(driver_start(1), 0);
  const auto is_closed = [&tape] {
    SF_INFO info{};
    sf_close(sf_open(tape.c_str(), SFM_READ, &info));
    return info.frames > 0;
  };
  EXPECT_TRUE(WaitFor(is_closed));
  EXPECT_THAT(driver_get_status(), HasSubstr("not running: Unrecognized error code ("));
  unsetenv("SOUNDCARD_EVENTS");
  Click(1, "Restart");
  EXPECT_FALSE(is_closed());
  EXPECT_TRUE(WaitFor([&tape] { return file_size(tape) > 100'000; }));
  unsetenv("SOUNDCARD_PLAYBACK");

  GtkEntry* const device =
      GTK_ENTRY(Find(driver_get_widget(1), [](GtkWidget* widget) { return GTK_IS_ENTRY(widget); }));
  gtk_entry_set_text(device, "none");
  testing::internal::CaptureStderr();
  EXPECT_EQ(driver_start(1), -1);
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              HasSubstr("start: Failed to open device none for playback (No such file or directory)"
                        "\nstart: Failed to initialize\n"));
  EXPECT_THAT(driver_get_status(), HasSubstr("Failed to open device none for playback"));
  gtk_entry_set_text(device, "plughw:0");
}

TEST_F(DriverTest, TheSoundCardChangesItsRateWhileNotesArrive) {
  Sound(44100);
  ASSERT_EQ(driver_start(1), 0);
  std::atomic<bool> ended = false;
  std::thread player([&ended] {
    house::Keyboard keyboard("Carvex Sampler");
    for (int i = 0; !ended; ++i) {
      keyboard.Press(60, 100 * (i % 2));
      std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
  });
  for (const std::string rate : {"96000", "44100", "96000"}) {
    Click(1, rate);
    Click(1, "Restart");
    EXPECT_EQ(ticks_get_samplerate(), std::stoi(rate));
  }
  ended = true;
  player.join();
}

}  // namespace
