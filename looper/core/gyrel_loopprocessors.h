// The processors that record, overdub and play, and the memory of the inputs.
#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "basics/relaxed.h"
#include "looper/core/gyrel_block.h"
#include "looper/core/gyrel_processor.h"

class Loop;

/// The last seconds of the selected inputs. All recording takes the sound from here, also when
/// it is asked for a little late. It keeps the inputs' meters, too. One runs for the whole session.
class AudioMemory : public Processor {
 public:
  static constexpr nframes_t kSeconds = 10;

  explicit AudioMemory(Gyrel& app);

  void process(bool pre, nframes_t len, AudioBuffers& ab) override;

  /// Frames recorded since the start, in the count of RootProcessor::samplecnt. Any thread.
  uint64_t GetRecorded() const { return recorded_.load(std::memory_order_acquire); }
  /// Adds what was recorded from `from`, at most kSeconds ago, up to `to`. Any thread; the audio
  /// thread doesn't wait for blocks. False when there are none for all of it.
  bool CopyTo(BlockChain& chain, uint64_t from, uint64_t to) const;
  /// The input from RootProcessor::samplecnt on, up to the period's end; both sides the same for
  /// mono. In the audio thread.
  AudioBlockIterator::Fragment GetInput() const;

 private:
  std::vector<sample_t> ring_[2];  ///< the right one is empty for mono
  std::atomic<uint64_t> recorded_ = 0;
};

/// Works on the loop of one slot. At most one does.
///
/// What is asked to end says so by an EndRecordEvent with its serial, through the dispatch thread.
/// It keeps trying until it gets that event.
class LoopProcessor : public Processor {
 public:
  /// `sync` is the pulse to follow, or null.
  LoopProcessor(Gyrel& app, Pulse* sync);

  /// Names this processor for good; an address may come again.
  uint64_t serial() const { return serial_; }

  /// Frames from the loop's start; while it is recorded, its length so far. Any thread.
  nframes_t GetPos() const { return pos_; }

  /// How loud the loop is played, beside its own volume. Any thread. Changes of either are faded.
  void SetPlayVol(float vol);
  float GetPlayVol() const { return playvol_; }

  /// The loop that is played got this new pulse, and `nbeats` of its beats: sets the pulse to where
  /// the loop is, and follows it from now on. Any thread.
  void SyncUp(Pulse* pulse, int32_t nbeats);

  /// The loop that is played belongs to this pulse from now on, and has `nbeats` of its beats. It
  /// goes on at the nearest place that is in step; if it `leads`, the pulse is set to where the
  /// loop is. Any thread. Recorders keep to their pulse.
  virtual void Follow(Pulse* /*pulse*/, int32_t /*nbeats*/, bool /*leads*/) {}

  /// Any thread. A recorder without pulse ends at once, one with a pulse just behind a downbeat, an
  /// overdub after its fade. Players don't end.
  virtual void End() {}

 protected:
  friend class RootProcessor;

  /// Goes on at this position of the loop, `beat` downbeats after its start.
  virtual void Continue(nframes_t pos, int32_t beat);
  /// Counts a downbeat of this part. True when the loop starts again with it.
  bool ComesRound();
  /// Sends the EndRecordEvent, once.
  void AnnounceEnd(bool keeprecord);

  Pulse* sync_;
  Relaxed<bool> running_ = false;  ///< at a position of the complete loop
  Relaxed<nframes_t> pos_ = 0;
  int32_t beat_ = 0;
  Relaxed<int32_t> nbeats_ = 0;  ///< of the loop; while it is recorded, so far
  Relaxed<float> playvol_ = 1;

 private:
  static inline std::atomic<uint64_t> last_serial_ = 0;
  const uint64_t serial_ = ++last_serial_;
  bool announced_ = false;
};

class PlayProcessor;

/// Records a new loop. It takes its blocks itself and never overwrites what it has: without a free
/// block it ends by itself and keeps what was recorded.
class RecordProcessor : public LoopProcessor {
 public:
  /// With a pulse in the first half of its cycle the loop begins at the last downbeat, out of the
  /// audio memory; else at the next one. When the memory doesn't reach back to the downbeat, the
  /// loop begins now and follows no pulse. May wait for blocks: not in the audio thread.
  RecordProcessor(Gyrel& app, Pulse* sync);
  ~RecordProcessor() override;

