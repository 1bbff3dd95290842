#include "tools/mixdial/mixer.h"

#include <gmock/gmock.h>

#include "tools/mixdial/tests/sound_card.h"

TEST(Mixer, Changes) {
  // Some numbers: 2 % of the range -9999..0 is about 200, so -5000 becomes -4800. In 0..31 one
  // percent is less than a step, yet 10 moves to 11 or 9. In -10..10, -50 and 10 percent lead to
  // -10 and 2, whose mean is -4. A joined switch told to toggle on both sides toggles once. For a
  // choice only the direction counts: a change of 5 moves one item.
  const struct {
    std::string controls;  // the first one is looked at
    // Applied in this order, each to what the one before left on the card.
    std::vector<Changes> changes;
    std::string values;
  } cases[] = {
      // A step is a share of the range, wherever that lies, and never nothing.
      {"2 -9999..0 -5000 Master Playback Volume", {{.left = 2, .right = 2}}, "-4800,-4800"},
      {"2 -64..-1 -20 Master Playback Volume", {{.left = -100, .right = -100}}, "-64,-64"},
      {"2 -64..-1 -2 Master Playback Volume", {{.left = 100, .right = 5}}, "-1,-1"},
      {"2 0..31 10 Master Playback Volume", {{.left = 1}, {.right = -1}}, "11,9"},
      {"2 7..7 7 Master Playback Volume", {{.left = 1, .right = 1}}, "7,7"},
      {"2 -10..10 0 Master Playback Volume",
       {{.left = -50, .right = 10}, {.equalise = true}},
       "-4,-4"},
      // Joined channels move together, whichever is asked for.
      {"1 0..100 50 Master Playback Volume\n2 switch 1 Master Playback Switch",
       {{.left = 5}, {.right = 2}, {.equalise = true}},
       "57"},
      {"1 switch 1 Master Playback Switch\n2 0..9 5 Master Playback Volume",
       {{.mute_right = true}},
       "off"},
      {"1 switch 0 Master Playback Switch", {{.mute_left = true, .mute_right = true}}, "on"},
      {"2 switch 1 Master Playback Switch", {{.mute_right = true}}, "on,off"},
      {"2 switch 1 Master Playback Switch", {{.left = 9, .capture_left = true}}, "on,on"},
      {"2 switch 1 Capture Switch", {{.capture_left = true}, {.mute_right = true}}, "off,on"},
      {"2 0..50 25 Capture Volume", {{.left = 10, .right = -10}}, "30,20"},
      // Items are stepped through, not beyond the last.
      {"2 Mic/Line/CD 1 Input Source", {{.left = 5, .right = -1}, {.left = 5}}, "2,0"},
      {"2 Mic/Line 0 Input Source", {{.left = -2, .right = 2}, {.mute_left = true}}, "0,1"},
      {"1 Mic/Line 0 Input Source", {{.right = 2}, {.equalise = true}}, "0"},
  };
  for (const auto& [controls, changes, values] : cases) {
    const SoundCard card(controls);
    Mixer mixer("default");
    // Also guards the `[0]` below. Where a volume and a switch share the name Master, they have to
    // end up in one column.
    ASSERT_EQ(mixer.columns().size(), 1) << controls;
    for (const Changes& change : changes) mixer.apply(mixer.columns()[0], change);
    // The name follows the third field: the inner search finds the space after the second field,
    // the outer one the space after the third. Only the first line counts, so the name ends at the
    // line break or, without one, at the end of the text.
    const std::string name = controls.substr(controls.find(' ', controls.find(' ', 2) + 1));
    const size_t start = name.find_first_not_of("-0123456789 ");
    EXPECT_EQ(card.Values(name.substr(start, name.find('\n') - start)), values) << controls;
  }
}

// Four channels make two stereo columns; six make two stereo columns and two single ones. Line's
// capture switch belongs to its playback column, while its capture volume gets a column of its
// own.
TEST(Mixer, EveryChannelHasAColumn) {
  const SoundCard card(
      "4 0..10 0 Quad Playback Volume\n"
      "6 0..10 1 Surround Playback Volume\n"
      "2 0..10 2 Line Playback Volume,1\n"
      "2 0..10 3 Line Capture Volume,1\n"
      "2 switch 1 Line Capture Switch,1\n"
      "2 switch 0 CD Capture Switch\n"
      "1 switch 1 IEC958 Playback Switch\n"
      "2 Mic/Line 1 Input Source\n");
  const Mixer mixer("default");
  std::vector<std::string> columns;
  for (const Column& column : mixer.columns()) {
    const Levels levels = mixer.read(column);
    // Reads the second entry of each pair, which is filled for single channels too: "Surround: 10"
    // comes from there.
    std::string text = mixer.name(column) + ":";
    if (column.shows_volume) text += " " + std::to_string(levels.percent[1]);
    if (column.second) text += " stereo";
    if (levels.sounds) text += (*levels.sounds)[1] ? " sounds" : " muted";
    if (levels.records) text += (*levels.records)[1] ? " records" : " records not";
    if (column.is_choice) text += " " + levels.items[1];
    columns.push_back(text);
  }
  // Compares without regard to order, but counts duplicates: "Quad: 0 stereo" has to be there
  // twice.
  EXPECT_THAT(
      columns,
      testing::UnorderedElementsAre(
          "Quad: 0 stereo", "Quad: 0 stereo", "Surround: 10 stereo", "Surround: 10 stereo",
          "Surround: 10", "Surround: 10", "Line 1: 20 stereo records", "Line Capture 1: 30 stereo",
          "CD: stereo records not", "IEC958: sounds", "Input Source: stereo Line"));
}
