/*
 * Checks the effect that hosts LADSPA plug-ins against small plug-ins built here in memory, and
 * against some that are installed. A test sets a run callback, hands the descriptor's address to
 * an effect, sets values, binds a buffer with init and then looks at the buffer after each
 * process. The callbacks reach the host's ports and their own memory through the handle, and every
 * live handle sits in one shared set. The descriptor is declared before the effect, so it is
 * destroyed after it. Many tests provoke trouble on purpose: NaN, a trap, an endless loop or a
 * sudden burst.
 */
#include "operators/audiofx_ladspa.h"

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <immintrin.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <csignal>
#include <functional>
#include <memory>
#include <random>
#include <set>
#include <span>
#include <stdexcept>

#include "base/vmr-error.h"
#include "basics/denormals.h"

using testing::ElementsAre;

namespace {

constexpr LADSPA_PortDescriptor kAudioIn = LADSPA_PORT_AUDIO | LADSPA_PORT_INPUT;
constexpr LADSPA_PortDescriptor kAudioOut = LADSPA_PORT_AUDIO | LADSPA_PORT_OUTPUT;
constexpr LADSPA_PortDescriptor kControl = LADSPA_PORT_CONTROL | LADSPA_PORT_INPUT;
constexpr LADSPA_PortDescriptor kMeter = LADSPA_PORT_CONTROL | LADSPA_PORT_OUTPUT;

/// Adds its first control to all that its outputs get from its inputs, and counts what lives.
struct Instance {
  // Indexed by port number without a check, so a test's plug-in may have at most 8 ports.
  std::array<float*, 8> ports = {};
  bool is_active = false;
  float memory = 0;
  // Filled by instantiate and emptied by cleanup, so a test can see how many handles the host
  // holds and whether it gave all of them back.
  static inline std::set<Instance*> all;
};

// The descriptor's pointers lead into the vectors of this same object, so a copy would still point
// into the one it was copied from. Names and hints need at least as many entries as there are
// ports, since PortCount comes from the ports alone. The 8 default hints are zeroed, which means
// no bounds and no default.
struct Plugin : LADSPA_Descriptor {
  explicit Plugin(
      std::vector<LADSPA_PortDescriptor> the_ports, std::vector<const char*> the_names,
      std::vector<LADSPA_PortRangeHint> the_hints = std::vector<LADSPA_PortRangeHint>(8))
      : LADSPA_Descriptor{}, ports(the_ports), names(the_names), hints(the_hints) {
    UniqueID = 77;
    Label = "adder";
    Name = "Adder";
    Maker = "M";
    PortCount = ports.size();
    PortDescriptors = ports.data();
    PortNames = names.data();
    PortRangeHints = hints.data();
    // The callbacks are plain C function pointers, so these lambdas can't capture anything. What
    // they need has to come through the descriptor, the handle or something static.
    instantiate = [](const LADSPA_Descriptor* self, unsigned long) -> LADSPA_Handle {
      // Any pointer that isn't null in ImplementationData makes the start fail. That is the switch
      // for the test of a plug-in that does not start.
      if (self->ImplementationData) return nullptr;
      return *Instance::all.insert(new Instance).first;
    };
    connect_port = [](LADSPA_Handle handle, unsigned long port, LADSPA_Data* data) {
      static_cast<Instance*>(handle)->ports[port] = data;
    };
    activate = [](LADSPA_Handle handle) {
      static_cast<Instance*>(handle)->is_active = true;
      // Only activation clears the memory, so a plug-in that has stored a NaN or a bad position
      // stays broken until the host activates it again or makes a new instance.
      static_cast<Instance*>(handle)->memory = 0;
    };
    deactivate = [](LADSPA_Handle handle) { static_cast<Instance*>(handle)->is_active = false; };
    cleanup = [](LADSPA_Handle handle) {
      auto* instance = static_cast<Instance*>(handle);
      // Holds the host to LADSPA's order: an activated instance has to be deactivated before it is
      // cleaned up.
      EXPECT_FALSE(instance->is_active);
      Instance::all.erase(instance);
      delete instance;
    };
  }

