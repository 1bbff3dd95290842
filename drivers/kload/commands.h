// The commands that kload reads from standard input, one a line.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "drivers/kern/machine.h"

namespace kload {

/// A line of input, taken apart from its beginning.
class Line {
 public:
  explicit Line(std::string text) : text_(std::move(text)) {}
  /// The next word; empty at the end.
  std::string word();
  /// All that follows.
  std::string rest();
  /// The next word as a number. Throws a Refusal when it is none.
  uint32_t number(int base = 10);

 private:
  std::string text_;
  size_t at_ = 0;
};

/// Ends a command with the answer -ERRNO.
struct Refusal {
  int error;
};
/// Throws for a negative error number.
void check(int result);

using Bytes = std::vector<uint8_t>;

/// In capitals, without spaces.
std::string hex(std::span<const uint8_t> bytes);
Bytes parse_hex(std::string_view text);

/// Carries a command out. The answer has lines without the last one's end; an empty one is "0", and
/// NO_ANSWER is none at all.
using Function = std::string (*)(Line& line);
inline const std::string NO_ANSWER(1, '\0');
struct Command {
  const char* name;
  Function run;
};

/// Those of a part of the kernel, in a file each.
std::span<const Command> machine_commands();
std::span<const Command> net_commands();
std::span<const Command> scsi_commands();
std::span<const Command> serial_commands();

/// The simulated hardware, in the order of the options -d.
extern std::vector<std::unique_ptr<kern::Model>> models;

}  // namespace kload
