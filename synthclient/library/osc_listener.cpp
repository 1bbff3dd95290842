/*
 * Registers one handler for each kind of notice and turns the raw arguments into records for the
 * hooks. The server calls `take`, which gets the listener back from the user pointer and calls the
 * member function bound to that path. Most handlers clean the texts and call one hook at once. A
 * node is spread over several messages: its announcement, its ports and an end mark, with `node_`
 * keeping it in between. The order of messages therefore matters, and as no lock guards `node_`,
 * the handlers must run one after the other.
 */
#include "synthclient/library/osc_listener.hh"

#include <algorithm>
#include <cmath>
#include <iostream>
#include <string_view>

#include "basics/osc_argument.h"
#include "synthclient/library/text.hh"

namespace LibPeloClient {

namespace {

std::string text(const lo_arg* argument) { return clean_text(osc_text(argument)); }

/// Like those of files: 0 when it isn't finite.
float number(const lo_arg* argument) {
  const auto number = osc_number<float>(argument);
  return std::isfinite(number) ? number : 0;
}

// The parameters are in the order type, library, label, but the notices have orders of their own,
// so each caller has to pick its arguments by position. Nodes give no name, and it stays empty for
// them.
std::shared_ptr<PluginModel> plugin(const lo_arg* type, const lo_arg* library, const lo_arg* label,
                                    const std::string& name = {}) {
  return std::make_shared<PluginModel>(
      PluginModel{plugin_type(text(type)), text(library), text(label), name});
}

// A port of unknown type is still delivered, marked as UNKNOWN, so whoever gets it must expect
// that value.
PortModel::Type port_type(std::string_view name) {
  if (name == "AUDIO") return PortModel::AUDIO;
  if (name == "CONTROL") return PortModel::CONTROL;
  std::cerr << "[OSCListener] WARNING:  Unknown port type received (" << name << ")\n";
  return PortModel::UNKNOWN;
}

// Anything but OUTPUT ends up as INPUT. The fallback is the same value as the regular case, so
// only the warning tells the two apart.
PortModel::Direction port_direction(std::string_view name) {
  if (name == "OUTPUT") return PortModel::OUTPUT;
  if (name != "INPUT") {
    std::cerr << "[OSCListener] WARNING:  Unknown port direction received (" << name << ")\n";
  }
  return PortModel::INPUT;
}

// Unlike type and direction, an unknown hint makes no warning: it counts as no hint.
PortModel::Hint port_hint(std::string_view name) {
  if (name == "LOGARITHMIC") return PortModel::LOGARITHMIC;
  if (name == "INTEGER") return PortModel::INTEGER;
  if (name == "TOGGLE") return PortModel::TOGGLE;
  return PortModel::NONE;
}

}  // namespace

// The letters give the argument types: s for a string, i for a 32-bit integer, f for a float. The
// server calls a handler only for messages that fit them, which is why the handlers index their
// arguments without counting them. Whoever changes a handler's indices must change the letters
// with it.
void OSCListener::setup_callbacks(lo_server server) {
  static constexpr struct {
    const char *path, *types;
    lo_method_handler handler;
  } kNotices[] = {
      {"/pelo/plugin", "ssss", take<&OSCListener::handle_plugin>},
      {"/pelo/engine_enabled", "", take<&OSCListener::handle_engine_enabled>},
      {"/pelo/engine_disabled", "", take<&OSCListener::handle_engine_disabled>},
      {"/pelo/new_patch", "si", take<&OSCListener::handle_new_patch>},
      {"/pelo/patch_destruction", "s", take<&OSCListener::handle_patch_destruction>},
      {"/pelo/patch_enabled", "s", take<&OSCListener::handle_patch_enabled>},
      {"/pelo/patch_disabled", "s", take<&OSCListener::handle_patch_disabled>},
      {"/pelo/object_renamed", "ss", take<&OSCListener::handle_object_renamed>},
      {"/pelo/new_connection", "ss", take<&OSCListener::handle_new_connection>},
      {"/pelo/disconnection", "ss", take<&OSCListener::handle_disconnection>},
      {"/pelo/node_removal", "s", take<&OSCListener::handle_node_removal>},
      {"/pelo/new_node", "sisss", take<&OSCListener::handle_new_node>},
      {"/pelo/new_node_end", "", take<&OSCListener::handle_new_node_end>},
      {"/pelo/new_port", "ssssfff", take<&OSCListener::handle_new_port>},
      {"/pelo/port_removal", "s", take<&OSCListener::handle_port_removal>},
      {"/pelo/metadata/update", "sss", take<&OSCListener::handle_metadata_update>},
      {"/pelo/control_change", "sf", take<&OSCListener::handle_control_change>},
  };
  for (auto& [path, types, handler] : kNotices) {
    lo_server_add_method(server, path, types, handler, this);
  }
}

// The message has library, label, name and type in this order, so the type is the last argument
// here, but the third one in the notice of a new node.
void OSCListener::handle_plugin(lo_arg** arguments) {
  hooks_.new_plugin(plugin(arguments[3], arguments[0], arguments[1], text(arguments[2])));
}

void OSCListener::handle_engine_enabled(lo_arg**) { hooks_.engine_enabled(); }
void OSCListener::handle_engine_disabled(lo_arg**) { hooks_.engine_disabled(); }

void OSCListener::handle_new_patch(lo_arg** arguments) {
  // Both "/" and "/a/" are dropped here, and so is any text that doesn't begin with a slash.
  const std::string path = text(arguments[0]);
  // Without a name it would stand in the place of the patch that holds all others.
  if (!path.starts_with("/") || path.ends_with("/")) return;
  // A polyphony of 0 or less becomes 1. The loader uses 0 for "the file decides", which has no
  // meaning for a patch that exists already.
  auto patch = std::make_shared<PatchModel>(path, std::max(osc_number<int32_t>(arguments[1]), 1));
  patch->plugin = std::make_shared<PluginModel>(PluginModel{PluginModel::Patch, {}, {}, {}});
  hooks_.new_patch(std::move(patch));
}

void OSCListener::handle_patch_destruction(lo_arg** arguments) {
  hooks_.patch_destruction(text(arguments[0]));
}

void OSCListener::handle_patch_enabled(lo_arg** arguments) {
  hooks_.patch_enabled(text(arguments[0]));
}

void OSCListener::handle_patch_disabled(lo_arg** arguments) {
  hooks_.patch_disabled(text(arguments[0]));
}

void OSCListener::handle_object_renamed(lo_arg** arguments) {
  hooks_.object_renamed(text(arguments[0]), text(arguments[1]));
}

void OSCListener::handle_new_connection(lo_arg** arguments) {
  hooks_.connection({text(arguments[0]), text(arguments[1])});
}

void OSCListener::handle_disconnection(lo_arg** arguments) {
  hooks_.disconnection(text(arguments[0]), text(arguments[1]));
}

void OSCListener::handle_node_removal(lo_arg** arguments) {
  hooks_.node_removal(text(arguments[0]));
}

// Begins a node that the hooks don't see yet. One that is still pending is replaced, and its ports
// go with it. Only the number 1 makes it polyphonic.
void OSCListener::handle_new_node(lo_arg** arguments) {
  node_ = std::make_shared<NodeModel>(text(arguments[0]));
  node_->set_polyphonic(osc_number<int32_t>(arguments[1]) == 1);
  node_->plugin = plugin(arguments[2], arguments[3], arguments[4]);
}

// Hands over the node with all ports collected so far, so the hooks get it in one piece. An end
// without a pending node does nothing.
void OSCListener::handle_new_node_end(lo_arg**) {
  if (node_) hooks_.new_node(std::move(node_));
}

void OSCListener::handle_new_port(lo_arg** arguments) {
  auto port = std::make_shared<PortModel>();
  port->path = text(arguments[0]);
  port->type = port_type(text(arguments[1]));
  port->direction = port_direction(text(arguments[2]));
  port->hint = port_hint(text(arguments[3]));
  // The engine sends one value and one range, and each fills two fields: 0.5, 0 and 1 give a value
  // and default of 0.5, and 0 to 1 both as the port's own range and as the user's.
  port->default_value = port->value = number(arguments[4]);
  port->min = port->user_min = number(arguments[5]);
  port->max = port->user_max = number(arguments[6]);
  // While a node is pending, every port is taken for one of its own, without a look at the path.
  // Otherwise the port belongs to a node the hooks know already, and goes to them directly. If a
  // path comes twice for the pending node, the first port stays.
  if (!node_) {
    hooks_.new_port(std::move(port));
  } else if (std::ranges::find(node_->ports, port->path, &PortModel::path) == node_->ports.end()) {
    node_->ports.push_back(std::move(port));
  }
}

void OSCListener::handle_port_removal(lo_arg** arguments) {
  hooks_.port_removal(text(arguments[0]));
}

void OSCListener::handle_metadata_update(lo_arg** arguments) {
  hooks_.metadata_update({text(arguments[0]), text(arguments[1]), text(arguments[2])});
}

void OSCListener::handle_control_change(lo_arg** arguments) {
  hooks_.control_change({text(arguments[0]), number(arguments[1])});
}

}  // namespace LibPeloClient
