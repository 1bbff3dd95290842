#include "sampler/driver/midi.h"

#include <alsa/asoundlib.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <thread>
#include <vector>

#include "basics/held_notes.h"
#include "sampler/engine/mixer.h"
#include "sampler/engine/patch.h"

namespace {

constexpr int POLL_TIME = 100;  // milliseconds

/// What a controller sets: its value, from 0 to 1, times the scale, plus the offset.
struct Controller {
  unsigned number;
  PatchParamType param;
  float offset, scale;
};
constexpr std::array<Controller, 6> controllers = {{{5, PATCH_PORTAMENTO_TIME, 0, 1},
                                                    {7, PATCH_VOLUME, 0, 1},
                                                    {10, PATCH_PANNING, -1, 2},
                                                    {65, PATCH_PORTAMENTO, 0, 1},
                                                    {71, PATCH_RESONANCE, 0, 1},
                                                    {74, PATCH_CUTOFF, 0, 1}}};

snd_seq_t* sequencer = nullptr;
std::thread thread;
std::atomic<bool> running = false;

float calc_bpm(int queue) {
  snd_seq_queue_tempo_t* info;
  snd_seq_queue_tempo_alloca(&info);
  snd_seq_get_queue_tempo(sequencer, queue, info);
  const unsigned tempo = snd_seq_queue_tempo_get_tempo(info);  // microseconds a beat
  if (tempo == 0) {
    std::fputs("calc_bpm: about to encounter a floating point exception\n", stderr);
    std::fputs("calc_bpm: bailing out and providing an arbitrary tempo of 120.0\n", stderr);
    return 120;
  }
  const unsigned bpm = 60'000'000 / tempo;
  return static_cast<float>(bpm);
}

void control(const snd_seq_ev_ctrl_t& event, int most) {
  const float value = static_cast<float>(std::clamp(event.value, 0, most)) / most;
  for (const Controller& controller : controllers) {
    if (controller.number != event.param) continue;
    mixer_control(event.channel, controller.param, value * controller.scale + controller.offset);
  }
}

/// Their keys may never come up, nor the pitch wheel come back.
void end_notes(const std::vector<HeldNotes::Note>& notes) {
  for (const auto& [channel, note] : notes) {
    if (note == HeldNotes::kWheel)
      mixer_control(channel, PATCH_PITCH, 0);
    else
      mixer_note_lost(channel, note);
  }
}

void handle(const snd_seq_event_t& event, HeldNotes& held) {
  const snd_seq_ev_note_t& note = event.data.note;
  const snd_seq_ev_ctrl_t& controller = event.data.control;
  const snd_seq_addr_t& sender = event.data.connect.sender;
  switch (event.type) {
    case SND_SEQ_EVENT_NOTEON:
      if (note.velocity > 0) {
        held.Begin({event.source.client, event.source.port}, {note.channel, note.note});
        return mixer_note_on(note.channel, note.note, std::min(note.velocity / 127.0f, 1.0f));
      }
      [[fallthrough]];
    case SND_SEQ_EVENT_NOTEOFF:
      held.End({note.channel, note.note});
      return mixer_note_off(note.channel, note.note);
    case SND_SEQ_EVENT_CONTROLLER:
      return control(controller, 127);
    case SND_SEQ_EVENT_CONTROL14:
    case SND_SEQ_EVENT_NONREGPARAM:
    case SND_SEQ_EVENT_REGPARAM:
      return control(controller, 16383);
    case SND_SEQ_EVENT_PITCHBEND:
      held.Move({event.source.client, event.source.port}, {controller.channel, HeldNotes::kWheel},
                controller.value);
      return mixer_control(controller.channel, PATCH_PITCH,
                           std::clamp(controller.value, -8192, 8191) / 8192.0f);
    case SND_SEQ_EVENT_TEMPO:
      return tempo_from_midi(calc_bpm(event.data.queue.queue));
    case SND_SEQ_EVENT_PORT_UNSUBSCRIBED:
      return end_notes(held.Leave({sender.client, sender.port}));
  }
}

void midi_thread() {
  std::vector<pollfd> descriptors(snd_seq_poll_descriptors_count(sequencer, POLLIN));
  snd_seq_poll_descriptors(sequencer, descriptors.data(), descriptors.size(), POLLIN);
  HeldNotes held;
  while (running) {
    mixer_catch_up();
    if (poll(descriptors.data(), descriptors.size(), POLL_TIME) <= 0) continue;
    snd_seq_event_t* event;
    int result = 0;
    while (running && (result = snd_seq_event_input(sequencer, &event)) >= 0) handle(*event, held);
    if (result != -ENOSPC) continue;
    // The sequencer's queue was full, and what it has lost may be the end of a note.
    std::fputs("midi_thread: input was lost\n", stderr);
    end_notes(held.EndAll());
  }
}

}  // namespace

int midi_start() {
  if (running) return 0;
  if (snd_seq_open(&sequencer, "default", SND_SEQ_OPEN_INPUT, SND_SEQ_NONBLOCK) < 0) return -1;
  snd_seq_set_client_name(sequencer, "Carvex Sampler");
  snd_seq_set_client_pool_input(sequencer, 2000);  // the most that there can be
  if (snd_seq_create_simple_port(
          sequencer, "Carvex Sampler", SND_SEQ_PORT_CAP_WRITE | SND_SEQ_PORT_CAP_SUBS_WRITE,
          SND_SEQ_PORT_TYPE_MIDI_GENERIC | SND_SEQ_PORT_TYPE_APPLICATION) < 0) {
    snd_seq_close(sequencer);
    return -2;
  }
  running = true;
  thread = std::thread(midi_thread);
  return 0;
}

void midi_stop() {
  if (!running) return;
  running = false;
  thread.join();
  snd_seq_close(sequencer);
}
