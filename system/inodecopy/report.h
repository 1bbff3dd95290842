// What the program says about a file system. Every message begins with the program's name.
#pragma once

/// Ends the program with status 1.
[[noreturn, gnu::format(printf, 1, 2)]] void error(const char* format, ...);

[[gnu::format(printf, 1, 2)]] void warning(const char* format, ...);

/// For faults of the program itself: aborts it.
[[noreturn, gnu::format(printf, 1, 2)]] void panic(const char* format, ...);

/// More details for each -v (on standard error) and -V (on standard output).
void raise_verbosity(bool to_standard_output);
int verbosity();

/// Only with -v or -V, and without the program's name.
[[gnu::format(printf, 1, 2)]] void detail(const char* format, ...);
