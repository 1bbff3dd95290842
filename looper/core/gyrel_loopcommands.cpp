// What the loop manager does for each command.
#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "looper/core/gyrel_audiobuffers.h"
#include "looper/core/gyrel_loopprocessors.h"
#include "looper/core/gyrel_loops.h"
#include "looper/core/gyrel_processor.h"
#include "looper/core/gyrel_pulse.h"
#include "looper/events/gyrel_event.h"

namespace {

/// Calls use(event) with the event as what it is. All types of events that it can be are named.
template <typename... Events>
struct EventList {
  // The manager begins and ends listening by this table, so the types it listens for are those
  // that Visit can handle.
  static constexpr EventType kTypes[] = {Events::kType...};

  // The type is compared before the cast, which makes the cast valid. The first match ends the
  // chain, so use is called at most once, and not at all for a type outside the list.
  template <typename Use>
  static void Visit(const Event& ev, Use use) {
    ((ev.GetType() == Events::kType && (use(static_cast<const Events&>(ev)), true)) || ...);
  }
};

using Handled =
    EventList<EndRecordEvent, TriggerLoopEvent, TriggerSelectedLoopsEvent,
              SetSelectedLoopsTriggerVolumeEvent, ToggleSelectLoopEvent,
              SelectOnlyPlayingLoopsEvent, SelectAllLoopsEvent, InvertSelectionEvent,
              SetTriggerVolumeEvent, SlideLoopAmpEvent, SetLoopAmpEvent, AdjustLoopAmpEvent,
              SlideLoopAmpStopAllEvent, MoveLoopEvent, EraseLoopEvent, EraseAllLoopsEvent,
              SlideMasterInVolumeEvent, SlideMasterOutVolumeEvent, SetMasterInVolumeEvent,
              SetMasterOutVolumeEvent, SlideInVolumeEvent, SetInVolumeEvent, ToggleInputRecordEvent,
              DeletePulseEvent, SelectPulseEvent, TapPulseEvent, SwitchMetronomeEvent,
              SetSyncTypeEvent, SetSyncSpeedEvent>;

}  // namespace

// One of these is made for each event, and Visit picks the operator() for its type. An event named
// in Handled without such an operator doesn't compile. All of them run with the manager's lock
// held, as ReceiveEvent takes it first.
struct LoopManager::Commands {
  LoopManager& mgr;
  Gyrel& app;
  TriggerMap& map;

  /// Says what came, when the user wants to see that.
  [[gnu::format(printf, 2, 3)]] void Debug(const char* format, ...) const {
    if (!app.cfg->showdebug) return;
    std::va_list values;
    va_start(values, format);
    std::vprintf(format, values);
    va_end(values);
  }

  // False, with a message, for what doesn't exist.

  bool IsSlot(int index) const {
    if (map.IsValid(index)) return true;
    std::puts("GetMap: Invalid loop index!");
    return false;
  }
  // The number becomes an index into a loop's selections, so it must be checked before each use.
  static bool IsSet(int setid, const char* what) {
    if (setid >= 0 && setid < 10) return true;
    std::printf("CORE: Invalid set id #%d when %s\n", setid, what);
    return false;
  }
  static bool IsPulse(int pulse) {
    if (pulse >= 0 && pulse < kNumPulses) return true;
    std::printf("CORE: Invalid pulse #%d, ignoring.\n", pulse);
    return false;
  }
  bool IsInput(int input) const {
    if (input >= 1 && input <= app.iset->GetNumInputs()) return true;
    std::printf("CORE: InputSettings- input number %d not in range.\n", input);
    return false;
  }

  /// Puts those loops into the set for which is_in(slot, was_in) is true, and takes out the others.
  template <typename IsIn>
  void Select(int setid, IsIn is_in) {
    if (!IsSet(setid, "selecting loop")) return;
    for (LoopSlot& slot : map.slots) {
      if (!slot.loop) continue;
      // This isn't a copy but a reference to the bit in the set, so the assignment below changes
      // the loop's selection. The braces around it make the plain bool that is_in gets as the old
      // state.
      auto selected = slot.loop->selections[setid];
      selected = is_in(slot, bool{selected});
    }
  }

