/*
 * Checks how a session builds, selects, connects and removes its chainsetups, both through direct
 * calls and from a command line given to its constructor. The fixture writes small setup files
 * into its directory and turns words into the arguments a session takes. Most checks compare the
 * list of names with the selected and the connected chainsetup, which are separate states. Command
 * lines that can't be used are expected to throw from the constructor, whereas load_chainsetup()
 * returns its error as text, empty on success.
 */
#include "setup/vmr-session.h"

#include "base/command-line-args.h"
#include "base/vmr-error.h"
#include "setup/tests/setup-fixture.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

class SessionTest : public SETUP_TEST {
 protected:
  // The "-n:" option makes the chainsetup's name the bare file name, so tests can expect "a.vmc"
  // whatever directory the file lies in.
  std::string file(const std::string& name, const std::string& options) const {
    return directory.write(name, "-n:" + name + " " + options);
  }
  static COMMAND_LINE_ARGS line(std::vector<std::string> words) {
    // The first argument stands for the program's name, so tests list only the words that a user
    // would type after it.
    words.insert(words.begin(), "program");
    return COMMAND_LINE_ARGS(std::move(words));
  }
};

}  // namespace

TEST_F(SessionTest, ConnectsOneChainsetupAtATime) {
  VMR_SESSION session;
  EXPECT_TRUE(session.add_chainsetup("a"));
  VMR_CHAINSETUP* a = session.selected_chainsetup();
  a->interpret_options({"-i:null", "-o:null"});
  EXPECT_TRUE(session.add_chainsetup("b"));
  VMR_CHAINSETUP* b = session.selected_chainsetup();
  session.connect_chainsetup();
  EXPECT_EQ(session.connected_chainsetup(), nullptr) << "it has no inputs";
  b->interpret_options({"-i:null", "-o:null"});
  session.connect_chainsetup();
  // At this point b is connected. Connecting a has to take its place and disable it, while b stays
  // in the session's list.
  session.select_chainsetup("a");
  session.connect_chainsetup();
  EXPECT_EQ(session.connected_chainsetup(), a);
  EXPECT_TRUE(a->is_enabled());
  EXPECT_FALSE(b->is_enabled());

  session.remove_selected_chainsetup();
  EXPECT_THAT(session.chainsetup_names(), ElementsAre("a", "b")) << "it is connected";
  // A refused name also drops the selection, so b has to be selected again before it can be
  // removed.
  EXPECT_FALSE(session.add_chainsetup("b")) << "the name is taken";
  EXPECT_EQ(session.selected_chainsetup(), nullptr);
  session.select_chainsetup("b");
  session.remove_selected_chainsetup();
  EXPECT_THAT(session.chainsetup_names(), ElementsAre("a"));
}

TEST_F(SessionTest, TheCommandLineLoadsFilesOrMakesAChainsetup) {
  const std::string a = file("a.vmc", "-i:null -o:null"), b = file("b.vmc", "-i:null -o:null");
  const VMR_SESSION files(line({"-s", a, b, "-i:dropped.wav"}));
  EXPECT_THAT(files.chainsetup_names(), ElementsAre("a.vmc", "b.vmc"));
  ASSERT_NE(files.connected_chainsetup(), nullptr);
  EXPECT_EQ(files.connected_chainsetup()->name(), "b.vmc");

  // The name contains ".vmc" but ends in ".wav", so it must count as an audio input and not as a
  // setup file.
  const VMR_SESSION options(line({"x.vmc.wav", "-o", "null"}));
  EXPECT_THAT(options.chainsetup_names(), ElementsAre("command-line-setup"));
  EXPECT_THAT(options.selected_chainsetup()->audio_input_names(), ElementsAre("x.vmc.wav"));
  EXPECT_EQ(options.connected_chainsetup(), nullptr);
}

TEST_F(SessionTest, ACommandLineThatFailsIsReported) {
  const auto error = [&](const std::vector<std::string>& words) -> std::string {
    try {
      VMR_SESSION session(line(words));
      // A constructor that doesn't throw gives an empty text, which fails every HasSubstr check
      // below.
      return "";
    } catch (const VMR_ERROR& error) {
      return error.message();
    }
  };
  EXPECT_THAT(error({file("no-output.vmc", "-a:1 -i:null -a:2 -o:null")}),
              HasSubstr("Errors parsing session-level options."));
  EXPECT_THAT(error({file("wrong.vmc", "-nonsense -q")}),
              HasSubstr("Errors parsing session-level options."));
  EXPECT_THAT(error({"missing.vmc"}), HasSubstr("Couldn't open setup read file"));
  EXPECT_THAT(error({"-y:3"}), HasSubstr("unable to parse: '-y:3'"));
}

TEST_F(SessionTest, DebugOptions) {
  const struct {
    std::vector<std::string> words;
    int levels;
  } cases[] = {{{"-d"}, 287}, {{"-dd"}, 319},      {{"-ddd"}, 511},
               {{"-d:3"}, 3}, {{"-q", "-d"}, 287}, {{"-d", "-q"}, 0}};
  // The last two cases show that the later option wins: "-d" after "-q" gives 287, "-q" after "-d"
  // gives 0.
  for (const auto& each : cases) {
    testing::internal::CaptureStderr();
    const VMR_SESSION session(line(each.words));
    EXPECT_EQ(VMR_LOGGER::instance().level_mask(), each.levels) << each.words.front();
    // The logger is shared by the whole process. Its levels go off before the capture ends,
    // because the session is destroyed only after that.
    VMR_LOGGER::instance().disable_all_log_levels();
    testing::internal::GetCapturedStderr();
  }
}

TEST_F(SessionTest, SongsFromCommandLinesOpenBesideOneAnother) {
  VMR_SESSION session(line({"-i:null", "-o:null"}));
  const std::string song = directory.path("song.vmc");
  session.save_selected_chainsetup_as(song);
  // The loaded song goes by its path, so it doesn't clash with "command-line-setup", which it was
  // saved from. Loading it twice does clash.
  EXPECT_EQ(session.load_chainsetup(song), "");
  EXPECT_THAT(session.chainsetup_names(), ElementsAre("command-line-setup", song));
  EXPECT_THAT(session.load_chainsetup(song), HasSubstr("has the name \"" + song + "\""));
  EXPECT_EQ(session.selected_chainsetup(), nullptr);
}
