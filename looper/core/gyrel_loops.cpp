/*
 * Carries out what is asked of the loop slots and pulses. A slot goes from recording to a loop
 * that plays, is overdubbed or rests; the processors that do this are children of the root
 * processor, and the slot holds plain pointers to them. Commands change the map with the manager's
 * lock held, while volumes and positions that belong to the audio thread are changed by functions
 * posted to its queue. A loop that is deleted moves to the erased list if it has sound, so that a
 * save can still finish. Pulses live in numbered places, and those made for loaded loops may be
 * reused once no slot follows them.
 */
#include "looper/core/gyrel_loops.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <set>
#include <utility>

#include "looper/core/gyrel_audioio.h"
#include "looper/core/gyrel_blockmanager.h"
#include "looper/core/gyrel_filenames.h"
#include "looper/core/gyrel_loopprocessors.h"
#include "looper/core/gyrel_processor.h"
#include "looper/core/gyrel_pulse.h"
#include "looper/events/gyrel_event.h"

namespace {

// Both are raised before use, so the first value is 1 and 0 stays free to mean no loop.
std::atomic<uint64_t> last_serial = 0, last_number = 0;

}  // namespace

Loop::Loop(Gyrel& app, std::unique_ptr<BlockChain> its_blocks, float its_vol, uint64_t its_serial)
    : serial(its_serial),
      number(++last_number),
      blocks(std::move(its_blocks)),
      vol(its_vol),
      app_(app) {}

// This runs before the members are destroyed, so the chain still exists during the call.
Loop::~Loop() { app_.bmg->RefDeleted(*blocks); }

uint64_t Loop::NewSerial() { return ++last_serial; }

// MakeLoop hands the recorder's serial to the loop, so the answer stays the same when a recording
// becomes a loop.
uint64_t LoopSlot::GetSerial() const {
  if (loop) return loop->serial;
  return recorder ? recorder->loop : 0;
}

Pulse* LoopSlot::GetPulse() const {
  if (loop) return loop->pulse;
  return recorder ? recorder->GetPulse() : nullptr;
}

// The status is tested too, because savehash keeps its old value after an overdub has made the
// loop unsaved.
int TriggerMap::ScanForHash(const std::array<uint8_t, 16>& hash) const {
  const auto slot = std::ranges::find_if(slots, [&](const LoopSlot& s) {
    return s.loop && s.loop->savestatus == SAVE_DONE && s.loop->savehash == hash;
  });
  return slot == slots.end() ? -1 : static_cast<int>(slot - slots.begin());
}

// A free slot has serial 0, so asking for 0 finds the first free slot and not a loop.
int TriggerMap::FindLoop(uint64_t serial) const {
  const auto slot = std::ranges::find(slots, serial, &LoopSlot::GetSerial);
  return slot == slots.end() ? -1 : static_cast<int>(slot - slots.begin());
}

// Null as well for a first recording that has a slot but no Loop object yet.
Loop* TriggerMap::GetLoop(uint64_t serial) const {
  if (const int index = FindLoop(serial); index >= 0) return slots[index].loop.get();
  const auto loop = std::ranges::find(erased, serial, &Loop::serial);
  return loop == erased.end() ? nullptr : loop->get();
}

int LoopManager::PlaceLoop(std::unique_ptr<Loop> loop, nframes_t pulselen, int index,
                           Range placement) {
  const std::lock_guard lock(loops_lock_);
  // The place comes first: making room may delete a loop, and its pulse may then be free for
  // FindPulse to reuse.
  index = FindPlace(index, placement);
  if (index < 0) return -1;
  if (pulselen >= Pulse::kShortest) loop->pulse = FindPulse(pulselen);
  SetMap(index, std::move(loop));
  CountLoops();
  return index;
}

