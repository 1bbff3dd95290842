/*
 * Decides which of two files changed last, even if the destination's file system drops the finer
 * digits of a time. `compare_times` rounds the source's time down to the step of that file system
 * before it compares. It infers the step from the destination's own times and, where these leave
 * doubt, has `measure` write a test time to the destination. What it learns stays in a static
 * table, one entry for each device, and serves later calls.
 */
#include "system/install/file_times.h"

#include <algorithm>
#include <ctime>

#include "system/tillbox/hash.h"
#include "system/tillbox/io.h"

namespace {

// Steps of a file system's times, in nanoseconds: a power of ten, or two seconds.
constexpr int FINEST = 1000;  // finer ones can't be set
constexpr int SECOND = 1'000'000'000;
constexpr int COARSEST = 2 * SECOND;

// Until `is_exact` is set, `step` is an upper limit that further files on the device may lower.
struct Resolution {
  dev_t device;
  int step;
  bool is_exact;  ///< or else it may be finer
};

TimeOrder compare(const timespec& destination, const timespec& source) {
  const auto key = [](const timespec& time) { return std::pair(time.tv_sec, time.tv_nsec); };
  if (key(destination) == key(source)) return SAME_TIME;
  return key(destination) < key(source) ? DESTINATION_OLDER : DESTINATION_NEWER;
}

timespec round_down(timespec time, int step) {
  time.tv_nsec -= time.tv_nsec % step;
  // The nanoseconds are all gone by now, as they stay below a second; the second must be even too:
  // 5.7 s becomes 4 s.
  if (step == COARSEST) time.tv_sec &= ~1L;
  return time;
}

/// The largest step, from `step` up, that leads to all these times.
int common_step(std::initializer_list<timespec> times, int step, int largest) {
  const auto fits = [&](int candidate) {
    return std::all_of(times.begin(), times.end(), [&](const timespec& time) {
      return compare(round_down(time, candidate), time) == SAME_TIME;
    });
  };
  // 120'000'000 ns fits a step of 10'000'000 but not 100'000'000, so the loop stops at 10'000'000.
  while (step < largest) {
    const int next = step == SECOND ? COARSEST : step * 10;
    if (!fits(next)) break;
    step = next;
  }
  return std::min(step, largest);
}

/// Sets a time between two steps and looks what becomes of it.
bool measure(const std::string& name, const struct stat& status, Resolution& resolution) {
  if (S_ISLNK(status.st_mode)) return false;
  const timespec old_times[] = {status.st_atim, status.st_mtim};
  timespec times[] = {status.st_atim, status.st_mtim};
  // Puts a one into each digit below the step: 1'000'000 / 9 adds 111'111 ns. The digits that
  // survive show the real step.
  times[1].tv_nsec += resolution.step / 9;
  if (resolution.step == COARSEST) times[1].tv_sec |= 1;
  struct stat now;
  if (set_times(-1, name.c_str(), times) != 0 || stat(name.c_str(), &now) != 0) return false;
  if (compare(now.st_mtim, status.st_mtim) != SAME_TIME &&
      set_times(-1, name.c_str(), old_times) != 0)
    return false;
  resolution.step = common_step({now.st_mtim}, FINEST, resolution.step);
  resolution.is_exact = true;
  return true;
}

}  // namespace

TimeOrder compare_times(const std::string& destination, const struct stat& destination_status,
                        const struct stat& source_status, bool rounds) {
  const timespec& old = destination_status.st_mtim;
  timespec source = source_status.st_mtim;
  if (!rounds) return compare(old, source);

  static HashTable<Resolution> resolutions(
      16, [](const Resolution& entry, size_t buckets) { return entry.device % buckets; },
      [](const Resolution& a, const Resolution& b) { return a.device == b.device; });
  Resolution& resolution = *resolutions.insert({destination_status.st_dev, COARSEST, false}).first;
  if (!resolution.is_exact) {
    resolution.step = common_step({destination_status.st_atim, destination_status.st_ctim, old},
                                  FINEST, resolution.step);
    if (resolution.step > FINEST) {
      source = round_down(source, FINEST);
      if (compare(old, source) != DESTINATION_OLDER) return DESTINATION_NEWER;
      // Rounding by a finer step would leave the source at least as new, so no measuring is
      // needed.
      if (compare(old, round_down(source, resolution.step)) == DESTINATION_OLDER)
        return DESTINATION_OLDER;
      if (!measure(destination, destination_status, resolution)) return ORDER_UNKNOWN;
    }
  }
  return compare(old, round_down(source, resolution.step));
}
