// Chain setups saved, loaded and saved again.
#include <clocale>

#include "audioio/audioio.h"
#include "base/hxu_utils.h"
#include "base/vmr-error.h"
#include "operators/generic-controller.h"
#include "setup/tests/setup-fixture.h"
#include "setup/vmr-chain.h"
#include "setup/vmr-object-factory.h"
#include "setup/vmr-object-map.h"
#include "setup/vmr-option-text.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Works on files in the scratch directory of the base fixture. A setup is made from options, goes
// through reload(), and the tests then look at the saved text, the loaded objects or both.
class ChainsetupFileTest : public SETUP_TEST {
 protected:
  // One test changes the locale of the whole process, and a failed ASSERT there would skip a reset
  // at its end. The destructor runs in either case.
  ~ChainsetupFileTest() override { setlocale(LC_ALL, "C"); }

  /// Saves, loads and saves again; the two files must be the same.
  std::unique_ptr<VMR_CHAINSETUP> reload(VMR_CHAINSETUP& csetup) const {
    // The names are fixed, so each call replaces the files of the one before. Tests read "a.vmc"
    // afterwards to see the first save.
    const std::string file = directory.path("a.vmc");
    csetup.save_to_file(file);
    auto loaded = std::make_unique<VMR_CHAINSETUP>(file);
    // An ASSERT can't be used in a function that returns a value, so a failed load is noted and
    // the comparison still runs.
    EXPECT_TRUE(loaded->interpret_result()) << loaded->interpret_result_verbose();
    loaded->save_to_file(directory.path("b.vmc"));
    // A number that is rounded differently each time, or an option that is written but not read
    // back, shows up as a difference here. What both saves leave out does not, so callers also
    // compare the objects.
    EXPECT_EQ(directory.read("b.vmc"), directory.read("a.vmc"));
    return loaded;
  }
};

}  // namespace

// Fixes the text to the last blank, which the other tests don't. Times and parameters have their
// own precision: three decimals for -t, seven for -y and two for operators. The controller is
// written right behind the operator it drives, before the next operator.
TEST_F(ChainsetupFileTest, PlainFile) {
  auto csetup = make({"-i:in.wav", "-y:1.5004", "-o:out.wav", "-ea:120", "-kos:1,0,100,0.5,0",
                      "-efl:400", "-t:30"});
  reload(*csetup);
  EXPECT_EQ(directory.read("a.vmc"),
            "# volmira chainsetup file\n"
            "\n"
            "# general \n"
            " -B:auto -n:command-line-setup -X -z:noxruns -z:nopsr -z:mixmode,avg -t:30.000\n"
            "\n"
            "# audio inputs \n"
            "-a:default -f:s16_le,2,44100  -i:in.wav, -y:1.5004000\n"
            "\n"
            "# audio outputs \n"
            "-a:default -f:s16_le,2,44100  -o:out.wav,\n"
            "\n"
            "# chain operators and controllers \n"
            "-a:default -ea:120.00  -kos:1.00,0.00,100.00,0.50,0.00 -efl:400.00 \n"
            "\n");
}

