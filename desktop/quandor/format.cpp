/*
 * Turns a format and its arguments into text, piece by piece. FormatEngine passes plain stretches
 * to a sink; at a "%" it reads flags, width and precision into a Field, looks the letter up in
 * CONVERSIONS and mostly builds the piece in a work area on its stack. An Output pads the piece,
 * hands it to the sink and counts it. The functions behind the engine differ in their sink: a
 * GrowingText that becomes a new string, a Tcl_DString or a Tcl_Obj. Those that evaluate a command
 * or set a result go by way of the new string.
 */
#include "desktop/quandor/format.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <iterator>

// An int, as Tcl's boolean links need: the shell links it to the script variable of the same name,
// so a script can switch the trace on.
int Et_EvalTrace = 0;

namespace {

constexpr int WORK_AREA = 1000;  // characters of one conversion
// Zeros fill a field inside the work area, up to its full width of 990. A real with 960 decimals
// takes at most 968 characters in exponent form: sign, digit, point, decimals and five for
// "e+300". Whoever raises a limit must check WORK_AREA too.
constexpr int LONGEST_WIDTH = 990, LONGEST_PRECISION = 960;

enum Kind {
  INTEGER,
  ORDINAL,
  ADDRESS,
  FIXED,
  EXPONENT,
  GENERAL,
  STRING,
  ESCAPED,
  FREED,
  CHARACTER,
  LITERAL,
  PERCENT,
  // This is the conversion %n, not the number of kinds.
  COUNT
};

struct Conversion {
  char letter;
  Kind kind;
  // FormatInteger divides by the base, so a row of kind INTEGER, ORDINAL or ADDRESS must give one;
  // the others leave it 0.
  unsigned base = 0;
  bool is_signed = false;
  const char* digits = "0123456789abcdef";
  const char* prefix = "";  // of the alternate form
};

constexpr Conversion CONVERSIONS[] = {
    {'d', INTEGER, 10, true},
    {'s', STRING},
    {'q', ESCAPED},
    {'z', FREED},
    {'c', CHARACTER},
    {'o', INTEGER, 8, false, "01234567", "0"},
    {'u', INTEGER, 10},
    {'x', INTEGER, 16, false, "0123456789abcdef", "0x"},
    {'X', INTEGER, 16, false, "0123456789ABCDEF", "0X"},
    {'r', ORDINAL, 10},
    {'f', FIXED},
    {'e', EXPONENT},
    {'E', EXPONENT},
    {'g', GENERAL},
    {'G', GENERAL},
    {'i', INTEGER, 10, true},
    {'n', COUNT},
    {'%', PERCENT},
    {'b', INTEGER, 2, false, "01", "0b"},
    {'p', ADDRESS, 10},
    {'\'', LITERAL},
};

struct Field {
  bool left = false, centre = false, plus = false, blank = false, alternate = false, zeros = false;
  int width = 0;
  // -1 means that none was given, which differs from 0: "%c" writes one character, "%.0c" writes
  // nothing.
  int precision = -1;

  // Answers 0 when no sign is to be written. A "+" wins over a blank.
  char Sign(bool negative) const { return negative ? '-' : plus ? '+' : blank ? ' ' : 0; }
};

// A piece that belongs to someone else, often the work area, and has no null character at its end.
// It must be put out before the next conversion overwrites that area.
struct Text {
  const char* start;
  int length;
};

/// Writes from the end of the work area towards its start.
Text FormatInteger(const Conversion& conversion, Field field, bool negative, uint64_t value,
                   char* work) {
  char* const end = work + WORK_AREA;
  char* start = end;
  // Just %d and %i are signed, so "+" and the blank change nothing for the other integers.
  const char sign = conversion.is_signed ? field.Sign(negative) : 0;
  const bool alternate = field.alternate && !(value == 0 && conversion.base == 8);
  int precision = field.precision;
  // Zeros are digits up to the field's width, less one place for the sign: "% 05d" of 42 gets
  // precision 4, hence "0042", and then the blank in front.
  if (field.zeros) precision = std::max(precision, field.width - (sign != 0));
  if (conversion.kind == ORDINAL) {
    // The numbers that end in 11, 12 and 13 take "th" in spite of their last digit: 111 has last 1
    // and tens 1, so it is "111th", while 21 has tens 2 and is "21st".
    const unsigned last = value % 10, tens = value / 10 % 10;
    const char* suffix = last == 0 || last > 3 || tens == 1 ? "th"
                         : last == 1                        ? "st"
                         : last == 2                        ? "nd"
                                                            : "rd";
    start -= 2;
    std::memcpy(start, suffix, 2);
  }
  // The loop runs at least once, so that 0 has a digit even at precision 0.
  do {
    *--start = conversion.digits[value % conversion.base];
    value /= conversion.base;
  } while (value > 0);
  while (end - start < precision) *--start = '0';
  if (sign) *--start = sign;
  // Digits that already begin with "0" get no prefix, so "%#x" of 0 is "0". The prefix of a
  // decimal conversion is empty, and adding it changes nothing.
  if (alternate && *start != *conversion.prefix) {
    const size_t length = std::strlen(conversion.prefix);
    start -= length;
    std::memcpy(start, conversion.prefix, length);
  }
  return {start, static_cast<int>(end - start)};
}

/// The digits of a number below 10. A double has no more than 16 that mean something.
class Digits {
 public:
  explicit Digits(long double value) : value_(value) {}
  char Next() {
    // Later places are filled with zeros, which is why 1e300 ends in zeros however many decimals
    // are asked for.
    if (count_++ >= 16) return '0';
    // Rounding in the multiplication below can bring the rest up to 10, which would give a
    // character beyond "9".
    const int digit = std::min(static_cast<int>(value_), 9);
    value_ = (value_ - digit) * 10;
    return '0' + digit;
  }

