/*
 * Checks how a UserVariable calculates, compares, converts and shows its value as text. Tables
 * pair the input with the expected text, and a loop works through them. One test links a variable
 * to a field outside it.
 */
#include "looper/events/gyrel_datatypes.h"

#include <gtest/gtest.h>

#include <string>

namespace {

// 200 doesn't fit a signed 8-bit char and becomes 200 - 256 = -56.
const char kWrapped = static_cast<char>(200);

TEST(UserVariableTest, Calculates) {
  // Whole numbers divide into a float, 7 / 2 = 3.50, but dividing by 0 keeps the left value and
  // its type. Overflow wraps: 4000000000 - 4294967296 = -294967296. Ranges are worked end by end,
  // so 10 / 0 stays 10 and 20 / -3 is -6; a range to the right of a number counts as 0.
  const struct {
    UserVariable left;
    char operation;
    UserVariable right;
    CoreDataType type;
    const char* result;
  } cases[] = {
      {7, '/', 2, T_float, "3.50"},
      {7, '/', 0, T_int, "7"},
      {char{100}, '+', 100, T_int, "200"},
      {char{100}, '+', char{100}, T_char, "-56"},
      {2000000000, '+', 2000000000, T_int, "-294967296"},
      {5, '-', 1.5f, T_float, "3.50"},
      {2.5f, '*', 2, T_float, "5.00"},
      {Range{10, 20}, '+', 5, T_range, "15>25"},
      {Range{10, 20}, '/', Range{0, -3}, T_range, "10>-6"},
      {3, '+', Range{1, 2}, T_int, "3"},
      {3, '*', Range{1, 2}, T_int, "0"},
  };
  for (const auto& [left, operation, right, type, result] : cases) {
    UserVariable value = left;
    if (operation == '+') value += right;
    if (operation == '-') value -= right;
    if (operation == '*') value *= right;
    if (operation == '/') value /= right;
    EXPECT_EQ(value.GetText(), result) << left.GetText() << operation << right.GetText();
    EXPECT_EQ(value.type(), type) << left.GetText() << operation << right.GetText();
  }
}

TEST(UserVariableTest, Compares) {
  const UserVariable whole(15), real(15.5f), range(Range{10, 20}), invalid = [] {
    UserVariable value;
    value.SetType(T_invalid);
    return value;
  }();
  // A number equals a range that it lies in, as 15 and 15.5 do in 10>20.
  EXPECT_TRUE(whole == range && range == whole && range == real && range == range);
  EXPECT_FALSE(range == UserVariable(25) || range == UserVariable(Range{10, 21}));
  EXPECT_FALSE(whole == real || real == whole || invalid == invalid);
  EXPECT_TRUE(real > whole);
  EXPECT_FALSE(whole > real || whole > range || range > whole || invalid > whole);

  EXPECT_EQ(UserVariable(3).GetDelta(5.5f).GetText(), "2.50");
  EXPECT_EQ(UserVariable(5).GetDelta(char{7}).GetText(), "2");
  // The distance, 200, has no sign before it wraps. A signed -200 would wrap to 56, so this case
  // tells the two apart.
  EXPECT_EQ(UserVariable(char{100}).GetDelta(char{-100}).GetText(), std::to_string(kWrapped));
}

TEST(UserVariableTest, ConvertsAndKeepsItsType) {
  // A float loses its fraction towards zero and is held at the int limit, whereas an int too large
  // for a char wraps, 200 to -56.
  const struct {
    CoreDataType type;
    UserVariable source;
    const char* result;
  } cases[] = {
      {T_int, 2.9f, "2"},       {T_int, -2.9f, "-2"},         {T_int, 1e20f, "2147483647"},
      {T_char, 200, "-56"},     {T_float, char{-3}, "-3.00"}, {T_range, 7.9f, "7>7"},
      {T_long, 70000, "70000"}, {T_int, Range{4, 5}, "0"},
  };
  for (const auto& [type, source, result] : cases) {
    UserVariable value;
    value.SetType(type);
    EXPECT_TRUE(value.SetFrom(source));
    EXPECT_EQ(value.GetText(), result);
    EXPECT_EQ(value.type(), type);
  }
}

TEST(UserVariableTest, ReadsText) {
  const struct {
    CoreDataType type;
    const char *text, *result;
  } cases[] = {
      {T_int, "-12", "-12"},
      {T_char, " 65 ", "65"},
      {T_float, "2.5", "2.50"},
      {T_int, "2.5", "2"},
      {T_int, "x", "0"},
      {T_int, "", "0"},
      {T_range, "3>7", "3>7"},
      {T_range, "3", "3>0"},
      {T_range, ">7", "0>7"},
      {T_float, "nan", "0.00"},
      {T_long, "99999999999", "2147483647"},
  };
  for (const auto& [type, text, result] : cases) {
    UserVariable value;
    value.SetType(type);
    // Text that is no number, such as x, is expected to succeed too and gives 0.
    EXPECT_TRUE(value.SetFromText(text));
    EXPECT_EQ(value.GetText(), result) << text;
  }
}

TEST(UserVariableTest, ASystemVariableShowsItsField) {
  Relaxed<float> volume = 0.5f;
  UserVariable variable;
  variable.Link(volume);
  // Copied while the field holds 0.5: the copy keeps that value and loses the link.
  const UserVariable copy = variable;
  volume = 2;
  EXPECT_EQ(variable.GetText(), "2.00");
  EXPECT_EQ(copy.GetText(), "0.50");
  EXPECT_FALSE(copy.IsSystemVariable());
  EXPECT_FALSE(variable.SetFrom(copy) || variable.SetFromText("3"));
  EXPECT_EQ(variable.GetText(), "2.00");
}

TEST(UserVariableTest, TypesHaveWords) {
  EXPECT_EQ(GetCoreDataType("char"), T_char);
  EXPECT_EQ(GetCoreDataType("range"), T_range);
  for (const char* word : {"Int", "integer", "", "variable"}) {
    EXPECT_EQ(GetCoreDataType(word), T_invalid) << word;
  }
}

}  // namespace
