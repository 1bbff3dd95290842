/*
 * Checks both directions at their edges: decimals out of range, the longest double, signs, white
 * space and limits.
 */
#include "basics/number_text.h"

#include <gtest/gtest.h>

#include <cstdint>

TEST(NumberText, WritesDecimalsAsAsked) {
  EXPECT_EQ(NumberText(0.5, 6), "0.500000");
  EXPECT_EQ(NumberText(-1.005e3, 1), "-1005.0");
  // Decimals below 0 count as 0, and the tie is rounded to the even digit.
  EXPECT_EQ(NumberText(2.5, -3), "2");
  EXPECT_EQ(NumberText(1e308, 100).size(), 309u + 1 + 100);
}

TEST(ReadNumber, TakesWholeNumbersWithinTheirLimits) {
  EXPECT_EQ(ReadNumber<int>(" +12\n"), 12);
  EXPECT_EQ(ReadNumber<double>("-0.25"), -0.25);
  EXPECT_EQ(ReadNumber<int>("7", 1, 7), 7);
  // "8" and "0" are numbers, but outside 1 to 7.
  for (const char* text : {"", " ", "+", "+-1", "12a", "1,5", "8", "0", "99999999999"})
    EXPECT_FALSE(ReadNumber<int>(text, 1, 7)) << text;
  for (const char* text : {"nan", "inf", "-inf", "1e999", "0x10"})
    EXPECT_FALSE(ReadNumber<double>(text)) << text;
  EXPECT_FALSE(ReadNumber<uint32_t>("-1"));
}
