// The tempo grid that loops are recorded against.
#pragma once

#include <array>
#include <optional>

#include "basics/relaxed.h"
#include "looper/core/gyrel_processor.h"

/// A cycle of frames. It takes whole periods: the next one begins with the first period after its
/// end. Functions that change it may be called in any thread and go through AudioQueue.
class Pulse : public Processor {
 public:
  /// With a length of 0 it doesn't run, and counts as no pulse, until its second Tap.
  Pulse(Gyrel& app, nframes_t len);

  void process(bool pre, nframes_t len, AudioBuffers& ab) override;

  /// With `newlen`, the time since the last such tap becomes the length. The next downbeat comes at
  /// once when it is nearer than the last one, else a full length later.
  void Tap(bool newlen);
  void SwitchMetronome(bool active);
  /// Starts with the next downbeat; stops at once.
  void SetMIDIClock(bool start);

  // Any thread.
  nframes_t GetLength() const { return len_; }
  /// From 0 up to the length.
  nframes_t GetPos() const { return std::min<nframes_t>(curpos_, len_); }
  /// The nearest whole number of cycles, at least one. The pulse runs.
  nframes_t QuantizeLength(nframes_t src) const;
  /// RootProcessor::samplecnt at which the present cycle began.
  uint64_t GetDownbeat() const { return downbeat_; }

  // The audio thread, for processors that follow this pulse: they run after it in each period and
  // look here, so that no downbeat is ever lost.

  /// A cycle began with this period.
  bool Wrapped() const { return wrapped_; }
  void SetPos(nframes_t pos) { curpos_ = pos; }
  /// Tells listeners: -1 for a downbeat, 0 when a recording ends just behind one.
  void BroadcastSync(int32_t syncidx);

 private:
  void Advance(nframes_t len);
  bool FollowTransport();
  void SendClock(nframes_t oldpos);

  static constexpr nframes_t kMetroLen = 800;

  Relaxed<nframes_t> len_, curpos_ = 0;
  Relaxed<uint64_t> downbeat_ = 0;
  bool wrapped_ = false;
  std::optional<uint64_t> prevtap_;

  // The transport as it was last seen.
  char prev_sync_type_ = 0;
  int32_t prev_sync_speed_ = -1, prev_sync_bb_ = -1, sync_cnt_ = 0;
  double prevbpm_ = 0;

  enum class Clock { kOff, kStart, kRuns } clockrun_ = Clock::kOff;

  std::array<sample_t, kMetroLen> metro_;
  nframes_t metroofs_ = kMetroLen;
  bool metroactive_ = false;
  float metrovol_ = 0;  ///< at the end of the last period
};
