/*
 * Runs a LADSPA effect over the selected regions of a sound and overwrites the samples there.
 * `ladspa_meta_apply_filter` makes one Filter for all regions and hands it block after block.
 * Filter sets up its instances, buffers and controls once; for a block it splits the interleaved
 * samples into channels, runs the instances and joins their outputs again. The instances live
 * through the whole operation, so what they remember passes from one block, and one region, to the
 * next.
 */
#include <algorithm>
#include <cassert>

#include "tools/sndedit/plugscan.h"

namespace {

// The size of each port's buffer, and the step at which cancelling takes effect.
constexpr gint64 block_frames = 1024;

// Stereo has loops of its own, in which the compiler can use vectors.

void split_channels(const float* samples, size_t count, gint64 frames, float* const* channels) {
  if (count == 2) {
    float *const left = channels[0], *const right = channels[1];
    for (gint64 i = 0; i < frames; ++i) {
      left[i] = samples[2 * i];
      right[i] = samples[2 * i + 1];
    }
    return;
  }
  for (size_t channel = 0; channel < count; ++channel) {
    for (gint64 i = 0; i < frames; ++i) channels[channel][i] = samples[i * count + channel];
  }
}

void join_channels(const float* const* channels, size_t count, gint64 frames, float* samples) {
  if (count == 2) {
    const float *const left = channels[0], *const right = channels[1];
    for (gint64 i = 0; i < frames; ++i) {
      samples[2 * i] = left[i];
      samples[2 * i + 1] = right[i];
    }
    return;
  }
  for (size_t channel = 0; channel < count; ++channel) {
    for (gint64 i = 0; i < frames; ++i) samples[i * count + channel] = channels[channel][i];
  }
}

/// As many instances of a plug-in as a sound's channels need.
class Filter {
 public:
  Filter(const LadspaEffect& effect, const SoundFormat& format, const ParameterValue* values);
  ~Filter();
  // It owns its instances and points into its own memory; a copy would clean the instances up
  // twice.
  Filter(const Filter&) = delete;
  Filter& operator=(const Filter&) = delete;

  /// The plug-in may refuse to make an instance.
  bool is_ready() const { return is_ready_; }

  /// Interleaved samples, at most `block_frames`.
  void process(float* samples, gint64 frames);

 private:
  void make_buffers();
  void connect_controls(const std::vector<Parameter>& parameters, const ParameterValue* values);
  void run(gint64 frames);

