/*
 * Runs a LADSPA plug-in in place on the engine's sample buffer. The constructor reads the ports
 * once into lists of descriptions, values and glides, where parameter n is at index n - 1. init()
 * creates the instances and connects their control ports directly to the stored values and their
 * audio ports to the channels. process() then lets the plug-in work under a guard, in short steps
 * while controls are on their way, and cleans and limits what comes out. The state decides whether
 * a new value may jump, must glide, or starts the instances anew.
 */
#include "operators/audiofx_ladspa.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/sample-conversion.h"
#include "base/vmr-error.h"
#include "base/vmr-logger.h"

namespace {

constexpr char kUnit[] = "audiofx_ladspa";
constexpr MODULE_LOG Log(kUnit);

/// For bounds and defaults that are parts of the sample rate, which isn't known yet. At a higher
/// rate they are still good; a frequency too high for the rate makes some filters burst.
constexpr float kUsualRate = 44100;

/// Many filters burst when a frequency jumps. In steps of so many samples, over a tenth of a
/// second, most don't.
constexpr int kGlideStep = 32;

// A std::string can't be built from a null pointer, so a missing text becomes an empty one.
std::string Text(const char* text) { return text ? text : ""; }

// For a port that suggests no default. Mostly the value nearest to 0 within the bounds: -60 to 20
// gives 0, -10 to -5 gives -5. A range that begins at 0 or above, or ends at 0, gives its lower
// bound: -60 to 0 gives -60.
float DefaultFromBounds(const OPERATOR::PARAMETER_INFO& info, bool is_rate) {
  const float lower = info.lower_bound, upper = info.upper_bound;
  if (info.bounded_below && info.bounded_above) {
    if (lower >= 0 || upper == 0) return lower;
    return std::min(upper, 0.0f);
  }
  if (info.bounded_below) return std::max(lower, 0.0f);
  if (info.bounded_above) return std::min(upper, 0.0f);
  return is_rate ? kUsualRate : 1;
}

/// Whether it is a long way between two values of a control. Frequencies are heard as ratios,
/// decibels aren't: their range begins below 0.
bool IsFar(float a, float b, const OPERATOR::PARAMETER_INFO& info) {
  const auto [lower, upper] = std::minmax(a, b);
  const bool has_range = info.bounded_below && info.bounded_above;
  // With bounds of -60 and 20, more than 20 apart is far. Where nothing is negative, more than
  // double is far too: 100 and 201, or 0 and anything above it.
  return (has_range && upper - lower > (info.upper_bound - info.lower_bound) / 4) ||
         (info.lower_bound >= 0 && lower >= 0 && upper > 2 * lower);
}

}  // namespace

EFFECT_LADSPA::EFFECT_LADSPA(const LADSPA_Descriptor* descriptor)
    : descriptor_(descriptor),
      name_(Text(descriptor->Name)),
      label_(Text(descriptor->Label)),
      maker_(Text(descriptor->Maker)) {
  // process() connects inputs and outputs to the same memory, which such a plug-in can't bear.
  if (LADSPA_IS_INPLACE_BROKEN(descriptor->Properties))
    throw VMR_ERROR("AUDIOFX_LADSPA", "Inplace-broken plugins not supported.");
  scan_ports();
}

EFFECT_LADSPA::~EFFECT_LADSPA() {
  // Named with its class, since a destructor doesn't reach overrides of derived classes anyway.
  EFFECT_LADSPA::release();
  end_instances();
}

// Each control port adds one entry to all three lists, outputs included. create_instances() walks
// the ports in the same order and relies on this.
void EFFECT_LADSPA::scan_ports() {
  for (unsigned long port = 0; port < descriptor_->PortCount; ++port) {
    const LADSPA_PortDescriptor kind = descriptor_->PortDescriptors[port];
    if (LADSPA_IS_PORT_AUDIO(kind)) ++(LADSPA_IS_PORT_INPUT(kind) ? audio_inputs_ : audio_outputs_);
    if (!LADSPA_IS_PORT_CONTROL(kind)) continue;
    parameter_infos_.push_back(describe_port(port));
    const PARAMETER_INFO& info = parameter_infos_.back();
    parameter_values_.push_back(info.default_value);
    // Switches and whole numbers have nothing between two values, so they jump instead of gliding.
    glides_.push_back({!LADSPA_IS_PORT_INPUT(kind), !info.toggled && !info.integer});
    if (parameter_values_.size() > 1) parameter_names_ += ',';
    parameter_names_ += hxu_escape_argument(info.description);
  }
}

