/*
 * Turns one line of options into parallel chains of operators and controllers and runs them as a
 * single chain operator. Parsing goes word by word, puts each new object into the newest chain and
 * notes which of its arguments follow a parameter of the whole; later calls on that parameter are
 * passed on to the followers. init() binds the caller's buffer to the first chain and prepares a
 * separate buffer for each further one. process() belongs between init() and release(), and leaves
 * the average of the chains in the bound buffer.
 */
#include "setup/preset.h"

#include <algorithm>
#include <memory>

#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"
#include "operators/generic-controller.h"
#include "setup/vmr-chain.h"
#include "setup/vmr-object-factory.h"
#include "setup/vmr-option-text.h"

namespace {

constexpr char kUnit[] = "preset";
// Limits how far a number in the text can grow the tables: %1000 is accepted, while %1001 becomes
// a plain 0.0 that follows nothing.
constexpr int kMaxParameters = 1000;

constexpr MODULE_LOG Log(kUnit);

float Number(const std::string& text) { return static_cast<float>(hxu_string_to_double(text)); }

/// "-pd..." and "-pp...".
bool IsPresetOption(const std::string& word) {
  return word.size() > 2 && word[0] == '-' && word[1] == 'p' && (word[2] == 'd' || word[2] == 'p');
}

/// "-" where a list skips a parameter.
bool IsSkipped(const std::string& argument) { return argument.starts_with('-'); }

}  // namespace

PRESET::PRESET() : VMR_SAMPLERATE_AWARE(384000) {}

PRESET::PRESET(const std::string& definition) : PRESET() { parse(definition); }

// Defined here because the header only declares CHAIN, and destroying the chains needs the
// complete type.
PRESET::~PRESET() = default;

void PRESET::parse(const std::string& definition) {
  DBC_REQUIRE(!definition.empty(), "formatted_string.empty() == false");
  definition_ = definition;
  // There is one chain more than there are buffers: chain 0 works in the caller's buffer, chain n
  // in buffers_[n - 1]. A second call would add a chain without a buffer and break that pairing.
  chains_.push_back(std::make_unique<CHAIN>());
  chains_.back()->set_samples_per_second(samples_per_second());
  for (const std::string& word : hxu_split_words(definition)) {
    Log(VMR_LOGGER::OBJECTS, "Parsing: ", word, ".");
    if (word == "|") {
      buffers_.push_back(std::make_unique<SAMPLE_BUFFER>());
      chains_.push_back(std::make_unique<CHAIN>());
    } else if (IsPresetOption(word)) {
      parse_preset_option(word);
    } else if (word.starts_with('-')) {
      parse_operator_option(word);
    }
  }
  parsed_ = true;
}

void PRESET::parse_operator_option(const std::string& word) {
  const std::string keyword = hxu_get_option_keyword(word);
  std::vector<std::string> args = hxu_get_arguments(word);

  struct Reference {
    int preset_param, argument;
  };
  std::vector<Reference> references;
  for (size_t n = 0; n < args.size(); ++n) {
    if (!args[n].starts_with('%')) {
      args[n] = vmr_option_argument(args[n]);
      continue;
    }
    // Within one option the references count upwards at least by one each. In "-eac:%2,%1" the
    // first gives max(2, 1) = 2 and the second max(1, 2) = 2, so both follow parameter 2. Text
    // that is no number, as in "%0,%x", falls back to the position among the references, here 1
    // and 2.
    const int param =
        std::max(hxu_string_to_int(args[n].substr(1)), static_cast<int>(references.size()) + 1);
    // The object is made with zero in this place, until a default or set_parameter() supplies a
    // value.
    args[n] = "0.0";
    if (param > kMaxParameters) {
      Log(VMR_LOGGER::INFO, "Presets have at most ", kMaxParameters, " parameters: \"", word,
          "\".");
      continue;
    }
    references.push_back({param, static_cast<int>(n) + 1});
    if (static_cast<int>(param_names_.size()) < param) {
      // Parameters that were passed over get empty names: %3 alone leads to two empty ones and
      // "arg-3".
      param_names_.resize(param);
      param_names_.back() = "arg-" + hxu_number_to_string(param);
    }
  }

  OPERATOR* object = create_object(keyword, "-" + keyword + ":" + hxu_join_strings(args, ","));
  if (!object) return;
  // The first argument of a plug-in says which one it is.
  const int first = keyword == "el" || keyword == "eli" ? 2 : 1;
  // Arguments of the option become parameters of the object: argument 2 of "-el:amp_mono,%1" is
  // its parameter 2 - 2 + 1 = 1, argument 1 of "-ea:%1" is 1 - 1 + 1 = 1. The plain pointers stay
  // good because the chains own the objects and chains_ only grows.
  for (const Reference& reference : references) {
    if (static_cast<int>(slaves_.size()) < reference.preset_param)
      slaves_.resize(reference.preset_param);
    slaves_[reference.preset_param - 1].push_back({object, reference.argument - first + 1});
  }
}

