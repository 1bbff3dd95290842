/*
 * Tests the life of the engine behind the control object: launching, starting, stopping,
 * finishing, failing and being replaced. The engine tests add a chainsetup, connect it and drive
 * the engine from the test's thread while the engine works on another, so they poll the status or
 * wait before they check. Faults come from a driver set in engine_driver_repp and from an input
 * that closes itself during a run. The driver is a local of its test while the control belongs to
 * the fixture, so a test must end or replace that engine before it returns.
 */
#include "control/vmr-control-base.h"

#include <pthread.h>

#include <atomic>

#include "audioio/audioio-rtnull.h"
#include "audioio/vmr-engine-driver.h"
#include "control/tests/control-fixture.h"

using testing::HasSubstr;
using testing::Not;

namespace {

class ControlBaseTest : public CONTROL_TEST {};

/// Loses its connection, or doesn't stop when it is told to.
class BAD_DRIVER : public VMR_ENGINE_DRIVER {
 public:
  explicit BAD_DRIVER(bool is_lost) : is_lost_(is_lost) {}
  // Returns -1 at once if the connection is to be lost, which ends the engine's run. Otherwise it
  // serves commands until exit() sets exit_.
  int exec(VMR_DRIVEN_ENGINE* engine) override {
    // Must come first, as start() and exit() work through this pointer.
    engine_ = engine;
    if (is_lost_) return -1;
    while (!exit_) {
      engine->wait_for_commands();
      engine->check_command_queue();
    }
    return 0;
  }
  void start() override {
    engine_->prepare_operation();
    engine_->start_operation();
  }
  // Ignores the request, so the engine goes on running and whoever waits for the stop waits in
  // vain.
  void stop() override {}
  void exit() override {
    engine_->stop_operation();
    exit_ = true;
  }

 private:
  const bool is_lost_;
  bool exit_ = false;
  VMR_DRIVEN_ENGINE* engine_ = nullptr;
};

}  // namespace

TEST_F(ControlBaseTest, RunsUntilTheInputEnds) {
  add("a", wav("in.wav", 44100, 5000), directory.path("out.wav"));
  control.connect_chainsetup();
  EXPECT_EQ(control.engine_status(), "not started");
  // A run that had to launch the engine itself also ends it, hence "not started" after each round.
  for (int run = 0; run < 3; ++run) {
    EXPECT_THAT(logged([&] { control.run(true); }), Not(HasSubstr("Can't")));
    EXPECT_EQ(control.engine_status(), "not started");
    // The position may lie past the 5000 samples of the input, so this is a lower bound.
    EXPECT_GE(control.position_in_samples(), 5000);
    // Without going back, the next round would begin at the end of the input.
    control.set_chainsetup_position(0);
  }
  control.disconnect_chainsetup();
  // Three passes from position 0 write over each other, so the output is as long as one pass and
  // not three.
  EXPECT_EQ(directory.read("out.wav").size(), directory.read("in.wav").size());

  // An engine that was there before stays.
  control.connect_chainsetup();
  // Launching alone leaves the engine "stopped". After the run it stays as "finished" until quit()
  // ends it.
  control.launch_engine();
  EXPECT_EQ(control.engine_status(), "stopped");
  control.run(false);
  EXPECT_EQ(control.engine_status(), "finished");
  EXPECT_TRUE(control.is_finished());
  control.quit();
  EXPECT_EQ(control.engine_status(), "not started");
}

TEST_F(ControlBaseTest, StartsAndStops) {
  add("a");
  control.connect_chainsetup();
  log.set_level_mask(VMR_LOGGER::SYSTEM);
  for (int n = 0; n < 50; ++n) {
    control.start();
    EXPECT_TRUE(control.is_engine_busy());
    // Even rounds stop an engine that runs, odd ones may stop it while the start is still under
    // way.
    if (n % 2 == 0) wait_until_running();
    control.stop_on_condition();
    EXPECT_FALSE(control.is_engine_busy());
    // A second stop has nothing to do and must leave the status at "stopped".
    control.stop_on_condition();
    EXPECT_EQ(control.engine_status(), "stopped");
  }
  const std::string messages = log.take();
  EXPECT_THAT(messages, Not(HasSubstr("timeout")));
  EXPECT_THAT(messages, HasSubstr("Engine-thread pid: " + std::to_string(getpid())));
}

TEST_F(ControlBaseTest, AnEngineThatHasEndedIsReplaced) {
  add("a");
  control.connect_chainsetup();
  BAD_DRIVER lost(true);
  control.selected_chainsetup_object()->engine_driver_repp = &lost;
  control.start();
  while (control.is_engine_started()) std::this_thread::yield();
  EXPECT_EQ(control.engine_status(), "not started");
  control.run(true);
  EXPECT_EQ(control.last_error(), "Can't start processing: engine startup failed. (3)");

  // Takes the pointer away before the driver goes out of scope, and lets the next start have a
  // working engine.
  control.selected_chainsetup_object()->engine_driver_repp = nullptr;
  control.start();
  wait_until_running();
}

TEST_F(ControlBaseTest, TheNextStartOpensALostDeviceAgain) {
  add("a", "rtnull");
  control.connect_chainsetup();
  control.start();
  wait_until_running();
  control.stop_on_condition();
  AUDIO_IO& device = *control.selected_chainsetup_object()->inputs[0];
  // Closed behind the control's back while the engine is stopped. The next check expects start()
  // to have opened it again by the time it returns.
  device.close();  // as sound cards do after an error
  control.start();
  EXPECT_TRUE(device.is_open());
  wait_until_running();
}

