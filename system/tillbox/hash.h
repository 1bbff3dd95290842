// A hash table that grows by factors, for entries that bring their own hash and comparison.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <forward_list>
#include <functional>
#include <stdexcept>
#include <string_view>
#include <utility>
#include <vector>

/// When a table changes its size, by its share of buckets that are in use.
struct HashTuning {
  float shrink_threshold = 0, shrink_factor = 1;
  float growth_threshold = 0.8F, growth_factor = 1.414F;
  bool sizes_are_buckets = false;  ///< or else entries

  bool is_valid() const {
    return growth_threshold > 0.1F && growth_threshold < 0.9F && growth_factor > 1.1F &&
           shrink_threshold >= 0 && shrink_threshold + 0.1F < shrink_factor && shrink_factor <= 1 &&
           shrink_threshold + 0.1F < growth_threshold;
  }
};

/// Entries stay where they are until they are removed.
template <typename Entry>
class HashTable {
 public:
  /// Answers a bucket, below the number of buckets that it is given.
  using Hasher = std::function<size_t(const Entry&, size_t)>;
  using Comparator = std::function<bool(const Entry&, const Entry&)>;

  /// Has room for `size` entries or buckets, as the tuning says. Throws std::invalid_argument for a
  /// tuning that makes no sense, std::length_error for a size beyond all memory.
  HashTable(size_t size, Hasher hasher, Comparator equal, const HashTuning& tuning = {})
      : hasher_(std::move(hasher)), equal_(std::move(equal)), tuning_(tuning) {
    if (!tuning.is_valid()) throw std::invalid_argument("HashTuning");
    buckets_.resize(bucket_count(size));
  }

  /// Answers the entry in the table, and whether it is this one: an equal one stays.
  std::pair<Entry*, bool> insert(Entry entry) {
    Bucket& bucket = bucket_of(entry);
    for (Entry& present : bucket) {
      if (equal_(present, entry)) return {&present, false};
    }
    const bool is_first = bucket.empty();
    const auto place = is_first ? bucket.before_begin() : bucket.begin();
    Entry* const stored = &*bucket.insert_after(place, std::move(entry));
    ++entries_;
    if (is_first) {
      ++used_;
      if (used_ > tuning_.growth_threshold * buckets_.size()) resize(tuning_.growth_factor);
    }
    return {stored, true};
  }

  /// nullptr: there is no equal one.
  const Entry* find(const Entry& entry) const {
    for (const Entry& present : bucket_of(entry)) {
      if (equal_(present, entry)) return &present;
    }
    return nullptr;
  }

  /// Answers whether there was an equal one.
  bool remove(const Entry& entry) {
    Bucket& bucket = bucket_of(entry);
    for (auto before = bucket.before_begin(); std::next(before) != bucket.end(); ++before) {
      if (!equal_(*std::next(before), entry)) continue;
      bucket.erase_after(before);
      --entries_;
      if (bucket.empty()) {
        --used_;
        if (used_ < tuning_.shrink_threshold * buckets_.size()) resize(tuning_.shrink_factor);
      }
      return true;
    }
    return false;
  }

  void clear() {
    for (Bucket& bucket : buckets_) bucket.clear();
    entries_ = used_ = 0;
  }

  /// Shows `visit` one entry after the other until it answers false. Answers how many it saw.
  template <typename Visitor>
  size_t walk(Visitor visit) const {
    size_t count = 0;
    for (const Bucket& bucket : buckets_) {
      for (const Entry& entry : bucket) {
        ++count;
        if (!visit(entry)) return count;
      }
    }
    return count;
  }

  size_t entries() const { return entries_; }
  size_t buckets() const { return buckets_.size(); }
  size_t used_buckets() const { return used_; }
  size_t longest_chain() const {
    size_t longest = 0;
    for (const Bucket& bucket : buckets_) {
      const size_t length = std::distance(bucket.begin(), bucket.end());
      if (length > longest) longest = length;
    }
    return longest;
  }

  void print_statistics(std::FILE* stream) const {
    std::fprintf(stream,
                 "# entries:         %zu\n"
                 "# buckets:         %zu\n"
                 "# buckets used:    %zu (%.2f%%)\n"
                 "max bucket length: %zu\n",
                 entries(), buckets(), used_buckets(), 100.0 * used_ / buckets_.size(),
                 longest_chain());
  }

 private:
  using Bucket = std::forward_list<Entry>;

  /// Enough buckets for this size, a prime number.
  size_t bucket_count(size_t size) const {
    if (!tuning_.sizes_are_buckets) {
      // In double precision 16 entries would have 19 buckets and not 23.
      const float buckets = static_cast<float>(size) / tuning_.growth_threshold;
      if (buckets >= 4294967296.0F) throw std::length_error("HashTable");
      size = static_cast<size_t>(buckets);
    }
    if (size < 10) return 11;
    size |= 1;
    while (!is_prime(size)) size += 2;
    if (size > 536870911) throw std::length_error("HashTable");
    return size;
  }

  static bool is_prime(size_t odd) {
    for (size_t divisor = 3; divisor * divisor <= odd; divisor += 2) {
      if (odd % divisor == 0) return false;
    }
    return true;
  }

  size_t index_of(const Entry& entry, size_t count) const {
    const size_t index = hasher_(entry, count);
    if (index >= count) std::abort();
    return index;
  }
  Bucket& bucket_of(const Entry& entry) { return buckets_[index_of(entry, buckets_.size())]; }
  const Bucket& bucket_of(const Entry& entry) const {
    return buckets_[index_of(entry, buckets_.size())];
  }

  void resize(float factor) {
    float wanted = static_cast<float>(buckets_.size()) * factor;
    if (!tuning_.sizes_are_buckets) wanted *= tuning_.growth_threshold;
    std::vector<Bucket> resized(bucket_count(static_cast<size_t>(wanted)));
    used_ = 0;
    for (Bucket& bucket : buckets_) {
      while (!bucket.empty()) {
        Bucket& target = resized[index_of(bucket.front(), resized.size())];
        if (target.empty()) ++used_;
        const auto place = target.empty() ? target.before_begin() : target.begin();
        target.splice_after(place, bucket, bucket.before_begin());
      }
    }
    buckets_.swap(resized);
  }

  Hasher hasher_;
  Comparator equal_;
  HashTuning tuning_;
  std::vector<Bucket> buckets_;
  size_t entries_ = 0, used_ = 0;
};

/// A bucket for a text: turns the value left by 9 bits before each byte.
inline size_t rotating_hash(std::string_view text, size_t buckets) {
  size_t value = 0;
  for (const unsigned char byte : text)
    value = (value << 9 | value >> (8 * sizeof value - 9)) + byte;
  return value % buckets;
}

/// A bucket for a text: multiplies the value by 31 before each byte.
inline size_t multiplying_hash(std::string_view text, size_t buckets) {
  size_t value = 0;
  for (const unsigned char byte : text) value = (value * 31 + byte) % buckets;
  return value;
}
