// Every message inside the looper: 74 types of events with their fields.
//
//   auto tap = NewEvent<TapPulseEvent>();
//   if (!tap) return;  // none free, and nobody waits for one here
//   tap->pulse = 3;
//   emg->BroadcastEventNow(std::move(tap), this);
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "looper/events/gyrel_datatypes.h"
#include "looper/events/gyrel_mem.h"

class EventProducer;

enum EventType : int32_t {
  T_EV_None,
  T_EV_Input_Key,
  T_EV_Input_JoystickButton,
  T_EV_Input_MIDIKey,
  T_EV_Input_MIDIController,
  T_EV_Input_MIDIProgramChange,
  T_EV_Input_MIDIPitchBend,
  T_EV_Input_MIDIClock,
  T_EV_Input_MIDIStartStop,
  T_EV_StartSession,
  T_EV_GoSub,
  T_EV_LoopClicked,
  T_EV_BrowserItemBrowsed,
  T_EV_Last_Bindable,  ///< no event; those before it can be inputs of bindings
  T_EV_Input_MouseButton,
  T_EV_Input_MouseMotion,
  T_EV_EndRecord,
  T_EV_PulseSync,
  T_EV_TriggerSet,
  T_EV_SetVariable,  ///< the first command
  T_EV_ToggleVariable,
  T_EV_VideoShowLoop,
  T_EV_VideoShowLayout,
  T_EV_VideoShowDisplay,
  T_EV_VideoShowHelp,
  T_EV_VideoFullScreen,
  T_EV_ShowDebugInfo,
  T_EV_ExitSession,
  T_EV_SlideMasterInVolume,
  T_EV_SlideMasterOutVolume,
  T_EV_SlideInVolume,
  T_EV_SetMasterInVolume,
  T_EV_SetMasterOutVolume,
  T_EV_SetInVolume,
  T_EV_ToggleInputRecord,
  T_EV_SetMidiEchoPort,
  T_EV_SetMidiEchoChannel,
  T_EV_AdjustMidiTranspose,
  T_EV_FluidSynthEnable,
  T_EV_SetMidiTuning,
  T_EV_DeletePulse,
  T_EV_SelectPulse,
  T_EV_TapPulse,
  T_EV_SwitchMetronome,
  T_EV_SetSyncType,
  T_EV_SetSyncSpeed,
  T_EV_SetMidiSync,
  T_EV_ToggleSelectLoop,
  T_EV_SelectOnlyPlayingLoops,
  T_EV_SelectAllLoops,
  T_EV_TriggerSelectedLoops,
  T_EV_SetSelectedLoopsTriggerVolume,
  T_EV_InvertSelection,
  T_EV_SetTriggerVolume,
  T_EV_SlideLoopAmp,
  T_EV_SetLoopAmp,
  T_EV_AdjustLoopAmp,
  T_EV_TriggerLoop,
  T_EV_MoveLoop,
  T_EV_RenameLoop,
  T_EV_EraseLoop,
  T_EV_EraseAllLoops,
  T_EV_SlideLoopAmpStopAll,
  T_EV_ToggleDiskOutput,
  T_EV_SetAutoLoopSaving,
  T_EV_SaveLoop,
  T_EV_SaveNewScene,
  T_EV_SaveCurrentScene,
  T_EV_SetLoadLoopId,
  T_EV_SetDefaultLoopPlacement,
  T_EV_BrowserMoveToItem,
  T_EV_BrowserMoveToItemAbsolute,
  T_EV_BrowserSelectItem,
  T_EV_BrowserRenameItem,
  T_EV_PatchBrowserMoveToBank,
  T_EV_PatchBrowserMoveToBankByIndex,
  T_EV_Last
};

class Event;

/// A field of an event that the configuration reads and sets by its name.
struct EventParameter {
  const char* name = nullptr;
  void* (*field)(Event&) = nullptr;  ///< its address, of the type below
  CoreDataType dtype = T_char;
  /// The values that bindings are sorted by, 0 to this; -1 when they aren't.
  int32_t max_index = -1;
};

