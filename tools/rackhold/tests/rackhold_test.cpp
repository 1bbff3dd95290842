/*
 * Tests the host at several depths: its parts directly, a Rack with a real MIDI input but no audio
 * server, and the whole program, with a keyboard, a JACK client that listens and GUIs made here
 * that speak OSC. Alone renders with the bare plug-in what the host's output is compared with. A
 * replacement for one ALSA function counts events, so that tests can tell when the input thread
 * has dealt with what was sent.
 */
#include <alsa/asoundlib.h>
#include <dlfcn.h>
#include <dssi.h>
#include <gmock/gmock.h>
#include <lo/lo.h>
#include <tessaly/limits.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <optional>

#include "basics/osc_port.h"
#include "support/command.h"
#include "support/keyboard.h"
#include "support/running_program.h"
#include "tools/common/tests/lost_server.h"
#include "tools/common/tests/test_client.h"
#include "tools/rackhold/message_buffer.h"
#include "tools/rackhold/midi_input.h"
#include "tools/rackhold/rack.h"

using house::Keyboard;
using house::WaitFor;
using testing::HasSubstr;

namespace {

// events_taken counts the channel events that were read. events_done follows when the next one is
// asked for, since only then is the reader through with the earlier ones. Tests send, then wait
// until events_done has the number they expect.
std::atomic<int> events_taken = 0, events_done = 0;
std::atomic<bool> input_was_lost = false;

}  // namespace

/// Takes the place of the library's own, to count, and to say what that says when the sequencer's
/// queue was full.
extern "C" int snd_seq_event_input(snd_seq_t* sequencer, snd_seq_event_t** event) {
  static const auto input =
      reinterpret_cast<decltype(&snd_seq_event_input)>(dlsym(RTLD_NEXT, "snd_seq_event_input"));
  events_done = events_taken.load();
  // Comes before the read, so the event that woke the reader stays in the sequencer for the next
  // call. The exchange makes the loss happen once.
  if (input_was_lost.exchange(false)) return -ENOSPC;
  const int result = input(sequencer, event);
  // Others, such as news of ports and subscriptions, would spoil the count of what a test sent.
  if (result >= 0 && snd_seq_ev_is_channel_type(*event)) ++events_taken;
  return result;
}

namespace {

std::string SynthPath() { return house::BuildFolder() + "/tests/dssi/test_synth.so"; }

/// The host with the test plug-ins in its path. A GUI's file can be added before it starts.
class Rackhold {
 public:
  // The host looks for a GUI's folder beside the library as it found it, thus beside the link,
  // where a test can write.
  Rackhold() { std::filesystem::create_symlink(SynthPath(), folder_.path("test_synth.so")); }

  void Start(const std::string& line) {
    program_.emplace("env DSSI_PATH=" + folder_.path() + " " + line);
    ASSERT_TRUE(program_->Says("host: Ready\n")) << program_->Output();
  }
  const house::ScratchFolder& folder() const { return folder_; }
  house::RunningProgram& program() { return *program_; }

  /// Where the GUI of the nth instance finds the host.
  std::string Url(int n = 0) {
    const std::string output = program_->Output(), text = "OSC URL is:\n";
    // Each heading is followed by a URL on a line of its own; n headings are skipped, so 1 gives
    // the second instance's.
    size_t at = output.find(text);
    while (n-- > 0) at = output.find(text, at + 1);
    at += text.size();
    return output.substr(at, output.find('\n', at) - at);
  }

