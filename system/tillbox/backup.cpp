/*
 * Works out which kind of backup is wanted and what the backup is called; it only makes names and
 * renames nothing. choose_backups() turns a word into a BackupType through
 * match_keyword_or_refuse(), and backup_name() takes such a type and looks in the file's directory
 * for numbers already used. `simple_backup_suffix` is shared and read at each call of
 * backup_name(), so it must be set before. The keyword functions work for any table.
 */
#include "system/tillbox/backup.h"

#include <libintl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <limits>

#include "system/tillbox/io.h"
#include "system/tillbox/message.h"
#include "system/tillbox/names.h"

std::string simple_backup_suffix = "~";

namespace {

// Words of equal value stand side by side, because match_keyword_or_refuse() prints a word as a
// synonym only of the one just before it. "no" is enough for none, but "n" is ambiguous.
constexpr Keyword BACKUP_TYPES[] = {
    {"none", no_backups},
    {"off", no_backups},
    {"simple", simple_backups},
    {"never", simple_backups},
    {"existing", numbered_existing_backups},
    {"nil", numbered_existing_backups},
    {"numbered", numbered_backups},
    {"t", numbered_backups},
};

/// The digits in "f.~12~", a backup of f; empty for other names.
std::string_view backup_number(std::string_view entry, std::string_view file) {
  if (!entry.starts_with(file)) return {};
  entry.remove_prefix(file.size());
  // The shortest ending is ".~1~", with four characters.
  if (entry.size() < 4 || !entry.starts_with(".~") || !entry.ends_with('~')) return {};
  entry = entry.substr(2, entry.size() - 3);
  // A number with a leading zero doesn't count; backup_name() relies on this when it takes the
  // longer number for the larger.
  const bool is_number = entry[0] != '0' && entry.find_first_not_of("0123456789") == entry.npos;
  return is_number ? entry : std::string_view();
}

// Adds one in the text itself, so no number is too large: "199" becomes "100" and then "200",
// while "99" becomes "00" and gets a 1 in front.
std::string next_number(std::string digits) {
  size_t i = digits.size();
  while (i > 0 && digits[i - 1] == '9') digits[--i] = '0';
  if (i == 0) return "1" + digits;
  ++digits[i - 1];
  return digits;
}

/// The longest name that the directory can hold.
size_t longest_name(const std::string& directory) {
  // pathconf answers -1 both for "no limit" and for an error, and only an error sets errno. After
  // an error 255 is assumed.
  errno = 0;
  const long limit = pathconf(directory.c_str(), _PC_NAME_MAX);
  if (limit >= 0) return limit;
  return errno == 0 ? std::numeric_limits<size_t>::max() : 255;
}

}  // namespace

BackupType choose_backups(const char* context, const char* argument, void (*refuse)()) {
  if (!argument || !*argument) {
    argument = std::getenv("VERSION_CONTROL");
    // Messages must now name the variable, as the bad word comes from there.
    context = "$VERSION_CONTROL";
  }
  if (!argument || !*argument) return numbered_existing_backups;
  const int index = match_keyword_or_refuse(context, argument, BACKUP_TYPES, refuse);
  return static_cast<BackupType>(BACKUP_TYPES[index].value);
}

std::string backup_name(const std::string& file, BackupType type) {
  const std::string directory = directory_name(file);
  const std::string_view base = last_component(file);
  std::string suffix = simple_backup_suffix;
  if (type != simple_backups) {
    std::string highest;
    // A directory that can't be read counts as one without backups.
    for (const std::string& entry :
         read_directory(directory).value_or(std::vector<std::string>())) {
      const std::string_view number = backup_number(entry, base);
      // Size first, then text, is the order of numbers: "9" comes before "10".
      if (std::pair(number.size(), number) > std::pair(highest.size(), std::string_view(highest)))
        highest = number;
    }
    if (!highest.empty()) {
      // From 9 to 10 the name grows by a character, and only then must it pass the length check
      // below.
      const std::string number = next_number(highest);
      suffix = ".~" + number + "~";
      // As long as the one that is there already.
      if (number.size() == highest.size()) return file + suffix;
    } else if (type == numbered_backups) {
      suffix = ".~1~";
    }
  }
  constexpr size_t ALWAYS_FITS = 14;
  const size_t length = base.size() + suffix.size();
  if (length > ALWAYS_FITS) {
    const size_t limit = longest_name(directory);
    if (length > limit) {
      // Leaves room for the "~", which replaces the whole suffix. With a limit of 255, a base of
      // 255 characters keeps 254.
      const size_t kept = std::min(base.size(), limit - 1);
      return file.substr(0, file.size() - base.size() + kept) + "~";
    }
  }
  return file + suffix;
}

int match_keyword(std::string_view argument, std::span<const Keyword> keywords) {
  int match = NO_KEYWORD;
  for (size_t i = 0; i < keywords.size(); ++i) {
    if (keywords[i].word == argument) return static_cast<int>(i);
    // An ambiguous beginning doesn't end the search, since an exact match may still follow and
    // wins.
    if (!keywords[i].word.starts_with(argument) || match == AMBIGUOUS_KEYWORD) continue;
    if (match == NO_KEYWORD) {
      match = static_cast<int>(i);
    } else if (keywords[i].value != keywords[match].value) {
      match = AMBIGUOUS_KEYWORD;
    }
  }
  return match;
}

// Returns only an index that is valid for `keywords`, so callers can use it unchecked.
int match_keyword_or_refuse(std::string_view context, std::string_view argument,
                            std::span<const Keyword> keywords, void (*refuse)()) {
  const int index = match_keyword(argument, keywords);
  if (index >= 0) return index;
  report(0, index == NO_KEYWORD ? "invalid argument %s for %s" : "ambiguous argument %s for %s",
         {argument, context});
  std::fputs(gettext("Valid arguments are:"), stderr);
  for (size_t i = 0; i < keywords.size(); ++i) {
    const bool is_synonym = i > 0 && keywords[i].value == keywords[i - 1].value;
    const std::string word(keywords[i].word);
    std::fprintf(stderr, is_synonym ? ", `%s'" : "\n  - `%s'", word.c_str());
  }
  std::fputc('\n', stderr);
  refuse();
  // Reached only if `refuse` returns, which it must not: there is no index to answer.
  std::abort();
}

std::string_view keyword_of_value(int value, std::span<const Keyword> keywords) {
  for (const Keyword& keyword : keywords) {
    if (keyword.value == value) return keyword.word;
  }
  return {};
}
