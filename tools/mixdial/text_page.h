#pragma once

#include <string>

#include "tools/mixdial/controls.h"
#include "tools/mixdial/terminal.h"

/// A text in a box with scroll bars, which keeps its place while other pages are shown.
class TextPage {
 public:
  /// After the user's step through the text; a beep says that it led past an end.
  void draw(Terminal& terminal, std::wstring_view title, const std::string& text, Scroll step);

 private:
  Scroll offset_;
};

std::string help_text();
/// What the card's driver tells of itself.
std::string proc_text();