// Works in two passes. The first sets the volumes and collects the loops whose tempo may change;
// the second moves them to their pulses and decides whether the others on the old pulse go along.
// The caller holds the lock, since this function doesn't take it.
void LoopManager::MixScene(const std::vector<SceneLoop>& scene) {
  const AudioQueue::Together together(*app_.queue);
  std::vector<std::pair<const LoopSlot*, LoopData>> tempos;
  std::set<nframes_t> pulselens;
  for (const SceneLoop& in_scene : scene) {
    const auto hash = ReadHashText(in_scene.hash);
    const int index = hash ? map_.ScanForHash(*hash) : -1;
    if (index < 0) continue;
    Loop* const loop = map_.slots[index].loop.get();
    // GetVolume answers the scene's volume from now on, though vol changes later in the audio
    // thread. The posted function sets vol first and then clears this, so a reader doesn't fall
    // back to the old volume.
    loop->nextvol = in_scene.volume;
    app_.queue->Post([loop, vol = in_scene.volume] {
      loop->vol = vol;
      loop->nextvol = -1;
    });
    // The file's tempo is the base, and the scene replaces just the values that it names with more
    // than 0.
    LoopData tempo = loop->saved;
    if (in_scene.data.pulselen > 0) tempo.pulselen = in_scene.data.pulselen;
    if (in_scene.data.nbeats > 0) tempo.nbeats = in_scene.data.nbeats;
    const auto is_recorded = [=](const LoopSlot& other) {
      return other.IsRecorded() && other.GetPulse() == loop->pulse;
    };
    if (tempo.pulselen < Pulse::kShortest ||
        (loop->pulse &&
         (loop->pulse->FollowsTransport() || std::ranges::any_of(map_.slots, is_recorded))))
      continue;
    tempos.emplace_back(&map_.slots[index], tempo);
    // The lengths that the scene wants are gathered before anything moves, because a pulse that
    // already has one of them must not be replaced below.
    pulselens.insert(tempo.pulselen);
  }
  // Whoever keeps its beats comes first: its tempo is the one that replaces the old one.
  std::ranges::stable_partition(tempos, [](const auto& in_scene) {
    return in_scene.first->loop->nbeats == in_scene.second.nbeats;
  });
  for (const auto& [slot, tempo] : tempos) {
    // Both are read before JoinPulse overwrites them; the conversion of the other loops needs the
    // old pulse and the old count.
    Pulse* const before = slot->loop->pulse;
    const int32_t nbeats = slot->loop->nbeats;
    if (before && before->GetLength() == tempo.pulselen && nbeats == tempo.nbeats) continue;
    Pulse* const pulse = FindPulse(tempo.pulselen);
    JoinPulse(*slot, pulse, tempo.nbeats);
    // A loop of three beats stays as it is when four of them are one now.
    const auto must_stay = [=](const LoopSlot& other) {
      // IsRecorded is tested first, since a first recording may have no loop whose beats could be
      // read.
      return other.GetPulse() == before &&
             (other.IsRecorded() ||
              int64_t{other.loop->nbeats} * tempo.nbeats % std::max(nbeats, 1) != 0);
    };
    // Whoever plays in step with a loop that stays where it is, or is recorded, stays as well.
    // Lengths may change meanwhile, in the audio thread.
    if (!before || before == pulse || pulselens.contains(before->GetLength()) ||
        std::ranges::any_of(map_.slots, must_stay))
      continue;
    for (const LoopSlot& other : map_.slots) {
      if (!other.loop || other.loop->pulse != before) continue;
      // One of the scene's goes to its own tempo at once: on the way it would lose its step.
      const auto own = std::ranges::find(tempos, &other, &decltype(tempos)::value_type::first);
      if (own != tempos.end()) {
        JoinPulse(other, FindPulse(own->second.pulselen), own->second.nbeats);
      } else {
        // The others keep their proportion: if the scene's loop goes from 4 beats to 1, one of 8
        // beats gets 8 * 1 / 4 = 2. The product is made in 64 bits so that it can't overflow.
        JoinPulse(other, pulse, int64_t{other.loop->nbeats} * tempo.nbeats / std::max(nbeats, 1));
      }
    }
    if (!IsUsed(before)) ReplacePulse(before, pulse);
  }
}

