/*
 * Plays MIDI into a running MidiIO through ALSA sequencer ports and checks what leaves its two
 * outputs, its synthesizer and its clock. A message goes from the Studio's keyboard port to
 * MidiIO, which broadcasts it as an event; Matrix notes that event and sends it back marked as an
 * echo, and what MidiIO then puts out returns to the Studio. MidiIO works on its own thread, so
 * MidiTest::Play ends each batch with a program change on a reserved channel and waits until
 * Matrix has counted it. Listen runs the audio periods by hand.
 */
#include "looper/core/gyrel_midiio.h"

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cmath>
#include <functional>
#include <latch>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "looper/core/gyrel_fluidsynth.h"
#include "looper/core/tests/looper_rig.h"
#include "looper/events/tests/audio_period_watch.h"
#include "support/wait_for.h"

/// The sequencer's queue was full.
static std::atomic<bool> input_was_lost = false;

// Takes the place of the ALSA function of the same name, because the dynamic linker finds the
// program's own definition first. RTLD_NEXT then leads on to the library's.
extern "C" int snd_seq_event_input_pending(snd_seq_t* seq, int fetch) {
  static const auto hidden =
      reinterpret_cast<int (*)(snd_seq_t*, int)>(dlsym(RTLD_NEXT, "snd_seq_event_input_pending"));
  // The exchange clears the flag, so one call reports the overflow and the next ones reach the
  // library again.
  return input_was_lost.exchange(false) ? -ENOSPC : hidden(seq, fetch);
}

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr nframes_t kPeriod = 256;
// Tests keep their own program changes off this channel: Matrix swallows them here and would count
// them as signs.
constexpr int kSignChannel = 15;

// A release is a note-on with velocity 0, as many keyboards send it, so MidiIO has to turn it into
// a note-off itself.
snd_seq_event_t Key(bool down, int note, int channel = 0) {
  snd_seq_event_t message = {};
  snd_seq_ev_set_noteon(&message, channel, note, down ? 100 : 0);
  return message;
}
snd_seq_event_t Control(int ctrl, int val) {
  snd_seq_event_t message = {};
  snd_seq_ev_set_controller(&message, 0, ctrl, val);
  return message;
}
snd_seq_event_t Program(int val, int channel = 0) {
  snd_seq_event_t message = {};
  snd_seq_ev_set_pgmchange(&message, channel, val);
  return message;
}
snd_seq_event_t Bend(int val) {
  snd_seq_event_t message = {};
  snd_seq_ev_set_pitchbend(&message, 0, val);
  return message;
}

/// Sends everything back, like the one without bindings.
class Matrix : public EventProducer, public EventListener {
 public:
  // Relies on the MIDI input types standing next to each other in the enum. The destructor walks
  // the same range.
  explicit Matrix(Gyrel& app) : app_(app) {
    for (int type = T_EV_Input_MIDIKey; type <= T_EV_Input_MIDIStartStop; ++type)
      app_.emg->ListenEvent(this, nullptr, static_cast<EventType>(type), true);
  }
  ~Matrix() override {
    for (int type = T_EV_Input_MIDIKey; type <= T_EV_Input_MIDIStartStop; ++type)
      app_.emg->UnlistenEvent(this, nullptr, static_cast<EventType>(type));
  }

  std::atomic<bool> takes_all = false;  ///< as if there were bindings for it
  std::atomic<int> signs = 0;  ///< program changes on kSignChannel: everything before is done
  /// Name and parameters of each event since the last call.
  std::vector<std::string> TakeSeen() {
    const std::lock_guard lock(lock_);
    return std::exchange(seen_, {});
  }

  // Broadcasting takes ownership and the echo mark must not show on the caller's event, so a copy
  // goes out.
  void Send(const Event& ev, bool echo = false) {
    std::unique_ptr<Event> copy = Event::GetEventByType(ev.GetType());
    copy->CopyFrom(ev);
    copy->echo = echo;
    app_.emg->BroadcastEventNow(std::move(copy), this);
  }