/// An event from a pool has its class's defaults.
class Event : public Preallocated {
 public:
  /// Copies the class's own fields; `source` is of the same class.
  virtual void CopyFrom(const Event& source) = 0;
  virtual EventType GetType() const = 0;

  int GetNumParams() const;
  /// In a fixed order. An empty description for any other `n`.
  EventParameter GetParam(int n) const;

  /// Makes the pools. Main thread, before any other call.
  static void SetupEventTypeTable(MemoryManager& mmgr);
  /// Once no event is in use.
  static void TakedownEventTypeTable();

  /// Any thread. Null when none is free, unless `wait` is set: never in the audio thread.
  static std::unique_ptr<Event> GetEventByType(EventType type, bool wait = false);
  /// By the configuration's name. Null when no type has it.
  static std::unique_ptr<Event> GetEventByName(std::string_view name, bool wait = false);

  static const char* GetEventName(EventType type);
  /// The number of the parameter that has a `max_index`, or -1.
  static int GetParamIdxByType(EventType type);
  /// Slow types always go through the dispatch thread.
  static bool IsSlow(EventType type);

  bool echo = false;  ///< an input that is passed on, not a binding's output

 protected:
  Event() = default;
  /// What isn't the event's content isn't copied.
  Event(const Event&) : Preallocated() {}
  Event& operator=(const Event&) { return *this; }

 private:
  friend class EventManager;

  // While it is queued.
  EventProducer* from_ = nullptr;
  Event* next_ = nullptr;
};

/// What all classes below have in common.
template <typename Self, EventType type>
class EventOf : public Event {
 public:
  static constexpr EventType kType = type;

  EventType GetType() const final { return type; }
  void CopyFrom(const Event& source) final { self() = static_cast<const Self&>(source); }
  void Recycle() final {
    self() = Self();
    echo = false;
  }

 private:
  Self& self() { return static_cast<Self&>(*this); }
};

template <typename Class>
std::unique_ptr<Class> NewEvent(bool wait = false) {
  return std::unique_ptr<Class>(
      static_cast<Class*>(Event::GetEventByType(Class::kType, wait).release()));
}

/// The value of a parameter, for an expression.
UserVariable ReadParameter(Event& event, const EventParameter& parameter);
/// Converts the value to the parameter's type. A T_variableref takes the variable itself.
void StoreParameter(Event& event, const EventParameter& parameter, UserVariable& value);

// What bindings can react to.

struct KeyInputEvent : EventOf<KeyInputEvent, T_EV_Input_Key> {
  char down = 0;
  int32_t keysym = 0;
  int32_t unicode = 0;   ///< 0 unless a name is typed
  int32_t position = 0;  ///< the same on keyboards of all languages
  int32_t typed = 0;     ///< the character; a release has that of its press
};

struct JoystickButtonInputEvent : EventOf<JoystickButtonInputEvent, T_EV_Input_JoystickButton> {
  char down = 0;
  int32_t button = 0, joystick = 0;
};

struct MIDIKeyInputEvent : EventOf<MIDIKeyInputEvent, T_EV_Input_MIDIKey> {
  int32_t outport = 1;  ///< here and below: 0 is the built-in synthesizer, 1 the first output
  char down = 0;
  int32_t channel = 0, notenum = 0, vel = 0;
};

struct MIDIControllerInputEvent : EventOf<MIDIControllerInputEvent, T_EV_Input_MIDIController> {
  int32_t outport = 1, channel = 0, ctrl = 0, val = 0;
};

struct MIDIProgramChangeInputEvent
    : EventOf<MIDIProgramChangeInputEvent, T_EV_Input_MIDIProgramChange> {
  int32_t outport = 1, channel = 0, val = 0;
};

struct MIDIPitchBendInputEvent : EventOf<MIDIPitchBendInputEvent, T_EV_Input_MIDIPitchBend> {
  int32_t outport = 1, channel = 0, val = 0;
};

struct MIDIClockInputEvent : EventOf<MIDIClockInputEvent, T_EV_Input_MIDIClock> {
  int32_t outport = 1;
};

