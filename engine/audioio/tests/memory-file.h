// A sound file that lives in memory, for tests of what stands in front of files.
#pragma once

#include <algorithm>
#include <cstring>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "audioio/audio-object.h"
#include "audioio/audioio-buffered.h"

/// The samples of the "files" by name: 32-bit floats, channels interleaved.
inline std::map<std::string, std::vector<float>>& Disk() {
  // Made at the first call and shared by all source files of the program, since the function is
  // inline. Asking for an unknown name creates an empty file.
  static std::map<std::string, std::vector<float>> disk;
  return disk;
}

class MEMORY_FILE : public AUDIO_OBJECT<MEMORY_FILE, AUDIO_IO_BUFFERED> {
 public:
  static constexpr const char* parameter_list = "label,option";

  explicit MEMORY_FILE(const std::string& name = "", int mode = io_read, int channels = 1) {
    set_label(name);
    set_io_mode(mode);
    assign_audio_format({channels, 44100, sfmt_f32_le, true});
    set_buffersize(4);
  }
  ~MEMORY_FILE() override {
    // Closed here, while this is still a MEMORY_FILE: in a base class's destructor, virtual calls
    // no longer reach it.
    if (is_open()) close();
  }

  /// Called before each transfer: may wait or throw.
  std::function<void()> before_transfer = [] {};
  /// When above 0, the file has a header that tells this rate.
  int header_rate = 0;

  std::string name() const override { return "Memory file"; }
  bool locked_audio_format() const override { return header_rate > 0; }
  bool finished() const override { return finished_; }
  std::string file_name() const override { return label(); }

  void open() override {
    if (header_rate > 0) set_samples_per_second(header_rate);
    // Has to come before the length is taken, so that a rewritten file starts at 0. Modes other
    // than io_write keep the samples.
    if (io_mode() == io_write) samples().clear();
    // Counted in frames: 20000 floats in 2 channels are 10000.
    set_length_in_samples(static_cast<int64_t>(samples().size()) / channels());
    AUDIO_IO_BUFFERED::open();
  }
  void seek_position() override { finished_ = false; }

  int read_samples(unsigned char* target, int frames) override {
    before_transfer();
    // With 10 frames in the file, a read of 4 at position 8 gives 2, and one at position 12 gives
    // 0 instead of -2.
    const int count =
        std::max<int>(0, std::min<int64_t>(frames, length_in_samples() - position_in_samples()));
    if (count > 0)
      std::memcpy(target, samples().data() + position_in_samples() * channels(),
                  static_cast<size_t>(count) * frame_size());
    // A read that ends exactly at the end doesn't finish the file; the next one, which comes up
    // short, does.
    finished_ = count < frames;
    return count;
  }
  void write_samples(const unsigned char* source, int frames) override {
    before_transfer();
    if (frames == 0) return;
    const size_t end = (position_in_samples() + frames) * channels();
    // Only ever grows, so a write in the middle replaces samples and keeps the rest. A write
    // beyond the end leaves zeros in between.
    if (samples().size() < end) samples().resize(end);
    std::memcpy(samples().data() + position_in_samples() * channels(), source,
                static_cast<size_t>(frames) * frame_size());
  }

 private:
  std::vector<float>& samples() const { return Disk()[label()]; }

  bool finished_ = false;
};

/// first, first + step, ...
inline std::vector<float> Ramp(int count, float first = 1, float step = 1) {
  std::vector<float> ramp(count);
  // Counts in units of 1/65536, so whole numbers below 2^24 stay exact and can be compared with
  // ==.
  for (int i = 0; i < count; ++i) ramp[i] = (first + step * static_cast<float>(i)) / 65536;
  return ramp;
}

/// One channel of a buffer.
inline std::vector<float> Samples(const SAMPLE_BUFFER& buffer, int channel = 0) {
  const float* samples = buffer.buffer[channel].get();
  return {samples, samples + buffer.length_in_samples()};
}

inline void Append(std::vector<float>& to, const std::vector<float>& samples) {
  // The two must be different vectors: insert can't take a range from the vector that it grows.
  to.insert(to.end(), samples.begin(), samples.end());
}

/// A mono buffer that holds these samples.
inline SAMPLE_BUFFER Buffer(const std::vector<float>& samples) {
  SAMPLE_BUFFER buffer(static_cast<int>(samples.size()), 1);
  std::copy(samples.begin(), samples.end(), buffer.buffer[0].get());
  return buffer;
}
