/*
 * Turns messages from the ALSA sequencer into events and sends events on to the built-in
 * synthesizer, port 0, or to the sequencer outputs, from port 1. Input is broadcast from the MIDI
 * thread; what comes back to ReceiveEvent marked as echo goes through EchoEvent, which picks port,
 * channel and zones. keys_ remembers the route each key or pedal went down with, so that its
 * release follows it there. Messages sent in the audio thread wait in posted_ until the MIDI
 * thread, woken through an eventfd, puts them out. The ports must be open before the thread
 * starts, and it must have ended before the last notes are released.
 */
#include "looper/core/gyrel_midiio.h"

#include <poll.h>
#include <pthread.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <string>
#include <utility>

#include "looper/core/gyrel_config.h"
#include "looper/core/gyrel_fluidsynth.h"
#include "looper/core/gyrel_pulse.h"
#include "looper/events/gyrel_event.h"

namespace {

// A key's index is its note number; a pedal's is kPedals plus its controller number, so controller
// 64 is found at kPedals + 64.
constexpr int kPedals = HeldNotes::kPedals;  // in tables of keys, too

/// So many messages from the audio thread can wait for the MIDI thread.
constexpr size_t kPosted = 256;

// These are heard from any producer, but kInputs only from the input matrix. activate and close go
// through the same two tables, so that what is registered is also removed.
constexpr EventType kCommands[] = {T_EV_SetMidiTuning,      T_EV_SetMidiEchoPort,
                                   T_EV_SetMidiEchoChannel, T_EV_SetMidiSync,
                                   T_EV_Input_MIDIClock,    T_EV_Input_MIDIStartStop};
constexpr EventType kInputs[] = {T_EV_Input_MIDIKey, T_EV_Input_MIDIController,
                                 T_EV_Input_MIDIProgramChange, T_EV_Input_MIDIPitchBend};

// A zone without a port of its own follows the bank's.
int GetPort(const CombiZone& zone, int bankport) { return zone.port_r ? zone.port : bankport; }

/// What the four types of input have in common.
struct Input {
  int outport, channel;
  int control = -1;  ///< the key or pedal, as in tables of keys; -1: another controller
  bool down = false;
};

/// Nothing for what MIDI doesn't have: bindings can send any numbers.
std::optional<Input> GetInput(const Event& ev) {
  Input input;
  switch (ev.GetType()) {
    case T_EV_Input_MIDIKey: {
      const auto& key = static_cast<const MIDIKeyInputEvent&>(ev);
      // The number becomes an index into tables of keys, where anything above 127 would land among
      // the pedals.
      if (key.notenum < 0 || key.notenum > 127) return {};
      input = {key.outport, key.channel, key.notenum, key.down != 0};
      break;
    }
    case T_EV_Input_MIDIController: {
      const auto& controller = static_cast<const MIDIControllerInputEvent&>(ev);
      input = {controller.outport, controller.channel};
      if (HeldNotes::IsPedal(controller.ctrl)) {
        input.control = kPedals + controller.ctrl;
        input.down = controller.val > 0;
      }
      break;
    }
    case T_EV_Input_MIDIProgramChange: {
      const auto& program = static_cast<const MIDIProgramChangeInputEvent&>(ev);
      input = {program.outport, program.channel};
      break;
    }
    // Whatever isn't one of the three types above is taken for a pitch bend without a check, so
    // callers must pass only the types in kInputs.
    default: {
      const auto& bend = static_cast<const MIDIPitchBendInputEvent&>(ev);
      input = {bend.outport, bend.channel};
    }
  }
  // The channel is an index as well, into tables of 16.
  if (input.channel < 0 || input.channel > 15) return {};
  return input;
}

bool IsCombi(const PatchItem* patch) { return patch && !patch->zones.empty(); }

}  // namespace

// The eventfd doesn't block, because the MIDI thread reads it after every poll, even when only the
// sequencer had something.
MidiIO::MidiIO(Gyrel& app)
    : app_(app),
      wakeup_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      posted_(jack_ringbuffer_create(kPosted * sizeof(snd_seq_event_t)), jack_ringbuffer_free) {}

// The thread and the last note ends need the sequencer, so close comes before it is given back.
MidiIO::~MidiIO() {
  close();
  if (seq_) snd_seq_close(seq_);
  ::close(wakeup_);
}

