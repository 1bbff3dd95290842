/*
 * Waits for news from the JACK server and connects ports as the rules ask. The JACK callbacks do
 * no more than set a flag and wake the loop in `run`, which does the reading and connecting.
 * `graph_` holds the connections as this program last knew them, so a fresh reading that equals it
 * means that nobody else has changed anything. A pass brings the rules up to date, takes a new
 * graph and applies the rules in their order.
 */
#include "tools/portrules/connector.h"

#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>

#include "tools/common/program.h"

namespace {

constexpr useconds_t SETTLE_USEC = 200000;

/// Frees the list; its names belong to the server and go with their ports.
std::vector<std::string> copy_names(const char** list) {
  std::vector<std::string> names;
  // JACK gives null instead of an empty list when nothing matches; the result is then empty, and
  // freeing null does nothing.
  for (const char** name = list; name && *name; ++name) names.emplace_back(*name);
  std::free(list);
  return names;
}

std::vector<std::string> port_names(const Client& client, JackPortFlags direction) {
  return copy_names(jack_get_ports(client.get(), nullptr, nullptr, direction));
}

}  // namespace

void Connector::run() {
  client_ = client_open_plain("Portrules");
  // Both callbacks have to be set before the client is activated, as JACK doesn't take them
  // afterwards.
  jack_set_port_registration_callback(
      client_.get(),
      [](jack_port_id_t, int, void* changed) {
        *static_cast<std::atomic<bool>*>(changed) = true;
        wake_up();
      },
      &ports_changed_);
  jack_set_graph_order_callback(
      client_.get(),
      [](void*) {
        wake_up();
        return 0;
      },
      nullptr);
  client_activate(client_);
  wake_up();  // for the ports that are there already

  while (wait_for_events()) {
    if (!ports_changed_ && read_graph() == graph_) {
      // Our own changes, or a client that has become active.
      for (const auto& [output, input] : std::exchange(failed_, {})) connect(output, input);
      continue;
    }
    usleep(SETTLE_USEC);
    ports_changed_ = false;  // Who comes from now on brings another pass, with the rules of then.
    rules_.reload();
    apply_rules();
  }
}

Connector::Graph Connector::read_graph() const {
  Graph graph;
  for (const std::string& output : port_names(client_, JackPortIsOutput)) {
    const jack_port_t* const port = jack_port_by_name(client_.get(), output.c_str());
    if (!port) continue;  // gone meanwhile
    const auto inputs = copy_names(jack_port_get_all_connections(client_.get(), port));
    graph[output] = {inputs.begin(), inputs.end()};
  }
  return graph;
}

void Connector::apply_rules() {
  failed_.clear();
  graph_ = read_graph();
  const std::vector<std::string> outputs = port_names(client_, JackPortIsOutput);
  const std::vector<std::string> inputs = port_names(client_, JackPortIsInput);
  for (const Rule& rule : rules_) {
    for (const std::string& output : outputs) {
      const Regex pattern = rule.inputs_of(output);
      if (!pattern) continue;
      std::vector<std::string> wanted;
      for (const std::string& input : inputs) {
        if (regexec(pattern.get(), input.c_str(), 0, nullptr, 0) != 0) continue;
        // If b:in_1 and b:in_2 both match, only b:in_2 stays. With both in the list, each would
        // push the other out in `apply`.
        if (rule.command == Rule::connect_exclusive) wanted.clear();  // The last one has it.
        wanted.push_back(input);
      }
      for (const std::string& input : wanted) apply(rule.command, output, input);
    }
  }
}

void Connector::apply(Rule::Command command, const std::string& output, const std::string& input) {
  std::set<std::string>& inputs = graph_[output];
  if (command == Rule::connect_exclusive) {
    // An input that can't be disconnected stays in the set, so that `graph_` still agrees with the
    // server and the next comparison finds no difference.
    std::erase_if(inputs, [&](const std::string& other) {
      if (other == input) return false;  // It may be heard just now.
      const int error = jack_disconnect(client_.get(), output.c_str(), other.c_str());
      if (error != 0) {
        std::fprintf(stderr, "jack_disconnect() failed: '%s' -> '%s'\n", output.c_str(),
                     other.c_str());
      }
      return error == 0;
    });
  }
  if (inputs.contains(input)) return;
  std::fprintf(stderr, "%s: '%s' -> '%s'.\n",
               command == Rule::connect ? "Connect" : "Connect-exclusive", output.c_str(),
               input.c_str());
  connect(output, input);
}

void Connector::connect(const std::string& output, const std::string& input) {
  const int error = jack_connect(client_.get(), output.c_str(), input.c_str());
  // EEXIST means that the connection is there already, which is as good as having made it.
  if (error == 0 || error == EEXIST) {
    graph_[output].insert(input);
  } else {
    std::fprintf(stderr, "jack_connect() failed: '%s' -> '%s'\n", output.c_str(), input.c_str());
    failed_.emplace_back(output, input);
  }
}