// Tries the wanted slot, then the free ones from placement.lo up to and including placement.hi,
// and only then gives up the loop in the wanted slot. A recording, an overdub or an unsaved loop
// is not sacrificed; the answer is -1 then.
int LoopManager::FindPlace(int index, Range placement) {
  if (!map_.IsValid(index)) {
    std::puts("GetMap: Invalid loop index!");
    return -1;
  }
  if (!map_.slots[index].IsTaken()) return index;
  for (int i = std::max(placement.lo, 0); i <= placement.hi && map_.IsValid(i); ++i) {
    if (map_.slots[i].IsTaken()) continue;
    std::printf("LOOP MANAGER: LoopID #%d full, got new ID: #%d!\n", index, i);
    return i;
  }
  std::puts("LOOP MANAGER: No free loopids in default placement range.");
  const LoopSlot& slot = map_.slots[index];
  if (!slot.loop || slot.IsRecorded() || slot.loop->savestatus == NO_SAVE) {
    std::printf("I load nothing, since the loop at id #%d isn't saved.\n", index);
    return -1;
  }
  std::printf("I will erase the loop at id #%d.\n", index);
  DeleteLoop(index);
  return index;
}

// Changes just the loop of the slot, not its processors. The scene counts as unsaved afterwards,
// and listeners hear the new serial, or 0 for an emptied slot. The serial is read before the loop
// is moved away.
void LoopManager::SetMap(int index, std::unique_ptr<Loop> loop) {
  auto ev = NewEvent<TriggerSetEvent>(true);
  ev->idx = index;
  ev->nw = loop ? loop->serial : 0;
  map_.slots[index].loop = std::move(loop);
  map_.savestatus = NO_SAVE;
  ++map_.lastupdate;
  app_.emg->BroadcastEvent(std::move(ev), this);
}

// A first recording without its Loop counts as recording but not as a loop; an overdub counts as
// both.
void LoopManager::CountLoops() {
  const auto count = [&](auto test) {
    return static_cast<int32_t>(std::ranges::count_if(map_.slots, test));
  };
  numloops = count([](const LoopSlot& slot) { return slot.loop != nullptr; });
  numrecordingloops = count(&LoopSlot::IsRecorded);
}

float LoopManager::GetNewLoopVolume() const {
  const float vol = app_.rp->outputvol;
  return vol < 0.01f ? 1 : 1 / vol;
}

// What happens depends on the slot: a running recording or overdub gets a successor, a resting or
// playing loop starts at once with a new player, and a free slot begins to record with the current
// pulse, if there is one.
void LoopManager::Activate(int index, const Activation& how) {
  LoopSlot& slot = map_.slots[index];
  if (slot.status == T_LS_Recording || slot.status == T_LS_Overdubbing) {
    slot.waitactivate = how;
    // EndOverdub takes the stored activation when the overdub is over, so no player is made yet.
    if (slot.status == T_LS_Overdubbing) return;
    // MakePlayer dereferences slot.loop, so the recording must have been made a loop by now. An
    // earlier successor must have been settled, as this overwrites its pointer.
    slot.next = app_.rp->AddChild(MakePlayer(slot, how), ProcessorKind::kLoop);
    slot.recorder->SetNext(slot.next);
  } else if (slot.loop) {
    Play(slot, how);
  } else {
    slot.recorder = app_.rp->AddChild(std::make_unique<RecordProcessor>(app_, GetCurrentPulse()),
                                      ProcessorKind::kLoop);
    slot.processor = slot.recorder;
    slot.status = T_LS_Recording;
    // The newest goes to the front and the oldest of eight drops out. numrecorded_ stops at 8 and
    // tells which entries are real.
    std::shift_right(lastrecidx.begin(), lastrecidx.end(), 1);
    lastrecidx[0] = index;
    numrecorded_ = std::min<int>(numrecorded_ + 1, lastrecidx.size());
  }
}

std::unique_ptr<PlayProcessor> LoopManager::MakePlayer(const LoopSlot& slot,
                                                       const Activation& how) {
  if (!how.overdub) return std::make_unique<PlayProcessor>(app_, *slot.loop, how.vol);
  // The loop is marked as changed before the overdub exists, so a file being written from the old
  // sound can be told apart by its revision.
  slot.loop->Change();
  return std::make_unique<OverdubProcessor>(app_, *slot.loop, how.vol, how.od_feedback);
}

void LoopManager::Play(LoopSlot& slot, const Activation& how) {
  std::unique_ptr<LoopProcessor> next = MakePlayer(slot, how);
  slot.status = how.overdub ? T_LS_Overdubbing : T_LS_Playing;
  // The plain pointer is taken here, because the owner is moved into the root just below.
  LoopProcessor* const before = std::exchange(slot.processor, next.get());
  if (before) {
    app_.rp->ReplaceChild(before, std::move(next));
  } else {
    app_.rp->AddChild(std::move(next), ProcessorKind::kLoop);
  }
}

