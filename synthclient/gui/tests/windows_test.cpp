// The main window and the dialogs, as a user works with them.
#include <gmock/gmock.h>
#include <gtkmm/button.h>
#include <gtkmm/entry.h>
#include <gtkmm/filechooserdialog.h>
#include <gtkmm/label.h>
#include <gtkmm/messagedialog.h>
#include <gtkmm/radiobutton.h>
#include <gtkmm/scale.h>
#include <gtkmm/statusbar.h>
#include <gtkmm/textview.h>
#include <gtkmm/treeview.h>

#include "support/scratch_folder.h"
#include "synthclient/gui/control_panel.hh"
#include "synthclient/gui/load_patch_window.hh"
#include "synthclient/gui/messages_window.hh"
#include "synthclient/gui/patch_window.hh"
#include "synthclient/gui/pelo_module.hh"
#include "synthclient/gui/pelo_patch_bay_area.hh"
#include "synthclient/gui/save_dialog.hh"
#include "synthclient/gui/tests/client.h"
#include "synthclient/gui/tests/widgets.h"

using namespace PeloGtk;
using pointer::Do;
using pointer::kClick;
using testing::ElementsAre;
using testing::IsEmpty;
using widgets::Click;
using widgets::Named;
using widgets::To;
using widgets::Type;

namespace {

class WindowsTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { client = new Client; }
  static void TearDownTestSuite() { delete client; }

  void SetUp() override {
    AddPatch("/synth", 4);
    // Forgets the request that made /synth, so that a test finds only what it caused itself.
    client->engine.forget_requests();
  }
  void TearDown() override {
    // These are the top patches that tests leave behind; for a path that isn't there the wait ends
    // at once. A test that makes another one, such as /synth-lost, has to remove it itself, or the
    // next test would still find it.
    for (const char* path : {"/synth", "/strings", "/organ", "/bass", "/synthetic"}) {
      client->engine.destroy_patch(path);
      EXPECT_TRUE(client->Await([&] { return !program.app->patch_controller(path); })) << path;
    }
  }

  static void AddPatch(const std::string& path, int polyphony) {
    auto patch = std::make_shared<PatchModel>(path, polyphony);
    // A patch inside another one needs its parent's model before it is sent, so the parent must
    // have arrived already. For a top patch no controller is found and the parent stays unset.
    if (PatchController* parent = program.app->patch_controller(parent_path(path))) {
      patch->parent = parent->model();
    }
    program.controller->create_patch(patch);
    ASSERT_TRUE(client->Await([&] { return IsRunning(path); }));
  }
  // The path must be known to the client: a missing controller would be dereferenced. After a
  // creation or a renaming, wait first.
  static PatchController& Patch(const std::string& path) {
    return *program.app->patch_controller(path);
  }
  /// That is the last thing that the engine says of a patch that was created or loaded.
  static bool IsRunning(const std::string& path) {
    const PatchController* patch = program.app->patch_controller(path);
    return patch && patch->model()->enabled;
  }
  /// Presses keys in a window.
  static void Keys(Gtk::Window& window, const std::string& keys) {
    // Without a window manager the keys go to the window under the pointer. So the window is
    // raised above the others, and the pointer goes to a spot near its right edge.
    window.raise();
    Do(To(window, 0.99) + "key --delay 0 " + keys);
  }

  static inline Client* client;
};

TEST_F(WindowsTest, NamesAreCheckedWhileTheyAreTyped) {
  AddPatch("/synth/osc", 1);
  // The window of a new patch would otherwise stand in the way of those that the pointer has to
  // reach.
  Patch("/synth/osc").window()->hide();
  PatchWindow& window = *Patch("/synth").window();
  const struct {
    std::string dialog;
    std::function<void()> open;
    std::string taken, taken_message, request, new_path;
  } dialogs[] = {
      {"new_patch", [] { Keys(program.app->main_window(), "ctrl+n"); }, "synth",
       "A patch already exists with that name.", "/pelo/synth/create_patch /strings 1", "/strings"},
      {"new_subpatch", [&] { Keys(window, "alt+a c"); }, "osc",
       "An object already exists with that name.", "/pelo/synth/create_patch /synth/strings 1",
       "/synth/strings"},
      {"rename",
       [] {
         program.app->main_window().raise();  // its tree has the patches' menus
         pointer::OpenMenu("mousemove 60 65");
         Do("key --delay 0 Down Down Return");
       },
       "strings", "An object already exists with that name.", "/pelo/synth/rename /synth organ",
       "/organ"},
  };
  // The order of the rows matters. The first one creates /strings, which is the taken name in the
  // third one, and the third one renames /synth, whose window the second one needs.
  for (const auto& [dialog, open, taken, taken_message, request, new_path] : dialogs) {
    open();
    auto& entry = Named<Gtk::Entry>(dialog + "_name_entry");
    const auto& message = Named<Gtk::Label>(dialog + "_message_label");
    const auto& ok = Named<Gtk::Button>(dialog + "_ok_button");
    EXPECT_FALSE(ok.is_sensitive());
    const struct {
      std::string name, message;
      bool can_be_used;
    } cases[] = {{"a/b", "Name may not contain '/'", false},
                 {taken, taken_message, false},
                 {"", "", false},
                 {last_path_component(new_path), "", true}};
    // The empty name follows a refused one, so the message has to vanish while the button stays
    // insensitive. The good name comes last, because Return then confirms what is in the entry.
    for (const auto& [name, text, can_be_used] : cases) {
      Type(entry, name);
      EXPECT_EQ(message.get_text(), text) << dialog << " " << name;
      EXPECT_EQ(ok.is_sensitive(), can_be_used) << dialog << " " << name;
    }
    Do("key Return");
    EXPECT_TRUE(client->engine.wait_for(request)) << request;
    // For the third row this waits until the renamed patch is found under its new path, with its
    // running state kept.
    ASSERT_TRUE(client->Await([&] { return IsRunning(new_path); }));
    Patch(new_path).window()->hide();
  }
}

