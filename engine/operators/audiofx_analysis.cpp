/*
 * Measures the bound audio without changing it: how often each level occurs, peaks, clipped
 * samples and the mean offset. process() gathers numbers channel by channel, and status() and the
 * parameters give them out. Some reading also clears: status() starts the periodical counters anew
 * unless the mode is cumulative, and asking for a channel's peak sets it back to 0. The volume
 * statistics are shared under a lock for which process() doesn't wait.
 */
#include "operators/audiofx_analysis.h"

#include <algorithm>
#include <bit>
#include <iterator>

#include "base/hxu_utils.h"

namespace {

/// The buckets' lower edges, the loudest first. What lies on an edge belongs to the quieter side.
constexpr float kEdges[] = {0.891f, 0.794f, 0.631f, 0.398f, 0.158f, 0.025f, 0.001f};
// In the order of kEdges, with one label more: the last is for what lies on or below the lowest
// edge.
constexpr const char* kLabels[] = {"-1.0",  "-2.0",  "-4.0",  "-8.0",
                                   "-16.0", "-32.0", "-64.0", "-inf.0"};
constexpr int kLevels = std::size(kLabels);
// A sample needn't reach 1 to count as clipped: 32767/32768 is enough.
constexpr float kClipped = 1 - 1.0f / 16384;
/// Clipped samples are sorted apart from the loudest others.
constexpr int kSorted = kLevels + 1;

/// The highest value(sample), at least 0. Floats from 0 up are ordered like their bits, and
/// integers can be compared in vectors.
template <typename VALUE>
float Highest(std::span<const float> samples, VALUE value) {
  // Negative floats have the sign bit set, so as integers they are below 0 and can't win.
  int32_t highest = 0;
  for (const float sample : samples)
    highest = std::max(highest, std::bit_cast<int32_t>(value(sample)));
  return std::bit_cast<float>(highest);
}

/// "name1,name2" and so on.
std::string NumberedNames(const std::string& name, int count) {
  std::string names;
  for (int n = 1; n <= count; ++n) names += (n > 1 ? "," : "") + name + std::to_string(n);
  return names;
}

}  // namespace

EFFECT_VOLUME_BUCKETS::EFFECT_VOLUME_BUCKETS(const EFFECT_VOLUME_BUCKETS& source)
    : PARAMETERS(source), cumulative_(source.cumulative_) {
  // Guards the source's statistics while they are copied; the new object has a lock of its own.
  const std::lock_guard guard(source.lock_);
  channels_ = source.channels_;
  period_ = source.period_;
  all_ = source.all_;
}

std::span<const PARAMETER<EFFECT_VOLUME_BUCKETS>> EFFECT_VOLUME_BUCKETS::parameters() {
  using E = EFFECT_VOLUME_BUCKETS;
  // The second parameter is a result. Its setter does nothing, so that writing all parameters
  // back, as after a change of the rate, leaves the statistics alone.
  static constexpr PARAMETER<E> table[] = {
      {"cumulative-mode", [](const E& e) { return e.cumulative_ ? 1.0f : 0.0f; },
       [](E& e, float value) { e.cumulative_ = value != 0 && !std::isnan(value); },
       PARAMETER_RANGE{
           .default_value = 0, .lower = 0, .upper = 1, .toggled = true, .integer = true}},
      {"result-max-multiplier", [](const E& e) { return e.max_multiplier(); }, [](E&, float) {},
       PARAMETER_RANGE{.default_value = 1, .output = true}},
  };
  return table;
}

// A highest peak of 0.5 allows a gain of 2. A peak above 1 still gives 1, and so does silence.
// This takes no lock, because status() calls it while holding lock_.
float EFFECT_VOLUME_BUCKETS::max_multiplier() const {
  const float highest = std::max<float>(all_.positive.peak, all_.negative.peak);
  return highest > 0 ? std::max(1.0f, 1 / highest) : 1;
}

void EFFECT_VOLUME_BUCKETS::reset_statistics() {
  const std::lock_guard guard(lock_);
  // Clears the entries but keeps their number, which process() relies on for the bound channels.
  std::ranges::fill(channels_, CHANNEL());
  period_ = all_ = {};
}