// CallOff answers false when the player has already begun; then it becomes the slot's processor.
// Otherwise the recorder must forget it before it is taken out.
void LoopManager::SettleNext(LoopSlot& slot) {
  if (!slot.next) return;
  if (!slot.next->CallOff()) return ComeRound(slot);
  slot.recorder->SetNext(nullptr);
  app_.rp->DelChild(std::exchange(slot.next, nullptr));
}

// Needs waitactivate, whose overdub flag decides the status. The recorder stays in the slot, so
// IsRecorded holds until EndRecord.
void LoopManager::ComeRound(LoopSlot& slot) {
  slot.processor = std::exchange(slot.next, nullptr);
  slot.status = slot.waitactivate->overdub ? T_LS_Overdubbing : T_LS_Playing;
  slot.waitactivate.reset();
}

void LoopManager::Deactivate(int index) {
  LoopSlot& slot = map_.slots[index];
  // Must come before waitactivate is cleared, since ComeRound reads it. It may also turn the
  // status from recording into playing, which the test below then sees.
  SettleNext(slot);
  slot.waitactivate.reset();
  if (slot.status == T_LS_Playing) {
    app_.rp->DelChild(std::exchange(slot.processor, nullptr));
    slot.status = T_LS_Off;
    return;
  }
  // A first recording becomes a loop before its recorder ends. The slot keeps its processor and
  // status until EndRecord or EndOverdub is called.
  if (!slot.loop) SetMap(index, MakeLoop(*slot.recorder));
  slot.processor->End();
}

void LoopManager::EndRecordings() {
  const std::lock_guard lock(loops_lock_);
  const AudioQueue::Together together(*app_.queue);
  for (int i = 0; map_.IsValid(i); ++i) {
    const LoopStatus status = map_.slots[i].status;
    if (status == T_LS_Recording || status == T_LS_Overdubbing) Deactivate(i);
  }
}

// The chain now belongs to the loop, so the result has to reach the slot or the erased list. The
// beats stay 0 here, as they are known only at the end.
std::unique_ptr<Loop> LoopManager::MakeLoop(RecordProcessor& recorder) const {
  auto loop = std::make_unique<Loop>(app_, recorder.TakeChain(), GetNewLoopVolume(), recorder.loop);
  loop->pulse = recorder.GetPulse();
  return loop;
}

void LoopManager::EndOverdub(int index) {
  LoopSlot& slot = map_.slots[index];
  // The exchange clears the request, so that it can't start a second time after the next overdub.
  if (const auto next = std::exchange(slot.waitactivate, std::nullopt)) return Play(slot, *next);
  app_.rp->DelChild(std::exchange(slot.processor, nullptr));
  slot.status = T_LS_Off;
}

void LoopManager::EndRecord(int index, bool keeprecord) {
  if (!keeprecord) return DeleteLoop(index);
  LoopSlot& slot = map_.slots[index];
  if (!slot.loop) SetMap(index, MakeLoop(*slot.recorder));  // it has ended by itself
  const Loop& loop = *slot.loop;
  if (loop.pulse) {
    std::printf("reclen: %u, synclen: %u\n", loop.blocks->GetTotalLen(), loop.pulse->GetLength());
  }
  // After this the processor is the player and no longer the recorder, so the block below leaves
  // player and status alone.
  if (slot.next) ComeRound(slot);
  RecordProcessor* const recorder = std::exchange(slot.recorder, nullptr);
  if (slot.processor == recorder) {
    slot.loop->nbeats = recorder->GetNBeats();
    slot.processor = nullptr;
    slot.status = T_LS_Off;
  }
  // Comes last because the beats are read from the recorder above.
  app_.rp->DelChild(recorder);
}

void LoopManager::TakeOut(const LoopSlot& slot) {
  if (slot.recorder) app_.rp->DelChild(slot.recorder);
  // During a first recording the processor is the recorder itself, which must not be taken out
  // twice.
  if (slot.processor && slot.processor != slot.recorder) app_.rp->DelChild(slot.processor);
  if (slot.next) app_.rp->DelChild(slot.next);
}

