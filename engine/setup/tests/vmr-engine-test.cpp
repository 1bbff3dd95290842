/*
 * Runs an engine over small chainsetups and compares what comes out, sample by sample, with
 * results worked out by hand or by a simple model. Inputs and outputs are mostly files in memory,
 * reached by name through Disk(), while a fake sound card keeps what it is given. The fixture
 * connects them to chains, enables the chainsetup and then builds an engine on it. From there a
 * test takes one of three ways: run() works in the calling thread up to the end, launch() leaves
 * the engine waiting in a second thread for posted commands, and a few tests call the single steps
 * of a period themselves. With periods of only four samples, ends, loops and jumps fall inside a
 * period as well as between two.
 */
#include "setup/vmr-engine.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <deque>
#include <functional>
#include <thread>

#include "audioio/audioio-rtnull.h"
#include "audioio/tests/memory-file.h"
#include "base/tests/allocations.h"
#include "operators/audiofx_amplitude.h"
#include "operators/generic-controller.h"
#include "operators/osc-sine.h"
#include "setup/tests/setup-fixture.h"
#include "setup/vmr-chain.h"
#include "setup/vmr-object-factory.h"
#include "setup/vmr-object-map.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

/// Fails on request, like a full disk.
class OUTPUT_FILE : public MEMORY_FILE {
 public:
  using MEMORY_FILE::MEMORY_FILE;
  // Atomic because a test changes it while the thread of the engine may be asking.
  std::atomic<bool> is_full = false;
  bool finished() const override { return is_full; }
};

/// Keeps what a sound card would play.
class SOUND_CARD : public REALTIME_NULL {
 public:
  std::vector<float> played;
  // Called after each write that is heard, in the thread of the engine. The empty default matters,
  // since calling an empty std::function throws.
  std::function<void()> after_write = [] {};
  std::vector<size_t> starts;  ///< what had been played by then

  void start() override {
    starts.push_back(played.size());
    REALTIME_NULL::start();
  }
  void write_samples(const unsigned char* source, int frames) override {
    REALTIME_NULL::write_samples(source, frames);
    if (!is_running()) return;  // silence before the start
    const auto* samples = reinterpret_cast<const float*>(source);
    // Takes one float for each frame, which is right only for a mono card in 32-bit float format,
    // as sound_card() sets up.
    played.insert(played.end(), samples, samples + frames);
    after_write();
  }
};

/// Repeats each sample after five others, half as loud.
class ECHO : public CHAIN_OPERATOR {
 public:
  // The model that process() is checked against. Going upwards, it reads samples that already hold
  // their own echo, so a lone 1 at sample 0 gives 0.5 at 5 and 0.25 at 10. Padding to the length
  // first leaves room for echoes behind the end of the sound.
  static std::vector<float> Of(std::vector<float> sound, size_t length) {
    sound.resize(length);
    for (size_t n = 5; n < length; ++n) sound[n] += sound[n - 5] / 2;
    return sound;
  }

  std::string name() const override { return "Echo"; }
  std::string parameter_names() const override { return ""; }
  void set_parameter(int, float) override {}
  float get_parameter(int) const override { return 0; }
  ECHO* clone() const override { return new ECHO; }
  ECHO* new_instance() const override { return new ECHO; }
  void init(SAMPLE_BUFFER* buffer) override {
    buffer_ = buffer;
    // Five zeros are both the delay and the reset: process() relies on there being exactly five,
    // and echoes of an earlier run are gone.
    last_.assign(5, 0);
  }
  void process() override {
    for (int n = 0; n < buffer_->length_in_samples(); ++n) {
      // The front is the output of five samples ago. Pushing the sum, not the input, makes echoes
      // echo again, and the pop keeps the length at five across periods of any size.
      last_.push_back(buffer_->buffer[0][n] += last_.front() / 2);
      last_.pop_front();
    }
  }

 protected:
  SAMPLE_BUFFER* buffer_ = nullptr;

 private:
  std::deque<float> last_;
};

/// Plays what lies behind the sound, as some LADSPA plug-ins do.
class READS_TOO_FAR : public ECHO {
  // Replaces the sound with as many samples from behind its end, so the output shows what the
  // engine left there.
  void process() override {
    const int length = buffer_->length_in_samples();
    std::copy_n(buffer_->buffer[0].get() + length, length, buffer_->buffer[0].get());
  }
};

