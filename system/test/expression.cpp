/*
 * Decides a condition by moving one cursor, `position_`, forward over the command line's words.
 * evaluate() starts by_count(), which has fixed readings for one to four words and leaves the rest
 * to a descent through alternatives(), conjunction() and term(). Both ways end in one_word(),
 * comparison() or file_or_text_test(), which take the words they use. Malformed input goes to
 * refuse(), which exits, so the methods return only the truth value.
 */
#include "system/test/expression.h"

#include <libintl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <compare>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <string>
#include <utility>

#include "system/tillbox/message.h"
#include "system/tillbox/quote.h"

namespace {

/// Some messages end their line and others don't: scripts may know them that way.
[[noreturn, gnu::format(printf, 1, 2)]] void refuse(const char* format, ...) {
  std::fprintf(stderr, "%s: ", program_name);
  va_list arguments;
  va_start(arguments, format);
  // The format itself is the key for the translation, so it is looked up before the arguments are
  // filled in.
  std::vfprintf(stderr, gettext(format), arguments);
  va_end(arguments);
  std::exit(SYNTAX_ERROR);
}

bool is_binary_operator(std::string_view word) {
  constexpr std::string_view OPERATORS[] = {"=",   "!=",  "-eq", "-ne", "-lt", "-le",
                                            "-gt", "-ge", "-nt", "-ot", "-ef"};
  return std::find(std::begin(OPERATORS), std::end(OPERATORS), word) != std::end(OPERATORS);
}

// Says nothing about the letter: "-q" passes too, and file_or_text_test() refuses it later. "-"
// and "--help" are plain texts.
bool looks_like_test(std::string_view word) { return word.size() == 2 && word[0] == '-'; }

/// A whole number of any length.
struct Integer {
  bool is_negative;
  std::string digits;  ///< without zeros at the beginning: none of 0

  // Without leading zeros the longer number is the larger, and at equal length the order of texts
  // is that of numbers. Below zero this is reversed: 10 beats 9 by length, so -10 is less than -9.
  std::strong_ordering operator<=>(const Integer& other) const {
    if (is_negative != other.is_negative) return other.is_negative <=> is_negative;
    const auto size = std::pair(digits.size(), std::string_view(digits)) <=>
                      std::pair(other.digits.size(), std::string_view(other.digits));
    return is_negative ? 0 <=> size : size;
  }
};

Integer read_integer(std::string_view word) {
  constexpr std::string_view BLANKS = " \t", DIGITS = "0123456789";
  std::string_view text = word;
  // A word of blanks alone gives npos here, which `min` turns into the whole length.
  text.remove_prefix(std::min(text.find_first_not_of(BLANKS), text.size()));
  const bool has_minus = text.starts_with('-');
  if (has_minus || text.starts_with('+')) text.remove_prefix(1);
  const size_t end = std::min(text.find_first_not_of(DIGITS), text.size());
  // At least one digit is needed, and only blanks may follow: " 7 " passes, "1x", "-+1" and ""
  // don't.
  if (end == 0 || text.find_first_not_of(BLANKS, end) != text.npos)
    refuse("invalid integer %s\n", quote(word).c_str());
  text = text.substr(0, end);
  text.remove_prefix(std::min(text.find_first_not_of('0'), text.size()));
  // Zero has no digits left and drops its minus, or else -0 would be less than 0.
  return {has_minus && !text.empty(), std::string(text)};
}

bool is_terminal(std::string_view word) {
  const Integer number = read_integer(word);
  // The "0" gives from_chars a digit to read when the number is zero and `digits` is empty.
  const std::string text = "0" + number.digits;
  int descriptor;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), descriptor);
  // A number too large for an int sets `error`, so 4294967296 is no terminal instead of wrapping
  // round to descriptor 0.
  return error == std::errc() && !number.is_negative && isatty(descriptor);
}

std::optional<timespec> change_time(const char* file) {
  struct stat status;
  if (stat(file, &status) != 0) return {};
  return status.st_mtim;
}

