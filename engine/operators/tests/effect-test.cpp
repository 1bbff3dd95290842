/*
 * Runs one chain operator the way a chain does: rate and parameters first, then init() with a
 * buffer, then process() on that buffer in place. One part returns the output for tests that
 * compare samples, the other drives an operator through changing channels and lengths and checks
 * bounds and allocations. In both, the input is written first and the buffer then gets the
 * operator's number of output channels before process() runs.
 */
#include "effect-test.h"

#include <algorithm>
#include <cmath>

#include "base/tests/allocations.h"
#include "base/vmr-audio-position.h"

void Prepare(CHAIN_OPERATOR& effect, int rate, const std::vector<float>& values) {
  if (auto* aware = dynamic_cast<VMR_SAMPLERATE_AWARE*>(&effect))
    aware->set_samples_per_second(rate);
  for (int n = 1; n <= effect.number_of_params(); ++n)
    effect.set_parameter(n, n <= static_cast<int>(values.size()) ? values[n - 1] : 0);
}

CHAIN_OF_ONE::CHAIN_OF_ONE(std::unique_ptr<CHAIN_OPERATOR> effect, int rate,
                           const std::vector<float>& values, int channels)
    : effect_(std::move(effect)) {
  Prepare(*effect_, rate, values);
  Init(channels);
}

void CHAIN_OF_ONE::Init(int channels) {
  buffer_.set_length_in_samples(1024);
  buffer_.set_number_of_channels(channels);
  effect_->init(&buffer_);
  // Each parameter is set to its own value again, so that set_parameter() also runs with the
  // buffer bound.
  for (int n = 1; n <= effect_->number_of_params(); ++n)
    effect_->set_parameter(n, effect_->get_parameter(n));
}

AUDIO CHAIN_OF_ONE::Process(const AUDIO& input) {
  buffer_.set_number_of_channels(input.size());
  // The first channel gives the length for all, so the channels must be equally long.
  buffer_.set_length_in_samples(input.empty() ? 0 : input[0].size());
  for (size_t c = 0; c < input.size(); ++c) std::ranges::copy(input[c], buffer_.buffer[c].get());
  buffer_.set_number_of_channels(effect_->output_channels(input.size()));
  effect_->process();
  AUDIO output;
  for (int c = 0; c < buffer_.number_of_channels(); ++c) {
    const float* const samples = buffer_.buffer[c].get();
    output.emplace_back(samples, samples + buffer_.length_in_samples());
  }
  return output;
}

std::vector<float> CHAIN_OF_ONE::Feed(float value, int frames) {
  std::vector<float> output;
  // 2500 frames become periods of 1024, 1024 and 452. Only the first output channel is kept.
  for (int done = 0; done < frames; done += 1024) {
    const AUDIO period = Process({std::vector<float>(std::min(1024, frames - done), value)});
    output.insert(output.end(), period[0].begin(), period[0].end());
  }
  return output;
}

void ExpectRobust(const CHAIN_OPERATOR& prototype) {
  for (const bool zero : {false, true}) {
    SCOPED_TRACE(prototype.name() + (zero ? ", parameters 0" : ", default parameters"));
    SAMPLE_BUFFER buffer(64, 1);
    // Room for the largest case is made now, so that resizing the buffer later needs no new
    // memory.
    buffer.reserve_channels(16);
    buffer.reserve_length_in_samples(1024);
    std::unique_ptr<CHAIN_OPERATOR> effect(prototype.new_instance());
    std::vector<float> values;
    if (!zero)
      for (int n = 1; n <= effect->number_of_params(); ++n)
        values.push_back(effect->get_parameter(n));
    Prepare(*effect, 44100, values);

    float phase = 0;
    long allocated = 0;
    const auto process = [&](int channels, int length) {
      buffer.set_length_in_samples(length);
      buffer.set_number_of_channels(channels);
      for (int c = 0; c < channels; ++c)
        for (int n = 0; n < length; ++n) buffer.buffer[c][n] = 0.8f * std::sin(phase += 0.7f);
      buffer.set_number_of_channels(effect->output_channels(channels));
      const long before = allocations;
      effect->process();
      // Holds the count of the latest call only, so the checks below judge the last period before
      // them.
      allocated = allocations - before;
      for (int c = 0; c < buffer.number_of_channels(); ++c)
        for (int n = 0; n < buffer.length_in_samples(); ++n)
          ASSERT_LT(std::fabs(buffer.buffer[c][n]), 100) << "channel " << c << ", sample " << n;
    };
    for (const int bound : {1, 2, 6}) {
      buffer.set_length_in_samples(64);
      buffer.set_number_of_channels(bound);
      effect->init(&buffer);
      process(bound, 64);
      EXPECT_EQ(allocated, 0) << "first period, " << bound << " channels";
      // The operator stays bound to `bound` channels while more, fewer or none arrive, and empty
      // periods come between full ones.
      for (const int channels : {bound, 1, 2, 8, 0, bound})
        for (const int length : {64, 0, 1, 64}) process(channels, length);
      for (int n = 0; n < 100; ++n) process(bound, 64);
      EXPECT_EQ(allocated, 0) << "later, " << bound << " channels";
      effect->status();
      // The clone is made before reset() deletes the old operator. It is released at once and
      // bound again by init() in the next round.
      effect.reset(effect->clone());
      effect->release();
    }
  }
}
