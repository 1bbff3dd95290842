/*
 * Keeps one compile-time table that ties each event type to its configuration name, its way of
 * delivery, its parameters and a function that makes an object of its class. The static queries
 * find their row through FindRow, which turns a type into an index, and a static_assert keeps
 * table and enum in step. SetupEventTypeTable builds a pool per row in the shared `pools` pointer,
 * which must happen before an event is requested; GetEventByName looks up a type and leaves the
 * rest to GetEventByType, which draws from its pool. ReadParameter and StoreParameter then reach
 * single fields of such an event through the descriptions that GetParam returns, choosing the C++
 * type by `dtype`.
 */
#include "looper/events/gyrel_event.h"

#include <array>
#include <cstdio>
#include <cstdlib>
#include <type_traits>
#include <utility>

namespace {

// Maps a field's C++ type to its runtime tag by exact match, without conversions. A bool or
// uint64_t field, such as those of EndRecordEvent, gives T_invalid, which ReadParameter and
// StoreParameter pass over. A new kind of parameter needs a line here and a case in both of those
// switches.
template <typename Type>
constexpr CoreDataType kDataType = std::is_same_v<Type, char>            ? T_char
                                   : std::is_same_v<Type, int32_t>       ? T_int
                                   : std::is_same_v<Type, float>         ? T_float
                                   : std::is_same_v<Type, Range>         ? T_range
                                   : std::is_same_v<Type, UserVariable>  ? T_variable
                                   : std::is_same_v<Type, UserVariable*> ? T_variableref
                                                                         : T_invalid;

// The argument serves only to deduce the field's type: &KeyInputEvent::down is a char
// KeyInputEvent::*, so the result is T_char.
template <typename Class, typename Type>
constexpr CoreDataType TypeOf(Type Class::*) {
  return kDataType<Type>;
}

// Has no body because it is named only inside decltype, where P needs the class a member pointer
// belongs to.
template <typename Class, typename Type>
Class ClassOf(Type Class::*);

/// A parameter: its field and the configuration's name for it.
template <auto field>
constexpr EventParameter P(const char* name, int32_t max_index = -1) {
  using Class = decltype(ClassOf(field));
  // The field is a template argument, so the lambda captures nothing and converts to a plain
  // function pointer, which lets the whole table be constexpr. The downcast isn't checked at run
  // time: the event passed in must really be of the class that the field belongs to.
  return {name, [](Event& event) -> void* { return &(static_cast<Class&>(event).*field); },
          TypeOf(field), max_index};
}

// kSlow is what IsSlow reports as true; the pools are built the same way for both.
enum Delivery { kFast, kSlow };

// One line of kEventTypes. It holds only plain values and function pointers, so the table is built
// at compile time and is read by any thread without a lock.
struct EventTypeRow {
  EventType type;
  // Creates a new object of the row's class with its default field values; the pool gets this
  // function because it doesn't know the class itself.
  Preallocated* (*make)();
  // Compared literally by GetEventByName. Five rows share "__internal__", so a name doesn't always
  // identify one type.
  const char* name;
  Delivery delivery;
  // The order is the numbering that GetParam and GetParamIdxByType use. Named entries must come
  // first without a gap, since GetNumParams stops at the first one without a name. A seventh
  // parameter for a class means enlarging the array here, in Row and nowhere else, as the loops
  // use size().
  std::array<EventParameter, 6> params;  ///< the unused ones have no name
  // Handed to the pool's constructor as it is. Rows get 10 unless they say otherwise; midiclock
  // asks for 20.
  int instances;
};

// Takes the type from the class's own kType, so a row can't pair a class with another class's
// type. The class must derive from Preallocated and be default constructible.
template <typename Class>
constexpr EventTypeRow Row(const char* name, Delivery delivery,
                           const std::array<EventParameter, 6>& params = {}, int instances = 10) {
  return {Class::kType, []() -> Preallocated* { return new Class; }, name, delivery, params,
          instances};
}

// Rows stand in the order of the EventType enum, with nothing for T_EV_None and
// T_EV_Last_Bindable, because FindRow computes the index instead of searching. A new event needs
// its enum value and its row at the same place. The quoted parameter names are what the
// configuration sees and may differ from the field: SetTriggerVolumeEvent::index is "loopid". The
// second argument of P is the max_index, given to one parameter of a row at most.
constexpr EventTypeRow kEventTypes[] = {
    Row<KeyInputEvent>(
        "key", kFast,
        {P<&KeyInputEvent::down>("keydown"), P<&KeyInputEvent::keysym>("key", 323),
         P<&KeyInputEvent::unicode>("unicode"), P<&KeyInputEvent::position>("position"),
         P<&KeyInputEvent::typed>("typed")}),
    Row<JoystickButtonInputEvent>(
        "joybutton", kFast,
        {P<&JoystickButtonInputEvent::down>("down"), P<&JoystickButtonInputEvent::button>("button"),
         P<&JoystickButtonInputEvent::joystick>("joystick")}),
    Row<MIDIKeyInputEvent>(
        "midikey", kFast,
        {P<&MIDIKeyInputEvent::outport>("outport"), P<&MIDIKeyInputEvent::down>("keydown"),
         P<&MIDIKeyInputEvent::channel>("midichannel", 16),
         P<&MIDIKeyInputEvent::notenum>("notenum"), P<&MIDIKeyInputEvent::vel>("velocity")}),
    Row<MIDIControllerInputEvent>("midicontroller", kFast,
                                  {P<&MIDIControllerInputEvent::outport>("outport"),
                                   P<&MIDIControllerInputEvent::channel>("midichannel"),
                                   P<&MIDIControllerInputEvent::ctrl>("controlnum", 127),
                                   P<&MIDIControllerInputEvent::val>("controlval")}),
    Row<MIDIProgramChangeInputEvent>("midiprogramchange", kFast,
                                     {P<&MIDIProgramChangeInputEvent::outport>("outport"),
                                      P<&MIDIProgramChangeInputEvent::channel>("midichannel", 16),
                                      P<&MIDIProgramChangeInputEvent::val>("programval")}),
    Row<MIDIPitchBendInputEvent>("midipitchbend", kFast,
                                 {P<&MIDIPitchBendInputEvent::outport>("outport"),
                                  P<&MIDIPitchBendInputEvent::channel>("midichannel", 16),
                                  P<&MIDIPitchBendInputEvent::val>("pitchval")}),
    Row<MIDIClockInputEvent>("midiclock", kFast, {P<&MIDIClockInputEvent::outport>("outport")}, 20),
    Row<MIDIStartStopInputEvent>("midistartstop", kFast,
                                 {P<&MIDIStartStopInputEvent::outport>("outport"),
                                  P<&MIDIStartStopInputEvent::start>("start")}),
    Row<StartSessionEvent>("start-gyrelle", kFast),
    Row<GoSubEvent>("go-sub", kFast,
                    {P<&GoSubEvent::sub>("sub", 127), P<&GoSubEvent::param1>("param1"),
                     P<&GoSubEvent::param2>("param2"), P<&GoSubEvent::param3>("param3")}),
    Row<LoopClickedEvent>(
        "loop-clicked", kFast,
        {P<&LoopClickedEvent::down>("down"), P<&LoopClickedEvent::button>("button"),
         P<&LoopClickedEvent::loopid>("loopid"), P<&LoopClickedEvent::in>("in")}),
    Row<BrowserItemBrowsedEvent>("browser-item-browsed", kFast,
                                 {P<&BrowserItemBrowsedEvent::browserid>("browserid")}),
    Row<MouseButtonInputEvent>(
        "__internal__", kFast,
        {P<&MouseButtonInputEvent::down>("down"), P<&MouseButtonInputEvent::button>("button"),
         P<&MouseButtonInputEvent::x>("x"), P<&MouseButtonInputEvent::y>("y")}),
    Row<MouseMotionInputEvent>(
        "__internal__", kFast,
        {P<&MouseMotionInputEvent::x>("x"), P<&MouseMotionInputEvent::y>("y")}),
    Row<EndRecordEvent>("__internal__", kFast),
    Row<PulseSyncEvent>("__internal__", kFast),
    Row<TriggerSetEvent>("__internal__", kFast),
    Row<SetVariableEvent>("set-variable", kFast,
                          {P<&SetVariableEvent::var>("var"), P<&SetVariableEvent::value>("value"),
                           P<&SetVariableEvent::maxjumpcheck>("maxjumpcheck"),
                           P<&SetVariableEvent::maxjump>("maxjump")}),
    Row<ToggleVariableEvent>(
        "toggle-variable", kFast,
        {P<&ToggleVariableEvent::var>("var"), P<&ToggleVariableEvent::maxvalue>("maxvalue")}),
    Row<VideoShowLoopEvent>(
        "video-show-loop", kFast,
        {P<&VideoShowLoopEvent::layoutid>("layoutid"), P<&VideoShowLoopEvent::loopid>("loopid")}),
    Row<VideoShowLayoutEvent>(
        "video-show-layout", kFast,
        {P<&VideoShowLayoutEvent::layoutid>("layoutid"), P<&VideoShowLayoutEvent::show>("show"),
         P<&VideoShowLayoutEvent::hideothers>("hideothers")}),
    Row<VideoShowDisplayEvent>("video-show-display", kFast,
                               {P<&VideoShowDisplayEvent::displayid>("displayid"),
                                P<&VideoShowDisplayEvent::show>("show")}),
    Row<VideoShowHelpEvent>("video-show-help", kFast, {P<&VideoShowHelpEvent::page>("page")}),
    Row<VideoFullScreenEvent>("video-full-screen", kSlow,
                              {P<&VideoFullScreenEvent::fullscreen>("fullscreen")}),
    Row<ShowDebugInfoEvent>("show-debug-info", kFast, {P<&ShowDebugInfoEvent::show>("show")}),
    Row<ExitSessionEvent>("exit-gyrelle", kSlow),
    Row<SlideMasterInVolumeEvent>("slide-master-in-volume", kFast,
                                  {P<&SlideMasterInVolumeEvent::slide>("slide")}),
    Row<SlideMasterOutVolumeEvent>("slide-master-out-volume", kFast,
                                   {P<&SlideMasterOutVolumeEvent::slide>("slide")}),
    Row<SlideInVolumeEvent>(
        "slide-in-volume", kFast,
        {P<&SlideInVolumeEvent::input>("input"), P<&SlideInVolumeEvent::slide>("slide")}),
    Row<SetMasterInVolumeEvent>("set-master-in-volume", kFast,
                                {P<&SetMasterInVolumeEvent::vol>("vol")}),
    Row<SetMasterOutVolumeEvent>("set-master-out-volume", kFast,
                                 {P<&SetMasterOutVolumeEvent::vol>("vol")}),
    Row<SetInVolumeEvent>("set-in-volume", kFast,
                          {P<&SetInVolumeEvent::input>("input"), P<&SetInVolumeEvent::vol>("vol")}),
    Row<ToggleInputRecordEvent>("toggle-input-record", kFast,
                                {P<&ToggleInputRecordEvent::input>("input")}),
    Row<SetMidiEchoPortEvent>("set-midi-echo-port", kFast,
                              {P<&SetMidiEchoPortEvent::echoport>("echoport")}),
    Row<SetMidiEchoChannelEvent>("set-midi-echo-channel", kFast,
                                 {P<&SetMidiEchoChannelEvent::echochannel>("echochannel")}),
    Row<AdjustMidiTransposeEvent>("adjust-midi-transpose", kFast,
                                  {P<&AdjustMidiTransposeEvent::adjust>("adjust")}),
    Row<FluidSynthEnableEvent>("fluidsynth-enable", kFast,
                               {P<&FluidSynthEnableEvent::enable>("enable")}),
    Row<SetMidiTuningEvent>("set-midi-tuning", kFast, {P<&SetMidiTuningEvent::tuning>("tuning")}),
    Row<DeletePulseEvent>("delete-pulse", kSlow, {P<&DeletePulseEvent::pulse>("pulse")}),
    Row<SelectPulseEvent>(
        "select-pulse", kSlow,
        {P<&SelectPulseEvent::pulse>("pulse"), P<&SelectPulseEvent::fromloop>("fromloop")}),
    Row<TapPulseEvent>("tap-pulse", kFast,
                       {P<&TapPulseEvent::pulse>("pulse"), P<&TapPulseEvent::newlen>("newlen")}),
    Row<SwitchMetronomeEvent>("switch-metronome", kFast,
                              {P<&SwitchMetronomeEvent::pulse>("pulse"),
                               P<&SwitchMetronomeEvent::metronome>("metronome")}),
    Row<SetSyncTypeEvent>("set-sync-type", kFast, {P<&SetSyncTypeEvent::stype>("type")}),
    Row<SetSyncSpeedEvent>("set-sync-speed", kFast, {P<&SetSyncSpeedEvent::sspd>("speed")}),
    Row<SetMidiSyncEvent>("set-midi-sync", kFast, {P<&SetMidiSyncEvent::midisync>("midisync")}),
    Row<ToggleSelectLoopEvent>(
        "toggle-select-loop", kSlow,
        {P<&ToggleSelectLoopEvent::setid>("setid"), P<&ToggleSelectLoopEvent::loopid>("loopid")}),
    Row<SelectOnlyPlayingLoopsEvent>("select-only-playing-loops", kSlow,
                                     {P<&SelectOnlyPlayingLoopsEvent::setid>("setid"),
                                      P<&SelectOnlyPlayingLoopsEvent::playing>("playing")}),
    Row<SelectAllLoopsEvent>(
        "select-all-loops", kSlow,
        {P<&SelectAllLoopsEvent::setid>("setid"), P<&SelectAllLoopsEvent::select>("select")}),
    Row<TriggerSelectedLoopsEvent>(
        "trigger-selected-loops", kSlow,
        {P<&TriggerSelectedLoopsEvent::setid>("setid"), P<&TriggerSelectedLoopsEvent::vol>("vol"),
         P<&TriggerSelectedLoopsEvent::toggleloops>("toggleloops"),
         P<&TriggerSelectedLoopsEvent::recordings>("recordings")}),
    Row<SetSelectedLoopsTriggerVolumeEvent>("set-selected-loops-trigger-volume", kFast,
                                            {P<&SetSelectedLoopsTriggerVolumeEvent::setid>("setid"),
                                             P<&SetSelectedLoopsTriggerVolumeEvent::vol>("vol")}),
    Row<InvertSelectionEvent>("invert-selection", kSlow,
                              {P<&InvertSelectionEvent::setid>("setid")}),
    Row<SetTriggerVolumeEvent>(
        "set-trigger-volume", kFast,
        {P<&SetTriggerVolumeEvent::index>("loopid"), P<&SetTriggerVolumeEvent::vol>("vol")}),
    Row<SlideLoopAmpEvent>(
        "slide-loop-amplifier", kFast,
        {P<&SlideLoopAmpEvent::index>("loopid"), P<&SlideLoopAmpEvent::slide>("slide")}),
    Row<SetLoopAmpEvent>("set-loop-amplifier", kFast,
                         {P<&SetLoopAmpEvent::index>("loopid"), P<&SetLoopAmpEvent::amp>("amp")}),
    Row<AdjustLoopAmpEvent>(
        "adjust-loop-amplifier", kFast,
        {P<&AdjustLoopAmpEvent::index>("loopid"), P<&AdjustLoopAmpEvent::damp>("damp")}),
    Row<TriggerLoopEvent>(
        "trigger-loop", kFast,
        {P<&TriggerLoopEvent::index>("loopid"), P<&TriggerLoopEvent::engage>("engage"),
         P<&TriggerLoopEvent::shot>("shot"), P<&TriggerLoopEvent::vol>("vol"),
         P<&TriggerLoopEvent::od>("overdub"), P<&TriggerLoopEvent::od_fb>("overdubfeedback")}),
    Row<MoveLoopEvent>(
        "move-loop", kFast,
        {P<&MoveLoopEvent::oldloopid>("oldloopid"), P<&MoveLoopEvent::newloopid>("newloopid")}),
    Row<RenameLoopEvent>("rename-loop", kSlow,
                         {P<&RenameLoopEvent::loopid>("loopid"), P<&RenameLoopEvent::in>("in")}),
    Row<EraseLoopEvent>("erase-loop", kSlow, {P<&EraseLoopEvent::index>("loopid")}),
    Row<EraseAllLoopsEvent>("erase-all-loops", kSlow),
    Row<SlideLoopAmpStopAllEvent>("slide-loop-amplifier-stop-all", kFast),
    Row<ToggleDiskOutputEvent>("toggle-disk-output", kSlow),
    Row<SetAutoLoopSavingEvent>("set-auto-loop-saving", kFast,
                                {P<&SetAutoLoopSavingEvent::save>("save")}),
    Row<SaveLoopEvent>("save-loop", kSlow, {P<&SaveLoopEvent::index>("loopid")}),
    Row<SaveNewSceneEvent>("save-new-scene", kSlow),
    Row<SaveCurrentSceneEvent>("save-current-scene", kSlow),
    Row<SetLoadLoopIdEvent>("set-load-loop-id", kFast, {P<&SetLoadLoopIdEvent::index>("loopid")}),
    Row<SetDefaultLoopPlacementEvent>("set-default-loop-placement", kFast,
                                      {P<&SetDefaultLoopPlacementEvent::looprange>("looprange")}),
    Row<BrowserMoveToItemEvent>("browser-move-to-item", kSlow,
                                {P<&BrowserMoveToItemEvent::browserid>("browserid"),
                                 P<&BrowserMoveToItemEvent::adjust>("adjust"),
                                 P<&BrowserMoveToItemEvent::jumpadjust>("jumpadjust")}),
    Row<BrowserMoveToItemAbsoluteEvent>("browser-move-to-item-absolute", kSlow,
                                        {P<&BrowserMoveToItemAbsoluteEvent::browserid>("browserid"),
                                         P<&BrowserMoveToItemAbsoluteEvent::idx>("idx")}),
    Row<BrowserSelectItemEvent>("browser-select-item", kSlow,
                                {P<&BrowserSelectItemEvent::browserid>("browserid")}),
    Row<BrowserRenameItemEvent>("browser-rename-item", kSlow,
                                {P<&BrowserRenameItemEvent::browserid>("browserid")}),
    Row<PatchBrowserMoveToBankEvent>("patchbrowser-move-to-bank", kSlow,
                                     {P<&PatchBrowserMoveToBankEvent::direction>("direction")}),
    Row<PatchBrowserMoveToBankByIndexEvent>(
        "patchbrowser-move-to-bank-by-index", kSlow,
        {P<&PatchBrowserMoveToBankByIndexEvent::index>("index")}),
};

/// Null for those that are no events.
constexpr const EventTypeRow* FindRow(EventType type) {
  // Rejects the values that have no row, including numbers outside the enum, so callers may pass
  // an unchecked type and need only test for null.
  if (type <= T_EV_None || type == T_EV_Last_Bindable || type >= T_EV_Last) return nullptr;
  // T_EV_None takes one number before the first row and T_EV_Last_Bindable a second one further
  // on. T_EV_BrowserItemBrowsed is 12 and gives index 11; T_EV_Last_Bindable is 13 and has no row;
  // T_EV_Input_MouseButton is 14 and gives index 12.
  return &kEventTypes[type < T_EV_Last_Bindable ? type - 1 : type - 2];
}

// Runs only in the static_assert below, so a misplaced, missing or surplus row stops the build
// instead of giving events the wrong name or class at run time.
constexpr bool IsInOrder() {
  for (const EventTypeRow& row : kEventTypes) {
    // Compares addresses: looking up a row's own type must lead back to that same row, which fails
    // for two swapped rows or a type listed twice.
    if (FindRow(row.type) != &row) return false;
  }
  // The loop can't notice rows missing at the end, so the count is compared too. T_EV_Last is 76,
  // and without the two values that are no events 74 rows remain.
  return std::size(kEventTypes) == T_EV_Last - 2;
}
static_assert(IsInOrder());

/// One for each type that is an event.
using Pools = std::array<std::unique_ptr<PreallocatedType>, T_EV_Last>;
/// Not destroyed by an exit, when other threads may still use them.
Pools* pools = nullptr;

}  // namespace

