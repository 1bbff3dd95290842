/*
 * Evaluates, examines and prints expressions whose tokens have been parsed already. The first
 * token is the starting value, and each operation applies its operand to the result so far.
 * Variables are read through their pointers at every call, so the same expression can give a new
 * value each time.
 */
#include "looper/ui/gyrel_expression.h"

#include <algorithm>

namespace {

UserVariable GetValue(const CfgToken& token, Event* input) {
  if (auto* const variable = std::get_if<UserVariable*>(&token)) return **variable;
  if (auto* const literal = std::get_if<UserVariable>(&token)) return *literal;
  // Without an event, a parameter falls through to the default value, as an empty token does.
  if (auto* const parameter = std::get_if<EventParameter>(&token); parameter && input) {
    return ReadParameter(*input, *parameter);
  }
  return {};
}

std::string GetTokenText(const CfgToken& token) {
  if (auto* const variable = std::get_if<UserVariable*>(&token)) {
    return "'" + (*variable)->name + "'[" + (*variable)->GetText() + "]";
  }
  if (auto* const literal = std::get_if<UserVariable>(&token)) return literal->GetText();
  if (auto* const parameter = std::get_if<EventParameter>(&token)) {
    return std::string("'") + parameter->name + "'";
  }
  return "[none]";
}

}  // namespace

UserVariable ParsedExpression::Evaluate(Event* input) const {
  // A copy: the operations below change the result and never the variable itself. There is no
  // precedence, so "2 + 3 * 4" gives 20.
  UserVariable result = GetValue(start_, input);
  for (const CfgMathOperation& op : ops_) {
    const UserVariable operand = GetValue(op.operand, input);
    if (op.otype == '+') result += operand;
    if (op.otype == '-') result -= operand;
    if (op.otype == '*') result *= operand;
    if (op.otype == '/') result /= operand;
  }
  return result;
}

template <typename Test>
bool ParsedExpression::AllTokens(Test test) const {
  return test(start_) &&
         std::all_of(ops_.begin(), ops_.end(), [&](const auto& op) { return test(op.operand); });
}

bool ParsedExpression::IsStatic() const {
  // An empty token isn't a number either, so an expression that has one doesn't count as static.
  return AllTokens([](auto& token) { return std::holds_alternative<UserVariable>(token); });
}

bool ParsedExpression::IsKnown() const {
  return AllTokens([](auto& token) { return !std::holds_alternative<std::monostate>(token); });
}

UserVariable* ParsedExpression::GetVariable() const {
  auto* const variable = std::get_if<UserVariable*>(&start_);
  // The operations are ignored: "curvol * 2" gives curvol too.
  return variable ? *variable : nullptr;
}

std::string ParsedExpression::GetText() const {
  std::string text = GetTokenText(start_);
  for (const CfgMathOperation& op : ops_) {
    text += op.otype;
    text += GetTokenText(op.operand);
  }
  return text;
}
