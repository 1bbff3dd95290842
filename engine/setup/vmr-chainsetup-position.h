#pragma once

#include <algorithm>
#include <cstdint>

#include "base/vmr-audio-position.h"
#include "basics/relaxed.h"

/// A position with a processing length: where processing stops, or starts again from the beginning.
class VMR_CHAINSETUP_POSITION : public VMR_AUDIO_POSITION {
 public:
  bool is_looping() const { return looping_rep; }
  void set_looping(bool looping) { looping_rep = looping; }

  bool max_length_is_set() const { return max_length_set_rep; }
  /// Meaningful only while it is set.
  int64_t max_length_in_samples() const { return max_length_rep; }
  double max_length_in_seconds() const { return max_seconds_rep; }
  /// A length that makes sense to these: minus one second means that there is no processing length.
  static bool is_possible_length(double seconds) { return seconds >= 0 || seconds == -1; }
  void set_max_length_in_samples(int64_t samples);
  void set_max_length_in_seconds(double seconds);

  /// In samples: the processing length or, when none is set, the length. 0 when processing doesn't
  /// start again.
  int64_t loop_length() const {
    if (!looping_rep) return 0;
    return max_length_set_rep ? std::max<int64_t>(max_length_rep, 0) : length_in_samples();
  }
  /// The place in the loop that a steadily growing position stands for; the same without a loop.
  int64_t looped(int64_t position) const {
    const int64_t length = loop_length();
    return length > 0 ? position % length : position;
  }

  /// The processing length keeps its time.
  void set_samples_per_second(int rate) override;

 private:
  Relaxed<bool> looping_rep = false;
  Relaxed<bool> max_length_set_rep = false;
  Relaxed<int64_t> max_length_rep = 0;
  Relaxed<double> max_seconds_rep = 0;  ///< the same as it was given, whatever the rate is
};
