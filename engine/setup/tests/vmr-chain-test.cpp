/*
 * Runs single chains without a chain setup or an engine around them. Each test adds operators and
 * controllers, connects a sample buffer with init() and calls process(), which works in place on
 * that buffer. A controller is attached to the chain's current target, so the order of selecting,
 * making something the target and adding decides what drives what. Since operators may change the
 * length and the channel count of the buffer, tests that process repeatedly set these again before
 * a period. The expected values rest on sample rates and lengths chosen to make the times easy to
 * count.
 */
#include "setup/vmr-chain.h"

#include <gmock/gmock.h>

#include "base/samplebuffer.h"
#include "base/tests/allocations.h"
#include "base/vmr-operator.h"
#include "operators/generic-controller.h"
#include "setup/preset.h"
#include "setup/vmr-object-factory.h"

namespace {

/// Makes stereo of mono, and remembers with how many channels it worked.
class WIDENER : public CHAIN_OPERATOR {
 public:
  // The integer stays the caller's. It must outlive the widener and its clones, as process()
  // writes through this pointer.
  explicit WIDENER(int* channels) : channels_(channels) {}
  std::string name() const override { return "widener"; }
  std::string parameter_names() const override { return ""; }
  void set_parameter(int, float) override {}
  float get_parameter(int) const override { return 0; }
  // A clone reports to the same integer but has no buffer until its own init().
  WIDENER* clone() const override { return new WIDENER(channels_); }
  WIDENER* new_instance() const override { return clone(); }
  void init(SAMPLE_BUFFER* sbuf) override { buffer_ = sbuf; }
  // Needs init() first, as the buffer is null until then. The samples stay as they are; only the
  // channel count at this moment is noted.
  void process() override { *channels_ = buffer_->number_of_channels(); }
  int output_channels(int) const override { return 2; }

 private:
  int* channels_;
  SAMPLE_BUFFER* buffer_ = nullptr;
};

std::unique_ptr<CHAIN_OPERATOR> Amplifier() {
  return VMR_OBJECT_FACTORY::create_chain_operator("-ea:200");
}
// Both ends of its range are 200, the value the amplifier already has. So it changes nothing that
// is heard, while its position still shows whether it runs.
std::unique_ptr<GENERIC_CONTROLLER> Sine() {
  return VMR_OBJECT_FACTORY::create_controller("-kos:1,200,200,1,0");
}

}  // namespace

TEST(Chain, OperatorsWorkOnTheChannelsOfThoseBeforeThem) {
  int first = 0, second = 0;
  CHAIN chain;
  chain.set_samples_per_second(44100);
  chain.add_chain_operator(std::make_unique<WIDENER>(&first));
  chain.add_chain_operator(std::make_unique<WIDENER>(&second));
  SAMPLE_BUFFER buffer(8, 1);
  chain.init(&buffer, 1, 2);
  // The buffer began with one channel, so init() itself has widened it to what the operators put
  // out.
  EXPECT_EQ(buffer.number_of_channels(), 2);
  // Back to one channel, so process() has to widen the buffer again. Even the first widener must
  // see 2, because it writes its second channel into the same buffer.
  buffer.set_number_of_channels(1);
  chain.process();
  EXPECT_EQ(first, 2);
  EXPECT_EQ(second, 2);
}

