/*
 * Lays out the tree of the bus, draws it and finds the node under a click. Recursive measuring
 * gives the least size, and a recursive placement divides the width among the children by one of
 * three rules, tried until the nodes are far enough apart. The result is a flat list in which a
 * parent stands before its children, and the drawing and the click test both work on it. Labels
 * and icons are derived from the node's ROM data and the local ID at the time of drawing.
 */
#include "tools/nodarra/picture.h"

#include <strings.h>

#include <algorithm>
#include <cmath>

#include "tools/nodarra/icons.h"

namespace {

constexpr int NODE_WIDTH = 96, LEVEL_HEIGHT = 96, MARGIN = 8;
constexpr const char* THIS_COMPUTER = "Workstation";

struct Appearance {
  Icon icon;
  const char* label;  ///< when the node has no name; may be null
};

bool contains(const std::string& text, const char* word) {
  return strcasestr(text.c_str(), word) != nullptr;
}

// A null label leaves the choice to chooseLabel(). The vendor is searched without regard to case,
// anywhere in the name.
Appearance chooseIconVendor(const std::string& vendor, Icon otherwise) {
  if (contains(vendor, "apple")) return {Icon::APPLE, "MacOS"};
  if (contains(vendor, "microsoft")) return {Icon::WINDOWS, "Windows"};
  return {otherwise, nullptr};
}

// The kind of device goes before its vendor: a disk keeps the disk icon whoever made it, and the
// vendor decides only for computers and unknown nodes.
Appearance chooseIcon(const NodeRomInfo& rom) {
  switch (rom.node_type) {
    case CAMERA:
    case AVC_DEVICE:
      return {Icon::TAPE_DECK, "AV/C Device"};
    case SBP2_DEVICE:
      return {Icon::DISK, "SBP2 Device"};
    case COMPUTER:
      return chooseIconVendor(rom.vendor_name, Icon::COMPUTER);
    default:
      return chooseIconVendor(rom.vendor_name, Icon::UNKNOWN);
  }
}

// Measuring and placing both go through this limit, so they agree on what is hidden. With four
// children the result is 0, and everything below the node is left out.
int shown_children(const TopologyNode& node) {
  const int children = numberOfChilds(node);
  return children <= 3 ? children : 0;
}

/// How many nodes stand side by side below this one, or 1.
int columns(const TopologyNode& node) {
  int sum = 0;
  // A node with two children, one of which has three leaves, needs 3 + 1 = 4 columns.
  for (int n = 1; n <= shown_children(node); ++n) sum += columns(*getNthChild(node, n));
  return std::max(sum, 1);
}

int depth(const TopologyNode& node) {
  int below = 0;
  for (int n = 1; n <= shown_children(node); ++n) {
    below = std::max(below, depth(*getNthChild(node, n)));
  }
  return below + 1;
}

struct Range {
  int left, width;
};

// Ways to divide a node's width among its children.

Range even_share(const TopologyNode& node, int n, Range range) {
  // Only called for a child that is shown, so the divisor is at least 1. Rounding down leaves a
  // few pixels free at the right: 640 / 3 gives three shares of 213.
  const int width = range.width / numberOfChilds(node);
  return {range.left + (n - 1) * width, width};
}

/// The middle one of three stands straight below its parent, with all the room for its own
/// children.
Range wide_share(const TopologyNode& node, int n, Range range) {
  // The middle range overlaps those of its neighbours, so their children may meet. arrange()
  // checks for that.
  return numberOfChilds(node) == 3 && n == 2 ? range : even_share(node, n, range);
}

/// Each gets as much as it has columns: nothing ever meets.
Range fair_share(const TopologyNode& node, int n, Range range) {
  // With 400 pixels and four columns, a first child of three columns gets {0, 300} and the second
  // {300, 100}.
  const int column = range.width / columns(node);
  int left = range.left;
  for (int before = 1; before < n; ++before) left += column * columns(*getNthChild(node, before));
  return {left, column * columns(*getNthChild(node, n))};
}

using Share = Range (*)(const TopologyNode& node, int n, Range range);

void place(const TopologyNode& node, Range range, int level, int parent, Share share,
           std::vector<PlacedNode>& placed) {
  // The children refer to their parent by index, since the vector may move its elements while it
  // grows. It is taken before the node is added.
  const int index = placed.size();
  placed.push_back({&node, range.left + range.width / 2, MARGIN + LEVEL_HEIGHT * level, parent});
  for (int n = 1; n <= shown_children(node); ++n) {
    place(*getNthChild(node, n), share(node, n, range), level + 1, index, share, placed);
  }
}

/// How far the next node to the right on the same level is; the picture's width when none is there.
int distance_to_next(const std::vector<PlacedNode>& nodes, const PlacedNode& node, int width) {
  int distance = width;
  for (const PlacedNode& other : nodes) {
    // A node at the very same x counts as well and gives 0, so nodes that coincide are found to be
    // crowded.
    if (&other != &node && other.top == node.top && other.x >= node.x) {
      distance = std::min(distance, other.x - node.x);
    }
  }
  return distance;
}

void draw_text(cairo_t* cairo, const std::string& text, double grey, int x, int baseline,
               int room) {
  PangoLayout* const layout = pango_cairo_create_layout(cairo);
  PangoFontDescription* const font = pango_font_description_from_string("Helvetica");
  pango_font_description_set_absolute_size(font, 12 * PANGO_SCALE);
  pango_layout_set_font_description(layout, font);
  pango_font_description_free(font);
  pango_layout_set_single_paragraph_mode(layout, true);
  pango_layout_set_width(layout, room * PANGO_SCALE);
  pango_layout_set_ellipsize(layout, PANGO_ELLIPSIZE_END);
  pango_layout_set_text(layout, text.c_str(), -1);
  // Pango places a layout by its upper edge, so the baseline's distance from it is subtracted.
  cairo_move_to(cairo, x, baseline - pango_layout_get_baseline(layout) / PANGO_SCALE);
  // A white edge keeps it readable over the line to a child.
  cairo_save(cairo);
  pango_cairo_layout_path(cairo, layout);
  cairo_set_source_rgb(cairo, 1, 1, 1);
  cairo_set_line_width(cairo, 5);
  cairo_set_line_join(cairo, CAIRO_LINE_JOIN_ROUND);
  cairo_stroke(cairo);
  cairo_restore(cairo);
  // Stroking used up the path and with it the current point, and cairo_restore() does not bring it
  // back.
  cairo_move_to(cairo, x, baseline - pango_layout_get_baseline(layout) / PANGO_SCALE);
  cairo_set_source_rgb(cairo, grey, grey, grey);
  pango_cairo_show_layout(cairo, layout);
  g_object_unref(layout);
}

}  // namespace

