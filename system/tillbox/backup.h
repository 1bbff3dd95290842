// What an old file is called when a new one takes its name.
#pragma once

#include <span>
#include <string>
#include <string_view>

enum BackupType {
  no_backups,
  simple_backups,             ///< a suffix
  numbered_existing_backups,  ///< numbers where there are some already, else a suffix
  numbered_backups            ///< f.~1~, f.~2~, ...
};

/// What simple backups end with.
extern std::string simple_backup_suffix;

/// The kind that the user wants: `argument`, when it says one, or else VERSION_CONTROL. `context`
/// is what messages call the argument. A bad word is reported, and `refuse` called: it ends the
/// program.
BackupType choose_backups(const char* context, const char* argument, void (*refuse)());

/// A name for the backup of this file. Too long a name is cut, and ends in "~".
std::string backup_name(const std::string& file, BackupType type);

/// A word that users may cut short, as long as it is clear what they mean.
struct Keyword {
  std::string_view word;
  int value;
};

enum : int { NO_KEYWORD = -1, AMBIGUOUS_KEYWORD = -2 };

/// The index of the keyword that is, or alone begins with, this argument; those of the same value
/// count as one. Or else one of the two values above.
int match_keyword(std::string_view argument, std::span<const Keyword> keywords);

/// The same; but for a bad argument it prints what is allowed, and calls `refuse`, which ends the
/// program.
int match_keyword_or_refuse(std::string_view context, std::string_view argument,
                            std::span<const Keyword> keywords, void (*refuse)());

/// The first keyword with this value; empty when there is none.
std::string_view keyword_of_value(int value, std::span<const Keyword> keywords);
