#pragma once

#include "tools/mixdial/mixer.h"

enum class Page { MIXER, HELP, PROC };

/// Columns and rows of a text, as an offset into it or a step.
struct Scroll {
  int columns = 0, rows = 0;
};

/// What the user has asked for by keys. Changes and steps wait here until the next drawing carries
/// them out.
struct Controls {
  Page page = Page::MIXER;
  int focus = 0;  ///< the column that changes are for; may lie one outside the mixer's
  Changes changes;
  Scroll scroll;
  bool repaint = false;  ///< everything, since the terminal may show something else

  /// Takes a key as `read_key` names it, on a screen of so many lines. False when the program shall
  /// end.
  bool press(int key, int lines);
};