void LoopManager::DeleteLoop(int index) {
  if (!map_.slots[index].IsTaken()) return;
  // The slot is emptied first and the work goes on with its old contents. The pointers in this
  // copy are merely compared after TakeOut, not followed.
  LoopSlot slot = std::exchange(map_.slots[index], {});
  const bool was_there = slot.loop != nullptr;
  if (!was_there) slot.loop = MakeLoop(*slot.recorder);  // a save may wait for it
  TakeOut(slot);
  Loop* const loop = slot.loop.get();
  if (const Pulse* const pulse = std::exchange(loop->pulse, nullptr)) {
    // The loop outlives its pulse in the erased list, so it keeps the length itself. For a
    // recording that was cut off, the beats follow from it: a quantized length of 96000 at a pulse
    // of 24000 makes 4.
    loop->pulselen = pulse->GetLength();
    if (slot.recorder)
      loop->nbeats = pulse->QuantizeLength(loop->blocks->GetTotalLen()) / loop->pulselen;
  }
  if (loop->blocks->GetTotalLen() == 0) {
    app_.queue->Dispose(std::move(slot.loop));
  } else {
    if (slot.IsRecorded()) {
      // This is posted after the processors were taken out, so the flag rises again once the audio
      // thread has got past that.
      loop->is_still = false;
      app_.queue->Post([loop] { loop->is_still = true; });
    }
    map_.erased.push_back(std::move(slot.loop));
  }
  // A first recording without its Loop was not announced by SetMap, so its end isn't either.
  if (was_there) SetMap(index, nullptr);
}

void LoopManager::MoveLoop(int src, int tgt) {
  if (!map_.slots[src].loop || map_.slots[tgt].IsTaken()) return;
  std::unique_ptr<Loop> loop = std::move(map_.slots[src].loop);
  // Processors, status and waiting activation move along, so a playing loop goes on. The loop
  // itself travels separately, so that SetMap can announce it. With src equal to tgt the test
  // above has returned already.
  map_.slots[tgt] = std::exchange(map_.slots[src], {});
  SetMap(tgt, std::move(loop));
  SetMap(src, nullptr);
  std::replace(lastrecidx.begin(), lastrecidx.end(), Relaxed(src), Relaxed(tgt));
}

void LoopManager::SetCurrentPulse(int pulseindex) {
  Pulse* const before = GetCurrentPulse();
  curpulse = pulseindex;
  Pulse* const pulse = GetCurrentPulse();
  // The MIDI clock goes off at the old pulse before it goes on at the new one, so two don't send
  // it together.
  if (before && before != pulse) before->SetMIDIClock(false);
  if (pulse) {
    pulse->SetMIDIClock(true);
    // A chosen pulse counts as the user's, and FindPulse no longer reuses its place.
    pulses_[pulseindex].is_loaded = false;
  }
  app_.rp->SetCurrentPulse(pulse);
}

Pulse* LoopManager::AddPulse(int pulseindex, nframes_t len) {
  Pulse* const pulse = app_.rp->AddChild(std::make_unique<Pulse>(app_, len), ProcessorKind::kPulse);
  // Resets the flag and the tap time too, and drops the old pointer without taking that pulse out;
  // the place must be empty before.
  pulses_[pulseindex] = {pulse};
  return pulse;
}

bool LoopManager::IsUsed(const Pulse* pulse) const {
  return std::ranges::any_of(map_.slots,
                             [&](const LoopSlot& slot) { return slot.GetPulse() == pulse; });
}

// Any pulse of the same length will do, also one that the user tapped. Otherwise it takes the
// first place that is empty or holds a loaded pulse without loops, and with none left it adds one
// behind the numbered ten. That can move the vector, so keep no reference to a place across this
// call.
Pulse* LoopManager::FindPulse(nframes_t len) {
  for (const PulsePlace& place : pulses_) {
    if (place.pulse && place.pulse->GetLength() == len) return place.pulse;
  }
  size_t index = 0;
  while (index < pulses_.size() && pulses_[index].pulse &&
         (!pulses_[index].is_loaded || IsUsed(pulses_[index].pulse)))
    ++index;
  if (index == pulses_.size()) pulses_.emplace_back();
  if (index >= kNumPulses)
    std::puts("LOOP MANAGER: All pulses are in use. This loop keeps its tempo for itself.");
  DeletePulse(index);
  Pulse* const pulse = AddPulse(index, len);
  pulses_[index].is_loaded = true;
  return pulse;
}

