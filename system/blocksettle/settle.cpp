/*
 * Decides where the content of each zone goes, and has it carried there. `make_plan` sorts the
 * inodes by priority and by where their zones lie on average, then hands out places one after the
 * other from the first zone on; it writes nothing. `carry_out` puts the new zone numbers into
 * inodes and indirect blocks, moves the content, and writes the bitmaps last. Two maps connect the
 * halves: `n2d_map` leads from a place to the block that its content comes from, and `d2n_map`
 * leads the other way.
 */
#include "system/blocksettle/settle.h"

#include <algorithm>
#include <ctime>
#include <sstream>
#include <tuple>
#include <utility>

#include "basics/number_text.h"
#include "system/blocksettle/failure.h"

namespace {

constexpr int ROOT = 1;
// A list can't go beyond 100, so the root inode and then the bad block inode come first whatever
// it says.
constexpr int8_t ROOT_PRIORITY = 127, BAD_INODE_PRIORITY = 126, HIGHEST_PRIORITY = 100;

/// For the debugging mode.
void enter(const char* step, const Settings& settings, Display& display) {
  if (settings.shows_steps) display.progress(std::string("DEBUG: ") + step);
}

const char* plural(int64_t count) { return count == 1 ? "" : "s"; }

// Keeps what the steps of `run` hand on to each other. Inodes count from 1 and serve directly as
// indexes, hence the `+ 1` in the sizes.
class Planner {
 public:
  Planner(FileSystem& files, const Settings& settings, Display& display)
      : files_(files),
        settings_(settings),
        display_(display),
        averages_(
            allocate<uint16_t>(files.inodes() + 1, "Unable to allocate buffer for inode averages")),
        priorities_(
            allocate<int8_t>(files.inodes() + 1, "Unable to allocate buffer for inode priorities")),
        is_fixed_(allocate<uint8_t>(files.zones(), "Unable to allocate unmoveable zones bitmap")) {}

  // The order matters. The bad block inode is loaded first and `scan` passes over it, since a
  // second load would meet its zones again. Averages and priorities have to be complete before the
  // inodes are sorted.
  Relocation run() {
    if (files_.first_zone() != files_.normal_first_zone())
      display_.warn("Warning: Firstzone != Norm_firstzone");
    if (settings_.bad_inode) load_bad_inode();
    if (settings_.shows_summary) show_summary();
    mark_system_blocks();
    scan();
    if (settings_.priorities) read_priorities();
    return relocate(sort_inodes());
  }

 private:
  // The member hides the function of the same name, so the call needs the `::`.
  void enter(const char* step) { ::enter(step, settings_, display_); }

  void load_bad_inode();
  void show_summary();
  void mark_system_blocks();
  void scan();
  void read_priorities();
  std::vector<uint16_t> sort_inodes();
  Relocation relocate(const std::vector<uint16_t>& order);