// The base of the engine tests: owns the chainsetup, the engine and, after launch(), its thread.
// Whatever is added to the chainsetup goes to the chains selected last, so the order of calls in a
// test decides what is connected to what.
class EngineTest : public SETUP_TEST {
 protected:
  EngineTest() {
    // The files in memory are shared by the tests, so those of the previous one have to go.
    Disk().clear();
    // Four samples a period make the periods easy to count: ten samples take three, the last of
    // them half full.
    csetup.set_buffersize(4);
    csetup.set_double_buffering(false);
    csetup.set_raised_priority(false);
  }
  ~EngineTest() override {
    // Destroying a thread that can still be joined ends the program, and the engine must not be
    // destroyed while its thread is inside exec(). Tests without launch() have no thread to end.
    if (!thread.joinable()) return;
    engine->post_command(VMR_ENGINE::engine_cmd_exit, 0);
    thread.join();
  }

  void select(const std::vector<std::string>& chains, int channels) {
    // Runs for the input as well as for the output of a chain, so it is also called with names
    // that exist already.
    csetup.add_new_chains(chains);
    csetup.select_chains(chains);
    csetup.set_default_audio_format({channels, 44100, VMR_AUDIO_FORMAT::sfmt_f32_le, true});
  }
  void input(const std::vector<std::string>& chains, const std::string& name,
             const std::vector<float>& samples, int channels = 1) {
    select(chains, channels);
    Disk()[name] = samples;
    csetup.add_input(std::make_unique<MEMORY_FILE>(name));
  }
  OUTPUT_FILE& output(const std::vector<std::string>& chains, const std::string& name,
                      int channels = 1) {
    select(chains, channels);
    auto file = std::make_unique<OUTPUT_FILE>(name);
    // The reference stays valid after the move, since only the pointer changes hands; from then on
    // the chainsetup owns the file.
    OUTPUT_FILE& result = *file;
    csetup.add_output(std::move(file), true);
    return result;
  }

  SOUND_CARD& sound_card(const std::vector<std::string>& chains) {
    select(chains, 1);
    auto card = std::make_unique<SOUND_CARD>();
    SOUND_CARD& result = *card;
    csetup.add_output(std::move(card), true);
    return result;
  }

  void make_engine() {
    csetup.enable();
    // On a second call the new engine is complete before the assignment destroys the old one, so
    // for a moment both refer to the same chainsetup.
    engine = std::make_unique<VMR_ENGINE>(&csetup);
  }
  /// From the beginning until the inputs end.
  void run() {
    // The chainsetup keeps its position and its open files from the run before, so a test may call
    // run() repeatedly and still start at sample 0.
    csetup.disable();
    csetup.seek_position_in_samples(0);
    make_engine();
    engine->post_command(VMR_ENGINE::engine_cmd_start, 0);
    engine->exec(true);
  }
  /// In a thread of its own, until somebody posts the exit command.
  void launch() {
    make_engine();
    thread = std::thread([this] { engine->exec(false); });
  }
  void post(int command, double value = 0) { engine->post_command(command, value); }
  /// What the launched engine makes of "in", from the beginning on.
  std::vector<float> play() {
    post(VMR_ENGINE::engine_cmd_set_position, 0);
    post(VMR_ENGINE::engine_cmd_start);
    // Waiting right after posting works because the engine counts as busy from the post on, not
    // from when its thread gets to it.
    EXPECT_TRUE(engine->wait_for_stop(60));
    // Returns a copy, since the next run writes to the same file.
    return Disk()["out"];
  }
  /// Carries out the commands and nothing else.
  void command(const std::vector<std::pair<int, double>>& commands) {
    make_engine();
    for (const auto& [command, value] : commands) engine->post_command(command, value);
    engine->post_command(VMR_ENGINE::engine_cmd_exit, 0);
    // Stands behind the exit command in the queue, so an active chain of 77 afterwards would mean
    // that the engine went on reading.
    engine->post_command(VMR_ENGINE::engine_cmd_select_chain, 77);
    engine->exec(false);
    EXPECT_NE(csetup.active_chain_index_rep, 77) << "carried out after the end";
  }

  // Members are destroyed from the last to the first, so the chainsetup outlives the engine that
  // points to it.
  VMR_CHAINSETUP csetup;
  std::unique_ptr<VMR_ENGINE> engine;
  std::thread thread;
};

}  // namespace

