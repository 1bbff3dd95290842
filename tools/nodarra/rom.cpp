/*
 * Reads a node's configuration ROM over the bus and turns it into names, numbers and a node type.
 * The walk goes from the bus info block to the root directory, from there to a unit directory if
 * there is one, and last to the textual leaves that both refer to. One reader serves the whole
 * walk, checks the addresses and gives up on a node that stays busy. Two text files supply names
 * for vendors and for single nodes; they are loaded at the first lookup and kept until the program
 * ends.
 */
#include "tools/nodarra/rom.h"

#include <arpa/inet.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <fstream>

namespace {

constexpr nodeaddr_t ROM = CSR_BASE + 0x400, ROM_END = ROM + 1024;
constexpr quadlet_t MAGIC = 0x31333934;  // "1394"
constexpr size_t MOST_LEAFES = 256;

/// One walk through a node's ROM.
class RomReader {
 public:
  RomReader(raw1394handle_t handle, phyid_t id) : handle_(handle), id_(id) {}

  phyid_t id() const { return id_; }

  /// Nothing outside the ROM and when the read fails.
  std::optional<quadlet_t> read(nodeaddr_t address) {
    // After four reads that ended with EAGAIN, further ones fail at once and without a message,
    // which limits how long one node can block the window. Addresses computed from ROM contents
    // are checked here too, so callers may pass them on as they are.
    if (address < ROM || address >= ROM_END || waits_ == MOST_WAITS) return {};
    quadlet_t quadlet = 0;
    if (cooked1394_read(handle_, node_address(id_), address, sizeof quadlet, &quadlet) < 0) {
      // errno is looked at before complain(), whose output could change it.
      if (errno == EAGAIN) ++waits_;
      complain(address, "read failed");
      return {};
    }
    // The bus delivers quadlets with the highest byte first; the callers shift and mask values in
    // the host's order.
    return ntohl(quadlet);
  }

  void complain(nodeaddr_t address, const char* problem) const {
    std::fprintf(stderr, "%i/0x%08x%08x: %s\n", id_, static_cast<unsigned>(address >> 32),
                 static_cast<unsigned>(address), problem);
  }

  /// Calls `use(key, value, address of what the value points to)` for each entry that can be read.
  /// False when the directory itself can't.
  template <typename Use>
  bool read_directory(const char* name, nodeaddr_t address, Use use) {
    const std::optional<quadlet_t> header = read(address);
    if (!header) return false;
    const quadlet_t length = *header >> 16;
    debug(1, "%s Directory length: %i\n", name, length);
    // The upper half of the header counts the entries behind it: with length 2 they lie at address
    // + 4 and + 8. The loop steps forward before it reads, so an end of ROM_END - 4 makes the
    // ROM's last quadlet the last one read, however large the length claims to be.
    const nodeaddr_t end = std::min(address + 4 * nodeaddr_t{length}, ROM_END - 4);
    while (address < end) {
      address += 4;
      const std::optional<quadlet_t> entry = read(address);
      // The address has already moved on, so one unreadable entry costs only itself.
      if (!entry) continue;
      const quadlet_t key = *entry >> 24, value = *entry & 0xFFFFFF;
      debug(3, "key/value: 0x%02x 0x%06x\n", key, value);
      // An offset counts quadlets from its own entry: value 5 at ROM + 24 points to ROM + 24 + 20
      // = ROM + 44. For entries that hold a plain number the address has no meaning, and the
      // callbacks ignore it.
      if (!use(key, value, address + 4 * nodeaddr_t{value})) {
        debug(1, "Unknown key/value pair 0x%02x 0x%06x\n", key, value);
      }
    }
    return true;
  }

 private:
  /// A busy node takes 0.2 s for each read, while the window waits.
  static constexpr int MOST_WAITS = 4;

