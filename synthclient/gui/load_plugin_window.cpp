/*
 * Lists the known plug-ins, narrows them by a search, and has the controller create a node from
 * the selected one. The list is first filled when the window is shown, and built again whenever
 * the search text or its criterion changes. The buttons and the activation of a row share add(),
 * which checks the name, settles the position, and then prepares both for the next node. set_patch
 * must come before all this, because names are checked against that patch.
 */
#include "synthclient/gui/load_plugin_window.hh"

#include <algorithm>

#include "synthclient/gui/app.hh"
#include "synthclient/gui/controller.hh"

namespace PeloGtk {

// The store is created from these columns, so they must be registered by then; columns_ is
// declared ahead of plugins_ for that reason.
LoadPluginWindow::ModelColumns::ModelColumns() {
  add(name);
  add(library);
  add(label);
  add(type);
  add(plugin);
}

LoadPluginWindow::LoadPluginWindow(GtkWindow* cobject, const Description& description)
    : Gtk::Window(cobject),
      plugins_(Gtk::ListStore::create(columns_)),
      list_(find_widget<Gtk::TreeView>(description, "load_plugin_plugins_treeview")),
      polyphonic_(find_widget<Gtk::CheckButton>(description, "load_plugin_polyphonic_checkbutton")),
      name_(find_widget<Gtk::Entry>(description, "load_plugin_name_entry")),
      criterion_(find_widget<Gtk::ComboBox>(description, "load_plugin_filter_combo")),
      search_(find_widget<Gtk::Entry>(description, "load_plugin_search_entry")) {
  list_.set_model(plugins_);
  list_.append_column("Name", columns_.name);
  list_.append_column("Type", columns_.type);
  list_.append_column("Library", columns_.library);
  list_.append_column("Label", columns_.label);
  // Must keep the order of the append_column calls, since entry i becomes the sort key of column
  // i.
  const Gtk::TreeModelColumnBase* const shown[] = {&columns_.name, &columns_.type,
                                                   &columns_.library, &columns_.label};
  for (int i = 0; i < 4; ++i) {
    list_.get_column(i)->set_sort_column(*shown[i]);
    list_.get_column(i)->set_resizable();
  }
  // Long names must not push the other columns out of sight.
  auto& name = static_cast<Gtk::CellRendererText&>(*list_.get_column_cell_renderer(0));
  name.property_ellipsize() = Pango::ELLIPSIZE_END;
  name.property_width_chars() = 24;
  list_.get_column(0)->set_expand();
  // Comes before the signals are connected, so it doesn't fill the list yet. matches() uses the
  // active row as an index and relies on there being one.
  criterion_.set_active(0);

  auto& add_button = find_widget<Gtk::Button>(description, "load_plugin_add_button");
  auto& close_button = find_widget<Gtk::Button>(description, "load_plugin_close_button");
  auto& ok_button = find_widget<Gtk::Button>(description, "load_plugin_ok_button");
  add_button.signal_clicked().connect([this] { add(); });
  close_button.signal_clicked().connect([this] { hide(); });
  ok_button.signal_clicked().connect([this] {
    if (add()) hide();
  });
  list_.signal_row_activated().connect(
      [this](const Gtk::TreePath&, Gtk::TreeViewColumn*) { add(); });
  list_.get_selection()->signal_changed().connect([this] {
    // Another plug-in starts counting from 0 again, and its suggestion replaces what was in the
    // name field.
    added_ = 0;
    name_.set_text(default_name(0));
  });
  search_.signal_changed().connect([this] { fill_list(); });
  criterion_.signal_changed().connect([this] { fill_list(); });
}

void LoadPluginWindow::set_patch(std::shared_ptr<PatchModel> patch,
                                 std::function<ModulePosition()> default_position) {
  patch_ = std::move(patch);
  default_position_ = std::move(default_position);
  polyphonic_.set_sensitive(patch_->polyphony > 1);
}

void LoadPluginWindow::on_show() {
  if (!filled_) {
    filled_ = true;
    fill_list();
    list_.columns_autosize();
  }
  search_.grab_focus();
  Gtk::Window::on_show();
}

void LoadPluginWindow::on_hide() {
  // Forgets the position, so the next add() asks default_position_ again instead of going on from
  // the last node.
  new_module = {};
  Gtk::Window::on_hide();
}

void LoadPluginWindow::add_plugin(std::shared_ptr<const PluginModel> plugin) {
  if (filled_ && matches(*plugin)) append(plugin);
}

void LoadPluginWindow::fill_list() {
  plugins_->clear();
  for (const auto& plugin : program.app->plugins()) {
    if (matches(*plugin)) append(plugin);
  }
}

bool LoadPluginWindow::matches(const PluginModel& plugin) const {
  const Glib::ustring fields[] = {plugin.name, plugin_type_name(plugin.type), plugin.library_name,
                                  plugin.plugin_label};  // the combo box names them in this order
  const Glib::ustring& field = fields[criterion_.get_active_row_number()];
  // Both sides are put in upper case, so "osc" finds "Sine Osc".
  return field.uppercase().find(search_.get_text().uppercase()) != Glib::ustring::npos;
}

void LoadPluginWindow::append(const std::shared_ptr<const PluginModel>& plugin) {
  const Gtk::TreeRow row = *plugins_->append();
  row[columns_.name] = plugin->name;
  row[columns_.library] = plugin->library_name;
  row[columns_.label] = plugin->plugin_label;
  row[columns_.type] = plugin_type_name(plugin->type);
  // The pointer travels with its row, so selected() finds the right plug-in however the list is
  // sorted or filtered.
  row[columns_.plugin] = plugin;
}

std::shared_ptr<const PluginModel> LoadPluginWindow::selected() const {
  const auto row = list_.get_selection()->get_selected();
  return row ? row->get_value(columns_.plugin) : nullptr;
}

std::string LoadPluginWindow::default_name(int start) const {
  const auto plugin = selected();
  if (!plugin) return {};
  std::string label = plugin->plugin_label;
  // A slash separates the parts of a path, so the label "a/b" is suggested as "a-b".
  std::ranges::replace(label, '/', '-');
  for (int number = start; number < start + 99; ++number) {
    const std::string name = label + "_" + std::to_string(number).substr(0, 2);
    // With amp_0 and amp_1 taken, a start of 0 gives amp_2.
    if (!patch_->get_node(name)) return name;
  }
  return {};
}

void LoadPluginWindow::show_error(const char* text) {
  // Shown without waiting for an answer, so the dialog has to outlive this call; the member keeps
  // it until the next error replaces it.
  error_ = std::make_unique<Gtk::MessageDialog>(*this, text, false, Gtk::MESSAGE_ERROR,
                                                Gtk::BUTTONS_OK, true);
  error_->signal_response().connect([this](int) { error_->hide(); });
  error_->show();
}

bool LoadPluginWindow::add() {
  const auto plugin = selected();
  // Counts as done, so that OK with nothing selected just closes the window.
  if (!plugin) return true;
  std::string name = name_.get_text();
  if (name.empty()) name = default_name(0);
  if (name.empty()) {
    show_error("Unable to chose a default name for this node.  Please enter a name.");
    return false;
  }
  if (name.find('/') != name.npos) {
    show_error("Name may not contain '/'");
    return false;
  }
  if (patch_->get_node(name)) {
    show_error("An object already exists with that name.");
    return false;
  }

  // Asked only when no place is set. After a node at 100, 100 the next one goes to 120, 120, so
  // that they don't cover each other.
  if (new_module == ModulePosition()) new_module = default_position_();
  NodeModel node(patch_->path() + "/" + name);
  node.plugin = plugin;
  node.set_polyphonic(polyphonic_.get_active());
  node.x = new_module.x;
  node.y = new_module.y;
  program.controller->create_node(node);

  // The new node gets into patch_ only once the engine's notice has been handled, so checking
  // names there isn't enough. Counting from added_ makes the second suggestion start at 1 even if
  // number 0 still looks free.
  name_.set_text(default_name(++added_));
  new_module.x += 20;
  new_module.y += 20;
  return true;
}

}  // namespace PeloGtk
