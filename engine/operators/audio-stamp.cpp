/*
 * Copies audio into stamps and out of them, directly or through a server that finds them by id.
 * The server holds weak references and locks one for the length of a copy, so that the buffer
 * can't vanish halfway.
 */
#include "operators/audio-stamp.h"

namespace {

void Copy(const SAMPLE_BUFFER& source, SAMPLE_BUFFER& target) {
  // Must come first, so that every channel of the source has a match.
  target.set_number_of_channels(source.number_of_channels());
  target.copy_matching_channels(source);
}

}  // namespace

void AUDIO_STAMP::store_stamp(const SAMPLE_BUFFER* source) { Copy(*source, *stamp_); }
void AUDIO_STAMP::fetch_stamp(SAMPLE_BUFFER* target) const { Copy(*stamp_, *target); }

void AUDIO_STAMP::reserve_stamp(const SAMPLE_BUFFER& like) { stamp_->reserve_like(like); }

void AUDIO_STAMP_SERVER::register_stamp(AUDIO_STAMP* stamp) {
  // A plain insert() would keep the old stamp under a repeated id.
  stamps_.insert_or_assign(stamp->id(), stamp->stamp_);
}

void AUDIO_STAMP_SERVER::fetch_stamp(int id, SAMPLE_BUFFER* target) const {
  const auto found = stamps_.find(id);
  if (const auto stamp = found == stamps_.end() ? nullptr : found->second.lock())
    Copy(*stamp, *target);
  else
    target->silence();
}

void AUDIO_STAMP_CLIENT::fetch_stamp(SAMPLE_BUFFER* target) const {
  if (server_)
    server_->fetch_stamp(id_, target);
  else
    target->silence();
}
