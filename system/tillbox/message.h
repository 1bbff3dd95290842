// What these programs say, and how they end.
#pragma once

#include <initializer_list>
#include <string_view>

/// As invoked; begins every message.
extern const char* program_name;

/// The exit status of `fail`, of a lack of memory, and of output that can't be written.
extern int exit_failure;

/// Names the file behind standard output in the message about a write error; nullptr for none.
extern const char* output_name;

/// For the beginning of `main`: from now on the user's language holds, a lack of memory ends the
/// program, and so does, at its end, output that was lost.
void begin_program(const char* name, int failure_status = 1);

/// Prints a line on standard error: program name, message in the user's language, and what `error`
/// (an errno, or 0 for none) means. Each %s stands for one of up to three names, which are quoted.
/// errno stays as it is.
void report(int error, const char* message, std::initializer_list<std::string_view> names = {});

/// The same, then ends the program.
[[noreturn]] void fail(int error, const char* message,
                       std::initializer_list<std::string_view> names = {});

/// Prints name, product and version, the notice and at least one author. `command` may be nullptr.
void print_version(const char* command, const char* product, const char* version,
                   std::initializer_list<const char*> authors);
