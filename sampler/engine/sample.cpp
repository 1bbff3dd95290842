#include "sampler/engine/sample.h"

#include <sndfile.h>
#include <soxr.h>

#include <algorithm>
#include <chrono>
#include <climits>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <future>
#include <map>
#include <mutex>
#include <stdexcept>
#include <thread>

#include "sampler/engine/dsp.h"
#include "sampler/engine/patch.h"

namespace {

constexpr int64_t MOST_FRAMES = INT_MAX / 2;

/// Interleaved frames on their way into a sample.
struct Sound {
  int64_t frames() const { return static_cast<int64_t>(values.size()) / channels; }

  int channels = 2;
  std::vector<float> values = {};
};

void report(const std::string& message) {
  std::fprintf(stderr, "sample_load_file: %s\n", message.c_str());
}

/// With fractions: the file's frames are as many as they are.
double exact_count(const Sample& sample, int rate) {
  return static_cast<double>(rate) / sample.file_rate * static_cast<double>(sample.file_frames);
}

/// Says what there is no memory for.
void resize(std::vector<float>& buffer, int64_t size, const char* failure) {
  try {
    buffer.resize(size);
  } catch (const std::exception&) {
    report(failure);
    throw;
  }
}

int read_file(Sound& sound, int& rate, const std::string& path, const Wanted& wanted) {
  std::error_code ignored;  // A pipe might never end.
  if (!std::filesystem::is_regular_file(path, ignored)) return PATCH_SAMPLE_INVALID;
  SF_INFO info{};
  const std::unique_ptr<SNDFILE, decltype(&sf_close)> file(sf_open(path.c_str(), SFM_READ, &info),
                                                           sf_close);
  if (!file) return PATCH_SAMPLE_INVALID;
  if (info.channels > 2) {
    report("Data can't have more than 2 channels");
    return PATCH_SAMPLE_INVALID;
  }
  sound.channels = info.channels;
  // By pieces, since a damaged file may announce more than there is memory for.
  constexpr int PIECE = 1 << 16;
  std::vector<float>& values = sound.values;
  sf_count_t count = 0;
  do {
    if (!wanted()) return PATCH_SAMPLE_INVALID;
    const size_t size = values.size();
    resize(values, size + PIECE, "Unable to allocate space for samples!");
    count = sf_read_float(file.get(), &values[size], PIECE);
    values.resize(size + count);
  } while (count > 0);
  if (sound.frames() < info.frames) {
    report("Didn't read correct number of frames into memory... this is bad...");
  }
  // What isn't a number, or is as good as infinite, would spoil the whole mix.
  for (float& value : values) value = std::abs(value) < 1e9f ? value : 0;
  rate = info.samplerate;
  return 0;
}

/// The sound goes on beyond its edges, turned around the first or last frame: neither its level nor
/// its slope jumps there, which the converter would smear over what lies inside.
float continued(const Sound& sound, int64_t frame, int channel) {
  const auto value = [&](int64_t i) { return sound.values[i * sound.channels + channel]; };
  const int64_t last = sound.frames() - 1;
  if (frame >= 0 && frame <= last) return value(frame);
  if (last == 0) return value(0);
  const int64_t way = (frame < 0 ? -frame : frame) % (2 * last);
  return 2 * value(frame < 0 ? 0 : last) - value(std::min(way, 2 * last - way));
}

/// How many frames beyond an edge the converter gets: about as many as make whole frames, too,
/// afterwards, so that the sound keeps its place.
int edge_frames(double ratio) {
  constexpr int LEAST = 4096;
  const auto error = [ratio](int frames) { return std::abs(std::remainder(frames * ratio, 1)); };
  int best = LEAST;
  for (int frames = LEAST; frames < 2 * LEAST; ++frames) {
    if (error(frames) < error(best) - 1e-9) best = frames;
  }
  return best;
}

/// The whole sound in so many frames.
int convert(Sound& sound, int64_t frames, const Wanted& wanted) {
  if (frames == sound.frames()) return 0;
  const int channels = sound.channels;
  const double ratio = static_cast<double>(frames) / static_cast<double>(sound.frames());
  const int edge = edge_frames(ratio);
  const int64_t skipped = std::llround(edge * ratio), end = skipped + frames;
  Sound converted{channels};
  resize(converted.values, end * channels,
         "Couldn't malloc( ) output buffer, unable to samplerate convert");

  soxr_error_t error = nullptr;
  const soxr_quality_spec_t quality = soxr_quality_spec(SOXR_VHQ, 0);
  const std::unique_ptr<soxr, decltype(&soxr_delete)> converter(
      soxr_create(static_cast<double>(sound.frames()), static_cast<double>(frames), channels,
                  &error, nullptr, &quality, nullptr),
      soxr_delete);
  constexpr int PIECE = 1 << 14;  // stays in the processor's cache
  std::vector<float> beyond(PIECE * channels);
  int64_t from = -edge;
  for (int64_t done = 0; !error && done < end;) {
    if (!wanted()) return PATCH_SAMPLE_INVALID;
    const bool inside = from >= 0 && from + PIECE <= sound.frames();
    if (!inside) {
      for (int i = 0; i < PIECE * channels; ++i) {
        beyond[i] = continued(sound, from + i / channels, i % channels);
      }
    }
    size_t taken = 0, made = 0;
    error = soxr_process(converter.get(), inside ? &sound.values[from * channels] : beyond.data(),
                         PIECE, &taken, &converted.values[done * channels], end - done, &made);
    from += static_cast<int64_t>(taken);
    done += static_cast<int64_t>(made);
  }
  if (error) {
    report(std::string("Failed to resample (") + error + ")");
    return PATCH_SAMPLE_INVALID;
  }
  converted.values.erase(converted.values.begin(), converted.values.begin() + skipped * channels);
  sound = std::move(converted);
  return 0;
}

/// Gives the sample these frames at that rate, in stereo and with its margins.
int fill(Sample& sample, Sound& sound, int rate, const Wanted& wanted) {
  if (sound.frames() == 0) return PATCH_SAMPLE_INVALID;
  const int64_t count = sample.count_at(rate);
  if (count > MOST_FRAMES) return PATCH_ALLOC_FAIL;
  if (const int error = convert(sound, count, wanted); error != 0) return error;
  std::vector<float> buffer;
  resize(buffer, 2 * (count + 2 * SAMPLE_MARGIN),
         "Couldn't malloc( ) output buffer, unable to convert to stereo");
  for (int64_t i = 0; i < count + 2 * SAMPLE_MARGIN; ++i) {
    const int64_t frame = std::clamp<int64_t>(i - SAMPLE_MARGIN, 0, count - 1);
    const float* const from = &sound.values[frame * sound.channels];
    buffer[2 * i] = from[0];
    buffer[2 * i + 1] = from[sound.channels - 1];
  }
  sample.buffer = std::move(buffer);
  sample.count = static_cast<int>(count);
  const double exact = exact_count(sample, rate);
  const double audible = std::exp2(0.1 / 1200);  // a tenth of a cent
  sample.speed = exact < count * audible ? 1 : count / exact;
  return 0;
}

}  // namespace