TEST_F(WindowsTest, ANameThatWasUsedIsNotOfferedAgain) {
  const auto open = [] { Keys(*Patch("/synth").window(), "alt+a c"); };
  open();
  Type(Named<Gtk::Entry>("new_subpatch_name_entry"), "sub");
  Click("new_subpatch_ok_button");
  ASSERT_TRUE(client->Await([] { return IsRunning("/synth/sub"); }));
  Patch("/synth/sub").window()->hide();
  open();
  auto& ok = Named<Gtk::Button>("new_subpatch_ok_button");
  // The name is taken by now, so the button must be insensitive from the start, before anything is
  // typed.
  EXPECT_FALSE(ok.is_sensitive());

  client->engine.destroy_patch("/synth/sub");
  ASSERT_TRUE(client->Await([] { return !program.app->patch_controller("/synth/sub"); }));
  dynamic_cast<Gtk::Window&>(*ok.get_toplevel()).present();
  // An empty entry would keep the button insensitive as well. That it becomes sensitive once
  // /synth/sub is gone, with nothing typed, shows that the dialog checks its name again when it is
  // presented.
  EXPECT_TRUE(client->Await([&] { return ok.is_sensitive(); }));
  Click("new_subpatch_cancel_button");
}

TEST_F(WindowsTest, PluginsAreFoundAndAddedInARow) {
  PatchWindow& window = *Patch("/synth").window();
  Keys(window, "ctrl+p");
  auto& list = Named<Gtk::TreeView>("load_plugin_plugins_treeview");
  const auto rows = [&] { return list.get_model()->children().size(); };
  EXPECT_EQ(rows(), program.app->plugins().size());
  // Capitals find the names in small letters too.
  Type(Named<Gtk::Entry>("load_plugin_search_entry"), "OSCILLATOR");
  EXPECT_EQ(rows(), 4u);
  for (int i = 0; i < 2; i++) {  // an engine may tell of all once more
    client->engine.notify("/pelo/plugin", {"a.so", "fm", "FM oscillator", "LADSPA"});
  }
  // "Gate" doesn't match the search and adds no row, but it is sent last: once it is known, the
  // two messages before it have been handled. Those tell of one plugin twice and add one row, so 4
  // become 5.
  client->engine.notify("/pelo/plugin", {"a.so", "gate", "Gate", "LADSPA"});
  EXPECT_TRUE(client->Await([&] { return program.app->plugins().back()->plugin_label == "gate"; }));
  EXPECT_EQ(rows(), 5u);

  const auto position = [](const std::string& path) {
    EXPECT_TRUE(client->Await([&] { return program.app->module(path); })) << path;
    PeloModule& module = *program.app->module(path);
    // A module can be known before its place is, which comes as metadata. Asking for the position
    // earlier could give one that is about to change.
    client->Await([&] { return module.node()->metadata.contains("module-y"); });
    return module.position();
  };
  Do("key --delay 0 Tab Down");  // the first row
  const auto& name = Named<Gtk::Entry>("load_plugin_name_entry");
  EXPECT_EQ(name.get_text(), "sine_0");
  Click("load_plugin_add_button");
  // The next name is there right after the click, without waiting for the engine, so that a quick
  // second addition doesn't use sine_0 again.
  EXPECT_EQ(name.get_text(), "sine_1");
  Do("key Return");
  EXPECT_TRUE(client->Await([] { return program.app->module("/synth/sine_1"); }));
  // One name has a slash, the other was given to a module just before. Both bring up a message and
  // leave the dialog open for another try.
  for (const char* refused : {"left/right", "sine_1"}) {
    Type(Named<Gtk::Entry>("load_plugin_name_entry"), refused);
    Click("load_plugin_ok_button");
    EXPECT_TRUE(widgets::IsShown<Gtk::MessageDialog>()) << refused;
    Do("key Escape");
  }
  Type(Named<Gtk::Entry>("load_plugin_name_entry"), "mine");
  Click("load_plugin_ok_button");
  const PatchBay::Point first = position("/synth/sine_0");
  // Modules added while the dialog stays open are set off by 20 each way: sine_0 at the first
  // place, sine_1 at +20 and mine at +40. The two refused names in between don't count, or mine
  // would be at +80.
  EXPECT_EQ(position("/synth/sine_1"), (first + PatchBay::Point{20, 20}));
  EXPECT_EQ(position("/synth/mine"), (first + PatchBay::Point{40, 40}));
  Keys(window, "ctrl+p");
  Click("load_plugin_ok_button");
  // Opening the dialog anew begins the row at the first place again. The names go on, though: mine
  // took the turn of sine_2, and sine_3 is next.
  EXPECT_EQ(position("/synth/sine_3"), first);
}

