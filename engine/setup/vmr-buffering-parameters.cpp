/*
 * Fills six optional buffering values from one comma-separated text, counts those that are set and
 * writes them out for the log.
 */
#include "setup/vmr-buffering-parameters.h"

#include "base/hxu_utils.h"

void VMR_BUFFERING_PARAMETERS::set_all(const std::string& text) {
  const auto number = [&](int n) { return hxu_string_to_int(hxu_get_argument(n, text)); };
  // Only the exact text "true" switches a flag on. Other text sets it to false, which still counts
  // as a set value.
  const auto flag = [&](int n) { return hxu_get_argument(n, text) == "true"; };
  set_buffersize(number(1));
  set_raised_priority(flag(2));
  set_sched_priority(number(3));
  set_double_buffering(flag(4));
  set_double_buffer_size(number(5));
  set_max_buffers(flag(6));
}

int VMR_BUFFERING_PARAMETERS::number_of_set_values() const {
  // Each has_value() adds 1 or 0, so a value set to 0 or false is counted too.
  return buffersize_rep.has_value() + raised_priority_rep.has_value() +
         sched_priority_rep.has_value() + double_buffering_rep.has_value() +
         double_buffer_size_rep.has_value() + max_buffers_rep.has_value();
}

std::string VMR_BUFFERING_PARAMETERS::to_string() const {
  STRING_BUILDER text;
  // A missing value is written as 0 and looks the same as one set to 0 or false.
  text << "\nbuffersize: " << buffersize_rep.value_or(0)                     //
       << "\nraised_priority: " << int{raised_priority_rep.value_or(false)}  //
       << "\nsched_priority: " << sched_priority_rep.value_or(0)             //
       << "\ndouble buffering: " << int{double_buffering_rep.value_or(false)}
       << "\ndouble buffer size: " << double_buffer_size_rep.value_or(0)
       << "\nmax buffers: " << int{max_buffers_rep.value_or(false)};
  return text.text();
}
