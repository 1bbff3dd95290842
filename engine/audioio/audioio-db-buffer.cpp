/*
 * Passes sample buffers from one thread to another through a ring, in which each side moves its
 * own pointer and equal pointers mean that it is empty.
 */
#include "audioio/audioio-db-buffer.h"

#include <utility>

AUDIO_IO_DB_BUFFER::AUDIO_IO_DB_BUFFER(int count, int buffersize, int channels)
    : buffersize_rep(buffersize), channels_(channels) {
  slots_.reserve(count);
  for (int i = 0; i < count; ++i) slots_.push_back({SAMPLE_BUFFER(buffersize, channels), 0});
}

void AUDIO_IO_DB_BUFFER::reset() {
  readptr_.set(0);
  writeptr_.set(0);
  finished_.set(0);
  gap_ = 0;
}

void AUDIO_IO_DB_BUFFER::advance_write_pointer() {
  // The gap has to be in the slot before the pointer moves, since the other thread may read the
  // slot from then on.
  slots_[writeptr_.get()].gap = std::exchange(gap_, 0);
  writeptr_.set(next(writeptr_.get()));
}

bool AUDIO_IO_DB_BUFFER::skip(int samples) { return std::exchange(gap_, gap_ + samples) == 0; }

int64_t AUDIO_IO_DB_BUFFER::take_gap() {
  return std::exchange(read_space() > 0 ? slots_[readptr_.get()].gap : gap_, 0);
}

int AUDIO_IO_DB_BUFFER::read_space() const {
  // Negative once the writer has wrapped round: with 8 slots, writing at 2 and reading at 6, -4 +
  // 8 = 4 are full and 3 are free.
  const int space = writeptr_.get() - readptr_.get();
  return space >= 0 ? space : space + static_cast<int>(slots_.size());
}

int AUDIO_IO_DB_BUFFER::write_space() const {
  return static_cast<int>(slots_.size()) - 1 - read_space();
}