 private:
  house::ScratchFolder folder_;
  std::optional<house::RunningProgram> program_;
};

/// What the test plug-in renders without any host, while it holds a note.
std::vector<float> Alone(unsigned long bank, unsigned long program, int note, size_t frames) {
  const auto descriptor = reinterpret_cast<DSSI_Descriptor_Function>(
      dlsym(dlopen(SynthPath().c_str(), RTLD_NOW), "dssi_descriptor"));
  const DSSI_Descriptor& synth = *descriptor(0);
  const LADSPA_Handle handle = synth.LADSPA_Plugin->instantiate(synth.LADSPA_Plugin, 48000);
  std::vector<float> in(frames), out(frames);
  float gain = 1, pitch = 0;
  float* const ports[] = {in.data(), out.data(), &gain, &pitch};
  for (int port = 0; port < 4; ++port) synth.LADSPA_Plugin->connect_port(handle, port, ports[port]);
  synth.select_program(handle, bank, program);
  // All zero, so the tick is 0 and the note begins in the first frame.
  snd_seq_event_t event = {};
  snd_seq_ev_set_noteon(&event, 0, note, 100);
  synth.run_synth(handle, frames, &event, 1);
  synth.LADSPA_Plugin->cleanup(handle);
  return out;
}

bool Hears(const TestClient& ear, const std::vector<float>& sound) {
  // Where in the recording the sound begins isn't known, so it may lie anywhere, but in one piece
  // and with every sample equal.
  return WaitFor([&] {
    const std::vector<float> heard = ear.Heard();
    return std::search(heard.begin(), heard.end(), sound.begin(), sound.end()) != heard.end();
  });
}

/// A plug-in's GUI, as the host sees it.
class Gui {
 public:
  /// It doesn't say "update" by itself.
  explicit Gui(const std::string& host_url)
      : server_(lo_server_new(AnyOscPort(), nullptr)),
        host_(lo_address_new_from_url(host_url.c_str())) {
    char* const path = lo_url_get_path(host_url.c_str());
    path_ = path;
    free(path);
    // Null for path and types accepts every message. Each becomes a line such as "/gui/control 2
    // 0.500000": integers without decimals, floats with six.
    lo_server_add_method(
        server_, nullptr, nullptr,
        [](const char* path, const char* types, lo_arg** arguments, int count, lo_message,
           void* gui) {
          std::string& log = static_cast<Gui*>(gui)->log_;
          log += path;
          for (int i = 0; i < count; ++i) {
            log += ' ';
            if (types[i] == 's') {
              log += reinterpret_cast<const char*>(arguments[i]);
              continue;
            }
            const double number = lo_hires_val(static_cast<lo_type>(types[i]), arguments[i]);
            log +=
                types[i] == 'i' ? std::to_string(static_cast<int>(number)) : std::to_string(number);
          }
          log += '\n';
          return 0;
        },
        this);
  }
  ~Gui() {
    lo_server_free(server_);
    lo_address_free(host_);
  }

  template <class... Values>
  void Send(const char* method, const char* types, Values... values) {
    // Sent through the GUI's own server, so that the host sees as sender the same port that Update
    // gives in its URL.
    lo_send_from(host_, server_, LO_TT_IMMEDIATE, (path_ + "/" + method).c_str(), types, values...);
  }
  void Update() {
    Send("update", "s",
         ("osc.udp://localhost:" + std::to_string(lo_server_get_port(server_)) + "/gui").c_str());
  }

  /// Whether these are the next messages.
  bool Gets(const std::string& messages) {
    // Takes in what has come until there is enough text. Then the whole log must agree, so a
    // message too many that is there already fails as well. The log is emptied in either case, and
    // the next call starts afresh.
    WaitFor([&] {
      while (lo_server_recv_noblock(server_, 0) > 0) {
      }
      return log_.size() >= messages.size();
    });
    const std::string log = std::exchange(log_, "");
    EXPECT_EQ(log, messages);
    return log == messages;
  }

 private:
  const lo_server server_;
  const lo_address host_;
  std::string path_, log_;
};

}  // namespace

TEST(Range, StartsAndFollowsMidiWithinTheBounds) {
  constexpr int BELOW = LADSPA_HINT_BOUNDED_BELOW, ABOVE = LADSPA_HINT_BOUNDED_ABOVE,
                BOTH = BELOW | ABOVE, LOG = LADSPA_HINT_LOGARITHMIC;
  // Low and high lie a quarter of the way from either end: 2 and 6 between 0 and 8. The
  // logarithmic middle is the root of 20 * 20000, 632.4555, but the plain mean of 5 when the lower
  // bound is 0, which has no logarithm. With SAMPLE_RATE the bounds are multiplied: 0.5 * 48000 =
  // 24000. A start of 0 outside the bounds is moved to the nearer one, as to 3 between 3 and 5.
  const struct {
    int hint;
    float lower, upper, start;
    std::optional<float> midi_0, midi_127;
  } cases[] = {
      {0, 3, 5, 0, {}, {}},
      {BOTH, -1, 1, 0, -1, 1},
      {BOTH, 3, 5, 3, 3, 5},
      {BELOW, 3, 0, 0, 3, 130},
      {ABOVE, 0, 5, 0, -122, 5},
      {BOTH | LADSPA_HINT_DEFAULT_MINIMUM, 3, 5, 3, 3, 5},
      {BOTH | LADSPA_HINT_DEFAULT_MAXIMUM, 3, 5, 5, 3, 5},
      {BOTH | LADSPA_HINT_DEFAULT_LOW, 0, 8, 2, 0, 8},
      {BOTH | LADSPA_HINT_DEFAULT_HIGH, 0, 8, 6, 0, 8},
      {BELOW | LADSPA_HINT_DEFAULT_HIGH, 3, 8, 0, 3, 130},
      {BOTH | LADSPA_HINT_DEFAULT_MIDDLE | LOG, 20, 20000, 632.4555f, 20, 20000},
      {BOTH | LADSPA_HINT_DEFAULT_MIDDLE | LOG, 0, 10, 5, 0, 10},
      {BOTH | LADSPA_HINT_DEFAULT_MIDDLE | LADSPA_HINT_SAMPLE_RATE, 0, 0.5f, 12000, 0, 24000},
      {LADSPA_HINT_DEFAULT_1, 0, 0, 1, {}, {}},
      {LADSPA_HINT_DEFAULT_100, 0, 0, 100, {}, {}},
      {LADSPA_HINT_DEFAULT_440, 0, 0, 440, {}, {}},
  };
  // With one bound only, MIDI moves away from it in steps of 1: 3 + 127 = 130, or 5 - 127 = -122.
  // With none, a controller gives no value.
  for (const auto& [hint, lower, upper, start, midi_0, midi_127] : cases) {
    const Range range({hint, lower, upper}, 48000);
    EXPECT_FLOAT_EQ(range.get_port_default(), start) << hint;
    EXPECT_EQ(range.from_midi(0), midi_0) << hint;
    EXPECT_EQ(range.from_midi(127), midi_127) << hint;
  }
  // 70 / 127 * 10 = 5.51, which is rounded to 6 and not cut to 5.
  EXPECT_EQ(Range({BOTH | LADSPA_HINT_INTEGER, 0, 10}, 48000).from_midi(70), 6);
}

