/*
 * Builds chain setups from lists of options and checks what becomes of them, mostly when they are
 * enabled. Enabling opens the audio objects, settles the common sample rate, places the inputs and
 * outputs and chooses the buffering; it is also where conflicts between objects are refused. Other
 * tests stay with the options themselves, the selection of chains and the bookkeeping that ties
 * chains to inputs. Many are tables of options with the expected result, where each row gets a new
 * setup so that rows can't influence one another.
 */
#include "setup/vmr-chainsetup.h"

#include "audioio/audioio.h"
#include "base/vmr-audio-format.h"
#include "base/vmr-error.h"
#include "operators/generic-controller.h"
#include "setup/tests/setup-fixture.h"
#include "setup/vmr-chain.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

class ChainsetupTest : public SETUP_TEST {
 protected:
  /// The message with which a chain setup refuses to be enabled; empty when it doesn't.
  static std::string enable(VMR_CHAINSETUP& csetup) {
    // Turns a refusal into text that a test can compare. Only the program's own errors are caught;
    // any other exception still fails the test.
    try {
      csetup.enable();
      return "";
    } catch (const VMR_ERROR& error) {
      return error.message();
    }
  }
};

}  // namespace

TEST_F(ChainsetupTest, ObjectsOfDifferentRatesAreRefusedAndClosed) {
  const std::string cd = wav("cd.wav", 44100), dat = wav("dat.wav", 48000);
  auto csetup = make({"-i:" + cd, "-a:2", "-i:" + dat, "-a:all", "-o:null"});
  ASSERT_TRUE(csetup->interpret_result()) << csetup->interpret_result_verbose();
  // The second try must not find a rate that the first one has left.
  for (int n = 0; n < 2; ++n) {
    EXPECT_THAT(enable(*csetup), HasSubstr("'" + dat +
                                           "' differs from engine rate (48000 <-> "
                                           "44100); unable to continue."));
    EXPECT_FALSE(csetup->is_enabled());
    // The first input was opened before the second one was refused, so the failure has to close it
    // again.
    EXPECT_FALSE(csetup->inputs_direct_rep[0]->is_open());
  }
  // Removing the first input leaves its chain without one. The remaining input, now at index 0, is
  // therefore attached to all chains before the next try, and its rate becomes that of the engine.
  csetup->remove_audio_input(cd);
  csetup->select_all_chains();
  csetup->attach_input_to_selected_chains(csetup->inputs[0]);
  EXPECT_EQ(enable(*csetup), "");
  EXPECT_EQ(csetup->samples_per_second(), 48000);
  EXPECT_EQ(csetup->outputs[0]->samples_per_second(), 48000);
}

