#pragma once

#include <string>

/// Whatever the engine creates by keyword: it has a name to show.
class VMR_OBJECT {
 public:
  virtual ~VMR_OBJECT() = default;

  virtual std::string name() const = 0;
  virtual std::string description() const { return name(); }
};

/// Parameters numbered from 1. T is float for operators and controllers, std::string for audio
/// objects, object managers and MIDI devices.
template <typename T>
class DYNAMIC_PARAMETERS {
 public:
  virtual ~DYNAMIC_PARAMETERS() = default;

  /// The names in order, joined by commas.
  virtual std::string parameter_names() const = 0;
  virtual void set_parameter(int param, T value) = 0;
  virtual T get_parameter(int param) const = 0;
};

/// An object that can make others of its class; registered prototypes are copied this way. The
/// caller owns the answer and wraps it at once in a std::unique_ptr; a plain pointer lets derived
/// classes answer their own type.
template <typename T>
class DYNAMIC_OBJECT : public DYNAMIC_PARAMETERS<T>, public VMR_OBJECT {
 public:
  /// With the same parameter values.
  virtual DYNAMIC_OBJECT* clone() const = 0;
  /// With default parameter values.
  virtual DYNAMIC_OBJECT* new_instance() const = 0;
};