// Opening and closing.

bool MidiIO::open_midi(int num_out) {
  if (snd_seq_open(&seq_, "default", SND_SEQ_OPEN_DUPLEX, 0) < 0) {
    // Tells the destructor that there is nothing to close.
    seq_ = nullptr;
    std::fputs("MIDI: Error opening ALSA MIDI.\n", stderr);
    return false;
  }
  snd_seq_set_client_name(seq_, "Gyrelle");
  // The largest: what it loses may be the end of a note.
  snd_seq_set_client_pool_input(seq_, 2000);
  const auto create = [this](const std::string& name, unsigned capabilities) {
    return snd_seq_create_simple_port(
        seq_, name.c_str(), capabilities,
        SND_SEQ_PORT_TYPE_MIDI_GENERIC | SND_SEQ_PORT_TYPE_APPLICATION);
  };
  // Other clients write to this port, while they read from the outputs below.
  in_port_ = create("Gyrelle IN 1", SND_SEQ_PORT_CAP_WRITE | SND_SEQ_PORT_CAP_SUBS_WRITE);
  bool created = in_port_ >= 0;
  // Entry 0 stands for the built-in synthesizer and keeps port -1, so 4 outputs make 5 entries.
  // The size is set before listeners and thread start and doesn't change afterwards, so other
  // threads can index the vector without a lock.
  outputs_ = std::vector<Output>(num_out + 1);
  for (int i = 1; i <= num_out && created; ++i) {
    outputs_[i].port = create("Gyrelle OUT " + std::to_string(i),
                              SND_SEQ_PORT_CAP_READ | SND_SEQ_PORT_CAP_SUBS_READ);
    created = outputs_[i].port >= 0;
  }
  if (!created) std::fputs("MIDI: Error creating MIDI port.\n", stderr);
  return created;
}

int MidiIO::activate() {
  if (!open_midi(app_.cfg->midiouts)) {
    std::fputs("MIDI: Can't open ALSA MIDI.\n", stderr);
    return 1;
  }
  for (const EventType type : kCommands) app_.emg->ListenEvent(this, nullptr, type);
  for (const EventType type : kInputs) app_.emg->ListenEvent(this, app_.im, type);
  std::puts("MIDI: Starting MIDI thread..");
  // Set before the thread starts, as its loop would otherwise end at once.
  midithreadgo_ = true;
  if (!thread_.Start("MIDI", 0x10000, [this] { run_midi_thread(); })) {
    std::puts("(start) pthread_create failed, exiting");
    return 1;
  }
  if (app_.patch_browser) app_.patch_browser->SetMIDIEcho();
  return 0;
}

void MidiIO::close() {
  // Only the first call after a start goes on; the destructor's call then does nothing if close
  // was called before.
  if (!midithreadgo_.exchange(false)) return;
  std::puts("MIDI: begin close...");
  // The poll has no timeout, so the thread must be woken to see the flag. The flag falls first: a
  // wakeup used up while it still stood would leave the thread asleep and Join waiting.
  eventfd_write(wakeup_, 1);
  thread_.Join();
  for (const EventType type : kCommands) app_.emg->UnlistenEvent(this, nullptr, type);
  for (const EventType type : kInputs) app_.emg->UnlistenEvent(this, app_.im, type);
  // The ring allows one reader at a time, and after Join that can be this thread. Waiting messages
  // go out first, so that a note among them is started before EndNotes ends it.
  OutputPosted();
  EndNotes();
  std::puts("MIDI: end");
}

// The built-in synthesizer is switched off as a whole. For the outputs, the down tables tell which
// notes and pedals were sent and not yet ended, by the channel and note that really went out.
void MidiIO::EndNotes() {
  EnableSynth(false);
  for (size_t port = 1; port < outputs_.size(); ++port) {
    for (int channel = 0; channel < 16; ++channel) {
      for (int control = 0; control < 256; ++control) {
        if (!outputs_[port].down[channel][control]) continue;
        snd_seq_event_t message = {};
        if (control < kPedals) {
          snd_seq_ev_set_noteoff(&message, channel, control, 0);
        } else {
          snd_seq_ev_set_controller(&message, channel, control - kPedals, 0);
        }
        OutputMessage(port, message);
      }
    }
  }
  if (clockruns_) OutputSync(MIDIStartStopInputEvent());
}

