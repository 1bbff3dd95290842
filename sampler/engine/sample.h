// Sound files in memory, as the renderer wants them.
#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <vector>

/// Frames on either side of a sample that repeat its first or last one, so that interpolation reads
/// the neighbours of every frame, in both directions, without asking where the sample ends.
constexpr int SAMPLE_MARGIN = 2;

/// Interleaved stereo; every value is finite. `Sample{}` is the empty one, and a sample that is no
/// longer wanted is moved out of its lock before it is freed.
struct Sample {
  std::string filename = {};       // where it comes from, also before it is loaded
  std::vector<float> buffer = {};  // 2 * (count + 2 * SAMPLE_MARGIN) values, or none
  int count = 0;                   // frames
  /// Frames for each one played at the sample's own pitch: 1, unless it is so short that one can
  /// hear how its length was cut to whole frames.
  double speed = 1;
  int64_t file_frames = 0;
  int file_rate = 0;
  std::filesystem::file_time_type file_time = {};  // when the file was written

  /// The first frame, or null.
  const float* frames() const {
    return buffer.empty() ? nullptr : buffer.data() + 2 * SAMPLE_MARGIN;
  }
  /// How many frames the same sound has at that rate.
  int64_t count_at(int rate) const;
};

/// Whether anybody still waits for a sample. Whoever loads it asks often, and gives up when nobody
/// does.
using Wanted = std::function<bool()>;

/// Reads a mono or stereo file and converts it to that rate. Answers 0, or PATCH_SAMPLE_INVALID or
/// PATCH_ALLOC_FAIL, and then leaves the sample as it was. It takes its time, so load into a sample
/// of your own and swap. Any thread.
int sample_load_file(Sample& sample, const std::string& path, int rate, const Wanted& wanted);
/// The same for the frames that it holds, when the file is gone.
int sample_convert(Sample& sample, int rate, const Wanted& wanted);

/// Loads a file at the engine's rate and answers as above. `meanwhile` is called, unless that is
/// empty, at once and then every 10 ms until the file is there.
int sample_load_now(Sample& sample, const std::string& path,
                    const std::function<void()>& meanwhile);

/// A sample that is loaded beside everything else. Whoever wants it holds on to it.
struct ComingSample {
  std::atomic<bool> done = false;
  // The loader's own until then.
  Sample sample;
  int error = 0;  // as above
  int rate = 0;   // the engine's, when it began
};
/// Loads the sample's file, or else converts the frames that it brings. Gives up as soon as only
/// the caller holds it.
void sample_load(const std::shared_ptr<ComingSample>& coming);
/// The same in another thread. Short files come first.
std::shared_ptr<ComingSample> sample_load_later(Sample sample);
