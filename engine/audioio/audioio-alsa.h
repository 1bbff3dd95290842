#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <vector>

#include "audioio/audio-object.h"
#include "audioio/audioio-device.h"

/// Plays to or records from a sound card, which is named by its numbers. A label with "alsaplugin"
/// in it lets ALSA convert what the card itself can't play. What an overrun has cost a recording
/// becomes silence of the same length, so that everything behind it keeps its time.
class AUDIO_IO_ALSA_PCM : public AUDIO_OBJECT<AUDIO_IO_ALSA_PCM, AUDIO_IO_DEVICE> {
 public:
  static constexpr const char* parameter_list = "label,card,device,subdevice";

  /// Subdevice -1 is any.
  explicit AUDIO_IO_ALSA_PCM(int card = 0, int device = 0, int subdevice = -1);
  ~AUDIO_IO_ALSA_PCM() override;

  std::string name() const override { return "ALSA PCM device"; }
  std::string description() const override {
    return "ALSA PCM devices. Alsa-lib versions 0.9.0 and newer.";
  }
  void set_parameter(int param, std::string value) override;
  std::string get_parameter(int param) const override;

  int supported_io_modes() const override { return io_read | io_write; }
  void open() override;
  void close() override;
  int read_samples(unsigned char* target, int frames) override;
  void write_samples(const unsigned char* source, int frames) override;

  int latency() const override { return buffersize(); }
  int prefill_space() const override;
  int delay() const override;
  int64_t lost_samples() const override { return lost_; }
  void prepare() override;
  void start() override;
  void stop() override;

  /// What snd_pcm_open() takes.
  virtual std::string pcm_name() const;

 private:
  using Clock = std::chrono::steady_clock;

  struct CLOSER {
    void operator()(struct _snd_pcm* pcm) const;
  };

  int pcm_format() const;
  void set_hardware_parameters(_snd_pcm* pcm);
  void set_software_parameters(_snd_pcm* pcm);

  /// Moves so many frames, also when ALSA takes them in parts. Answers how many there were. After
  /// an error the device is closed.
  int transfer(unsigned char* bytes, int frames);
  long transfer_part(unsigned char* bytes, int frames, int done);
  /// Notes how far the card has got, compared with the clock, when so many frames have moved.
  void note_time(long frames);
  /// Puts silence in place of what was lost. Answers how many frames there are then.
  int fill_gap(unsigned char* bytes, int frames, int done);
  /// After it the stream is ready again, or the device closed.
  void handle_xrun();
  void give_up(const std::string& message);

  /// When the cards that play run out of sound and stand still. The last one that was written
  /// counts; 0 when none plays.
  static std::atomic<Clock::time_point> silent_from_;

  std::unique_ptr<_snd_pcm, CLOSER> pcm_;
  int card_, device_, subdevice_;
  unsigned long granted_buffer_ = 0;  ///< frames
  std::vector<void*> channel_pointers_;
  int xruns_ = 0;
  Clock::time_point read_until_;  ///< when the last frame that was read came in
  int64_t gap_ = 0;               ///< frames that were lost and are still to become silence
  Relaxed<int64_t> lost_ = 0;     ///< since open()
  bool restart_pending_ = false;  ///< the next write starts the stream
};

/// The same with any name from ALSA's configuration.
class AUDIO_IO_ALSA_PCM_NAMED : public AUDIO_OBJECT<AUDIO_IO_ALSA_PCM_NAMED, AUDIO_IO_ALSA_PCM> {
 public:
  static constexpr const char* parameter_list = "label,pcm_name";

  AUDIO_IO_ALSA_PCM_NAMED() = default;
  std::string name() const override { return "ALSA named PCM device"; }
  std::string description() const override {
    return "ALSA named PCM device. Library versions 0.6.x and newer.";
  }
  void set_parameter(int param, std::string value) override;
  std::string get_parameter(int param) const override;
  std::string pcm_name() const override { return pcm_name_; }

 private:
  std::string pcm_name_ = "default";
};
