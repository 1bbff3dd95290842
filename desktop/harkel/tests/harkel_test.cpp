// The programs as a session's start-up script and its user have them.
#include <gtest/gtest.h>

#include "support/command.h"
#include "support/scratch_folder.h"

namespace {

// The path is relative to the home folder, so the same text serves to write and read the file
// here, while the program gets there by way of HOME.
constexpr char SETTINGS[] = ".config/Brimfold Software/Harkel.conf";

// Seven fields between colons: driver and number, which come back joined as "alsa:0", then the
// kind, "audio" or nothing, "midi" or nothing, a description, and last the name that selectedcard
// is compared with.
constexpr char THREE_CARDS[] =
    "alsa:0:integrated:audio::chip:On board\n"
    "freebob:0:firewire:audio:midi:box:Studio\n"
    "alsa:2:usb:audio:midi:box:Stage\n";

/// A user's home, with these cards in the computer.
class Home {
 public:
  // Empty settings leave the file out, so the program meets a user who has chosen nothing yet.
  // Otherwise the group's heading is put in front, and tests pass bare key lines.
  explicit Home(const std::string& cards, const std::string& settings = "") {
    folder_.write("cards", cards);
    std::filesystem::create_directories(folder_.path(".config/Brimfold Software"));
    if (!settings.empty()) folder_.write(SETTINGS, "[Options]\n" + settings);
  }

  /// The output and exit status of shell text. `ask` opens the dialog, `answer` waits for its end.
  std::string Run(const std::string& line) const {
    // Each call writes a fresh hwsniff that prints the file "cards", and puts the folder first in
    // PATH so that the program finds this one. A test can thus swap the cards between runs. The
    // text's exit status is printed last, which is why expected outputs end in "0" or "1". `ask`
    // gives up with exit 1 if the program ends before its window shows, instead of looping for
    // ever, and `answer` keeps the status because `cat` would replace it.
    return house::Run("cd " + folder_.path() + R"sh(
        export HOME=$PWD XDG_RUNTIME_DIR=$PWD DBUS_SESSION_BUS_ADDRESS=none: PATH=$PWD:$PATH
        printf '#!/bin/sh\ncat cards\n' >hwsniff
        chmod +x hwsniff
        ask() {
          Harkel "$@" >answer &
          harkel=$!
          until window=$(xdotool search --onlyvisible --name 'Larkwave!' 2>/dev/null); do
            kill -0 $harkel && sleep 0.01 || exit 1
          done
          xdotool windowfocus --sync $window
        }
        answer() { wait $harkel; status=$?; cat answer; return $status; }
        )sh" + line + "\necho $?")
        .output;
  }
  std::string Settings() const { return folder_.read(SETTINGS); }

 private:
  house::ScratchFolder folder_;
};

}  // namespace

// A stored card that is present is taken without a dialog, so the offscreen platform is enough.
// Values out of range either drop their line or fall back: jackserver=3 gives no server line,
// while samplerate=4000 gives 48000. In the last case "x" counts as number 0, surplus fields are
// ignored, and the modem, the line with five fields and the one with "Audio" are passed over,
// which leaves alsa:0, 1 and 2.
TEST(Harkel, StartsWithTheStoredChoice) {
  const struct {
    const char *settings, *cards, *output;
  } cases[] = {
      {"selectedcard=On board\n", THREE_CARDS,
       "changed:false\nserver:tessaly\nlatency:auto\nsamplerate:48000\nstartup:synth\n"
       "primary:alsa:0\nsecondary:alsa:2\n0\n"},
      {"selectedcard=Studio\nlatencypreference=1\nsamplerate=22050\nstartsynth=false\n",
       THREE_CARDS,
       "changed:false\nserver:jackd\nlatency:low\nsamplerate:22050\n"
       "primary:freebob:0\nsecondary:alsa:0\nsecondary:alsa:2\n0\n"},
      {"selectedcard=Studio\njackserver=2\nlatencypreference=2\nsecondary=false\n", THREE_CARDS,
       "changed:false\nserver:tessaly\nlatency:conservative\nsamplerate:48000\nstartup:synth\n"
       "primary:freebob:0\n0\n"},
      // What this program doesn't write.
      {"selectedcard=Stage\njackserver=3\nlatencypreference=-1\nsamplerate=loud\nsecondary=0\n",
       THREE_CARDS, "changed:false\nsamplerate:48000\nstartup:synth\nprimary:alsa:2\n0\n"},
      {"\xff=\n]\nselectedcard=Stage\njackserver=1\nsamplerate=4000\nsecondary=0\nsta", THREE_CARDS,
       "changed:false\nserver:jackd\nlatency:auto\nsamplerate:48000\nstartup:synth\n"
       "primary:alsa:2\n0\n"},
      // The last card of that name; lines that describe no sound card.
      {"selectedcard=Twin\n",
       "alsa:x:pro:audio::::\nalsa:1:pro:audio::a:Twin:b:c\nalsa:2:pro:audio::a:Twin\n"
       "alsa:3:modem:audio::a:Twin\nalsa:4:pro:audio:Twin\nalsa:5:pro:Audio:midi:a:Twin\n",
       "changed:false\nserver:tessaly\nlatency:auto\nsamplerate:48000\nstartup:synth\n"
       "primary:alsa:2\nsecondary:alsa:0\nsecondary:alsa:1\n0\n"},
  };
  // A new home for each case keeps what one run stores away from the next.
  for (const auto& [settings, cards, output] : cases)
    EXPECT_EQ(Home(cards, settings).Run("QT_QPA_PLATFORM=offscreen Harkel -s"), output) << settings;
}

