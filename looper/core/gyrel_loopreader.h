// Brings a loop back from its files.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "looper/core/gyrel_coders.h"
#include "looper/core/gyrel_filenames.h"
#include "looper/core/gyrel_loops.h"
#include "looper/core/gyrel_savedata.h"

/// Reads one loop in steps, in the block manager's thread. It says what goes wrong.
class LoopReader {
 public:
  /// `filename` is the path without extension; the name behind the digest may have changed since.
  LoopReader(Gyrel& app, const std::string& filename);
  /// Says so when it ends early.
  ~LoopReader();

  /// Nothing for a loop whose files don't say it, or say it of other sound.
  const std::optional<Digest>& GetHash() const { return hash_; }

  /// Reads some more. False when there is no more to read.
  bool Step();
  /// Once, after the last step. Null when nothing could be read. For `tempo` see SceneLoop::data.
  std::unique_ptr<Loop> GetLoop(float vol, const LoopData& tempo);
  /// Of that loop: frames, or 0.
  nframes_t GetPulseLen() const { return data_.pulselen; }
  /// Why it can't be read, in that case.
  const std::string& GetTrouble() const { return trouble_; }

 private:
  void ReadData(const std::string& base, const std::string& filename);

  Gyrel& app_;
  std::optional<InputFile> file_;
  std::unique_ptr<iFileDecoder> dec_;
  std::unique_ptr<BlockChain> blocks_;

  LoopData data_{.is_smooth = false};
  std::optional<Digest> hash_;
  std::string name_;
  std::string trouble_ = "its file is damaged";
};
