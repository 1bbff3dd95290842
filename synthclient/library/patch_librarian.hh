#pragma once

#include <chrono>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "synthclient/library/client_hooks.hh"
#include "synthclient/library/model.hh"
#include "synthclient/library/osc_controller.hh"

struct _xmlNode;  // libxml2's

namespace LibPeloClient {

/// Reads and writes patch files. One thread may load while another saves; the models that they are
/// given must be theirs alone. What goes wrong is reported through the hooks' `error`. File names
/// may be as the system has them or as the engine's metadata has them (see text.hh).
class PatchLibrarian {
 public:
  /// `search_path`: folders separated by ":". The sender and the hooks must outlive it.
  PatchLibrarian(const std::string& search_path, OSCController& sender, ClientHooks& hooks);

  /// Any thread, also during a load.
  void set_search_path(const std::string& search_path);

  /// Replays the file `patch.filename` to the engine, with the files of its subpatches, and answers
  /// the patch's path, or "" when it failed. When only a part of it can't be loaded, the user is
  /// told and the patch gets the metadata `kPartlyLoadedFile`. Takes as long as the engine does. A
  /// name in the model's path wins over the file's, and so does a polyphony that isn't 0;
  /// "/parent/" is a path without a name. The model's metadata goes to the engine at the end.
  /// `folder`, the parent's, is where a relative file name is looked for first.
  std::string load_patch(PatchModel& patch, const std::string& folder = {});

  /// Called by `load_patch` for each patch, subpatches too, when the file has said what it says and
  /// before the engine is asked to create it; and when the engine then refuses. To be set before
  /// the first load.
  std::function<void(const PatchModel&)> creating, refused;

  /// Writes the patch, and those subpatches whose file isn't where this one will look for it; with
  /// `recursive` all of them, over what is there. `patch.filename` is still the file that it came
  /// from; afterwards it and the subpatches' say where they are now. When it answers false, each
  /// file is either written whole or as it was.
  bool save_patch(PatchModel& patch, const std::string& filename, bool recursive);

 private:
  std::string find_file(const std::string& filename, const std::string& folder) const;
  /// `loading`: the files further up, none of which may be in this one.
  std::string load(PatchModel& patch, const std::string& folder, std::vector<std::string>& loading);
  /// Whether the engine has taken all of it.
  bool replay(const PatchModel& patch, const _xmlNode* root, std::vector<std::string>& loading);
  bool load_subpatch(const PatchModel& parent, const _xmlNode* element,
                     std::vector<std::string>& loading);
  PresetModel parse_preset(const PatchModel& patch, const _xmlNode* element);
  void parse_control(PresetModel& preset, const _xmlNode* element, bool of_node);
  /// The engine takes what comes at this pace. False when the sender gave up.
  bool pause(std::chrono::milliseconds time) const;

  OSCController& sender_;
  ClientHooks& hooks_;
  mutable std::mutex search_path_mutex_;
  std::string search_path_;
};

}  // namespace LibPeloClient