  const raw1394handle_t handle_;
  const phyid_t id_;
  int waits_ = 0;
};

// Nothing when the leaf can't be read completely or has an unfit length; a text is not returned in
// part.
std::optional<std::string> read_textual_leaf(RomReader& rom, nodeaddr_t address) {
  debug(1, "Reading textual leaf: %i 0x%08x%08x\n", rom.id(), static_cast<unsigned>(address >> 32),
        static_cast<unsigned>(address));
  const std::optional<quadlet_t> header = rom.read(address);
  if (!header) return {};
  const quadlet_t size = (*header >> 16) * 4;
  debug(1, "Textual leaf length: %i (0x%08X)\n", size, size);
  // The size leaves out the header but includes the two quadlets before the text, so 12 is the
  // least that has any text: 12 - 8 = 4 bytes, one pass of the loop.
  if (size < 12 || size > 256) return {};
  std::string text;
  const nodeaddr_t begin = address + 12;  // behind the text's type and character set
  for (nodeaddr_t at = begin; at < begin + size - 8; at += 4) {
    const std::optional<quadlet_t> quadlet = rom.read(at);
    if (!quadlet) return {};
    for (int shift = 24; shift >= 0; shift -= 8) text += static_cast<char>(*quadlet >> shift);
    debug(1, "....");
  }
  // Text is padded with zeros up to a full quadlet. Without a zero, find() gives npos, and the
  // minimum keeps the whole text.
  text.resize(std::min(text.find('\0'), text.size()));
  debug(1, "\nText: %s\n", text.c_str());
  return text;
}

/// Calls `use(line)` for each line that is no comment. Prints why when there is no such list.
template <typename Use>
void read_list(const std::string& name, Use use) {
  std::string path = name;
  debug(0, "Opening \"%s\": ", path.c_str());
  std::ifstream file(path);
  if (!file) {
    path = "/etc/" + name;
    debug(0, "Error\nOpening \"%s\": ", path.c_str());
    // A successful open clears the failure left by the first attempt, so the same stream can be
    // used again.
    file.open(path);
  }
  debug(0, file ? "OK\n" : "Error\n");
  if (!file) {
    std::perror(("Error while opening " + name).c_str());
    return;
  }
  int lines = 0;
  for (std::string line; std::getline(file, line);) {
    if (line.starts_with('#')) continue;
    ++lines;
    // Empty lines come here too; the callers drop what they can't parse, though it is included in
    // the count.
    use(line);
  }
  debug(0, "%s: %i lines\n", path.c_str(), lines);
}

struct Vendor {
  quadlet_t id;
  std::string name;
};

std::vector<Vendor> read_vendors() {
  std::vector<Vendor> vendors;
  read_list("oui-resolv.conf", [&](const std::string& line) {
    quadlet_t id;
    int end = 0;
    // %n stores how far the scan came but does not add to the result, so 1 means that the number
    // was read. The name is the rest of the line as it stands.
    if (std::sscanf(line.c_str(), "%6x%n", &id, &end) != 1) return;
    vendors.push_back({id, line.substr(end)});
    debug(1, "%06x_%s\n", id, vendors.back().name.c_str());
  });
  return vendors;
}

struct KnownNode {
  quadlet_t guid_high, guid_low;
  std::string name;
  int8_t type;
};

std::vector<KnownNode> read_nodes() {
  std::vector<KnownNode> nodes;
  read_list("guid-resolv.conf", [&](const std::string& line) {
    KnownNode node;
    int end = 0;
    // The width of 8 splits the 16 digits: 0011223344556677 becomes 0x00112233 and 0x44556677.
    if (std::sscanf(line.c_str(), "%8x%8x%n", &node.guid_high, &node.guid_low, &end) != 2) return;
    const size_t begin = std::min(line.find_first_not_of(" \t", end), line.size());
    // The name runs up to a tab and may thus contain spaces. Here and in the searches around it, a
    // failed search becomes the line's length, which keeps the positions valid.
    const size_t tab = std::min(line.find('\t', begin), line.size());
    node.name = line.substr(begin, tab - begin);
    // A line that ends here has a type, too: the end's zero.
    const size_t type = std::min(line.find_first_not_of(" \t", tab), line.size());
    // The digit '1' gives 1 and '0' gives 0. At the line's end the result is 0 - 48 = -48, which
    // get_node_type() treats like any other type that is not 0.
    node.type = static_cast<int8_t>(line.c_str()[type] - '0');
    debug(1, "%08x%08x_%s_%i\n", node.guid_high, node.guid_low, node.name.c_str(), node.type);
    nodes.push_back(std::move(node));
  });
  return nodes;
}

}  // namespace

