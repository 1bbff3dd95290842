/*
 * Lists the library's packed voices in columns and works on a block of them, whose first and last
 * voice both belong to it. While `blocking` is set, the block reaches from its mark to the cursor;
 * once `blocked` is set instead, it stays put and the cursor is free to choose a destination.
 * Copying and moving wait in `LibBlockAction` until Enter is pressed, while the other actions on a
 * block run at once. The cursor itself belongs to the library, so the editor shares it.
 */
#include "tools/opvoicer/librarian.h"

#include <algorithm>
#include <cstring>
#include <tuple>
#include <utility>

namespace {

constexpr int PAGE = 16;

// Changes ASCII letters only, whatever the locale, so names sort alike everywhere and other keys
// pass through as they are.
int LowerCase(int character) {
  return character >= 'A' && character <= 'Z' ? character - 'A' + 'a' : character;
}

// Names that differ only in case count as equal, and `std::sort` may leave them in either order.
bool NameIsLess(const PackedVoice& a, const PackedVoice& b) {
  return std::lexicographical_compare(
      a.begin() + PACKED_NAME, a.end(), b.begin() + PACKED_NAME, b.end(),
      [](uint8_t a, uint8_t b) { return LowerCase(a) < LowerCase(b); });
}

// The name is left out, so voices that differ in nothing else count as equal and end up side by
// side.
bool DataIsLess(const PackedVoice& a, const PackedVoice& b) {
  if (a[PACKED_ALGORITHM] != b[PACKED_ALGORITHM]) return a[PACKED_ALGORITHM] < b[PACKED_ALGORITHM];
  return std::memcmp(a.data(), b.data(), PACKED_NAME) < 0;
}

}  // namespace

void Librarian::Enter() {
  const int cursor = library_.Voice_Cursor;
  if (cursor >= Voice_TOS && cursor < Voice_TOS + LibNames) return;
  // The editor may have moved the cursor out of view. Cursor 37 gives 37 / 16 * 16 = 32 as the
  // first voice shown, or less where the list would otherwise run past its end, but never below 0.
  Voice_TOS = std::max(std::min(cursor / PAGE * PAGE, library_.Voices() - LibNames), 0);
}

void Librarian::Draw() {
  console_.Clear();
  ShowTitle();
  const int end = std::min(Voice_TOS + LibNames, library_.Voices());
  for (int voice = Voice_TOS; voice < end; ++voice) DrawVoice(voice);
  // Drawn on the page each time while an action is pending; a `Message` would be used up by one
  // wait for a key.
  if (LibBlockAction != Action::NOTHING) {
    console_.MoveToMessageLine();
    console_.Print("Move Cursor to %s destination and press return...",
                   LibBlockAction == Action::COPY ? "Copy" : "Move");
  }
}

void Librarian::ShowTitle() {
  console_.MoveTo(0, 1);
  console_.SetColor(TEXT);
  console_.Print("Opvoicer v%s (%d:%d)", "0.88s", midi_.client(), midi_.port());
}

void Librarian::DrawVoice(int voice) {
  constexpr int WIDTH = 15, NUMBER_WIDTH = 5;
  // Voices run down a column first, then on to the next one, 15 characters further right.
  const int row = (voice - Voice_TOS) % LibRows + 2;
  const int column = (voice - Voice_TOS) / LibRows * WIDTH + 1;
  console_.MoveTo(row, column);
  console_.SetColor(LABEL);
  if (voice > 9999) {
    console_.Print("?%03d ", voice % 10000);
  } else {
    console_.Print("%4d ", voice);
  }
  // The name has a place of its own, so a longer number can't move it: voice 12345 prints as
  // ?2345, and the name covers the blank behind it.
  console_.MoveTo(row, column + NUMBER_WIDTH);
  if (voice == library_.Voice_Cursor) {
    console_.SetColor(blocking ? MARKING : UNDER_CURSOR);
  } else {
    // `CancelBlock` leaves the old bounds in place, so they mean something only while one of the
    // two flags is set.
    const bool in_block = (blocking || blocked) && voice >= Voice_BStart && voice <= Voice_BEnd;
    console_.SetColor(in_block ? IN_BLOCK : TEXT);
  }
  console_.Name(std::span(library_.VoiceData[voice]).subspan<PACKED_NAME>());
}