TEST_F(WindowsTest, PatchFilesAreLoadedWithTheUsersChoices) {
  const house::ScratchFolder folder;
  const std::string file =
      folder.write("bass.pelo", "<patch><name>bass</name><polyphony>2</polyphony></patch>");
  folder.write("a.pelo", "");  // which GTK would suggest
  const auto choose = [&](const std::string& dialog) {
    auto& chooser = Named<Gtk::FileChooserDialog>(dialog);
    chooser.set_filename(file);
    // GTK reads the folder in the background and tells the chosen file only afterwards, so a click
    // on OK has to wait for it.
    EXPECT_TRUE(client->Await([&] { return chooser.get_filename() == file; }));
  };
  Keys(program.app->main_window(), "ctrl+o");
  choose("load_patch_win");
  Click("load_patch_ok_button");
  EXPECT_TRUE(client->Await([] { return IsRunning("/bass"); }));
  // With the choices left alone, name and polyphony are the file's own: bass and 2.
  EXPECT_TRUE(client->engine.wait_for("/pelo/synth/create_patch /bass 2"));

  Keys(program.app->main_window(), "ctrl+o");
  Click("load_patch_name_from_user_radio");
  Click("load_patch_cancel_button");
  Keys(program.app->main_window(), "ctrl+o");
  // A choice that was cancelled must not be there at the next opening.
  EXPECT_TRUE(Named<Gtk::RadioButton>("load_patch_name_from_file_radio").get_active());
  Click("load_patch_cancel_button");

  Patch("/bass").window()->show();
  // Opens the dialog for /bass first. The loading from /synth below must still go into /synth, so
  // the dialog has to follow the window it was last opened from.
  Keys(*Patch("/bass").window(), "alt+a l");
  Click("load_subpatch_cancel_button");

  Keys(*Patch("/synth").window(), "alt+a l");
  Do("key ctrl+l");  // From now on, there is an entry for the file.
  choose("load_subpatch_win");
  Click("load_subpatch_name_from_user_radio");
  Type(Named<Gtk::Entry>("load_subpatch_name_entry"), "lead");
  Click("load_subpatch_poly_from_parent_radio");
  Click("load_subpatch_ok_button");
  EXPECT_TRUE(client->Await([] { return IsRunning("/synth/lead"); }));
  // The file says bass and 2. The name lead is the user's, and the 4 is the polyphony of /synth,
  // so both choices have reached the engine.
  EXPECT_TRUE(client->engine.wait_for("/pelo/synth/create_patch /synth/lead 4"));

  // The same file can be loaded again at once, under another name or into another patch.
  Keys(*Patch("/synth").window(), "alt+a l");
  auto& again = Named<Gtk::FileChooserDialog>("load_subpatch_win");
  EXPECT_TRUE(client->Await([&] { return again.get_filename() == file; }));
  Click("load_subpatch_cancel_button");
  Keys(*Patch("/bass").window(), "alt+a l");
  auto& next = Named<Gtk::FileChooserDialog>("load_subpatch_win");
  EXPECT_TRUE(client->Await([&] { return next.get_filename() == file; }));
  Do("type --delay 0 " + folder.path("other"));  // replaces the name that stands there
  EXPECT_TRUE(client->Await([&] { return next.get_filename() == folder.path("other"); }));
  Do("key Escape");
}

TEST_F(WindowsTest, ATypedPatchFileIsOpenedWithTheUsersName) {
  const house::ScratchFolder folder;
  const std::string file = folder.write("bass.pelo", "<patch><name>bass</name></patch>");
  Keys(program.app->main_window(), "ctrl+o");
  Do("key slash");  // GTK makes an entry for what follows
  // The slash is in the entry already, so the rest of the path follows without it: "/tmp/x" is
  // typed as "tmp/x".
  Do("type --delay 0 '" + file.substr(1) + "'");
  ASSERT_TRUE(client->Await([&] { return widgets::IsEntered(file); }));
  Click("load_patch_name_from_user_radio");
  // A slash would make this a path and not a name. The message appears, the dialog stays with its
  // file chosen, and a second name is enough to go on.
  Type(Named<Gtk::Entry>("load_patch_name_entry"), "my/organ");
  Click("load_patch_ok_button");
  ASSERT_TRUE(client->Await(widgets::IsShown<MessagesWindow>));
  Click("messages_close_button");
  Type(Named<Gtk::Entry>("load_patch_name_entry"), "organ");
  Do("key Return");
  EXPECT_TRUE(client->Await([] { return IsRunning("/organ"); }));
}

