// Puts a loop into the library while it plays.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

#include "basics/safe_file.h"
#include "looper/core/gyrel_coders.h"
#include "looper/core/gyrel_filenames.h"
#include "looper/core/gyrel_loops.h"
#include "looper/core/gyrel_savedata.h"

/// A thread for what waits until the disk has it. One task at a time.
class DiskThread {
 public:
  DiskThread();

  void Start(std::function<std::error_code()> task);
  bool IsBusy() const { return busy_; }
  /// What the last task has answered.
  std::error_code GetResult() const { return result_; }

 private:
  std::function<std::error_code()> task_;
  std::error_code result_;
  std::atomic<bool> busy_ = false;
  Worker worker_;
};

/// Writes one loop in steps, in the block manager's thread. It says what goes wrong, and the
/// library then has what it had before.
class LoopWriter {
 public:
  /// Nobody records on the loop. `disk` has no other task meanwhile, and no step is made while it
  /// is busy.
  LoopWriter(Gyrel& app, DiskThread& disk, const Loop& loop, const LoopData& data);

  enum class State {
    kHashing,
    kWriting,
    kClosing,  ///< from here on, the loop itself isn't needed any more
    kSaved,
    kChanged,  ///< an overdub began
    kFailed
  };
  State Step();
  /// The chain is about to be freed.
  void RefDeleted(const BlockChain& chain);

  const uint64_t serial;  ///< the loop's
  const uint32_t revision;
  const LoopData data;

  // Once it is saved.

  const Digest& GetHash() const { return hash_; }
  /// What its file says.
  const LoopData& GetSaved() const { return saved_; }
  const std::string& GetPath() const { return path_; }
  /// The loop's name at the start, which is also that of its file.
  const std::string& GetName() const { return name_.name; }
  /// Why it isn't saved, when it has failed.
  const std::string& GetTrouble() const { return trouble_; }
  /// The library didn't have it before.
  bool IsNew() const { return audio_.has_value(); }

 private:
  nframes_t ReadLoop();
  State Hash();
  State Open();
  State Write();
  State Finish();
  State Close();
  State Fail(std::error_code error);
  bool IsInLibrary(codec format) const;

  Gyrel& app_;
  DiskThread& disk_;
  State state_ = State::kHashing;

  const Loop* loop_;
  AudioBlockIterator place_;
  nframes_t rest_;  ///< frames still to be read
  std::vector<sample_t> left_, right_;

  DigestMaker digest_;
  std::chrono::duration<double, std::milli> hashtime_{};
  Digest hash_{};
  LoopData saved_;
  SavedName name_;
  std::string path_;  ///< the sound's
  std::string trouble_;
  std::optional<FileReplacement> audio_, sidecar_;
  std::unique_ptr<iFileEncoder> enc_;
};
