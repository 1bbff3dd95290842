// Gates let a chain's audio pass or cut it off: a closed gate leaves an empty buffer.
#pragma once

#include <cstdint>
#include <string>

#include "base/samplebuffer.h"
#include "base/vmr-audio-position.h"
#include "operators/parameter-table.h"

class GATE_BASE : public CHAIN_OPERATOR {
 public:
  void init(SAMPLE_BUFFER* sbuf) override { sbuf_repp = sbuf; }
  void process() override;

 protected:
  /// Opens or closes the gate for the buffer that is about to be processed.
  virtual void analyze_buffer(SAMPLE_BUFFER* sbuf) = 0;
  void set_open(bool open) { open_ = open; }

 private:
  bool open_ = false;
  SAMPLE_BUFFER* sbuf_repp = nullptr;
};

/// Open for a while, counted from the start of processing. A duration of 0 has no end.
class TIME_CROP_GATE : public PARAMETERS<TIME_CROP_GATE, GATE_BASE>, public VMR_SAMPLERATE_AWARE {
 public:
  explicit TIME_CROP_GATE(float open_at = 0, float duration = 0) : VMR_SAMPLERATE_AWARE(384000) {
    set_parameters({open_at, duration});
  }
  static std::span<const PARAMETER<TIME_CROP_GATE>> parameters();

  std::string name() const override { return "Time crop gate"; }
  void restart() override { elapsed_ = 0; }

 protected:
  void analyze_buffer(SAMPLE_BUFFER* sbuf) override;

 private:
  /// Another time starts the clock again. The same one doesn't: a chain sets all parameters anew
  /// when an operator is added.
  void set_open_at(float seconds);

  int64_t elapsed_ = 0;  // samples
  float open_at_ = 0, duration_ = 0;
};

/// Opens when the level rises above one threshold, and closes when it then falls below another,
/// until the song begins anew.
class THRESHOLD_GATE : public PARAMETERS<THRESHOLD_GATE, GATE_BASE> {
 public:
  explicit THRESHOLD_GATE(float open_level = 0, float close_level = 0, bool rms = false) {
    set_parameters({open_level, close_level, rms ? 1.0f : 0.0f});
  }
  static std::span<const PARAMETER<THRESHOLD_GATE>> parameters();

  std::string name() const override { return "Threshold gate"; }
  void restart() override {
    opened_ = closed_ = false;
    set_open(false);
  }

 protected:
  void analyze_buffer(SAMPLE_BUFFER* sbuf) override;

 private:
  float open_level_ = 0, close_level_ = 0;
  bool rms_ = false;
  bool opened_ = false, closed_ = false;
};
