#pragma once

#include <span>
#include <string_view>

class VMR_CONTROL;

/// A command and what it does. Its id is its place in the table, counted from 1.
struct VMR_IAMODE_COMMAND {
  /// Separated by blanks. All mean the same.
  std::string_view names;

  /// What must be so before it runs, one bit each.
  enum NEED : unsigned {
    kNothing = 0,
    kArgument = 1 << 0,
    // The interpreter brings these about where it can.
    kSomeChainsetup = 1 << 1,  ///< one is selected; when none is, the connected one gets selected
    kConnected = 1 << 2,
    kDisconnected = 1 << 3,  ///< the selected one: it is disconnected while the command runs
    kCommandsDone = 1 << 4,  ///< the engine has carried out what was posted to it
    // Without these the command fails.
    kSelectedChainsetup = 1 << 5,  ///< by the user
    kInput = 1 << 6,               ///< the selected one, like all that follow
    kOutput = 1 << 7,
    kChains = 1 << 8,
    kOneChain = 1 << 9,
    kChainOperator = 1 << 10,
    kOperatorParameter = 1 << 11,
    kController = 1 << 12,
    kControllerParameter = 1 << 13,
  };
  unsigned needs;

  void (*run)(VMR_CONTROL& control);
};

std::span<const VMR_IAMODE_COMMAND> vmr_iamode_commands();
