#pragma once

#include <gtkmm/checkbutton.h>
#include <gtkmm/label.h>
#include <gtkmm/menuitem.h>
#include <gtkmm/scale.h>
#include <gtkmm/scrolledwindow.h>
#include <gtkmm/window.h>

#include <memory>
#include <string>

#include "synthclient/gui/glade_factory.hh"

namespace PeloGtk {

class LoadPluginWindow;
class LoadSubpatchWindow;
class NewSubpatchWindow;
class PatchController;
class PatchDescriptionWindow;
class SaveDialog;

/// The window in which one patch is edited. Made from "patch_win"; its PatchController owns it, and
/// it owns its dialogs.
class PatchWindow : public Gtk::Window {
 public:
  PatchWindow(GtkWindow* cobject, const Description& description);
  ~PatchWindow() override;

  /// Once, right after it was made.
  void set_patch_controller(PatchController& controller);

  /// These two keep the window's place on the screen. They hide the toolkit's, which aren't
  /// virtual: never show or hide it through a base class.
  void show();
  void hide();
  bool visible() const { return get_visible(); }

  /// Shows whether the engine runs the patch; sends nothing.
  void set_process(bool active);
  /// To be called when the patch got or lost a control: without any, there are none to view.
  void controls_changed();
  /// One that the engine has just offered.
  void add_plugin(std::shared_ptr<const PluginModel> plugin);

  /// To be called when the engine has told more of a patch: in an open window its modules are
  /// brought into view, unless the user has scrolled or zoomed among them.
  void show_modules();
  /// An open window's view is the user's from now on, unless more of the patch is still to come.
  void keep_view();
  /// Asks for the name.
  void save_patch_as();

  // Most patches never need their dialogs: these make them at the first call.

  LoadPluginWindow& load_plugin_window();
  LoadSubpatchWindow& load_subpatch_window();
  NewSubpatchWindow& new_subpatch_window();

 private:
  bool on_delete_event(GdkEventAny*) override;

  template <typename Dialog>
  Dialog& make_once(std::unique_ptr<Dialog>& dialog, const std::string& name);
  /// By the user, in a moment. He wants the toolkit to go on with it.
  bool view_changes();
  void show_description();
  void save_patch();
  void process_toggled();

  PatchController* controller_ = nullptr;
  bool enable_callbacks_ = true;
  bool view_is_chosen_ = false;     // by the user, or once and for all by keep_view
  bool has_looked_around_ = false;  // scrolled or zoomed
  bool position_stored_ = false;
  int x_ = 0, y_ = 0;
  static inline std::string save_folder_;  // of the last patch that was saved, from any window

  Gtk::ScrolledWindow& scrolled_window_;
  Gtk::HScale& zoom_scale_;
  Gtk::Label& polyphony_label_;
  Gtk::CheckButton& process_button_;
  Gtk::MenuItem& view_controls_item_;

  std::unique_ptr<LoadPluginWindow> load_plugin_window_;
  std::unique_ptr<LoadSubpatchWindow> load_subpatch_window_;
  std::unique_ptr<NewSubpatchWindow> new_subpatch_window_;
  std::unique_ptr<PatchDescriptionWindow> description_window_;
  std::unique_ptr<SaveDialog> save_dialog_;
};

}  // namespace PeloGtk
