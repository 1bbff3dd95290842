// What tests of files share: sound as plain arrays, read and written the way the engine does it.
#pragma once

#include <gmock/gmock.h>

#include <cmath>
#include <memory>
#include <string>
#include <vector>

#include "audioio/audioio.h"
#include "support/command.h"

/// One array per channel.
using SOUND = std::vector<std::vector<float>>;

/// One 16-bit step from sample to sample, up in one channel and down in the next.
inline SOUND Ramp(int channels, int length) {
  SOUND sound(channels, std::vector<float>(length));
  for (int c = 0; c < channels; ++c)
    for (int i = 0; i < length; ++i)
      sound[c][i] = c % 2 ? static_cast<float>(i + 1) / -32768 : static_cast<float>(i + 1) / 32767;
  return sound;
}

inline SOUND Sine(int channels, int length, double frequency, int rate = 44100) {
  SOUND sound(channels, std::vector<float>(length));
  for (auto& channel : sound)
    for (int i = 0; i < length; ++i)
      channel[i] = static_cast<float>(0.5 * std::sin(2 * M_PI * frequency * i / rate));
  return sound;
}

/// Sets an object up as the chain setup does.
template <typename Object>
std::unique_ptr<Object> Make(const std::string& name, int mode,
                             const VMR_AUDIO_FORMAT& format = {2, 44100,
                                                               VMR_AUDIO_FORMAT::sfmt_s16_le, true},
                             int buffersize = 1024) {
  auto object = std::make_unique<Object>();
  object->set_parameter(1, name);
  object->set_io_mode(mode);
  object->assign_audio_format(format);
  object->set_buffersize(buffersize);
  return object;
}

inline void Write(AUDIO_IO& object, const SOUND& sound, int blocksize = 1024) {
  const int length = static_cast<int>(sound[0].size());
  for (int start = 0; start < length; start += blocksize) {
    SAMPLE_BUFFER buffer(std::min(blocksize, length - start), static_cast<int>(sound.size()));
    for (size_t c = 0; c < sound.size(); ++c)
      std::copy_n(&sound[c][start], buffer.length_in_samples(), buffer.buffer[c].get());
    object.write_buffer(&buffer);
  }
}

/// Until the object is finished or `limit` samples were read.
inline SOUND Read(AUDIO_IO& object, size_t limit = 10'000'000) {
  SOUND sound(object.channels());
  SAMPLE_BUFFER buffer(0, object.channels());
  while (!object.finished() && sound[0].size() < limit) {
    object.read_buffer(&buffer);
    for (size_t c = 0; c < sound.size(); ++c)
      sound[c].insert(sound[c].end(), buffer.buffer[c].get(),
                      buffer.buffer[c].get() + buffer.length_in_samples());
  }
  return sound;
}

/// The message of the error that open() throws; empty without one.
inline std::string OpenError(AUDIO_IO& object) {
  try {
    object.open();
  } catch (const AUDIO_IO::SETUP_ERROR& error) {
    EXPECT_FALSE(object.is_open());
    return error.message();
  }
  return "";
}

/// But for what conversions round.
inline testing::AssertionResult IsSame(const SOUND& a, const SOUND& b, double tolerance = 1e-5) {
  if (a.size() != b.size() || a[0].size() != b[0].size())
    return testing::AssertionFailure() << a.size() << " x " << a[0].size() << " samples, not "
                                       << b.size() << " x " << b[0].size();
  for (size_t c = 0; c < a.size(); ++c)
    for (size_t i = 0; i < a[c].size(); ++i)
      if (!(std::abs(a[c][i] - b[c][i]) <= tolerance))
        return testing::AssertionFailure()
               << "sample " << i << " of channel " << c << " is " << a[c][i] << ", not " << b[c][i];
  return testing::AssertionSuccess();
}

/// From the first to the last sample above a twentieth of the full scale.
inline int LoudLength(const std::vector<float>& samples) {
  int first = -1, last = -1;
  for (int i = 0; i < static_cast<int>(samples.size()); ++i) {
    if (std::abs(samples[i]) < 0.05f) continue;
    if (first < 0) first = i;
    last = i;
  }
  return last - first + 1;
}

/// In Hz, from the times at which a wave louder than a twentieth of the full scale rises.
inline double Frequency(const std::vector<float>& samples, int rate) {
  int count = 0, first = 0, last = 0;
  bool low = false;
  for (int i = 0; i < static_cast<int>(samples.size()); ++i) {
    if (samples[i] < -0.05f) low = true;
    if (!low || samples[i] < 0.05f) continue;
    low = false;
    last = i;
    if (count++ == 0) first = i;
  }
  return count < 2 ? 0 : static_cast<double>(count - 1) * rate / (last - first);
}

/// The output of a command that must succeed.
inline std::string Output(const std::string& command) {
  const house::Outcome outcome = house::Run(command);
  EXPECT_EQ(outcome.status, 0) << command << "\n" << outcome.output;
  return outcome.output;
}
