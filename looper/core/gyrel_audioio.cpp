/*
 * Connects the looper to the JACK server. After open and activate, the server calls process once a
 * period, which reads the transport, lends the port buffers to AudioBuffers and runs the root
 * processor. The timebase callback goes the other way and turns the current pulse into bars and
 * beats; that it was called at all is how QueryTransport learns that we are the master. Both
 * callbacks run under RunUnlessStopped, so that Stop can wait for them.
 */
#include "looper/core/gyrel_audioio.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <thread>
#include <utility>

#include "looper/core/gyrel_audiobuffers.h"
#include "looper/core/gyrel_config.h"
#include "looper/core/gyrel_processor.h"
#include "looper/core/gyrel_pulse.h"
#include "looper/events/gyrel_event.h"

namespace {

StereoBuffer GetBuffers(jack_port_t* left, jack_port_t* right, nframes_t nframes) {
  const auto get = [=](jack_port_t* port) {
    return port ? static_cast<sample_t*>(jack_port_get_buffer(port, nframes)) : nullptr;
  };
  return {get(left), get(right)};
}

// Directions are seen from the server: hardware that records has output ports, so these are the
// ones for capture. The list is null when nothing matches, and otherwise ours to free.
void WarnWithoutPorts(jack_client_t* client, JackPortFlags direction, const char* kind) {
  const char** const ports =
      jack_get_ports(client, nullptr, nullptr, JackPortIsPhysical | direction);
  if (!ports) std::printf("AUDIO: WARNING: Cannot find any physical %s ports!\n", kind);
  std::free(ports);
}

}  // namespace

int AudioIO::open() {
  jack_status_t status;
  // With these options the call fails where it would otherwise choose another name or start a
  // server. The status tells the two cases apart.
  client_ = jack_client_open(
      "Gyrelle", static_cast<jack_options_t>(JackUseExactName | JackNoStartServer), &status);
  if (!client_) {
    std::fputs(status & JackNameNotUnique
                   ? "AUDIO: ERROR: The audio server has a client 'Gyrelle' already!\n"
                   : "AUDIO: ERROR: Jack server not running!\n",
               stderr);
    return 1;
  }
  jack_set_process_callback(
      client_,
      [](jack_nframes_t nframes, void* self) {
        static_cast<AudioIO*>(self)->process(nframes);
        return 0;
      },
      this);
  jack_set_buffer_size_callback(
      client_,
      [](jack_nframes_t nframes, void* self) {
        static_cast<AudioIO*>(self)->ChangePeriod(nframes);
        return 0;
      },
      this);
  app_.fragmentsize = jack_get_buffer_size(client_);
  std::printf("AUDIO: Audio buffer size is: %u\n", app_.fragmentsize);
  jack_on_shutdown(
      client_,
      [](void* self) {
        std::puts("AUDIO: shutdown! exiting..");
        static_cast<AudioIO*>(self)->Lose();
      },
      this);
  // Another program that sets the tempo already is left alone.
  jack_set_timebase_callback(
      client_, 1,
      [](jack_transport_state_t, jack_nframes_t, jack_position_t* pos, int new_pos, void* self) {
        auto* const io = static_cast<AudioIO*>(self);
        // This reads the current pulse, so Stop has to wait for it as it does for a period.
        io->RunUnlessStopped([=] { io->SetTimebase(*pos, new_pos != 0); });
      },
      this);
  app_.srate = jack_get_sample_rate(client_);
  std::printf("AUDIO: Engine sample rate is %u\n", app_.srate);

  const GyrConfig& cfg = *app_.cfg;
  std::printf("AUDIO: Using %d external inputs, %zu total inputs\n", cfg.GetExtAudioIns(),
              cfg.ms_inputs.size());
  iport_.resize(cfg.GetExtAudioIns());
  bool done = AddPort(oport_, "out_1", cfg.IsStereoMaster(), JackPortIsOutput);
  for (size_t i = 0; i < iport_.size() && done; ++i) {
    done = AddPort(iport_[i], ("in_" + std::to_string(i + 1)).c_str(), cfg.ms_inputs[i],
                   JackPortIsInput);
  }
  if (!done) std::puts("AUDIO: ERROR: The audio server has no room for our ports!");
  return done ? 0 : 1;
}

// A stereo input 3 gets the ports in_3L and in_3R, a mono one just in_3. Stereo succeeds only with
// both.
bool AudioIO::AddPort(Port& port, const char* name, bool stereo, JackPortFlags direction) {
  const auto add = [&](const char* suffix) {
    return jack_port_register(client_, (std::string(name) + suffix).c_str(),
                              JACK_DEFAULT_AUDIO_TYPE, direction, 0);
  };
  port.left = add(stereo ? "L" : "");
  if (stereo) port.right = add("R");
  return port.left && (port.right || !stereo);
}

int AudioIO::activate() {
  if (jack_activate(client_) != 0) {
    std::puts("AUDIO: ERROR: Cannot activate client!");
    return 1;
  }
  ChangePeriod(jack_get_buffer_size(client_));  // nobody told us before
  WarnWithoutPorts(client_, JackPortIsOutput, "capture");
  WarnWithoutPorts(client_, JackPortIsInput, "playback");
  return 0;
}

void AudioIO::close() {
  if (!client_) return;
  // The periods end before the client that they use goes away. The null below lets the destructor
  // call close again.
  Stop();
  jack_release_timebase(client_);
  jack_client_close(client_);
  client_ = nullptr;
  timebase_master = 0;
  std::puts("AUDIO: end");
}

