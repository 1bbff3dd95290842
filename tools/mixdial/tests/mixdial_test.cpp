#include <gmock/gmock.h>

#include "support/wait_for.h"
#include "tools/mixdial/tests/sound_card.h"

using testing::HasSubstr;

namespace {

/// The program in a terminal, with a user who presses keys and looks.
class Session {
 public:
  // `size` goes to tmux as options. `program` becomes the script's arguments, split at spaces by
  // the shell, so it may carry a prefix such as "env TERM=xterm".
  explicit Session(const std::string& program, const std::string& size = "-x 80 -y 24") {
    // Once it has ended, the terminal tells how, and whether it works as before.
    const std::string script = scratch_.write("script", R"(
      cd "${0%/*}"
      stty -g >settings
      sh -c 'echo $$ >pid; exec "$@"' sh "$@"
      echo status $?
      stty -g | cmp - settings && echo restored
      exec cat)");
    // The script enters its own folder through `$0`, so "settings" and "pid" land in the scratch
    // folder. The inner shell writes its process number and then turns into the program by `exec`,
    // which keeps that number valid for Signal(). The final `cat` keeps the pane open; without it
    // the session would close before the last lines could be read.
    Tmux("new-session -d " + size + " 'sh " + script + " " + program + "'");
  }
  // The body runs before `scratch_` is destroyed, so the server still finds its socket there and
  // is gone before the folder is.
  ~Session() { Tmux("kill-server"); }

  /// A character, a key by the name that tmux has for it, or hexadecimal bytes behind "-H".
  void Press(const std::string& key) {
    // A single character travels as its code, because the shell or tmux would take some of them
    // for syntax: ";" is sent as "-H 3b" and a space as "-H 20". Longer strings go through
    // untouched, so they may be key names or carry their own "-H".
    Tmux("send-keys " + (key.size() > 1 ? key : "-H " + Hexadecimal(key[0])));
  }
  void Resize(const std::string& size) { Tmux("resize-window " + size); }
  // Needs the "pid" file, so wait for the program's first screen before calling it. By then the
  // program has also had the time to set itself up.
  void Signal(const std::string& name) { house::Run("kill -" + name + " " + scratch_.read("pid")); }

  // Plain text without colours or attributes, so the tests can't tell styles apart.
  std::string Screen() const { return Tmux("capture-pane -p"); }
  /// Waits until the screen shows this.
  bool Shows(const std::string& text) const {
    // Looks again and again until the text is there; false means that the time ran out first.
    return house::WaitFor([&] { return Screen().find(text) != std::string::npos; });
  }
  /// Waits for exactly this.
  void ExpectScreen(const std::string& screen) const {
    std::string shown;  // A new size may let the program draw it once more.
    // `shown` outlives the loop, so after a timeout the comparison below prints the last screen
    // seen next to the expected one.
    house::WaitFor([&] { return (shown = Screen()) == screen; });
    EXPECT_EQ(shown, screen);
  }
  /// "0 1": the screen is the shell's again, and has its cursor.
  std::string Modes() const { return Tmux("display -p '#{alternate_on} #{cursor_flag}'"); }

 private:
  static std::string Hexadecimal(char character) {
    // Two digits and the terminating zero.
    char text[3];
    std::snprintf(text, sizeof text, "%02x", character);
    return text;
  }
  std::string Tmux(const std::string& command) const {
    // A socket of its own gives each Session a separate server, and without a configuration file
    // the user's key bindings and status line settings can't change the result. Each command has
    // to name the same socket to reach that server.
    return house::Run("tmux -u -f /dev/null -S " + scratch_.path("tmux") + " " + command).output;
  }

  house::ScratchFolder scratch_;
};

// Two channels with a range of 0 to 100, starting at 50: raw values and percentages are the same
// number, which keeps the expected values below easy to follow.
constexpr const char* kMaster =
    "2 0..100 50 Master Playback Volume\n"
    "2 switch 1 Master Playback Switch\n"
    "2 switch 1 Master Capture Switch\n";

}  // namespace

