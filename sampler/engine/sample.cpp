#include "sampler/engine/sample.h"

#include <samplerate.h>
#include <sndfile.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <climits>
#include <cmath>
#include <cstdio>
#include <future>
#include <memory>
#include <stdexcept>
#include <thread>

#include "sampler/engine/dsp.h"

namespace {

/// Interleaved frames on their way into a sample.
struct Sound {
  int64_t frames() const { return static_cast<int64_t>(values.size()) / channels; }

  int channels = 2;
  std::vector<float> values = {};
};

void report(const std::string& message) {
  std::fprintf(stderr, "sample_load_file: %s\n", message.c_str());
}

bool resize(std::vector<float>& buffer, int64_t size, const char* failure) {
  try {
    buffer.resize(size);
    return true;
  } catch (const std::exception&) {
    report(failure);
    return false;
  }
}

/// Answers the file's rate, or -1.
int read_file(Sound& sound, const std::string& path) {
  SF_INFO info{};
  const std::unique_ptr<SNDFILE, decltype(&sf_close)> file(sf_open(path.c_str(), SFM_READ, &info),
                                                           sf_close);
  if (!file) return -1;
  if (info.channels > 2) {
    report("Data can't have more than 2 channels");
    return -1;
  }
  sound.channels = info.channels;
  // By pieces, since a damaged file may announce more than there is memory for.
  constexpr int PIECE = 1 << 16;
  std::vector<float>& values = sound.values;
  sf_count_t count = 0;
  do {
    const size_t size = values.size();
    if (!resize(values, size + PIECE, "Unable to allocate space for samples!")) return -1;
    count = sf_read_float(file.get(), &values[size], PIECE);
    values.resize(size + count);
  } while (count > 0);
  if (sound.frames() < info.frames) {
    report("Didn't read correct number of frames into memory... this is bad...");
  }
  // What isn't a number, or is as good as infinite, would spoil the whole mix.
  for (float& value : values) value = std::abs(value) < 1e9f ? value : 0;
  return info.samplerate;
}

int convert(Sound& sound, int old_rate, int new_rate) {
  if (old_rate == new_rate || sound.frames() == 0) return 0;
  const double ratio = static_cast<double>(new_rate) / old_rate;
  Sound converted{sound.channels};
  const auto frames = static_cast<int64_t>(ratio * static_cast<double>(sound.frames()));
  if (!resize(converted.values, frames * sound.channels,
              "Couldn't malloc( ) output buffer, unable to samplerate convert")) {
    return -1;
  }
  SRC_DATA data{};
  data.data_in = sound.values.data();
  data.data_out = converted.values.data();
  data.input_frames = sound.frames();
  data.output_frames = frames;
  data.src_ratio = ratio;
  if (const int error = src_simple(&data, SRC_SINC_BEST_QUALITY, sound.channels); error != 0) {
    report(std::string("Failed to resample (") + src_strerror(error) + ")");
    return -1;
  }
  converted.values.resize(data.output_frames_gen * sound.channels);
  sound = std::move(converted);
  return 0;
}

/// Gives the sample these frames in stereo, with its margins. Without frames it fails.
int fill(Sample& sample, const Sound& sound) {
  const int64_t count = sound.frames();
  std::vector<float> buffer;
  if (count == 0 || count > INT_MAX / 2 ||
      !resize(buffer, 2 * (count + 2 * SAMPLE_MARGIN),
              "Couldn't malloc( ) output buffer, unable to convert to stereo")) {
    return -1;
  }
  for (int64_t i = 0; i < count + 2 * SAMPLE_MARGIN; ++i) {
    const int64_t frame = i - SAMPLE_MARGIN;
    const float* const from =
        &sound.values[frame < 0 || frame >= count ? 0 : frame * sound.channels];
    buffer[2 * i] = from[0];
    buffer[2 * i + 1] = from[sound.channels - 1];
  }
  sample.buffer = std::move(buffer);
  sample.count = static_cast<int>(count);
  return 0;
}

}  // namespace

int sample_load_file(Sample& sample, const std::string& path, int rate) {
  Sound sound;
  const int file_rate = read_file(sound, path);
  if (file_rate < 0 || convert(sound, file_rate, rate) != 0 || fill(sample, sound) != 0) return -1;
  sample.filename = path;
  return 0;
}

std::vector<Sample> sample_load_files(const std::vector<std::string>& paths,
                                      const std::function<void()>& meanwhile) {
  const int rate = ticks_get_samplerate();
  std::vector<Sample> samples(paths.size());
  const int count = static_cast<int>(paths.size());
  on_all_cores(
      count, [&](int i) { sample_load_file(samples[i], paths[i], rate); }, meanwhile);
  // A driver may have started meanwhile.
  if (const int new_rate = ticks_get_samplerate(); new_rate != rate) {
    on_all_cores(count, [&](int i) {
      if (samples[i].frames() && sample_convert(samples[i], rate, new_rate) != 0) samples[i] = {};
    });
  }
  return samples;
}

int sample_convert(Sample& sample, int old_rate, int new_rate) {
  Sound sound{2, {sample.frames(), sample.frames() + 2 * sample.count}};
  if (convert(sound, old_rate, new_rate) != 0) return -1;
  return fill(sample, sound);
}

void on_all_cores(int count, const std::function<void(int)>& work,
                  const std::function<void()>& meanwhile) {
  std::atomic<int> next = 0;
  const auto take = [&] {
    for (int i = next++; i < count; i = next++) work(i);
  };
  const int cores = std::max(static_cast<int>(std::thread::hardware_concurrency()), 1);
  std::vector<std::future<void>> workers(std::min(count, cores));
  for (auto& worker : workers) worker = std::async(take);
  for (auto& worker : workers) {
    using std::chrono::operator""ms;
    while (meanwhile && worker.wait_for(10ms) == std::future_status::timeout) meanwhile();
    worker.wait();
  }
}
