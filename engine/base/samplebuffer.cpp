/*
 * Keeps float audio in one heap array per channel and grows, mixes, converts and resamples it. The
 * channel count never exceeds the arrays present, and the length never exceeds the reserve, which
 * is the size of each array. A length beyond the reserve goes through reserve(), which replaces
 * the arrays, so pointers into them end there. The resampling calls share begin_resampling(),
 * which sets the new length and prepares what is not there yet; each channel's input is then
 * copied aside and the result written over it.
 */
#include "base/samplebuffer.h"

#include <samplerate.h>

#include <algorithm>
#include <cmath>

#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/sample-conversion.h"
#include "base/vmr-logger.h"

namespace {

constexpr char kUnit[] = "samplebuffer";

struct DeleteConverter {
  void operator()(SRC_STATE* state) const { src_delete(state); }
};

constexpr MODULE_LOG Log(kUnit);

void LogSize(const char* event, int channels, int length) {
  Log(VMR_LOGGER::FUNCTION, "Buffer ", event, ", channels: ", channels,
      ", length-samples: ", length, ".");
}

/// Logs when there is none; the number says where.
const SAMPLE_CONVERTER* Converter(int sample_format, int place) {
  const SAMPLE_CONVERTER* const converter = find_sample_converter(sample_format);
  if (!converter) Log(VMR_LOGGER::INFO, "Unknown sample format! [", place, "].");
  return converter;
}

// A from_rate of 0 gives 1.0, so the length stays as it is instead of a division by zero.
double Ratio(int from_rate, int to_rate) {
  return from_rate == 0 ? 1.0 : static_cast<double>(to_rate) / from_rate;
}

/// Stretches `input` to `output` by linear interpolation, from input sample `first` on. `previous`
/// is the sample before it. What lies before the first output sample stays as it is.
void Interpolate(const float* input, int input_length, int first, float previous, double ratio,
                 float* output, int output_length) {
  // x is the exact output position, here the whole one. With ratio 2, first 0, previous 0, input 3
  // and 5 and room for four, x becomes 2 and three steps give 1, 2, 3; then x is 4, is held to
  // index 3, and 5 goes there.
  double x = 0.0;
  int last_written = first - 1;
  int here = 0;
  for (int i = first; i < input_length; ++i) {
    const float sample = input[i];
    x += ratio;
    if (ratio > 1.0) {
      // Rounding up can pass the end: at ratio 1.5 three input samples fill 4 places, but x ends
      // at 4.5, which gives 5. Late samples land on the last place, with steps at 0.
      here = std::min(static_cast<int>(std::ceil(x)), output_length - 1);
      const int steps = here - last_written;
      for (int k = 1; k < steps; ++k)
        output[last_written + k] = static_cast<float>(
            previous + (static_cast<double>(sample) - previous) * k * (1.0 / steps));
      output[here] = sample;
    } else if (x >= here + 1) {
      // Up to ratio 1 nothing is blended: a sample is taken when x reaches the next place, and the
      // others are dropped. With ratio 0.5 and first 1, samples 2 and 4 of six go to places 1 and
      // 2.
      if (here + 1 >= output_length) return;
      output[++here] = sample;
    }
    last_written = here;
    previous = sample;
  }
}

}  // namespace

struct SAMPLE_BUFFER::IMPL {
  bool rt_lock_rep = false;
  // Counts holders, so locks may nest. While it is above 0 the arrays must stay where they are.
  int lockref_rep = 0;
  int quality = 50;
  /// One channel's input while it is resampled, as long as a channel's array.
  std::unique_ptr<float[]> old_buffer_repp;
  /// Each channel's last input sample.
  std::vector<float> resample_memory;
  // One single-channel converter per channel, since each keeps the filter history of its own
  // stream between calls.
  std::vector<std::unique_ptr<SRC_STATE, DeleteConverter>> src_state_rep;
};

