/*
 * Joins a Rack to JACK: registers a port for each audio port of each instance, and in every period
 * fetches the ports' buffers and has the rack run on them. Ports and buffers are kept in the order
 * of the rack's instances, in which Rack::run goes through its two lists. Connecting the outputs
 * is a separate step, for after the client is active.
 */
#include "tools/rackhold/rack_client.h"

#include <cstdio>
#include <cstdlib>
#include <map>
#include <string>
#include <utility>

#include "basics/cut_text.h"
#include "tools/common/program.h"

namespace {

/// What the names of an instance's ports begin with. Where two would be the same, each gets a
/// number.
std::vector<std::string> port_names(const std::deque<host_instance_t>& instances) {
  std::map<std::string, int> counts;
  std::vector<std::string> names;
  for (const host_instance_t& instance : instances) {
    names.emplace_back(CutText(instance.plugin.ladspa().Name, 30));
    ++counts[names.back()];
  }
  for (std::string& name : names) {
    if (counts[name] == 1) continue;
    const std::string begin(CutText(name, 25));
    // The bare name is in counts already, so number 1 is tried first, and the loop goes on until a
    // name is free. Two "Echo" beside a single "Echo 1" become "Echo 2" and "Echo 3".
    for (int number = 1; counts.contains(name); ++number) {
      name = begin + " " + std::to_string(number);
    }
    counts[name] = 1;
  }
  return names;
}

}  // namespace

RackClient::RackClient(Client client, Rack& rack) : rack_(rack), client_(std::move(client)) {
  register_ports();
  inputs_.resize(inputPorts_.size());
  outputs_.resize(outputPorts_.size());
  client_set_process<&RackClient::audio_callback>(client_, this);
  // Last, since the audio thread may call audio_callback at once, and that needs the ports and
  // both lists in full size.
  if (jack_activate(client_.get()) != 0) fail("cannot activate jack client");
}

void RackClient::connect_outputs() {
  const char** const physical =
      jack_get_ports(client_.get(), nullptr, nullptr, JackPortIsPhysical | JackPortIsInput);
  if (!physical) return;
  const char** next = physical;
  for (size_t i = 0; i < outputPorts_.size(); ++i) {
    if (jack_connect(client_.get(), jack_port_name(outputPorts_[i]), *next) != 0) {
      std::fprintf(stderr, "cannot connect output port %zu\n", i);
    }
    // Back to the first at the null that ends the list: three outputs on two physical ports go to
    // 1, 2, 1.
    if (!*++next) next = physical;
  }
  std::free(physical);
}

void RackClient::register_ports() {
  const std::vector<std::string> names = port_names(rack_.instances);
  for (size_t i = 0; i < names.size(); ++i) {
    const auto add = [&](Ports& ports, size_t count, const char* kind, JackPortFlags direction) {
      for (size_t number = 1; number <= count; ++number) {
        const std::string port = names[i] + kind + std::to_string(number);
        ports.push_back(
            jack_port_register(client_.get(), port.c_str(), JACK_DEFAULT_AUDIO_TYPE, direction, 0));
        if (!ports.back()) {
          fail("\n%s: Error: Failed to register port \"%s\"\n", program_invocation_short_name,
               port.c_str());
        }
      }
    };
    add(inputPorts_, rack_.instances[i].inputs.size(), " in_", JackPortIsInput);
    add(outputPorts_, rack_.instances[i].outputs.size(), " out_", JackPortIsOutput);
  }
}

void RackClient::audio_callback(jack_nframes_t nframes) {
  // JACK may give a port another buffer in each period, so the addresses can't be kept.
  const auto fetch = [nframes](const Ports& ports, std::vector<float*>& buffers) {
    for (size_t i = 0; i < ports.size(); ++i) {
      buffers[i] = static_cast<float*>(jack_port_get_buffer(ports[i], nframes));
    }
  };
  fetch(inputPorts_, inputs_);
  fetch(outputPorts_, outputs_);
  rack_.run(nframes, inputs_.data(), outputs_.data());
}
