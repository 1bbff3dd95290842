#include "tools/common/keys.h"

#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cwchar>

namespace {

/// Terminals send these also where their descriptions don't name them.
struct {
  const char* sequence;
  int key;
} constexpr KEYS[] = {
    {"\033[A", KEY_UP},     {"\033OA", KEY_UP},     {"\033[B", KEY_DOWN},   {"\033OB", KEY_DOWN},
    {"\033[C", KEY_RIGHT},  {"\033OC", KEY_RIGHT},  {"\033[D", KEY_LEFT},   {"\033OD", KEY_LEFT},
    {"\033[H", KEY_HOME},   {"\033OH", KEY_HOME},   {"\033[1~", KEY_HOME},  {"\033[7~", KEY_HOME},
    {"\033[F", KEY_END},    {"\033OF", KEY_END},    {"\033[4~", KEY_END},   {"\033[8~", KEY_END},
    {"\033[2~", KEY_IC},    {"\033[3~", KEY_DC},    {"\033[5~", KEY_PPAGE}, {"\033[6~", KEY_NPAGE},
    {"\033[Z", KEY_BTAB},   {"\033OM", KEY_ENTER},  {"\033OP", KEY_F(1)},   {"\033[11~", KEY_F(1)},
    {"\033[[A", KEY_F(1)},  {"\033OQ", KEY_F(2)},   {"\033[12~", KEY_F(2)}, {"\033[[B", KEY_F(2)},
    {"\033OR", KEY_F(3)},   {"\033[13~", KEY_F(3)}, {"\033[[C", KEY_F(3)},  {"\033OS", KEY_F(4)},
    {"\033[14~", KEY_F(4)}, {"\033[[D", KEY_F(4)},  {"\033[15~", KEY_F(5)}, {"\033[[E", KEY_F(5)},
    {"\033[17~", KEY_F(6)},
};

constexpr bool is_printable(int key) { return key >= ' ' && key <= '~'; }

int meta(int key) { return META + (key >= 'A' && key <= 'Z' ? key - 'A' + 'a' : key); }

/// The next character, or a key that ncurses has found in several; ERR when none comes in time.
int read_character(WINDOW* window, int milliseconds) {
  static std::mbstate_t begun;  // a character of several bytes
  wtimeout(window, milliseconds);
  int key;
  while ((key = wgetch(window)) != ERR) {
    if (key >= KEY_MIN) {
      if (key == KEY_ENTER) return '\n';
      if (key <= KEY_MAX) return key;
      continue;  // one with Ctrl or Shift: its code would pass for a Meta key
    }
    if (key == '\r') return '\n';
    if (key == '\b' || key == static_cast<unsigned char>(erasechar())) return KEY_BACKSPACE;
    const char byte = static_cast<char>(key);
    wchar_t character = 0;
    size_t size = std::mbrtowc(&character, &byte, 1, &begun);
    if (size == static_cast<size_t>(-1)) {  // The bytes before are wrong, and this one perhaps.
      begun = {};
      size = std::mbrtowc(&character, &byte, 1, &begun);
    }
    if (size == static_cast<size_t>(-1)) begun = {};
    if (size > 1) continue;
    return character < 128 ? character : CHARACTER + character;
  }
  return ERR;
}

}  // namespace

void start_keys(WINDOW* window, int escape_time) {
  keypad(window, true);
  set_escdelay(escape_time);
  for (const auto& [sequence, key] : KEYS) {
    if (key_defined(sequence) == 0) define_key(sequence, key);
  }
  // Where another program has left the mouse on, its numbers would count as keys.
  keyok(KEY_MOUSE, false);
}

int read_key(WINDOW* window) {
  int key = read_character(window, 0);
  while (key == ESCAPE) {
    key = read_character(window, 0);  // ncurses has waited for it
    if (key == ERR) return ESCAPE;
    if (key == ESCAPE) continue;
    if (key == '[' || key == 'O') {
      const int first = key;
      key = read_character(window, get_escdelay());
      if (key == ERR) return meta(first);
      // The last character of a sequence is the first one behind '?'.
      while (first == '[' && key >= ' ' && key <= '?') {
        key = read_character(window, get_escdelay());
      }
      if (!is_printable(key)) continue;  // cut off
    } else if (key < CHARACTER) {
      return meta(key);
    }
    key = read_character(window, 0);
  }
  return key;
}

bool terminal_is_gone() {
  pollfd input = {.fd = STDIN_FILENO, .events = POLLIN, .revents = 0};
  int bytes = 0;
  return poll(&input, 1, 0) == 1 && (ioctl(STDIN_FILENO, FIONREAD, &bytes) != 0 || bytes == 0);
}