SAMPLE_BUFFER::SAMPLE_BUFFER(int length, int channels) : impl_repp(std::make_unique<IMPL>()) {
  DBC_REQUIRE(length >= 0, "buffersize >= 0");
  DBC_REQUIRE(channels >= 0, "channels >= 0");
  buffersize_rep = reserved_samples_rep = std::max(length, 0);
  channel_count_rep = std::max(channels, 0);
  for (int c = 0; c < channel_count_rep; ++c)
    buffer.push_back(std::make_unique<float[]>(reserved_samples_rep));
  LogSize("created", channel_count_rep, buffersize_rep);
}

// Takes only the channels in use and a reserve no larger than the length; reserve_like() is there
// for the spare room. The new IMPL has no locks, no converters and quality 50, whatever the source
// has.
SAMPLE_BUFFER::SAMPLE_BUFFER(const SAMPLE_BUFFER& source)
    : channel_count_rep(source.channel_count_rep),
      buffersize_rep(source.buffersize_rep),
      reserved_samples_rep(source.buffersize_rep),
      impl_repp(std::make_unique<IMPL>()) {
  for (int c = 0; c < channel_count_rep; ++c) {
    buffer.push_back(std::make_unique<float[]>(reserved_samples_rep));
    std::copy_n(source.buffer[c].get(), buffersize_rep, buffer[c].get());
  }
  LogSize("copy-constructed", channel_count_rep, buffersize_rep);
}

SAMPLE_BUFFER& SAMPLE_BUFFER::operator=(const SAMPLE_BUFFER& source) {
  if (this == &source) return *this;
  // The last samples for interpolation come along, but quality, locks and converters remain those
  // of this buffer.
  impl_repp->resample_memory = source.impl_repp->resample_memory;
  if (reserved_samples_rep < source.buffersize_rep || buffer.size() != source.buffer.size()) {
    // reserve() copies buffersize_rep samples out of every array, and those that resize() adds are
    // still null. A length of 0 makes it copy nothing, and the samples are replaced below anyway.
    buffersize_rep = 0;
    buffer.resize(source.buffer.size());
    reserve(std::max(reserved_samples_rep, source.buffersize_rep));
  }
  buffersize_rep = source.buffersize_rep;
  channel_count_rep = source.channel_count_rep;
  for (size_t c = 0; c < buffer.size(); ++c)
    std::copy_n(source.buffer[c].get(), buffersize_rep, buffer[c].get());
  return *this;
}

SAMPLE_BUFFER::~SAMPLE_BUFFER() {
  DBC_CHECK(impl_repp->lockref_rep == 0, "impl_repp->lockref_rep == 0");
}

/// The one place that changes the reserve: everything that must have its size gets it here.
void SAMPLE_BUFFER::reserve(int samples) {
  DBC_CHECK(!impl_repp->rt_lock_rep, "impl_repp->rt_lock_rep != true");
  DBC_CHECK(impl_repp->lockref_rep == 0, "impl_repp->lockref_rep == 0");
  // Only the samples in use move over, and the rest of a new array is zero. The new size must not
  // be below the present length, or the copy would run past the end.
  for (auto& channel : buffer) {
    auto grown = std::make_unique<float[]>(samples);
    std::copy_n(channel.get(), buffersize_rep, grown.get());
    channel = std::move(grown);
  }
  // Input of a full channel must fit here too. The content is not kept, as it matters only within
  // one resampling call.
  if (impl_repp->old_buffer_repp) impl_repp->old_buffer_repp = std::make_unique<float[]>(samples);
  reserved_samples_rep = samples;
}

void SAMPLE_BUFFER::set_number_of_channels(int count) {
  count = std::max(count, 0);
  if (count > static_cast<int>(buffer.size())) {
    DBC_CHECK(!impl_repp->rt_lock_rep, "impl_repp->rt_lock_rep != true");
    while (count > static_cast<int>(buffer.size()))
      buffer.push_back(std::make_unique<float[]>(reserved_samples_rep));
    Log(VMR_LOGGER::FUNCTION, "Increasing channel-count (1).");
  }
  // An array that comes back into use may hold old samples: going from 4 channels to 2 and then 3
  // clears the one at index 2.
  for (int c = channel_count_rep; c < count; ++c)
    std::fill_n(buffer[c].get(), reserved_samples_rep, 0.0f);
  channel_count_rep = count;
}

