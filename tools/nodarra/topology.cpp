/*
 * Turns the self-ID packets that the local node keeps after a bus reset into a linked tree, and
 * puts their values into words. update() reads the map, decodes up to four packets per node, links
 * the nodes by their port states, reads the ROMs of those with an active link, and takes the
 * result over only if the bus generation stayed the same meanwhile. find() compares that stored
 * generation to learn whether its physical IDs are out of date. A fault in the map or the packets
 * gives an empty result, so the tree in use is replaced as a whole or not at all.
 */
#include "tools/nodarra/topology.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace {

constexpr nodeaddr_t TOPOLOGY_MAP = CSR_BASE + 0x1000;
// With the three header quadlets this makes 1023 quadlets or 4092 bytes, so a read of the map
// stays within 4 KiB.
constexpr size_t MOST_SELF_IDS = 1020;

// `width` must be below 32, as a shift by 32 is undefined. Example: bit_extract(24, 6, 0x853f000d)
// is 5.
constexpr quadlet_t bit_extract(int shift, int width, quadlet_t value) {
  return value >> shift & ((1u << width) - 1);
}

void print_packet(const char* name, quadlet_t packet) {
  debug(3, "%s:", name);
  for (int bit = 31; bit >= 0; --bit) debug(3, "%u", bit_extract(bit, 1, packet));
  debug(3, "\n");
}

bool is_selfid(quadlet_t packet) { return bit_extract(30, 2, packet) == 2; }
bool is_extended(quadlet_t packet) { return bit_extract(23, 1, packet); }
bool has_more(quadlet_t packet) { return bit_extract(0, 1, packet); }

void decode_selfid_zero(SelfIdRecord& node, quadlet_t packet) {
  print_packet("decode_selfid_zero", packet);
  node.physical_id = bit_extract(24, 6, packet);
  node.link_active = bit_extract(22, 1, packet);
  node.gap_count = bit_extract(16, 6, packet);
  node.speed = bit_extract(14, 2, packet);
  node.delay = bit_extract(12, 2, packet);
  node.contender = bit_extract(11, 1, packet);
  node.power_class = bit_extract(8, 3, packet);
  // Port 0 is in the bits 7 and 6, port 1 in 5 and 4, port 2 in 3 and 2.
  for (int port = 0; port < 3; ++port) node.ports[port] = bit_extract(6 - 2 * port, 2, packet);
  node.initiated_reset = bit_extract(1, 1, packet);
}

/// `number` counts from 1.
void decode_selfid_more(SelfIdRecord& node, int number, quadlet_t packet) {
  print_packet("decode_selfid_more", packet);
  for (int port = 0; port < 8; ++port) {
    // The first packet has the ports 0 to 2, so number 1 fills 3 to 10, number 2 fills 11 to 18
    // and number 3 fills 19 to 26, the last one in `ports`.
    node.ports[8 * number - 5 + port] = bit_extract(16 - 2 * port, 2, packet);
  }
}

/// Links the node at `index` and all below it, and sets `index` to the next one that is free. A
/// node's packets follow those of its children, lower ports first, so the tree is read backwards.
/// False when the ports claim more children than there are nodes.
bool spawnTopologySubTree(std::span<TopologyNode> nodes, int& index, const TopologyNode* parent) {
  if (index < 0) return false;
  TopologyNode& node = nodes[index--];
  node.parent = parent;
  // From the highest port down, because the node just before this one in the list belongs to the
  // highest child port. In the chain 0, 1, 2 the root 2 takes node 1, which takes node 0 before
  // the call returns.
  for (int port = MOST_PORTS - 1; port >= 0; --port) {
    if (node.self_id.ports[port] != TO_CHILD) continue;
    // Kept before the call, which moves `index` past the child's whole subtree.
    const int child = index;
    if (!spawnTopologySubTree(nodes, index, &node)) return false;
    node.children[port] = &nodes[child];
  }
  return true;
}

/// 0 or 1, rarely 2.
long flipcoin() { return random() / 0x3FFFFFFF; }

}  // namespace

bool CurrentTopology::update() {
  for (int attempt = 0; attempt < 3; ++attempt) {
    const unsigned generation = raw1394_get_generation(handle_);
    const std::optional<TopologyMap> map = raw1394GetTopologyMap(handle_);
    TopologyTree tree = map ? spawnTopologyTree(handle_, *map) : TopologyTree();
    // A bus reset in between has moved the nodes, this computer among them.
    if (raw1394_get_generation(handle_) != generation) continue;
    if (!tree.root()) return false;
    tree_ = std::move(tree);
    generation_ = generation;
    return true;
  }
  return false;
}

