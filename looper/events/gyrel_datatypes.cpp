/*
 * Holds a number or a range of two integers as raw bytes in one 64-bit atomic, with a type that
 * says how to read them. Load fetches the bytes, from the linked program field if there is one;
 * Get reads them as their own type, To converts them, and Become sets a new type and value.
 * Arithmetic first widens the left side and then works in its type. SetFrom and SetFromText
 * convert to the type already there, while assignment takes over the other's type.
 */
#include "looper/events/gyrel_datatypes.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <functional>
#include <limits>

#include "basics/number_text.h"
#include "looper/events/gyrel_mem.h"

namespace {

// Printing may block, so warnings are dropped during an audio period.
void Warn(const char* text) {
  if (!AudioPeriod::Here()) std::printf(" UserVariable: WARNING: %s\n", text);
}

/// Toward zero. What doesn't fit becomes the nearest that does.
int32_t Truncate(double value) {
  // clamp would pass NaN on, and converting that to an integer is undefined.
  if (std::isnan(value)) return 0;
  using Limits = std::numeric_limits<int32_t>;
  return static_cast<int32_t>(std::clamp<double>(value, Limits::min(), Limits::max()));
}

template <typename T>
uint64_t Pack(T value) {
  // The unused bytes must be 0: Replace compares the whole word, so equal values need equal words.
  uint64_t data = 0;
  std::memcpy(&data, &value, sizeof value);
  return data;
}

int32_t ReadInteger(std::string_view text) {
  return Truncate(ReadNumber<double>(text).value_or(0));
}

}  // namespace

CoreDataType GetCoreDataType(std::string_view name) {
  // In the order of CoreDataType, as the index becomes the type.
  constexpr std::string_view kNames[] = {"char", "int", "long", "float", "range"};
  const auto* const found = std::find(std::begin(kNames), std::end(kNames), name);
  return found == std::end(kNames) ? T_invalid : static_cast<CoreDataType>(found - kNames);
}

UserVariable::UserVariable(char value) { Become(T_char, value); }
UserVariable::UserVariable(int32_t value) { Become(T_int, value); }
UserVariable::UserVariable(float value) { Become(T_float, value); }
UserVariable::UserVariable(Range value) { Become(T_range, value); }
UserVariable::UserVariable(const UserVariable& source) { *this = source; }

UserVariable& UserVariable::operator=(const UserVariable& source) {
  // Loaded first, because SetType clears the bytes and the link, and source may be this very
  // variable.
  const uint64_t data = source.Load();
  SetType(source.type_);
  data_.store(data, std::memory_order_relaxed);
  return *this;
}

// The type must fit the field, as Load casts the untyped pointer by it.
void UserVariable::Link(const Relaxed<char>& field) {
  type_ = T_char;
  field_ = &field;
}

void UserVariable::Link(const Relaxed<int32_t>& field) {
  type_ = T_int;
  field_ = &field;
}

void UserVariable::Link(const Relaxed<float>& field) {
  type_ = T_float;
  field_ = &field;
}

void UserVariable::SetType(CoreDataType type) {
  type_ = type;
  field_ = nullptr;
  data_ = 0;
}

uint64_t UserVariable::Load() const {
  if (!field_) return data_.load(std::memory_order_relaxed);
  if (type_ == T_char) return Pack<char>(*static_cast<const Relaxed<char>*>(field_));
  if (type_ == T_float) return Pack<float>(*static_cast<const Relaxed<float>*>(field_));
  return Pack<int32_t>(*static_cast<const Relaxed<int32_t>*>(field_));
}

template <typename T>
T UserVariable::Get() const {
  const uint64_t data = Load();
  T value;
  std::memcpy(static_cast<void*>(&value), &data, sizeof value);
  return value;
}

template <typename T>
void UserVariable::Become(CoreDataType type, T value) {
  SetType(type);
  data_.store(Pack(value), std::memory_order_relaxed);
}

template <typename Number>
Number UserVariable::To() const {
  switch (type_) {
    case T_char:
      return Get<char>();
    case T_int:
    case T_long:
      return static_cast<Number>(Get<int32_t>());
    case T_float:
      if constexpr (std::is_same_v<Number, float>) return Get<float>();
      // Even for a char, a real goes through int32_t first and then keeps the low byte: 300.7
      // becomes 300, then 44.
      return static_cast<Number>(Truncate(Get<float>()));
    case T_range:
      Warn("Can't convert range to scalar!");
      return 0;
    default:
      Warn("Can't convert invalid variable!");
      return 0;
  }
}

UserVariable::operator char() const { return To<char>(); }
UserVariable::operator int32_t() const { return To<int32_t>(); }
UserVariable::operator float() const { return To<float>(); }

UserVariable::operator Range() const {
  if (type_ == T_range) return Get<Range>();
  const auto value = To<int32_t>();
  return {value, value};
}

// Converts first and then stores in one step, so a reader finds no half-written value. The type
// stays: an int set from 2.9 becomes 2.
bool UserVariable::SetFrom(const UserVariable& source) {
  if (IsSystemVariable()) return false;
  uint64_t data;
  switch (type_) {
    case T_char:
      data = Pack(static_cast<char>(source));
      break;
    case T_int:
    case T_long:
      data = Pack(static_cast<int32_t>(source));
      break;
    case T_float:
      data = Pack(static_cast<float>(source));
      break;
    case T_range:
      data = Pack(static_cast<Range>(source));
      break;
    default:
      Warn("Can't set from invalid variable!");
      return false;
  }
  data_.store(data, std::memory_order_relaxed);
  return true;
}