void SAMPLE_BUFFER::reserve_channels(int count) {
  const int present = channel_count_rep;
  // Taking the larger count keeps the channels in use from being dropped. The old count is put
  // back once the arrays exist.
  set_number_of_channels(std::max(count, present));
  channel_count_rep = present;
}

void SAMPLE_BUFFER::set_length_in_samples(int length) {
  length = std::max(length, 0);
  if (length > reserved_samples_rep) reserve(2 * length);
  // Shortening leaves samples behind the end, so going from 100 to 40 and then to 80 has to clear
  // 40 to 79.
  if (length > buffersize_rep) {
    for (auto& channel : buffer)
      std::fill(channel.get() + buffersize_rep, channel.get() + length, 0.0f);
  }
  buffersize_rep = length;
}

void SAMPLE_BUFFER::reserve_length_in_samples(int length) {
  if (length > reserved_samples_rep) reserve(2 * length);
}

void SAMPLE_BUFFER::reserve_like(const SAMPLE_BUFFER& other) {
  reserve_channels(static_cast<int>(other.buffer.size()));
  if (reserved_samples_rep < other.reserved_samples_rep) reserve(other.reserved_samples_rep);
}

void SAMPLE_BUFFER::silence() { silence_range(0, buffersize_rep); }

void SAMPLE_BUFFER::silence_range(int start_pos, int end_pos) {
  DBC_REQUIRE(start_pos >= 0, "start_pos >= 0");
  DBC_REQUIRE(end_pos >= 0, "end_pos >= 0");
  start_pos = std::max(start_pos, 0);
  end_pos = std::min(end_pos, buffersize_rep);
  if (start_pos >= end_pos) return;
  for (int c = 0; c < channel_count_rep; ++c)
    std::fill(buffer[c].get() + start_pos, buffer[c].get() + end_pos, 0.0f);
}

void SAMPLE_BUFFER::limit_values() {
  for (int c = 0; c < channel_count_rep; ++c) {
    float* const samples = buffer[c].get();
    for (int i = 0; i < buffersize_rep; ++i) samples[i] = clip_sample(samples[i]);
  }
}

void SAMPLE_BUFFER::divide_by(float divisor) {
  const float factor = 1.0f / divisor;
  for (int c = 0; c < channel_count_rep; ++c) {
    float* const samples = buffer[c].get();
    for (int i = 0; i < buffersize_rep; ++i) samples[i] *= factor;
  }
}

void SAMPLE_BUFFER::copy_matching_channels(const SAMPLE_BUFFER& source) {
  set_length_in_samples(source.buffersize_rep);
  const int channels = std::min(channel_count_rep, source.channel_count_rep);
  for (int c = 0; c < channels; ++c)
    std::copy_n(source.buffer[c].get(), buffersize_rep, buffer[c].get());
}

void SAMPLE_BUFFER::copy_range(const SAMPLE_BUFFER& source, int start_pos, int end_pos,
                               int to_pos) {
  DBC_REQUIRE(start_pos <= end_pos, "start_pos <= end_pos");
  DBC_REQUIRE(to_pos < buffersize_rep, "to_pos < length_in_samples()");
  end_pos = std::min(end_pos, source.buffersize_rep);
  // The length of this buffer never changes here. With a source of 10 samples, start 8, end 20 and
  // to_pos 5 in a buffer of 6, the end becomes 10 and the smaller of 2 and 1 is copied: one
  // sample.
  const int count = std::min(end_pos - start_pos, buffersize_rep - to_pos);
  if (count <= 0) return;
  const int channels = std::min(channel_count_rep, source.channel_count_rep);
  for (int c = 0; c < channels; ++c)
    std::copy_n(source.buffer[c].get() + start_pos, count, buffer[c].get() + to_pos);
}

