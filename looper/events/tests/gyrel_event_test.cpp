/*
 * Checks that events start with their default values, can be made by name, and have parameters
 * that are read and stored by name. The fixture sets up the event type table before a test and
 * takes it down after. The last test does without the fixture to see what happens when there is no
 * table.
 */
#include "looper/events/gyrel_event.h"

#include <gtest/gtest.h>

#include <string>

namespace {

class EventTest : public testing::Test {
 protected:
  EventTest() { Event::SetupEventTypeTable(mmgr_); }
  // The table goes while mmgr_ is still there, since members are destroyed after this body.
  ~EventTest() override { Event::TakedownEventTypeTable(); }

  static EventParameter Parameter(const Event& event, const std::string& name) {
    for (int n = 0; n < event.GetNumParams(); ++n) {
      if (event.GetParam(n).name == name) return event.GetParam(n);
    }
    ADD_FAILURE() << name;
    return {};
  }

  MemoryManager mmgr_;
};

TEST_F(EventTest, StartsWithItsDefaultsAgain) {
  // Each round gives its event back with changed values, so a later round that gets the same
  // object would show what wasn't reset.
  for (int i = 0; i < 20; ++i) {
    const auto trigger = NewEvent<TriggerLoopEvent>();
    EXPECT_EQ(trigger->engage, -1);
    EXPECT_EQ(trigger->vol, 1);
    EXPECT_FALSE(trigger->echo);
    trigger->engage = 1;
    trigger->vol = 0;
    trigger->echo = true;
  }
}

TEST_F(EventTest, IsFoundByItsName) {
  const struct {
    const char* name;
    EventType type;
  } cases[] = {{"start-gyrelle", T_EV_StartSession},
               {"patchbrowser-move-to-bank-by-index", T_EV_PatchBrowserMoveToBankByIndex},
               {"__internal__", T_EV_Input_MouseButton},
               {"Key", T_EV_None},
               {"key ", T_EV_None},
               {"", T_EV_None}};
  for (const auto& [name, type] : cases) {
    const auto event = Event::GetEventByName(name);
    // A missing event is written as T_EV_None, so one table holds hits and misses.
    EXPECT_EQ(event ? event->GetType() : T_EV_None, type) << name;
  }
  EXPECT_FALSE(Event::GetEventByType(T_EV_None));
  EXPECT_FALSE(Event::GetEventByType(T_EV_Last_Bindable));
}

TEST_F(EventTest, ParametersAreReadAndStoredByTheirNames) {
  UserVariable value(2.5f);
  const auto key = NewEvent<MIDIKeyInputEvent>();
  StoreParameter(*key, Parameter(*key, "keydown"), value);
  StoreParameter(*key, Parameter(*key, "notenum"), value);
  // 2.5 is cut to 2, and keydown isn't reduced to 0 or 1.
  EXPECT_EQ(key->down, 2);
  EXPECT_EQ(key->notenum, 2);
  EXPECT_EQ(ReadParameter(*key, Parameter(*key, "notenum")).GetText(), "2");
  EXPECT_STREQ(key->GetParam(Event::GetParamIdxByType(T_EV_Input_MIDIKey)).name, "midichannel");

  const auto place = NewEvent<SetDefaultLoopPlacementEvent>();
  UserVariable range(Range{3, 7});
  StoreParameter(*place, Parameter(*place, "looprange"), range);
  EXPECT_EQ(ReadParameter(*place, Parameter(*place, "looprange")).GetText(), "3>7");

  const auto set = NewEvent<SetVariableEvent>();
  StoreParameter(*set, Parameter(*set, "var"), range);
  StoreParameter(*set, Parameter(*set, "value"), value);
  // The parameter var keeps the address of the variable that was given, and CopyFrom below copies
  // that address, while value holds the content itself.
  EXPECT_EQ(set->var, &range);
  EXPECT_EQ(set->value.GetText(), "2.50");

  const auto copy = NewEvent<SetVariableEvent>();
  copy->CopyFrom(*set);
  EXPECT_EQ(copy->var, &range);
  EXPECT_EQ(copy->value.GetText(), "2.50");

  for (const int n : {-1, 4, 99}) {
    EXPECT_EQ(set->GetParam(n).name, nullptr);
    EXPECT_EQ(set->GetParam(n).max_index, -1);
  }
}

TEST(EventTableTest, IsNeededForEvents) {
  // The exit happens in a child process, so the other tests go on.
  EXPECT_EXIT(NewEvent<TapPulseEvent>(), testing::ExitedWithCode(1), "");
}

}  // namespace
