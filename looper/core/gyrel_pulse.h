// The tempo grid that loops are recorded against.
#pragma once

#include <array>
#include <limits>
#include <optional>

#include "basics/relaxed.h"
#include "looper/core/gyrel_processor.h"

/// A cycle of frames. It may begin anywhere in a period: the root runs pulses and loops in parts,
/// so that a downbeat is always the first frame of a part. Functions that change it may be called
/// in any thread and go through AudioQueue.
class Pulse : public Processor {
 public:
  /// No cycle is shorter.
  static constexpr nframes_t kShortest = kFadeFrames;
  /// Nobody taps more beats in a second.
  static constexpr nframes_t kMostBeats = 6;

  /// With a length of 0 it doesn't run, and counts as no pulse, until its second Tap.
  Pulse(Gyrel& app, nframes_t len);

  void process(bool pre, nframes_t len, AudioBuffers& ab) override;

  /// With `newlen`, the time since the last such tap becomes the length. The next downbeat comes at
  /// once when it is nearer than the last one, else a full length later. Without loops a pulse that
  /// is too short for a beat gives way to slower ones, too.
  void Tap(bool newlen, bool has_loops = true);
  void SwitchMetronome(bool active);
  /// Starts with the next downbeat; stops at once.
  void SetMIDIClock(bool start);
  /// The other one's metronome and MIDI clock go on here.
  void TakeOver(const Pulse& other);

  // Any thread.
  nframes_t GetLength() const { return len_; }
  /// From 0 up to the length.
  nframes_t GetPos() const { return std::min<nframes_t>(curpos_, len_); }
  /// The nearest whole number of cycles, at least one. The pulse runs.
  nframes_t QuantizeLength(nframes_t src) const;
  /// RootProcessor::samplecnt at which the present cycle began.
  uint64_t GetDownbeat() const { return downbeat_; }
  /// Its tempo is that of another program.
  bool FollowsTransport() const { return cycle_ != kNowhere; }

  // The root's, in the audio thread.

  /// At the start of a period: while another program's transport rolls, cycles are its bars or
  /// beats.
  void FollowTransport();
  /// At the start of each part, before anything runs in it: a cycle that is due begins. Answers how
  /// long the part may be.
  nframes_t Begin();

  // The audio thread, for processors that follow this pulse: they run after it in each part and
  // look here, so that no downbeat is ever lost.

  /// A cycle began with this part.
  bool Wrapped() const { return wrapped_; }
  /// With the length or more, the next cycle is due.
  void SetPos(nframes_t pos) { curpos_ = pos; }
  /// Tells listeners: -1 for a downbeat, 0 when a recording ends just behind one.
  void BroadcastSync(int32_t syncidx);

 private:
  void SendClock(nframes_t len);

  static constexpr nframes_t kMetroLen = 800;

  Relaxed<nframes_t> len_, curpos_ = 0;
  Relaxed<uint64_t> downbeat_ = 0;
  bool wrapped_ = false;
  std::optional<uint64_t> prevtap_;

  static constexpr double kNowhere = std::numeric_limits<double>::infinity();
  Relaxed<double> cycle_ = kNowhere;  ///< the present one in the transport's count, from 0

  enum class Clock { kOff, kStart, kRuns } clockrun_ = Clock::kOff;
  int64_t sent_ = 0;  ///< clocks in this cycle

  std::array<sample_t, kMetroLen> metro_;
  nframes_t metroofs_ = kMetroLen;
  bool metroactive_ = false;
  Volume metrovol_{0};
};
