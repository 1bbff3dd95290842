/*
 * Lets the looper read its configuration in a scratch home folder, so that each test decides which
 * files the user has. The first tests follow the search for the file: installed, migrated, backed
 * up or unreadable. The later ones write a file of the current version and check the settings,
 * displays and patch banks that Parse makes of it. What Parse prints is captured, because many
 * mistakes in the file show up just as a message.
 */
#include "looper/ui/gyrel_configfile.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <libxml/parser.h>

#include <cstdlib>
#include <filesystem>

#include "basics/own_files.h"
#include "looper/ui/gyrel_browsers.h"
#include "looper/ui/gyrel_configreader.h"
#include "looper/ui/tests/text_events.h"
#include "support/scratch_folder.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

/// A user with a home folder of his own, who starts the looper once.
class ConfigFileTest : public testing::Test {
 protected:
  // config_ is already built when this runs, so the home folder has to be looked up in Parse and
  // not in the constructor of ConfigFile.
  ConfigFileTest() { setenv("HOME", home_.path().c_str(), 1); }

  /// Answers what it prints.
  std::string Parse() {
    testing::internal::CaptureStdout();
    config_.Parse();
    return testing::internal::GetCapturedStdout();
  }
  std::string Parse(const std::string& content) {
    // An existing folder is no error here, so a test may call this several times. The version is
    // the current one, which keeps the backup from being made.
    std::filesystem::create_directory(home_.path(".gyrel"));
    home_.write(".gyrel/.gyrel.rc", "<gyrelle version='0.5.5'>" + content + "</gyrelle>");
    return Parse();
  }

  // config_ is built from events_.app and must come after it. The folder is declared first and so
  // goes last.
  const house::ScratchFolder home_;
  TextEvents events_;
  ConfigFile config_{events_.app};
};

TEST_F(ConfigFileTest, InstallsTheSharedFile) {
  EXPECT_THAT(Parse(), HasSubstr("INIT: Config file installed @ '" + home_.path()));
  // The installed file has to be an exact copy of the shared one.
  EXPECT_EQ(home_.read(".gyrel/.gyrel.rc"),
            house::ScratchFolder().read(OwnFile("share/gyrel/.gyrel.rc")));
}

TEST_F(ConfigFileTest, StartsWhereNothingCanBeWritten) {
  // A plain file with the folder's name keeps the folder from being made. The fonts show that the
  // settings were read all the same.
  home_.write(".gyrel", "no folder");
  EXPECT_THAT(Parse(), AllOf(HasSubstr("INIT: Can't copy it: "), Not(HasSubstr("installed @"))));
  EXPECT_FALSE(config_.screen.fonts.empty());
}

TEST_F(ConfigFileTest, TakesTheFileOfTheOldPlace) {
  home_.write(".gyrel.rc",
              "<gyrelle version='0.5.5'><general><var midiouts='3'/></general></gyrelle>");
  EXPECT_THAT(Parse(), HasSubstr("INIT: Config file migrated to"));
  // The old file isn't just moved; its content counts in the same start.
  EXPECT_EQ(config_.settings.midiouts, 3);
}

TEST_F(ConfigFileTest, KeepsABackupOfAnotherVersion) {
  const std::string old = "<gyrelle version='0.5.4'/>";
  std::filesystem::create_directory(home_.path(".gyrel"));
  home_.write(".gyrel/.gyrel.rc", old);
  // The first backup name is taken, so the old file must go to number 2 and leave number 1
  // untouched.
  home_.write(".gyrel/.gyrel.rc.backup.1", "older");
  EXPECT_THAT(Parse(), HasSubstr("\"0.5.4\" does not match Gyrelle version \"0.5.5\"!"));
  EXPECT_EQ(home_.read(".gyrel/.gyrel.rc.backup.1"), "older");
  EXPECT_EQ(home_.read(".gyrel/.gyrel.rc.backup.2"), old);
  EXPECT_THAT(home_.read(".gyrel/.gyrel.rc"), HasSubstr("version=\"0.5.5\""));
  // The old file had no fonts, so these come from the new one that replaced it.
  EXPECT_FALSE(config_.screen.fonts.empty());
}