std::optional<phyid_t> CurrentTopology::find(const NodeRomInfo& rom, phyid_t id) {
  // A failed update means that no ID can be relied on, so the answer is nothing, not the old ID.
  if (raw1394_get_generation(handle_) != generation_ && !update()) return {};
  std::optional<phyid_t> found;
  for (const TopologyNode& node : tree_.nodes()) {
    if (node.rom.guid_high != rom.guid_high || node.rom.guid_low != rom.guid_low ||
        node.rom.node_type != rom.node_type) {
      continue;
    }
    // Several nodes can match, for instance those without a ROM, whose GUID is 0. The first match
    // holds unless a later one has the old ID: with matches at 1 and 3, an `id` of 3 gives 3, any
    // other gives 1.
    if (!found || node.self_id.physical_id == id) found = node.self_id.physical_id;
  }
  return found;
}

std::optional<TopologyMap> raw1394GetTopologyMap(raw1394handle_t handle) {
  const nodeid_t local = node_address(raw1394_get_local_id(handle));
  quadlet_t header[3];
  for (int i = 0; i < 3; ++i) {
    if (cooked1394_read(handle, local, TOPOLOGY_MAP + 4 * i, 4, &header[i]) < 0) return {};
  }
  ntohl_block(header);
  TopologyMap map;
  map.length = header[0] >> 16;
  map.crc = header[0];
  map.generation = header[1];
  map.node_count = header[2] >> 16;
  const size_t self_ids = header[2] & 0xFFFF;
  // `length` doesn't count its own quadlet but does count the generation and the node count, hence
  // the 2. The limits are checked before the resize and the read that depend on them.
  if (self_ids == 0 || self_ids > MOST_SELF_IDS || map.length < self_ids + 2) return {};
  map.self_ids.resize(self_ids);
  if (cooked1394_read(handle, local, TOPOLOGY_MAP + 12, 4 * self_ids, map.self_ids.data()) < 0) {
    return {};
  }
  ntohl_block(map.self_ids);
  return map;
}

TopologyTree spawnTopologyTree(raw1394handle_t handle, const TopologyMap& map) {
  // Each node sends at least one packet, so more nodes than packets can't be.
  if (map.node_count == 0 || map.node_count > map.self_ids.size()) return {};
  TopologyTree tree(map.node_count);
  const std::span<TopologyNode> nodes = tree.nodes();
  std::span<const quadlet_t> packets = map.self_ids;
  for (size_t i = 0; i < nodes.size(); ++i) {
    const size_t used = decode_selfid(nodes[i].self_id, packets);
    // Packets come in the order of the physical IDs without gaps. The tree relies on it, since the
    // index in `nodes` serves as the ID.
    if (used == 0 || nodes[i].self_id.physical_id != i) return {};
    debug(0, "selfIdCount: %i, nodeCount: %i, i: %i, selfids: %i\n",
          static_cast<int>(map.self_ids.size()), map.node_count,
          static_cast<int>(map.self_ids.size() - packets.size()), static_cast<int>(used));
    packets = packets.subspan(used);
  }
  int index = map.node_count - 1;
  // Starts at the last node, the root, which has the highest ID.
  if (!spawnTopologySubTree(nodes, index, nullptr)) return {};
  for (TopologyNode& node : nodes) {
    // The result is ignored: a node whose ROM can't be read stays in the tree with what was found.
    // With the link off, `rom` keeps its defaults.
    if (node.self_id.link_active) get_rom_info(handle, node.self_id.physical_id, node.rom);
  }
  return tree;
}

size_t decode_selfid(SelfIdRecord& node, std::span<const quadlet_t> packets) {
  if (packets.empty() || !is_selfid(packets[0]) || is_extended(packets[0])) return 0;
  node = {};
  decode_selfid_zero(node, packets[0]);
  size_t used = 1;
  // Goes on while the packet before announces another one, but stops at four, which hold 3 + 3 * 8
  // = 27 ports. An announced packet that is missing, not an extended one or from another node
  // spoils the whole record.
  for (; used < 4 && has_more(packets[used - 1]); ++used) {
    if (used == packets.size() || !is_selfid(packets[used]) || !is_extended(packets[used]) ||
        bit_extract(24, 6, packets[used]) != node.physical_id) {
      return 0;
    }
    decode_selfid_more(node, used, packets[used]);
  }
  return used;
}