TEST_F(WindowsTest, TheTreeShowsAndChangesWhatTheEngineRuns) {
  AddPatch("/synth/sub", 1);
  AddPatch("/synth/sub/deep", 1);
  AddPatch("/synthetic", 1);
  program.app->main_window().raise();
  auto& tree = Named<Gtk::TreeView>("main_patches_treeview");
  // The cell's area is told relative to the tree's inner window, which begins below the headers.
  // So the origin of that window is added, not the widget's.
  const auto to_cell = [&](int column) {  // of the first row
    Gdk::Rectangle area;
    tree.get_cell_area(Gtk::TreePath("0"), *tree.get_column(column), area);
    int left, top;
    tree.get_bin_window()->get_origin(left, top);
    return " mousemove " + std::to_string(left + area.get_x() + area.get_width() / 2) + " " +
           std::to_string(top + area.get_y() + area.get_height() / 2) + " ";
  };
  const auto row = [&] {
    char* name;
    // GTK writes a gboolean, which is as large as an int, through these pointers; a bool would be
    // too small for it. The name is a copy that belongs to the caller, and the conversion below
    // frees it.
    gboolean runs, visible;
    Gtk::TreeIter first = tree.get_model()->get_iter("0");
    gtk_tree_model_get(tree.get_model()->gobj(), first.gobj(), 0, &name, 1, &runs, 2, &visible, -1);
    return Glib::convert_return_gchar_ptr_to_stdstring(name) + (runs ? " runs" : "") +
           (visible ? " visible" : "");
  };
  EXPECT_EQ(row(), "synth runs visible");

  Do(to_cell(1) + kClick);
  EXPECT_TRUE(client->engine.wait_for("/pelo/synth/disable_patch /synth"));
  // The row changes with the click and is the only part that does: a patch that doesn't run can
  // still be visible.
  EXPECT_EQ(row(), "synth visible");
  Do(to_cell(2) + kClick);
  EXPECT_FALSE(Patch("/synth").window()->visible());
  EXPECT_EQ(row(), "synth");
  Do("key Return");
  EXPECT_TRUE(Patch("/synth").window()->visible());

  // The user may also minimise it. Here is no window manager that could do so.
  const Glib::RefPtr<Gdk::Window> window = Patch("/synth").window()->get_window();
  const auto is_minimised = [&] { return bool(window->get_state() & Gdk::WINDOW_STATE_ICONIFIED); };
  // GDK takes a window that something else unmaps for a minimised one, so this has the same
  // effect. Return on the row must then bring it back, although the patch counted as visible all
  // along.
  Do("search --name '^Pelo - /synth$' windowunmap");
  EXPECT_TRUE(client->Await(is_minimised));
  Do(to_cell(0) + kClick + "key Return");
  EXPECT_TRUE(client->Await([&] { return !is_minimised(); }));
  program.controller->enable_patch("/synth");
  program.controller->rename("/synth", "organ");
  EXPECT_TRUE(client->Await([&] { return row() == "organ runs visible"; }));
  // Renaming reaches down through the levels, so /synth/sub/deep is now /organ/sub/deep.
  // /synthetic has the same first letters but isn't inside /synth and keeps its path.
  EXPECT_EQ(Patch("/organ/sub/deep").model()->path(), "/organ/sub/deep");
  EXPECT_EQ(Patch("/synthetic").model()->path(), "/synthetic");

  program.app->main_window().raise();
  client->engine.notify("/pelo/engine_enabled");
  auto& engine_runs = Named<Gtk::CheckButton>("main_process_checkbutton");
  EXPECT_TRUE(client->Await([&] { return engine_runs.get_active(); }));
  Do(To(engine_runs) + kClick);
  EXPECT_TRUE(client->engine.wait_for("/pelo/engine/disable"));
  // The button was switched on by the engine's message, not by the user. If that were sent back as
  // a request, client and engine could answer each other's changes, so no enable may be found
  // here.
  for (const auto& request : client->engine.requests()) {
    EXPECT_NE(request.text, "/pelo/engine/enable");
  }
}

TEST_F(WindowsTest, ADescriptionIsKeptWhenItIsApplied) {
  PatchModel& patch = *Patch("/synth").model();
  Keys(*Patch("/synth").window(), "alt+p d");
  auto& author = Named<Gtk::Entry>("description_author_entry");
  auto& text = Named<Gtk::TextView>("description_description_textview");
  Click("description_apply_button");
  EXPECT_EQ(patch.author, std::nullopt);  // the file may know him
  Type(text, "Two lines");
  // Return is pressed as a key of its own to get a line break into the text, which so becomes "Two
  // lines\nx".
  Do("key --delay 0 Return x");
  Click("description_apply_button");
  Type(author, "Somebody else");
  // The author was typed after the last Apply, so Escape drops him: the model still has none, and
  // the entry is empty again. The description was applied and stays.
  Do("key Escape");
  EXPECT_EQ(patch.author, std::nullopt);
  EXPECT_EQ(patch.description, "Two lines\nx");
  EXPECT_EQ(author.get_text(), "");
}

