// Patches on the screen, from the user's hand to the engine and back.
#include <gmock/gmock.h>
#include <gtkmm/messagedialog.h>

#include "support/scratch_folder.h"
#include "synthclient/gui/control_panel.hh"
#include "synthclient/gui/load_plugin_window.hh"
#include "synthclient/gui/node_control_window.hh"
#include "synthclient/gui/patch_window.hh"
#include "synthclient/gui/pelo_module.hh"
#include "synthclient/gui/pelo_patch_bay_area.hh"
#include "synthclient/gui/pelo_port.hh"
#include "synthclient/gui/tests/client.h"
#include "synthclient/gui/tests/widgets.h"

using namespace PeloGtk;
using pointer::Do;
using pointer::kClick;
using pointer::OpenMenu;
using pointer::To;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// All tests share one Client, and each finds a fresh patch /synth with the nodes osc and pulse. A
// test acts with the pointer through Do, through program.controller or with a notice from
// client->engine, then waits with Await until the widgets or models show the result, because
// answers come in later through the main loop. What must not happen is checked after something
// that is known to come later.
class PatchesTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { client = new Client; }
  static void TearDownTestSuite() { delete client; }

  void SetUp() override {
    AddPatch("/synth");
    AddNode("/synth/osc", "oscillators.so", "sine", {1300, 1000});
    AddNode("/synth/pulse", "oscillators.so", "pulse", {1450, 1000});
    // Building the patch has sent requests too. They are dropped so that a test that looks at the
    // list of requests finds only its own.
    client->engine.forget_requests();
  }
  void TearDown() override {
    client->engine.destroy_patch("/synth");
    // The next SetUp makes a patch of the same name, so the old one has to be gone first. For the
    // same reason a test that renames /synth gives it its name back before it ends.
    EXPECT_TRUE(client->Await([] { return !program.app->patch_controller("/synth"); }));
  }

  static void AddPatch(const std::string& path) {
    auto patch = std::make_shared<PatchModel>(path, 1);
    // For /synth/sub the model of /synth becomes the parent, so the outer patch has to be there
    // already. For /synth no controller is found and the parent stays unset.
    if (PatchController* parent = program.app->patch_controller(parent_path(path))) {
      patch->parent = parent->model();
    }
    program.controller->create_patch(patch);
    ASSERT_TRUE(client->Await([&] { return program.app->patch_controller(path); }));
  }
  static void AddNode(const std::string& path, const std::string& library, const std::string& label,
                      ModulePosition position, PluginModel::Type type = PluginModel::LADSPA) {
    NodeModel node(path);
    node.plugin = std::make_shared<PluginModel>(PluginModel{type, library, label, label});
    node.x = position.x;
    node.y = position.y;
    program.controller->create_node(node);
    // Waits for the place as well as for the module, since the tests aim the pointer at positions
    // on the canvas and would miss a module that hasn't moved there yet.
    ASSERT_TRUE(client->Await([&] {
      PeloModule* module = program.app->module(path);
      return module &&
             module->position() == PatchBay::Point{double(position.x), double(position.y)};
    }));
  }

  // This and the next two look the object up anew at each call and don't check for null, so
  // callers first wait until it exists. A reference kept from them is of no use once the engine
  // has had the object destroyed.
  static PatchController& patch(const std::string& path) {
    return *program.app->patch_controller(path);
  }
  static PeloModule& module(const std::string& path) { return *program.app->module(path); }
  static PeloPort& port(const std::string& path) { return *program.app->port(path); }

  static inline Client* client;
};

TEST_F(PatchesTest, ACableComesAndGoesOnlyWhenTheEngineSaysSo) {
  const PeloPort& out = port("/synth/osc/Out");
  const PeloPort& width = port("/synth/pulse/Width");
  // One gesture serves both ways: from the input to the output it asks for a cable when there is
  // none, and for its removal when there is one.
  const std::string drag = To(width) + "mousedown 1" + To(out) + "mouseup 1";
  const auto cables = [&] { return width.connections().size(); };

  // While the engine is silent, the drag alone must change nothing on the screen; the cable may
  // appear only with the notice sent by hand below.
  client->engine.set_silent(true);
  Do(drag);
  EXPECT_EQ(cables(), 0u);
  client->engine.notify("/pelo/new_connection", {"/synth/osc/Out", "/synth/pulse/Width"});
  EXPECT_TRUE(client->Await([&] { return cables() == 1; }));
  EXPECT_TRUE(width.model()->connected);
  // A cable is recorded in three places, which have to agree: at the widget of the port, in the
  // connected flag of the port's model and in the connections of the patch's model.
  EXPECT_EQ(patch("/synth").model()->connections.size(), 1u);

  Do(drag);
  // Still one cable after the second drag, since the removal too waits for the engine's word.
  EXPECT_EQ(cables(), 1u);
  client->engine.notify("/pelo/disconnection", {"/synth/osc/Out", "/synth/pulse/Width"});
  EXPECT_TRUE(client->Await([&] { return cables() == 0; }));
  EXPECT_FALSE(width.model()->connected);
  EXPECT_THAT(patch("/synth").model()->connections, IsEmpty());
  client->engine.set_silent(false);
}

