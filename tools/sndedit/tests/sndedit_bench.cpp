// What the plug-in objects cost on ten minutes of stereo, against bare work on the same samples.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>

#include "basics/own_files.h"
#include "tools/sndedit/editor.h"

void sample_set_progress_percent(Sample*, int) {}

Sample* perform_filter_op(Sample* sample, const char*,
                          Sample* (*operation)(Sample*, const ParameterValue*, void*),
                          const ParameterValue* values, void* custom_data) {
  return operation(sample, values, custom_data);
}

Sample* perform_selection_op(Sample* sample, const char*,
                             void (*operation)(Sample*, const ParameterValue*),
                             const ParameterValue* values) {
  operation(sample, values);
  return sample;
}

namespace {

constexpr gint64 FRAMES = 600 * 44100;

/// Milliseconds: the best of several turns.
template <typename Work>
double Measure(const Work& work) {
  using Clock = std::chrono::steady_clock;
  double best = 1e9;
  for (int turn = 0; turn < 7; ++turn) {
    const auto start = Clock::now();
    work();
    asm volatile("" ::: "memory");
    best = std::min(best, std::chrono::duration<double, std::milli>(Clock::now() - start).count());
  }
  return best;
}

double Apply(const char* object, const char* name, Sample& sample) {
  const PluginObject plugins(OwnFile(std::string("lib/") + object).c_str());
  const Procedure& procedure = *plugins.find(name);
  std::vector<ParameterValue> values(procedure.parameter_count);
  procedure.suggest(&sample, values.data(), procedure.custom_data);
  return Measure([&] { procedure.apply(&sample, values.data(), procedure.custom_data); });
}

}  // namespace

int main() {
  std::vector<float> samples(2 * FRAMES), copy(2 * FRAMES);
  for (size_t i = 0; i < samples.size(); ++i) samples[i] = (i % 1000) * 0.001f;
  SoundData data = {};
  data.format = {2, 44100};
  data.frames = FRAMES;
  data.samples = samples.data();
  data.selection = g_array_new(false, false, sizeof(SelectedRegion));
  sounddata_add_selection_1(&data, 0, FRAMES - 1);
  Sample sample = {};
  sample.sounddata = &data;

  float gain = 1;
  asm volatile("" : "+m"(gain));
  const double loop = Measure([&] {
    for (float& value : samples) value *= gain;
  });
  const double amplifier = Apply("Plugscan.so", "Mono Amplifier", sample);
  std::printf("a loop that amplifies       %6.1f ms\n", loop);
  std::printf("Plugscan's amplifier        %6.1f ms   %.2f times the loop\n", amplifier,
              amplifier / loop);

  const double memcpy_time =
      Measure([&] { std::memcpy(copy.data(), samples.data(), samples.size() * sizeof(float)); });
  const double selection = Apply("Loudselect.so", "Select by energy", sample);
  std::printf("memcpy                      %6.1f ms\n", memcpy_time);
  std::printf("Loudselect                  %6.1f ms   %.2f times memcpy\n", selection,
              selection / memcpy_time);
  g_array_free(data.selection, true);
}
