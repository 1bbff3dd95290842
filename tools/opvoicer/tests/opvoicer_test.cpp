/*
 * Runs the real program in a terminal of tmux, presses keys and compares what comes out: the text
 * on the screen, the messages at the sequencer, the files in a scratch folder and the exit status.
 * Keys are taken some time after they are sent, so a test waits for a text or for the answer to an
 * unknown key before it reads a file or takes the screen as final. Most tests start with a file of
 * small made-up voices, whose names show where each one went.
 */
#include "tools/opvoicer/voice.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <filesystem>
#include <random>

#include "support/command.h"
#include "support/running_program.h"

using testing::HasSubstr;

namespace {

/// Opvoicer in a terminal of 80 x 24. Its home and its working folder are a new one.
class Opvoicer {
 public:
  /// `voices` is the content of the file "voices" in that folder.
  Opvoicer(const std::string& arguments, const std::string& voices,
           const std::string& environment = "") {
    folder_.write("voices", voices);
    // The inner shell writes down its process number and then becomes the program through exec,
    // which keeps the number. The outer shell prints the exit status, and the sleep keeps the
    // window open so that the last screen can still be read.
    folder_.write("start", "cd " + folder_.path() + "; export HOME=$PWD\n" +
                               "sh -c 'echo $$ >process; exec env " + environment + " Opvoicer " +
                               arguments + "'\n" + "echo status $?\nexec sleep 1000\n");
    // Without the user's own tmux configuration, which could change keys or the screen.
    Tmux("-f /dev/null new-session -d -x 80 -y 24 sh " + folder_.path("start"));
  }
  // The signal comes first, so that the program can end in its own way before its terminal
  // disappears. Both steps wait until it is gone.
  ~Opvoicer() {
    Signal("TERM");
    CloseWindow();
  }

  /// By tmux's names for keys; M- is Alt. Behind "-H" they are bytes in hexadecimal.
  void Press(const std::string& keys) const { Tmux("send-keys " + keys); }
  void Press(int times, const std::string& key) const {
    Tmux("send-keys -N " + std::to_string(times) + " " + key);
  }
  void Resize(int columns, int rows) const {
    Tmux("resize-window -x " + std::to_string(columns) + " -y " + std::to_string(rows));
  }
  void Signal(const std::string& name) const {
    // IsRunning also sets the shell's variable process, which kill uses. When the program has
    // ended already, nothing is sent.
    house::Run(IsRunning() + " && kill -" + name + " $process");
    WaitForEnd();
  }
  void CloseWindow() const {
    Tmux("kill-server");
    WaitForEnd();
  }
  std::string Screen() const { return Tmux("capture-pane -p"); }
  /// Waits until it does.
  testing::AssertionResult Shows(const std::string& text) const {
    std::string screen;
    // Keeps the last screen that was looked at, so that a failure shows just what was compared.
    if (house::WaitFor([&] { return (screen = Screen()).find(text) != std::string::npos; })) {
      return testing::AssertionSuccess();
    }
    return testing::AssertionFailure() << "Not '" << text << "' but\n" << screen;
  }
  /// Waits until all keys so far were taken: it answers one that it doesn't know.
  testing::AssertionResult HasTakenAll() {
    // Each call takes another letter, from z downwards, so that an earlier answer which is still
    // on the screen can't be mistaken for the new one. Alt-z is answered with 512 + 122, which is
    // keycode=0x027a.
    const char key = unknown_key_--;
    Press(std::string("M-") + key);
    char answer[32];
    std::snprintf(answer, sizeof answer, "keycode=0x%04x", 512 + key);
    return Shows(answer);
  }
  const house::ScratchFolder& folder() const { return folder_; }

 private:
  /// For the shell. When it has ended, its number may be that of a stranger by now.
  std::string IsRunning() const {
    return "process=$(cat " + folder_.path("process") +
           "); test /proc/$process/exe -ef \"$HOUSE_BUILD/bin/Opvoicer\"";
  }
  void WaitForEnd() const {
    house::WaitFor([&] { return house::Run(IsRunning()).status != 0; });
  }
  std::string Tmux(const std::string& command) const {
    return house::Run("tmux -S " + folder_.path("tmux") + " " + command).output;
  }