int topologyTreeDepth(const TopologyNode& node) {
  // A node without children has the depth 1.
  int below = 0;
  for (const TopologyNode* child : node.children) {
    if (child) below = std::max(below, topologyTreeDepth(*child));
  }
  return below + 1;
}

int numberOfChilds(const TopologyNode& node) {
  return MOST_PORTS - std::ranges::count(node.children, nullptr);
}

const TopologyNode* getNthChild(const TopologyNode& node, int n) {
  if (n < 1 || n > MOST_PORTS) return nullptr;
  for (const TopologyNode* child : node.children) {
    if (child && --n == 0) return child;
  }
  // Reached when the node has fewer than `n` children. fatal() must not return, as there is no
  // value to give back.
  fatal("Unexpected Error in getNthChild");
}

const char* decode_speed(int speed) {
  constexpr const char* TEXTS[] = {"S100", "S200", "S400", "Unknown"};
  return speed >= 0 && speed < 4 ? TEXTS[speed] : "Error";
}

const char* decode_delay(int delay) { return delay == 0 ? "<=144ns" : "Unknown"; }

const char* decode_pwr(int power_class) {
  constexpr const char* TEXTS[] = {"None", "+15W", "+30W", "+45W", "-1W", "-3W", "-6W", "-10W"};
  return power_class >= 0 && power_class < 8 ? TEXTS[power_class] : "Error";
}

const char* decode_port_status(int status) {
  constexpr const char* TEXTS[] = {"Not present", "Not connected", "Connected to parent node",
                                   "Connected to child node"};
  return status >= 0 && status < 4 ? TEXTS[status] : "Unknown";
}

const char* yes_no(bool flag) { return flag ? "Yes" : "No"; }

std::string decode_all_ports_status(const SelfIdRecord& node) {
  std::string text;
  for (int port = 0; port < MOST_PORTS; ++port) {
    // Skips ports that the node doesn't have, whereas print_selfid() lists the ports 0 to 2 in any
    // case.
    if (node.ports[port] == NOT_PRESENT) continue;
    text += "Port " + std::to_string(port) + ": " + decode_port_status(node.ports[port]) + "\n";
  }
  return text;
}

void print_selfid(const SelfIdRecord& node) {
  std::printf("Physical ID:\t%i (0x%x)\n", node.physical_id, node.physical_id);
  std::printf("  Link active:\t%s\n", yes_no(node.link_active));
  std::printf("  Gap Count:\t%i\n", node.gap_count);
  std::printf("  PHY Speed:\t%s\n", decode_speed(node.speed));
  std::printf("  PHY Delay:\t%s\n", decode_delay(node.delay));
  std::printf("  IRM Capable:\t%s\n", yes_no(node.contender));
  std::printf("  Power Class:\t%s\n", decode_pwr(node.power_class));
  for (int port = 0; port < 3; ++port) {
    std::printf("  Port %i:\t%s\n", port, decode_port_status(node.ports[port]));
  }
  std::printf("  Init. reset:\t%s\n", yes_no(node.initiated_reset));
}

TopologyMap generateTestTopologyMap(int nodes) {
  TopologyMap map;
  map.length = nodes + 2;
  map.node_count = nodes;
  map.self_ids.resize(nodes);
  // Never exceeds the nodes left, so each place gets a node. With three nodes, node 2 has a child
  // on port 1; if the coin adds one on port 2, `open` is 2 and the nodes 1 and 0 are both leaves,
  // else they form a chain.
  int open = 1;  // nodes that the ones above have left to place, this one among them
  for (int id = nodes - 1; id >= 0; --id) {
    quadlet_t& packet = map.self_ids[id];
    packet = 0x80000000 | id << 24;
    if (id != nodes - 1) packet |= TO_PARENT << 6;
    if (id >= open) packet |= TO_CHILD << 4;
    // A second child needs a spare node beyond the places already open. The coin's rare 2 counts
    // as a yes like 1.
    if (id > open && flipcoin()) {
      packet |= TO_CHILD << 2;
      ++open;
    }
  }
  return map;
}
