// The settings' and the sessions' files.
#include <gtest/gtest.h>

#include "support/scratch_folder.h"
#include "synthclient/gui/controller.hh"
#include "synthclient/gui/session.hh"
#include "synthclient/gui/state_manager.hh"

using namespace PeloGtk;

namespace {

using Files = std::vector<std::string>;

// Checks the session file's text, written and read, and the settings file, against literal
// contents. The session tests pass an Errors along, which strings together what is reported, so
// that a case can look for a part of a message or for silence. The settings tests send a
// StateManager through files in a scratch folder. Their fixture makes its own controller the
// program's, and the last test takes the report of a failed save from that controller's events.
struct Errors : EmptyClientHooks {
  void error(const std::string& text) override { all += text + "\n"; }
  std::string all;
};

TEST(Session, NamesPatchesFromItsFolder) {
  Errors errors;
  // A name is shortened when its patch lies in the session's folder: /home/u2 merely begins like
  // /home/u and stays whole. " f.pelo" stays whole too, because a reader skips blanks after
  // "patch". The names with a line break or a blank at the end can't be read back and are left
  // out.
  EXPECT_EQ(session_text("/home/u/s.pelosession",
                         {"/home/u/a.pelo", "", "/tmp/b.pelo", "/home/u2/c.pelo",
                          "/home/u/My Patches/d e.pelo", "/home/u/ f.pelo", "/home/u/x\ny.pelo",
                          "/home/u/z.pelo "},
                         errors),
            "version 1\n"
            "patch a.pelo\n"
            "patch /tmp/b.pelo\n"
            "patch /home/u2/c.pelo\n"
            "patch My Patches/d e.pelo\n"
            "patch /home/u/ f.pelo\n");
  EXPECT_NE(errors.all.find("never been saved: 1."), std::string::npos);
  EXPECT_NE(errors.all.find("line break"), std::string::npos);
  // "s" names no folder, so nothing can be shortened. The folder of "/s" is the root, where just
  // the slash goes.
  EXPECT_EQ(session_text("s", {"/a.pelo"}, errors), "version 1\npatch /a.pelo\n");
  EXPECT_EQ(session_text("/s", {"/a.pelo"}, errors), "version 1\npatch a.pelo\n");
}

TEST(Session, ReadsWhatCanBeRead) {
  const struct {
    const char* text;
    Files patches;  ///< "@" stands for the folder
    const char* error;
  } kCases[] = {
      {"version 1\npatch a.pelo\npatch /tmp/My Patches/b.pelo\n",
       {"@/a.pelo", "/tmp/My Patches/b.pelo"},
       ""},
      {"version 1\npatch \npatch  a.pelo\npatch", {"@/a.pelo"}, ""},
      {"version 1\r\npatch a b.pelo\r\npatch \r\npatch c.pelo \t\n",
       {"@/a b.pelo", "@/c.pelo"},
       ""},
      {"version 1\npatch a.pelo\npattern x.pelo\npatch b.pelo\n", {"@/a.pelo"}, "pattern"},
      {"version 2\npatch a.pelo\n", {}, "Unrecognised session file version."},
      {"", {}, "Corrupt session file."},
  };
  house::ScratchFolder folder;
  for (const auto& [text, patches, error] : kCases) {
    SCOPED_TRACE(text);
    Errors errors;
    Files read = read_session(folder.write("s", text), errors);
    for (std::string& file : read) {
      if (file.starts_with(folder.path())) file.replace(0, folder.path().size(), "@");
    }
    EXPECT_EQ(read, patches);
    EXPECT_NE(errors.all.find(error), std::string::npos) << errors.all;
    // An empty `error` is found in any text, so this line is what demands silence in those cases.
    EXPECT_EQ(errors.all.empty(), *error == 0) << errors.all;
  }
}

struct Settings : testing::Test {
  Settings() { program.controller = &controller; }
  // The pointer is cleared before the members go, so the program never points to a destroyed
  // controller.
  ~Settings() override { program.controller = nullptr; }

  house::ScratchFolder folder;
  Controller controller;
  StateManager settings;
};

TEST_F(Settings, ReadsWhatItKnows) {
  const std::string usual = settings.patch_path;
  const struct {
    const char *text, *path;  ///< "": as before
  } kCases[] = {
      {"file_version 1 patch_path /x", "/x"},
      {"file_version 1\npatch_path /home/u/My Patches:/y\nmore\n", "/home/u/My Patches:/y"},
      {"file_version 1\r\npatch_path /home/u/My Patches:/y\r\n", "/home/u/My Patches:/y"},
      {"file_version 2\npatch_path /x\n", ""},
      {"file_version 1\npatch /x\n", ""},
      {"", ""},
  };
  for (const auto& [text, path] : kCases) {
    settings.patch_path = usual;
    settings.load(folder.write("rc", text));
    EXPECT_EQ(settings.patch_path, *path ? path : usual) << text;
  }
  // A file that doesn't exist leaves the path as it was, like one that can't be understood.
  settings.load(folder.path("none"));
  EXPECT_EQ(settings.patch_path, usual);
}

TEST_F(Settings, ComeBackFromTheirFile) {
  // The empty path must come back as empty too, and not as the one a new StateManager begins with.
  for (const char* path : {"/home/u/My Patches:/y", ""}) {
    settings.patch_path = path;
    settings.save(folder.path("rc"));
    EXPECT_EQ(folder.read("rc"), std::string("file_version 1\npatch_path ") + path + "\n");
    StateManager later;
    later.load(folder.path("rc"));
    EXPECT_EQ(later.patch_path, path);
  }
  std::string error;
  // On Linux this device can be opened, but writing to it fails for want of space, so the error
  // shows up only after the opening.
  settings.save("/dev/full");
  controller.process_events([&](const Event& event) { error = std::get<ErrorEvent>(event).text; });
  EXPECT_NE(error.find("/dev/full"), std::string::npos);
}

}  // namespace
