#pragma once

#include <lo/lo.h>

#include <memory>

#include "synthclient/library/client_hooks.hh"

namespace LibPeloClient {

/// Turns the engine's notices into records for the program's hooks, on the thread that calls the
/// server's handlers.
class OSCListener {
 public:
  explicit OSCListener(ClientHooks& hooks) : hooks_(hooks) {}

  /// Takes the notices that arrive at `server` from now on, while both live.
  void setup_callbacks(lo_server server);

 private:
  void handle_plugin(lo_arg** arguments);
  void handle_engine_enabled(lo_arg** arguments);
  void handle_engine_disabled(lo_arg** arguments);
  void handle_new_patch(lo_arg** arguments);
  void handle_patch_destruction(lo_arg** arguments);
  void handle_patch_enabled(lo_arg** arguments);
  void handle_patch_disabled(lo_arg** arguments);
  void handle_object_renamed(lo_arg** arguments);
  void handle_new_connection(lo_arg** arguments);
  void handle_disconnection(lo_arg** arguments);
  void handle_node_removal(lo_arg** arguments);
  void handle_new_node(lo_arg** arguments);
  void handle_new_node_end(lo_arg** arguments);
  void handle_new_port(lo_arg** arguments);
  void handle_port_removal(lo_arg** arguments);
  void handle_metadata_update(lo_arg** arguments);
  void handle_control_change(lo_arg** arguments);

  template <void (OSCListener::*handle)(lo_arg**)>
  static int take(const char*, const char*, lo_arg** arguments, int, lo_message, void* listener) {
    (static_cast<OSCListener*>(listener)->*handle)(arguments);
    return 0;  // taken
  }

  ClientHooks& hooks_;
  std::shared_ptr<NodeModel> node_;  ///< announced, its ports are still coming; else null
};

}  // namespace LibPeloClient
