// Delays, reverbs and what is made of short modulated delays.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "operators/audiofx.h"
#include "operators/delay-line.h"
#include "operators/osc-sine.h"

/// Groups the effects that remember past samples. Delay times are kept in milliseconds as they were
/// given, and followed by the number of samples that they stand for.
class EFFECT_TIME_BASED : public EFFECT_BASE {
 protected:
  /// At the present rate, from 0 to kLongestDelay; it needn't be whole.
  float in_samples(float milliseconds) const;
};

/// Echoes at multiples of the delay time, each quieter than the one before. The result is stereo.
///
/// Each echo has a delay line of its own and sounds once that is full, also after the delay time
/// was changed.
class EFFECT_DELAY : public PARAMETERS<EFFECT_DELAY, EFFECT_TIME_BASED> {
 public:
  explicit EFFECT_DELAY(float delay_time = 100, int surround_mode = 0, int number_of_delays = 1,
                        float mix = 50, float feedback = 100) {
    set_parameters({delay_time, static_cast<float>(surround_mode),
                    static_cast<float>(number_of_delays), mix, feedback});
  }
  static std::span<const PARAMETER<EFFECT_DELAY>> parameters();

  std::string name() const override { return "Delay"; }
  void init(SAMPLE_BUFFER* sbuf) override;
  void process() override;
  int output_channels(int) const override { return 2; }
  void make_room(int param, float value) override;
  void forget_sound() override;

 private:
  void set_delay_time(float milliseconds);
  void set_number_of_delays(float count);
  /// Makes lines for that time. Answers how many of them the memory limit allows.
  int reserve(float delay_time);
  void prepare_lines();

  float delay_time_ = 0;  // ms
  float dtime_ = 0;       // samples
  /// 0: as they are, 1: left and right crossed, 2: the mono sum, left and right in turn; any other:
  /// silent.
  float surround_mode_ = 0;
  int number_of_delays_ = 1;
  float mix_ = 0;
  float feedback_ = 1;
  int taps_ = 0;  // the delays that sound
  int room_ = 0;  // there are lines for so many at least
  /// Left and right. Those behind the taps are empty.
  std::vector<DELAY_LINE<float>> lines_[2];
};

/// Equally loud echoes at multiples of the delay time, on every channel.
class EFFECT_MULTITAP_DELAY : public PARAMETERS<EFFECT_MULTITAP_DELAY, EFFECT_TIME_BASED> {
 public:
  explicit EFFECT_MULTITAP_DELAY(float delay_time = 100, int number_of_delays = 1, float mix = 50) {
    set_parameters({delay_time, static_cast<float>(number_of_delays), mix});
  }
  static std::span<const PARAMETER<EFFECT_MULTITAP_DELAY>> parameters();

  std::string name() const override { return "Multitap delay"; }
  void init(SAMPLE_BUFFER* sbuf) override;
  void process() override;
  void make_room(int param, float value) override;
  void forget_sound() override { reset(); }

 private:
  int in_samples(float delay_time, int number_of_delays) const;
  /// Starts again from silence.
  void reset();
  void change(float delay_time, int number_of_delays);

  float delay_time_ = 0;  // ms
  int dtime_ = 0;         // samples
  int number_of_delays_ = 1;
  float mix_ = 0;
  std::vector<std::vector<float>> rings_;
  size_t position_ = 0;  // in the rings
  int64_t written_ = 0;  // samples since the last reset
};

/// Base of the effects with one delay line that serves both channels. The result is stereo.
template <typename T>
class ONE_LINE_EFFECT : public EFFECT_TIME_BASED {
 public:
  void init(SAMPLE_BUFFER* sbuf) override;
  int output_channels(int) const override { return 2; }
  void make_room(int param, float value) override;
  void forget_sound() override { line_.cut(0); }

 protected:
  void set_delay_time(float milliseconds);

  float delay_time_ = 0;  // ms
  float dtime_ = 0;       // samples
  DELAY_LINE<T> line_;
};

struct STEREO_SAMPLE {
  float left = 0, right = 0;
};

/// The mono mix on the left, and the same delayed on the right.
class EFFECT_FAKE_STEREO : public PARAMETERS<EFFECT_FAKE_STEREO, ONE_LINE_EFFECT<float>> {
 public:
  explicit EFFECT_FAKE_STEREO(float delay_time = 20) { set_parameters({delay_time}); }
  static std::span<const PARAMETER<EFFECT_FAKE_STEREO>> parameters();

