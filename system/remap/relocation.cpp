/*
 * Carries out the planned moves on the device so that the work can be cut off at any commit and
 * taken up again. The state in our superblock decides where a start continues: a pending log is
 * replayed first, then the remaining groups are planned, logged and applied one by one, and at
 * last the blocks that had to wait go to their places. Data is synced before a state that relies
 * on it is written, and a copy is cleared only when nothing needs it any more. `super_` mirrors
 * the superblock throughout, and `home_` says where it is written.
 */
#include "system/remap/relocation.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <set>
#include <stdexcept>
#include <unordered_set>
#include <vector>

#include "system/remap/format.h"
#include "system/remap/plan.h"

namespace {

constexpr size_t TRANSFER = 8 << 20;  ///< bytes that are copied at a time
constexpr int32_t SECTOR = 512;       ///< what a disk writes whole or not at all
/// By which a superblock of ext2, ext3 or ext4 is known, and its offset there.
constexpr uint16_t EXT_MAGIC = 0xEF53, EXT_MAGIC_OFFSET = 56;

/// Calls `visit(index of the first, count)` for each run of items whose blocks are neighbours.
template <typename Items, typename Block, typename Visit>
void for_each_run(const Items& items, const Block& block, const Visit& visit) {
  const auto continues = [&](size_t i) {
    return std::invoke(block, items[i]) == std::invoke(block, items[i - 1]) + 1;
  };
  // For blocks 7, 8, 9 and 20 the visits are (0, 3) and (3, 1).
  for (size_t begin = 0, end; begin < items.size(); begin = end) {
    for (end = begin + 1; end < items.size() && continues(end);) ++end;
    visit(begin, end - begin);
  }
}

class Relocation {
 public:
  Relocation(Device& device, std::FILE* progress) : device_(device), progress_(progress) {}

  // The public methods are called in this order; each builds on what the ones before have left in
  // `super_`.
  void load_superblock();
  void replay();
  // Relies on the order of the state constants: those below ALL_PLACED belong to the work on
  // groups.
  bool has_groups() const { return super_.state < ALL_PLACED; }
  void relocate_groups();
  void place_superblocks();

 private:
  bool is_block(int32_t block) const { return block > 0 && block < super_.nblocks; }
  uint64_t offset(int32_t block) const { return uint64_t(super_.bsize) * block; }
  uint64_t place(const FixRecord& fix) const { return offset(fix.block) + fix.offset; }
  void commit(int32_t state);

  template <typename Record>
  void read_log_part(const int32_t* slots, int32_t count, std::vector<Record>& records);
  void write_log_part(const int32_t* slots, std::span<const std::byte> bytes);
  void check(const Logs& logs) const;

  void apply(const Logs& logs);
  void bfix(std::vector<FixRecord> fixes);
  void bmove(std::vector<MoveRecord> moves);
  void copy(std::span<const MoveRecord> moves);
  void expect_sources(const Logs& logs);

  void clear(int32_t first, int32_t count);
  void hide_superblocks();
  void clear_holes(const Plan& plan);
  void clear_index();
  void place_first_blocks();
  void place_spares();
  void place_sector(uint64_t at);