OPERATOR::PARAMETER_INFO EFFECT_LADSPA::describe_port(unsigned long port) const {
  const LADSPA_PortRangeHint& range = descriptor_->PortRangeHints[port];
  const LADSPA_PortRangeHintDescriptor hint = range.HintDescriptor;
  // With this hint, bounds are multiples of the sample rate: an upper bound of 0.5 becomes 22050.
  const float scale = LADSPA_IS_HINT_SAMPLE_RATE(hint) ? kUsualRate : 1;

  PARAMETER_INFO info;
  info.description = Text(descriptor_->PortNames[port]);
  info.bounded_below = LADSPA_IS_HINT_BOUNDED_BELOW(hint);
  if (info.bounded_below) info.lower_bound = range.LowerBound * scale;
  info.bounded_above = LADSPA_IS_HINT_BOUNDED_ABOVE(hint);
  if (info.bounded_above) info.upper_bound = range.UpperBound * scale;
  info.toggled = LADSPA_IS_HINT_TOGGLED(hint);
  info.integer = LADSPA_IS_HINT_INTEGER(hint);
  info.logarithmic = LADSPA_IS_HINT_LOGARITHMIC(hint);

  const float lower = info.lower_bound, upper = info.upper_bound;
  switch (hint & LADSPA_HINT_DEFAULT_MASK) {
    case LADSPA_HINT_DEFAULT_NONE:
      info.default_value = DefaultFromBounds(info, LADSPA_IS_HINT_SAMPLE_RATE(hint));
      break;
    case LADSPA_HINT_DEFAULT_MINIMUM:
      info.default_value = lower;
      break;
    case LADSPA_HINT_DEFAULT_LOW:
      info.default_value = 0.75 * lower + 0.25 * upper;
      break;
    case LADSPA_HINT_DEFAULT_MIDDLE:
      info.default_value = (lower + upper) * 0.5;
      break;
    case LADSPA_HINT_DEFAULT_HIGH:
      info.default_value = 0.25 * lower + 0.75 * upper;
      break;
    case LADSPA_HINT_DEFAULT_MAXIMUM:
      info.default_value = upper;
      break;
    case LADSPA_HINT_DEFAULT_0:
      break;
    case LADSPA_HINT_DEFAULT_1:
      info.default_value = 1;
      break;
    case LADSPA_HINT_DEFAULT_100:
      info.default_value = 100;
      break;
    case LADSPA_HINT_DEFAULT_440:
      info.default_value = 440;
      break;
    default:
      Log(VMR_LOGGER::INFO, "(audiofx_ladspa) No LADSPA hint info found for plugin '", name_, "'.");
  }
  return info;
}

void EFFECT_LADSPA::set_parameter(int param, float value) {
  if (param < 1 || param > static_cast<int>(parameter_values_.size())) return;
  // Must be asked before the next lines change the answer. Without it, a controller that repeats
  // its value would restart a failed plug-in in each period.
  const bool is_new = value != get_parameter(param);  // controllers set one in each period
  parameter_values_[param - 1] = value;
  glides_[param - 1].steps = 0;
  // Relies on the order of STATE: FAILED and CRASHED come last.
  if (is_new && (state_ >= STATE::FAILED || is_fragile_)) reactivate();
}

float EFFECT_LADSPA::get_parameter(int param) const {
  if (param < 1 || param > static_cast<int>(parameter_values_.size())) return 0;
  const GLIDE& glide = glides_[param - 1];
  // While a control is on its way, this tells where it will end, not what the plug-in reads now.
  return glide.steps > 0 ? glide.target : parameter_values_[param - 1];
}

