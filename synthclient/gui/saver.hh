#pragma once

#include <chrono>
#include <cstdint>
#include <future>
#include <list>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "synthclient/gui/arriving_patches.hh"
#include "synthclient/gui/gtk_client_hooks.hh"
#include "synthclient/library/osc_controller.hh"
#include "synthclient/library/patch_librarian.hh"

namespace PeloGtk {

/// Writes patches and sessions, one after another, on another thread than the GTK thread, which
/// calls all of this. It works with copies of the models, so the engine may change or destroy a
/// patch that is being saved.
class Saver {
 public:
  Saver(PatchLibrarian& librarian, OSCController& sender, GtkClientHooks& hooks,
        const ArrivingPatches& arriving)
      : librarian_(librarian), sender_(sender), hooks_(hooks), arriving_(arriving) {}

  /// See Controller.
  void save_patch(std::shared_ptr<PatchModel> patch, const std::string& filename, bool recursive);
  void save_session(const std::string& filename, const std::vector<std::string>& patch_files);

  /// Copies the patches that are complete now: to be called after each event, since the next one
  /// may take the patch apart. For one whose file has more than will come, the user is asked for
  /// another name. `leaving`: what is there mustn't wait for subpatches that may never come.
  void take_copies(bool leaving = false);
  /// Whether there are saves whose patch isn't copied yet, since it lacks something that the engine
  /// has said or is about to say.
  bool is_waiting() const;
  /// Gives up those of this patch and of all that is in it; "" stands for everything.
  void drop_waiting(const std::string& path, const std::string& reason);

  /// Ends the save that is done, and begins the next one.
  void advance();
  /// Waits for all saves, but drops those that wait for the engine. False when one has failed since
  /// the last call and wasn't made good by a later one.
  bool finish();

 private:
  struct Copy {
    std::shared_ptr<PatchModel> original, copy;
  };
  struct Save {
    std::string filename;
    std::shared_ptr<PatchModel> patch;  ///< null: a session
    bool recursive = false;
    std::string old_filename;  ///< where the patch's file is until this save is done
    uint64_t events = 0;       ///< that had come when the user asked for it
    std::chrono::steady_clock::time_point time = std::chrono::steady_clock::now();
    bool told = false;         ///< that it takes long
    std::vector<Copy> copies;  ///< the patch, then its subpatches; none yet: it waits
    std::string session;       ///< what its file will say

    bool waits() const { return patch && copies.empty(); }
  };

  void take_copy(std::list<Save>::iterator save, bool leaving);
  static void add_copies(const std::shared_ptr<PatchModel>& original,
                         const std::shared_ptr<PatchModel>& copy, std::vector<Copy>& copies);
  void drop(std::list<Save>::iterator save, const std::string& reason);
  /// Where the patch's file is now; the model has the name that it is about to get.
  std::string& file_of(PatchModel& patch);
  /// Saving its parent may have given a subpatch another file: what is yet to be saved to the old
  /// one, which is somebody else's now, goes there, too.
  void move_file(PatchModel& patch, const std::string& filename);
  bool write(const Save& save);
  void end_current(bool success);

  PatchLibrarian& librarian_;
  OSCController& sender_;
  GtkClientHooks& hooks_;
  const ArrivingPatches& arriving_;
  std::list<Save> saves_;                         ///< oldest first
  std::set<std::shared_ptr<PatchModel>> failed_;  ///< null: a session
  std::optional<Save> current_;  ///< the other thread reads it until it has a result
  std::future<bool> result_;
};

}  // namespace PeloGtk
