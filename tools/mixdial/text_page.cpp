/*
 * Draws a text in a frame whose lower and right edges serve as scroll bars, and composes the two
 * texts meant for it. A draw splits the text into lines, fits the box to them, moves the kept
 * offsets by the user's step and only then paints, because the lines and the bars depend on the
 * new offsets. The offsets outlive the call and are limited anew in each one, so a shorter text or
 * another terminal size can't leave them beyond the end.
 */
#include "tools/mixdial/text_page.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <optional>
#include <sstream>
#include <vector>

namespace {

/// How much of the text is seen in one direction, and which part, from 0 to 1.
struct View {
  // The defaults stand for a text that fits, for which the bar becomes a plain line.
  float visible = 1, position = 0;
};

/// `room` is one less than what is seen.
View move_view(int& offset, int step, int size, int room) {
  // With 24 lines and a `room` of 12, 13 lines are seen, so the last offset is 24 - 12 - 1 = 11.
  const int wanted = offset + step, last = std::max(size - room - 1, 0);
  offset = std::clamp(wanted, 0, last);
  // Without a step the offset may still be cut, after a resize for example; that happens silently.
  if (step != 0 && offset != wanted) beep();
  // Everything fits. Leaving here also avoids a division by zero below.
  if (last == 0) return {};
  return {static_cast<float>(room) / size, static_cast<float>(offset) / last};
}

/// Calls `draw(cell, glyph)` for each cell of a scroll bar.
template <typename Draw>
void draw_bar(View view, int length, const cchar_t* line, Draw draw) {
  // On a terminal that lacks them, ncurses has a "#" for each.
  const bool has_block = WACS_BLOCK->chars[0] != L'#' || WACS_BOARD->chars[0] != L'#';
  const cchar_t* const thumb = has_block ? WACS_BLOCK : WACS_CKBOARD;
  const cchar_t* const track = has_block ? WACS_CKBOARD : WACS_BLOCK;
  // The thumb covers `size` + 1 cells, so it never disappears. With half the text visible on 13
  // cells, `size` is 6 and 7 cells are lit; at offset 8 of 11 they start at cell 4, and at the end
  // they reach exactly the last cell.
  const int size = static_cast<int>(view.visible * length);
  const int start = std::lround(view.position * (length - size - 1));
  for (int cell = 0; cell < length; ++cell) {
    const bool on_thumb = cell >= start && cell <= start + size;
    draw(cell, view.visible >= 1 ? line : on_thumb ? thumb : track);
  }
}

// No value means that the file can't be opened; an empty file gives an empty string.
std::optional<std::string> read_file(const std::string& name) {
  std::ifstream file("/proc/asound/" + name);
  if (!file) return {};
  std::ostringstream text;
  text << file.rdbuf();
  return text.str();
}

}  // namespace

void TextPage::draw(Terminal& terminal, std::wstring_view title, const std::string& text,
                    Scroll step) {
  // Below 9 lines or 8 columns nothing is drawn and the step is dropped. Beyond that, `rows` and
  // `columns` are at least 1.
  if (terminal.lines() - 6 <= 2 || terminal.columns() - 5 <= 2) return;
  std::vector<std::wstring> lines;
  int longest = 0;
  std::istringstream stream(text);
  for (std::string line; std::getline(stream, line);) {
    // One character per cell after decoding, so a length is also a width on the screen.
    lines.push_back(decode(line));
    longest = std::max<int>(longest, lines.back().size());
  }
  const int count = lines.size();

  // One less than the largest box holds, as move_view() expects.
  const int columns = terminal.columns() - 7, rows = terminal.lines() - 8;
  int left = 2, right = terminal.columns() - 3, top = 4, bottom = terminal.lines() - 2;
  // The box shrinks round a short text and is centred. On 80 columns, `columns` is 73; a longest
  // line of 50 gives left 13 and right 64, with exactly 50 cells between them.
  if (longest < columns) {
    left = (columns - longest) / 2 + 2;
    right = longest + left + 1;
  }
  if (count < rows) {
    top = (rows - count) / 2 + 4;
    bottom = count + top + 1;
  }
  const View across = move_view(offset_.columns, step.columns, longest, columns);
  const View down = move_view(offset_.rows, step.rows, count, rows);

  const int width = right - left - 1, height = bottom - top - 1;
  for (int row = 0; row < height; ++row) {
    const size_t number = offset_.rows + row;
    std::wstring line = number < lines.size() ? lines[number] : L"";
    // A line shorter than the offset becomes empty. The padding then covers what stood in the box
    // before, and a long line is cut.
    line.erase(0, offset_.columns);
    line.resize(width, L' ');
    terminal.text(top + 1 + row, left + 1, Style::TEXT_BOX, line);
  }

  terminal.row(top, left, Style::TEXT_BOX, WACS_ULCORNER);
  terminal.row(top, left + 1, Style::TEXT_BOX, WACS_HLINE, width);
  terminal.row(top, right, Style::TEXT_BOX, WACS_URCORNER);
  terminal.stack(top + 1, left, Style::TEXT_BOX, WACS_VLINE, height);
  terminal.row(bottom, left, Style::TEXT_BOX, WACS_LLCORNER);
  terminal.row(bottom, right, Style::TEXT_BOX, WACS_LRCORNER);
  draw_bar(across, width, WACS_HLINE, [&](int cell, const cchar_t* glyph) {
    terminal.row(bottom, left + 1 + cell, Style::TEXT_BOX, glyph);
  });
  draw_bar(down, height, WACS_VLINE, [&](int cell, const cchar_t* glyph) {
    terminal.row(top + 1 + cell, right, Style::TEXT_BOX, glyph);
  });

  // Centres the title with one cell on each side for the brackets. They need two cells more than
  // the title, so in a narrow box they go first and then the title itself.
  const int size = title.size(), start = left + (width + 1 - size) / 2;
  if (width - 2 >= size) {
    terminal.text(top, start, Style::TEXT_BOX, L"[");
    terminal.text(top, start + size + 1, Style::TEXT_BOX, L"]");
  }
  if (width >= size) terminal.text(top, start + 1, Style::BAR_HIGH, title);
}

std::string help_text() {
  return "\n"
         " Esc     exit mixdial\n"
         " F1      show Help screen\n"
         " F2      show /proc info screen\n"
         " Return  return to main screen\n"
         " Space   toggle Capture facility\n"
         " Tab     toggle ExactMode\n"
         " m M     mute both channels\n"
         " < >     mute left/right channel\n"
         " Up      increase left and right volume\n"
         " Down    decrease left and right volume\n"
         " Right   move (scroll) to the right next channel\n"
         " Left    move (scroll) to the left next channel\n"
         "\n"
         " Mixdial, the workstation's mixer\n"
         " for the sound cards of ALSA\n";
}

std::string proc_text() {
  // Without this file the sound system counts as absent, and one sentence replaces the whole list.
  const auto version = read_file("version");
  if (!version) return " No /proc information available. ";
  std::string text = "\n/proc/asound/version:\n" + std::string(20, '=') + "\n" + *version +
                     read_file("meminfo").value_or("");
  // These get a title even when they are missing, whereas "meminfo" above is simply left out.
  for (const char* name : {"cards", "devices", "oss-devices", "timers", "pcm"}) {
    const std::string title = "/proc/asound/" + std::string(name) + ":";
    text += "\n" + title + "\n" + std::string(title.size(), '=') + "\n" +
            read_file(name).value_or("No information available.\n");
  }
  return text;
}