  const LADSPA_Descriptor& descriptor_;
  const size_t channels_;
  const bool is_inplace_broken_;
  std::vector<unsigned long> input_ports_, output_ports_;  // those for audio
  std::vector<float> controls_;
  // Shared by the control outputs of all instances; nothing reads it.
  float ignored_control_ = 0;
  std::vector<LADSPA_Handle> instances_;
  // Set last in the constructor; to the destructor it means that the instances have been
  // activated.
  bool is_ready_ = false;
  // One for each audio port of each instance. `outputs_` are the same when the plug-in can work in
  // place.
  std::vector<float> memory_;
  // Ordered by instance, then by port; the first `channels_` belong to the sound.
  std::vector<float*> inputs_, outputs_;
};

Filter::Filter(const LadspaEffect& effect, const SoundFormat& format, const ParameterValue* values)
    : descriptor_(*effect.descriptor),
      channels_(format.channels),
      is_inplace_broken_(LADSPA_IS_INPLACE_BROKEN(descriptor_.Properties)) {
  for (unsigned long port = 0; port < descriptor_.PortCount; ++port) {
    const LADSPA_PortDescriptor kind = descriptor_.PortDescriptors[port];
    if (LADSPA_IS_PORT_AUDIO(kind)) {
      (LADSPA_IS_PORT_INPUT(kind) ? input_ports_ : output_ports_).push_back(port);
    }
  }
  const size_t nr_ai = input_ports_.size(), nr_ao = output_ports_.size();
  assert(nr_ai == nr_ao);
  assert(nr_ao > 0);
  // Rounded up: 5 channels at 2 ports an instance take (5 + 2 - 1) / 2 = 3 instances, and the
  // sixth port is spare.
  const size_t count = (channels_ + nr_ao - 1) / nr_ao;
  while (instances_.size() < count) {
    const LADSPA_Handle instance = descriptor_.instantiate(&descriptor_, format.sample_rate);
    // The constructor still completes, so the destructor cleans up the instances made so far.
    if (!instance) return;
    instances_.push_back(instance);
  }
  make_buffers();
  connect_controls(effect.parameters, values);
  if (descriptor_.activate) {
    for (const LADSPA_Handle instance : instances_) descriptor_.activate(instance);
  }
  is_ready_ = true;
}

Filter::~Filter() {
  for (const LADSPA_Handle instance : instances_) {
    if (is_ready_ && descriptor_.deactivate) descriptor_.deactivate(instance);
    if (descriptor_.cleanup) descriptor_.cleanup(instance);
  }
}

void Filter::make_buffers() {
  const size_t count = instances_.size() * output_ports_.size();
  // Inputs first, then outputs if they need memory of their own: 4 ports then take 8192 floats,
  // with the outputs from 4096 on. Resizing later would leave the pointers behind.
  memory_.resize((is_inplace_broken_ ? 2 : 1) * count * block_frames);
  for (size_t i = 0; i < count; ++i) inputs_.push_back(&memory_[i * block_frames]);
  outputs_ = inputs_;
  if (is_inplace_broken_) {
    for (float*& output : outputs_) output += count * block_frames;
  }
}

void Filter::connect_controls(const std::vector<Parameter>& parameters,
                              const ParameterValue* values) {
  for (size_t i = 0; i < parameters.size(); ++i) {
    // All values are stored before an address is given away, because growing can move them. The
    // type tells which member of the union is set.
    controls_.push_back(parameters[i].type == PARAMETER_FLOAT ? values[i].real : values[i].integer);
  }
  for (const LADSPA_Handle instance : instances_) {
    // Each instance starts again at the first value, so all channels get the same settings. Only
    // inputs move it on, as only they have a parameter.
    float* control = controls_.data();
    for (unsigned long port = 0; port < descriptor_.PortCount; ++port) {
      const LADSPA_PortDescriptor kind = descriptor_.PortDescriptors[port];
      if (!LADSPA_IS_PORT_CONTROL(kind)) continue;
      descriptor_.connect_port(instance, port,
                               LADSPA_IS_PORT_INPUT(kind) ? control++ : &ignored_control_);
    }
  }
}

void Filter::run(gint64 frames) {
  float **input = inputs_.data(), **output = outputs_.data();
  for (const LADSPA_Handle instance : instances_) {
    // Connected anew for each block, as `process` may have put the sound itself in place of a
    // buffer.
    for (const auto port : input_ports_) descriptor_.connect_port(instance, port, *input++);
    for (const auto port : output_ports_) descriptor_.connect_port(instance, port, *output++);
    descriptor_.run(instance, frames);
  }
}

void Filter::process(float* samples, gint64 frames) {
  // Here the plug-in writes straight into the sound, and only one that can't work in place needs
  // its input copied. With two ports even mono goes the long way, since the second input needs
  // silence and the second output must go elsewhere.
  if (channels_ == 1 && outputs_.size() == 1) {
    outputs_[0] = samples;
    if (is_inplace_broken_) {
      std::copy_n(samples, frames, inputs_[0]);
    } else {
      inputs_[0] = samples;
    }
    run(frames);
    return;
  }
  split_channels(samples, channels_, frames, inputs_.data());
  // The last block's output may be in those that the sound doesn't have.
  for (size_t i = channels_; i < inputs_.size(); ++i) std::fill_n(inputs_[i], frames, 0.0f);
  run(frames);
  join_channels(outputs_.data(), channels_, frames, samples);
}

}  // namespace

Sample* ladspa_meta_apply_filter(Sample* sample, const ParameterValue* values, void* custom_data) {
  const auto* const effect = static_cast<const LadspaEffect*>(custom_data);
  if (!effect->descriptor) {
    g_warning("There is no LADSPA plug-in to apply.");
    return nullptr;
  }
  SoundData* const data = sample_get_sounddata(sample);
  Filter filter(*effect, data->format, values);
  if (!filter.is_ready()) {
    g_warning("The LADSPA plug-in \"%s\" does not start.", effect->descriptor->Name);
    return nullptr;
  }
  const gint64 all = sounddata_selection_nr_frames(data);
  gint64 done = 0;
  for (guint i = 0; i < data->selection->len; ++i) {
    const auto& region = g_array_index(data->selection, SelectedRegion, i);
    // `last` is included: a region from 0 to 2499 makes blocks of 1024, 1024 and 452 frames.
    for (gint64 first = region.first; first <= region.last; first += block_frames) {
      const gint64 frames = std::min(block_frames, region.last - first + 1);
      // Freed after each block, and on the early return, so that the editor gets its turn to
      // cancel.
      g_autoptr(GMutexLocker) lock = g_mutex_locker_new(&sample->ops_mutex);
      // Cancelling isn't a failure: the answer is the sample, and blocks already done stay
      // changed.
      if (sample->edit_state == EDIT_STATE_CANCEL) return sample;
      filter.process(data->samples + frames_to_samples(&data->format, first), frames);
      done += frames;
      // Multiplied first, as an integer division of `done` by `all` would give 0 until the end:
      // 1024 of 2500 frames are 40 percent.
      sample_set_progress_percent(sample, 100 * done / all);
    }
  }
  return sample;
}
