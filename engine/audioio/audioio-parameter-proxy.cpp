#include "audioio/audioio-parameter-proxy.h"

#include <utility>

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
  if (param > kind_.own_count && made_)
    child()->set_parameter(param - kind_.own_count, std::move(value));
}

std::string AUDIO_IO_PARAMETER_PROXY::stored_parameter(int param) const {
  return param >= 1 && static_cast<size_t>(param) <= params_.size() ? params_[param - 1] : "";
}

std::string AUDIO_IO_PARAMETER_PROXY::get_parameter(int param) const {
  kind_.log(VMR_LOGGER::OBJECTS, "get_parameter ", label(), ".");
  if (param > kind_.own_count && made_) return child()->get_parameter(param - kind_.own_count);
  return stored_parameter(param);
}

void AUDIO_IO_PARAMETER_PROXY::configure(AUDIO_IO& child) const {
  for (int i = 1; i <= hxu_count_arguments(child.parameter_names()); ++i)
    child.set_parameter(i, stored_parameter(i + kind_.own_count));
}

/// None when the object factory doesn't know the type.
std::unique_ptr<AUDIO_IO> AUDIO_IO_PARAMETER_PROXY::new_child() const {
  const std::string type = stored_parameter(kind_.child_type);
  std::unique_ptr<AUDIO_IO> object;
  if (!type.empty()) object = factory_(hxu_escape_argument(type));
  if (object) configure(*object);
  return object;
}

bool AUDIO_IO_PARAMETER_PROXY::make_child() {
  if (made_) return known_;
  std::unique_ptr<AUDIO_IO> object = new_child();
  known_ = object != nullptr;
  if (known_)
    set_child(std::move(object));
  else
    configure(*child());
  made_ = true;
  return known_;
}

std::string AUDIO_IO_PARAMETER_PROXY::file_name() const {
  if (made_) return child()->file_name();
  const std::unique_ptr<AUDIO_IO> object = new_child();
  return object ? object->file_name() : "";
}

void AUDIO_IO_PARAMETER_PROXY::seek_child(int64_t position) {
  if (child()->is_open())
    child()->seek_position_in_samples(position);
  else
    child()->set_position_in_samples(position);
}

void AUDIO_IO_PARAMETER_PROXY::close() {
  close_child();
  AUDIO_IO::close();
}
