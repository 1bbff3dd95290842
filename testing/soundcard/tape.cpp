#include "soundcard/tape.h"

#include <cstdlib>
#include <cstring>

namespace soundcard {

void Recorder::Open(unsigned format_tag, unsigned bits, unsigned channels, unsigned rate) {
  Close();
  const char* path = std::getenv("SOUNDCARD_PLAYBACK");
  if (!path) return;
  file_ = std::fopen(path, "wb");
  if (!file_) {
    std::perror(path);
    return;
  }
  tag_ = format_tag;
  bits_ = bits;
  channels_ = channels;
  rate_ = rate;
  size_ = 0;
  WriteHeader();
}

void Recorder::WriteHeader() {
  const unsigned frame = channels_ * bits_ / 8;
  struct {
    char riff[4] = {'R', 'I', 'F', 'F'};
    uint32_t riff_size;
    char wave[8] = {'W', 'A', 'V', 'E', 'f', 'm', 't', ' '};
    uint32_t format_size = 16;
    uint16_t tag, channels;
    uint32_t rate, bytes_per_second;
    uint16_t frame, bits;
    char data[4] = {'d', 'a', 't', 'a'};
    uint32_t data_size;
  } header;
  static_assert(sizeof header == 44);
  header.riff_size = size_ + 36;
  header.tag = static_cast<uint16_t>(tag_);
  header.channels = static_cast<uint16_t>(channels_);
  header.rate = rate_;
  header.bytes_per_second = rate_ * frame;
  header.frame = static_cast<uint16_t>(frame);
  header.bits = static_cast<uint16_t>(bits_);
  header.data_size = size_;
  std::rewind(file_);
  std::fwrite(&header, sizeof header, 1, file_);
}

void Recorder::Write(const void* bytes, size_t size) {
  if (file_) size_ += static_cast<uint32_t>(std::fwrite(bytes, 1, size, file_));
}

void Recorder::Close() {
  if (!file_) return;
  WriteHeader();
  std::fclose(file_);
  file_ = nullptr;
}

void Source::Open() {
  frame_ = 0;
  samples_.clear();
  const char* path = std::getenv("SOUNDCARD_CAPTURE");
  std::FILE* file = path ? std::fopen(path, "rb") : nullptr;
  if (!file) return;
  char chunk[8];
  uint32_t size;
  std::fseek(file, 12, SEEK_SET);
  while (std::fread(chunk, 8, 1, file) == 1) {
    std::memcpy(&size, chunk + 4, sizeof size);
    if (std::memcmp(chunk, "data", 4) == 0) {
      samples_.resize(size / 2);
      samples_.resize(std::fread(samples_.data(), 2, samples_.size(), file));
      break;
    }
    if (std::memcmp(chunk, "fmt ", 4) == 0) {
      uint16_t format[2];
      if (std::fread(format, sizeof format, 1, file) == 1 && format[1] > 0) channels_ = format[1];
      size -= sizeof format;
    }
    std::fseek(file, size + size % 2, SEEK_CUR);
  }
  std::fclose(file);
}

int16_t Source::Next(unsigned channel, unsigned channels) {
  const size_t index = frame_ * channels_ + channel % channels_;
  if (channel + 1 == channels) ++frame_;
  return index < samples_.size() ? samples_[index] : 0;
}

bool WaitsForProgram() { return std::getenv("SOUNDCARD_PATIENT") != nullptr; }

double TrueRate(unsigned rate) {
  const char* ppm = std::getenv("SOUNDCARD_PPM");
  return rate * (1 + (ppm ? std::atof(ppm) : 0) / 1e6);
}

}  // namespace soundcard
