/*
 * Runs the window of one patch: its menus, zoom, scrolling, on/off button and dialogs. The
 * constructor only finds the widgets and connects them; set_patch_controller must follow before
 * the window is used, because the callbacks reach model and canvas through controller_. What the
 * user asks of the engine goes out through program.controller. Two flags, view_is_chosen_ and
 * has_looked_around_, decide together whether show_modules may still move the view.
 */
#include "synthclient/gui/patch_window.hh"

#include <gtkmm/scrollbar.h>

#include <cmath>

#include "synthclient/gui/app.hh"
#include "synthclient/gui/control_panel.hh"
#include "synthclient/gui/controller.hh"
#include "synthclient/gui/load_plugin_window.hh"
#include "synthclient/gui/load_subpatch_window.hh"
#include "synthclient/gui/new_subpatch_window.hh"
#include "synthclient/gui/patch_controller.hh"
#include "synthclient/gui/patch_description_window.hh"
#include "synthclient/gui/pelo_patch_bay_area.hh"
#include "synthclient/gui/save_dialog.hh"
#include "synthclient/library/patch_reader.hh"
#include "synthclient/library/patch_writer.hh"

namespace PeloGtk {

PatchWindow::PatchWindow(GtkWindow* cobject, const Description& description)
    : Gtk::Window(cobject),
      scrolled_window_(
          find_widget<Gtk::ScrolledWindow>(description, "patch_canvas_scrolledwindow")),
      zoom_scale_(find_widget<Gtk::HScale>(description, "patch_zoom_scale")),
      polyphony_label_(find_widget<Gtk::Label>(description, "patch_polyphony_label")),
      process_button_(find_widget<Gtk::CheckButton>(description, "patch_process_checkbutton")),
      view_controls_item_(
          find_widget<Gtk::MenuItem>(description, "patch_view_control_window_menuitem")) {
  view_controls_item_.set_sensitive(false);
  // Set before the handler is connected: process_toggled could otherwise run while controller_ is
  // still null.
  process_button_.set_active();
  process_button_.signal_toggled().connect(sigc::mem_fun(*this, &PatchWindow::process_toggled));
  // Snaps to quarters: 1.1 becomes 1 and 1.15 becomes 1.25. Setting a value that differs calls
  // this handler again, and there it ends, since a quarter rounds to itself.
  zoom_scale_.signal_value_changed().connect([this] {
    const double zoom = std::round(zoom_scale_.get_value() * 4) / 4;  // the canvas knows no other
    zoom_scale_.set_value(zoom);
    view_changes();
    controller_->canvas().set_zoom(zoom);
  });

  // The bars emit change_value when the user scrolls, not when code sets their position. With
  // false the slot runs before the toolkit's own handler.
  for (Gtk::Range* bar : std::initializer_list<Gtk::Range*>{scrolled_window_.get_hscrollbar(),
                                                            scrolled_window_.get_vscrollbar()}) {
    bar->signal_change_value().connect([this](Gtk::ScrollType, double) { return view_changes(); },
                                       false);
  }
  scrolled_window_.signal_scroll_event().connect([this](GdkEventScroll*) { return view_changes(); },
                                                 false);

  const auto on_activate = [&](const std::string& item, const sigc::slot<void>& action) {
    find_widget<Gtk::MenuItem>(description, "patch_" + item + "_menuitem")
        .signal_activate()
        .connect(action);
  };
  on_activate("file_save_patch", [this] { save_patch(); });
  on_activate("file_save_patch_as", [this] { save_patch_as(); });
  on_activate("file_close", [this] { hide(); });
  on_activate("destroy", [this] { program.controller->destroy_patch(*controller_->model()); });
  on_activate("view_control_window", [this] { controller_->show_control_window(); });
  on_activate("description", [this] { show_description(); });
  const auto present = [](Gtk::Window& dialog) {
    dialog.show();
    dialog.raise();
  };
  // Copies `present`, a local that is gone by the time the menu is used.
  on_activate("add_plugin", [=, this] { present(load_plugin_window()); });
  on_activate("add_new_subpatch", [=, this] { present(new_subpatch_window()); });
  on_activate("add_subpatch_from_file", [=, this] { present(load_subpatch_window()); });
}

// Defined here, where the dialog classes are complete, as unique_ptr needs to delete them.
PatchWindow::~PatchWindow() = default;

void PatchWindow::set_patch_controller(PatchController& controller) {
  controller_ = &controller;
  set_title("Pelo - " + controller.model()->path());
  polyphony_label_.set_text(std::to_string(controller.model()->polyphony));

  PeloPatchBayArea& canvas = controller.canvas();
  scrolled_window_.add(canvas);
  canvas.show();
  int width, height;
  get_size(width, height);
  // Starts in the middle: on a canvas 3200 wide, a window of 640 has its left edge at 1280.
  canvas.scroll_to({(canvas.width() - width) / 2, (canvas.height() - height) / 2});
}

void PatchWindow::show_modules() {
  if (view_is_chosen_ || !visible()) return;
  // Comes after the test above: the call that finds the patch complete marks the view as chosen
  // but may still scroll, and later calls return at the top.
  keep_view();
  const PatchModel& patch = *controller_->model();
  if (patch.children.empty()) return;
  if (has_looked_around_ && controller_->canvas().has_module_in_view()) return;  // found

  constexpr double kMargin = 20, kModule = 150;
  PatchBay::Point corner = {1e9, 1e9}, first = corner;
  for (const auto& [name, child] : patch.children) {
    corner = {std::min<double>(corner.x, child->x), std::min<double>(corner.y, child->y)};
    if (child->x + child->y < first.x + first.y) first = {child->x, child->y};
  }
  // Both may be far from one another, and then there is nothing in the corner.
  int width, height;
  get_size(width, height);
  const double zoom = zoom_scale_.get_value();
  // The larger value wins on each axis. With modules at 900, 100 and 100, 1000 the corner is 100,
  // 100 and `first` the former. A window of 600 by 400 at zoom 1 gives max(80, 450) and max(80,
  // -150), so the view starts at 450, 80 and holds that module. Dividing by the zoom turns window
  // pixels into canvas units.
  controller_->canvas().scroll_to(
      {std::max(corner.x - kMargin, first.x + kModule - width / zoom),
       std::max(corner.y - kMargin, first.y + kModule - height / zoom)});
}

void PatchWindow::keep_view() {
  const PatchModel& patch = *controller_->model();
  const auto file = patch.metadata.find(kPartlyLoadedFile);
  const bool is_loading = file != patch.metadata.end() && !file->second.empty();
  // Once set, the flag stays set, whatever arrives later.
  view_is_chosen_ |= visible() && !is_loading && !patch.is_arriving;
}

bool PatchWindow::view_changes() {
  has_looked_around_ = true;
  // The scroll handlers get here before the toolkit moves anything, so this judges the view that
  // the user is leaving.
  view_is_chosen_ |= controller_->canvas().has_module_in_view();  // else he only looks for them
  return false;
}

void PatchWindow::show() {
  // The place is restored before the window appears; show_modules comes after, since it does
  // nothing for a hidden window.
  if (position_stored_) move(x_, y_);
  Gtk::Window::show();
  show_modules();
  deiconify();
}

void PatchWindow::hide() {
  position_stored_ = true;
  get_position(x_, y_);
  Gtk::Window::hide();
}

bool PatchWindow::on_delete_event(GdkEventAny*) {
  hide();
  // True keeps GTK from destroying the window, which its PatchController owns.
  return true;
}

void PatchWindow::set_process(bool active) {
  // set_active emits toggled before it returns, so the flag keeps process_toggled from sending the
  // engine's own state back.
  enable_callbacks_ = false;
  process_button_.set_active(active);
  enable_callbacks_ = true;
}

void PatchWindow::process_toggled() {
  if (!enable_callbacks_) return;
  const std::string& path = controller_->model()->path();
  if (process_button_.get_active()) {
    program.controller->enable_patch(path);
    program.app->patch_enabled(path);
  } else {
    program.controller->disable_patch(path);
    program.app->patch_disabled(path);
  }
}

void PatchWindow::controls_changed() {
  view_controls_item_.set_sensitive(!controller_->control_panel()->empty());
}

// Dialogs.

template <typename Dialog>
Dialog& PatchWindow::make_once(std::unique_ptr<Dialog>& dialog, const std::string& name) {
  // The setup happens once; later calls return the same dialog. The place for a new module is
  // asked for when it is needed.
  if (!dialog) {
    dialog = program.glade->make<Dialog>(name);
    dialog->set_transient_for(*this);
    dialog->set_patch(controller_->model(),
                      [this] { return controller_->get_new_module_location(); });
  }
  return *dialog;
}

LoadPluginWindow& PatchWindow::load_plugin_window() {
  return make_once(load_plugin_window_, "load_plugin_win");
}
LoadSubpatchWindow& PatchWindow::load_subpatch_window() {
  LoadSubpatchWindow& dialog = make_once(load_subpatch_window_, "load_subpatch_win");
  // In a dialog that is already open this would replace the choice the user is making.
  if (!dialog.is_visible()) dialog.select_last_file();
  return dialog;
}
NewSubpatchWindow& PatchWindow::new_subpatch_window() {
  return make_once(new_subpatch_window_, "new_subpatch_win");
}

void PatchWindow::add_plugin(std::shared_ptr<const PluginModel> plugin) {
  if (load_plugin_window_) load_plugin_window_->add_plugin(std::move(plugin));
}

void PatchWindow::show_description() {
  if (!description_window_) {
    description_window_ = program.glade->make<PatchDescriptionWindow>("patch_description_win");
    description_window_->set_transient_for(*this);
    description_window_->set_patch(controller_->model());
  }
  description_window_->show();
}

void PatchWindow::save_patch() {
  const std::shared_ptr<PatchModel>& patch = controller_->model();
  // Only an absolute filename is saved without asking: /tmp/bass.pelo is, while bass.pelo or an
  // empty name opens the dialog.
  if (patch->filename.starts_with("/")) {
    program.controller->save_patch(patch);
  } else {
    save_patch_as();
  }
}

void PatchWindow::save_patch_as() {
  auto* warning = Gtk::manage(
      new Gtk::Label("Warning:  Recursively saving will overwrite any subpatch files \t\t"
                     "without confirmation."));
  auto* recursive = Gtk::manage(new Gtk::CheckButton("Recursively save all subpatches"));
  // Replaces the dialog of an earlier call. The callback may use `recursive` because the dialog
  // holds that button once it is packed below.
  save_dialog_ = std::make_unique<SaveDialog>(
      *this, "Save Patch", ".pelo", [this, recursive](const std::string& filename) {
        save_folder_ = folder_of(filename);
        program.controller->save_patch_as(controller_->model(), filename, recursive->get_active());
      });
  save_dialog_->objection = [this](const std::string& file) {
    return controller_->model()->is_part_of(file) && program.controller->is_arriving()
               ? "the engine is still telling what is in the patch."
               : "";
  };
  const std::string& filename = controller_->model()->filename;
  if (filename.starts_with("/")) {
    std::string name = Glib::filename_display_basename(filename);
    if (controller_->model()->is_part_of(filename)) {  // then it can't have this one
      // Cuts at the last dot: song.pelo becomes song-part.pelo. Without a dot the whole name is
      // kept.
      name = name.substr(0, name.rfind('.')) + "-part.pelo";
    }
    save_dialog_->set_current_folder(folder_of(filename));
    save_dialog_->set_current_name(name);
  } else if (!save_folder_.empty()) {
    save_dialog_->set_current_folder(save_folder_);
  }
  save_dialog_->get_vbox()->pack_start(*warning, false, false, 2);
  save_dialog_->get_vbox()->pack_start(*recursive, false, false, 0);
  // Showing the dialog doesn't show what was packed into it, so each widget is shown by itself.
  warning->show();
  recursive->show();
  save_dialog_->show();
}

}  // namespace PeloGtk