  void operator()(const EndRecordEvent& ev) {
    // The event names its recorder by serial, not by slot or pointer. If that recorder has gone in
    // the meantime, no slot matches and nothing happens, even if another recording has taken its
    // place.
    for (int i = 0; map.IsValid(i); ++i) {
      const LoopSlot& slot = map.slots[i];
      if (slot.recorder && slot.recorder->serial() == ev.recorder)
        return mgr.EndRecord(i, ev.keeprecord);
      if (slot.processor && slot.processor->serial() == ev.recorder) return mgr.EndOverdub(i);
    }
  }

  // Slots.

  void operator()(const TriggerLoopEvent& ev) {
    constexpr const char* kEngage[] = {"", " (force off)", " (force on)"};
    Debug("CORE: Received TriggerLoop(%d,%.2f)%s%s%s%s%s%s\n", ev.index, ev.vol,
          ev.od ? " [overdub]" : "", ev.od_fb ? " (feedback " : "",
          ev.od_fb ? ev.od_fb->name.c_str() : "", ev.od_fb ? ")" : "", ev.shot ? " (shot)" : "",
          kEngage[std::clamp(ev.engage, -1, 1) + 1]);
    if (!IsSlot(ev.index)) return;
    Activation how{LimitVolume(ev.vol), ev.od != 0, ev.od_fb};
    // A variable of the wrong type costs only the feedback; the loop is triggered all the same.
    if (ev.od_fb && ev.od_fb->type() != T_float) {
      std::printf(
          "CORE: ERROR: Overdub feedback assigned to variable '%s'- but that variable is not a "
          "'float'!\n",
          ev.od_fb->name.c_str());
      how.od_feedback = nullptr;
    }
    LoopSlot& slot = map.slots[ev.index];
    // This comes before the status is read, so that the choice below rests on what it leaves
    // behind.
    mgr.SettleNext(slot);
    const LoopStatus status = slot.status;
    // An engage of 0 only switches off, a negative one toggles, and a positive one only switches
    // on. Above 1, overdubbing is meant for a loop that plays already: an idle one just starts to
    // play, and a second trigger overdubs it.
    if (ev.engage > 1 && status != T_LS_Playing) how.overdub = false;
    if (ev.engage == 0) {
      if (status != T_LS_Off) mgr.Deactivate(ev.index);
    } else if (status == T_LS_Recording || status == T_LS_Overdubbing) {
      // It ends, and then goes on as asked for.
      how.overdub = how.overdub && status == T_LS_Recording;
      mgr.Deactivate(ev.index);
      mgr.Activate(ev.index, how);
    } else if (status == T_LS_Off || how.overdub) {
      mgr.Activate(ev.index, how);
    } else if (ev.engage < 0) {
      mgr.Deactivate(ev.index);
    }
  }

  void operator()(const TriggerSelectedLoopsEvent& ev) {
    Debug("CORE: Received TriggerSelectedLoops(set #%d,%.2f)\n", ev.setid, ev.vol);
    if (!IsSet(ev.setid, "triggering selected loops")) return;
    for (int i = 0; map.IsValid(i); ++i) {
      const LoopSlot& slot = map.slots[i];
      // Recordings are ended whether or not they are in the set, and aren't started again in the
      // same pass.
      if (ev.recordings && slot.status == T_LS_Recording) {
        mgr.Deactivate(i);
        continue;
      }
      if (!slot.loop || !slot.loop->selections[ev.setid]) continue;
      // Idle loops of the set start at the given volume. Those that run are stopped only with
      // toggleloops; otherwise they keep going at the volume they have.
      if (slot.status == T_LS_Off) {
        mgr.Activate(i, {LimitVolume(ev.vol)});
      } else if (ev.toggleloops) {
        mgr.Deactivate(i);
      }
    }
  }