  std::vector<LADSPA_PortDescriptor> ports;
  std::vector<const char*> names;
  std::vector<LADSPA_PortRangeHint> hints;
};

/// Plays so many hundredths of a second, at 48000 Hz. Answers the loudest sample.
float Play(EFFECT_LADSPA& effect, SAMPLE_BUFFER& buffer, int periods,
           const std::function<float()>& next_sample) {
  float loudest = 0;
  // Only the first channel is filled and measured. The span is taken once, so the buffer must keep
  // its length and its array during the call. A period is a hundredth of a second only if the
  // buffer holds 480 samples.
  const std::span samples(buffer.buffer[0].get(), buffer.length_in_samples());
  while (periods-- > 0) {
    std::ranges::generate(samples, next_sample);
    effect.process();
    // A NaN would not show up here: comparing with it is false, so the maximum stays as it was.
    for (const float sample : samples) loudest = std::max(loudest, std::fabs(sample));
  }
  return loudest;
}

LADSPA_Descriptor_Function Installed(const std::string& name) {
  // The library is never closed, because the descriptors and the code they point to must stay
  // loaded as long as effects use them.
  void* library = dlopen(("/usr/lib/ladspa/" + name).c_str(), RTLD_NOW);
  if (!library) throw std::runtime_error(dlerror());
  return reinterpret_cast<LADSPA_Descriptor_Function>(dlsym(library, "ladspa_descriptor"));
}

/// As the processor does it: a sanitizer would catch the division itself.
void DivideByZero() {
  int low = 1, high = 0;
  // Dividing by zero in C++ is undefined, and a compiler may drop it. The instruction itself
  // raises SIGFPE on x86, and volatile keeps it although nobody reads the results.
  asm volatile("idivl %2" : "+a"(low), "+d"(high) : "r"(0));
}

struct PortsCase {
  const char* what;
  std::vector<LADSPA_PortDescriptor> ports;
  int channels;
  /// For each instance the channel of each port, counted from 0.
  std::vector<std::vector<int>> connections;
};

}  // namespace

TEST(Ladspa, ConnectsPortsToChannels) {
  // Inputs and outputs are counted separately, each from channel 0. One input with one output gets
  // an instance for each channel. Other plug-ins get one instance, and ports beyond the last
  // channel share that one: with three inputs on two channels they read 0, 1, 1 and the output
  // writes 0. On four channels a stereo plug-in leaves channels 2 and 3 unconnected.
  const PortsCase cases[] = {
      {"mono on stereo", {kAudioIn, kAudioOut}, 2, {{0, 0}, {1, 1}}},
      {"stereo on mono", {kAudioIn, kAudioIn, kAudioOut, kAudioOut}, 1, {{0, 0, 0, 0}}},
      {"stereo on four", {kAudioIn, kAudioIn, kAudioOut, kAudioOut}, 4, {{0, 1, 0, 1}}},
      {"one to two", {kAudioOut, kAudioIn, kAudioOut}, 2, {{0, 0, 1}}},
      {"three on two", {kAudioIn, kAudioIn, kAudioIn, kAudioOut}, 2, {{0, 1, 1, 0}}},
      {"no channels", {kAudioIn, kAudioOut}, 0, {}},
  };
  for (const PortsCase& each : cases) {
    SCOPED_TRACE(each.what);
    const Plugin plugin(each.ports, std::vector<const char*>(8, "port"));
    SAMPLE_BUFFER buffer(64, each.channels);
    EFFECT_LADSPA effect(&plugin);
    effect.set_samples_per_second(44100);
    effect.init(&buffer);
    effect.init(&buffer);  // replaces the instances

    // Instances are in no order in the set.
    std::set<std::vector<int>> connections;
    for (const Instance* instance : Instance::all) {
      EXPECT_TRUE(instance->is_active);
      std::vector<int> channels;
      for (size_t port = 0; port < each.ports.size(); ++port)
        for (int c = 0; c < each.channels; ++c)
          if (instance->ports[port] == buffer.buffer[c].get()) channels.push_back(c);
      // A port that is connected to no channel adds nothing, so the list gets too short and the
      // comparison fails.
      connections.insert(channels);
    }
    EXPECT_EQ(connections, std::set(each.connections.begin(), each.connections.end()));
    // Two instances on the same channels would be one entry in the set above. Counting them
    // catches that, and also instances left over from the first init.
    EXPECT_EQ(Instance::all.size(), each.connections.size());
  }
  EXPECT_TRUE(Instance::all.empty());
}

