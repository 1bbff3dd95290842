/*
 * Pins down the exact bytes of built OSC messages, the conversion of numbers on parsing, and the
 * refusal of packets that don't fit. Construct makes the packets that the parsing tests read back,
 * so an error in building shows up there as well. In both directions a result of 0 stands for
 * failure, otherwise it is the packet's size.
 */
#include "tools/common/osc.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <vector>

namespace {

// The buffer is filled with 'x' first, so a padding byte that isn't written as zero shows up in
// the comparison. A result of 0 becomes an empty string.
std::string Construct(const char* address, const char* dsc,
                      std::initializer_list<osc_slot> arguments) {
  std::array<char, 256> out;
  out.fill('x');
  return {out.data(), osc_construct_message(address, dsc, arguments, out)};
}

}  // namespace

TEST(Osc, Messages) {
  using namespace std::string_literals;
  EXPECT_EQ(Construct("/lmq_fs", ",i", {256}), "/lmq_fs\0,i\0\0\0\0\1\0"s);
  EXPECT_EQ(Construct("/tkq_rs", ",", {}), "/tkq_rs\0,\0\0\0"s);
  // "/eight_8" and "four" already fill whole groups of four bytes, so their terminating zero costs
  // another group.
  EXPECT_EQ(Construct("/eight_8", ",sb", {"four", {"abc", 3}}),
            "/eight_8\0\0\0\0,sb\0four\0\0\0\0\0\0\0\3abc"s);
  EXPECT_EQ(Construct("/a", ",hd", {int64_t{-2}, 1.0}),
            "/a\0\0,hd\0\xff\xff\xff\xff\xff\xff\xff\xfe\x3f\xf0\0\0\0\0\0\0"s);
  EXPECT_EQ(Construct("/a", ",x", {1}), "");
  // The message needs 8 + 4 + 4 = 16 bytes, one more than there is.
  std::array<char, 15> short_one;
  EXPECT_EQ(osc_construct_message("/lmq_fs", ",i", {256}, short_one), 0u);
}

TEST(Osc, NumbersBecomeWhatIsAskedFor) {
  const auto parse = [](const char* want, const char* got, osc_slot value) {
    // The text in a returned slot points into the packet, which therefore has to outlive the call.
    // The next call replaces it.
    static std::string packet;  // has the texts
    packet = Construct("/a", got, {value});
    std::array<osc_slot, 1> result;
    EXPECT_EQ(osc_parse_message("/a", want, packet, result), packet.size()) << want << got;
    return result[0];
  };
  EXPECT_EQ(parse(",i", ",f", 2.75f).i, 2);
  // Rounding goes down, not towards zero: 2.75 gives 2, but -2.5 gives -3.
  EXPECT_EQ(parse(",i", ",d", -2.5).i, -3);
  // Only the lower 32 bits are kept.
  EXPECT_EQ(parse(",i", ",h", int64_t{1} << 32 | 7).i, 7);
  EXPECT_EQ(parse(",h", ",i", -1).h, -1);
  EXPECT_EQ(parse(",t", ",i", -1).t, UINT64_MAX);
  // 1.5 * 2^63 is above INT64_MAX, so a detour through a signed integer would spoil it.
  EXPECT_EQ(parse(",t", ",d", 0x1.8p63).t, uint64_t{3} << 62);
  EXPECT_EQ(parse(",f", ",i", -3).f, -3);
  EXPECT_EQ(parse(",d", ",t", UINT64_MAX).d, 0x1p64);
  EXPECT_EQ(parse(",d", ",f", 0.5f).d, 0.5);
  EXPECT_STREQ(parse(",s", ",S", "text").s, "text");
  // What no integer can hold.
  EXPECT_EQ(parse(",i", ",f", 1e30f).i, INT32_MAX);
  EXPECT_EQ(parse(",h", ",d", double{-INFINITY}).h, INT64_MIN);
  EXPECT_EQ(parse(",t", ",f", -1.0f).t, 0u);
  EXPECT_EQ(parse(",i", ",d", double{NAN}).i, 0);
}

TEST(Osc, OtherAndDamagedMessages) {
  const std::string packet = Construct("/a", ",isb", {1, "text", {"12345678", 8}});
  std::array<osc_slot, 3> arguments;
  EXPECT_EQ(osc_parse_message("/a", ",isb", packet, arguments), packet.size());
  EXPECT_EQ(std::string_view(arguments[2].s, arguments[2].size), "12345678");
  // Too few arguments, too many, or one of another type: each makes the whole message a mismatch.
  for (const char* dsc : {",", ",is", ",isbi", ",ssb", ",iib", ",isi"}) {
    EXPECT_EQ(osc_parse_message("/a", dsc, packet, arguments), 0u) << dsc;
  }
  EXPECT_EQ(osc_parse_message("/b", ",isb", packet, arguments), 0u);
  for (size_t length = 0; length < packet.size(); ++length) {
    // A place of its own, so that the sanitizer sees every byte behind it.
    const std::vector<char> cut(packet.begin(), packet.begin() + length);
    EXPECT_EQ(osc_parse_message("/a", ",isb", {cut.data(), length}, arguments), 0u) << length;
  }
  // The escape character becomes a question mark, and the text ends at the zero byte although the
  // view goes on.
  EXPECT_EQ(printable({"/a\33[2J\0x", 8}), "/a?[2J");
}
