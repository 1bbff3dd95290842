#pragma once

#include <string>
#include <utility>

/// Thrown by value where an operation of the engine can't go on; caught by reference.
class VMR_ERROR {
 public:
  VMR_ERROR(std::string section, std::string message, int action = 1)
      : section_(std::move(section)), message_(std::move(message)), action_(action) {}

  /// The class or area that failed, such as "VMR-SESSION".
  const std::string& section() const { return section_; }
  /// The text for the user.
  const std::string& message() const { return message_; }
  int action() const { return action_; }

 private:
  std::string section_, message_;
  int action_;
};
