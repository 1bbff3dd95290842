/*
 * Runs the plug-ins of all channels, one period at a time. A period has a fixed order: requested
 * programs, events from both queues, pending programs, then each group of instances with its audio
 * copied in and out. hand_out sorts the events into one list per instance, and run_group passes
 * these lists to DSSI plug-ins. An instance's number is its index in instances, instanceHandles_,
 * instanceEventBuffers_ and instanceEventCounts_ alike, so the four have to be kept in step.
 */
#include "tools/rackhold/rack.h"

#include <alsa/asoundlib.h>

#include <algorithm>
#include <cmath>
#include <numeric>

#include "tools/common/program.h"
#include "tools/rackhold/say.h"

Rack::Rack(const std::vector<const host_plugin_t*>& channels, float sample_rate,
           const std::string& projectDirectory)
    : sample_rate_(sample_rate), instanceEventCounts_(channels.size()) {
  std::vector<int> order(channels.size());
  std::iota(order.begin(), order.end(), 0);
  // Sorted by plug-in, so that run_multiple_synths gets its instances in one piece; stable, so
  // that their channels stay in order. Plug-ins 0, 1, 1, 0 on channels 0 to 3 give the order 0, 3,
  // 1, 2.
  std::stable_sort(order.begin(), order.end(),
                   [&](int a, int b) { return channels[a]->number < channels[b]->number; });
  for (const int channel : order) {
    const int number = instances.size();
    host_instance_t& instance =
        instances.emplace_back(*channels[channel], number, channel, sample_rate, projectDirectory);
    channel2instance_[channel] = &instance;
    instanceHandles_.push_back(instance.handle);
    // The pointer survives the growth of event_lists_, since a vector that is moved keeps its
    // buffer.
    instanceEventBuffers_.push_back(event_lists_.emplace_back(2 * EventQueue::CAPACITY).data());
    const DSSI_Descriptor& dssi = instance.plugin.descriptor;
    if (!dssi.run_multiple_synths && !dssi.run_synth && !dssi.LADSPA_Plugin->run) {
      std::fprintf(stderr, "DSSI plugin %d has no run_multiple_synths, run_synth or run method!\n",
                   number);
    }
  }
  guard_.TakeSignal();
}

void Rack::run(jack_nframes_t nframes, const float* const* inputs, float* const* outputs) {
  std::fill(instanceEventCounts_.begin(), instanceEventCounts_.end(), 0);
  for (host_instance_t& instance : instances) instance.select_requested_program();
  // One moment for both queues: what arrives while they are emptied waits for the next period.
  const Clock::time_point now = Clock::now();
  hand_out(osc_events, now, nframes);  // first, since they are for the period's first frame
  hand_out(sequencer_events, now, nframes);
  bool news = false;
  for (host_instance_t& instance : instances) {
    instance.select_pending_program();
    news |= instance.has_news();
  }
  if (news) wake_up();
  guard_.WatchTime();
  // Each group goes from copy to copy while its sound is in the cache.
  for (Iterator first = instances.begin(), end; first != instances.end(); first = end) {
    end = group_end(first);
    for (Iterator each = first; each != end; ++each) {
      for (auto& input : each->inputs) std::copy_n(*inputs++, nframes, input.data());
    }
    // When the group doesn't play, its buffers may hold anything, so they are filled with zeros.
    // The pointers in outputs move on all the same, or the next instance would get the wrong
    // ports.
    const bool plays = try_group(*first, end - first, nframes);
    for (Iterator each = first; each != end; ++each) {
      for (auto& output : each->outputs) {
        if (!plays) std::fill_n(output.data(), nframes, 0.0f);
        std::copy_n(output.data(), nframes, *outputs++);
      }
    }
  }
}

void Rack::hand_out(EventQueue& queue, Clock::time_point now, jack_nframes_t nframes) {
  queue.take_each([&](const MidiEvent& midi) {
    if (midi.arrival > now) return false;
    host_instance_t* const instance = receiver(midi.event);
    if (!instance || instance->take(midi.event)) return true;

    // An event that comes just before the period takes its last frame: all are late by one period,
    // but keep their distances.
    const std::chrono::duration<double> age = now - midi.arrival;
    // At 48000 frames a second, an event 5 ms old is 240 frames back; in a period of 256 frames it
    // gets tick 255 - 240 = 15. One of 10 ms would be 480 back, is held to 255, and gets tick 0.
    const double framediff = std::min(std::floor(sample_rate_ * age.count()), nframes - 1.0);
    const int number = instance->number;
    snd_seq_event_t& event = instanceEventBuffers_[number][instanceEventCounts_[number]++];
    event = midi.event;
    // In MIDI, a note-on with velocity 0 ends the note.
    if (event.type == SND_SEQ_EVENT_NOTEON && event.data.note.velocity == 0) {
      event.type = SND_SEQ_EVENT_NOTEOFF;
    }
    event.time.tick = nframes - 1 - static_cast<jack_nframes_t>(framediff);
    return true;
  });
}

host_instance_t* Rack::receiver(const snd_seq_event_t& event) const {
  if (!snd_seq_ev_is_channel_type(&event)) return nullptr;
  const snd_seq_ev_note_t& note =
      event.data.note;  // The channel has the same place in all of them.
  // Plug-ins have tables of 128 notes.
  if (snd_seq_ev_is_note_type(&event) && (note.note > 127 || note.velocity > 127)) return nullptr;
  // Null also for a channel without a plug-in, since the array starts out with nulls.
  return note.channel < channel2instance_.size() ? channel2instance_[note.channel] : nullptr;
}

Rack::Iterator Rack::group_end(Iterator first) {
  const host_plugin_t& plugin = first->plugin;
  Iterator end = first + 1;
  if (plugin.descriptor.run_multiple_synths) {
    while (end != instances.end() && &end->plugin == &plugin) ++end;
  }
  return end;
}

// The first instance keeps fails and is_endless for its whole group, which runs in one call and so
// fails as a whole. A failure is reported when it begins, not again in each period, and once more
// if the group then turns out to be endless.
bool Rack::try_group(host_instance_t& first, size_t count, jack_nframes_t nframes) {
  if (first.is_endless) return false;
  const bool plays = guard_.Run([&] { run_group(first, count, nframes); });
  if (plays) {
    first.fails = false;
    return true;
  }
  first.is_endless = guard_.WasEndless();
  if (first.is_endless || !first.fails) {
    report(
        [](int channel, int is_endless) {
          say(stderr, "Error: the plugin on channel %d %s\n", channel,
              is_endless ? "computes for ever; it is silent from now on"
                         : "can't compute with these values; it is silent meanwhile");
        },
        first.channel, first.is_endless);
  }
  first.fails = true;
  return false;
}

void Rack::run_group(const host_instance_t& first, size_t count, jack_nframes_t nframes) {
  const DSSI_Descriptor& dssi = first.plugin.descriptor;
  const int number = first.number;
  if (dssi.run_multiple_synths) {
    dssi.run_multiple_synths(count, &instanceHandles_[number], nframes,
                             &instanceEventBuffers_[number], &instanceEventCounts_[number]);
  } else if (dssi.run_synth) {
    dssi.run_synth(first.handle, nframes, instanceEventBuffers_[number],
                   instanceEventCounts_[number]);
  } else if (dssi.LADSPA_Plugin->run) {
    dssi.LADSPA_Plugin->run(first.handle, nframes);
  }
}