TEST_F(PatchesTest, CablesGoWithTheirNode) {
  const PeloPort& width = port("/synth/pulse/Width");
  // A click on each of the two ports connects them as a drag does.
  Do(To(port("/synth/osc/Out")) + kClick + To(width) + kClick);
  EXPECT_TRUE(client->engine.wait_for("/pelo/synth/connect /synth/osc/Out /synth/pulse/Width"));
  EXPECT_TRUE(client->Await([&] { return width.model()->connected; }));
  program.controller->destroy_node("/synth/osc");  // the engine doesn't speak of the cable
  EXPECT_TRUE(client->Await([&] { return !program.app->module("/synth/osc"); }));
  // Only the removal of the node was announced, so the client itself has to take the cable from
  // the other port, clear that port's flag and drop the connection from the patch.
  EXPECT_THAT(width.connections(), IsEmpty());
  EXPECT_FALSE(width.model()->connected);
  EXPECT_THAT(patch("/synth").model()->connections, IsEmpty());
}

TEST_F(PatchesTest, MenusAskTheEngine) {
  AddPatch("/synth/sub");
  // The window of the new patch is hidden before the pointer goes to the modules in the window of
  // /synth.
  patch("/synth/sub").window()->hide();
  module("/synth/sub").move_to({1600, 1000});
  AddNode("/synth/learner", "", "midi_control_in", {1700, 1000}, PluginModel::Internal);
  const auto title = [](const std::string& path) {
    const PeloModule& box = module(path);
    // A point in the middle of the module's width and 5 units below its upper edge, on the title
    // rather than on a port.
    return To(box.canvas(), box.position() + PatchBay::Point{box.width() / 2, 5});
  };
  const struct {
    std::string path;
    int item;  // of those that can be chosen
    std::string request;
  } cases[] = {
      {"/synth/osc", 3, "/pelo/synth/disconnect_all /synth/osc"},
      {"/synth/learner", 5, "/pelo/midi/learn /synth/learner"},
      {"/synth/osc", 4, "/pelo/synth/destroy_node /synth/osc"},
      {"/synth/sub", 4, "/pelo/synth/destroy_patch /synth/sub"},
  };
  // The order of the cases matters: osc has to be disconnected before the later case destroys it.
  // Item 3 becomes "key Down Down Down Return", so the number counts the presses needed to reach
  // the entry from the open menu.
  for (const auto& [path, item, request] : cases) {
    OpenMenu(title(path));
    std::string keys = "key";
    for (int i = 0; i < item; i++) keys += " Down";
    Do(keys + " Return");
    EXPECT_TRUE(client->engine.wait_for(request)) << request;
  }
}

TEST_F(PatchesTest, ModulesKeepTheirPlace) {
  PeloModule& osc = module("/synth/osc");
  const struct {
    std::string key, value;
    PatchBay::Point position;
  } cases[] = {{"module-x", "1320.5 units", {1320.5, 1000}},
               {"module-y", "900", {1320.5, 900}},
               {"module-x", "0", {1320.5, 900}},
               {"module-x", "3200", {1320.5, 900}},
               {"module-y", "low", {1320.5, 900}},
               {"module-y", "-1", {1320.5, 900}}};
  // The cases build on each other: each expected position is the one the previous case left, with
  // at most one coordinate changed. "1320.5 units" counts as 1320.5, as the text after the number
  // is ignored, while 0, 3200, -1 and "low" leave the module where it is.
  for (const auto& [key, value, position] : cases) {
    client->engine.notify("/pelo/metadata/update", {osc.node()->path(), key, value});
    // The metadata takes the text even when the module doesn't move. Waiting for it shows that the
    // notice has been handled, without which an unchanged position would prove nothing.
    EXPECT_TRUE(client->Await([&] { return osc.node()->metadata[key] == value; }));
    EXPECT_EQ(osc.position(), position) << key << " " << value;
  }

  const auto drag = [&](double dx, double dy) {
    // The grip lies 4 units inside the module's corner, and the pointer is released at the same
    // offset plus the way to go, so the module moves by exactly dx and dy.
    const PatchBay::Point grip = osc.position() + PatchBay::Point{4, 4};
    Do(To(osc.canvas(), grip) + "mousedown 1" + To(osc.canvas(), grip + PatchBay::Point{dx, dy}) +
       "mouseup 1");
  };
  osc.move_to({1300, 1000});
  client->engine.forget_requests();
  // A drag that ends where it began must send nothing, and one along a single axis only that
  // coordinate. From (1300, 1000) this makes two requests: x 1300 + 50 = 1350 and y 1000 - 30 =
  // 970.
  drag(0, 0);
  drag(50, 0);
  drag(0, -30);
  // Waiting for the last request first makes sure that any sent before it are in the list when
  // they are counted.
  EXPECT_TRUE(client->engine.wait_for("/pelo/metadata/set /synth/osc module-y 970.000000"));
  const auto requests = client->engine.requests();
  ASSERT_EQ(requests.size(), 2u);
  EXPECT_EQ(requests[0].text, "/pelo/metadata/set /synth/osc module-x 1350.000000");
}

