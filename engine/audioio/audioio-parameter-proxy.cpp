#include "audioio/audioio-parameter-proxy.h"

#include <utility>

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"
#include "setup/vmr-object-factory.h"

void AUDIO_IO_PARAMETER_PROXY::log(const std::string& text) const {
  VMR_LOGGER::instance().log_message(VMR_LOGGER::OBJECTS, kind_.module, kind_.log_prefix + text);
}

std::string AUDIO_IO_PARAMETER_PROXY::parameter_names() const {
  return std::string(kind_.names) + "," + child()->parameter_names();
}

void AUDIO_IO_PARAMETER_PROXY::set_parameter(int param, std::string value) {
  log("set_parameter " + label() + ".");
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
  log("get_parameter " + label() + ".");
  if (param > kind_.own_count && made_) return child()->get_parameter(param - kind_.own_count);
  return stored_parameter(param);
}

bool AUDIO_IO_PARAMETER_PROXY::make_child() {
  if (made_) return known_;
  // The factory takes an option apart; this is one argument of it.
  std::string type = stored_parameter(kind_.child_type);
  type = hxu_replace_all(hxu_replace_all(type, ",", "\\,"), ":", "\\:");
  std::unique_ptr<AUDIO_IO> object;
  if (!type.empty()) object = VMR_OBJECT_FACTORY::create_audio_object(type);
  known_ = object != nullptr;
  if (known_) set_child(std::move(object));
  for (int i = 1; i <= hxu_count_arguments(child()->parameter_names()); ++i)
    child()->set_parameter(i, stored_parameter(i + kind_.own_count));
  made_ = true;
  return known_;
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