TEST(Ladspa, FollowsTheBufferAsItChanges) {
  Plugin plugin({kAudioIn, kAudioOut, kControl}, {"in", "out", "offset"});
  plugin.run = [](LADSPA_Handle handle, unsigned long samples) {
    auto& [ports, is_active, memory] = *static_cast<Instance*>(handle);
    // While the memory is finite the product is 0 and the control's value remains. Zero times NaN
    // is NaN, so after one bad value the plug-in never recovers by itself.
    memory = 0 * memory + *ports[2];  // keeps what isn't a number
    for (unsigned long n = 0; n < samples; ++n) ports[1][n] = ports[0][n] + memory;
  };
  SAMPLE_BUFFER buffer(4, 2);
  EFFECT_LADSPA effect(&plugin);
  // Parameters count the control ports from 1, so parameter 1 is port 2 here.
  effect.set_parameter(1, 0.25f);
  effect.init(&buffer);
  const std::unique_ptr<EFFECT_LADSPA> copy(effect.clone());
  EXPECT_EQ(copy->get_parameter(1), 0.25f);

  const auto process = [&](int length, int channels) {
    buffer.set_length_in_samples(length);
    buffer.set_number_of_channels(channels);
    // With silence as input the output is just the offset, so each channel shows whether an
    // instance has worked on it. The third channel stays 0 because init saw only two.
    buffer.silence();
    effect.process();
    std::vector<float> last;
    for (int c = 0; c < channels; ++c) last.push_back(length ? buffer.buffer[c][length - 1] : 0);
    return last;
  };
  EXPECT_THAT(process(4, 2), ElementsAre(0.25f, 0.25f));
  EXPECT_THAT(process(4, 3), ElementsAre(0.25f, 0.25f, 0)) << "a channel without an instance";
  EXPECT_THAT(process(4, 1), ElementsAre(0.25f));
  EXPECT_THAT(process(4, 0), ElementsAre());
  EXPECT_THAT(process(0, 2), ElementsAre(0, 0));
  EXPECT_THAT(process(4, 2), ElementsAre(0.25f, 0.25f));
  effect.release();
  EXPECT_THAT(process(1000, 2), ElementsAre(0.25f, 0.25f)) << "the channels' arrays have moved";
  effect.set_parameter(1, NAN);
  EXPECT_THAT(process(4, 2), ElementsAre(0, 0)) << "what isn't a number";
  // A new value alone would not help, as the memory still holds NaN. Hearing 0.5 proves that the
  // plug-in was started afresh.
  effect.set_parameter(1, 0.5f);
  EXPECT_THAT(process(4, 2), ElementsAre(0.5f, 0.5f)) << "it recovers";
}

