// Permissions as users write them: "755" or "u=rwx,go+rX".
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct ModeChange {
  enum Kind {
    ORDINARY = 1,
    X_IF_ANY_X,    ///< also all x, if there is one or it is a directory
    COPY_EXISTING  ///< what the classes in `value` have
  };

  char operation;  ///< '=', '+' or '-'
  Kind kind;
  mode_t affected;  ///< the bits of u, g, o or a; 0 when the user named none
  mode_t value;
};

/// Nothing when the text is no mode.
std::optional<std::vector<ModeChange>> compile_mode(std::string_view text);

/// The change that gives others the mode of this file. Nothing, with errno, when it has none.
std::optional<std::vector<ModeChange>> mode_of_file(const std::string& name);

/// Only the 12 lowest bits are answered; of the others in `old`, only "it is a directory" matters.
mode_t apply_mode(mode_t old, const std::vector<ModeChange>& changes, mode_t umask);