/// A file that is missing is older than all others.
bool is_newer(const char* file, const char* other) {
  // Equal times are not newer, and neither are two missing files.
  const auto time = change_time(file), other_time = change_time(other);
  return time && (!other_time || std::pair(time->tv_sec, time->tv_nsec) >
                                     std::pair(other_time->tv_sec, other_time->tv_nsec));
}

bool is_same_file(const char* file, const char* other) {
  struct stat a, b;
  // Inode numbers are unique only within a device, so both must agree. As `stat` follows links, a
  // link and its target are the same file.
  return stat(file, &a) == 0 && stat(other, &b) == 0 && a.st_ino == b.st_ino &&
         a.st_dev == b.st_dev;
}

bool test_file(char letter, const char* file) {
  // Asks for the effective user and group, which `access` would not do.
  if (letter == 'r') return euidaccess(file, R_OK) == 0;
  if (letter == 'w') return euidaccess(file, W_OK) == 0;
  if (letter == 'x') return euidaccess(file, X_OK) == 0;

  const bool is_link_test = letter == 'h' || letter == 'L';
  struct stat status;
  // Only the link tests look at the link itself; the others see its target. A file that can't be
  // examined fails every test.
  if ((is_link_test ? lstat(file, &status) : stat(file, &status)) != 0) return false;
  const mode_t mode = status.st_mode;
  switch (letter) {
    case 'a':
    case 'e':
      return true;
    case 'b':
      return S_ISBLK(mode);
    case 'c':
      return S_ISCHR(mode);
    case 'd':
      return S_ISDIR(mode);
    case 'f':
      return S_ISREG(mode);
    case 'p':
      return S_ISFIFO(mode);
    case 'S':
      return S_ISSOCK(mode);
    case 'h':
    case 'L':
      return S_ISLNK(mode);
    case 'g':
      return (mode & S_ISGID) != 0;
    case 'u':
      return (mode & S_ISUID) != 0;
    case 'k':
      return (mode & S_ISVTX) != 0;
    case 'G':
      return status.st_gid == getegid();
    case 'O':
      return status.st_uid == geteuid();
    default:  // 's'
      return status.st_size > 0;
  }
}

}  // namespace

bool Expression::evaluate() {
  const bool value = by_count(left());
  // Words can be left when a reading ends early: `a = a b` has four words, alternatives() stops
  // after the third, and b is extra.
  if (left() > 0) refuse("extra argument %s", quote(word()).c_str());
  return value;
}

void Expression::refuse_end() const {
  refuse("missing argument after %s", quote(words_[count_ - 1]).c_str());
}

// `count` can be smaller than left(): parenthesised() passes the number of words before its ")".
bool Expression::by_count(int count) {
  if (count == 1) return one_word();
  if (count == 2) return two_words();
  if (count == 3) return three_words();
  // With four words "!" negates all the other three: `! a = a` is false.
  if (count == 4 && is(0, "!")) {
    take();
    return !three_words();
  }
  if (count == 4 && is(0, "(") && is(3, ")")) {
    take();
    const bool value = two_words();
    take();
    return value;
  }
  return alternatives();
}

// Any word that isn't empty is true, even "-n" or "!" when it stands alone.
bool Expression::one_word() { return *take() != '\0'; }

bool Expression::two_words() {
  if (is(0, "!")) {
    take();
    return !one_word();
  }
  if (!looks_like_test(word())) refuse_end();
  return file_or_text_test();
}

bool Expression::three_words() {
  // The operator in the middle is looked for first, so `! = !` compares two texts and negates
  // nothing.
  if (is_binary_operator(word(1))) return comparison(false);
  if (is(0, "!")) {
    take();
    return !two_words();
  }
  if (is(0, "(") && is(2, ")")) {
    take();
    const bool value = one_word();
    take();
    return value;
  }
  if (!is(1, "-a") && !is(1, "-o")) refuse("%s: binary operator expected\n", word(1));
  return alternatives();
}

bool Expression::alternatives() {
  bool value = conjunction();
  while (is(0, "-o")) {
    take();
    // `|=` and not `||`: the right side must run even when the value is settled, to take its words
    // and report mistakes. `a -o 1 -eq x` is refused although a is true.
    value |= conjunction();
  }
  return value;
}

