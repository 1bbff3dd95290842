/*
 * Handles raw CD audio with a fixed format and fills the last sector with silence on closing.
 */
#include "formats/audioio-cdr.h"

CDRFILE::~CDRFILE() {
  if (is_open()) close();
}

void CDRFILE::open() {
  assign_audio_format({2, 44100, sfmt_s16_be, true});
  open_file("AUDIOIO-CDR: Can't open " + label(), "wb");
  set_length_in_samples(io_mode() == io_write ? 0 : file_->length() / frame_size());
  AUDIO_IO_SAMPLE_FILE::open();
}

void CDRFILE::close() {
  // 5000 bytes leave a rest of 296, so 2056 zero bytes follow. Whole sectors and empty files get
  // none.
  const int64_t rest = file_->length() % sectorsize;
  if (rest > 0 && (!is_untouched_ || io_mode() == io_readwrite)) {
    const std::string silence(sectorsize - rest, '\0');
    file_->seek_to_end();
    file_->write_bytes(silence.data(), static_cast<int64_t>(silence.size()));
  }
  AUDIO_IO_SAMPLE_FILE::close();
}
