/*
 * Turns single keys into requests that wait in `Controls`. `press` tries a fixed order: the key
 * that ends the program, repainting, changing page, and then either scrolling or the mixer's own
 * keys, depending on the page. It touches neither the mixer nor the screen; the main loop applies
 * `changes` and the drawing consumes `scroll` and `repaint`.
 */
#include "tools/mixdial/controls.h"

#include "tools/common/keys.h"

namespace {

// The code a terminal sends for Ctrl and a letter is its low five bits: 'L' is 0x4c, so this gives
// 0x0c.
constexpr int ctrl(char letter) { return letter & 0x1f; }
constexpr int TO_THE_END = 16777215;

struct {
  int key;
  Page page;
} constexpr PAGE_KEYS[] = {
    {KEY_F(1), Page::HELP}, {'h', Page::HELP}, {'H', Page::HELP},
    {KEY_F(2), Page::PROC}, {'/', Page::PROC}, {'\n', Page::MIXER},
};

struct {
  int key, columns, rows, half_screens;
} constexpr SCROLL_KEYS[] = {
    {KEY_LEFT, -1, 0, 0},
    {'p', -1, 0, 0},
    {KEY_RIGHT, 1, 0, 0},
    {'n', 1, 0, 0},
    {'\t', 8, 0, 0},
    {KEY_BTAB, -8, 0, 0},
    {KEY_HOME, -TO_THE_END, 0, 0},
    {KEY_BEG, -TO_THE_END, 0, 0},
    {KEY_END, TO_THE_END, 0, 0},
    {KEY_LL, TO_THE_END, 0, 0},
    {KEY_UP, 0, -1, 0},
    {'w', 0, -1, 0},
    {'W', 0, -1, 0},
    {KEY_DOWN, 0, 1, 0},
    {'x', 0, 1, 0},
    {'X', 0, 1, 0},
    {KEY_PPAGE, 0, 0, -1},
    {'b', 0, 0, -1},
    {'B', 0, 0, -1},
    {KEY_NPAGE, 0, 0, 1},
    {' ', 0, 0, 1},
    {KEY_A1, -1, -1, 0},
    {KEY_A3, 1, -1, 0},
    {KEY_C1, -1, 1, 0},
    {KEY_C3, 1, 1, 0},
};

constexpr Changes volume(int left, int right) { return {.left = left, .right = right}; }
// True asks for a switch to be flipped, not for silence, so the same key mutes and unmutes.
constexpr Changes mute(bool left, bool right) { return {.mute_left = left, .mute_right = right}; }
constexpr Changes capture(bool left, bool right) {
  return {.capture_left = left, .capture_right = right};
}
constexpr Changes equalise() { return {.equalise = true}; }

struct {
  int key;
  Changes changes;
} constexpr CHANGE_KEYS[] = {
    {KEY_UP, volume(2, 2)},
    {'w', volume(2, 2)},
    {'W', volume(1, 1)},
    {'+', volume(1, 1)},
    {KEY_DOWN, volume(-2, -2)},
    {'x', volume(-2, -2)},
    {'X', volume(-1, -1)},
    {'-', volume(-1, -1)},
    {KEY_PPAGE, volume(5, 5)},
    {KEY_NPAGE, volume(-5, -5)},
    {KEY_END, volume(-100, -100)},
    {KEY_LL, volume(-100, -100)},
    {'q', volume(2, 0)},
    {'Q', volume(1, 0)},
    {'y', volume(-2, 0)},
    {'z', volume(-2, 0)},
    {'Y', volume(-1, 0)},
    {'Z', volume(-1, 0)},
    {'e', volume(0, 2)},
    {'E', volume(0, 1)},
    {'c', volume(0, -2)},
    {'C', volume(0, -1)},
    {'m', mute(true, true)},
    {'M', mute(true, true)},
    {',', mute(true, false)},
    {'<', mute(true, false)},
    {'.', mute(false, true)},
    {'>', mute(false, true)},
    {' ', capture(true, true)},
    {';', capture(true, false)},
    {KEY_IC, capture(true, false)},
    {'\'', capture(false, true)},
    {KEY_DC, capture(false, true)},
    {'=', equalise()},
    {'b', equalise()},
    {'B', equalise()},
};

}  // namespace

bool Controls::press(int key, int lines) {
  if (key == ESCAPE) return false;
  if (key == 'l' || key == 'L' || key == ctrl('L')) repaint = true;
  for (const auto& row : PAGE_KEYS) {
    if (row.key != key) continue;
    page = row.page;
    return true;
  }
  // The same key may mean something else here: 'w' scrolls up a row, but on the mixer page it
  // raises the volume.
  if (page != Page::MIXER) {
    for (const auto& row : SCROLL_KEYS) {
      // On 25 lines a half screen is (25 - 5) / 2 = 10 rows. Multiplying first keeps both
      // directions equal, since division truncates toward zero: 24 lines give 9 and -9.
      if (row.key == key) scroll = {row.columns, row.rows + row.half_screens * (lines - 5) / 2};
    }
    return true;
  }
  // No bounds here, as the number of columns is unknown; `run` clamps the focus before using it.
  if (key == KEY_RIGHT || key == 'n') ++focus;
  if (key == KEY_LEFT || key == 'p') --focus;
  for (const auto& row : CHANGE_KEYS) {
    if (row.key == key) changes = row.changes;
  }
  return true;
}
