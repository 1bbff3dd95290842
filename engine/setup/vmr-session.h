#pragma once

#include <memory>
#include <string>
#include <vector>

class COMMAND_LINE_ARGS;
class VMR_CHAINSETUP;

/// All chain setups of the program. Their names differ. One may be selected, for editing, and one
/// connected, for the engine. For the control thread only; errors of the chain setups (VMR_ERROR)
/// pass through.
class VMR_SESSION {
 public:
  VMR_SESSION();
  /// Loads and connects the files that the command line names, or makes a chain setup from its
  /// options. Throws VMR_ERROR when that fails.
  explicit VMR_SESSION(const COMMAND_LINE_ARGS& cline);
  ~VMR_SESSION();
  VMR_SESSION(const VMR_SESSION&) = delete;
  VMR_SESSION& operator=(const VMR_SESSION&) = delete;

  const std::vector<std::unique_ptr<VMR_CHAINSETUP>>& chainsetups() const {
    return chainsetups_rep;
  }
  std::vector<std::string> chainsetup_names() const;
  /// These two may be none.
  VMR_CHAINSETUP* selected_chainsetup() const { return selected_chainsetup_repp; }
  VMR_CHAINSETUP* connected_chainsetup() const { return connected_chainsetup_repp; }

  /// Add and select a chain setup. When the name is taken, nothing is added, none is selected and
  /// the answer is false.
  bool add_chainsetup(const std::string& name);
  bool add_chainsetup(std::unique_ptr<VMR_CHAINSETUP> comline_setup);
  /// Selects none when there is no such name.
  void select_chainsetup(const std::string& name);
  /// Deletes it, unless it is connected.
  void remove_selected_chainsetup();

  /// Adds and selects the file's chain setup. When its options fail or its name is taken, it
  /// selects none, and logs and answers the reason.
  std::string load_chainsetup(const std::string& filename);
  void save_selected_chainsetup();
  void save_selected_chainsetup_as(const std::string& filename);

  /// Enables the selected chain setup, which must be valid, in place of the one connected before.
  void connect_chainsetup();
  void disconnect_chainsetup();

 private:
  void set_defaults();
  bool has_chainsetup(const std::string& name) const;
  void interpret_debug_option(const std::string& argu);

  std::vector<std::unique_ptr<VMR_CHAINSETUP>> chainsetups_rep;
  VMR_CHAINSETUP* connected_chainsetup_repp = nullptr;
  VMR_CHAINSETUP* selected_chainsetup_repp = nullptr;
};
