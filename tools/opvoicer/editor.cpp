/*
 * Edits an unpacked copy of the voice under the library's cursor. `Enter` unpacks and sends it,
 * and `Leave` packs it back into the library. In between, `Press` changes one field through `Set`,
 * which stores the value and sends that parameter, while changes to the name send the whole voice.
 * The table `veParm` says where fields are drawn, which byte they stand for and where the cursor
 * goes. The operator switches are no part of the voice: they live in `ve_OpSelect` and in the
 * synthesizer.
 */
#include "tools/opvoicer/editor.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "tools/opvoicer/algorithms.h"

namespace {

constexpr int OPERATOR_BITS = 155;  // the parameter that switches operators on and off

// Operator 1 has the highest bit, 32, and operator 6 the lowest, 1.
int OperatorBit(int number) { return 1 << (OPERATORS - number); }

/// The field of a table, when there is one.
template <size_t size>
const char* Choice(const char* const (&texts)[size], int value, const char* unknown) {
  // Values come from bytes and are never negative, so only the upper end needs a test.
  return value < static_cast<int>(size) ? texts[value] : unknown;
}

// Four characters wide for the notes used here: 60 gives 60 / 12 - 1 = 4 and " C4 ", and the
// highest break point, 99 + 21 = 120, gives " C9 ".
std::string NoteName(int note) {
  constexpr const char* NAMES[] = {" C", "C#", " D", "D#", " E", " F",
                                   "F#", " G", "G#", " A", "A#", " B"};
  const int octave = note / 12 - 1;
  return NAMES[note % 12] + (octave < 0 ? "-1" : std::to_string(octave) + " ");
}

}  // namespace

void Editor::Enter() {
  library_.UnpackCursor();
  Send();
}

void Editor::Leave() {
  // Operators that were switched off for listening come on again, since the voice itself doesn't
  // record the switches.
  if (ve_OpSelect != ALL_OPERATORS) {
    ve_OpSelect = ALL_OPERATORS;
    _ve_SetOps();
  }
  library_.PackCursor();
}

void Editor::Draw() {
  console_.Clear();
  console_.MoveTo(0, 0);
  console_.Print(" Opvoicer Voice Edit");
  console_.SetColor(LABEL);
  // The line breaks must keep these labels on the rows that `veParm` uses: operator 1 is on row 4
  // here and on row 13 in the lower part, operator 6 on rows 9 and 18.
  console_.Print(
      "     Name\n"
      "                                                            A\n"
      "  O                              R                        V M\n"
      "  P  R1 L1  R2 L2  R3 L3  R4 L4  S  M FC FF  D Freq.  OL  S S\n");
  console_.Print("  1\n  2\n  3\n  4\n  5\n  6\n  P\n");
  console_.Print(
      "                                          Alg.\n"
      "      Left   BkPt  Right     Speed        Fdbk\n");
  console_.Print("  1                          Delay        C4=\n");
  console_.Print("  2                          PMD          OKS\n");
  console_.Print("  3                          AMD\n");
  console_.Print("  4                          Sync\n");
  console_.Print("  5                          Wave\n");
  console_.Print("  6                          PMS\n");
  for (const Field& field : veParm) DrawField(field);
  for (int number = 1; number <= OPERATORS; ++number) {
    for (const int row : {number + 3, number + 12}) {
      console_.MoveTo(row, 2);
      DrawOperator(number);
    }
  }
  DrawAlgorithm();
}

void Editor::DrawField(const Field& field) {
  const uint8_t* const voice = library_.SingleData.data();
  const int value = voice[field.offset];
  // Voices from files may hold values beyond the largest of their kind. They show as question
  // marks and stay as they are until the user changes the field.
  const bool known = value <= vtypemax[field.kind];
  console_.MoveTo(field.row, field.column);
  // Compares addresses, so `field` must be an element of `veParm` itself and not a copy.
  console_.SetColor(&field == &this->field() ? UNDER_CURSOR : TEXT);
  const auto number = [&](const char* format, int value, const char* unknown) {
    known ? console_.Print(format, value) : console_.Print("%s", unknown);
  };
  switch (field.kind) {
    case NAME_FIELD:
      console_.Name(std::span(library_.SingleData).subspan<NAME>());
      break;
    case PERCENT:
      number("%2.2d", value, "??");
      break;
    case EIGHT:
    case FOUR:
      number("%d", value, "?");
      break;
    case FREQUENCY_MODE:
      console_.Print("%s", Choice({"R", "F"}, value, "?"));
      // The field's offset is that of its operator's block plus `OSCILLATOR_MODE`; taking this off
      // again gives the start of the block.
      DrawFrequency(field.row, voice + field.offset - OSCILLATOR_MODE);
      break;
    case COARSE:
    case FINE:
      number("%2d", value, "??");
      break;
    // Stored as 0 to 14 and shown as -7 to +7.
    case CENTRED:
      number("%+2d", value - 7, "??");
      break;
    case DIAGRAM:
      number("%2d", value + 1, "??");
      break;
    case CURVE:
      console_.Print("%s", Choice({"-Lin", "-Exp", "+Exp", "+Lin"}, value, "????"));
      break;
    // A stored 39 is note 60 and shows as C4. For `KEY_OF_C`, which starts at note 36, a stored 24
    // does.
    case KEY:
      console_.Print("%s", known ? NoteName(value + 21).c_str() : "????");
      break;
    case KEY_OF_C:
      console_.Print("%s", known ? NoteName(value + 36).c_str() : "????");
      break;
    case SWITCH:
      console_.Print("%s", Choice({"Off", " On"}, value, "???"));
      break;
    case WAVE:
      console_.Print("%s", Choice({"TRI", "SW-", "SW+", "SQU", "SIN", "S/H"}, value, "???"));
      break;
  }
}