// Input.

void MidiIO::run_midi_thread() {
  std::puts("MIDIthread start..");
  const sched_param priority = {.sched_priority = sched_get_priority_max(SCHED_FIFO)};
  if (pthread_setschedparam(pthread_self(), SCHED_FIFO, &priority) == 0) {
    std::printf("MIDI: HiPri Thread %d\n", priority.sched_priority);
  } else {
    std::puts("MIDI: Can't set realtime thread, will use nonRT!");
  }
  // One more entry than the sequencer needs, for the eventfd in front.
  std::vector<pollfd> polled(1 + snd_seq_poll_descriptors_count(seq_, POLLIN));
  polled[0] = {wakeup_, POLLIN, 0};
  snd_seq_poll_descriptors(seq_, &polled[1], polled.size() - 1, POLLIN);
  while (midithreadgo_) {
    poll(polled.data(), polled.size(), -1);
    eventfd_t ignored;
    // Reading resets the count, so many wakeups may become one, and OutputPosted therefore empties
    // the whole ring. The read has to come first: a message posted after it leaves a new wakeup,
    // whereas in the other order one could slip in between and lie there until something else
    // happens.
    eventfd_read(wakeup_, &ignored);
    OutputPosted();
    ReceiveInput();
    // Bits other than POLLIN report an error or a hangup. They would make each further poll return
    // at once, and this thread would spin at high priority. midithreadgo_ stays set, so close
    // still joins the thread and cleans up.
    const auto is_gone = [](const pollfd& entry) { return (entry.revents & ~POLLIN) != 0; };
    if (std::ranges::any_of(polled, is_gone)) {
      std::puts("MIDI: ERROR: The sequencer has gone.");
      return;
    }
  }
  std::puts("MIDI: thread done");
}

void MidiIO::ReceiveInput() {
  // Asks before it reads, because reading from a sequencer opened in blocking mode would wait when
  // nothing is there. A negative count, from here or from the read, is an error.
  while (int count = snd_seq_event_input_pending(seq_, 1)) {
    snd_seq_event_t* message;
    if (count > 0) count = snd_seq_event_input(seq_, &message);
    if (count < 0) {
      std::puts("MIDI: WARNING: Input was lost.");
      // Nobody knows which messages are missing, and ends of notes may be among them, so all that
      // is held is released.
      return ReleaseKeys(held_.EndAll());
    }
    OutputPosted();  // a clock waits for one message at most
    ReceiveMessage(*message);
  }
}

void MidiIO::ReceiveMessage(const snd_seq_event_t& message) {
  // These refer to members of one union; only the one that fits the message's type may be read.
  const snd_seq_ev_note_t& note = message.data.note;
  const snd_seq_ev_ctrl_t& control = message.data.control;
  const snd_seq_addr_t& gone = message.data.connect.sender;
  const HeldNotes::Sender from(message.source.client, message.source.port);
  switch (message.type) {
    case SND_SEQ_EVENT_NOTEON:
      // A note-on with velocity 0 is a release in MIDI. The mask keeps the channel within the 16
      // rows of keys_.
      return ReceiveNoteEvent(from, note.channel & 15, note.note, note.velocity, note.velocity > 0);
    case SND_SEQ_EVENT_NOTEOFF:
      return ReceiveNoteEvent(from, note.channel & 15, note.note, note.velocity, false);
    case SND_SEQ_EVENT_CONTROLLER:
      return ReceiveControlChangeEvent(from, control.channel & 15, control.param, control.value);
    case SND_SEQ_EVENT_PGMCHANGE:
      return ReceiveProgramChangeEvent(control.channel & 15, control.value);
    case SND_SEQ_EVENT_PITCHBEND:
      return ReceivePitchBendEvent(from, control.channel & 15, control.value);
    // The port that left is named in the connection data, so the release goes by that and not by
    // the message's source.
    case SND_SEQ_EVENT_PORT_UNSUBSCRIBED:
      // Whoever pulls out a keyboard may be holding keys.
      if (message.dest.port == in_port_) ReleaseKeys(held_.Leave({gone.client, gone.port}));
      return;
    default:
      return;
  }
}