TEST(Rack, EventsKeepTheirDistances) {
  Plugins plugins;
  const host_plugin_t& synth = plugins.find(SynthPath());
  /// The frame in which a note begins that came at that time.
  const auto begin = [&](Clock::time_point arrival) {
    Rack rack({&synth}, 48000, "");
    std::vector<float> in(BUFFER_SIZE_MAX), out(BUFFER_SIZE_MAX);
    const float* const inputs[] = {in.data()};
    float* const outputs[] = {out.data()};
    MidiEvent note = {{}, arrival};
    snd_seq_ev_set_noteon(&note.event, 0, 60, 100);
    rack.sequencer_events.add(note);
    rack.run(BUFFER_SIZE_MAX, inputs, outputs);
    return std::find_if(out.begin(), out.end(), std::identity()) - out.begin();
  };
  const Clock::time_point now = Clock::now();
  const int frame = begin(now - std::chrono::milliseconds(10));
  // Measured after the rack has run, so it is at least the time between now and the rack's own
  // look at the clock.
  const std::chrono::duration<double> late = Clock::now() - now;
  constexpr int last = BUFFER_SIZE_MAX - 1;
  // 10 ms are 480 frames at 48000 a second, so the note stands 480 before the last frame, or
  // earlier by as much as the rack ran late.
  EXPECT_LE(frame, last - 480);
  EXPECT_GE(frame, std::max(0.0, last - 480 - std::ceil(48000 * late.count())));
  EXPECT_EQ(begin(now - std::chrono::seconds(1)), 0);
  EXPECT_EQ(begin({}), 0);
  EXPECT_EQ(begin(now + std::chrono::hours(1)), last + 1);  // not yet
}

TEST(Rack, OnlyThePluginThatFailsIsSilent) {
  Plugins plugins;
  Rack rack({&plugins.find(SynthPath() + ":fragile"), &plugins.find(SynthPath())}, 48000, "");
  ControlIn& gain = rack.instances[0].controls[0];
  // With gain 0 the plug-in can't compute, and it recovers when the gain is 1 again. With -1 it
  // never comes to an end, and is left out even after the gain is back at 1.
  const struct {
    float gain, heard;
  } periods[] = {{1, 0.5f}, {0, 0}, {0, 0}, {1, 0.5f}, {-1, 0}, {1, 0}};  // after that, never again
  for (const auto& period : periods) {
    const float in = 0.5f;
    float fragile = 9, other = 9;
    const float* const inputs[] = {&in, &in};
    float* const outputs[] = {&fragile, &other};
    gain.set(period.gain);
    rack.run(1, inputs, outputs);
    EXPECT_EQ(fragile, period.heard) << period.gain;
    EXPECT_EQ(other, in);
  }
}