TEST_F(ConfigFileTest, SaysWhatItCannotRead) {
  std::filesystem::create_directory(home_.path(".gyrel"));
  // A wrong root element gives a message and Parse returns, but XML that can't be parsed, as
  // below, ends the program with code 1.
  home_.write(".gyrel/.gyrel.rc", "<other version='0.5.5'/>");
  EXPECT_THAT(Parse(), HasSubstr("bad XML root name"));
  home_.write(".gyrel/.gyrel.rc", "<gyrelle version='0.5.5'>");
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a thread may hold the heap's lock
  // In the threadsafe style the child process runs this test again from its start, so it writes
  // its own damaged file before it gets here. The empty pattern accepts whatever is printed.
  EXPECT_EXIT(config_.Parse(), testing::ExitedWithCode(1), "");
}

TEST_F(ConfigFileTest, ReadsTheGeneralSettings) {
  const std::string output = Parse(R"(
      <general>
        <!--  HELP:Space:Record: play -->
        <!-- HELP:Alone -->
        <!-- HELP none -->
        <var numloopids="-3" midiouts="7"/>
        <var midiouts="0"/>
        <var librarypath="~/loops/"/>
        <var maxplayvol="-1"/>
        <var limiterthreshhold="0.25"/>
        <var loopoutformat="WAV"/>
        <var streamoutformat="mp3"/>
        <var oggquality="0"/>
        <var midisyncouts="1,3"/>
        <fluidsynth stereo="1"/>
        <var externalaudioinputs="MSx"/>
        <fluidsynth param="synth.gain" setnum="0.5"/>
        <fluidsynth param="synth.polyphony" setint="64"/>
        <fluidsynth param="synth.gain"/>
        <fluidsynth soundfont="a.sf2"/>
        <fluidsynth soundfont="/b.sf2"/>
      </general>)");
  // Numbers out of range are pulled to a limit: -3 loops become 1, and of the two midiouts the
  // later 0 counts and becomes 1. In the library path the tilde turns into the home folder, the
  // slash at the end goes, and the folder is made. An Ogg quality of 0 is replaced by 0.5.
  const GyrConfig& settings = config_.settings;
  EXPECT_EQ(settings.num_triggers, 1);
  EXPECT_EQ(settings.midiouts, 1);
  EXPECT_EQ(settings.librarypath, home_.path("loops"));
  EXPECT_TRUE(std::filesystem::is_directory(settings.librarypath));
  EXPECT_EQ(settings.maxplayvol, 1);
  EXPECT_EQ(settings.limiterthreshhold, 0.25f);
  EXPECT_EQ(settings.loopoutformat, codec::WAV);
  EXPECT_EQ(settings.streamoutformat, codec::UNKNOWN);
  EXPECT_EQ(settings.vorbis_encode_quality, 0.5f);
  // The file counts outputs from 1, the settings from 0.
  EXPECT_THAT(settings.msouts, ElementsAre(0, 2));
  // One entry for each letter and a last one for the synthesizer. M is mono, S is stereo, and the
  // unknown x is reported but keeps its place as mono.
  EXPECT_THAT(settings.ms_inputs, ElementsAre(false, true, false, true));
  // The third param has no value and is left out.
  EXPECT_EQ(settings.fsparam.size(), 2u);
  // A relative name is looked up in the shared folder, while an absolute one stays as it is.
  EXPECT_THAT(settings.fsfont, ElementsAre(OwnFile("share/gyrel/a.sf2"), "/b.sf2"));
  // Without a colon after HELP a comment isn't a help line. The first colon that follows parts the
  // key from its text and later ones belong to the text, hence "Record: play ".
  ASSERT_EQ(config_.screen.help.size(), 2u);
  EXPECT_EQ(config_.screen.help[0].str, "Space");
  EXPECT_EQ(config_.screen.help[0].str2, "Record: play ");
  EXPECT_EQ(config_.screen.help[1].str2, "");

  for (const char* const text :
       {"CONFIG: Library path: '", "Maximum play volume set to 100.00%.\n",
        "CONFIG: Set 2 MIDI sync outputs: 1 3 \n", "CONFIG: Invalid stream output format: mp3\n",
        "I don't understand input #3 = x\n", "FluidSynth stereo can't be set before"}) {
    EXPECT_THAT(output, HasSubstr(text));
  }
}