// Covers the kinds of column side by side: a volume with its switch, a muted one at the bottom of
// a negative range, a capture volume and a choice between inputs.
TEST(Mixdial, ShowsTheMixer) {
  const SoundCard card(
      "2 0..100 74 Master Playback Volume\n"
      "2 switch 1 Master Playback Switch\n"
      "2 -64..0 -64 PCM Playback Volume\n"
      "2 switch 0 PCM Playback Switch\n"
      "2 0..100 100 Capture Volume\n"
      "2 switch 1 Capture Switch\n"
      "2 Mic/Line 0 Input Source\n");
  Session session("Mixdial");
  // PCM stands at the lowest value of -64..0 and therefore shows 0, with "MM" for its two muted
  // channels. The bars have 12 rows, and Master's 74 % fills 9 of them. "L" and "R" beside Capture
  // stand for its two recording channels, and "Input So" shows that labels are cut to eight
  // characters.
  session.ExpectScreen(
      R"(┌────────────────────[Mixdial v1.00 (Press Escape to quit)]────────────────────┐
│ Card: Stand-in                                                               │
│ Chip: Stand-in                                                               │
│ Item: Master                                                                 │
│                                                                              │
│                                            CAPTUR                            │
│           ┌──┐             ┌MM┐            L┌──┐R                            │
│           │  │             │  │             │▮▮│                             │
│           │  │             │  │             │▮▮│                             │
│           │  │             │  │             │▮▮│                             │
│           │▮▮│             │  │             │▮▮│                             │
│           │▮▮│             │  │             │▮▮│                             │
│           │▮▮│             │  │             │▮▮│                             │
│           │▮▮│             │  │             │▮▮│                             │
│           │▮▮│             │  │             │▮▮│                             │
│           │▮▮│             │  │             │▮▮│             Mic             │
│           │▮▮│             │  │             │▮▮│                             │
│           │▮▮│             │  │             │▮▮│             Mic             │
│           │▮▮│             │  │             │▮▮│                             │
│           └──┘             └──┘             └──┘                             │
│          74<>74            0<>0           100<>100                           │
│        < Master >          PCM            Capture          Input So          │
│                                                                              │
└──────────────────────────────────────────────────────────────────────────────┘
)");
  // The focus stops at either end instead of wrapping round. Left and p leave it on Master, Right,
  // n and n lead over PCM and Capture to Input Source, and the last Right changes nothing. With
  // wrapping, two steps back and four forward would end on Capture.
  session.Resize("-x 30 -y 15");
  session.Press("Left");
  session.Press("p");
  session.Press("Right");
  session.Press("n");
  session.Press("n");
  session.Press("Right");
  // Only two columns fit into 30 cells, so the view has to follow the focus to the last ones. The
  // bars shrink to 6 rows.
  session.ExpectScreen(R"(┌────────────────────────────┐
│ Card: Stand-in             │
│ Chip: Stand-in             │
│ Item: Input Source         │
│     CAPTUR                 │
│     L┌──┐R                 │
│      │▮▮│                  │
│      │▮▮│       Mic        │
│      │▮▮│                  │
│      │▮▮│       Mic        │
│      │▮▮│                  │
│      └──┘                  │
│    100<>100                │
│    Capture   <Input So>    │
└────────────────────────────┘
)");
}