void SAMPLE_BUFFER::add_buffer(const SAMPLE_BUFFER& source) {
  const int length = source.buffersize_rep;
  // The added stretch is silent, so the sum there is the source alone. With a shorter source, the
  // tail of this buffer stays as it is.
  if (buffersize_rep < length) set_length_in_samples(length);
  const int channels = std::min(channel_count_rep, source.channel_count_rep);
  for (int c = 0; c < channels; ++c) {
    float* const to = buffer[c].get();
    const float* const from = source.buffer[c].get();
#pragma GCC unroll 4
    for (int i = 0; i < length; ++i) to[i] += from[i];
  }
}

void SAMPLE_BUFFER::add_buffer_weighted(const SAMPLE_BUFFER& source, int weight) {
  DBC_REQUIRE(weight != 0, "weight != 0");
  // A weight of 4 adds a quarter of each sample, so four buffers mixed into silence give their
  // mean.
  const float factor = 1.0f / static_cast<float>(weight);
  const int length = source.buffersize_rep;
  if (buffersize_rep < length) set_length_in_samples(length);
  const int channels = std::min(channel_count_rep, source.channel_count_rep);
  for (int c = 0; c < channels; ++c) {
    float* const to = buffer[c].get();
    const float* const from = source.buffer[c].get();
#pragma GCC unroll 4
    for (int i = 0; i < length; ++i) to[i] += from[i] * factor;
  }
}

void SAMPLE_BUFFER::import_bytes(const unsigned char* source, long samples, int sample_format,
                                 int channels, bool interleaved) {
  DBC_REQUIRE(source != nullptr, "source != 0");
  DBC_REQUIRE(samples >= 0, "samples_read >= 0");
  // Count and length are set before the checks, so they change even when the source is null or the
  // format unknown. The samples already present then stay, and new ones are silent.
  set_number_of_channels(channels);
  set_length_in_samples(static_cast<int>(samples));
  if (source == nullptr || buffersize_rep == 0) return;
  const SAMPLE_CONVERTER* const converter = Converter(sample_format, 4);
  if (converter == nullptr) return;
  const long stride = interleaved ? channels : 1;
  // Bytes from one channel's first sample to the next one's. For 100 stereo samples of 2 bytes
  // this is 2 with a stride of 2 when interleaved, and 200 with a stride of 1 when not.
  const long next_channel = (interleaved ? 1 : buffersize_rep) * converter->bytes_per_sample;
  for (int c = 0; c < channels; ++c, source += next_channel)
    converter->decode(source, stride, buffer[c].get(), buffersize_rep);
}

void SAMPLE_BUFFER::export_bytes(unsigned char* target, int sample_format, int channels,
                                 bool interleaved) {
  DBC_REQUIRE(target != nullptr, "target != 0");
  DBC_REQUIRE(channels > 0, "chcount > 0");
  // Channels that are missing are added to this buffer itself, as silence. When it has more than
  // asked for, only the first ones are written.
  if (channel_count_rep < channels) set_number_of_channels(channels);
  if (target == nullptr || buffersize_rep == 0) return;
  const SAMPLE_CONVERTER* const converter = Converter(sample_format, 1);
  if (converter == nullptr) return;
  const long stride = interleaved ? channels : 1;
  const long next_channel = (interleaved ? 1 : buffersize_rep) * converter->bytes_per_sample;
  for (int c = 0; c < channels; ++c, target += next_channel)
    converter->encode(buffer[c].get(), target, stride, buffersize_rep);
}

void SAMPLE_BUFFER::copy_from_interleaved_bytes(const unsigned char* source, long samples_read,
                                                int sample_format, int channels) {
  import_bytes(source, samples_read, sample_format, channels, true);
}

void SAMPLE_BUFFER::copy_from_noninterleaved_bytes(const unsigned char* source, long samples_read,
                                                   int sample_format, int channels) {
  import_bytes(source, samples_read, sample_format, channels, false);
}

void SAMPLE_BUFFER::copy_to_interleaved_bytes(unsigned char* target, int sample_format,
                                              int chcount) {
  export_bytes(target, sample_format, chcount, true);
}