 private:
  void ReceiveEvent(Event& ev, EventProducer*) override {
    const auto* const program = dynamic_cast<MIDIProgramChangeInputEvent*>(&ev);
    // The sign is dealt with before anything else: it is neither noted nor sent back, so it never
    // shows up in what a test expects.
    if (program && program->channel == kSignChannel) {
      ++signs;
      return;
    }
    // Noting takes a lock and allocates, neither of which belongs in an audio period. Events that
    // arrive there are still sent back below.
    if (!AudioPeriod::Here()) {
      std::string text = Event::GetEventName(ev.GetType());
      for (int n = 0; n < ev.GetNumParams(); ++n)
        text += " " + ReadParameter(ev, ev.GetParam(n)).GetText();
      const std::lock_guard lock(lock_);
      seen_.push_back(text);
    }
    if (!takes_all) Send(ev, true);
  }

  Gyrel& app_;
  std::mutex lock_;
  std::vector<std::string> seen_;
};

/// A keyboard, and synthesizers at both outputs.
class Studio {
 public:
  // Nonblocking mode lets Receive() stop when the queue is empty instead of waiting for more. The
  // one port is both readable and writable, so it serves as the keyboard and as the input of the
  // synthesizers.
  Studio() {
    snd_seq_open(&seq_, "default", SND_SEQ_OPEN_DUPLEX, SND_SEQ_NONBLOCK);
    snd_seq_set_client_name(seq_, "Studio");
    port_ = snd_seq_create_simple_port(seq_, "Keyboard",
                                       SND_SEQ_PORT_CAP_READ | SND_SEQ_PORT_CAP_SUBS_READ |
                                           SND_SEQ_PORT_CAP_WRITE | SND_SEQ_PORT_CAP_SUBS_WRITE,
                                       SND_SEQ_PORT_TYPE_APPLICATION);
  }
  ~Studio() { snd_seq_close(seq_); }

  // Both outputs lead to the same port; Receive() tells them apart by the source port of each
  // message. The names can only be found once MidiIO has been activated.
  void ConnectSynths() {
    for (const char* const name : {"Gyrelle:1", "Gyrelle:2"}) {
      const snd_seq_addr_t out = Find(name);
      EXPECT_EQ(snd_seq_connect_from(seq_, port_, out.client, out.port), 0);
    }
  }
  void ConnectKeyboard(bool connect) {
    const snd_seq_addr_t in = Find("Gyrelle:0");
    const auto change = connect ? snd_seq_connect_to : snd_seq_disconnect_to;
    EXPECT_EQ(change(seq_, port_, in.client, in.port), 0);
  }

  // Goes past the queues straight to whoever is subscribed to the port, so nothing arrives while
  // the keyboard is disconnected.
  void Send(snd_seq_event_t message) {
    snd_seq_ev_set_source(&message, port_);
    snd_seq_ev_set_subs(&message);
    snd_seq_ev_set_direct(&message);
    snd_seq_event_output_direct(seq_, &message);
  }

  /// The notes that sound, and the pedals and wheels that are held, at both outputs.
  std::set<std::string> ReceiveSounding() {
    Receive();
    return sounding_;
  }

  /// What has come from the outputs: "1 on 0 60 100" is a note at the first one.
  std::vector<std::string> Receive() {
    std::vector<std::string> received;
    snd_seq_event_t* message;
    while (snd_seq_event_input(seq_, &message) >= 0) {
      const auto text = [&](const char* name, auto... numbers) {
        std::string line = std::to_string(message->source.port) + " " + name;
        ((line += " " + std::to_string(numbers)), ...);
        received.push_back(line);
      };
      // Notes, controllers and the wheel share one set without clashing: notes are 0 to 127,
      // controllers 128 to 255 and the wheel is 256. The sustain pedal, controller 64, on channel
      // 0 of the first output is "1 0 192".
      const auto key = [&](int channel, int number) {
        return std::to_string(message->source.port) + " " + std::to_string(channel) + " " +
               std::to_string(number);
      };
      const auto& note = message->data.note;
      const auto& control = message->data.control;
      switch (message->type) {
        case SND_SEQ_EVENT_NOTEON:
          text("on", note.channel, note.note, note.velocity);
          // A set holds a note once however often it is struck, and a single note-off removes it.
          // The velocity isn't looked at, so a note-on with 0 would count as sounding.
          sounding_.insert(key(note.channel, note.note));
          break;
        case SND_SEQ_EVENT_NOTEOFF:
          text("off", note.channel, note.note);
          sounding_.erase(key(note.channel, note.note));
          break;
        case SND_SEQ_EVENT_CONTROLLER:
          text("control", control.channel, control.param, control.value);
          // Any controller above 0 counts as held, not just pedals; it stays in the set until a 0
          // comes.
          if (control.value > 0) {
            sounding_.insert(key(control.channel, 128 + control.param));
          } else {
            sounding_.erase(key(control.channel, 128 + control.param));
          }
          break;
        case SND_SEQ_EVENT_PGMCHANGE:
          text("program", control.channel, control.value);
          break;
        case SND_SEQ_EVENT_PITCHBEND:
          text("bend", control.channel, control.value);
          if (control.value != 0)
            sounding_.insert(key(control.channel, 256));
          else
            sounding_.erase(key(control.channel, 256));
          break;
        case SND_SEQ_EVENT_CLOCK:
          text("clock");
          break;
        case SND_SEQ_EVENT_START:
          text("start");
          break;
        case SND_SEQ_EVENT_STOP:
          text("stop");
          break;
        default:
          break;
      }
    }
    return received;
  }

