// What other programs' windows say about themselves.
#pragma once

#include <X11/Xlib.h>

#include <optional>
#include <string>
#include <vector>

/// A text in Latin-1, without the characters that it lacks. Nothing when only blanks are left.
std::optional<std::string> read_text(Display* display, Window window, Atom property);

/// The items of a property of that type (atoms, windows, numbers), so many at most.
std::vector<unsigned long> read_items(Display* display, Window window, Atom property, Atom type,
                                      long most);
