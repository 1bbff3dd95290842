/*
 * Translates a mode's text into a list of changes and applies such a list to a mode. The parsing
 * functions share one view of the text and take characters off its front, so what remains shows
 * where they stand. `mode_of_file` yields the same kind of list, and `apply_mode` needs no other
 * case for it.
 */
#include "system/tillbox/modes.h"

#include <sys/stat.h>

#include <algorithm>

namespace {

constexpr mode_t ALL = 07777;

struct Letter {
  char letter;
  mode_t bits;
};

// Each class holds its own special bit. That way "u+s" becomes 06000 & 04700 = 04000, and "g+s"
// 02000.
constexpr Letter CLASSES[] = {{'u', 04700}, {'g', 02070}, {'o', 01007}, {'a', ALL}};
// These bits are for all classes at once; `apply_mode` cuts them down to those affected. X has
// none because they depend on the old mode.
constexpr Letter PERMISSIONS[] = {{'r', 0444}, {'w', 0222},  {'x', 0111},
                                  {'X', 0},    {'s', 06000}, {'t', 01000}};
// No special bits here, so "g=u" never carries over set-user-ID.
constexpr Letter COPIED[] = {{'u', 0700}, {'g', 0070}, {'o', 0007}};

/// Takes the first character when it is one of these letters.
template <size_t SIZE>
const Letter* take(std::string_view& text, const Letter (&letters)[SIZE]) {
  for (const Letter& letter : letters) {
    if (!text.starts_with(letter.letter)) continue;
    text.remove_prefix(1);
    return &letter;
  }
  return nullptr;
}

bool is_operation(std::string_view text) {
  return text.starts_with('=') || text.starts_with('+') || text.starts_with('-');
}

std::optional<std::vector<ModeChange>> compile_octal(std::string_view text) {
  mode_t value = 0;
  for (const char digit : text) {
    if (digit < '0' || digit > '7') return {};
    value = value * 8 + (digit - '0');
    // Checked after each digit, so a long row of digits ends before `value` can overflow.
    if (value > ALL) return {};
  }
  return std::vector<ModeChange>{{'=', ModeChange::ORDINARY, ALL, value}};
}

// The text has to begin with an operation. No letters behind it leave the value 0, so "go=" takes
// everything from both classes. After a copied class the action ends, and "u=gr" fails in
// `compile_mode` at the "r".
ModeChange take_action(std::string_view& text, mode_t affected) {
  ModeChange change{text[0], ModeChange::ORDINARY, affected, 0};
  text.remove_prefix(1);
  if (const Letter* copied = take(text, COPIED)) {
    change.kind = ModeChange::COPY_EXISTING;
    change.value = copied->bits;
    return change;
  }
  while (const Letter* permission = take(text, PERMISSIONS)) {
    if (permission->letter == 'X') change.kind = ModeChange::X_IF_ANY_X;
    change.value |= permission->bits;
  }
  return change;
}

}  // namespace

std::optional<std::vector<ModeChange>> compile_mode(std::string_view text) {
  if (!text.empty() && text[0] >= '0' && text[0] <= '7') return compile_octal(text);
  std::vector<ModeChange> changes;
  // Each round reads one clause. Its operations share the classes: "u+r-w+x" gives three changes
  // for u. A comma demands another clause, so "u+r," is refused.
  for (;;) {
    mode_t affected = 0;
    while (const Letter* user = take(text, CLASSES)) affected |= user->bits;
    if (!is_operation(text)) return {};
    while (is_operation(text)) changes.push_back(take_action(text, affected));
    if (text.empty()) return changes;
    if (text[0] != ',') return {};
    text.remove_prefix(1);
  }
}

std::optional<std::vector<ModeChange>> mode_of_file(const std::string& name) {
  struct stat status;
  if (stat(name.c_str(), &status) != 0) return {};
  return std::vector<ModeChange>{{'=', ModeChange::ORDINARY, ALL, status.st_mode & ALL}};
}

mode_t apply_mode(mode_t old, const std::vector<ModeChange>& changes, mode_t umask) {
  mode_t mode = old & ALL;
  for (const ModeChange& change : changes) {
    mode_t value = change.value;
    if (change.kind == ModeChange::X_IF_ANY_X) {
      // Looks at the mode as earlier changes left it, but takes the file type from `old`.
      if ((mode & 0111) != 0 || S_ISDIR(old)) value |= 0111;
    } else if (change.kind == ModeChange::COPY_EXISTING) {
      // For "g=u" on 0640, 0700 shrinks to 0600, the loop spreads it to 0666, and the mask for g
      // leaves 0060. The result is 0660.
      value &= mode;
      for (const mode_t permission : {0444, 0222, 0111}) {
        if ((value & permission) != 0) value |= permission;
      }
    }
    // The umask counts only when no class is named: "+w" under 022 adds 0200, "a+w" adds 0222.
    value &= change.affected != 0 ? change.affected : ~umask;
    if (change.operation == '+') {
      mode |= value;
    } else if (change.operation == '-') {
      mode &= ~value;
    } else {
      // Without a class, "=" also clears whatever the umask held back.
      mode = value | (change.affected != 0 ? mode & ~change.affected : 0);
    }
  }
  return mode;
}