TEST_F(ChainsetupTest, NoOutputDestroysAFileThatIsUsed) {
  const std::string song = wav("song.wav", 44100), link = directory.path("link.wav"),
                    fresh = directory.path("new.flac"), raw = directory.write("song.raw", "...."),
                    wrapper = directory.write("late.vwf", "source = " + song + "\noffset = 1");
  // A hard link is the same file under another name, so comparing paths isn't enough to notice the
  // conflict.
  std::filesystem::create_hard_link(song, link);
  // An empty error means that the setup must be accepted. Reading and writing one file is allowed
  // only when both sides go through it in step: the same start position, the same format and
  // nothing in between that reverses or resamples.
  const struct {
    std::vector<std::string> options;
    std::string error;
  } cases[] = {
      {{"-x", "-i:" + song, "-o:" + song}, "would overwrite the input"},
      {{"-x", "-i:reverse," + song, "-o:sndfile," + link}, "would overwrite the input"},
      // Updated in place, which needs every sample where it was.
      {{"-i:" + song, "-y:0.01", "-o:" + link, "-y:0.01"}, ""},
      {{"-i:" + song, "-o:" + song, "-y:0.01"}, "would overwrite the input"},
      {{"-i:" + song, "-y:0.01", "-o:" + song}, "would overwrite the input"},
      {{"-a:1", "-i:" + song, "-a:2", "-i:" + link, "-y:0.01", "-a:1,2", "-o:" + song},
       "would overwrite the input"},
      {{"-i:reverse," + song, "-o:" + song}, "would overwrite the input"},
      {{"-i:resample,auto," + song, "-o:" + song}, "would overwrite the input"},
      {{"-i:" + wrapper, "-o:" + song}, "would overwrite the input"},
      {{"-i:" + wrapper, "-o:" + wrapper}, ""},
      {{"-f:s16_le,1,44100", "-i:" + raw, "-f:s16_le,2,44100", "-o:" + raw},
       "would overwrite the input"},
      {{"-a:1,2", "-i:null", "-a:1", "-o:" + song, "-a:2", "-o:" + link}, "are the same file."},
      {{"-a:1,2", "-i:null", "-a:1", "-o:" + fresh, "-a:2", "-o:" + directory.path("./new.flac")},
       "are the same file."},
      {{"-a:1,2", "-i:null", "-a:1", "-o:null", "-a:2", "-o:null"}, ""},
      // An old file with fewer bits or channels.
      {{"-f:s32_le,2,44100", "-i:null", "-o:" + song},
       "has the format s16_le/2ch and can't hold s32_le/2ch."},
      {{"-f:s16_le,4,44100", "-i:null", "-o:" + song}, "can't hold s16_le/4ch."},
      {{"-f:s32_le,4,44100", "-i:" + wav("other.wav", 44100), "-o:" + song}, ""},
  };
  const std::string before = directory.read("song.wav");
  for (const auto& each : cases) {
    // The setup is a temporary and gone after this statement, so its files are closed before the
    // next case opens them.
    const std::string error = enable(*make(each.options));
    EXPECT_THAT(error, HasSubstr(each.error));
    // Each text contains the empty one, so the check above passes for the accepted cases whatever
    // happens. This one makes sure that they give no error.
    EXPECT_EQ(error.empty(), each.error.empty()) << error;
  }
  // Compared after all cases, including those that were accepted: enabling alone must not change a
  // byte of the file.
  EXPECT_EQ(directory.read("song.wav"), before);

  // One of them may have got further, or was moved.
  auto csetup = make({"-i:" + song, "-o:" + song});
  // The input is still at 0 and the output at 501. The file can only be updated in place from one
  // common position, so the input has to follow.
  csetup->outputs[0]->seek_position_in_samples(501);
  EXPECT_EQ(enable(*csetup), "");
  EXPECT_EQ(csetup->inputs[0]->position_in_samples(), 501);
}

TEST_F(ChainsetupTest, AnOldFileTellsTheFormatOnlyWhileItIsThere) {
  const std::string take = wav("take.wav", 44100);
  auto csetup = make({"-f:s32_le,4,44100", "-i:" + wav("song.wav", 44100), "-o:" + take});
  // In the first round the existing file has two channels and keeps them. It is deleted at the end
  // of the round, so in the second the output gets the four that were asked for.
  for (const int channels : {2, 4}) {
    ASSERT_EQ(enable(*csetup), "");
    EXPECT_EQ(csetup->outputs[0]->channels(), channels);
    csetup->save_to_file(directory.path("a.vmc"));
    // The save has the format the user gave, even while the open file has another.
    EXPECT_THAT(directory.read("a.vmc"), HasSubstr("-f:s32_le,4,44100  -o:" + take));
    csetup->disable();
    std::filesystem::remove(take);
  }
}

TEST_F(ChainsetupTest, SeeksKeepTheStartPositions) {
  // The start position is 0.7777 * 96000 = 74659.2, so sample 74659.
  auto csetup = make(
      {"-i:" + wav("a.wav", 96000, 96000), "-y:0.7777", "-a:2", "-i:null", "-a:all", "-o:null"});
  ASSERT_EQ(enable(*csetup), "");
  EXPECT_EQ(csetup->inputs[0]->position_in_samples(), 74659);
  csetup->seek_position_in_samples(1000);
  // A seek of the setup counts from the start position: 74659 + 1000.
  EXPECT_EQ(csetup->inputs[0]->position_in_samples(), 75659);
  csetup->disable();
  // Moved by hand while disabled. Enabling must keep that place rather than return to the start
  // position, and the other input must still be where the seek has put it.
  csetup->inputs[0]->seek_position_in_samples(50000);
  ASSERT_EQ(enable(*csetup), "");
  EXPECT_EQ(csetup->inputs[0]->position_in_samples(), 50000);
  EXPECT_EQ(csetup->inputs[1]->position_in_samples(), 1000);
}