// The steps build on one another: each row gives the values after its key, starting from what the
// row before left. Rows can't be moved or removed without new numbers further down.
TEST(Mixdial, EveryKeyOfTheMixerPage) {
  const SoundCard card(kMaster);
  Session session("Mixdial");
  ASSERT_TRUE(session.Shows("50<>50"));
  // Small letters and arrows move by 2, capitals, "+" and "-" by 1, the page keys by 5. "q" and
  // "e" raise the left and right channel alone, "y" or "z" and "c" lower them. "=" sets both to
  // the mean, rounded down here: 47 and 50 become 48. The switches toggle, so "m" mutes and the
  // following "M" undoes it.
  const struct {
    const char *key, *volume, *sounds, *records;
  } steps[] = {
      {"Up", "52,52", "on,on", "on,on"},    {"w", "54,54", "on,on", "on,on"},
      {"W", "55,55", "on,on", "on,on"},     {"+", "56,56", "on,on", "on,on"},
      {"Down", "54,54", "on,on", "on,on"},  {"x", "52,52", "on,on", "on,on"},
      {"X", "51,51", "on,on", "on,on"},     {"-", "50,50", "on,on", "on,on"},
      {"PPage", "55,55", "on,on", "on,on"}, {"NPage", "50,50", "on,on", "on,on"},
      {"q", "52,50", "on,on", "on,on"},     {"Q", "53,50", "on,on", "on,on"},
      {"y", "51,50", "on,on", "on,on"},     {"z", "49,50", "on,on", "on,on"},
      {"Y", "48,50", "on,on", "on,on"},     {"Z", "47,50", "on,on", "on,on"},
      {"e", "47,52", "on,on", "on,on"},     {"E", "47,53", "on,on", "on,on"},
      {"c", "47,51", "on,on", "on,on"},     {"C", "47,50", "on,on", "on,on"},
      {"=", "48,48", "on,on", "on,on"},     {"End", "0,0", "on,on", "on,on"},
      {"m", "0,0", "off,off", "on,on"},     {"M", "0,0", "on,on", "on,on"},
      {",", "0,0", "off,on", "on,on"},      {"<", "0,0", "on,on", "on,on"},
      {".", "0,0", "on,off", "on,on"},      {">", "0,0", "on,on", "on,on"},
      {" ", "0,0", "on,on", "off,off"},     {";", "0,0", "on,on", "on,off"},
      {"IC", "0,0", "on,on", "off,off"},    {"'", "0,0", "on,on", "off,on"},
      {"DC", "0,0", "on,on", "off,off"},
  };
  for (const auto& [key, volume, sounds, records] : steps) {
    session.Press(key);
    // Waiting for the three controls together also shows that the key left the other two as they
    // were. The next key is pressed only once this one has reached the card.
    ASSERT_TRUE(house::WaitFor([&] {
      return card.Values("Master Playback Volume") == volume &&
             card.Values("Master Playback Switch") == sounds &&
             card.Values("Master Capture Switch") == records;
    })) << key;
  }
}

// The program is told that it runs in an xterm while the bytes are sent raw, so keys have to be
// understood even where the terminal's description gives other sequences for them.
TEST(Mixdial, KeysThatTheTerminalDescribesOtherwise) {
  const SoundCard card(kMaster);
  Session session("env TERM=xterm Mixdial");
  ASSERT_TRUE(session.Shows("50<>50"));
  // That something is ignored can't be waited for, so such sequences are followed by a W, which
  // adds 1 and proves that the input was read up to there. In the last row the stray bytes count
  // for nothing, W adds 1 and Page Up 5: 11 becomes 17. An escape byte taken for the Escape key
  // would end the program instead.
  const struct {
    const char *key, *volume;
  } steps[] = {
      {"-H 1b 5b 34 7e", "0,0"},                                // End
      {"-H 1b 5b 35 7e", "5,5"},                                // Page Up
      {"-H 1b 5b 32 30 30 7e 77 57 1b 5b 32 30 31 7e", "8,8"},  // pasted: wW
      {"-H 1b 5b 31 3b 39 52 1b 4f 7a 1b 5b 49 57", "9,9"},     // unknown ones, and W
      {"-H 1b 5b 3c 30 3b 33 30 3b 31 32 4d 57", "10,10"},      // a click, and W
      {"-H 1b 77 1b 1b 5b 41 57", "11,11"},                     // Alt-w, Alt-Up, and W
      {"-H ff c3 57 c3 1b 5b 35 7e", "17,17"},                  // wrong bytes, W, and Page Up
  };
  for (const auto& [key, volume] : steps) {
    session.Press(key);
    ASSERT_TRUE(house::WaitFor([&] { return card.Values("Master Playback Volume") == volume; }))
        << key << ": " << card.Values("Master Playback Volume");
  }
  // The mouse click contains "<", ";" and "M", which are keys of the mixer page. Read as single
  // characters they would toggle switches without moving the volume, so the volumes above wouldn't
  // show it.
  EXPECT_EQ(card.Values("Master Playback Switch"), "on,on");
  EXPECT_EQ(card.Values("Master Capture Switch"), "on,on");
}

