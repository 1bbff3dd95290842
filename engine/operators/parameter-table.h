// Numbered parameters as a table of names and members, for effects, gates and controller sources.
#pragma once

#include <algorithm>
#include <climits>
#include <cmath>
#include <functional>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <type_traits>

#include "base/vmr-operator.h"

/// What a front end is told about a parameter. Values are not held to the bounds; an infinite bound
/// is none.
struct PARAMETER_RANGE {
  float default_value = 0;
  float lower = -INFINITY;
  float upper = INFINITY;
  bool toggled = false;
  bool integer = false;
  bool logarithmic = false;
  bool output = false;
};

/// One parameter of class E. Without a range it is described by its present value.
template <typename E>
struct PARAMETER {
  const char* name;
  float (*get)(const E&);
  void (*set)(E&, float);
  std::optional<PARAMETER_RANGE> range = {};
};

/// A whole number from outside: truncated, held to the type's range, 0 for what is no number.
inline int whole_number(double value) {
  return std::isnan(value) ? 0 : static_cast<int>(std::clamp<double>(value, INT_MIN, INT_MAX));
}

/// Gives class E its parameters, clone() and new_instance():
///
///   class EFFECT_LIMITER : public PARAMETERS<EFFECT_LIMITER, EFFECT_BASE> {
///    public:
///     explicit EFFECT_LIMITER(float limit = 100) { set_parameters({limit}); }
///     static std::span<const PARAMETER<EFFECT_LIMITER>> parameters();
///
///   std::span<const PARAMETER<EFFECT_LIMITER>> EFFECT_LIMITER::parameters() {
///     static constexpr PARAMETER<EFFECT_LIMITER> table[] = {
///         percent<&EFFECT_LIMITER::limit_>("limit-%"),
///     };
///     return table;
///   }
///
/// clone() uses the copy constructor, new_instance() the default one. The table may be that of a
/// base class of E. set_parameter() ignores numbers that the table doesn't have, get_parameter()
/// answers 0 for them.
template <typename E, typename BASE>
class PARAMETERS : public BASE {
 public:
  using BASE::BASE;

  std::string parameter_names() const override {
    std::string names;
    for (const auto& parameter : E::parameters()) {
      if (!names.empty()) names += ',';
      names += parameter.name;
    }
    return names;
  }
  void set_parameter(int param, float value) override {
    if (has(param)) E::parameters()[param - 1].set(static_cast<E&>(*this), value);
  }
  float get_parameter(int param) const override {
    return has(param) ? E::parameters()[param - 1].get(static_cast<const E&>(*this)) : 0;
  }
  void describe_parameter(int param, OPERATOR::PARAMETER_INFO* info) const override {
    if (!has(param)) return;
    BASE::describe_parameter(param, info);
    const auto& range = E::parameters()[param - 1].range;
    if (!range) return;
    info->default_value = range->default_value;
    info->bounded_below = std::isfinite(range->lower);
    info->lower_bound = info->bounded_below ? range->lower : 0;
    info->bounded_above = std::isfinite(range->upper);
    info->upper_bound = info->bounded_above ? range->upper : 0;
    info->toggled = range->toggled;
    info->integer = range->integer;
    info->logarithmic = range->logarithmic;
    info->output = range->output;
  }
  BASE* clone() const override { return new E(static_cast<const E&>(*this)); }
  BASE* new_instance() const override { return new E(); }

 protected:
  /// Parameters 1, 2 and so on; for constructors.
  void set_parameters(std::initializer_list<float> values) {
    int param = 0;
    for (const float value : values) PARAMETERS::set_parameter(++param, value);
  }

 private:
  static bool has(int param) {
    return param >= 1 && param <= static_cast<int>(E::parameters().size());
  }
};

// Rows of the table, by how the member keeps the value. `then` are member functions that are called
// after each change: percent<&E::feedback_, &E::compute_taps>("feedback-%").

template <typename E, typename V>
E parameter_owner(V E::*);
template <auto member>
using PARAMETER_OWNER = decltype(parameter_owner(member));

/// As it is. An integer member gets the value truncated, a bool whether it isn't 0.
template <auto member, auto... then>
constexpr auto plain(const char* name, std::optional<PARAMETER_RANGE> range = {}) {
  using E = PARAMETER_OWNER<member>;
  return PARAMETER<E>{name, [](const E& e) { return static_cast<float>(e.*member); },
                      [](E& e, float value) {
                        using V = std::remove_reference_t<decltype(e.*member)>;
                        if constexpr (std::is_same_v<V, bool>)
                          e.*member = value != 0;
                        else if constexpr (std::is_integral_v<V>)
                          e.*member = whole_number(value);
                        else
                          e.*member = value;
                        (std::invoke(then, e), ...);
                      },
                      range};
}

/// As a fraction of 1.
template <auto member, auto... then>
constexpr auto percent(const char* name, std::optional<PARAMETER_RANGE> range = {}) {
  using E = PARAMETER_OWNER<member>;
  return PARAMETER<E>{name, [](const E& e) { return static_cast<float>(e.*member * 100.0); },
                      [](E& e, float value) {
                        e.*member = value * 0.01;
                        (std::invoke(then, e), ...);
                      },
                      range};
}

/// Milliseconds as a number of samples, which needn't be whole.
template <auto member, auto... then>
constexpr auto milliseconds(const char* name, std::optional<PARAMETER_RANGE> range = {}) {
  using E = PARAMETER_OWNER<member>;
  return PARAMETER<E>{
      name,
      [](const E& e) { return static_cast<float>(e.*member * 1000.0 / e.samples_per_second()); },
      [](E& e, float value) {
        e.*member = static_cast<double>(value) * e.samples_per_second() * 0.001;
        (std::invoke(then, e), ...);
      },
      range};
}