TEST_F(ChainsetupTest, AFileTellsTheRateOfWhatWasNamedBefore) {
  // The first input has no rate of its own and is named before the file that has one. The rate
  // must reach it as well as the output named last.
  auto csetup = make({"-i:rtnull", "-a:2", "-i:" + wav("dat.wav", 48000), "-a:all", "-o:rtnull"});
  EXPECT_EQ(enable(*csetup), "");
  for (const AUDIO_IO* object : {csetup->inputs[0], csetup->inputs[1], csetup->outputs[0]})
    EXPECT_EQ(object->samples_per_second(), 48000) << object->label();
}

TEST_F(ChainsetupTest, BufferingFollowsTheObjects) {
  const std::string in = wav("in.wav", 44100), out = directory.path("out.wav");
  // Files alone need no realtime mode unless it is asked for. A realtime object brings it, with
  // buffers in front of the files only, and an operator in the chain then moves the choice to low
  // latency.
  const struct {
    std::vector<std::string> options;
    bool rtcaps;
    int mode;
    size_t buffered;  // inputs and outputs with a buffer in front of them
    bool raised_priority;
  } cases[] = {
      {{"-i:" + in, "-o:" + out}, true, VMR_CHAINSETUP::bmode_nonrt, 0, false},
      {{"-i:" + in, "-o:" + out, "-r:50"}, true, VMR_CHAINSETUP::bmode_nonrt, 0, true},
      {{"-i:" + in, "-o:" + out, "-B:rt"}, true, VMR_CHAINSETUP::bmode_rt, 0, false},
      {{"-i:" + in, "-o:rtnull"}, true, VMR_CHAINSETUP::bmode_rt, 1, true},
      {{"-i:" + in, "-o:rtnull", "-z:nodb"}, true, VMR_CHAINSETUP::bmode_rt, 0, true},
      {{"-i:" + in, "-o:rtnull", "-ea:100"}, true, VMR_CHAINSETUP::bmode_rtlowlatency, 1, true},
      {{"-i:rtnull", "-o:rtnull"}, true, VMR_CHAINSETUP::bmode_rtlowlatency, 0, true},
      {{"-i:" + in, "-o:rtnull"}, false, VMR_CHAINSETUP::bmode_rt, 1, false},
      {{"-a:1", "-i:rtnull", "-o:" + out, "-a:2", "-i:" + in, "-o:rtnull"},
       true,
       VMR_CHAINSETUP::bmode_rt,
       2,
       true},
  };
  for (const auto& each : cases) {
    const std::string what = testing::PrintToString(each.options);
    auto csetup = make(each.options);
    // Stands for the permission to run with raised priority and has to be set before enabling,
    // which reads it.
    csetup->rtcaps_rep = each.rtcaps;
    ASSERT_EQ(enable(*csetup), "") << what;
    EXPECT_EQ(csetup->active_buffering_mode_rep, each.mode) << what;
    EXPECT_EQ(csetup->raised_priority(), each.raised_priority) << what;
    // The lists differ at an index exactly where a buffer has been put in front of the object.
    size_t buffered = 0;
    for (size_t n = 0; n < csetup->inputs.size(); ++n)
      buffered += csetup->inputs[n] != csetup->inputs_direct_rep[n];
    for (size_t n = 0; n < csetup->outputs.size(); ++n)
      buffered += csetup->outputs[n] != csetup->outputs_direct_rep[n];
    EXPECT_EQ(buffered, each.buffered) << what;
  }
}

TEST_F(ChainsetupTest, RemovingAnInputLeavesTheOthersToTheirChains) {
  auto csetup = make({"-a:1", "-i:a.wav", "-a:2", "-i:b.wav", "-y:1.5", "-a:3", "-i:c.wav", "-y:2",
                      "-a:all", "-o:null"});
  csetup->remove_audio_input("a.wav");
  EXPECT_THAT(csetup->audio_input_names(), ElementsAre("b.wav", "c.wav"));
  // The chains refer to inputs by index, so those behind the removed one must be counted down: the
  // input of chain 2 goes from 1 to 0.
  EXPECT_THAT(csetup->chain_names_for_audio_object("b.wav"), ElementsAre("2"));
  EXPECT_THAT(csetup->chain_names_for_audio_object("c.wav"), ElementsAre("3"));
  // The start positions are kept in a list of their own, which must lose the same entry.
  EXPECT_THAT(csetup->input_start_pos_rep, ElementsAre(1.5, 2));
  // Chain 1 has no input any more.
  EXPECT_FALSE(csetup->is_valid());
}