  const house::ScratchFolder folder_;
  char unknown_key_ = 'z';
};

/// What hears Opvoicer at the other end of the sequencer.
class Synthesizer {
 public:
  // Tried again until it succeeds, as both the program and aseqdump need a moment to open their
  // ports. The program must therefore be started before this object is made.
  Synthesizer() {
    EXPECT_TRUE(
        house::WaitFor([] { return house::Run("aconnect Opvoicer aseqdump").status == 0; }));
  }
  int Count(const std::string& text) const { return dump_.Count(text); }
  /// Waits for a message.
  testing::AssertionResult Hears(const std::vector<int>& message) const {
    std::string text = " ";
    char byte[8];
    for (const int value : message) {
      std::snprintf(byte, sizeof byte, " %02X", value);
      text += byte;
    }
    // The line's end belongs to the text, so a longer message with the same beginning doesn't
    // match.
    if (dump_.Says(text + "\n")) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "Not " << text << " but\n" << dump_.Output();
  }

 private:
  const house::RunningProgram dump_{"stdbuf -oL aseqdump"};
};

std::string Bytes(const PackedVoice& voice) { return {voice.begin(), voice.end()}; }

/// Voices with names of one letter each. The later the letter, the lower the algorithm.
std::string Voices(const std::string& names) {
  std::string voices;
  for (const char name : names) {
    PackedVoice voice = InitVoice;
    std::fill(voice.begin() + PACKED_NAME, voice.end(), ' ');
    voice[PACKED_NAME] = name;
    // The letter a gets algorithm 25 and d gets 22, so sorting by algorithm gives the reverse of
    // sorting by name.
    voice[PACKED_ALGORITHM] = 'z' - name;
    voices += Bytes(voice);
  }
  return voices;
}

}  // namespace

TEST(Opvoicer, Blocks) {
  // In the first case the block abc is marked in slots 0 to 2, and Up takes the cursor from slot 2
  // to 1. The copy then overwrites slots 1 to 3, which gives aabce. The source and the destination
  // overlap there, so a plain copy from front to back would spoil it. In the second case there is
  // no block, and c takes the cursor's voice alone.
  const struct {
    const char *before, *keys, *after;
  } cases[] = {
      {"abcde", "b Down Down c Up Enter", "aabce"},
      {"abcd", "c Down Enter", "aacd"},
      {"abcd", "b Down Down m Up Enter", "bcda"},
      {"abcde", "Down Down b Down M-m Up Up Up Enter", "cdabe"},
      {"abcde", "b Down M-d", "cde--"},
      {"abcd", "Down M-!", "a-cd"},
      {"dBca", "b Down Down Down M-=", "aBcd"},
      {"abcd", "b Down Down M-+", "cbad"},
      {"abcd", "b Down b M-d", "acd-"},
      {"abcd", "Right Down Down Down PPage PPage Down c PPage Enter", "bbcd"},
      {"abcd", "C-Left C-Right C-Up C-Down Enter", "abcd"},
  };
  for (const auto& [before, keys, after] : cases) {
    Opvoicer program("-v5 voices", Voices(before));
    ASSERT_TRUE(program.Shows("Press Any Key"));
    // The x only answers the question for any key after loading.
    program.Press("x " + std::string(keys));
    ASSERT_TRUE(program.HasTakenAll()) << keys;
    const std::string screen = program.Screen();
    std::string names;
    for (size_t i = 0; i < std::string(after).size(); ++i) {
      // Finds the row by its slot number, which stands right-aligned at the start of the line. For
      // slot 3 these are a line break, four blanks and the digit; one more blank follows, so the
      // name begins 7 characters after the line break.
      const size_t line =
          screen.find("\n " + std::string(i < 10 ? "   " : "  ") + std::to_string(i));
      // A name that begins with a blank, as in an emptied slot, is written as a dash in the table.
      names += screen[line + 7] == ' ' ? '-' : screen[line + 7];
    }
    EXPECT_EQ(names, after) << keys << "\n" << screen;
    // Slot 31 is there although only five slots were asked for.
    EXPECT_THAT(screen, HasSubstr("  31 ")) << "the smallest library";
  }
}

