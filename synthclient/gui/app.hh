#pragma once

#include <gtkmm/checkbutton.h>
#include <gtkmm/filechooserdialog.h>
#include <gtkmm/menuitem.h>
#include <gtkmm/messagedialog.h>
#include <gtkmm/statusbar.h>
#include <gtkmm/treestore.h>
#include <gtkmm/viewport.h>
#include <gtkmm/window.h>

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "synthclient/gui/controller.hh"
#include "synthclient/gui/glade_factory.hh"

namespace PeloGtk {

class ConfigWindow;
class LoadPatchWindow;
class MessagesWindow;
class NewPatchWindow;
class PatchController;
class PatchTreeView;
class PeloModule;
class PeloPort;
class SaveDialog;

/// The application's shell: the main window with its tree of patches, and a PatchController for
/// each of them. Its timer brings in the engine's events. Operations that name a patch which isn't
/// there say so on standard error.
class PeloGtkApp {
 public:
  /// Needs all others in `program`. Shows the main window.
  PeloGtkApp();
  ~PeloGtkApp();
  PeloGtkApp(const PeloGtkApp&) = delete;
  PeloGtkApp& operator=(const PeloGtkApp&) = delete;

  /// Hidden when the user quits.
  Gtk::Window& main_window() { return *main_window_; }

  // What the engine has done. Nothing is sent back.

  void add_patch(std::shared_ptr<PatchModel> model, bool show_window);
  void patch_enabled(const std::string& path);
  void patch_disabled(const std::string& path);
  void patch_renamed(const std::string& old_path, const std::string& new_path);
  /// Makes room for a new patch of that name: the engine has lost this one. It stays under another
  /// name if anything in it isn't saved.
  void set_aside(const PatchModel& lost);
  /// Its subpatches stay until the engine says that they have gone, too.
  void destroy_patch_window(const std::string& path);
  void new_plugin(std::shared_ptr<const PluginModel> plugin);
  void engine_enabled(bool on);
  void error_message(const std::string& text);

  // What is there; null when it isn't. The root patch is nowhere found.

  PatchController* patch_controller(const std::string& path) const;
  /// Of a node, or of a patch.
  PeloModule* module(const std::string& path) const;
  PeloPort* port(const std::string& path) const;
  /// All that the engine has offered, oldest first.
  const std::vector<std::shared_ptr<const PluginModel>>& plugins() const { return plugins_; }

 private:
  using Patches =
      std::map<std::string, std::unique_ptr<PatchController>>;  // by path, at every depth

  struct PatchTreeModelColumns : Gtk::TreeModelColumnRecord {
    PatchTreeModelColumns();
    Gtk::TreeModelColumn<Glib::ustring> name;
    Gtk::TreeModelColumn<bool> enabled, visible;
    Gtk::TreeModelColumn<PatchController*> controller;
  };

  explicit PeloGtkApp(const Description& description);
  void connect_menus(const Description& description);
  void make_tree();

  /// None for subpatches of a patch that was destroyed.
  Gtk::TreeIter find_patch_row(const PatchController& patch) const;
  /// The row goes first: it borrows the controller.
  void delete_patch(const std::string& path);
  void set_enabled(const std::string& path, bool enabled, const char* operation);
  void show_selected_controls();
  void show_patch_menu(GdkEventButton* event);
  void save_session(const std::string& filename);
  /// Says in the status bar, and in a dialog when that is bad news, whether the engine answers.
  void show_engine_state();
  /// The main window stays when a patch could not be saved, or when the engine's end would take
  /// changes along and the user, who is asked, wants them.
  void quit(bool stop_engine);
  void leave(bool stop_engine);
  /// Names the patches that the engine hasn't told of: it has started anew, without them.
  void everything_is_told();
  /// Those that the engine won't keep and that aren't what their files say, each on a line.
  std::string unsaved_patches(bool engine_stays) const;

  std::vector<std::shared_ptr<const PluginModel>> plugins_;
  const PatchTreeModelColumns columns_;
  const Glib::RefPtr<Gtk::TreeStore> rows_;
  std::unique_ptr<PatchController> root_;
  Patches patches_;
  PatchController* shown_ = nullptr;  // whose controls the main window has
  std::unique_ptr<Gtk::Window> main_window_;
  PatchTreeView& tree_;
  Gtk::Viewport& controls_;
  Gtk::CheckButton& process_;
  Gtk::Statusbar& status_bar_;
  Gtk::MenuItem& new_patch_item_;
  std::optional<EngineState> shown_state_;
  std::unique_ptr<Gtk::Window> about_window_, engine_error_dialog_;
  std::unique_ptr<Gtk::MessageDialog> question_;
  std::unique_ptr<NewPatchWindow> new_patch_window_;
  std::unique_ptr<LoadPatchWindow> load_patch_window_;
  std::unique_ptr<ConfigWindow> config_window_;
  std::unique_ptr<MessagesWindow> messages_window_;
  std::unique_ptr<SaveDialog> save_session_;
  std::unique_ptr<Gtk::FileChooserDialog> load_session_;
  sigc::connection process_toggled_, timer_;
};

}  // namespace PeloGtk