// The pointer is set before the pools are filled and no lock guards it, so other threads may ask
// for events only after this returns. It doesn't free an earlier array; a second setup needs
// TakedownEventTypeTable first.
void Event::SetupEventTypeTable(MemoryManager& mmgr) {
  // Indexed directly by the type's number, unlike kEventTypes. The slots of T_EV_None and
  // T_EV_Last_Bindable stay null, and FindRow keeps callers away from them.
  pools = new Pools;
  for (const EventTypeRow& row : kEventTypes) {
    (*pools)[row.type] =
        std::make_unique<PreallocatedType>(mmgr, row.make, row.instances, PoolMode::kRecycle);
  }
}

// The pointer is cleared before the pools are deleted, so a later request ends in the error exit
// of GetEventByType rather than in freed memory. A repeated call deletes null, which does nothing.
void Event::TakedownEventTypeTable() { delete std::exchange(pools, nullptr); }

std::unique_ptr<Event> Event::GetEventByType(EventType type, bool wait) {
  // Asking before the setup or after the takedown ends the whole process; it isn't reported to the
  // caller.
  if (!pools) {
    std::puts("EVENT: ERROR- no event type table!");
    std::exit(1);
  }
  // A type without a row prints a message and gives null. A caller can't tell this null from that
  // of an exhausted pool.
  if (!FindRow(type)) {
    std::printf("ERROR: no prototype or mgr for event type: '%d'\n", type);
    return nullptr;
  }
  PreallocatedType& pool = *(*pools)[type];
  // The downcast holds because the pool's objects come from the row's make function, and the class
  // in each row derives from Event. NewEvent in the header relies on the same thing when it casts
  // further, to the class itself.
  return std::unique_ptr<Event>(static_cast<Event*>(wait ? pool.RTNewWithWait() : pool.RTNew()));
}