void EFFECT_LADSPA::glide_parameter(int param, float value) {
  const bool exists = param >= 1 && param <= static_cast<int>(glides_.size());
  if (!exists || value == get_parameter(param)) return;
  GLIDE& glide = glides_[param - 1];
  if (glide.is_meter) return;  // the window sends all values with each one
  // Before anything is heard a jump does no harm, and after a failure set_parameter() has to start
  // the plug-in anew.
  const bool is_heard = state_ == STATE::PLAYS || state_ == STATE::MOVED;
  if (!is_heard || is_fragile_) return set_parameter(param, value);
  state_ = STATE::MOVED;
  // Has to come before the new target is stored, because the start of a drawing is taken from the
  // present values.
  limiter_.expect_burst(is_drawn_to_and_fro(param, value));
  if (!glide.is_possible) return set_parameter(param, value);
  // From where the control is now, even in the middle of an earlier glide, so that it doesn't
  // jump.
  const float start = parameter_values_[param - 1];
  const bool is_ratio = start * value > 0;  // frequencies are heard as ratios
  glide.target = value;
  // At 44100 Hz this is 4410 / 32, so 137 steps. From 100 to 200 each step multiplies by about
  // 1.005; from -1 to 1 each adds about 0.0146. At least one step keeps the divisions below from
  // dividing by zero.
  glide.steps = std::max(samples_per_second() / 10 / kGlideStep, 1);
  glide.factor = is_ratio ? std::pow(value / start, 1.0f / glide.steps) : 1;
  glide.summand = is_ratio ? 0 : (value - start) / glide.steps;
}

bool EFFECT_LADSPA::is_drawn_to_and_fro(int param, float value) {
  // Once the limiter has come to rest, a new drawing begins: every control starts with a range of
  // just its present value.
  if (limiter_.is_at_rest())
    for (size_t n = 0; n < glides_.size(); ++n)
      glides_[n].drawn = {get_parameter(n + 1), get_parameter(n + 1)};
  const PARAMETER_INFO& info = parameter_infos_[param - 1];
  auto& [back, front, goes_back] = glides_[param - 1].drawn;
  // The value itself if the hand was there already, otherwise the nearer end of the range.
  const float known = std::clamp(value, std::min(back, front), std::max(back, front));
  // Take a control from 0 to 20000 that went from 1000 to 4000. Then 1500 is far from the front
  // and goes back. 5000 is a little beyond and still counts as going back, but 9000 is far beyond
  // and ends it.
  goes_back = !IsFar(known, value, info) && (goes_back || IsFar(front, value, info));
  if (!goes_back && value != known) {
    // Beyond the back end the hand has turned round: the old front becomes the back, so the range
    // still covers both.
    if (known == back) back = front;
    front = value;
  }
  // One control that goes back is enough, even if it isn't the one being set.
  return std::ranges::any_of(glides_, [](const GLIDE& each) { return each.drawn.goes_back; });
}

bool EFFECT_LADSPA::move_controls() {
  bool has_moved = false;
  for (size_t n = 0; n < glides_.size(); ++n) {
    GLIDE& glide = glides_[n];
    if (glide.steps == 0) continue;
    float& value = parameter_values_[n];
    // The last step takes the target itself, so that rounding errors don't remain.
    value = --glide.steps == 0 ? glide.target : value * glide.factor + glide.summand;
    has_moved = true;
  }
  return has_moved;
}

void EFFECT_LADSPA::describe_parameter(int param, PARAMETER_INFO* info) const {
  const int count = static_cast<int>(parameter_infos_.size());
  // 0 is let through as well, but leaves `info` as it was.
  DBC_REQUIRE(param >= 0 && param <= count, "param >= 0 && param <= param_descs_rep.size()");
  if (param >= 1 && param <= count) *info = parameter_infos_[param - 1];
}

// Takes over the values, with glides at their ends, but neither the sound remembered nor the
// buffer. The caller owns the copy.
EFFECT_LADSPA* EFFECT_LADSPA::clone() const {
  EFFECT_LADSPA* copy = new_instance();
  for (int n = 1; n <= number_of_params(); ++n) copy->set_parameter(n, get_parameter(n));
  return copy;
}