 private:
  long double value_;
  int count_ = 0;
};

Text FormatReal(const Conversion& conversion, const Field& field, double argument, char* work) {
  int precision = field.precision < 0 ? 6 : field.precision;
  // The precision of %g counts significant digits. One stands before the point, so the default 6
  // leaves 5 decimals.
  if (conversion.kind == GENERAL && precision > 0) --precision;
  long double rounding = 0.5L;
  for (int i = 0; i < precision; ++i) rounding *= 0.1L;
  long double value = std::fabs(argument);
  // Half a unit of the last decimal is added, and the digits are simply cut off later: 9.5 at
  // precision 0 becomes 10.0 and gives "10". For %f this must come before scaling, since its
  // decimals are counted from the point of the unscaled number.
  if (conversion.kind == FIXED) value += rounding;

  int exponent = 0;
  if (value > 0) {
    // Brings the value into the range from 1 to below 10 and keeps the power of ten in `exponent`,
    // by steps of 1e8 first. The largest double takes 42 steps, 38 of them long.
    int steps = 100;  // an infinite value uses them up
    for (; value >= 1e8L && steps > 0; --steps, exponent += 8) value /= 1e8L;
    for (; value >= 10 && steps > 0; --steps, ++exponent) value /= 10;
    for (; value < 1e-8L && steps > 0; --steps, exponent -= 8) value *= 1e8L;
    for (; value < 1 && steps > 0; --steps, --exponent) value *= 10;
    if (steps == 0) return {"NaN", 3};
  }
  // A NaN fails the comparison with 0 above, so it arrives here unscaled.
  if (std::isnan(value)) return {"NaN", 3};
  // The other kinds round the scaled digits. That can carry into a new place: 9.9999999 at
  // precision 6 becomes 10.0000004, then 1.00000004 with exponent 1.
  if (conversion.kind != FIXED) value += rounding;
  if (value >= 10) {
    value /= 10;
    ++exponent;
  }

  bool fixed = conversion.kind == FIXED;
  // With the default 5, 100000 has exponent 5 and is written out with no decimals, while 1000000
  // has 6 and becomes "1e+06". For 0.0001 the precision grows from 5 to 9, as its leading zeros
  // are decimals too.
  if (conversion.kind == GENERAL && exponent >= -4 && exponent <= precision) {
    precision -= exponent;
    fixed = true;
  }
  // Written out, the number would take about `exponent` + `precision` places. "%.700f" of 1e300
  // needs 1000, more than the 969 allowed, and falls back to an exponent.
  if (exponent + precision > WORK_AREA - 31) fixed = false;

  char* end = work;
  const char sign = field.Sign(argument < 0);
  if (sign) *end++ = sign;
  char* const first = end;
  Digits digits(value);
  int places = precision;
  if (fixed && exponent < 0) {
    *end++ = '0';
  } else {
    for (int i = fixed ? exponent : 0; i >= 0; --i) *end++ = digits.Next();
  }
  if (precision > 0 || field.alternate) *end++ = '.';
  if (fixed) {
    // Zeros between the point and the first digit use up places. For 1e-9 under "%f" the rounded
    // value has exponent -7, six zeros fill the six places, and no digit follows.
    for (int i = exponent + 1; i < 0 && places > 0; ++i, --places) *end++ = '0';
  }
  for (; places > 0; --places) *end++ = digits.Next();
  // Without decimals there is no point to stop at, and the loop would eat the zeros of 100000.
  if (conversion.kind == GENERAL && !field.alternate && precision > 0) {
    while (end[-1] == '0') --end;
    if (end[-1] == '.') --end;
  }
  if (!fixed && (exponent != 0 || conversion.kind == EXPONENT)) {
    *end++ = std::strchr("EG", conversion.letter) ? 'E' : 'e';
    *end++ = exponent < 0 ? '-' : '+';
    exponent = std::abs(exponent);
    // An exponent has two digits at least and a third when needed: "e+05", "e-300".
    if (exponent >= 100) *end++ = '0' + exponent / 100;
    *end++ = '0' + exponent / 10 % 10;
    *end++ = '0' + exponent % 10;
  }

  const int missing = field.width - static_cast<int>(end - work);
  // The zeros go between the sign and the digits: "-1.50" in "%08.2f" lacks 3 characters and
  // becomes "-0001.50". Afterwards the text has its full width, so Output adds no blanks.
  if (field.zeros && !field.left && missing > 0) {
    std::memmove(first + missing, first, end - first);
    std::memset(first, '0', missing);
    end += missing;
  }
  return {work, static_cast<int>(end - work)};
}

/// Answers the length of the escaped text, and writes it if there is a place for it.
int Escape(const char* text, char* to) {
  int length = 0;
  const auto put = [&](char character) {
    if (to) to[length] = character;
    ++length;
  };
  for (; *text; ++text) {
    const unsigned char byte = *text;
    // The range covers the codes 8 to 13, which index the letters below. The vertical tab, 11, has
    // the "?" there and is left to the octal form.
    if (byte >= '\b' && byte <= '\r' && byte != '\v') {
      put('\\');
      put("btn?fr"[byte - '\b']);
    } else if (std::strchr("\"$[\\]", byte)) {
      put('\\');
      put(byte);
    } else if (byte < 32 || byte == '{' || byte == '}' || byte >= 127) {
      // Three octal digits, leading zeros included, so that a digit following in the text can't be
      // taken for part of the number. The byte E9 becomes "\351".
      put('\\');
      put('0' + (byte >> 6));
      put('0' + (byte >> 3 & 7));
      put('0' + (byte & 7));
    } else {
      put(byte);
    }
  }
  return length;
}

// With a precision the search for the end stops there, so such a text needs no null character
// within reach.
Text Limited(const char* text, int precision) {
  return {text, static_cast<int>(precision >= 0 ? strnlen(text, precision) : std::strlen(text))};
}

/// Writes the pieces of the text and counts its characters.
class Output {
 public:
  Output(FormatSink sink, void* argument) : sink_(sink), argument_(argument) {}