 private:
  snd_seq_addr_t Find(const char* name) {
    snd_seq_addr_t address;
    EXPECT_EQ(snd_seq_parse_address(seq_, &address, name), 0);
    return address;
  }

  snd_seq_t* seq_;
  int port_;
  std::set<std::string> sounding_;
};

class MidiTest : public testing::Test {
 protected:
  // The configuration is filled in before activate(), and the connections come after it because
  // they look up MidiIO's ports by name.
  MidiTest() {
    cfg.midiouts = 2;
    cfg.msouts = {1};
    cfg.fsfont = {"/usr/share/sounds/sf2/default-GM.sf2"};
    app.im = &matrix;
    app.fluidp =
        app.rp->AddChild(std::make_unique<FluidSynthProcessor>(app), ProcessorKind::kInput);
    app.midi = &midi;
    EXPECT_EQ(midi.activate(), 0);
    studio.ConnectSynths();
    studio.ConnectKeyboard(true);
  }
  // Closes while the matrix and the rig still exist. Some tests have closed it already, so close()
  // has to bear a second call.
  ~MidiTest() override { midi.close(); }

  /// Answers what comes out.
  std::vector<std::string> Play(std::initializer_list<snd_seq_event_t> messages) {
    return Play(studio, messages);
  }
  // Messages from one client arrive in order, so once the sign is counted, those before it have
  // been handled and their output can be read without a delay. The player must be connected to the
  // input, or the wait runs out. The answer always comes from the fixture's studio, whoever
  // played.
  std::vector<std::string> Play(Studio& player, std::initializer_list<snd_seq_event_t> messages) {
    for (const snd_seq_event_t& message : messages) player.Send(message);
    player.Send(Program(0, kSignChannel));
    const int signs = ++signs_;
    EXPECT_TRUE(house::WaitFor([&] { return matrix.signs == signs; }));
    return studio.Receive();
  }

  // The member pointer names both the event type and the field to set, and the value must have
  // exactly the field's type.
  template <typename Command, typename Value>
  void Send(Value Command::*field, Value value) {
    auto command = NewEvent<Command>(true);
    (*command).*field = value;
    app.emg->BroadcastEventNow(std::move(command), nullptr);
  }

  /// How loud the synthesizer is at the end of that many periods.
  float Listen(int periods) {
    for (int i = 0; i < periods; ++i) {
      // The result is dropped: this call only clears what was counted before, so that the check
      // below judges this one period.
      AudioPeriodFaults();
      rig.Run();
      EXPECT_EQ(AudioPeriodFaults(), 0);
    }
    const sample_t* const sound = rig.ab->ins.back().left;
    return *std::max_element(sound, sound + kPeriod);
  }

  // The order matters: cfg and app refer into the rig, and matrix and midi are built on app.
  // Destruction runs backwards, so the rig goes last.
  LooperRig rig{kPeriod};
  GyrConfig& cfg = rig.cfg;
  Gyrel& app = rig.app;
  Matrix matrix{app};
  MidiIO midi{app};
  Studio studio;

 private:
  int signs_ = 0;
};

