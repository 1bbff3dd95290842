#pragma once

#include <span>
#include <string_view>

class VMR_CONTROL;

/// A command and what it does. Its id is its place in the table, counted from 1.
struct VMR_IAMODE_COMMAND {
  /// Separated by blanks. All mean the same.
  std::string_view names;

  /// What must be there, a letter each. The interpreter brings these about where it can:
  ///   A argument   S selected chain setup   K connected chain setup
  ///   D the selected chain setup isn't connected: it is disconnected for this command
  /// Without these the command fails:
  ///   I selected input   O selected output   s selected chain setup
  ///   c exactly one selected chain   n selected chains   o its selected operator
  ///   p and that one's parameter   k its selected controller   q and that one's parameter
  std::string_view needs;

  void (*run)(VMR_CONTROL& control);
};

std::span<const VMR_IAMODE_COMMAND> vmr_iamode_commands();
