#pragma once

#include <memory>
#include <vector>

/// The engine's audio: channels of float samples between -1 and 1, all of one length.
///
/// Storage never shrinks and grows by doubling, so that the audio thread allocates nothing once a
/// buffer has reached its size: reserve lengths, channels and resampling ahead. A buffer belongs to
/// one thread at a time.
class SAMPLE_BUFFER {
 public:
  /// One array per allocated channel. There may be more of them than number_of_channels(). Don't
  /// keep a pointer into one across a call that may grow the buffer.
  std::vector<std::unique_ptr<float[]>> buffer;

  explicit SAMPLE_BUFFER(int length = 0, int channels = 0);
  /// Copies the samples, not the state of the resampler.
  SAMPLE_BUFFER(const SAMPLE_BUFFER& source);
  SAMPLE_BUFFER& operator=(const SAMPLE_BUFFER& source);
  ~SAMPLE_BUFFER();

  int number_of_channels() const { return channel_count_rep; }
  int length_in_samples() const { return buffersize_rep; }

  /// Samples and channels that appear are silent.
  void set_number_of_channels(int count);
  void set_length_in_samples(int length);
  /// Allocate without changing the channel count or the length.
  void reserve_channels(int count);
  void reserve_length_in_samples(int length);
  /// Makes room for all that the other buffer has room for.
  void reserve_like(const SAMPLE_BUFFER& other);

  void silence();
  /// From start_pos up to but without end_pos.
  void silence_range(int start_pos, int end_pos);
  /// Clips every sample to -1..1; one that is not a number becomes -1.
  void limit_values();
  void divide_by(float divisor);

  // The following work on the channels that both buffers have.

  /// Takes the source's length too.
  void copy_matching_channels(const SAMPLE_BUFFER& source);
  /// Copies the source's samples from start_pos up to but without end_pos to to_pos, as far as
  /// both lengths reach.
  void copy_range(const SAMPLE_BUFFER& source, int start_pos, int end_pos, int to_pos);
  /// Mix the source into this buffer, which grows to the source's length when it is shorter.
  void add_buffer(const SAMPLE_BUFFER& source);
  void add_buffer_weighted(const SAMPLE_BUFFER& source, int weight);

  // Bytes from and to the sample formats of VMR_AUDIO_FORMAT that have an explicit byte order.
  // The byte area holds length x channels samples. Every code of 8, 16 and 24 bits survives a
  // copy through the buffer.

  void copy_from_interleaved_bytes(const unsigned char* source, long samples_read,
                                   int sample_format, int channels);
  void copy_from_noninterleaved_bytes(const unsigned char* source, long samples_read,
                                      int sample_format, int channels);
  void copy_to_interleaved_bytes(unsigned char* target, int sample_format, int chcount);
  void copy_to_noninterleaved_bytes(unsigned char* target, int sample_format, int chcount);
  /// One sample at `offset`, which advances by the sample's size.
  static void decode_sample(const unsigned char* source, long& offset, float* channel, long index,
                            int sample_format);
  static void encode_sample(unsigned char* target, long& offset, float sample, int sample_format);

  /// While set, growing beyond the allocated storage gives a contract warning.
  void set_rt_lock(bool locked);
  /// Held by whoever gives pointers into `buffer` to outside code.
  void acquire_pointer_lock();
  void release_pointer_lock();

  /// 0 to 100: below 6 linear interpolation, up to 75 a medium and above a best sinc converter.
  void set_resample_quality(int quality);
  int resample_quality() const;
  /// Allocates what later calls with these rates, up to the present length and channel count,
  /// need. Set the quality before.
  void prepare_resampling(int from_rate, int to_rate);
  /// Convert the buffer in place; the length becomes about length x to / from. Successive calls
  /// continue one stream.
  void resample(int from_rate, int to_rate);
  void resample_with_libsamplerate(int from_rate, int to_rate);
  void resample_with_interpolation(int from_rate, int to_rate);
  /// Interpolates each buffer for itself.
  void resample_without_memory(int from_rate, int to_rate);
  /// The next call begins a new stream.
  void restart_resampling();

 private:
  struct IMPL;

  void reserve(int samples);
  int begin_resampling(int from_rate, int to_rate);
  void import_bytes(const unsigned char* source, long samples, int sample_format, int channels,
                    bool interleaved);
  void export_bytes(unsigned char* target, int sample_format, int channels, bool interleaved);

  int channel_count_rep = 0;
  int buffersize_rep = 0;
  int reserved_samples_rep = 0;
  std::unique_ptr<IMPL> impl_repp;
};

/// Walks all samples of a buffer, channel after channel:
/// for (i.begin(); !i.end(); i.next()) i.current() *= gain;
class SAMPLE_ITERATOR {
 public:
  void init(SAMPLE_BUFFER* sbuf) { buffer_ = sbuf; }

  void begin() {
    index_ = 0;
    channel_ = buffer_->length_in_samples() == 0 ? buffer_->number_of_channels() : 0;
  }
  void next() {
    if (++index_ >= buffer_->length_in_samples()) {
      index_ = 0;
      ++channel_;
    }
  }
  bool end() const { return channel_ >= buffer_->number_of_channels(); }

  float& current() const { return buffer_->buffer[channel_][index_]; }
  int channel() const { return channel_; }

 private:
  SAMPLE_BUFFER* buffer_ = nullptr;
  int index_ = 0;
  int channel_ = 0;
};

using SAMPLE_ITERATOR_B = SAMPLE_ITERATOR;

/// Walks the samples of one channel.
class SAMPLE_CHANNEL_ITERATOR {
 public:
  void init(SAMPLE_BUFFER* sbuf) { buffer_ = sbuf; }

  void begin(int channel) {
    index_ = 0;
    channel_ = channel;
  }
  void next() { ++index_; }
  bool end() const { return index_ >= buffer_->length_in_samples(); }

  float& current() const { return buffer_->buffer[channel_][index_]; }
  int channel() const { return channel_; }

 private:
  SAMPLE_BUFFER* buffer_ = nullptr;
  int index_ = 0;
  int channel_ = 0;
};
