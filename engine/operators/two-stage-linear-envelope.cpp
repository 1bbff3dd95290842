/*
 * An envelope over time whose length is the sum of both stages; setting either stage starts it
 * again from position 0.
 */
#include "operators/two-stage-linear-envelope.h"

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

constexpr MODULE_LOG Log("two-stage-linear-envelope");

std::span<const PARAMETER<TWO_STAGE_LINEAR_ENVELOPE>> TWO_STAGE_LINEAR_ENVELOPE::parameters() {
  using E = TWO_STAGE_LINEAR_ENVELOPE;
  static constexpr PARAMETER<E> table[] = {
      plain<&E::first_stage_, &E::restart>("1st-stage-sec"),
      plain<&E::second_stage_, &E::restart>("2nd-stage-sec"),
  };
  return table;
}

void TWO_STAGE_LINEAR_ENVELOPE::restart() {
  set_length_in_seconds(first_stage_ + second_stage_);
  set_position_in_samples(0);
}

void TWO_STAGE_LINEAR_ENVELOPE::init() {
  Log(VMR_LOGGER::OBJECTS, "Envelope initialized: 1.", first_stage_, "- 2.", second_stage_);
}

double TWO_STAGE_LINEAR_ENVELOPE::value() {
  const double rise = position_in_seconds() - first_stage_;
  // With stages of 1 and 2 s, position 2 s gives a rise of 1 and the value 0.5. A second stage of
  // 0 is never divided by.
  if (rise <= 0) return 0;
  return rise < second_stage_ ? rise / second_stage_ : 1;
}
