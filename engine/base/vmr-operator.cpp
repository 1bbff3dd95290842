/*
 * Answers questions about an operator's parameters from its own list of names and its present
 * values.
 */
#include "base/vmr-operator.h"

#include "base/dbc.h"
#include "base/hxu_utils.h"

namespace {
constexpr char kUnit[] = "vmr-operator";
}

int OPERATOR::number_of_params() const { return hxu_count_arguments(parameter_names()); }

void OPERATOR::describe_parameter(int param, PARAMETER_INFO* info) const {
  DBC_REQUIRE(param > 0, "param > 0");
  DBC_REQUIRE(param <= number_of_params(), "param <= number_of_params()");
  *info = {};
  // Read from this very object, so a parameter changed earlier reports the changed value as its
  // default.
  info->default_value = get_parameter(param);
  info->description = hxu_get_argument(param, parameter_names());
}