TEST_F(ChainsetupFileTest, EverythingComesBackTheSame) {
  const std::vector<std::string> cases[] = {
      {},
      {"-b:64", "-r:-1", "-z:nodb", "-z:nointbuf", "-x", "-z:multitrack,256", "-z:xruns", "-z:psr",
       "-z:mixmode,sum", "-t:0.7", "-tl", "-i:null"},
      {"-z:nomultitrack", "-B:rtlowlatency", "-i:rtnull", "-o:rtnull"},
      // Chains in another order than inputs, outputs and operators name them; one does nothing.
      {"-a:1,2,idle,3", "-a:3", "-i:null", "-a:1", "-i:null", "-a:2", "-ea:50", "-a:all",
       "-o:null"},
      {"-a:1", "-i:loop,1", "-a:2", "-i:null", "-o:loop,1", "-a:1", "-o:null"},
      {"-ea:0.001", "-ea:33.3333", "-ea:1e12", "-ea:1e-20", "-i:null", "-o:null"},
      // Two controllers of one operator; the first is driven by two others.
      {"-ea:100", "-kos:1,0,1,1,0", "-kos:1,0,2,1,0", "-kx", "-kos:2,0,3,1,0", "-kos:3,0,4,1,0"},
      {"-G:jack,stage,notransport", "-Mmr:5", "-Mms:6", "-Mms:7", "-Msr", "-Mss", "-i:null",
       "-o:null"},
  };
  // German writes a decimal comma, which would break options that separate their values by commas.
  // Where that locale isn't installed, setlocale() changes nothing and the second round repeats
  // the first.
  for (const char* locale : {"C", "de_DE"}) {
    setlocale(LC_ALL, locale);
    for (const auto& options : cases) {
      SCOPED_TRACE(testing::PrintToString(options));
      auto csetup = make(options);
      ASSERT_TRUE(csetup->interpret_result()) << csetup->interpret_result_verbose();
      auto loaded = reload(*csetup);
      // Equal files don't prove that nothing was lost, as both saves could drop the same thing. So
      // the chains are compared with those of the setup made from options.
      EXPECT_EQ(loaded->chain_names(), csetup->chain_names());
      // A failed EXPECT on the names doesn't stop the test, so the loop ends with the shorter of
      // the two lists.
      for (size_t n = 0; n < csetup->chains.size() && n < loaded->chains.size(); ++n)
        EXPECT_EQ(loaded->chains[n]->to_string(), csetup->chains[n]->to_string());
    }
  }
}

TEST_F(ChainsetupFileTest, ALoopKeepsItsLengthToTheSample) {
  auto csetup = make({"-i:" + wav("in.wav", 48000, 96977), "-o:null", "-tl"});
  // Enabling is what finds the loop length from the input. The setup then keeps it while disabled,
  // so it is there to be saved by mistake.
  csetup->enable();
  csetup->disable();
  auto loaded = reload(*csetup);
  // With three decimals, 96977 samples at 48000 would become -t:2.020, which is 96960 samples. So
  // no length is written, and the loaded setup finds it again from the file when it is enabled.
  EXPECT_THAT(directory.read("a.vmc"), testing::Not(HasSubstr(" -t:")));
  loaded->enable();
  EXPECT_EQ(loaded->loop_length(), 96977);
}

TEST_F(ChainsetupFileTest, EveryOperatorAndControllerKeepsItsParameters) {
  // The keywords come from the factory's own map, so a newly registered operator is tested without
  // a change here.
  for (const std::string& keyword : VMR_OBJECT_FACTORY::chain_operator_map().registered_objects()) {
    // One list has more decimals than a save writes, the other has whole numbers in another order
    // of size, as operators differ in what they accept.
    for (const std::string values : {"12.3456,1.789,33.3333,7,0.001", "3,2,1,70,5"}) {
      SCOPED_TRACE(keyword + ":" + values);
      reload(*make({"-" + keyword + ":" + values, "-i:null", "-o:null"}));
    }
  }
  for (const std::string& keyword : VMR_OBJECT_FACTORY::controller_map().registered_objects()) {
    SCOPED_TRACE(keyword);
    // A controller needs an operator to control, hence the amplifier in front of it.
    reload(*make({"-ea:100", "-" + keyword + ":1,0.1,99.9,2,1,0.333,0.5,0.7", "-i:null"}));
  }
}

