/*
 * Keeps what inputs and outputs share: the open state, the label, the errors and the sample rate.
 * open() checks the format, marks the object open and seeks to the position set before. Errors go
 * into two texts under one lock: one lasts until the next open(), the other until it is taken. The
 * rate is held by two base classes and is therefore set in both.
 */
#include "audioio/audioio.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "audioio/audioio-manager.h"
#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

namespace {
constexpr char kUnit[] = "audioio";
constexpr MODULE_LOG Log(kUnit);

/// Guards the errors of all objects: there are few.
std::mutex error_lock;
}  // namespace

// A derived class has to close itself in its own destructor: from here a virtual call no longer
// reaches its close().
AUDIO_IO::~AUDIO_IO() { DBC_CHECK(!open_, "is_open() != true"); }

void AUDIO_IO::set_parameter(int param, std::string value) {
  if (param == 1) set_label(std::move(value));
}

std::unique_ptr<AUDIO_IO_MANAGER> AUDIO_IO::create_object_manager() const { return nullptr; }

void AUDIO_IO::open() {
  DBC_REQUIRE(!open_, "is_open() != true");
  DBC_REQUIRE(channels() > 0, "channels() > 0");
  DBC_REQUIRE(bytes_per_sample() > 0, "sample_format() != VMR_AUDIO_FORMAT::sfmt_none");
  DBC_REQUIRE(samples_per_second() > 0, "samples_per_second() > 0");
  // Set before the seek, so that an override of seek_position() finds is_open() true.
  open_ = true;
  {
    const std::lock_guard lock(error_lock);
    error_.clear();
  }
  seek_position();
}

void AUDIO_IO::close() {
  DBC_REQUIRE(open_, "is_open() == true");
  open_ = false;
}

std::string AUDIO_IO::error() const {
  const std::lock_guard lock(error_lock);
  return error_;
}

std::string AUDIO_IO::take_error() {
  const std::lock_guard lock(error_lock);
  // Reading and emptying under one lock lets only one of two threads get the text.
  return std::exchange(untold_error_, {});
}

// After "A" is reported, "B" is dropped, unlogged, until "A" is taken; a later "C" then goes to
// take_error(), while error() still tells "A".
void AUDIO_IO::report_error(const std::string& text) {
  {
    const std::lock_guard lock(error_lock);
    if (!untold_error_.empty()) return;
    untold_error_ = text;
    if (error_.empty()) error_ = text;
  }
  Log(VMR_LOGGER::ERROR, text);
}

void AUDIO_IO::write_silence(int64_t samples) {
  constexpr int64_t kBlock = 4096;
  SAMPLE_BUFFER silence(static_cast<int>(std::min(samples, kBlock)), channels());
  // 10000 samples go out as 4096, 4096 and 1808; an output that finishes on the way, say through
  // an error, gets no more.
  for (; samples > 0 && !finished(); samples -= kBlock) {
    silence.set_length_in_samples(static_cast<int>(std::min(samples, kBlock)));
    write_buffer(&silence);
  }
}

int AUDIO_IO::samples_per_second() const {
  DBC_CHECK(VMR_AUDIO_FORMAT::samples_per_second() == VMR_AUDIO_POSITION::samples_per_second(),
            "VMR_AUDIO_FORMAT::samples_per_second() == VMR_AUDIO_POSITION::samples_per_second()");
  return VMR_AUDIO_FORMAT::samples_per_second();
}

// Setting the rate through only one of the bases would make the check in samples_per_second()
// fail.
void AUDIO_IO::set_samples_per_second(int rate) {
  VMR_AUDIO_FORMAT::set_samples_per_second(rate);
  VMR_AUDIO_POSITION::set_samples_per_second(rate);
  Log(VMR_LOGGER::OBJECTS, "set srate, aobj '", name(), ":", label_, "' to ", rate, ".");
}

void AUDIO_IO::assign_audio_format(const VMR_AUDIO_FORMAT& format) {
  VMR_AUDIO_FORMAT::assign_audio_format(format);
  VMR_AUDIO_POSITION::set_samples_per_second(format.samples_per_second());
}

void AUDIO_IO::seek_position() {
  Log(VMR_LOGGER::OBJECTS, "seek position, aobj '", label_, "' to pos in sec ",
      position_in_seconds_ceiling(), ".");
}

std::string AUDIO_IO::format_status() const {
  return (STRING_BUILDER() << format_string() << "/" << channels() << "ch/" << samples_per_second()
                           << "Hz, buffer " << buffersize() << ".")
      .text();
}

std::string AUDIO_IO::status() const {
  STRING_BUILDER text;
  text << "position (" << position_in_seconds() << "/" << length_in_seconds() << ") seconds.\n -> "
       << (open_ ? "open, " : "closed");
  // While such an object is closed, the format held here need not be the one that opening it will
  // bring.
  if (locked_audio_format() && !open_)
    text << ", audio format not available until object is opened.";
  else
    text << ", " << format_status();
  return text.text();
}

std::string AUDIO_IO::format_info() const {
  if (locked_audio_format() && !open_)
    return "(audio-io) Using audio format specified in file header data.";
  return (STRING_BUILDER() << "(audio-io) Format: " << format_string() << ", channels "
                           << channels() << ", srate " << samples_per_second()
                           << (interleaved_channels() ? ", interleaved." : ", noninterleaved."))
      .text();
}
