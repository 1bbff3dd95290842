#include "system/tillbox/quote.h"

#include <libintl.h>

#include <cctype>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cwchar>
#include <cwctype>

namespace {

bool needs_shell_quotes(std::string_view text) {
  return text.find_first_of("\t\n\r\\'? !\"$&()*;<=>[^`|") != text.npos || text.starts_with('#') ||
         text.starts_with('~') || text == "{" || text == "}";
}

std::string quote_for_shell(std::string_view text) {
  std::string result = "'";
  for (const char c : text) {
    if (c == '\'') {
      result += "'\\''";
    } else {
      result += c;
    }
  }
  return result + "'";
}

/// The quote of the user's language, or `untranslated`.
std::string translated(const char* mark, const char* untranslated) {
  const char* text = gettext(mark);
  return text == mark ? untranslated : text;
}

/// The letter that stands behind a backslash for this character, or 0.
char escape_letter(char c) {
  constexpr std::string_view CHARACTERS = "\a\b\f\n\r\t\v\\", LETTERS = "abfnrtv\\";
  const size_t index = CHARACTERS.find(c);
  return index == CHARACTERS.npos ? '\0' : LETTERS[index];
}

/// How many bytes the first character has, and whether it can be shown.
struct Character {
  size_t length;
  bool printable;
};

Character first_character(std::string_view text) {
  if (MB_CUR_MAX == 1) return {1, std::isprint(static_cast<unsigned char>(text[0])) != 0};
  std::mbstate_t state{};
  wchar_t wide;
  const size_t length = std::mbrtowc(&wide, text.data(), text.size(), &state);
  if (length == 0 || length > text.size()) return {1, false};  // no character, or a part of one
  return {length, std::iswprint(wide) != 0};
}

/// "??=" and its like would mean another character in C.
bool begins_trigraph(std::string_view text) {
  return text.size() > 2 && text.starts_with("??") &&
         std::string_view("!'()-/<=>").find(text[2]) != text.npos;
}

std::string with_backslashes(std::string_view text, std::string_view closing_quote,
                             std::string_view escaped, bool for_c) {
  std::string result;
  while (!text.empty()) {
    if (!closing_quote.empty() && text.starts_with(closing_quote)) result += '\\';
    if (for_c && begins_trigraph(text)) {
      result += "?\\?";
      text.remove_prefix(2);
      continue;
    }
    if (const char letter = escape_letter(text[0])) {
      result += {'\\', letter};
      text.remove_prefix(1);
      continue;
    }
    const auto [length, printable] = first_character(text);
    if (printable) {
      if (length == 1 && escaped.find(text[0]) != escaped.npos) result += '\\';
      result += text.substr(0, length);
    } else {
      for (const unsigned char byte : text.substr(0, length)) {
        char octal[5];
        std::snprintf(octal, sizeof octal, "\\%03o", byte);
        result += octal;
      }
    }
    text.remove_prefix(length);
  }
  return result;
}

}  // namespace

std::string quote_argument(std::string_view text, QuotingStyle style, std::string_view escaped) {
  const int error = errno;
  std::string left, right;
  switch (style) {
    case QuotingStyle::LITERAL:
      return std::string(text);
    case QuotingStyle::SHELL:
      return needs_shell_quotes(text) ? quote_for_shell(text) : std::string(text);
    case QuotingStyle::SHELL_ALWAYS:
      return quote_for_shell(text);
    case QuotingStyle::C:
      left = right = "\"";
      break;
    case QuotingStyle::ESCAPE:
      break;
    case QuotingStyle::LOCALE:
      left = translated("`", "`");
      right = translated("'", "'");
      break;
    case QuotingStyle::CLOCALE:
      left = translated("`", "\"");
      right = translated("'", "\"");
      break;
  }
  std::string result =
      left + with_backslashes(text, right, escaped, style == QuotingStyle::C) + right;
  errno = error;
  return result;
}

std::string quote(std::string_view name) { return quote_argument(name, QuotingStyle::LOCALE); }