/// In hertz when it is fixed, else as a multiple of the key's.
void Editor::DrawFrequency(int row, const uint8_t* block) {
  const int coarse = block[FREQUENCY_COARSE], fine = block[FREQUENCY_FINE];
  console_.MoveTo(row, 47);
  console_.SetColor(LABEL);
  if (coarse > vtypemax[COARSE] || fine > vtypemax[FINE]) {
    console_.Print("??");
    return;
  }
  // Coarse 0 stands for one half: 5 * 100 = 500 shows as 0.500. Coarse 3 with fine 50 gives 30 *
  // 150 = 4500, or 4.500.
  long thousandths = (coarse == 0 ? 5 : 10 * coarse) * (fine + 100);
  if (block[OSCILLATOR_MODE] != 0) {
    // Fine chooses a place within a decade, and the lowest two bits of coarse choose the decade.
    // Coarse 2 with fine 50 gives 3162, then 316200, which is cut to 316.2; coarse 6 gives the
    // same.
    thousandths = std::lround(1000 * std::pow(10, fine / 100.0));
    for (int i = 0; i < coarse % 4; ++i) thousandths *= 10;
  }
  char text[32];
  std::snprintf(text, sizeof text, "%ld.%03ld", thousandths / 1000, thousandths % 1000);
  console_.Print("%.5s", text);
}

void Editor::DrawAlgorithm() {
  constexpr int COLUMN = 56, LAST_ROW = 20;
  // Each character stands for the symbol at the same place in `symbols`. Besides these, a drawing
  // may hold only line breaks and the digits 1 to 6, since the lookup below has no answer for
  // others.
  constexpr std::string_view LINES = "'`L/-|+^} ";
  const chtype symbols[] = {ACS_ULCORNER, ACS_URCORNER, ACS_LLCORNER, ACS_LRCORNER, ACS_HLINE,
                            ACS_VLINE,    ACS_PLUS,     ACS_BTEE,     ACS_LTEE,     ' '};
  const unsigned algorithm = library_.SingleData[ALGORITHM];
  if (algorithm >= std::size(veAlg)) return;
  const std::string_view drawing = veAlg[algorithm];
  // Drawings end on row 20, whatever their height: with five line breaks this starts at 15, and
  // the first break moves to row 16. Only a break places the cursor.
  int row = LAST_ROW - std::count(drawing.begin(), drawing.end(), '\n');
  for (const char character : drawing) {
    if (character == '\n') {
      console_.MoveTo(++row, COLUMN);
    } else if (character >= '1' && character <= '6') {
      DrawOperator(character - '0');
    } else {
      console_.SetColor(LABEL);
      console_.Symbol(symbols[LINES.find(character)]);
    }
  }
}

// Leaves its own colour set, which is why `DrawAlgorithm` chooses one anew for every symbol.
void Editor::DrawOperator(int number) {
  console_.SetColor(ve_OpSelect & OperatorBit(number) ? OPERATOR_ON : OPERATOR_OFF);
  console_.Print("%d", number);
}

Mode Editor::Press(int key) {
  // Comes first because digits, signs and the letter h are part of a name while the cursor is on
  // it. Help is then reached with Meta-H.
  if (field().kind == NAME_FIELD && key >= 32 && key <= 127) {
    PutIntoName(key);
    return EDITOR;
  }
  if (key >= '0' && key <= '9') {
    Digit(key - '0');
    return EDITOR;
  }
  if (key >= KEY_F(1) && key <= KEY_F(OPERATORS)) {
    // From 63, with all operators on, F1 leaves 63 ^ 32 = 31: operators 2 to 6.
    ve_OpSelect ^= OperatorBit(key - KEY_F0);
    _ve_SetOps();
    return EDITOR;
  }
  switch (key) {
    case ESCAPE:
    case META + 'l':
      return LIBRARIAN;
    case '+':
    case '=':
      Step(1);
      break;
    case '-':
      Step(-1);
      break;
    case KEY_BACKSPACE:
      Reset();
      break;
    case KEY_UP:
      field_ = field().up;
      break;
    case KEY_DOWN:
      field_ = field().down;
      break;
    case KEY_LEFT:
      // Adding `FIELDS` keeps the remainder from being negative: field 0 goes to 145.
      field_ = (field_ + FIELDS - 1) % FIELDS;
      break;
    case KEY_RIGHT:
      field_ = (field_ + 1) % FIELDS;
      break;
    case KEY_PPAGE:
      GoToVoice(-1);
      break;
    case KEY_NPAGE:
      GoToVoice(1);
      break;
    case META + '!':
      // Only the unpacked copy changes here; the library keeps its voice until this one is packed.
      library_.SingleData = InitVoiceUnpacked;
      Send();
      break;
    case META + 'p':
      Send();
      break;
    case 'h':
    case 'H':
    case META + 'h':
      Help();
      break;
    default:
      console_.Message(" Type <Alt-H> for help... keycode=0x%04x", key);
      console_.Bell();
  }
  return EDITOR;
}