/// Two layers up to note 60, one of them on the second output; the synthesizer above.
PatchItem MakeCombi() {
  // Note 50 falls into the first two zones, 20 only into the first, and 61 only into the last. The
  // first zone names no port and follows the one given to SetMIDIEcho, while the others keep their
  // own.
  PatchItem combi{.name = "layers", .bank = -1, .prog = -1, .channel = -1, .zones = {}};
  combi.zones = {{.kr_lo = 0, .kr_hi = 60, .bank = 200, .prog = 5, .channel = 3},
                 {.kr_lo = 40, .kr_hi = 60, .port_r = true, .port = 2, .prog = 6, .channel = 4},
                 {.kr_lo = 61, .kr_hi = 127, .port_r = true, .port = 0}};
  return combi;
}

TEST_F(MidiTest, PassesOnWhatNobodyTakes) {
  EXPECT_THAT(Play({Key(true, 127, 9), Key(false, 127, 9), Control(7, 80), Program(12)}),
              ElementsAre("1 on 9 127 100", "1 off 9 127", "1 off 9 127", "1 control 0 7 80",
                          "1 program 0 12"));
  // The tuning is added on the way out and the sum is kept in range: -8000 + 1000 is -7000, but
  // 8000 + 1000 stops at 8191. curbender keeps the wheel's own 8000.
  Send(&SetMidiTuningEvent::tuning, 1000);
  EXPECT_THAT(Play({Bend(-8000), Bend(8000)}), ElementsAre("1 bend 0 -7000", "1 bend 0 8191"));
  EXPECT_EQ(midi.curbender, 8000);

  // 60 - 12 gives 48, while 11 - 12 falls below 0 and that note isn't sent at all.
  cfg.transpose = -12;
  EXPECT_THAT(Play({Key(true, 60), Key(true, 11)}), ElementsAre("1 on 0 48 100"));
  Send(&SetMidiEchoPortEvent::echoport, 2);
  Send(&SetMidiEchoPortEvent::echoport, 3);  // there is none
  Send(&SetMidiEchoChannelEvent::echochannel, 7);
  EXPECT_THAT(Play({Key(true, 62)}), ElementsAre("2 on 7 50 100"));
}

TEST_F(MidiTest, ZonesShareTheKeyboard) {
  const PatchItem combi = MakeCombi();
  midi.SetMIDIEcho(1, &combi);
  EXPECT_THAT(Play({Key(true, 60), Key(true, 20), Control(1, 5)}),
              ElementsAre("1 on 3 60 100", "2 on 4 60 100", "1 on 3 20 100", "1 control 3 1 5",
                          "2 control 4 1 5"));
  // Bank 200 is split as 1 * 128 + 72 over controllers 0 and 32, which must come before the
  // program change. The second zone has no bank and sends its program alone. The call with
  // suppresschg adds nothing.
  midi.SelectPatch({.port = 1, .items = {}}, combi);
  midi.SelectPatch({.port = 1, .suppresschg = true, .items = {}}, combi);
  EXPECT_THAT(studio.Receive(), ElementsAre("1 control 3 0 1", "1 control 3 32 72", "1 program 3 5",
                                            "2 program 4 6"));
}

