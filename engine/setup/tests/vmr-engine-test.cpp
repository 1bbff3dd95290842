#include "setup/vmr-engine.h"

#include <atomic>
#include <chrono>
#include <thread>

#include "audioio/audioio-rtnull.h"
#include "audioio/tests/memory-file.h"
#include "operators/audiofx_amplitude.h"
#include "operators/generic-controller.h"
#include "operators/osc-sine.h"
#include "setup/tests/allocations.h"
#include "setup/tests/setup-fixture.h"
#include "setup/vmr-chain.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

/// Fails on request, like a full disk.
class OUTPUT_FILE : public MEMORY_FILE {
 public:
  using MEMORY_FILE::MEMORY_FILE;
  std::atomic<bool> is_full = false;
  bool finished() const override { return is_full; }
};

class EngineTest : public SETUP_TEST {
 protected:
  EngineTest() {
    Disk().clear();
    csetup.set_buffersize(4);
    csetup.set_double_buffering(false);
    csetup.set_raised_priority(false);
  }
  ~EngineTest() override {
    if (!thread.joinable()) return;
    engine->post_command(VMR_ENGINE::engine_cmd_exit, 0);
    thread.join();
  }

  void select(const std::vector<std::string>& chains, int channels) {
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
    OUTPUT_FILE& result = *file;
    csetup.add_output(std::move(file), true);
    return result;
  }

  void make_engine() {
    csetup.enable();
    engine = std::make_unique<VMR_ENGINE>(&csetup);
  }
  /// From the beginning until the inputs end.
  void run() {
    csetup.disable();
    make_engine();
    csetup.seek_position_in_samples(0);
    engine->post_command(VMR_ENGINE::engine_cmd_start, 0);
    engine->exec(true);
  }
  /// In a thread of its own, until somebody posts the exit command.
  void launch() {
    make_engine();
    thread = std::thread([this] { engine->exec(false); });
  }
  void post(int command, double value = 0) { engine->post_command(command, value); }
  /// Carries out the commands and nothing else.
  void command(const std::vector<std::pair<int, double>>& commands) {
    make_engine();
    for (const auto& [command, value] : commands) engine->post_command(command, value);
    engine->post_command(VMR_ENGINE::engine_cmd_exit, 0);
    engine->post_command(VMR_ENGINE::engine_cmd_select_chain, 77);
    engine->exec(false);
    EXPECT_NE(csetup.active_chain_index_rep, 77) << "carried out after the end";
  }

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
  EXPECT_THAT(Disk()["mix"], ElementsAre(0.375, 0.5, 0.3125, 0.5, 0.5, 0.375, 0.25));
  EXPECT_EQ(Disk()["copy"], Disk()["a"]);

  csetup.mixmode_rep = VMR_CHAINSETUP::mixmode_sum;
  run();
  EXPECT_THAT(Disk()["mix"], ElementsAre(0.75, 1, 0.625, 1, 1, 0.75, 0.5));
}

TEST_F(EngineTest, AMonoChainLeavesTheSecondChannelToTheOthers) {
  input({"1"}, "mono", Ramp(8));
  input({"2"}, "stereo", std::vector<float>(16, 0.5), 2);
  output({"1", "2"}, "out", 2);
  csetup.mixmode_rep = VMR_CHAINSETUP::mixmode_sum;
  run();
  for (int n = 0; n < 8; ++n) {
    EXPECT_EQ(Disk()["out"][2 * n], Ramp(8)[n] + 0.5);
    EXPECT_EQ(Disk()["out"][2 * n + 1], 0.5);
  }
}

TEST_F(EngineTest, StopsAtTheProcessingLengthAndPlaysAgainFromTheBeginning) {
  input({"1"}, "in", Ramp(40));
  select({"2"}, 1);
  csetup.add_input(std::make_unique<REALTIME_NULL>());
  int periods = 0;
  output({"1"}, "out").before_transfer = [&] { ++periods; };
  output({"2"}, "recorded");
  for (const int length : {10, 8, 3}) {
    csetup.set_max_length_in_samples(length);
    run();
    EXPECT_EQ(Disk()["out"], Ramp(length));
    EXPECT_EQ(periods, (length + 3) / 4);
    EXPECT_EQ(Disk()["recorded"].size(), static_cast<size_t>(periods * 4));
    periods = 0;
  }
}