TEST(Mixdial, SeesWhatOthersDo) {
  SoundCard card(kMaster);
  Session session("Mixdial");
  ASSERT_TRUE(session.Shows("50<>50"));
  // Another process changes the levels, and no key is pressed: the screen has to follow by itself.
  house::Run("amixer -q sset Master 40%,30%");
  EXPECT_TRUE(session.Shows("40<>30"));
  // Overwrites the list of controls, so Master is gone while the program still has it on display.
  // Looking it up then fails, and the program ends with status 2.
  card.Change("2 switch 1 PCM Playback Switch\n");
  EXPECT_TRUE(session.Shows("status 2\nrestored"));
  // The message has to be written after the full screen was left, else it would vanish together
  // with that screen.
  EXPECT_THAT(session.Screen(),
              HasSubstr("mixdial: function snd_mixer_find_selem() failed: Invalid argument\n"));
  EXPECT_EQ(session.Modes(), "0 1\n");
}

TEST(Mixdial, TextPages) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  // Drivers that tell something, on a machine that may have none.
  const house::ScratchFolder scratch;
  // The script builds a /proc in a mount namespace of its own, so the machine's real one stays as
  // it is. The links keep /proc/self and the script's own process number working, and `exec` hands
  // that number on to the program. Only "version" and "cards" exist under asound, hence the
  // placeholders for the other titles.
  const std::string with_drivers = "unshare -m sh " + scratch.write("with-drivers", R"(
    mkdir proc
    mount -t tmpfs none proc
    mkdir -p proc/real proc/asound/card0
    mount --bind /proc proc/real
    ln -s real/self real/$$ proc
    echo "Driver Version 1" >proc/asound/version
    echo " 0 [StandIn        ]: A card with a name that is long" >proc/asound/cards
    mount --rbind proc /proc
    exec Mixdial)");
  const SoundCard card(kMaster);
  // Small enough for the text to overflow in both directions, so that both scroll bars have a
  // thumb.
  Session session(with_drivers, "-x 50 -y 20");
  ASSERT_TRUE(session.Shows("50<>50"));
  session.Press("F2");
  session.ExpectScreen(R"(┌─────[Mixdial v1.00 (Press Escape to quit)]─────┐
│ Card: Stand-in                                 │
│ Chip: Stand-in                                 │
│                                                │
│ ┌───────────────────[/proc]──────────────────┐ │
│ │                                            ▮ │
│ │/proc/asound/version:                       ▮ │
│ │====================                        ▮ │
│ │Driver Version 1                            ▮ │
│ │                                            ▮ │
│ │/proc/asound/cards:                         ▮ │
│ │===================                         ▮ │
│ │ 0 [StandIn        ]: A card with a name tha▒ │
│ │                                            ▒ │
│ │/proc/asound/devices:                       ▒ │
│ │=====================                       ▒ │
│ │No information available.                   ▒ │
│ │                                            ▒ │
│ └▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▒▒▒▒▒▒▒▒┘ │
└────────────────────────────────────────────────┘
)");
  // End goes to the right end, nine columns on, and the other two keys together go eight lines
  // down. The lower thumb therefore touches the right edge, while the one at the side begins at
  // its fifth cell.
  session.Press("End");
  session.Press("NPage");
  session.Press("x");
  session.ExpectScreen(R"(┌─────[Mixdial v1.00 (Press Escape to quit)]─────┐
│ Card: Stand-in                                 │
│ Chip: Stand-in                                 │
│                                                │
│ ┌───────────────────[/proc]──────────────────┐ │
│ │                                            ▒ │
│ │und/devices:                                ▒ │
│ │============                                ▒ │
│ │ation available.                            ▒ │
│ │                                            ▮ │
│ │und/oss-devices:                            ▮ │
│ │================                            ▮ │
│ │ation available.                            ▮ │
│ │                                            ▮ │
│ │und/timers:                                 ▮ │
│ │===========                                 ▮ │
│ │ation available.                            ▒ │
│ │                                            ▒ │
│ └▒▒▒▒▒▒▒▒▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮▮┘ │
└────────────────────────────────────────────────┘
)");
}