  FileSystem& files_;
  const Settings& settings_;
  Display& display_;
  int bad_inode_ = 0;  ///< 0: none
  std::vector<uint16_t> averages_;
  std::vector<int8_t> priorities_;
  // By zone: its content stays, and it is no destination for other content.
  std::vector<uint8_t> is_fixed_;
};

void Planner::load_bad_inode() {
  enter("load_bad_inode");
  const int64_t number = *settings_.bad_inode;
  if (number < 1 || number > files_.inodes()) throw Failure{"Invalid bad block inode"};
  if (number == ROOT) throw Failure{"Root inode cannot be bad block inode"};
  bad_inode_ = static_cast<int>(number);
  if (!files_.has_inode(bad_inode_)) throw Failure{"Requested bad block inode is not in use"};
  files_.load(bad_inode_);
  files_.walk(bad_inode_, [this](uint16_t zone, bool is_data) {
    // Only the bad blocks themselves are tied to their places. The indirect blocks that list them
    // may move, which is why `relocate` walks this inode too.
    is_fixed_[zone] = is_data;
    display_.mark(zone, is_data ? Mark::BAD : Mark::DATA);
  });
}

void Planner::show_summary() {
  enter("show_summary");
  int free_zones = 0, free_inodes = 0;
  // Free blocks are counted from the first zone on, although the total shown includes the system
  // blocks before it.
  for (int zone = files_.first_zone(); zone < files_.zones(); ++zone)
    free_zones += !files_.has_zone(zone);
  for (int inode = 1; inode <= files_.inodes(); ++inode) free_inodes += !files_.has_inode(inode);
  const auto line = [](const char* what, int count, int free) {
    // The percentage is cut off, not rounded: 4999 free of 20000 blocks show as 24%.
    return text_of("%6d %s%s, %6d free (%d%%)", count, what, plural(count), free,
                   100 * free / count);
  };
  display_.table(
      "", {line("block", files_.zones(), free_zones), line("inode", files_.inodes(), free_inodes),
           text_of("Firstdatazone=%d (%d)", files_.first_zone(), files_.normal_first_zone())});
}

void Planner::mark_system_blocks() {
  for (int block = 0; block < files_.normal_first_zone(); ++block) {
    display_.mark(block, block == 0                         ? Mark::SUPER_BLOCK
                         : block < files_.inode_table() - 1 ? Mark::BITMAP
                                                            : Mark::INODES);
  }
  display_.draw();
}

/// Finds the average zone of each inode.
void Planner::scan() {
  enter("scan");
  display_.progress("Scanning inode zones...");
  // With 1000 inodes each 20th one draws, which makes 50 times. A new second draws too, in case
  // loading is slow.
  const int draw_interval = (files_.inodes() - 1) / 50 + 1;
  std::time_t second = 0;
  for (int inode = 1; inode <= files_.inodes(); ++inode) {
    if (inode % draw_interval == 0 || std::time(nullptr) != second) {
      second = std::time(nullptr);
      display_.draw();
      // A Screen throws here when a signal waits. Leaving is still possible at this point, as
      // nothing has been written.
      display_.attend();
    }
    if (!files_.has_inode(inode) || inode == bad_inode_) continue;
    if (settings_.verbose >= 2) display_.progress(text_of("Scanning inode %d...", inode));
    uint64_t sum = 0;
    int count = 0;
    // An inode without content or zones keeps the average 0, and so comes first among those of its
    // priority.
    if (files_.has_content(inode)) {
      files_.load(inode);
      files_.walk(inode, [&](uint16_t zone, bool) {
        sum += zone;
        ++count;
        display_.mark(zone, Mark::DATA);
      });
    }
    // Indirect blocks count as well: zones 100, 101 and 105 give 306 / 3 = 102.
    if (count > 0) averages_[inode] = sum / count;
    if (settings_.verbose >= 2)
      display_.progress(text_of("Scanning inode %d... %d block%s.", inode, count, plural(count)));
  }
  // What no file names may belong to one that fsck can bring back.
  for (int zone = files_.first_zone(); zone < files_.zones(); ++zone) {
    if (!files_.has_zone(zone) || files_.owner(zone) != 0) continue;
    is_fixed_[zone] = true;
    display_.mark(zone, Mark::DATA);
  }
}

void Planner::read_priorities() {
  enter("read_priorities");
  display_.progress("Reading inode priorities...");
  std::istringstream words(*settings_.priorities);
  // Holds for inodes listed before the first `=`, and puts them ahead of unlisted ones, which have
  // 0.
  int priority = 1;
  std::optional<int> listed;
  for (std::string word; words >> word;) {
    // `=5 12 13 =-3 20` gives inodes 12 and 13 the priority 5 and inode 20 the priority -3. If an
    // inode is listed twice, the later entry counts.
    const bool is_priority = word[0] == '=';
    const auto number = ReadNumber<int64_t>(word.substr(is_priority));
    if (!number) {
      // The priorities read so far stay in force, and the rest of the list is ignored.
      display_.warn("Error in inode priorities file");
      return;
    }
    if (is_priority) {
      priority =
          static_cast<int>(std::clamp<int64_t>(*number, -HIGHEST_PRIORITY, HIGHEST_PRIORITY));
    } else if (*number < 1 || *number > files_.inodes()) {
      display_.warn(text_of("Warning: inode priority file: bad inode number %jd.", *number));
    } else if (const int inode = static_cast<int>(*number); !files_.has_inode(inode)) {
      display_.warn(text_of("Warning: inode priority file: inode %d not in use.", inode));
    } else {
      priorities_[inode] = priority;
      if (settings_.verbose < 3) continue;
      // The heading appears only when the priority differs from that of the inode shown before.
      // `listed` is empty at first, so the first inode gets one too.
      if (std::exchange(listed, priority) != priority)
        display_.progress(text_of("Priority %d:", priority));
      display_.progress(text_of("   %d", inode));
    }
  }
}

std::vector<uint16_t> Planner::sort_inodes() {
  enter("sort_inodes");
  display_.progress("Sorting inodes...");
  // Set after the list has been read, so that it can't override them.
  priorities_[ROOT] = ROOT_PRIORITY;
  if (bad_inode_ != 0) priorities_[bad_inode_] = BAD_INODE_PRIORITY;
  auto order = allocate<uint16_t>(files_.inodes(), "Unable to allocate buffer for inode order");
  // The vector keeps its memory, so `push_back` needs no more.
  order.clear();
  for (int inode = 1; inode <= files_.inodes(); ++inode) {
    if (files_.has_inode(inode)) order.push_back(inode);
  }
  // The minus puts high priorities first: priority 5 at average 900 comes before priority 0 at
  // 300, and that before priority 0 at 700. If both are equal, the stable sort keeps the order of
  // the inode numbers.
  std::ranges::stable_sort(order, {}, [this](uint16_t inode) {
    return std::tuple(-priorities_[inode], averages_[inode]);
  });
  return order;
}

Relocation Planner::relocate(const std::vector<uint16_t>& order) {
  enter("relocate");
  display_.progress("Creating data relocation maps...");
  auto n2d_map = allocate<uint16_t>(files_.zones(), "Unable to allocate zone maps");
  // The plan starts with all content staying where it is; the exchanges below change it step by
  // step.
  for (int zone = files_.first_zone(); zone < files_.zones(); ++zone)
    n2d_map[zone] = files_.has_zone(zone) ? zone : 0;
  ZoneMap d2n_map = n2d_map;

  // It can't run past the end: `load` admits each zone only once, so there are at least as many
  // places that aren't fixed as zones to be given one.
  int next_zone = files_.first_zone();
  for (const uint16_t inode : order) {
    if (!files_.has_content(inode) && inode != bad_inode_) continue;
    if (settings_.verbose >= 2) display_.progress(text_of("Relocating inode %d...", inode));
    files_.walk(inode, [&](uint16_t zone, bool) {
      if (is_fixed_[zone]) return;
      while (is_fixed_[next_zone]) ++next_zone;
      // Say zone 70 gets place 50 and both are in use: the content of 50 is then bound for 70. If
      // 50 was free, `holder` is 0 and place 70 becomes free. `old_dest` is the place planned so
      // far, which an earlier exchange may have changed. If it equals `dest`, nothing changes.
      const int dest = next_zone++;
      // What was to be there changes places with this zone's content.
      const int old_dest = d2n_map[zone], holder = n2d_map[dest];
      d2n_map[zone] = dest;
      if (holder != 0) d2n_map[holder] = old_dest;
      n2d_map[old_dest] = holder;
      n2d_map[dest] = zone;
    });
  }
  // Each map must be the inverse of the other, or the move would lose content. The check comes
  // while the device is still unchanged.
  for (int zone = files_.first_zone(); zone < files_.zones(); ++zone) {
    const int block = n2d_map[zone], dest = d2n_map[zone];
    if ((block != 0 && d2n_map[block] != zone) || (dest != 0 && n2d_map[dest] != zone))
      throw Failure{"internal error: the relocation maps differ"};
  }
  auto owners = allocate<uint16_t>(files_.zones(), "Unable to allocate zone maps");
  // Indexed by the new place: if the content of block 70 goes to 50, entry 50 has the owner of 70.
  std::ranges::transform(n2d_map, owners.begin(),
                         [this](int block) { return files_.owner(block); });
  return {std::move(n2d_map), std::move(d2n_map), std::move(owners)};
}

void show_statistics(const MoveStatistics& statistics, Display& display) {
  // Four lines, as many as fit into the box on the Screen.
  display.table(" Relocation statistics ",
                {text_of("%6u buffer  reads in %3u group%s", statistics.reads,
                         statistics.read_groups, plural(statistics.read_groups)),
                 text_of("    of which %7u  read-aheads.", statistics.read_aheads),
                 text_of("%6u buffer writes in %3u group%s", statistics.writes,
                         statistics.write_groups, plural(statistics.write_groups)),
                 text_of("%6u migrations, %8u forces", statistics.migrations, statistics.forces)});
}

}  // namespace