void LoopManager::JoinPulse(const LoopSlot& slot, Pulse* pulse, int32_t nbeats) {
  // A pulse that isn't current and that no slot plays by can be shifted unheard, so this loop may
  // set its position.
  const bool leads =
      pulse != GetCurrentPulse() && std::ranges::none_of(map_.slots, [&](const LoopSlot& other) {
        return other.processor && other.GetPulse() == pulse;
      });
  nbeats = std::max(nbeats, 1);
  Pulse* const before = std::exchange(slot.loop->pulse, pulse);
  const int32_t beats_before = std::max<int32_t>(slot.loop->nbeats, 1);
  slot.loop->nbeats = nbeats;
  // A working processor knows where the loop is and passes that on itself.
  if (slot.processor) return slot.processor->Follow(pulse, nbeats, leads);
  if (!leads || !before || before == pulse) return;
  // In step with what else follows the old one, as a drum machine.
  app_.queue->Post([=] {
    // Converts the position in the old beat to the new one, in the audio thread, where positions
    // move. At 12000 of 24000 frames, going from 4 beats to 2 gives 0.5 * 2 / 4 = 0.25, which is
    // frame 12000 of a 48000 pulse. Whole beats are cut off.
    const double place =
        static_cast<double>(before->GetPos()) / before->GetLength() * nbeats / beats_before;
    pulse->SetPos(std::lround((place - std::floor(place)) * pulse->GetLength()));
  });
}

void LoopManager::ReplacePulse(Pulse* before, Pulse* pulse) {
  const auto find = [&](const Pulse* its_pulse) {
    return static_cast<int>(std::ranges::find(pulses_, its_pulse, &PulsePlace::pulse) -
                            pulses_.begin());
  };
  const int from = find(before), to = find(pulse);
  const bool was_current = from == curpulse;
  if (!pulses_[to].is_loaded) {
    if (was_current) SetCurrentPulse(to);
  } else {
    // Just the pointers are swapped, so number, flag and tap time stay with the place. From 2 to
    // 5, the new pulse ends up at 2 and the old one at 5, where it is deleted.
    if (!pulses_[from].is_loaded || from < to) std::swap(pulses_[from].pulse, pulses_[to].pulse);
    pulse->TakeOver(*before);
    // The root must know its current pulse before the old one is taken out.
    app_.rp->SetCurrentPulse(GetCurrentPulse());
    DeletePulse(find(before));
  }
  // The transport's beats are those of the new one.
  if (was_current)
    app_.queue->Post([this, pulse] { app_.audio->RelocateTransport(pulse->GetPos()); });
}

void LoopManager::SelectPulse(int pulseindex, bool fromloop) {
  const Pulse* const pulse = pulseindex < 0 ? nullptr : pulses_[pulseindex].pulse;
  // One that was tapped only once is no tempo yet. The second tap makes it the current one.
  const bool is_tempo = pulse && (pulse->GetLength() > 0 || pulseindex == curpulse);
  if (pulseindex >= 0 && !is_tempo) {
    if (!fromloop) return SetCurrentPulse(-1);
    // Slots without a loop count as 0, so the highest number belongs to the newest loop. If there
    // is none, the slot found is empty and nothing happens.
    const LoopSlot& slot = *std::ranges::max_element(
        map_.slots, {}, [](const LoopSlot& other) { return other.loop ? other.loop->number : 0; });
    if (!slot.loop || slot.recorder) return;  // a recorder keeps to its pulse
    Loop* const loop = slot.loop.get();
    nframes_t len = loop->blocks->GetTotalLen();
    if (loop->pulse) len = loop->pulse->QuantizeLength(len);  // it is heard in whole cycles
    const int32_t nbeats = subdivide;
    // A loop heard as 96000 frames with subdivide at 4 gives a pulse of 24000 and 4 beats.
    len /= nbeats;
    if (len < Pulse::kShortest) return;
    DeletePulse(pulseindex);
    loop->pulse = AddPulse(pulseindex, len);
    // Its file keeps the first tempo, which other scenes may need. They name their own.
    if (loop->saved.pulselen == 0) loop->savestatus = NO_SAVE;
    loop->nbeats = nbeats;  // players have their own, which changes with their pulse
    if (slot.processor) slot.processor->SyncUp(loop->pulse, nbeats);
  }
  SetCurrentPulse(pulseindex);
}