TEST(Opvoicer, Messages) {
  constexpr int BANK = 32;
  PackedVoice foreign = InitVoice;
  foreign[0] = 200;  // would end the message
  std::string voices = Bytes(foreign);
  // Together with the first voice these fill one bank of 32, which leaves one of the 33 slots
  // over.
  for (int i = 1; i < BANK; ++i) voices += Bytes(InitVoice);
  Opvoicer program("--voices=33 voices", voices);
  const Synthesizer synthesizer;
  ASSERT_TRUE(program.Shows("Press Any Key"));

  // Works out the expected message apart from the program's own code. The byte 200 goes as 200 -
  // 128 = 72, and a sum of 200 gives the checksum 128 - 72 = 56. The last remainder turns 128 into
  // 0 when the sum is a multiple of 128.
  const auto dump = [](std::vector<int> message, const auto& data) {
    int sum = 0;
    for (const uint8_t byte : data) {
      message.push_back(byte % 128);
      sum += byte;
    }
    message.push_back((128 - sum % 128) % 128);
    message.push_back(0xF7);
    return message;
  };
  program.Press("x p");
  EXPECT_TRUE(synthesizer.Hears(dump({0xF0, 0x43, 0, 0, 1, 0x1B}, Unpack(foreign))));
  program.Press("M-t");
  EXPECT_TRUE(synthesizer.Hears(dump({0xF0, 0x43, 0, 9, 0x10, 0}, voices)));
  // From the third slot on there is no whole bank.
  program.Press("Down Down M-t Up Up Space");
  EXPECT_TRUE(synthesizer.Hears(dump({0xF0, 0x43, 0, 0, 1, 0x1B}, InitVoiceUnpacked)));
  // The message for Space came after the second M-t was taken, so the number of bank dumps is
  // final here.
  EXPECT_EQ(synthesizer.Count("F0 43 00 09"), 1);

  program.Press("e Down 5 Left Left + F1 F6");
  EXPECT_TRUE(synthesizer.Hears({0xF0, 0x43, 0x10, 0, 105 + LEVELS + 3, 5, 0xF7}));
  EXPECT_TRUE(synthesizer.Hears({0xF0, 0x43, 0x10, 0, 105 + LEVELS + 2, 0, 0xF7}));
  // Parameter 155, sent as 1 and 0x1B, has one bit for each operator. F1 takes 32 from 63, which
  // leaves 0x1F, and F6 takes 1 more, which leaves 0x1E. On leaving the editor all six are on
  // again, with 0x3F.
  EXPECT_TRUE(synthesizer.Hears({0xF0, 0x43, 0x10, 1, 0x1B, 0x1F, 0xF7}));
  EXPECT_TRUE(synthesizer.Hears({0xF0, 0x43, 0x10, 1, 0x1B, 0x1E, 0xF7}));
  program.Press("M-l");
  EXPECT_TRUE(synthesizer.Hears({0xF0, 0x43, 0x10, 1, 0x1B, 0x3F, 0xF7}));
}

