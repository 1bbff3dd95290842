#include "tools/nodarra/icons.h"

#include <cmath>
#include <cstdint>
#include <initializer_list>

namespace {

void fill(cairo_t* cairo, uint32_t colour) {
  cairo_set_source_rgb(cairo, (colour >> 16) / 255.0, (colour >> 8 & 0xFF) / 255.0,
                       (colour & 0xFF) / 255.0);
  cairo_fill(cairo);
}

void box(cairo_t* cairo, double x, double y, double width, double height, double radius,
         uint32_t colour) {
  cairo_new_sub_path(cairo);
  cairo_arc(cairo, x + width - radius, y + radius, radius, -M_PI_2, 0);
  cairo_arc(cairo, x + width - radius, y + height - radius, radius, 0, M_PI_2);
  cairo_arc(cairo, x + radius, y + height - radius, radius, M_PI_2, M_PI);
  cairo_arc(cairo, x + radius, y + radius, radius, M_PI, 3 * M_PI_2);
  cairo_close_path(cairo);
  fill(cairo, colour);
}

void ellipse(cairo_t* cairo, double x, double y, double width, double height, uint32_t colour) {
  cairo_save(cairo);
  cairo_translate(cairo, x, y);
  cairo_scale(cairo, width / 2, height / 2);
  cairo_new_sub_path(cairo);
  cairo_arc(cairo, 0, 0, 1, 0, 2 * M_PI);
  cairo_restore(cairo);
  fill(cairo, colour);
}

constexpr uint32_t DARK = 0x38414F, MIDDLE = 0x7A8699, LIGHT = 0xE9EEF5, WHITE = 0xFFFFFF;

void draw_unknown(cairo_t* cairo) {
  box(cairo, 7, 7, 34, 34, 6, MIDDLE);
  box(cairo, 9, 9, 30, 30, 4, LIGHT);
  cairo_set_line_width(cairo, 4);
  cairo_set_line_cap(cairo, CAIRO_LINE_CAP_ROUND);
  cairo_new_path(cairo);
  cairo_arc(cairo, 24, 20, 5, M_PI, M_PI_2 * 0.8);
  cairo_line_to(cairo, 24, 28);
  cairo_set_source_rgb(cairo, 0.22, 0.25, 0.31);
  cairo_stroke(cairo);
  ellipse(cairo, 24, 34, 4.6, 4.6, DARK);
}

void draw_tape_deck(cairo_t* cairo) {
  box(cairo, 4, 10, 40, 28, 4, DARK);
  box(cairo, 8, 14, 32, 15, 2, LIGHT);
  for (const double x : {16.0, 32.0}) {
    ellipse(cairo, x, 21.5, 11, 11, DARK);
    ellipse(cairo, x, 21.5, 4.5, 4.5, WHITE);
  }
  box(cairo, 14, 32, 20, 3, 1, MIDDLE);
}

void draw_disk(cairo_t* cairo) {
  for (const double y : {35.0, 26.0, 17.0}) {
    ellipse(cairo, 24, y + 4, 34, 11, DARK);
    cairo_rectangle(cairo, 7, y, 34, 4);
    fill(cairo, DARK);
    ellipse(cairo, 24, y, 34, 11, MIDDLE);
  }
  ellipse(cairo, 24, 17, 30, 8.5, LIGHT);
}

/// Its screen is the box from (8, 9) to (40, 31).
void draw_computer(cairo_t* cairo) {
  box(cairo, 20, 33, 8, 7, 1, MIDDLE);
  box(cairo, 13, 39, 22, 4, 2, DARK);
  box(cairo, 5, 6, 38, 28, 3, DARK);
  box(cairo, 8, 9, 32, 22, 1, LIGHT);
}

void draw_lines(cairo_t* cairo) {
  for (const double y : {13.0, 18.0, 23.0}) box(cairo, 12, y, y == 18 ? 15 : 22, 2, 1, MIDDLE);
}

void draw_penguin(cairo_t* cairo) {
  ellipse(cairo, 24, 22.5, 13, 15, 0x20242B);
  ellipse(cairo, 24, 15, 9.5, 10, 0x20242B);
  ellipse(cairo, 24, 24, 8.5, 11, WHITE);
  for (const double x : {22.2, 25.8}) ellipse(cairo, x, 14, 2.6, 3, WHITE);
  ellipse(cairo, 24, 17, 4.5, 2.4, 0xF2A81D);
  for (const double x : {20.0, 28.0}) ellipse(cairo, x, 29.4, 6, 2.6, 0xF2A81D);
}

void draw_apple(cairo_t* cairo) {
  for (const double x : {21.2, 26.8}) ellipse(cairo, x, 21.5, 10.5, 14, 0xC8372D);
  ellipse(cairo, 26.5, 12.2, 5.5, 2.8, 0x4F9A3A);
}

void draw_window(cairo_t* cairo) {
  for (const double x : {15.0, 24.5}) {
    for (const double y : {12.0, 20.5}) box(cairo, x, y, 8.5, 7.5, 0.5, 0x2F74C0);
  }
}

}  // namespace

void draw_icon(cairo_t* cairo, Icon icon, double left, double top) {
  cairo_save(cairo);
  cairo_translate(cairo, left, top);
  switch (icon) {
    case Icon::UNKNOWN:
      draw_unknown(cairo);
      break;
    case Icon::TAPE_DECK:
      draw_tape_deck(cairo);
      break;
    case Icon::DISK:
      draw_disk(cairo);
      break;
    case Icon::COMPUTER:
      draw_computer(cairo);
      draw_lines(cairo);
      break;
    case Icon::LINUX:
      draw_computer(cairo);
      draw_penguin(cairo);
      break;
    case Icon::APPLE:
      draw_computer(cairo);
      draw_apple(cairo);
      break;
    case Icon::WINDOWS:
      draw_computer(cairo);
      draw_window(cairo);
      break;
  }
  cairo_restore(cairo);
}
