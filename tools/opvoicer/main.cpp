// Keeps, edits and sends the voices of FM synthesizers with six operators, in the terminal.

#include <getopt.h>

#include <algorithm>
#include <cstdio>
#include <new>
#include <optional>

#include "basics/number_text.h"
#include "tools/opvoicer/editor.h"
#include "tools/opvoicer/librarian.h"

namespace {

[[noreturn]] void usage(int status) {
  std::fputs(
      "Opvoicer v0.88s, a part of Workstation\n"
      "options:\n"
      "-vnnn --voices=nnn   allocate nnn voice slots\n"
      "-h    --help         print this message and exit\n",
      stderr);
  std::exit(status);
}

/// Answers the exit status.
int fail(const char* message) {
  std::fputs(message, stderr);
  return 255;
}

// The files lie one behind the other: after one of 32 voices the next begins at slot 32. One that
// fails leaves the cursor, so the next takes its place.
void LoadFiles(Console& console, Librarian& librarian, Library& library,
               std::span<char* const> paths) {
  console.Clear();
  librarian.ShowTitle();
  console.MoveTo(2, 0);
  for (const char* const path : paths) {
    const int slots = library.Load(path);
    if (slots < 0) continue;
    console.Print(" File '%s' loaded.\n", path);
    library.Voice_Cursor += slots;
  }
  console.PressAnyKey();
  // Files that fill the library leave the cursor behind the last slot, where there is no voice.
  library.Voice_Cursor = 0;
}

}  // namespace

int main(int argc, char** argv) {
  constexpr option OPTIONS[] = {
      {"voices", required_argument, nullptr, 'v'}, {"help", no_argument, nullptr, 'h'}, {}};
  int Voices = 8192;
  opterr = 0;
  for (int option; (option = getopt_long(argc, argv, "v:h", OPTIONS, nullptr)) != -1;) {
    if (option == 'h') usage(0);
    if (option != 'v') usage(1);
    const auto number = ReadNumber<int>(optarg);
    if (!number) usage(1);
    // Even -v5 gives 32 slots, so that a whole bank fits.
    Voices = std::max(*number, 32);
  }

  Console console;
  MidiPort midi(console);
  if (!midi.MidiInit()) return fail("MidiInit error!\n");
  // Built inside the try, which catches its failing allocation, yet used until main ends.
  std::optional<Library> library;
  try {
    library.emplace(console, Voices);
  } catch (const std::bad_alloc&) {
    return fail("Can't allocate memory for Voice Buffer!\n");
  }
  if (!console.Start()) return fail("ConsoleInit error!\n");

  Librarian librarian(console, midi, *library);
  Editor editor(console, midi, *library);
  if (optind < argc) LoadFiles(console, librarian, *library, {argv + optind, argv + argc});

  Screen* screen = &librarian;
  std::string rescued;  // the file with the unsaved voices
  // The librarian is on from the start, without Enter. A key that keeps the mode only leads to the
  // next Draw.
  for (Mode txmode = LIBRARIAN; txmode != QUIT;) {
    screen->Draw();
    const int key = console.Key();
    Mode newmode = key == QUIT_KEY ? QUIT : screen->Press(key);
    if (newmode == txmode) continue;
    // Comes before the library is compared, so that whatever the screen still puts into it counts.
    screen->Leave();
    // Before the terminal is given back, which may not answer any more.
    if (newmode == QUIT && library->IsUnsaved()) {
      rescued = library->Rescue();
      // When nothing could be written, the user gets back to the librarian, even from the editor,
      // unless the console is ending.
      if (rescued.empty() && !console.IsEnding()) {
        console.Message(" The voices can't be saved anywhere. Ctrl-C ends without them.");
        newmode = LIBRARIAN;
      }
    }
    screen = newmode == EDITOR ? static_cast<Screen*>(&editor) : &librarian;
    if (newmode != QUIT) screen->Enter();
    txmode = newmode;
  }

  // Rescue doesn't mark the voices as saved, so the library still counts as unsaved after it and
  // the path is told below.
  if (!library->IsUnsaved()) return 0;
  console.End();
  if (rescued.empty()) return fail("The unsaved voices could not be written anywhere.\n");
  std::fprintf(stderr, "The unsaved voices are in '%s'.\n", rescued.c_str());
}