  void operator()(const MoveLoopEvent& ev) {
    Debug("CORE: Received MoveLoop(%d->%d)\n", ev.oldloopid, ev.newloopid);
    if (IsSlot(ev.oldloopid) && IsSlot(ev.newloopid)) mgr.MoveLoop(ev.oldloopid, ev.newloopid);
  }

  void operator()(const EraseLoopEvent& ev) {
    Debug("CORE: Received EraseLoop(%d)\n", ev.index);
    if (IsSlot(ev.index)) mgr.DeleteLoop(ev.index);
  }

  void operator()(const EraseAllLoopsEvent&) {
    Debug("CORE: Received EraseAllLoops\n");
    for (int i = 0; map.IsValid(i); ++i) mgr.DeleteLoop(i);
    // The tenth one stays: it can keep the tempo from song to song.
    constexpr int kTenth = 9;
    for (int i = 0; i < static_cast<int>(mgr.pulses_.size()); ++i) {
      if (i != kTenth) mgr.DeletePulse(i);
    }
  }

  // Sets of loops.

  void operator()(const ToggleSelectLoopEvent& ev) {
    Debug("CORE: Received ToggleSelectLoopEvent: Set %d Loop ID %d\n", ev.setid, ev.loopid);
    if (!IsSet(ev.setid, "selecting loop") || !IsSlot(ev.loopid)) return;
    // An empty slot has no selections, so the command passes it over without a message.
    if (Loop* const loop = map.slots[ev.loopid].loop.get()) loop->selections.flip(ev.setid);
  }

  void operator()(const SelectOnlyPlayingLoopsEvent& ev) {
    Debug("CORE: Received SelectOnlyPlayingLoopsEvent: Set %d [%s]\n", ev.setid,
          ev.playing ? "PLAYING" : "IDLE");
    Select(ev.setid, [&](const LoopSlot& slot, bool) {
      // The comparison relies on the order of LoopStatus: overdubbing and what follows it count as
      // playing. Loops in neither state asked for are taken out of the set.
      return ev.playing ? slot.status >= T_LS_Overdubbing : slot.status == T_LS_Off;
    });
  }

  void operator()(const SelectAllLoopsEvent& ev) {
    Debug("CORE: Received SelectAllLoopsEvent: Set %d [%s]\n", ev.setid,
          ev.select ? "SELECT" : "UNSELECT");
    Select(ev.setid, [&](const LoopSlot&, bool) { return ev.select != 0; });
  }

  void operator()(const InvertSelectionEvent& ev) {
    Debug("CORE: Received InvertSelectionEvent: Set %d\n", ev.setid);
    Select(ev.setid, [](const LoopSlot&, bool was_in) { return !was_in; });
  }

  // Volumes of loops.

  void operator()(const SetTriggerVolumeEvent& ev) {
    Debug("CORE: Received SetTriggerVolume(%d,%f)\n", ev.index, ev.vol);
    if (IsSlot(ev.index)) SetTriggerVol(map.slots[ev.index], ev.vol);
  }

  void operator()(const SetSelectedLoopsTriggerVolumeEvent& ev) {
    Debug("CORE: Received SetSelectedLoopsTriggerVolumeEvent: Set %d: Volume %f\n", ev.setid,
          ev.vol);
    if (!IsSet(ev.setid, "triggering selected loops")) return;
    for (const LoopSlot& slot : map.slots) {
      if (slot.loop && slot.loop->selections[ev.setid]) SetTriggerVol(slot, ev.vol);
    }
  }

  static void SetTriggerVol(const LoopSlot& slot, float vol) {
    // This is the volume of the running playback, not the loop's own vol, so a slot that isn't
    // playing has nothing to set. The test also guards the processor, which is used without
    // another check.
    if (slot.status >= T_LS_Overdubbing) slot.processor->SetPlayVol(LimitVolume(vol));
  }

  /// Posts change(loop, value), if there is a loop.
  template <typename Change>
  void ChangeLoop(int index, float value, Change change) {
    if (!IsSlot(index)) return;
    // The loop is looked up now, but its values change only when the queue runs the command. The
    // pointer is kept instead of the index, so the change goes to the loop that was meant,
    // whatever the slot holds by then.
    Loop* const loop = map.slots[index].loop.get();
    if (loop) app.queue->Post([=] { change(*loop, value); });
  }

