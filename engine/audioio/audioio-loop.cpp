/*
 * Writers add their blocks to one mix. A read hands that mix out and sets the write count back to
 * zero, so that the next write begins a new cycle: it moves the position and clears the mix, and
 * later ones only add to it. A write without samples leaves a mark that makes the next read silent
 * and ends the loop, unless a write with samples follows first.
 */
#include "audioio/audioio-loop.h"

#include <algorithm>

#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

namespace {
constexpr char kUnit[] = "audioio-loop";
constexpr MODULE_LOG Log(kUnit);
}  // namespace

LOOP_DEVICE::LOOP_DEVICE(int id)
    : AUDIO_OBJECT("loop," + hxu_number_to_string(id), io_readwrite), id_(id) {}

LOOP_DEVICE::~LOOP_DEVICE() {
  if (is_open()) close();
}

void LOOP_DEVICE::set_parameter(int param, std::string value) {
  if (param == 2)
    id_ = hxu_string_to_int(value);
  else
    AUDIO_OBJECT::set_parameter(param, std::move(value));
}

std::string LOOP_DEVICE::get_parameter(int param) const {
  return param == 2 ? hxu_number_to_string(id_) : AUDIO_OBJECT::get_parameter(param);
}

void LOOP_DEVICE::write_buffer(SAMPLE_BUFFER* buffer) {
  const int length = buffer->length_in_samples();
  if (writes_++ == 0) {
    move_position_in_samples(length);
    if (position_in_samples() > length_in_samples()) set_length_in_samples(position_in_samples());
    mix_.set_number_of_channels(channels());
    mix_.set_length_in_samples(length);
    mix_.silence();
  }
  if (length <= 0) {
    ++empty_writes_;
    return;
  }
  empty_writes_ = 0;
  filled_ = true;
  // With two registered outputs each block counts half. The divisor is the number of registered
  // writers, so one that skips a cycle leaves the others as quiet as before.
  mix_.add_buffer_weighted(*buffer, std::max(registered_outputs_, 1));
  if (registered_outputs_ < writes_)
    Log(VMR_LOGGER::INFO, "WARNING: Multiple writes without reads!");
}

// Does nothing before the end, so a mix that still waits for its reader survives a seek.
void LOOP_DEVICE::seek_position() {
  if (finished_) forget_sound();
}

void LOOP_DEVICE::forget_sound() {
  finished_ = filled_ = false;
  writes_ = empty_writes_ = 0;
}

void LOOP_DEVICE::read_buffer(SAMPLE_BUFFER* buffer) {
  buffer->set_number_of_channels(channels());
  if (empty_writes_ > 0) {
    finished_ = true;
    buffer->silence();
  } else if (filled_) {
    buffer->copy_matching_channels(mix_);
    // The first of several readers opens the next cycle.
    DBC_CHECK(writes_ == registered_outputs_ || registered_inputs_ > 1,
              "writes_rep == registered_outputs_rep");
    writes_ = 0;
  } else {
    buffer->silence();
  }
}
