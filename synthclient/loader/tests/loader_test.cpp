/*
 * Runs the pelo_patch_loader program itself against a FakeEngine and judges it by its exit status,
 * its output and the requests that reach the engine. The tests write patch files into a scratch
 * folder and mostly start the program with the fixture's command line, which points it to the fake
 * engine. The engine outlives the separate runs within a test, so what one run created is still
 * there for the next.
 */
#include <gtest/gtest.h>

#include "support/command.h"
#include "support/scratch_folder.h"
#include "support/wait_for.h"
#include "synthclient/testing/fake_engine.h"

namespace {

struct Loader : testing::Test {
  /// Without the program's own URL, and without what it says of patches that are complete, which
  /// comes when the engine has answered.
  std::string requests() const {
    std::string lines;
    for (const FakeEngine::Request& request : engine.requests()) {
      if (request.text.ends_with(" partly-loaded-file ")) continue;
      // Also true of unregister_client. Both are cut at the first space, which drops the URL.
      const bool has_url = request.text.find("register_client") != std::string::npos;
      lines += (has_url ? request.text.substr(0, request.text.find(' ')) : request.text) + "\n";
    }
    return lines;
  }

  house::ScratchFolder folder;
  FakeEngine engine;
  // `engine` must be declared before this, as its URL is used here. The space at the end lets
  // tests append file names.
  const std::string program = "pelo_patch_loader -u " + engine.url() + " ";
};

// The expected requests pin down the order, nodes before connections before port values, and these
// choices: the polyphony 3 that the outer file gives its subpatch wins over the 7 in inner.pelo,
// and the name "inner" over "other"; the values of the preset "default" are sent and those of
// "loud" aren't; "440.5 Hz" is read as 440.5; a "/" in a port's name becomes "-".
TEST_F(Loader, ReplaysPatchFiles) {
  const std::string inner = folder.write("inner.pelo", R"(<patch>
  <name>other</name>
  <polyphony>7</polyphony>
</patch>
)");
  const std::string file = folder.write("synth.pelo", R"(<patch>
  <control>
    <node-name>osc</node-name>
    <port-name>Fine/Tune</port-name>
    <value>-1</value>
  </control>
  <preset>
    <name>default</name>
    <control>
      <node-name>osc</node-name>
      <port-name>Frequency</port-name>
      <value>440.5 Hz</value>
    </control>
    <control>
      <port-name>Volume</port-name>
      <value>1</value>
    </control>
  </preset>
  <preset>
    <name>loud</name>
    <control>
      <port-name>Volume</port-name>
      <value>99</value>
    </control>
  </preset>
  <connection>
    <source-node>osc</source-node>
    <source-port>L/R</source-port>
    <destination-node>inner</destination-node>
    <destination-port>In</destination-port>
  </connection>
  <subpatch>
    <name>inner</name>
    <filename>inner.pelo</filename>
    <polyphony>3</polyphony>
    <module-x>5</module-x>
  </subpatch>
  <node>
    <name>osc</name>
    <polyphonic>true</polyphonic>
    <type>DSSI</type>
    <plugin-label>saw</plugin-label>
    <library-name>saw.so</library-name>
    <port>
      <name>Frequency</name>
      <user-min>20</user-min>
      <user-max>2000.5</user-max>
    </port>
    <dssi-program>
      <bank>1</bank>
      <program>7</program>
    </dssi-program>
    <module-x>10</module-x>
  </node>
  <name>synth</name>
  <polyphony>8</polyphony>
</patch>
)");
  // Relative names on the command line must still give the paths that `write` returned. The second
  // file doesn't exist, which makes the status 1 without spoiling the first.
  const house::Outcome outcome =
      house::Run("cd " + folder.path() + " && " + program + "synth.pelo none.pelo");
  EXPECT_EQ(outcome.status, 1) << outcome.output;
  // The engine takes requests on a thread of its own, so the last may be recorded after the
  // program has ended.
  EXPECT_TRUE(house::WaitFor([&] { return requests().ends_with("/unregister_client\n"); }));
  EXPECT_EQ(requests(), R"(/pelo/engine/activate
/pelo/engine/register_client
/pelo/engine/load_plugins
/pelo/synth/create_patch /synth 1
/pelo/metadata/set /synth partly-loaded-file )" +
                            file + R"(
/pelo/metadata/set /synth file-digest 4030811074870166237
/pelo/metadata/set /synth filename )" +
                            file + R"(
/pelo/synth/create_node /synth/osc DSSI saw.so saw 1
/dssi/synth/osc/program 1 7
/pelo/metadata/set /synth/osc dssi-program 1/7
/pelo/metadata/set /synth/osc module-x 10
/pelo/metadata/set /synth/osc/Frequency user-min 20.000000
/pelo/metadata/set /synth/osc/Frequency user-max 2000.500000
/pelo/synth/create_patch /synth/inner 3
/pelo/metadata/set /synth/inner partly-loaded-file )" +
                            inner + R"(
