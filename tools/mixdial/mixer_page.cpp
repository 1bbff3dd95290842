/*
 * Draws the mixer page: the focused item's full name, then as many columns as fit, spread evenly
 * over the width. `MixerPage::draw` works out the layout from the terminal's size, moves the
 * visible range just far enough to hold the focus, and reads each visible column's levels afresh.
 * `ColumnDrawing` then places the parts relative to the column's left edge and its label line.
 * `first_` is the one thing kept between drawings.
 */
#include "tools/mixdial/mixer_page.h"

#include <algorithm>

namespace {

constexpr int WIDTH = 9;        // of a column
constexpr int LABEL_WIDTH = 8;  // and of an item's name

// 24 lines give 10 + 4 / 2 = 12 and 13 lines give 3. Both formulas give 10 around 20 lines, so the
// bars do not jump there.
int bar_height(int lines) {
  if (lines <= 10) return 1;
  return lines <= 20 ? lines - 10 : 10 + (lines - 20) / 2;
}

std::wstring label(const std::string& text) {
  std::wstring label = decode(text).substr(0, LABEL_WIDTH);
  // The left margin is rounded down and the right one takes the rest: "PCM" gets two spaces before
  // it and three after.
  label.insert(0, (LABEL_WIDTH - label.size()) / 2, L' ');
  label.resize(LABEL_WIDTH, L' ');
  return label;
}

/// The column's lines, from the bottom up: label, percentages, the bars in their frame, marks.
struct ColumnDrawing {
  // The frame stands at x + 2 and x + 5 with the two bars between them; the capture letters go
  // outside it, at x + 1 and x + 6.
  Terminal& terminal;
  const int x, bottom, height;

  void draw_items(const Levels& levels) {
    for (int i = 0; i < 2; ++i) {
      const std::wstring item = decode(levels.items[i]).substr(0, LABEL_WIDTH);
      terminal.text(bottom - 6 + 2 * i, x + (LABEL_WIDTH - item.size()) / 2, Style::VALUE, item);
    }
  }

  void draw_percentages(const Levels& levels) {
    const std::wstring left = std::to_wstring(levels.percent[0]);
    // Right-aligned against the "<>", so "100" starts at x and "5" at x + 2.
    terminal.text(bottom - 1, x + 3 - left.size(), Style::VALUE, left);
    terminal.text(bottom - 1, x + 3, Style::COLUMN_FRAME, L"<>");
    terminal.text(bottom - 1, x + 5, Style::VALUE, std::to_wstring(levels.percent[1]));
  }

  void draw_bars(const Levels& levels) {
    terminal.row(bottom - 2, x + 2, Style::COLUMN_FRAME, WACS_LLCORNER);
    terminal.row(bottom - 2, x + 3, Style::COLUMN_FRAME, WACS_HLINE, 2);
    terminal.row(bottom - 2, x + 5, Style::COLUMN_FRAME, WACS_LRCORNER);
    for (int cell = 0; cell < height; ++cell) {
      const int y = bottom - 3 - cell;
      terminal.row(y, x + 2, Style::COLUMN_FRAME, WACS_VLINE);
      terminal.row(y, x + 5, Style::COLUMN_FRAME, WACS_VLINE);
      // The colour belongs to the cell's height, not to the level. With 10 cells, the lowest three
      // are low, the next four middle and the top three high.
      const Style style = (cell + 1) * 10 >= height * 8   ? Style::BAR_HIGH
                          : (cell + 1) * 10 >= height * 4 ? Style::BAR_MIDDLE
                                                          : Style::BAR_LOW;
      for (int i = 0; i < 2; ++i) {
        // A cell is filled as soon as the level passes its lower edge: with 10 cells, 35 percent
        // fills four and 1 percent fills one, while 0 leaves the bar empty.
        if (cell * 100 / height < levels.percent[i]) terminal.row(y, x + 3 + i, style, WACS_BLOCK);
      }
    }
  }

  void draw_switches(const Levels& levels) {
    const int y = bottom - 3 - height;
    terminal.row(y, x + 2, Style::COLUMN_FRAME, WACS_ULCORNER);
    terminal.row(y, x + 3, Style::COLUMN_FRAME, WACS_HLINE, 2);
    terminal.row(y, x + 5, Style::COLUMN_FRAME, WACS_URCORNER);
    for (int i = 0; i < 2; ++i) {
      if (levels.sounds && !(*levels.sounds)[i]) {
        // Replaces the piece of the upper border above the muted channel's bar, so the border must
        // be drawn first.
        terminal.text(y, x + 3 + i, Style::COLUMN_FRAME, L"M");
      }
    }
    if (!levels.records) return;
    const auto [left, right] = *levels.records;
    if (left) terminal.text(y, x + 1, Style::RECORDS, L"L");
    if (right) terminal.text(y, x + 6, Style::RECORDS, L"R");
    if (left || right) {
      terminal.text(y - 1, x + 1, Style::RECORDS, L"CAPTUR");
    } else {
      terminal.text(y - 1, x + 1, Style::RECORDS_NOT, L"------");
    }
  }
};

}  // namespace

void MixerPage::draw(Terminal& terminal, const Mixer& mixer, int focus) {
  const int lines = terminal.lines(), width = terminal.columns();
  const int count = mixer.columns().size();
  const int visible = std::min(count, std::max((width - 5) / WIDTH, 1));
  // A fraction on purpose, so that spare cells spread over the gaps. A width of 80 fits 8 columns
  // with a gap of 3 / 9, which puts the first at x = 3 and the last at 68.
  const float gap =
      std::max(static_cast<float>(width - 6 - WIDTH * visible + 1) / (visible + 1), 0.0f);
  const int height = bar_height(lines);
  const int bottom = (lines > 20 ? lines : lines + 1) / 2 + height / 2 + 3;

  // Scrolls just when the focus leaves the view: with 8 visible from 0, focus 8 moves the start to
  // 1. The second clamp fills places that would stay empty at the end after the window grows.
  first_ = std::clamp(first_, focus - visible + 1, focus);
  first_ = std::clamp(first_, 0, count - visible);

  terminal.text(3, 2, Style::FRAME, L"Item: ");
  terminal.text(3, 8, Style::VALUE, mixer.name(mixer.columns()[focus]), width - 10);
  for (int i = 0; i < visible; ++i) {
    const int x = static_cast<int>(gap * (i + 1) + WIDTH * i + 3);
    const Column& column = mixer.columns()[first_ + i];
    const Levels levels = mixer.read(column);
    ColumnDrawing drawing{terminal, x, bottom, height};
    if (column.is_choice) {
      drawing.draw_items(levels);
    } else {
      drawing.draw_bars(levels);
      drawing.draw_switches(levels);
      if (column.shows_volume) drawing.draw_percentages(levels);
    }
    const bool focused = first_ + i == focus;
    terminal.text(bottom, x, focused ? Style::FOCUSED_LABEL : Style::LABEL,
                  label(mixer.name(column)));
    if (focused) {
      terminal.text(bottom, x - 1, Style::FOCUS, L"<");
      terminal.text(bottom, x + LABEL_WIDTH, Style::FOCUS, L">");
    }
  }
}