// A press stores the current route in its key, and the release uses the stored one. If the player
// changes the patch while a key is held, the end of the note still reaches the synthesizer that
// plays it.
void MidiIO::ReceiveNoteEvent(HeldNotes::Sender from, int channel, int notenum, int vel,
                              bool down) {
  if (notenum > 127) {
    std::printf("MIDI: Bad MIDI note #%d!\n", notenum);
    notenum = 0;
  }
  MIDIKeyInputEvent ev;
  ev.channel = channel;
  ev.notenum = notenum;
  ev.vel = vel;
  Key& key = keys_[channel][notenum];
  // A second press on the same route simply plays again. On another route the old note has to be
  // ended before key.route is overwritten, since EchoEvent finds its way by key.route.
  const Route route = GetRoute();
  // Some pads never tell that they come up.
  if (down && key.sounds && key.route != route) EchoEvent(ev);
  // A release without any press before it has no route yet and takes the current one.
  if (down || !key.route) key.route = route;
  if (down)
    held_.Begin(from, {channel, notenum});
  else
    held_.End({channel, notenum});
  ev.down = down;
  ev.outport = key.route->port;
  if (app_.cfg->showdebug) {
    std::printf("MIDI: Note %d %s, channel %d velocity %d\n", notenum, down ? "on" : "off", channel,
                vel);
  }
  // If the event comes back as echo during the broadcast, EchoEvent updates key.sounds. If that is
  // still set after a release, the end hasn't reached the synthesizer and is sent below.
  Broadcast(ev);
  // A binding that has taken only the end of a note doesn't leave it hanging.
  if (!down && key.sounds) EchoEvent(ev);
}

void MidiIO::ReceiveControlChangeEvent(HeldNotes::Sender from, int channel, int ctrl, int value) {
  MIDIControllerInputEvent ev;
  ev.channel = channel;
  ev.ctrl = ctrl;
  ev.val = value;
  ev.outport = echoport_;
  if (app_.cfg->showdebug)
    std::printf("MIDI: Controller %d channel %d value %d\n", ctrl, channel, value);
  // Other controllers have no release, so they need no stored route and go wherever notes go now.
  if (!HeldNotes::IsPedal(ctrl)) return Broadcast(ev);
  Key& pedal = keys_[channel][kPedals + ctrl];
  // Only the first value above 0 takes the route. For values 60, 127, 0 all three go the same way,
  // even if the patch changes in between.
  if (!pedal.route) pedal.route = GetRoute();
  ev.outport = pedal.route->port;
  Broadcast(ev);
  if (value > 0) return held_.Begin(from, {channel, kPedals + ctrl});
  if (pedal.sounds) EchoEvent(ev);
  held_.End({channel, kPedals + ctrl});
  // Comes after the echo, which still needs the route; the next press then takes a new one.
  pedal.route.reset();
}

void MidiIO::ReceiveProgramChangeEvent(int channel, int value) {
  MIDIProgramChangeInputEvent ev;
  ev.outport = echoport_;
  ev.channel = channel;
  ev.val = value;
  if (app_.cfg->showdebug)
    std::printf("MIDI: Program change channel %d value %d\n", channel, value);
  Broadcast(ev);
}

// held_ and curbender get the bare wheel position, the event gets it with the tuning added. A
// wheel released to 0 with a tuning of 200 thus sends 200, not 0.
void MidiIO::ReceivePitchBendEvent(HeldNotes::Sender from, int channel, int value) {
  held_.Move(from, {channel, HeldNotes::kWheel}, value);
  curbender = value;
  MIDIPitchBendInputEvent ev;
  ev.outport = echoport_;
  ev.channel = channel;
  ev.val = value + bendertune;
  if (app_.cfg->showdebug) std::printf("MIDI: Pitchbend channel %d value %d\n", channel, ev.val);
  Broadcast(ev);
}

// The broadcast takes ownership of its event, so it gets a copy; callers may still echo their own
// afterwards.
void MidiIO::Broadcast(const Event& ev) {
  std::unique_ptr<Event> copy = Event::GetEventByType(ev.GetType(), true);
  copy->CopyFrom(ev);
  app_.emg->BroadcastEventNow(std::move(copy), this);
}

