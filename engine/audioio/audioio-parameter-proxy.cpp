/*
 * Keeps the text of all parameters, its own and the child's, in one list, and passes the child's
 * on with their numbers shifted by own_count. Setting the child's type makes a new child through
 * the factory and gives it everything stored so far, so parameters may arrive in any order. An
 * unknown type leaves a null object in place and becomes an error only in check_child().
 */
#include "audioio/audioio-parameter-proxy.h"

#include <utility>

#include "audioio/audioio-null.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

std::string AUDIO_IO_PARAMETER_PROXY::parameter_names() const {
  return std::string(kind_.names) + "," + child()->parameter_names();
}

void AUDIO_IO_PARAMETER_PROXY::set_parameter(int param, std::string value) {
  kind_.log(VMR_LOGGER::OBJECTS, "set_parameter ", label(), ".");
  store_parameter(param, std::move(value));
}

void AUDIO_IO_PARAMETER_PROXY::store_parameter(int param, std::string value) {
  if (param < 1) return;
  if (params_.size() < static_cast<size_t>(param)) params_.resize(param);
  params_[param - 1] = value;
  // With own_count 2 and child_type 3, parameter 3 makes the child and parameter 4 becomes the
  // child's second. While the proxy is open the child isn't replaced, since that would destroy it
  // in use; a new type is then passed on like its other parameters.
  if (param == kind_.child_type && !is_open())
    make_child();
  else if (param > kind_.own_count)
    child()->set_parameter(param - kind_.own_count, std::move(value));
}

std::string AUDIO_IO_PARAMETER_PROXY::stored_parameter(int param) const {
  return param >= 1 && static_cast<size_t>(param) <= params_.size() ? params_[param - 1] : "";
}

std::string AUDIO_IO_PARAMETER_PROXY::get_parameter(int param) const {
  kind_.log(VMR_LOGGER::OBJECTS, "get_parameter ", label(), ".");
  return param > kind_.own_count ? child()->get_parameter(param - kind_.own_count)
                                 : stored_parameter(param);
}

void AUDIO_IO_PARAMETER_PROXY::make_child() {
  const std::string type = stored_parameter(kind_.child_type);
  std::unique_ptr<AUDIO_IO> object;
  if (!type.empty()) object = factory_(hxu_escape_argument(type));
  known_ = object != nullptr;
  // The null object keeps child() usable for an unknown type. The count in the loop below is asked
  // for anew on each pass, as it can grow.
  set_child(known_ ? std::move(object) : std::make_unique<NULLFILE>("uninitialized"));
  // The child may be a proxy, too, and have more parameters with each that is set.
  for (int i = 1; i <= hxu_count_arguments(child()->parameter_names()); ++i)
    child()->set_parameter(i, stored_parameter(i + kind_.own_count));
}

void AUDIO_IO_PARAMETER_PROXY::check_child(const std::string& section) const {
  if (!known_)
    throw SETUP_ERROR(SETUP_ERROR::object_type, section + "Unknown object type \"" +
                                                    stored_parameter(kind_.child_type) + "\".");
}

void AUDIO_IO_PARAMETER_PROXY::seek_child(int64_t position) {
  if (child()->is_open())
    child()->seek_position_in_samples(position);
  else
    child()->set_position_in_samples(position);
}