TEST_F(PatchesTest, ARefusedPluginIsNotTakenForTheNextOneOfItsName) {
  // The engine turns down this client's node, and then another node appears under the same path.
  // The plugin kept for the refused one must not be attached to it.
  client->engine.refuse("/pelo/synth/create_node /synth/echo ");
  NodeModel refused("/synth/echo");
  refused.plugin = std::make_shared<PluginModel>(PluginModel{PluginModel::DSSI, "e.so", "e", "E"});
  program.controller->create_node(refused);
  EXPECT_TRUE(client->engine.wait_for("/pelo/synth/create_node /synth/echo DSSI e.so e 0"));
  client->engine.notify("/pelo/new_node", {"/synth/echo", 1, "LADSPA", "effects.so", "delay"});
  client->engine.notify("/pelo/new_node_end");
  ASSERT_TRUE(client->Await([] { return program.app->module("/synth/echo"); }));
  // "delay" comes from the notice; "e" here would mean that the refused request was still
  // remembered.
  EXPECT_EQ(module("/synth/echo").node()->plugin->plugin_label, "delay");
}

TEST_F(PatchesTest, PortsMayComeAndGoAtAnyTime) {
  PeloModule& osc = module("/synth/osc");
  osc.on_double_click();
  ControlPanel& panel = osc.control_window()->panel();
  // The height with the node's first three ports, to which the panel must return when the added
  // ones are gone.
  const int height = panel.required_height();
  const auto announce = [](const std::string& path) {
    client->engine.notify("/pelo/new_port", {path, "CONTROL", "INPUT", "", 0.5f, 0.f, 1.f});
  };
  announce("/synth/osc/Detune");
  // Announced twice on purpose: the second notice must not make a second port. So 3 ports and the
  // two new names give 5, not 6.
  announce("/synth/osc/Detune");
  announce("/synth/osc/Drift");
  // Drift was announced last, so once it is there the notices about Detune have been handled as
  // well.
  EXPECT_TRUE(client->Await([&] { return osc.port("Drift"); }));
  EXPECT_EQ(osc.node()->ports.size(), 5u);
  EXPECT_GT(panel.required_height(), height);

  // A cable is put on one of the new ports, so that its removal has to take a connection along and
  // not only a control.
  program.controller->connect("/synth/pulse/Out", "/synth/osc/Detune");
  EXPECT_TRUE(client->Await([&] { return port("/synth/osc/Detune").model()->connected; }));
  client->engine.notify("/pelo/port_removal", {"/synth/osc/Detune"});
  client->engine.notify("/pelo/port_removal", {"/synth/osc/Drift"});
  EXPECT_TRUE(client->Await([&] { return !osc.port("Drift"); }));
  EXPECT_EQ(osc.node()->ports.size(), 3u);
  EXPECT_EQ(panel.required_height(), height);
  EXPECT_THAT(patch("/synth").model()->connections, IsEmpty());

  // A patch's own ports are on its module, and their controls in its window.
  AddPatch("/synth/sub");
  PatchController& sub = patch("/synth/sub");
  announce("/synth/sub/Volume");
  EXPECT_TRUE(client->Await([&] { return sub.module()->port("Volume"); }));
  // The port has to show up in both panels of the patch, the one in its own window and the one in
  // its control window.
  EXPECT_FALSE(sub.control_panel()->empty());
  EXPECT_FALSE(sub.control_window()->panel().empty());
  client->engine.notify("/pelo/port_removal", {"/synth/sub/Volume"});
  EXPECT_TRUE(client->Await([&] { return !sub.module()->port("Volume"); }));
  EXPECT_TRUE(sub.control_panel()->empty());
}