/// A sound card whose cable is loose once.
class LOOSE_CARD : public REALTIME_NULL {
 public:
  int read_samples(unsigned char* target, int frames) override {
    // Reads 1 and 2 work, read 3 closes the device and yields no frames, and from 4 on they work
    // again, so the device is lost once.
    if (++reads == 3) {
      close();
      return 0;
    }
    return REALTIME_NULL::read_samples(target, frames);
  }
  // Counted by the engine's thread and polled by the test's, hence atomic.
  std::atomic<int> reads = 0;
};

TEST_F(ControlBaseTest, AnEncodedRecordingGoesOnWithALostDevice) {
  control.add_chainsetup("a");
  control.add_chains({"1"});
  auto owner = std::make_unique<LOOSE_CARD>();
  // Stays valid after the move below, which hands over the pointer and leaves the object where it
  // is.
  const LOOSE_CARD& card = *owner;
  control.selected_chainsetup_object()->add_input(std::move(owner));
  control.add_audio_output(directory.path("take.flac"));
  control.connect_chainsetup();
  control.start();
  while (control.is_engine_busy()) std::this_thread::yield();
  control.start();
  while (card.reads < 6 && control.is_engine_busy()) std::this_thread::yield();
  control.disconnect_chainsetup();
  EXPECT_EQ(control.last_error(), "");
}

TEST_F(ControlBaseTest, ReportsThatItCannotStart) {
  EXPECT_EQ(logged([&] { control.start(); }), "Can't start processing: couldn't start engine.\n");
  EXPECT_EQ(control.last_error(), "Can't perform requested action; no chainsetup connected.");
  control.clear_last_values();
  control.launch_engine();
  EXPECT_EQ(control.last_value_type(), "e");

  add("a");
  control.connect_chainsetup();
  pthread_attr_t usual, huge;
  ASSERT_EQ(pthread_getattr_default_np(&usual), 0);
  ASSERT_EQ(pthread_getattr_default_np(&huge), 0);
  // 2^47 bytes are 128 TiB, too much to map for a stack, so creating the engine's thread fails.
  ASSERT_EQ(pthread_attr_setstacksize(&huge, size_t{1} << 47), 0);
  ASSERT_EQ(pthread_setattr_default_np(&huge), 0);
  EXPECT_EQ(logged([&] { control.run(true); }),
            "WARNING: Unable to create a new thread for engine.\n"
            "Can't start processing: couldn't start the engine. (2)\n");
  // The default holds for the whole process, so later threads would fail as well if it weren't put
  // back.
  ASSERT_EQ(pthread_setattr_default_np(&usual), 0);
  EXPECT_FALSE(control.is_engine_started());
}

TEST_F(ControlBaseTest, AnEngineThatDoesNotStopKeepsItsChains) {
  add("a");
  control.add_chain_operator("-ea:50");
  control.connect_chainsetup();
  BAD_DRIVER stubborn(false);
  control.selected_chainsetup_object()->engine_driver_repp = &stubborn;
  control.start();
  wait_until_running();
  // Removing an operator needs a stopped engine. As this one goes on, the removal must be given up
  // and the operator kept.
  control.remove_chain_operator();
  EXPECT_THAT(control.last_error(), HasSubstr("the engine doesn't stop"));
  EXPECT_EQ(control.chain_operator_names().size(), 1);
  // Ends the engine while its driver still exists.
  control.halt_engine();
}

TEST_F(ControlBaseTest, TheProcessingLengthHidesThatOfTheInputs) {
  EXPECT_EQ(control.length_in_samples(), 0);
  add("a", wav("in.wav", 44100, 22050));
  // The input isn't open before the chainsetup is connected, so its length isn't known yet.
  EXPECT_EQ(control.length_in_seconds(), 0);
  control.connect_chainsetup();
  EXPECT_EQ(control.length_in_samples(), 22050);
  EXPECT_EQ(control.length_in_seconds(), 0.5);
  control.disconnect_chainsetup();
  // 88200 samples at 44100 Hz are 2 seconds, which now count instead of the input's 0.5.
  EXPECT_THAT(logged([&] { control.set_processing_length_samples(88200); }),
              "Set chainsetup processing length to \"2.00\" seconds.\n");
  EXPECT_EQ(control.length_in_samples(), 88200);
  EXPECT_EQ(control.length_in_seconds(), 2);
}

TEST_F(ControlBaseTest, KeepsOneLastValue) {
  EXPECT_EQ(control.last_value_type(), "");
  control.set_last_string_joined({"a", "b"});
  EXPECT_EQ(control.last_string(), "a\nb");
  control.set_last_string_joined({});
  // An empty list still leaves a value: an empty string of type "s".
  EXPECT_EQ(control.last_string(), "");
  EXPECT_EQ(control.last_value_type(), "s");
  control.set_last_float(2.5);
  control.set_last_long_integer(1L << 40);
  EXPECT_EQ(control.last_value_type(), "li");
  // The float outlasts the setting of an integer; the type tells which of the values is the last
  // one.
  EXPECT_EQ(control.last_float(), 2.5);
  control.clear_last_values();
  EXPECT_EQ(control.last_value_type(), "-");
  EXPECT_EQ(control.last_float(), 0);
  EXPECT_EQ(control.last_long_integer(), 0);
}