struct MIDIStartStopInputEvent : EventOf<MIDIStartStopInputEvent, T_EV_Input_MIDIStartStop> {
  int32_t outport = 1;
  char start = 0;
};

struct StartSessionEvent : EventOf<StartSessionEvent, T_EV_StartSession> {};

struct GoSubEvent : EventOf<GoSubEvent, T_EV_GoSub> {
  int32_t sub = 0;
  float param1 = 0, param2 = 0, param3 = 0;
};

struct LoopClickedEvent : EventOf<LoopClickedEvent, T_EV_LoopClicked> {
  char down = 0;
  int32_t button = 0, loopid = 0;
  char in = 0;
};

struct BrowserItemBrowsedEvent : EventOf<BrowserItemBrowsedEvent, T_EV_BrowserItemBrowsed> {
  int32_t browserid = -1;
};

// What the program tells itself.

struct MouseButtonInputEvent : EventOf<MouseButtonInputEvent, T_EV_Input_MouseButton> {
  char down = 0;
  int32_t button = 0, x = 0, y = 0;
};

struct MouseMotionInputEvent : EventOf<MouseMotionInputEvent, T_EV_Input_MouseMotion> {
  int32_t x = 0, y = 0;
};

struct EndRecordEvent : EventOf<EndRecordEvent, T_EV_EndRecord> {
  uint64_t recorder = 0;    ///< its serial()
  bool keeprecord = false;  ///< something was recorded
};

struct PulseSyncEvent : EventOf<PulseSyncEvent, T_EV_PulseSync> {
  int32_t syncidx = 0;  ///< -1 for the downbeat, else the sync position
};

struct TriggerSetEvent : EventOf<TriggerSetEvent, T_EV_TriggerSet> {
  int32_t idx = 0;
  uint64_t nw = 0;  ///< the new loop's serial, 0 when the slot was emptied
};

// Commands.

struct SetVariableEvent : EventOf<SetVariableEvent, T_EV_SetVariable> {
  UserVariable* var = nullptr;
  UserVariable value;
  char maxjumpcheck = 0;
  UserVariable maxjump;
};

struct ToggleVariableEvent : EventOf<ToggleVariableEvent, T_EV_ToggleVariable> {
  UserVariable* var = nullptr;
  int32_t maxvalue = 0;
};

struct VideoShowLoopEvent : EventOf<VideoShowLoopEvent, T_EV_VideoShowLoop> {
  int32_t layoutid = 0;
  Range loopid;
};

struct VideoShowLayoutEvent : EventOf<VideoShowLayoutEvent, T_EV_VideoShowLayout> {
  int32_t layoutid = 0;
  char show = 0, hideothers = 0;
};

struct VideoShowDisplayEvent : EventOf<VideoShowDisplayEvent, T_EV_VideoShowDisplay> {
  int32_t displayid = 0;
  char show = 0;
};

struct VideoShowHelpEvent : EventOf<VideoShowHelpEvent, T_EV_VideoShowHelp> {
  int32_t page = 0;
};

struct VideoFullScreenEvent : EventOf<VideoFullScreenEvent, T_EV_VideoFullScreen> {
  char fullscreen = 0;
};

struct ShowDebugInfoEvent : EventOf<ShowDebugInfoEvent, T_EV_ShowDebugInfo> {
  char show = 0;
};

struct ExitSessionEvent : EventOf<ExitSessionEvent, T_EV_ExitSession> {};

struct SlideMasterInVolumeEvent : EventOf<SlideMasterInVolumeEvent, T_EV_SlideMasterInVolume> {
  float slide = 0;
};

struct SlideMasterOutVolumeEvent : EventOf<SlideMasterOutVolumeEvent, T_EV_SlideMasterOutVolume> {
  float slide = 0;
};

struct SlideInVolumeEvent : EventOf<SlideInVolumeEvent, T_EV_SlideInVolume> {
  int32_t input = 0;
  float slide = 0;
};