  void operator()(const SlideLoopAmpEvent& ev) {
    Debug("CORE: Received SlideLoopAmp(%d,%f)\n", ev.index, ev.slide);
    // A dvol of 1 means that the volume stands still. Slides add up, so one of 0.1 followed by one
    // of -0.1 returns to 1, and the lower limit of 0 keeps the volume from changing its sign.
    ChangeLoop(ev.index, ev.slide * app.GetTimeScale(),
               [](Loop& loop, float slide) { loop.dvol = std::max(0.0f, loop.dvol + slide); });
  }

  void operator()(const SetLoopAmpEvent& ev) {
    Debug("CORE: Received SetLoopAmp(%d,%f)\n", ev.index, ev.amp);
    // Only the volume is set; a slide that is under way goes on from there.
    ChangeLoop(ev.index, ev.amp, [](Loop& loop, float amp) { loop.vol = LimitVolume(amp); });
  }

  void operator()(const AdjustLoopAmpEvent& ev) {
    Debug("CORE: Received AdjustLoopAmp(%d,%f)\n", ev.index, ev.damp);
    // The sum is made inside the queue, from the volume at that time. Two adjustments by 0.1 in
    // quick succession therefore turn 0.5 into 0.7, and neither is lost.
    ChangeLoop(ev.index, ev.damp,
               [](Loop& loop, float damp) { loop.vol = LimitVolume(loop.vol + damp); });
  }

  void operator()(const SlideLoopAmpStopAllEvent&) {
    Debug("CORE: Received SlideLoopAmpStopAll\n");
    for (int i = 0; map.IsValid(i); ++i)
      ChangeLoop(i, 1, [](Loop& loop, float dvol) { loop.dvol = dvol; });
  }

  // Master volumes and inputs.

  void operator()(const SlideMasterInVolumeEvent& ev) {
    Debug("CORE: Received SlideMasterInVolumeEvent(%f)\n", ev.slide);
    // Unlike the slides of loops and inputs, this one isn't scaled by GetTimeScale here and goes
    // straight to the root processor.
    app.rp->AdjustInputVolume(ev.slide);
  }

  void operator()(const SlideMasterOutVolumeEvent& ev) {
    Debug("CORE: Received SlideMasterOutVolumeEvent(%f)\n", ev.slide);
    app.rp->AdjustOutputVolume(ev.slide);
  }

  void operator()(const SetMasterInVolumeEvent& ev) {
    Debug("CORE: Received SetMasterInVolumeEvent(%f)\n", ev.vol);
    app.rp->SetInputVolume(LimitVolume(ev.vol));
  }

  void operator()(const SetMasterOutVolumeEvent& ev) {
    Debug("CORE: Received SetMasterOutVolumeEvent(%f)\n", ev.vol);
    app.rp->SetOutputVolume(LimitVolume(ev.vol));
  }

  /// Posts change(input, value) for an input that there is.
  template <typename Change>
  void ChangeInput(int number, float value, Change change) {
    if (!IsInput(number)) return;
    // Events count inputs from 1, the settings from 0. The command keeps a pointer to the input,
    // so the inputs must stay where they are until it has run.
    InputSettings::Input* const input = &(*app.iset)[number - 1];
    app.queue->Post([=] { change(*input, value); });
  }

  void operator()(const SlideInVolumeEvent& ev) {
    Debug("CORE: Received SlideInVolumeEvent(%d: %f)\n", ev.input, ev.slide);
    ChangeInput(ev.input, ev.slide * app.GetTimeScale(),
                [](InputSettings::Input& input, float slide) {
                  if (input.dvol < 1.5f) input.dvol = std::max(0.0f, input.dvol + slide);
                });
  }

