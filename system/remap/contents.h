// What lies where on the device.
#pragma once

#include <cstdint>
#include <vector>

/// The places of contents 0 to `count` - 1, and which of them lies at a place: a hash table whose
/// slots are as small as can be, since there is one content for each block of the image.
class Contents {
 public:
  static constexpr uint32_t NOTHING = UINT32_MAX;

  explicit Contents(uint64_t count) : places_(count), slots_(slots(count), NOTHING) {}
  static uint64_t bytes(uint64_t count) { return 4 * (count + slots(count)); }

  int32_t place(uint32_t content) const { return places_[content]; }

  uint32_t at(int32_t block) const {
    size_t slot = home(block);
    while (slots_[slot] != NOTHING && places_[slots_[slot]] != block) slot = next(slot);
    return slots_[slot];
  }

  void put(uint32_t content, int32_t block) {
    settle(content, block);
    size_t slot = home(block);
    while (slots_[slot] != NOTHING) slot = next(slot);
    slots_[slot] = content;
  }

  /// Puts it where nobody will look for it: `at` doesn't find it any more.
  void settle(uint32_t content, int32_t block) {
    size_t gap = home(places_[content]);
    while (slots_[gap] != NOTHING && slots_[gap] != content) gap = next(gap);
    // What follows moves up, unless it would come before its home.
    for (size_t slot = gap; slots_[gap] != NOTHING;) {
      slot = next(slot);
      if (slots_[slot] == NOTHING) {
        slots_[gap] = NOTHING;
      } else if (distance(home(places_[slots_[slot]]), slot) >= distance(gap, slot)) {
        slots_[gap] = slots_[slot];
        gap = slot;
      }
    }
    places_[content] = block;
  }

 private:
  static uint64_t slots(uint64_t count) { return count + count / 3 + 1; }
  size_t home(int32_t block) const {
    return uint64_t{static_cast<uint32_t>(block) * 2654435769u} * slots_.size() >> 32;
  }
  size_t next(size_t slot) const { return slot + 1 < slots_.size() ? slot + 1 : 0; }
  size_t distance(size_t from, size_t to) const {
    return to >= from ? to - from : to + slots_.size() - from;
  }

  std::vector<int32_t> places_;
  std::vector<uint32_t> slots_;
};
