/*
 * Tests settings at two levels: RESOURCE_FILE reads, changes and saves a single file, while
 * VMR_RESOURCES answers from the user's file and from settings that the user never stored. The
 * Resources fixture points HOME into a scratch folder before a VMR_RESOURCES is made, so the
 * settings of whoever runs the tests are neither read nor changed.
 */
#include "base/vmr-resources.h"

#include <gmock/gmock.h>

#include "support/scratch_folder.h"

using testing::ElementsAre;
using testing::IsEmpty;

TEST(ResourceFile, ReadsSettings) {
  house::ScratchFolder directory;
  // A line splits at its first "=", so "twice=2 = 3" has the value "2 = 3" and replaces the
  // earlier 1; without "=" it splits at the space. A lone word makes no key. A backslash joins the
  // next line even with spaces after it, and the indent of that line is dropped: "a ", "b" and "=
  // c" become "a b= c".
  const RESOURCE_FILE file(directory.write("rc",
                                           "#comment = 1\n"
                                           "default-output alsa\n"
                                           "two words = x\n"
                                           "\n"
                                           "  \n"
                                           "nothing\n"
                                           "long = a \\\n"
                                           "  b\\  \n"
                                           "= c\n"
                                           "twice = 1\n"
                                           "twice=2 = 3\n"
                                           "on = true\n"
                                           "end = z\\"));
  EXPECT_THAT(file.keys(),
              ElementsAre("default-output", "end", "long", "on", "twice", "two words"));
  EXPECT_EQ(file.resource("default-output"), "alsa");
  EXPECT_EQ(file.resource("two words"), "x");
  EXPECT_EQ(file.resource("long"), "a b= c");
  EXPECT_EQ(file.resource("twice"), "2 = 3");
  EXPECT_EQ(file.resource("end"), "z");
  EXPECT_TRUE(file.resource_is_true("on"));
  EXPECT_FALSE(file.resource_is_true("long"));
  EXPECT_EQ(file.resource("unknown"), "");
}

TEST(ResourceFile, SavingKeepsCommentsAndOrder) {
  house::ScratchFolder directory;
  // The indented "a=7" continues the value of b and is no setting of its own, so it goes when b is
  // replaced. Untouched lines keep their spelling, such as "c 3", the empty line is dropped and a
  // new key goes to the end.
  RESOURCE_FILE file(directory.write("rc",
                                     "a=1\n"
                                     "# a comment\n"
                                     "\n"
                                     "b = x \\\n"
                                     "  a=7\n"
                                     "c 3\n"));
  file.set_resource("b", "2");
  file.set_resource("new", "4");
  EXPECT_TRUE(file.is_modified());
  file.save();
  EXPECT_FALSE(file.is_modified());
  EXPECT_EQ(directory.read("rc"), "a=1\n# a comment\nb = 2\nc 3\nnew = 4\n");
}

TEST(ResourceFile, AFailedSaveLosesNothing) {
  RESOURCE_FILE file("/nonexistent/rc");
  EXPECT_THAT(file.keys(), IsEmpty());
  file.set_resource("a", "1");
  // The folder doesn't exist, so nothing can be written. No exception comes; the file staying
  // modified is the sign of the failure.
  file.save();
  EXPECT_TRUE(file.is_modified());
  EXPECT_EQ(file.resource("a"), "1");
}

namespace {

class Resources : public testing::Test {
 protected:
  // Only the path is set. The folder "me" doesn't exist until a test creates it.
  void SetUp() override { setenv("HOME", home_.path("me").c_str(), 1); }
  house::ScratchFolder home_;
};

}  // namespace

TEST_F(Resources, TheFirstSettingOfAUserIsStored) {
  std::filesystem::create_directory(home_.path("me"));
  {
    // The block ends this object's life before the file is read: by then the setting has to be on
    // disk, in a folder that the object made itself.
    VMR_RESOURCES resources;
    EXPECT_TRUE(resources.is_available());
    EXPECT_EQ(resources.resource("user-resource-directory"), home_.path("me/.volmira"));
    resources.set_resource("default-mix-mode", "sum");
  }
  EXPECT_EQ(home_.read("me/.volmira/volmirarc"),
            "default-mix-mode = sum\nvolmira-version = 2.4.4\n");
  const VMR_RESOURCES resources;
  EXPECT_EQ(resources.resource("default-mix-mode"), "sum");
  // The user's file, compared above, lacks this key, so it must come from another source.
  EXPECT_TRUE(resources.has("ladspa-plugin-directory"));
  EXPECT_FALSE(resources.has("unknown"));
}

TEST_F(Resources, WithoutAHomeSettingsStayInMemory) {
  unsetenv("HOME");
  VMR_RESOURCES resources;
  EXPECT_EQ(resources.resource("user-resource-directory"), "");
  resources.set_resource("x", "true");
  EXPECT_TRUE(resources.resource_is_true("x"));
}

/// A missing command would switch a whole file format off, without a word.
TEST_F(Resources, TheInstalledFileHasWhatTheEngineReads) {
  // The home folder doesn't exist here, so no user's file can hide a key that is lacking in the
  // installed one.
  const VMR_RESOURCES resources;
  for (const char* key :
       {"ext-cmd-mp3-input", "ext-cmd-mp3-output", "ext-cmd-mikmod", "ext-cmd-timidity",
        "ext-cmd-ogg-input", "ext-cmd-ogg-output", "ext-cmd-flac-input", "ext-cmd-flac-output",
        "ext-cmd-aac-input", "ext-cmd-aac-output"})
    EXPECT_NE(resources.resource(key), "") << key;
  for (const char* key : {"resource-file-effect-presets", "resource-file-genosc-envelopes"}) {
    const std::string path =
        resources.resource("resource-directory") + "/" + resources.resource(key);
    // A file that can't be opened has no keys either, so this catches a wrong path as well as an
    // empty file.
    EXPECT_FALSE(RESOURCE_FILE(path).keys().empty()) << path;
  }
}
