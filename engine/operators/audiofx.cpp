/*
 * Measures the level of a buffer and takes effects through binding and a change of the sample
 * rate.
 */
#include "operators/audiofx.h"

#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

namespace {
constexpr char kUnit[] = "audiofx";
constexpr MODULE_LOG Log(kUnit);
}  // namespace

double average_level(const SAMPLE_BUFFER& buffer, bool rms) {
  // Starting with a double keeps the product from overflowing an integer.
  const double count = double{1} * buffer.number_of_channels() * buffer.length_in_samples();
  if (count == 0) return 0;
  double sum = 0;
  for (int c = 0; c < buffer.number_of_channels(); ++c) {
    const std::span<const float> samples(buffer.buffer[c].get(), buffer.length_in_samples());
    sum += rms ? sum_samples(samples, [](double sample) { return sample * sample; })
               : sum_samples(samples, [](double sample) { return std::fabs(sample); });
  }
  // For 0.6 and -0.8 the mean is 0.7 and the root of the mean square is about 0.707.
  return rms ? std::sqrt(sum / count) : sum / count;
}

void EFFECT_BASE::init(SAMPLE_BUFFER* sbuf) {
  Log(VMR_LOGGER::OBJECTS, "(audiofx) Init w/ samplerate ", samples_per_second(), " for object ",
      name(), ".");
  bind(sbuf);
  DBC_ENSURE(channels() > 0, "channels() > 0");
  DBC_ENSURE(samples_per_second() > 0, "samples_per_second() > 0");
}

void EFFECT_BASE::set_samples_per_second(int rate) {
  Log(VMR_LOGGER::OBJECTS, "Setting samplerate to ", rate, " for object ", name(), ". Old value ",
      samples_per_second(), ".");
  if (rate == samples_per_second()) return;

  // The values must be read while the old rate still holds. A time of 50 ms is 2205 samples at
  // 44100; it is read as 50 and written again as 2400 samples at 48000.
  std::vector<float> values;
  for (int n = 1; n <= number_of_params(); ++n) values.push_back(get_parameter(n));
  VMR_SAMPLERATE_AWARE::set_samples_per_second(rate);
  // The first parameter may decide how many there are.
  for (int n = 1; n <= number_of_params() && n <= static_cast<int>(values.size()); ++n)
    set_parameter(n, values[n - 1]);
}