void SAMPLE_BUFFER::copy_to_noninterleaved_bytes(unsigned char* target, int sample_format,
                                                 int chcount) {
  export_bytes(target, sample_format, chcount, false);
}

void SAMPLE_BUFFER::decode_sample(const unsigned char* source, long& offset, float* channel,
                                  long index, int sample_format) {
  const SAMPLE_CONVERTER* const converter = Converter(sample_format, 4);
  // With an unknown format the offset does not advance either.
  if (converter == nullptr) return;
  converter->decode(source + offset, 1, channel + index, 1);
  offset += converter->bytes_per_sample;
}

void SAMPLE_BUFFER::encode_sample(unsigned char* target, long& offset, float sample,
                                  int sample_format) {
  const SAMPLE_CONVERTER* const converter = Converter(sample_format, 1);
  if (converter == nullptr) return;
  converter->encode(&sample, target + offset, 1, 1);
  offset += converter->bytes_per_sample;
}

void SAMPLE_BUFFER::set_rt_lock(bool locked) { impl_repp->rt_lock_rep = locked; }

void SAMPLE_BUFFER::acquire_pointer_lock() { ++impl_repp->lockref_rep; }

void SAMPLE_BUFFER::release_pointer_lock() {
  --impl_repp->lockref_rep;
  DBC_ENSURE(impl_repp->lockref_rep >= 0, "impl_repp->lockref_rep >= 0");
}

void SAMPLE_BUFFER::set_resample_quality(int quality) { impl_repp->quality = quality; }

int SAMPLE_BUFFER::resample_quality() const { return impl_repp->quality; }

void SAMPLE_BUFFER::prepare_resampling(int from_rate, int to_rate) {
  Log(VMR_LOGGER::SYSTEM, "Resampler selected: libsamplerate (Secret Rabbit Code).");
  // The 4 is spare room above the computed length: 1024 samples from 44100 to 48000 need 1114 + 4
  // = 1118, and a smaller reserve becomes 2236.
  const int needed = static_cast<int>(Ratio(from_rate, to_rate) * buffersize_rep) + 4;
  if (reserved_samples_rep < needed) reserve(2 * needed);

  auto& converters = impl_repp->src_state_rep;
  // Frees the converters of channels no longer in use. Those that remain keep their history and
  // the quality they were made with, as the loop passes over them.
  converters.resize(channel_count_rep);
  for (auto& converter : converters) {
    if (converter) continue;
    int error = 0;
    converter.reset(src_new(
        impl_repp->quality <= 75 ? SRC_SINC_MEDIUM_QUALITY : SRC_SINC_BEST_QUALITY, 1, &error));
    DBC_CHECK(converter != nullptr, "impl_repp->src_state_rep[c] != 0");
  }

  // Comes after the reserve above, so that it gets the final size; one that was there already has
  // been resized by reserve().
  if (!impl_repp->old_buffer_repp)
    impl_repp->old_buffer_repp = std::make_unique<float[]>(reserved_samples_rep);
  if (static_cast<int>(impl_repp->resample_memory.size()) < channel_count_rep)
    impl_repp->resample_memory.resize(channel_count_rep);
}

void SAMPLE_BUFFER::restart_resampling() {
  for (auto& converter : impl_repp->src_state_rep) src_reset(converter.get());
  std::ranges::fill(impl_repp->resample_memory, 0.0f);
}

/// Sets the length that resampling gives and answers the old one.
int SAMPLE_BUFFER::begin_resampling(int from_rate, int to_rate) {
  const bool prepared = impl_repp->old_buffer_repp &&
                        static_cast<int>(impl_repp->src_state_rep.size()) >= channel_count_rep &&
                        static_cast<int>(impl_repp->resample_memory.size()) >= channel_count_rep;
  DBC_CHECK(prepared, "impl_repp->old_buffer_repp != 0");
  if (!prepared) prepare_resampling(from_rate, to_rate);
  const int old_length = buffersize_rep;
  // The length changes before the callers copy their input. Growing keeps the old samples, and
  // shortening leaves them in the array behind the new end, so old_length samples can still be
  // read. The fraction is dropped: 1114.56 becomes 1114.
  set_length_in_samples(static_cast<int>(old_length * Ratio(from_rate, to_rate)));
  return old_length;
}

