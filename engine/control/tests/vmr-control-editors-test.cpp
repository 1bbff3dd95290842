/*
 * Tests the commands that hand a chainsetup or a wave file to an external editor. Small shell
 * tools such as sed, rm and touch play the editor, chosen through EDITOR or the settings file, so
 * that each edit is predictable. Commands go through run() and set_up(), and the tests then check
 * the chainsetups, the error and the files left on disk. Relative paths work because the fixture
 * makes its own directory the current one.
 */
#include "control/tests/interpreter-fixture.h"

using testing::HasSubstr;

namespace {

class EditorsTest : public INTERPRETER_TEST {
 protected:
  void set_editor(const std::string& command) { setenv("EDITOR", command.c_str(), 1); }
  void write_settings(const std::string& text) {
    // Does nothing if the directory is there already, so the settings can be written several times
    // in a test.
    std::filesystem::create_directory(".volmira");
    directory.write(".volmira/volmirarc", text);
  }
  /// What was left behind for the user.
  std::vector<std::string> edited_files() {
    // The directory is named after USER, which the fixture sets to "me". If it doesn't exist, the
    // list is empty.
    std::vector<std::string> files;
    if (std::filesystem::exists("volmira-me"))
      for (const auto& entry : std::filesystem::directory_iterator("volmira-me"))
        files.push_back(directory.read(entry.path()));
    return files;
  }
};

}  // namespace

TEST_F(EditorsTest, EditsAChainsetupThatRuns) {
  set_up({"cs-add live", "c-add a", "ai-add null", "ao-add null", "-ea:50", "cs-save-as my.vmc",
          "cs-add other", "cs-select live", "start"});
  wait_for_status("running");
  set_editor("sed -i s/ea:50/ea:60/");
  set_up({"cs-edit"});
  wait_for_status("running");
  // The edited chainsetup is added anew and so moves behind "other", but it stays selected and
  // connected and runs again.
  EXPECT_EQ(run("cs-list"), "S other,live");
  EXPECT_EQ(run("cs-selected"), "s live");
  EXPECT_EQ(run("cs-connected"), "s live");
  set_up({"c-select a", "cop-select 1", "copp-select 1"});
  EXPECT_EQ(run("copp-get"), "f 60.000");
  // After a successful edit nothing is left in the directory for temporary files.
  EXPECT_FALSE(std::filesystem::exists("volmira-me"));
  set_up({"cs-save"});
  EXPECT_THAT(directory.read("my.vmc"), HasSubstr("ea:60"));

  // Without its input the chainsetup can't be connected. The edit is still taken over, but the
  // engine stays off.
  set_editor("sed -i s/-i:null//");
  log.take();
  set_up({"cs-edit"});
  EXPECT_THAT(log.take(), HasSubstr("Can't connect; edited chainsetup is not valid."));
  EXPECT_EQ(run("cs-list"), "S other,live");
  EXPECT_EQ(run("engine-status"), "s not started");
}

TEST_F(EditorsTest, AChainsetupIsKeptWhateverFails) {
  set_up({"cs-add taken", "cs-add song", "c-add a", "-ea:50"});
  // Each case fails at a later step: starting the editor, its exit status, reading the file, empty
  // text, parsing, and the name.
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"missing-editor", "unable to open file in text editor \"missing-editor '"},
      {"false", "failed with status 1"},
      {"rm", "Couldn't open setup read file"},
      {"truncate -s 0", "the edited text is empty"},
      {"sed -i s/-ea:50.00/-y:3/", "unable to parse: '-y:3'"},
      {"sed -i s/n:song/n:taken/", "another chainsetup has the new name"}};
  for (const auto& [editor, error] : cases) {
    set_editor(editor);
    run("cs-edit");
    EXPECT_THAT(control.last_error(), HasSubstr(error));
    EXPECT_THAT(control.last_error(), HasSubstr("edited text is in \"" + directory.path()));
    EXPECT_EQ(run("cs-list"), "S taken,song") << editor;
    EXPECT_EQ(run("cs-selected"), "s song") << editor;
    EXPECT_EQ(run("cop-list"), "S Amplify") << editor;
  }
  // Six cases leave five files, because rm has deleted its own.
  EXPECT_EQ(edited_files().size(), 5);
  EXPECT_EQ(control.chainsetup_filename(), "");

  // Its name may change.
  set_editor("sed -i s/n:song/n:hymn/");
  set_up({"cs-edit"});
  EXPECT_EQ(run("cs-list"), "S taken,hymn");
}

TEST_F(EditorsTest, SaysWhyNothingWasOpened) {
  set_up({"cs-add song", "c-add a", "ai-add x.wav"});
  write_settings(
      "ext-cmd-wave-editor = missing-editor\next-cmd-text-editor = touch seen\n"
      "ext-cmd-text-editor-use-getenv = false\n");
  EXPECT_EQ(run("ai-wave-edit"), "e Can't edit; unable to open wave editor \"missing-editor\".");
  set_up({"cs-edit"});
  EXPECT_TRUE(std::filesystem::exists("seen"));

  write_settings("ext-cmd-text-editor = \next-cmd-text-editor-use-getenv = false\n");
  EXPECT_EQ(run("cs-edit"), "e Can't edit; no text editor specified/available.");
  // The directory's name then ends after "volmira-", and the edit fails before an editor is
  // opened.
  unsetenv("USER");
  EXPECT_EQ(run("cs-edit"), "e WARNING: Unable to create temporary directory \"volmira-\".");
  EXPECT_EQ(run("cs-list"), "S song");
}

TEST_F(EditorsTest, AFileNameIsNoCommand) {
  // If a shell read this name as code, the substitutions would create "broken" and the part after
  // the semicolon "broken.wav".
  const std::string name = "it's $(touch broken) `touch broken`; touch broken.wav";
  // The configured command is itself shell text, as the && shows; the file name must reach it as
  // one argument.
  write_settings("ext-cmd-wave-editor = rm -f kept && touch --\n");
  set_up({"cs-add x", "c-add a"});
  // Added directly, as a command line would be split at the spaces of the name.
  control.add_audio_input(name);
  set_up({"ai-wave-edit"});
  EXPECT_TRUE(std::filesystem::exists(name));
  EXPECT_FALSE(std::filesystem::exists("broken") || std::filesystem::exists("broken.wav"));
}