TEST_F(EngineTest, MixesChainsIntoOutputs) {
  // "a" is shared, "mix" gets two chains of different lengths.
  input({"1", "3"}, "a", {0.25, 0.5, 0.125, 0.5, 0.75, 0.5});
  input({"2"}, "b", {0.5, 0.5, 0.5, 0.5, 0.25, 0.25, 0.5});
  output({"1", "2"}, "mix");
  output({"3"}, "copy");
  run();
  // The average divides by the number of chains even when one has ended: the first sample is (0.25
  // + 0.5) / 2 = 0.375, and the seventh, where only "b" is left, is 0.5 / 2 = 0.25.
  EXPECT_THAT(Disk()["mix"], ElementsAre(0.375, 0.5, 0.3125, 0.5, 0.5, 0.375, 0.25));
  EXPECT_EQ(Disk()["copy"], Disk()["a"]);

  csetup.mixmode_rep = VMR_CHAINSETUP::mixmode_sum;
  run();
  EXPECT_THAT(Disk()["mix"], ElementsAre(0.75, 1, 0.625, 1, 1, 0.75, 0.5));
}

TEST_F(EngineTest, AMonoChainLeavesTheSecondChannelToTheOthers) {
  input({"1"}, "mono", Ramp(8));
  // Sixteen interleaved values are eight stereo frames, as long as the mono file.
  input({"2"}, "stereo", std::vector<float>(16, 0.5), 2);
  output({"1", "2"}, "out", 2);
  csetup.mixmode_rep = VMR_CHAINSETUP::mixmode_sum;
  run();
  for (int n = 0; n < 8; ++n) {
    // Left holds both chains, right only the stereo one: the mono chain must neither be doubled to
    // the right nor leave old samples there.
    EXPECT_EQ(Disk()["out"][2 * n], Ramp(8)[n] + 0.5);
    EXPECT_EQ(Disk()["out"][2 * n + 1], 0.5);
  }
}

TEST_F(EngineTest, EchoesGoOnWhenOneFileOfAMixEndsBeforeTheOthers) {
  const std::vector<float> a = Ramp(10), b = Ramp(23), c = Ramp(37);
  input({"1", "4"}, "a", a);
  input({"2", "5"}, "b", b);
  input({"3"}, "c", c);
  output({"1", "2", "3"}, "mix");
  SOUND_CARD& card = sound_card({"4", "5"});
  // Each chain gets an ECHO of its own, since the operator keeps its past samples.
  for (const char* chain : {"1", "2", "3", "4", "5"}) {
    csetup.select_chains({chain});
    csetup.add_chain_operator(std::make_unique<ECHO>());
  }
  csetup.mixmode_rep = VMR_CHAINSETUP::mixmode_sum;
  // All are padded to the longest file, 37 samples. "a" ends in the middle of the third period and
  // "b" in the last quarter of the sixth, and their echoes have to go on from there up to the end.
  const std::vector<float> echoes[] = {ECHO::Of(a, 37), ECHO::Of(b, 37), ECHO::Of(c, 37)};
  // The disk thread must make no difference to the samples.
  for (const bool buffered : {false, true}) {
    csetup.set_double_buffering(buffered);
    card.played.clear();
    run();
    ASSERT_EQ(Disk()["mix"].size(), 37);
    ASSERT_EQ(card.played.size(), 37);
    for (int n = 0; n < 37; ++n) {
      EXPECT_EQ(Disk()["mix"][n], echoes[0][n] + echoes[1][n] + echoes[2][n]) << n;
      EXPECT_EQ(card.played[n], echoes[0][n] + echoes[1][n]) << n;
    }
  }
}

TEST_F(EngineTest, BehindTheSoundOfAChainIsSilence) {
  input({"1"}, "in", Ramp(40));
  output({"1"}, "out");
  csetup.add_chain_operator(std::make_unique<READS_TOO_FAR>());
  run();
  // Forty samples of silence show that the room behind each period had been cleared before the
  // operator read it.
  EXPECT_EQ(Disk()["out"], std::vector<float>(40));
}

TEST_F(EngineTest, StopsAtTheProcessingLengthAndPlaysAgainFromTheBeginning) {
  input({"1"}, "in", Ramp(40));
  // The second chain records from a device instead of a file, so its end has to come from the
  // length alone.
  select({"2"}, 1);
  csetup.add_input(std::make_unique<REALTIME_NULL>());
  int periods = 0;
  output({"1"}, "out").before_transfer = [&] { ++periods; };
  output({"2"}, "recorded");
  // The lengths end within a period, exactly at one and before the first is full. As they shrink,
  // each run also shows that nothing of a longer take before it is left in the file.
  for (const int length : {10, 8, 3}) {
    csetup.set_max_length_in_samples(length);
    run();
    EXPECT_EQ(Disk()["out"], Ramp(length));
    // Rounds up to whole periods: 10 samples take 3, 8 take 2 and 3 take 1.
    EXPECT_EQ(periods, (length + 3) / 4);
    EXPECT_EQ(Disk()["recorded"].size(), static_cast<size_t>(length));
    periods = 0;
  }
}

