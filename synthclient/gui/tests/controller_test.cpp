/*
 * Drives a Controller as the shell would, with an engine in the same process or with none.
 * process_events hands events to execute, which keeps a tree of models below root and collects
 * error texts and the paths of patches that need a file name. Most tests wait with run_until for a
 * certain state of the models, ask for saves, end them with finish_saves and count the nodes in
 * the files. EngineTest adds the engine, and ways to write, load and disturb patches. The last
 * tests use the event queue and the hooks alone.
 */
#include "synthclient/gui/controller.hh"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <thread>

#include "support/scratch_folder.h"
#include "support/wait_for.h"
#include "synthclient/testing/fake_engine.h"

using namespace PeloGtk;
using namespace std::chrono_literals;

namespace {

// make_patch("/a", 3) has /a/node0, /a/node1 and /a/node2. The tests rely on these names when they
// remove a node or have the engine refuse one.
std::shared_ptr<PatchModel> make_patch(const std::string& path, int nodes) {
  auto patch = std::make_shared<PatchModel>(path, 1);
  patch->plugin = std::make_shared<PluginModel>(PluginModel{PluginModel::Patch, {}, {}, {}});
  for (int i = 0; i < nodes; i++) {
    auto node = std::make_shared<NodeModel>(path + "/node" + std::to_string(i));
    node->plugin = std::make_shared<PluginModel>(
        PluginModel{PluginModel::LADSPA, "oscillators.so", "sine", {}});
    patch->add_node(node);
  }
  return patch;
}

/// A client whose windows are only their models.
struct ControllerTest : testing::Test {
  // Parents must come before their children: except for metadata, the result of patch() is used
  // without a null test. Kinds of events not named here are ignored.
  void execute(const Event& event) {
    if (const auto* error = std::get_if<ErrorEvent>(&event)) {
      errors += error->text + "\n";
    } else if (const auto* added = std::get_if<NewPatchEvent>(&event)) {
      // A patch that this client asked for gets back what the engine's event is not relied on for,
      // such as its file. One that the client doesn't know counts as arriving while the engine is
      // still telling what it has.
      if (const auto known = controller->yank_added_patch(added->patch->path())) {
        added->patch->filename = known->filename;
        added->patch->file_text = known->file_text;
        added->patch->author = known->author;
        added->patch->metadata = known->metadata;
      } else {
        added->patch->is_arriving = controller->engine_state() == EngineState::TELLS;
      }
      patch(parent_path(added->patch->path()))->add_node(added->patch);
    } else if (const auto* node = std::get_if<NewNodeEvent>(&event)) {
      patch(parent_path(node->node->path()))->add_node(node->node);
    } else if (const auto* enabled = std::get_if<PatchEnabledEvent>(&event)) {
      patch(enabled->path)->enabled = true;
    } else if (const auto* update = std::get_if<MetadataUpdateEvent>(&event)) {
      if (const auto found = patch(update->metadata.path)) {
        found->metadata[update->metadata.key] = update->metadata.value;
        if (update->metadata.key == "filename" && found->filename.empty()) {
          found->set_file(update->metadata.value);
        }
      }
    } else if (const auto* new_name = std::get_if<NewNameEvent>(&event)) {
      without_name += new_name->path + "\n";
    } else if (const auto* removed = std::get_if<NodeRemovalEvent>(&event)) {
      patch(parent_path(removed->path))->remove_node(last_path_component(removed->path));
    }
  }
  std::function<void(const Event&)> executor() {
    return [this](const Event& event) { execute(event); };
  }

  // Goes up to the root and then down again: "/a/b" asks for "/a", which asks for "". The answer
  // is null if a step is missing or is a node that isn't a patch.
  std::shared_ptr<PatchModel> patch(const std::string& path) {
    if (path.empty()) return root;
    const auto parent = patch(parent_path(path));
    return parent
               ? std::dynamic_pointer_cast<PatchModel>(parent->get_node(last_path_component(path)))
               : nullptr;
  }

  /// Lives until then as it does with the shell's timer.
  bool run_until(const std::function<bool()>& condition) {
    // One round takes at most five events, so the condition is also tested between parts of a long
    // piece of news, and a test can stop while a patch is half there.
    return house::WaitFor([&] {
      controller->process_events(executor());
      return condition();
    });
  }

