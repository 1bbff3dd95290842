#pragma once

#include "tools/vcdmux/input.h"

/// Layer II audio of MPEG-1.
class AudioStream {
 public:
  /// Prints what the first frame says; ends the program when it is no sound that can be used.
  explicit AudioStream(const char* path);

  int kbits() const { return kbits_; }  ///< a second
  size_t read(std::span<uint8_t> bytes) { return input_.read(bytes); }

 private:
  Input input_;
  int kbits_ = 0;
};