PictureSize least_size(const TopologyNode& root) {
  return {NODE_WIDTH * columns(root), MARGIN + LEVEL_HEIGHT * depth(root)};
}

std::vector<PlacedNode> arrange(const TopologyNode& root, int width) {
  std::vector<PlacedNode> placed;
  // Take a root with three children at width 640, the middle one with three leaves and the left
  // with one. The wide rule puts two grandchildren at x = 106; the even one leaves the middle's
  // leaves 71 apart, less than 96. The fair rule has five columns of 128 and fits. It stays in use
  // even where the width is too small for it.
  for (const Share share : {wide_share, even_share, fair_share}) {
    placed.clear();
    place(root, {0, width}, 0, -1, share, placed);
    const bool is_crowded = std::ranges::any_of(placed, [&](const PlacedNode& node) {
      return distance_to_next(placed, node, width) < NODE_WIDTH;
    });
    if (!is_crowded) break;
  }
  return placed;
}

const TopologyNode* detectClick(const std::vector<PlacedNode>& nodes, double x, double y) {
  for (const PlacedNode& node : nodes) {
    // Only the icon's square counts, without its edges and the text below.
    if (y > node.top && y < node.top + ICON_SIZE && std::abs(x - node.x) < ICON_SIZE / 2) {
      return node.node;
    }
  }
  return nullptr;
}

std::string chooseLabel(const TopologyNode& node, phyid_t local) {
  std::string label = node.rom.label;
  if (label.empty() || label == "Unknown") {
    const char* const kind = chooseIcon(node.rom).label;
    // The order is the known name, the kind of device, "Workstation" for this computer, and
    // "Unknown" last.
    label = kind ? kind : node.self_id.physical_id == local ? THIS_COMPUTER : "Unknown";
  }
  char* const valid = g_utf8_make_valid(label.data(), label.size());
  label = valid;
  g_free(valid);
  return label;
}

void drawTopologyTree(cairo_t* cairo, const std::vector<PlacedNode>& nodes, int width,
                      phyid_t local) {
  // "cornflower blue"
  const auto set_blue = [&] { cairo_set_source_rgb(cairo, 100 / 255.0, 149 / 255.0, 237 / 255.0); };
  // All lines come first, so that the icons cover their ends, which lie in the middle of the
  // icons.
  for (const PlacedNode& node : nodes) {
    if (node.parent < 0) continue;
    const PlacedNode& parent = nodes[node.parent];
    set_blue();
    // The slower end sets the width: speed codes 0 and 2 give 2, two nodes with code 2 give 6.
    cairo_set_line_width(cairo,
                         2 + 2 * std::min(node.node->self_id.speed, parent.node->self_id.speed));
    cairo_move_to(cairo, parent.x, parent.top + ICON_SIZE / 2);
    cairo_line_to(cairo, node.x, node.top + ICON_SIZE / 2);
    cairo_stroke(cairo);
  }
  for (const PlacedNode& node : nodes) {
    const SelfIdRecord& self_id = node.node->self_id;
    const int left = node.x - ICON_SIZE / 2;
    Icon icon = chooseIcon(node.node->rom).icon;
    if (self_id.physical_id == local) {
      icon = Icon::LINUX;
      set_blue();
      cairo_arc(cairo, node.x, node.top + ICON_SIZE / 2, ICON_SIZE / 2, 0, 2 * M_PI);
      cairo_fill(cairo);
    }
    draw_icon(cairo, icon, left, node.top);
    // The text starts at the icon's left edge and must end before the next node's text or the
    // picture's edge. Nodes 128 apart leave 128 - 8 = 120 pixels.
    const int room = std::min(distance_to_next(nodes, node, width), width - left) - MARGIN;
    draw_text(cairo, decode_speed(self_id.speed), 0.4, left, node.top + 60, room);
    draw_text(cairo, chooseLabel(*node.node, local), 0, left, node.top + 72, room);
  }
}
