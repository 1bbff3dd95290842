// The disks behind every simulated host adapter, and the luck that their commands have.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <random>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "drivers/sim/options.h"

namespace sim {

using Bytes = std::vector<uint8_t>;

constexpr uint32_t SECTOR = 512;
constexpr uint8_t GOOD = 0, CHECK_CONDITION = 2;

/// A SCSI disk of 512-byte sectors. In a new one every sector begins with its own number.
class Disk {
 public:
  /// With the contents of a file, which gets at once what is written. An empty name makes a new
  /// disk of 64 MB.
  explicit Disk(const std::string& file);

  /// How many bytes the initiator sends with this command; 0 for most.
  uint32_t data_out_length(std::span<const uint8_t> cdb) const;

  struct Outcome {
    uint8_t status;
    Bytes data;  ///< for the initiator
  };
  /// Carries the command out, with what the initiator has sent.
  Outcome execute(std::span<const uint8_t> cdb, std::span<const uint8_t> data_out);

  /// The next command fails after its data was moved (CHECK CONDITION, hardware error).
  void fail_next() { fails_ = true; }
  /// Why the last command failed; REQUEST SENSE answers the same, and clears it.
  std::array<uint8_t, 18> take_sense();
  uint32_t sectors() const { return static_cast<uint32_t>(content_.size() / SECTOR); }

 private:
  /// Into the file. False when that fails.
  bool Save(uint32_t sector, std::span<const uint8_t> data) const;

  const std::string file_;
  std::vector<uint8_t> content_;
  std::array<uint8_t, 18> sense_{};
  bool fails_ = false;
};

/// The disks of an adapter by their ID: the keys diskN=FILE and seed=N.
class DiskSet {
 public:
  explicit DiskSet(ModelOptions& options);

  /// Null when there is none.
  Disk* at(unsigned id) { return id < disks_.size() ? disks_[id].get() : nullptr; }
  /// Two disks change places; one of them may be missing.
  void exchange(unsigned a, unsigned b) { std::swap(disks_.at(a), disks_.at(b)); }
  /// Without gaps, for adapters whose drives are numbered.
  unsigned count() const;

  /// Lets a disk carry a command out; "error" makes the next one fail, whichever disk has it.
  Disk::Outcome execute(unsigned id, std::span<const uint8_t> cdb,
                        std::span<const uint8_t> data_out);
  /// Calls `complete` when a command that begins now is done: late, in another order than others,
  /// sometimes together with them, and not while the disks are stalled.
  void schedule(std::function<void()> complete);
  /// A number below `limit`, by the seed.
  uint32_t random(uint32_t limit) { return static_cast<uint32_t>(random_() % limit); }

  /// "error": the next command fails after its data was moved. "stall": running commands are held
  /// back for 40 s. False for other events, which are the adapter's.
  bool poke(std::string_view event);

 private:
  std::array<std::unique_ptr<Disk>, 40> disks_;
  std::mt19937 random_;
  uint64_t stalled_until_ = 0;
  bool next_fails_ = false;
};

}  // namespace sim
