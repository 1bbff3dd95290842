#pragma once

#include <atomic>

/// Reports a failure through the function given to jack_set_error_function; the line end is added.
/// A message is cut to 299 characters.
extern "C" void jack_error(const char* fmt, ...) __attribute__((format(printf, 1, 2)));

/// Prints "Jack: " and the message, which brings its own line end, while jack_verbose is set.
void JackLog(const char* fmt, ...) __attribute__((format(printf, 1, 2)));

// Both libraries export these; outside they are plain words.
extern std::atomic<int> jack_verbose;
/// Null stands for the standard function, which prints the text on standard error.
extern std::atomic<void (*)(const char*)> jack_error_callback;