TEST_F(ConfigFileTest, SynthesizerIsStereoWhenAnotherInputIs) {
  // Without a wish of its own the synthesizer follows the inputs: stereo with MS, mono with MM. A
  // stereo attribute wins, before or after the inputs, but in the last row no inputs are given and
  // the list keeps its single mono entry.
  const std::pair<const char*, bool> cases[] = {
      {"<var externalaudioinputs='MS'/>", true},
      {"<var externalaudioinputs='MM'/>", false},
      {"<var externalaudioinputs='MS'/><fluidsynth stereo='0'/>", false},
      {"<fluidsynth stereo='0'/><var externalaudioinputs='MS'/>", false},
      {"<var externalaudioinputs='MM'/><fluidsynth stereo='1'/>", true},
      {"<fluidsynth stereo='1'/>", false},
  };
  for (const auto& [settings, is_stereo] : cases) {
    // The same config_ is parsed for every row and keeps its settings, so both are put back first.
    config_.settings.fsstereo = true;
    config_.settings.ms_inputs = {false};
    Parse("<general>" + std::string(settings) + "</general>");
    EXPECT_EQ(config_.settings.ms_inputs.back(), is_stereo) << settings;
  }
}

TEST_F(ConfigFileTest, PlacesTheDisplays) {
  Parse(R"(
      <video>
        <var resolution="800,600" videodelay="20"/>
        <display type="text" pos="0.5,0.25" font="late" var="1/4"/>
        <font name="late" file="a.ttf" size="9"/>
        <display type="bar" barscale="0.5" thickness="0.01" show="0" id="1+2"/>
        <display type="lamp"/>
        <display type="browser" browsetype="1" loopsize="0.1" xbox="0,0,0.5,0.5"/>
        <display type="browser" browsetype="1"/>
        <layout id="3" scale="0.5,0.5" pos="0.5,0.5">
          <element id="0" base="0.1,0.1" looppos="0.1,0.1" loopsize="0.1">
            <box outline="LB" pos="0,0,0.2,0.2"/>
          </element>
          <element id="1"/>
        </layout>
      </video>)");
  const GyrScreen& screen = config_.screen;
  // The file gives the delay in thousands: 20 becomes 20000.
  EXPECT_EQ(screen.vdelay, 20000);
  // Five displays are declared and three remain: the unknown lamp and the second browser of type 1
  // are dropped.
  ASSERT_EQ(screen.displays.size(), 3u);
  // Places are fractions of the resolution: 0.5 * 800 = 400 and 0.25 * 600 = 150.
  EXPECT_EQ(screen.displays[0]->xpos, 400);
  EXPECT_EQ(screen.displays[0]->ypos, 150);
  // A font must stand before the display that names it; this one comes later and isn't found.
  EXPECT_EQ(screen.displays[0]->font, nullptr);
  EXPECT_EQ(screen.displays[0]->exp.Evaluate(nullptr).GetText(), "0.25");
  const auto& bar = dynamic_cast<GyrDisplayBar&>(*screen.displays[1]);
  // The length of a bar is scaled by the height, 0.5 * 600, and its thickness by the width, 0.01 *
  // 800.
  EXPECT_EQ(bar.barscale, 300);
  EXPECT_EQ(bar.thickness, 8);
  EXPECT_EQ(bar.id, 3);
  EXPECT_FALSE(bar.show);
  EXPECT_EQ(screen.loop_tray, screen.displays[2].get());
  EXPECT_EQ(screen.loop_tray->xpand_x2, 400);

  ASSERT_EQ(screen.layouts.size(), 1u);
  EXPECT_EQ(Range(screen.layouts[0]->loopids), (Range{0, 1}));
  const GyrLayoutElement& element = screen.layouts[0]->elems[0];
  // The element's base and the loop's own place are added, then scaled and moved by the layout:
  // (0.1 + 0.1) * 0.5 + 0.5 = 0.6, which is 480 of 800 and 360 of 600. The size is scaled by the
  // height alone: 0.1 * 0.5 * 600 = 30.
  EXPECT_EQ(element.loopx, 480);
  EXPECT_EQ(element.loopy, 360);
  EXPECT_EQ(element.loopsize, 30);
  const GyrLayoutBox& box = element.geo[0];
  EXPECT_TRUE(box.lineleft && box.linebottom && !box.linetop && !box.lineright);
  // The right side is (0.1 + 0.2) * 0.5 + 0.5 = 0.65 of 800, and the bottom is the same part of
  // 600.
  EXPECT_EQ(box.right, 520);
  EXPECT_EQ(box.bottom, 390);
}

