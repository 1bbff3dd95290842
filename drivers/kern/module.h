// What a driver module is to the kernel. A module is a shared object NAME.ko that defines
// init_module and cleanup_module; it may use no part of the C++ library that needs run-time
// support.
#pragma once

#include <cerrno>
#include <cstdarg>
#include <cstddef>
#include <cstdint>

/// Stands before what the loader or other modules find by its C name. All else stays hidden.
#define KERN_EXPORT extern "C" [[gnu::visibility("default")]]

/// Called once after loading: 0, or a negative error number, and then nothing may be left behind.
KERN_EXPORT int init_module();
KERN_EXPORT void cleanup_module();

#define KERN_JOIN_(a, b) a##b
#define KERN_JOIN(a, b) KERN_JOIN_(a, b)

/// A line about the module for modinfo: "license", "description", "alias", "depends" (other
/// modules, separated by commas, that are loaded first).
#define KERN_MODULE_INFO(TAG, TEXT)                                                     \
  [[gnu::section(".modinfo"), gnu::used, gnu::aligned(1)]] static const char KERN_JOIN( \
      module_info_, __COUNTER__)[] = TAG "=" TEXT

/// Lets `kload` set a global variable before init_module: int, unsigned, uint16_t or const char*
/// (null until it is set). PERMISSIONS are those of its file in sysfs, 0 for none.
#define KERN_PARAMETER(VARIABLE, PERMISSIONS, HELP)                                \
  KERN_MODULE_INFO("parm", #VARIABLE ":" HELP);                                    \
  [[gnu::section("kern_parameters"), gnu::used]] static kern::Parameter KERN_JOIN( \
      VARIABLE, _parameter) = {#VARIABLE, kern::type_of(VARIABLE), PERMISSIONS, &VARIABLE}

namespace kern {

enum class ParameterType : int { INT, UNSIGNED, UNSIGNED_SHORT, TEXT };
constexpr ParameterType type_of(int) { return ParameterType::INT; }
constexpr ParameterType type_of(unsigned) { return ParameterType::UNSIGNED; }
constexpr ParameterType type_of(uint16_t) { return ParameterType::UNSIGNED_SHORT; }
constexpr ParameterType type_of(const char*) { return ParameterType::TEXT; }

/// As large as it is aligned, so that those of a module lie side by side.
struct alignas(32) Parameter {
  const char* name;
  ParameterType type;
  int permissions;
  void* value;
};

/// Into the kernel's log, as it is: with a prefix such as "<4>" where a line begins with one. A
/// text without a newline is continued by the next one.
[[gnu::format(printf, 1, 2)]] void log(const char* format, ...);
void log_list(const char* format, va_list arguments);

/// Never writes beyond `size` bytes, the final zero included. Answers the length of what it wrote.
[[gnu::format(printf, 3, 4)]] size_t format(char* out, size_t size, const char* format, ...);
size_t format_list(char* out, size_t size, const char* format, va_list arguments);

/// A text of many parts, which ends where its buffer does.
class TextBuffer {
 public:
  TextBuffer(char* buffer, size_t size) : buffer_(buffer), size_(size) { *buffer = 0; }
  [[gnu::format(printf, 2, 3)]] void add(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    length_ += format_list(buffer_ + length_, size_ - length_, format, arguments);
    va_end(arguments);
  }
  size_t length() const { return length_; }
  /// How much more fits.
  size_t room() const { return size_ - 1 - length_; }

 private:
  char* const buffer_;
  const size_t size_;
  size_t length_ = 0;
};

/// Decimal, octal after "0" or hexadecimal after "0x", from the start of the text; `end` is what
/// follows. 0 with `end` at the text when there is no digit.
unsigned long parse_number(const char* text, const char** end);

/// Whether the text starts with a number, as a list of integers does.
bool starts_with_integers(const char* text);

void random_bytes(void* out, size_t size);

/// Ethernet's checksum, the first bit in bit 31; starts with all ones.
uint32_t ethernet_crc(const uint8_t* bytes, size_t size);

/// "Direct-Access    " and the like, padded to 17 characters; for types from 0 to 14.
const char* scsi_device_type(unsigned type);

}  // namespace kern
