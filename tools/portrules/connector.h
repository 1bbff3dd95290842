#pragma once

#include <atomic>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "tools/common/audio_client.h"
#include "tools/portrules/rules.h"

/// Applies the rules whenever ports have come or gone, or somebody has changed connections.
class Connector {
 public:
  /// Answers when the program shall end.
  void run();

 private:
  /// The inputs of every output.
  using Graph = std::map<std::string, std::set<std::string>>;

  Graph read_graph() const;
  void apply_rules();
  void apply(Rule::Command command, const std::string& output, const std::string& input);
  void connect(const std::string& output, const std::string& input);

  Rules rules_;
  std::atomic<bool> ports_changed_ = true;
  Graph graph_;                                              // as the last pass left it
  std::vector<std::pair<std::string, std::string>> failed_;  // connections of the last pass
  Client client_;
};