TEST(Ladspa, AFaultSilencesOnlyThePluginUntilAValueIsSet) {
  Plugin plugin({kAudioIn, kAudioOut, kAudioOut, kControl}, {"in", "left", "right", "divisor"});
  // Static because the run callback can't capture it, and set to 0 separately so that the test can
  // be repeated within one process.
  static int runs;
  runs = 0;
  plugin.run = [](LADSPA_Handle handle, unsigned long) {
    auto& [ports, is_active, memory] = *static_cast<Instance*>(handle);
    ++runs;
    // The left output is written before the fault and the right one after it. Expecting 0 in both
    // shows that a half-finished period is wiped, not played.
    ports[1][0] = 0.75f;
    if (*ports[3] == 0) DivideByZero();
    // The volatile read keeps the compiler from assuming that the loop ends. With a negative
    // divisor it never does, so the host has to break it off.
    while (*static_cast<volatile float*>(ports[3]) < 0) {
    }
    ports[2][0] = 0.5f;
  };
  // Takes the place of the usual activation and removes any handler for SIGFPE. The host must
  // still catch the division that follows.
  plugin.activate = [](LADSPA_Handle) { std::signal(SIGFPE, SIG_DFL); };  // as some do
  SAMPLE_BUFFER buffer(1, 3);
  EFFECT_LADSPA effect(&plugin);
  effect.init(&buffer);
  const auto process = [&] {
    // The third channel belongs to no port, so its 0.25 has to come through whatever the plug-in
    // does.
    for (int c = 0; c < 3; ++c) buffer.buffer[c][0] = 0.25f;
    effect.process();
    return std::array{buffer.buffer[0][0], buffer.buffer[1][0], buffer.buffer[2][0]};
  };
  const unsigned float_mode = _mm_getcsr();
  FlushDenormals();  // as the engine does
  // Zero comes twice in order to show that catching one fault leaves the host able to catch the
  // next. The -1 leads into the endless loop.
  for (const float divisor : {0, 0, -1}) {
    effect.set_parameter(1, divisor);
    EXPECT_THAT(process(), ElementsAre(0, 0, 0.25f));
    // Setting the same value again is no reason to try the plug-in again, so it stays silent and
    // isn't run.
    effect.set_parameter(1, divisor);  // as controllers do in each period
    EXPECT_THAT(process(), ElementsAre(0, 0, 0.25f));
    EXPECT_EQ(_mm_getcsr() & 0x8040, 0x8040) << "denormals count as zero";
    effect.set_parameter(1, 2);
    EXPECT_THAT(process(), ElementsAre(0.75f, 0.5f, 0.25f));
  }
  _mm_setcsr(float_mode);
  // Each of the three rounds runs the plug-in twice: once into the fault and once with the divisor
  // 2. The periods in between must not call it.
  EXPECT_EQ(runs, 6) << "it ran on after its fault";
  EXPECT_DEATH(DivideByZero(), "") << "a fault elsewhere";
}

TEST(Ladspa, GlidesToValuesThatAreSetByHand) {
  constexpr LADSPA_PortRangeHint kWhole = {LADSPA_HINT_INTEGER, 0, 0};
  Plugin plugin({kAudioIn, kAudioOut, kControl, kControl}, {"in", "out", "level", "steps"},
                {{}, {}, {}, kWhole});
  plugin.run = [](LADSPA_Handle handle, unsigned long samples) {
    const auto& ports = static_cast<Instance*>(handle)->ports;
    // Dividing by 32 is exact in floating point, so multiplying by 32 below gives back the whole
    // sum and can be compared for equality.
    for (unsigned long n = 0; n < samples; ++n) ports[1][n] = (*ports[2] + *ports[3]) / 32;
  };
  constexpr int kLength = 5000;  // no whole number of steps
  SAMPLE_BUFFER buffer(kLength, 1);
  EFFECT_LADSPA effect(&plugin);
  effect.set_samples_per_second(48000);
  effect.init(&buffer);
  const float* sound = buffer.buffer[0].get();
  /// Answers the largest step from one sample to the next.
  const auto process = [&] {
    buffer.silence();
    effect.process();
    float largest = 0;
    for (int n = 1; n < kLength; ++n)
      largest = std::max(largest, std::fabs(sound[n] - sound[n - 1]));
    return largest;
  };
  // Controls without hints start at 1. If these first glides were really played, the period would
  // begin above 0, so they must count at once.
  effect.glide_parameter(1, 0);
  effect.glide_parameter(2, 0);
  EXPECT_EQ(process(), 0) << "nothing was heard before";
  EXPECT_EQ(sound[0], 0);

  effect.glide_parameter(1, 1);
  EXPECT_EQ(effect.get_parameter(1), 1);
  EXPECT_EQ(std::unique_ptr<EFFECT_LADSPA>(effect.clone())->get_parameter(1), 1);
  // The glide takes 150 steps of 32 samples, which is 4800 samples or a tenth of a second. From 0
  // to 1 each step is 1/150, and the 5000 samples of the buffer are enough to arrive.
  EXPECT_NEAR(process() * 32, 1 / 150.0, 1e-5);
  EXPECT_EQ(sound[kLength - 1] * 32, 1);
  EXPECT_EQ(process(), 0);

  effect.glide_parameter(1, 4);
  process();
  // From 1 to 4 the glide goes by ratios. After 75 of 150 steps it is at the square root of 1 * 4,
  // which is 2, where a straight line would be at 2.5.
  EXPECT_NEAR(sound[75 * 32] * 32, 2, 0.03) << "halfway it is an octave higher";
  EXPECT_EQ(sound[kLength - 1] * 32, 4);

  effect.glide_parameter(2, 3);
  EXPECT_EQ(process(), 0) << "a whole number doesn't glide";
  EXPECT_EQ(sound[0] * 32, 7);
  // The glide towards 0 is still waiting when the set value replaces it. The sum is then 2 + 3 = 5
  // from the first sample on.
  effect.glide_parameter(1, 0);
  effect.set_parameter(1, 2);
  EXPECT_EQ(process(), 0) << "a controller's value counts at once";
  EXPECT_EQ(sound[0] * 32, 5);
}

