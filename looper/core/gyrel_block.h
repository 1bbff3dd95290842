// The sound that the looper holds in memory, in chains of pooled blocks.
#pragma once

#include <atomic>
#include <memory>
#include <utility>
#include <vector>

#include "basics/relaxed.h"
#include "looper/core/gyrel_types.h"
#include "looper/events/gyrel_mem.h"

/// Samples of one channel, from a pool that uses them once. Only chains look inside.
class AudioBlock : public Preallocated {
 public:
  static constexpr nframes_t kFrames = 20000;

  /// Throws std::bad_alloc also before the last memory is used up.
  AudioBlock();

 private:
  friend class BlockChain;
  friend class AudioBlockIterator;

  const std::unique_ptr<sample_t[]> buf_;
  std::unique_ptr<AudioBlock> right_, next_;
  AudioBlock* previous_ = nullptr;
};

/// A loop's sound. The audio thread writes it, for a recorder and later for overdubs; before that,
/// a loader in its own thread. Length and picture may be read by any thread.
class BlockChain {
 public:
  /// An empty chain. `chunksize` is the number of frames for each value of its picture; 0: it has
  /// none. May wait for memory: not in the audio thread.
  BlockChain(Pool<AudioBlock>& pool, bool stereo, nframes_t chunksize);
  /// Gives the blocks back. Not in the audio thread.
  ~BlockChain();
  BlockChain(const BlockChain&) = delete;
  BlockChain& operator=(const BlockChain&) = delete;

  /// Adds frames at the end, taking blocks as they are needed and never an empty one. Neither
  /// allocates nor waits. False when no block is free: as many frames as had room were added, and
  /// the chain is whole. `right` isn't read for a mono chain.
  bool Append(const sample_t* left, const sample_t* right, nframes_t n);
  /// The same for threads that may wait for blocks. False when there is no memory for more.
  bool AppendWithWait(const sample_t* left, const sample_t* right, nframes_t n);

  /// Removes the click where the end meets the beginning: the last frames fade into the first ones,
  /// which are then cut off. With `keepstart`, for a loop that follows a pulse, nothing is cut off
  /// and they fade to where the first one begins. At most half of the chain takes part. Neither
  /// allocates nor waits. Before others read samples.
  void Smooth(bool keepstart = false);

  nframes_t GetTotalLen() const { return len_.load(std::memory_order_acquire); }
  bool IsStereo() const { return stereo_; }

  /// One value for each whole chunk that was appended: the peak is the distance from the lowest to
  /// the highest sample (0 included), the average that of the magnitudes. Clears and fills both;
  /// they keep their memory.
  void GetPeaksAvgs(std::vector<float>& peaks, std::vector<float>& avgs) const;

 private:
  friend class AudioBlockIterator;

  bool Add(const sample_t* left, const sample_t* right, nframes_t n, bool wait);
  bool AddBlock(bool wait);
  void UpdatePicture(const AudioBlock* block, nframes_t pos, nframes_t n, bool wait);
  std::pair<sample_t, sample_t> MeasureChunk(const AudioBlock*& block, nframes_t& ofs) const;
  bool PutValue(nframes_t chunk, sample_t peak, sample_t avg, bool wait);

  Pool<AudioBlock>& pool_;
  const bool stereo_;
  std::atomic<nframes_t> len_ = 0;
  nframes_t cut_ = 0;  ///< frames that were cut off in front; they still lie in the blocks
  std::unique_ptr<AudioBlock> first_;
  AudioBlock* last_ = nullptr;

  const nframes_t chunksize_;
  /// Peaks on the left, averages on the right. Null when the chain has none.
  const std::unique_ptr<BlockChain> picture_;
};

/// A position in a chain; after the end comes the beginning.
class AudioBlockIterator {
 public:
  /// Only here may the chain still be empty. Allocates, unless the fragment size is 0.
  AudioBlockIterator(BlockChain& chain, nframes_t fragmentsize);

  struct Fragment {
    const sample_t* left;
    const sample_t* right;  ///< the left one again for a mono chain
  };
  /// The next `n` frames from the position, at most the fragment size. They lie in the chain itself
  /// when one block has them all, and are valid until the next call. The position stays. Only in
  /// the thread that writes the chain.
  Fragment GetFragment(nframes_t n);
  /// The same for any other thread, as a copy. An overdub may write meanwhile: whoever gets a frame
  /// of it also finds that Loop::revision has changed. `right` is null for a mono chain.
  void CopyFragment(sample_t* left, sample_t* right, nframes_t n) const;
  /// Overwrites the frames at the position. The chain's picture shows each chunk as soon as its
  /// last frame is written. The position stays.
  void PutFragment(const sample_t* left, const sample_t* right, nframes_t n);

  void NextFragment(nframes_t n);
  /// Modulo the chain's length. Takes longer the more blocks it passes.
  void Jump(nframes_t ofs);

  /// The position in frames from the chain's start. Any thread.
  nframes_t GetPos() const { return pos_; }

 private:
  template <typename Use>
  void ForPieces(nframes_t n, Use use) const;

  BlockChain& chain_;
  AudioBlock* block_ = nullptr;  ///< that of the position; null: it never moved
  Relaxed<nframes_t> pos_ = 0;
  std::vector<sample_t> fragment_[2];  ///< for what crosses a block's end
};