  void operator()(const SetInVolumeEvent& ev) {
    Debug("CORE: Received SetInVolumeEvent(%d: %f)\n", ev.input, ev.vol);
    ChangeInput(ev.input, ev.vol, [](InputSettings::Input& input, float vol) {
      input.vol = LimitVolume(vol);
      // Setting an input's volume also ends its slide, which setting a loop's doesn't.
      input.dvol = 1;
    });
  }

  void operator()(const ToggleInputRecordEvent& ev) {
    Debug("CORE: Received ToggleInputRecordEvent(%d)\n", ev.input);
    ChangeInput(ev.input, 0,
                [](InputSettings::Input& input, float) { input.selected = !input.selected; });
  }

  // Pulses.

  void operator()(const DeletePulseEvent& ev) {
    Debug("CORE: Received DeletePulse(%d)\n", ev.pulse);
    if (IsPulse(ev.pulse)) mgr.DeletePulse(ev.pulse);
  }

  void operator()(const SelectPulseEvent& ev) {
    Debug("CORE: Received SelectPulse(%d)\n", ev.pulse);
    // Besides the real pulses, -1 is let through, and it is tested first so that IsPulse doesn't
    // print a complaint about it.
    if (ev.pulse == -1 || IsPulse(ev.pulse)) mgr.SelectPulse(ev.pulse, ev.fromloop != 0);
  }

  void operator()(const TapPulseEvent& ev) {
    Debug("CORE: Received TapPulse(%d) %s\n", ev.pulse, ev.newlen ? "[new length]" : "");
    if (IsPulse(ev.pulse)) mgr.TapPulse(ev.pulse, ev.newlen != 0);
  }

  void operator()(const SwitchMetronomeEvent& ev) {
    Debug("CORE: Received SwitchMetronome(%d) %s\n", ev.pulse, ev.metronome ? "[on]" : "[off]");
    if (!IsPulse(ev.pulse)) return;
    // A valid number can still have no pulse, as after DeletePulse, so the pointer is tested as
    // well.
    if (Pulse* const pulse = mgr.pulses_[ev.pulse].pulse) {
      pulse->SwitchMetronome(ev.metronome != 0);
    } else {
      std::printf("CORE: No pulse at #%d, ignoring.\n", ev.pulse);
    }
  }

  void operator()(const SetSyncTypeEvent& ev) {
    Debug("CORE: Received SetSyncType(%d)\n", ev.stype);
    app.sync_type = ev.stype;
  }

  void operator()(const SetSyncSpeedEvent& ev) {
    Debug("CORE: Received SetSyncSpeed(%d)\n", ev.sspd);
    // Zero and negative speeds become 1.
    app.sync_speed = std::clamp(ev.sspd, 1, 1000);  // far more than anybody counts
  }
};

LoopManager::LoopManager(Gyrel& app) : app_(app) {
  // The slots exist before the manager listens, since the first command can come as soon as it
  // does.
  map_.slots.resize(app.cfg->num_triggers);
  for (const EventType type : Handled::kTypes) app.emg->ListenEvent(this, nullptr, type);
}

LoopManager::~LoopManager() {
  // Listening ends first, so that no command finds the slots half emptied.
  for (const EventType type : Handled::kTypes) app_.emg->UnlistenEvent(this, nullptr, type);
  for (LoopSlot& slot : map_.slots) {
    TakeOut(slot);
    // Loops are handed to the queue instead of being deleted here, because the audio thread may
    // still be using them. Their slots are taken out first. Erased loops that are still kept go
    // the same way.
    if (slot.loop) app_.queue->Dispose(std::move(slot.loop));
  }
  for (std::unique_ptr<Loop>& loop : map_.erased) app_.queue->Dispose(std::move(loop));
}

void LoopManager::ReceiveEvent(Event& ev, EventProducer*) {
  const std::lock_guard lock(loops_lock_);
  // Spans the whole command, including those that post several changes, such as a trigger that
  // ends a recording and plays it. Being declared after the lock, it ends while the lock is still
  // held.
  const AudioQueue::Together together(*app_.queue);
  Handled::Visit(ev, Commands{*this, app_, map_});
  // Counting under the same lock means that nobody who takes it sees the changed slots with the
  // old count.
  CountLoops();
}