void EFFECT_LADSPA::init(SAMPLE_BUFFER* sbuf) {
  EFFECT_BASE::init(sbuf);
  // The lock is taken once for each binding. The old buffer must be given back before the pointer
  // to it is overwritten.
  if (sbuf != bound_buffer_) {
    release();
    bound_buffer_ = sbuf;
    bound_buffer_->acquire_pointer_lock();
  }
  // create_instances() just fills up to the number needed, so old instances have to go first.
  end_instances();
  create_instances();
}

// May be called repeatedly: the lock is given back once. The instances stay.
void EFFECT_LADSPA::release() {
  if (bound_buffer_) bound_buffer_->release_pointer_lock();
  bound_buffer_ = nullptr;
}

void EFFECT_LADSPA::create_instances() {
  const bool is_one_for_all = audio_inputs_ > 1 || audio_outputs_ > 1;
  // On four channels, a plug-in with one input and one output gets four instances, a stereo one
  // gets one. Without channels there are none.
  const int count = channels() > 0 && is_one_for_all ? 1 : channels();
  while (static_cast<int>(instances_.size()) < count) {
    LADSPA_Handle instance = descriptor_->instantiate(descriptor_, samples_per_second());
    if (!instance) {
      Log(VMR_LOGGER::ERROR, "Unable to start LADSPA plugin \"", name_,
          "\"; audio passes it unchanged.");
      // All or nothing: otherwise some channels would be filtered and others not. These were not
      // activated yet, so cleanup is enough.
      for (LADSPA_Handle each : instances_) descriptor_->cleanup(each);
      instances_.clear();
      return;
    }
    instances_.push_back(instance);
    // All instances read the same values straight from this vector. It must not grow later, or the
    // ports would point to freed memory.
    float* value = parameter_values_.data();
    for (unsigned long port = 0; port < descriptor_->PortCount; ++port)
      if (LADSPA_IS_PORT_CONTROL(descriptor_->PortDescriptors[port]))
        descriptor_->connect_port(instance, port, value++);
  }
  limiter_ = BURST_LIMITER(samples_per_second());
  // Lets connect_audio_ports() refill the list during process() without allocating.
  connected_channels_.reserve(sbuf_repp->buffer.size());
  connect_audio_ports();
  Log(VMR_LOGGER::SYSTEM, "(audiofx_ladspa) Instantiated ", count, " LADSPA plugin(s), each with ",
      audio_inputs_, " audio input port(s) and ", audio_outputs_, " output port(s), to chain with ",
      channels(), " channel(s) and srate of ", samples_per_second(), ".");
  activate();
}

void EFFECT_LADSPA::end_instances() {
  deactivate();
  for (LADSPA_Handle instance : instances_) descriptor_->cleanup(instance);
  instances_.clear();
}

void EFFECT_LADSPA::activate() {
  state_ = STATE::STARTED;
  // Controls still on their way go to their ends at once, as there is no sound yet that a jump
  // could disturb.
  for (size_t n = 0; n < glides_.size(); ++n)
    if (std::exchange(glides_[n].steps, 0) > 0) parameter_values_[n] = glides_[n].target;
  if (descriptor_->activate)
    for (LADSPA_Handle instance : instances_) descriptor_->activate(instance);
  guard_.TakeSignal();
}

void EFFECT_LADSPA::deactivate() {
  // LADSPA lets a plug-in leave this function out, and activate() too.
  if (!descriptor_->deactivate) return;
  for (LADSPA_Handle instance : instances_) descriptor_->deactivate(instance);
}

void EFFECT_LADSPA::reactivate() {
  deactivate();
  activate();
}

void EFFECT_LADSPA::forget_sound() {
  // Nothing was played since the last start, so making new instances would be wasted work.
  if (state_ == STATE::STARTED) return;
  end_instances();
  create_instances();
}