  const uint64_t loop;  ///< the new loop's serial

  /// What is taken out before its end leaves a loop that ends here.
  void process(bool pre, nframes_t len, AudioBuffers& ab) override;
  /// With a pulse, the loop gets at least one beat.
  void End() override;
  /// Who begins to play when the loop comes round for the first time, with that very frame, so that
  /// nothing is missing; null for nobody. A child of the root, added after this one, that plays
  /// this chain. It has begun before the EndRecordEvent comes. Any thread.
  void SetNext(PlayProcessor* next);

  /// The one that it follows, or null.
  Pulse* GetPulse() const { return sync_; }
  /// The downbeats so far. Any thread.
  int32_t GetNBeats() const { return nbeats_; }

  /// The chain, also while it is recorded.
  const BlockChain& chain() const { return *chain_; }
  /// Once: the chain's new owner destroys it after this processor.
  std::unique_ptr<BlockChain> TakeChain() { return std::move(owned_); }

 private:
  void EndNow();
  void StartNext(nframes_t pos, int32_t beat);

  std::unique_ptr<BlockChain> owned_;
  BlockChain* const chain_;
  bool has_run_ = false, recording_ = false, starved_ = false;
  uint64_t downbeat_ = 0;  ///< the last one when recording was asked for
  uint64_t next_ = 0;      ///< the first frame that the chain doesn't have yet
  int32_t endbeat_ = 0;    ///< ends just behind this downbeat; 0: not asked to
  PlayProcessor* follower_ = nullptr;
};

/// Plays a loop. One with a pulse begins in step with it, and falls into step again each time that
/// the loop comes round.
class PlayProcessor : public LoopProcessor {
 public:
  PlayProcessor(Gyrel& app, Loop& loop, float playvol);

  void process(bool pre, nframes_t len, AudioBuffers& ab) override;
  void Follow(Pulse* pulse, int32_t nbeats, bool leads) override;

  /// Calls off what was to follow a recording, once. False when it has begun already. Else it never
  /// changes the loop, and may be taken out at any time. Any thread.
  virtual bool CallOff() { return !running_; }

 protected:
  void Continue(nframes_t pos, int32_t beat) override;
  /// Triggered in the second half of a cycle: begins with the next one.
  virtual bool WaitsForDownbeat() const { return true; }
  /// The frames at the position were played.
  virtual void Write(nframes_t /*len*/) {}

  Loop& loop_;
  AudioBlockIterator i_;

 private:
  friend class RecordProcessor;

  void Play(nframes_t len, const StereoBuffer& out);
  /// While it sounds.
  void Jump(nframes_t pos, int32_t beat);

  Volume vol_{0};
  bool held_ = false;  ///< until the recorder lets it start
};

/// Plays a loop and writes the input over it, mixed with what was there. When it has ended it plays
/// on until it is replaced.
class OverdubProcessor : public PlayProcessor {
 public:
  /// `feedback` is a float variable: how much of the old sound stays; null for half of it. The
  /// caller has called Loop::Change.
  OverdubProcessor(Gyrel& app, Loop& loop, float playvol, const UserVariable* feedback);

  /// When the sound breaks off, so does what is written, without an edge.
  void process(bool pre, nframes_t len, AudioBuffers& ab) override;
  void End() override;
  bool CallOff() override;

 protected:
  void Continue(nframes_t pos, int32_t beat) override;
  bool WaitsForDownbeat() const override { return false; }
  void Write(nframes_t len) override;

 private:
  float GetFeedback() const { return feedback_ ? static_cast<float>(*feedback_) : 0.5f; }

  const UserVariable* const feedback_;
  float lastfeedback_;
  Volume input_{0};
  bool ending_ = false;
  float changed_[2] = {};  ///< by how much the last frame was changed
  nframes_t skipped_ = 0;  ///< frames before the loop's end that a jump has just left out
  std::atomic<bool> has_begun_ = false;  ///< or was called off: what comes first holds
  std::vector<sample_t> mbuf_[2];
};

/// Lets the musician hear all inputs.
class PassthroughProcessor : public Processor {
 public:
  using Processor::Processor;

  void process(bool pre, nframes_t len, AudioBuffers& ab) override;
};