Mode Librarian::Press(int key) {
  if (MoveCursor(key)) return LIBRARIAN;
  switch (LowerCase(key)) {
    case ' ':
      // The cursor goes first, so each press sends the next voice. At the last voice it stays, and
      // that one is sent again.
      MoveCursor(KEY_DOWN);
      PutPacked();
      break;
    case 'p':
    case META + 'p':
      PutPacked();
      break;
    case META + 't':
      PutBank();
      break;
    case 'b':
    case META + 'b':
      blocking || blocked ? CancelBlock() : StartBlock();
      break;
    case 'c':
    case META + 'c':
      AskDestination(Action::COPY);
      break;
    case 'm':
    case META + 'm':
      AskDestination(Action::MOVE);
      break;
    case '\n':
      PerformAction();
      break;
    case ESCAPE:
      CancelBlock();
      break;
    case META + 'd':
      Delete();
      break;
    case META + '!':
      Erase();
      break;
    case META + '=':
      Sort(NameIsLess);
      break;
    case META + '+':
      Sort(DataIsLess);
      break;
    case 'o':
    case META + 'o':
      Load();
      break;
    case 'a':
    case META + 'a':
      SaveAs();
      break;
    case META + 's':
      Save();
      break;
    case 'e':
    case META + 'e':
      return EDITOR;
    case 'h':
    case META + 'h':
      Help();
      break;
    default:
      console_.Message(" Type <Alt-H> for help... keycode=0x%04x, 0%o", key, key);
      console_.Bell();
  }
  return LIBRARIAN;
}

/// False when the key is none of those that move it.
bool Librarian::MoveCursor(int key) {
  int& cursor = library_.Voice_Cursor;
  const int last = library_.Voices() - 1;
  int step = PAGE;  // of the shown part, when the cursor leaves it
  switch (key) {
    case KEY_UP:
      cursor = std::max(cursor - 1, 0);
      break;
    case KEY_DOWN:
      cursor = std::min(cursor + 1, last);
      break;
    case KEY_LEFT:
      cursor = std::max(cursor - PAGE, 0);
      break;
    case KEY_RIGHT:
      cursor = std::min(cursor + PAGE, last);
      break;
    case KEY_PPAGE:
      // Goes to the first voice of a group of 16, or of the group before when it is there already:
      // 20 gives 19 / 16 * 16 = 16, and 16 gives 0.
      cursor = std::max(cursor - 1, 0) / PAGE * PAGE;
      step = Voice_TOS - cursor;
      break;
    case KEY_NPAGE:
      // Goes to the last voice of a group, or of the next one: 20 gives 37 / 16 * 16 - 1 = 31, and
      // 31 gives 47.
      cursor = std::min((cursor + PAGE + 1) / PAGE * PAGE - 1, last);
      // Exactly what brings the cursor to the last place shown. It isn't used while the cursor is
      // still in view.
      step = cursor - (LibNames - 1) - Voice_TOS;
      break;
    default:
      return false;
  }
  if (cursor < Voice_TOS) Voice_TOS = std::max(Voice_TOS - step, 0);
  if (cursor >= Voice_TOS + LibNames) Voice_TOS += step;
  // Marking may go either way: with the mark at 10 and the cursor at 7, the block is 7 to 10.
  if (blocking) std::tie(Voice_BStart, Voice_BEnd) = std::minmax(Voice_BMark, cursor);
  return true;
}

// Goes through `SingleData`, the copy that the editor works on too. What is sent is the unpacked
// form.
void Librarian::PutPacked() {
  library_.UnpackCursor();
  midi_.PutUnpacked(library_.SingleData);
}

void Librarian::PutBank() {
  // A bank must be full: of 100 voices, 68 is the last place from which 32 can be sent.
  if (library_.Voice_Cursor + MidiPort::BANK > library_.Voices()) {
    console_.Bell();
    return;
  }
  midi_.PutBank(std::span<const PackedVoice, MidiPort::BANK>(
      &library_.VoiceData[library_.Voice_Cursor], MidiPort::BANK));
}

void Librarian::StartBlock() {
  blocking = true;
  Voice_BMark = Voice_BStart = Voice_BEnd = library_.Voice_Cursor;
}

void Librarian::CancelBlock() {
  blocking = blocked = false;
  LibBlockAction = Action::NOTHING;
}

// Without a block, the voice under the cursor becomes one, so the actions have at least one voice
// to work on. From here on the cursor no longer changes the bounds.
void Librarian::FixBlock() {
  if (!blocking && !blocked) StartBlock();
  blocking = false;
  blocked = true;
}

void Librarian::AskDestination(Action action) {
  // A block that is fixed already stays, so pressing the other key only changes the pending
  // action.
  FixBlock();
  LibBlockAction = action;
}

void Librarian::PerformAction() {
  if (LibBlockAction == Action::NOTHING) return;
  LibBlockAction == Action::COPY ? Copy() : Move();
  CancelBlock();
}

void Librarian::Copy() {
  std::vector<PackedVoice>& voices = library_.VoiceData;
  // A copy of its own, since the destination may overlap the block. Voices at the destination are
  // overwritten, and what would go past the library's end is dropped: at 95 of 100, a block of ten
  // copies five.
  const std::vector<PackedVoice> block(&voices[Voice_BStart], &voices[Voice_BEnd] + 1);
  const int room = library_.Voices() - library_.Voice_Cursor;
  std::copy_n(block.begin(), std::min<int>(block.size(), room), &voices[library_.Voice_Cursor]);
}