int64_t Sample::count_at(int rate) const {
  return std::max<int64_t>(static_cast<int64_t>(exact_count(*this, rate)), 1);
}

int sample_load_file(Sample& sample, const std::string& path, int rate, const Wanted& wanted) try {
  Sound sound;
  Sample loaded{.filename = path};
  std::error_code ignored;
  loaded.file_time = std::filesystem::last_write_time(path, ignored);
  if (const int error = read_file(sound, loaded.file_rate, path, wanted); error != 0) return error;
  loaded.file_frames = sound.frames();
  const int error = fill(loaded, sound, rate, wanted);
  if (error == 0) sample = std::move(loaded);
  return error;
} catch (const std::exception&) {
  return PATCH_ALLOC_FAIL;
}

int sample_convert(Sample& sample, int rate, const Wanted& wanted) try {
  if (!sample.frames()) return PATCH_SAMPLE_INVALID;
  Sound sound{2, {sample.frames(), sample.frames() + 2 * sample.count}};
  return fill(sample, sound, rate, wanted);
} catch (const std::exception&) {
  return PATCH_ALLOC_FAIL;
}

int sample_load_now(Sample& sample, const std::string& path,
                    const std::function<void()>& meanwhile) {
  int error = 0, rate = 0;
  do {
    rate = ticks_get_samplerate();
    const auto loader =
        std::async([&] { error = sample_load_file(sample, path, rate, [] { return true; }); });
    using std::chrono::operator""ms;
    // Once for every file, so that what may happen then doesn't depend on who is faster.
    if (meanwhile) meanwhile();
    while (meanwhile && loader.wait_for(10ms) == std::future_status::timeout) meanwhile();
    loader.wait();
  } while (rate != ticks_get_samplerate());  // A driver has started meanwhile.
  return error;
}

// ---- Samples that come later

namespace {

/// Nobody waits for its threads, not even the end of the program, so each of them holds it, too.
struct Loader {
  std::mutex mutex;                                             // guards what follows
  std::multimap<uintmax_t, std::weak_ptr<ComingSample>> queue;  // by the file's size
  unsigned threads = 0;
};

/// The next one that is still wanted. Without any, the thread that asks has to end.
std::shared_ptr<ComingSample> next(Loader& loader) {
  const std::lock_guard lock(loader.mutex);
  while (!loader.queue.empty()) {
    const auto coming = loader.queue.extract(loader.queue.begin()).mapped().lock();
    if (coming) return coming;
  }
  --loader.threads;
  return nullptr;
}

}  // namespace

void sample_load(const std::shared_ptr<ComingSample>& coming) {
  const Wanted wanted = [&coming] { return coming.use_count() > 1; };
  Sample& sample = coming->sample;
  const int rate = coming->rate = ticks_get_samplerate();
  coming->error = sample_load_file(sample, std::string(sample.filename), rate, wanted);
  if (coming->error != 0 && sample.frames()) coming->error = sample_convert(sample, rate, wanted);
  coming->done = true;
}

std::shared_ptr<ComingSample> sample_load_later(Sample sample) {
  static const auto loader = std::make_shared<Loader>();
  std::error_code ignored;
  const uintmax_t size = std::filesystem::file_size(sample.filename, ignored);
  const auto coming = std::make_shared<ComingSample>();
  coming->sample = std::move(sample);

  const std::lock_guard lock(loader->mutex);
  loader->queue.emplace(size, coming);
  if (loader->threads < std::max(std::thread::hardware_concurrency(), 1u)) {
    ++loader->threads;
    std::thread([loader = loader] {
      while (const auto coming = next(*loader)) sample_load(coming);
    }).detach();
  }
  return coming;
}
