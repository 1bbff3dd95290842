/*
 * Saves patches to files and loads them into a fake engine, with the librarian in between. The
 * saving tests need no engine: they build models by hand, save them to a scratch folder and read
 * the files back. The loading tests write patch files, let the librarian turn them into requests,
 * and look at the engine's list or at a mirror that rebuilds the patch from the engine's notices.
 * As notices come later than the calls, they wait for the answer to a last ping. Several tests
 * break off a save or a load halfway to see what is left.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <mutex>
#include <thread>

#include "support/process.h"
#include "support/scratch_folder.h"
#include "support/wait_for.h"
#include "synthclient/library/patch_librarian.hh"
#include "synthclient/library/patch_reader.hh"
#include "synthclient/testing/fake_engine.h"

using namespace LibPeloClient;
using namespace std::chrono_literals;

namespace {

/// Keeps what the engine tells in a patch, as a client with windows does.
class Mirror : public EmptyClientHooks {
 public:
  // Waits until the patch is there and enabled, then looks it up again under the lock. When the
  // time runs out the result can be null or a patch that isn't enabled yet.
  std::shared_ptr<PatchModel> wait_for(const std::string& patch) {
    house::WaitFor([&] {
      std::lock_guard lock(mutex_);
      const auto found = std::dynamic_pointer_cast<PatchModel>(find(patch));
      return found && found->enabled;
    });
    std::lock_guard lock(mutex_);
    return std::dynamic_pointer_cast<PatchModel>(find(patch));
  }
  std::string errors() {
    std::lock_guard lock(mutex_);
    return errors_;
  }

 private:
  // Goes up to the root and down again: for "/p/n" it finds "/p" in the root, then "n" in that. A
  // missing parent, or one that is no patch, gives null. The caller must hold the mutex, which
  // can't be locked twice by one thread.
  std::shared_ptr<NodeModel> find(const std::string& path) {
    if (path.empty()) return root_;
    const auto parent = std::dynamic_pointer_cast<PatchModel>(find(parent_path(path)));
    return parent ? parent->get_node(last_path_component(path)) : nullptr;
  }
  // For paths that must already be there as patches; the cast throws for a plain node. Like
  // find(), it relies on the caller's lock.
  PatchModel& patch(const std::string& path) { return dynamic_cast<PatchModel&>(*find(path)); }
  // Null if there is no such port. metadata_update() uses this to tell the path of a port from
  // that of a node.
  PortModel* port(const std::string& path) {
    const auto node = find(parent_path(path));
    if (!node) return nullptr;
    for (auto& port : node->ports) {
      if (port->path == path) return port.get();
    }
    return nullptr;
  }

  void error(const std::string& text) override {
    std::lock_guard lock(mutex_);
    errors_ += text + "\n";
  }
  // A patch is added like any other node. It takes no lock here, because new_node() does.
  void new_patch(std::shared_ptr<PatchModel> patch) override { new_node(std::move(patch)); }
  void new_node(std::shared_ptr<NodeModel> node) override {
    std::lock_guard lock(mutex_);
    patch(parent_path(node->path())).add_node(node);
  }
  void patch_enabled(const std::string& path) override {
    std::lock_guard lock(mutex_);
    patch(path).enabled = true;
  }
  void connection(const ConnectionModel& connection) override {
    std::lock_guard lock(mutex_);
    // Goes up twice from the port: "/p/n/out" gives "/p/n", then "/p", the patch that holds the
    // cable.
    patch(parent_path(parent_path(connection.source))).add_connection(connection);
  }
  void control_change(const ControlModel& control) override {
    std::lock_guard lock(mutex_);
    if (PortModel* found = port(control.port_path)) found->value = control.value;
  }
  void metadata_update(const MetadataModel& metadata) override {
    std::lock_guard lock(mutex_);
    // For a port, a key other than user-min is taken for the upper limit.
    if (PortModel* found = port(metadata.path)) {
      (metadata.key == "user-min" ? found->user_min : found->user_max) =
          leading_number(metadata.value);
    } else if (metadata.key == "filename") {
      // The file name has a field of its own, which a later save reads; it doesn't belong to the
      // other metadata.
      patch(metadata.path).filename = metadata.value;
    } else {
      find(metadata.path)->metadata[metadata.key] = metadata.value;
    }
  }

  // Guards the tree and the errors, since the hooks run in the controller's thread while the test
  // reads.
  std::mutex mutex_;
  // Stands for the engine's outermost patch with the empty path, so that "/p" has a parent to be
  // added to.
  std::shared_ptr<PatchModel> root_ = std::make_shared<PatchModel>("", 1);
  std::string errors_;
};

// Sets the name of the file without looking at it. Tests that ask whether a file has changed call
// set_file() instead.
std::shared_ptr<PatchModel> make_patch(const std::string& path, const std::string& filename = {}) {
  auto patch = std::make_shared<PatchModel>(path, 1);
  patch->plugin = std::make_shared<PluginModel>(PluginModel{PluginModel::Patch, {}, {}, {}});
  patch->filename = filename;
  return patch;
}

/// Saves without an engine.
struct PatchSaving : testing::Test {
  /// What the file says about its subpatches' files.
  std::string filenames(const std::string& file) const {
    const std::string text = folder.read(file);
    std::string names;
    // Each round looks for the next tag from where the last one ended; the loop is over when
    // find() returns npos.
    for (size_t at = 0; (at = text.find("<filename>", at)) != text.npos;) {
      // Steps over the ten characters of "<filename>", to the name that reaches up to the next
      // "<".
      at += 10;
      names += text.substr(at, text.find('<', at) - at) + " ";
    }
    return names;
  }

  house::ScratchFolder folder;
  Mirror hooks;
  // Never attached to an engine: the librarian wants a controller, but saving sends nothing.
  OSCController nobody;
  PatchLibrarian librarian{"", nobody, hooks};
};

TEST_F(PatchSaving, WritesSubpatchesWhereTheyAreLookedFor) {
  // An "@" stands for the scratch folder. A file inside the parent's folder is kept, and written
  // if the save is recursive or the file is missing, as with lib/lost.pelo. One from elsewhere
  // gets a new place beside the parent. If the name there is taken by a file, a folder or the
  // parent itself, a number is added: taken.pelo becomes taken-2.pelo.
  const struct {
    const char *subpatch, *file;
    bool recursive;
    const char* stored;  ///< as the parent's file says
    bool written;
  } kCases[] = {
      {"sub", "", false, "sub.pelo", true},
      {"taken", "", false, "taken-2.pelo", true},
      {"taken", "", true, "taken-2.pelo", true},
      {"synth", "", true, "synth-2.pelo", true},
      {"sub", "@/p/lib/f.pelo", false, "lib/f.pelo", false},
      {"sub", "@/p/lib/f.pelo", true, "lib/f.pelo", true},
      {"sub", "@/p/lib/lost.pelo", false, "lib/lost.pelo", true},
      {"sub", "lib/f.pelo", false, "lib/f.pelo", false},
      {"sub", "nowhere/f.pelo", false, "f.pelo", true},
      {"sub", "@/pelo/f.pelo", false, "f.pelo", true},
      {"sub", "../taken.pelo", false, "taken-2.pelo", true},
      {"sub", "@/p/../f.pelo", false, "f.pelo", true},
      {"sub", "@/p/synth.pelo", false, "synth-2.pelo", true},
      {"sub", "@/p", false, "sub.pelo", true},
      {"sub", "@/p/folder.pelo", false, "folder-2.pelo", true},
      {"sub", "@/p/folder.pelo", true, "folder-2.pelo", true},
      {"..", "@/p/lib/..", false, "...pelo", true},
  };
  for (auto& [name, file, recursive, stored, written] : kCases) {
    SCOPED_TRACE(std::string(name) + " " + file + (recursive ? " recursive" : ""));
    // A new folder for each case, as a file left by one would change the names chosen in the next.
    house::ScratchFolder folder;
    std::filesystem::create_directories(folder.path("p/lib"));
    std::filesystem::create_directory(folder.path("p/folder.pelo"));
    // "pelo" begins like the parent's folder "p", so a plain comparison of the beginnings would
    // wrongly take pelo/f.pelo for a file inside it.
    std::filesystem::create_directory(folder.path("pelo"));
    for (const char* old : {"p/taken.pelo", "p/lib/f.pelo", "pelo/f.pelo"})
      folder.write(old, "old");

    const auto patch = make_patch("/synth");
    const auto subpatch =
        make_patch(std::string("/synth/") + name,
                   file[0] == '@' ? folder.path() + (file + 1) : std::string(file));
    patch->add_node(subpatch);
    EXPECT_TRUE(librarian.save_patch(*patch, folder.path("p/synth.pelo"), recursive));
    const std::string text = folder.read("p/synth.pelo");
    EXPECT_NE(text.find("<filename>" + std::string(stored) + "<"), text.npos) << text;
    // After the save the model knows the full path, though the parent's file holds the relative
    // one.
    EXPECT_EQ(subpatch->filename, folder.path("p/") + stored);
    // The text "old" is still there exactly when the save has left the file alone.
    EXPECT_EQ(folder.read("p/" + std::string(stored)) != "old", written);
    EXPECT_EQ(folder.read("pelo/f.pelo"), "old");
    EXPECT_EQ(folder.read("p/taken.pelo"), "old");
  }
}

// Saves under a new name in a folder where some names are in use, with subpatches that come from
// three folders.
TEST_F(PatchSaving, GivesNoTwoPatchesTheSameFile) {
  for (const char* name : {"x", "y", "p"}) std::filesystem::create_directory(folder.path(name));
  const auto patch = make_patch("/synth", folder.write("p/synth.pelo", "<patch/>"));
  patch->add_node(make_patch("/synth/a", folder.write("x/f.pelo", "<patch/>")));
  patch->add_node(make_patch("/synth/b", folder.write("y/f.pelo", "<patch/>")));
  patch->add_node(make_patch("/synth/c", folder.write("p/f.pelo", "<patch/>")));
  const auto d = make_patch("/synth/d");
  patch->add_node(d);
  d->add_node(make_patch("/synth/d/synth"));
  d->add_node(make_patch("/synth/d/d"));
  EXPECT_TRUE(librarian.save_patch(*patch, folder.path("p/new.pelo"), true));
  // c already has p/f.pelo and keeps it, although a and b come first; they are brought in from
  // other folders and get f-2 and f-3.
  EXPECT_EQ(filenames("p/new.pelo"), "f-2.pelo f-3.pelo f.pelo d.pelo ");
  // Inside d the name d.pelo belongs to the parent, and synth.pelo is an old file in the folder,
  // so both subpatches get a number.
  EXPECT_EQ(filenames("p/d.pelo"), "d-2.pelo synth-2.pelo ");
  EXPECT_EQ(folder.read("p/synth.pelo"), "<patch/>");
  // They keep them.
  EXPECT_TRUE(librarian.save_patch(*patch, folder.path("p/new.pelo"), true));
  // By now all these files exist, but they belong to the subpatches themselves, so no f-4.pelo may
  // appear.
  EXPECT_EQ(filenames("p/new.pelo"), "f-2.pelo f-3.pelo f.pelo d.pelo ");
}

TEST_F(PatchSaving, ReplacesNoSubpatchThatAnotherPatchHasSaved) {
  const std::string file = folder.write("voice.pelo", "<patch/>");
  const auto lead = make_patch("/lead"), pad = make_patch("/pad");
  for (auto& patch : {lead, pad}) {
    const auto voice = make_patch(patch->path() + "/voice");
    // set_file() also remembers what the file says. That is how pad notices later that voice.pelo
    // is no longer the one it knew.
    voice->set_file(file);
    patch->add_node(voice);
  }
  // lead is saved first and may replace voice.pelo; pad then finds it changed and moves to
  // voice-2.pelo. The second round shows that both keep their choice.
  for (int i = 0; i < 2; i++) {
    EXPECT_TRUE(librarian.save_patch(*lead, folder.path("lead.pelo"), true));
    EXPECT_TRUE(librarian.save_patch(*pad, folder.path("pad.pelo"), true));
    EXPECT_EQ(filenames("lead.pelo"), "voice.pelo ");
    EXPECT_EQ(filenames("pad.pelo"), "voice-2.pelo ");
  }
}

TEST_F(PatchSaving, TellsByWhatItSaysWhetherAFileHasChanged) {
  const auto patch = make_patch("/p"), other = make_patch("/other");
  const std::string file = folder.write("p.pelo", "<patch/>");
  patch->set_file(file);
  EXPECT_FALSE(patch->file_has_changed());
  const auto time = std::filesystem::last_write_time(file);
  EXPECT_TRUE(librarian.save_patch(*other, file, false));
  // With the old time put back, nothing but the contents can show the change.
  std::filesystem::last_write_time(file, time);
  EXPECT_TRUE(patch->file_has_changed());
  std::filesystem::remove(file);
  // A file that is gone doesn't count as changed, so there is nothing that a save could overwrite.
  EXPECT_FALSE(patch->file_has_changed());
  folder.write("p.pelo", "<patch/>");  // from a backup
  EXPECT_FALSE(patch->file_has_changed());
}

TEST_F(PatchSaving, TakesTheTextsOfAnotherClientUnlessTheUserHasChangedThem) {
  const auto patch = make_patch("/p");
  patch->set_file(
      folder.write("p.pelo", "<patch><author>Ann</author><description>old</description></patch>"));
  patch->author = "Ann";  // as it was loaded
  patch->description = "mine";
  // Plays the other client: it has written new texts to the same file, and its digest is what the
  // first client gets to know.
  const auto his = make_patch("/p");
  his->set_file(
      folder.write("p.pelo", "<patch><author>Bob</author><description>his</description></patch>"));
  // The digest arrives as metadata and tells the patch that the file on disk was saved by another
  // client of the same engine.
  patch->metadata[kFileDigest] = his->file_digest();
  // Compares three versions of each text. The author is still "Ann" as in the old file, so "Bob"
  // is taken over; the description "mine" differs from "old" and stays.
  take_saved_file(*patch);
  EXPECT_FALSE(patch->file_has_changed());
  EXPECT_TRUE(librarian.save_patch(*patch, folder.path("p.pelo"), false));
  const std::string text = folder.read("p.pelo");
  EXPECT_NE(text.find("<author>Bob</author>"), text.npos) << text;
  EXPECT_NE(text.find("<description>mine</description>"), text.npos) << text;
}

TEST_F(PatchSaving, NamesSubpatchesWithChangesThatItLeavesOut) {
  const auto patch = make_patch("/p");
  const auto deep = make_patch("/p/a/deep");
  patch->add_node(make_patch("/p/a"));
  patch->add_node(make_patch("/p/b"));
  dynamic_cast<PatchModel&>(*patch->get_node("a")).add_node(deep);
  const std::string file = folder.path("p.pelo");
  // The first save writes the files of the subpatches too, as there are none yet. The second has
  // nothing to write there and nothing to report.
  EXPECT_TRUE(librarian.save_patch(*patch, file, false));
  EXPECT_TRUE(librarian.save_patch(*patch, file, false));
  EXPECT_EQ(hooks.errors(), "");
  // A save without the subpatches now leaves this change out, and the message must name the patch
  // by its full path, two levels down.
  deep->description = "changed";
  EXPECT_TRUE(librarian.save_patch(*patch, file, false));
  EXPECT_NE(hooks.errors().find("subpatches: /p/a/deep. "), std::string::npos) << hooks.errors();
  const size_t told = hooks.errors().size();
  EXPECT_TRUE(librarian.save_patch(*patch, file, true));
  // A recursive save writes the change, so no further message may come.
  EXPECT_EQ(hooks.errors().size(), told);
}

TEST_F(PatchSaving, KeepsTextsThatTheModelDoesNotKnow) {
  const auto patch =
      make_patch("/p", folder.write("old.pelo",
                                    "<patch><author>A &amp; B</author><description>long"
                                    "</description></patch>"));
  // A text set to empty is to be removed from the file. The author was never set in the model, so
  // it is carried over from the old file.
  patch->description = "";
  EXPECT_TRUE(librarian.save_patch(*patch, folder.path("new.pelo"), false));
  EXPECT_NE(folder.read("new.pelo").find("<author>A &amp; B</author>"), std::string::npos);
  EXPECT_EQ(folder.read("new.pelo").find("description"), std::string::npos);
}

TEST_F(PatchSaving, ReportsMetadataThatItCantKeep) {
  const auto patch = make_patch("/p");
  const auto node = std::make_shared<NodeModel>("/p/n");
  node->plugin = std::make_shared<PluginModel>(PluginModel{PluginModel::Internal, {}, "in", {}});
  // Keys become names of XML elements, which rules out a space, a slash, a digit in front and an
  // empty name. "type" is valid, but the node already has an element of that name. The other two
  // can be kept.
  node->metadata = {{"a key", "1"},    {"1st", "2"}, {"a/b", "3"}, {"type", "4"},
                    {"xml:lang", "5"}, {"", "6"},    {"fine", "7"}};
  patch->add_node(node);
  EXPECT_TRUE(librarian.save_patch(*patch, folder.path("p.pelo"), false));
  // The save still succeeds. The messages come in the order of the keys, the empty one first.
  EXPECT_EQ(hooks.errors(), R"(The file of /p can't hold this metadata of /p/n:  = 6
The file of /p can't hold this metadata of /p/n: 1st = 2
The file of /p can't hold this metadata of /p/n: a key = 1
The file of /p can't hold this metadata of /p/n: a/b = 3
The file of /p can't hold this metadata of /p/n: type = 4
)");
  EXPECT_NE(folder.read("p.pelo").find("<fine>7</fine>"), std::string::npos);
}

TEST_F(PatchSaving, KeepsTheOldFilesWhenTheDiskIsFull) {
  const auto patch = make_patch("/p", folder.write("p.pelo", "<patch/>"));
  const auto subpatch = make_patch("/p/sub", folder.write("sub.pelo", "<patch/>"));
  // Too long for the limit of 4096 bytes below, while the parent's file would fit.
  subpatch->description = std::string(10000, 'x');
  patch->add_node(subpatch);
  rlimit limit;
  getrlimit(RLIMIT_FSIZE, &limit);
  // Going over the limit raises a signal that would end the program. When it is ignored, the write
  // fails with an error instead, as it does on a full disk.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  // Lowers the soft limit alone; with the hard one unchanged, the old value can be set again
  // afterwards.
  const rlimit small = {4096, limit.rlim_max};
  setrlimit(RLIMIT_FSIZE, &small);
  EXPECT_FALSE(librarian.save_patch(*patch, folder.path("p.pelo"), true));
  setrlimit(RLIMIT_FSIZE, &limit);
  std::signal(SIGXFSZ, handler);
  // The parent has to stay as well: a failure in one file must not leave the others half replaced.
  EXPECT_EQ(folder.read("p.pelo"), "<patch/>");
  EXPECT_EQ(folder.read("sub.pelo"), "<patch/>");
  EXPECT_EQ(hooks.errors(),
            "Could not save the patch /p/sub to " + folder.path("sub.pelo") + ": File too large\n");
}

TEST_F(PatchSaving, LosesNothingWhenItIsKilled) {
  const auto patch = make_patch("/p", folder.path("p.pelo"));
  patch->add_node(make_patch("/p/a", folder.path("a.pelo")));
  patch->add_node(make_patch("/p/b", folder.path("b.pelo")));
  // The length of the text depends on the turn, so the files of p and b change with each save; a
  // has nothing new.
  const auto save = [&](int turn) {
    for (PatchModel* each : {patch.get(), dynamic_cast<PatchModel*>(patch->get_node("b").get())}) {
      each->description = std::string(turn * 1000, 'x');
    }
    return librarian.save_patch(*patch, folder.path("p.pelo"), true);
  };
  // Makes sure that all three files exist before the first kill.
  ASSERT_TRUE(save(1));
  for (int i = 0; i < 20; i++) {
    house::Process saver([&] {
      // Runs in a child process until it is killed, with texts from 0 to 99000 characters.
      for (int turn = 0;; turn = (turn + 1) % 100) save(turn);
    });
    // Waits 0 to 19 milliseconds, so that the kill hits the save at different points.
    usleep(1000 * i);
    saver.End(SIGKILL);
    for (const char* file : {"p.pelo", "a.pelo", "b.pelo"}) {
      // A file that was cut off would lack this end, and a missing one would read as empty.
      EXPECT_TRUE(folder.read(file).ends_with("</patch>\n"));
    }
  }
}

/// Loads into a running engine.
struct PatchLoading : testing::Test {
  PatchLoading() {
    sender.attach(engine.url(), 0);
    // The id is set before the request, so that a quick answer isn't missed. Without the
    // registration the mirror would get no notices.
    sender.set_wait_response_id(0);
    sender.register_client(0);
    sender.wait_for_response(1min);
  }
  // Returns the path of the new patch, or an empty one if the load failed. The empty path and the
  // zero voices given here leave the name and the number of voices to the file.
  std::string load(const std::string& file) {
    PatchModel patch("", 0);
    patch.filename = file;
    const std::string path = librarian.load_patch(patch);
    // load_patch() can return while answers are still open. finish_loads() carries on with such
    // loads and is called until none is left.
    EXPECT_TRUE(house::WaitFor([&] { return !librarian.finish_loads(); }));
    wait_for_notices();
    return path;
  }
  /// Of all that was asked for so far.
  void wait_for_notices() {
    const int last = 1000;  // whose answer comes after them
    // Set before the ping, whose answer shows that the engine has dealt with the requests sent
    // ahead of it.
    sender.set_wait_response_id(last);
    sender.ping(last);
    sender.wait_for_response(1min);
  }

  house::ScratchFolder folder;
  FakeEngine engine;
  Mirror hooks;
  OSCController sender{&hooks};
  PatchLibrarian librarian{"", sender, hooks};
};

TEST_F(PatchLoading, AndSavingGivesTheSameFilesAgain) {
  const std::string kHead = R"(<?xml version="1.0" encoding="UTF-8"?>
<patch>
)";
  // Written exactly as a save does it, with nodes and subpatches sorted by name and numbers with
  // six digits, because the result is compared byte by byte. The entities, the line break in a
  // comment and the key "a b/c" are there to show that special characters survive both ways.
  const std::string kSynth = kHead + R"(  <name>synth</name>
  <polyphony>4</polyphony>
  <author>A &amp; B</author>
  <description>"Two"
  lines, &lt;marked&gt;</description>
  <node>
    <name>R&amp;B &lt;1&gt; ü</name>
    <polyphonic>true</polyphonic>
    <type>LADSPA</type>
    <plugin-label>low_pass</plugin-label>
    <library-name>filters.so</library-name>
    <comment>  two&#13;
lines </comment>
    <module-x>10.500000</module-x>
    <port>
      <name>Cutoff</name>
      <user-min>100.000000</user-min>
      <user-max>2000.000000</user-max>
    </port>
  </node>
  <subpatch>
    <name>inner</name>
    <filename>lib/inner.pelo</filename>
    <polyphony>2</polyphony>
    <module-y>7.000000</module-y>
  </subpatch>
  <node>
    <name>organ</name>
    <polyphonic>false</polyphonic>
    <type>DSSI</type>
    <plugin-label>organ</plugin-label>
    <library-name>organ.so</library-name>
    <dssi-configure>
      <key>a b/c</key>
      <value>1 &amp; 2</value>
    </dssi-configure>
    <dssi-program>
      <bank>0</bank>
      <program>5</program>
    </dssi-program>
  </node>
  <connection>
    <source-node>organ</source-node>
    <source-port>Out</source-port>
    <destination-node>R&amp;B &lt;1&gt; ü</destination-node>
    <destination-port>In</destination-port>
  </connection>
  <preset>
    <name>default</name>
    <control>
      <node-name>R&amp;B &lt;1&gt; ü</node-name>
      <port-name>Cutoff</port-name>
      <value>440.500000</value>
    </control>
    <control>
      <node-name>R&amp;B &lt;1&gt; ü</node-name>
      <port-name>Resonance</port-name>
      <value>0.250000</value>
    </control>
    <control>
      <node-name>organ</node-name>
      <port-name>Level</port-name>
      <value>-0.125000</value>
    </control>
  </preset>
</patch>
)";
  const auto file = [&](const std::string& name, const std::string& subpatch) {
    return kHead + "  <name>" + name + "</name>\n  <polyphony>2</polyphony>\n" + subpatch +
           "  <preset>\n    <name>default</name>\n  </preset>\n</patch>\n";
  };
  const std::string kInner = file("inner", R"(  <subpatch>
    <name>innermost</name>
    <filename>innermost.pelo</filename>
    <polyphony>2</polyphony>
  </subpatch>
)");
  // Its file name in inner.pelo is relative to the folder of inner.pelo, so it is looked for in
  // lib.
  const std::string kInnermost = file("innermost", "");

  std::filesystem::create_directory(folder.path("lib"));
  folder.write("lib/inner.pelo", kInner);
  folder.write("lib/innermost.pelo", kInnermost);
  EXPECT_EQ(load(folder.write("synth.pelo", kSynth)), "/synth");
  EXPECT_TRUE(engine.wait_for("/pelo/metadata/set /synth/R&B <1> ü comment   two\r\nlines "));

  // A copy, since the mirror's patch could still be changed by notices during the save.
  const auto patch = hooks.wait_for("/synth")->copy();
  // Emptied, so that what is found in them afterwards must come from the model.
  for (const char* name : {"lib/inner.pelo", "lib/innermost.pelo"}) folder.write(name, "");
  EXPECT_TRUE(librarian.save_patch(*patch, folder.path("synth.pelo"), true));
  EXPECT_EQ(folder.read("synth.pelo"), kSynth);
  EXPECT_EQ(folder.read("lib/inner.pelo"), kInner);
  EXPECT_EQ(folder.read("lib/innermost.pelo"), kInnermost);
  EXPECT_EQ(hooks.errors(), "");
}

TEST_F(PatchLoading, ShowsWhetherAPatchDiffersFromItsFile) {
  // Written by hand: with less than a save writes, and in other words.
  const std::string text = R"(<patch><polyphony>4</polyphony><author>A</author><name>p</name>
    <control><node-name>osc</node-name><port-name>Frequency</port-name><value>220</value></control>
    <connection><source-node>osc</source-node><source-port>Out</source-port>
      <destination-node>mix</destination-node><destination-port>In 1</destination-port></connection>
    <node><name>osc</name><type>LADSPA</type><library-name>oscillators.so</library-name>
      <plugin-label>sine</plugin-label><module-x>7</module-x></node>
    <node><name>mix</name><type>LADSPA</type><library-name>mixers.so</library-name>
      <plugin-label>mixer</plugin-label></node></patch>)";
  const std::string file = folder.write("p.pelo", text);
  ASSERT_EQ(load(file), "/p");
  const auto patch = hooks.wait_for("/p");
  // Neither the order of the elements nor what a save would have added counts as a difference.
  EXPECT_FALSE(differs_from_file(*patch));

  const std::function<void(PatchModel&)> changes[] = {
      [](PatchModel& patch) { patch.author = "B"; },
      [](PatchModel& patch) { patch.remove_node("mix"); },
      [](PatchModel& patch) { patch.connections.clear(); },
      [](PatchModel& patch) { patch.rename_node("/p/mix", "/p/mixer"); },
      [](PatchModel& patch) { patch.get_node("osc")->metadata["module-x"] = "8"; },
      [](PatchModel& patch) { patch.get_node("osc")->ports[0]->value = 221; },
      [](PatchModel& patch) { patch.get_node("osc")->ports[0]->user_max = 1000; },
  };
  for (size_t i = 0; i < std::size(changes); i++) {
    // Each change is tried alone on a fresh copy; otherwise the first would hide whether the later
    // ones are noticed.
    const auto changed = patch->copy();
    changes[i](*changed);
    EXPECT_TRUE(differs_from_file(*changed)) << i;
  }

  // What isn't there yet is no change.
  const auto part = patch->copy();
  // Marks the copy as a load that hasn't ended. The missing node is then no difference, nor is 440
  // where the file has 220, but 221 still counts as a change.
  part->metadata[kPartlyLoadedFile] = file;
  part->remove_node("mix");
  part->get_node("osc")->ports[0]->value = 440;
  EXPECT_FALSE(differs_from_file(*part));
  part->get_node("osc")->ports[0]->value = 221;
  EXPECT_TRUE(differs_from_file(*part));
}

TEST_F(PatchLoading, AsksASubpatchsFileForVoicesWhereItsParentSaysZero) {
  // The zero for a makes the librarian look in here and create it with 4 voices; b, without a
  // number in the parent, gets 1.
  folder.write("in.pelo", "<patch><polyphony>4</polyphony></patch>");
  load(folder.write("p.pelo", R"(<patch><name>p</name>
    <subpatch><name>a</name><filename>in.pelo</filename><polyphony>0</polyphony></subpatch>
    <subpatch><name>b</name><filename>in.pelo</filename></subpatch></patch>)"));
  EXPECT_TRUE(engine.wait_for("/pelo/synth/create_patch /p/a 4"));
  EXPECT_TRUE(engine.wait_for("/pelo/synth/create_patch /p/b 1"));
}

TEST_F(PatchLoading, ReportsWhatItCantUse) {
  const struct {
    const char *text, *error;
  } kCases[] = {
      {"", "Unable to parse patch file.\nline 1: Document is empty"},
      {"<patch>", "Unable to parse patch file.\nline 1: Premature end of data in tag patch line 1"},
      {"<session/>", "File is not an Pelo patch file, root node != patch"},
      {"<patch><polyphony>2</polyphony></patch>", "The patch in this file has no name."},
  };
  // Drops the registration and the ping, so that the check for no requests below concerns the
  // broken files.
  engine.forget_requests();
  for (auto& [text, error] : kCases) {
    const std::string file = folder.write("p.pelo", text);
    EXPECT_EQ(load(file), "");
    EXPECT_TRUE(hooks.errors().ends_with(file + ": " + error + "\n")) << hooks.errors();
  }
  // A folder can be opened but not read as a patch, and must fail like the files above.
  EXPECT_EQ(load(folder.path()), "");
  EXPECT_TRUE(engine.requests().empty());

  // The rest of a patch is still of use.
  std::filesystem::create_symlink("p.pelo", folder.path("link.pelo"));
  // The link leads back to this very file, so comparing names wouldn't notice that the patch
  // contains itself. The preset without a name is reported, but its control is still looked at.
  const std::string file = folder.write("p.pelo", R"(<patch><name>p</name>
    <subpatch><name>inner</name><filename>link.pelo</filename></subpatch>
    <subpatch><name>lost</name><filename>lost.pelo</filename></subpatch>
    <preset><control><value>1</value></control></preset>
    <control><port-name>b</port-name></control>
    <control><node-name>a</node-name><port-name>b/c</port-name><value>2</value></control>
    </patch>)");
  // The messages of the broken files stay in the mirror, so the comparison begins behind them.
  const size_t before = hooks.errors().size();
  EXPECT_EQ(load(file), "/p");
  // A slash would split the path, so the port "b/c" is addressed as "b-c".
  EXPECT_TRUE(engine.wait_for("/pelo/synth/set_port_value_slow /p/a/b-c 2.000000"));
  EXPECT_EQ(hooks.errors().substr(before),
            folder.path("link.pelo") +
                ": The patch file contains itself.\n"
                "lost.pelo: There is no such patch file.\n"
                "Preset in patch file has no name.\n"
                "Unable to parse control in patch file ( node = , port = )\n"
                "Unable to parse control in patch file ( node = , port = b)\n" +
                file +
                ": Only a part of this patch could be loaded. The file stays as it is: saving the "
                "patch will ask for a new name.\n");
}

TEST_F(PatchLoading, TakesNoAnswerForThatOfAnotherPatchOfTheSameName) {
  const std::string node = "/pelo/synth/create_node /p/a ",
                    whole = "/pelo/metadata/set /p partly-loaded-file ";
  // Without the answer to its node neither load can end, so both are still open when the answers
  // are given by hand.
  engine.lose_answers(node);
  PatchModel patch("/p", 1);
  patch.filename =
      folder.write("p.pelo", "<patch><name>p</name><node><name>a</name></node></patch>");
  librarian.load_patch(patch);
  sender.destroy_patch("/p");
  librarian.load_patch(patch);
  wait_for_notices();
  std::vector<int> late;
  // Collects the ids of the two identical requests in the order in which they were sent.
  for (const FakeEngine::Request& request : engine.requests()) {
    if (request.text.starts_with(node)) late.push_back(request.id);
  }
  ASSERT_EQ(late.size(), 2);
  // Gives one of the held answers, lets the loads go on and counts how often /p was marked as
  // whole: by setting partly-loaded-file to nothing.
  const auto answer = [&](int id) {
    engine.notify("/pelo/response/ok", {id});
    wait_for_notices();
    librarian.finish_loads();
    wait_for_notices();
    return std::ranges::count(engine.requests(), whole, &FakeEngine::Request::text);
  };
  // The first id belongs to the patch that was destroyed. It must not complete the second one,
  // although path and node are the same.
  EXPECT_EQ(answer(late[0]), 0);
  EXPECT_EQ(answer(late[1]), 1);
}

TEST_F(PatchLoading, SendsNoMoreThanASlowEngineCanKeep) {
  // Each node gets 40 empty elements, a1 to j4, as metadata. With 25 nodes that makes 1000
  // messages, far more than the slowed engine can handle at once.
  std::string keys, nodes;
  for (const char* start = "abcdefghij"; *start; start++) {
    for (const char* end : {"1", "2", "3", "4"}) keys += "<" + std::string(start) + end + "/>";
  }
  for (int i = 0; i < 25; i++) {
    nodes += "<node><name>" + std::to_string(i) + "</name>" + keys + "</node>";
  }
  engine.slow_down("/pelo/metadata/set ", 1ms);
  EXPECT_EQ(load(folder.write("p.pelo", "<patch><name>p</name>" + nodes + "</patch>")), "/p");
  // Had the requests been sent without waiting, some could have been lost and nodes with them.
  EXPECT_EQ(hooks.wait_for("/p")->children.size(), 25u);
  EXPECT_TRUE(engine.wait_for("/pelo/metadata/set /p partly-loaded-file "));
}

TEST_F(PatchLoading, EndsWithThePatch) {
  std::string nodes;
  for (int i = 0; i < 500; i++) nodes += "<node><name>" + std::to_string(i) + "</name></node>";
  const std::string inner = folder.write("b.pelo", "<patch>" + nodes + "</patch>");
  const std::string file = folder.write("a.pelo",
                                        "<patch><name>a</name><subpatch><name>b</"
                                        "name><filename>b.pelo</filename></subpatch></patch>");
  std::thread user([&] {
    // The mark with the file's name is set when the load of b begins, so the patch is destroyed
    // while its 500 nodes are under way.
    engine.wait_for("/pelo/metadata/set /a/b partly-loaded-file " + inner);
    engine.destroy_patch("/a");
  });
  EXPECT_EQ(load(file), "");
  user.join();
  // A patch that was destroyed during its load is no failure to report.
  EXPECT_EQ(hooks.errors(), "");
}

TEST_F(PatchLoading, EndsWithTheEngine) {
  std::vector<std::string> patches;
  // Both callbacks write to one list, so the order of the attempts and refusals can be checked.
  librarian.creating = [&](const PatchModel& patch) { patches.push_back("new " + patch.path()); };
  librarian.refused = [&](const PatchModel& patch) { patches.push_back("no " + patch.path()); };
  const std::string file = folder.write("p.pelo", R"(<patch><name>p</name>
    <subpatch><name>a</name><filename>a.pelo</filename></subpatch>
    <subpatch><name>b</name><filename>a.pelo</filename></subpatch></patch>)");
  folder.write("a.pelo", "<patch><name>?</name></patch>");
  // Refusing one subpatch must not stop the load: b is still created and the result is "/p".
  engine.refuse("/pelo/synth/create_patch /p/a");
  EXPECT_EQ(load(file), "/p");
  EXPECT_EQ(patches, (std::vector<std::string>{"new /p", "new /p/a", "no /p/a", "new /p/b"}));

  const std::string last = "/pelo/synth/create_patch /q/b 1";
  // load_patch() waits for this answer, which never comes, until give_up() releases it.
  engine.lose_answers(last);
  // Started before the load, because load_patch() blocks this thread.
  std::thread user([&] {
    engine.wait_for(last);
    engine.set_silent(true);
    sender.give_up();
  });
  PatchModel patch("/q", 1);
  patch.filename = file;
  EXPECT_EQ(librarian.load_patch(patch), "");
  user.join();
}

TEST_F(PatchLoading, DoesNotGoOnInTheNextEngine) {
  std::string nodes;
  // Ten more than may wait for their answers at the same time.
  for (int i = 0; i < 60; i++) nodes += "<node><name>" + std::to_string(i) + "</name></node>";
  engine.lose_answers("/pelo/synth/create_node ");  // so that the last ten have to wait
  std::thread user([&] {
    // Node 49 is the fiftieth, after which the load has to pause. The gaps are the empty type,
    // library and label.
    engine.wait_for("/pelo/synth/create_node /p/49    0");
    engine.close_port();
    // Opening the port earlier could hide from the controller that the engine was gone.
    house::WaitFor([&] { return sender.ended_engines() == 1; });
    engine.open_port();
  });
  PatchModel patch("", 0);
  patch.filename = folder.write("p.pelo", "<patch><name>p</name>" + nodes + "</patch>");
  librarian.load_patch(patch);
  user.join();
  // The ping must be answered by the reopened engine, behind anything the old load might still
  // have sent.
  wait_for_notices();
  // Looks for the last node; finding it would mean that the load went on in an engine that doesn't
  // know the patch.
  EXPECT_TRUE(std::ranges::none_of(engine.requests(), [](const FakeEngine::Request& request) {
    return request.text.starts_with("/pelo/synth/create_node /p/59 ");
  }));
}

}  // namespace
