#include "looper/events/gyrel_event.h"

#include <array>
#include <cstdio>
#include <cstdlib>
#include <type_traits>
#include <utility>

namespace {

template <typename Type>
constexpr CoreDataType kDataType = std::is_same_v<Type, char>            ? T_char
                                   : std::is_same_v<Type, int32_t>       ? T_int
                                   : std::is_same_v<Type, float>         ? T_float
                                   : std::is_same_v<Type, Range>         ? T_range
                                   : std::is_same_v<Type, UserVariable>  ? T_variable
                                   : std::is_same_v<Type, UserVariable*> ? T_variableref
                                                                         : T_invalid;

template <typename Class, typename Type>
constexpr CoreDataType TypeOf(Type Class::*) {
  return kDataType<Type>;
}

template <typename Class, typename Type>
Class ClassOf(Type Class::*);

/// A parameter: its field and the configuration's name for it.
template <auto field>
constexpr EventParameter P(const char* name, int32_t max_index = -1) {
  using Class = decltype(ClassOf(field));
  return {name, [](Event& event) -> void* { return &(static_cast<Class&>(event).*field); },
          TypeOf(field), max_index};
}

template <typename Class>
Preallocated* Make() {
  return new Class;
}

enum Delivery { kFast, kSlow };

struct EventTypeRow {
  EventType type;
  const char* name;
  Preallocated* (*make)();
  Delivery delivery;
  int instances;
  std::array<EventParameter, 6> params;  ///< the unused ones have no name
};

constexpr EventTypeRow kEventTypes[] = {
    {T_EV_Input_Key,
     "key",
     Make<KeyInputEvent>,
     kFast,
     10,
     {P<&KeyInputEvent::down>("keydown"), P<&KeyInputEvent::keysym>("key", 323),
      P<&KeyInputEvent::unicode>("unicode"), P<&KeyInputEvent::position>("position"),
      P<&KeyInputEvent::typed>("typed")}},
    {T_EV_Input_JoystickButton,
     "joybutton",
     Make<JoystickButtonInputEvent>,
     kFast,
     10,
     {P<&JoystickButtonInputEvent::down>("down"), P<&JoystickButtonInputEvent::button>("button"),
      P<&JoystickButtonInputEvent::joystick>("joystick")}},
    {T_EV_Input_MIDIKey,
     "midikey",
     Make<MIDIKeyInputEvent>,
     kFast,
     10,
     {P<&MIDIKeyInputEvent::outport>("outport"), P<&MIDIKeyInputEvent::down>("keydown"),
      P<&MIDIKeyInputEvent::channel>("midichannel", 16), P<&MIDIKeyInputEvent::notenum>("notenum"),
      P<&MIDIKeyInputEvent::vel>("velocity")}},
    {T_EV_Input_MIDIController,
     "midicontroller",
     Make<MIDIControllerInputEvent>,
     kFast,
     10,
     {P<&MIDIControllerInputEvent::outport>("outport"),
      P<&MIDIControllerInputEvent::channel>("midichannel"),
      P<&MIDIControllerInputEvent::ctrl>("controlnum", 127),
      P<&MIDIControllerInputEvent::val>("controlval")}},
    {T_EV_Input_MIDIProgramChange,
     "midiprogramchange",
     Make<MIDIProgramChangeInputEvent>,
     kFast,
     10,
     {P<&MIDIProgramChangeInputEvent::outport>("outport"),
      P<&MIDIProgramChangeInputEvent::channel>("midichannel", 16),
      P<&MIDIProgramChangeInputEvent::val>("programval")}},
    {T_EV_Input_MIDIPitchBend,
     "midipitchbend",
     Make<MIDIPitchBendInputEvent>,
     kFast,
     10,
     {P<&MIDIPitchBendInputEvent::outport>("outport"),
      P<&MIDIPitchBendInputEvent::channel>("midichannel", 16),
      P<&MIDIPitchBendInputEvent::val>("pitchval")}},
    {T_EV_Input_MIDIClock,
     "midiclock",
     Make<MIDIClockInputEvent>,
     kFast,
     20,
     {P<&MIDIClockInputEvent::outport>("outport")}},
    {T_EV_Input_MIDIStartStop,
     "midistartstop",
     Make<MIDIStartStopInputEvent>,
     kFast,
     10,
     {P<&MIDIStartStopInputEvent::outport>("outport"),
      P<&MIDIStartStopInputEvent::start>("start")}},
    {T_EV_StartSession, "start-gyrelle", Make<StartSessionEvent>, kFast, 10, {}},
    {T_EV_GoSub,
     "go-sub",
     Make<GoSubEvent>,
     kFast,
     10,
     {P<&GoSubEvent::sub>("sub", 127), P<&GoSubEvent::param1>("param1"),
      P<&GoSubEvent::param2>("param2"), P<&GoSubEvent::param3>("param3")}},
    {T_EV_LoopClicked,
     "loop-clicked",
     Make<LoopClickedEvent>,
     kFast,
     10,
     {P<&LoopClickedEvent::down>("down"), P<&LoopClickedEvent::button>("button"),
      P<&LoopClickedEvent::loopid>("loopid"), P<&LoopClickedEvent::in>("in")}},
    {T_EV_BrowserItemBrowsed,
     "browser-item-browsed",
     Make<BrowserItemBrowsedEvent>,
     kFast,
     10,
     {P<&BrowserItemBrowsedEvent::browserid>("browserid")}},
    {T_EV_Input_MouseButton,
     "__internal__",
     Make<MouseButtonInputEvent>,
     kFast,
     10,
     {P<&MouseButtonInputEvent::down>("down"), P<&MouseButtonInputEvent::button>("button"),
      P<&MouseButtonInputEvent::x>("x"), P<&MouseButtonInputEvent::y>("y")}},
    {T_EV_Input_MouseMotion,
     "__internal__",
     Make<MouseMotionInputEvent>,
     kFast,
     10,
     {P<&MouseMotionInputEvent::x>("x"), P<&MouseMotionInputEvent::y>("y")}},
    {T_EV_EndRecord, "__internal__", Make<EndRecordEvent>, kFast, 10, {}},
    {T_EV_PulseSync, "__internal__", Make<PulseSyncEvent>, kFast, 10, {}},
    {T_EV_TriggerSet, "__internal__", Make<TriggerSetEvent>, kFast, 10, {}},
    {T_EV_SetVariable,
     "set-variable",
     Make<SetVariableEvent>,
     kFast,
     10,
     {P<&SetVariableEvent::var>("var"), P<&SetVariableEvent::value>("value"),
      P<&SetVariableEvent::maxjumpcheck>("maxjumpcheck"),
      P<&SetVariableEvent::maxjump>("maxjump")}},
    {T_EV_ToggleVariable,
     "toggle-variable",
     Make<ToggleVariableEvent>,
     kFast,
     10,
     {P<&ToggleVariableEvent::var>("var"), P<&ToggleVariableEvent::maxvalue>("maxvalue")}},
    {T_EV_VideoShowLoop,
     "video-show-loop",
     Make<VideoShowLoopEvent>,
     kFast,
     10,
     {P<&VideoShowLoopEvent::layoutid>("layoutid"), P<&VideoShowLoopEvent::loopid>("loopid")}},
    {T_EV_VideoShowLayout,
     "video-show-layout",
     Make<VideoShowLayoutEvent>,
     kFast,
     10,
     {P<&VideoShowLayoutEvent::layoutid>("layoutid"), P<&VideoShowLayoutEvent::show>("show"),
      P<&VideoShowLayoutEvent::hideothers>("hideothers")}},
    {T_EV_VideoShowDisplay,
     "video-show-display",
     Make<VideoShowDisplayEvent>,
     kFast,
     10,
     {P<&VideoShowDisplayEvent::displayid>("displayid"), P<&VideoShowDisplayEvent::show>("show")}},
    {T_EV_VideoShowHelp,
     "video-show-help",
     Make<VideoShowHelpEvent>,
     kFast,
     10,
     {P<&VideoShowHelpEvent::page>("page")}},
    {T_EV_VideoFullScreen,
     "video-full-screen",
     Make<VideoFullScreenEvent>,
     kSlow,
     10,
     {P<&VideoFullScreenEvent::fullscreen>("fullscreen")}},
    {T_EV_ShowDebugInfo,
     "show-debug-info",
     Make<ShowDebugInfoEvent>,
     kFast,
     10,
     {P<&ShowDebugInfoEvent::show>("show")}},
    {T_EV_ExitSession, "exit-gyrelle", Make<ExitSessionEvent>, kSlow, 10, {}},
    {T_EV_SlideMasterInVolume,
     "slide-master-in-volume",
     Make<SlideMasterInVolumeEvent>,
     kFast,
     10,
     {P<&SlideMasterInVolumeEvent::slide>("slide")}},
    {T_EV_SlideMasterOutVolume,
     "slide-master-out-volume",
     Make<SlideMasterOutVolumeEvent>,
     kFast,
     10,
     {P<&SlideMasterOutVolumeEvent::slide>("slide")}},
    {T_EV_SlideInVolume,
     "slide-in-volume",
     Make<SlideInVolumeEvent>,
     kFast,
     10,
     {P<&SlideInVolumeEvent::input>("input"), P<&SlideInVolumeEvent::slide>("slide")}},
    {T_EV_SetMasterInVolume,
     "set-master-in-volume",
     Make<SetMasterInVolumeEvent>,
     kFast,
     10,
     {P<&SetMasterInVolumeEvent::vol>("vol")}},
    {T_EV_SetMasterOutVolume,
     "set-master-out-volume",
     Make<SetMasterOutVolumeEvent>,
     kFast,
     10,
     {P<&SetMasterOutVolumeEvent::vol>("vol")}},
    {T_EV_SetInVolume,
     "set-in-volume",
     Make<SetInVolumeEvent>,
     kFast,
     10,
     {P<&SetInVolumeEvent::input>("input"), P<&SetInVolumeEvent::vol>("vol")}},
    {T_EV_ToggleInputRecord,
     "toggle-input-record",
     Make<ToggleInputRecordEvent>,
     kFast,
     10,
     {P<&ToggleInputRecordEvent::input>("input")}},
    {T_EV_SetMidiEchoPort,
     "set-midi-echo-port",
     Make<SetMidiEchoPortEvent>,
     kFast,
     10,
     {P<&SetMidiEchoPortEvent::echoport>("echoport")}},
    {T_EV_SetMidiEchoChannel,
     "set-midi-echo-channel",
     Make<SetMidiEchoChannelEvent>,
     kFast,
     10,
     {P<&SetMidiEchoChannelEvent::echochannel>("echochannel")}},
    {T_EV_AdjustMidiTranspose,
     "adjust-midi-transpose",
     Make<AdjustMidiTransposeEvent>,
     kFast,
     10,
     {P<&AdjustMidiTransposeEvent::adjust>("adjust")}},
    {T_EV_FluidSynthEnable,
     "fluidsynth-enable",
     Make<FluidSynthEnableEvent>,
     kFast,
     10,
     {P<&FluidSynthEnableEvent::enable>("enable")}},
    {T_EV_SetMidiTuning,
     "set-midi-tuning",
     Make<SetMidiTuningEvent>,
     kFast,
     10,
     {P<&SetMidiTuningEvent::tuning>("tuning")}},
    {T_EV_DeletePulse,
     "delete-pulse",
     Make<DeletePulseEvent>,
     kSlow,
     10,
     {P<&DeletePulseEvent::pulse>("pulse")}},
    {T_EV_SelectPulse,
     "select-pulse",
     Make<SelectPulseEvent>,
     kSlow,
     10,
     {P<&SelectPulseEvent::pulse>("pulse")}},
    {T_EV_TapPulse,
     "tap-pulse",
     Make<TapPulseEvent>,
     kFast,
     10,
     {P<&TapPulseEvent::pulse>("pulse"), P<&TapPulseEvent::newlen>("newlen")}},
    {T_EV_SwitchMetronome,
     "switch-metronome",
     Make<SwitchMetronomeEvent>,
     kFast,
     10,
     {P<&SwitchMetronomeEvent::pulse>("pulse"), P<&SwitchMetronomeEvent::metronome>("metronome")}},
    {T_EV_SetSyncType,
     "set-sync-type",
     Make<SetSyncTypeEvent>,
     kFast,
     10,
     {P<&SetSyncTypeEvent::stype>("type")}},
    {T_EV_SetSyncSpeed,
     "set-sync-speed",
     Make<SetSyncSpeedEvent>,
     kFast,
     10,
     {P<&SetSyncSpeedEvent::sspd>("speed")}},
    {T_EV_SetMidiSync,
     "set-midi-sync",
     Make<SetMidiSyncEvent>,
     kFast,
     10,
     {P<&SetMidiSyncEvent::midisync>("midisync")}},
    {T_EV_ToggleSelectLoop,
     "toggle-select-loop",
     Make<ToggleSelectLoopEvent>,
     kSlow,
     10,
     {P<&ToggleSelectLoopEvent::setid>("setid"), P<&ToggleSelectLoopEvent::loopid>("loopid")}},
    {T_EV_SelectOnlyPlayingLoops,
     "select-only-playing-loops",
     Make<SelectOnlyPlayingLoopsEvent>,
     kSlow,
     10,
     {P<&SelectOnlyPlayingLoopsEvent::setid>("setid"),
      P<&SelectOnlyPlayingLoopsEvent::playing>("playing")}},
    {T_EV_SelectAllLoops,
     "select-all-loops",
     Make<SelectAllLoopsEvent>,
     kSlow,
     10,
     {P<&SelectAllLoopsEvent::setid>("setid"), P<&SelectAllLoopsEvent::select>("select")}},
    {T_EV_TriggerSelectedLoops,
     "trigger-selected-loops",
     Make<TriggerSelectedLoopsEvent>,
     kSlow,
     10,
     {P<&TriggerSelectedLoopsEvent::setid>("setid"), P<&TriggerSelectedLoopsEvent::vol>("vol"),
      P<&TriggerSelectedLoopsEvent::toggleloops>("toggleloops"),
      P<&TriggerSelectedLoopsEvent::recordings>("recordings")}},
    {T_EV_SetSelectedLoopsTriggerVolume,
     "set-selected-loops-trigger-volume",
     Make<SetSelectedLoopsTriggerVolumeEvent>,
     kFast,
     10,
     {P<&SetSelectedLoopsTriggerVolumeEvent::setid>("setid"),
      P<&SetSelectedLoopsTriggerVolumeEvent::vol>("vol")}},
    {T_EV_InvertSelection,
     "invert-selection",
     Make<InvertSelectionEvent>,
     kSlow,
     10,
     {P<&InvertSelectionEvent::setid>("setid")}},
    {T_EV_SetTriggerVolume,
     "set-trigger-volume",
     Make<SetTriggerVolumeEvent>,
     kFast,
     10,
     {P<&SetTriggerVolumeEvent::index>("loopid"), P<&SetTriggerVolumeEvent::vol>("vol")}},
    {T_EV_SlideLoopAmp,
     "slide-loop-amplifier",
     Make<SlideLoopAmpEvent>,
     kFast,
     10,
     {P<&SlideLoopAmpEvent::index>("loopid"), P<&SlideLoopAmpEvent::slide>("slide")}},
    {T_EV_SetLoopAmp,
     "set-loop-amplifier",
     Make<SetLoopAmpEvent>,
     kFast,
     10,
     {P<&SetLoopAmpEvent::index>("loopid"), P<&SetLoopAmpEvent::amp>("amp")}},
    {T_EV_AdjustLoopAmp,
     "adjust-loop-amplifier",
     Make<AdjustLoopAmpEvent>,
     kFast,
     10,
     {P<&AdjustLoopAmpEvent::index>("loopid"), P<&AdjustLoopAmpEvent::damp>("damp")}},
    {T_EV_TriggerLoop,
     "trigger-loop",
     Make<TriggerLoopEvent>,
     kFast,
     10,
     {P<&TriggerLoopEvent::index>("loopid"), P<&TriggerLoopEvent::engage>("engage"),
      P<&TriggerLoopEvent::shot>("shot"), P<&TriggerLoopEvent::vol>("vol"),
      P<&TriggerLoopEvent::od>("overdub"), P<&TriggerLoopEvent::od_fb>("overdubfeedback")}},
    {T_EV_MoveLoop,
     "move-loop",
     Make<MoveLoopEvent>,
     kFast,
     10,
     {P<&MoveLoopEvent::oldloopid>("oldloopid"), P<&MoveLoopEvent::newloopid>("newloopid")}},
    {T_EV_RenameLoop,
     "rename-loop",
     Make<RenameLoopEvent>,
     kSlow,
     10,
     {P<&RenameLoopEvent::loopid>("loopid"), P<&RenameLoopEvent::in>("in")}},
    {T_EV_EraseLoop,
     "erase-loop",
     Make<EraseLoopEvent>,
     kSlow,
     10,
     {P<&EraseLoopEvent::index>("loopid")}},
    {T_EV_EraseAllLoops, "erase-all-loops", Make<EraseAllLoopsEvent>, kSlow, 10, {}},
    {T_EV_SlideLoopAmpStopAll,
     "slide-loop-amplifier-stop-all",
     Make<SlideLoopAmpStopAllEvent>,
     kFast,
     10,
     {}},
    {T_EV_ToggleDiskOutput, "toggle-disk-output", Make<ToggleDiskOutputEvent>, kSlow, 10, {}},
    {T_EV_SetAutoLoopSaving,
     "set-auto-loop-saving",
     Make<SetAutoLoopSavingEvent>,
     kFast,
     10,
     {P<&SetAutoLoopSavingEvent::save>("save")}},
    {T_EV_SaveLoop,
     "save-loop",
     Make<SaveLoopEvent>,
     kSlow,
     10,
     {P<&SaveLoopEvent::index>("loopid")}},
    {T_EV_SaveNewScene, "save-new-scene", Make<SaveNewSceneEvent>, kSlow, 10, {}},
    {T_EV_SaveCurrentScene, "save-current-scene", Make<SaveCurrentSceneEvent>, kSlow, 10, {}},
    {T_EV_SetLoadLoopId,
     "set-load-loop-id",
     Make<SetLoadLoopIdEvent>,
     kFast,
     10,
     {P<&SetLoadLoopIdEvent::index>("loopid")}},
    {T_EV_SetDefaultLoopPlacement,
     "set-default-loop-placement",
     Make<SetDefaultLoopPlacementEvent>,
     kFast,
     10,
     {P<&SetDefaultLoopPlacementEvent::looprange>("looprange")}},
    {T_EV_BrowserMoveToItem,
     "browser-move-to-item",
     Make<BrowserMoveToItemEvent>,
     kSlow,
     10,
     {P<&BrowserMoveToItemEvent::browserid>("browserid"),
      P<&BrowserMoveToItemEvent::adjust>("adjust"),
      P<&BrowserMoveToItemEvent::jumpadjust>("jumpadjust")}},
    {T_EV_BrowserMoveToItemAbsolute,
     "browser-move-to-item-absolute",
     Make<BrowserMoveToItemAbsoluteEvent>,
     kSlow,
     10,
     {P<&BrowserMoveToItemAbsoluteEvent::browserid>("browserid"),
      P<&BrowserMoveToItemAbsoluteEvent::idx>("idx")}},
    {T_EV_BrowserSelectItem,
     "browser-select-item",
     Make<BrowserSelectItemEvent>,
     kSlow,
     10,
     {P<&BrowserSelectItemEvent::browserid>("browserid")}},
    {T_EV_BrowserRenameItem,
     "browser-rename-item",
     Make<BrowserRenameItemEvent>,
     kSlow,
     10,
     {P<&BrowserRenameItemEvent::browserid>("browserid")}},
    {T_EV_PatchBrowserMoveToBank,
     "patchbrowser-move-to-bank",
     Make<PatchBrowserMoveToBankEvent>,
     kSlow,
     10,
     {P<&PatchBrowserMoveToBankEvent::direction>("direction")}},
    {T_EV_PatchBrowserMoveToBankByIndex,
     "patchbrowser-move-to-bank-by-index",
     Make<PatchBrowserMoveToBankByIndexEvent>,
     kSlow,
     10,
     {P<&PatchBrowserMoveToBankByIndexEvent::index>("index")}},
};

/// Null for those that are no events.
constexpr const EventTypeRow* FindRow(EventType type) {
  if (type <= T_EV_None || type == T_EV_Last_Bindable || type >= T_EV_Last) return nullptr;
  return &kEventTypes[type < T_EV_Last_Bindable ? type - 1 : type - 2];
}

constexpr bool IsInOrder() {
  for (const EventTypeRow& row : kEventTypes) {
    if (FindRow(row.type) != &row) return false;
  }
  return std::size(kEventTypes) == T_EV_Last - 2;
}
static_assert(IsInOrder());

/// One for each type that is an event.
using Pools = std::array<std::unique_ptr<PreallocatedType>, T_EV_Last>;
/// Not destroyed by an exit, when other threads may still use them.
Pools* pools = nullptr;

}  // namespace

