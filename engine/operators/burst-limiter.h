#pragma once

#include <limits>

class SAMPLE_BUFFER;

/// Many filters of others burst when a value jumps. From then on this holds an effect a little
/// above the loudest sample that goes in or has come out lately. The limit rises soon, so that a
/// value that is meant to make the sound louder does; while one is drawn to and fro it stays.
class BURST_LIMITER {
 public:
  explicit BURST_LIMITER(int rate = 48000) : rate_(rate) {}

  /// A value was set by hand.
  void expect_burst(bool is_drawn_to_and_fro);
  /// Whether no value is being drawn.
  bool is_at_rest() const;

  /// For each period, with what goes into the effect and then with what has come out.
  void hear_input(const SAMPLE_BUFFER& sound);
  void limit_output(SAMPLE_BUFFER& sound);

 private:
  void turn_down(SAMPLE_BUFFER& sound, float limit);

  static constexpr float kNone = std::numeric_limits<float>::infinity();

  int rate_;
  float input_ = 0;     ///< the loudest sample that goes in, while there is a limit
  float loudness_ = 0;  ///< the loudest sample that has come out lately
  float limit_ = kNone, gain_ = 1;
  float seconds_held_ = kNone;  ///< since a value was set
  bool is_drawn_to_and_fro_ = false;
};
