/*
 * Turns arguments into the bytes of an OSC message and back. The `put` functions shorten the space
 * that is left and the `take` functions the packet that is left, so a message's length is the
 * difference in size at the end. The first step that fails makes the whole answer 0, though output
 * or slots may have been changed by then. Parsing reads each argument by the sender's tag and then
 * converts it within its slot.
 */
#include "tools/common/osc.h"

#include <endian.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

namespace {

/// What a text takes on the wire: at least one NUL follows it, up to a multiple of 4.
constexpr size_t osc_align(size_t length) { return length - length % 4 + 4; }

bool osc_is_real(char tag) { return tag == 'f' || tag == 'd'; }
bool osc_is_numeric(char tag) { return tag == 'i' || tag == 'h' || tag == 't' || osc_is_real(tag); }
bool osc_is_string(char tag) { return tag == 's' || tag == 'S'; }

// Numbers go with numbers and texts with texts; other tags, such as 'b' or 'c', match only
// themselves.
bool osc_can_coerce(char want, char got) {
  return want == got || (osc_is_numeric(want) && osc_is_numeric(got)) ||
         (osc_is_string(want) && osc_is_string(got));
}

/// The next `count` bytes with zeros behind them, `space` in all; false when they don't fit.
bool put(std::span<char>& out, const void* bytes, size_t count, size_t space) {
  // Tested before anything is written, so a piece goes out whole or not at all. `space` must be at
  // least `count`, or the size of the padding would wrap around.
  if (space > out.size()) return false;
  std::memcpy(out.data(), bytes, count);
  std::memset(out.data() + count, 0, space - count);
  out = out.subspan(space);
  return true;
}

bool put_text(std::span<char>& out, const char* text) {
  const size_t length = std::strlen(text);
  // ",if" takes 4 bytes, but "/abc" takes 8, because its NUL needs a place.
  return put(out, text, length, osc_align(length));
}

bool put_argument(std::span<char>& out, char tag, const osc_slot& slot) {
  switch (tag) {
    case 'i':
    case 'f':
    case 'c':
    case 'm':
    case 'r': {
      // The members of the union share their bytes, so a float's bits go out through `i`
      // unchanged, as a double's do through `t`.
      const uint32_t word = htobe32(slot.i);
      return put(out, &word, sizeof word, sizeof word);
    }
    case 'h':
    case 't':
    case 'd': {
      const uint64_t word = htobe64(slot.t);
      return put(out, &word, sizeof word, sizeof word);
    }
    case 's':
    case 'S':
      return put_text(out, slot.s);
    case 'b': {  // without the padding that others expect
      const uint32_t count = htobe32(slot.size);
      return put(out, &count, sizeof count, sizeof count) && put(out, slot.s, slot.size, slot.size);
    }
    default:
      return false;
  }
}

/// The next `count` bytes; null when there are fewer.
const char* take(std::string_view& in, size_t count) {
  if (count > in.size()) return nullptr;
  const char* const bytes = in.data();
  in.remove_prefix(count);
  return bytes;
}

template <typename Number>
bool take_number(std::string_view& in, Number& number) {
  const char* const bytes = take(in, sizeof number);
  if (!bytes) return false;
  // Copied, since a number may lie at any address in the packet.
  std::memcpy(&number, bytes, sizeof number);
  number = sizeof number == 4 ? be32toh(number) : be64toh(number);
  return true;
}

const char* take_text(std::string_view& in) {
  const size_t length = in.find('\0');
  // Null also when the NUL is there but its padding is cut off.
  return length == in.npos ? nullptr : take(in, osc_align(length));
}

bool take_argument(std::string_view& in, char tag, osc_slot& slot) {
  switch (tag) {
    case 'i':
    case 'f':
    case 'c':
    case 'm':
    case 'r':
      return take_number(in, slot.i);
    case 'h':
    case 't':
    case 'd':
      return take_number(in, slot.t);
    case 's':
    case 'S':
      return (slot.s = take_text(in));
    case 'b':
      // The count comes from the sender; `take` refuses one that is larger than the rest of the
      // packet. `size` lies outside the union, so setting `s` keeps it.
      return take_number(in, slot.size) && (slot.s = take(in, slot.size));
    default:
      return false;
  }
}

/// Rounded down; the nearest that there is when it lies outside, and 0 of no number.
template <typename Integer>
Integer to_integer(double value) {
  using Limits = std::numeric_limits<Integer>;
  if (std::isnan(value)) return 0;
  if (value < static_cast<double>(Limits::min())) return Limits::min();
  // For 64 bits, the limit rounds up to a power of two that the type can't hold, so a value equal
  // to it must not reach the cast.
  if (value >= static_cast<double>(Limits::max())) return Limits::max();
  // A cast alone would round towards zero: -1.5 has to become -2.
  return static_cast<Integer>(std::floor(value));
}

void osc_coerce(char want, char got, osc_slot& slot) {
  if (want == got || !osc_is_numeric(want)) return;
  if (osc_is_real(got)) {
    const double value = got == 'f' ? slot.f : slot.d;
    if (want == 'i') slot.i = to_integer<int32_t>(value);
    if (want == 'h') slot.h = to_integer<int64_t>(value);
    if (want == 't') slot.t = to_integer<uint64_t>(value);
    if (want == 'f') slot.f = static_cast<float>(value);
    if (want == 'd') slot.d = value;
    return;
  }
  // Also carries the sign: -1 stays -1, and nothing that the slot held before is left in the upper
  // half.
  if (got == 'i') slot.h = slot.i;  // All integers have 64 bits now; the lowest 32 are its `i`.
  // A 't' of 2^63 or more would be negative if read as `h`.
  if (want == 'f') slot.f = got == 't' ? static_cast<float>(slot.t) : static_cast<float>(slot.h);
  if (want == 'd') slot.d = got == 't' ? static_cast<double>(slot.t) : static_cast<double>(slot.h);
}

}  // namespace

size_t osc_construct_message(const char* address, const char* dsc,
                             std::initializer_list<osc_slot> arguments, std::span<char> out) {
  std::span<char> rest = out;
  if (!put_text(rest, address) || !put_text(rest, dsc)) return 0;
  for (const osc_slot& argument : arguments) {
    // The first step passes the comma. With more arguments than tags, this meets the final NUL,
    // which is no legal tag, and the answer is 0.
    if (!put_argument(rest, *++dsc, argument)) return 0;
  }
  return out.size() - rest.size();
}

size_t osc_parse_message(const char* address, const char* dsc, std::string_view packet,
                         std::span<osc_slot> arguments) {
  std::string_view rest = packet;
  if (!packet.starts_with(address) || !take(rest, osc_align(std::strlen(address)))) return 0;
  const char* const tags = take_text(rest);
  // Equal lengths keep the loop within both texts, and the comma makes them at least 1, so the
  // subtraction below can't wrap. `arguments` needs a slot for each tag.
  if (!tags || tags[0] != ',' || std::strlen(tags) != std::strlen(dsc)) return 0;
  for (size_t i = 0; i < std::strlen(dsc) - 1; ++i) {
    const char want = dsc[i + 1], got = tags[i + 1];
    // `got` decides how many bytes to take: a double takes 8 even where an 'i' is wanted.
    if (!osc_can_coerce(want, got) || !take_argument(rest, got, arguments[i])) return 0;
    osc_coerce(want, got, arguments[i]);
  }
  return packet.size() - rest.size();
}

std::string printable(std::string_view text) {
  std::string result(text.substr(0, text.find('\0')));
  std::replace_if(
      result.begin(), result.end(), [](char c) { return c < ' ' || c > '~'; }, '?');
  return result;
}
