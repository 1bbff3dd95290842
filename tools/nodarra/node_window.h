// A window with all that a node tells of itself, and the keys of a tape deck.
#pragma once

#include "tools/nodarra/topology.h"

/// The window stays right after bus resets: it knows its node by what is fixed there. `topology`
/// outlives it. `title` is UTF-8.
void popup_nodeinfo(CurrentTopology& topology, const TopologyNode& node, const char* title);

/// Its text, as the node has it: not all may be UTF-8.
std::string node_text(raw1394handle_t handle, const TopologyNode& node);