  int count() const { return count_; }

  void Put(const Text& text) {
    // A sink is therefore never called for an empty piece, as between two adjacent conversions.
    if (text.length == 0) return;
    sink_(argument_, text.start, text.length);
    count_ += text.length;
  }

  void Put(const Text& text, const Field& field) {
    // An odd blank goes behind a centred text: 42 in "%=7d" lacks 5, so 2 stand before it and 3
    // after.
    const int missing = std::max(field.width - text.length, 0);
    const int before = field.centre ? missing / 2 : field.left ? 0 : missing;
    Pad(before);
    Put(text);
    Pad(missing - before);
  }

 private:
  void Pad(int length) {
    static constexpr char BLANKS[] =
        "                                                            "
        "                                                            ";
    for (int piece; length > 0; length -= piece) {
      piece = std::min<int>(length, sizeof BLANKS - 1);
      Put({BLANKS, piece});
    }
  }

  const FormatSink sink_;
  void* const argument_;
  int count_ = 0;
};

/// Reads a number at the format's place, which may be in the next argument. Answers at most LIMIT
/// and at least -LIMIT.
int ReadNumber(const char*& format, va_list* arguments, int limit) {
  if (*format == '*') {
    ++format;
    return std::clamp(va_arg(*arguments, int), -limit, limit);
  }
  int number = 0;
  for (; *format >= '0' && *format <= '9'; ++format) {
    // The limit applies at each digit, so a long number can't overflow: "2000" goes through 2, 20
    // and 200 to 990.
    number = std::min(number * 10 + (*format - '0'), limit);
  }
  return number;
}

/// Reads what stands between "%" and the conversion's letter.
Field ReadField(const char*& format, va_list* arguments) {
  Field field;
  for (bool more = true; more;) {
    switch (*format) {
      case '-':
        field.left = true;
        break;
      case '+':
        field.plus = true;
        break;
      case ' ':
        field.blank = true;
        break;
      case '#':
        field.alternate = true;
        break;
      case '0':
        field.zeros = true;
        break;
      case '=':
        field.centre = true;
        break;
      default:
        more = false;
    }
    if (more) ++format;
  }
  field.width = ReadNumber(format, arguments, LONGEST_WIDTH);
  // A negative width can come from "*" alone, since "-" before digits is read as a flag. It means
  // the same as that flag.
  if (field.width < 0) {
    field.left = true;
    field.width = -field.width;
  }
  // Output centres the field anyway, but FormatReal fills with zeros just where `left` is unset.
  if (field.centre) field.left = false;
  if (*format == '.') {
    ++format;
    field.precision = std::abs(ReadNumber(format, arguments, LONGEST_PRECISION));
  }
  if (*format == 'l') ++format;
  return field;
}

}  // namespace