void SAMPLE_BUFFER::resample(int from_rate, int to_rate) {
  if (impl_repp->quality < 6)
    resample_with_interpolation(from_rate, to_rate);
  else
    resample_with_libsamplerate(from_rate, to_rate);
}

void SAMPLE_BUFFER::resample_with_libsamplerate(int from_rate, int to_rate) {
  const int old_length = begin_resampling(from_rate, to_rate);
  const double ratio = Ratio(from_rate, to_rate);
  int produced = buffersize_rep;
  for (int c = 0; c < channel_count_rep; ++c) {
    float* const samples = buffer[c].get();
    // libsamplerate refuses input and output that overlap, so the input has to move out of the
    // way.
    std::copy_n(samples, old_length, impl_repp->old_buffer_repp.get());

    SRC_STATE* const converter = impl_repp->src_state_rep[c].get();
    // Makes a new ratio count at once; src_process() alone would glide to it from the last one
    // during the block.
    int ret = src_set_ratio(converter, ratio);
    DBC_CHECK(ret == 0, "ret == 0");
    SRC_DATA params = {};
    params.data_in = impl_repp->old_buffer_repp.get();
    params.input_frames = old_length;
    params.data_out = samples;
    // Offers the whole reserve, because a call may yield somewhat more or less than the computed
    // length. end_of_input stays 0, so the converter keeps its tail for the next call.
    params.output_frames = reserved_samples_rep;
    params.src_ratio = ratio;
    ret = src_process(converter, &params);
    DBC_CHECK(ret == 0, "ret == 0");
    // A failed call counts as nothing produced, and the fill below then silences the channel.
    produced = ret == 0 ? static_cast<int>(params.output_frames_gen) : 0;
    DBC_CHECK(ret != 0 || params.input_frames_used == old_length,
              "std::labs(params.input_frames_used - old_buffer_size) == 0");
    // The old input may lie behind the new samples.
    if (produced < buffersize_rep) std::fill(samples + produced, samples + buffersize_rep, 0.0f);
  }
  // The count of the last channel stands for all, as each got the same input length and ratio.
  // Without channels the computed length remains.
  buffersize_rep = produced;
}

void SAMPLE_BUFFER::resample_with_interpolation(int from_rate, int to_rate) {
  const int old_length = begin_resampling(from_rate, to_rate);
  if (old_length == 0) return;
  const float* const input = impl_repp->old_buffer_repp.get();
  for (int c = 0; c < channel_count_rep; ++c) {
    std::copy_n(buffer[c].get(), old_length, impl_repp->old_buffer_repp.get());
    float& memory = impl_repp->resample_memory[c];
    Interpolate(input, old_length, 0, memory, Ratio(from_rate, to_rate), buffer[c].get(),
                buffersize_rep);
    // Read from the copy, since the channel now holds output. The next call draws its first line
    // from this sample; the return on empty input keeps the index from being -1.
    memory = input[old_length - 1];
  }
}

void SAMPLE_BUFFER::resample_without_memory(int from_rate, int to_rate) {
  const int old_length = begin_resampling(from_rate, to_rate);
  if (old_length == 0) return;
  const float* const input = impl_repp->old_buffer_repp.get();
  for (int c = 0; c < channel_count_rep; ++c) {
    std::copy_n(buffer[c].get(), old_length, impl_repp->old_buffer_repp.get());
    // Starting at sample 1, with sample 0 before it, leaves output 0 untouched. It still holds
    // input 0, because the conversion is in place. resample_memory is neither read nor changed.
    Interpolate(input, old_length, 1, input[0], Ratio(from_rate, to_rate), buffer[c].get(),
                buffersize_rep);
  }
}
