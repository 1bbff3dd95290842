// What the engine does in each period.
#include <algorithm>

#include "base/dbc.h"
#include "basics/denormals.h"
#include "setup/vmr-chain.h"
#include "setup/vmr-engine-impl.h"

void VMR_ENGINE::engine_iteration() {
  const PERIOD_SCOPE period;
  DBC_CHECK(is_running(), "is_running() == true");
  VMR_ENGINE_IMPL& impl = *impl_repp;
  FlushDenormals();  // each driver has a thread of its own for this
  if (impl.profiling) {
    impl.loop_timer.start();
    impl.slow_loop_timer.start();
  }

  impl.sounds = true;
  impl.inputs_not_finished = 0;
  impl.update_position();
  impl.inputs_to_chains();
  for (const auto& chain : impl.csetup.load()->chains) chain->process();
  const bool is_early = impl.rt_target_counter < impl.recording_offset;
  impl.mix_to_outputs(is_early);
  if (is_early) impl.rt_target_counter += impl.buffersize;
  impl.posthandle_position();

  if (impl.profiling) {
    impl.loop_timer.stop();
    impl.slow_loop_timer.stop();
  }
}

/// Nothing is processed beyond the processing length. In a loop the files go on by themselves.
void VMR_ENGINE_IMPL::update_position() {
  VMR_CHAINSETUP& setup = *csetup;
  int samples = buffersize;
  if (setup.max_length_is_set() && setup.loop_length() == 0) {
    const int64_t left = setup.max_length_in_samples() - setup.position_in_samples();
    samples = static_cast<int>(std::clamp<int64_t>(left, 0, buffersize));
  }
  if (samples != input_length) set_input_length(samples);
  setup.move_position_in_samples(buffersize);
}

void VMR_ENGINE_IMPL::set_input_length(int samples) {
  for (const ROUTE& input : inputs)
    if (!input.device) input.object->set_buffersize(samples);
  input_length = samples;
}

void VMR_ENGINE_IMPL::inputs_to_chains() {
  int longest = 0;
  bool is_over = true;  // loop devices may still hold something
  for (ROUTE& input : inputs) {
    if (input.chains.empty()) continue;
    longest = std::max(longest, read_input(input));
    if (!input.is_loop && !input.has_ended) is_over = false;
  }
  fit_chain_lengths(longest, is_over ? 0 : longest);
  if (is_over) end_loops();
  // Each loop device hands the end on one period later. What still plays then goes round in a
  // circle.
  periods_without_files = is_over ? periods_without_files + 1 : 0;
  if (!outlives_files && periods_without_files > loops.size()) inputs_not_finished = 0;
}

int VMR_ENGINE_IMPL::read_input(ROUTE& input) {
  const bool is_shared = input.chains.size() > 1;
  SAMPLE_BUFFER& target = is_shared ? mix_buffer : *input.chains.front();
  bool finished = input.is_dead || input.object->finished();
  target.set_number_of_channels(input.object->channels());
  target.set_length_in_samples(finished ? 0 : buffersize);
  if (!finished) {
    input.object->read_buffer(&target);
    finished = input.object->finished();
    if (finished && input.is_loop) target.set_length_in_samples(0);
  }
  if (!finished) ++inputs_not_finished;
  input.has_ended = finished && target.length_in_samples() == 0;
  if (is_shared) {
    for (SAMPLE_BUFFER* buffer : input.chains) {
      buffer->set_number_of_channels(target.number_of_channels());
      buffer->copy_matching_channels(target);
    }
  }
  return input.length = target.length_in_samples();
}

/// What is mixed has the length of its longest part, and what goes to devices and loops that of the
/// longest input. Chains with less sound go on in silence, where their echoes are heard: those
/// whose input has ended for `silence` samples at least.
void VMR_ENGINE_IMPL::fit_chain_lengths(int longest, int silence) {
  for (const ROUTE& output : outputs) {
    int length = output.is_live() ? longest : 0;
    for (const SAMPLE_BUFFER* buffer : output.chains) {
      const int own = buffer->length_in_samples();
      length = std::max(length, own > 0 ? own : silence);
    }
    for (SAMPLE_BUFFER* buffer : output.chains)
      buffer->set_length_in_samples(std::min(length, input_length));
  }
}

