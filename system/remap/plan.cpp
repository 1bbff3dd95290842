/*
 * Loads the chain of index blocks into memory and works out, one block group at a time, the moves
 * that bring image blocks to the device blocks of the same number. The constructor claims each
 * block it finds in use, so a double or stray reference ends the work before any planning.
 * plan_group() then changes only the model in memory: it fills the logs with moves and index fixes
 * and updates the superblock that belongs to them. The caller must take both before it plans the
 * next group, which starts with empty logs and builds on the places that this one leaves.
 */
#include "system/remap/plan.h"

#include <algorithm>
#include <fstream>
#include <new>
#include <stdexcept>
#include <string>

namespace {

[[noreturn]] void refuse() { throw std::runtime_error("damaged index"); }

/// Bytes that programs can still have. Linux promises more, and ends the program that uses it.
uint64_t available_memory() {
  std::ifstream meminfo("/proc/meminfo");
  uint64_t available = 0;
  std::string name, rest;
  for (uint64_t kilobytes; meminfo >> name >> kilobytes && std::getline(meminfo, rest);) {
    if (name == "MemAvailable:" || name == "SwapFree:") available += kilobytes << 10;
  }
  // Without figures the check in allocate() passes, and only a failing `make` reports a lack of
  // memory.
  return available ? available : UINT64_MAX;
}

/// Calls `make`, which takes so much memory.
template <typename Make>
void allocate(uint64_t bytes, const Make& make) try {
  if (bytes > available_memory()) throw std::bad_alloc();
  make();
} catch (const std::bad_alloc&) {
  // Reached from the check above as well as from `make`. The size is rounded up: 5,000,000 bytes
  // are reported as 5 MB.
  throw std::runtime_error("out of memory: " + std::to_string((bytes >> 20) + 1) +
                           " MB more are needed");
}

}  // namespace

Plan::Plan(Device& device, const Superblock& super) : super_(super) {
  allocate(super.nblocks / 8, [&] { used_.resize(super.nblocks); });
  used_[0] = true;
  group_ = SIZE_MAX;
  std::vector<int32_t> words(super.bsize / 4);
  // A chain that runs in a circle ends in claim(), which refuses a block the second time.
  for (int32_t block = super.indexhead; block != NO_BLOCK; block = words[0]) {
    claim(block);
    device.read(uint64_t(super.bsize) * block, std::as_writable_bytes(std::span(words)));
    if (block == super.nextgroup) group_ = index_.size();
    // load_chunks() takes the number of its index block from the end of `index_`, so this entry
    // must come first.
    index_.push_back({block, chunks_.size()});
    load_chunks(words);
  }
  if (group_ == SIZE_MAX) refuse();
  load_places(device);
  keep_superblocks_clear();
}

void Plan::claim(int32_t block) {
  if (block >= super_.nblocks)
    throw std::runtime_error("block " + std::to_string(block) + " lies beyond the image's end");
  // Block 0 counts as used from the start, so an index that names it is refused too.
  if (block < 0 || used_[block]) refuse();
  used_[block] = true;
}

void Plan::load_chunks(const std::vector<int32_t>& words) {
  const int32_t end = static_cast<int32_t>(words.size());
  for (int32_t at = 1; at + HEADER_WORDS < end;) {
    const int32_t first = words[at], count = words[at + 1];
    if (count == 0) break;
    at += HEADER_WORDS;
    // Chunks must ascend without overlap, on which the binary searches rely. The image's block 0
    // has its place in the superblock, so 1 is the lowest. Subtracting `count` from the limit,
    // rather than adding it to `first`, avoids an overflow.
    const int32_t lowest = chunks_.empty() ? 1 : chunks_.back().first + chunks_.back().count;
    if (count < 0 || count > end - at || first < lowest || first > super_.nblocks - count) refuse();
    chunks_.push_back(
        {first, count, static_cast<uint32_t>(index_.size() - 1), at * 4, first_index_});
    // Contents are numbered through: chunks of 3 and 5 entries get 1 to 3 and 4 to 8, and
    // `first_index_` ends at 9, the number of the first index block.
    first_index_ += count;
    at += count;
  }
}