TEST(Opvoicer, EditedVoicesAreSavedAndReadBack) {
  PackedVoice foreign;
  foreign.fill(0xFF);
  // The second voice has all bits set, also those that no parameter uses, and the third is only a
  // part of four bytes.
  Opvoicer program("voices", Voices("a") + Bytes(foreign) + "Rest");
  ASSERT_TRUE(program.Shows("Press Any Key"));

  UnpackedVoice expected = InitVoiceUnpacked;
  const int block = OperatorBlock(1);
  program.Press("x e M-! h + 7 BSpace Right 1 2 3");
  std::copy_n(" \x7F--~   h+", NAME_LENGTH, &expected[NAME]);
  // Of the digits 1 2 3 the last two remain.
  expected[block + RATES] = 23;
  program.Press("Right 5 BSpace - Right Right Right Right Right Right Right 9 + Right + Right 4 0");
  program.Press("Right 5 0");
  expected[block + LEVELS] = 98;
  expected[block + OSCILLATOR_MODE] = 1;
  expected[block + FREQUENCY_COARSE] = 30;
  expected[block + FREQUENCY_FINE] = 50;
  // For a fixed frequency, coarse 30 counts as 30 % 4 = 2 and fine 50 as a half, so it is 10 to
  // the power of 2.5, or 316.2.
  EXPECT_TRUE(program.Shows("  0  F 30 50 +0 316.2  99"));
  program.Press("Right + + + + + + + + Right 4 5 7 Left Left Left Left + Right BSpace -");
  // Eight steps up from the middle, 7, go past the highest value, 14, and begin again at 0, which
  // is shown as -7.
  expected[block + DETUNE] = 0;
  expected[block + OUTPUT_LEVEL] = 57;
  expected[block + OSCILLATOR_MODE] = 0;
  expected[block + FREQUENCY_COARSE] = 0;
  // As a ratio, coarse 0 means 0.5, and fine 50 adds half of that: 0.5 * 1.5 = 0.750.
  EXPECT_TRUE(program.Shows("  0  R  0 50 -7 0.750  57"));
  program.Press(11 + 41, "Left");  // over the name to the algorithm
  program.Press("3 3");
  // Stored from 0 but shown from 1, so 22 appears as 23.
  expected[ALGORITHM] = 22;
  EXPECT_TRUE(program.Shows("Alg.  23"));

  // The voices that nobody changed keep their bytes, whatever these are.
  program.Press("NPage");
  EXPECT_TRUE(program.Shows("Alg.  ??"));
  program.Press("NPage M-l");
  program.Press("Up Up b Down Down a m i n e Enter");
  EXPECT_TRUE(program.HasTakenAll());
  const std::string saved = program.folder().read("mine");
  ASSERT_EQ(saved.size(), 3 * sizeof(PackedVoice));
  EXPECT_EQ(saved.substr(0, 128), Bytes(Pack(expected)));
  EXPECT_EQ(saved.substr(128, 128), Bytes(foreign));
  // The four bytes of the file's last part replaced the beginning of an initial voice, and its
  // other 124 bytes stayed.
  EXPECT_EQ(saved.substr(256), "Rest" + Bytes(InitVoice).substr(4));

  // The cursor is on slot 2, so the three voices go to slots 2 to 4. The five slots saved next are
  // the first two voices and then the whole file again.
  program.Press("o m i n e Enter");
  EXPECT_TRUE(program.Shows(" File 'mine' loaded."));
  program.Press("Up Up b Down Down Down Down a t w o Enter");
  EXPECT_TRUE(program.HasTakenAll());
  EXPECT_EQ(program.folder().read("two"), saved.substr(0, 256) + saved);
}

TEST(Opvoicer, SaveAsksWhenTheLastNameWasOneForLoading) {
  const std::string bank = Voices("abcdefgh");
  Opvoicer program("-v32", bank);
  ASSERT_TRUE(program.Shows("   0 "));
  // The name entered for loading must not become the target of M-s, or the block of one voice
  // would replace the bank in it. That is why M-s has to ask here.
  program.Press("o v o i c e s Enter b M-s");
  ASSERT_TRUE(program.Shows(" Opvoicer Save Voices"));
  program.Press("o n e Enter");
  ASSERT_TRUE(program.Shows(" File 'one' saved."));
  // Now the last name was one for saving, so M-s replaces the file without a question, and the
  // voice b takes the place of a.
  program.Press("Down b M-s");
  ASSERT_TRUE(program.HasTakenAll());
  EXPECT_EQ(program.folder().read("one"), Voices("b"));
  EXPECT_EQ(program.folder().read("voices"), bank);
}

TEST(Opvoicer, LongPathsCountToTheirEnd) {
  Opvoicer program("-v32 voices", Voices("ab"));
  // With 102 characters the folder is longer than a line of the terminal. The two names differ
  // only behind it, so a path that was cut off would bring both voices into the same file.
  const std::string folder = std::string(50, 'x') + "/" + std::string(50, 'y') + "/";
  std::filesystem::create_directories(program.folder().path(folder));
  ASSERT_TRUE(program.Shows("Press Any Key"));
  program.Press("x");
  for (const std::string name : {"first", "second"}) {
    program.Press("b a");
    // With -l tmux types the text as it is and doesn't look for names of keys in it.
    program.Press("-l " + folder + name);
    ASSERT_TRUE(program.Shows("y/" + name + "\n"));
    program.Press("Enter");
    ASSERT_TRUE(program.Shows("y/" + name + "' saved."));
    program.Press("Down");
  }
  EXPECT_EQ(program.folder().read(folder + "first"), Voices("a"));
  EXPECT_EQ(program.folder().read(folder + "second"), Voices("b"));
}