TEST(Rack, NotesEndThoughMidiWasLost) {
  Plugins plugins;
  const host_plugin_t& synth = plugins.find(SynthPath());
  Rack rack({&synth, &synth}, 48000, "");
  // Each call runs a period of one frame, and by that also takes events from the queue; between
  // calls the queue only fills.
  const auto hears = [&rack](int channel) {
    const float in = 0;
    float sound[] = {0, 0};
    const float* const inputs[] = {&in, &in};
    float* const outputs[] = {&sound[0], &sound[1]};
    rack.run(1, inputs, outputs);
    return sound[channel] != 0;
  };
  const auto plays = [&] { return hears(0); };
  const auto is_silent = [&] { return !hears(0); };
  // The pedal moves the plug-in's pitch.
  const auto pedal_is_down = [&] { return rack.instances[0].controls[1].get() > 1000; };
  const MidiInput midi("Rack", rack.sequencer_events);
  std::optional<Keyboard> keyboard("Rack");

  keyboard->Press(60, 100);
  ASSERT_TRUE(WaitFor(plays));
  // While no period runs, more comes than there is room for; never more than the sequencer keeps.
  for (int sent = events_taken, i = 0; i < 1500; ++i) {
    // The controller moves fill the rack's queue, then comes the end of the note, for which no
    // room is left. It has to wait in MidiInput until periods run again.
    i < 1499 ? keyboard->Control(1, i % 128) : keyboard->Press(60, 0);
    // Every 50 events the reader catches up, or the sequencer's own queue could overflow and lose
    // events before MidiInput saw them.
    if (++sent % 50 == 0 || i == 1499) {
      ASSERT_TRUE(WaitFor([sent] { return events_done == sent; }));
    }
  }
  EXPECT_TRUE(WaitFor(is_silent));

  keyboard->Press(61, 100);
  ASSERT_TRUE(WaitFor(plays));
  // The next read says that events were lost. The end of note 61 might have been among them, so
  // held notes have to end. The controller only wakes the reader.
  input_was_lost = true;
  keyboard->Control(1, 0);
  EXPECT_TRUE(WaitFor(is_silent));

  keyboard->Control(64, 127);
  keyboard->Press(62, 100);
  ASSERT_TRUE(WaitFor(plays));
  std::optional<Keyboard> other("Rack");
  // Both keyboards now hold the pedal on channel 0, while each holds note 62 on a channel of its
  // own.
  other->Control(64, 127);
  other->Press(62, 100, 1);
  ASSERT_TRUE(WaitFor([&] { return hears(1); }));
  other.reset();
  EXPECT_TRUE(WaitFor([&] { return !hears(1); }));
  EXPECT_TRUE(plays() && pedal_is_down()) << "a key and a pedal that somebody else holds";
  keyboard.reset();
  EXPECT_TRUE(WaitFor([&] { return is_silent() && !pedal_is_down(); }));
}

TEST(MidiInput, ThePitchComesBackWhenItsWheelGoes) {
  EventQueue events;
  const MidiInput midi("Wheel", events);
  std::optional<Keyboard> keyboard("Wheel");
  const auto bend = [&](int value, unsigned parameter) {
    snd_seq_event_t event = {};
    snd_seq_ev_set_pitchbend(&event, 0, value);
    // Both bends are about the same wheel, whatever stands here, so the second has to replace the
    // first.
    event.data.control.param = parameter;  // means nothing
    keyboard->Send(event);
  };
  const auto next_pitch = [&] {
    std::optional<int> pitch;
    WaitFor([&] {
      events.take_each([&](const MidiEvent& midi) {
        // Once a pitch is found, false leaves the rest in the queue for the next call; what comes
        // before it is dropped.
        if (pitch) return false;
        if (midi.event.type == SND_SEQ_EVENT_PITCHBEND) pitch = midi.event.data.control.value;
        return true;
      });
      return pitch.has_value();
    });
    return pitch;
  };
  // The audio thread is late: the wheel's last position waits for it, and no other.
  while (events.add({})) {
  }
  const int sent = events_taken;
  bend(4096, 0);
  bend(-4096, 7);
  ASSERT_TRUE(WaitFor([&] { return events_done == sent + 2; }));
  EXPECT_EQ(next_pitch(), -4096);
  keyboard.reset();
  // Nobody is left to turn the wheel back, so the input itself sends the middle position.
  EXPECT_EQ(next_pitch(), 0);
}

TEST(MessageBuffer, KeepsSixteenNoticesUntilItPrints) {
  const house::ScratchFolder folder;
  const house::Process printer([&] {
    if (!freopen(folder.path("output").c_str(), "w", stdout)) abort();
    // Without a buffer, since the process neither flushes nor ends by itself after printing.
    setvbuf(stdout, nullptr, _IONBF, 0);
    // 17 messages are added before anything prints: the first is cut from 300 to 255 characters,
    // and the 17th finds no room.
    add_message(std::string(300, 'x').c_str());
    for (int i = 2; i <= 17; ++i) add_message((" " + std::to_string(i) + "\n").c_str());
    mb_init("host:");
    pause();
  });
  std::string expected = "host:" + std::string(255, 'x');
  for (int i = 2; i <= 16; ++i) expected += "host: " + std::to_string(i) + "\n";
  EXPECT_TRUE(WaitFor([&] { return folder.read("output") == expected; })) << folder.read("output");
}