void Plan::load_places(Device& device) {
  const uint64_t count = first_index_ + index_.size();
  allocate(Contents::bytes(count), [&] { contents_.emplace(count); });
  if (super_.block0 != 0) {
    claim(super_.block0);
    contents_->put(0, super_.block0);
  }
  std::vector<int32_t> places;
  for (size_t i = 0; i < index_.size(); ++i) {
    contents_->put(first_index_ + i, index_[i].block);
    for (const Chunk& chunk : chunks_of(i)) {
      places.resize(chunk.count);
      device.read(uint64_t(super_.bsize) * index_[i].block + chunk.offset,
                  std::as_writable_bytes(std::span(places)));
      for (int32_t j = 0; j < chunk.count; ++j) {
        claim(places[j]);
        // Groups before `group_` are done, so their blocks must be at their targets, except those
        // whose targets are kept clear.
        if (places[j] == chunk.first + j) {
          contents_->settle(chunk.content + j, places[j]);
        } else if (i >= group_ || is_kept(chunk.first + j)) {
          contents_->put(chunk.content + j, places[j]);
        } else {
          refuse();
        }
      }
    }
  }
}

void Plan::keep_superblocks_clear() {
  // A device that was begun without them may have no room for that any more.
  const bool is_new = super_.nextgroup == super_.indexhead;
  for (size_t i = 0; i < std::size(SUPERBLOCKS); ++i) {
    const uint64_t block = SUPERBLOCKS[i] / super_.bsize;
    // Chosen once and then carried in the superblock, as `is_new` may no longer hold at a later
    // start.
    if (super_.has_kept != REMAP_MAGIC) {
      const bool is_clear = is_new && block < used_.size() && !used_[block];
      super_.kept[i] = block == 0 || is_clear ? 0 : NO_BLOCK;
    }
    // Once claimed, the block is neither handed out as a temporary one nor open to an evicted
    // block, although nothing lies in it.
    if (super_.kept[i] != NO_BLOCK && block != 0) claim(static_cast<int32_t>(block));
  }
  super_.has_kept = REMAP_MAGIC;
}

bool Plan::is_kept(int32_t logical) const {
  for (size_t i = 0; i < std::size(SUPERBLOCKS); ++i) {
    if (SUPERBLOCKS[i] / super_.bsize == static_cast<uint64_t>(logical))
      return super_.has_kept == REMAP_MAGIC && super_.kept[i] != NO_BLOCK;
  }
  return false;
}

std::span<const Plan::Chunk> Plan::chunks_of(size_t group) const {
  const size_t begin = index_[group].chunks;
  const size_t end = group + 1 < index_.size() ? index_[group + 1].chunks : chunks_.size();
  return std::span(chunks_).subspan(begin, end - begin);
}

int32_t Plan::first_of_group() const {
  const auto chunks = chunks_of(group_);
  return chunks.empty() ? 0 : chunks[0].first;
}

int32_t Plan::place(int32_t logical) const {
  if (logical == 0) return super_.block0;
  // Only the last chunk that begins at or before `logical` can hold it. With `first` 100 and
  // `count` 4, block 103 is found there and 104 is not.
  const auto behind = std::ranges::upper_bound(chunks_, logical, {}, &Chunk::first);
  if (behind == chunks_.begin() || logical >= behind[-1].first + behind[-1].count) return 0;
  return contents_->place(behind[-1].content + (logical - behind[-1].first));
}

bool Plan::is_available(int32_t block) const {
  return is_free(block) && !reserved_.contains(block) && !reserved2_.contains(block);
}

// The cursor only moves forward within a group, so no block is handed out twice. The block isn't
// marked as used: unless the caller does that, the next group may get it again.
int32_t Plan::alloc_temp() {
  while (cursor_ < super_.nblocks && !is_available(cursor_)) ++cursor_;
  if (cursor_ == super_.nblocks) throw std::runtime_error("cannot allocate temporary block");
  reserved2_.insert(cursor_);
  return cursor_++;
}

void Plan::vacate(int32_t block) {
  used_[block] = false;
  // Free for later groups but not for this one: if moverec0 put something here, it could destroy
  // what moverec1 still has to read.
  reserved2_.insert(block);
  lowest_free_ = std::min(lowest_free_, block);
}

/// A block that a chunk names: at its target it stays.
void Plan::put_entry(const Chunk& chunk, uint32_t content, int32_t block) {
  const auto i = static_cast<int32_t>(content - chunk.content);
  used_[block] = true;
  if (block == chunk.first + i) {
    contents_->settle(content, block);
  } else {
    contents_->put(content, block);
  }
  // The fix names the index block's place before the moves, since fixes are applied first. If
  // `first` is 500, the entry for block 502 lies 8 bytes after the chunk's first one.
  logs_.fixrec.push_back({index_[chunk.index_block].block, chunk.offset + i * 4, block});
}