TEST_F(WindowsTest, ADescriptionIsReadFromTheFileThatIsSaved) {
  const house::ScratchFolder folder;
  PatchModel& patch = *Patch("/synth").model();
  patch.filename = folder.write("synth.pelo", "<patch><author>Ann</author></patch>");
  Keys(*Patch("/synth").window(), "alt+p d");
  auto& author = Named<Gtk::Entry>("description_author_entry");
  EXPECT_EQ(author.get_text(), "Ann");
  // An emptied author is not the same as an unknown one. The unknown one is looked up in the file,
  // while the emptied one must replace what the file says, or Ann would come back with the next
  // saving.
  Type(author, "");
  Click("description_apply_button");
  Do("key Escape");
  Keys(*Patch("/synth").window(), "ctrl+s");
  EXPECT_TRUE(
      client->Await([&] { return folder.read("synth.pelo").find("Ann") == std::string::npos; }));
}

TEST_F(WindowsTest, TheSearchPathIsForThisRunOrSaved) {
  const auto open = [] { Keys(program.app->main_window(), "alt+f c"); };
  const auto saved = [] {
    std::ostringstream settings;
    // A file that doesn't exist gives no text here, so "" below also means that nothing has been
    // saved yet.
    settings << std::ifstream(getenv("HOME") + std::string("/.pelogtkrc")).rdbuf();
    return settings.str();
  };
  open();
  auto& path = Named<Gtk::Entry>("config_path_entry");
  EXPECT_EQ(path.get_text(), program.settings->patch_path);
  Type(path, "/a:/b");
  Click("config_ok_button");
  EXPECT_EQ(program.settings->patch_path, "/a:/b");
  // OK changes the path for this run and writes nothing.
  EXPECT_EQ(saved(), "");
  open();
  Type(path, "/c c:/d");
  Click("config_save_button");
  Type(path, "/e");
  Click("config_cancel_button");
  // Save does both, and the path typed after it is dropped by Cancel. The blank in "/c c" has to
  // survive in the file.
  EXPECT_EQ(program.settings->patch_path, "/c c:/d");
  EXPECT_THAT(saved(), testing::HasSubstr("/c c:/d"));
}

TEST_F(WindowsTest, TheWayToAFolderIsOnlyScrolledWhenItIsThere) {
  const house::ScratchFolder folder;
  std::string path = folder.path();
  // Twenty folders of ten characters each make a path that doesn't fit into the bar, so GTK will
  // need its arrows for scrolling.
  for (int i = 0; i < 20; i++) path += "/somewhere";
  std::filesystem::create_directories(path);
  const auto open = [&](Gtk::FileChooserDialog& dialog) {
    dialog.set_current_folder(path);
    dialog.show();
    const auto parts = widgets::In<Gtk::Container>(dialog);
    const auto bar = std::ranges::find_if(parts, [](const Gtk::Container* part) {
      return G_OBJECT_TYPE_NAME(part->gobj()) == std::string("GtkPathBar");
    });
    ASSERT_NE(bar, parts.end());
    const Gtk::Button& arrow = *widgets::In<Gtk::Button>(**bar).front();
    // The folder is still being read, so the bar has no arrows yet. The wheel must be turned in
    // just this moment, before the program gets to wait for anything.
    EXPECT_FALSE(arrow.get_mapped());
    GdkEvent wheel = {.type = GDK_SCROLL};
    wheel.any.window = dialog.get_window()->gobj();
    gtk_propagate_event(GTK_WIDGET((*bar)->gobj()), &wheel);  // GTK alone would crash
    // The arrows do come in the end, which proves that the path was long enough for the test to
    // mean something.
    EXPECT_TRUE(client->Await([&] { return arrow.get_mapped(); }));
  };
  SaveDialog save(program.app->main_window(), "", "", [](const std::string&) {});
  open(save);
  open(*program.glade->make<LoadPatchWindow>("load_patch_win"));
}

