#pragma once

#include "base/samplebuffer.h"
#include "operators/audio-stamp.h"
#include "operators/controller-source.h"
#include "operators/parameter-table.h"

/// Base of the sources that follow the audio at some other point of the chain setup.
class AUDIO_STAMP_CONTROLLER : public CONTROLLER_SOURCE, public AUDIO_STAMP_CLIENT {};

/// The level of an audio stamp: mean of the absolute values, or root of the mean square.
class VOLUME_ANALYZE_CONTROLLER
    : public PARAMETERS<VOLUME_ANALYZE_CONTROLLER, AUDIO_STAMP_CONTROLLER> {
 public:
  static std::span<const PARAMETER<VOLUME_ANALYZE_CONTROLLER>> parameters();

  std::string name() const override { return "Volume analyze controller"; }
  VOLUME_ANALYZE_CONTROLLER* clone() const override { return nullptr; }
  void init() override;
  double value() override;

 private:
  float rms_toggle_ = 0;
  SAMPLE_BUFFER stamp_;
};
