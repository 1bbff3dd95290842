#include "operators/volume-analyze-controller.h"

#include "operators/audiofx.h"

std::span<const PARAMETER<VOLUME_ANALYZE_CONTROLLER>> VOLUME_ANALYZE_CONTROLLER::parameters() {
  using E = VOLUME_ANALYZE_CONTROLLER;
  static constexpr PARAMETER<E> table[] = {
      {"stamp-id", [](const E& e) { return static_cast<float>(e.id()); },
       [](E& e, float value) { e.set_id(whole_number(value)); }},
      plain<&E::rms_toggle_>("rms-toggle"),
  };
  return table;
}

void VOLUME_ANALYZE_CONTROLLER::init() {
  // The size of the stamp isn't known before its first period, when nothing may be allocated.
  stamp_.reserve_channels(16);
  stamp_.reserve_length_in_samples(4096);
}

double VOLUME_ANALYZE_CONTROLLER::value() {
  fetch_stamp(&stamp_);
  return average_level(stamp_, rms_toggle_ != 0);
}
