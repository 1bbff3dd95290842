/*
 * Runs the OSC controller against a fake engine in both directions. Calls on the controller become
 * messages that the engine records with their ids; notices from the engine come back through the
 * client hooks, which write them to a log, one line each. The hooks run in a thread of the
 * controller, so the tests wait for a last line or a last request before they compare the whole
 * text. Further tests cover waiting for an answer that is refused, late or never given, and what
 * happens when the engine is gone.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <mutex>
#include <regex>
#include <thread>

#include "basics/number_text.h"
#include "support/wait_for.h"
#include "synthclient/library/osc_controller.hh"
#include "synthclient/testing/fake_engine.h"

using namespace LibPeloClient;
using namespace std::chrono_literals;

namespace {

/// One line for each thing that the library tells.
class HooksLog : public ClientHooks {
 public:
  // Returns a copy, since the controller's thread may append to the text as soon as the lock is
  // gone.
  std::string text() const {
    std::lock_guard lock(mutex_);
    return text_;
  }
  /// Until it is released, whoever has something to tell is kept waiting.
  std::unique_lock<std::mutex> hold() const { return std::unique_lock(mutex_); }
  // The line break belongs to the search, so that a line ending in "19" isn't found in one ending
  // in "199".
  bool wait_for(const std::string& line) const {
    return house::WaitFor([&] { return text().find(line + "\n") != std::string::npos; });
  }

 private:
  template <typename... Text>
  void log(const Text&... text) {
    // One lock for all pieces keeps a line whole: a reader sees it with its line break or not at
    // all.
    std::lock_guard lock(mutex_);
    ((text_ += text), ...) += '\n';
  }
  // Gives for example "/p/n/a control in logarithmic 0.5 in 0.0...1.0": path, type, direction,
  // hint, value and the user's range.
  static std::string line_of(const PortModel& port) {
    // The enum values of the port serve as indices, so the order here must be that of the enums in
    // PortModel.
    constexpr const char *kTypes[] = {"control", "audio", "unknown"},
                         *kDirections[] = {"in", "out"},
                         *kHints[] = {"", " integer", " toggle", " logarithmic"};
    return port.path + " " + kTypes[port.type] + " " + kDirections[port.direction] +
           kHints[port.hint] + " " + NumberText(port.value, 1) + " in " +
           NumberText(port.user_min, 1) + "..." + NumberText(port.user_max, 1);
  }

  void error(const std::string& text) override { log("error ", text); }
  void engine_enabled() override { log("engine enabled"); }
  void engine_disabled() override { log("engine disabled"); }
  void new_patch(std::shared_ptr<PatchModel> patch) override {
    log("patch ", patch->path(), " ", std::to_string(patch->polyphony), " ",
        plugin_type_name(patch->plugin->type));
  }
  void new_port(std::shared_ptr<PortModel> port) override { log("port ", line_of(*port)); }
  void port_removal(const std::string& path) override { log("no port ", path); }
  void patch_destruction(const std::string& path) override { log("no patch ", path); }
  void patch_enabled(const std::string& path) override { log("enabled ", path); }
  void patch_disabled(const std::string& path) override { log("disabled ", path); }
  void new_node(std::shared_ptr<NodeModel> node) override {
    // The ports go into the line of their node, so the log shows whether a node is told together
    // with its ports or ahead of them.
    std::string ports;
    for (auto& port : node->ports) ports += ", " + line_of(*port);
    log("node ", node->path(), node->polyphonic() ? " polyphonic " : " ",
        plugin_type_name(node->plugin->type), " ", node->plugin->library_name, " ",
        node->plugin->plugin_label, ports);
  }
  void node_removal(const std::string& path) override { log("no node ", path); }
  void object_renamed(const std::string& old_path, const std::string& new_path) override {
    log("renamed ", old_path, " ", new_path);
  }
  void connection(const ConnectionModel& connection) override {
    log("connection ", connection.source, " ", connection.destination);
  }
  void disconnection(const std::string& source, const std::string& destination) override {
    log("no connection ", source, " ", destination);
  }
  void metadata_update(const MetadataModel& metadata) override {
    log("metadata ", metadata.path, " ", metadata.key, " = ", metadata.value);
  }
  void control_change(const ControlModel& control) override {
    log("control ", control.port_path, " ", NumberText(control.value, 1));
  }
  void new_plugin(std::shared_ptr<const PluginModel> plugin) override {
    log("plugin ", plugin_type_name(plugin->type), " ", plugin->library_name, " ",
        plugin->plugin_label, " ", plugin->name);
  }

  // Mutable because text() and hold() are const and lock it too.
  mutable std::mutex mutex_;
  std::string text_;
};

struct Osc : testing::Test {
  Osc() {
    controller.attach(engine.url(), 0);
    controller.register_client(0);
    controller.disable();
    const int last = 1000;  // whose answer comes behind all others
    // The awaited id is set before the ping goes out; set afterwards, it could miss an answer that
    // has already come in on the other thread.
    controller.set_wait_response_id(last);
    controller.ping(last);
    controller.wait_for_response(1min);
    // From here the engine's list holds just the requests of the test itself. The log, however,
    // already has its first line, "engine disabled".
    engine.forget_requests();
  }
  /// With "URL" for the client's.
  std::string requests() const {
    std::string lines;
    for (const FakeEngine::Request& request : engine.requests()) {
      // The client's address has a port that can differ from run to run, so it is replaced before
      // the texts are compared.
      lines += std::to_string(request.id) + " " +
               std::regex_replace(request.text, std::regex("osc.udp://[^ ]*:[0-9]+/"), "URL") +
               "\n";
    }
    return lines;
  }

  FakeEngine engine;
  HooksLog log;
  // Declared last and so destroyed first: the controller holds a pointer to the log and must not
  // outlive it.
  OSCController controller{&log};
};

TEST_F(Osc, SendsWhatTheEngineExpects) {
  // Calls with an id of their own, such as 40 here, don't use up a number of the automatic count:
  // the next message gets 1, and after 4 and the given 41 and 42 the count goes on with 5.
  controller.register_client(40);
  controller.unregister_client();
  controller.activate();
  controller.deactivate();
  controller.enable();
  controller.load_plugins(41);
  controller.create_patch(PatchModel("/p", 4), 42);
  controller.enable_patch("/p");
  controller.disable_patch("/p");
  NodeModel node("/p/n");
  node.set_polyphonic(true);
  node.plugin =
      std::make_shared<PluginModel>(PluginModel{PluginModel::DSSI, "organ.so", "organ", ""});
  controller.create_node(node, 43);
  controller.connect("/p/n/a", "/p/m/b");
  controller.disconnect("/p/n/a", "/p/m/b");
  controller.disconnect_all("/p/n");
  controller.set_port_value("/p/n/a", 0.5);
  // With three arguments the integer in the middle is sent ahead of the value, as "3 -1.000000".
  controller.set_port_value("/p/n/a", 3, -1);
  // A preset has no message of its own. Each of its controls becomes one set_port_value_slow, in
  // the order of the list.
  controller.set_preset({"default", "/p", {{"/p/n/a", 1}, {"/p/n/b", 2}}});
  controller.midi_learn("/p/n");
  // Two of these keys concern the plugin too, so each is sent twice: first to the plugin's own
  // address below /dssi, listed with the id -1, then as metadata. The configure key loses its
  // prefix, "dssi-configure--gain" becoming "gain", and "1/7" is split into the numbers 1 and 7.
  node.metadata = {{"dssi-configure--gain", "0.5"}, {"dssi-program", "1/7"}, {"x", "y"}};
  controller.set_all_metadata(node);
  controller.set_metadata("/p/n", "dssi-program", "12");
  controller.request_port_value("/p/n/a");
  controller.request_plugins();
  controller.request_all_objects(44);
  controller.rename("/p/n", "m");
  controller.destroy_node("/p/m");
  controller.destroy_patch("/p");
  controller.quit();
  // Quit was sent last, so the list is complete once it has arrived.
  ASSERT_TRUE(engine.wait_for("/pelo/engine/quit"));
  EXPECT_EQ(requests(), R"(40 /pelo/engine/register_client URL
1 /pelo/engine/unregister_client URL
2 /pelo/engine/activate
3 /pelo/engine/deactivate
4 /pelo/engine/enable
41 /pelo/engine/load_plugins
42 /pelo/synth/create_patch /p 4
5 /pelo/synth/enable_patch /p
6 /pelo/synth/disable_patch /p
43 /pelo/synth/create_node /p/n DSSI organ.so organ 1
7 /pelo/synth/connect /p/n/a /p/m/b
8 /pelo/synth/disconnect /p/n/a /p/m/b
9 /pelo/synth/disconnect_all /p/n
10 /pelo/synth/set_port_value /p/n/a 0.500000
11 /pelo/synth/set_port_value /p/n/a 3 -1.000000
12 /pelo/synth/set_port_value_slow /p/n/a 1.000000
13 /pelo/synth/set_port_value_slow /p/n/b 2.000000
14 /pelo/midi/learn /p/n
-1 /dssi/p/n/configure gain 0.5
15 /pelo/metadata/set /p/n dssi-configure--gain 0.5
-1 /dssi/p/n/program 1 7
16 /pelo/metadata/set /p/n dssi-program 1/7
17 /pelo/metadata/set /p/n x y
-1 /dssi/p/n/program 12 12
18 /pelo/metadata/set /p/n dssi-program 12
19 /pelo/request/port_value URL /p/n/a
20 /pelo/request/plugins URL
44 /pelo/request/all_objects URL
21 /pelo/synth/rename /p/n m
22 /pelo/synth/destroy_node /p/m
23 /pelo/synth/destroy_patch /p
24 /pelo/engine/quit
)");
}

TEST_F(Osc, TellsWhatTheEngineTells) {
  // The value 0.5 and the range from 0 to 1 are the same for each port made here; the odd numbers
  // have a call of their own below.
  const auto port = [&](const char* path, const char* type, const char* direction,
                        const char* hint) {
    engine.notify("/pelo/new_port", {path, type, direction, hint, 0.5f, 0.f, 1.f});
  };
  engine.notify("/pelo/plugin", {"a.so", "label", "Name", "LADSPA"});
  // An unknown type doesn't lose the plugin: it is told with an empty type name, hence the two
  // spaces in the expected line.
  engine.notify("/pelo/plugin", {"a.so", "label", "Name", "VAST"});
  engine.notify("/pelo/engine_enabled");
  engine.notify("/pelo/new_patch", {"/p", 3});
  // The patch with the empty path is not told to the client.
  engine.notify("/pelo/new_patch", {"", 1});
  // A voice count below one is raised to 1.
  engine.notify("/pelo/new_patch", {"/q", -5});
  engine.notify("/pelo/patch_enabled", {"/p"});
  engine.notify("/pelo/patch_disabled", {"/p"});
  // An end without a node before it must do nothing.
  engine.notify("/pelo/new_node_end");
  // This node never gets its end. The next new_node takes its place, and the log must not mention
  // it.
  engine.notify("/pelo/new_node", {"/p/forgotten", 1, "DSSI", "b.so", "b"});
  engine.notify("/pelo/new_node", {"/p/n", 2, "DSSI", "b.so", "b"});
  for (int i = 0; i < 2; i++) {  // to a client that it has registered twice
    // The second notice of the same port is dropped: the node's line shows /p/n/a once.
    port("/p/n/a", "CONTROL", "INPUT", "LOGARITHMIC");
  }
  // An unknown hint counts as none.
  port("/p/n/b", "AUDIO", "OUTPUT", "?");
  engine.notify("/pelo/new_node_end");
  // After the end of the node a port is told by itself. The type is compared with its case, so
  // "audio" in small letters becomes "unknown".
  port("/p/c", "audio", "INPUT", "TOGGLE");
  // Numbers that aren't finite become 0, for the value as well as for the lower limit, and the 9
  // stays.
  engine.notify("/pelo/new_port", {"/p/d", "CONTROL", "INPUT", "INTEGER", NAN, -INFINITY, 9.f});
  engine.notify("/pelo/port_removal", {"/p/c"});
  engine.notify("/pelo/new_connection", {"/p/n/b", "/p/m/a"});
  engine.notify("/pelo/disconnection", {"/p/n/b", "/p/m/a"});
  // Bytes that can't be shown as text are moved to characters from U+EF00 on: the byte E9 becomes
  // U+EFE9, and 01 becomes U+EF01. This can be undone, so a name can be sent back unchanged.
  engine.notify("/pelo/metadata/update", {"/p/n", "k\xE9y", "v\x01"});
  engine.notify("/pelo/control_change", {"/p/n/a", 2});  // an integer for a float
  // With its value missing the message is dropped whole, so the log has a single control line.
  engine.notify("/pelo/control_change", {"/p/n/a"});     // misses one
  engine.notify("/pelo/object_renamed", {"/p/n", "/p/m"});
  engine.notify("/pelo/node_removal", {"/p/m"});
  engine.notify("/pelo/patch_destruction", {"/p"});
  engine.notify("/pelo/response/error", {99, "No!"});
  // The error was sent last; when it is in the log, all notices before it have been handled.
  ASSERT_TRUE(log.wait_for("error No!"));
  EXPECT_EQ(log.text(), R"(engine disabled
plugin LADSPA a.so label Name
plugin  a.so label Name
engine enabled
patch /p 3 Patch
patch /q 1 Patch
enabled /p
disabled /p
node /p/n DSSI b.so b, /p/n/a control in logarithmic 0.5 in 0.0...1.0, /p/n/b audio out 0.5 in 0.0...1.0
port /p/c unknown in toggle 0.5 in 0.0...1.0
port /p/d control in integer 0.0 in 0.0...9.0
no port /p/c
connection /p/n/b /p/m/a
no connection /p/n/b /p/m/a
)"
                        "metadata /p/n k\uEFE9y = v\uEF01"
                        R"(
control /p/n/a 2.0
renamed /p/n /p/m
no node /p/m
no patch /p
error No!
)");
  // What became readable goes back as it came.
  controller.set_metadata("/p/n", "k\uEFE9y", "v\uEF01");
  EXPECT_TRUE(engine.wait_for("/pelo/metadata/set /p/n k\xE9y v\x01"));
}

TEST_F(Osc, LosesNoNoticeOfAFloodHoweverSlowTheProgramIs) {
  constexpr int kNotices = 2000;
  // With the log's mutex held here, the first hook gets stuck, and the controller has to store the
  // notices that follow.
  auto program = log.hold();
  for (int i = 0; i < kNotices; i++) {
    engine.notify("/pelo/plugin", {"l", "x", std::to_string(i), "LADSPA"});
    // Sends 20 batches of 100 and lets the engine catch up after each, while the hook is still
    // stuck.
    if (i % 100 == 99) engine.wait_until_taken();
  }
  program.unlock();
  EXPECT_TRUE(log.wait_for("plugin LADSPA l x " + std::to_string(kNotices - 1)));
  // The one extra line is "engine disabled", from the fixture.
  EXPECT_EQ(std::ranges::count(log.text(), '\n'), 1 + kNotices);
}

TEST_F(Osc, WaitsForTheRightAnswer) {
  using Answer = OSCController::Answer;
  testing::internal::CaptureStderr();
  controller.set_wait_response_id(7);
  // Answers to the ids 5 and 6 must neither end the wait nor count as its result, not even the
  // error.
  engine.notify("/pelo/response/ok", {5});
  engine.notify("/pelo/response/error", {6, "no"});
  engine.notify("/pelo/response/ok", {7});
  EXPECT_EQ(controller.wait_for_response(1min), Answer::OK);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[OSCController] Waiting for response 7: ... received.\n");

  engine.refuse("/pelo/synth/create_patch /p");
  controller.set_wait_response_id(8);
  controller.create_patch(PatchModel("/p", 1), 8);
  EXPECT_EQ(controller.wait_for_response(1min), Answer::REFUSED);

  // One Answers object can be shared by several requests. It counts those still open in missing,
  // and refused tells whether one of them failed.
  const auto answers = std::make_shared<Answers>();
  controller.connect("/p/a", "/p/b", answers);
  controller.enable_patch("/p", answers);
  EXPECT_TRUE(house::WaitFor([&] { return answers->missing == 0; }));
  EXPECT_FALSE(answers->refused);
  // create_patch takes an id, not the Answers; next_id() links the two, so the reply is counted
  // all the same.
  controller.create_patch(PatchModel("/p", 1), controller.next_id(answers));
  EXPECT_TRUE(house::WaitFor([&] { return answers->missing == 0; }));
  EXPECT_TRUE(answers->refused);

  // Only this answer is lost: the engine has given all others meanwhile.
  const int late = controller.next_id(answers);
  controller.set_wait_response_id(9);
  // Runs in a thread because it blocks while the late answer is outstanding. Once that has come, 9
  // is the only one missing, and the wait must end long before its hour.
  std::thread wait([&] { EXPECT_EQ(controller.wait_for_response(0s, 1h), Answer::NONE); });
  engine.notify("/pelo/response/ok", {late});
  wait.join();

  // The engine has died.
  engine.set_silent(true);
  controller.set_wait_response_id(9);
  EXPECT_EQ(controller.wait_for_response(0s), Answer::NONE);
  controller.set_wait_response_id(9);
  controller.load_plugins(9);
  // give_up() has to come from another thread, since this one is caught in the wait below for up
  // to an hour.
  std::thread end([&] { controller.give_up(); });
  EXPECT_EQ(controller.wait_for_response(1h), Answer::NONE);
  end.join();
  controller.set_wait_response_id(10);
  // Giving up lasts: a wait that begins afterwards also returns at once.
  EXPECT_EQ(controller.wait_for_response(1h), Answer::NONE);
  EXPECT_FALSE(controller.find_engine());
  controller.ping();
  controller.ping();
  EXPECT_EQ(controller.unanswered_pings(), 2);
}

TEST(OscController, NoticesAtOnceWhenTheEngineHasEnded) {
  auto engine = std::make_unique<FakeEngine>();
  OSCController controller;
  controller.attach(engine->url(), 0);
  controller.set_wait_response_id(1000);
  controller.ping(1000);
  EXPECT_EQ(controller.wait_for_response(1min), OSCController::Answer::OK);
  EXPECT_EQ(controller.unanswered_pings(), 0);
  // Closes the engine's port, so that the next ping reaches nobody.
  engine.reset();
  controller.ping();
  // A single ping is enough: the count jumps to kNobodyThere when the system reports that nobody
  // listens, instead of growing by one for each ping.
  EXPECT_TRUE(
      house::WaitFor([&] { return controller.unanswered_pings() >= OSCController::kNobodyThere; }));
  // Even with this request open the wait below must not last its hour, since no answer can come
  // any more.
  controller.enable_patch("/p", std::make_shared<Answers>());
  controller.set_wait_response_id(1001);
  EXPECT_EQ(controller.wait_for_response(0s, 1h), OSCController::Answer::NONE);
}

TEST(OscController, EndsTheProgramWhenItCantConnect) {
  // The first is no address, the second has no port, and the third asks for TCP. Each attempt runs
  // in a child process, so the exit doesn't end the tests.
  for (const char* url : {"nonsense", "osc.udp://localhost", "osc.tcp://localhost:9"}) {
    EXPECT_EXIT(OSCController().attach(url, 0), testing::ExitedWithCode(1),
                "Unable to connect, aborting.");
  }
  // The address is fine this time, but 65536 is one above the highest port, so the listener can't
  // start.
  EXPECT_EXIT(OSCController().attach("osc.udp://localhost:9", 65536), testing::ExitedWithCode(1),
              "Could not start OSC listener.  Aborting.");
}

}  // namespace