// Searches the rows from the top, comparing the text and taking the first match, so it costs up to
// 74 comparisons; GetEventByType is the direct way when the type is known. An unknown name gives
// null without a message.
std::unique_ptr<Event> Event::GetEventByName(std::string_view name, bool wait) {
  for (const EventTypeRow& row : kEventTypes) {
    if (name == row.name) return GetEventByType(row.type, wait);
  }
  return nullptr;
}

// Never null, so the result can be printed directly: a type without a row gives an empty string.
// The text is a literal and stays valid for the whole run.
const char* Event::GetEventName(EventType type) {
  const EventTypeRow* const row = FindRow(type);
  return row ? row->name : "";
}

// The result is a number for GetParam. For T_EV_Input_Key it is 1, since "keydown" at 0 has no
// max_index and "key" has 323; for T_EV_LoopClicked it is -1. If a row had two such parameters,
// the first would count.
int Event::GetParamIdxByType(EventType type) {
  if (const EventTypeRow* const row = FindRow(type)) {
    for (size_t n = 0; n < row->params.size(); ++n) {
      // Unused entries carry the default of -1, so they are passed over without a look at their
      // names.
      if (row->params[n].max_index != -1) return n;
    }
  }
  return -1;
}

// A value that is no event counts as not slow.
bool Event::IsSlow(EventType type) {
  const EventTypeRow* const row = FindRow(type);
  return row && row->delivery == kSlow;
}

