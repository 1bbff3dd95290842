#pragma once

#include <gtkmm/checkbutton.h>
#include <gtkmm/combobox.h>
#include <gtkmm/entry.h>
#include <gtkmm/liststore.h>
#include <gtkmm/messagedialog.h>
#include <gtkmm/treeview.h>
#include <gtkmm/window.h>

#include <functional>
#include <memory>

#include "synthclient/gui/glade_factory.hh"

namespace PeloGtk {

/// Lets the user add plug-ins to one patch. Made from "load_plugin_win".
class LoadPluginWindow : public Gtk::Window {
 public:
  LoadPluginWindow(GtkWindow* cobject, const Description& description);

  /// Once, before it is shown. `default_position` is asked when `new_module` says none.
  void set_patch(std::shared_ptr<PatchModel> patch,
                 std::function<ModulePosition()> default_position);
  /// One that the engine has just offered. Before the window was first shown this does nothing: it
  /// then takes the shell's list.
  void add_plugin(std::shared_ptr<const PluginModel> plugin);

  ModulePosition new_module;  ///< where the next node goes

 private:
  struct ModelColumns : Gtk::TreeModelColumnRecord {
    ModelColumns();
    Gtk::TreeModelColumn<Glib::ustring> name, library, label, type;
    Gtk::TreeModelColumn<std::shared_ptr<const PluginModel>> plugin;
  };

  void on_show() override;
  void on_hide() override;

  void fill_list();
  /// Whether the search finds it.
  bool matches(const PluginModel& plugin) const;
  void append(const std::shared_ptr<const PluginModel>& plugin);
  /// Null when none is selected.
  std::shared_ptr<const PluginModel> selected() const;
  /// Of the selected plug-in: its label with the first number from `start` that is free in the
  /// patch. Empty when there is none.
  std::string default_name(int start) const;
  void show_error(const char* text);
  /// False when the user has to give it another name first.
  bool add();

  std::shared_ptr<PatchModel> patch_;
  std::function<ModulePosition()> default_position_;
  bool filled_ = false;
  int added_ = 0;  // since the selection changed
  const ModelColumns columns_;
  const Glib::RefPtr<Gtk::ListStore> plugins_;
  Gtk::TreeView& list_;
  Gtk::CheckButton& polyphonic_;
  Gtk::Entry& name_;
  Gtk::ComboBox& criterion_;
  Gtk::Entry& search_;
  std::unique_ptr<Gtk::MessageDialog> error_;
};

}  // namespace PeloGtk