TEST_F(EngineTest, ARunFromTheBeginningSoundsLikeTheFirstOne) {
  std::vector<float> noise;
  // Repeatable noise between -1 and 1: n = 1 gives 7919 % 2001 = 1916 and so 0.916. The product
  // overflows for larger n, which is well defined for unsigned numbers.
  for (unsigned n = 0; n < 10000; ++n) noise.push_back((n * n * 7919 % 2001) / 1000.0f - 1);
  input({"1"}, "in", noise);
  output({"1"}, "out");
  launch();
  const auto expect_same = [&](std::unique_ptr<CHAIN_OPERATOR> effect) {
    const std::string name = effect->name();
    // Changing the chain from this thread is allowed here, because play() has waited for the
    // engine to stop.
    csetup.chains[0]->clear();
    csetup.add_chain_operator(std::move(effect));
    const std::vector<float> first = play();
    // The same operator plays twice, so a delay line, phase or envelope that survives the first
    // run shows up in the second.
    EXPECT_TRUE(play() == first) << name;
  };
  VMR_OBJECT_MAP& map = VMR_OBJECT_FACTORY::chain_operator_map();
  for (const std::string& keyword : map.registered_objects())
    expect_same(std::unique_ptr<CHAIN_OPERATOR>(
        dynamic_cast<const CHAIN_OPERATOR&>(*map.object(keyword)).new_instance()));
  expect_same(VMR_OBJECT_FACTORY::create_ladspa_plugin("-el:delay_5s,0.001,0.5"));
  expect_same(VMR_OBJECT_FACTORY::create_ladspa_plugin("-el:hilbert"));  // keeps all when activated
}

TEST_F(EngineTest, SoDoesOneInAnotherEngine) {
  input({"1"}, "in", Ramp(40));
  output({"1"}, "out");
  csetup.add_chain_operator(VMR_OBJECT_FACTORY::create_chain_operator("-efc:10,1"));
  run();
  const std::vector<float> first = Disk()["out"];
  // The second run has a new engine but the same filter object, which has to lose its state all
  // the same.
  run();
  EXPECT_EQ(Disk()["out"], first);
}

/// As by an outside transport that is sent there and started at once, or when a file is begun anew
/// while it is written.
TEST_F(EngineTest, SoDoesOneThatMovesThereBeforeItIsHeard) {
  input({"1"}, "in", Ramp(40));
  csetup.interpret_object_option("-o:loop,1");
  output({"2"}, "out");
  csetup.interpret_object_option("-i:loop,1");
  // At 44100 Hz the delay of 0.001 s is 44 samples, more than the 40 that are compared, so any
  // echo in the result comes from before the beginning.
  csetup.add_chain_operator(VMR_OBJECT_FACTORY::create_ladspa_plugin("-el:delay_5s,0.001,0.5"));
  make_engine();
  const auto play_moved = [&](int periods_before) {
    // These are the steps of exec() done by hand, which lets the position change at a chosen
    // period while the engine runs.
    engine->prepare_operation();
    engine->start_operation();
    for (int period = 0; period < periods_before; ++period) engine->engine_iteration();
    engine->set_position_samples(0);
    for (int period = 0; period < 10; ++period) engine->engine_iteration();
    engine->stop_operation();
    Disk()["out"].resize(40);  // what was written behind the end is still there
    return Disk()["out"];
  };
  const std::vector<float> first = play_moved(0);
  EXPECT_EQ(play_moved(0), first);
  // By now five periods have gone through the delay and the loop device, and neither may bring any
  // of them into the new beginning.
  EXPECT_EQ(play_moved(5), first);
}

