#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

/// The longest delay of an effect in samples, 64 MB a channel: more than six minutes at 44100 Hz.
constexpr int kLongestDelay = 1 << 24;

/// A queue of samples (or of whole frames) that delays what passes through it. Only reserve()
/// allocates.
template <typename T>
class DELAY_LINE {
 public:
  size_t size() const { return size_; }

  /// Room for that many samples.
  void reserve(size_t length) {
    if (length <= ring_.size()) return;
    std::rotate(ring_.begin(), ring_.begin() + front_, ring_.end());
    front_ = 0;
    ring_.resize(length);
    // A line that grows step by step doubles its memory: the next steps are free.
    ring_.resize(ring_.capacity());
  }

  /// Keeps the oldest samples.
  void cut(size_t length) { size_ = std::min(size_, length); }

  /// Puts in work(n, oldest) for n = 0 to count - 1. `oldest` is taken out, or silence as long as
  /// the line holds fewer than `length` samples; that is at least 1 and reserved.
  template <typename WORK>
  void run(size_t length, size_t count, WORK work) {
    size_t n = 0;
    for (; n < count && size_ < length; ++n, ++size_) ring_[wrapped(front_ + size_)] = work(n, T{});
    while (n < count) {
      const size_t back = wrapped(front_ + size_);
      const T* const out = ring_.data() + front_;
      T* const in = ring_.data() + back;
      size_t piece = std::min({count - n, ring_.size() - front_, ring_.size() - back});
      if (size_ < 16) {
        for (size_t i = 0; i < piece; ++i) in[i] = work(n + i, out[i]);
      } else {
        // No sample in the piece depends on another one, and the compiler can use vectors.
        piece = std::min(piece, size_);
#pragma GCC ivdep
        for (size_t i = 0; i < piece; ++i) in[i] = work(n + i, out[i]);
      }
      front_ = wrapped(front_ + piece);
      n += piece;
    }
  }

 private:
  size_t wrapped(size_t index) const { return index < ring_.size() ? index : index - ring_.size(); }

  std::vector<T> ring_;
  size_t front_ = 0, size_ = 0;
};
