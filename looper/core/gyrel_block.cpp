/*
 * Keeps a recording as a chain of blocks of equal size, with a second chain, the picture, for the
 * peak and average of each chunk. Appended samples go through Add, which publishes the new length
 * and then lets UpdatePicture measure the chunks that are complete. Iterators read and overdub the
 * chain as an endless loop. Smooth hides the seam and may drop the first frames by raising cut_;
 * blocks and chunks stay in place, so every position in a block is counted with cut_ added.
 */
#include "looper/core/gyrel_block.h"

#include <malloc.h>
#include <sys/mman.h>

#include <algorithm>
#include <cmath>
#include <fstream>
#include <new>
#include <string>
#include <utility>

namespace {

// An overdub writes samples while other threads read them.

void Store(const sample_t* from, sample_t* to, nframes_t n) {
  for (nframes_t i = 0; i < n; ++i) {
    std::atomic_ref(to[i]).store(from[i], std::memory_order_relaxed);
  }
}

void Load(sample_t* from, sample_t* to, nframes_t n) {
  for (nframes_t i = 0; i < n; ++i) {
    to[i] = std::atomic_ref(from[i]).load(std::memory_order_relaxed);
  }
}

/// Whoever needs memory for something else has to find some, or the program ends, with every loop
/// that isn't saved.
constexpr size_t kSpare = 100'000'000;

/// What the machine has left: the looper's memory is locked.
bool IsMachineFull() {
  std::ifstream info("/proc/meminfo");
  for (std::string word; info >> word;) {
    if (word != "MemAvailable:") continue;
    size_t kilobytes = kSpare;
    info >> kilobytes;
    // The file counts in kB, so the limit is 97656. A system without this line counts as not full.
    return kilobytes < kSpare / 1024;
  }
  return false;
}

/// The process may have a limit of its own.
bool IsAddressSpaceFull() {
  // PROT_NONE reserves addresses that nobody can touch: this only tries whether there is room, and
  // gives it back at once.
  void* const spare = mmap(nullptr, kSpare, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return spare == MAP_FAILED || munmap(spare, kSpare) != 0;
}

/// Zeros, so that the audio thread isn't the first to touch this memory.
sample_t* NewSamples(nframes_t n) {
  // They get pages of their own, which go back to the machine with them. The heap would keep those
  // of erased loops, and there would be no room for new ones.
  [[maybe_unused]] static const int done =
      mallopt(M_MMAP_THRESHOLD, static_cast<int>(n * sizeof(sample_t)));
  if (IsMachineFull() || IsAddressSpaceFull()) throw std::bad_alloc();
  return new sample_t[n]();
}

}  // namespace

AudioBlock::AudioBlock() : buf_(NewSamples(kFrames)) {}

// The picture is a stereo chain with peaks on the left and averages on the right. Its own chunk
// size of 0 gives it no picture, which ends the recursion.
BlockChain::BlockChain(Pool<AudioBlock>& pool, bool stereo, nframes_t chunksize)
    : pool_(pool),
      stereo_(stereo),
      chunksize_(chunksize),
      picture_(chunksize ? std::make_unique<BlockChain>(pool, true, 0) : nullptr) {}

// Blocks go one at a time. Left to themselves, each would destroy its successor from within its
// own destructor, and a long recording could use up the stack.
BlockChain::~BlockChain() {
  while (first_) first_ = std::move(first_->next_);
}

bool BlockChain::Append(const sample_t* left, const sample_t* right, nframes_t n) {
  return Add(left, right, n, false);
}

bool BlockChain::AppendWithWait(const sample_t* left, const sample_t* right, nframes_t n) {
  return Add(left, right, n, true);
}

bool BlockChain::AddBlock(bool wait) {
  const auto take = [&] { return wait ? pool_.RTNewWithWait() : pool_.RTNew(); };
  std::unique_ptr<AudioBlock> block = take();
  // Both sides must be there before anything is linked. On failure the chain is as it was, and a
  // later call can try again.
  if (!block || (stereo_ && !(block->right_ = take()))) return false;
  block->previous_ = last_;
  // Bound before last_ moves on, or the new block would be linked to itself.
  std::unique_ptr<AudioBlock>& link = last_ ? last_->next_ : first_;
  last_ = block.get();
  link = std::move(block);
  return true;
}

bool BlockChain::Add(const sample_t* left, const sample_t* right, nframes_t n, bool wait) {
  while (n > 0) {
    // The end of the chain falls on a block's border when ofs is 0, also for an empty chain. With
    // blocks of 1000 frames, say, 300 frames added at 900 make two rounds: 100 fill the last block
    // and 200 begin a new one.
    const nframes_t pos = len_, ofs = (cut_ + pos) % AudioBlock::kFrames;
    if (ofs == 0 && !AddBlock(wait)) return false;
    const nframes_t count = std::min(n, AudioBlock::kFrames - ofs);
    std::copy_n(left, count, &last_->buf_[ofs]);
    if (stereo_) std::copy_n(right, count, &last_->right_->buf_[ofs]);
    // The release comes after the samples and the link to their block, so a thread that sees the
    // new length by an acquiring load finds both. If a later block can't be had, the frames
    // counted so far remain.
    len_.store(pos + count, std::memory_order_release);
    UpdatePicture(last_, pos, count, wait);
    left += count;
    if (stereo_) right += count;
    n -= count;
  }
  return true;
}

// The `n` frames at `pos` are new. They begin in `block`. A chunk is measured when its last frame
// comes.
void BlockChain::UpdatePicture(const AudioBlock* block, nframes_t pos, nframes_t n, bool wait) {
  if (!picture_) return;
  // What was cut off still counts, so that the chunks stay where they are.
  const nframes_t begin = cut_ + pos, end = begin + n;
  // Values that found no room are made up for.
  nframes_t chunk = std::min(begin / chunksize_, picture_->GetTotalLen());
  // For example, with chunks of 100, two values in the picture and 60 new frames at 250, measuring
  // starts at 200. Chunk 2 is complete at 300; the 10 frames after it wait. As `at` may lie in an
  // earlier block, the loop below walks back to it.
  const nframes_t at = chunk * chunksize_;
  for (nframes_t i = begin / AudioBlock::kFrames; i > at / AudioBlock::kFrames; --i) {
    block = block->previous_;
  }
  nframes_t ofs = at % AudioBlock::kFrames;
  for (; end - chunk * chunksize_ >= chunksize_; ++chunk) {
    const auto [peak, avg] = MeasureChunk(block, ofs);
    if (!picture_->PutValue(chunk, peak, avg, wait)) return;
  }
}

// Goes on to the next chunk.
std::pair<sample_t, sample_t> BlockChain::MeasureChunk(const AudioBlock*& block,
                                                       nframes_t& ofs) const {
  sample_t max = 0, min = 0, sum = 0;
  for (nframes_t rest = chunksize_; rest > 0;) {
    // The step to the next block is put off until more frames are needed: after the newest chunk
    // there may be no next block yet.
    if (ofs == AudioBlock::kFrames) {
      block = block->next_.get();
      ofs = 0;
    }
    const nframes_t count = std::min(rest, AudioBlock::kFrames - ofs);
    for (const AudioBlock* side = block; side; side = side->right_.get()) {
      for (nframes_t i = ofs; i < ofs + count; ++i) {
        max = std::max(max, side->buf_[i]);
        min = std::min(min, side->buf_[i]);
        sum += std::abs(side->buf_[i]);
      }
    }
    rest -= count;
    ofs += count;
  }
  // The peak is the span from lowest to highest, with 0 always included: samples from -0.25 to 0.5
  // give 0.75, and samples from 0.2 to 0.5 give 0.5. The average is that of the absolute values
  // over all sides.
  return {max - min, sum / chunksize_ / (stereo_ ? 2 : 1)};
}

// In a picture: changes a value or adds the next one.
bool BlockChain::PutValue(nframes_t chunk, sample_t peak, sample_t avg, bool wait) {
  // The chunk is never beyond len_, because UpdatePicture starts no later than at the first
  // missing value. Existing values are overwritten by atomic stores, since GetPeaksAvgs may be
  // reading them.
  if (chunk == len_) return Add(&peak, &avg, 1, wait);
  AudioBlock* block = first_.get();
  for (; chunk >= AudioBlock::kFrames; chunk -= AudioBlock::kFrames) block = block->next_.get();
  Store(&peak, &block->buf_[chunk], 1);
  Store(&avg, &block->right_->buf_[chunk], 1);
  return true;
}

void BlockChain::Smooth(bool keepstart) {
  // Half the length at most, so that the start and the end don't overlap. Fewer than two frames
  // are left as they are.
  const nframes_t len = len_, fade = std::min(kFadeFrames, len / 2);
  if (fade == 0) return;
  AudioBlockIterator begin(*this, 0), end(*this, 0);
  end.Jump(len - fade);
  sample_t to[2][kFadeFrames], seam[2][kFadeFrames];
  begin.CopyFragment(to[0], to[1], fade);
  end.CopyFragment(seam[0], seam[1], fade);
  for (int side = 0; side <= stereo_; ++side) {
    for (nframes_t i = 0; i < fade; ++i) {
      const float mix = static_cast<float>(i) / static_cast<float>(fade);
      // The end turns gradually into what the loop goes on with. If the start is kept, that is its
      // first sample, held; otherwise it is the start's own first frames, which are then cut off.
      // With 1000 frames and a fade of 100, frames 900 to 999 take on 0 to 99, and frame 100
      // follows.
      seam[side][i] = mix * to[side][keepstart ? 0 : i] + (1 - mix) * seam[side][i];
    }
  }
  // This must come before the cut, because the iterator's position counts from the old start.
  end.PutFragment(seam[0], seam[1], fade);
  if (keepstart) return;
  cut_ += fade;
  len_ = len - fade;
}

void BlockChain::GetPeaksAvgs(std::vector<float>& peaks, std::vector<float>& avgs) const {
  // The count is taken once. The picture may grow meanwhile, but only blocks that this count
  // covers are visited.
  const nframes_t count = picture_ ? picture_->GetTotalLen() : 0;
  peaks.resize(count);
  avgs.resize(count);
  const AudioBlock* block = nullptr;
  for (nframes_t done = 0; done < count; done += AudioBlock::kFrames) {
    block = block ? block->next_.get() : picture_->first_.get();
    const nframes_t n = std::min(count - done, AudioBlock::kFrames);
    Load(block->buf_.get(), &peaks[done], n);
    Load(block->right_->buf_.get(), &avgs[done], n);
  }
}

AudioBlockIterator::AudioBlockIterator(BlockChain& chain, nframes_t fragmentsize) : chain_(chain) {
  // Room for pieces that GetFragment has to join, so it may be asked for at most this many frames.
  fragment_[0].resize(fragmentsize);
  if (chain.IsStereo()) fragment_[1].resize(fragmentsize);
}

// Calls use(block, offset, frames before, count) for each block's part of the next frames.
template <typename Use>
void AudioBlockIterator::ForPieces(nframes_t n, Use use) const {
  // The chain must have at least one frame, or the loop would never advance. It may go round more
  // than once: at 900 of 1000 frames, 256 are 100 from the end and 156 from the start.
  const nframes_t len = chain_.GetTotalLen();
  AudioBlock* block = block_ ? block_ : chain_.first_.get();
  nframes_t pos = pos_;
  for (nframes_t done = 0; done < n;) {
    const nframes_t ofs = (chain_.cut_ + pos) % AudioBlock::kFrames;
    const nframes_t count = std::min({n - done, AudioBlock::kFrames - ofs, len - pos});
    use(*block, ofs, done, count);
    done += count;
    pos += count;
    // The end of the loop is tested first, since the last block has no next one. Starting again at
    // first_ relies on cut_ being less than a block.
    if (pos == len) {
      pos = 0;
      block = chain_.first_.get();
    } else if (ofs + count == AudioBlock::kFrames) {
      block = block->next_.get();
    }
  }
}

AudioBlockIterator::Fragment AudioBlockIterator::GetFragment(nframes_t n) {
  const bool stereo = chain_.IsStereo();
  Fragment whole;
  ForPieces(n, [&](const AudioBlock& from, nframes_t ofs, nframes_t done, nframes_t count) {
    const sample_t* const left = &from.buf_[ofs];
    const sample_t* const right = stereo ? &from.right_->buf_[ofs] : left;
    // Frames that lie in one block are lent without copying. Only those across a border or the
    // seam are joined in fragment_, where the next such call overwrites them. For mono both
    // pointers are the same. The reads aren't atomic, so this is for the thread that overdubs;
    // others take CopyFragment.
    if (count == n) {
      whole = {left, right};
      return;
    }
    std::copy_n(left, count, &fragment_[0][done]);
    if (stereo) std::copy_n(right, count, &fragment_[1][done]);
    whole = {fragment_[0].data(), fragment_[stereo].data()};
  });
  return whole;
}

void AudioBlockIterator::CopyFragment(sample_t* left, sample_t* right, nframes_t n) const {
  ForPieces(n, [&](const AudioBlock& from, nframes_t ofs, nframes_t done, nframes_t count) {
    Load(&from.buf_[ofs], left + done, count);
    // For mono, `right` isn't written at all.
    if (chain_.IsStereo()) Load(&from.right_->buf_[ofs], right + done, count);
  });
}

void AudioBlockIterator::PutFragment(const sample_t* left, const sample_t* right, nframes_t n) {
  ForPieces(n, [&](const AudioBlock& to, nframes_t ofs, nframes_t done, nframes_t count) {
    Store(left + done, &to.buf_[ofs], count);
    if (chain_.IsStereo()) Store(right + done, &to.right_->buf_[ofs], count);
    // Pieces after the seam lie at the start again, hence the remainder. It doesn't wait for
    // memory, so that the audio thread can overdub; a value that finds no room is made up for
    // later.
    chain_.UpdatePicture(&to, (pos_ + done) % chain_.GetTotalLen(), count, false);
  });
}

void AudioBlockIterator::NextFragment(nframes_t n) { Jump(pos_ + n); }

void AudioBlockIterator::Jump(nframes_t ofs) {
  // The chain must not be empty, as this divides by its length.
  const nframes_t pos = ofs % chain_.GetTotalLen();
  // Blocks are followed forwards only, so a jump back, like the wrap at the end, starts again from
  // the first one.
  if (!block_ || pos < pos_) {
    block_ = chain_.first_.get();
    pos_ = 0;
  }
  const auto index = [&](nframes_t at) { return (chain_.cut_ + at) / AudioBlock::kFrames; };
  // With blocks of 1000 frames and 100 cut off, going from 850 to 950 means 950 to 1050 in the
  // blocks, which is one step.
  for (nframes_t i = index(pos_); i < index(pos); ++i) block_ = block_->next_.get();
  pos_ = pos;
}
