#pragma once

#include "tools/mixdial/controls.h"
#include "tools/mixdial/mixer_page.h"
#include "tools/mixdial/terminal.h"
#include "tools/mixdial/text_page.h"

/// The program's whole picture.
class Screen {
 public:
  Screen(bool colour, bool small) : terminal_(colour, small) {}

  Terminal& terminal() { return terminal_; }

  /// Draws the page that the user is on, as the mixer is now. The steps that wait in `controls` are
  /// done with then.
  void draw(const Mixer& mixer, Controls& controls);

 private:
  void draw_frame();

  Terminal terminal_;
  MixerPage mixer_page_;
  TextPage help_page_, proc_page_;
};