TEST(Ladspa, PlaysOnBehindAValueThatItCantStand) {
  Plugin plugin({kAudioIn, kAudioOut, kControl}, {"in", "out", "level"});
  plugin.run = [](LADSPA_Handle handle, unsigned long samples) {
    auto& [ports, is_active, memory] = *static_cast<Instance*>(handle);
    // Only values between 0.4 and 0.6 spoil the memory. A glide from 0.25 to 0.75 has to pass
    // through them, and the NaN stays behind when the value has left that range.
    if (*ports[2] > 0.4f && *ports[2] < 0.6f) memory = NAN;
    for (unsigned long n = 0; n < samples; ++n) ports[1][n] = *ports[2] + memory;
  };
  constexpr int kLength = 480;
  SAMPLE_BUFFER buffer(kLength, 1);
  EFFECT_LADSPA effect(&plugin);
  effect.set_samples_per_second(48000);
  effect.set_parameter(1, 0.25f);
  effect.init(&buffer);
  const auto play = [&] {
    // Twenty periods are 0.2 seconds, twice as long as a glide, so the last sample shows where
    // things have settled.
    for (int period = 0; period < 20; ++period) effect.process();
    return buffer.buffer[0][kLength - 1];
  };
  EXPECT_EQ(play(), 0.25f);
  effect.glide_parameter(1, 0.75f);
  EXPECT_EQ(play(), 0.75f);
  effect.glide_parameter(1, 0.5f);
  // Here the glide ends inside the bad range, so a restart can't help and silence is all that is
  // left.
  EXPECT_EQ(play(), 0);
  effect.glide_parameter(1, 0.25f);
  EXPECT_EQ(play(), 0.25f);
}

TEST(Ladspa, PlaysOnWhenItsMemoryLetItComeToNoEnd) {
  constexpr LADSPA_PortRangeHint kWhole = {LADSPA_HINT_INTEGER, 0, 0};
  Plugin plugin({kAudioIn, kAudioOut, kControl}, {"in", "out", "length"}, {{}, {}, kWhole});
  plugin.run = [](LADSPA_Handle handle, unsigned long) {
    auto& [ports, is_active, memory] = *static_cast<Instance*>(handle);
    const volatile float* length = ports[2];
    // Ends only if the stored position isn't beyond the new length. After 10 a length of 5 hangs,
    // unless an activation has set the position back to 0.
    while (memory > *length) {  // its place is behind the new end
    }
    memory = *length;
  };
  SAMPLE_BUFFER buffer(1, 1);
  EFFECT_LADSPA effect(&plugin);
  effect.set_parameter(1, 10);
  effect.init(&buffer);
  const auto play = [&] {
    buffer.buffer[0][0] = 0.25f;
    effect.process();
    return buffer.buffer[0][0];
  };
  // The callback never writes its output. Input and output share the channel, so the 0.25 that
  // went in stays there if the run was completed.
  EXPECT_EQ(play(), 0.25f);
  effect.glide_parameter(1, 5);
  // The length is a whole number and jumps from 10 to 5 at once. The run is broken off and this
  // period is silent, but the next one starts with cleared memory.
  EXPECT_EQ(play(), 0);
  EXPECT_EQ(play(), 0.25f);
  effect.glide_parameter(1, 2);
  EXPECT_EQ(play(), 0.25f) << "it starts anew with each value from then on";
}