TEST(Opvoicer, KeysThatTheTerminalDescribesOtherwise) {
  Opvoicer program("voices", Voices("ab"), "TERM=xterm");
  ASSERT_TRUE(program.Shows("Press Any Key"));
  program.Press("x e Right 7");
  // End, one that nobody knows, and a wrong byte before Alt-l.
  program.Press("-H 1b 5b 34 7e 1b 5b 39 39 7e ff 1b 6c");
  program.Press("b a o n e Enter");
  ASSERT_TRUE(program.Shows(" File 'one' saved."));
  std::string expected = Voices("a");
  // Operator 1 is the last of six packed blocks of 17 bytes, so it begins at byte 85. All other
  // bytes must be as before, which shows that the odd sequences were not taken as input for the
  // voice.
  expected[5 * 17] = 87;  // the first rate of operator 1
  EXPECT_EQ(program.folder().read("one"), expected);
}

TEST(Opvoicer, FilesThatCannotBeReadOrWritten) {
  // The first file is missing on purpose: its failure must not keep the second from being loaded.
  Opvoicer program("-v32 none voices", Voices("abc"));
  EXPECT_TRUE(program.Shows(" Load - Error opening file 'none':\n 'No such file or directory'!\n"));
  program.Press("x");
  EXPECT_TRUE(program.Shows(" File 'voices' loaded.\n"));
  program.Press("x");
  // A folder and /dev/null can be opened, but Length refuses them, so the message says reading.
  // /dev/full fails only when bytes are written, while n/n fails sooner because there is no folder
  // n. The three voices don't fit behind the place to which Right Right leads.
  const struct {
    const char *keys, *message;
  } cases[] = {
      {"o . Enter", " Load - Error reading file '.':\n 'Is a directory'!\n"},
      {"o / d e v / n u l l Enter", " Load - Error reading file '/dev/null':\n 'Illegal seek'!\n"},
      {"Right Right o v o i c e s Enter", " File 'voices' is too big to load at this position\n"},
      {"M-s", " Save - Must mark block first! -  Press Any Key"},
      {"a", "Save As - Must mark block first! -  Press Any Key"},
      {"b a / d e v / f u l l Enter",
       "Save - Error writing file '/dev/full':\n 'No space left on device'!\n"},
      {"b a n / n Enter", "Save - Error opening file 'n/n':\n 'No such file or directory'!\n"},
  };
  for (const auto& [keys, message] : cases) {
    program.Press(keys);
    EXPECT_TRUE(program.Shows(message)) << keys;
    program.Press("x");
  }
}

TEST(Opvoicer, QuestionsCanBeCancelledAndSurviveANewSize) {
  Opvoicer program("-v32 voices", Voices("abc"));
  ASSERT_TRUE(program.Shows("Press Any Key"));
  // In a question M-q only cancels it and doesn't end the program, and Enter without a name
  // cancels too. The third question stays open with min typed while the terminal changes its size.
  program.Press("x b Down a o t h e r M-q a Enter a m i n");
  program.Resize(20, 7);
  ASSERT_TRUE(program.Shows("\n > min\n"));
  program.Resize(100, 30);
  program.Press("x BSpace e Enter");
  ASSERT_TRUE(program.HasTakenAll());
  // The block of two voices has survived both cancelled questions and the new sizes.
  EXPECT_EQ(program.folder().read("mine"), Voices("ab"));
  EXPECT_FALSE(std::filesystem::exists(program.folder().path("other")));
  EXPECT_TRUE(program.Shows("   2 c "));

  program.Press("c Down");
  EXPECT_TRUE(program.Shows("  Move Cursor to Copy destination and press return..."));
  program.Press("Escape");
  EXPECT_TRUE(program.Shows("31    «--»\n\n\n\n"));
  // After Escape no copy is waiting any more, so Enter must leave slot 2 as it is.
  program.Press("Enter");
  ASSERT_TRUE(program.HasTakenAll());
  EXPECT_TRUE(program.Shows("   2 c "));
}

