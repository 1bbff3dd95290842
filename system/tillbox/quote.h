// Names in messages, readable whatever is in them.
#pragma once

#include <string>
#include <string_view>

enum class QuotingStyle {
  LITERAL,       ///< a b
  SHELL,         ///< 'a b', but plain where the shell needs no quotes
  SHELL_ALWAYS,  ///< 'ab'
  C,             ///< "a\nb"
  ESCAPE,        ///< a\nb
  LOCALE,        ///< `a\nb', with the quotes of the user's language
  CLOCALE        ///< "a\nb", or with the quotes of the user's language
};

/// Their names for users, in this order.
constexpr std::string_view QUOTING_STYLES[] = {"literal", "shell",  "shell-always", "c",
                                               "escape",  "locale", "clocale"};

/// The styles that use backslashes also put one before each of the `escaped` characters. Leaves
/// errno alone, as `quote` does.
std::string quote_argument(std::string_view text, QuotingStyle style,
                           std::string_view escaped = {});

/// How every message shows a name.
std::string quote(std::string_view name);
