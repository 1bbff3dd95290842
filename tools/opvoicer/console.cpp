/*
 * Keeps a curses pad of fixed size as the page: the drawing methods write into it, and `Show`
 * copies as much of it as fits to the terminal. `Start` has to succeed before anything is drawn,
 * and `End` gives the terminal back. Signals stay blocked except while `Key` waits. Their handler
 * sets a flag that is never cleared, and `Key` then answers with `QUIT_KEY`, which ends a question
 * such as `AskFileName` as if it were cancelled.
 */
#include "tools/opvoicer/console.h"

#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <clocale>
#include <csignal>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

namespace {

constexpr int ESCAPE_TIME = 500;  // milliseconds between Escape and its key
// How much of a file's name is shown while it is entered, and in messages.
constexpr int NAME_WIDTH = 76;
constexpr size_t MESSAGE_NAME = 60;

volatile std::sig_atomic_t ending = 0;

std::string Format(const char* format, va_list arguments) {
  char text[512];
  std::vsnprintf(text, sizeof text, format, arguments);
  return text;
}

}  // namespace

// A path of 70 bytes gives 70 - 57 = 13, so three dots and the last 57 bytes make 60. The result
// is shorter when byte 13 lies within a UTF-8 character.
std::string ShortPath(const std::string& path) {
  if (path.size() <= MESSAGE_NAME) return path;
  size_t first = path.size() - (MESSAGE_NAME - 3);
  while ((path[first] & 0xC0) == 0x80) ++first;  // within a character
  return "..." + path.substr(first);
}

bool Console::Start() {
  std::setlocale(LC_CTYPE, "");
  // Where no language was chosen, letters are ASCII; terminals know more than that.
  char bytes[MB_LEN_MAX];
  if (std::wctomb(bytes, L'\u00AB') < 0) std::setlocale(LC_CTYPE, "C.UTF-8");
  // They come only while `Key` waits: none is missed, and none interrupts what saves voices. A
  // window that is closed sends more than one.
  sigset_t signals;
  sigemptyset(&signals);
  struct sigaction action = {};
  action.sa_handler = [](int signal) { ending = ending || signal != SIGWINCH; };
  for (const int signal : {SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGWINCH}) {
    sigaddset(&signals, signal);
    sigaction(signal, &action, nullptr);
  }
  // The mask that was in force before goes into `waiting_mask_`, with which `ppoll` lets these
  // signals in again.
  sigprocmask(SIG_BLOCK, &signals, &waiting_mask_);
  // What can't be written is told by the error alone.
  std::signal(SIGPIPE, SIG_IGN);
  std::signal(SIGXFSZ, SIG_IGN);

  terminal_ = newterm(nullptr, stdout, stdin);
  if (!terminal_) return false;
  cbreak();
  noecho();
  curs_set(0);
  start_color();
  // In the order of `Color`, from `NOTICE` on: the third pair is `TEXT`, white on blue. Pair 0
  // belongs to curses.
  constexpr short PAIRS[][2] = {{COLOR_WHITE, COLOR_YELLOW}, {COLOR_GREEN, COLOR_BLUE},
                                {COLOR_WHITE, COLOR_BLUE},   {COLOR_WHITE, COLOR_CYAN},
                                {COLOR_BLACK, COLOR_GREEN},  {COLOR_WHITE, COLOR_GREEN},
                                {COLOR_GREEN, COLOR_BLUE},   {COLOR_WHITE, COLOR_YELLOW}};
  for (short pair = NOTICE; const auto& [foreground, background] : PAIRS) {
    init_pair(pair++, foreground, background);
  }
  page_ = newpad(ROWS, COLUMNS);
  if (!page_) return false;
  start_keys(page_, ESCAPE_TIME);
  scrollok(page_, TRUE);
  wbkgd(stdscr, COLOR_PAIR(TEXT));
  wbkgd(page_, COLOR_PAIR(TEXT));
  return true;
}

void Console::End() {
  if (!terminal_) return;
  endwin();
  if (page_) delwin(page_);
  delscreen(terminal_);
  terminal_ = nullptr;
}

bool Console::IsEnding() const { return ending; }

void Console::Clear() {
  werase(page_);
  SetColor(TEXT);
}

