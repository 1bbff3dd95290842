#pragma once

#include <memory>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "audioio/audioio.h"
#include "base/hxu_utils.h"

/// Makes the audio object that the arguments of an option describe, such as "reverse,take.wav";
/// none when there is no such kind. Objects that stand in front of others are handed one.
using AUDIO_OBJECT_FACTORY = std::unique_ptr<AUDIO_IO> (*)(const std::string& arguments);

/// What most classes of audio objects have in common. Derive from it instead of from Base:
///
///   class RAWFILE : public AUDIO_OBJECT<RAWFILE, AUDIO_IO_BUFFERED> {
///     static constexpr const char* parameter_list = "label,toggle_mmap";
///
/// new_instance() answers a default-constructed object, clone() one with the same parameters.
/// With a (public) parameter_list, parameter 1 is the label and the others are texts kept here.
template <typename Class, typename Base>
class AUDIO_OBJECT : public Base {
 public:
  using Base::Base;

  Base* new_instance() const override { return make().release(); }

  Base* clone() const override {
    std::unique_ptr<Class> copy = make();
    const int count = hxu_count_arguments(this->parameter_names());
    for (int n = 1; n <= count; ++n) copy->set_parameter(n, this->get_parameter(n));
    return copy.release();
  }

  std::string parameter_names() const override {
    if constexpr (requires { Class::parameter_list; })
      return Class::parameter_list;
    else
      return Base::parameter_names();
  }

  void set_parameter(int param, std::string value) override {
    if constexpr (requires { Class::parameter_list; }) {
      if (param > 1 && param <= hxu_count_arguments(Class::parameter_list)) {
        if (texts_.size() < static_cast<size_t>(param)) texts_.resize(param);
        texts_[param - 1] = std::move(value);
        return;
      }
    }
    Base::set_parameter(param, std::move(value));
  }

  std::string get_parameter(int param) const override {
    if constexpr (requires { Class::parameter_list; })
      if (param > 1) return static_cast<size_t>(param) <= texts_.size() ? texts_[param - 1] : "";
    return Base::get_parameter(param);
  }

 private:
  std::unique_ptr<Class> make() const {
    if constexpr (std::is_default_constructible_v<Class>)
      return std::make_unique<Class>();
    else
      return std::make_unique<Class>(this->factory());
  }

  std::vector<std::string> texts_;
};
