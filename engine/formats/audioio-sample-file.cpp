#include "formats/audioio-sample-file.h"

#include <algorithm>

#include "base/vmr-fileio-mmap.h"
#include "base/vmr-fileio-stream.h"

void AUDIO_IO_SAMPLE_FILE::open_file(const std::string& problem, const char* write_mode,
                                     bool use_mmap) {
  const char* purpose = " for reading.";
  if (io_mode() == io_read && use_mmap) {
    file_ = std::make_unique<VMR_FILE_IO_MMAP>();
    file_->open_path(label(), "rb");
  } else {
    file_ = std::make_unique<VMR_FILE_IO_STREAM>();
    if (io_mode() == io_read) {
      file_->open_path(label(), "rb");
    } else if (io_mode() == io_write) {
      purpose = " for writing.";
      file_->open_path(label(), write_mode);
    } else {
      purpose = " for read&write.";
      file_->open_path(label(), "r+b");
      if (file_->mode().empty()) file_->open_path(label(), "w+b");
    }
  }
  if (file_->is_ready()) return;
  file_.reset();
  throw SETUP_ERROR(SETUP_ERROR::io_mode, problem + purpose);
}

void AUDIO_IO_SAMPLE_FILE::close_file() {
  if (file_) file_->close();
  file_.reset();
}

void AUDIO_IO_SAMPLE_FILE::check_format(const std::string& section,
                                        const VMR_AUDIO_FORMAT& format) {
  if (format.channels() < 1 || format.channels() > kMaxChannels || format.bytes_per_sample() == 0 ||
      format.samples_per_second() < 1)
    throw SETUP_ERROR(SETUP_ERROR::unexpected,
                      section + "Invalid number of channels, sample format or sample rate.");
}

void AUDIO_IO_SAMPLE_FILE::seek_position() {
  if (is_open()) {
    file_->seek_to(data_start_ + position_in_samples() * frame_size());
    finished_ = false;
  }
  AUDIO_IO_BUFFERED::seek_position();
}

int AUDIO_IO_SAMPLE_FILE::read_samples(unsigned char* target, int frames) {
  int64_t bytes = static_cast<int64_t>(frames) * frame_size();
  if (data_end_ > 0) bytes = std::clamp<int64_t>(data_end_ - file_->position(), 0, bytes);
  file_->read_bytes(target, bytes);
  const int count = static_cast<int>(file_->last_transfer_size() / frame_size());
  finished_ = count < frames;
  return count;
}

void AUDIO_IO_SAMPLE_FILE::write_samples(const unsigned char* source, int frames) {
  const int64_t bytes = static_cast<int64_t>(frames) * frame_size();
  file_->write_bytes(source, bytes);
  finished_ = file_->last_transfer_size() < bytes;
}