// Besides plain file names the list has objects that wrap others, such as a reversed and resampled
// file, whose inner options must stay whole. Blanks and the escaped comma test that a name is
// neither split into words nor into arguments.
TEST_F(ChainsetupFileTest, EveryKindOfInputKeepsItsParameters) {
  for (const char* input : {"a b.wav",
                            "a.vwf",
                            "a.cdr",
                            "a.raw",
                            "-",
                            "stdin",
                            "a.mp3",
                            "a.ogg",
                            "a.flac",
                            "a.aac",
                            "a.xm",
                            "a.mid",
                            "a.aiff",
                            "sndfile,a,wav",
                            "audiofile,a",
                            "null",
                            "rtnull",
                            "typeselect,.wav,a b\\,c",
                            "resample,22050,a.wav",
                            "resample-hq,auto,a.raw",
                            "reverse,a.wav",
                            "reverse,resample,22050,a.wav",
                            "resample,auto,sndfile,a,wav",
                            "/dev/dsp1",
                            "alsa,default",
                            "alsahw,1,0",
                            "jack",
                            "jack_alsa",
                            "jack_auto,looper",
                            "jack_generic,in",
                            "loop,7"}) {
    SCOPED_TRACE(input);
    auto csetup = make({std::string("-i:") + input, "-o:null"});
    ASSERT_TRUE(csetup->interpret_result()) << csetup->interpret_result_verbose();
    auto loaded = reload(*csetup);
    // An ASSERT, because the next line takes the first element.
    ASSERT_EQ(loaded->inputs.size(), 1u);
    // The direct lists hold the audio objects themselves, while the plain ones may hold a buffer
    // in front of them.
    const AUDIO_IO *before = csetup->inputs_direct_rep[0], *after = loaded->inputs_direct_rep[0];
    EXPECT_EQ(after->name(), before->name());
    EXPECT_EQ(after->file_name(), before->file_name());
    EXPECT_EQ(after->parameter_names(), before->parameter_names());
    // Parameters are numbered from 1 and there are as many as the list of names has entries.
    for (int n = 1; n <= hxu_count_arguments(before->parameter_names()); ++n)
      EXPECT_EQ(after->get_parameter(n), before->get_parameter(n)) << n;
  }
}

TEST_F(ChainsetupFileTest, NamesMayHoldAnything) {
  // The name has what separates arguments and words, what quotes and escapes them, and text that
  // looks like an option or a comment.
  const std::string name = "my song, \"take\" 2\\a\tb: -o#1";
  auto csetup = make({"-i:null", "-o:null"});
  csetup->set_name(name);
  csetup->select_all_chains();
  csetup->rename_chain(name);
  // An option is split at its commas, so a comma in a name needs a backslash: this is one chain
  // called "x,y", not two. set_name() and rename_chain() above take their text as it is.
  csetup->interpret_object_option("-a:x\\,y");
  // Only the backslash before the comma is an escape. The one before the d belongs to the file
  // name and must still be there after loading.
  csetup->interpret_object_option("-i:a b\\, \"c\"\\d.wav");
  csetup->interpret_object_option("-o:null");
  auto loaded = reload(*csetup);
  EXPECT_EQ(loaded->name(), name);
  EXPECT_THAT(loaded->chain_names(), ElementsAre(name, "x,y"));
  EXPECT_THAT(loaded->audio_input_names(), ElementsAre("null", "a b, \"c\"\\d.wav"));
}

TEST_F(ChainsetupFileTest, PresetsAndPluginsComeBack) {
  // The blank in the file name forces the whole option into quotes when it is saved.
  directory.write("my preset.vmp", "wide = -ea:%1 -efl:%2");
  auto csetup = make({"-pf:" + directory.path("my preset.vmp") + ",150,0.5", "-eli:1048,0.7",
                      "-pn:auto-pan,2", "-i:null", "-o:null"});
  // One operator each for the preset from a file, the plug-in and the preset known by name.
  // Comparing the files alone wouldn't show that one of them was refused from the start.
  ASSERT_EQ(csetup->number_of_chain_operators(), 3);
  auto loaded = reload(*csetup);
  EXPECT_EQ(loaded->number_of_chain_operators(), 3);
  EXPECT_THAT(directory.read("a.vmc"), HasSubstr("\"-pf:" + directory.path("my preset.vmp") +
                                                 ",150.00,0.50\" "
                                                 "-eli:1048,0.70 -pn:auto-pan,2.00 \n"));
}