TEST(Opvoicer, VoicesSurviveWhateverEndsTheProgram) {
  std::string edited = Voices("ab");
  // The letter typed at the end of the name pushes the others to the left, so the a falls out and
  // nine blanks stand before the A.
  std::copy_n("         A", NAME_LENGTH, &edited[PACKED_NAME]);
  // The program is ended in the editor, in the help and in the middle of a question, each of which
  // waits for keys in its own place. The edited voice must reach the file from all of them.
  const struct {
    const char *keys, *place;  // the place shows only after the keys
    std::string signal;        // none: the terminal's window is closed; "M-q": the user quits
  } cases[] = {
      {"e A", "         A", "TERM"},          {"e A", "         A", "QUIT"},
      {"e A M-l o", "Enter filename", "HUP"}, {"e A Right h", "Voice Edit Help", "INT"},
      {"e A", "         A", "M-q"},           {"e A", "         A", ""},
      {"e A M-l o", "Enter filename", ""},
  };
  for (const auto& [keys, place, signal] : cases) {
    // The sanitizers' search for leaks may hang while a window closes.
    Opvoicer program("voices", Voices("ab"), signal.empty() ? "LSAN_OPTIONS=detect_leaks=0" : "");
    ASSERT_TRUE(program.Shows("Press Any Key"));
    program.Press("x " + std::string(keys));
    ASSERT_TRUE(program.Shows(place));
    // With the window its screen is gone too, so only the file can be checked then.
    if (signal.empty()) {
      program.CloseWindow();
    } else {
      signal == "M-q" ? program.Press(signal) : program.Signal(signal);
      EXPECT_TRUE(program.Shows("/opvoicer-unsaved-1'.\nstatus 0\n"));
    }
    EXPECT_EQ(program.folder().read("opvoicer-unsaved-1"), edited) << signal << " after " << keys;
  }
}

TEST(Opvoicer, VoicesSurviveWhatReplacesTheirFile) {
  Opvoicer program("-v32 voices", Voices("abc"));
  ASSERT_TRUE(program.Shows("Press Any Key"));
  program.Press("x b Down Down a b a n k Enter");
  ASSERT_TRUE(program.Shows(" File 'bank' saved."));
  // The cursor is on c, and M-s writes it alone to the file that held all three. From then on a
  // and b are in no file that the library knows for them, so they count as unsaved and the rescue
  // must bring all three.
  program.Press("b M-s");
  ASSERT_TRUE(program.HasTakenAll());
  EXPECT_EQ(program.folder().read("bank"), Voices("c"));
  program.Press("M-q");
  EXPECT_TRUE(program.Shows("/opvoicer-unsaved-1'.\nstatus 0\n"));
  EXPECT_EQ(program.folder().read("opvoicer-unsaved-1"), Voices("abc"));
}

TEST(Opvoicer, ForeignBytesAreEditedLikeOthers) {
  // The fixed seed gives the same bytes in each run, so a failure can be repeated.
  std::mt19937 random(1);
  constexpr int VOICES = 8;
  std::string noise(VOICES * sizeof(PackedVoice), '\0');
  for (char& byte : noise) byte = random();
  Opvoicer program("-v32 voices", noise);
  ASSERT_TRUE(program.Shows("Press Any Key"));
  program.Press("x e");
  for (int voice = 0; voice < VOICES; ++voice) {
    program.Press("NPage");
    // Twenty presses of each key take values past their ends and the cursor over many fields,
    // starting from bytes that may be outside a parameter's range.
    for (const char* const key : {"+", "-", "7", "Up", "Right"}) {
      program.Press(20, key);
    }
  }
  EXPECT_TRUE(program.HasTakenAll());
  program.Press("M-q");
  // There are no expected values here: what counts is that the program gets through it and ends in
  // order.
  EXPECT_TRUE(program.Shows("status 0"));
}

TEST(Opvoicer, DoesNotStart) {
  // The unknown terminal is noticed only after the MIDI port was opened, so that case needs a
  // working sequencer. Both failures at the start give 255, and wrong options give 1.
  const struct {
    const char* line;
    int status;
    const char* output;
  } cases[] = {
      {"Opvoicer -h", 0, "Opvoicer v0.88s"},
      {"Opvoicer --help", 0,
       "options:\n"
       "-vnnn --voices=nnn   allocate nnn voice slots\n"
       "-h    --help         print this message and exit\n"},
      {"Opvoicer -x", 1, "options:\n"},
      {"Opvoicer --voices=many", 1, "options:\n"},
      {"TERM=none Opvoicer", 255, "ConsoleInit error!\n"},
      {"SEQUENCER_HUB= Opvoicer", 255,
       "MidiInit: could not open sequencer: No such device\nMidiInit error!\n"},
  };
  for (const auto& [line, status, output] : cases) {
    const auto outcome = house::Run(line);
    EXPECT_EQ(outcome.status, status) << line;
    EXPECT_THAT(outcome.output, HasSubstr(output)) << line;
  }
}
