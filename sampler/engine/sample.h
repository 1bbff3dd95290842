// Sound files in memory, as the renderer wants them.
#pragma once

#include <functional>
#include <string>
#include <vector>

/// Frames on either side of a sample that repeat its first one, so that interpolation reads the
/// neighbours of every frame, in both directions, without asking where the sample ends.
constexpr int SAMPLE_MARGIN = 2;

/// Interleaved stereo at the engine's rate; every value is finite. `Sample{}` is the empty one, and
/// a sample that is no longer wanted is moved out of its lock before it is freed.
struct Sample {
  std::vector<float> buffer;  // 2 * (count + 2 * SAMPLE_MARGIN) values, or none
  int count = 0;              // frames
  std::string filename;       // where they came from

  /// The first frame, or null.
  const float* frames() const {
    return buffer.empty() ? nullptr : buffer.data() + 2 * SAMPLE_MARGIN;
  }
};

/// Reads a mono or stereo file and converts it to that rate. Answers 0, or -1 and leaves the sample
/// as it was. It takes its time, so load into a sample of your own and swap. Several threads may
/// load at once.
int sample_load_file(Sample& sample, const std::string& path, int rate);

/// Reads files at the engine's rate, as below. One that can't be loaded gives an empty sample.
std::vector<Sample> sample_load_files(const std::vector<std::string>& paths,
                                      const std::function<void()>& meanwhile);

/// Converts the frames that it holds, for a file that is gone. Answers as above.
int sample_convert(Sample& sample, int old_rate, int new_rate);

/// Calls work(0) to work(count - 1) on all processor cores. Until they are done, it calls
/// `meanwhile`, unless that is empty, in this thread every 10 ms.
void on_all_cores(int count, const std::function<void(int)>& work,
                  const std::function<void()>& meanwhile = {});