/// An operator or controller in the last chain; none when the option makes nothing.
OPERATOR* PRESET::create_object(const std::string& keyword, const std::string& option) {
  CHAIN& chain = *chains_.back();
  auto chainop = VMR_OBJECT_FACTORY::create_chain_operator(option);
  if (!chainop) chainop = VMR_OBJECT_FACTORY::create_ladspa_plugin(option);
  if (chainop) {
    CHAIN_OPERATOR* added = chainop.get();
    chain.add_chain_operator(std::move(chainop));
    // Controllers that come next in the line drive this operator, until another operator or -kx
    // changes the target.
    chain.selected_chain_operator_as_target();
    return added;
  }

  if (keyword == "kx") {
    if (chain.get_selected_controller()) chain.selected_controller_as_target();
    return nullptr;
  }

  auto controller = VMR_OBJECT_FACTORY::create_controller(option);
  if (!controller) return nullptr;
  if (!chain.target()) {
    Log(VMR_LOGGER::INFO, "Nothing to control for \"", option, "\".");
    return nullptr;
  }
  // Noted before the move, which leaves `controller` empty. The chain owns it from then on.
  inner_controllers_.push_back(controller.get());
  chain.add_controller(std::move(controller));
  return inner_controllers_.back();
}

void PRESET::parse_preset_option(const std::string& word) {
  const std::vector<std::string> args = hxu_get_arguments(word);
  if (word[2] == 'd') {
    preset_description_ = args.empty() ? "" : args[0];
    return;
  }
  // A bare "-pp" is skipped without a message; below this, word[3] is a real character.
  if (word.size() == 3) return;
  if (word[3] == 'n') {
    param_names_ = args;
    return;
  }
  if (std::string("dltu").find(word[3]) == std::string::npos) {
    Log(VMR_LOGGER::INFO, "Unknown preset option (1) ", word, ".");
    return;
  }
  // Makes room for every index used below. The table never shrinks, so a short list leaves what
  // earlier ones said about further parameters.
  param_infos_.resize(std::max(param_infos_.size(), args.size()));
  for (size_t n = 0; n < args.size(); ++n)
    set_parameter_info(word[3], static_cast<int>(n), args[n]);
}

/// `kind` is the letter of the option that holds the argument.
void PRESET::set_parameter_info(char kind, int index, const std::string& argument) {
  PARAMETER_INFO& info = param_infos_[index];
  switch (kind) {
    case 'd':
      if (IsSkipped(argument)) return;
      info.default_value = Number(argument);
      // Reaches just the objects that were parsed before this option. One that refers to the
      // parameter later in the line keeps its 0.0.
      set_parameter(index + 1, info.default_value);
      return;
    case 'l':
      // A minus sign in front of a number skips as well: "-5" leaves the parameter unbounded, so
      // no negative bound comes from the text.
      info.bounded_below = !IsSkipped(argument);
      if (info.bounded_below) info.lower_bound = Number(argument);
      return;
    case 'u':
      info.bounded_above = !IsSkipped(argument);
      if (info.bounded_above) info.upper_bound = Number(argument);
      return;
    case 't':
      info.integer = argument.find('i') != argument.npos;
      info.logarithmic = argument.find('l') != argument.npos;
      info.output = argument.find('o') != argument.npos;
      info.toggled = argument.find('t') != argument.npos;
      Log(VMR_LOGGER::OBJECTS, "Setting preset toggles: integer=", info.integer,
          ", log=", info.logarithmic, ", output=", info.output, ", toggle=", info.toggled, ".");
  }
}

std::string PRESET::parameter_names() const { return hxu_join_strings(param_names_, ","); }

void PRESET::set_parameter(int param, float value) {
  if (param < 1 || param > static_cast<int>(slaves_.size())) return;
  for (const Slave& slave : slaves_[param - 1]) slave.object->set_parameter(slave.param, value);
}