void EFFECT_VOLUME_BUCKETS::init(SAMPLE_BUFFER* sbuf) {
  // The vector may move when bind() resizes it, so nobody may be reading it. Counts of channels
  // that remain are kept.
  const std::lock_guard guard(lock_);
  bind(sbuf, channels_);
}

void EFFECT_VOLUME_BUCKETS::process() {
  // While another thread holds the lock, this period is left out of the statistics instead of
  // making the audio wait.
  const std::unique_lock guard(lock_, std::try_to_lock);
  if (!guard) return;
  // Adds one channel's result for one sign to both the period and the total, so peaks and clipped
  // samples are those of all channels together.
  const auto raise = [this](SIDE PEAKS::*side, float peak, int clipped) {
    for (PEAKS* peaks : {&period_, &all_}) {
      SIDE& now = peaks->*side;
      // The bits of a NaN can be above those of infinity, so Highest() may return one; it fails
      // this comparison and is ignored.
      if (peak > now.peak) now.peak = peak;
      now.clipped += clipped;
    }
  };
  for (int c = 0; c < bound_channels(); ++c) {
    const std::span<const float> channel = samples(c);
    CHANNEL& statistics = channels_[c];
    statistics.samples += channel.size();

    // By level and sign, in several tables, so that equal neighbours needn't wait for each other.
    constexpr int kTables = 4, kPart = 256;
    uint32_t counts[kTables][2 * kSorted] = {};
    // Two passes over each part: the first only works out rows, without touching the tables, and
    // the second counts them.
    for (size_t start = 0; start < channel.size(); start += kPart) {
      const auto part = channel.subspan(start, std::min<size_t>(kPart, channel.size() - start));
      int32_t sorted[kPart];
      for (size_t n = 0; n < part.size(); ++n) {
        const float level = std::fabs(part[n]);
        int32_t row = part[n] < 0 ? kSorted : 0;
        // Row 0 is for clipped samples, and each edge that the level doesn't exceed moves it one
        // further. 0.5 gets 1 here and 3 from the edges 0.891, 0.794 and 0.631, which makes row 4;
        // -0.5 gets row 13.
        row += level < kClipped;
        for (const float edge : kEdges) row += level <= edge;
        sorted[n] = row;
      }
      for (size_t n = 0; n < part.size(); ++n) ++counts[n % kTables][sorted[n]];
    }
    int clipped[2] = {};
    for (const auto& table : counts)
      for (int row = 0; row < 2 * kSorted; ++row) {
        const int level = row % kSorted, side = row / kSorted;
        if (level == 0) clipped[side] += table[row];
        // Clipped samples and the loudest others share the first bucket. Row 4 goes to bucket 3,
        // which has the label -8.0.
        const int bucket = std::max(level - 1, 0);
        // The negative side is mirrored: the buckets run from the loudest positive to the
        // quietest, then from the quietest negative to the loudest.
        statistics.buckets[side == 0 ? bucket : kBuckets - 1 - bucket] += table[row];
      }
    raise(&PEAKS::positive, Highest(channel, [](float sample) { return sample; }), clipped[0]);
    // With the sign turned around, the lowest sample gives the highest value.
    raise(&PEAKS::negative, Highest(channel, [](float sample) { return -sample; }), clipped[1]);
  }
}

