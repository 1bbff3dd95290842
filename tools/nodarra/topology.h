// The tree of nodes on the bus, from the self-ID packets that they send after each bus reset.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "tools/nodarra/bus.h"
#include "tools/nodarra/rom.h"

/// What the local node keeps of the last bus reset.
struct TopologyMap {
  uint16_t length = 0;  ///< of the map in quadlets, this one not counted
  uint16_t crc = 0;
  quadlet_t generation = 0;
  uint16_t node_count = 0;
  std::vector<quadlet_t> self_ids;
};

enum PortStatus { NOT_PRESENT = 0, NOT_CONNECTED = 1, TO_PARENT = 2, TO_CHILD = 3 };
constexpr int MOST_PORTS = 27;

struct SelfIdRecord {
  phyid_t physical_id = 0;
  bool link_active = false;
  uint8_t gap_count = 0, speed = 0, delay = 0;
  bool contender = false;
  uint8_t power_class = 0;
  bool initiated_reset = false;
  std::array<uint8_t, MOST_PORTS> ports = {};  ///< a PortStatus each
};

struct TopologyNode {
  SelfIdRecord self_id;
  NodeRomInfo rom;
  const TopologyNode* parent = nullptr;
  std::array<const TopologyNode*, MOST_PORTS> children = {};  ///< by port
};

/// The nodes by physical ID, the root last. They point to one another: a tree is moved, not copied.
class TopologyTree {
 public:
  TopologyTree() = default;
  explicit TopologyTree(size_t nodes) : nodes_(nodes) {}
  TopologyTree(TopologyTree&&) = default;
  TopologyTree& operator=(TopologyTree&&) = default;

  /// Null when the tree is empty.
  const TopologyNode* root() const { return nodes_.empty() ? nullptr : &nodes_.back(); }
  std::span<TopologyNode> nodes() { return nodes_; }
  std::span<const TopologyNode> nodes() const { return nodes_; }

 private:
  std::vector<TopologyNode> nodes_;
};

/// The bus as it is now.
class CurrentTopology {
 public:
  explicit CurrentTopology(raw1394handle_t handle) : handle_(handle) {}

  raw1394handle_t handle() const { return handle_; }
  /// The next update ends it, and all pointers into it.
  const TopologyTree& tree() const { return tree_; }
  /// Reads the nodes anew. False when that fails, and the old tree stays.
  bool update();
  /// The physical ID that a node has now: each bus reset may give it another one. Nothing when it
  /// is gone. `rom` and `id` are what it had before.
  std::optional<phyid_t> find(const NodeRomInfo& rom, phyid_t id);

 private:
  const raw1394handle_t handle_;
  TopologyTree tree_;
  unsigned generation_ = 0;
};

/// Nothing when it can't be read or its lengths make no sense.
std::optional<TopologyMap> raw1394GetTopologyMap(raw1394handle_t handle);

/// The tree with what the nodes' ROMs tell. Empty when the packets describe none.
TopologyTree spawnTopologyTree(raw1394handle_t handle, const TopologyMap& map);

/// Reads the packets of the node that comes first. Answers how many there are, 1 to 4, or 0 when
/// these are none.
size_t decode_selfid(SelfIdRecord& node, std::span<const quadlet_t> packets);

/// How many levels the tree has from there.
int topologyTreeDepth(const TopologyNode& node);
int numberOfChilds(const TopologyNode& node);
/// In the order of the ports, from 1. Null for n outside of 1 to 27; a child that the node doesn't
/// have ends the program.
const TopologyNode* getNthChild(const TopologyNode& node, int n);

const char* decode_speed(int speed);
const char* decode_delay(int delay);
const char* decode_pwr(int power_class);
const char* decode_port_status(int status);
const char* yes_no(bool flag);
/// A line for each port that the node has.
std::string decode_all_ports_status(const SelfIdRecord& node);
void print_selfid(const SelfIdRecord& node);

/// The map of a bus that never was, with 1 to 63 nodes.
TopologyMap generateTestTopologyMap(int nodes);