TEST_F(PatchesTest, CablesAndControlsFollowNewNames) {
  AddPatch("/synth/sub");
  AddNode("/synth/sub/osc", "oscillators.so", "sine", {1300, 1000});
  AddNode("/synth/sub/lfo", "oscillators.so", "lfo", {1450, 1000});
  PatchController& sub = patch("/synth/sub");
  program.controller->connect("/synth/sub/lfo/Out", "/synth/sub/osc/Frequency");
  EXPECT_TRUE(client->Await([&] { return sub.model()->connections.size() == 1; }));

  // This reference and sub are taken before the renaming and used after it, so a rename has to
  // change the existing objects rather than replace them.
  const PeloModule& osc = module("/synth/sub/osc");
  program.controller->rename("/synth/sub", "voice");
  // Renaming the outer patch changes the paths of all below it: /synth/voice/osc becomes
  // /lead/voice/osc, which is the path the next call has to use.
  program.controller->rename("/synth", "lead");
  program.controller->rename("/lead/voice/osc", "tone");
  EXPECT_TRUE(client->Await([&] { return osc.name() == "tone"; }));
  // Here the new name of a port comes from the engine, and the connection that starts at this port
  // has to follow it too.
  client->engine.notify("/pelo/object_renamed", {"/lead/voice/lfo/Out", "/lead/voice/lfo/Wave"});
  EXPECT_TRUE(client->Await([] { return program.app->port("/lead/voice/lfo/Wave"); }));
  EXPECT_THAT(sub.model()->connections,
              ElementsAre(ConnectionModel{"/lead/voice/lfo/Wave", "/lead/voice/tone/Frequency"}));
  EXPECT_EQ(osc.port("Frequency")->model()->path, "/lead/voice/tone/Frequency");
  EXPECT_EQ(sub.window()->get_title(), "Pelo - /lead/voice");

  // The notice names the cable by its new ends. It is found only if the ports and the connections
  // were both filed under their new paths.
  client->engine.notify("/pelo/disconnection",
                        {"/lead/voice/lfo/Wave", "/lead/voice/tone/Frequency"});
  EXPECT_TRUE(client->Await([&] { return sub.model()->connections.empty(); }));
  EXPECT_FALSE(osc.port("Frequency")->model()->connected);
  program.controller->rename("/lead", "synth");
  EXPECT_TRUE(client->Await([] { return program.app->patch_controller("/synth"); }));
}

TEST_F(PatchesTest, AWindowComesBackWhereItWas) {
  PatchWindow& window = *patch("/synth").window();
  window.move(100, 80);
  pointer::Settle();
  window.hide();
  // The move while the window is hidden stands for a place it didn't have on the screen. When it
  // is shown again it has to return to (100, 80), where it was when it was hidden.
  window.move(0, 0);
  window.show();
  pointer::Settle();
  int x, y;
  window.get_position(x, y);
  EXPECT_EQ(x, 100);
  EXPECT_EQ(y, 80);
}

TEST_F(PatchesTest, OnlyTheUserSwitchesThePatchInTheEngine) {
  const std::shared_ptr<PatchModel>& model = patch("/synth").model();
  // Waits until the patch is on. Otherwise the wait for it to be off, below, could end before the
  // notice has arrived.
  EXPECT_TRUE(client->Await([&] { return model->enabled; }));
  client->engine.forget_requests();
  client->engine.notify("/pelo/patch_disabled", {"/synth"});
  EXPECT_TRUE(client->Await([&] { return !model->enabled; }));
  // The window's switch follows the engine's notice, and that must not be taken for a click of the
  // user: a request here would send the news back to the engine.
  EXPECT_THAT(client->engine.requests(), IsEmpty());
  Do(To(patch("/synth").canvas(), {1500, 1200}) + "key alt+r");
  EXPECT_TRUE(client->engine.wait_for("/pelo/synth/enable_patch /synth"));
  EXPECT_TRUE(model->enabled);
}

TEST_F(PatchesTest, SaveAsksForANameOnce) {
  const std::string file = Client::home().path("lead.pelo");
  const PatchWindow& window = *patch("/synth").window();
  // The pointer goes to an empty place on the canvas first, so that the keys reach this window.
  const std::string save = To(patch("/synth").canvas(), {1500, 1200}) + "key alt+f Return ";
  Do(save);
  Do("type --delay 1 lead");
  // Return is pressed only after the whole name has been typed and taken in by the dialog; earlier
  // it could save under a part of it. The ending .pelo is added by the client.
  ASSERT_TRUE(client->Await([] { return widgets::IsEntered(Client::home().path("lead")); }));
  Do("key Return");
  EXPECT_TRUE(client->Await([&] { return std::filesystem::exists(file); }));
  // With the first file gone, one that appears after the second save must have been written by it,
  // and without a name being typed.
  std::filesystem::remove(file);
  Do(save);
  EXPECT_TRUE(client->Await([&] { return std::filesystem::exists(file); }));
  std::filesystem::remove(file);
  EXPECT_TRUE(window.visible());
}

TEST_F(PatchesTest, ANewPatchHasItsOwnSubpatches) {
  AddPatch("/synth/sub");
  client->engine.notify("/pelo/patch_destruction", {"/synth"});  // and nothing of the other one
  EXPECT_TRUE(client->Await([] { return !program.app->patch_controller("/synth"); }));
  for (const char* path : {"/synth", "/synth/sub"}) {
    client->engine.notify("/pelo/new_patch", {path, 1});
  }
  ASSERT_TRUE(client->Await([] { return program.app->patch_controller("/synth"); }));
  // It isn't enough that /synth/sub exists: the new /synth has to hold it as a node. A subpatch
  // left over from the old patch would keep the new one from getting its own.
  EXPECT_TRUE(client->Await([] { return patch("/synth").model()->get_node("sub") != nullptr; }));
}