// Releases go through the same methods as real input, so bindings hear of them and stored routes
// are used. The wheel has to be told apart before the rest is taken for pedals.
void MidiIO::ReleaseKeys(const std::vector<HeldNotes::Note>& keys) {
  for (const auto& [channel, control] : keys) {
    if (control < kPedals) {
      ReceiveNoteEvent({}, channel, control, 0, false);
    } else if (control == HeldNotes::kWheel) {
      ReceivePitchBendEvent({}, channel, 0);
    } else {
      ReceiveControlChangeEvent({}, channel, control - kPedals, 0);
    }
  }
}

// What comes back from the input matrix.

void MidiIO::ReceiveEvent(Event& ev, EventProducer*) {
  switch (ev.GetType()) {
    case T_EV_SetMidiTuning:
      // The bounds also keep the sum with the wheel's value far from overflowing.
      bendertune = std::clamp(static_cast<SetMidiTuningEvent&>(ev).tuning, -16384, 16384);
      if (app_.cfg->showdebug)
        std::printf("MIDI: Received SetMidiTuning (new tuning: %d)\n", int32_t{bendertune});
      return;
    case T_EV_SetMidiEchoPort:
      // SetEchoPort answers true only for a valid port that differs from the last, so the
      // synthesizer isn't told again without need.
      if (SetEchoPort(static_cast<SetMidiEchoPortEvent&>(ev).echoport)) EnableSynth(PlaysSynth());
      return;
    case T_EV_SetMidiEchoChannel:
      // -1 leaves each event on its own channel.
      echochan_ = std::clamp(static_cast<SetMidiEchoChannelEvent&>(ev).echochannel, -1, 15);
      return;
    case T_EV_SetMidiSync:
      return SetMIDISyncTransmit(static_cast<SetMidiSyncEvent&>(ev).midisync);
    case T_EV_Input_MIDIClock:
    case T_EV_Input_MIDIStartStop:
      // Also comes from the pulse itself.
      if (!ev.echo) OutputSync(ev);
      return;
    default:
      // An echo is the player's input that nobody took and follows the stored route. Anything else
      // already names its output, and goes there on its own channel and without transposition.
      if (ev.echo) return EchoEvent(ev);
      if (const auto input = GetInput(ev)) EchoEventToPortChannel(ev, input->outport, -1, 0);
  }
}

void MidiIO::EchoEvent(const Event& ev) {
  const std::optional<Input> input = GetInput(ev);
  if (!input) return;
  Key* const key = input->control < 0 ? nullptr : &keys_[input->channel][input->control];
  // Noted before the route is looked up, and also when no zone takes the key: it tells that the
  // event has come through here, which ReceiveNoteEvent checks after its broadcast.
  if (key) key->sounds = input->down;
  const Route route = key && key->route ? *key->route : GetRoute();
  if (!IsCombi(route.patch))
    return EchoEventToPortChannel(ev, route.port, route.channel, route.transpose);
  const bool is_note = ev.GetType() == T_EV_Input_MIDIKey;
  for (const CombiZone& zone : route.patch->zones) {
    // Both ends belong to the zone, and the key counts before transposition. With zones 48 to 60
    // and 60 to 72, key 60 plays in both. Pedals, bends and program changes go to every zone.
    if (is_note && (input->control < zone.kr_lo || input->control > zone.kr_hi)) continue;
    EchoEventToPortChannel(ev, GetPort(zone, route.port), zone.channel, route.transpose);
  }
}

// Where notes go.

MidiIO::Route MidiIO::GetRoute() const {
  // The patch is kept by pointer and its zones are read again at the release, so a patch has to
  // live as long as a key's route refers to it.
  return {curpatch_, echoport_, echochan_, app_.cfg->transpose};
}

