// The picture of the bus: its nodes from the root at the top downwards.
#pragma once

#include <gtk/gtk.h>

#include <string>
#include <vector>

#include "tools/nodarra/topology.h"

struct PlacedNode {
  const TopologyNode* node;
  int x, top;  ///< the middle of the icon's upper edge
  int parent;  ///< its place in the picture; -1 for the root
};

/// What the picture needs at least, so that no node hides another one.
struct PictureSize {
  int width, height;
};
PictureSize least_size(const TopologyNode& root);

/// Everything that is shown. A node with more than three children hides them.
std::vector<PlacedNode> arrange(const TopologyNode& root, int width);

/// Null where there is none.
const TopologyNode* detectClick(const std::vector<PlacedNode>& nodes, double x, double y);

/// A node's name as the picture has it, in UTF-8. `local` is this computer's physical ID.
std::string chooseLabel(const TopologyNode& node, phyid_t local);

void drawTopologyTree(cairo_t* cairo, const std::vector<PlacedNode>& nodes, int width,
                      phyid_t local);
