/*
 * Composes one picture of the whole program: card and chip names, the page that the user is on,
 * and the frame with the title. `Screen::draw` starts from a cleared screen and sends the result
 * to the terminal in its last step.
 */
#include "tools/mixdial/screen.h"

#include <utility>

void Screen::draw(const Mixer& mixer, Controls& controls) {
  terminal_.clear();
  const int width = terminal_.columns() - 10;
  terminal_.text(1, 2, Style::FRAME, L"Card: ");
  terminal_.text(1, 8, Style::VALUE, mixer.card_name(), width);
  terminal_.text(2, 2, Style::FRAME, L"Chip: ");
  terminal_.text(2, 8, Style::VALUE, mixer.chip_name(), width);

  // Taken out whatever the page, so that a redraw for another reason does not scroll again.
  const Scroll step = std::exchange(controls.scroll, {});
  if (controls.page == Page::MIXER) {
    mixer_page_.draw(terminal_, mixer, controls.focus);
  } else if (controls.page == Page::HELP) {
    help_page_.draw(terminal_, L"Help", help_text(), step);
  } else {
    proc_page_.draw(terminal_, L"/proc", proc_text(), step);
  }
  // Comes after the page, so that the border covers text that reaches the edge.
  draw_frame();
  terminal_.show(std::exchange(controls.repaint, false));
}

void Screen::draw_frame() {
  const int right = terminal_.columns() - 1, bottom = terminal_.lines() - 1;
  terminal_.stack(1, 0, Style::FRAME, WACS_VLINE, bottom - 1);
  terminal_.stack(1, right, Style::FRAME, WACS_VLINE, bottom - 1);
  terminal_.row(0, 1, Style::FRAME, WACS_HLINE, right - 1);
  terminal_.row(bottom, 1, Style::FRAME, WACS_HLINE, right - 1);
  terminal_.row(0, 0, Style::FRAME, WACS_ULCORNER);
  terminal_.row(0, right, Style::FRAME, WACS_URCORNER);
  terminal_.row(bottom, 0, Style::FRAME, WACS_LLCORNER);
  if (terminal_.has_lower_right_corner()) {
    terminal_.row(bottom, right, Style::FRAME, WACS_LRCORNER);
  } else {
    // Without that corner the frame steps inward around the last cell, which stays unwritten.
    terminal_.row(bottom, right - 1, Style::FRAME, WACS_LRCORNER);
    terminal_.row(bottom - 1, right, Style::FRAME, WACS_LRCORNER);
    terminal_.row(bottom - 1, right - 1, Style::FRAME, WACS_ULCORNER);
  }

  constexpr std::wstring_view TITLE = L"Mixdial v1.00 (Press Escape to quit)";
  const int size = TITLE.size(), start = terminal_.columns() / 2 - size / 2;
  // The title has 36 characters. With its brackets it needs 40 columns so that the corners
  // survive, and without them 38.
  if (terminal_.columns() >= size + 4) {
    terminal_.text(0, start - 1, Style::FRAME, L"[");
    terminal_.text(0, start + size, Style::FRAME, L"]");
  }
  if (terminal_.columns() >= size + 2) terminal_.text(0, start, Style::VALUE, TITLE);
}