void Event::SetupEventTypeTable(MemoryManager& mmgr) {
  pools = new Pools;
  for (const EventTypeRow& row : kEventTypes) {
    (*pools)[row.type] =
        std::make_unique<PreallocatedType>(mmgr, row.make, row.instances, PoolMode::kRecycle);
  }
}

void Event::TakedownEventTypeTable() { delete std::exchange(pools, nullptr); }

std::unique_ptr<Event> Event::GetEventByType(EventType type, bool wait) {
  if (!pools) {
    std::puts("EVENT: ERROR- no event type table!");
    std::exit(1);
  }
  if (!FindRow(type)) {
    std::printf("ERROR: no prototype or mgr for event type: '%d'\n", type);
    return nullptr;
  }
  PreallocatedType& pool = *(*pools)[type];
  return std::unique_ptr<Event>(static_cast<Event*>(wait ? pool.RTNewWithWait() : pool.RTNew()));
}

std::unique_ptr<Event> Event::GetEventByName(std::string_view name, bool wait) {
  for (const EventTypeRow& row : kEventTypes) {
    if (name == row.name) return GetEventByType(row.type, wait);
  }
  return nullptr;
}

const char* Event::GetEventName(EventType type) {
  const EventTypeRow* const row = FindRow(type);
  return row ? row->name : "";
}