TEST_F(ChainsetupTest, EveryReaderOfALoopKeepsItsOwnPlace) {
  auto csetup = make({"-a:1", "-i:loop,1", "-a:2", "-i:loop,1", "-a:3", "-i:null", "-o:loop,1",
                      "-a:1,2", "-o:null"});
  ASSERT_TRUE(csetup->interpret_result()) << csetup->interpret_result_verbose();
  EXPECT_TRUE(csetup->is_valid());
  EXPECT_EQ(csetup->chains[0]->connected_input(), 0);
  // The same option twice makes two input objects rather than one shared by both chains, as a
  // shared one would have a single position.
  EXPECT_EQ(csetup->chains[1]->connected_input(), 1);
  EXPECT_EQ(enable(*csetup), "");
}

TEST_F(ChainsetupTest, SaysWhyItCannotBeConnected) {
  TEST_LOGGER& log = TEST_LOGGER::install(VMR_LOGGER::INFO);
  const struct {
    std::vector<std::string> options;
    const char* reason;
  } cases[] = {
      {{"-o:null"}, "(1.1-NO-INPUTS)"},
      {{"-a:1,2", "-i:null", "-a:2", "-o:null"}, "Chain \"1\" is not connected to any output."},
      {{"-a:1", "-i:null", "-i:null", "-o:null"}, "(3.1-DISCON-INPUT)"},
  };
  for (const auto& each : cases) {
    auto csetup = make(each.options);
    // An input that no chain uses doesn't make the setup invalid, only unfit to be connected. The
    // comparison goes through a string because two character pointers would compare their
    // addresses.
    EXPECT_EQ(csetup->is_valid(), each.reason == std::string("(3.1-DISCON-INPUT)")) << each.reason;
    // Drops what was logged while the setup was made and checked, so that the reason must come
    // from the next call.
    log.text.clear();
    csetup->is_valid_for_connection(true);
    EXPECT_THAT(log.text, HasSubstr(each.reason));
  }
  VMR_LOGGER::detach_logger();
}

TEST_F(ChainsetupTest, LoopsOverTheLongestInput) {
  auto csetup = make({"-tl", "-i:" + wav("short.wav", 44100, 100), "-a:2",
                      "-i:" + wav("long.wav", 44100, 4410), "-a:all", "-o:null"});
  ASSERT_EQ(enable(*csetup), "");
  EXPECT_EQ(csetup->loop_length(), 4410);
  // Later takes are as long as they are.
  csetup->disable();
  // The length came from looping and not from the user, so it has to go when looping ends.
  csetup->set_looping(false);
  EXPECT_FALSE(csetup->max_length_is_set());

  TEST_LOGGER& log = TEST_LOGGER::install(VMR_LOGGER::INFO);
  // A null input has no length, so there is nothing to take the loop length from. The setup is
  // enabled all the same, and only the log tells.
  enable(*make({"-tl", "-i:null", "-o:null"}));
  EXPECT_THAT(log.text, HasSubstr("nothing is repeated"));
  VMR_LOGGER::detach_logger();
}