TEST_F(ChainsetupFileTest, WhatIsNotInstalledKeepsItsPlace) {
  for (const std::string missing : {"-pn:my-own,5", "-pf:no\\, such file,5,0.1", "-eli:99999,1,0.5",
                                    "-el:other\\, plug-in,1"}) {
    // Loaded from a file, an operator that can't be made doesn't spoil the setup, whereas the same
    // kind of option given directly is an error, as with "-pn:hal" in the chain setup tests.
    VMR_CHAINSETUP song(directory.write(
        "song.vmc", "-ea:100 " + vmr_option_word(missing) +
                        " -kos:1,0,50,1,0 -kx -kos:2,0,3,1,0 -ea:50 -i:null -o:null"));
    ASSERT_TRUE(song.interpret_result()) << song.interpret_result_verbose();
    auto loaded = reload(song);
    // The unknown option comes back exactly as it was, without the two decimals that known
    // operators get. Its controllers stay behind it, so the song is complete again where the
    // operator is installed.
    EXPECT_THAT(directory.read("a.vmc"),
                HasSubstr("-ea:100.00 " + vmr_option_word(missing) +
                          "  -kos:1.00,0.00,50.00,1.00,0.00 -kx -kos:2.00,0.00,3.00,1.00,0.00 "
                          "-ea:50.00 \n"));

    SAMPLE_BUFFER buffer(8, 1);
    buffer.buffer[0][7] = 0.5f;
    loaded->chains[0]->init(&buffer, 1, 1);
    loaded->chains[0]->process();
    // The amplifiers give 100 and 50 percent, so 0.5 becomes 0.25 only when what stands between
    // them lets the sound pass unchanged.
    EXPECT_EQ(buffer.buffer[0][7], 0.25f);
  }
}

TEST_F(ChainsetupFileTest, ControllersKeepTheirTargets) {
  auto csetup = make({"-ea:100", "-kos:1,0,1,1,0", "-kx", "-kos:1,0,2,1,0"});
  // The operator gets one more after its first controller got its own.
  csetup->chains[0]->select_chain_operator(1);
  // Selecting the operator made it the target again, so this controller drives the operator and
  // not the first controller.
  csetup->interpret_object_option("-kos:1,0,3,1,0");
  auto loaded = reload(*csetup);
  const auto& controllers = loaded->chains[0]->controllers();
  ASSERT_EQ(controllers.size(), 3u);
  EXPECT_EQ(controllers[0]->target(), loaded->chains[0]->chain_operators()[0].get());
  EXPECT_EQ(controllers[1]->target(), loaded->chains[0]->chain_operators()[0].get());
  // The third parameter tells the controllers apart. Made as 1, 2 and 3, they come back as 3, 1
  // and 2: the last one made drives the operator and now stands first, while 2 follows directly on
  // 1, which it drives.
  EXPECT_EQ(controllers[2]->target(), controllers[1].get());
  EXPECT_EQ(controllers[2]->get_parameter(3), 2);
}

TEST_F(ChainsetupFileTest, ReadsFilesThatPeopleWrite) {
  // Has what a save doesn't write: an option inside a comment, values separated from their option
  // by blanks or a tab, and a last line without a line end.
  directory.write("mine.vmc",
                  "# comment -i:no.wav\n"
                  "-n live\n"
                  "-i \"my song.wav\"   -o\tnull\n"
                  "\n"
                  "-ea:150");
  const VMR_CHAINSETUP csetup(directory.path("mine.vmc"));
  ASSERT_TRUE(csetup.interpret_result()) << csetup.interpret_result_verbose();
  EXPECT_EQ(csetup.name(), "live");
  EXPECT_THAT(csetup.audio_input_names(), ElementsAre("my song.wav"));
  EXPECT_EQ(csetup.number_of_chain_operators(), 1);

  // The first doesn't exist; the second is a directory, which can't be read as a setup either.
  for (const char* missing : {"none.vmc", "."})
    EXPECT_THROW(VMR_CHAINSETUP(directory.path(missing)), VMR_ERROR) << missing;
}