  Device& device_;
  std::FILE* const progress_;
  Superblock super_;
  uint64_t home_ = 0;  ///< where `super_` is on the device
  // Shared by copy() and clear(), so its content doesn't outlast a call.
  std::vector<std::byte> buffer_;
};

// Our superblock is at the device's start until place_first_blocks() moves it, so the second
// position is tried only when the first lacks the signature.
void Relocation::load_superblock() {
  device_.read(0, std::as_writable_bytes(std::span(&super_, 1)));
  if (super_.magic != REMAP_MAGIC && device_.size() >= SUPERBLOCKS[0] + SECTOR) {
    home_ = SUPERBLOCKS[0];
    device_.read(home_, std::as_writable_bytes(std::span(&super_, 1)));
  }
  if (super_.magic != REMAP_MAGIC) throw std::runtime_error("wrong superblock signature");
  if (super_.state == NO_LOG && super_.nextgroup == NO_BLOCK) {  // an older version was here
    super_.state = ALL_PLACED;
    std::ranges::fill(super_.kept, NO_BLOCK);
    // With blocks this large the first superblock position lies in block 0, so both share one
    // copy.
    if (super_.bsize > static_cast<int32_t>(SUPERBLOCKS[0])) super_.kept[0] = super_.block0;
  }
  const auto is_place = [&](int32_t block) { return block >= NO_BLOCK && block < super_.nblocks; };
  // The block size is tested before offset() multiplies by it. While groups are left the
  // superblock must be at 0, because it moves only after ALL_PLACED.
  const bool sound =
      super_.bsize >= SECTOR && super_.bsize <= 65536 &&
      std::has_single_bit(static_cast<uint32_t>(super_.bsize)) && super_.nblocks > 0 &&
      offset(super_.nblocks) <= device_.size() && super_.state >= NO_LOG &&
      super_.state <= SPARES_PLACED &&
      (has_groups() ? home_ == 0
                    : is_place(super_.block0) && std::ranges::all_of(super_.kept, is_place));
  if (!sound) throw std::runtime_error("damaged superblock");
  // TRANSFER exceeds the largest block size, so at least one block fits; with room for none, the
  // loop in bmove() would not advance.
  buffer_.resize(std::min<uint64_t>(TRANSFER, offset(super_.nblocks)));
}

void Relocation::commit(int32_t state) {
  // This sync puts what the new state vouches for on the device before the state itself; the one
  // below keeps later writes from overtaking the superblock.
  device_.sync();
  super_.state = state;
  device_.write(home_, std::as_bytes(std::span(&super_, 1)));
  device_.sync();
}

template <typename Record>
void Relocation::read_log_part(const int32_t* slots, int32_t count, std::vector<Record>& records) {
  // Tested before anything is sized or read, so neither the vector nor the walk over the slots
  // goes beyond LOG_SLOTS blocks.
  const size_t most = size_t{LOG_SLOTS} * super_.bsize / sizeof(Record);
  if (count < 0 || static_cast<size_t>(count) > most) throw std::runtime_error("damaged log");
  records.resize(count);
  for (auto bytes = std::as_writable_bytes(std::span(records)); !bytes.empty(); ++slots) {
    if (!is_block(*slots)) throw std::runtime_error("damaged log");
    const size_t size = std::min<size_t>(bytes.size(), super_.bsize);
    device_.read(offset(*slots), bytes.first(size));
    bytes = bytes.subspan(size);
  }
}

// Splits the bytes as Plan::store_logs() counted them: with blocks of 4096, 8000 bytes fill one
// slot and 3904 bytes of the next.
void Relocation::write_log_part(const int32_t* slots, std::span<const std::byte> bytes) {
  for (; !bytes.empty(); ++slots) {
    const size_t size = std::min<size_t>(bytes.size(), super_.bsize);
    device_.write(offset(*slots), bytes.first(size));
    bytes = bytes.subspan(size);
  }
}

// Because an array names no block twice, none of its moves overwrites the source of another, and a
// step that was cut off can run again from its start. Logs read back from the device must pass
// this before anything is changed.
void Relocation::check(const Logs& logs) const {
  bool sound = true;
  for (const auto* moves : {&logs.moverec0, &logs.moverec1, &logs.moverec2}) {
    std::unordered_set<int32_t> named;
    for (const auto& [from, to] : *moves)
      sound &=
          is_block(from) && is_block(to) && named.insert(from).second && named.insert(to).second;
  }
  std::unordered_set<uint64_t> fixed;
  for (const FixRecord& fix : logs.fixrec)
    sound &= is_block(fix.block) && is_block(fix.value) && fix.offset >= 0 &&
             fix.offset < super_.bsize && fix.offset % 4 == 0 && fixed.insert(place(fix)).second;
  if (!sound) throw std::runtime_error("damaged log");
}

// When groups are left, this ends in NO_LOG, the state in which a Plan may be loaded.
void Relocation::replay() {
  if (super_.state == NO_LOG || !has_groups()) return;
  std::fputs("Replaying log...\n", progress_);
  Logs logs;
  Logs::for_each(logs, [&](int log, auto& records) {
    read_log_part(super_.logblocks[log], super_.logcount[log], records);
  });
  check(logs);
  apply(logs);
}

// The tests fall through: from LOGGED all steps run, from GROUP_PLACED only moverec2. Fixes come
// before moverec0, which may carry the fixed index blocks elsewhere; a repeat finds those blocks
// still intact at their old places.
void Relocation::apply(const Logs& logs) {
  if (super_.state == LOGGED) {
    bfix(logs.fixrec);
    bmove(logs.moverec0);
    commit(TARGETS_FREED);
  }
  if (super_.state == TARGETS_FREED) {
    bmove(logs.moverec1);
    commit(GROUP_PLACED);
  }
  bmove(logs.moverec2);
  commit(NO_LOG);
}

/// The index blocks are changed where they are, and then they move. Each word is named once, so the
/// order is free.
void Relocation::bfix(std::vector<FixRecord> fixes) {
  std::sort(fixes.begin(), fixes.end(),
            [&](const FixRecord& a, const FixRecord& b) { return place(a) < place(b); });
  std::vector<int32_t> words;
  for (size_t i = 0; i < fixes.size(); ++i) {
    words.push_back(fixes[i].value);
    if (i + 1 < fixes.size() && place(fixes[i + 1]) == place(fixes[i]) + 4) continue;
    // Goes back from the last word of the run to its first: for words at 8200, 8204 and 8208 the
    // write starts at 8208 + 4 - 12 = 8200.
    device_.write(place(fixes[i]) + 4 - words.size() * 4, std::as_bytes(std::span(words)));
    words.clear();
  }
}

/// In the order of the targets, so that neighbours are written together.
void Relocation::bmove(std::vector<MoveRecord> moves) {
  std::sort(moves.begin(), moves.end(),
            [](const MoveRecord& a, const MoveRecord& b) { return a.to < b.to; });
  // A full buffer of 8 MiB takes 2048 blocks of 4096 bytes. Splitting is possible because no batch
  // writes to a block that a later one reads.
  const size_t most = buffer_.size() / super_.bsize;
  for (std::span<const MoveRecord> rest = moves; !rest.empty();) {
    const size_t count = std::min(rest.size(), most);
    copy(rest.first(count));
    rest = rest.subspan(count);
  }
}

// The buffer follows the order of `moves`, so reads and writes can be joined independently: 50 to
// 10, 51 to 11 and 90 to 12 take two reads and one write.
void Relocation::copy(std::span<const MoveRecord> moves) {
  const size_t bsize = super_.bsize;
  const auto bytes = [&](size_t first, size_t count) {
    return std::span(buffer_).subspan(first * bsize, count * bsize);
  };
  for_each_run(moves, &MoveRecord::from, [&](size_t first, size_t count) {
    device_.read(offset(moves[first].from), bytes(first, count));
  });
  for_each_run(moves, &MoveRecord::to, [&](size_t first, size_t count) {
    device_.write(offset(moves[first].to), bytes(first, count));
  });
}

/// So the disk reads them while the logs are written and the first moves made.
void Relocation::expect_sources(const Logs& logs) {
  std::vector<int32_t> sources;
  // moverec2 is left out, as its sources are temporary blocks that moverec0 has yet to fill.
  for (const auto* moves : {&logs.moverec0, &logs.moverec1})
    for (const MoveRecord& move : *moves) sources.push_back(move.from);
  std::sort(sources.begin(), sources.end());
  for_each_run(sources, std::identity(), [&](size_t first, size_t count) {
    device_.expect(offset(sources[first]), count * super_.bsize);
  });
}

void Relocation::relocate_groups() {
  std::fputs("Loading indexblocks...", progress_);
  // All groups must find room before the first one changes the device.
  for (Plan trial(device_, super_); trial.has_group();) trial.plan_group();

  // The trial is gone by now, so its memory is free again, and this plan starts from the same
  // unchanged device.
  Plan plan(device_, super_);
  super_ = plan.super();
  hide_superblocks();
  while (plan.has_group()) {
    std::fprintf(progress_, " done.\nRelocating block group at %d...", plan.first_of_group());
    plan.plan_group();
    // This also brings back the state NO_LOG, which the plan was loaded with. The logs written
    // below don't count until commit(LOGGED) has synced them and then names them in the
    // superblock.
    super_ = plan.super();
    expect_sources(plan.logs());
    Logs::for_each(plan.logs(), [&](int log, const auto& records) {
      write_log_part(super_.logblocks[log], std::as_bytes(std::span(records)));
    });
    commit(LOGGED);
    apply(plan.logs());
  }
  std::fputs(" done.\n", progress_);
  clear_holes(plan);
}

void Relocation::clear(int32_t first, int32_t count) {
  // The buffer may be smaller than the range, so the same zeros are written repeatedly and cut to
  // fit at the end.
  const std::span<std::byte> zeros =
      std::span(buffer_).first(std::min<uint64_t>(buffer_.size(), offset(count)));
  std::fill(zeros.begin(), zeros.end(), std::byte{0});
  for (uint64_t at = offset(first), end = offset(first + count); at < end; at += zeros.size())
    device_.write(at, zeros.first(std::min<uint64_t>(zeros.size(), end - at)));
}

/// So that no other system finds the file system that the device had, and changes it. The first one
/// goes last: as long as it is there, nobody looks for a spare one.
void Relocation::hide_superblocks() {
  for (size_t i = std::size(SUPERBLOCKS); i-- > 0;) {
    const auto block = static_cast<int32_t>(SUPERBLOCKS[i] / super_.bsize);
    // A position where the image or its index has a block in use must not be cleared; one behind
    // the image's end may be.
    const bool is_needed = super_.kept[i] == NO_BLOCK && block < super_.nblocks;
    if (block == 0 || is_needed || offset(block + 1) > device_.size()) continue;
    device_.sync();
    clear(block, 1);
  }
  device_.sync();
  // Block 0 is written whole, so what follows our superblock in it becomes zero too. The image's
  // own first block waits at `block0`.
  std::vector<std::byte> block0(super_.bsize);
  std::ranges::copy(std::as_bytes(std::span(&super_, 1)), block0.begin());
  device_.write(0, block0);
  device_.sync();
}

/// They hold old data or logs.
void Relocation::clear_holes(const Plan& plan) {
  for (int32_t begin = 0, end; begin < super_.nblocks; begin = end) {
    const bool is_hole = plan.is_free(begin);
    for (end = begin + 1; end < super_.nblocks && plan.is_free(end) == is_hole;) ++end;
    if (is_hole) clear(begin, end - begin);
  }
  // From here on `kept` no longer marks a position as clear but tells where its block waits, with
  // 0 for a hole.
  for (size_t i = 0; i < std::size(SUPERBLOCKS); ++i) {
    if (super_.kept[i] != NO_BLOCK)
      super_.kept[i] = plan.place(static_cast<int32_t>(SUPERBLOCKS[i] / super_.bsize));
  }
  // At its new home, what other systems look for must not stand in it by chance.
  std::fill_n(super_.logblocks[0], 4 * LOG_SLOTS, 0);
  // Until this is committed, a restart plans the last group again, finds its blocks in place and
  // repeats the clearing.
  super_.nextgroup = NO_BLOCK;
  commit(ALL_PLACED);
}

/// From the end of the chain, so that a later call still finds those that are left.
void Relocation::clear_index() {
  std::vector<int32_t> blocks;
  // The waiting copies count as known, so a chain that leads into one of them is refused instead
  // of clearing it.
  std::unordered_set<int32_t> known(std::begin(super_.kept), std::end(super_.kept));
  known.insert(super_.block0);
  // A cleared index block reads as 0, which also ends the chain. If A, B and C are linked and only
  // C was cleared, a restart still finds all three.
  for (int32_t block = super_.indexhead; block != NO_BLOCK && block != 0;) {
    if (!is_block(block) || !known.insert(block).second) throw std::runtime_error("damaged index");
    blocks.push_back(block);
    device_.read(offset(block), std::as_writable_bytes(std::span(&block, 1)));
  }
  for (auto block = blocks.rbegin(); block != blocks.rend(); ++block) {
    clear(*block, 1);
    device_.sync();
  }
}

/// A sector of the image's first blocks, from where they wait.
void Relocation::place_sector(uint64_t at) {
  // Without a copy the sector belongs to a hole, or to a block that doesn't wait anywhere, and
  // zeros are written.
  const int32_t copy = at < offset(1) ? super_.block0 : super_.kept[0];
  std::byte sector[SECTOR] = {};
  if (copy > 0) device_.read(offset(copy) + at % super_.bsize, sector);
  device_.write(at, sector);
}

/// All but the one sector where our superblock is then.
void Relocation::place_first_blocks() {
  // Our superblock moves only if the block at that position waits in a copy; otherwise it stays at
  // 0 to the end. The set drops the duplicate when both positions lie in one block.
  const uint64_t last = super_.kept[0] > 0 ? SUPERBLOCKS[0] : 0;
  for (const uint64_t block : std::set{uint64_t{0}, last / super_.bsize}) {
    for (uint64_t at = offset(block); at < offset(block + 1); at += SECTOR) {
      if (at != home_ && at != last) place_sector(at);
    }
  }
  if (last == home_) return;
  // The superblock is committed at its new home before sector 0 loses the old one. A cut in
  // between leaves both, and the one at 0 is found first, so this method simply runs again.
  home_ = last;
  commit(super_.state);
  place_sector(0);
  device_.sync();
}

/// When a spare superblock can be found, and the file system be repaired by it, no block of a file
/// may be missing.
void Relocation::place_spares() {
  std::vector<MoveRecord> files, spares;
  for (size_t i = 1; i < std::size(SUPERBLOCKS); ++i) {
    // Holes have nothing to copy, and NO_BLOCK means that the block didn't have to wait.
    if (super_.kept[i] <= 0) continue;
    uint16_t magic;
    device_.read(offset(super_.kept[i]) + SUPERBLOCKS[i] % super_.bsize + EXT_MAGIC_OFFSET,
                 std::as_writable_bytes(std::span(&magic, 1)));
    (magic == EXT_MAGIC ? spares : files)
        .push_back({super_.kept[i], static_cast<int32_t>(SUPERBLOCKS[i] / super_.bsize)});
  }
  bmove(files);
  device_.sync();
  bmove(spares);
  // Must be on the device before any copy is cleared: a restart then skips this method, which
  // would otherwise bring zeros from cleared copies to the targets.
  commit(SPARES_PLACED);
}

void Relocation::place_superblocks() {
  std::fputs("And now the block0...\n", progress_);
  if (home_ == 0) {
    clear_index();
    place_first_blocks();
  }
  if (super_.state == ALL_PLACED) place_spares();

  // The copy that still has to supply the sector under our superblock.
  const int32_t last = home_ == 0 ? super_.block0 : super_.kept[0];
  const auto clear_copy = [&](int32_t copy) {
    if (copy > 0) clear(copy, 1);
  };
  // With large blocks `kept[0]` and `block0` can be the same copy, which must then survive until
  // the end.
  if (super_.block0 != last) clear_copy(super_.block0);
  std::for_each(std::begin(super_.kept) + 1, std::end(super_.kept), clear_copy);
  device_.sync();
  // This replaces our superblock with the image's sector, so the other copies must be cleared and
  // synced by now. It reads from `last`, which is therefore cleared after it.
  place_sector(home_);
  device_.sync();
  clear_copy(last);
  device_.sync();
}

}  // namespace

void relocate(Device& device, std::FILE* progress) {
  Relocation relocation(device, progress);
  relocation.load_superblock();
  relocation.replay();
  // Asked after the replay, so a device whose groups are all placed goes straight to the last
  // step.
  if (relocation.has_groups()) relocation.relocate_groups();
  relocation.place_superblocks();
}
