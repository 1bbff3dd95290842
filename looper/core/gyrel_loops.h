// The numbered slots, the loops in them and the pulses.
#pragma once

#include <array>
#include <atomic>
#include <bitset>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "basics/relaxed.h"
#include "looper/core/gyrel_app.h"
#include "looper/core/gyrel_audioqueue.h"
#include "looper/core/gyrel_block.h"
#include "looper/core/gyrel_config.h"
#include "looper/core/gyrel_savedata.h"

class LoopProcessor;
class PlayProcessor;
class Pulse;
class RecordProcessor;

enum LoopStatus { T_LS_Off, T_LS_Recording, T_LS_Overdubbing, T_LS_Playing };

enum SaveStatus {
  NO_SAVE,
  SAVE_DONE  ///< complete in the library under its digest, and unchanged since
};

/// What has a file in the library. Guarded by LoopManager's lock.
struct Saveable {
  SaveStatus savestatus = NO_SAVE;
  std::array<uint8_t, 16> savehash{};  ///< the MD5 digest; holds with SAVE_DONE
  std::string trouble;                 ///< why the last try to save it failed; else empty
};

class Loop : public Disposable, public Saveable {
 public:
  Loop(Gyrel& app, std::unique_ptr<BlockChain> blocks, float vol, uint64_t serial = NewSerial());
  /// Waits until the block manager has let go of the chain.
  ~Loop() override;

  static uint64_t NewSerial();
  /// Names this loop for good, from its recording on: slots are reused, and addresses too.
  const uint64_t serial;
  /// The highest one is that of the newest loop: recordings may end in another order than they
  /// began.
  const uint64_t number;
  const std::unique_ptr<BlockChain> blocks;

  // Guarded by LoopManager's lock.
  std::string name;  ///< empty until the user gives one
  Pulse* pulse = nullptr;
  nframes_t pulselen = 0;      ///< of an erased loop, whose pulse may be gone
  LoopData saved;              ///< what its file says; holds with SAVE_DONE
  std::bitset<10> selections;  ///< the sets that it is in

  // Changed in the audio thread only, by AudioQueue.
  Relaxed<float> vol;
  Relaxed<float> dvol = 1;  ///< the volume's factor in each period

  /// On its way to `vol`, from a scene that has just been loaded; below 0 for none.
  Relaxed<float> nextvol = -1;
  float GetVolume() const {
    const float next = nextvol;
    return next < 0 ? float{vol} : next;
  }

  /// False for a moment when it is erased while it is recorded: what worked on it isn't out yet.
  std::atomic<bool> is_still = true;

  /// From its recorder; later changed with LoopManager's lock held.
  Relaxed<int32_t> nbeats = 0;

  /// An overdub is about to begin: the loop is no longer saved. With LoopManager's lock held.
  void Change() {
    savestatus = NO_SAVE;
    ++revision_;
  }
  /// Who reads the sound for a file compares this before the first frame and after the last one.
  /// Any thread.
  uint32_t revision() const { return revision_; }

 private:
  Gyrel& app_;
  std::atomic<uint32_t> revision_ = 0;
};

/// How a loop is played.
struct Activation {
  float vol = 1;
  bool overdub = false;
  const UserVariable* od_feedback = nullptr;
};

struct LoopSlot {
  std::unique_ptr<Loop> loop;
  LoopProcessor* processor = nullptr;   ///< the root's child that works on it
  RecordProcessor* recorder = nullptr;  ///< of a new loop; the same one until that loop plays
  PlayProcessor* next = nullptr;        ///< plays the new loop as soon as it comes round
  LoopStatus status = T_LS_Off;
  std::optional<Activation> waitactivate;  ///< what follows the recording or overdub

  /// A first recording has a processor and no loop yet.
  bool IsTaken() const { return loop || processor; }
  /// That of its loop, also of one that is still to come; 0 when the slot is free.
  uint64_t GetSerial() const;
  /// That of its loop, also while it is recorded; null for none.
  Pulse* GetPulse() const;
  /// The loop's sound changes.
  bool IsRecorded() const { return recorder || status == T_LS_Overdubbing; }
};

/// All slots. As a Saveable it is the scene that they make.
struct TriggerMap : Saveable {
  std::vector<LoopSlot> slots;
  std::vector<std::unique_ptr<Loop>> erased;  ///< until the library lets go of them
  uint64_t lastupdate = 0;                    ///< raised when a loop comes, goes or moves

  bool IsValid(int index) const { return index >= 0 && index < static_cast<int>(slots.size()); }
  /// The first slot with a saved loop of that digest, or -1.
  int ScanForHash(const std::array<uint8_t, 16>& hash) const;
  /// The slot of the loop with that serial, or -1.
  int FindLoop(uint64_t serial) const;
  /// The loop itself, also when it is erased; null when it is gone.
  Loop* GetLoop(uint64_t serial) const;
};

/// Keeps the loops still while it lives: no command runs, and the display waits. So touch no file
/// and wait for nothing meanwhile.
class LockedLoops {
 public:
  LockedLoops(std::mutex& lock, TriggerMap& map) : lock_(lock), map_(map) {}

  TriggerMap* operator->() const { return &map_; }
  TriggerMap& operator*() const { return map_; }

 private:
  std::lock_guard<std::mutex> lock_;
  TriggerMap& map_;
};

