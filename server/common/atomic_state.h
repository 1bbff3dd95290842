#pragma once

#include <atomic>
#include <bit>
#include <cstdint>

// Records that several processes read and write without locks. Every access is a whole word with
// acquire and release order, which on this machine costs no more than a plain one.

/// One such word; used like a plain value.
template <class T>
class Shared {
 public:
  Shared() = default;
  explicit Shared(T value) : fValue(value) {}
  Shared(const Shared& other) : fValue(T(other)) {}
  Shared& operator=(const Shared& other) { return *this = T(other); }

  operator T() const { return fValue.load(std::memory_order_acquire); }
  Shared& operator=(T value) {
    fValue.store(value, std::memory_order_release);
    return *this;
  }

 private:
  static_assert(std::atomic<T>::is_always_lock_free);
  std::atomic<T> fValue{};
};

/// Copies a record that may change meanwhile, from its first word to its last.
template <class T>
void CopyRecord(const T& from, T& to) {
  using Word __attribute__((may_alias)) = uint64_t;
  static_assert(sizeof(T) % sizeof(Word) == 0 && alignof(T) >= alignof(Word));
  const Word* source = reinterpret_cast<const Word*>(&from);
  Word* destination = reinterpret_cast<Word*>(&to);
  for (size_t i = 0; i < sizeof(T) / sizeof(Word); i++) {
    __atomic_store_n(destination + i, __atomic_load_n(source + i, __ATOMIC_ACQUIRE),
                     __ATOMIC_RELEASE);
  }
}

/// Two copies of a record: everybody reads the current one while its only writer changes the other
/// and publishes it. The driver's thread switches it in between two cycles.
template <class T>
class JackAtomicState {
 public:
  /// Changes with every switch: what was written is in effect once this differs from its value at
  /// the end of the change.
  uint16_t GetCurrentIndex() const { return CurIndex(fCounter.load(std::memory_order_acquire)); }

  /// For the cycle, which runs between two switches. A thread that is late may see the copy change
  /// under its hands: it must check what it uses as an index.
  const T* ReadCurrentState() const { return &fState[GetCurrentIndex() & 1]; }
  T* ReadCurrentState() { return &fState[GetCurrentIndex() & 1]; }

  /// Answers `read(state)`, and asks again when the state was switched meanwhile.
  template <class Read>
  auto ReadConsistent(Read read) const {
    for (;;) {
      const uint16_t index = GetCurrentIndex();
      auto result = read(fState[index & 1]);
      if (index == GetCurrentIndex()) {
        return result;
      }
    }
  }

  /// A written state waits for its switch.
  bool IsPendingChange() const {
    const uint32_t counter = fCounter.load(std::memory_order_acquire);
    return CurIndex(counter) != NextIndex(counter);
  }

  /// Makes the published state, if there is one, the current one. Answers whether there was.
  bool TrySwitchState() {
    uint32_t counter = fCounter.load(std::memory_order_acquire);
    while (!fCounter.compare_exchange_weak(counter, Counter(NextIndex(counter), NextIndex(counter)),
                                           std::memory_order_acq_rel)) {
    }
    return CurIndex(counter) != NextIndex(counter);
  }

 protected:
  /// For the writer: what it wrote last, switched in or not.
  const T* ReadWrittenState() const {
    const uint32_t counter = fCounter.load(std::memory_order_acquire);
    const bool pending = fCallWriteCounter != 0 || CurIndex(counter) != NextIndex(counter);
    return &fState[(CurIndex(counter) + pending) & 1];
  }

