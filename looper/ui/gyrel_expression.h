// The small sums that the configuration writes: "curvol * 2 + 1".
#pragma once

#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "looper/events/gyrel_event.h"

/// A variable (borrowed), a parameter of an event, or a number. Empty after a text that is none of
/// them: it counts as 0.
using CfgToken = std::variant<std::monostate, UserVariable*, EventParameter, UserVariable>;

/// Tokens joined by + - * and /, computed strictly from left to right.
class ParsedExpression {
 public:
  /// Any thread; doesn't allocate. `input` is the event whose parameters it may name, or null.
  UserVariable Evaluate(Event* input) const;
  /// It has the same value for every event and at any time.
  bool IsStatic() const;
  /// None of its tokens is empty.
  bool IsKnown() const;
  /// The variable that it begins with, or null: for parameters that take the variable itself.
  UserVariable* GetVariable() const;
  std::string GetText() const;

 private:
  friend class InputMatrix;

  struct CfgMathOperation {
    char otype;
    CfgToken operand;
  };
  template <typename Test>
  bool AllTokens(Test test) const;

  CfgToken start_;
  std::vector<CfgMathOperation> ops_;
};
