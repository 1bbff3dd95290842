/*
 * Reads a child at its own rate and converts it to the rate of this object. convert_block() takes
 * one block from the child, converts it and appends it to ready_, from which read_buffer() hands
 * out blocks of the wanted size. consumed_ counts in the child's samples and produced_ in this
 * object's, both from the beginning of the file, and they decide how much is still due.
 * seek_position() must run with the child open before the first read, because it makes the
 * converter and sets both counts.
 */
#include "audioio/audioio-resample.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "base/hxu_utils.h"

namespace {

/// What follows the last sample into the converter, which holds back as many as its filter is long.
constexpr int kTailBlock = 512;
// Bounds the silence fed in after the end to 4096 samples, should the converter never give all
// that is due.
constexpr int kTailBlocks = 8;

/// The converter can't do more, up or down.
constexpr int kMostRatio = 256;

/// So far around a sample the converter's longest filter reaches, in samples of the lower rate.
constexpr int kFilterReach = 150;

constexpr int kLowQuality = 5, kDefaultQuality = 50, kHighQuality = 100;

}  // namespace

AUDIO_IO_RESAMPLE::AUDIO_IO_RESAMPLE(AUDIO_OBJECT_FACTORY factory)
    : AUDIO_OBJECT(factory, KIND{MODULE_LOG("audioio-resample"), "resample,srate", 2, 3}) {}

void AUDIO_IO_RESAMPLE::set_parameter(int param, std::string value) {
  kind_.log(VMR_LOGGER::OBJECTS, "set_parameter ", label(), " to value ", value, ".");
  if (param == 1) {
    quality_ = value == "resample-hq"   ? kHighQuality
               : value == "resample-lq" ? kLowQuality
                                        : kDefaultQuality;
    kind_.log(VMR_LOGGER::OBJECTS, quality_ == kHighQuality  ? "using high-quality resampler"
                                   : quality_ == kLowQuality ? "using low-quality resampler"
                                                             : "using default resampler");
  } else if (param == 2) {
    // 0 means unknown until open() has asked the child.
    child_rate_ = value == "auto" ? 0 : hxu_string_to_int(value);
    kind_.log(VMR_LOGGER::OBJECTS,
              value == "auto"
                  ? "resampling with automatic detection of child srate"
                  : "resampling w/ child srate of " + hxu_number_to_string(child_rate_));
  }
  store_parameter(param, std::move(value));
}

void AUDIO_IO_RESAMPLE::assign_audio_format(const VMR_AUDIO_FORMAT& format) {
  AUDIO_IO::assign_audio_format(format);
  // Never through the proxy's rate: that would round the child's position and length.
  VMR_AUDIO_FORMAT childs = format;
  // The child gets everything but the rate, which stays its own.
  childs.set_samples_per_second(child_rate_);
  child()->assign_audio_format(childs);
}

// While open, only the size of the blocks handed out changes. The child keeps the block size that
// open() worked out.
void AUDIO_IO_RESAMPLE::set_buffersize(int samples) {
  if (is_open())
    buffersize_rep = samples;
  else
    AUDIO_IO_PARAMETER_PROXY::set_buffersize(samples);
}

void AUDIO_IO_RESAMPLE::open() {
  kind_.log(VMR_LOGGER::OBJECTS, "open ", label(), ".");
  if (io_mode() != io_read)
    throw SETUP_ERROR(SETUP_ERROR::io_mode,
                      "AUDIOIO-RESAMPLE: 'io_write' and 'io_readwrite' modes are not supported.");
  check_child("AUDIOIO-RESAMPLE: ");
  // The child is opened once just to learn its rate, then closed, because its buffer size depends
  // on that rate and must be set before the real opening. The parameter still says "auto", so each
  // open() asks again.
  if (const std::string rate = get_parameter(2); rate == "auto" || rate == "0") {
    pre_child_open();
    child()->open();
    child_rate_ = child()->samples_per_second();
    child()->close();
  }
  const int rate = samples_per_second();
  // Whole-number division refuses a ratio of 256 or more: against 48000 Hz the other rate must be
  // above 187. An own rate of 0 fails, too, so later divisions by either rate are sound.
  if (child_rate_ <= 0 || child_rate_ / kMostRatio >= rate || rate / kMostRatio >= child_rate_)
    throw SETUP_ERROR(SETUP_ERROR::sample_rate, "AUDIOIO-RESAMPLE: Sample rate " +
                                                    hxu_number_to_string(child_rate_) + " of \"" +
                                                    child()->label() + "\" is not supported.");

  // Single precision: 32000 Hz to 48000 Hz must take 1536 samples for 1024.
  const float psfactor = static_cast<float>(rate) / static_cast<float>(child_rate_);
  // For 1024 samples at 48000 Hz from a child at 44100 Hz this is 940, rounded down from 940.8.
  // That can fall just short of a block, and read_buffer() then converts another.
  child_buffersize_ =
      std::max(static_cast<int>(std::floor(static_cast<float>(buffersize()) / psfactor)), 1);
  kind_.log(VMR_LOGGER::OBJECTS, "open(); psfactor=", hxu_number_to_string(psfactor, 2),
            ", child_srate=", child_rate_, ", srate=", rate, ", bsize=", buffersize(),
            ", c-bsize=", child_buffersize_, ".");

  child()->set_buffersize(child_buffersize_);
  child()->set_io_mode(io_mode());
  assign_audio_format(get_audio_format());
  child()->open();
  if (child()->locked_audio_format()) {
    VMR_AUDIO_FORMAT format = child()->get_audio_format();
    // A locked format applies except for its rate, since this object goes on answering with the
    // converted one.
    format.set_samples_per_second(rate);
    assign_audio_format(format);
  }
  set_label(child()->label());
  set_length_in_samples(scaled(child()->length_in_samples()));
  AUDIO_IO::open();
}