/// In the audio server's thread, and what it does must not depend on the number of channels.
TEST(Chain, AllocatesNothingWhileControllersMoveItsOperators) {
  const auto create = [](const std::string& chainop) -> std::unique_ptr<CHAIN_OPERATOR> {
    // Only the row with a placeholder goes through a preset, where the controller moves the
    // preset's parameter and that one moves the operator's.
    if (chainop.starts_with("-etd:%1")) return std::make_unique<PRESET>(chainop);
    return VMR_OBJECT_FACTORY::create_chain_operator(chainop);
  };
  const struct {
    const char *chainop, *controller;
  } cases[] = {
      {"-erc:1,2", "-kos:2,1,6,100,0"},    // channels that appear and go
      {"-ei:100", "-kos:1,13,100,100,0"},  // buffers of any length
      {"-etd:1", "-kos:1,1,500,100,0"},    // longer and longer delays
      {"-etd:%1", "-kos:1,1,500,100,0"},   // in a preset
      {"-etd:100,0,1", "-kos:3,1,9,100,0"}, {"-etm:1,2,50", "-kos:1,1,500,100,0"},
      {"-etf:1", "-kos:1,1,500,100,0"},     {"-etr:1", "-kos:1,1,500,100,0"},
      {"-etl:1", "-kos:1,1,500,100,0"},     {"-efc:1,1", "-kos:1,1,5000,100,0"},
      {"-efa:1,50", "-kos:1,1,5000,100,0"},
  };
  for (const auto& [chainop, controller] : cases) {
    CHAIN chain;
    chain.set_samples_per_second(44100);
    // This operator and its controller come first in each case, so the operator under test meets a
    // changing number of channels.
    chain.add_chain_operator(VMR_OBJECT_FACTORY::create_chain_operator("-erc:1,2"));
    chain.selected_chain_operator_as_target();
    chain.add_controller(VMR_OBJECT_FACTORY::create_controller("-kos:2,1,6,70,0"));
    chain.add_chain_operator(create(chainop));
    // Without this the next controller would go to the first operator, which is still the target.
    chain.selected_chain_operator_as_target();
    chain.add_controller(VMR_OBJECT_FACTORY::create_controller(controller));
    SAMPLE_BUFFER buffer(64, 2);
    chain.init(&buffer, 2, 2);
    // Counted from after init(), which may allocate what it likes.
    const long before = allocations;
    for (int n = 0; n < 1000; ++n) {
      // The period before may have left another channel count or length, so both are set anew. The
      // 1000 periods of 64 samples last about 1.45 seconds, long enough for the controllers to go
      // through their ranges.
      buffer.set_number_of_channels(2);
      buffer.set_length_in_samples(64);
      chain.process();
    }
    EXPECT_EQ(allocations, before) << chainop;
  }
}

TEST(Chain, AGateStaysOpenThroughEditsAndSeeks) {
  CHAIN chain;
  chain.set_samples_per_second(1000);
  chain.add_chain_operator(VMR_OBJECT_FACTORY::create_chain_operator("-gc:0.5,0"));
  SAMPLE_BUFFER buffer;
  const auto process = [&] {
    // A closed gate leaves a length of 0, so each period needs its full length again.
    buffer.set_length_in_samples(100);
    chain.process();
    return buffer.length_in_samples();
  };
  chain.init(&buffer, 1, 1);
  // A period is 0.1 seconds at this rate and the gate opens after 0.5, so five periods yield
  // nothing and the sixth passes whole.
  for (int n = 0; n < 5; ++n) EXPECT_EQ(process(), 0);
  EXPECT_EQ(process(), 100);
  chain.add_chain_operator(Amplifier());
  // Connects the new operator too. A gate that started counting again here would give 0 in the
  // next period.
  chain.init();
  EXPECT_EQ(process(), 100);
  chain.disconnect_buffer();  // many edits take the chain setup away from its engine
  chain.init(&buffer, 1, 1);
  EXPECT_EQ(process(), 100);
  // Sample 100 lies before the opening at sample 500, yet the gate must not close again.
  chain.seek_position_in_samples(100);
  EXPECT_EQ(process(), 100);
}

/// Here within presets, which hand it on.
TEST(Chain, ANewRunFromTheBeginningGivesTheSame) {
  for (const char* chainop : {"-gc:0.5,0.5", "-ge:30,20", "-ei:100"}) {
    CHAIN chain;
    chain.set_samples_per_second(1000);
    chain.add_chain_operator(std::make_unique<PRESET>(chainop));
    const auto run = [&] {
      SAMPLE_BUFFER buffer(100, 1);
      // The seek comes before init(), so whatever state the run before has left must be gone by
      // the time the buffer is connected.
      chain.seek_to_beginning();
      chain.init(&buffer, 1, 1);
      std::vector<float> heard;
      for (int period = 0; period < 20; ++period) {
        buffer.set_length_in_samples(100);
        // The level rises from 0 to 0.95 in steps of 0.05 over two seconds. That takes the first
        // gate through its opening and its closing, and gives the second one quiet and loud
        // periods.
        std::fill_n(buffer.buffer[0].get(), 100, 0.05f * period);
        chain.process();
        const float* const samples = buffer.buffer[0].get();
        // Only the samples that are left are kept, so a run also differs when an operator cuts or
        // stretches a period differently.
        heard.insert(heard.end(), samples, samples + buffer.length_in_samples());
      }
      // The buffer is local to this run, so the chain has to let go of it before it is destroyed.
      chain.disconnect_buffer();
      return heard;
    };
    const std::vector<float> first = run();
    // Two empty runs would be equal as well.
    EXPECT_FALSE(first.empty());
    EXPECT_EQ(run(), first) << chainop;
  }
}

