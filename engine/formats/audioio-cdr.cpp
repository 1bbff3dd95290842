#include "formats/audioio-cdr.h"

CDRFILE::~CDRFILE() {
  if (is_open()) close();
}

void CDRFILE::open() {
  assign_audio_format({2, 44100, sfmt_s16_be, true});
  open_file("AUDIOIO-CDR: Can't open " + label(), "wb");
  set_length_in_samples(keeps_old_ ? 0 : file_->length() / frame_size());
  AUDIO_IO_SAMPLE_FILE::open();
}

void CDRFILE::close() {
  const int64_t rest = file_->length() % sectorsize;
  if (io_mode() != io_read && rest > 0 && !keeps_old_) {
    const std::string silence(sectorsize - rest, '\0');
    file_->seek_to_end();
    file_->write_bytes(silence.data(), static_cast<int64_t>(silence.size()));
  }
  close_file();
  AUDIO_IO_SAMPLE_FILE::close();
}