TEST_F(PatchesTest, TwoClientsSaveOnePatchInTurn) {
  const house::ScratchFolder folder;
  const std::string file = folder.path("synth.pelo");
  const std::shared_ptr<PatchModel>& model = patch("/synth").model();
  // Tells this client's file from the others written here by hand: only the saved patch contains a
  // node named osc.
  const auto is_written = [&] {
    return folder.read("synth.pelo").find("<name>osc<") != std::string::npos;
  };
  ASSERT_TRUE(
      client->Await([] { return program.controller->engine_state() == EngineState::ANSWERS; }));
  program.controller->save_patch_as(model, file, false);
  ASSERT_TRUE(client->Await(is_written));
  // The filename has to be in the metadata before the patch is saved without one being given.
  ASSERT_TRUE(client->Await([&] { return model->metadata["filename"] == file; }));

  PatchModel other("/synth", 1);  // the second client's
  other.set_file(folder.write("synth.pelo", "<patch><name>synth</name></patch>"));
  // The engine passes on the digest of what the second client wrote. The file then counts as known
  // rather than changed behind this client's back, and saving may replace it.
  client->engine.notify("/pelo/metadata/update", {"/synth", kFileDigest, other.file_digest()});
  ASSERT_TRUE(client->Await([&] { return !model->file_has_changed(); }));
  program.controller->save_patch(model);
  EXPECT_TRUE(client->Await(is_written));
  // finish_saves is true when the saves came to a good end. It is called before the file is
  // altered again, so no earlier save can still be writing it.
  EXPECT_TRUE(program.controller->finish_saves(execute));

  // The added line changes the contents without any notice of a new digest. The file still holds
  // the patch named synth, and the save is expected to succeed, unlike the last one below, which
  // meets a patch named bass.
  folder.write("synth.pelo", folder.read("synth.pelo") + "\n");  // both at the same time
  program.controller->save_patch(model);
  EXPECT_TRUE(program.controller->finish_saves(execute));

  // Another patch is saved there before the engine tells that the second client has saved this one.
  // Then it tells of this client's save once more, to a third one.
  folder.write("synth.pelo", "<patch><name>bass</name></patch>");
  for (const std::string& digest : {other.file_digest(), model->file_digest()}) {
    client->engine.notify("/pelo/metadata/update", {"/synth", kFileDigest, digest});
    client->engine.notify("/pelo/metadata/update", {"/synth", "filename", file});
  }
  // This notice serves as a marker: it is sent last, so when the patch is off, the digests and
  // filenames before it have been handled.
  client->engine.notify("/pelo/patch_disabled", {"/synth"});
  ASSERT_TRUE(client->Await([&] { return !model->enabled; }));
  program.controller->save_patch(model);
  // Neither digest fits the file with bass in it, so the client must leave it alone and ask for
  // another name instead.
  EXPECT_FALSE(program.controller->finish_saves(execute));
  EXPECT_TRUE(client->Await(widgets::IsShown<Gtk::FileChooserDialog>));
  EXPECT_FALSE(is_written());
}

TEST_F(PatchesTest, OfTwoClientsThatLoadOneNameBothKnowWhoseFileItIs) {
  const house::ScratchFolder folder;
  for (const char* name : {"mine.pelo", "other.pelo"}) {
    folder.write(name, "<patch><name>bass</name></patch>");
  }
  const std::string create = "/pelo/synth/create_patch /bass 1", other = folder.path("other.pelo");
  // The second's delay leaves time for the other client's notices to arrive while this client's
  // request is still open; only then comes the refusal.
  client->engine.slow_down(create, std::chrono::seconds(1));
  client->engine.refuse(create);
  // The model has no path yet. It becomes /bass from the name inside the file, not from the file's
  // own name, mine.pelo.
  auto mine = std::make_unique<PatchModel>("", 0);
  mine->filename = folder.path("mine.pelo");
  program.controller->load_patch(std::move(mine));
  ASSERT_TRUE(client->engine.wait_for(create));
  client->engine.notify("/pelo/new_patch", {"/bass", 1});
  client->engine.notify("/pelo/metadata/update", {"/bass", "filename", other});
  ASSERT_TRUE(client->Await([] { return program.app->patch_controller("/bass"); }));
  // The patch in the engine came from the other client, so its filename must be other.pelo. If
  // this client put in mine.pelo, a later save would go to the wrong file.
  EXPECT_TRUE(client->Await([&] { return patch("/bass").model()->filename == other; }));
  client->engine.notify("/pelo/patch_destruction", {"/bass"});
  EXPECT_TRUE(client->Await([] { return !program.app->patch_controller("/bass"); }));
}