bool UserVariable::SetFromText(std::string_view text) {
  if (type_ == T_float) return SetFrom(ReadNumber<float>(text).value_or(0));
  if (type_ != T_range) return SetFrom(ReadInteger(text));
  // "3>7" splits at index 1 into "3" and "7". Without a '>' the two mins keep both substr calls
  // within the text, as a start beyond its end throws.
  const size_t middle = std::min(text.find('>'), text.size());
  const std::string_view rest = text.substr(std::min(middle + 1, text.size()));
  return SetFrom(Range{ReadInteger(text.substr(0, middle)), ReadInteger(rest)});
}

// `before` must be a copy with this variable's type, since bytes are compared: an int 1 differs
// from a float 1. Comparing and storing are one step, so a value that another thread wrote in
// between isn't overwritten.
bool UserVariable::Replace(const UserVariable& before, const UserVariable& source) {
  UserVariable value = before;
  value.SetFrom(source);
  uint64_t expected = before.data_;
  return data_.compare_exchange_strong(expected, value.data_);
}

void UserVariable::RaisePrecision(const UserVariable& other) {
  // Relies on the order of the enumerators. Ranges and invalid types neither widen others nor are
  // widened.
  if (other.type_ > T_float || type_ >= other.type_) return;
  if (other.type_ == T_float) {
    Become(T_float, static_cast<float>(*this));
  } else {
    Become(other.type_, static_cast<int32_t>(*this));
  }
}

template <typename Operation>
UserVariable& UserVariable::Apply(Operation operation, const UserVariable& operand) {
  // What doesn't fit wraps.
  const auto whole = [operation](int64_t a, int64_t b) {
    // 64 bits hold every sum, difference and product of two int32_t, so only the cast wraps:
    // 2147483647 + 1 gives -2147483648.
    return static_cast<int32_t>(operation(a, b));
  };
  // Must come first: the operand is converted to this value's type below, so a char plus 0.5 would
  // otherwise lose the half.
  RaisePrecision(operand);
  switch (type_) {
    case T_char:
      Become(type_, static_cast<char>(whole(Get<char>(), static_cast<char>(operand))));
      break;
    case T_int:
    case T_long:
      Become(type_, whole(Get<int32_t>(), static_cast<int32_t>(operand)));
      break;
    case T_float:
      Become(type_, operation(Get<float>(), static_cast<float>(operand)));
      break;
    case T_range: {
      // A number counts for both ends: 3>7 plus 2 is 5>9.
      const auto own = Get<Range>(), other = static_cast<Range>(operand);
      Become(type_, Range{whole(own.lo, other.lo), whole(own.hi, other.hi)});
      break;
    }
    default:
      Warn("Can't operate on invalid variable!");
  }
  return *this;
}

UserVariable& UserVariable::operator+=(const UserVariable& operand) {
  return Apply(std::plus<>(), operand);
}

UserVariable& UserVariable::operator-=(const UserVariable& operand) {
  return Apply(std::minus<>(), operand);
}

UserVariable& UserVariable::operator*=(const UserVariable& operand) {
  return Apply(std::multiplies<>(), operand);
}

UserVariable& UserVariable::operator/=(const UserVariable& operand) {
  // Ranges stay whole, each end divided by itself: 3>7 by 2 is 1>3. Invalid types go this way too
  // and get Apply's warning.
  if (type_ >= T_range) {
    return Apply([](auto a, auto b) { return b == 0 ? a : a / b; }, operand);
  }
  const auto divisor = static_cast<float>(operand);
  // An int 7 divided by 2 becomes a float 3.5; with a divisor of 0 even the type stays.
  if (divisor != 0) Become(T_float, static_cast<float>(*this) / divisor);
  return *this;
}

UserVariable UserVariable::GetDelta(const UserVariable& other) const {
  UserVariable delta;
  // Starts as a char and is raised to the wider type of both: 5 and 7.5 give a float of 2.5.
  delta.RaisePrecision(*this);
  delta.RaisePrecision(other);
  if (delta.type_ == T_float)
    return std::abs(static_cast<float>(*this) - static_cast<float>(other));
  const int64_t own = static_cast<int32_t>(*this);
  delta.SetFrom(static_cast<int32_t>(std::abs(own - static_cast<int32_t>(other))));
  return delta;
}

bool UserVariable::operator==(const UserVariable& other) const {
  if (type_ == T_range && other.type_ == T_range) return Get<Range>() == other.Get<Range>();
  // The number is truncated first, so 7.9 equals 3>7.
  if (type_ == T_range) return Get<Range>().Contains(static_cast<int32_t>(other));
  // With the sides swapped the range is on the left, so this recurses only once.
  if (other.type_ == T_range) return other == *this;
  if (type_ > T_range || other.type_ > T_range) {
    Warn("Can't compare invalid variable!");
    return false;
  }
  if (type_ == T_float || other.type_ == T_float) {
    return static_cast<float>(*this) == static_cast<float>(other);
  }
  return static_cast<int32_t>(*this) == static_cast<int32_t>(other);
}

bool UserVariable::operator>(const UserVariable& other) const {
  // Ranges have no order: neither side is greater, and no warning is given.
  if (type_ == T_range || other.type_ == T_range) return false;
  if (type_ > T_range) {
    Warn("Can't compare invalid variable!");
    return false;
  }
  if (type_ == T_float) return Get<float>() > static_cast<float>(other);
  return static_cast<int32_t>(*this) > static_cast<int32_t>(other);
}

std::string UserVariable::GetText() const {
  switch (type_) {
    case T_char:
    case T_int:
    case T_long:
      return std::to_string(static_cast<int32_t>(*this));
    case T_float:
      return NumberText(Get<float>(), 2);
    case T_range: {
      const auto value = Get<Range>();
      // The form that SetFromText reads back.
      return std::to_string(value.lo) + ">" + std::to_string(value.hi);
    }
    default:
      return "invalid";
  }
}