TEST(Ladspa, ABurstIsHeldUntilItIsMeant) {
  Plugin plugin({kAudioIn, kAudioOut, kControl, kControl}, {"in", "out", "gain", "click"});
  plugin.run = [](LADSPA_Handle handle, unsigned long samples) {
    const auto& ports = static_cast<Instance*>(handle)->ports;
    for (unsigned long n = 0; n < samples; ++n) ports[1][n] = ports[0][n] * *ports[2];
    // Added once for each run, this makes a single loud sample that has nothing to do with the
    // input.
    ports[1][0] += *ports[3];
  };
  SAMPLE_BUFFER buffer(480, 1);
  EFFECT_LADSPA effect(&plugin);
  effect.set_samples_per_second(48000);
  effect.set_parameter(2, 0);
  effect.init(&buffer);
  float input = 0.25f;
  const auto play = [&](int periods) {
    // The sign changes with every sample, so the input has a peak of 0.25 but no constant part.
    return Play(effect, buffer, periods, [&] { return input = -input; });
  };
  effect.set_parameter(1, 2);
  EXPECT_EQ(play(10), 0.5f);
  effect.glide_parameter(1, 100);
  // A gain of 100 would give 25. The rise is held back at first, as it could be a slip.
  EXPECT_LT(play(10), 1.3f);
  effect.glide_parameter(1, 2);
  play(20);
  EXPECT_EQ(play(1), 0.5f) << "it recovers";
  effect.set_parameter(2, 1e18f);
  EXPECT_LT(play(1), 5);
  effect.set_parameter(2, 0);
  play(30);
  EXPECT_EQ(play(1), 0.5f) << "a single sample doesn't silence it for long";
  float loudest = 0;
  // Changing direction every 20 ms must not wear the limit down: no swing towards 100 may pass for
  // one that is meant.
  for (int turn = 0; turn < 100; ++turn) {
    effect.glide_parameter(1, turn % 2 ? 2 : 100);
    loudest = std::max(loudest, play(2));
  }
  EXPECT_LT(loudest, 2.5f) << "drawn to and fro";
  // After two seconds at the same value the gain counts as meant, and 0.25 * 20 = 5 comes through
  // whole.
  effect.glide_parameter(1, 20);
  play(200);
  EXPECT_EQ(play(1), 5);
  input = 0;
  play(200);
  // The gain changes while nothing sounds. The note after it must have its full 0.25 * 16 = 4 at
  // once, not be taken for a burst.
  effect.glide_parameter(1, 16);
  play(10);
  input = 0.25f;
  EXPECT_EQ(play(1), 4) << "the first note after a rest";
}