TEST_F(WindowsTest, SavingAsksBeforeAFileIsOverwritten) {
  const house::ScratchFolder& folder = Client::home();
  const std::string old = "somebody's session";
  folder.write("live.pelosession", old);
  Patch("/synth").model()->filename = folder.path("synth.pelo");
  const auto dialog = widgets::IsShown<Gtk::FileChooserDialog>;
  const auto question = widgets::IsShown<Gtk::MessageDialog>;

  Keys(program.app->main_window(), "ctrl+s");
  Do("key ctrl+a type --delay 0 live");
  // The ending is not typed: "live" has to be recognised as live.pelosession, which exists, or the
  // question would be left out.
  ASSERT_TRUE(client->Await([&] { return widgets::IsEntered(folder.path("live")); }));
  for (const char* answer : {"alt+n", "alt+y"}) {
    // In the second round this checks the answer of the first: after "no" the old text must still
    // be there, and the dialog is still open for another Return.
    EXPECT_EQ(folder.read("live.pelosession"), old);
    Do("key Return");
    ASSERT_TRUE(client->Await(question));
    Do(std::string("key ") + answer);
    EXPECT_FALSE(question());
  }
  EXPECT_FALSE(dialog());
  // Saving goes on in the background, so the file is read only after it has finished.
  EXPECT_TRUE(program.controller->finish_saves(execute));
  EXPECT_THAT(folder.read("live.pelosession"), testing::HasSubstr("synth.pelo"));

  Keys(program.app->main_window(), "ctrl+s");
  // Here the ending is typed and must not be added again. The file is new, so the dialog closes
  // without a question.
  Do("key ctrl+a type --delay 0 new.pelosession");
  ASSERT_TRUE(client->Await([&] { return widgets::IsEntered(folder.path("new.pelosession")); }));
  Do("key Return");
  EXPECT_TRUE(client->Await([&] { return !dialog(); }));
  EXPECT_TRUE(program.controller->finish_saves(execute));
  EXPECT_EQ(folder.read("new.pelosession"), folder.read("live.pelosession"));
  // The home folder outlives the test, so the files are removed, or later tests would find them
  // there.
  for (const char* name : {"live.pelosession", "new.pelosession"}) {
    std::filesystem::remove(folder.path(name));
  }
}

TEST_F(WindowsTest, SaveAsBeginsWithThePatchsOwnFile) {
  const house::ScratchFolder folder;
  const std::string file = folder.write("my synth.pelo", "old");
  Patch("/synth").model()->filename = file;
  Keys(*Patch("/synth").window(), "ctrl+shift+s");
  ASSERT_TRUE(client->Await([&] { return widgets::IsEntered(file); }));
  Do("key Return");
  ASSERT_TRUE(client->Await(widgets::IsShown<Gtk::MessageDialog>));
  std::string question;
  for (Gtk::Window* window : Gtk::Window::list_toplevels()) {
    if (auto* dialog = dynamic_cast<Gtk::MessageDialog*>(window)) {
      question += dialog->property_text().get_value();
    }
  }
  // The question has to tell the whole path, so that the user sees which file would be lost.
  EXPECT_THAT(question, testing::HasSubstr(file));
  // The first Escape answers the question, the second one closes the file dialog below it.
  Do("key Escape key Escape");
}

TEST_F(WindowsTest, ANewPatchIsSavedBesideTheLastOne) {
  const house::ScratchFolder folder;
  AddPatch("/bass", 1);
  Keys(*Patch("/synth").window(), "ctrl+s");
  Do("type --delay 0 " + folder.path("a"));
  ASSERT_TRUE(client->Await([&] { return widgets::IsEntered(folder.path("a")); }));
  Do("key Return");
  EXPECT_TRUE(client->Await([&] { return std::filesystem::exists(folder.path("a.pelo")); }));
  Keys(*Patch("/bass").window(), "ctrl+s");
  // Just a name is typed this time. That it is completed to a path in the scratch folder shows
  // that the dialog for /bass began where /synth was saved.
  Do("type --delay 0 b");
  EXPECT_TRUE(client->Await([&] { return widgets::IsEntered(folder.path("b")); }));
  Do("key Escape");
}

TEST_F(WindowsTest, ZoomMovesInTheStepsOfTheCanvas) {
  auto& zoom = Named<Gtk::HScale>("patch_zoom_scale");
  // 1.95 lies between two steps and has to settle on 2.
  zoom.set_value(1.95);
  EXPECT_EQ(zoom.get_value(), 2);
}

TEST_F(WindowsTest, TheUserCanQuitWhenHeKnowsWhatIsLost) {
  Gtk::Window& main_window = program.app->main_window();
  // The folder doesn't exist, so this saving fails and there is something that the user must be
  // told. The first attempt to quit stays and shows the message; the second one, made with that
  // knowledge, goes through.
  program.controller->save_patch_as(Patch("/synth").model(), "/nowhere/synth.pelo", false);
  Keys(main_window, "ctrl+q");
  EXPECT_TRUE(main_window.get_visible());
  EXPECT_TRUE(client->Await(widgets::IsShown<MessagesWindow>));
  Keys(main_window, "ctrl+q");
  EXPECT_FALSE(main_window.get_visible());
  // The program goes on running for the next tests, which need the main window.
  main_window.show();
  Click("messages_close_button");
}

