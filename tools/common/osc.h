// Open Sound Control messages as text on the wire: no bundles, no patterns in addresses.
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>

/// An argument. Its tag in the type string says which member holds it:
///   i c m r: `i`   h: `h`   t: `t`   f: `f`   d: `d`   s S: `s`   b: `s`, with `size` bytes
struct osc_slot {
  osc_slot() : h(0) {}
  osc_slot(int32_t value) : i(value) {}
  osc_slot(int64_t value) : h(value) {}
  osc_slot(uint64_t value) : t(value) {}
  osc_slot(float value) : f(value) {}
  osc_slot(double value) : d(value) {}
  osc_slot(const char* text) : s(text) {}
  osc_slot(const char* bytes, uint32_t count) : s(bytes), size(count) {}

  union {
    int32_t i;
    int64_t h;
    uint64_t t;
    float f;
    double d;
    const char* s;
  };
  uint32_t size = 0;
};

/// Writes a message and answers its length. `dsc` is a comma and a tag for each argument. 0 when it
/// has an illegal tag or the message is longer than `out`. Real-time safe.
size_t osc_construct_message(const char* address, const char* dsc,
                             std::initializer_list<osc_slot> arguments, std::span<char> out);

/// Reads a message that somebody sent. Answers its length, or 0 when it has another address, other
/// arguments, or is damaged. Numbers of any type become the type that `dsc` asks for (reals are
/// rounded down, and to the nearest that the type has). Texts stay in the packet.
size_t osc_parse_message(const char* address, const char* dsc, std::string_view packet,
                         std::span<osc_slot> arguments);

/// The text up to its NUL, safe to print whoever sent it: other than printable ASCII becomes "?".
std::string printable(std::string_view text);
