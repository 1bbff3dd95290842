#pragma once

#include <memory>
#include <string>

#include "audioio/audioio-device.h"

class AUDIO_IO_JACK_MANAGER;

/// An input or output whose channels are ports of the audio server. The label says what they are
/// connected to: "jack" and "jack_generic" to nothing, "jack_alsa" to the sound card, "jack_auto"
/// to the client that parameter 2 names. For "jack_generic" that is the beginning of the ports'
/// names.
///
/// The manager, with which it must be registered before open(), holds the connection to the server.
class AUDIO_IO_JACK : public AUDIO_IO_DEVICE {
 public:
  AUDIO_IO_JACK();
  ~AUDIO_IO_JACK() override;

  std::string name() const override { return "JACK interface"; }
  std::string parameter_names() const override;
  void set_parameter(int param, std::string value) override;
  std::string get_parameter(int param) const override;
  /// Parameters aren't copied.
  AUDIO_IO_JACK* clone() const override { return new AUDIO_IO_JACK(); }
  AUDIO_IO_JACK* new_instance() const override { return new AUDIO_IO_JACK(); }
  std::unique_ptr<AUDIO_IO_MANAGER> create_object_manager() const override;

  int supported_io_modes() const override { return io_read | io_write; }
  bool locked_audio_format() const override { return true; }
  void open() override;
  void close() override;
  bool finished() const override;
  /// What is longer than a period is cut.
  void write_buffer(SAMPLE_BUFFER* buffer) override;
  int read_samples(unsigned char* target, int frames) override;
  void write_samples(const unsigned char* source, int frames) override;

  int latency() const override;
  int64_t lost_samples() const override;
  void prepare() override;
  void start() override;
  void stop() override;

  /// Called by the manager; none when the object leaves it.
  void set_manager(AUDIO_IO_JACK_MANAGER* manager, int id);

 private:
  void open_ports();

  AUDIO_IO_JACK_MANAGER* jackmgr_rep = nullptr;
  int myid_rep = 0;
  std::string second_parameter_;
  bool has_cut_ = false;  ///< since open()
};