TEST_F(EngineTest, EchoesThatAreHeardFadeAwayBesideTheNewBeginning) {
  input({"1", "2"}, "in", Ramp(40));
  const SOUND_CARD& card = sound_card({"1"});
  output({"2"}, "take");
  for (const char* chain : {"1", "2"}) {
    csetup.select_chains({chain});
    // A delay of 0.0001 s is about 4 samples, one period, so the echo of the last period before
    // the jump falls into the first one after it.
    csetup.add_chain_operator(VMR_OBJECT_FACTORY::create_ladspa_plugin("-el:delay_5s,0.0001,0.5"));
  }
  make_engine();
  engine->prepare_operation();
  engine->start_operation();
  for (int period = 0; period < 5; ++period) engine->engine_iteration();
  engine->set_position_samples(0);
  engine->engine_iteration();
  engine->stop_operation();
  // Five periods of four make sample 20 the first after the jump. It is the same input as sample 0
  // but has an old echo on top, so the card doesn't cut off what is being heard.
  EXPECT_GT(card.played[20], card.played[0]);
  EXPECT_EQ(Disk()["take"][0], card.played[0]) << "but a take has none of the one before";
}

TEST_F(EngineTest, AnEffectThatIsChosenAfterTheEndSwingsAsFastAsEver) {
  // 42 samples leave two for the last period, so the second chorus is added just after a short
  // period.
  input({"1"}, "in", Ramp(42));
  output({"1"}, "out");
  launch();
  const auto play_chorus = [&] {
    csetup.chains[0]->clear();
    csetup.add_chain_operator(VMR_OBJECT_FACTORY::create_chain_operator("-etc:0.1,3,100,1000"));
    return play();
  };
  const std::vector<float> first = play_chorus();
  EXPECT_EQ(play_chorus(), first);
}

TEST_F(EngineTest, LoopsWithoutAGap) {
  input({"1"}, "long", Ramp(40));
  input({"2"}, "short", Ramp(3));
  output({"2"}, "out");
  SOUND_CARD& card = sound_card({"1"});
  card.after_write = [&] {
    // Posted from the thread of the engine itself, during a write. The test for equality posts it
    // once, and the engine must stop before it writes anything more.
    if (card.played.size() == 600) post(VMR_ENGINE::engine_cmd_exit);
  };
  csetup.set_looping(true);
  for (const bool buffered : {false, true})
    for (const int length : {40, 7, 1}) {
      csetup.set_double_buffering(buffered);
      csetup.set_max_length_in_samples(length);
      card.played.clear();
      run();
      // The short file has three samples, and the rest of the loop is silence: length 7 should
      // record three samples and four zeros.
      std::vector<float> expected, recorded = Ramp(std::min(length, 3));
      while (expected.size() < 600) Append(expected, Ramp(length));
      // Whole loops may go past 600, as 86 loops of 7 make 602.
      expected.resize(600);
      recorded.resize(length);
      EXPECT_EQ(card.played, expected);
      // However many rounds were played, the file holds one, since each round goes back to its
      // beginning.
      EXPECT_EQ(Disk()["out"], recorded);
      // For length 7 this is 5, as 85 loops take 595 samples.
      EXPECT_EQ(csetup.position_in_samples(), 600 % length);
      EXPECT_EQ(csetup.inputs[0]->position_in_samples(), 600 % length);
    }
}

TEST_F(EngineTest, ALoopDeviceEndsAfterItsLastWriter) {
  input({"1"}, "short", {0.5, 0.5});
  csetup.interpret_object_option("-o:loop,1");
  input({"2"}, "long", Ramp(10));
  csetup.interpret_object_option("-o:loop,1");
  select({"3"}, 1);
  csetup.interpret_object_option("-i:loop,1");
  output({"3"}, "out");
  // One period late; the two writers are averaged.
  std::vector<float> expected = {0, 0, 0, 0};
  for (const float sample : Ramp(10)) expected.push_back(sample / 2);
  // The short file adds 0.5 / 2 to the first two samples behind the period of silence. Its end
  // must not end the device, which the longer file still writes.
  expected[4] += 0.25f;
  expected[5] += 0.25f;
  for (int runs = 0; runs < 2; ++runs) {
    run();
    std::vector<float>& out = Disk()["out"];
    // The 14 expected samples take four periods, or 16 samples; the limit leaves one period to
    // spare.
    EXPECT_LE(out.size(), 20u) << "no end";
    // Cuts off trailing silence, whose exact amount isn't part of the test.
    out.resize(expected.size());
    EXPECT_EQ(out, expected);
  }
}

