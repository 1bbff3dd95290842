#include "tools/rackhold/rack_client.h"

#include <cstdio>
#include <cstdlib>
#include <string>
#include <utility>

#include "tools/common/program.h"

RackClient::RackClient(Client client, Rack& rack) : rack_(rack), client_(std::move(client)) {
  register_ports();
  inputs_.resize(inputPorts_.size());
  outputs_.resize(outputPorts_.size());
  client_set_process<&RackClient::audio_callback>(client_, this);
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
    if (!*++next) next = physical;
  }
  std::free(physical);
}

void RackClient::register_ports() {
  const auto& instances = rack_.instances;
  const auto name = [&](size_t i) {
    return std::string(i < instances.size() ? instances[i].plugin.ladspa().Name : "");
  };
  int repetition = 0;  // tells neighbours of the same name apart
  for (size_t i = 0; i < instances.size(); ++i) {
    if (i > 0 && name(i) == name(i - 1)) {
      ++repetition;
    } else {
      repetition = name(i) == name(i + 1) ? 1 : 0;
    }
    const std::string begin = repetition > 0
                                  ? name(i).substr(0, 25) + " " + std::to_string(repetition)
                                  : name(i).substr(0, 30);
    const auto add = [&](Ports& ports, size_t count, const char* kind, JackPortFlags direction) {
      for (size_t number = 1; number <= count; ++number) {
        const std::string port = begin + kind + std::to_string(number);
        ports.push_back(
            jack_port_register(client_.get(), port.c_str(), JACK_DEFAULT_AUDIO_TYPE, direction, 0));
        if (!ports.back()) {
          fail("\n%s: Error: Failed to register port \"%s\"\n", program_invocation_short_name,
               port.c_str());
        }
      }
    };
    add(inputPorts_, instances[i].inputs.size(), " in_", JackPortIsInput);
    add(outputPorts_, instances[i].outputs.size(), " out_", JackPortIsOutput);
  }
}

void RackClient::audio_callback(jack_nframes_t nframes) {
  const auto fetch = [nframes](const Ports& ports, std::vector<float*>& buffers) {
    for (size_t i = 0; i < ports.size(); ++i) {
      buffers[i] = static_cast<float*>(jack_port_get_buffer(ports[i], nframes));
    }
  };
  fetch(inputPorts_, inputs_);
  fetch(outputPorts_, outputs_);
  rack_.run(nframes, inputs_.data(), outputs_.data());
}
