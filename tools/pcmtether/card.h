#pragma once

#include <alsa/asoundlib.h>

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>

/// One direction of a sound card, with samples of 16 bits, those of a frame side by side. It runs
/// by its own clock from `open_audiofd` to `close`, whether somebody reads and writes or not.
class Card {
 public:
  explicit Card(snd_pcm_stream_t direction) : direction_(direction) {}
  ~Card() { close(); }
  Card(const Card&) = delete;
  Card& operator=(const Card&) = delete;

  /// Unfit is a card that doesn't offer what the settings ask for.
  enum Opening { OPEN, MISSING, UNFIT };

  /// Says what doesn't work; there is no card then.
  Opening open_audiofd(int period, int periods);
  /// Opens a card again that was lost, if it is back and ready. What is in the way is said once.
  void look_for_lost();
  /// ALSA's error number, or 0.
  int close();

  // For the audio thread; none of them waits, and all do nothing without a card.

  /// Frames that were recorded and not yet read, or written and not yet played. Below 0 when there
  /// has been nothing to play for that long. Nothing without a card.
  std::optional<long> delay();
  /// Answers how many frames there were.
  long read(int16_t* samples, long frames);
  void write(const int16_t* samples, long frames);
  /// Moves the place where the next frame is read or written; back when the number is negative.
  void skip(long frames);
  /// Whether the card, which must be there, has fewer periods than these. Then it is away until it
  /// has been opened again with so many.
  bool grow(int periods);

 private:
  Opening open();
  bool set_hwparams();
  bool set_swparams();
  bool start();
  [[gnu::format(printf, 3, 4)]] bool works(int answer, const char* message, ...);
  template <class Step>
  std::optional<long> attempt(Step step);
  bool xrun_recovery(int error);

  const snd_pcm_stream_t direction_;
  int period_ = 0, periods_ = 0;
  long buffer_size_ = 0;
  snd_pcm_t* pcm_ = nullptr;
  std::string complaints_;          // of the last opening
  std::atomic<bool> lost_ = false;  // While it is, `pcm_` is the main thread's.
};