struct SetMasterInVolumeEvent : EventOf<SetMasterInVolumeEvent, T_EV_SetMasterInVolume> {
  float vol = 0;
};

struct SetMasterOutVolumeEvent : EventOf<SetMasterOutVolumeEvent, T_EV_SetMasterOutVolume> {
  float vol = 0;
};

struct SetInVolumeEvent : EventOf<SetInVolumeEvent, T_EV_SetInVolume> {
  int32_t input = 0;
  float vol = 0;
};

struct ToggleInputRecordEvent : EventOf<ToggleInputRecordEvent, T_EV_ToggleInputRecord> {
  int32_t input = 0;
};

struct SetMidiEchoPortEvent : EventOf<SetMidiEchoPortEvent, T_EV_SetMidiEchoPort> {
  int32_t echoport = 0;
};

struct SetMidiEchoChannelEvent : EventOf<SetMidiEchoChannelEvent, T_EV_SetMidiEchoChannel> {
  int32_t echochannel = 0;
};

struct AdjustMidiTransposeEvent : EventOf<AdjustMidiTransposeEvent, T_EV_AdjustMidiTranspose> {
  int32_t adjust = 0;
};

struct FluidSynthEnableEvent : EventOf<FluidSynthEnableEvent, T_EV_FluidSynthEnable> {
  char enable = 0;
};

struct SetMidiTuningEvent : EventOf<SetMidiTuningEvent, T_EV_SetMidiTuning> {
  int32_t tuning = 0;
};

struct DeletePulseEvent : EventOf<DeletePulseEvent, T_EV_DeletePulse> {
  int32_t pulse = -1;
};

struct SelectPulseEvent : EventOf<SelectPulseEvent, T_EV_SelectPulse> {
  int32_t pulse = 0;
  char fromloop = 1;  ///< a tempo that isn't there comes out of the last loop, else there is none
};

struct TapPulseEvent : EventOf<TapPulseEvent, T_EV_TapPulse> {
  int32_t pulse = 0;
  char newlen = 0;
};

struct SwitchMetronomeEvent : EventOf<SwitchMetronomeEvent, T_EV_SwitchMetronome> {
  int32_t pulse = 0;
  char metronome = 0;
};

struct SetSyncTypeEvent : EventOf<SetSyncTypeEvent, T_EV_SetSyncType> {
  char stype = 0;
};

struct SetSyncSpeedEvent : EventOf<SetSyncSpeedEvent, T_EV_SetSyncSpeed> {
  int32_t sspd = 0;
};

struct SetMidiSyncEvent : EventOf<SetMidiSyncEvent, T_EV_SetMidiSync> {
  int32_t midisync = 0;
};

struct ToggleSelectLoopEvent : EventOf<ToggleSelectLoopEvent, T_EV_ToggleSelectLoop> {
  int32_t setid = 0, loopid = 0;
};

struct SelectOnlyPlayingLoopsEvent
    : EventOf<SelectOnlyPlayingLoopsEvent, T_EV_SelectOnlyPlayingLoops> {
  int32_t setid = 0;
  char playing = 0;
};

struct SelectAllLoopsEvent : EventOf<SelectAllLoopsEvent, T_EV_SelectAllLoops> {
  int32_t setid = 0;
  char select = 0;
};

struct TriggerSelectedLoopsEvent : EventOf<TriggerSelectedLoopsEvent, T_EV_TriggerSelectedLoops> {
  int32_t setid = 0;
  float vol = 1;
  char toggleloops = 0;
  char recordings = 0;  ///< all new loops end, and are kept
};

struct SetSelectedLoopsTriggerVolumeEvent
    : EventOf<SetSelectedLoopsTriggerVolumeEvent, T_EV_SetSelectedLoopsTriggerVolume> {
  int32_t setid = 0;
  float vol = 1;
};

struct InvertSelectionEvent : EventOf<InvertSelectionEvent, T_EV_InvertSelection> {
  int32_t setid = 0;
};

struct SetTriggerVolumeEvent : EventOf<SetTriggerVolumeEvent, T_EV_SetTriggerVolume> {
  int32_t index = 0;
  float vol = 0;
};

