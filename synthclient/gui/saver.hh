#pragma once

#include <future>
#include <list>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "synthclient/gui/gtk_client_hooks.hh"
#include "synthclient/library/osc_controller.hh"
#include "synthclient/library/patch_librarian.hh"

namespace PeloGtk {

/// Writes patches and sessions, one after another, on another thread than the GTK thread, which
/// calls all of this. It works with copies of the models, so the engine may change or destroy a
/// patch that is being saved.
///
/// A patch is saved to its own file unless it `is_part_of` that, or the `file_has_changed` and says
/// something else: then a NewNameEvent has the user choose a file, which is written in any case.
class Saver {
 public:
  Saver(PatchLibrarian& librarian, OSCController& sender, GtkClientHooks& hooks)
      : librarian_(librarian), sender_(sender), hooks_(hooks) {}

  // See Controller. Patches are saved as they are at the next `advance`.

  void save_patch(std::shared_ptr<PatchModel> patch);
  void save_patch_as(std::shared_ptr<PatchModel> patch, const std::string& filename,
                     bool recursive);
  void save_session(const std::string& filename, const std::vector<std::string>& patch_files);

  /// Whether any patch is to be copied by the next `advance`. All that the engine has said by now
  /// must be taken in before.
  bool has_requests() const { return !requests_.empty(); }
  /// The engine has destroyed this patch: neither it nor what was in it is saved any more.
  void drop_requests(const std::string& path);

  /// Ends the save that is done, and begins the next one.
  void advance();
  /// Waits for all saves. False when one has failed since the last call and wasn't made good by a
  /// later one.
  bool finish();

 private:
  struct Copy {
    std::shared_ptr<PatchModel> original, copy;
    std::shared_ptr<const std::string> old_text;  ///< of its file, before the save
  };
  struct Save {
    std::shared_ptr<PatchModel> patch = {};  ///< null: a session
    std::string filename = {};
    bool recursive = false;
    bool is_chosen = false;         ///< by the user, who knows what he replaces
    bool replaces_rest = false;     ///< the file had more than the patch
    std::string old_filename = {};  ///< where the patch's file is until this save is done
    std::vector<Copy> copies = {};  ///< the patch, then its subpatches
    std::string session = {};       ///< what its file will say
  };

  static void add_copies(const std::shared_ptr<PatchModel>& original,
                         const std::shared_ptr<PatchModel>& copy, std::vector<Copy>& copies);
  /// Where the patch's file is now; the model has the name that it is about to get.
  std::string& file_of(PatchModel& patch);
  /// Saving its parent may have given a subpatch another file: what is yet to be saved to the old
  /// one, which is somebody else's now, goes there, too.
  void move_file(PatchModel& patch, const std::string& filename);
  bool write(Save& save);
  void end_current(bool success);

  PatchLibrarian& librarian_;
  OSCController& sender_;
  GtkClientHooks& hooks_;
  std::vector<Save> requests_;                    ///< without copies yet
  std::list<Save> saves_;                         ///< oldest first
  std::set<std::shared_ptr<PatchModel>> failed_;  ///< null: a session
  std::optional<Save> current_;                   ///< the other thread's until it has a result
  std::future<bool> result_;
};

}  // namespace PeloGtk
