// What the program can't run without.
#pragma once

#include <X11/Xlib.h>

/// Ends the program with status 1 and this message, followed by the text of `errno`.
[[noreturn]] void fatal(const char* message);

/// The pixel value of a colour; the program ends when there is none. The purpose is for the
/// message.
unsigned long load_colour(Display* display, const char* name, const char* purpose);