  /// Begins a change, or joins the one that is open, and answers the state to write: the current
  /// one's copy, or what was published and not switched in yet, which is withdrawn until the end.
  T* WriteNextStateStart() {
    uint32_t counter = fCounter.load(std::memory_order_acquire);
    if (fCallWriteCounter == 0) {
      while (!fCounter.compare_exchange_weak(counter, Counter(CurIndex(counter), CurIndex(counter)),
                                             std::memory_order_acq_rel)) {
      }
      if (CurIndex(counter) == NextIndex(counter)) {
        CopyRecord(fState[CurIndex(counter) & 1], fState[(CurIndex(counter) + 1) & 1]);
      }
    }
    fCallWriteCounter++;
    return &fState[(CurIndex(counter) + 1) & 1];
  }

  /// Publishes the change when it ends the outermost one.
  void WriteNextStateStop() {
    if (--fCallWriteCounter == 0) {
      fCounter.fetch_add(0x10000, std::memory_order_acq_rel);
    }
  }

 private:
  static uint16_t CurIndex(uint32_t counter) { return counter & 0xffff; }
  static uint16_t NextIndex(uint32_t counter) { return counter >> 16; }
  static uint32_t Counter(uint16_t cur, uint16_t next) { return uint32_t{next} << 16 | cur; }

  T fState[2];
  std::atomic<uint32_t> fCounter = 0;
  int32_t fCallWriteCounter = 0;  // open changes of the writer
};

/// A record that any number of threads write and read without waiting for each other. Every write
/// has a slot of its own until the next one replaces it, so a writer that is held up harms nobody;
/// readers get the one that was finished last. A writer that dies in the middle keeps its slot.
template <class T>
class JackAtomicArrayState {
 public:
  /// The number of the write that was finished last; 0 before the first one.
  uint64_t GetCurrentIndex() const { return fCurrent.load(std::memory_order_acquire); }

  /// False when no slot is free: 64 writers are busy or have died.
  bool Write(const T& value) {
    const uint64_t index = WriteSlot(value);
    if (index != 0) {
      FreeSlot(fCurrent.exchange(index, std::memory_order_acq_rel));
    }
    return index != 0;
  }

  /// Writes only if `current` is still the last one. Answers whether it did.
  bool Replace(uint64_t current, const T& value) {
    const uint64_t index = WriteSlot(value);
    const bool replaced =
        index != 0 && fCurrent.compare_exchange_strong(current, index, std::memory_order_acq_rel);
    FreeSlot(replaced ? current : index);
    return replaced;
  }

  /// Answers the number of the write that it read. Before the first one, or when others replace it
  /// again and again, `value` stays as it is and the answer is 0.
  uint64_t Read(T* value) const {
    for (int attempt = 0; attempt < 100; attempt++) {
      const uint64_t index = GetCurrentIndex();
      if (index == 0) {
        return 0;
      }
      const Slot& slot = fSlot[index % kSlots];
      T copy;
      CopyRecord(slot.value, copy);
      if (slot.index == index) {
        *value = copy;
        return index;
      }
    }
    return 0;
  }

 private:
  static constexpr int kSlots = 64;
  struct Slot {
    Shared<uint64_t> index{0};  // of the last write that began here
    T value{};
  };

  /// Answers the write's number, which also tells its slot, or 0.
  uint64_t WriteSlot(const T& value) {
    uint64_t used = fUsed.load(std::memory_order_acquire);
    while (~used != 0 &&
           !fUsed.compare_exchange_weak(used, used | (used + 1), std::memory_order_acq_rel)) {
    }
    if (~used == 0) {
      return 0;
    }
    const int free = std::countr_one(used);
    Slot& slot = fSlot[free];
    const uint64_t index = (slot.index / kSlots + 1) * kSlots + free;
    slot.index = index;
    CopyRecord(value, slot.value);
    return index;
  }

  void FreeSlot(uint64_t index) {
    if (index != 0) {
      fUsed.fetch_and(~(uint64_t{1} << index % kSlots), std::memory_order_acq_rel);
    }
  }

  Slot fSlot[kSlots];
  std::atomic<uint64_t> fUsed = 0;  // a bit for each slot that is being written or the current one
  std::atomic<uint64_t> fCurrent = 0;
};