// With newlen a tap sets the length; without it the pulse is tapped but no tap time is kept. The
// first tap on an empty place makes a pulse of length 0.
void LoopManager::TapPulse(int pulseindex, bool newlen) {
  PulsePlace& place = pulses_[pulseindex];
  const uint64_t now = app_.rp->samplecnt;
  if (Pulse* const pulse = place.pulse) {
    // A pedal has bounced, or its player has slipped.
    if (newlen && now - place.lasttap < app_.srate / Pulse::kMostBeats) return;
    pulse->Tap(newlen, IsUsed(pulse));
    place.is_loaded = false;
    if (newlen && pulseindex != curpulse) SetCurrentPulse(pulseindex);
    app_.audio->RelocateTransport(0);
  } else if (newlen) {
    AddPulse(pulseindex, 0)->Tap(true);  // the next tap makes it a tempo
  }
  // Comes after AddPulse, which resets the place. A tap dropped as too early doesn't get here, so
  // the gap is measured from the last one that counted.
  if (newlen) place.lasttap = now;
}

// The order matters: DeleteLoop still reads the length of the pulse, and SetCurrentPulse still
// switches off its clock, so it is taken out last. The emptied place stays in the vector, and the
// other numbers hold.
void LoopManager::DeletePulse(int pulseindex) {
  Pulse* const pulse = pulses_[pulseindex].pulse;
  if (!pulse) return;
  for (int i = 0; map_.IsValid(i); ++i) {
    if (map_.slots[i].GetPulse() == pulse) DeleteLoop(i);
  }
  if (pulseindex == curpulse) SetCurrentPulse(-1);
  app_.rp->DelChild(pulse);
  pulses_[pulseindex] = {};
}

bool LoopManager::GetLoopView(int index, LoopView& view) {
  const std::lock_guard lock(loops_lock_);
  if (!map_.IsValid(index) || !map_.slots[index].IsTaken()) return false;
  const LoopSlot& slot = map_.slots[index];
  const Loop* const loop = slot.loop.get();
  // Until the recording has become a loop, its sound is still with the recorder.
  const BlockChain& chain = loop ? *loop->blocks : slot.recorder->chain();
  view.serial = loop ? loop->serial : 0;
  view.status = slot.status;
  view.selected = loop && loop->selections.any();
  // Unused entries are 0 and would pass for slot 0, so the search stops at those in use.
  const auto end = lastrecidx.begin() + numrecorded_;
  const auto recorded = std::find(lastrecidx.begin(), end, index);
  view.lastrecorded = recorded == end ? 0 : recorded - lastrecidx.begin() + 1;
  view.vol = loop ? float{loop->vol} : 1;
  view.dvol = loop ? float{loop->dvol} : 1;
  // Relies on the order of LoopStatus: overdubbing and playing are the two highest values.
  view.triggervol = slot.status >= T_LS_Overdubbing ? slot.processor->GetPlayVol() : 0;
  view.curcnt = slot.processor ? slot.processor->GetPos() : 0;
  view.pos = slot.status >= T_LS_Overdubbing
                 ? std::min(static_cast<float>(view.curcnt) / chain.GetTotalLen(), 1.0f)
                 : 0;
  view.name = loop ? loop->name : "";
  chain.GetPeaksAvgs(view.peaks, view.avgs);
  return true;
}

void LoopManager::GetPulseViews(std::vector<PulseView>& views) {
  const std::lock_guard lock(loops_lock_);
  views.clear();
  for (int i = 0; i < kNumPulses; ++i) {
    const Pulse* const pulse = pulses_[i].pulse;
    if (!pulse) continue;
    // A pulse tapped once has length 0, so 1 stands in to avoid dividing by zero.
    const nframes_t len = std::max<nframes_t>(pulse->GetLength(), 1);
    views.push_back({i, i == curpulse, static_cast<float>(pulse->GetPos()) / len});
  }
}
