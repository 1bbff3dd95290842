/*
 * Runs the main window of the GTK client and keeps its patches. patches_ owns a controller for
 * each path, while the rows of the tree and shown_ merely point to these controllers, so the three
 * have to change together. A timer lets program.controller handle its waiting events and then
 * follows the state of the engine. What the user does goes the other way, from menus and check
 * boxes to program.controller. A parent patch must be added before its subpatches.
 */
#include "synthclient/gui/app.hh"

#include <gtkmm/paned.h>
#include <gtkmm/stock.h>

#include <algorithm>
#include <cstdlib>
#include <iostream>
#include <ranges>

#include "basics/own_files.h"
#include "synthclient/gui/config_window.hh"
#include "synthclient/gui/control_panel.hh"
#include "synthclient/gui/load_patch_window.hh"
#include "synthclient/gui/messages_window.hh"
#include "synthclient/gui/new_patch_window.hh"
#include "synthclient/gui/patch_controller.hh"
#include "synthclient/gui/patch_tree_view.hh"
#include "synthclient/gui/patch_window.hh"
#include "synthclient/gui/path_bar.hh"
#include "synthclient/gui/pelo_module.hh"
#include "synthclient/gui/save_dialog.hh"
#include "synthclient/library/patch_reader.hh"

namespace PeloGtk {

namespace {

Description main_window_description() {
  gtk_rc_parse(OwnFile("share/pelo-gtk/gtkrc").c_str());  // before there is any widget
  return program.glade->new_xml("main_win");
}

// Takes over a top-level window, which GTK leaves to the program to delete. Call it once for a
// window: a second owner would delete it again.
std::unique_ptr<Gtk::Window> plain_window(const Description& description, const std::string& name) {
  return std::unique_ptr<Gtk::Window>(&find_widget<Gtk::Window>(description, name));
}

PatchTreeView& patch_tree(const Description& description) {
  PatchTreeView* tree = nullptr;  // the main window's
  description->get_widget_derived("main_patches_treeview", tree);
  return *tree;
}

// Both states mean a live connection. During TELLS the engine is still reporting what it has; with
// ANSWERS the report is complete.
bool answers(EngineState state) {
  return state == EngineState::TELLS || state == EngineState::ANSWERS;
}

/// The engine's stand-in ends with the last `./run`, which names it.
bool is_stand_in(std::string url) {
  // The numeric loopback address and the name localhost mean the same machine, so the first is
  // rewritten before the comparison. ENGINE_STAND_IN is not rewritten and has to use the name.
  // When it isn't set, the answer is false.
  const std::string address = "127.0.0.1";
  const size_t start = url.find(address);
  if (start != url.npos) url.replace(start, address.size(), "localhost");
  const char* stand_in = getenv("ENGINE_STAND_IN");
  return stand_in && url.starts_with(stand_in);
}

// show does nothing for a window that is open behind others, so it is raised as well.
void show(PatchWindow& window) {
  window.show();
  window.raise();
}

}  // namespace

// The store is created from these columns, so they must be complete by then, and columns_ has to
// be declared ahead of rows_. The controller column holds a bare pointer: a row must go before its
// controller does.
PeloGtkApp::PatchTreeModelColumns::PatchTreeModelColumns() {
  add(name);
  add(enabled);
  add(visible);
  add(controller);
}

// Delegates so that one description serves all the member initializers, and the style is read
// before the first of them makes a widget.
PeloGtkApp::PeloGtkApp() : PeloGtkApp(main_window_description()) {}

// root_ stands for the level above all patches. It isn't in patches_, so a search by path doesn't
// find it; add_patch turns to it when a path has no parent.
PeloGtkApp::PeloGtkApp(const Description& description)
    : rows_(Gtk::TreeStore::create(columns_)),
      root_(std::make_unique<PatchController>(std::make_shared<PatchModel>("", 1), false)),
      main_window_(plain_window(description, "main_win")),
      tree_(patch_tree(description)),
      controls_(find_widget<Gtk::Viewport>(description, "main_controls_viewport")),
      process_(find_widget<Gtk::CheckButton>(description, "main_process_checkbutton")),
      status_bar_(find_widget<Gtk::Statusbar>(description, "main_statusbar")),
      new_patch_item_(find_widget<Gtk::MenuItem>(description, "main_file_new_patch_menuitem")),
      new_patch_window_(program.glade->make<NewPatchWindow>("new_patch_win")),
      load_patch_window_(program.glade->make<LoadPatchWindow>("load_patch_win")),
      config_window_(program.glade->make<ConfigWindow>("config_win")),
      messages_window_(program.glade->make<MessagesWindow>("messages_win")) {
  // Closing the dialog by its button merely hides it, so the menu can present the same window
  // again.
  const Description about = program.glade->new_xml("about_win");
  about_window_ = plain_window(about, "about_win");
  find_widget<Gtk::Button>(about, "about_close_button").signal_clicked().connect([this] {
    about_window_->hide();
  });
  const Description engine_error = program.glade->new_xml("engine_error_dialog");
  engine_error_dialog_ = plain_window(engine_error, "engine_error_dialog");
  find_widget<Gtk::Button>(engine_error, "engine_error_dialog_close_button")
      .signal_clicked()
      .connect([this] { engine_error_dialog_->hide(); });

  save_session_ =
      std::make_unique<SaveDialog>(*main_window_, "Save Session", ".pelosession",
                                   [this](const std::string& filename) { save_session(filename); });
  load_session_ = std::make_unique<Gtk::FileChooserDialog>(*main_window_, "Load Session");
  guard_path_bar(*load_session_);
  load_session_->set_modal();
  load_session_->set_current_folder(Glib::get_current_dir());
  load_session_->add_button(Gtk::Stock::CANCEL, Gtk::RESPONSE_CANCEL);
  load_session_->add_button(Gtk::Stock::OPEN, Gtk::RESPONSE_OK);
  load_session_->set_default_response(Gtk::RESPONSE_OK);
  load_session_->signal_response().connect([this](int response) {
    std::cout << response << std::endl;
    // Any answer hides the dialog, Cancel included, and it stays in memory for the next time. Only
    // OK goes on to load.
    load_session_->hide();
    if (response == Gtk::RESPONSE_OK) {
      program.controller->load_session(load_session_->get_filename());
    }
  });

  // The two session dialogs are missing here because they were given the main window when they
  // were made.
  for (Gtk::Window* dialog : std::initializer_list<Gtk::Window*>{
           about_window_.get(), engine_error_dialog_.get(), new_patch_window_.get(),
           load_patch_window_.get(), config_window_.get(), messages_window_.get()}) {
    dialog->set_transient_for(*main_window_);
  }

  connect_menus(description);
  // The connection is kept so that engine_enabled can block it while it sets the box.
  process_toggled_ = process_.signal_toggled().connect([this] {
    if (process_.get_active()) {
      program.controller->enable();
    } else {
      program.controller->disable();
    }
  });
  make_tree();
  controls_.set_focus_vadjustment(*controls_.get_vadjustment());  // Tab scrolls, too
  // Returning true keeps GTK from destroying the window. quit decides what happens, and it may ask
  // the user first.
  main_window_->signal_delete_event().connect([this](GdkEventAny*) {
    quit(false);
    return true;
  });
  main_window_->show();
  auto& pane = find_widget<Gtk::HPaned>(description, "main_patches_controls_hpane");
  pane.set_position(tree_.size_request().width + 30);

  // Runs about 50 times a second for as long as it returns true. Events are handled before the
  // state is looked at, so that patches reported by then are known when everything_is_told judges
  // which are lost. A larger number means a lower priority in GLib: at 110 the timer lets user
  // input, at 0, go first.
  timer_ = Glib::signal_timeout().connect(
      [this] {
        program.controller->process_events(execute);
        show_engine_state();
        return true;
      },
      20, 110);
}

// The order matters. Without the timer no event can arrive in the middle of this, and the rows are
// cleared while the controllers they point to still exist.
PeloGtkApp::~PeloGtkApp() {
  timer_.disconnect();
  main_window_.reset();  // what happens to the tree meanwhile still finds everything else
  rows_->clear();
}

void PeloGtkApp::connect_menus(const Description& description) {
  // Adds the common ending of the names: "help_about" becomes "help_about_menuitem".
  const auto on_activate = [&](const std::string& item, const sigc::slot<void>& action) {
    find_widget<Gtk::MenuItem>(description, item + "_menuitem").signal_activate().connect(action);
  };
  on_activate("main_file_new_patch", [this] { new_patch_window_->present(); });
  on_activate("main_file_open_patch", [this] { load_patch_window_->present(); });
  on_activate("main_file_load_session", [this] { load_session_->present(); });
  on_activate("main_file_save_session_as", [this] { save_session_->present(); });
  on_activate("main_file_configuration", [this] { config_window_->present(); });
  on_activate("main_file_quit_nokill", [this] { quit(false); });
  on_activate("main_file_quit_and_kill", [this] { quit(true); });
  on_activate("help_about", [this] { about_window_->present(); });
}

// Called at each tick of the timer, but acts only when the state differs from the one last shown.
// Otherwise an error dialog that the user closed would open again 20 ms later.
void PeloGtkApp::show_engine_state() {
  const EngineState state = program.controller->engine_state();
  if (state == shown_state_) return;
  shown_state_ = state;
  const std::string url = program.controller->engine_url();
  // Takes the former message off first, so the stack of the status bar doesn't grow with each
  // change.
  status_bar_.pop();
  status_bar_.push(state == EngineState::SOUGHT ? "Waiting for the engine at " + url
                   : answers(state)             ? "Connected to engine at " + url
                                                : "No answer from the engine at " + url);
  new_patch_item_.set_sensitive(answers(state));
  process_.set_sensitive(answers(state));
  // The dialog also disappears by itself as soon as the engine is no longer silent.
  engine_error_dialog_->set_visible(state == EngineState::SILENT);
  // All marks are cleared when a report begins. A patch that is still unmarked when the state
  // reaches ANSWERS is one the engine doesn't have.
  if (state == EngineState::TELLS) {
    // Until they are told of.
    for (const auto& [path, patch] : patches_) patch->model()->in_engine = false;
  }
  if (state == EngineState::ANSWERS) everything_is_told();
}

// Settles what the engine's report has left open. Patches it has are brought up to date. The
// others are shown as disabled but stay in patches_ with their models, so that the user can still
// save them.
void PeloGtkApp::everything_is_told() {
  std::string lost;
  for (const auto& [path, patch] : patches_) {
    PatchModel& model = *patch->model();
    if (model.in_engine) {
      // Reads the mark and clears it in one step, so a later report doesn't treat the patch as new
      // again.
      const bool is_new = std::exchange(model.is_arriving, false);
      if (is_new && model.metadata[kFileDigest].empty()) model.set_file(model.filename);
      patch->window()->keep_view();
      continue;
    }
    patch_disabled(path);
    // Only top-level patches are named, as their files are the ones to open again. With /a and
    // /a/b lost, the message lists /a.
    if (parent_path(path).empty()) lost += " " + path;
  }
  if (lost.empty()) return;
  error_message("The engine has started anew, without these patches:" + lost +
                ". Save them, then open their files again.");
}

void PeloGtkApp::quit(bool stop_engine) {
  if (!program.controller->finish_saves(execute)) return;
  const bool engine_stays = !stop_engine && !is_stand_in(program.controller->engine_url());
  const std::string unsaved =
      unsaved_patches(engine_stays && answers(program.controller->engine_state()));
  if (unsaved.empty()) return leave(stop_engine);
  question_ = std::make_unique<Gtk::MessageDialog>(
      *main_window_, "The engine won't keep these patches. Quit, and lose what isn't saved?", false,
      Gtk::MESSAGE_WARNING, Gtk::BUTTONS_NONE, true);
  question_->set_secondary_text(unsaved);
  question_->add_button(Gtk::Stock::CANCEL, Gtk::RESPONSE_CANCEL);
  question_->add_button(Gtk::Stock::QUIT, Gtk::RESPONSE_OK);
  question_->set_default_response(Gtk::RESPONSE_CANCEL);
  // The dialog doesn't block: quit has long returned when the answer comes, so stop_engine is
  // captured by value. Any answer but OK, closing the dialog included, leaves everything as it is.
  question_->signal_response().connect([this, stop_engine](int answer) {
    question_->hide();
    if (answer == Gtk::RESPONSE_OK) leave(stop_engine);
  });
  question_->show();
}

void PeloGtkApp::leave(bool stop_engine) {
  if (stop_engine) program.controller->quit();
  main_window_->hide();
}

// Lists the patches that differ from their files, subpatches too, one path on a line. With
// `engine_stays`, those the engine has are left out. An empty text means that nothing would be
// lost.
std::string PeloGtkApp::unsaved_patches(bool engine_stays) const {
  constexpr int kMost = 10;  // on the screen, with the buttons below them
  std::string paths;
  int count = 0;
  for (const auto& [path, patch] : patches_) {
    const PatchModel& model = *patch->model();
    if ((engine_stays && model.in_engine) || !differs_from_file(model)) continue;
    // Counting goes on beyond the limit: with 12 such patches the text has ten paths and then "and
    // 2 more".
    if (++count <= kMost) paths += path + "\n";
  }
  if (count > kMost) paths += "and " + std::to_string(count - kMost) + " more\n";
  return paths;
}

void PeloGtkApp::save_session(const std::string& filename) {
  std::vector<std::string> patch_files;
  for (const auto& [path, patch] : patches_) {
    // A session names the files of top-level patches; subpatches get no entry of their own.
    if (parent_path(path).empty()) patch_files.push_back(patch->model()->filename);
  }
  program.controller->save_session(filename, patch_files);
}

void PeloGtkApp::error_message(const std::string& text) {
  messages_window_->post_error(text);
  messages_window_->show();
  messages_window_->raise();
}

// Shows a state without commanding it. If the handler weren't blocked, setting the box would send
// enable or disable to the engine again.
void PeloGtkApp::engine_enabled(bool on) {
  process_toggled_.block();
  process_.set_active(on);
  process_toggled_.unblock();
}

// Type, library and label together identify a plugin. One that is known already is dropped, or the
// open patch windows would be given it twice.
void PeloGtkApp::new_plugin(std::shared_ptr<const PluginModel> plugin) {
  // An engine that was silent for a while is asked for all of them once more.
  const auto is_same = [&](const auto& known) {
    return known->type == plugin->type && known->library_name == plugin->library_name &&
           known->plugin_label == plugin->plugin_label;
  };
  if (std::ranges::any_of(plugins_, is_same)) return;
  plugins_.push_back(plugin);
  for (const auto& [path, patch] : patches_) patch->window()->add_plugin(plugin);
}

// Patches and their rows.

void PeloGtkApp::make_tree() {
  tree_.set_model(rows_);
  tree_.show_menu = [this](GdkEventButton* event) { show_patch_menu(event); };

  auto* name = Gtk::manage(new Gtk::CellRendererText);
  auto* patch = Gtk::manage(new Gtk::TreeViewColumn("Patch", *name));
  patch->add_attribute(name->property_text(), columns_.name);
  // A cell that may be ellipsized asks for hardly any width, which is why the column gets a
  // minimum below.
  name->property_ellipsize() = Pango::ELLIPSIZE_END;
  patch->set_min_width(150);
  patch->set_resizable();
  patch->set_expand();
  tree_.append_column(*patch);

  // A click doesn't change the tick by itself: the renderer shows what the store holds, so
  // `toggled` has to bring about a change there. For "Run" that happens in set_enabled, for
  // "Visible" in the handlers that add_patch connects.
  const auto append_toggle = [this](const char* title, const Gtk::TreeModelColumn<bool>& state,
                                    const sigc::slot<void, const Gtk::TreeRow&>& toggled) {
    auto* toggle = Gtk::manage(new Gtk::CellRendererToggle);
    auto* column = Gtk::manage(new Gtk::TreeViewColumn(title, *toggle));
    column->add_attribute(toggle->property_active(), state);
    toggle->signal_toggled().connect(
        [this, toggled](const Glib::ustring& path) { toggled(*rows_->get_iter(path)); });
    tree_.append_column(*column);
  };
  append_toggle("Run", columns_.enabled, [this](const Gtk::TreeRow& row) {
    // Goes by the model and not by the tick. The row and the controller are updated right after
    // the command, without waiting for an event from the engine.
    const PatchModel& patch = *row.get_value(columns_.controller)->model();
    if (patch.enabled) {
      program.controller->disable_patch(patch.path());
      patch_disabled(patch.path());
    } else {
      program.controller->enable_patch(patch.path());
      patch_enabled(patch.path());
    }
  });
  append_toggle("Visible", columns_.visible, [this](const Gtk::TreeRow& row) {
    PatchController* patch = row[columns_.controller];
    if (patch->window()->visible()) {
      patch->window()->hide();
    } else {
      show(*patch->window());
    }
  });
  tree_.signal_row_activated().connect([this](const Gtk::TreePath& path, Gtk::TreeViewColumn*) {
    show(*rows_->get_iter(path)->get_value(columns_.controller)->window());
  });
  tree_.get_selection()->signal_changed().connect([this] { show_selected_controls(); });
  tree_.columns_autosize();
}

// Searches the whole tree by the controller's address, which stays the same when a patch is
// renamed. Without a match the iterator is empty and tests false, so callers must check it before
// use.
Gtk::TreeIter PeloGtkApp::find_patch_row(const PatchController& patch) const {
  Gtk::TreeIter found;
  rows_->foreach_iter([&](const Gtk::TreeIter& row) {
    if (row->get_value(columns_.controller) != &patch) return false;
    found = row;
    return true;
  });
  return found;
}

// An empty selection leaves the present panel in place. Otherwise the patch shown before takes its
// panel back first, since a viewport holds a single child. This needs shown_ to point to a living
// controller, and delete_patch sees to that.
void PeloGtkApp::show_selected_controls() {
  const Gtk::TreeIter row = tree_.get_selection()->get_selected();
  if (!row) return;
  if (shown_) shown_->claim_control_panel();
  shown_ = row->get_value(columns_.controller);
  controls_.add(*shown_->control_panel());
}

// A patch without a module gets no menu.
void PeloGtkApp::show_patch_menu(GdkEventButton* event) {
  const Gtk::TreeIter row = tree_.get_selection()->get_selected();
  PeloModule* module = row ? row->get_value(columns_.controller)->module() : nullptr;
  if (module) module->show_menu(event);
}

// The parent must be there already: /a/b needs /a in patches_, while /a itself goes below root_.
// Without a parent the model is dropped with a message. A patch that has the same path is deleted
// first and replaced.
void PeloGtkApp::add_patch(std::shared_ptr<PatchModel> model, bool show_window) {
  const std::string path = model->path(), parent = parent_path(path);
  PatchController* enclosing = parent.empty() ? root_.get() : patch_controller(parent);
  if (!enclosing) {
    std::cerr << "[NewPatchEvent] Did not find parent of " << path
              << ".  Patch will not appear.  This is not good.." << std::endl;
    return;
  }
  if (patches_.contains(path)) delete_patch(path);
  PatchController& patch =
      *patches_.emplace(path, enclosing->add_subpatch(std::move(model))).first->second;

  // A subpatch whose parent has no row gets none either, but it can still be found in patches_.
  const Gtk::TreeIter parent_row = find_patch_row(*enclosing);
  if (parent.empty() || parent_row) {
    const Gtk::TreeRow row =
        *(parent_row ? rows_->append(parent_row->children()) : rows_->append());
    row[columns_.name] = last_path_component(path);
    row[columns_.enabled] = true;
    row[columns_.controller] = &patch;
  }
  // Looks the row up anew each time instead of keeping an iterator, because the row may be gone by
  // then: delete_patch erases it before the controller goes.
  const auto visibility_changed = [this, &patch] {
    if (const Gtk::TreeIter row = find_patch_row(patch)) {
      (*row)[columns_.visible] = patch.window()->visible();
    }
  };
  patch.window()->signal_show().connect(visibility_changed);
  patch.window()->signal_hide().connect(visibility_changed);
  // Shown only after the handlers are connected, so that the tick in the row follows.
  if (show_window) patch.window()->show();
}

void PeloGtkApp::patch_enabled(const std::string& path) {
  set_enabled(path, true, "patch_enabled");
}

void PeloGtkApp::patch_disabled(const std::string& path) {
  set_enabled(path, false, "patch_disabled");
}

// `operation` serves only the message about an unknown path. A missing row is no error, as not
// every patch has one.
void PeloGtkApp::set_enabled(const std::string& path, bool enabled, const char* operation) {
  PatchController* patch = patch_controller(path);
  if (!patch) {
    std::cerr << "[PeloGtkApp::" << operation << "] Can not find patch " << path << "."
              << std::endl;
    return;
  }
  patch->set_enabled(enabled);
  if (const Gtk::TreeIter row = find_patch_row(*patch)) (*row)[columns_.enabled] = enabled;
}

void PeloGtkApp::destroy_patch_window(const std::string& path) {
  if (patches_.contains(path)) {
    delete_patch(path);
  } else {
    std::cerr << "[PeloGtkApp::destroy_patch_window] Unable to find patch window " << path
              << std::endl;
  }
}

// The path must be in patches_, because the result of the search is used unchecked; the callers
// look first.
void PeloGtkApp::delete_patch(const std::string& path) {
  const auto patch = patches_.find(path);
  PatchController& controller = *patch->second;
  // Erasing a row can change the selection and so call show_selected_controls, which may set
  // shown_ to another patch. That is why shown_ is compared after this.
  if (const Gtk::TreeIter row = find_patch_row(controller)) rows_->erase(row);
  if (shown_ == &controller) {
    controller.claim_control_panel();
    shown_ = nullptr;
  }
  // The engine reports the removal of a node only for those in other patches.
  if (parent_path(path).empty()) root_->remove_node(last_path_component(path));
  // Comes last, for this ends the controller that the steps above still use.
  patches_.erase(patch);
}

// Moves a patch and all below it. With /a renamed to /b, /a/c becomes /b/c, while /ab stays
// because of the slash in the comparison. The controllers themselves stay where they are, so
// pointers to them in the rows and in shown_ remain good.
void PeloGtkApp::patch_renamed(const std::string& old_path, const std::string& new_path) {
  std::vector<Patches::node_type> moved;
  for (auto patch = patches_.begin(); patch != patches_.end();) {
    // extract makes the iterator invalid, so the next one is taken beforehand.
    const auto next = std::next(patch);
    if (patch->first == old_path || patch->first.starts_with(old_path + "/")) {
      moved.push_back(patches_.extract(patch));
    }
    patch = next;
  }
  // Counts on the map's order, in which a path comes before the longer ones that begin with it.
  // Only this one row needs a new text, since rows show just the last part of a path.
  if (moved.empty() || moved.front().key() != old_path) {
    std::cerr << "[PeloGtkApp::patch_renamed] Can not find patch " << old_path << std::endl;
  } else if (const Gtk::TreeIter row = find_patch_row(*moved.front().mapped())) {
    (*row)[columns_.name] = last_path_component(new_path);
  } else {
    std::cerr << "[PeloGtkApp::patch_renamed] Can not find patch " << old_path << " in treeview."
              << std::endl;
  }
  for (auto& patch : moved | std::views::reverse) {  // subpatches first
    // For /a to /b, the key /a/c leaves "/c" after its first two characters, which gives /b/c.
    const std::string path = new_path + patch.key().substr(old_path.size());
    // A patch that has the new path already must go, or the insertion would fail.
    if (patches_.contains(path)) delete_patch(path);
    patch.key() = path;
    patches_.insert(std::move(patch)).position->second->set_path(path);
  }
}

// Frees the path of a lost patch by renaming it: /a becomes /a-lost, or /a-lost-lost if that is
// taken too.
void PeloGtkApp::set_aside(const PatchModel& lost) {
  const std::string old_path = lost.path();
  std::string path = old_path;
  while (patches_.contains(path)) path += "-lost";
  patch_renamed(old_path, path);
  // True when neither the patch nor anything below it differs from its file. The slash added to
  // both sides lets /a match itself and /a/c, but not /ab. With unsaved changes anywhere among
  // them, forget_patch isn't called.
  const bool is_saved = std::ranges::none_of(patches_, [&](const auto& patch) {
    return (patch.first + "/").starts_with(path + "/") && differs_from_file(*patch.second->model());
  });
  if (is_saved) program.controller->forget_patch(lost);
}

// What is there.

PatchController* PeloGtkApp::patch_controller(const std::string& path) const {
  // The pointer, null for an unknown path, still belongs to patches_ and is good until that patch
  // is deleted.
  const auto patch = patches_.find(path);
  return patch == patches_.end() ? nullptr : patch->second.get();
}

// Looks for a module within the parent patch first, then for a patch with this path and its own
// module. A top-level path such as /a has no parent in patches_, so it gets to the second search.
PeloModule* PeloGtkApp::module(const std::string& path) const {
  const PatchController* parent = patch_controller(parent_path(path));
  PeloModule* module = parent ? parent->find_module(last_path_component(path)) : nullptr;
  if (module) return module;
  const PatchController* patch = patch_controller(path);
  return patch ? patch->module() : nullptr;
}

PeloPort* PeloGtkApp::port(const std::string& path) const {
  // For /a/b/out this finds the module /a/b and asks it for "out". The `this->` is needed because
  // the variable has the method's name.
  const PeloModule* module = this->module(parent_path(path));
  return module ? module->port(last_path_component(path)) : nullptr;
}

}  // namespace PeloGtk