void Console::MoveTo(int row, int column) { wmove(page_, row, column); }

void Console::SetColor(Color color) { wattrset(page_, COLOR_PAIR(color) | A_BOLD); }

void Console::Print(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  waddstr(page_, Format(format, arguments).c_str());
  va_end(arguments);
}

void Console::Symbol(chtype symbol) { waddch(page_, symbol); }

// Each byte becomes one character, so a name keeps its width. A zero byte can't end the text
// early, since it shows as a dot like the others below 32.
void Console::Name(std::span<const uint8_t> name) {
  std::wstring text;
  for (const uint8_t byte : name) {
    text += byte < 32      ? L'\u00B7'
            : byte >= 128  ? L'\u00AE'
            : byte == '\\' ? L'\u00A5'
            : byte == '~'  ? L'\u00BB'
            : byte == 127  ? L'\u00AB'
                           : static_cast<wchar_t>(byte);
  }
  waddwstr(page_, text.c_str());
}

void Console::Message(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  message_ = Format(format, arguments);
  va_end(arguments);
}

void Console::Show() {
  winsize size;
  if (ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) == 0 && size.ws_row > 0 && size.ws_col > 0 &&
      is_term_resized(size.ws_row, size.ws_col)) {
    resize_term(size.ws_row, size.ws_col);
    wclear(stdscr);
  }
  wnoutrefresh(stdscr);
  // `stdscr` lies behind the page and may just have been cleared. Without this, curses would copy
  // only the changed parts of the page over it.
  touchwin(page_);
  pnoutrefresh(page_, 0, 0, 0, 0, std::min(ROWS, LINES) - 1, std::min(COLUMNS, COLS) - 1);
  doupdate();
}

int Console::Key() {
  if (!message_.empty()) {
    MoveToMessageLine();
    whline(page_, ' ', MESSAGE_WIDTH);
    waddstr(page_, message_.c_str());
    message_.clear();
  }
  Show();
  int key;
  while ((key = read_key(page_)) == ERR) {
    if (terminal_is_gone()) ending = 1;
    if (ending) return QUIT_KEY;
    pollfd input = {.fd = STDIN_FILENO, .events = POLLIN, .revents = 0};
    // The signals are let in only for the wait, in one step: one that came after `ending` was
    // tested is still pending and ends the wait at once.
    ppoll(&input, 1, nullptr, &waiting_mask_);
    Show();
  }
  return key;
}

void Console::PressAnyKey() {
  int row, column;
  getyx(page_, row, column);
  SetColor(NOTICE);
  Print(" Press Any Key to Continue... ");
  Key();
  SetColor(TEXT);
  // The whole row goes, with whatever the caller had printed before the prompt.
  MoveTo(row, 0);
  wclrtoeol(page_);
}

std::optional<std::string> Console::AskFileName(const char* title) {
  Print(" %s\n\n Enter filename:\n > ", title);
  int row, column;
  getyx(page_, row, column);
  curs_set(1);
  std::wstring name;
  int key;
  while ((key = Key()) != '\n' && key != ESCAPE && key != QUIT_KEY) {
    if (key == KEY_BACKSPACE) {
      if (!name.empty()) name.pop_back();
    } else if ((key >= ' ' && key < 127) || key >= CHARACTER) {
      name += static_cast<wchar_t>(key >= CHARACTER ? key - CHARACTER : key);
    }
    size_t first = name.size();  // that is shown
    // Counts back from the end: of 100 narrow characters the 77th would exceed 76, so `first`
    // stops at 24. With the prompt's three columns this leaves the last of 80 for the cursor.
    for (int width = 0; first > 0; --first) {
      width += std::max(wcwidth(name[first - 1]), 0);
      if (width > NAME_WIDTH) break;
    }
    MoveTo(row, column);
    wclrtoeol(page_);
    waddwstr(page_, &name[first]);
  }
  curs_set(0);
  std::string bytes(name.size() * MB_CUR_MAX, '\0');
  const size_t length = std::wcstombs(bytes.data(), name.c_str(), bytes.size());
  // An empty name, a cancelled question and a name that the locale can't express all give nothing.
  if (key != '\n' || length == 0 || length == static_cast<size_t>(-1)) return {};
  bytes.resize(length);
  return bytes;
}
