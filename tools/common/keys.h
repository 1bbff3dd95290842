// The keys of a terminal, for programs that fill it with ncurses.
#pragma once

#include <curses.h>

// What `read_key` answers besides ASCII characters and the KEY_ codes of <curses.h>.
constexpr int ESCAPE = 27;
/// Escape followed by a key, or Alt with it: META + 'a'. Letters come in lower case.
constexpr int META = 512;
/// Characters behind ASCII: CHARACTER + L'é'.
constexpr int CHARACTER = 0x1000000;

/// To be called before `read_key` for this window. An Escape counts as a key of its own when
/// nothing follows it for so many milliseconds.
void start_keys(WINDOW* window, int escape_time);

/// The next key; ERR when none was pressed. Enter is always '\n'. Keys that nobody knows, wrong
/// bytes, and the marks that terminals put around pasted text are passed over.
int read_key(WINDOW* window);

/// To be asked when there is no key: none will come any more, since the terminal's window was
/// closed, or what was piped into the program is over.
bool terminal_is_gone();