int FormatEngine(FormatSink sink, void* sinkArg, const char* format, va_list argumentList) {
  va_list arguments;
  // ReadField moves this list on through its address, so the engine and its helpers take arguments
  // from one sequence. A parameter won't do for that: where va_list is an array, its address has
  // another type.
  va_copy(arguments, argumentList);
  Output output(sink, sinkArg);
  char work[WORK_AREA];
  const auto repeat = [&](char character, int precision) -> Text {
    const int times = precision < 0 ? 1 : precision;
    std::memset(work, character, times);
    return {work, times};
  };

  bool is_whole = true;
  while (*format) {
    const size_t plain = std::strcspn(format, "%");
    output.Put({format, static_cast<int>(plain)});
    format += plain;
    if (!*format) break;
    ++format;
    if (!*format) {
      output.Put({"%", 1});
      is_whole = false;
      break;
    }
    const Field field = ReadField(format, &arguments);
    const auto* conversion = std::find_if(std::begin(CONVERSIONS), std::end(CONVERSIONS),
                                          [&](const auto& c) { return c.letter == *format; });
    // An unknown letter is written after its "%", without flags and width: "%5k" gives "%k". A
    // format that ends before the letter, such as "%5", gives "%" and still counts as whole.
    if (conversion == std::end(CONVERSIONS)) {
      output.Put({"%", 1});
      if (*format) output.Put({format++, 1});
      continue;
    }
    ++format;
    switch (conversion->kind) {
      case INTEGER:
      case ORDINAL: {
        const int value = va_arg(arguments, int);
        const bool negative = conversion->is_signed && value < 0;
        // Negating as unsigned is defined even for the smallest int, whose magnitude 2147483648 no
        // int can hold. Being unsigned, -1 under %u widens to 4294967295 and not to 64 bits of
        // ones.
        const unsigned magnitude = negative ? -static_cast<unsigned>(value) : value;
        output.Put(FormatInteger(*conversion, field, negative, magnitude, work), field);
        break;
      }
      case ADDRESS: {
        const auto value = reinterpret_cast<uintptr_t>(va_arg(arguments, void*));
        output.Put(FormatInteger(*conversion, field, false, value, work), field);
        break;
      }
      case FIXED:
      case EXPONENT:
      case GENERAL:
        output.Put(FormatReal(*conversion, field, va_arg(arguments, double), work), field);
        break;
      case STRING:
      case FREED: {
        char* text = va_arg(arguments, char*);
        output.Put(Limited(text ? text : "(null)", field.precision), field);
        // The sink has read the text by now, so it can be freed. A null argument printed as
        // "(null)" has nothing to free.
        if (conversion->kind == FREED && text) Tcl_Free(text);
        break;
      }
      case ESCAPED: {
        const char* text = va_arg(arguments, char*);
        if (!text) {
          output.Put(Limited("(NULL)", field.precision), field);
          break;
        }
        // The first pass measures, the second writes. 3000 dollar signs need 6000 characters and
        // so a block of their own.
        const int length = Escape(text, nullptr);
        char* escaped = length > WORK_AREA ? Tcl_Alloc(length) : work;
        Escape(text, escaped);
        // The precision counts characters of the escaped text: "%.2q" of "$a" gives "\$".
        output.Put({escaped, field.precision < 0 ? length : std::min(length, field.precision)},
                   field);
        if (escaped != work) Tcl_Free(escaped);
        break;
      }
      case CHARACTER:
        output.Put(repeat(va_arg(arguments, int), field.precision), field);
        break;
      case LITERAL:
        if (*format) output.Put(repeat(*format++, field.precision), field);
        break;
      case PERCENT:
        output.Put({"%", 1}, field);
        break;
      case COUNT:
        *va_arg(arguments, int*) = output.count();
        break;
    }
  }
  va_end(arguments);
  return is_whole ? output.count() : -1;
}

