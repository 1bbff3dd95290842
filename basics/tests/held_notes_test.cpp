/*
 * Lets three senders hold notes, some of them shared, and checks which ones end as each sender
 * leaves.
 */
#include "basics/held_notes.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

TEST(HeldNotes, EndWithTheLastOfTheirSenders) {
  const HeldNotes::Sender keyboard(20, 0), pads(24, 0), sequencer(128, 1);
  HeldNotes notes;
  notes.Begin(keyboard, {0, 60});
  notes.Begin(keyboard, {0, 60});  // a keyboard may say so twice
  notes.Begin(keyboard, {0, 64});
  notes.Begin(pads, {0, 60});
  notes.Begin(pads, {9, 36});
  notes.Begin(sequencer, {1, 48});
  notes.End({1, 48});

  EXPECT_THAT(notes.Leave(sequencer), IsEmpty());
  // Key 60 is missing here, since the pads still hold it. The keyboard's second Begin added
  // nothing: the senders of a note are a set.
  EXPECT_THAT(notes.Leave(keyboard), ElementsAre(Pair(0, 64)));
  EXPECT_THAT(notes.Leave(pads), ElementsAre(Pair(0, 60), Pair(9, 36)));

  notes.Begin(keyboard, {0, 60});
  notes.Begin(pads, {9, 36});
  EXPECT_THAT(notes.EndAll(), ElementsAre(Pair(0, 60), Pair(9, 36)));
  EXPECT_THAT(notes.Leave(pads), IsEmpty());
}

}  // namespace
