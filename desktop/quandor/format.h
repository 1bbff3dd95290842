#pragma once

#include <tcl.h>

#include <cstdarg>

/// Texts from a format and arguments, much like printf's, with conversions of their own:
///   %q  a string, escaped so that it stands unharmed between double quotes in a Tcl script
///   %z  a string that is freed by Tcl_Free afterwards
///   %r  an ordinal number: 1st, 2nd
///   %b  a binary number          %p  an address as a decimal number
///   %'  the next character of the format
/// The flag "=" centres a field; a precision repeats the character of %c and %'. Integers are of
/// type int: an "l" is ignored.

/// Takes a piece of the text. It doesn't end with a null character.
using FormatSink = void (*)(void* sinkArg, const char* text, int length);

/// Answers the number of characters, or -1 when the format ends in a lone "%".
int FormatEngine(FormatSink sink, void* sinkArg, const char* format, va_list argumentList);

/// Answers a text that the caller frees by Tcl_Free.
char* FormatToNewString(const char* format, ...);
char* FormatToNewStringV(const char* format, va_list argumentList);

/// Answers the whole text of the string.
char* AppendFormattedToDString(Tcl_DString* dstring, const char* format, ...);

int AppendFormattedToObj(Tcl_Obj* object, const char* format, ...);

void SetResultFormatted(Tcl_Interp* interp, const char* format, ...);

/// Evaluate a command, at the current or at global level, and answer its result code. They print it
/// while Et_EvalTrace is set.
int EvalFormatted(Tcl_Interp* interp, const char* format, ...);
int GlobalEvalFormatted(Tcl_Interp* interp, const char* format, ...);

extern int Et_EvalTrace;
