// What a node's configuration ROM tells, and the names that the administrator gives to vendors and
// nodes in `oui-resolv.conf` and `guid-resolv.conf` (in the working folder, else in /etc).
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "tools/nodarra/bus.h"

enum NodeType { OTHER = 0, CAMERA = 1, AVC_DEVICE = 2, SBP2_DEVICE = 3, COMPUTER = 4 };

struct NodeRomInfo {
  quadlet_t bus_name = 0;
  bool irm_capable = false, cycle_master_capable = false;
  bool isochronous_capable = false, bus_manager_capable = false;
  uint8_t cycle_clock_accuracy = 0, max_receive = 0;
  quadlet_t guid_high = 0, guid_low = 0;
  quadlet_t node_capabilities = 0, vendor_id = 0;
  quadlet_t unit_spec_id = 0, unit_sw_version = 0, model_id = 0;
  std::vector<std::optional<std::string>> textual_leafes;  ///< bytes as the node has them
  std::string label, vendor_name;
  NodeType node_type = OTHER;
};

/// 0, or -1 when the ROM can't be read or is none; `info` then holds what came before the fault.
int get_rom_info(raw1394handle_t handle, phyid_t id, NodeRomInfo& info);

/// In bus order. Negative on failure, and both are 0 then.
int get_guid(raw1394handle_t handle, phyid_t id, quadlet_t& high, quadlet_t& low);

/// The names in the lists; null when there is none.
const std::string* resolv_oui(quadlet_t vendor_id);
const std::string* resolv_guid(quadlet_t guid_high, quadlet_t guid_low, int8_t& type);

NodeType get_node_type(const NodeRomInfo& info);

/// The version of the camera protocol that a unit's software version stands for.
const char* decodeCameraSwVersion(quadlet_t sw_version);
