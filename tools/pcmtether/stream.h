#pragma once

#include <samplerate.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "tools/pcmtether/card.h"
#include "tools/pcmtether/dynamic_jack.h"

/// One direction between the audio server and a sound card with a clock of its own. The sound is
/// made a little longer or shorter all the time, so that the card's buffer never runs full or
/// empty.
class Stream {
 public:
  /// Without a card, the direction is silent.
  Card::Opening open_card() { return card_.open_audiofd(period_size_, num_periods_); }
  /// ALSA's error number, or 0.
  int close_card() { return card_.close(); }

  /// To be called now and then: a card may come back.
  void look_for_card() { card_.look_for_lost(); }

 protected:
  /// Registers the ports of a client that isn't active yet.
  Stream(jack_client_t* client, bool capture);

  // For the audio thread:

  float* port_buffer(size_t channel, jack_nframes_t frames) const;
  /// The card's delay, or nothing while it is away, as for a moment when the server's period needs
  /// another buffer.
  std::optional<long> card_delay(jack_nframes_t frames);
  /// Whether the delay must be set right at once: it's too far off, or the card has just started.
  bool must_jump(long offset);
  /// Moves the ratio a little towards the one that would correct the offset within a period.
  void steer(double ideal, long offset);
  /// False when there was no signal for ten seconds: nothing needs to be converted.
  bool is_awake(bool signal, jack_nframes_t frames);
  /// Rounds the card's frames of a period that isn't converted. In the long run they are as many as
  /// the converter would take or make: the delay and the ratio go on as if it did.
  long whole_frames(double frames);
  /// Converts frames of `input_` from `used` on to frames of `output_` from `made` on, and moves
  /// both numbers on. It gets to a new ratio in `out_frames` frames. False when nothing happened.
  bool resample(long& used, long in_frames, long& made, long out_frames);
  /// The converter always holds some frames back, which come first when it goes on. From now on
  /// they are the last ones before `end` in `input_`.
  void fill_converter(long end);
  /// To be called while there is no card: when one comes back, it begins with silence.
  void await_card();

  /// What follows from the server's period.
  void plan_delay(jack_nframes_t frames);

  const bool capture_;
  Card card_;
  std::vector<jack_port_t*> ports_;

  const jack_nframes_t jack_sample_rate_;
  const double card_frames_;  // in the time of one of the server's
  const int period_size_;
  const jack_nframes_t first_period_;  // the server's
  int num_periods_;
  long target_delay_, max_diff_;

  struct ConverterFreer {
    void operator()(SRC_STATE* converter) const { src_delete(converter); }
  };
  const std::unique_ptr<SRC_STATE, ConverterFreer> converter_;
  const double nominal_factor_;  // frames that the converter makes of one
  double resample_factor_ = nominal_factor_;
  bool settled_ = false;  // the delay was right once
  uint64_t silence_ = 0;  // frames since the last period with a signal
  double rest_ = 0;       // the part of a frame that `whole_frames` has left

  // Frames with all their channels.
  long most_frames_;
  std::vector<float> input_, output_;
  std::vector<int16_t> samples_;
};

/// From the card to the server.
class Capture : public Stream {
 public:
  explicit Capture(jack_client_t* client) : Stream(client, true) {}

  void process_capture(jack_nframes_t frames);

 private:
  /// Answers how many frames are in `output_`.
  long record(jack_nframes_t frames, long delay);

  long pending_ = 0;  // frames in `input_` that the converter didn't need yet
};

/// From the server to the card.
class Playback : public Stream {
 public:
  explicit Playback(jack_client_t* client) : Stream(client, false) {}
  void process_playback(jack_nframes_t frames);

 private:
  void write_silence(long frames);
};