TEST(Chain, EchoesFadeAwayWhenItMovesToItsBeginning) {
  SAMPLE_BUFFER buffer(100, 1);
  CHAIN chain;
  chain.set_samples_per_second(1000);
  chain.add_chain_operator(VMR_OBJECT_FACTORY::create_ladspa_plugin("-el:delay_5s,0.1,0.5"));
  chain.init(&buffer, 1, 1);
  std::fill_n(buffer.buffer[0].get(), 100, 1.0f);
  chain.process();
  chain.seek_to_beginning();
  buffer.silence();
  chain.process();
  // The delay of 0.1 seconds is 100 samples, exactly one period. The input is silent now, so this
  // 0.5 is the echo of the 1.0 from before the seek, at half its level: the seek leaves the
  // plug-in's memory alone.
  EXPECT_EQ(buffer.buffer[0][50], 0.5f);
}

TEST(Chain, MutesAndBypassesWhileItsControllersGoOn) {
  CHAIN chain;
  chain.set_samples_per_second(44100);
  chain.add_chain_operator(Amplifier());
  chain.selected_chain_operator_as_target();
  ASSERT_TRUE(chain.add_controller(Sine()));
  SAMPLE_BUFFER buffer(8, 1);
  chain.init(&buffer, 1, 1);

  const auto process = [&] {
    buffer.buffer[0][7] = 0.25f;
    chain.process();
    return buffer.buffer[0][7];
  };
  EXPECT_EQ(process(), 0.5f);
  chain.toggle_processing();
  // Bypassed, the chain hands the sample on unchanged instead of doubling it.
  EXPECT_EQ(process(), 0.25f);
  chain.toggle_muting();
  EXPECT_EQ(process(), 0);
  // Three periods of 8 samples, so the controller has moved on during the bypassed and the muted
  // one too.
  EXPECT_EQ(chain.controllers()[0]->position_in_samples(), 24);
}

TEST(Chain, RemovingAnOperatorTakesEverythingThatDrivesIt) {
  CHAIN chain;
  chain.set_samples_per_second(44100);
  chain.add_chain_operator(Amplifier());
  chain.add_chain_operator(Amplifier());
  chain.select_chain_operator(2);
  chain.add_controller(Sine());
  // The only controller of the second operator, remembered by its address because its index
  // changes when others are removed.
  const GENERIC_CONTROLLER* kept = chain.get_selected_controller();
  chain.select_chain_operator(1);
  chain.add_controller(Sine());
  // From here on new controllers go to the first operator's controller, which makes a chain of two
  // that hangs on that operator.
  chain.selected_controller_as_target();
  chain.add_controller(Sine());
  chain.selected_controller_as_target();

  // Operator 1 is still selected. Its controller must go, and with it the controller's own
  // controller, which doesn't point to the operator directly.
  chain.remove_chain_operator();
  ASSERT_EQ(chain.number_of_controllers(), 1);
  EXPECT_EQ(chain.controllers()[0].get(), kept);
  EXPECT_EQ(chain.selected_controller(), 0);
  EXPECT_TRUE(chain.is_processing());
  // The target was the last controller added, which went with the operator, so there is nothing to
  // attach to.
  EXPECT_FALSE(chain.add_controller(Sine())) << "its target is gone";

  // Operators are numbered from 1 and move up, so the former second one is now the first.
  chain.select_chain_operator(1);
  chain.remove_chain_operator();
  EXPECT_EQ(chain.number_of_controllers(), 0);
  EXPECT_FALSE(chain.is_processing());
}

TEST(Chain, SelectingBeyondTheEndSelectsNone) {
  CHAIN chain;
  chain.add_chain_operator(Amplifier());
  for (const int index : {0, 2, -1}) {
    // A valid selection first, so that each bad index has something to clear. The target is not
    // cleared with it and stays the one operator.
    chain.select_chain_operator(1);
    chain.select_chain_operator(index);
    EXPECT_EQ(chain.selected_chain_operator(), 0) << index;
    EXPECT_EQ(chain.get_selected_chain_operator(), nullptr) << index;
    EXPECT_EQ(chain.target(), chain.chain_operators()[0].get()) << index;
  }
}
