#pragma once

#include "tools/mixdial/mixer.h"
#include "tools/mixdial/terminal.h"

/// The mixer's columns with their bars and marks. Those that fit are shown, the focused one always
/// among them.
class MixerPage {
 public:
  void draw(Terminal& terminal, const Mixer& mixer, int focus);

 private:
  int first_ = 0;  // column that is shown
};