Relocation make_plan(FileSystem& files, const Settings& settings, Display& display) {
  return Planner(files, settings, display).run();
}

// Answers the number of read and write errors.
int carry_out(const Relocation& relocation, FileSystem& files, Device& device,
              const Settings& settings, Display& display) {
  // The mover gets a copy, because it changes its maps while the originals are needed below. It is
  // built before the tables are touched, so that a lack of memory shows in time.
  Mover mover(relocation, files.first_zone(), settings.pool_size, settings.verbose, display);
  CheckedDevice checked(device, display);
  if (!settings.is_read_only) {
    enter("redirect", settings, display);
    // Has to precede the move: the changed indirect blocks are written to their old places, and
    // the mover carries them to the new ones.
    files.redirect(relocation.d2n_map, checked);
  }
  if (checked.errors() > 0) {
    // The inverse map takes the step back: a zone number that went from 70 to 50 becomes 70 again.
    files.redirect(relocation.n2d_map, checked);
    display.warn("Nothing was moved.");
  } else {
    enter("move", settings, display);
    const MoveStatistics statistics = mover.run(settings.is_read_only ? nullptr : &checked);
    // Comes after the move, since the bitmap is to show the new places as used and those left
    // behind as free.
    if (!settings.is_read_only) files.write_tables(relocation.n2d_map, checked);
    if (settings.shows_summary) show_statistics(statistics, display);
  }
  if (checked.errors() > 0) {
    display.warn(text_of("WARNING - There were %d read-write errors.", checked.errors()));
    display.warn("Run fsck to check the filesystem.");
  }
  return checked.errors();
}