// Without a patch the last one and its channel stay. A combi leaves echochan_ alone, as its zones
// have channels of their own. The synthesizer is told when the port changes, or when a combi comes
// or goes, because a combi may play it through a zone while the port is another.
void MidiIO::SetMIDIEcho(int def_port, const PatchItem* patch) {
  if (app_.cfg->showdebug) {
    std::printf("MIDI: Set Echo Port: %d Patch: %s\n", def_port,
                patch ? patch->name.c_str() : "(none)");
  }
  const bool newport = SetEchoPort(def_port);
  const PatchItem* const oldpatch = curpatch_;
  if (patch) curpatch_ = patch;
  if (patch && !IsCombi(patch)) echochan_ = patch->channel;
  const bool newcombi = IsCombi(patch) && patch != oldpatch;
  if (newcombi && app_.cfg->showdebug) std::puts("MIDI: COMBI PATCH!");
  if (newport || newcombi || (IsCombi(oldpatch) && patch && !IsCombi(patch)))
    EnableSynth(PlaysSynth());
}

bool MidiIO::SetEchoPort(int port) {
  // Converted before the subtraction, so that an empty vector gives -1 and every port is refused.
  // With 4 outputs, 0 to 4 are valid.
  const int numouts = static_cast<int>(outputs_.size()) - 1;
  if (port < 0 || port > numouts) {
    std::printf("MIDI: Invalid port #%d (valid range 0-%d)\n", port, numouts);
    return false;
  }
  const bool changes = port != echoport_;
  echoport_ = port;
  return changes;
}

bool MidiIO::PlaysSynth() const {
  const PatchItem* const patch = curpatch_;
  const int port = echoport_;
  if (!IsCombi(patch)) return port == 0;
  // One zone on port 0 is enough, be it the zone's own port or the one it takes over.
  return std::ranges::any_of(patch->zones,
                             [=](const CombiZone& zone) { return GetPort(zone, port) == 0; });
}

void MidiIO::EnableSynth(bool enable) {
  auto ev = NewEvent<FluidSynthEnableEvent>(true);
  ev->enable = enable;
  app_.emg->BroadcastEventNow(std::move(ev), this);
}

void MidiIO::SelectPatch(const PatchBank& bank, const PatchItem& patch) {
  // Comes before the test of suppresschg, which therefore doesn't hold back the built-in
  // synthesizer's own patches.
  if (bank.port == 0 && !IsCombi(&patch)) return app_.fluidp->SendPatchChange(patch);
  if (bank.suppresschg) return;
  std::puts("MIDI: Program Change");
  if (!IsCombi(&patch))
    SendBankProgramChangeToPortChannel(patch.bank, patch.prog, bank.port, patch.channel);
  // A patch that isn't a combi has no zones, so this loop then sends nothing more.
  for (const CombiZone& zone : patch.zones)
    SendBankProgramChangeToPortChannel(zone.bank, zone.prog, GetPort(zone, bank.port),
                                       zone.channel);
}

// The bank goes first, in two halves, since a synthesizer applies it with the next program change.
// Bank 300 becomes 2 in controller 0 and 44 in controller 32, as 2 * 128 + 44 = 300. -1 leaves out
// the bank or the program.
void MidiIO::SendBankProgramChangeToPortChannel(int bank, int program, int port, int channel) {
  snd_seq_event_t message = {};
  if (bank != -1) {
    snd_seq_ev_set_controller(&message, channel, 0, bank / 128);
    OutputMessage(port, message);
    snd_seq_ev_set_controller(&message, channel, 32, bank % 128);
    OutputMessage(port, message);
  }
  if (program == -1) return;
  snd_seq_ev_set_pgmchange(&message, channel, program);
  OutputMessage(port, message);
}

// MIDI clock.

void MidiIO::SetMIDISyncTransmit(int midisync) {
  if (app_.cfg->showdebug) std::printf("CORE: Received SetMidiSync(%d)\n", midisync);
  app_.queue->Post([this, midisync] {
    if (midisync == app_.midisyncxmit) return;
    Pulse* const pulse = app_.rp->GetCurrentPulse();
    // The setting changes between the two calls, so that the clock is turned off under the old one
    // and on under the new. Without a pulse only the setting is kept.
    if (pulse) pulse->SetMIDIClock(false);
    app_.midisyncxmit = midisync;
    if (pulse) pulse->SetMIDIClock(true);
  });
}

