// Selects the regions of a sound whose level lies above, or below, a part of the loudest.

#include <algorithm>
#include <cmath>
#include <vector>

#include "tools/sndedit/plugin_api.h"

namespace {

constexpr ParameterRange resolution_range = {
    ParameterRange::LOWER | ParameterRange::STEP, {.real = 0.001}, {}, {.real = 0.001}};
constexpr ParameterRange threshold_range = {
    ParameterRange::LOWER | ParameterRange::UPPER | ParameterRange::STEP,
    {.real = 0.0},
    {.real = 1.0},
    {.real = 0.01}};
constexpr ParameterRange min_duration_range = {
    ParameterRange::LOWER | ParameterRange::STEP, {.real = 0.0}, {}, {.real = 0.01}};
constexpr ParameterRange max_interruption_range = min_duration_range;

// The order ties `param_specs`, `by_energy_suggest` and the values that `select_by_energy` reads
// to each other. PARAMETERS comes last, so that it is their number.
enum { ABOVE, RESOLUTION, THRESHOLD, MIN_DURATION, MAX_INTERRUPTION, PARAMETERS };

constexpr Parameter param_specs[PARAMETERS] = {
    {"Select regions above threshold",
     "Whether to select those regions lying above a given threshold or below it.",
     PARAMETER_BOOLEAN, CONSTRAINT_NONE, nullptr},
    {"Resolution", "Width of energy detection window (s)", PARAMETER_FLOAT, CONSTRAINT_RANGE,
     &resolution_range},
    {"Threshold", "Energy level to detect [0.0 - 1.0]", PARAMETER_FLOAT, CONSTRAINT_RANGE,
     &threshold_range},
    {"Minimum duration", "Shortest region of selection to detect (s)", PARAMETER_FLOAT,
     CONSTRAINT_RANGE, &min_duration_range},
    {"Maximum interruption", "Longest length of sound above threshold to allow (s)",
     PARAMETER_FLOAT, CONSTRAINT_RANGE, &max_interruption_range},
};

void by_energy_suggest(Sample*, ParameterValue* values, void*) {
  values[ABOVE].integer = false;
  values[RESOLUTION].real = 0.02;
  values[THRESHOLD].real = 0.2;
  values[MIN_DURATION].real = 0.2;
  values[MAX_INTERRUPTION].real = 0.06;
}

// The square root of the mean absolute sample. So a threshold isn't a share of the amplitude: with
// 0.2, a window reaches the limit when its mean is 0.04 of the loudest one's. `count` is the
// divisor and must not be zero.
double level(const float* samples, gint64 count) {
  // Sums side by side, so that the compiler can use vectors.
  constexpr int SUMS = 8;
  double sums[SUMS] = {};
  gint64 i = 0;
  for (; i + SUMS <= count; i += SUMS) {
    for (int k = 0; k < SUMS; ++k) sums[k] += std::fabs(samples[i + k]);
  }
  double sum = 0;
  for (; i < count; ++i) sum += std::fabs(samples[i]);
  for (const double part : sums) sum += part;
  return std::sqrt(sum / count);
}

// One level for each window, over the samples of all channels. The last window may be shorter:
// 2500 frames in windows of 1000 give three levels, the third from 500 frames.
std::vector<double> window_levels(const SoundData& data, gint64 window) {
  std::vector<double> levels;
  levels.reserve(data.frames / window + 1);
  for (gint64 p = 0; p < data.frames; p += window) {
    levels.push_back(level(data.samples + frames_to_samples(&data.format, p),
                           frames_to_samples(&data.format, std::min(window, data.frames - p))));
  }
  return levels;
}

void select_by_energy(Sample* sample, const ParameterValue* values) {
  SoundData* const data = sample_get_sounddata(sample);
  const auto frames = [&](int parameter) {
    const double all = data->frames;  // More makes no difference.
    // Clamped before the cast, because a double beyond the range of gint64 has no defined
    // conversion. At 44100 Hz, 0.02 s are 882 frames.
    return static_cast<gint64>(
        std::clamp(data->format.sample_rate * values[parameter].real, 0.0, all));
  };
  // A window of 0 frames would divide by zero in `window_levels`, and its loop would stand still.
  const gint64 window = std::max<gint64>(frames(RESOLUTION), 1);
  const gint64 min_duration = std::max(frames(MIN_DURATION), 2 * window);
  // At the suggested values and 44100 Hz these are 2646 frames, or three windows. Three windows in
  // a row that don't match are bridged; a fourth, 3528 frames after `end`, closes the region.
  const gint64 max_interruption = frames(MAX_INTERRUPTION);

  sounddata_lock_selection(data);
  sounddata_clear_selection(data);
  const std::vector<double> levels = window_levels(*data, window);
  // A sound without frames has no levels, and the end iterator must not be read.
  const double peak = levels.empty() ? 0 : *std::max_element(levels.begin(), levels.end());
  const double limit = peak * values[THRESHOLD].real;
  constexpr gint64 UNSET = -1;
  // `start` and `end` are the first frames of the region's first and latest matching windows, so
  // `end - start` leaves out the latest window.
  gint64 start = UNSET, end = UNSET, position = 0;
  for (const double level : levels) {
    // Both comparisons include the limit, so in a silent sound, where level and limit are 0, each
    // window matches either way.
    if (values[ABOVE].integer ? level >= limit : level <= limit) {
      end = position;
      if (start == UNSET) start = position;
    } else if (end != UNSET && position - end > max_interruption) {
      // The difference exceeds two windows, so there are frames left when both ends move inwards
      // by one.
      if (end - start > min_duration) sounddata_add_selection_1(data, start + 1, end - 1);
      start = end = UNSET;
    }
    position += window;
  }
  // Only a later window that doesn't match closes a region in the loop; one that is still open
  // after the last window is added here.
  if (start != UNSET && end - start > min_duration) sounddata_add_selection_1(data, start, end);
  sounddata_unlock_selection(data);
}

Sample* apply_by_energy(Sample* sample, const ParameterValue* values, void*) {
  return perform_selection_op(sample, "Select by energy", select_by_energy, values);
}

Procedure proc_by_energy = {
    .name = "Select by energy",
    .description = "Select loud or quiet regions",
    .author = "The workstation's developers",
    .copyright = "The workstation's developers",
    .url = "",
    .identifier = "Filters/Select by energy",
    .shortcut_key = 0,
    .shortcut_modifiers = 0,
    .parameter_count = PARAMETERS,
    .parameters = param_specs,
    .suggest = by_energy_suggest,
    .apply = apply_by_energy,
    .custom_data = nullptr,
};

GList* by_energy_init() { return g_list_append(nullptr, &proc_by_energy); }

}  // namespace

extern "C" {
Plugin plugin = {by_energy_init, nullptr};
}
