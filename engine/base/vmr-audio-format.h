#pragma once

#include <string>

#include "base/vmr-audio-position.h"

/// How samples look outside the engine: coding, size and byte order of one sample, channels,
/// rate and whether the channels are interleaved.
class VMR_AUDIO_FORMAT : public VMR_SAMPLERATE_AWARE {
 public:
  /// Sample formats. Those without a byte order are native, which is little-endian.
  enum : int {
    sfmt_none,
    sfmt_u8,
    sfmt_s8,
    sfmt_s16,
    sfmt_s16_le,
    sfmt_s16_be,
    sfmt_s24,
    sfmt_s24_le,
    sfmt_s24_be,
    sfmt_s32,
    sfmt_s32_le,
    sfmt_s32_be,
    sfmt_f32,
    sfmt_f32_le,
    sfmt_f32_be,
    sfmt_f64,
    sfmt_f64_le,
    sfmt_f64_be
  };
  enum : int { sc_signed, sc_unsigned, sc_float };
  enum : int { se_native, se_big, se_little };

  /// No sample format, no channels, rate -1 (not set), interleaved.
  VMR_AUDIO_FORMAT() : VMR_SAMPLERATE_AWARE(-1) {}
  VMR_AUDIO_FORMAT(int channels, int rate, int sample_format, bool interleaved);

  int channels() const { return channels_; }
  bool interleaved_channels() const { return interleaved_; }
  int bytes_per_sample() const { return bytes_; }
  int bits() const { return bytes_ * 8; }
  int sample_coding() const { return coding_; }
  /// se_big or se_little.
  int sample_endianness() const { return se_rep; }
  int frame_size() const { return bytes_ * channels_; }
  long bytes_per_second() const { return static_cast<long>(samples_per_second()) * frame_size(); }

  /// Such as "s16_le" or "u8"; "none" without a sample format.
  std::string format_string() const { return format_string(coding_, bytes_, se_rep); }
  /// The format's number, always one with an explicit byte order; sfmt_none for the formats that
  /// have no text of their own (s8 and f64).
  int sample_format() const;
  /// The number of a text such as "s16_le", "s16" or "16". Throws VMR_ERROR for other texts.
  static int parse_sample_format(const std::string& text);

  virtual void set_channels(int channels) { channels_ = channels; }
  /// Throws VMR_ERROR for an unknown number; nothing has changed then.
  virtual void set_sample_format(int number);
  /// Takes over another format through the setters, so derived classes see each change.
  virtual void assign_audio_format(const VMR_AUDIO_FORMAT& format);
  virtual void set_interleaved_channels(bool interleaved) { interleaved_ = interleaved; }

  void set_sample_format_string(const std::string& text);
  /// These two throw VMR_ERROR when the changed format has no text, such as a 16-bit float;
  /// nothing has changed then.
  void set_sample_coding(int coding);
  void set_sample_endianness(int endianness);

  /// The format alone, without the object that has it.
  VMR_AUDIO_FORMAT get_audio_format() const;

 private:
  static std::string format_string(int coding, int bytes, int se_rep);

  bool interleaved_ = true;
  int channels_ = 0;
  int bytes_ = 0;
  int coding_ = sc_unsigned;
  int se_rep = se_little;
};
