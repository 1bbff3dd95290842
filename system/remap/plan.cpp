#include "system/remap/plan.h"

#include <algorithm>
#include <stdexcept>
#include <string>

namespace {

[[noreturn]] void refuse() { throw std::runtime_error("damaged index"); }

}  // namespace

Plan::Plan(Device& device, const Superblock& super)
    : super_(super), physmap_(super.nblocks, FREE), places_(super.nblocks) {
  physmap_[0] = 0;
  if (super.block0 != 0) claim(super.block0, 0);
  const bool all_placed = super.nextgroup == NO_BLOCK;
  group_ = SIZE_MAX;
  std::vector<int32_t> words(super.bsize / 4);
  for (int32_t block = super.indexhead; block != NO_BLOCK; block = words[0]) {
    // At the end the index blocks are cleared one by one, the last one first.
    if (block == 0 && all_placed) break;
    claim(block, super.nblocks + index_.size());
    device.read(uint64_t(super.bsize) * block, std::as_writable_bytes(std::span(words)));
    if (block == super.nextgroup) group_ = index_.size();
    index_.push_back({block, block, chunks_.size()});
    if (!all_placed) load_chunks(words);
  }
  if (all_placed) group_ = index_.size();
  if (group_ == SIZE_MAX) refuse();
}

void Plan::claim(int32_t block, Content content) {
  if (block >= super_.nblocks)
    throw std::runtime_error("block " + std::to_string(block) + " lies beyond the image's end");
  if (block < 0 || !is_free(block)) refuse();
  physmap_[block] = content;
}

void Plan::load_chunks(const std::vector<int32_t>& words) {
  const int32_t end = static_cast<int32_t>(words.size());
  for (int32_t at = 1; at + HEADER_WORDS < end;) {
    const int32_t first = words[at], count = words[at + 1];
    if (count == 0) break;
    at += HEADER_WORDS;
    const int32_t lowest = chunks_.empty() ? 1 : chunks_.back().first + chunks_.back().count;
    if (count < 0 || count > end - at || first < lowest || first > super_.nblocks - count) refuse();
    chunks_.push_back({first, count, static_cast<uint32_t>(index_.size() - 1), at * 4});
    for (int32_t logical = first; logical < first + count; ++logical) {
      places_[logical] = words[at++];
      claim(places_[logical], logical);
      if (group_ == SIZE_MAX && places_[logical] != logical) refuse();  // of a group that is done
    }
  }
}

std::span<const Plan::Chunk> Plan::chunks_of_group() const {
  const size_t begin = index_[group_].chunks;
  const size_t end = group_ + 1 < index_.size() ? index_[group_ + 1].chunks : chunks_.size();
  return std::span(chunks_).subspan(begin, end - begin);
}

int32_t Plan::first_of_group() const {
  const auto chunks = chunks_of_group();
  return chunks.empty() ? 0 : chunks[0].first;
}

std::vector<int32_t> Plan::index_blocks() const {
  std::vector<int32_t> blocks;
  for (const IndexBlock& ip : index_) blocks.push_back(ip.block);
  return blocks;
}

bool Plan::is_available(int32_t block) const {
  return is_free(block) && !reserved_.contains(block) && !reserved2_.contains(block);
}

int32_t Plan::alloc_temp() {
  while (cursor_ < super_.nblocks && !is_available(cursor_)) ++cursor_;
  if (cursor_ == super_.nblocks) throw std::runtime_error("cannot allocate temporary block");
  reserved2_.insert(cursor_);
  return cursor_++;
}

void Plan::vacate(int32_t block) {
  physmap_[block] = FREE;
  reserved2_.insert(block);
  lowest_free_ = std::min(lowest_free_, block);
}

void Plan::put(Content content, int32_t block) {
  physmap_[block] = content;
  if (content == 0) {
    super_.block0 = block;
  } else if (content >= static_cast<Content>(super_.nblocks)) {
    moved_.push_back(content - super_.nblocks);
    index_[moved_.back()].newblock = block;
  } else {
    const auto logical = static_cast<int32_t>(content);
    places_[logical] = block;
    const auto behind =
        std::upper_bound(chunks_.begin(), chunks_.end(), logical,
                         [](int32_t value, const Chunk& chunk) { return value < chunk.first; });
    const Chunk& chunk = behind[-1];
    logs_.fixrec.push_back(
        {index_[chunk.index_block].block, chunk.offset + (logical - chunk.first) * 4, block});
  }
}

void Plan::plan_group() {
  logs_ = {};
  reserved_.clear();
  reserved2_.clear();
  moved_.clear();
  while (lowest_free_ < super_.nblocks && !is_free(lowest_free_)) ++lowest_free_;
  cursor_ = lowest_free_;

  std::vector<int32_t> targets;
  for (const Chunk& chunk : chunks_of_group()) {
    for (int32_t i = 0; i < chunk.count; ++i) targets.push_back(chunk.first + i);
  }
  reserved_.insert(targets.begin(), targets.end());

  // What the group itself has on its targets is parked.
  for (const int32_t target : targets) {
    const int32_t place = places_[target];
    if (place == target || !reserved_.contains(place)) continue;
    const int32_t temporary = alloc_temp();
    logs_.moverec0.push_back({place, temporary});
    vacate(place);
    physmap_[temporary] = target;
    places_[target] = temporary;
  }

  for (const int32_t target : targets) {
    const int32_t place = places_[target];
    if (place == target) continue;
    logs_.moverec1.push_back({place, target});
    const Content occupant = physmap_[target];
    put(target, target);
    if (occupant == FREE) {
      vacate(place);
    } else if (occupant < static_cast<Content>(super_.nblocks) && is_available(occupant)) {
      logs_.moverec0.push_back({target, static_cast<int32_t>(occupant)});
      vacate(place);
      put(occupant, static_cast<int32_t>(occupant));
    } else {
      const int32_t temporary = alloc_temp();
      logs_.moverec0.push_back({target, temporary});
      logs_.moverec2.push_back({temporary, place});
      put(occupant, place);
    }
  }

  for (const uint32_t i : moved_) {
    if (i > 0) logs_.fixrec.push_back({index_[i - 1].block, 0, index_[i].newblock});
  }
  for (const uint32_t i : moved_) index_[i].block = index_[i].newblock;

  ++group_;
  super_.indexhead = index_[0].block;
  // The last group stays the next one until the holes are cleared.
  super_.nextgroup = index_[std::min(group_, index_.size() - 1)].block;
  store_logs();
}

void Plan::store_logs() {
  Logs::for_each(logs_, [&](int log, const auto& records) {
    const size_t bytes = std::as_bytes(std::span(records)).size();
    // Ten slots are enough: a group has less than `bsize` / 4 blocks, with two records each at
    // most.
    for (size_t i = 0; i * super_.bsize < bytes; ++i) super_.logblocks[log][i] = alloc_temp();
    super_.logcount[log] = static_cast<int32_t>(records.size());
  });
}