// The stored card is not among the three, so the dialog opens even at start-up. The stored rate of
// 96000 must survive that, though its card is gone.
TEST(Harkel, AsksForAMissingCardAndRemembersTheAnswer) {
  const Home home(THREE_CARDS, "selectedcard=Lost\nsamplerate=96000\n");
  // The third card by mouse, and the last button: there is no Cancel.
  const std::string choice =
      "server:tessaly\nlatency:auto\nsamplerate:96000\nstartup:synth\n"
      "primary:alsa:2\nsecondary:alsa:0\n0\n";
  // The window's size is evaluated into WIDTH and HEIGHT, and the last button is found from the
  // bottom right corner: in a window of 400 by 500 the click falls on 360,475. The card's position
  // is fixed, so a change to the dialog's layout can call for new numbers here.
  EXPECT_EQ(home.Run(R"sh(
      ask --startup
      eval "$(xdotool getwindowgeometry --shell $window)"
      xdotool mousemove --window $window 45 250 click 1
      xdotool mousemove --window $window $((WIDTH - 40)) $((HEIGHT - 25)) click 1
      answer)sh"),
            "changed:true\n" + choice);
  // It must run second in the same home: only a choice that reached the settings file can come
  // back as changed:false.
  EXPECT_EQ(home.Run("Harkel --startup"), "changed:false\n" + choice);
}

// The key counts follow the dialog's tab order, so a new control shifts them. The two spaces after
// More switch off the synth and the secondary cards, hence no such lines in the output. Typing
// 32000 must replace the refused 5000, not extend it. Two steps down lead from auto past low to
// conservative, and one step leads to jackd.
TEST(Harkel, TakesTheOptionsFromTheKeyboard) {
  // Without a settings file the dialog opens with its defaults, and the steps down are counted
  // from those.
  const Home home(THREE_CARDS);
  // Backwards from OK: Help, More, then the options from the last to the first. The rate is typed
  // without Enter. OK refuses the first one, and goes back to it.
  EXPECT_EQ(home.Run(R"sh(
      ask
      xdotool key shift+Tab shift+Tab space
      xdotool key shift+Tab shift+Tab shift+Tab space shift+Tab space shift+Tab
      xdotool type 5000
      xdotool key Tab Tab Tab Tab Tab space
      xdotool type 32000
      xdotool key shift+Tab Down Down shift+Tab Down
      xdotool key Tab Tab Tab Tab Tab Tab Tab space
      answer)sh"),
            "changed:true\nserver:jackd\nlatency:conservative\nsamplerate:32000\n"
            "primary:alsa:0\n0\n");
  EXPECT_EQ(home.Run("Harkel -s"),
            "changed:false\nserver:jackd\nlatency:conservative\nsamplerate:32000\n"
            "primary:alsa:0\n0\n");
}

TEST(Harkel, ChangesNothingWithoutAnAnswer) {
  const Home home(THREE_CARDS, "selectedcard=Stage\n");
  // Read before the first run and compared once after the last, so it covers all three ways to end
  // without a choice.
  const std::string before = home.Settings();
  EXPECT_EQ(home.Run("ask; xdotool key Escape; answer"), "1\n");
  // With no card left the dialog opens in spite of the stored one. Accepting it succeeds with
  // server:none, yet must not overwrite the stored card.
  EXPECT_EQ(home.Run("printf '' >cards; ask -s; xdotool key Return; answer"), "server:none\n0\n");
  // The cut PATH comes after `rm`, which the shell would no longer find, and the program is then
  // started by its full path. The next call of Run would write hwsniff again.
  EXPECT_EQ(
      home.Run("rm hwsniff; PATH=$HOUSE_BUILD/bin/none:/nowhere; \"$HOUSE_BUILD/bin/Harkel\""),
      "ERROR: Harkel: hwsniff failed to start\n1\n");
  EXPECT_EQ(home.Settings(), before);
}