TEST_F(WindowsTest, QuittingAsksWhenTheEngineTakesTheOnlyCopyAlong) {
  const house::ScratchFolder folder;
  Gtk::Window& main_window = program.app->main_window();
  const auto question = widgets::IsShown<Gtk::MessageDialog>;
  const auto quit_and_stop = [&] { Keys(main_window, "alt+f e"); };
  const auto is_asked_to_end = [] {
    return std::ranges::any_of(client->engine.requests(),
                               [](auto& request) { return request.text == "/pelo/engine/quit"; });
  };
  // /synth has never been saved, so stopping the engine would lose it. Escape must leave both the
  // window and the engine as they are.
  quit_and_stop();
  ASSERT_TRUE(question());
  Do("key Escape");
  EXPECT_FALSE(question());
  EXPECT_TRUE(main_window.get_visible());
  EXPECT_FALSE(is_asked_to_end());

  quit_and_stop();
  Do("key alt+q");
  EXPECT_FALSE(main_window.get_visible());
  EXPECT_TRUE(client->Await(is_asked_to_end));
  main_window.show();

  // The stand-in is stopped by others.
  setenv("ENGINE_STAND_IN", client->engine.url().c_str(), true);
  // With the variable set, the plain way to quit has to ask as well, without any request to stop
  // the engine.
  Keys(main_window, "ctrl+q");
  unsetenv("ENGINE_STAND_IN");
  EXPECT_TRUE(question());
  Do("key Escape");

  program.controller->save_patch_as(Patch("/synth").model(), folder.path("synth.pelo"), false);
  // Quitting waits for it, but on a busy machine not long enough.
  ASSERT_TRUE(client->Await([&] { return std::filesystem::exists(folder.path("synth.pelo")); }));
  quit_and_stop();
  // The patch is in a file now, so there is nothing left to ask about.
  EXPECT_FALSE(question());
  EXPECT_FALSE(main_window.get_visible());
  main_window.show();
}

TEST_F(WindowsTest, TheQuestionAtQuittingIsNoLongerThanTheScreen) {
  for (int i = 0; i < 11; i++) {
    AddPatch("/synth/" + std::to_string(i), 1);
    Patch("/synth/" + std::to_string(i)).window()->hide();
  }
  Keys(program.app->main_window(), "alt+f e");
  ASSERT_TRUE(widgets::IsShown<Gtk::MessageDialog>());
  const std::string text =
      widgets::Shown<Gtk::MessageDialog>()->property_secondary_text().get_value();
  // With /synth there are twelve patches that would be lost. Ten are named, and the last line
  // counts the other two, so the length stays bounded however many there are.
  EXPECT_EQ(std::ranges::count(text, '\n'), 11);
  EXPECT_THAT(text, testing::HasSubstr("and 2 more"));
  Do("key Escape");
}

TEST_F(WindowsTest, APatchOfTheNextEngineIsAnotherOne) {
  const PatchBay::Point view = {50, 40};
  Patch("/synth").canvas().scroll_to(view);
  client->engine.close_port();
  // The port closes before the patches are forgotten, and the client has to notice the silence
  // before it opens again. To the client this is a new engine at the old address.
  client->engine.forget_everything();
  const auto state = [] { return program.controller->engine_state(); };
  EXPECT_TRUE(client->Await([&] { return state() == EngineState::SILENT; }));
  client->engine.open_port();
  OSCController other;
  other.attach(client->engine.url(), 0);
  // Another client takes the name /synth in the new engine before this one has connected again.
  // The two patches have nothing in common but the path.
  other.create_patch(PatchModel("/synth", 1), 0);
  EXPECT_TRUE(client->Await([&] { return state() == EngineState::ANSWERS; }));
  ASSERT_TRUE(program.app->patch_controller("/synth-lost"));
  // The old patch is kept beside the new one as /synth-lost, and the one now called /synth is
  // shown at the place where the user was looking.
  EXPECT_EQ(Patch("/synth").canvas().scroll_offsets(), view);
  Click("messages_close_button");
  // The old patch exists nowhere but in this client, so quitting must ask even though the engine
  // stays.
  Keys(program.app->main_window(), "ctrl+q");
  EXPECT_TRUE(widgets::IsShown<Gtk::MessageDialog>());
  Do("key Escape");
  program.controller->destroy_patch(*Patch("/synth-lost").model());
  EXPECT_TRUE(client->Await([] { return !program.app->patch_controller("/synth-lost"); }));
}

