// The sampler's window as its player uses it.

#include <gmock/gmock.h>

#include <filesystem>
#include <string>
#include <vector>

#include "sampler/driver/bank.h"
#include "sampler/driver/driver.h"
#include "sampler/ui/dialogs/tests/sound_desk.h"
#include "sampler/ui/sections.h"
#include "sampler/ui/window/main_window.h"

namespace {

using testing::ElementsAre;

class Window : public SoundDesk {
 protected:
  Window() {
    // The driver and the GUI are started once per process, by the first test; later tests only
    // refresh the window.
    static bool is_there = false;
    InGtk([] {
      if (!is_there) {
        driver_init();
        gui_init();
      }
      gui_refresh();
    });
    is_there = true;
    Show(Find("Carvex"));
  }

  static void Menu(const char* menu, const char* item) {
    Click(Find(menu));
    Click(Find(item));
  }
  /// Into the dialog that is open.
  static void Answer(const std::string& text) {
    // The result isn't used; the dialog has to be there before the keys are sent.
    Find("OK");
    // Ctrl+a selects what the field already holds, so the text replaces it. The quotes keep a text
    // such as "A & B" in one piece, so it must not contain a single quote itself.
    Do("key ctrl+a type -- '" + text + "'");
    Do("key Return");
  }
  static void AddPatch(const std::string& name) {
    Menu("Patch", "Add...");
    Answer(name);
    // The test goes on only when the window shows the new name.
    Find(name);
  }
  static std::string Selected() {
    return Ask([] { return patch_get_name(patch_list_get_selected_id(gui_get_patch_list())); });
  }
};

// One bank goes through its whole life: it is made, played, changed, saved, replaced by an empty
// one, loaded and written once more.
TEST_F(Window, ABankIsMadePlayedSavedAndLoaded) {
  Menu("File", "New Bank");  // which has no file yet
  Find("Empty Bank");
  // Without a patch, patch_section_set_patch makes the controls insensitive.
  EXPECT_FALSE(Ask([panning = Beside("Panning:")] { return gtk_widget_is_sensitive(panning); }));
  // The ampersand has a meaning in markup, and the name must come back unchanged from the saved
  // file.
  AddPatch("A & B");
  Click(Find("Load Sample"));
  Answer(Sound("tone.wav"));
  Find("tone.wav");
  Click(Find("Single Shot"));
  Click(Find("Loop"));
  // The button stays down during the check, so the note must sound while it is held and end after
  // it is let go.
  Do(To(Find("Keyboard"), 318, 60) + "mousedown 1");
  EXPECT_TRUE(Sounds());
  Do("mouseup 1");
  EXPECT_TRUE(FallsSilent());
  // No note-off follows this note; the Help item is expected to end it.
  InGtk([] { mixer_direct_note_on(patch_list_get_selected_id(gui_get_patch_list()), 60, 1); });
  EXPECT_TRUE(Sounds());
  Menu("Help", "Sorry");
  EXPECT_TRUE(FallsSilent());

  // Settings on several tabs are touched before the save, so that the comparison of files at the
  // end covers them.
  Click(Beside("Panning:"), 30);
  Click(Find("FILT"));
  Click(Beside("Cutoff:"));
  Click(Find("ENV"));
  Click(Find("Envelope"));
  Click(Beside("Decay:"));
  Click(Find("SMP"));
  Click(Find("Waveform"));
  Find("Edit Sample");
  Do("key Escape");
  Click(Find("VOICE"));
  Find("Monophonic");
  Click(Find("SMP"));

  const std::string bank = folder_.path("my.beef"), copy = folder_.path("copy.beef");
  Menu("File", "Save Bank");
  Answer(bank);
  EXPECT_TRUE(house::WaitFor([&] { return std::filesystem::exists(bank); }));
  Menu("File", "New Bank");
  Find("Empty Bank");
  Menu("File", "Open Bank...");
  Answer(bank);
  Find("A & B");
  Find("tone.wav");
  // The loaded bank is written again and must give the same bytes; a setting that was lost on the
  // way would show as a difference.
  InGtk([&] { beef_write(copy); });
  EXPECT_EQ(folder_.read("copy.beef"), folder_.read("my.beef"));
}

// Three cases: a sound file is refused, another bank is replaced only after a question, and the
// bank's own file is written without one.
TEST_F(Window, NoFileIsReplacedUnasked) {
  const std::string take = Sound("take.wav"), mine = folder_.path("mine.beef");
  const std::string sound = folder_.read("take.wav"), other = "<beef/>";
  folder_.write("other.beef", other);
  // The contents tell whether a save took place, not the file's existence: "<beef/>" has no
  // "<patch>", so a file that held it counts only once the window has written its patch there.
  const auto is_saved = [this](const char* name) {
    return house::WaitFor(
        [=, this] { return folder_.read(name).find("<patch>") != std::string::npos; });
  };
  AddPatch("p");
  Menu("File", "Save Bank As...");
  Answer(take);
  Find("Failed to write file " + take + "\n.");
  Click(Find("Close"));
  EXPECT_EQ(folder_.read("take.wav"), sound);

  // The dialog is still open after the error, so the next name is typed without the menu.
  Answer(folder_.path("other.beef"));
  Find("Replace the bank " + folder_.path("other.beef") + "?");
  // Escape ends only the question; the dialog behind it takes the next answer.
  Do("key Escape");
  Answer(mine);
  EXPECT_TRUE(is_saved("mine.beef"));
  EXPECT_EQ(folder_.read("other.beef"), other);

  // The next bank is another one.
  folder_.write("mine.beef", other);
  // mine.beef was just set back to a bank without patches, so this second save can be told from
  // the first.
  Menu("File", "Save Bank");
  EXPECT_TRUE(is_saved("mine.beef"));
  Menu("File", "Save Bank As...");
  Find("OK");
  Do("type new.beef");  // over the name that is there
  Do("key Return");
  EXPECT_TRUE(is_saved("new.beef"));
  Menu("File", "New Bank");
  AddPatch("q");
  Menu("File", "Save Bank");
  Answer("other.beef");  // in the same folder
  // This bank was never saved to other.beef, so the question comes again and this time gets a yes.
  Click(Find("Replace"));
  EXPECT_TRUE(is_saved("other.beef"));
}

// One missing sample is reported with its path and the system's reason, and the bank's other patch
// is loaded all the same.
TEST_F(Window, ABankNamesItsMissingSamples) {
  const std::string bank =
      folder_.write("a.beef", "<beef><patch><file>/gone/a.wav</file></patch><patch><file>" +
                                  Sound("b.wav") + "</file></patch></beef>");
  InGtk([&] { gui_read_bank(bank.c_str()); });
  Find("/gone/a.wav (No such file or directory)\n");
  Click(Find("Close"));
  Find("a.wav (missing)");
  // At this height the click hits the second row; a height of 10 hits the first.
  Click(Find("PatchList"), 20, 40);
  Find("b.wav");
}

TEST_F(Window, AFailedSaveIsNoSuccess) {
  const std::string folder = folder_.path("gone"), bank = folder + "/my.beef";
  std::filesystem::create_directory(folder);
  AddPatch("p");
  Menu("File", "Save Bank As...");
  Answer(folder_.path("none") + "/my.beef");
  Click(Find("Close"));  // the error; the dialog is still there
  Answer(bank);
  EXPECT_TRUE(house::WaitFor([&] { return std::filesystem::exists(bank); }));
  // The bank's own file can't be written any more, so the plain save must fail with a message.
  std::filesystem::remove_all(folder);
  Menu("File", "Save Bank");
  Find("Failed to write file " + bank + "\n.");
  Click(Find("Close"));

  Menu("File", "Open Bank...");
  Answer(bank);
  Find("Failed to open file " + bank + ".");
  // The first Escape closes the error, the second the dialog under it. The failed opening must
  // leave the current patch in place.
  Do("key Escape");
  Find("OK");
  Do("key Escape");
  EXPECT_EQ(Selected(), "p");

  // The folder is gone, but there are others.
  Menu("File", "Save Bank As...");
  Answer(folder_.path("rescued.beef"));
  EXPECT_TRUE(
      house::WaitFor([&] { return std::filesystem::exists(folder_.path("rescued.beef")); }));
}

TEST_F(Window, NamesAreNeitherEmptyNorTooLong) {
  AddPatch("first");
  Menu("Patch", "Rename...");
  GtkWidget* const ok = Find("OK");
  // Return on an empty name must not close the dialog, so its button is still there to be asked.
  Do("key ctrl+a BackSpace Return");
  EXPECT_FALSE(Ask([=] { return gtk_widget_is_sensitive(ok); }));
  // Of these 40 characters the name keeps the first 31.
  Do("type 0123456789012345678901234567890123456789");
  Do("key Return");
  Find("0123456789012345678901234567890");
  Menu("Patch", "Rename...");
  Find("OK");
  Do("type other");
  Do("key Escape");
  Find("0123456789012345678901234567890");
}

// The selection belongs to a patch, not to a row: it must go along when sorting or removing moves
// the rows.
TEST_F(Window, TheListKeepsItsPatch) {
  for (const char* const name : {"a", "b", "c"}) AddPatch(name);
  const auto names = [] {
    return Ask([] {
      std::vector<std::string> names;
      for (const int id : patch_dump()) names.push_back(patch_get_name(id));
      return names;
    });
  };
  Click(Find("PatchList"), 20, 10);
  Do("key b Escape");  // finds it
  EXPECT_EQ(Selected(), "b");
  // The first search selects a; z matches nothing and must leave the selection there.
  Do("key a Escape z Escape");
  EXPECT_EQ(Selected(), "a");
  Click(Beside("Channel:"));
  Do("key 3 Return");
  // Channel 3 puts a behind b and c, and the selection moves with it to the last row.
  EXPECT_THAT(names(), ElementsAre("b", "c", "a"));
  EXPECT_EQ(Selected(), "a");
  Menu("Patch", "Duplicate");
  EXPECT_THAT(names(), ElementsAre("b", "c", "a", "a"));
  Menu("Patch", "Remove");
  // Both patches named a are gone now, which leaves b and c, with the last one selected.
  Menu("Patch", "Remove");
  EXPECT_EQ(Selected(), "c");
  Click(Find("PatchList"), 20, 10);
  Menu("Patch", "Remove");
  EXPECT_EQ(Selected(), "c");
  Menu("Patch", "Remove");
  // The bank is already empty here, so removing once more must do no harm.
  Menu("Patch", "Remove");
  Find("Empty Bank");
}

// A typed number takes effect with the next action, without Enter, and for the patch it was typed
// for.
TEST_F(Window, ANumberCountsWithoutEnter) {
  for (const char* const name : {"a", "b", "c"}) AddPatch(name);
  GtkWidget* const list = Find("PatchList");
  const auto type = [](const char* label, const char* number) {
    Click(Beside(label));
    Do(std::string("type ") + number);
  };
  const auto all = [](int (*get)(int id)) {
    return Ask([get] {
      std::vector<int> values;
      for (const int id : patch_dump()) values.push_back(get(id));
      return values;
    });
  };
  Click(list, 20, 10);
  type("Channel:", "3");
  // The second row is b when the click lands. The 3 then moves a to the end, which makes c the
  // second row, but b must be the one selected.
  Click(list, 20, 40);
  EXPECT_EQ(Selected(), "b");
  // The order is b, c, a by now, and the engine counts channels from 0, so the typed 3 is 2 there.
  EXPECT_THAT(all(patch_get_channel), ElementsAre(0, 0, 2));
  type("Steps:", "7");
  Menu("Patch", "Duplicate");
  // The order is b, c, the copy of b, a. The copy has 7 as well, so the number was applied before
  // the patch was duplicated.
  EXPECT_THAT(all(patch_get_pitch_steps), ElementsAre(7, 2, 7, 2));
}

TEST_F(Window, TheWheelScrollsTheList) {
  InGtk([] {
    for (int i = 0; i < 40; ++i) patch_create("p");
    // The patches were made in the engine directly, so the window has to be told.
    gui_refresh();
  });
  // Button 5 is the wheel turned down in X11.
  Do(To(Find("PatchList"), 20, 40) + "click 5");
  EXPECT_GT(Ask([bar = Find("GtkVScrollbar")] { return gtk_range_get_value(GTK_RANGE(bar)); }), 0);
}

TEST_F(Window, TheStripSetsRootAndRange) {
  AddPatch("p");
  const auto notes = [] {
    return Ask([] {
      const int id = patch_list_get_selected_id(gui_get_patch_list());
      return std::vector<int>{patch_get_lower_note(id), patch_get_note(id),
                              patch_get_upper_note(id), patch_get_range(id)};
    });
  };
  const auto click = [strip = Find("GnomeCanvas")](int note, int button) {
    // A note is 13 pixels wide on the strip: note 64 is clicked at 13 * 64 + 12 = 844.
    Do(To(strip, 13 * note + 12, 4) + "click " + std::to_string(button));
  };
  // Button 1 sets the lowest note, 2 the root and 3 the highest. The last value is 1 when the
  // lowest and highest differ.
  click(64, 2);
  EXPECT_THAT(notes(), ElementsAre(64, 64, 64, 0));
  click(50, 1);
  EXPECT_THAT(notes(), ElementsAre(50, 64, 64, 1));
  click(66, 3);
  EXPECT_THAT(notes(), ElementsAre(50, 64, 66, 1));
  // A root below the lowest note pulls that down with it, from 50 to 40.
  click(40, 2);
  EXPECT_THAT(notes(), ElementsAre(40, 40, 66, 1));
  // The highest note stops at the root: 38 becomes 40, and the range is a single note again.
  click(38, 3);
  EXPECT_THAT(notes(), ElementsAre(40, 40, 40, 0));
}

}  // namespace