// Counts up to the first description without a name. TriggerLoopEvent fills all six entries, and
// there the count ends because GetParam(6) is out of range and returns an empty description.
int Event::GetNumParams() const {
  int count = 0;
  while (GetParam(count).name) ++count;
  return count;
}

// Uses the virtual GetType, so it works through a plain Event reference. The description is
// returned by value; its name and function pointer refer to static data and outlive the event.
EventParameter Event::GetParam(int n) const {
  const EventTypeRow* const row = FindRow(GetType());
  return row && n >= 0 && n < static_cast<int>(row->params.size()) ? row->params[n]
                                                                   : EventParameter();
}

// The description must come from the same class as the event, as GetParam of that event gives it,
// and must not be an empty one, whose `field` is null and can't be called.
UserVariable ReadParameter(Event& event, const EventParameter& parameter) {
  const void* const field = parameter.field(event);
  switch (parameter.dtype) {
    case T_char:
      return *static_cast<const char*>(field);
    // Both tags stand for a 32-bit field here and in StoreParameter.
    case T_int:
    case T_long:
      return *static_cast<const int32_t*>(field);
    case T_float:
      return *static_cast<const float*>(field);
    case T_range:
      return *static_cast<const Range*>(field);
    case T_variable:
      return *static_cast<const UserVariable*>(field);
    // Follows the pointer and gives the value the variable has now, not a reference to it. The
    // pointer may be null, as in a TriggerLoopEvent whose od_fb was never set, and then the result
    // is a default UserVariable.
    case T_variableref:
      if (const UserVariable* const variable = *static_cast<UserVariable* const*>(field))
        return *variable;
      break;
    case T_invalid:
      break;
  }
  return {};
}

// The value is a non-const reference because a T_variableref keeps its address; the other types
// only convert or assign from it. As in ReadParameter, the description must belong to the event's
// class and not be empty.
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
    // The field is a UserVariable of its own and is assigned to, so it doesn't refer to `value`
    // afterwards.
    case T_variable:
      *static_cast<UserVariable*>(field) = value;
      break;
    // Only the address is stored, so `value` must outlive each use of the event and can't be a
    // temporary. In a SetVariableEvent, "var" points at the caller's variable in this way, while
    // "value" is a separate object.
    case T_variableref:
      *static_cast<UserVariable**>(field) = &value;
      break;
    // The field is left as it was.
    case T_invalid:
      break;
  }
}