TEST_F(EngineTest, LoopDevicesAloneKeepNoRunBetweenFilesGoing) {
  input({"1"}, "in", Ramp(10));
  csetup.interpret_object_option("-o:loop,1");
  select({"2"}, 1);
  csetup.interpret_object_option("-i:loop,1");
  csetup.interpret_object_option("-o:loop,2");
  // Chains 2 and 3 feed each other through the two devices, so neither device would run out if it
  // waited for its writers.
  select({"3"}, 1);  // from there back into the first
  csetup.interpret_object_option("-i:loop,2");
  csetup.interpret_object_option("-o:loop,1");
  select({"4"}, 1);
  csetup.interpret_object_option("-i:loop,2");
  output({"4"}, "out");
  run();
  // Ten samples from the file and a period of four for each device on the way make 18.
  EXPECT_GE(Disk()["out"].size(), 10 + 2 * 4) << "all of the file, two loops later";
  EXPECT_LE(Disk()["out"].size(), 24);
  // With a length set, the circle may go on until that is reached.
  csetup.set_max_length_in_samples(100);
  run();
  EXPECT_EQ(Disk()["out"].size(), 100);
}

TEST_F(EngineTest, ALoopDeviceThatNobodyWritesHasEnded) {
  select({"1"}, 1);
  csetup.interpret_object_option("-i:loop,1");
  output({"1"}, "out");
  run();
  EXPECT_THAT(Disk()["out"], IsEmpty());
  csetup.set_max_length_in_samples(100);
  // A set length wins over the end of the inputs, so the same setup now records 100 samples.
  run();
  EXPECT_EQ(Disk()["out"].size(), 100);
}

TEST_F(EngineTest, TheEndOfALoopDeviceStopsNothingElse) {
  input({"1"}, "short", Ramp(6));
  csetup.interpret_object_option("-o:loop,1");
  // Chain 1 is still the selected one, so the echo goes into the loop device and continues there
  // after the six samples of the file.
  csetup.add_chain_operator(std::make_unique<ECHO>());
  select({"2"}, 1);
  csetup.interpret_object_option("-i:loop,1");
  output({"2"}, "out");
  input({"3"}, "long", Ramp(50));
  output({"3"}, "track");
  run();
  EXPECT_FALSE(engine->has_failed());
  EXPECT_EQ(Disk()["track"], Ramp(50));
  const std::vector<float>& out = Disk()["out"];
  ASSERT_GE(out.size(), 50);  // a period late, up to the end of the longest file
  // The first period is skipped for the delay of the device, which leaves 50 - 4 = 46 samples to
  // compare.
  EXPECT_EQ(std::vector(out.begin() + 4, out.begin() + 50), ECHO::Of(Ramp(6), 46));
}

TEST_F(EngineTest, ASoundCardThatRunsDryInTheLastPeriodStillPlaysIt) {
  input({"1"}, "in", Ramp(10));
  SOUND_CARD& card = sound_card({"1"});
  // Imitates an underrun from inside the write that completes the ten samples, in the third and
  // last period.
  card.after_write = [&] {
    if (card.played.size() < 10) return;
    card.stop();  // it waits for the next period now
    card.prepare();
  };
  run();
  EXPECT_EQ(card.played, Ramp(10));
  // The second start comes after all ten samples: the engine has to start the card again although
  // no period follows, or the last one would stay unheard.
  EXPECT_THAT(card.starts, ElementsAre(0, 10));
}

TEST_F(EngineTest, RecordingsBeginWhereThePlaybackIsHeard) {
  select({"1"}, 1);
  csetup.add_input(std::make_unique<REALTIME_NULL>());
  output({"1"}, "recorded");
  input({"2"}, "played", Ramp(40));
  output({"2"}, "out");
  csetup.multitrack_mode_rep = csetup.multitrack_mode_override_rep = true;
  csetup.multitrack_offset_rep = 12;
  launch();
  for (const int length : {20, 40}) {  // behind a stop, too
    csetup.set_max_length_in_samples(length);
    // No position is set, so the second start goes on at sample 20, where the first one stopped.
    post(VMR_ENGINE::engine_cmd_start);
    EXPECT_TRUE(engine->wait_for_stop(60));
    EXPECT_EQ(Disk()["out"].size(), length);
    // Eight samples are missing from the recording, and just once: it has 12 after the first stop
    // and 12 + 20 = 32 after the second.
    EXPECT_EQ(Disk()["recorded"].size(), length - 8);
  }
}