/// The whole voice, with which the synthesizer switches all operators on.
void Editor::Send() {
  midi_.PutUnpacked(library_.SingleData);
  ve_OpSelect = ALL_OPERATORS;
}

// The field's offset in the unpacked voice is also its parameter number. Callers pass 0 to the
// largest value of the kind.
void Editor::Set(int new_value) {
  value() = new_value;
  midi_.PutParm(field().offset, new_value);
}

// Goes round at both ends: with 7 as the largest, 7 goes up to 0 and 0 goes down to 7. A foreign
// 120 in a percent field becomes 0 or 99.
void Editor::Step(int direction) {
  if (field().kind == NAME_FIELD) return;
  const int largest = vtypemax[field().kind], stepped = value() + direction;
  // A value from a foreign file may lie far above the largest.
  if (direction > 0) {
    Set(stepped > largest ? 0 : stepped);
  } else {
    Set(stepped < 0 || stepped > largest ? largest : stepped);
  }
}

void Editor::Digit(int digit) {
  const int largest = vtypemax[field().kind];
  // Digits move in from the right: 47 and then 5 gives 475 % 100 = 75.
  int entered = (10 * value() + digit) % 100;
  switch (field().kind) {
    case PERCENT:
    case FINE:
      break;
    // The last digit stays and the tens give way: 4 and then 5 gives 45, which ends at 25.
    case COARSE:
      while (entered > largest) entered -= 10;
      break;
    case EIGHT:
    case FOUR:
      entered = std::min(digit, largest);
      break;
    case DIAGRAM:  // It is shown from 1 on.
      // Works on the number as shown: 3 is stored as 2, and a 2 typed after it makes 32, stored as
      // 31. After 10, a 0 would make 0 and is raised to 1.
      entered = std::max((10 * (value() + 1) + digit) % 100, 1) - 1;
      while (entered > largest) entered -= 10;
      break;
    default:
      return;
  }
  Set(entered);
}

void Editor::Reset() {
  if (field().kind != NAME_FIELD) {
    Set(InitVoiceUnpacked[field().offset]);
    return;
  }
  const auto name = library_.SingleData.begin() + NAME;
  // Takes back the last letter by moving the others right, so a name that ends in BASS then ends
  // in BAS. The copy runs backward because source and target overlap.
  std::copy_backward(name, name + NAME_LENGTH - 1, name + NAME_LENGTH);
  *name = ' ';
  Send();
}

// The name moves left and loses its first character, so typing as many letters as it holds
// replaces it all.
void Editor::PutIntoName(char character) {
  const auto name = library_.SingleData.begin() + NAME;
  std::copy(name + 1, name + NAME_LENGTH, name);
  name[NAME_LENGTH - 1] = character;
  Send();
}

void Editor::GoToVoice(int distance) {
  const int voice = library_.Voice_Cursor + distance;
  if (voice < 0 || voice >= library_.Voices()) return;
  // Must come before the cursor moves, or the changes would go into the other voice. `Enter` then
  // unpacks and sends the new one.
  library_.PackCursor();
  library_.Voice_Cursor = voice;
  Enter();
}

void Editor::_ve_SetOps() { midi_.PutParm(OPERATOR_BITS, ve_OpSelect); }

// `Print` cuts a text after 511 bytes, so each part has to stay below that.
void Editor::Help() {
  console_.Clear();
  console_.MoveTo(0, 0);
  console_.Print(" Opvoicer v0.88s Voice Edit Help\n\n");
  console_.Print(
      " Up / Down /\n"
      " Right / Left  - Move cursor\n\n");
  console_.Print(
      " +             - Increment field\n"
      " -             - Decrement field\n"
      " 0 through 9   - Enter data into field\n"
      " Backspace     - Zero/reset field\n\n");
  console_.Print(
      " A through Z   - Rotate letters into name (name field only)\n\n"
      " F1 through F6 - Enable/disable operators 1 through 6\n\n");
  console_.Print(
      " Meta-P        - Put edit buffer as single voice\n"
      " Meta-!        - Erase edit buffer to init voice\n"
      " PgUp / PgDn   - Move to previous / next voice\n"
      " Esc / Meta-L  - Return to librarian mode\n\n"
      " h / Meta-H    - Display this help screen\n\n");
  console_.PressAnyKey();
}