/// A loop device ends with an empty buffer, when nothing can come through it any more.
void VMR_ENGINE_IMPL::end_loops() {
  for (const auto& [device, loop] : loops)
    if (std::all_of(loop.inputs.begin(), loop.inputs.end(),
                    [](const ROUTE* input) { return input->has_ended; }))
      for (SAMPLE_BUFFER* buffer : loop.chains) buffer->set_length_in_samples(0);
}

void VMR_ENGINE_IMPL::mix_to_outputs(bool skip_slaves) {
  const bool average = csetup.load()->mixmode_rep == VMR_CHAINSETUP::mixmode_avg;
  for (ROUTE& output : outputs) {
    if (output.chains.empty()) continue;
    if (skip_slaves && output.is_slave) {
      if (VMR_LOGGER::instance().is_enabled(VMR_LOGGER::SYSTEM))
        Log(VMR_LOGGER::SYSTEM, "Skipping rt-target output ", output.object->label(), ".");
      continue;
    }

    SAMPLE_BUFFER* result = output.chains.front();
    const int count = static_cast<int>(output.chains.size());
    if (count > 1) {
      mix_buffer.set_number_of_channels(output.object->channels());
      if (result->number_of_channels() < mix_buffer.number_of_channels()) mix_buffer.silence();
      mix_buffer.copy_matching_channels(*result);
      if (average) mix_buffer.divide_by(static_cast<float>(count));
      for (int n = 1; n < count; ++n) {
        if (average)
          mix_buffer.add_buffer_weighted(*output.chains[n], count);
        else
          mix_buffer.add_buffer(*output.chains[n]);
      }
      result = &mix_buffer;
    }
    // It would overwrite what is still to be read, or the input would read for ever.
    if (output.source && output.source->length == input_length &&
        result->length_in_samples() != input_length) {
      output.is_out_of_place = true;
      output_errors += 1;
      continue;
    }
    output.object->write_buffer(result);
    // A loop device that has finished has only come to its end.
    if (output.object->finished() && !output.is_loop) output_errors += 1;
  }
}

void VMR_ENGINE_IMPL::posthandle_position() {
  VMR_CHAINSETUP& setup = *csetup;
  const int64_t position = setup.position_in_samples();
  const int64_t loop = setup.loop_length();
  if (loop == 0) {
    if (!setup.max_length_is_set() || position < setup.max_length_in_samples()) return;
    Log(VMR_LOGGER::SYSTEM, "posthandle_c_p over_max - stop");
    post_stop();
    finished = true;
    return;
  }
  if (position < loop) return;
  Log(VMR_LOGGER::SYSTEM, "loop point reached");
  inputs_not_finished = 1;
  const int64_t start = setup.looped(position);
  setup.set_position_in_samples(start);
  for (const auto* routes : {&inputs, &outputs})
    for (const ROUTE& route : *routes)
      route.object->set_position_in_samples(route.object->position_in_samples() - position + start);
  for (const auto& chain : setup.chains) chain->seek_controllers(start);
}

void VMR_ENGINE::check_stop_conditions() {
  VMR_ENGINE_IMPL& impl = *impl_repp;
  if (impl.inputs_not_finished == 0 && impl.output_errors == 0 && !impl.finished) {
    if (impl.running) {
      Log(VMR_LOGGER::SYSTEM, "all inputs finished - stop");
      impl.post_stop();
    }
    impl.finished = true;
  }
  if (status() == engine_status_error && impl.running) {
    Log(VMR_LOGGER::SYSTEM, "output error - stop");
    impl.post_stop();
  }
}