TEST(Rackhold, PlaysWhatThePluginPlaysAlone) {
  Rackhold host;
  host.Start("Rackhold -n test_synth.so");
  TestClient ear("ear", 1, 0);
  ASSERT_TRUE(ear.Connect("Test synthesizer:Test synthesizer out_1", "ear:in_1"));
  Keyboard keyboard("Test synthesizer");
  EXPECT_THAT(house::Run("aplaymidi -l").output, HasSubstr(" Test synthesizer "));
  ASSERT_EQ(jack_set_buffer_size(ear.client(), BUFFER_SIZE_MAX), 0);
  keyboard.Press(60, 100);
  ASSERT_TRUE(Hears(ear, Alone(1, 2, 60, 20000)));
  keyboard.Press(60, 0);
  ASSERT_TRUE(WaitFor([&] { return ear.Heard().back() == 0; }));
  jack_set_buffer_size(ear.client(), 1024);
  std::vector<float> heard = ear.Heard();
  // Without the silence around it only the note is left. It has to equal one rendered in a single
  // call, so no period may be missing, doubled or out of place.
  std::erase(heard, 0.0f);
  EXPECT_EQ(heard, Alone(1, 2, 60, heard.size()));
}

TEST(Rackhold, EveryInstanceHasItsChannelAndPorts) {
  Rackhold host;
  host.Start("Rackhold -n test_synth.so:one -2 test_synth.so:many test_synth.so:one");
  // This puts "one" on channels 0 and 3 and "many" on 1 and 2, since -2 doubles what follows. The
  // rack sorts by plug-in, so the ports come in the order of channels 0, 3, 1, 2 and take the two
  // playback ports in turn.
  const struct {
    const char *name, *playback;
    int channel;
  } instances[] = {{"Test synthesizer 1", "alsa_pcm:playback_1", 0},
                   {"Test synthesizer 2", "alsa_pcm:playback_2", 3},
                   {"A synthesizer with a name 1", "alsa_pcm:playback_1", 1},
                   {"A synthesizer with a name 2", "alsa_pcm:playback_2", 2}};
  Keyboard keyboard("Rackhold");
  for (const auto& [name, playback, channel] : instances) {
    const std::string port = "Rackhold:" + std::string(name);
    // A pattern of 0 and 0.5, which the plug-in passes on from its input while no note plays.
    TestClient ear("ear", 1, 1, [](size_t frame, size_t) { return 0.5f * (frame % 2); });
    ASSERT_TRUE(ear.Connect(port + " out_1", "ear:in_1"));
    EXPECT_TRUE(jack_port_connected_to(jack_port_by_name(ear.client(), (port + " out_1").c_str()),
                                       playback));
    keyboard.Press(40 + channel, 100, channel);
    EXPECT_TRUE(Hears(ear, Alone(1, 2, 40 + channel, 100))) << port;
    keyboard.Press(40 + channel, 0, channel);
    ASSERT_TRUE(ear.Connect("ear:out_1", port + " in_1"));
    EXPECT_TRUE(Hears(ear, {0, 0.5f, 0, 0.5f})) << port;
  }
}

TEST(Rackhold, EveryPortHasANameOfItsOwn) {
  Rackhold host;
  const std::string library = host.folder().path("a:b/c:d.so");
  std::filesystem::create_directory(host.folder().path("a:b"));
  std::filesystem::create_symlink(SynthPath(), library);
  const TestClient ear("ear", 0, 0);
  // In the first case, the library without a label means "half" again, as that was found before.
  // All three names are the same within 30 characters, so each is cut to 25 and numbered. In the
  // second, no two are the same, and the longer beginning stays.
  const struct {
    std::string plugins;
    std::vector<std::string> names;
  } cases[] = {
      {library + ":half " + library + " " + library + ":quarter",
       {"Rackhold:A delay of which the time 1", "Rackhold:A delay of which the time 2",
        "Rackhold:A delay of which the time 3"}},
      {library + ":half " + library + ":one",
       {"Rackhold:A delay of which the time is ", "Rackhold:Test synthesizer"}},
  };
  for (const auto& [plugins, names] : cases) {
    host.Start("Rackhold -a -n " + plugins);
    for (const std::string& name : names) {
      EXPECT_TRUE(jack_port_by_name(ear.client(), (name + " in_1").c_str())) << name;
    }
    EXPECT_EQ(host.program().End(SIGTERM), 0);
  }
}