// Swaps rather than inserts: where block and destination lie apart, the voices found there take
// the block's places. `end` stops at the library's end: block 0 to 9 with the cursor at 95 of 100
// has distance 95, and only 0 to 4 are swapped.
void Librarian::Move() {
  const int distance = library_.Voice_Cursor - Voice_BStart;
  const int end = std::min(Voice_BEnd + 1, library_.Voices() - distance);
  for (int voice = Voice_BStart; voice < end; ++voice) {
    std::swap(library_.VoiceData[voice], library_.VoiceData[voice + distance]);
  }
}

void Librarian::Delete() {
  FixBlock();
  std::vector<PackedVoice>& voices = library_.VoiceData;
  // Closes the gap and fills up the end, so the number of voices stays the same. Deleting 10 to 12
  // of 100 moves 13 to 99 down to 10 to 96, and 97 to 99 become initial voices.
  std::fill(std::move(voices.begin() + Voice_BEnd + 1, voices.end(), voices.begin() + Voice_BStart),
            voices.end(), InitVoice);
  CancelBlock();
}

// Unlike `Delete`, this leaves all other voices in their places.
void Librarian::Erase() {
  FixBlock();
  std::fill(&library_.VoiceData[Voice_BStart], &library_.VoiceData[Voice_BEnd] + 1, InitVoice);
  CancelBlock();
}

template <class Less>
void Librarian::Sort(Less less) {
  // A block of one voice, as this makes when none is marked, stays as it is.
  FixBlock();
  std::sort(&library_.VoiceData[Voice_BStart], &library_.VoiceData[Voice_BEnd] + 1, less);
  CancelBlock();
}

std::optional<std::string> Librarian::AskFileName(const char* title) {
  console_.Clear();
  ShowTitle();
  console_.MoveTo(2, 0);
  const auto name = console_.AskFileName(title);
  console_.MoveToMessageLine();
  return name;
}

void Librarian::Load() {
  const auto name = AskFileName("Opvoicer Load Voices");
  if (!name) return;
  // With an empty name, `Save` asks for one through `SaveAs` and doesn't write to the file that
  // was saved before.
  library_.FNameBuff.clear();
  if (library_.Load(*name) >= 0) console_.Message(" File '%s' loaded.", ShortPath(*name).c_str());
}

void Librarian::SaveAs() {
  // Only a block that still follows the cursor counts; one that Copy or Move has fixed is refused.
  if (!blocking) {
    console_.MoveToMessageLine();
    console_.SetColor(NOTICE);
    console_.Print("Save As - Must mark block first! - ");
    console_.PressAnyKey();
    return;
  }
  const auto name = AskFileName("Opvoicer Save Voices");
  if (!name) return;
  // `AskFileName` gives no empty name, so `Save` won't come back here to ask again.
  library_.FNameBuff = *name;
  Save();
}

void Librarian::Save() {
  console_.MoveToMessageLine();
  if (!blocking) {
    console_.Print(" Save - Must mark block first! - ");
    console_.PressAnyKey();
    return;
  }
  if (library_.FNameBuff.empty()) return SaveAs();
  if (library_.Save(Voice_BStart, Voice_BEnd)) {
    console_.Message(" File '%s' saved.", ShortPath(library_.FNameBuff).c_str());
  }
  // The block goes even when saving failed, but the file name stays for the next time.
  CancelBlock();
}

// The text fills rows 0 to 21 and the prompt takes row 22 of 24, so one more line fits. Beyond
// that the page scrolls and the title is lost.
void Librarian::Help() {
  console_.Clear();
  console_.MoveTo(0, 0);
  console_.Print(" Opvoicer v0.88s Help\n\n");
  console_.Print(
      " a / Meta-A  - Save block As\n"
      " b / Meta-B  - Start block\n"
      " c / Meta-C  - Copy\n"
      "     Meta-D  - Delete\n"
      " e / Meta-E  - Enter Edit mode\n");
  console_.Print(
      " h / Meta-H  - Display this help screen\n\n"
      " m / Meta-M  - Move\n"
      " o / Meta-O  - Load\n"
      " p / Meta-P  - Put single voice (use space to step-send)\n");
  console_.Print(
      "     Meta-S  - Save block\n"
      "     Meta-T  - Put bank (32 voices starting at cursor)\n"
      "     Meta-=  - Sort block by patch names\n"
      "     Meta-+  - Sort block by patch data\n"
      "     Meta-!  - Erase voice\n");
  console_.Print(
      " Escape      - Cancel block\n"
      " Enter       - Perform pending block action\n"
      " Up / Down /\n"
      " Right / Left /\n"
      " PgUp / PgDn - Move cursor\n");
  console_.PressAnyKey();
}