TEST_F(EngineTest, Loops) {
  input({"1"}, "in", Ramp(40));
  int periods = 0;
  output({"1"}, "out").before_transfer = [&] {
    if (++periods == 6) post(VMR_ENGINE::engine_cmd_exit);
  };
  csetup.set_max_length_in_samples(6);
  csetup.set_looping(true);
  run();
  EXPECT_EQ(periods, 6);
  EXPECT_EQ(Disk()["out"], Ramp(6));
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
  expected[4] += 0.25f;
  expected[5] += 0.25f;
  for (int runs = 0; runs < 2; ++runs) {
    run();
    std::vector<float>& out = Disk()["out"];
    EXPECT_LE(out.size(), 20u) << "no end";
    out.resize(expected.size());
    EXPECT_EQ(out, expected);
  }
}

TEST_F(EngineTest, RecordingsBeginWhereThePlaybackIsHeard) {
  select({"1"}, 1);
  csetup.add_input(std::make_unique<REALTIME_NULL>());
  output({"1"}, "recorded");
  input({"2"}, "played", Ramp(40));
  output({"2"}, "out");
  csetup.multitrack_mode_rep = csetup.multitrack_mode_override_rep = true;
  csetup.multitrack_offset_rep = 12;
  csetup.set_max_length_in_samples(20);
  run();
  EXPECT_EQ(Disk()["out"].size(), 20);
  EXPECT_EQ(Disk()["recorded"].size(), 12);
}

TEST_F(EngineTest, PeriodsAllocateNothing) {
  input({"1", "2", "3"}, "in", Ramp(400));
  long before = 0, during = 0;
  int periods = 0;
  output({"1", "2"}, "out").before_transfer = [&] {
    if (++periods == 2) before = allocations;
    if (periods == 90) during = allocations - before;
  };
  output({"3"}, "copy");
  for (const char* name : {"out", "copy"}) Disk()[name].reserve(1000);
  csetup.select_chains({"1"});
  csetup.add_chain_operator(std::make_unique<EFFECT_AMPLIFY>());
  csetup.add_controller(std::make_unique<GENERIC_CONTROLLER>(
      std::make_unique<SINE_OSCILLATOR>(1, 0), nullptr, 1, 0, 100));
  run();
  EXPECT_GE(periods, 90);
  EXPECT_EQ(during, 0);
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
  EXPECT_EQ(second.chain_operators()[0]->get_parameter(1), 25);
  EXPECT_EQ(second.selected_chain_operator(), 1);
  EXPECT_EQ(csetup.active_chainop_index_rep, 0);
  EXPECT_EQ(second.controllers()[0]->get_parameter(2), 0.5);
}

TEST_F(EngineTest, Seeks) {
  input({"1"}, "in", Ramp(8));
  output({"1"}, "out");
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
    EXPECT_DOUBLE_EQ(csetup.inputs[0]->position_in_seconds(), each.seconds);
  }
}

TEST_F(EngineTest, AFailedOutputStopsTheEngine) {
  input({"1"}, "in", Ramp(4000));
  OUTPUT_FILE& file = output({"1"}, "out");
  file.is_full = true;
  launch();
  post(VMR_ENGINE::engine_cmd_start);
  EXPECT_TRUE(engine->wait_for_stop(60));
  EXPECT_EQ(engine->status(), VMR_ENGINE::engine_status_error);
  EXPECT_FALSE(engine->is_running());

  file.is_full = false;
  post(VMR_ENGINE::engine_cmd_start);
  EXPECT_TRUE(engine->wait_for_stop(60));
  EXPECT_EQ(engine->status(), VMR_ENGINE::engine_status_finished);
  EXPECT_EQ(Disk()["out"].size(), 4000);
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
    if (n % 2 == 0)
      while (!engine->is_running()) std::this_thread::yield();
    post(VMR_ENGINE::engine_cmd_set_position);  // stops and starts again
    post(VMR_ENGINE::engine_cmd_stop);
    ASSERT_TRUE(engine->wait_for_stop(60));
    csetup.clear_chains();
    csetup.add_chain_operator(std::make_unique<EFFECT_AMPLIFY>());
  }
}

TEST_F(EngineTest, EndsWithoutARun) {
  TEST_LOGGER& log = TEST_LOGGER::install(VMR_LOGGER::INFO | VMR_LOGGER::SYSTEM);
  input({"1"}, "in", Ramp(4));
  output({"1"}, "out");
  make_engine();
  engine.reset();
  EXPECT_THAT(log.text, Not(HasSubstr("timeout")));
  EXPECT_FALSE(csetup.chains[0]->is_initialized());
  VMR_LOGGER::detach_logger();
}
