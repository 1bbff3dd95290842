#pragma once

#include <string>

#include "audioio/audio-object.h"
#include "audioio/audioio-device.h"

/// A sound card behind an OSS device file, which is the label.
class OSSDEVICE : public AUDIO_OBJECT<OSSDEVICE, AUDIO_IO_DEVICE> {
 public:
  /// With `precise_sample_rates` it opens only when the card runs at exactly the rate asked for.
  explicit OSSDEVICE(const std::string& device = "/dev/dsp", bool precise_sample_rates = false);
  ~OSSDEVICE() override;

  std::string name() const override { return "OSS soundcard device"; }
  std::string description() const override { return "Sound cards with an OSS device file."; }

  int supported_io_modes() const override { return io_read | io_write; }
  void open() override;
  void close() override;
  int read_samples(unsigned char* target, int frames) override;
  void write_samples(const unsigned char* source, int frames) override;

  int latency() const override { return buffersize(); }
  int prefill_space() const override;
  int delay() const override;
  void prepare() override;
  void start() override;
  void stop() override;

 private:
  void configure();
  /// Lets the card run, or holds it.
  void trigger(bool on);
  /// Moves so many frames, also when the card takes them in parts. After an error the device is
  /// closed.
  template <typename Byte, typename Call>
  int transfer(Byte* bytes, int frames, Call call);

  const bool precise_sample_rates_;
  int descriptor_ = -1;
};