TEST_F(PatchesTest, APartlyLoadedPatchLeavesItsFileAlone) {
  const house::ScratchFolder folder;
  // The folder gets no lost.pelo, so this subpatch can't be loaded. The other one is found, but
  // the engine refuses its only node. So both the outer and the inner patch are incomplete, each
  // for a reason of its own.
  const std::string part = R"(<patch><name>part</name>
    <subpatch><name>lost</name><filename>lost.pelo</filename></subpatch>
    <subpatch><name>inner</name><filename>inner.pelo</filename></subpatch></patch>)";
  const std::string inner = R"(<patch><name>inner</name><node><name>osc</name><type>LADSPA</type>
    <library-name>gone.so</library-name><plugin-label>sine</plugin-label></node></patch>)";
  folder.write("inner.pelo", inner);
  auto model = std::make_unique<PatchModel>("", 0);
  model->filename = folder.write("part.pelo", part);
  client->engine.refuse("/pelo/synth/create_node /part/inner/osc ");
  program.controller->load_patch(std::move(model));
  // A patch that is merely there may still be loading; the test goes on when it has also been
  // enabled.
  ASSERT_TRUE(client->Await([] {
    const PatchController* loaded = program.app->patch_controller("/part");
    return loaded && loaded->model()->enabled;
  }));

  // Saving over part.pelo would lose the subpatch that wasn't loaded, so even a plain save opens
  // the dialog.
  program.controller->save_patch(patch("/part").model());
  Gtk::FileChooserDialog* dialog = nullptr;  // asks for another name
  ASSERT_TRUE(client->Await([&] {
    dialog = widgets::Shown<Gtk::FileChooserDialog>();
    return dialog;
  }));
  dialog->set_current_name("part.pelo");
  // The dialog takes in the name some time after it is set, and a response given before that would
  // use the old one.
  ASSERT_TRUE(client->Await([&] { return dialog->get_filename() == folder.path("part.pelo"); }));
  client->engine.notify("/pelo/patch_disabled", {"/part"});  // the latest news
  ASSERT_TRUE(client->Await([] { return !patch("/part").model()->enabled; }));
  dialog->response(Gtk::RESPONSE_OK);
  ASSERT_TRUE(client->Await(widgets::IsShown<Gtk::MessageDialog>));
  // The user picks the very file that must be kept. A message says so, and the dialog stays open
  // for another name.
  EXPECT_THAT(std::string(widgets::Shown<Gtk::MessageDialog>()->property_text().get_value()),
              testing::HasSubstr("can't be replaced now"));
  widgets::Shown<Gtk::MessageDialog>()->response(Gtk::RESPONSE_OK);
  dialog->set_current_name("rest.pelo");
  ASSERT_TRUE(client->Await([&] { return dialog->get_filename() == folder.path("rest.pelo"); }));
  dialog->response(Gtk::RESPONSE_OK);
  EXPECT_TRUE(client->Await([&] { return std::filesystem::exists(folder.path("rest.pelo")); }));
  // The inner patch hasn't been changed, so the new outer file can go on pointing to the complete
  // inner.pelo.
  EXPECT_THAT(folder.read("rest.pelo"), testing::HasSubstr("<filename>inner.pelo<"));
  // Now the inner patch differs from its file and has to be written, but inner.pelo still holds
  // the node that was refused. It therefore goes to a new file, inner-2.pelo, and the outer one
  // points there.
  patch("/part/inner").model()->description = "mine";
  program.controller->save_patch_as(patch("/part").model(), folder.path("rest.pelo"), true);
  EXPECT_TRUE(program.controller->finish_saves(execute));
  // Both files that were loaded only in part have to be the same to the last byte.
  EXPECT_EQ(folder.read("part.pelo"), part);
  EXPECT_EQ(folder.read("inner.pelo"), inner);
  EXPECT_THAT(folder.read("rest.pelo"), testing::HasSubstr("<filename>inner-2.pelo<"));
  client->engine.destroy_patch("/part");
  EXPECT_TRUE(client->Await([] { return !program.app->patch_controller("/part"); }));
}

TEST_F(PatchesTest, ALoadedPatchIsInView) {
  const house::ScratchFolder folder;
  const auto node = [](const std::string& name, const std::string& x) {
    return "<node><name>" + name + "</name><type>LADSPA</type><module-x>" + x +
           "</module-x><module-y>90</module-y></node>";
  };
  auto model = std::make_unique<PatchModel>("", 0);
  model->filename = folder.write(
      "p.pelo", "<patch><name>p</name>" + node("a", "2900") + node("b", "2700") + "</patch>");
  program.controller->load_patch(std::move(model));
  ASSERT_TRUE(client->Await([] { return program.app->patch_controller("/p"); }));
  PatchWindow& window = *patch("/p").window();
  window.show();
  const auto in_view = [&] {
    // The view must begin left of 2700 and above 90 and reach beyond 2900. At first neither module
    // is near the left edge of the canvas, so this holds only if the window has scrolled to them.
    const PatchBay::Point corner = patch("/p").canvas().scroll_offsets();
    return corner.x < 2700 && corner.x + window.get_width() > 2900 && corner.y < 90;
  };
  EXPECT_TRUE(client->Await(in_view));

  // The user has scrolled, and more is loaded.
  Do(To(patch("/p").canvas(), {2750, 300}) + "mousedown 5 mouseup 5");
  // Button 5 is the wheel turned down. From here on the user's choice counts, and neither the end
  // of loading nor hiding and showing the window may move the view.
  const PatchBay::Point chosen = patch("/p").canvas().scroll_offsets();
  EXPECT_GT(chosen.y, 0);
  client->engine.notify("/pelo/metadata/update", {"/p", kPartlyLoadedFile, ""});
  window.hide();
  window.show();
  pointer::Settle();
  EXPECT_EQ(patch("/p").canvas().scroll_offsets(), chosen);
  client->engine.destroy_patch("/p");
  EXPECT_TRUE(client->Await([] { return !program.app->patch_controller("/p"); }));
}