struct SlideLoopAmpEvent : EventOf<SlideLoopAmpEvent, T_EV_SlideLoopAmp> {
  int32_t index = 0;
  float slide = 0;
};

struct SetLoopAmpEvent : EventOf<SetLoopAmpEvent, T_EV_SetLoopAmp> {
  int32_t index = 0;
  float amp = 0;
};

struct AdjustLoopAmpEvent : EventOf<AdjustLoopAmpEvent, T_EV_AdjustLoopAmp> {
  int32_t index = 0;
  float damp = 0;
};

struct TriggerLoopEvent : EventOf<TriggerLoopEvent, T_EV_TriggerLoop> {
  int32_t index = 0;
  int32_t engage = -1;  ///< -1 toggles, 0 off, 1 on, 2 on, and overdubs only what plays
  char shot = 0;
  float vol = 1;
  char od = 0;
  UserVariable* od_fb = nullptr;  ///< how much of the old sound an overdub keeps
};

struct MoveLoopEvent : EventOf<MoveLoopEvent, T_EV_MoveLoop> {
  int32_t oldloopid = 0, newloopid = 0;
};

struct RenameLoopEvent : EventOf<RenameLoopEvent, T_EV_RenameLoop> {
  int32_t loopid = 0;
  char in = 0;
};

struct EraseLoopEvent : EventOf<EraseLoopEvent, T_EV_EraseLoop> {
  int32_t index = -1;  ///< so that a binding without it erases nothing
};

struct EraseAllLoopsEvent : EventOf<EraseAllLoopsEvent, T_EV_EraseAllLoops> {};

struct SlideLoopAmpStopAllEvent : EventOf<SlideLoopAmpStopAllEvent, T_EV_SlideLoopAmpStopAll> {};

struct ToggleDiskOutputEvent : EventOf<ToggleDiskOutputEvent, T_EV_ToggleDiskOutput> {};

struct SetAutoLoopSavingEvent : EventOf<SetAutoLoopSavingEvent, T_EV_SetAutoLoopSaving> {
  char save = 0;
};

struct SaveLoopEvent : EventOf<SaveLoopEvent, T_EV_SaveLoop> {
  int32_t index = 0;
};

struct SaveNewSceneEvent : EventOf<SaveNewSceneEvent, T_EV_SaveNewScene> {};

struct SaveCurrentSceneEvent : EventOf<SaveCurrentSceneEvent, T_EV_SaveCurrentScene> {};

struct SetLoadLoopIdEvent : EventOf<SetLoadLoopIdEvent, T_EV_SetLoadLoopId> {
  int32_t index = 0;
};

struct SetDefaultLoopPlacementEvent
    : EventOf<SetDefaultLoopPlacementEvent, T_EV_SetDefaultLoopPlacement> {
  Range looprange;
};

struct BrowserMoveToItemEvent : EventOf<BrowserMoveToItemEvent, T_EV_BrowserMoveToItem> {
  int32_t browserid = -1, adjust = 0, jumpadjust = 0;
};

struct BrowserMoveToItemAbsoluteEvent
    : EventOf<BrowserMoveToItemAbsoluteEvent, T_EV_BrowserMoveToItemAbsolute> {
  int32_t browserid = -1, idx = 0;
};

struct BrowserSelectItemEvent : EventOf<BrowserSelectItemEvent, T_EV_BrowserSelectItem> {
  int32_t browserid = -1;
};

struct BrowserRenameItemEvent : EventOf<BrowserRenameItemEvent, T_EV_BrowserRenameItem> {
  int32_t browserid = -1;
};

struct PatchBrowserMoveToBankEvent
    : EventOf<PatchBrowserMoveToBankEvent, T_EV_PatchBrowserMoveToBank> {
  int32_t direction = 1;
};

struct PatchBrowserMoveToBankByIndexEvent
    : EventOf<PatchBrowserMoveToBankByIndexEvent, T_EV_PatchBrowserMoveToBankByIndex> {
  int32_t index = 0;
};
