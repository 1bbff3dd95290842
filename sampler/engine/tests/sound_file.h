#pragma once

#include <sndfile.h>

#include <stdexcept>
#include <string>
#include <vector>

/// Writes interleaved frames to a file whose ending names its format: .wav with 32-bit floats, or
/// .flac. Answers its path.
inline std::string WriteSound(const std::string& path, const std::vector<float>& values,
                              int channels = 2, int rate = 44100) {
  SF_INFO info{};
  info.samplerate = rate;
  info.channels = channels;
  info.format =
      path.ends_with(".flac") ? SF_FORMAT_FLAC | SF_FORMAT_PCM_16 : SF_FORMAT_WAV | SF_FORMAT_FLOAT;
  SNDFILE* const file = sf_open(path.c_str(), SFM_WRITE, &info);
  const auto size = static_cast<sf_count_t>(values.size());
  if (!file || sf_write_float(file, values.data(), size) != size || sf_close(file) != 0) {
    throw std::runtime_error("Can't write " + path);
  }
  return path;
}