TEST_F(EngineTest, PeriodsAllocateNothing) {
  input({"1", "2", "3"}, "in", Ramp(400));
  long before = 0, during = 0;
  int periods = 0;
  output({"1", "2"}, "out").before_transfer = [&] {
    // Counting starts at the second period, so what is set up once in the first doesn't matter;
    // the 90th ends it, before the exit command at the 95th.
    if (++periods == 2) before = allocations;
    if (periods == 90) during = allocations - before;
    if (periods == 95) post(VMR_ENGINE::engine_cmd_exit);
  };
  output({"3"}, "copy");
  // Without this the files in memory would allocate as they grow, and that would be counted as
  // well.
  for (const char* name : {"out", "copy"}) Disk()[name].reserve(1000);
  csetup.select_chains({"1"});
  csetup.add_chain_operator(std::make_unique<EFFECT_AMPLIFY>());
  // Puts a controller on the amplifier, so that moving a parameter is part of the measured
  // periods.
  csetup.add_controller(std::make_unique<GENERIC_CONTROLLER>(
      std::make_unique<SINE_OSCILLATOR>(1, 0), nullptr, 1, 0, 100));
  // First straight through 400 samples, then in loops of 50, which is twelve and a half periods,
  // so the jump back falls inside a period.
  for (const int loop : {0, 50}) {
    csetup.set_looping(loop > 0);
    if (loop > 0) csetup.set_max_length_in_samples(loop);
    periods = 0;
    run();
    EXPECT_GE(periods, 90);
    EXPECT_EQ(during, 0);
  }
}

TEST_F(EngineTest, CommandsReachTheActiveChain) {
  input({"1", "2"}, "in", Ramp(8));
  output({"1", "2"}, "out");
  for (const char* chain : {"1", "2"}) {
    csetup.select_chains({chain});
    for (int n = 0; n < 2; ++n) csetup.add_chain_operator(std::make_unique<EFFECT_AMPLIFY>());
    csetup.add_controller(
        std::make_unique<GENERIC_CONTROLLER>(std::make_unique<SINE_OSCILLATOR>()));
  }
  // Chains count from 0 here, but operators, controllers and their parameters from 1: chain 1 is
  // csetup.chains[1], while operator 1 is chain_operators()[0].
  command({{VMR_ENGINE::engine_cmd_select_chain, 1},
           {VMR_ENGINE::engine_cmd_toggle_muting, 0},
           {VMR_ENGINE::engine_cmd_toggle_bypass, 0},
           {VMR_ENGINE::engine_cmd_select_chain_operator, 1},
           {VMR_ENGINE::engine_cmd_select_chain_operator_parameter, 1},
           {VMR_ENGINE::engine_cmd_set_chain_operator_parameter, 25},
           {VMR_ENGINE::engine_cmd_select_chain_operator, 3},  // there is none: stays at 1
           {VMR_ENGINE::engine_cmd_select_controller, 1},
           {VMR_ENGINE::engine_cmd_select_controller_parameter, 2},
           {VMR_ENGINE::engine_cmd_set_controller_parameter, 0.5},
           {VMR_ENGINE::engine_cmd_select_chain, 2},  // nor this: the rest does nothing
           {VMR_ENGINE::engine_cmd_toggle_muting, 0},
           {VMR_ENGINE::engine_cmd_set_chain_operator_parameter, 50}});
  const CHAIN &first = *csetup.chains[0], &second = *csetup.chains[1];
  EXPECT_FALSE(first.is_muted());
  EXPECT_TRUE(first.is_processing());
  EXPECT_EQ(first.chain_operators()[0]->get_parameter(1), 100);
  EXPECT_TRUE(second.is_muted());
  EXPECT_FALSE(second.is_processing());
  // The 25 was set while the second chain was active; the 50 came after chain 2, which doesn't
  // exist, had been selected, and must reach nobody.
  EXPECT_EQ(second.chain_operators()[0]->get_parameter(1), 25);
  EXPECT_EQ(second.selected_chain_operator(), 1);
  EXPECT_EQ(csetup.active_chainop_index_rep, 0);
  EXPECT_EQ(second.controllers()[0]->get_parameter(2), 0.5);
}

TEST_F(EngineTest, Seeks) {
  input({"1"}, "in", Ramp(8));
  output({"1"}, "out");
  // The cases depend on their order, since the position carries over: from 10.25 the next whole
  // second is 11, and 2.5 more make 13.5; going back 20 from there stops at 0.
  const struct {
    std::vector<std::pair<int, double>> commands;
    double seconds;
  } cases[] = {
      {{{VMR_ENGINE::engine_cmd_set_position, 10.25}}, 10.25},
      {{{VMR_ENGINE::engine_cmd_forward, 2.5}}, 13.5},  // from the next whole second
      {{{VMR_ENGINE::engine_cmd_rewind, 20}}, 0},
      {{{VMR_ENGINE::engine_cmd_set_position_samples, 44100}}, 1},
      {{{VMR_ENGINE::engine_cmd_set_position_samples_live, 22050}}, 0.5},
  };
  for (const auto& each : cases) {
    command(each.commands);
    EXPECT_DOUBLE_EQ(csetup.position_in_seconds(), each.seconds);
    // The input has to follow even far behind its end, as the file is only eight samples long.
    EXPECT_DOUBLE_EQ(csetup.inputs[0]->position_in_seconds(), each.seconds);
  }
}