  std::string name() const override { return "Fake stereo"; }
  void process() override;
};

/// One echo that is fed back, in each channel or, with the surround mode, from the other one.
class EFFECT_REVERB : public PARAMETERS<EFFECT_REVERB, ONE_LINE_EFFECT<STEREO_SAMPLE>> {
 public:
  explicit EFFECT_REVERB(float delay_time = 20, int surround_mode = 0, float feedback = 50) {
    set_parameters({delay_time, static_cast<float>(surround_mode), feedback});
  }
  static std::span<const PARAMETER<EFFECT_REVERB>> parameters();

  std::string name() const override { return "Reverb"; }
  void process() override;

 private:
  float surround_mode_ = 0;
  float feedback_ = 0;
};

/// Base of the effects that read a short delay line at a place which a sine moves. It moves once a
/// period, by whole samples.
class EFFECT_MODULATING_DELAY : public EFFECT_TIME_BASED {
 public:
  explicit EFFECT_MODULATING_DELAY(float delay_time = 2, int variance = 20, float feedback = 50,
                                   float lfo_frequency = 0.4);
  static std::span<const PARAMETER<EFFECT_MODULATING_DELAY>> parameters();

  void init(SAMPLE_BUFFER* sbuf) override;
  void set_samples_per_second(int rate) override;
  void make_room(int param, float value) override;
  void forget_sound() override;

 protected:
  /// Calls work(sample, delayed, place) for all samples. `place` in the line is for what shall be
  /// delayed; `delayed` is 0 until the line has been filled once.
  template <typename WORK>
  void modulate(WORK work);

  float feedback_ = 0;

 private:
  /// Twice as long as the delay.
  struct RING {
    std::vector<float> samples;
    size_t position = 0;
    bool filled = false;
  };
  /// Half of the line.
  int in_samples(float milliseconds) const;
  void set_delay_time(float milliseconds);
  void reset();

  std::vector<RING> rings_;
  int period_length_ = 0;
  float delay_time_ = 0;  // ms
  int dtime_ = 1;         // samples
  float variance_ = 0;    // samples
  SINE_OSCILLATOR lfo_;
};

/// Feeds its output back.
class EFFECT_FLANGER : public PARAMETERS<EFFECT_FLANGER, EFFECT_MODULATING_DELAY> {
 public:
  using PARAMETERS::PARAMETERS;
  std::string name() const override { return "Flanger"; }
  void process() override;
};

/// Delays its input.
class EFFECT_CHORUS : public PARAMETERS<EFFECT_CHORUS, EFFECT_MODULATING_DELAY> {
 public:
  using PARAMETERS::PARAMETERS;
  std::string name() const override { return "Chorus"; }
  void process() override;
};

/// Feeds its output back with the sign changed.
class EFFECT_PHASER : public PARAMETERS<EFFECT_PHASER, EFFECT_MODULATING_DELAY> {
 public:
  using PARAMETERS::PARAMETERS;
  std::string name() const override { return "Phaser"; }
  void process() override;
};

/// A room: 64 echoes at random distances, filtered and fed back, on every channel. Changing the
/// room size or the feedback, and init(), give new distances.
class ADVANCED_REVERB : public PARAMETERS<ADVANCED_REVERB, EFFECT_TIME_BASED> {
 public:
  explicit ADVANCED_REVERB(float room_size = 10, float feedback = 50, float wet = 50) {
    set_parameters({room_size, feedback, wet});
  }
  static std::span<const PARAMETER<ADVANCED_REVERB>> parameters();

  std::string name() const override { return "Advanced reverb"; }
  void init(SAMPLE_BUFFER* sbuf) override;
  void process() override;
  void forget_sound() override;

 private:
  static constexpr int kTaps = 64;
  static constexpr int kRing = 65536;
  static constexpr int kBlock = 256;

  struct CHANNEL {
    /// The first kBlock samples stand at the end again, so that blocks lie in one piece.
    std::vector<float> ring = std::vector<float>(kRing + kBlock);
    int delays[kTaps] = {};  // below kRing
    float gains[kTaps] = {};
    int shortest = 1;  // delay, but at least 1
    int position = 0;
    float lowpass = 0, average = 0;
  };
  void change(float room_size, float feedback);
  void compute_taps();
  /// At most kBlock samples, and no more than the shortest delay.
  void process_block(CHANNEL& channel, std::span<float> samples) const;

  float room_size_ = 0;
  float feedback_ = 0;  // percent
  float wet_ = 0;
  std::vector<CHANNEL> channels_;
};