  // The executor goes along because events that have already arrived must reach the models before
  // these are copied.
  bool finish_saves() { return controller->finish_saves(executor()); }

  int nodes_in(const std::string& file) const {
    const std::string text = folder.read(file);
    int nodes = 0;
    // Moving on by one character is enough to get past the match. Subpatches are in the file by
    // their file names, so their nodes aren't counted.
    for (size_t at = 0; (at = text.find("<node>", at)) != text.npos; at++) nodes++;
    return nodes;
  }

  house::ScratchFolder folder;
  std::shared_ptr<PatchModel> root = std::make_shared<PatchModel>("", 1);
  std::string errors, without_name;
  std::unique_ptr<Controller> controller = std::make_unique<Controller>();
};

struct EngineTest : ControllerTest {
  // Tests begin while the engine is still telling what it has. Those that want a patch saved over
  // its own file call hear_everything first.
  EngineTest() {
    controller->attach(engine.url(), 0);
    run_until([&] { return controller->engine_state() == EngineState::TELLS; });
  }
  bool hear_everything() {
    const bool done = run_until([&] { return controller->engine_state() == EngineState::ANSWERS; });
    // Once the engine has told everything, nothing is arriving any more. This reaches the patches
    // directly below root, not those inside them.
    for (auto& [name, child] : root->children) patch(child->path())->is_arriving = false;
    return done;
  }
  /// Whether the engine has the patch, and this client knows that it is the whole one.
  bool is_whole(const std::string& path) {
    const auto loaded = patch(path);
    // The key must be looked for first: operator[] would add an empty value, and an empty value
    // means that the patch is whole.
    return loaded && loaded->metadata.contains(kPartlyLoadedFile) &&
           loaded->metadata[kPartlyLoadedFile].empty();
  }
  /// Answers its name.
  std::string write_patch(const std::string& name, int nodes) {
    // Written through a controller that is attached to no engine, so the file is there without the
    // engine having the patch.
    PatchLibrarian librarian("", nobody, hooks);
    librarian.save_patch(*make_patch("/" + name, nodes), folder.path(name + ".pelo"), true);
    return name;
  }
  // Without a path the patch is named after the file: "a" becomes /a. This only starts the load; a
  // test has to wait for what it brings.
  void load(const std::string& file, const std::string& path = {}) {
    auto model = std::make_unique<PatchModel>(path, 0);
    model->filename = folder.path(file + ".pelo");
    controller->load_patch(std::move(model));
  }

  /// To such a request, whose answer was lost.
  void answer_late() {
    for (const FakeEngine::Request& sent : engine.requests()) {
      if (sent.text == kLateRequest) engine.notify("/pelo/response/ok", {sent.id});
    }
  }
  // Must be the whole request, with the plugin that make_patch gives to its nodes, for answer_late
  // compares the full text.
  const std::string kLateRequest = "/pelo/synth/create_node /a/node1 LADSPA oscillators.so sine 0";