TEST_F(ChainsetupTest, OptionsThatFailSayWhy) {
  const struct {
    std::vector<std::string> options;
    const char* message;
  } cases[] = {
      {{"-q"}, "Invalid argument, unable to parse: '-q'"},
      {{""}, "Invalid argument, unable to parse: ''"},
      {{"-i:song.unknown"}, "Audio object 'song.unknown' does not match any"},
      {{"-i:drumloop.xyz"}, "Audio object 'drumloop.xyz' does not match any"},
      {{"-y:2"}, "unable to parse: '-y:2'"},
      {{"-a:1,2", "-ea:100"}, "unable to parse: '-ea:100'"},
      {{"-kos:1,0,100,1,0"}, "Controller \"-kos:1,0,100,1,0\" has no chain operator to control."},
      {{"-Mm"}, "unable to parse: '-Mm'"},
      {{"-f:s16_le,-2,44100"}, "Audio format \"-f:s16_le,-2,44100\" has an impossible"},
      {{"-t"}, "unable to parse: '-t'"},
      {{"-t:-5"}, "The processing length in \"-t:-5\" is negative."},
      {{"-pn:hal"}, "Unknown preset \"hal\"."},
      {{"-px:hall"}, "Unknown kind of preset in \"-px:hall\"."},
      {{"-eli:99999,1"}, "Unknown LADSPA plug-in \"99999\"."},
  };
  for (const auto& each : cases) {
    auto csetup = make(each.options);
    EXPECT_FALSE(csetup->interpret_result()) << each.message;
    EXPECT_THAT(csetup->interpret_result_verbose(), HasSubstr(each.message));
    // A refused option must not leave a half-made operator behind in the chain.
    EXPECT_EQ(csetup->number_of_chain_operators(), 0) << each.message;
  }
  VMR_CHAINSETUP csetup;
  // Called directly, the function throws, while the cases above read the failure from the setup's
  // result. The default format must still be the one from before.
  EXPECT_THROW(csetup.interpret_object_option("-f:foo,2,44100"), VMR_ERROR);
  EXPECT_EQ(csetup.default_audio_format().format_string(), "s16_le");
}

TEST_F(ChainsetupTest, OptionsThatAreKnownAndChangeNothing) {
  for (const char* option : {"-b:0", "-b:", "-b:2000000000", "-z:foo", "-sx", "-sr:44100", "-tx",
                             "-Mx", "-Mmx", "-Md:no such device"}) {
    auto csetup = make({option});
    EXPECT_TRUE(csetup->interpret_result()) << csetup->interpret_result_verbose();
    // A buffer size of zero, none at all or one far too large is passed over, and the 1024 from
    // before stays.
    EXPECT_EQ(csetup->buffersize(), 1024) << option;
    EXPECT_EQ(csetup->number_of_chain_operators(), 0) << option;
    EXPECT_THAT(csetup->midi_devices, IsEmpty()) << option;
  }
}

TEST_F(ChainsetupTest, SelectsAndRenamesChainsByName) {
  VMR_CHAINSETUP csetup;
  // "all" stands for every chain in -a, so no chain may have it as its name.
  EXPECT_FALSE(csetup.add_new_chains({"a", "all"}));
  EXPECT_FALSE(csetup.add_new_chains({""}));
  // The repeated name makes one chain only.
  EXPECT_TRUE(csetup.add_new_chains({"a", "b", "a"}));
  EXPECT_THAT(csetup.chain_names(), ElementsAre("a", "b"));
  // Indexes count from 0, and the number of chains, here 2, means that none is selected. The same
  // value comes back after the renaming below.
  EXPECT_EQ(csetup.first_selected_chain(), 2u);
  // A name that no chain has is passed over.
  csetup.select_chains({"x", "b"});
  EXPECT_EQ(csetup.first_selected_chain(), 1u);
  csetup.rename_chain("c");
  EXPECT_EQ(csetup.first_selected_chain(), 2u);
  csetup.select_chains({"c", "c"});
  csetup.toggle_chain_muting();
  EXPECT_FALSE(csetup.chains[1]->is_muted()) << "selected twice, toggled twice";
  csetup.select_chains({"a"});
  csetup.remove_chains();
  EXPECT_THAT(csetup.chain_names(), ElementsAre("c"));
}

TEST_F(ChainsetupTest, TheProcessingLengthKeepsItsTime) {
  VMR_CHAINSETUP csetup;
  csetup.interpret_global_option("-t:2.5");
  csetup.set_samples_per_second(48000);
  // 2.5 * 48000. The length was given before the rate changed, so it has to be kept as a time;
  // samples counted at 44100 would have stayed at 110250.
  EXPECT_EQ(csetup.max_length_in_samples(), 120000);
  // A negative length takes the limit away here, while the option -t refuses one.
  csetup.set_max_length_in_seconds(-1);
  EXPECT_FALSE(csetup.max_length_is_set());
}
