#pragma once

#include <curses.h>

#include <string>
#include <string_view>

/// What a cell is for; it decides on the colours.
enum class Style {
  PLAIN = 1,
  VALUE,
  FRAME,
  COLUMN_FRAME,
  RECORDS,
  RECORDS_NOT,
  LABEL,
  FOCUSED_LABEL,
  FOCUS,
  BAR_LOW,
  BAR_MIDDLE,
  BAR_HIGH,
  TEXT_BOX,
};

/// The terminal while it shows a full-screen program; the object's end restores it. What lies
/// outside its lines and columns is cut off.
class Terminal {
 public:
  /// With `small` only the upper left 18 x 13 cells are used.
  Terminal(bool colour, bool small);
  ~Terminal();
  Terminal(const Terminal&) = delete;
  Terminal& operator=(const Terminal&) = delete;

  int lines() const { return lines_; }
  int columns() const { return columns_; }
  /// False for a terminal that scrolls when something is written there.
  bool has_lower_right_corner() const { return has_corner_; }

  /// Takes over a new size, or the terminal itself after the program was stopped.
  void resize();

  void clear();
  void text(int line, int column, Style style, std::wstring_view text);
  /// Text from outside, cut to `width` cells.
  void text(int line, int column, Style style, std::string_view text, int width);
  /// One of ncurses' line-drawing characters, to the right or down.
  void row(int line, int column, Style style, const cchar_t* glyph, int count = 1);
  void stack(int line, int column, Style style, const cchar_t* glyph, int count);
  /// Shows what was drawn; everything anew where the terminal may show something else.
  void show(bool repaint);

  /// Restores the terminal from a signal handler, when nothing in memory can be relied on.
  static void abandon();

 private:
  void measure();
  void use(Style style);

  bool colour_;
  const bool small_;
  bool has_corner_;
  int lines_, columns_;
};

/// Text in the user's encoding, one character a cell: what can't be shown becomes "?".
std::wstring decode(std::string_view text);
