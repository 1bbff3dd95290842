#pragma once

#include "base/samplebuffer.h"
#include "qzemptychainoperator.h"
#include "qzvumeter.h"

/// Shows what passes through its chain on a level meter. The audio stays as it is.
class QZAudioTrap : public QZEmptyChainOperator {
 public:
  /// The meter must outlive the trap; without one nothing is shown.
  explicit QZAudioTrap(QZVUMeter* meter = nullptr) : meter_(meter) {}

  std::string name() const override { return "Audio trap"; }
  QZAudioTrap* clone() const override { return new QZAudioTrap; }
  QZAudioTrap* new_instance() const override { return new QZAudioTrap; }

  void init(SAMPLE_BUFFER* sbuf) override {
    buffer_ = sbuf;
    if (meter_) meter_->reserve(sbuf->length_in_samples());
  }
  void process() override {
    if (meter_) meter_->dataUpdated(buffer_);
  }

 private:
  QZVUMeter* const meter_;
  const SAMPLE_BUFFER* buffer_ = nullptr;
};