// Rounds down, so convert_block() applies it to running totals and not to single blocks: from
// 44100 Hz to 48000 Hz, 940 samples give 1023, but eight such blocks give 8185 and not 8184.
int64_t AUDIO_IO_RESAMPLE::scaled(int64_t samples) const {
  return samples * samples_per_second() / child_rate_;
}

void AUDIO_IO_RESAMPLE::prepare_converter() {
  const int length = std::max({child_buffersize_, buffersize(), kTailBlock});
  block_.emplace(length, channels());
  block_->set_resample_quality(quality_);
  block_->prepare_resampling(child_rate_, samples_per_second());
  ready_.set_number_of_channels(channels());
  // read_buffer() adds a block while fewer than buffersize() samples are ready, hence room for
  // that many and one converted block.
  ready_.reserve_length_in_samples(buffersize() + static_cast<int>(scaled(length)) + 1);
  ready_.set_length_in_samples(0);
  tail_blocks_ = 0;
}

void AUDIO_IO_RESAMPLE::seek_position() {
  kind_.log(VMR_LOGGER::OBJECTS, "seek_position ", position_in_samples(), ".");
  finished_ = false;
  // With the rate still unknown the divisions below would be by zero.
  if (child_rate_ <= 0) return;
  // Conversion begins where both rates meet on a whole sample, and so early that the silence before
  // it isn't heard any more.
  const int64_t step = samples_per_second() / std::gcd(samples_per_second(), child_rate_);
  const int64_t reach = std::max<int64_t>(scaled(kFilterReach), kFilterReach);
  // From 44100 Hz to 48000 Hz, step is 160 and reach 163. Position 48000 gives 47837, rounded down
  // to 47680, which is exactly sample 43806 of the child. convert_block() drops the 320 samples in
  // between.
  produced_ = std::max<int64_t>(position_in_samples() - reach, 0) / step * step;
  consumed_ = produced_ * child_rate_ / samples_per_second();
  seek_child(consumed_);
  if (child()->is_open()) prepare_converter();
}

// Answers false when there is nothing more to convert, for good or just now. Once the child has
// ended, blocks of silence push out what the converter holds back.
bool AUDIO_IO_RESAMPLE::convert_block() {
  if (!child()->finished()) {
    child()->read_buffer(&*block_);
    consumed_ += block_->length_in_samples();
    // After an empty read, true sends the caller round again into the tail if the child has ended;
    // false stops it from spinning on a child that has nothing yet.
    if (block_->length_in_samples() == 0) return child()->finished();
  } else {
    if (produced_ >= scaled(consumed_) || tail_blocks_ == kTailBlocks) return false;
    ++tail_blocks_;
    block_->set_length_in_samples(kTailBlock);
    block_->silence();
  }
  // Interpolation rounds each block down to whole samples, which would add up to a wrong speed.
  // What is due by now isn't rounded more than once.
  if (quality_ == kLowQuality && tail_blocks_ == 0)
    block_->resample(block_->length_in_samples(), static_cast<int>(scaled(consumed_) - produced_));
  else
    block_->resample(child_rate_, samples_per_second());

  int length = block_->length_in_samples();
  // Cuts the tail where the sound ends, so that the silence fed in doesn't lengthen it.
  if (tail_blocks_ > 0)
    length = static_cast<int>(std::min<int64_t>(length, scaled(consumed_) - produced_));
  // Samples before the position only served to settle the filter after a seek.
  const int early =
      static_cast<int>(std::clamp<int64_t>(position_in_samples() - produced_, 0, length));
  const int at = ready_.length_in_samples();
  ready_.set_length_in_samples(at + length - early);
  ready_.copy_range(*block_, early, length, at);
  produced_ += length;
  return true;
}

// After a full block with nothing left over it converts one block ahead. If that fails, the end is
// reported with this block and not by an empty one later; otherwise the result waits in ready_.
void AUDIO_IO_RESAMPLE::read_buffer(SAMPLE_BUFFER* buffer) {
  while (ready_.length_in_samples() < buffersize() && convert_block()) {
  }
  const int length = std::min(ready_.length_in_samples(), buffersize());
  const int rest = ready_.length_in_samples() - length;
  buffer->set_number_of_channels(channels());
  buffer->set_length_in_samples(length);
  for (int c = 0; c < channels(); ++c) {
    float* samples = ready_.buffer[c].get();
    std::copy_n(samples, length, buffer->buffer[c].get());
    // Moves the rest to the front. The ranges may overlap, which is fine as copying runs forward
    // to a lower place.
    std::copy_n(samples + length, rest, samples);
  }
  ready_.set_length_in_samples(rest);
  move_position_in_samples(length);
  // A short block is the last one, unless the child only has nothing to give right now.
  finished_ = child()->finished() && rest == 0 && (length < buffersize() || !convert_block());
}

void AUDIO_IO_RESAMPLE::write_buffer(SAMPLE_BUFFER* buffer) {
  move_position_in_samples(buffer->length_in_samples());
}