TEST(Rackhold, GuisKnowWhatTheirPluginDoes) {
  Rackhold host;
  host.Start("Rackhold -p /project test_synth.so");
  Gui gui(host.Url());
  gui.Update();
  const std::string state =
      "/gui/configure DSSI:PROJECT_DIRECTORY /project\n/gui/program 1 2\n"
      "/gui/control 2 1.000000\n/gui/control 3 632.455505\n";
  // Only the first update is followed by "show"; a GUI that asks again gets the state alone.
  ASSERT_TRUE(gui.Gets(state + "/gui/show\n"));
  gui.Update();
  ASSERT_TRUE(gui.Gets(state));

  TestClient ear("ear", 1, 0);
  ASSERT_TRUE(ear.Connect("Test synthesizer:Test synthesizer out_1", "ear:in_1"));
  Keyboard keyboard("Test synthesizer");
  // Controllers 0 and 32 are the high and low part of the bank: 1 * 128 + 2 = 130. The GUI hears
  // of it only with the program change. The high part is remembered, so a 7 in the low part later
  // makes 135.
  keyboard.Control(0, 1);
  keyboard.Control(32, 2);
  keyboard.Program(5);
  EXPECT_TRUE(gui.Gets("/gui/program 130 5\n"));
  keyboard.Press(60, 100);
  EXPECT_TRUE(Hears(ear, Alone(130, 5, 60, 100)));
  keyboard.Control(32, 7);
  keyboard.Program(1);
  EXPECT_TRUE(gui.Gets("/gui/program 135 1\n"));
  keyboard.Control(7, 0);
  EXPECT_TRUE(gui.Gets("/gui/control 2 0.000000\n"));
  EXPECT_TRUE(Hears(ear, std::vector<float>(100)));
  keyboard.Control(7, 127);
  EXPECT_TRUE(gui.Gets("/gui/control 2 1.000000\n"));

  // Somebody else turns the knobs, and the GUI follows.
  Gui stranger(host.Url());
  stranger.Send("control", "if", 2, 0.5f);
  EXPECT_TRUE(gui.Gets("/gui/control 2 0.500000\n"));
  stranger.Send("program", "ii", 1, 2);
  EXPECT_TRUE(gui.Gets("/gui/program 1 2\n"));
  gui.Send("control", "if", 2, 1.0f);
  EXPECT_TRUE(Hears(ear, Alone(1, 2, 60, 100)));
  EXPECT_EQ(host.program().End(SIGTERM), 0);
  // Nothing comes before it about the control that this GUI set itself: it isn't told of its own
  // changes.
  EXPECT_TRUE(gui.Gets("/gui/quit\n"));
}

TEST(Rackhold, GuisPlayAndConfigureTheirPlugin) {
  Rackhold host;
  host.Start("Rackhold -2 test_synth.so");
  Gui first(host.Url(0)), second(host.Url(1));
  first.Update();
  second.Update();
  const std::string state =
      "/gui/program 1 2\n/gui/control 2 1.000000\n/gui/control 3 632.455505\n/gui/show\n";
  ASSERT_TRUE(first.Gets(state) && second.Gets(state));

  TestClient ear("ear", 1, 0);
  ASSERT_TRUE(ear.Connect("Rackhold:Test synthesizer 2 out_1", "ear:in_1"));
  // Port, status, note and velocity. 0x99 is a note-on for channel 9, yet it is played by the
  // instance whose URL got it, on channel 1.
  const uint8_t note_on[] = {0, 0x99, 60, 100}, note_off[] = {0, 0x99, 60, 0};
  second.Send("midi", "m", note_on);
  EXPECT_TRUE(Hears(ear, Alone(1, 2, 60, 100)));
  // A key with "GLOBAL:" reaches the plug-in's other instance as well, and the GUI there is told.
  first.Send("configure", "ss", "GLOBAL:sign", "-");
  EXPECT_TRUE(second.Gets("/gui/configure GLOBAL:sign -\n"));
  EXPECT_TRUE(WaitFor([&] { return ear.Heard().back() < 0; }));
  second.Send("configure", "ss", "sign", "+");
  EXPECT_TRUE(Hears(ear, Alone(1, 2, 60, 100)));
  second.Send("midi", "m", note_off);
  EXPECT_TRUE(WaitFor([&] { return ear.Heard().back() == 0; }));

  // What it doesn't do.
  const auto says = [&](const char* text) {
    EXPECT_TRUE(host.program().Says(text)) << text << host.program().Output();
  };
  first.Send("configure", "ss", "size", "1");
  says(
      "Rackhold: on configure 'size' '1', plugin 'test_synth/one/chan00' returned error "
      "'unknown key'\n");
  first.Send("configure", "ss", "DSSI:PROJECT_DIRECTORY", "/");
  says("attempted to use reserved configure key \"DSSI:PROJECT_DIRECTORY\", ignoring\n");
  first.Send("control", "if", 4, 1.0f);
  says("Rackhold: OSC: test_synth/one/chan00 port number (4) is out of range\n");
  first.Send("control", "if", 1, 1.0f);
  says("Rackhold: OSC: test_synth/one/chan00 port 1 is not a control in\n");
  first.Send("control", "if", 2, NAN);
  says(
      "unhandled OSC message:\npath: </dssi/test_synth/one/chan00/control>\n"
      "Rackhold: arg 0 'i' 2\nRackhold: arg 1 'f' nan\nRackhold:\n");
  // An escape character could control the terminal, so it is printed as "?".
  first.Send("update", "s", "\033[2J");
  says("Rackhold: arg 0 's' \"?[2J\"\n");
  first.Send("update", "c", '\033');
  says("Rackhold: arg 0 'c' '?'\n");

  // When the last GUI goes, the host ends by itself, with status 0.
  first.Send("exiting", "");
  second.Send("exiting", "");
  EXPECT_EQ(host.program().Wait(), 0) << host.program().Output();
}