TEST_F(PatchesTest, WhoLooksForModulesTooEarlyFindsThemLater) {
  const auto tell = [](const std::string& path, const std::string& key, const std::string& value) {
    client->engine.notify("/pelo/metadata/update", {path, key, value});
  };
  const auto add = [&](const std::string& path, const std::string& x, const std::string& y) {
    client->engine.notify("/pelo/new_node", {path, 1, "LADSPA", "oscillators.so", "sine"});
    // A node is complete only with this notice; its place follows as metadata, with y last, so
    // waiting for module-y covers x too.
    client->engine.notify("/pelo/new_node_end");
    tell(path, "module-x", x);
    tell(path, "module-y", y);
    EXPECT_TRUE(client->Await([&] {
      const PeloModule* added = program.app->module(path);
      return added && added->node()->metadata.contains("module-y");
    }));
  };
  // Whether he finds one meanwhile, and whether he goes on from there.
  for (const auto& [finds, leaves] : {std::pair{false, false}, {true, false}, {true, true}}) {
    client->engine.notify("/pelo/new_patch", {"/p", 1});
    // Marks the patch as still being loaded from p.pelo; the same key with an empty value ends
    // that state further down.
    tell("/p", kPartlyLoadedFile, "p.pelo");
    ASSERT_TRUE(client->Await([] {
      return program.app->patch_controller("/p") && !patch("/p").model()->metadata.empty();
    }));
    patch("/p").model()->is_arriving = false;  // the engine may still be telling the client of all
    patch("/p").window()->show();
    PeloPatchBayArea& canvas = patch("/p").canvas();
    const auto scroll = [&] {
      Do(To(canvas, canvas.scroll_offsets() + PatchBay::Point{50, 50}) + "mousedown 5 mouseup 5");
    };
    // The user scrolls while there are no modules to see yet, which must not count as having
    // chosen a view.
    scroll();
    add("/p/osc", "900", "90");
    widgets::In<Gtk::HScale>(*patch("/p").window()).front()->set_value(2);
    add("/p/lfo", "90", "1900");  // far from the other one
    // From (800, 50) the module at (900, 90) is in view, so the user has found one.
    if (finds) canvas.scroll_to({800, 50});
    if (leaves) {
      scroll();
      // Goes on to a place where neither module is: osc lies at (900, 90) and lfo at (90, 1900).
      canvas.scroll_to({2000, 1000});
    }
    const PatchBay::Point view = canvas.scroll_offsets();

    tell("/p", kPartlyLoadedFile, "");
    EXPECT_TRUE(
        client->Await([] { return patch("/p").model()->metadata[kPartlyLoadedFile] == ""; }));
    // The view moves at the end of loading only for a user who found nothing. One who did keeps
    // his view, even if he has since gone on to an empty place; that is the one case where no
    // module is in view.
    EXPECT_EQ(canvas.scroll_offsets() == view, finds);
    EXPECT_EQ(canvas.has_module_in_view(), !leaves);
    client->engine.notify("/pelo/patch_destruction", {"/p"});
    client->engine.notify("/pelo/node_removal", {"/p"});
    EXPECT_TRUE(client->Await([] { return !program.app->patch_controller("/p"); }));
  }
}

TEST_F(PatchesTest, NewThingsGoWhereTheMenuWasOpened) {
  OpenMenu(To(patch("/synth").canvas(), {1500, 1200}));
  Do("key Down Return");
  LoadPluginWindow& dialog = patch("/synth").window()->load_plugin_window();
  EXPECT_TRUE(dialog.is_visible());
  // The dialog keeps the place on the canvas where the menu was opened, not that of the chosen
  // entry, and the new module will go there.
  EXPECT_EQ(dialog.new_module, (ModulePosition{1500, 1200}));
}