std::string EFFECT_VOLUME_BUCKETS::status() {
  const std::lock_guard guard(lock_);
  // Read once, so that the percentages, the closing line and the clearing below agree even if the
  // parameter changes meanwhile.
  const bool cumulative = cumulative_;
  STRING_BUILDER text(3);
  text << "(audiofx) -- Amplitude statistics -----------------------------\n"
       << "Range, pos/neg, count,(%), ch1...n";
  for (int k = 0; k < kBuckets; ++k) {
    const bool positive = k < kLevels;
    // Negative buckets are stored from quiet to loud, so their labels are taken from the end.
    const std::string label = kLabels[positive ? k : kBuckets - 1 - k];
    text << (positive ? "\nPos" : "\nNeg") << std::string(7 - label.size(), ' ') << label
         << " dB: ";
    for (const CHANNEL& channel : channels_) {
      text << "\t " << channel.buckets[k];
      if (cumulative)
        text << "," << (channel.samples ? channel.buckets[k] * 100.0 / channel.samples : 0.0)
             << "%\t";
    }
  }
  text.set_precision(5);
  const auto peaks = [&text](const char* title, const PEAKS& peaks) {
    text << "(audiofx) Peak amplitude, " << title << ": pos=" << double{peaks.positive.peak}
         << " neg=" << double{peaks.negative.peak} << ".\n";
  };
  const auto clipped = [&text](const char* title, const PEAKS& peaks) {
    text << "(audiofx) Clipped samples, " << title << ": pos=" << peaks.positive.clipped
         << " neg=" << peaks.negative.clipped << ".\n";
  };
  text << "\n";
  peaks("period", period_);
  peaks("all   ", all_);
  clipped("period", period_);
  clipped("all   ", all_);
  text << "(audiofx) Max gain without clipping, all: " << max_multiplier() << ".\n"
       << (cumulative ? "(audiofx) -- End of statistics --------------------------------\n"
                      : "(audiofx) -- End of statistics (periodical counters reseted) --\n");
  // Only after the text is complete. The totals in all_ stay, and with them the maximum gain.
  if (!cumulative) {
    std::ranges::fill(channels_, CHANNEL());
    period_ = {};
  }
  return text.text();
}

std::string EFFECT_VOLUME_PEAK::parameter_names() const {
  return NumberedNames("peak-amplitude-ch", channels());
}

float EFFECT_VOLUME_PEAK::get_parameter(int param) const {
  if (param < 1 || param > static_cast<int>(peaks_.size())) return 0;
  const float peak = peaks_[param - 1];
  // Each reading returns the peak since the one before, so two readers would take peaks from each
  // other.
  peaks_[param - 1] = 0;
  return peak;
}

void EFFECT_VOLUME_PEAK::describe_parameter(int param, PARAMETER_INFO* info) const {
  // Leaves the info as it was when there is no such channel.
  if (param < 1 || param > channels()) return;
  *info = {};
  info->description = hxu_get_argument(param, parameter_names());
  info->bounded_below = true;
  info->output = true;
}

void EFFECT_VOLUME_PEAK::init(SAMPLE_BUFFER* sbuf) {
  bind(sbuf);
  // Peaks from an earlier binding are dropped.
  peaks_.assign(channels(), 0.0f);
}

void EFFECT_VOLUME_PEAK::process() {
  for (int c = 0; c < bound_channels(); ++c) {
    const float peak = Highest(samples(c), [](float sample) { return std::fabs(sample); });
    // Several periods may pass between two readings; the highest of them is kept.
    if (peak > peaks_[c]) peaks_[c] = peak;
  }
}

std::string EFFECT_DCFIND::parameter_names() const {
  return NumberedNames("result-offset-ch", channels());
}

void EFFECT_DCFIND::describe_parameter(int param, PARAMETER_INFO* info) const {
  *info = {};
  info->description = hxu_get_argument(param, parameter_names());
  info->output = true;
}

void EFFECT_DCFIND::process() {
  for (int c = 0; c < bound_channels(); ++c) {
    // Sum and count go on over all periods, so the result is the mean of everything heard so far.
    channels_[c].sum += sum_samples(samples(c), [](double sample) { return sample; });
    channels_[c].samples += samples(c).size();
  }
}

std::string EFFECT_DCFIND::status() {
  return (STRING_BUILDER(5) << "(audiofx) Optimal value for DC-adjust: " << dc_adjust_value(0)
                            << " (left), " << dc_adjust_value(1) << " (right).")
      .text();
}

float EFFECT_DCFIND::dc_adjust_value(int channel) const {
  // A channel that was never bound gives 0, as the right one does with a mono buffer.
  if (channel < 0 || channel >= static_cast<int>(channels_.size())) return 0;
  const int64_t count = channels_[channel].samples;
  // The mean with its sign turned around: a sum of 2 over 100 samples gives -0.02, which added to
  // each sample would centre them on 0.
  return count > 0 ? -channels_[channel].sum / count : 0;
}
