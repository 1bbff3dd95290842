/*
 * Carries out a Relocation in one sweep over the zones, from the first to the last. `run` only
 * reserves buffers: one for the content that a zone is to get, one for the content that it would
 * lose. The copying happens in `flush`, which reads what is reserved before it writes. The maps
 * are updated with each transfer, so they tell what lies where, with 0 for a free block. When
 * buffers run short, `make_space` flushes, then writes ahead of turn, and at last parks content in
 * free blocks.
 */
#include "system/blocksettle/mover.h"

#include <algorithm>
#include <utility>

#include "system/blocksettle/failure.h"

namespace {

/// A zone takes up to two buffers, and its turn comes only when more than that are free.
constexpr size_t RESERVE = 3;

}  // namespace

Mover::Mover(Relocation relocation, int first_zone, int64_t pool_size, int verbose,
             Display& display)
    : n2d_map_(std::move(relocation.n2d_map)),
      d2n_map_(std::move(relocation.d2n_map)),
      owners_(std::move(relocation.owners)),
      first_zone_(first_zone),
      verbose_(verbose),
      display_(display) {
  // With more buffers than zones the rest would stay free.
  const int64_t most = n2d_map_.size();
  // A pool size of 4 becomes 20, and one of 5000 for 1000 zones becomes 1020.
  pool_ = allocate<Buffer>(std::clamp(pool_size, SMALLEST_POOL, SMALLEST_POOL + most),
                           "Unable to allocate buffer pool.");
  constexpr char SET_FAILURE[] = "Unable to allocate pool select set";
  buffer_of_ = allocate<Buffer*>(n2d_map_.size(), SET_FAILURE);
  // Both lists get room for the whole pool now, so that filling them needs no more memory in the
  // midst of the move.
  selected_ = free_buffers_ = allocate<Buffer*>(pool_.size(), SET_FAILURE);
  std::ranges::transform(pool_, free_buffers_.begin(), [](Buffer& buffer) { return &buffer; });
}

MoveStatistics Mover::run(CheckedDevice* device) {
  device_ = device;
  if (verbose_ >= 1) display_.progress("Relocating disk blocks - this could take a while.");
  const int zones = static_cast<int>(n2d_map_.size());
  for (int zone = first_zone_; zone < zones; ++zone) {
    // 1024 blocks of 1024 bytes make a megabyte, so zone 2048 reports 2 MB.
    if (verbose_ >= 1 && zone % 1024 == 0)
      display_.progress(text_of("Relocating : %d MB...", zone / 1024));
    if (free_buffers_.size() <= RESERVE) make_space();
    if (n2d_map_[zone] == zone) continue;

    // The buffer is looked for first: once its content has been read, `n2d_map_` has 0 for the
    // zone, as if nothing were to come. Say zones 5 and 9 change places: 5 takes a buffer for
    // itself and one for 9, and at 9 the latter just becomes output. The flush then reads both
    // blocks in one group and writes both in another.
    if (Buffer* const buffer = buffer_of_[zone]) {
      buffer->is_output = true;
      ++statistics_.read_aheads;
    } else if (n2d_map_[zone] != 0) {
      take_buffer(zone, true);
    }
    // What lies there now must be read before it is overwritten.
    const int displaced = d2n_map_[zone];
    if (displaced != 0 && !buffer_of_[displaced]) take_buffer(displaced, false);
  }
  flush();
  return statistics_;
}

// Needs a free buffer, which `run` sees to. Only the destination is noted; the block to read from
// is looked up in `n2d_map_` at the flush.
void Mover::take_buffer(int dest_zone, bool is_output) {
  Buffer* const buffer = free_buffers_.back();
  free_buffers_.pop_back();
  buffer->is_used = true;
  buffer->dest_zone = dest_zone;
  buffer->is_output = is_output;
  buffer->is_full = false;
  buffer_of_[dest_zone] = buffer;
}

void Mover::free_buffer(Buffer* buffer) {
  buffer->is_used = false;
  buffer_of_[buffer->dest_zone] = nullptr;
  free_buffers_.push_back(buffer);
}

template <typename Condition, typename Key>
void Mover::select(const Condition& condition, const Key& key) {
  selected_.clear();
  for (Buffer& buffer : pool_) {
    if (buffer.is_used && condition(buffer)) selected_.push_back(&buffer);
  }
  std::ranges::sort(selected_, {}, key);
}