TEST_F(MidiTest, NothingHangsWhateverChanges) {
  const PatchItem plain{.name = "plain", .channel = 8, .zones = {}};
  const PatchItem combi = MakeCombi();
  // Each change happens between the press and the release of note 50 and the pedal. The release
  // has to go where the press went, not where the new settings would send it. The first entry
  // changes nothing, for comparison.
  const std::function<void()> kChanges[] = {
      [] {},
      [&] { Send(&SetMidiEchoPortEvent::echoport, 2); },
      [&] { Send(&SetMidiEchoChannelEvent::echochannel, 5); },
      [&] { cfg.transpose = 7; },
      [&] { midi.SetMIDIEcho(1, &plain); },
      [&] { midi.SetMIDIEcho(2, &combi); },
      [&] { midi.SetMIDIEcho(0, &plain); },
      [&] { matrix.takes_all = true; },
      [&] {
        Play({Key(true, 50, 1), Key(false, 50, 1)});
      },     // another keyboard
      [&] {  // a pad that never comes up
        // Strikes the same key again under another transposition, so one release has to end both
        // 50 and 51.
        cfg.transpose = 1;
        Play({Key(true, 50)});
      },
      [&] {
        studio.ConnectKeyboard(false);
        // Unplugging alone has to silence everything. The keyboard is plugged in again afterwards
        // because Play() needs it for its sign.
        EXPECT_TRUE(house::WaitFor([&] { return studio.ReceiveSounding().empty(); }));
        studio.ConnectKeyboard(true);
      },
  };
  for (const int port : {0, 1}) {
    for (const PatchItem* const patch : {&plain, &combi}) {
      // Two ports, two patches and eleven changes make 44 rounds. Each starts from SetMIDIEcho and
      // puts takes_all and transpose back at its end.
      for (size_t i = 0; i < std::size(kChanges); ++i) {
        SCOPED_TRACE(patch->name + " " + std::to_string(port) + " " + std::to_string(i));
        midi.SetMIDIEcho(port, patch);
        Play({Key(true, 50), Control(64, 127)});
        kChanges[i]();
        Play({Key(false, 50), Control(64, 0)});
        EXPECT_THAT(studio.ReceiveSounding(), IsEmpty());
        matrix.takes_all = false;
        cfg.transpose = 0;
      }
    }
  }
  // Port 0 is the synthesizer, which the Studio can't hear. After 600 * 256 = 153600 frames
  // released notes have faded, so anything louder is a note that hangs.
  EXPECT_LT(Listen(600), 1e-4f);
}

TEST_F(MidiTest, WhoLeavesLetsGoOfHisOwnKeys) {
  Studio other;
  other.ConnectKeyboard(true);
  Play({Key(true, 50), Key(true, 60), Control(64, 127), Bend(1)});
  Play(other, {Key(true, 60), Key(true, 70), Control(64, 127), Control(66, 127), Bend(9)});
  const std::string note = "1 0 50", both = "1 0 60", pedal = "1 0 192";
  // Together they hold notes 50, 60 and 70, pedals 64 and 66, and the wheel. Note 60 and pedal 64
  // are held by both and count once.
  EXPECT_EQ(studio.ReceiveSounding().size(), 6);
  other.ConnectKeyboard(false);
  EXPECT_TRUE(house::WaitFor([&] { return studio.ReceiveSounding().size() <= 3; }));
  Play({});
  // What the studio still holds survives, even where the other held it too; the wheel goes back to
  // the middle. The pedal comes first because the set sorts text, and "192" is before "50".
  EXPECT_THAT(studio.ReceiveSounding(), ElementsAre(pedal, note, both));
  // Lost input may have contained releases, so everything is let go, even keys that are still
  // down.
  input_was_lost = true;
  Play({});
  EXPECT_THAT(studio.ReceiveSounding(), IsEmpty());
}

TEST_F(MidiTest, NothingHangsAfterTheEnd) {
  // The drone doesn't come from a keyboard but from an event sent by the matrix, and close() has
  // to end it as well. With note 50 and the pedal that makes three.
  MIDIKeyInputEvent drone;
  drone.outport = 2;
  drone.notenum = 30;
  drone.down = 1;
  matrix.Send(drone);
  Play({Key(true, 50), Control(64, 127)});
  EXPECT_EQ(studio.ReceiveSounding().size(), 3);
  midi.SetMIDIEcho(0, nullptr);
  Play({Key(true, 60)});
  EXPECT_GT(Listen(20), 0.001f);
  midi.close();
  EXPECT_THAT(studio.ReceiveSounding(), IsEmpty());
  EXPECT_EQ(Listen(2), 0);
}

