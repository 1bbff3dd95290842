// The sound device, and what else all four programs share.
#pragma once

#include <cstddef>

#include "tools/tonsel/wavhdr.h"

/// The exit status of whatever goes wrong.
constexpr int FAILURE = 255;

/// The first output of every run.
void print_banner();
/// "Recording" or "Playing", and what.
void print_params(const char* action, const WavParams& params);
/// Ends the line in which `Dsp::show_time` prints.
void end_time();

/// /dev/dsp, open in one direction.
class Dsp {
 public:
  /// `mode`: O_RDONLY or O_WRONLY. Asks for the format in `params`, which then holds what the
  /// driver granted. See `ready` for success.
  Dsp(int mode, WavParams& params);
  ~Dsp();
  Dsp(const Dsp&) = delete;
  Dsp& operator=(const Dsp&) = delete;

  bool ready() const { return block_ > 0; }
  int descriptor() const { return descriptor_; }
  /// The driver's, in bytes.
  size_t block() const { return block_; }

  /// Prints how much the device has recorded or played.
  void show_time(const WavParams& params) const;

 private:
  bool set_up(WavParams& params);

  int mode_, descriptor_;
  int block_ = 0;
};