// Reading comes first, for a zone about to be written may be the source of another buffer. Buffers
// that aren't output stay in the pool, full.
void Mover::flush() {
  select([](const Buffer& buffer) { return !buffer.is_full; },
         [this](const Buffer* buffer) { return n2d_map_[buffer->dest_zone]; });
  if (!selected_.empty()) read_selected();
  select([](const Buffer& buffer) { return buffer.is_output; }, &Buffer::dest_zone);
  if (!selected_.empty()) write_selected();
}

void Mover::read_selected() {
  if (verbose_ >= 2) display_.progress(text_of("Reading %zu blocks...", selected_.size()));
  for (const Buffer* buffer : selected_) display_.mark(n2d_map_[buffer->dest_zone], Mark::READING);
  display_.draw();
  for (Buffer* const buffer : selected_) {
    // Once read, the content has no block in the maps, and the block that it came from counts as
    // free.
    const int zone = buffer->dest_zone, block = std::exchange(n2d_map_[zone], 0);
    if (device_) device_->read_block(block, buffer->bytes, owners_[zone]);
    buffer->is_full = true;
    d2n_map_[block] = 0;
    display_.mark(block, Mark::FREE);
  }
  statistics_.reads += selected_.size();
  ++statistics_.read_groups;
}

void Mover::write_selected() {
  if (verbose_ >= 2) display_.progress(text_of("Saving: Writing %zu blocks...", selected_.size()));
  for (const Buffer* buffer : selected_) display_.mark(buffer->dest_zone, Mark::WRITING);
  display_.draw();
  for (Buffer* const buffer : selected_) {
    const int zone = buffer->dest_zone;
    if (device_) device_->write_block(zone, buffer->bytes, owners_[zone]);
    // Equal entries mark the zone as settled: `run` passes over it, and `force` doesn't take it
    // for a free block.
    n2d_map_[zone] = d2n_map_[zone] = zone;
    display_.mark(zone, Mark::DATA);
    free_buffer(buffer);
  }
  statistics_.writes += selected_.size();
  ++statistics_.write_groups;
}

// In a pool of 20, migration starts at 5 free buffers or fewer and forcing at 4 or fewer. Even
// with all 20 in use, forcing gives 5 back, which is more than RESERVE.
void Mover::make_space() {
  flush();
  if (free_buffers_.size() <= pool_.size() / 4) {
    migrate();
    flush();
  }
  if (free_buffers_.size() <= pool_.size() / 5) force();
}

void Mover::migrate() {
  int migrated = 0;
  for (Buffer& buffer : pool_) {
    // A zone with nothing left to rescue can be written ahead of its turn. The flush that follows
    // does so, and `run` later finds the zone settled.
    if (!buffer.is_used || d2n_map_[buffer.dest_zone] != 0) continue;
    buffer.is_output = true;
    ++migrated;
  }
  statistics_.migrations += migrated;
  if (verbose_ >= 2)
    display_.progress(
        text_of("Migrated %d rescued blocks%s", migrated, migrated == 0 ? "." : ": "));
}

/// Parks a quarter of the pool in free blocks, those from the device's end, which are overwritten
/// last.
void Mover::force() {
  display_.progress("Pool too full - forcing buffers...");
  // This comes after a flush, so the buffers left are full. Those with the highest destinations
  // are needed latest and go first: of 17 buffers, 12 stay and 5 are parked.
  select([](const Buffer&) { return true; }, &Buffer::dest_zone);
  const size_t rest = selected_.size() * 3 / 4;
  int block = static_cast<int>(n2d_map_.size());
  for (size_t i = selected_.size(); i-- > rest;) {
    Buffer* const buffer = selected_[i];
    // There is one: each buffer has left one behind.
    do {
      --block;
    } while (d2n_map_[block] != 0);
    if (device_) device_->write_block(block, buffer->bytes, owners_[buffer->dest_zone]);
    // The parked copy is now the content's source, and is read again like content that has yet to
    // be moved.
    n2d_map_[buffer->dest_zone] = block;
    d2n_map_[block] = buffer->dest_zone;
    display_.mark(block, Mark::DATA);
    free_buffer(buffer);
  }
  const size_t forced = selected_.size() - rest;
  statistics_.forces += forced;
  if (verbose_ >= 2) display_.progress(text_of(" %zu buffers recovered.", forced));
}