TEST(Harkel, KeepsTheSettingsWhenTheDiskIsFull) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  const Home home(THREE_CARDS);
  // The settings and their copy are written before /dev/zero fills the 16k file system, as nothing
  // fits in afterwards. `cmp` prints only differences, so its silence in the expected text means
  // the file is whole. Writing to /dev/full fails, and the program must report that in its exit
  // status to get "no output" printed. The closing 0 is from `umount`, which uncovers the scratch
  // folder again.
  EXPECT_EQ(home.Run(R"sh(
      mount -t tmpfs -o size=16k none .config
      mkdir '.config/Brimfold Software'
      settings='.config/Brimfold Software/Harkel.conf'
      printf '[Options]\nselectedcard=Stage\njackserver=1\n' >"$settings"
      cp "$settings" before
      cat /dev/zero >.config/rest 2>/dev/null
      Harkel -s
      cmp "$settings" before
      Harkel -s >/dev/full || echo "no output"
      umount .config)sh"),
            "changed:false\nserver:jackd\nlatency:auto\nsamplerate:48000\nstartup:synth\n"
            "primary:alsa:2\nsecondary:alsa:0\nno output\n0\n");
}

TEST(Harkel, HelpOutlivesIt) {
  const Home home(THREE_CARDS);
  // The browser waits for "over", which is made only after the program has ended, so "alive" can
  // appear only if the browser survived that. The first expected line is empty because the
  // browser's "reads ..." must not end up in the program's own output.
  EXPECT_EQ(home.Run(R"sh(
      cat >browser <<'END'
#!/bin/sh
echo "reads $*"
echo "$*" >page
until [ -e over ]; do sleep 0.01; done
touch alive
END
      chmod +x browser
      result=$(
        export BROWSER=browser
        unset KDE_FULL_SESSION
        ask
        xdotool key shift+Tab space
        until [ -s page ]; do sleep 0.01; done
        xdotool key Escape
        answer
      )
      touch over
      until [ -e alive ]; do sleep 0.01; done
      echo "$result"; cat page)sh"),
            "\nfile:///usr/share/doc/lkw/Harkel.html\n0\n");
}

TEST(Hwsniff, DescribesTheKernelsCards) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  const house::ScratchFolder scratch;
  // A mount namespace of its own keeps the altered /proc from the rest of the system. The real one
  // is bound to the scratch folder before the tmpfs covers it, then linked back entry by entry,
  // with only asound replaced. A pcm0p folder makes a card "audio" and a midi0 file makes it
  // "midi"; card 1 can only record and gets neither. Colons within texts become spaces since they
  // part the fields, and the second card of the same name gets its id added.
  EXPECT_EQ(house::Run("unshare -m sh -e " + scratch.write("script", R"sh(
      cd "$(dirname "$0")"
      mkdir proc
      mount --rbind /proc proc
      mount -t tmpfs none /proc
      ln -s "$PWD"/proc/* /proc
      rm -f /proc/asound
      mkdir /proc/asound
      cd /proc/asound
      mkdir -p card0/pcm0p card0/pcm0c card1/pcm0c card2/pcm0p card3/pcm0p card10
      touch card2/midi0 card10/midi0
      cat >cards <<'END'
 0 [PCH            ]: HDA-Intel - HDA Intel PCH
                      HDA Intel PCH at 0xf7f10000 irq 33
 1 [C270           ]: USB-Audio - Webcam C270
                      Webcam C270 at usb-0000:00:14.0-2, high speed
 2 [CODEC          ]: USB-Audio - USB Audio CODEC
                      Burr-Brown USB Audio CODEC at usb-0000:00:14.0-1, full speed
 3 [CODEC_1        ]: USB-Audio - USB Audio CODEC
                      Burr-Brown USB Audio CODEC at usb-0000:00:14.0-3, full speed
10 [Keys           ]: USB-Audio - Keys: 49
                      Keys: 49 at usb-0000:00:14.0-4, full speed
END
      exec "$HOUSE_BUILD/system/bin/hwsniff")sh"))
                .output,
            "alsa:0:integrated:audio::HDA Intel PCH at 0xf7f10000 irq 33:HDA Intel PCH\n"
            "alsa:1:usb:::Webcam C270 at usb-0000 00 14.0-2, high speed:Webcam C270\n"
            "alsa:2:usb:audio:midi:Burr-Brown USB Audio CODEC at usb-0000 00 14.0-1, full speed:"
            "USB Audio CODEC\n"
            "alsa:3:usb:audio::Burr-Brown USB Audio CODEC at usb-0000 00 14.0-3, full speed:"
            "USB Audio CODEC (CODEC_1)\n"
            "alsa:10:usb::midi:Keys  49 at usb-0000 00 14.0-4, full speed:Keys  49\n");
}

TEST(Hwsniff, FindsTheStandIn) {
  if (std::filesystem::exists("/proc/asound/card0")) GTEST_SKIP() << "There is a real card.";
  // AddressSanitizer refuses to start when another library is loaded ahead of its runtime, unless
  // this option turns the check off.
  EXPECT_EQ(house::RunWithHardware("export ASAN_OPTIONS=verify_asan_link_order=0\n"
                                   "\"$HOUSE_BUILD/system/bin/hwsniff\"")
                .output,
            "alsa:0:unknown:audio::Stand-in sound card:Stand-in\n");
}
