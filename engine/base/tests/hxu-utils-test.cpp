/*
 * Pins down the text helpers by example: numbers to text and back, building, trimming, replacing,
 * splitting and joining strings, and taking options apart into keyword and arguments. The tests
 * share no state and can run in any order. Many cases are edge cases whose results callers may
 * rely on, such as empty parts, overflow and escaped separators.
 */
#include "base/hxu_utils.h"

#include <gmock/gmock.h>

#include <limits>

using testing::ElementsAre;
using testing::IsEmpty;

TEST(NumberToString, FormatsWithoutLosingDigits) {
  EXPECT_EQ(hxu_number_to_string(3.14159, 2), "3.14");
  EXPECT_EQ(hxu_number_to_string(0.5f, 0), "0");  // halves go to the even digit
  // In full, 1e300 with two decimals would take 304 characters; the result is held to 31.
  EXPECT_EQ(hxu_number_to_string(1e300, 2).size(), 31u);
  EXPECT_EQ(hxu_number_to_string(true), "1");
  // Comes out as a number, not as the character with that code.
  EXPECT_EQ(hxu_number_to_string(static_cast<unsigned char>(200)), "200");
  EXPECT_EQ(hxu_number_to_string(std::numeric_limits<long>::min()), "-9223372036854775808");
  EXPECT_EQ(hxu_number_to_string(std::numeric_limits<unsigned long>::max()),
            "18446744073709551615");
  EXPECT_EQ(hxu_number_to_string(reinterpret_cast<void*>(0x7ffdeadbeef0)), "0x7ffdeadbeef0");
}

TEST(StringToNumber, TakesTheBeginningThatIsANumber) {
  EXPECT_EQ(hxu_string_to_double(" +2.5dB"), 2.5);
  EXPECT_EQ(hxu_string_to_double("-1e-3"), -0.001);
  // A value out of range, 1e999, gives 0 like text without a number, whereas the int conversion
  // below stops at its largest value.
  for (const char* none : {"", "  ", "x1", "inf", "nan", "1e999", "-"})
    EXPECT_EQ(hxu_string_to_double(none), 0) << none;
  EXPECT_EQ(hxu_string_to_int("\t-12.9"), -12);
  EXPECT_EQ(hxu_string_to_int("99999999999"), std::numeric_limits<int>::max());
  EXPECT_EQ(hxu_string_to_int64("99999999999"), 99999999999);
}

TEST(StringBuilder, CollectsEveryKindOfValue) {
  const std::string name = "x";
  // The 3 shows in the decimals of both doubles, and the null character adds nothing to the text.
  EXPECT_EQ((STRING_BUILDER(3) << name << '=' << 2.5 << ';' << '\0' << -1 << 12345678.125).text(),
            "x=2.500;-112345678.125");
}

TEST(Text, SpacesCaseAndReplacing) {
  EXPECT_EQ(hxu_remove_surrounding_spaces("  a b  "), "a b");
  // Only spaces are removed; a tab stays.
  EXPECT_EQ(hxu_remove_surrounding_spaces("\ta "), "\ta");
  EXPECT_EQ(hxu_remove_surrounding_spaces("   "), "");
  EXPECT_TRUE(hxu_equal_ignoring_case_and_spaces(" Gain", "gAIN  "));
  EXPECT_EQ(hxu_uppercase("\xc3\xa4z"), "\xc3\xa4Z");
  // The second pair stays: the result is not "bb". In the next case the inserted comma is not
  // replaced again.
  EXPECT_EQ(hxu_replace_all("aaaa", "aa", "b"), "baa");
  EXPECT_EQ(hxu_replace_all("a,b,c", ",", "\\,"), "a\\,b\\,c");
  EXPECT_EQ(hxu_replace_all("abc", "", "x"), "abc");
  EXPECT_EQ(hxu_escape_for_shell("a b|'c'"), "a\\ b\\|\\'c\\'");
  EXPECT_EQ(hxu_escape_for_regex("a.b[0]"), "a\\.b\\[0\\]");
}

TEST(Text, SplittingAndJoining) {
  EXPECT_THAT(hxu_split_on_char(",a,,b,", ','), ElementsAre("a", "b"));
  // The empty part is left out, but "y" counts as 0 because it is there without being a number.
  EXPECT_THAT(hxu_split_on_char_to_ints("1, 2x,,y", ','), ElementsAre(1, 2, 0));
  EXPECT_THAT(hxu_split_words(" a\t b\n"), ElementsAre("a", "b"));
  EXPECT_EQ(hxu_join_strings({"a", "", "b"}, ","), "a,,b");
  EXPECT_EQ(hxu_join_strings({}, ","), "");
  // Quotes join words and vanish, an empty quoted word is dropped, and so is a lone backslash at
  // the end.
  EXPECT_THAT(hxu_split_words_quoted("-i:\"my file.wav\" -o:x \"\" a\\ b\\\"\\"),
              ElementsAre("-i:my file.wav", "-o:x", "a b\""));
}

TEST(Options, Keyword) {
  // The keyword runs from the first dash to the next colon; a colon before the dash, as in
  // "a:b-c", does not count.
  const std::pair<const char*, const char*> cases[] = {
      {"-i:file.wav", "i"}, {"-efl:300", "efl"}, {"-c", "c"}, {"-gc", "gc"}, {"-", ""},
      {"x-a:b:c", "a"},     {"a:b-c", "c"},
  };
  for (const auto& [option, keyword] : cases)
    EXPECT_EQ(hxu_get_option_keyword(option), keyword) << option;

  testing::internal::CaptureStderr();
  EXPECT_EQ(hxu_get_option_keyword("abc"), "");
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              testing::StartsWith("Warning: DBC_REQUIRE failed - \"argu.find('-') != "
                                  "string::npos\", hxu_utils, "));
}

TEST(Options, Arguments) {
  EXPECT_THAT(hxu_get_arguments("-f:s16_le,2,44100"), ElementsAre("s16_le", "2", "44100"));
  EXPECT_THAT(hxu_get_arguments("-x:a,,b,"), ElementsAre("a", "b"));
  EXPECT_THAT(hxu_get_arguments("-ei:a\\,b,c\\:d"), ElementsAre("a,b", "c:d"));
  EXPECT_THAT(hxu_get_arguments("a\\\\,b"), ElementsAre("a,b"));
  // Only the first colon ends the keyword, so later ones need no backslash.
  EXPECT_THAT(hxu_get_arguments("-i:http://x"), ElementsAre("http://x"));
  EXPECT_THAT(hxu_get_arguments("-x:"), IsEmpty());
  EXPECT_THAT(hxu_get_arguments(""), IsEmpty());
  EXPECT_EQ(hxu_count_arguments("-gc"), 1);
  // Arguments count from 1; 0 and numbers past the last give an empty string.
  EXPECT_EQ(hxu_get_argument(1, "-f:16,2"), "16");
  EXPECT_EQ(hxu_get_argument(3, "-f:16,2"), "");
  EXPECT_EQ(hxu_get_argument(0, "-f:16,2"), "");
}