// Returns 0, or -1 when the bus info block or a directory can't be used; info then holds only what
// was read up to that point. Single values that can't be read become 0 and leaves stay empty,
// without making the whole call fail.
int get_rom_info(raw1394handle_t handle, phyid_t id, NodeRomInfo& info) {
  info = {};
  RomReader rom(handle, id);
  debug(1, "---------- PhyID: %i\nReading Bus Info Block: %i 0x%08x\n", id, id,
        static_cast<unsigned>(ROM));
  const std::optional<quadlet_t> header = rom.read(ROM);
  if (!header) return -1;
  if (*header >> 24 != 4) {
    rom.complain(ROM, "wrong bus info block length");
    return -1;
  }
  info.bus_name = rom.read(ROM + 4).value_or(0);
  debug(1, "Magic Quadlet: 0x%08x\n", info.bus_name);
  if (info.bus_name != MAGIC) {
    rom.complain(ROM + 4, "wrong magic quadlet: ");
    return -1;
  }
  // An unreadable quadlet counts as 0, so no capability is claimed. 0xE0FF8000 would give the
  // first three flags, not the fourth, an accuracy of 0xFF and a max_receive of 8.
  const quadlet_t capabilities = rom.read(ROM + 8).value_or(0);
  info.irm_capable = capabilities >> 31 & 1;
  info.cycle_master_capable = capabilities >> 30 & 1;
  info.isochronous_capable = capabilities >> 29 & 1;
  info.bus_manager_capable = capabilities >> 28 & 1;
  info.cycle_clock_accuracy = capabilities >> 16 & 0xFF;
  info.max_receive = capabilities >> 12 & 0xF;
  info.guid_high = rom.read(ROM + 12).value_or(0);
  info.guid_low = rom.read(ROM + 16).value_or(0);

  // 0 stands for no unit directory, as targets lie above the ROM's start. If the root names
  // several, the last one is used.
  nodeaddr_t unit_directory = 0;
  std::vector<nodeaddr_t> leafes;
  const auto add_leaf = [&](nodeaddr_t address) {
    if (leafes.size() < MOST_LEAFES) leafes.push_back(address);
  };
  const bool has_root =
      rom.read_directory("Root", ROM + 20, [&](quadlet_t key, quadlet_t value, nodeaddr_t target) {
        switch (key) {
          case 0x03:
            info.vendor_id = value;
            return true;
          case 0x0C:
            info.node_capabilities = value;
            return true;
          case 0x81:
            add_leaf(target);
            return true;
          case 0xD1:
            unit_directory = target;
            return true;
          default:
            return false;
        }
      });
  if (!has_root) return -1;
  if (unit_directory) {
    debug(1, "Reading Unit directory: %i 0x%08x%08x\n", id,
          static_cast<unsigned>(unit_directory >> 32), static_cast<unsigned>(unit_directory));
    const bool has_unit = rom.read_directory(
        "Unit", unit_directory, [&](quadlet_t key, quadlet_t value, nodeaddr_t target) {
          switch (key) {
            case 0x12:
              info.unit_spec_id = value;
              return true;
            case 0x13:
              info.unit_sw_version = value;
              return true;
            case 0x17:
              info.model_id = value;
              return true;
            case 0x81:
              add_leaf(target);
              return true;
            default:
              return false;
          }
        });
    if (!has_unit) return -1;
  }
  // Leaves wait until both directories are read, so a busy node spends its few waits on the
  // directories first. An unreadable leaf still gets its place, which keeps index 0 below valid
  // whenever leafes is not empty.
  for (const nodeaddr_t leaf : leafes) info.textual_leafes.push_back(read_textual_leaf(rom, leaf));

  int8_t type;
  // A name from the file goes before the node's own first text. The type is not needed here;
  // get_node_type() looks it up itself.
  if (const std::string* name = resolv_guid(info.guid_high, info.guid_low, type)) {
    info.label = *name;
  } else {
    info.label = leafes.empty() ? "Unknown" : info.textual_leafes[0].value_or("Unknown");
  }
  const std::string* vendor = resolv_oui(info.vendor_id);
  info.vendor_name = vendor ? *vendor : "Unknown";
  // Comes after the unit directory and the GUID have been read, because it decides by them.
  info.node_type = get_node_type(info);
  return 0;
}

int get_guid(raw1394handle_t handle, phyid_t id, quadlet_t& high, quadlet_t& low) {
  int result = cooked1394_read(handle, node_address(id), ROM + 12, sizeof high, &high);
  if (result >= 0) result = cooked1394_read(handle, node_address(id), ROM + 16, sizeof low, &low);
  // Clears both halves, so that a failed second read does not leave half a GUID.
  if (result < 0) high = low = 0;
  return result;
}

const std::string* resolv_oui(quadlet_t vendor_id) {
  // Read once, at the first call; a missing file leaves an empty list and is not tried again. The
  // list does not change afterwards, so the returned pointers stay good. Of two entries with the
  // same ID the first one counts.
  static const std::vector<Vendor> vendors = read_vendors();
  for (const Vendor& vendor : vendors) {
    if (vendor.id == vendor_id) return &vendor.name;
  }
  return nullptr;
}

// Sets the type only when the node is found, so a caller that uses it regardless must give it a
// value first.
const std::string* resolv_guid(quadlet_t guid_high, quadlet_t guid_low, int8_t& type) {
  static const std::vector<KnownNode> nodes = read_nodes();
  for (const KnownNode& node : nodes) {
    if (node.guid_high != guid_high || node.guid_low != guid_low) continue;
    type = node.type;
    return &node.name;
  }
  return nullptr;
}

NodeType get_node_type(const NodeRomInfo& info) {
  constexpr quadlet_t CAMERA_AND_AVC = 0x00A02D, SBP2 = 0x00609E;
  if (info.unit_spec_id == CAMERA_AND_AVC) {
    switch (info.unit_sw_version) {
      case 0x000100:
        return CAMERA;
      case 0x010000:
      case 0x010001:
        return AVC_DEVICE;
      default:
        return OTHER;
    }
  }
  if (info.unit_spec_id == SBP2 && info.unit_sw_version == 0x010483) return SBP2_DEVICE;
  int8_t type = 0;
  // A node that no unit directory identifies is a computer if the list knows its GUID with a type
  // other than 0.
  return resolv_guid(info.guid_high, info.guid_low, type) && type != 0 ? COMPUTER : OTHER;
}

const char* decodeCameraSwVersion(quadlet_t sw_version) {
  // Only the lower 24 bits count, as many as a directory entry's value has.
  switch (sw_version & 0xFFFFFF) {
    case 0x101:
      return "1.20";
    case 0x100:
      return "1.04";
    default:
      return "Unknown";
  }
}