TEST(Ladspa, AGainIsHeardWhileItIsTurnedByEar) {
  constexpr int kBounded = LADSPA_HINT_BOUNDED_BELOW | LADSPA_HINT_BOUNDED_ABOVE;
  Plugin plugin({kAudioIn, kAudioOut, kControl, kMeter}, {"in", "out", "gain (dB)", "level"},
                {{}, {}, {kBounded, -24, 24}, {}});
  plugin.run = [](LADSPA_Handle handle, unsigned long samples) {
    const auto& ports = static_cast<Instance*>(handle)->ports;
    const float factor = std::pow(10.0f, *ports[2] / 20);
    for (unsigned long n = 0; n < samples; ++n) ports[1][n] = ports[0][n] * factor;
    *ports[3] = factor;
  };
  SAMPLE_BUFFER buffer(480, 1);
  EFFECT_LADSPA effect(&plugin);
  effect.set_samples_per_second(48000);
  effect.init(&buffer);
  float input = 0.01f;
  const auto play = [&](int periods) {
    return Play(effect, buffer, periods, [&] { return input; });
  };
  // Plays each of these gains quietly first, half a second long. Even 24 dB, a factor of about
  // 15.8, makes only 0.16 of an input of 0.01.
  for (const float gain : {24, 12, 0}) {
    effect.glide_parameter(1, gain);
    play(50);
  }
  input = 0.25f;
  int gain = 0;
  for (int turn = 0; turn < 55; ++turn) {
    // Three steps up and two down raise the gain by 1 dB in five turns, so it ends at 11 after 55.
    // The 10 periods cover the glide, and the next one must be exact.
    gain += turn % 5 < 3 ? 1 : -1;
    effect.glide_parameter(1, gain);
    play(10);
    EXPECT_FLOAT_EQ(play(1), 0.25f * std::pow(10.0f, gain / 20.0f)) << turn;
  }

  input = 0.01f;
  play(1000);
  // Parameter 2 is the meter, an output of the plug-in. Sending it back must not disturb the gain,
  // which is still 11 dB.
  effect.glide_parameter(2, 0);  // the window sends all values back
  input = 0.25f;
  EXPECT_FLOAT_EQ(play(1), 0.25f * std::pow(10.0f, gain / 20.0f));

  input = 0.01f;
  play(2000);
  for (const float other : {3, 12, 5, 6, 5, 6, 5, 6}) {
    effect.glide_parameter(1, other);
    play(10);
    // The loud input begins only after the first 5 dB, amid the small moves between 5 and 6. The
    // last value is 6 dB, a factor of 10^0.3 or about 2.
    if (other == 5) input = 0.25f;
  }
  EXPECT_FLOAT_EQ(play(1), 0.25f * std::pow(10.0f, 0.3f)) << "half as many decibels aren't far";

  effect.glide_parameter(1, -12);
  play(1000);
  float loudest = 0;
  for (int turn = 0; turn < 50; ++turn) {
    effect.glide_parameter(1, turn % 2 ? -12 : 12);
    loudest = std::max(loudest, play(10));
  }
  // At 12 dB the output would be 0.25 * 3.98, almost 1. Swings of 24 dB ten times a second have to
  // stay well below that.
  EXPECT_LT(loudest, 0.6f) << "drawn to and fro";
}

/// It rings where the frequency passes.
TEST(Ladspa, AFilterThatIsDrawnToAndFroDoesntGetLouder) {
  SAMPLE_BUFFER buffer(480, 1);
  EFFECT_LADSPA filter(Installed("svf_1214.so")(0));
  filter.set_samples_per_second(48000);
  const float low_pass = 1, frequency = 30, q = 0.95f, resonance = 0.95f;
  int param = 0;
  for (const float value : {low_pass, frequency, q, resonance})
    filter.set_parameter(++param, value);
  filter.init(&buffer);
  // Starts from the default seed, so the noise is the same in each run of the test.
  std::minstd_rand random;
  std::uniform_real_distribution<float> noise(-0.25f, 0.25f);
  float loudest = 0;
  for (int turn = 0; turn < 50; ++turn) {
    loudest = std::max(loudest, Play(filter, buffer, 10, [&] { return noise(random); }));
    // Takes effect in the next turn, whose 10 periods are just one glide long. The frequency is
    // therefore moving nearly all the time.
    filter.glide_parameter(2, turn % 2 ? 30 : 1200);
  }
  EXPECT_LT(loudest, 0.5f);
}

TEST(Ladspa, PassesAudioWhenThePluginDoesNotStart) {
  Plugin plugin({kAudioIn, kAudioOut}, {"in", "out"});
  // Makes instantiate return null. The run callback was never set either, so process would crash
  // if it called the plug-in after all.
  plugin.ImplementationData = &plugin;
  SAMPLE_BUFFER buffer(4, 2);
  EFFECT_LADSPA effect(&plugin);
  effect.init(&buffer);
  effect.process();

  // Such a plug-in needs separate memory for input and output, but here both ports lie on the same
  // channel. It is refused at construction.
  plugin.Properties = LADSPA_PROPERTY_INPLACE_BROKEN;
  EXPECT_THROW(EFFECT_LADSPA{&plugin}, VMR_ERROR);
}