TEST_F(EngineTest, AFailedOutputStopsTheEngine) {
  input({"1"}, "in", Ramp(4000));
  OUTPUT_FILE& file = output({"1"}, "out");
  file.is_full = true;
  launch();
  post(VMR_ENGINE::engine_cmd_start);
  // The wait succeeds for a failed run too; only the status tells how it ended.
  EXPECT_TRUE(engine->wait_for_stop(60));
  EXPECT_EQ(engine->status(), VMR_ENGINE::engine_status_error);
  EXPECT_FALSE(engine->is_running());

  file.is_full = false;
  // The same engine has to recover: a new start clears the error and still gets all 4000 samples
  // into the file.
  post(VMR_ENGINE::engine_cmd_start);
  EXPECT_TRUE(engine->wait_for_stop(60));
  EXPECT_EQ(engine->status(), VMR_ENGINE::engine_status_finished);
  EXPECT_EQ(Disk()["out"].size(), 4000);
}

TEST_F(EngineTest, ATakeWaitsForADiskThatWakesUp) {
  constexpr int kPeriod = 1000, kPeriods = 880;  // 20 seconds
  csetup.set_buffersize(kPeriod);
  csetup.set_double_buffering(true);
  select({"1"}, 1);
  csetup.add_input(std::make_unique<REALTIME_NULL>());
  output({"1"}, "take");
  csetup.enable();
  // Nobody has started the disk thread.
  SAMPLE_BUFFER period = Buffer(Ramp(kPeriod));
  // Writes to the output directly, without an engine, so all 880 periods have to fit into its
  // buffer: 880000 samples at 44100 Hz are almost 20 seconds.
  for (int n = 0; n < kPeriods; ++n) csetup.outputs[0]->write_buffer(&period);
  // Closing has to bring the buffered samples to the file, so sizes and errors are checked only
  // after it.
  csetup.disable();
  EXPECT_EQ(csetup.error(), "");
  EXPECT_EQ(Disk()["take"].size(), kPeriods * kPeriod);
  // A zero would be a gap where samples were lost.
  EXPECT_EQ(std::ranges::count(Disk()["take"], 0), 0);
}

TEST_F(EngineTest, ChainsMayChangeWheneverTheEngineIsNotBusy) {
  input({"1"}, "in", Ramp(4000));
  output({"1"}, "out");
  csetup.set_max_length_in_samples(4000);
  csetup.set_looping(true);
  launch();
  EXPECT_TRUE(engine->wait_for_stop(0)) << "nothing to wait for";
  for (int n = 0; n < 200; ++n) {
    post(VMR_ENGINE::engine_cmd_start);
    EXPECT_TRUE(engine->is_busy());
    // Even rounds wait until the engine runs, odd ones may stop it before it has begun, so both
    // timings occur.
    if (n % 2 == 0)
      while (!engine->is_running()) std::this_thread::yield();
    post(VMR_ENGINE::engine_cmd_set_position);  // stops and starts again
    post(VMR_ENGINE::engine_cmd_stop);
    ASSERT_TRUE(engine->wait_for_stop(60));
    // Destroys operators that the engine has just used, without any lock. Only the finished wait
    // guarantees that its thread doesn't touch them any more.
    csetup.clear_chains();
    csetup.add_chain_operator(std::make_unique<EFFECT_AMPLIFY>());
  }
}

TEST_F(EngineTest, EndsWithoutARun) {
  TEST_LOGGER& log = TEST_LOGGER::install(VMR_LOGGER::INFO | VMR_LOGGER::SYSTEM);
  input({"1"}, "in", Ramp(4));
  output({"1"}, "out");
  make_engine();
  // Nobody called exec(), so the destructor has no loop to wait for: it must return without a
  // timeout and still release the chains that the constructor prepared.
  engine.reset();
  EXPECT_THAT(log.text, Not(HasSubstr("timeout")));
  EXPECT_FALSE(csetup.chains[0]->is_initialized());
  VMR_LOGGER::detach_logger();
}
