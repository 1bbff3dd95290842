// What the engine does in each period.
#include <immintrin.h>

#include <algorithm>

#include "base/dbc.h"
#include "setup/vmr-chain.h"
#include "setup/vmr-engine-impl.h"

void VMR_ENGINE::engine_iteration() {
  DBC_CHECK(is_running(), "is_running() == true");
  VMR_ENGINE_IMPL& impl = *impl_repp;
  // Each driver has a thread of its own for this. Denormals count as zero there: they would cost
  // too much time.
  _mm_setcsr(_mm_getcsr() | 0x8040);
  if (impl.profiling) {
    impl.loop_timer.start();
    impl.slow_loop_timer.start();
  }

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

/// Files deliver nothing beyond the processing length.
void VMR_ENGINE_IMPL::update_position() {
  VMR_CHAINSETUP& setup = *csetup;
  int samples = buffersize;
  if (setup.max_length_is_set()) {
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
  for (ROUTE& input : inputs) {
    if (input.chains.empty()) continue;
    const bool is_shared = input.chains.size() > 1;
    SAMPLE_BUFFER& target = is_shared ? mix_buffer : *input.chains.front();
    target.set_length_in_samples(buffersize);
    input.has_ended = input.object->finished();
    if (input.has_ended) {
      target.silence();
    } else {
      input.object->read_buffer(&target);
      if (!input.object->finished()) ++inputs_not_finished;
    }
    if (!is_shared) continue;
    for (SAMPLE_BUFFER* buffer : input.chains) {
      buffer->set_number_of_channels(target.number_of_channels());
      buffer->copy_matching_channels(target);
    }
  }
  // A loop device ends with an empty buffer.
  for (const auto& [device, loop] : loops)
    if (std::all_of(loop.inputs.begin(), loop.inputs.end(),
                    [](const ROUTE* input) { return input->has_ended; }))
      for (SAMPLE_BUFFER* buffer : loop.chains) buffer->set_length_in_samples(0);
}

void VMR_ENGINE_IMPL::mix_to_outputs(bool skip_slaves) {
  const bool average = csetup.load()->mixmode_rep == VMR_CHAINSETUP::mixmode_avg;
  for (const ROUTE& output : outputs) {
    if (output.chains.empty()) continue;
    if (skip_slaves && output.is_slave) {
      if (VMR_LOGGER::instance().is_enabled(VMR_LOGGER::SYSTEM))
        Log(VMR_LOGGER::SYSTEM,
            STRING_BUILDER() << "Skipping rt-target output " << output.object->label() << ".");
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
    output.object->write_buffer(result);
    if (output.object->finished()) output_errors += 1;
  }
}

void VMR_ENGINE_IMPL::posthandle_position() {
  VMR_CHAINSETUP& setup = *csetup;
  if (!setup.max_length_is_set() || setup.position_in_samples() < setup.max_length_in_samples())
    return;
  if (setup.is_looping()) {
    log_in_period("loop point reached");
    inputs_not_finished = 1;
    setup.seek_position_in_samples(0);
  } else {
    log_in_period("posthandle_c_p over_max - stop");
    post_stop();
    finished = true;
  }
}

void VMR_ENGINE::check_stop_conditions() {
  VMR_ENGINE_IMPL& impl = *impl_repp;
  if (impl.inputs_not_finished == 0 && impl.output_errors == 0 && !impl.finished) {
    if (impl.running) {
      impl.log_in_period("all inputs finished - stop");
      impl.post_stop();
    }
    impl.finished = true;
  }
  if (status() == engine_status_error && impl.running) {
    impl.log_in_period("output error - stop");
    impl.post_stop();
  }
}

void VMR_ENGINE_IMPL::post_stop() {
  if (!stop_posted) commands.push_back(VMR_ENGINE::engine_cmd_stop, 0);
  stop_posted = true;
}
