// Contract checks. A failed one prints a line to standard error and the work goes on.
//
// A source file that uses them names its unit once:
//
//   namespace {
//   constexpr char kUnit[] = "vmr-chain";
//   }
//   ...
//   DBC_REQUIRE(index >= 0, "index >= 0");
#pragma once

/// Prints the warning of a contract that has been found broken.
void dbc_warn(const char* kind, const char* condition, const char* unit, int line);

#define DBC_TEST_(kind, condition, text) \
  ((condition) ? void() : dbc_warn(kind, text, kUnit, __LINE__))

#define DBC_REQUIRE(condition, text) DBC_TEST_("DBC_REQUIRE", condition, text)
#define DBC_ENSURE(condition, text) DBC_TEST_("DBC_ENSURE", condition, text)
#define DBC_CHECK(condition, text) DBC_TEST_("DBC_CHECK", condition, text)
