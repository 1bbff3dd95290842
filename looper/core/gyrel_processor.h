// The processor tree: everything that sounds.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "basics/relaxed.h"
#include "looper/core/gyrel_app.h"
#include "looper/core/gyrel_audiobuffers.h"
#include "looper/core/gyrel_audioqueue.h"

class LoopProcessor;
class Pulse;

/// Makes or takes sound, in the audio thread. Constructors run elsewhere and may allocate and wait;
/// destructors run in the clean-up thread.
class Processor : public Disposable, public EventProducer {
 public:
  explicit Processor(Gyrel& app) : app_(app) {}

  /// Adds its sound to ab.out. With `pre` that breaks off here: it adds the `len` frames,
  /// kFadeFrames at most, that would have come next, without live input, and doesn't move on.
  virtual void process(bool pre, nframes_t len, AudioBuffers& ab) = 0;

 protected:
  Gyrel& app_;

 private:
  friend class RootProcessor;

  std::unique_ptr<Processor> next_;  ///< among the root's children
};

/// The order in which a period runs its processors. Pulses and loops run in parts of it, as each
/// downbeat begins a new one: RootProcessor::samplecnt and ab.out are then at the part's first
/// frame.
enum class ProcessorKind {
  kInput,    ///< the synthesizer: it sounds as an input of those behind it; stays to the end
  kMemory,   ///< the memory of the inputs, from which loops take them; stays to the end
  kPulse,    ///< pulses, and nothing else
  kLoop,     ///< recorders, overdubs and players
  kMonitor,  ///< heard without the master output volume; stays to the end
  kOutput    ///< only reads the finished mix, in ab.out; stays to the end
};

/// Mixes its children. AddChild, DelChild, ReplaceChild and the volumes may be called in any
/// thread: they go through AudioQueue, take effect together before the next period, and don't
/// click.
class RootProcessor {
 public:
  explicit RootProcessor(Gyrel& app);
  /// Disposes of all children. No period runs any more.
  ~RootProcessor();
  RootProcessor(const RootProcessor&) = delete;
  RootProcessor& operator=(const RootProcessor&) = delete;

  /// A period of Gyrel::fragmentsize frames: runs what AudioQueue has, then all processors. Makes
  /// this thread the audio thread for as long as it takes.
  void process(AudioBuffers& ab);

  /// Answers the child, which the caller may use until it takes the child out.
  template <typename Child>
  Child* AddChild(std::unique_ptr<Child> child, ProcessorKind kind) {
    Child* const borrowed = child.get();
    Add(child.release(), kind);
    return borrowed;
  }
  /// The child fades out and is disposed of.
  void DelChild(Processor* child);
  /// Both at once; `next` goes on where `child` is at that moment.
  void ReplaceChild(LoopProcessor* child, std::unique_ptr<LoopProcessor> next);

  /// The tempo that the transport shows; null for none. Taken back by taking the pulse out.
  void SetCurrentPulse(Pulse* pulse);
  /// In the audio thread.
  Pulse* GetCurrentPulse() const { return curpulse_; }

  void SetOutputVolume(float vol);
  void SetInputVolume(float vol);
  /// Change the factor by which the volume goes up or down in each period.
  void AdjustOutputVolume(float adjust);
  void AdjustInputVolume(float adjust);

  /// The child's sound breaks off here, and fades out. In the audio thread.
  void FadeOut(Processor& child);

  void ResetLimiter();
  void ToggleLimiterFreeze();

  // For all threads to read.
  Relaxed<float> outputvol = 1;
  Relaxed<float> inputvol = 1;
  Relaxed<float> curlimitvol = 1;
  Relaxed<uint64_t> samplecnt = 0;  ///< frames since the start

 private:
  void Add(Processor* child, ProcessorKind kind);
  void TakeOut(Processor* child, Processor* next);
  void Run(ProcessorKind kind, nframes_t len, AudioBuffers& ab);
  template <typename Use>
  void ForPulses(Use use);
  void RunLoops(nframes_t len, AudioBuffers& ab);
  void AddFading(nframes_t len, const StereoBuffer& out);
  void Limit(nframes_t len, const StereoBuffer& out);

  Gyrel& app_;
  std::array<std::unique_ptr<Processor>, 6> children_;  ///< the first one of each kind
  Pulse* curpulse_ = nullptr;

  /// What still sounds of children that broke off, from the next frame on.
  std::array<sample_t, kFadeFrames> fading_[2] = {};
  nframes_t fadingrest_ = 0;
  AudioBuffers fadingab_;

  float doutputvol_ = 1, dinputvol_ = 1;
  Volume outvolume_;

  float limitvol_ = 1, dlimitvol_, maxvol_;
  bool limiterfreeze_ = false;
};