void EFFECT_LADSPA::connect_audio_ports(int start) {
  const auto& buffer = sbuf_repp->buffer;
  const int channels = sbuf_repp->number_of_channels();
  connected_channels_.clear();
  for (int channel = 0; channel < channels; ++channel)
    connected_channels_.push_back(buffer[channel].get());

  const bool is_one_for_all = audio_inputs_ > 1 || audio_outputs_ > 1;
  // There may be fewer channels now than when the instances were made.
  for (int n = 0; n < std::min(channels, static_cast<int>(instances_.size())); ++n) {
    int input = n, output = n;
    for (unsigned long port = 0; port < descriptor_->PortCount; ++port) {
      const LADSPA_PortDescriptor kind = descriptor_->PortDescriptors[port];
      if (!LADSPA_IS_PORT_AUDIO(kind)) continue;
      int& channel = LADSPA_IS_PORT_INPUT(kind) ? input : output;
      descriptor_->connect_port(instances_[n], port, buffer[channel].get() + start);
      // A single instance gives each input port, and likewise each output port, the next channel.
      // Two inputs on three channels take the first two; on one channel both share it.
      if (is_one_for_all) channel = std::min(channel + 1, channels - 1);
    }
  }
}

/// Operators before this one may have changed the buffer's channels.
bool EFFECT_LADSPA::is_connected() const {
  const auto& buffer = sbuf_repp->buffer;
  // Given both ends, std::equal also notices a changed number of channels.
  return std::equal(
      buffer.begin(), buffer.begin() + sbuf_repp->number_of_channels(), connected_channels_.begin(),
      connected_channels_.end(),
      [](const auto& channel, const float* connected) { return channel.get() == connected; });
}

void EFFECT_LADSPA::run(int samples) {
  if (state_ == STATE::CRASHED) return;
  // An instance without a channel would work on its own output again and again.
  const int count = std::min(static_cast<int>(instances_.size()), sbuf_repp->number_of_channels());
  guard_.WatchTime();
  const bool is_good = guard_.Run([&] {
    for (int n = 0; n < count; ++n) descriptor_->run(instances_[n], samples);
  });
  if (is_good) return;
  is_fragile_ = true;
  // The state becomes CRASHED in either case. After a move by hand there is no message yet, as
  // process() starts the plug-in again; if that fails too, the state is no longer MOVED and it is
  // logged.
  if (std::exchange(state_, STATE::CRASHED) == STATE::MOVED) return;  // it gets one more try
  Log(VMR_LOGGER::ERROR, "LADSPA plugin \"", name_,
      "\" can't compute with these values; it is silent until one is set.");
}

void EFFECT_LADSPA::process() {
  // Kept now, because a failure below replaces MOVED.
  const bool may_try_again = state_ == STATE::MOVED;
  if (!is_connected()) connect_audio_ports();
  // Before the plug-in overwrites the input with its output.
  limiter_.hear_input(*sbuf_repp);
  const int length = sbuf_repp->length_in_samples();
  int done = 0;
  // The length is checked first, so that no step of a glide is used up without sound. With two
  // steps left and 1024 samples, this runs 32 and 32, and the remaining 960 go in one piece below.
  while (done < length && move_controls()) {
    const int step = std::min(kGlideStep, length - done);
    run(step);
    done += step;
    connect_audio_ports(done);
  }
  if (done < length) run(length - done);
  // Back to the beginning for the next period. is_connected() wouldn't notice, as it compares
  // where channels begin.
  if (done > 0) connect_audio_ports();
  if (state_ == STATE::CRASHED) {
    // Just the channels the plug-in writes to: one output with four instances makes four, a stereo
    // plug-in two. Others keep their sound.
    const int outputs = audio_outputs_ * static_cast<int>(instances_.size());
    for (int c = 0; c < std::min(outputs, sbuf_repp->number_of_channels()); ++c)
      std::ranges::fill(samples(c), 0.0f);
  }
  // What a plugin makes comes from outside, like a file.
  int replaced = 0;
  for (int c = 0; c < sbuf_repp->number_of_channels(); ++c)
    for (float& sample : samples(c)) {
      const float finite = finite_sample(sample);
      // True for NaN too, which differs from everything.
      replaced |= finite != sample;
      sample = finite;
    }
  // The larger state wins, so CRASHED isn't weakened to FAILED.
  if (replaced) state_ = std::max(state_, STATE::FAILED);
  limiter_.limit_output(*sbuf_repp);
  if (state_ == STATE::STARTED) state_ = STATE::PLAYS;
  // Comes after the line above, so that the restarted plug-in stays STARTED. It then has no
  // further try until a value is set.
  if (state_ >= STATE::FAILED && may_try_again) reactivate();
}