namespace {

/// A text that grows. It needs no memory of its own while it is short.
struct GrowingText {
  char first[200];
  // Points into the object itself until the text outgrows `first`, so a GrowingText must not be
  // copied.
  char* text = first;
  int length = 0;
  int capacity = sizeof first;

  static void Append(void* argument, const char* piece, int size) {
    auto* self = static_cast<GrowingText*>(argument);
    // One character is kept spare for the closing null. With 190 characters held, a piece of 50
    // needs 241, and the new block gets 190 + 100 + 1 = 291.
    if (self->length + size + 1 > self->capacity) {
      const int capacity = self->length + 2 * size + 1;
      const bool is_first = self->text == self->first;
      // `first` is no block of Tcl's allocator and can't be handed to it; a null pointer asks for
      // a new block, and the characters are copied by hand.
      char* text = Tcl_AttemptRealloc(is_first ? nullptr : self->text, capacity);
      if (!text) return;
      if (is_first) std::memcpy(text, self->first, self->length);
      self->text = text;
      self->capacity = capacity;
    }
    std::memcpy(self->text + self->length, piece, size);
    self->length += size;
  }
};

int Evaluate(Tcl_Interp* interp, int flags, const char* format, va_list arguments) {
  char* command = FormatToNewStringV(format, arguments);
  if (Et_EvalTrace) std::printf("%s\n", command);
  const int result = Tcl_EvalEx(interp, command, -1, flags);
  if (Et_EvalTrace) std::printf("%d %s\n", result, Tcl_GetStringResult(interp));
  Tcl_Free(command);
  return result;
}

}  // namespace

char* FormatToNewStringV(const char* format, va_list argumentList) {
  GrowingText text;
  FormatEngine(GrowingText::Append, &text, format, argumentList);
  const bool is_first = text.text == text.first;
  // Cuts the block to the text's size and passes it on to the caller. A short text gets its first
  // block here.
  char* result = Tcl_Realloc(is_first ? nullptr : text.text, text.length + 1);
  if (is_first) std::memcpy(result, text.first, text.length);
  result[text.length] = '\0';
  return result;
}

char* FormatToNewString(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  char* text = FormatToNewStringV(format, arguments);
  va_end(arguments);
  return text;
}

char* AppendFormattedToDString(Tcl_DString* dstring, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const auto append = [](void* to, const char* text, int length) {
    Tcl_DStringAppend(static_cast<Tcl_DString*>(to), text, length);
  };
  FormatEngine(append, dstring, format, arguments);
  va_end(arguments);
  return Tcl_DStringValue(dstring);
}

// Tcl allows appending to an unshared object only. The answer counts what this call added, not the
// object's length; at -1 the text, with the "%", has been appended all the same.
int AppendFormattedToObj(Tcl_Obj* object, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const auto append = [](void* to, const char* text, int length) {
    Tcl_AppendToObj(static_cast<Tcl_Obj*>(to), text, length);
  };
  const int count = FormatEngine(append, object, format, arguments);
  va_end(arguments);
  return count;
}

void SetResultFormatted(Tcl_Interp* interp, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  char* text = FormatToNewStringV(format, arguments);
  va_end(arguments);
  // The interpreter now owns the text and frees it with Tcl_Free. As the text was complete before
  // the old result went, the arguments may point into that result.
  Tcl_SetResult(interp, text, TCL_DYNAMIC);
}

int EvalFormatted(Tcl_Interp* interp, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int result = Evaluate(interp, 0, format, arguments);
  va_end(arguments);
  return result;
}

int GlobalEvalFormatted(Tcl_Interp* interp, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int result = Evaluate(interp, TCL_EVAL_GLOBAL, format, arguments);
  va_end(arguments);
  return result;
}
