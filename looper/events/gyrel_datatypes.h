// The small typed values that bindings, conditions and displays compute with.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

#include "basics/relaxed.h"

enum CoreDataType : int32_t {
  T_char,
  T_int,
  T_long,  ///< 32 bits, like T_int
  T_float,
  T_range,
  T_variable,     ///< a UserVariable held by value
  T_variableref,  ///< a pointer to one
  T_invalid
};

/// The type of a declaration's word: "char", "int", "long", "float" or "range".
CoreDataType GetCoreDataType(std::string_view name);

struct Range {
  int32_t lo = 0, hi = 0;

  bool Contains(int32_t value) const { return lo <= value && value <= hi; }
  bool operator==(const Range&) const = default;
};

/// A value with a type: a variable of the configuration, a parameter or an intermediate result. Any
/// thread may read it while another writes: it sees the old value or the new one. Nothing here
/// allocates, except for names and texts.
class UserVariable {
 public:
  UserVariable() = default;  ///< a T_char of 0
  UserVariable(char value);
  UserVariable(int32_t value);
  UserVariable(float value);
  UserVariable(Range value);
  /// Copies type and value, no name and no link.
  UserVariable(const UserVariable& source);
  UserVariable& operator=(const UserVariable& source);

  /// Makes this a system variable: it shows the program's field from now on. The field must outlive
  /// it.
  void Link(const Relaxed<char>& field);
  void Link(const Relaxed<int32_t>& field);
  void Link(const Relaxed<float>& field);
  bool IsSystemVariable() const { return field_ != nullptr; }

  CoreDataType type() const { return type_; }
  /// For a new variable: its value becomes 0.
  void SetType(CoreDataType type);

  /// Reals are truncated toward zero. What can't be converted gives 0 and a warning.
  explicit operator char() const;
  explicit operator int32_t() const;
  explicit operator float() const;
  explicit operator Range() const;

  /// These keep the type. A system variable can't be set: false, and nothing changes.
  bool SetFrom(const UserVariable& source);
  bool SetFromText(std::string_view text);
  /// SetFrom, unless the value is no longer `before`: then false. Not for a system variable.
  bool Replace(const UserVariable& before, const UserVariable& source);

  /// Widens this value as far as `other` needs it: char, int, long, float.
  void RaisePrecision(const UserVariable& other);
  UserVariable& operator+=(const UserVariable& operand);
  UserVariable& operator-=(const UserVariable& operand);
  UserVariable& operator*=(const UserVariable& operand);
  /// Gives a float; division by 0 changes nothing.
  UserVariable& operator/=(const UserVariable& operand);
  /// The distance between both, in the wider type.
  UserVariable GetDelta(const UserVariable& other) const;

  /// A number equals a range that it lies in.
  bool operator==(const UserVariable& other) const;
  bool operator>(const UserVariable& other) const;

  /// "5", "0.50", "3>7"
  std::string GetText() const;

  std::string name;  ///< empty for a value that is no variable; not changed once others see it

 private:
  uint64_t Load() const;  ///< the value's bytes
  template <typename T>
  T Get() const;  ///< T is the type of the value
  template <typename T>
  void Become(CoreDataType type, T value);
  template <typename Number>
  Number To() const;
  template <typename Operation>
  UserVariable& Apply(Operation operation, const UserVariable& operand);

  CoreDataType type_ = T_char;
  std::atomic<uint64_t> data_ = 0;  ///< the value's bytes, of the type above
  const void* field_ = nullptr;     ///< a system variable's Relaxed, of the type above
};