TEST_F(WindowsTest, TheUserKnowsWhetherTheEngineAnswersAndHasHisPatches) {
  const auto status = [] {
    return widgets::In<Gtk::Label>(Named<Gtk::Statusbar>("main_statusbar")).at(0)->get_text();
  };
  EXPECT_EQ(status(), "Connected to engine at " + client->engine.url());
  AddPatch("/synth/sub", 1);
  client->engine.set_silent(true);
  EXPECT_TRUE(client->Await([&] { return status().find("No answer") == 0; }));
  // Looking for a widget that isn't shown throws, so this also checks that the dialog about the
  // engine has opened.
  EXPECT_NO_THROW(Click("engine_error_dialog_close_button"));
  Keys(program.app->main_window(), "ctrl+q");
  EXPECT_TRUE(widgets::IsShown<Gtk::MessageDialog>());
  Do("key Escape");
  EXPECT_TRUE(client->Await([] { return !program.controller->is_arriving(); }));
  client->engine.forget_everything();  // it was started anew
  client->engine.refuse("/pelo/synth/destroy_patch ");
  // The answer that ends the engine's account of its objects is held back. The test gives it by
  // hand further down, and so can do things while the client still waits for the rest.
  client->engine.lose_answers("/pelo/request/all_objects");
  client->engine.set_silent(false);
  EXPECT_TRUE(client->Await([&] { return status().find("Connected") == 0; }));

  // Another client has loaded three patches from one file, and then saved the first one there.
  // Older clients tell no digest.
  const house::ScratchFolder folder;
  PatchModel bass("/bass", 1);
  bass.set_file(folder.write("voice.pelo", "<patch><name>bass</name></patch>"));
  // The first digest is that of the file as it is now, the second one differs, and the third is
  // empty. So /organ alone must count as changed.
  const std::pair<const char*, std::string> patches[] = {
      {"/bass", bass.file_digest()}, {"/organ", "1"}, {"/pad", ""}};
  for (const auto& [path, digest] : patches) {
    client->engine.notify("/pelo/new_patch", {path, 1});
    client->engine.notify("/pelo/metadata/update", {path, "filename", bass.filename});
    client->engine.notify("/pelo/metadata/update", {path, kFileDigest, digest});
  }
  client->engine.notify("/pelo/new_node", {"/pad/osc", 1, "LADSPA", "oscillators.so", "sine"});
  client->engine.notify("/pelo/new_node_end");
  EXPECT_TRUE(client->Await([] { return program.app->module("/pad/osc"); }));
  Patch("/pad").window()->show();  // before the engine tells where its module is
  client->engine.notify("/pelo/metadata/update", {"/pad/osc", "module-x", "100"});
  PeloPatchBayArea& canvas = Patch("/pad").canvas();
  // The window was shown before the module had its place, so the view has to follow once that
  // place is known.
  EXPECT_TRUE(client->Await([&] { return canvas.scroll_offsets().x < 100; }));
  const PatchBay::Point view = canvas.scroll_offsets();
  // Four units inside the corner the pointer holds the module itself. It is dragged 50 to the
  // right while the view was noted before, so a later jump after the module would be noticed.
  const PatchBay::Point grip = program.app->module("/pad/osc")->position() + PatchBay::Point{4, 4};
  Do(pointer::To(canvas, grip) + "mousedown 1" +
     pointer::To(canvas, grip + PatchBay::Point{50, 0}) + "mouseup 1");
  EXPECT_TRUE(client->Await([] {  // until it has told everything
    // The client may have asked more than once, and each request has an id of its own. So all of
    // them are answered, on every round of the wait.
    for (const FakeEngine::Request& request : client->engine.requests()) {
      if (!request.text.starts_with("/pelo/request/all_objects")) continue;
      client->engine.notify("/pelo/response/ok", {request.id});
    }
    return program.controller->engine_state() == EngineState::ANSWERS;
  }));
  EXPECT_TRUE(client->Await([] { return !Patch("/pad").model()->file_has_changed(); }));
  Patch("/pad").window()->show();  // once more
  // Showing the window again must leave the view where it was, although the module has moved.
  EXPECT_EQ(canvas.scroll_offsets(), view);
  EXPECT_FALSE(Patch("/bass").model()->file_has_changed());
  EXPECT_TRUE(Patch("/organ").model()->file_has_changed());
  for (const auto& [path, digest] : patches) {
    client->engine.notify("/pelo/patch_destruction", {path});
  }
  // The engine has finished its account without /synth, so the client marks the patch as not
  // running but keeps it. The message names /synth and not /synth/sub, which is saved along with
  // it.
  EXPECT_TRUE(client->Await([] { return !Patch("/synth").model()->enabled; }));
  auto& messages = *widgets::Shown<MessagesWindow>();
  EXPECT_THAT(widgets::In<Gtk::TextView>(messages).at(0)->get_buffer()->get_text(),
              testing::HasSubstr("without these patches: /synth. Save them"));
  Click("messages_close_button");

  AddPatch("/synth", 1);  // what isn't saved of the old one stays beside it
  EXPECT_TRUE(client->Await([] { return program.app->patch_controller("/synth-lost"); }));
  // The new /synth must begin empty: the old subpatch belongs to /synth-lost.
  EXPECT_THAT(Patch("/synth").model()->children, IsEmpty());
  Patch("/synth-lost").window()->show();
  // The engine doesn't know the lost patches and refuses to destroy any, so the client has to
  // remove them on its own, both here and from the menu below.
  program.controller->destroy_patch(*Patch("/synth-lost/sub").model());
  EXPECT_TRUE(client->Await([] { return !program.app->module("/synth-lost/sub"); }));
  EXPECT_THAT(Patch("/synth-lost").model()->children, IsEmpty());
  Keys(*Patch("/synth-lost").window(), "alt+p e");
  EXPECT_TRUE(client->Await([] { return !program.app->patch_controller("/synth-lost"); }));
}

}  // namespace
