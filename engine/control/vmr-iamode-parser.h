#pragma once

#include <map>
#include <string>
#include <vector>

/// The names of all commands, and what state each of them needs.
class VMR_IAMODE_PARSER {
 public:
  /// Ids by name. It never changes.
  static const std::map<std::string, int>& command_map();
  /// 0 when there is no such command.
  static int command_id(const std::string& name);
  static std::vector<std::string> registered_commands();
  static void show_command_reference();

  static bool needs_argument(int id);
  static bool needs_selected_chainsetup(int id);
  static bool needs_connected_chainsetup(int id);
  /// The selected chain setup must not be the connected one.
  static bool needs_selected_not_connected(int id);
  static bool needs_audio_input(int id);
  static bool needs_audio_output(int id);

 protected:
  ~VMR_IAMODE_PARSER() = default;
};