void AudioIO::RelocateTransport(nframes_t pos) {
  app_.queue->Post([this, pos] {
    if (!timebase_master) return;
    jack_position_t here;
    jack_transport_query(client_, &here);
    // Several taps may come before the master is known. The first one's origin is kept, since that
    // is where another program's song was.
    if (came_from_ < 0) came_from_ = here.frame;
    repos_ = pos;
    jack_transport_locate(client_, pos);
  });
}

void AudioIO::ChangePeriod(nframes_t nframes) {
  if (nframes == app_.fragmentsize) return;
  std::puts("AUDIO: We've got a problem, honey!--");
  std::printf("Audio buffer size has changed: %u->%u\n", app_.fragmentsize, nframes);
  Lose();
}

void AudioIO::Lose() {
  lost_ = true;
  stop_ = true;
  app_.emg->BroadcastEvent(NewEvent<ExitSessionEvent>(true), nullptr);
}

void AudioIO::Stop() {
  // The audio thread sets running_ and then reads stop_; here it is the reverse. Both are
  // sequentially consistent, so at least one side sees the other: the work is skipped, or we wait
  // until it is done. A weaker memory order would let both miss.
  stop_ = true;
  while (running_) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

void AudioIO::process(nframes_t nframes) {
  if (nframes != app_.fragmentsize) stop_ = true;  // our buffers have another size
  const StereoBuffer out = GetBuffers(oport_.left, oport_.right, nframes);
  // Once stopped, the root no longer fills the output, and what the buffers happened to hold would
  // be heard.
  for (sample_t* const side : {out.left, out.right}) {
    if (stop_ && side) std::fill_n(side, nframes, 0.0f);
  }
  RunUnlessStopped([&] {
    cpuload = jack_cpu_load(client_);
    QueryTransport();
    // The buffers belong to the server and hold for this period only, so they are fetched anew
    // each time. Entries after the external inputs are left alone.
    AudioBuffers& ab = *app_.abufs;
    for (size_t i = 0; i < iport_.size(); ++i)
      ab.ins[i] = GetBuffers(iport_[i].left, iport_[i].right, nframes);
    ab.out = out;
    app_.rp->process(ab);
  });
}

void AudioIO::QueryTransport() {
  jack_position_t pos;
  Transport& transport = app_.transport;
  const jack_transport_state_t state = jack_transport_query(client_, &pos);
  transport.rolling = state == JackTransportRolling;
  // The master is asked while the transport rolls, and when one that stands is moved.
  const bool was_master = std::exchange(was_master_, false);
  // The answer comes one period late. If the transport rolls in period 1, asked_ is set;
  // SetTimebase may run after that period and set was_master_; period 2 finds both. When nobody
  // was asked, the last answer stands.
  if (std::exchange(asked_, transport.rolling || state == JackTransportSynching)) {
    transport.master = was_master;
    // Until then a tap may have moved another program's song.
    if (!was_master && came_from_ >= 0) jack_transport_locate(client_, came_from_);
    came_from_ = -1;
  }
  // Without a tempo the fields below are filled in all the same, but mean nothing.
  transport.has_tempo =
      (pos.valid & JackPositionBBT) && pos.beats_per_minute > 0 && pos.ticks_per_beat >= 1;
  transport.bar = pos.bar;
  transport.beat = pos.beat;
  transport.tick = 1 / pos.ticks_per_beat;
  // With 1920 ticks to the beat, tick 480 gives 0.25.
  transport.in_beat = pos.tick * transport.tick;
  transport.beats_per_bar = std::max(1.0f, pos.beats_per_bar);
  transport.beats_per_minute = pos.beats_per_minute;
  sync_active = (pos.valid & JackPositionBBT) != 0;
  timebase_master = transport.master;
}

void AudioIO::SetTimebase(jack_position_t& pos, bool new_pos) {
  // Being called is the proof, so this comes before the return for a missing or empty pulse.
  was_master_ = true;
  const Pulse* const pulse = app_.rp->GetCurrentPulse();
  const nframes_t len = pulse ? pulse->GetLength() : 0;
  if (len == 0) return;
  // The pulse keeps its time: when others move the transport, it goes back to where the pulse is.
  if (new_pos && std::exchange(repos_, -1) != pos.frame) {
    // Noted before the move, so that the new position it brings is recognized in the test above.
    // Otherwise each correction would call for another one.
    repos_ = pulse->GetPos();
    jack_transport_locate(client_, pulse->GetPos());
  }
  constexpr int kBeat = 1920, kBar = 4 * kBeat;  // in ticks
  const bool is_beat = app_.sync_type != 0;
  // With a pulse of 96000 frames that is 2 bars, frame 126000 is at tick 126000 * 2 * 7680 / 96000
  // = 20160: bar 3, beat 3, tick 960. The product needs 64 bits; 32 would overflow within seconds.
  const uint64_t ticks = uint64_t{pos.frame} * app_.sync_speed * (is_beat ? kBeat : kBar) / len;
  pos.valid = JackPositionBBT;
  pos.bar = static_cast<int32_t>(ticks / kBar + 1);
  pos.beat = ticks % kBar / kBeat + 1;
  pos.tick = ticks % kBeat;
  pos.bar_start_tick = double{kBar} * pos.bar;
  pos.beats_per_bar = 4;
  pos.beat_type = 4;
  pos.ticks_per_beat = kBeat;
  pos.beats_per_minute = pos.frame_rate * (is_beat ? 60.0 : 240.0) / len;
}
