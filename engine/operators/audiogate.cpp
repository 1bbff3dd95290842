/*
 * Each period process() has analyze_buffer() decide about the buffer given to init(), and only
 * then empties it if the gate is shut. One gate decides by a running count of samples, the other
 * by the level it measures. Both carry their state from one buffer to the next until restart().
 */
#include "operators/audiogate.h"

#include "base/vmr-logger.h"
#include "operators/audiofx.h"

constexpr MODULE_LOG Log("audiogate");

void GATE_BASE::process() {
  analyze_buffer(sbuf_repp);
  if (!open_) sbuf_repp->set_length_in_samples(0);
}

std::span<const PARAMETER<TIME_CROP_GATE>> TIME_CROP_GATE::parameters() {
  using E = TIME_CROP_GATE;
  static constexpr PARAMETER<E> table[] = {
      {"open-at-sec", [](const E& e) { return e.open_at_; },
       [](E& e, float value) { e.set_open_at(value); }},
      plain<&E::duration_>("duration-sec"),
  };
  return table;
}

void TIME_CROP_GATE::set_open_at(float seconds) {
  if (seconds == open_at_) return;
  open_at_ = seconds;
  elapsed_ = 0;
}

void TIME_CROP_GATE::analyze_buffer(SAMPLE_BUFFER* sbuf) {
  const double now = static_cast<double>(elapsed_) / samples_per_second();
  const double end = double{open_at_} + duration_;
  // The first sample decides for the whole buffer. With open-at 1, duration 2 and 48000 Hz the
  // gate is open from a count of 48000 up to, but not including, 144000.
  set_open(now >= open_at_ && (end == open_at_ || now < end));
  // Counted for a closed gate too: process() empties the buffer only after this, so the full
  // length is still there.
  elapsed_ += sbuf->length_in_samples();
}

std::span<const PARAMETER<THRESHOLD_GATE>> THRESHOLD_GATE::parameters() {
  using E = THRESHOLD_GATE;
  static constexpr PARAMETER<E> table[] = {
      percent<&E::open_level_>("threshold-openlevel-%"),
      percent<&E::close_level_>("threshold-closelevel-%"),
      plain<&E::rms_>("rms-enabled"),
  };
  return table;
}

void THRESHOLD_GATE::analyze_buffer(SAMPLE_BUFFER* sbuf) {
  // Once closed the gate stays so until restart(), and a buffer without samples changes nothing.
  if (closed_ || sbuf->number_of_channels() == 0 || sbuf->length_in_samples() == 0) return;
  const float level = average_level(*sbuf, rms_);
  const char* change = nullptr;
  // Both comparisons are strict, so silence doesn't open a gate whose threshold is 0. One buffer
  // can open or close the gate, not both.
  if (!opened_ && level > open_level_) {
    opened_ = true;
    change = "Threshold gate opened.";
  } else if (opened_ && level < close_level_) {
    closed_ = true;
    change = "Threshold gate closed.";
  }
  if (!change) return;
  set_open(opened_ && !closed_);
  Log(VMR_LOGGER::OBJECTS, change);
}
