#pragma once

#include "base/relaxed.h"
#include "base/vmr-audio-position.h"

/// A position with a processing length: where processing stops, or starts again from the beginning.
class VMR_CHAINSETUP_POSITION : public VMR_AUDIO_POSITION {
 public:
  bool is_looping() const { return looping_rep; }
  void set_looping(bool looping) { looping_rep = looping; }

  bool max_length_is_set() const { return max_length_set_rep; }
  /// Meaningful only while it is set.
  int64_t max_length_in_samples() const { return max_length_rep; }
  double max_length_in_seconds() const { return max_seconds_rep; }
  /// Minus one second means that there is no processing length.
  void set_max_length_in_samples(int64_t samples);
  void set_max_length_in_seconds(double seconds);

  /// The processing length keeps its time.
  void set_samples_per_second(int rate) override;

 private:
  RELAXED<bool> looping_rep = false;
  RELAXED<bool> max_length_set_rep = false;
  RELAXED<int64_t> max_length_rep = 0;
  RELAXED<double> max_seconds_rep = 0;  ///< the same as it was given, whatever the rate is
};