int Event::GetParamIdxByType(EventType type) {
  if (const EventTypeRow* const row = FindRow(type)) {
    for (size_t n = 0; n < row->params.size(); ++n) {
      if (row->params[n].max_index != -1) return n;
    }
  }
  return -1;
}

bool Event::IsSlow(EventType type) {
  const EventTypeRow* const row = FindRow(type);
  return row && row->delivery == kSlow;
}

int Event::GetNumParams() const {
  int count = 0;
  while (GetParam(count).name) ++count;
  return count;
}

EventParameter Event::GetParam(int n) const {
  const EventTypeRow* const row = FindRow(GetType());
  return row && n >= 0 && n < static_cast<int>(row->params.size()) ? row->params[n]
                                                                   : EventParameter();
}

UserVariable ReadParameter(Event& event, const EventParameter& parameter) {
  const void* const field = parameter.field(event);
  switch (parameter.dtype) {
    case T_char:
      return *static_cast<const char*>(field);
    case T_int:
    case T_long:
      return *static_cast<const int32_t*>(field);
    case T_float:
      return *static_cast<const float*>(field);
    case T_range:
      return *static_cast<const Range*>(field);
    case T_variable:
      return *static_cast<const UserVariable*>(field);
    case T_variableref:
      if (const UserVariable* const variable = *static_cast<UserVariable* const*>(field))
        return *variable;
      break;
    case T_invalid:
      break;
  }
  return {};
}

void StoreParameter(Event& event, const EventParameter& parameter, UserVariable& value) {
  void* const field = parameter.field(event);
  switch (parameter.dtype) {
    case T_char:
      *static_cast<char*>(field) = static_cast<char>(value);
      break;
    case T_int:
    case T_long:
      *static_cast<int32_t*>(field) = static_cast<int32_t>(value);
      break;
    case T_float:
      *static_cast<float*>(field) = static_cast<float>(value);
      break;
    case T_range:
      *static_cast<Range*>(field) = static_cast<Range>(value);
      break;
    case T_variable:
      *static_cast<UserVariable*>(field) = value;
      break;
    case T_variableref:
      *static_cast<UserVariable**>(field) = &value;
      break;
    case T_invalid:
      break;
  }
}