TEST_F(ChainsetupFileTest, ASaveThatFailsIsReported) {
  auto csetup = make({"-i:null", "-o:null"});
  csetup->save_to_file(directory.path("good.vmc"));
  try {
    // The folder "none" doesn't exist, so the file can't be created.
    csetup->save_to_file(directory.path("none/x.vmc"));
    FAIL() << "no exception";
  } catch (const VMR_ERROR& error) {
    EXPECT_THAT(error.message(), HasSubstr("Couldn't open setup save file: \""));
  }
  // The failed save must not change the file name, or a later save() would go to the wrong place.
  EXPECT_EQ(csetup->filename(), directory.path("good.vmc"));

  VMR_CHAINSETUP unsaved;
  unsaved.set_name(directory.path("none/x"));
  // Without a file name save() makes one from the setup's name, which leads into the same absent
  // folder. The file name stays empty, as nothing was written.
  EXPECT_THROW(unsaved.save(), VMR_ERROR);
  EXPECT_EQ(unsaved.filename(), "");
}

TEST_F(ChainsetupFileTest, SavesOnlyWhatTheUserHasSet) {
  const struct {
    std::vector<std::string> options;
    std::string saved;
  } cases[] = {
      {{}, " -B:auto "},
      {{"-B:rt"}, "-B:rt "},
      {{"-b:512"}, "-b:512 "},
      {{"-r:60", "-z:nodb"}, "-r:60 -z:nodb "},
      {{"-B:nonrt", "-r:-1", "-z:intbuf", "-z:db,5000"}, "-B:nonrt -r:-1 -z:intbuf -z:db,5000 "},
  };
  for (const auto& each : cases) {
    // What is chosen when the setup is enabled depends on this flag. The saved text must be the
    // same for both values, as it holds the user's options and not the choice.
    for (const bool rtcaps : {false, true}) {
      std::vector<std::string> options = {"-i:rtnull", "-o:rtnull", "-tl"};
      options.insert(options.end(), each.options.begin(), each.options.end());
      auto csetup = make(options);
      csetup->rtcaps_rep = rtcaps;
      csetup->enable();
      // Saved while enabled, when the values in use are most likely to get into the file.
      csetup->save_to_file(directory.path("connected.vmc"));
      EXPECT_THAT(directory.read("connected.vmc"),
                  HasSubstr("# general \n" + each.saved + "-n:command-line-setup -X "));
      csetup->disable();
      reload(*csetup);
      // The save after disabling must give the same text as the one while connected.
      EXPECT_EQ(directory.read("a.vmc"), directory.read("connected.vmc"));
    }
  }
}

TEST_F(ChainsetupFileTest, ANameWithALineBreakIsNotSaved) {
  auto csetup = make({"-i:null", "-o:null"});
  csetup->save_to_file(directory.path("song.vmc"));
  const std::string before = directory.read("song.vmc");
  // The file is read by lines, so a break in a name could not come back as it was.
  csetup->interpret_object_option("-i:my\nsong.wav");
  try {
    csetup->save();
    FAIL() << "no exception";
  } catch (const VMR_ERROR& error) {
    // The message shows the break as a backslash and an n, which keeps the message on one line.
    EXPECT_THAT(error.message(), HasSubstr("my\\nsong.wav"));
  }
  // The refusal must come before the old file is opened for writing, which would empty it.
  EXPECT_EQ(directory.read("song.vmc"), before);
}

TEST_F(ChainsetupFileTest, ASongWithoutANameHasThatOfItsFile) {
  // The option is there but gives no name, so the setup goes by the full path it was loaded from.
  const std::string file = directory.write("song.vmc", "-n: -i:null -o:null");
  EXPECT_EQ(VMR_CHAINSETUP(file).name(), file);
}
