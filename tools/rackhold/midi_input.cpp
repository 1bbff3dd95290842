/*
 * Reads ALSA sequencer events on its own thread and queues them, with the time, in events_. When
 * that is full, a new note is dropped, but other channel events stay in waiting_ until there is
 * room. held_notes_ records which sender holds which keys, pedals and wheel, so that end_notes can
 * release them when the sender leaves or input is lost.
 */
#include "tools/rackhold/midi_input.h"

#include <poll.h>
#include <unistd.h>

#include <cerrno>

#include "tools/common/program.h"

namespace {

// While no MIDI comes, a request to stop or an event in waiting_ may wait this long.
constexpr int POLL_TIME = 100;  // milliseconds

}  // namespace

MidiInput::MidiInput(const char* name, EventQueue& events) : events_(events) {
  snd_seq_t* sequencer;
  // Nonblocking, because midi_callback reads until nothing is left and would otherwise hang there,
  // deaf to a request to stop.
  if (snd_seq_open(&sequencer, "hw", SND_SEQ_OPEN_DUPLEX, SND_SEQ_NONBLOCK) < 0) {
    fail("\n%s: Error: Failed to open ALSA sequencer interface\n", program_invocation_short_name);
  }
  sequencer_.reset(sequencer);
  snd_seq_set_client_name(sequencer, name);
  snd_seq_set_client_pool_input(sequencer, 2000);  // the most that there can be
  if (snd_seq_create_simple_port(
          sequencer, name, SND_SEQ_PORT_CAP_WRITE | SND_SEQ_PORT_CAP_SUBS_WRITE,
          SND_SEQ_PORT_TYPE_MIDI_GENERIC | SND_SEQ_PORT_TYPE_APPLICATION) < 0) {
    fail("\n%s: Error: Failed to create ALSA sequencer port\n", program_invocation_short_name);
  }
  // Comes last, as run uses sequencer_ at once.
  thread_ = std::jthread([this](const std::stop_token& stop) { run(stop); });
}

void MidiInput::run(const std::stop_token& stop) {
  std::vector<pollfd> descriptors(snd_seq_poll_descriptors_count(sequencer_.get(), POLLIN));
  snd_seq_poll_descriptors(sequencer_.get(), descriptors.data(), descriptors.size(), POLLIN);
  while (!stop.stop_requested()) {
    catch_up();
    if (poll(descriptors.data(), descriptors.size(), POLL_TIME) > 0) midi_callback();
  }
}

void MidiInput::midi_callback() {
  snd_seq_event_t* event;
  int result;
  while ((result = snd_seq_event_input(sequencer_.get(), &event)) >= 0) pass_on(*event);
  // The sequencer's queue was full, and what it has lost may be the end of a note.
  if (result == -ENOSPC) end_notes(held_notes_.EndAll());
}

void MidiInput::pass_on(snd_seq_event_t event) {
  // Whoever pulls out a keyboard may be holding keys.
  if (event.type == SND_SEQ_EVENT_PORT_UNSUBSCRIBED) {
    const snd_seq_addr_t& left = event.data.connect.sender;
    return end_notes(held_notes_.Leave({left.client, left.port}));
  }
  if (!snd_seq_ev_is_channel_type(&event)) return;
  // MIDI lets a note-on with velocity 0 end a note. Left as it is, it would count as new and be
  // dropped when the queue is full.
  if (event.type == SND_SEQ_EVENT_NOTEON && event.data.note.velocity == 0) {
    event.type = SND_SEQ_EVENT_NOTEOFF;
  }
  const bool is_new = event.type == SND_SEQ_EVENT_NOTEON || event.type == SND_SEQ_EVENT_NOTE;
  const HeldNotes::Sender sender = {event.source.client, event.source.port};
  const HeldNotes::Note note = {event.data.note.channel, event.data.note.note};
  catch_up();
  // While older events wait, nothing may overtake them, so the queue isn't even tried.
  const bool has_room = waiting_.empty() && events_.add({event, Clock::now()});
  if (!is_new) {
    // Replaces a waiting event of the same subject: a controller that moves to 10, 50 and 90
    // meanwhile arrives as 90.
    if (!has_room) waiting_[subject(event)] = event;
    if (event.type == SND_SEQ_EVENT_NOTEOFF) held_notes_.End(note);
    const snd_seq_ev_ctrl_t& control = event.data.control;
    if (event.type == SND_SEQ_EVENT_CONTROLLER && HeldNotes::IsPedal(control.param)) {
      const HeldNotes::Note pedal = {control.channel, HeldNotes::kPedals + control.param};
      held_notes_.Move(sender, pedal, control.value);
    }
    if (event.type == SND_SEQ_EVENT_PITCHBEND) {
      held_notes_.Move(sender, {control.channel, HeldNotes::kWheel}, control.value);
    }
  } else if (has_room) {
    held_notes_.Begin(sender, note);
  } else {
    try_print(STDERR_FILENO, "%s: Warning: MIDI event buffer overflow! ignoring incoming event\n",
              program_invocation_short_name);
  }
}

// Goes through pass_on, so that held_notes_ learns of the end and a full queue can't lose it. Keys
// from kPedals on aren't notes: kPedals + 64 becomes controller 64 with value 0.
void MidiInput::end_notes(const std::vector<HeldNotes::Note>& notes) {
  for (const auto& [channel, key] : notes) {
    snd_seq_event_t end = {};
    if (key < HeldNotes::kPedals)
      snd_seq_ev_set_noteoff(&end, channel, key, 0);
    else if (key == HeldNotes::kWheel)
      snd_seq_ev_set_pitchbend(&end, channel, 0);
    else
      snd_seq_ev_set_controller(&end, channel, key - HeldNotes::kPedals, 0);
    pass_on(end);
  }
}

void MidiInput::catch_up() {
  // An event leaves waiting_ only once the queue has taken it, and carries the time of that
  // moment, not of its arrival.
  while (!waiting_.empty() && events_.add({waiting_.begin()->second, Clock::now()})) {
    waiting_.erase(waiting_.begin());
  }
}

MidiInput::Subject MidiInput::subject(const snd_seq_event_t& event) {
  // The channel has the same place in all of them.
  const unsigned char channel = event.data.note.channel;
  switch (event.type) {
    case SND_SEQ_EVENT_PGMCHANGE:
    case SND_SEQ_EVENT_CHANPRESS:
    case SND_SEQ_EVENT_PITCHBEND:
      return {event.type, channel, 0};  // some players leave another event's `param` in it
    default:
      // Keys and controllers are kept apart by number, so the ends of notes 60 and 62 can both
      // wait.
      return {event.type, channel,
              snd_seq_ev_is_note_type(&event) ? event.data.note.note : event.data.control.param};
  }
}