// Binds tighter than -o, since alternatives() calls it for each side: `a -o b -a ''` is a or (b
// and ''), thus true.
bool Expression::conjunction() {
  bool value = term();
  while (is(0, "-a")) {
    take();
    value &= term();
  }
  return value;
}

bool Expression::term() {
  bool is_inverted = false;
  // Each "!" turns the result round, so two cancel out.
  for (; is(0, "!"); is_inverted = !is_inverted) take();
  if (left() == 0) refuse_end();
  bool value;
  if (is(0, "(")) {
    value = parenthesised();
  } else if (left() >= 4 && is(0, "-l") && is_binary_operator(word(2))) {
    value = comparison(true);
  } else if (left() >= 3 && is_binary_operator(word(1))) {
    value = comparison(false);
  } else {
    value = looks_like_test(word()) ? file_or_text_test() : one_word();
  }
  return value != is_inverted;
}

bool Expression::parenthesised() {
  take();
  if (left() == 0) refuse_end();
  // Starts at 1, so the word right after "(" belongs to the content even if it is ")".
  int count = 1;
  while (count <= 4 && !is(count, ")")) ++count;
  // A ")" after one to four words gives the content the same fixed readings as a whole command
  // line: `( 1 -lt 2 )` goes to three_words(). Otherwise the remaining words are passed on, and
  // the check below finds out whether reading stopped at a ")".
  const bool value = by_count(count <= 4 ? count : left());
  if (left() == 0) refuse("')' expected\n");
  if (!is(0, ")")) refuse("')' expected, found %s\n", word());
  take();
  return value;
}

// Callers have made sure that a binary operator follows the first operand and a word follows the
// operator.
bool Expression::comparison(bool left_is_length) {
  if (left_is_length) take();
  const char* const first = take();
  const std::string_view operation = take();
  // Among texts "-l" is one like others.
  const bool compares_texts = operation == "=" || operation == "!=";
  // With one word left, "-l" has nothing to measure and is the operand itself.
  const bool right_is_length = !compares_texts && left() >= 2 && is(0, "-l");
  if (right_is_length) take();
  const char* const second = take();

  // For "!=" the last comparison is false, which inverts the result.
  if (compares_texts) return (std::string_view(first) == second) == (operation == "=");
  if (operation == "-nt" || operation == "-ot" || operation == "-ef") {
    if (left_is_length || right_is_length) refuse("%s does not accept -l\n", operation.data());
    if (operation == "-nt") return is_newer(first, second);
    return operation == "-ot" ? is_newer(second, first) : is_same_file(first, second);
  }
  const auto value = [](const char* text, bool is_length) {
    // Lengths become text and take the same path as numbers, so `-l abc -eq 3` compares 3 with 3.
    // The Integer owns its digits and outlives the temporary string.
    return read_integer(is_length ? std::to_string(std::string_view(text).size()) : text);
  };
  const Integer a = value(first, left_is_length), b = value(second, right_is_length);
  const auto order = a <=> b;
  if (operation == "-eq") return order == 0;
  if (operation == "-ne") return order != 0;
  if (operation == "-lt") return order < 0;
  if (operation == "-le") return order <= 0;
  // Only "-gt" and "-ge" are left of the operators that is_binary_operator() lets through.
  return operation == "-gt" ? order > 0 : order >= 0;
}

bool Expression::file_or_text_test() {
  const char* const test = take();
  const char letter = test[1];
  // Leaves before an operand is taken, so in `-N a` the a remains and evaluate() refuses it.
  if (letter == 'N' || letter == 'o') return false;  // known, but without a meaning
  if (std::string_view("GLOSabcdefghknprstuwxz").find(letter) == std::string_view::npos)
    refuse("%s: unary operator expected\n", test);
  if (left() == 0) refuse_end();
  const char* const operand = take();
  if (letter == 'n') return *operand != '\0';
  if (letter == 'z') return *operand == '\0';
  return letter == 't' ? is_terminal(operand) : test_file(letter, operand);
}
