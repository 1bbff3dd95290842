#include "tools/rackhold/midi_input.h"

#include <poll.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

#include "tools/common/program.h"

namespace {

constexpr int POLL_TIME = 100;  // milliseconds

}  // namespace

MidiInput::MidiInput(const char* name, EventQueue& events) : events_(events) {
  snd_seq_t* sequencer;
  if (snd_seq_open(&sequencer, "hw", SND_SEQ_OPEN_DUPLEX, SND_SEQ_NONBLOCK) < 0) {
    fail("\n%s: Error: Failed to open ALSA sequencer interface\n", program_invocation_short_name);
  }
  sequencer_.reset(sequencer);
  snd_seq_set_client_name(sequencer, name);
  if (snd_seq_create_simple_port(
          sequencer, name, SND_SEQ_PORT_CAP_WRITE | SND_SEQ_PORT_CAP_SUBS_WRITE,
          SND_SEQ_PORT_TYPE_MIDI_GENERIC | SND_SEQ_PORT_TYPE_APPLICATION) < 0) {
    fail("\n%s: Error: Failed to create ALSA sequencer port\n", program_invocation_short_name);
  }
  thread_ = std::jthread([this](const std::stop_token& stop) { run(stop); });
}

void MidiInput::run(const std::stop_token& stop) {
  std::vector<pollfd> descriptors(snd_seq_poll_descriptors_count(sequencer_.get(), POLLIN));
  snd_seq_poll_descriptors(sequencer_.get(), descriptors.data(), descriptors.size(), POLLIN);
  while (!stop.stop_requested()) {
    if (poll(descriptors.data(), descriptors.size(), POLL_TIME) > 0) midi_callback();
  }
}

void MidiInput::midi_callback() {
  snd_seq_event_t* event;
  while (snd_seq_event_input(sequencer_.get(), &event) >= 0) {
    if (!events_.add({*event, Clock::now()})) {
      try_print(STDERR_FILENO, "%s: Warning: MIDI event buffer overflow! ignoring incoming event\n",
                program_invocation_short_name);
    }
  }
}