float PRESET::get_parameter(int param) const {
  // The first follower speaks for all of them. A parameter that was passed over has an empty list:
  // with %2 alone, parameter 1 reads 0.
  if (param < 1 || param > static_cast<int>(slaves_.size()) || slaves_[param - 1].empty()) return 0;
  const Slave& slave = slaves_[param - 1].front();
  return slave.object->get_parameter(slave.param);
}

bool PRESET::is_parameter_count(int param) const {
  return param >= 1 && param <= static_cast<int>(slaves_.size()) &&
         std::any_of(slaves_[param - 1].begin(), slaves_[param - 1].end(), [](const Slave& slave) {
           return slave.object->is_parameter_count(slave.param);
         });
}

void PRESET::describe_parameter(int param, PARAMETER_INFO* info) const {
  if (param >= 1 && param <= static_cast<int>(param_infos_.size())) *info = param_infos_[param - 1];
}

void PRESET::make_room(int param, float value) {
  if (param < 1 || param > static_cast<int>(slaves_.size())) return;
  for (const Slave& slave : slaves_[param - 1]) slave.object->make_room(slave.param, value);
}

void PRESET::glide_parameter(int param, float value) {
  if (param < 1 || param > static_cast<int>(slaves_.size())) return;
  for (const Slave& slave : slaves_[param - 1]) slave.object->glide_parameter(slave.param, value);
}

PRESET* PRESET::clone() const {
  // The new instance starts with the defaults of its definition, so the current values are carried
  // over one by one. Derived presets make theirs from a name, which need not give the same number
  // of parameters; hence the smaller count. The caller owns the copy.
  PRESET* copy = new_instance();
  const int count = std::min(number_of_params(), copy->number_of_params());
  for (int n = 1; n <= count; ++n) copy->set_parameter(n, get_parameter(n));
  return copy;
}

void PRESET::seek_controllers(int64_t position) {
  for (GENERIC_CONTROLLER* controller : inner_controllers_)
    controller->seek_position_in_samples(position);
}

void PRESET::init(SAMPLE_BUFFER* sbuf) {
  DBC_REQUIRE(samples_per_second() > 0, "samples_per_second() > 0");
  bound_buffer_ = sbuf;
  const int channels = sbuf->number_of_channels();
  for (size_t n = 0; n < chains_.size(); ++n) {
    SAMPLE_BUFFER* buffer = sbuf;
    if (n > 0) {
      buffer = buffers_[n - 1].get();
      buffer->reserve_like(*sbuf);
      buffer->set_length_in_samples(sbuf->length_in_samples());
      buffer->set_number_of_channels(channels);
    }
    chains_[n]->set_samples_per_second(samples_per_second());
    chains_[n]->init(buffer, channels, channels);
  }
}

void PRESET::release() {
  for (auto& chain : chains_) chain->release();
  bound_buffer_ = nullptr;
}

void PRESET::process() {
  // Every copy must be taken before the first chain runs, since that one overwrites the input in
  // the bound buffer. The number of channels is set again because a chain may have changed it in
  // the last period.
  for (auto& buffer : buffers_) {
    buffer->set_number_of_channels(bound_buffer_->number_of_channels());
    buffer->copy_matching_channels(*bound_buffer_);
  }
  for (auto& chain : chains_) chain->process();
  if (buffers_.empty()) return;

  const int count = static_cast<int>(chains_.size());
  // With "| -ea:50" and an input of 1, the chains make 1 and 0.5, and the result is 1/2 + 0.5/2 =
  // 0.75.
  bound_buffer_->divide_by(static_cast<float>(count));
  for (auto& buffer : buffers_) bound_buffer_->add_buffer_weighted(*buffer, count);
}

void PRESET::restart() {
  for (auto& chain : chains_) chain->seek_to_beginning();
}

void PRESET::forget_sound() {
  for (auto& chain : chains_) chain->forget_sound();
}

int PRESET::output_channels(int input_channels) const {
  int channels = input_channels;
  // Without parse() there are no chains, and the number passes unchanged, as the audio does.
  if (!chains_.empty())
    for (const auto& chainop : chains_.front()->chain_operators())
      channels = chainop->output_channels(channels);
  return channels;
}

void PRESET::set_samples_per_second(int rate) {
  for (auto& chain : chains_) chain->set_samples_per_second(rate);
  VMR_SAMPLERATE_AWARE::set_samples_per_second(rate);
}

MISSING_OPERATOR::MISSING_OPERATOR(const std::string& option) : option_(option) {
  // Nothing is parsed, so there are no followers either: setting a parameter has no effect, and
  // the values live on only in the text of the option.
  set_name(hxu_get_argument(1, option) + " (missing)");
}