TEST_F(MidiTest, ClockFollowsThePulse) {
  // The pulse lasts 48 periods and has 24 clocks, so one is due in every second period.
  Pulse* const pulse =
      app.rp->AddChild(std::make_unique<Pulse>(app, 24 * 2 * kPeriod), ProcessorKind::kPulse);
  app.rp->SetCurrentPulse(pulse);
  app.sync_type = 1;
  /// For each period "|" or "." for a downbeat or none, and "(", "c" and ")" for what is sent.
  const auto run = [&](int periods) {
    // Play({}) after each period collects just what that period caused. Anything but a start or a
    // clock shows as ")".
    std::string clocks;
    for (int i = 0; i < periods; ++i) {
      Listen(1);
      clocks += pulse->Wrapped() ? '|' : '.';
      for (const std::string& message : Play({}))
        clocks += message == "2 start" ? '(' : message == "2 clock" ? 'c' : ')';
    }
    return clocks;
  };
  EXPECT_EQ(run(30), std::string(30, '.'));
  Send(&SetMidiSyncEvent::midisync, 1);
  // Sync is on now, but nothing is sent until the downbeat in period 49, after 30 + 18. Start and
  // first clock come there together.
  EXPECT_EQ(run(18), std::string(18, '.'));
  EXPECT_EQ(run(5), "|(c..c..c");
  // Whoever sends it again doesn't disturb it.
  Send(&SetMidiSyncEvent::midisync, 1);
  EXPECT_EQ(run(3), "..c.");
  Send(&SetMidiSyncEvent::midisync, 0);
  // A clock would be due in the first of these periods, but the stop comes in its place.
  EXPECT_EQ(run(3), ".)..");
  Send(&SetMidiSyncEvent::midisync, 1);
  // 48 periods are sure to contain a downbeat, so the clock runs again when close() has to stop
  // it.
  run(48);
  midi.close();
  EXPECT_THAT(studio.Receive(), ElementsAre("2 stop"));
}

TEST_F(MidiTest, AStopComesThoughClocksPileUp) {
  /// Keeps the MIDI thread busy with a key.
  struct Binding : EventListener {
    void ReceiveEvent(Event&, EventProducer*) override {
      begun.count_down();
      ends.wait();
    }
    // A latch opens once and can't be closed again, so only one key may reach this binding.
    std::latch begun{1}, ends{1};
  } binding;
  Pulse* const pulse =
      app.rp->AddChild(std::make_unique<Pulse>(app, 2 * kPeriod), ProcessorKind::kPulse);
  app.rp->SetCurrentPulse(pulse);
  Send(&SetMidiSyncEvent::midisync, 1);
  app.emg->ListenEvent(&binding, &midi, T_EV_Input_MIDIKey);
  // Play() would wait in vain here, as its sign can't get through while the binding holds the
  // thread.
  studio.Send(Key(true, 60));
  // Without this wait the first clocks could still be sent before the thread is held.
  binding.begun.wait();
  Listen(100);
  Send(&SetMidiSyncEvent::midisync, 0);
  // The period has to take up the end of the sync while the thread is still held, so that the stop
  // is asked for behind the waiting clocks.
  Listen(1);
  binding.ends.count_down();
  app.emg->UnlistenEvent(&binding, &midi, T_EV_Input_MIDIKey);
  const std::vector<std::string> received = Play({});
  EXPECT_EQ(std::ranges::count(received, "2 start"), 1);
  EXPECT_EQ(std::ranges::count(received, "2 stop"), 1);
}

TEST_F(MidiTest, BindingsSeeWhatIsPlayed) {
  matrix.TakeSeen();
  cfg.transpose = 5;
  Play({Key(true, 60, 3), Key(false, 60, 3), Control(64, 127), Program(7), Key(true, 200)});
  // The bindings get the key as played: 60, not 65 as with the transposition. Note 200 is out of
  // range and arrives as 0.
  EXPECT_THAT(matrix.TakeSeen(),
              ElementsAre("midikey 1 1 3 60 100", "midikey 1 0 3 60 0", "midicontroller 1 0 64 127",
                          "midiprogramchange 1 0 7", "midikey 1 1 0 0 100"));
  Send(&SetMidiTuningEvent::tuning, -5);
  snd_seq_event_t pressure = {};
  snd_seq_ev_set_chanpress(&pressure, 0, 10);
  midi.SetMIDIEcho(0, nullptr);
  Play({Key(false, 60, 3), pressure, Bend(9), Key(true, 61)});
  // The release still names port 1, where its press went, though the echo has moved to 0. The bend
  // is already tuned, 9 - 5 = 4, and channel pressure makes no event.
  EXPECT_THAT(matrix.TakeSeen(),
              ElementsAre("midikey 1 0 3 60 0", "midipitchbend 0 0 4", "midikey 0 1 0 61 100"));
}

}  // namespace
