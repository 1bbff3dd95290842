// The pictures of the nodes.
#pragma once

#include <cairo.h>

enum class Icon { UNKNOWN, TAPE_DECK, DISK, COMPUTER, LINUX, APPLE, WINDOWS };

constexpr int ICON_SIZE = 48;

/// In the square whose top left corner is there.
void draw_icon(cairo_t* cairo, Icon icon, double left, double top);