/// What the display shows of a slot.
struct LoopView {
  uint64_t serial = 0;  ///< 0 while the first recording runs
  LoopStatus status = T_LS_Off;
  bool selected = false;
  int lastrecorded = 0;  ///< 1 for the newest recording, up to 8; else 0
  float vol = 1, dvol = 1;
  float triggervol = 0;
  nframes_t curcnt = 0;  ///< frames played or recorded
  float pos = 0;         ///< how much of the loop has been played, 0 to 1
  std::string name;
  std::vector<float> peaks, avgs;  ///< see BlockChain::GetPeaksAvgs
};

struct PulseView {
  int index;  ///< from 0
  bool current;
  float pos;  ///< 0 to 1
};

/// Carries out the commands on loops, pulses and volumes, one at a time. What it asks of the audio
/// thread takes effect together, before the next period.
class LoopManager : public EventListener, public EventProducer {
 public:
  explicit LoopManager(Gyrel& app);
  /// Disposes of all loops and processors. No period runs any more.
  ~LoopManager() override;

  void ReceiveEvent(Event& ev, EventProducer* from) override;

  [[nodiscard]] LockedLoops LockLoops() { return LockedLoops(loops_lock_, map_); }

  /// Puts a loaded loop into the slot, else into the first free one of `placement`, else in place
  /// of the slot's loop, which is erased if the library has it. `pulselen` is that of its pulse, 0
  /// for none. Answers the slot; -1, and the loaded loop is gone, when there is no such slot.
  int PlaceLoop(std::unique_ptr<Loop> loop, nframes_t pulselen, int index, Range placement);

  /// With LockLoops held: those of the scene's loops that are there get their volume and tempo in
  /// it. When all of them leave a pulse, the new one replaces it for everybody else: loops that the
  /// scene lacks, taps, the metronome and other instruments. A pulse in which somebody records
  /// keeps its loops, and so do all while another program's transport leads.
  void MixScene(const std::vector<SceneLoop>& scene);

  /// At the end of the session: whoever records ends, and what was recorded is kept.
  void EndRecordings();

  /// How loud a new or loaded loop starts, so that it sounds as it did when it was played.
  float GetNewLoopVolume() const;

  /// False when the slot is free or there is none. `view` keeps its memory from call to call.
  bool GetLoopView(int index, LoopView& view);
  /// The pulses that there are, in the order of their numbers.
  void GetPulseViews(std::vector<PulseView>& views);

  // For all threads to read.
  Relaxed<int32_t> numloops = 0, numrecordingloops = 0;  ///< slots
  Relaxed<int32_t> curpulse = -1;  ///< the number of the one that new loops follow; -1: none
  std::array<Relaxed<int32_t>, 8> lastrecidx{};  ///< slots, the newest recording first
  /// Into how many parts the next pulse divides its loop. Any thread sets it, to at least 1.
  Relaxed<int32_t> subdivide = 1;

 private:
  struct Commands;  ///< a function for each

  // All with the lock held, and with valid numbers.

  void SetMap(int index, std::unique_ptr<Loop> loop);
  void CountLoops();
  /// See PlaceLoop.
  int FindPlace(int index, Range placement);

  void Activate(int index, const Activation& how);
  void Deactivate(int index);
  void DeleteLoop(int index);
  /// Makes a loop of a first recording, which may still go on.
  std::unique_ptr<Loop> MakeLoop(RecordProcessor& recorder) const;
  /// The slot's recorder or overdub has ended.
  void EndRecord(int index, bool keeprecord);
  void EndOverdub(int index);
  /// Before something else is asked of the slot: what was to follow its recording either plays
  /// already, or never will.
  void SettleNext(LoopSlot& slot);
  /// The new loop plays already, whatever its recorder still does.
  void ComeRound(LoopSlot& slot);
  /// Takes out all that work on it.
  void TakeOut(const LoopSlot& slot);
  std::unique_ptr<PlayProcessor> MakePlayer(const LoopSlot& slot, const Activation& how);
  /// Plays or overdubs the slot's loop from now on.
  void Play(LoopSlot& slot, const Activation& how);
  void MoveLoop(int src, int tgt);

  static constexpr int kNumPulses = 10;
  struct PulsePlace {
    Pulse* pulse = nullptr;  ///< the root's child
    bool is_loaded = false;  ///< it came with a loop, and nobody has tapped or chosen it
    /// In the count of RootProcessor::samplecnt. The pulse itself hears of a tap a period later.
    uint64_t lasttap = 0;
  };

  Pulse* GetCurrentPulse() const { return curpulse < 0 ? nullptr : pulses_[curpulse].pulse; }
  void SetCurrentPulse(int pulseindex);
  Pulse* AddPulse(int pulseindex, nframes_t len);
  bool IsUsed(const Pulse* pulse) const;
  /// For a loaded loop, one of that length.
  Pulse* FindPulse(nframes_t len);
  /// The slot's loop belongs to it from now on, and has `nbeats` of its beats.
  void JoinPulse(const LoopSlot& slot, Pulse* pulse, int32_t nbeats);
  /// No loop has `before` any more: `pulse` takes its place and number. One that the user has
  /// tapped or chosen by a number of its own keeps that, and both stay; it becomes the current one
  /// if `before` was.
  void ReplacePulse(Pulse* before, Pulse* pulse);
  /// One that isn't there is made out of the newest loop if `fromloop`; else there is none then.
  void SelectPulse(int pulseindex, bool fromloop);
  void TapPulse(int pulseindex, bool newlen);
  void DeletePulse(int pulseindex);

  Gyrel& app_;
  std::mutex loops_lock_;
  TriggerMap map_;
  /// Those that commands can name, and behind them the ones of loaded loops that found no number.
  std::vector<PulsePlace> pulses_ = std::vector<PulsePlace>(kNumPulses);
  int numrecorded_ = 0;  ///< how many entries of lastrecidx are in use
};
