/*
 * Takes an oscillator's start value, end value and points from a line of text that is looked up by
 * preset number. Setting parameter 3 loads and parses the text at once; the base class then plays
 * the result like points set by hand.
 */
#include "operators/osc-gen-file.h"

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"
#include "base/vmr-resources.h"
#include "operators/parameter-table.h"

namespace {

constexpr MODULE_LOG Log("osc-gen-file");

}  // namespace

void GENERIC_OSCILLATOR_FILE::set_parameter(int param, float value) {
  // The base class has its point count at number 3 and points from 6 on, so nothing but 1 and 2
  // may reach it.
  if (param == 1 || param == 2) {
    GENERIC_OSCILLATOR::set_parameter(param, value);
  } else if (param == 3 && !(is_loaded_ && preset_number_ == whole_number(value))) {
    preset_number_ = whole_number(value);
    load_preset(preset_number_);
  }
}

float GENERIC_OSCILLATOR_FILE::get_parameter(int param) const {
  if (param == 3) return static_cast<float>(preset_number_);
  return param == 1 || param == 2 ? GENERIC_OSCILLATOR::get_parameter(param) : 0;
}

void GENERIC_OSCILLATOR_FILE::load_preset(int number) {
  Log(VMR_LOGGER::SYSTEM, "Opening genosc envelope file.");
  const VMR_RESOURCES resources;
  const std::string name = "/" + resources.resource("resource-file-genosc-envelopes");
  const std::string key = hxu_number_to_string(number);
  RESOURCE_FILE file(resources.resource("user-resource-directory") + name);
  // The user's file goes first for each number; the installed one is opened only if the number is
  // missing there.
  if (!file.has(key)) file = RESOURCE_FILE(resources.resource("resource-directory") + name);
  // After a failure the old cycle plays on, and setting the same number again makes another
  // attempt.
  is_loaded_ = file.has(key);
  if (is_loaded_)
    parse_envelope(file.resource(key));
  else
    Log(VMR_LOGGER::INFO, "ERROR: Oscillator preset ", key, " not found!");
}

/// "start end position value position value ..."
void GENERIC_OSCILLATOR_FILE::parse_envelope(const std::string& text) {
  std::vector<double> numbers;
  for (const std::string& word : hxu_split_words(text))
    numbers.push_back(hxu_string_to_double(word));
  if (numbers.empty()) return;
  set_start_value(numbers[0]);
  if (numbers.size() == 1) return;
  set_end_value(numbers[1]);
  // "0 1 0.5 0.8" starts at 0, ends at 1 and has one point, 0.8 at half the cycle.
  set_points({numbers.begin() + 2, numbers.end()});
}
