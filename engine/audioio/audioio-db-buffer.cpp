#include "audioio/audioio-db-buffer.h"

AUDIO_IO_DB_BUFFER::AUDIO_IO_DB_BUFFER(int count, int buffersize, int channels) {
  sbufs_.reserve(count);
  for (int i = 0; i < count; ++i) sbufs_.emplace_back(buffersize, channels);
}

void AUDIO_IO_DB_BUFFER::reset() {
  readptr_.set(0);
  writeptr_.set(0);
  finished_.set(0);
}

int AUDIO_IO_DB_BUFFER::read_space() const {
  const int space = writeptr_.get() - readptr_.get();
  return space >= 0 ? space : space + static_cast<int>(sbufs_.size());
}

int AUDIO_IO_DB_BUFFER::write_space() const {
  return static_cast<int>(sbufs_.size()) - 1 - read_space();
}