TEST(Ladspa, DescribesControls) {
  constexpr int kBelow = LADSPA_HINT_BOUNDED_BELOW, kAbove = LADSPA_HINT_BOUNDED_ABOVE;
  constexpr int kBoth = kBelow | kAbove, kRate = LADSPA_HINT_SAMPLE_RATE;
  // Without a default hint a bounded control starts at the value nearest to 0 within its bounds,
  // and an unbounded one at 1. Rate hints multiply by 44100: 0.5 gives 22050. Low, middle and high
  // lie at a quarter, half and three quarters of the range, so 1 to 5 gives 2, 3 and 4, counted
  // linearly even if the hint is logarithmic.
  struct {
    LADSPA_PortRangeHint hint;
    float default_value;
  } const cases[] = {
      {{kBoth, 2, 3}, 2},
      {{kBoth, -2, 3}, 0},
      {{kBoth, -1, 0}, -1},
      {{kBoth, -3, -2}, -2},
      {{kBelow, 2, 0}, 2},
      {{kBelow, -2, 0}, 0},
      {{kAbove, 0, 5}, 0},
      {{kAbove, 0, -5}, -5},
      {{0, 0, 0}, 1},
      {{kRate, 0, 0}, 44100},
      {{kBoth | kRate | LADSPA_HINT_DEFAULT_MAXIMUM, 0, 0.5}, 22050},
      {{kBoth | LADSPA_HINT_DEFAULT_MINIMUM, 1, 5}, 1},
      {{kBoth | LADSPA_HINT_DEFAULT_LOW | LADSPA_HINT_LOGARITHMIC, 1, 5}, 2},
      {{kBoth | LADSPA_HINT_DEFAULT_MIDDLE, 1, 5}, 3},
      {{kBoth | LADSPA_HINT_DEFAULT_HIGH, 1, 5}, 4},
      {{LADSPA_HINT_DEFAULT_0, 0, 0}, 0},
      {{LADSPA_HINT_DEFAULT_1, 0, 0}, 1},
      {{LADSPA_HINT_DEFAULT_100, 0, 0}, 100},
      {{LADSPA_HINT_DEFAULT_440, 0, 0}, 440},
      {{LADSPA_HINT_DEFAULT_MASK, 0, 0}, 0},
  };
  for (const auto& each : cases) {
    // The hint belongs to the meter, which is parameter 1: control outputs are counted and
    // described like inputs.
    const Plugin plugin({kAudioIn, kMeter, kControl}, {"in", "level: a,b", "x"},
                        {{}, each.hint, {}});
    const EFFECT_LADSPA effect(&plugin);
    EXPECT_EQ(effect.number_of_params(), 2);
    // The names are joined by commas, so commas and colons within a name are escaped. The
    // description of a single parameter keeps the plain name.
    EXPECT_EQ(effect.parameter_names(), "level\\: a\\,b,x");
    EXPECT_EQ(effect.get_parameter(1), each.default_value) << each.hint.HintDescriptor;
    OPERATOR::PARAMETER_INFO info;
    effect.describe_parameter(1, &info);
    EXPECT_EQ(info.description, "level: a,b");
    EXPECT_EQ(info.default_value, each.default_value);
    EXPECT_EQ(info.bounded_below, (each.hint.HintDescriptor & kBelow) != 0);
    EXPECT_EQ(info.logarithmic, (each.hint.HintDescriptor & LADSPA_HINT_LOGARITHMIC) != 0);
    EXPECT_EQ(effect.description(), "Adder - Author: 'M'");
  }
}

/// Plug-ins as they are installed.
TEST(Ladspa, RunsInstalledPlugins) {
  const LADSPA_Descriptor_Function descriptors = Installed("amp.so");
  // The library answers null after its last descriptor, which ends the loop.
  for (int n = 0; const LADSPA_Descriptor* descriptor = descriptors(n); ++n) {
    SAMPLE_BUFFER buffer(512, 2);
    EFFECT_LADSPA amplifier(descriptor);
    amplifier.set_samples_per_second(48000);
    amplifier.init(&buffer);
    amplifier.set_parameter(1, 1.5);
    // The channels get 0.25 and 0.5, so a mix-up would show. Times 1.5 they are 0.375 and 0.75,
    // all exact in binary.
    for (int c = 0; c < 2; ++c) std::fill_n(buffer.buffer[c].get(), 512, 0.25f * (c + 1));
    amplifier.process();
    EXPECT_EQ(buffer.buffer[0][511], 0.375f) << amplifier.label();
    EXPECT_EQ(buffer.buffer[1][511], 0.75f) << amplifier.label();
  }
}
