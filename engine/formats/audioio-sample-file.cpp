/*
 * Moves samples between memory and a file that holds them in one piece, from `data_start_` to
 * `data_end_` or the file's end. Opening an output leaves an old file as it is; the first write
 * with at least one frame in io_write empties it, writes the header and seeks again. Transfer
 * errors pass through check_file(), which stays silent once `finished_` is set, until a seek finds
 * the file usable again.
 */
#include "formats/audioio-sample-file.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "base/vmr-fileio-mmap.h"
#include "base/vmr-fileio-stream.h"

void AUDIO_IO_SAMPLE_FILE::open_file(const std::string& problem, const char* write_mode,
                                     bool use_mmap) {
  const bool reads = io_mode() == io_read;
  if (reads && use_mmap)
    file_ = std::make_unique<VMR_FILE_IO_MMAP>();
  else
    file_ = std::make_unique<VMR_FILE_IO_STREAM>();

  std::error_code ignored;
  is_untouched_ = reads || has_old_file();
  if (reads) {
    file_->open_path(label(), "rb");
  } else if (std::filesystem::is_fifo(label(), ignored)) {
    // Open for reading too, it would never tell that the other end has gone.
    file_->open_path(label(), "wb");
  } else {
    // "r+b" keeps the old content, which "w+b" would erase at once.
    file_->open_path(label(), is_untouched_ ? "r+b" : io_mode() == io_write ? write_mode : "w+b");
  }
  if (file_->is_ready()) return;
  file_.reset();
  throw SETUP_ERROR(SETUP_ERROR::io_mode, problem + (reads                   ? " for reading."
                                                     : io_mode() == io_write ? " for writing."
                                                                             : " for read&write."));
}

void AUDIO_IO_SAMPLE_FILE::open() {
  set_interleaved_channels(true);
  AUDIO_IO_BUFFERED::open();
}

void AUDIO_IO_SAMPLE_FILE::close() {
  close_file();
  AUDIO_IO_BUFFERED::close();
}

void AUDIO_IO_SAMPLE_FILE::close_file() {
  if (!file_) return;
  file_->close();
  // Comes after closing, so that an error that shows only then is still reported, and before the
  // file object goes.
  if (io_mode() != io_read) check_file();
  file_.reset();
}

void AUDIO_IO_SAMPLE_FILE::check_file() {
  if (finished_ || !file_->has_error()) return;
  finished_ = true;
  report_transfer_error(file_->error_text());
}

void AUDIO_IO_SAMPLE_FILE::renew_file() {
  if (io_mode() == io_read || !file_->has_error() || !file_->can_seek()) return;
  // What was already written stays. The header is written again only if the file ends before the
  // samples would begin.
  file_->open_path(label(), "r+b");
  if (file_->length() < data_start_) write_header();
}

void AUDIO_IO_SAMPLE_FILE::flush(bool) {
  file_->flush();
  check_file();
}

void AUDIO_IO_SAMPLE_FILE::seek_position() {
  if (is_open()) {
    renew_file();
    if (!file_->has_error()) finished_ = false;
    file_->seek_to(data_start_ + position_in_samples() * frame_size());
  }
  AUDIO_IO_BUFFERED::seek_position();
}

int AUDIO_IO_SAMPLE_FILE::read_samples(unsigned char* target, int frames) {
  int64_t bytes = static_cast<int64_t>(frames) * frame_size();
  // Keeps what lies behind the sound from being read as samples: with the end at 1000, position
  // 990 and frames of 4 bytes, 10 bytes are read and 2 frames count. Behind the end it is 0 bytes.
  if (data_end_ > 0) bytes = std::clamp<int64_t>(data_end_ - file_->position(), 0, bytes);
  file_->read_bytes(target, bytes);
  const int count = static_cast<int>(file_->last_transfer_size() / frame_size());
  check_file();
  finished_ = finished_ || count < frames;
  return count;
}

/// The system fills a gap with zeros, but those of unsigned samples are loud; and another program's
/// tags may lie behind the sound.
void AUDIO_IO_SAMPLE_FILE::silence_gap() {
  const int64_t place = file_->position();
  if (data_end_ > 0 ? place <= data_end_ : silent_byte() == 0) return;
  const int64_t length = file_->length();
  // Zeros are needed only over old bytes. With the sound's end at 1000, a file of 1128 bytes and a
  // write at 5000, they go from 1000 to 1128; any other silent byte goes up to 5000.
  const int64_t end = silent_byte() == 0 ? std::min(place, length) : place;
  int64_t at = data_end_ > 0 ? data_end_ : length;
  if (at >= end) return;
  const std::string silence(1 << 16, static_cast<char>(silent_byte()));
  file_->seek_to(at);
  for (; at < end; at += static_cast<int64_t>(silence.size()))
    file_->write_bytes(silence.data(), std::min<int64_t>(end - at, silence.size()));
  file_->seek_to(place);
}

void AUDIO_IO_SAMPLE_FILE::write_samples(const unsigned char* source, int frames) {
  // An empty write leaves the flag set, and so the old file whole.
  if (frames > 0 && std::exchange(is_untouched_, false) && io_mode() == io_write) {
    // By its name: the user may have put the old file into safety meanwhile.
    file_->open_path(label(), "w+b");
    write_header();
    // The file is now behind its new header, but the present position may be further on.
    seek_position();
  }
  if (frames > 0) silence_gap();
  file_->write_bytes(source, static_cast<int64_t>(frames) * frame_size());
  check_file();
}