/// Makes room on a target, from which another block goes to its own target, or else to the block
/// that the group leaves for it.
void Plan::evict(uint32_t content, int32_t from, int32_t vacated) {
  const auto behind = std::ranges::upper_bound(chunks_, content, {}, &Chunk::content);
  const bool is_entry = content > 0 && content < first_index_;
  if (is_entry) {
    const int32_t target = behind[-1].first + static_cast<int32_t>(content - behind[-1].content);
    // One move is enough when the block's own target is free. Otherwise it waits in a temporary
    // block until moverec1 has read `vacated`.
    if (is_available(target)) {
      logs_.moverec0.push_back({from, target});
      vacate(vacated);
      return put_entry(behind[-1], content, target);
    }
  }
  const int32_t temporary = alloc_temp();
  logs_.moverec0.push_back({from, temporary});
  logs_.moverec2.push_back({temporary, vacated});
  if (is_entry) return put_entry(behind[-1], content, vacated);
  contents_->put(content, vacated);
  if (content == 0) {
    super_.block0 = vacated;
  } else {
    moved_.push_back(content - first_index_);
  }
}

// The group's own blocks first leave its targets; then each goes to its target, and whatever else
// was there is evicted to a block that is no target of the group. Say the block for 10 lies at 11
// and the one for 11 at 30: 11 is parked in a temporary block, which then goes to 10, while 30
// goes to 11.
void Plan::plan_group() {
  logs_ = {};
  reserved_.clear();
  reserved2_.clear();
  moved_.clear();
  while (lowest_free_ < super_.nblocks && !is_free(lowest_free_)) ++lowest_free_;
  cursor_ = lowest_free_;

  struct Entry {
    const Chunk& chunk;
    uint32_t content;
    int32_t target;
  };
  std::vector<Entry> entries;
  for (const Chunk& chunk : chunks_of(group_)) {
    for (int32_t i = 0; i < chunk.count; ++i) {
      if (is_kept(chunk.first + i)) continue;
      entries.push_back({chunk, chunk.content + i, chunk.first + i});
      reserved_.insert(chunk.first + i);
    }
  }

  // What the group itself has on its targets is parked.
  for (const auto& [chunk, content, target] : entries) {
    const int32_t place = contents_->place(content);
    if (place == target || !reserved_.contains(place)) continue;
    const int32_t temporary = alloc_temp();
    logs_.moverec0.push_back({place, temporary});
    vacate(place);
    used_[temporary] = true;
    // Once settled, the block is no longer found by its place, so the pass below doesn't evict it
    // as a stranger.
    contents_->settle(content, temporary);
  }

  for (const auto& [chunk, content, target] : entries) {
    const int32_t place = contents_->place(content);
    if (place == target) continue;
    logs_.moverec1.push_back({place, target});
    const uint32_t occupant = contents_->at(target);
    put_entry(chunk, content, target);
    if (occupant == Contents::NOTHING) {
      vacate(place);
    } else {
      evict(occupant, target, place);
    }
  }

  const auto place_of_index = [&](uint32_t i) { return contents_->place(first_index_ + i); };
  // Links wait until all evictions are known. The two loops must stay apart: a fix names the old
  // place of the preceding index block, even when that one moves as well.
  for (const uint32_t i : moved_) {
    if (i > 0) logs_.fixrec.push_back({index_[i - 1].block, 0, place_of_index(i)});
  }
  for (const uint32_t i : moved_) index_[i].block = place_of_index(i);

  ++group_;
  super_.indexhead = index_[0].block;
  // The last group stays the next one until the holes are cleared.
  super_.nextgroup = index_[std::min(group_, index_.size() - 1)].block;
  store_logs();
}

void Plan::store_logs() {
  // Taken after all moves are planned, the log blocks are none that these moves write to, so the
  // logs stay readable until the group is done.
  Logs::for_each(logs_, [&](int log, const auto& records) {
    const size_t bytes = std::as_bytes(std::span(records)).size();
    // Ten slots are enough: a group has less than `bsize` / 4 blocks, with two records each at
    // most.
    for (size_t i = 0; i * super_.bsize < bytes; ++i) super_.logblocks[log][i] = alloc_temp();
    super_.logcount[log] = static_cast<int32_t>(records.size());
  });
}
