/*
 * Wraps ncurses for the rest of the program: it sets up the terminal, draws in named styles, clips
 * to the area in use and restores the terminal at the end. Drawing goes into ncurses' buffer until
 * `show` sends it. The usual way out is the destructor; `abandon` is the way out of a crash and
 * relies on the settings and text that the constructor saved.
 */
#include "tools/mixdial/terminal.h"

#include <sys/ioctl.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cwchar>
#include <cwctype>

#include "tools/common/keys.h"

namespace {

struct Look {
  short colour, background;
  attr_t attributes, without_colour;
};
/// In the order of Style.
constexpr Look LOOKS[] = {
    {COLOR_WHITE, COLOR_BLACK, A_BOLD, A_NORMAL},
    {COLOR_YELLOW, COLOR_BLACK, A_BOLD, A_BOLD},
    {COLOR_CYAN, COLOR_BLACK, A_NORMAL, A_NORMAL},
    {COLOR_CYAN, COLOR_BLACK, A_BOLD, A_BOLD},
    {COLOR_RED, COLOR_BLACK, A_NORMAL, A_BOLD},
    {COLOR_WHITE, COLOR_BLACK, A_NORMAL, A_NORMAL},
    {COLOR_WHITE, COLOR_BLUE, A_BOLD, A_BOLD | A_REVERSE},
    {COLOR_RED, COLOR_BLUE, A_BOLD, A_BOLD | A_REVERSE},
    {COLOR_RED, COLOR_BLACK, A_BOLD, A_BOLD},
    {COLOR_WHITE, COLOR_BLACK, A_BOLD, A_BOLD},
    {COLOR_GREEN, COLOR_BLACK, A_BOLD, A_BOLD},
    {COLOR_RED, COLOR_BLACK, A_BOLD, A_BOLD},
    {COLOR_WHITE, COLOR_BLUE, A_BOLD, A_BOLD},
};

constexpr int ESCAPE_TIME = 100;  // milliseconds

// Outside the class, because a signal handler calls `abandon` without having an object.
termios settings_before;
std::string leave_screen;  // what a terminal needs to be told at the end

}  // namespace

Terminal::Terminal(bool colour, bool small) : small_(small) {
  tcgetattr(STDIN_FILENO, &settings_before);
  initscr();
  // Collected in advance, since a crash leaves no time to ask ncurses. It comes after `initscr`,
  // which loads the terminal's description.
  for (const char* capability : {"sgr0", "rmkx", "cnorm", "rmcup"}) {
    const char* const text = tigetstr(capability);
    // A null pointer means that the terminal lacks the capability, and -1 that the name is not
    // that of a string.
    if (text && text != reinterpret_cast<const char*>(-1)) leave_screen += text;
  }
  has_corner_ = tigetflag("xenl") > 0 || tigetflag("am") > 0;
  colour_ = colour && has_colors();
  if (colour_) {
    start_color();
    // Pair 0 is ncurses' own default, so pairs start at 1. A style's number is thus its pair, and
    // one more than its place in LOOKS, which `use` relies on.
    for (short pair = 1; const Look& look : LOOKS) {
      init_pair(pair++, look.colour, look.background);
    }
  }
  curs_set(0);
  cbreak();
  noecho();
  leaveok(stdscr, true);
  start_keys(stdscr, ESCAPE_TIME);
  measure();
}

Terminal::~Terminal() { endwin(); }

void Terminal::abandon() {
  tcsetattr(STDIN_FILENO, TCSANOW, &settings_before);
  (void)!write(STDOUT_FILENO, leave_screen.data(), leave_screen.size());
}

void Terminal::measure() {
  // The small size is fixed whatever the terminal's own, and is just large enough not to beep.
  lines_ = small_ ? 13 : getmaxy(stdscr);
  columns_ = small_ ? 18 : getmaxx(stdscr);
  if (columns_ < 18 || lines_ <= 12) beep();
}

void Terminal::resize() {
  // After a stop ncurses would come back to it with the first key, which it then misreads.
  keypad(stdscr, true);
  winsize size;
  // A size that is unknown or zero leaves the old one in force.
  if (ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) < 0 || size.ws_row == 0 || size.ws_col == 0) return;
  resize_term(std::max<int>(size.ws_row, 2), std::max<int>(size.ws_col, 2));
  measure();
  clearok(stdscr, true);
}

void Terminal::use(Style style) {
  const int pair = static_cast<int>(style);
  const Look& look = LOOKS[pair - 1];
  attr_set(colour_ ? look.attributes : look.without_colour, colour_ ? pair : 0, nullptr);
}

void Terminal::clear() {
  erase();
  use(Style::PLAIN);
  // Writes blanks in the plain style, so that the area has its colours also where nothing is drawn
  // later.
  for (int line = 0; line < lines_; ++line) mvhline(line, 0, ' ', columns_);
}

void Terminal::text(int line, int column, Style style, std::wstring_view text) {
  const int room = columns_ - column;  // ncurses would go on in the next line
  if (room <= 0) return;
  use(style);
  // Counts characters as columns, which holds for decoded text because `decode` lets through just
  // those of width one.
  mvaddnwstr(line, column, text.data(), std::min<int>(text.size(), room));
}

void Terminal::text(int line, int column, Style style, std::string_view text, int width) {
  this->text(line, column, style, decode(text).substr(0, std::max(width, 0)));
}

void Terminal::row(int line, int column, Style style, const cchar_t* glyph, int count) {
  use(style);
  mvhline_set(line, column, glyph, std::min(count, columns_ - column));
}

void Terminal::stack(int line, int column, Style style, const cchar_t* glyph, int count) {
  use(style);
  mvvline_set(line, column, glyph, std::min(count, lines_ - line));
}

void Terminal::show(bool repaint) {
  // Makes the next refresh send the whole screen instead of the differences.
  if (repaint) clearok(stdscr, true);
  refresh();
}

// Gives one character per screen column, so callers can cut and centre by length. Control
// characters and those of double width become '?'.
std::wstring decode(std::string_view text) {
  std::wstring result;
  std::mbstate_t state{};
  while (!text.empty()) {
    wchar_t character;
    const size_t size = std::mbrtowc(&character, text.data(), text.size(), &state);
    // Errors and incomplete characters come back as huge sizes, above the text's own, and a null
    // byte as 0. Each such byte becomes one '?', and decoding starts afresh after it.
    const bool valid = size > 0 && size <= text.size();
    result += valid && wcwidth(character) == 1 ? character : L'?';
    text.remove_prefix(valid ? size : 1);
    if (!valid) state = {};
  }
  return result;
}