TEST(Rackhold, SendsItselfNothingInACircle) {
  Rackhold host;
  host.Start("Rackhold -v -2 test_synth.so");
  Gui first(host.Url(0)), second(host.Url(1)), stranger(host.Url(1));
  // Both instances get the host's own address as their GUI's, so what the host tells a GUI comes
  // back to it as a message.
  first.Send("update", "s", host.Url(1).c_str());
  second.Send("update", "s", host.Url(1).c_str());
  stranger.Send("control", "if", 2, 0.25f);
  stranger.Send("configure", "ss", "GLOBAL:size", "1");
  // Each is sent once the one before has been reported, which gives a circle time to go round and
  // show in the counts.
  for (const char* method : {"one", "two", "three"}) {
    stranger.Send(method, "");
    ASSERT_TRUE(host.program().Says("/chan01/" + std::string(method)));
  }
  EXPECT_LT(host.program().Count("port 2 = 0.25"), 10);
  EXPECT_LT(host.program().Count("on configure"), 10);
}

TEST(Rackhold, StartsGuiProgramsAndEndsThem) {
  Rackhold host;
  std::filesystem::create_directory(host.folder().path("test_synth"));
  for (const std::string name : {"one_gui", "test_synth_gui"}) {
    // The trap is set before the log is written, so a test that sees the arguments can rely on it.
    const std::string path = host.folder().write("test_synth/" + name, R"(#!/bin/sh
trap 'echo "hung up" >>"$0.log"; exit' HUP
printf '%s\n' "$@" >"$0.log"
while :; do sleep 0.01; done
)");
    std::filesystem::permissions(path, std::filesystem::perms(0755));
  }
  host.Start("Rackhold test_synth.so");
  const std::string arguments = host.Url() + "\ntest_synth.so\none\nchannel 0\n";
  EXPECT_TRUE(WaitFor([&] { return host.folder().read("test_synth/one_gui.log") == arguments; }));
  // As from a terminal that is closed.
  host.program().Signal(SIGHUP);
  EXPECT_TRUE(host.program().Says("signal 1 caught"));
  EXPECT_EQ(host.program().End(SIGHUP), 0);
  // The GUI is in a process group of its own, which a terminal's signals don't reach, so the
  // hang-up must come from the host.
  EXPECT_TRUE(WaitFor(
      [&] { return host.folder().read("test_synth/one_gui.log") == arguments + "hung up\n"; }));
  EXPECT_FALSE(std::filesystem::exists(host.folder().path("test_synth/test_synth_gui.log")));
}

TEST(Rackhold, NobodyTakesThePlaceOfALivingGui) {
  Rackhold host;
  std::filesystem::create_directory(host.folder().path("test_synth"));
  // exec keeps the process number, so the one in the file is later that of crossplug_gui, and of
  // its group.
  const std::string path = host.folder().write("test_synth/one_gui", R"(#!/bin/sh
echo $$ >"$0.pid"
until [ -e "$0.go" ]; do sleep 0.01; done
exec crossplug_gui "$@"
)");
  std::filesystem::permissions(path, std::filesystem::perms(0755));
  host.Start("Rackhold test_synth.so");
  house::RunningProgram& program = host.program();
  Gui early(host.Url()), late(host.Url()), heir(host.Url()), stranger(host.Url());
  const std::string controls = "/gui/control 2 1.000000\n/gui/control 3 632.455505\n";
  early.Update();
  ASSERT_TRUE(early.Gets("/gui/program 1 2\n" + controls + "/gui/show\n"));

  host.folder().write("test_synth/one_gui.go", "");
  ASSERT_TRUE(program.Says("crossplug_gui: show_handler\n")) << program.Output();
  // It would give up without its plug-in.
  const std::string text = "on configure 'guiVisible' '";
  ASSERT_TRUE(program.Says(text));
  const std::string output = program.Output();
  // The path of the pipe stands between the quotes. Opening it for writing waits until the other
  // side opens it for reading.
  const size_t fifo = output.find(text) + text.size();
  constexpr int32_t READY = 501;
  std::ofstream(output.substr(fifo, output.find('\'', fifo) - fifo))
      .write(reinterpret_cast<const char*>(&READY), sizeof READY);

  // It gets the state but no "show", and its "exiting" doesn't end the host, since the living GUI
  // keeps its place.
  late.Update();
  ASSERT_TRUE(late.Gets("/gui/program 1 2\n" + controls));
  late.Send("exiting", "");
  stranger.Send("program", "ii", 130, 5);
  EXPECT_TRUE(WaitFor([&] { return program.Count("crossplug_gui: program_handler\n") == 2; }));

  // Without it, the last who asks is the GUI.
  const pid_t gui = std::stoi(host.folder().read("test_synth/one_gui.pid"));
  kill(gui, SIGTERM);
  // Signal 0 only asks whether the group still has a process; the call fails when the last is
  // gone.
  EXPECT_TRUE(WaitFor([&] {
    late.Update();
    // One by one: a host that is late has no room for many, and would miss the heir's.
    return late.Gets("/gui/program 130 5\n" + controls) && kill(-gui, 0) != 0;
  }));
  heir.Update();
  ASSERT_TRUE(heir.Gets("/gui/program 130 5\n" + controls));
  stranger.Send("program", "ii", 1, 2);
  EXPECT_TRUE(heir.Gets("/gui/program 1 2\n"));
}