  FakeEngine engine;
  OSCController nobody;
  EmptyClientHooks hooks;
};

TEST_F(EngineTest, AsksForObjectsAndRemembersThem) {
  controller->process_events(executor());  // asks for all objects
  auto a = make_patch("/a", 0), sub = make_patch("/a/sub", 0);
  NodeModel node("/a/osc");
  node.plugin = std::make_shared<PluginModel>(PluginModel{PluginModel::LADSPA, "o.so", "x", "X"});
  node.x = 100;
  // A float can't hold 1e15 exactly; the nearest one is 999999986991104, which must arrive in
  // plain digits.
  node.y = 1e15;
  // Having a parent makes the difference in the log below: /a/sub sends its position, /a doesn't.
  sub->parent = a;
  controller->create_patch(a);
  controller->create_patch(sub);
  controller->create_node(node);
  ASSERT_TRUE(engine.wait_for("/pelo/metadata/set /a/osc module-y 999999986991104"));

  std::string log;
  for (auto& [id, text] : engine.requests()) {
    // Cuts off the client's own address, which begins with "osc." and may differ in each run.
    // "/a/osc" stays, as no dot follows it.
    log += std::to_string(id) + " " + text.substr(0, text.find("osc.")) + "\n";
  }
  EXPECT_EQ(log,
            "0 /pelo/engine/activate\n"
            "1 /pelo/engine/enable\n"
            "2 /pelo/engine/register_client \n"
            "3 /pelo/engine/load_plugins\n"
            "4 /pelo/request/plugins \n"
            "5 /pelo/request/all_objects \n"
            "6 /pelo/synth/create_patch /a 1\n"
            "7 /pelo/synth/enable_patch /a\n"
            "8 /pelo/synth/create_patch /a/sub 1\n"
            "9 /pelo/metadata/set /a/sub module-x 0.000000\n"
            "10 /pelo/metadata/set /a/sub module-y 0.000000\n"
            "11 /pelo/synth/enable_patch /a/sub\n"
            "12 /pelo/synth/create_node /a/osc LADSPA o.so x 0\n"
            "13 /pelo/metadata/set /a/osc module-x 100.000000\n"
            "14 /pelo/metadata/set /a/osc module-y 999999986991104\n");

  // Only patches are remembered, and each is handed out once.
  EXPECT_EQ(controller->yank_added_patch("/a/osc"), nullptr);
  EXPECT_EQ(controller->yank_added_patch("/a"), a);
  EXPECT_EQ(controller->yank_added_patch("/a"), nullptr);
}

// The lost answer for node1 keeps /a incomplete. Saving it to a.pelo must then ask for a name and
// leave the 3 nodes there, while b.pelo, chosen by the user, is written with what has come so far.
// After the late answer a plain save goes to b.pelo and has all 3.
TEST_F(EngineTest, AnArrivingPatchIsSavedOnlyToAnotherFile) {
  ASSERT_TRUE(hear_everything());
  engine.lose_answers(kLateRequest);
  load(write_patch("a", 3));
  ASSERT_TRUE(run_until([&] { return patch("/a") && patch("/a")->children.size() > 1; }));
  controller->save_patch(patch("/a"));
  ASSERT_TRUE(run_until([&] { return without_name == "/a\n"; }));
  EXPECT_EQ(nodes_in("a.pelo"), 3);
  controller->save_patch_as(patch("/a"), folder.path("b.pelo"), false);
  ASSERT_TRUE(finish_saves());
  EXPECT_GT(nodes_in("b.pelo"), 1);
  // So that a client which comes later doesn't save over a.pelo.
  EXPECT_TRUE(engine.wait_for("/pelo/metadata/set /a filename " + folder.path("b.pelo")));

  // By then the load has sent its requests for nodes, so the late answer is the one thing that it
  // lacks.
  ASSERT_TRUE(engine.wait_for("/pelo/synth/enable_patch /a"));
  answer_late();
  ASSERT_TRUE(run_until([&] { return is_whole("/a"); }));
  controller->save_patch(patch("/a"));
  EXPECT_TRUE(finish_saves()) << errors;
  EXPECT_EQ(nodes_in("b.pelo"), 3);
}

// With 30 nodes and five events a round, much is still queued when /a appears. The save must take
// that in first, or b.pelo would have fewer nodes.
TEST_F(EngineTest, ASaveTakesInWhatHasArrived) {
  load(write_patch("a", 30));
  ASSERT_TRUE(run_until([&] { return patch("/a") != nullptr; }));
  // The loader says so when all has been answered.
  ASSERT_TRUE(engine.wait_for("/pelo/metadata/set /a partly-loaded-file "));
  controller->save_patch_as(patch("/a"), folder.path("b.pelo"), false);
  EXPECT_TRUE(finish_saves());
  EXPECT_EQ(nodes_in("b.pelo"), 30);
}

TEST_F(EngineTest, APatchThatLacksAPartReplacesItsFileOnlyWhenTheUserWantsIt) {
  // One node of 30 is refused, so the patch has 29 and is never the whole of a.pelo.
  engine.refuse("/pelo/synth/create_node /a/node7 ");
  load(write_patch("a", 30));
  ASSERT_TRUE(run_until([&] { return errors.find("Only a part") != errors.npos; }));
  ASSERT_TRUE(hear_everything());
  controller->save_patch(patch("/a"));
  ASSERT_TRUE(run_until([&] { return without_name == "/a\n"; }));
  EXPECT_EQ(nodes_in("a.pelo"), 30);
  // It may be saved elsewhere, and from then on there.
  controller->save_patch_as(patch("/a"), folder.path("b.pelo"), false);
  // Asked for before the first save is done, and yet it goes to b.pelo, since the model gets its
  // new name as soon as the request is taken up.
  controller->save_patch(patch("/a"));
  EXPECT_TRUE(finish_saves()) << errors;
  EXPECT_EQ(nodes_in("b.pelo"), 29);
  EXPECT_EQ(patch("/a")->filename, folder.path("b.pelo"));

  ASSERT_TRUE(run_until([&] { return errors.find("The rest is still in") != errors.npos; }));
  // Makes sure that the wait below is met by a request from this save and not by an older one.
  engine.forget_requests();
  errors.clear();
  controller->save_patch_as(patch("/a"), folder.path("a.pelo"), false);
  EXPECT_TRUE(finish_saves());
  EXPECT_EQ(nodes_in("a.pelo"), 29);
  EXPECT_TRUE(engine.wait_for("/pelo/metadata/set /a partly-loaded-file "));
  // Now that the user has replaced the fuller file, the patch counts as whole, and a plain save to
  // a.pelo no longer objects.
  controller->save_patch(patch("/a"));
  EXPECT_TRUE(finish_saves());
  EXPECT_EQ(errors, "");
}

TEST_F(EngineTest, OfTwoPatchesFromOneFileOnlyTheFirstThatIsSavedKeepsIt) {
  load(write_patch("a", 3));
  load("a", "/b");
  ASSERT_TRUE(run_until([&] { return is_whole("/a") && is_whole("/b"); }));
  ASSERT_TRUE(hear_everything());
  patch("/b")->remove_node("node0");
  // The second save shows that /b's own writing isn't taken for somebody else's. /a still
  // remembers the older text, so its save is refused and a.pelo keeps the 2 nodes of /b.
  for (int i = 0; i < 2; i++) controller->save_patch(patch("/b"));
  ASSERT_TRUE(finish_saves()) << errors;
  controller->save_patch(patch("/a"));
  EXPECT_FALSE(finish_saves());
  ASSERT_TRUE(run_until([&] { return without_name == "/a\n"; }));
  EXPECT_EQ(nodes_in("a.pelo"), 2);

  // Choosing the same file by hand overrides that.
  controller->save_patch_as(patch("/a"), folder.path("a.pelo"), false);
  EXPECT_TRUE(finish_saves()) << errors;
  EXPECT_EQ(nodes_in("a.pelo"), 3);
}

TEST_F(EngineTest, ALaterSaveToAnotherFileLetsNoneReplaceWhatAnotherPatchHasSaved) {
  load(write_patch("a", 3));
  load("a", "/b");
  ASSERT_TRUE(run_until([&] { return is_whole("/a") && is_whole("/b"); }));
  ASSERT_TRUE(hear_everything());
  patch("/b")->remove_node("node0");
  // The three saves wait together. /b puts 2 nodes into a.pelo; the plain save of /a must fail
  // there, although its model may already be named c.pelo; the last one writes c.pelo and makes up
  // for that failure, so finish_saves is content.
  controller->save_patch(patch("/b"));
  controller->save_patch(patch("/a"));
  controller->save_patch_as(patch("/a"), folder.path("c.pelo"), false);
  EXPECT_TRUE(finish_saves()) << errors;
  EXPECT_EQ(nodes_in("a.pelo"), 2);
  EXPECT_EQ(nodes_in("c.pelo"), 3);
}

TEST_F(EngineTest, ASubpatchThatGetsAnotherFileWhileItWaitsToBeSavedIsSavedThere) {
  // /p must be there before something can be loaded into it as /p/voice.
  load(write_patch("p", 1));
  ASSERT_TRUE(run_until([&] { return is_whole("/p"); }));
  load(write_patch("a", 3));
  load("a", "/p/voice");
  ASSERT_TRUE(run_until([&] { return is_whole("/a") && is_whole("/p/voice"); }));
  ASSERT_TRUE(hear_everything());
  patch("/a")->remove_node("node0");
  // a.pelo now belongs to /a, so saving /p with its subpatches moves the voice to a-2.pelo. The
  // voice's own save, which was asked for under the old name, has to follow it there, and a.pelo
  // keeps the 2 nodes of /a.
  controller->save_patch(patch("/a"));
  controller->save_patch_as(patch("/p"), folder.path("p.pelo"), true);
  patch("/p/voice")->remove_node("node0");
  patch("/p/voice")->remove_node("node1");
  controller->save_patch(patch("/p/voice"));
  EXPECT_TRUE(finish_saves()) << errors;
  EXPECT_EQ(nodes_in("a.pelo"), 2);
  EXPECT_EQ(patch("/p/voice")->filename, folder.path("a-2.pelo"));
  EXPECT_EQ(nodes_in("a-2.pelo"), 1);
}

TEST_F(EngineTest, ReplacesNoFileBeforeTheEngineHasToldWhatThereIs) {
  load(write_patch("a", 50));
  ASSERT_TRUE(run_until([&] { return is_whole("/a"); }));
  // Stands for a client that starts anew while the engine still has /a. It learns the file's name
  // from the engine, and may know the name before it knows all 50 nodes.
  root = std::make_shared<PatchModel>("", 1);
  controller = std::make_unique<Controller>();
  controller->attach(engine.url(), 0);
  ASSERT_TRUE(run_until([&] { return patch("/a") && !patch("/a")->filename.empty(); }));
  // Refused, since the patch may not be complete yet. The save to b.pelo that follows makes up for
  // it, so the result is true.
  controller->save_patch(patch("/a"));
  controller->save_patch_as(patch("/a"), folder.path("b.pelo"), false);
  EXPECT_TRUE(finish_saves()) << "a new name is saved at once";
  EXPECT_EQ(nodes_in("a.pelo"), 50);
  ASSERT_TRUE(hear_everything());
  controller->save_patch(patch("/a"));
  EXPECT_TRUE(finish_saves()) << errors;
  EXPECT_EQ(nodes_in("b.pelo"), 50);
}

TEST_F(EngineTest, ALateAnswerMakesAPatchWhole) {
  engine.lose_answers(kLateRequest);
  load(write_patch("a", 3));
  load(write_patch("b", 3));
  // When /b is done, the loader has stopped waiting for /a, whose missing node makes it a part of
  // its file. The answer must still count when it comes after that.
  ASSERT_TRUE(run_until([&] { return is_whole("/b"); }));
  EXPECT_TRUE(patch("/a")->is_part_of(folder.path("a.pelo")));
  answer_late();
  EXPECT_TRUE(run_until([&] { return is_whole("/a"); }));
}

// Here the answer for the patch itself is lost, not one for a node. That load ends with an error,
// the next one goes on, and what there is of /a doesn't replace the 3 nodes in a.pelo.
TEST_F(EngineTest, ALostAnswerEndsOnlyItsOwnLoad) {
  engine.lose_answers("/pelo/synth/create_patch /a ");
  load(write_patch("a", 3));
  load(write_patch("b", 3));
  ASSERT_TRUE(run_until([&] { return is_whole("/b"); }));
  EXPECT_NE(errors.find("a.pelo: The engine doesn't answer"), errors.npos) << errors;
  ASSERT_TRUE(hear_everything());
  controller->save_patch(patch("/a"));
  EXPECT_FALSE(finish_saves());
  EXPECT_EQ(nodes_in("a.pelo"), 3);
}

// The engine dies while a subpatch is being loaded into a patch that is somebody's work.
TEST_F(EngineTest, SavesAllThatThereIsWhenTheEngineDies) {
  auto work = make_patch("/work", 5);
  root->add_node(work);
  ASSERT_TRUE(hear_everything());
  auto outer = make_patch("/outer", 20);
  outer->add_node(make_patch("/outer/inner", 3));
  PatchLibrarian("", nobody, hooks).save_patch(*outer, folder.path("outer.pelo"), true);
  load("outer", "/work/outer");
  ASSERT_TRUE(run_until([&] { return patch("/work/outer") != nullptr; }));
  // From here on nothing is answered, so /work/outer stays incomplete. work.pelo must be written
  // all the same and name outer.pelo, which keeps its 20 nodes; the refused save of /work/outer
  // makes the first finish_saves false.
  engine.set_silent(true);

  controller->save_patch_as(work, folder.path("work.pelo"), true);
  controller->save_patch(patch("/work/outer"));
  EXPECT_FALSE(finish_saves());
  EXPECT_EQ(nodes_in("work.pelo"), 5);
  EXPECT_NE(folder.read("work.pelo").find("<filename>outer.pelo<"), std::string::npos);
  EXPECT_EQ(nodes_in("outer.pelo"), 20);
  EXPECT_EQ(work->filename, folder.path("work.pelo"));
  // The failure has been told once, so the second call lets the user go.
  EXPECT_TRUE(finish_saves());
  controller.reset();  // doesn't wait for the engine
}

TEST_F(EngineTest, NeverSavesTheRestOfADestroyedPatch) {
  load(write_patch("a", 10));
  ASSERT_TRUE(run_until([&] { return is_whole("/a"); }));
  ASSERT_TRUE(hear_everything());
  // Five removals fill one round of process_events. If the save took in just that round, it would
  // write the 5 nodes that are left; it must go on to the destruction, which drops the request.
  for (int i = 0; i < 5; i++) engine.notify("/pelo/node_removal", {"/a/node" + std::to_string(i)});
  engine.notify("/pelo/patch_destruction", {"/a"});
  load(write_patch("b", 0));  // whose answers come behind those notices
  ASSERT_TRUE(engine.wait_for("/pelo/metadata/set /b partly-loaded-file "));
  controller->save_patch(patch("/a"));
  EXPECT_FALSE(finish_saves());
  EXPECT_EQ(nodes_in("a.pelo"), 10);
}

TEST_F(ControllerTest, DoesNotFloodTheNextEngineWhenOneEndsBeforeItHasRegistered) {
  FakeEngine engine;
  engine.lose_answers("/pelo/engine/register_client");
  controller->attach(engine.url(), 0);
  engine.wait_for("/pelo/engine/enable");
  engine.close_port();
  std::this_thread::sleep_for(1500ms);  // the controller pings once a second
  engine.forget_requests();
  engine.open_port();
  std::this_thread::sleep_for(200ms);
  // At one ping a second, 200 ms leave room for few requests. More would mean that what had
  // gathered while the port was closed comes out at once.
  EXPECT_LT(engine.requests().size(), 10);
}

TEST_F(ControllerTest, SavesWhatThePatchWasWhenAskedTo) {
  auto a = make_patch("/a", 3);
  a->add_node(make_patch("/a/sub", 2));
  root->add_node(a);
  for (const char* file : {"1.pelo", "2.pelo", "3.pelo"}) {
    controller->save_patch_as(a, folder.path(file), false);
  }
  // One call copies the models for all three requests, though just one save can be running. The
  // changes that follow must therefore show in none of the files.
  controller->process_events(executor());
  // The engine's news, while that goes on.
  a->set_path("/b");
  a->children.clear();
  EXPECT_TRUE(finish_saves());
  for (const char* file : {"1.pelo", "2.pelo", "3.pelo"}) {
    EXPECT_EQ(nodes_in(file), 3) << file;
    EXPECT_NE(folder.read(file).find("<filename>sub.pelo</filename>"), std::string::npos) << file;
  }
  // The three files and sub.pelo, which is written although the saves aren't recursive.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 4);
}

TEST_F(ControllerTest, FailedSavesAreToldAndKeepTheOldName) {
  auto a = make_patch("/a", 1);
  controller->save_patch_as(a, folder.path("a.pelo"), false);
  EXPECT_TRUE(finish_saves());
  // Two ways to fail: /dev/full can be opened but refuses the data, and the other can't be opened
  // at all.
  for (const char* nowhere : {"/dev/full", "/no/such/folder/a.pelo"}) {
    controller->save_patch_as(a, nowhere, false);
    controller->save_session(nowhere, {folder.path("a.pelo")});
    errors.clear();
    EXPECT_FALSE(finish_saves());
    EXPECT_EQ(a->filename, folder.path("a.pelo"));
    EXPECT_TRUE(finish_saves());  // the user knows
    // Errors travel through the event queue, so they may need more rounds to arrive. The session
    // comes first because its null pointer sorts before the patch's in the set.
    EXPECT_TRUE(run_until([&] { return errors.find("is saved: the session /a") != errors.npos; }));
    for (const char* failed : {"Could not save the patch /a to ", "write to session file "}) {
      EXPECT_NE(errors.find(std::string(failed) + nowhere), errors.npos) << errors;
    }
  }
  controller->save_patch_as(a, "/dev/full", false);
  controller->save_patch_as(a, folder.path("b.pelo"), false);
  EXPECT_TRUE(finish_saves()) << "the second save has made up for the first";
}

TEST_F(ControllerTest, TakesFiveEventsAtATime) {
  std::string order;
  // Eight events take two rounds, 5 and 3; the third call finds nothing and must add nothing.
  for (int i = 0; i < 8; i++) controller->report(std::to_string(i));
  const auto note = [&](const Event& event) { order += std::get<ErrorEvent>(event).text; };
  controller->process_events(note);
  EXPECT_EQ(order, "01234");
  controller->process_events(note);
  controller->process_events(note);
  EXPECT_EQ(order, "01234567");
}

TEST(EventQueue, TellsOnceWhenSomethingIsLost) {
  // With room for two, /1 and /2 stay and /3 and /4 are lost, which one error reports ahead of the
  // rest. Taking /1 out makes room for /5, but /6 is lost without a second error.
  EventQueue queue(2);
  for (const char* path : {"/1", "/2", "/3", "/4"}) queue.push(PatchEnabledEvent{path});
  EXPECT_TRUE(std::holds_alternative<ErrorEvent>(*queue.pop()));
  EXPECT_EQ(std::get<PatchEnabledEvent>(*queue.pop()).path, "/1");
  queue.push(PatchEnabledEvent{"/5"});
  queue.push(PatchEnabledEvent{"/6"});
  EXPECT_EQ(std::get<PatchEnabledEvent>(*queue.pop()).path, "/2");
  EXPECT_EQ(std::get<PatchEnabledEvent>(*queue.pop()).path, "/5");
  EXPECT_FALSE(queue.pop());
}

TEST(EventQueue, KeepsOneValueForEachControl) {
  EventQueue queue;
  const auto turn = [&](const char* port, float value) {
    queue.push(ControlChangeEvent{{port, value}});
  };
  // The 3 takes the place of the 1, ahead of /b. The event for /p ends that: values after it start
  // a new entry, so a change never moves ahead of other news. Four events remain: /a3, /b2, /p and
  // /a5.
  turn("/a", 1);
  turn("/b", 2);
  turn("/a", 3);
  queue.push(PatchEnabledEvent{"/p"});
  turn("/a", 4);
  turn("/a", 5);
  EXPECT_EQ(queue.size(), 4u);
  std::string order;
  while (const auto event = queue.pop()) {
    const auto* change = std::get_if<ControlChangeEvent>(&*event);
    order += change ? change->control.port_path + std::to_string(int(change->control.value)) : " ";
  }
  EXPECT_EQ(order, "/a3/b2 /a5");
}

TEST(GtkClientHooks, DropsOnlyTheIgnoredControl) {
  GtkClientHooks hooks;
  hooks.control_change({"/p/osc/freq", 1});
  // The value 1 is already queued and stays. The path must match in full, so freq2 passes although
  // it begins with the ignored name.
  hooks.set_ignored_port("/p/osc/freq");
  hooks.control_change({"/p/osc/freq", 2});
  hooks.control_change({"/p/osc/freq2", 3});
  EXPECT_EQ(std::get<ControlChangeEvent>(*hooks.events.pop()).control.value, 1);
  EXPECT_EQ(std::get<ControlChangeEvent>(*hooks.events.pop()).control.value, 3);
  EXPECT_FALSE(hooks.events.pop());
}

}  // namespace