TEST(Mixdial, EveryEndRestoresTheTerminal) {
  const SoundCard card(kMaster);
  const struct {
    const char *signal, *end;
  } cases[] = {
      {"HUP", "mixdial: aborting due to signal `Hangup'\nstatus 3\nrestored"},
      {"INT", "mixdial: aborting due to signal `Interrupt'\nstatus 3\nrestored"},
      {"TERM", "mixdial: aborting due to signal `Terminated'\nstatus 3\nrestored"},
      {"BUS", "mixdial: aborting due to signal `Bus error'\nstatus 3\nrestored"},
      {"SEGV", "Segmentation fault.\nstatus 11\nrestored"},
      {"", "status 0\nrestored"},
  };
  for (const auto& [signal, end] : cases) {
    // A fresh Session for each case, since each ends its program.
    Session session("Mixdial");
    // A signal that came before the program had set up its handlers would end it in the default
    // way.
    ASSERT_TRUE(session.Shows("50<>50"));
    if (*signal) {
      session.Signal(signal);
    } else {
      session.Press("Escape");
    }
    // "restored" appears only if the terminal's settings equal those saved before the start; the
    // modes below cover what these settings don't tell, the alternate screen and the cursor.
    EXPECT_TRUE(session.Shows(end)) << session.Screen();
    EXPECT_EQ(session.Modes(), "0 1\n") << signal;
  }
}

// Cases in which the program gives up before it shows a mixer. Wrong arguments count as a normal
// end with status 0, a device that can't be opened as an error with status 1.
TEST(Mixdial, EndsBeforeItBegins) {
  const struct {
    std::string controls, arguments, output;
    int status;
  } cases[] = {
      {kMaster, "-h",
       "Mixdial v1.00\n"
       "Usage: mixdial [-h] [-c <card: 0...7 or id>] [-D <mixer device>] [-g] [-s]\n",
       0},
      {kMaster, "-x", "Mixdial v1.00\nUsage: ", 0},
      {kMaster, "-c 32", "wrong -c argument '32'\n", 0},
      {kMaster, "-c NoSuchCard", "wrong -c argument 'NoSuchCard'\n", 0},
      {kMaster, "-D none",
       "mixdial: function snd_ctl_open failed for none: No such file or directory\n", 1},
      {"", "", "No mixer elems found\n", 0},
      {kMaster, "</dev/null", "", 0},  // nobody can press a key
  };
  for (const auto& [controls, arguments, output, status] : cases) {
    const SoundCard card(controls);
    // No tmux sets TERM here, so the command does. The shell reads the arguments, which makes
    // "</dev/null" a redirection and not a word for the program.
    const house::Outcome run = house::Run("TERM=xterm Mixdial " + arguments);
    EXPECT_THAT(run.output, HasSubstr(output));
    EXPECT_EQ(run.status, status) << arguments;
  }
}
