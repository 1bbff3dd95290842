/*
 * Applies queued events to the windows, modules and ports. execute visits the variant, and
 * overload resolution picks the `run` for the type it holds, so a new kind of event doesn't
 * compile until it has its own. The handlers hold no state: they look up their target by path
 * through program.app, often by the parent's path, and pass the change on. The one for new patches
 * also has to reconcile what the engine says with what this client asked for and what is already
 * on the screen.
 */
#include "synthclient/gui/events.hh"

#include <iostream>
#include <optional>

#include "synthclient/gui/app.hh"
#include "synthclient/gui/controller.hh"
#include "synthclient/gui/patch_controller.hh"
#include "synthclient/gui/patch_window.hh"
#include "synthclient/gui/pelo_module.hh"
#include "synthclient/gui/pelo_patch_bay_area.hh"
#include "synthclient/gui/pelo_port.hh"

namespace PeloGtk {

namespace {

// Goes up two levels, from port to node to patch: "/main/osc/out" gives the patch "/main".
PatchController* patch_of_port(const std::string& path) {
  return program.app->patch_controller(parent_path(parent_path(path)));
}

void run(const ErrorEvent& event) { program.app->error_message(event.text); }
void run(const EngineEnabledEvent&) { program.app->engine_enabled(true); }
void run(const EngineDisabledEvent&) { program.app->engine_enabled(false); }
void run(const PatchEnabledEvent& event) { program.app->patch_enabled(event.path); }
void run(const PatchDisabledEvent& event) { program.app->patch_disabled(event.path); }
void run(const PatchDestructionEvent& event) { program.app->destroy_patch_window(event.path); }
void run(const NewPluginEvent& event) { program.app->new_plugin(event.plugin); }

void run(const NewPatchEvent& event) {
  std::shared_ptr<PatchModel> patch = event.patch;
  const std::shared_ptr<PatchModel> added = program.controller->yank_added_patch(patch->path());
  // True if the engine lists the patch of its own accord, rather than in answer to a request from
  // this client.
  const bool is_told = program.controller->engine_state() == EngineState::TELLS && !added;
  const PatchController* known = program.app->patch_controller(patch->path());
  bool is_shown = added && added->filename.empty();  // the user's new one
  std::optional<PatchBay::Point> view;               // what he saw of the lost one
  if (known && known->module()) {  // without one it is left over from a patch that has gone
    // A reference, so that the next line marks the model itself. If the same engine lists a patch
    // that is already shown, the mark is set and the patch stays untouched; with another engine an
    // unmarked one is replaced below.
    bool& in_engine = known->model()->in_engine;
    in_engine |= is_told && !program.controller->is_another_engine();
    if (in_engine) return;
    // The view has to be read before set_aside retires the old patch. It stays unset for a hidden
    // window, and that keeps the replacement hidden too unless the user has just made it.
    if (known->window()->visible()) view = known->canvas().scroll_offsets();
    program.app->set_aside(*known->model());
  }
  if (added) {  // it has its place and its file, and the mark that it is only being loaded
    // From here on the client's own model is used, so what only the engine's answer knows is
    // copied over first.
    added->polyphony = patch->polyphony;
    added->plugin = patch->plugin;
    patch = added;
  }
  program.app->add_patch(patch, is_shown || view);
  patch->is_arriving = is_told;  // only now: what replaces a lost one keeps its view
  // Looked up again, because `known` may be null or belong to the patch that was set aside.
  const PatchController* shown = program.app->patch_controller(patch->path());
  if (view && shown) shown->canvas().scroll_to(*view);
}

void run(const NewNodeEvent& event) {
  const std::shared_ptr<NodeModel>& node = event.node;
  const std::string patch_path = parent_path(node->path());
  PatchController* patch = program.app->patch_controller(patch_path);
  if (!patch) {
    std::cerr << "[NewNodeEvent] Can not find window for patch " << patch_path
              << ".  Module will not appear." << std::endl;
    return;
  }
  // add_node gets nothing but the node, so its position must be in the model by then.
  const ModulePosition position = patch->get_new_module_location();
  node->x = position.x;
  node->y = position.y;
  patch->add_node(node);
}

void run(const NewPortEvent& event) {
  const std::string& path = event.port->path;
  // The parent of a port is either a patch or a node. A patch inside another one can have a module
  // as well as a controller, and then the controller takes the port.
  if (PatchController* patch = program.app->patch_controller(parent_path(path))) {
    patch->add_port(event.port);
  } else if (PeloModule* module = program.app->module(parent_path(path))) {
    module->add_port(event.port);
  } else {
    std::cerr << "[NewPortEvent] Could not find parent to add port '" << path << std::endl;
  }
}

void run(const PortRemovalEvent& event) {
  if (PatchController* patch = program.app->patch_controller(parent_path(event.path))) {
    patch->remove_port(event.path);
  } else if (PeloModule* module = program.app->module(parent_path(event.path))) {
    module->remove_port(event.path);
  } else {
    std::cerr << "[NewPortEvent] Could not find parent to remove port '" << event.path << std::endl;
  }
}

void run(const ConnectionEvent& event) {
  // The source alone decides which patch gets the connection; disconnection follows the same rule,
  // so both reach the same controller.
  if (PatchController* patch = patch_of_port(event.connection.source)) {
    patch->connection(event.connection);
  } else {
    std::cerr << "[ConnectionEvent] Can not find window for patch "
              << parent_path(parent_path(event.connection.source))
              << ".  Connection will not be made." << std::endl;
  }
}

void run(const DisconnectionEvent& event) {
  if (PatchController* patch = patch_of_port(event.source)) {
    patch->disconnection(event.source, event.destination);
  } else {
    std::cerr << "[DisconnectionEvent] Can not find window for patch "
              << parent_path(parent_path(event.source)) << ".  Connection will not be removed."
              << std::endl;
  }
}

void run(const NodeRemovalEvent& event) {
  if (PatchController* patch = program.app->patch_controller(parent_path(event.path))) {
    // The controller knows its nodes by bare name: "/main/osc" is removed from "/main" as "osc".
    patch->remove_node(last_path_component(event.path));
  } else {
    std::cerr << "[NodeRemoveEvent] Can not find window for patch " << event.path
              << ".  Module will not be destroyed." << std::endl;
  }
}

void run(const ObjectRenamedEvent& event) {
  // Looked up apart from the others, since one path may stand for a port and a module at once, and
  // then both are renamed. An error is printed only if all three lookups fail.
  PeloPort* port = program.app->port(event.old_path);
  if (port) port->set_name(last_path_component(event.new_path));
  if (program.app->patch_controller(event.old_path)) {
    program.app->patch_renamed(event.old_path, event.new_path);
  } else if (PeloModule* module = program.app->module(event.old_path)) {
    module->rename(event.new_path);
  } else if (!port) {
    std::cerr << "[ObjectRenamedEvent] Can not find object " << event.old_path << " to rename."
              << std::endl;
  }
}

void run(const MetadataUpdateEvent& event) {
  const std::string& path = event.metadata.path;
  // One path can lead to several objects, such as the controller of an inner patch and its module
  // in the outer one. Each that exists gets the update, and null entries are skipped.
  PeloGtkObject* const objects[] = {program.app->patch_controller(path), program.app->module(path),
                                    program.app->port(path)};
  bool found = false;
  for (PeloGtkObject* object : objects) {
    if (!object) continue;
    object->metadata_update(event.metadata);
    found = true;
  }
  if (!found) std::cerr << "[MetadataUpdateEvent] Could not find object " << path << std::endl;
}

void run(const ControlChangeEvent& event) {
  if (PeloPort* port = program.app->port(event.control.port_path)) {
    // Values that waited in the queue may have been merged, so a port can jump without seeing
    // those in between.
    port->set_control(event.control.value);
  } else {
    std::cerr << "[ControlChangeEvent] Could not find port " << event.control.port_path
              << std::endl;
  }
}

void run(const IncompletePatchEvent& event) {
  // The patch may have gone while the event waited, and then there is nothing left to show.
  if (PatchController* patch = program.app->patch_controller(event.path)) {
    patch->window()->show_modules();
  }
}

void run(const NewNameEvent& event) {
  if (PatchController* patch = program.app->patch_controller(event.path)) {
    // A hidden window comes up first, so that the user isn't asked about a patch he can't see.
    if (!patch->window()->visible()) patch->window()->show();
    patch->window()->save_patch_as();
  }
}

}  // namespace

void execute(const Event& event) {
  std::visit([](const auto& event) { run(event); }, event);
}

}  // namespace PeloGtk