/pelo/metadata/set /synth/inner file-digest 16114743113591964855
/pelo/metadata/set /synth/inner filename )" +
                            inner + R"(
/pelo/metadata/set /synth/inner module-x 5
/pelo/synth/enable_patch /synth/inner
/pelo/synth/connect /synth/osc/L-R /synth/inner/In
/pelo/synth/set_port_value_slow /synth/osc/Frequency 440.500000
/pelo/synth/set_port_value_slow /synth/Volume 1.000000
/pelo/synth/set_port_value_slow /synth/osc/Fine-Tune -1.000000
/pelo/synth/enable_patch /synth
/pelo/engine/unregister_client
)");
}

// A patch is marked with its file's name at first and with an empty value once it is complete. A
// refused port value still lets it count as complete, though the status is 1; a refused node
// leaves the mark in place.
TEST_F(Loader, TellsOthersWhetherAPatchIsComplete) {
  const std::string file =
      folder.write("p.pelo", R"(<patch><name>p</name><node><name>a</name></node>
    <control><node-name>a</node-name><port-name>b</port-name><value>1</value></control></patch>)");
  EXPECT_EQ(house::Run(program + file).status, 0);
  EXPECT_TRUE(engine.wait_for("/pelo/metadata/set /p partly-loaded-file " + file));
  EXPECT_TRUE(engine.wait_for("/pelo/metadata/set /p partly-loaded-file "));
  // Else the later waits would be met by the first run's requests.
  engine.forget_requests();
  engine.destroy_patch("/p");                         // else the name is taken
  engine.refuse("/pelo/synth/set_port_value_slow ");  // no port of that name any more
  EXPECT_EQ(house::Run(program + file).status, 1);
  EXPECT_TRUE(engine.wait_for("/pelo/metadata/set /p partly-loaded-file "));
  engine.forget_requests();
  engine.destroy_patch("/p");
  // The refusal of port values stays in force beside this one.
  engine.refuse("/pelo/synth/create_node ");
  EXPECT_EQ(house::Run(program + file).status, 1);
  for (const FakeEngine::Request& request : engine.requests()) {
    EXPECT_NE(request.text, "/pelo/metadata/set /p partly-loaded-file ");
  }
}

// a.pelo is never written. The outer patch must be enabled all the same.
TEST_F(Loader, SaysWhenAPartIsMissing) {
  const std::string file = folder.write("p.pelo",
                                        "<patch><name>p</name><subpatch><name>a</"
                                        "name><filename>a.pelo</filename></subpatch></patch>");
  EXPECT_EQ(house::Run(program + file).status, 1);
  EXPECT_TRUE(engine.wait_for("/pelo/synth/enable_patch /p"));
}

TEST_F(Loader, SaysWhenTheEngineRefuses) {
  const std::string file = folder.write("p.pelo", "<patch><name>p</name></patch>");
  EXPECT_EQ(house::Run(program + file).status, 0);
  // The first run's patch is still in the engine, since a client that leaves takes nothing with
  // it.
  const house::Outcome outcome = house::Run(program + file);
  EXPECT_EQ(outcome.status, 1);
  EXPECT_NE(outcome.output.find("/p already exists.\n"), std::string::npos);
  EXPECT_EQ(house::Run(program).status, 0);
}

TEST_F(Loader, ReadsItsOptions) {
  const std::string name =
      "pelo_patch_loader - A command line patch loading client for the Pelo realtime modular "
      "synthesizer";
  // 70000000 is above the highest port, 65535. 4294974296 is 2^32 + 7000, which would pass as port
  // 7000 if it were cut to 32 bits.
  const struct {
    const char* options;
    int status;
    std::string output;
  } kCases[] = {
      {"-V", 0, name + " 0.2.0\n"},
      {"--help", 0,
       name + " 0.2.0\n\nUsage: " + name +
           " [OPTIONS]... [FILES]...\n"
           "   -h         --help               Print help and exit\n"
           "   -V         --version            Print version and exit\n"
           "   -uSTRING   --engine-url=STRING  Pelo engine URL to connect to\n"
           "   -pINT      --client-port=INT    Client port to listen on\n"},
      {"-u a --engine-url=b", 1, name + ": `--engine-url' (`-u') option given more than once\n"},
      {"-p 1 -p 2", 1, name + ": `--client-port' (`-p') option given more than once\n"},
      {"-p 70000000 -u x", 1, "[OSCController] Could not start OSC listener.  Aborting.\n"},
      {"-p 4294974296 -u x", 1, "[OSCController] Could not start OSC listener.  Aborting.\n"},
  };
  // Started without the fixture's `program`, whose own -u would get in the way of these cases.
  for (auto& [options, status, output] : kCases) {
    const house::Outcome outcome = house::Run("pelo_patch_loader " + std::string(options));
    EXPECT_EQ(outcome.status, status) << options;
    EXPECT_EQ(outcome.output, output) << options;
  }
  EXPECT_EQ(house::Run("pelo_patch_loader --nonsense").status, 1);
}

}  // namespace