void MidiIO::OutputSync(const Event& ev) {
  snd_seq_event_t message = {};
  message.type = SND_SEQ_EVENT_CLOCK;
  if (ev.GetType() == T_EV_Input_MIDIStartStop) {
    // Remembered for EndNotes, which sends a last message only while the clock runs.
    clockruns_ = static_cast<const MIDIStartStopInputEvent&>(ev).start != 0;
    message.type = clockruns_ ? SND_SEQ_EVENT_START : SND_SEQ_EVENT_STOP;
  }
  // msouts counts outputs from 0, but port 0 is the synthesizer here, so output 0 is port 1.
  for (const int output : app_.cfg->msouts) OutputMessage(output + 1, message);
}

// Output.

void MidiIO::EchoEventToPortChannel(const Event& ev, int port, int channel, int transpose) {
  if (port == 0) return app_.fluidp->ReceiveMIDIEvent(ev, transpose);
  // Every caller has already seen that GetInput has an answer for this event.
  const Input input = *GetInput(ev);
  if (channel == -1) channel = input.channel;
  if (port < 0 || port >= static_cast<int>(outputs_.size()) || channel < 0 || channel > 15) return;
  auto& down = outputs_[port].down[channel];
  snd_seq_event_t message = {};
  switch (ev.GetType()) {
    case T_EV_Input_MIDIKey: {
      const int note = input.control + transpose,
                vel = static_cast<const MIDIKeyInputEvent&>(ev).vel;
      // Key 120 transposed by 12 would be 132, which MIDI doesn't have. Its release carries the
      // same transposition and is dropped as well.
      if (note < 0 || note > 127) return;
      // Entered under the transposed note, which is the one EndNotes would have to end.
      down[note] = input.down;
      if (input.down) {
        snd_seq_ev_set_noteon(&message, channel, note, vel);
      } else {
        snd_seq_ev_set_noteoff(&message, channel, note, vel);
        OutputMessage(port, message);  // and once more below
      }
      break;
    }
    case T_EV_Input_MIDIController: {
      const auto& controller = static_cast<const MIDIControllerInputEvent&>(ev);
      if (input.control >= 0) down[input.control] = input.down;
      snd_seq_ev_set_controller(&message, channel, controller.ctrl, controller.val);
      break;
    }
    case T_EV_Input_MIDIProgramChange:
      snd_seq_ev_set_pgmchange(&message, channel,
                               static_cast<const MIDIProgramChangeInputEvent&>(ev).val);
      break;
    default: {
      // With the tuning it can get further than MIDI goes.
      const int val = static_cast<const MIDIPitchBendInputEvent&>(ev).val;
      snd_seq_ev_set_pitchbend(&message, channel, std::clamp(val, -8192, 8191));
    }
  }
  OutputMessage(port, message);
}

void MidiIO::OutputMessage(int port, snd_seq_event_t message) {
  if (port < 1 || port >= static_cast<int>(outputs_.size())) return;
  // The message goes from this output to whoever subscribes to it, at once and not through a
  // sequencer queue.
  snd_seq_ev_set_source(&message, outputs_[port].port);
  snd_seq_ev_set_subs(&message);
  snd_seq_ev_set_direct(&message);
  // However many clocks pile up, there is room for the stop.
  const size_t room = message.type == SND_SEQ_EVENT_CLOCK ? kPosted / 2 : 1;
  // The audio thread mustn't wait for a system call of the sequencer's, so it posts a copy
  // instead. A clock needs half of kPosted free, 128 messages, any other message just its own
  // place; without that room it is dropped.
  if (!AudioPeriod::Here()) {
    snd_seq_event_output_direct(seq_, &message);
  } else if (jack_ringbuffer_write_space(posted_.get()) >= room * sizeof(message)) {
    jack_ringbuffer_write(posted_.get(), reinterpret_cast<const char*>(&message), sizeof(message));
    // Comes after the write, so that the woken thread finds the message.
    eventfd_write(wakeup_, 1);
  }
}

// Called by the MIDI thread, or by close once that has ended. The messages already carry their
// source and destination from OutputMessage and go out in the order they were posted.
void MidiIO::OutputPosted() {
  snd_seq_event_t message;
  while (jack_ringbuffer_read_space(posted_.get()) >= sizeof(message)) {
    jack_ringbuffer_read(posted_.get(), reinterpret_cast<char*>(&message), sizeof(message));
    snd_seq_event_output_direct(seq_, &message);
  }
}