TEST(Rackhold, StartedAsAPluginItPlaysThat) {
  TestClient ear("Test synthesizer", 1, 0);  // It finds its name taken.
  Rackhold host;
  std::filesystem::create_symlink(house::BuildFolder() + "/bin/Rackhold",
                                  host.folder().path("test_synth"));
  host.Start(host.folder().path("test_synth"));
  EXPECT_THAT(host.program().Output(), HasSubstr("test_synth: OSC URL is:\n"));
  EXPECT_TRUE(ear.Connect("Test synthesizer \\([0-9]+\\):.* out_1", ".*:in_1"));
}

TEST(Rackhold, CommandLines) {
  // Status 2 is for a command line that can't be understood, 1 for a library, a plug-in or a
  // server that can't be had. "-foo" is no option and so counts as a library's name. The last case
  // gets past the plug-ins and fails only at JACK.
  const struct {
    const char* arguments;
    int status;
    std::string message;
  } cases[] = {
      {"", 2, "\nUsage: Rackhold [-v] [-a] [-n] [-p <projdir>] [-<i>] <libname>[:<label>] [...]\n"},
      {"-v -a", 2, "Rackhold: No plugin specified\n"},
      {"-n -p", 2, "Rackhold: project directory expected after -p\n"},
      {"-17 test_synth.so", 2, "Rackhold: too many plugin instances specified\n"},
      {"-16 test_synth.so -1", 2, "Rackhold: too many plugin instances specified (max is 16)\n"},
      {"-foo", 1, "\nRackhold: Error: Failed to load plugin library \"-foo\"\n"},
      {"/foo.so", 1, "Cannot find DSSI or LADSPA plugin at '/foo.so'\n"},
      {"test_synth.so:two", 1, "Plugin label \"two\" not found in library \"test_synth.so\"\n"},
      {"\"$HOUSE_BUILD/lib/libtessaly.so\"", 1, "is not a DSSI or LADSPA plugin library\n"},
      {"-0 test_synth.so", 1, "\nRackhold: Error: Failed to connect to JACK server\n"},
  };
  for (const auto& [arguments, status, message] : cases) {
    const auto outcome =
        house::Run("export DSSI_PATH=\"$HOUSE_BUILD/tests/dssi\"; private-space Rackhold " +
                   std::string(arguments));
    EXPECT_EQ(outcome.status, status) << arguments;
    EXPECT_THAT(outcome.output, HasSubstr(message));
  }
}

TEST(Rackhold, EndsWithTheAudioServer) {
  EXPECT_THAT(LoseServer("DSSI_PATH=$HOUSE_BUILD/tests/dssi Rackhold test_synth.so"),
              HasSubstr("Error: The JACK server has ended\n"));
}

TEST(Rackhold, EndsItsGuisAlthoughTheAudioServerHangs) {
  // The server is stopped while the host is told to end. The GUI's mark "ended" has to appear
  // before the server goes on, so the host mustn't wait for JACK before it hangs up its GUIs.
  // "over" lets the GUI's loop end in any case.
  EXPECT_THAT(LoseServer(R"(
      ln -s "$HOUSE_BUILD/tests/dssi/test_synth.so" .
      mkdir test_synth
      printf '%s\n' '#!/bin/sh' 'trap "echo hung up; touch ended; exit" HUP' 'touch started' \
          'until [ -e over ]; do sleep 0.01; done' >test_synth/one_gui
      chmod +x test_synth/one_gui
      DSSI_PATH=$PWD Rackhold test_synth.so & host=$!
      until [ -e started ] || ! kill -0 $host; do sleep 0.01; done
      kill -STOP $server
      kill $host
      until [ -e ended ] || ! kill -0 $host; do sleep 0.01; done
      kill -CONT $server
      wait $host
      touch over)",
                         "[ -e over ]"),
              HasSubstr("hung up\n"));
}
