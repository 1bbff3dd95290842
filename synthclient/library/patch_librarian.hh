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
  /// the patch's path, or "" when it failed. Meanwhile the patch has the metadata
  /// `kPartlyLoadedFile`, which `finish_loads` takes away. A name in the model's path wins over the
  /// file's, and so does a polyphony that isn't 0;
  /// "/parent/" is a path without a name. The model's metadata goes to the engine at the end.
  /// `folder`, the parent's, is where a relative file name is looked for first. The load ends early
  /// when the engine destroys the patch, or answers nothing any more.
  std::string load_patch(PatchModel& patch, const std::string& folder = {});

  // The engine may take long for a load's last requests. The thread that loads calls this now and
  // then: a patch that is there as a whole loses its mark, of any other the user is told. He is
  // also told when no answer has come for half a minute, but they may still come.

  /// Whether it is worth while to wait for more answers.
  bool finish_loads();
  bool has_unfinished_loads() const { return !sent_.empty(); }

  // Called by the thread that loads, for subpatches, too. To be set before the first load.

  /// The file has said what it says, and the engine is about to be asked to create the patch.
  std::function<void(const PatchModel&)> creating;
  /// The engine won't.
  std::function<void(const PatchModel&)> refused;
  /// No more of this patch can be expected, and its mark stays.
  std::function<void(const std::string& path)> incomplete;

  /// Writes the patch, and those subpatches whose file isn't where this one will look for it; with
  /// `recursive` all of them, each over the file that it came from unless somebody else has written
  /// that since. The user is told which ones have changes that aren't written. `patch.filename` is
  /// still the file that it came from; afterwards it and the subpatches' say where they are now.
  /// When it answers false, each file is either written whole or as it was.
  bool save_patch(PatchModel& patch, const std::string& filename, bool recursive);

 private:
  /// One patch, without its subpatches, on its way to the engine.
  struct Replay {
    std::string path, file;
    /// To the requests for nodes and connections, none of which may be refused.
    std::shared_ptr<Answers> parts = std::make_shared<Answers>();
    /// To all others: a plug-in may have lost a port for which the file has a value.
    std::shared_ptr<Answers> details = std::make_shared<Answers>();
    bool is_whole = true;                             ///< every subpatch could be loaded
    int missing = 0;                                  ///< answers, when it was last looked after
    std::chrono::steady_clock::time_point time = {};  ///< when one of them has last come
    bool told = false;                                ///< that they don't come
  };

  std::string find_file(const std::string& filename, const std::string& folder) const;
  /// `loading`: the files further up, none of which may be in this one.
  std::string load(PatchModel& patch, const std::string& folder, std::vector<std::string>& loading);
  void replay(const PatchModel& patch, const _xmlNode* root, Replay& sent,
              std::vector<std::string>& loading);
  bool load_subpatch(const PatchModel& parent, const _xmlNode* element,
                     std::vector<std::string>& loading);
  /// The engine takes what comes at this pace. False when the load of that patch has to end.
  bool pause(std::chrono::milliseconds time, const std::string& patch);

  OSCController& sender_;
  ClientHooks& hooks_;
  mutable std::mutex search_path_mutex_;
  std::string search_path_;
  std::vector<Replay> sent_;  ///< to the last request
};

}  // namespace LibPeloClient