TEST_F(PatchesTest, APluginMayHaveAWindowOfItsOwn) {
  const house::ScratchFolder folder;
  std::filesystem::create_directory(folder.path("amp"));
  // Each program is a script that writes down its own path and arguments. It writes to out.tmp and
  // then renames it, so when out exists it is complete.
  const auto add_program = [&](const std::string& name, std::filesystem::perms permissions) {
    std::filesystem::permissions(
        folder.write("amp/" + name, "#!/bin/sh\necho \"$0\" \"$@\" >" + folder.path("out.tmp") +
                                        "\nmv " + folder.path("out.tmp") + " " +
                                        folder.path("out")),
        permissions);
  };
  // The first folder doesn't exist, so the search has to go on to the second. There the programs
  // lie in amp, which is the library's name without its ending.
  setenv("DSSI_PATH", ("/nowhere:" + folder.path()).c_str(), true);
  AddNode("/synth/amp", "amp.SO", "stereo", {1600, 1000}, PluginModel::DSSI);

  using std::filesystem::perms;
  // None of these three may be started: the first can't be executed, the second is hidden, and the
  // third has no ending after an underscore. The double click then opens the ordinary control
  // window.
  add_program("stereo_gtk", perms::owner_read);
  add_program(".stereo_gtk", perms::owner_all);
  add_program("stereo", perms::owner_all);
  PeloModule& amp = module("/synth/amp");
  amp.on_double_click();
  EXPECT_TRUE(amp.control_window()->is_visible());  // there is no program

  // What the program must be given, in order: the engine's address with the node's path after
  // /dssi, the library, the label and the node's name.
  const std::string rest = " " + client->engine.url() + "/dssi/synth/amp amp.SO stereo amp\n";
  // Programs may be named after the library, as amp_qt, or after the label, as stereo_qt. In the
  // second round both are there, and the one with the label has to win.
  for (const char* name : {"amp_qt", "stereo_qt"}) {  // the second goes first when it is there
    add_program(name, perms::owner_all);
    amp.on_double_click();
    EXPECT_TRUE(client->Await([&] { return std::filesystem::exists(folder.path("out")); }));
    EXPECT_EQ(folder.read("out"), folder.path("amp/") + name + rest);
    // Otherwise the next round would find the old output at once and compare it with the new name.
    std::filesystem::remove(folder.path("out"));
  }
}

TEST_F(PatchesTest, ThePatchMayGoUnderTheUsersHands) {
  const auto at_osc = [](double dx, double dy) {
    const PeloModule& osc = module("/synth/osc");
    return To(osc.canvas(), osc.position() + PatchBay::Point{dx, dy});
  };
  const std::string typing = " sleep 0.1 mousemove 480 300 type s";  // the pointer has the keyboard
  // Each of these stops halfway, with a menu or dialog open or the mouse button still down, and
  // the patch is then destroyed under it. What they leave behind must not touch the widgets that
  // are gone.
  const std::function<void()> uses[] = {
      [&] { Do(at_osc(4, 4) + "mousedown 3 mouseup 3"); },
      [&] { Do(at_osc(4, 4) + "mousedown 3 mouseup 3 key Down Down Return" + typing); },
      [&] { Do(at_osc(4, 4) + "mousedown 1" + at_osc(60, 60)); },
      [&] { Do(To(port("/synth/osc/Out")) + "mousedown 1" + To(port("/synth/pulse/Width"))); },
      [&] { Do(To(port("/synth/osc/Out")) + "mousedown 3 mouseup 3"); },
      [&] { Do(at_osc(-50, 0) + "mousedown 3 mouseup 3"); },
      [&] { Do(at_osc(-50, 0) + "mousedown 3 mouseup 3 key Down Return" + typing); },
      [&] {
        module("/synth/osc").on_double_click();
        Do("mousemove 200 60 mousedown 1 mousemove 220 60");
      },
      [&] { Do(at_osc(-50, 0) + "key alt+f Down Return" + typing); },  // Save As
      [&] { Do(at_osc(-50, 0) + "key alt+p Down Down Return" + typing); },
      [&] {
        // The cable is drawn from a port in the subpatch's window towards the window of the outer
        // patch, and destroying /synth takes both away during the drag.
        AddPatch("/synth/sub");
        AddNode("/synth/sub/osc", "oscillators.so", "sine", {1300, 1000});
        Do(To(port("/synth/sub/osc/Out")) + "mousedown 1" + at_osc(0, 0));
      },
  };
  for (const auto& use : uses) {
    use();
    client->engine.destroy_patch("/synth");
    EXPECT_TRUE(client->Await([] { return !program.app->patch_controller("/synth"); }));
    // Finishes whatever was begun: releases the button, then clicks and presses Return and Escape.
    // This both tries the leftovers after the patch is gone and clears the screen for the next
    // use.
    Do("mousemove 210 70 mouseup 1" + kClick + "key Return key Escape mousemove 300 200" + kClick +
       "key Escape");
    // Builds the patch anew for the next use; after the last one it leaves TearDown a patch to
    // destroy.
    SetUp();
  }
}

}  // namespace