/// Each bank as its port and patches, with "/" behind the last one of a group.
std::string GetText(const std::vector<PatchBank>& banks) {
  std::string text;
  for (const PatchBank& bank : banks) {
    text += "[" + std::to_string(bank.port) + (bank.suppresschg ? "!" : "");
    for (const PatchItem& item : bank.items) {
      text += " " + std::to_string(item.id) + item.name;
      // So "[2 0a,2,17,0]" is a bank on port 2 whose patch 0, named a, has bank 2, program 17 and
      // channel 0. A combi shows -1 for all three.
      for (const int number : {item.bank, item.prog, item.channel})
        text += "," + std::to_string(number);
      for (const CombiZone& zone : item.zones) {
        // The R marks a zone that names its own port; another takes the port of its bank.
        text += " (" + std::to_string(zone.kr_lo) + "-" + std::to_string(zone.kr_hi) + " " +
                std::to_string(zone.port) + (zone.port_r ? "R" : "") + ")";
      }
      if (item.division) text += "/";
    }
    text += "]";
  }
  return text;
}

TEST_F(ConfigFileTest, ReadsPatchBanks) {
  std::string eleven, eleven_items;
  for (int i = 0; i < 11; ++i) {
    eleven += "<patch name='x'/>";
    // A group has ten patches, so the mark stands behind number 9. The eleventh begins a group
    // that isn't full and gets none.
    eleven_items += " " + std::to_string(i) + "x,0,0,0" + (i == 9 ? "/" : "");
  }
  constexpr char kTwoChannels[] =
      "<combi name='c'/><patch name='a'/><patch channel='1'/><patch name='b' channel='1'/>"
      "<patch name='d'/><combi/>";
  // A patch without a name is left out and uses up no number, while a combi without a name is
  // kept. With separate channels a patch whose channel differs from the one before starts a new
  // bank, numbered from 0 again, but a combi joins the current bank. Key ranges lose their
  // fractions, and one that can't be read becomes 0-0.
  const struct {
    const char* attributes;
    std::string patches;
    std::string banks;
  } cases[] = {
      {"", "<other/>", ""},
      {"midiport='2'", "<patch name='a' bank='2' program='17'/>", "[2 0a,2,17,0]"},
      {"", eleven, "[0" + eleven_items + "]"},
      {"", kTwoChannels, "[0 0c,-1,-1,-1 1a,0,0,0 2b,0,0,1 3d,0,0,0 4,-1,-1,-1]"},
      {"separatechannels='1' suppressprogramchanges='1'", kTwoChannels,
       "[0! 0c,-1,-1,-1][0! 0a,0,0,0][0! 0b,0,0,1][0! 0d,0,0,0 1,-1,-1,-1]"},
      {"midiport='2'",
       "<combi name='c'><zone keyrange='36.9>60.9'/><zone keyrange='1>2>3' midiport='3'/></combi>",
       "[2 0c,-1,-1,-1 (36-60 2) (0-0 3R)]"},
  };
  std::filesystem::create_directory(home_.path(".gyrel"));
  for (const auto& [attributes, patches, banks] : cases) {
    home_.write(".gyrel/my.xml", "<patchlist>" + patches + "</patchlist>");
    const std::string display = "<display><patchbank/><patchbank patches='my.xml' " +
                                std::string(attributes) + "/></display>";
    // The tree must live until the banks are read from it. The patchbank without attributes in
    // front of the tested one has to add nothing.
    const XmlFile file(xmlReadMemory(display.data(), display.size(), nullptr, nullptr, 0));
    EXPECT_EQ(GetText(ReadPatchBanks(*xmlDocGetRootElement(file.get()))), banks) << patches;
  }
}

TEST_F(ConfigFileTest, SaysWhichPatchesAreWrong) {
  const std::pair<const char*, const char*> cases[] = {
      {"missing.xml", "Can't find patches file 'missing.xml' in folders:"},
      {"damaged.xml", "Problem parsing patches file 'damaged.xml'."},
      {"", "Problem parsing patches file ''."},
      {"other.xml", "Patches file 'other.xml' invalid format."},
  };
  std::filesystem::create_directory(home_.path(".gyrel"));
  home_.write(".gyrel/damaged.xml", "<patchlist>");
  home_.write(".gyrel/other.xml", "<gyrelle/>");
  for (const auto& [name, message] : cases) {
    EXPECT_THAT(Parse("<video><display type='browser' browsetype='5'><patchbank patches='" +
                      std::string(name) + "'/></display></video>"),
                HasSubstr(message));
    // The same config_ is parsed for the next row, so the browser of this one must not still be
    // registered.
    config_.screen.patch_browser = nullptr;
  }
}

}  // namespace
