#pragma once

#include <X11/Xlib.h>

#include <functional>
#include <string>
#include <vector>

#include "desktop/brackle/pointer.h"

/// The window of the root menu. While a frame is moved or resized it shows numbers instead.
class Menu {
 public:
  Menu(Display* display, Pointer& pointer);
  ~Menu();
  Menu(const Menu&) = delete;
  Menu& operator=(const Menu&) = delete;

  Window window() const { return window_; }

  /// How many entries the screen has room for.
  int capacity() const;

  /// Opens the menu at the pointer and waits until the button is up. Answers the chosen entry's
  /// index, or -1. `right_aligned` is the index of an entry that stands on the right, or -1. Other
  /// windows are uncovered meanwhile: `expose` draws them.
  int choose(const XButtonEvent& press, const std::vector<std::string>& entries, int right_aligned,
             const std::function<void(const XExposeEvent&)>& expose);

  void showGeometry(int first, int second);
  void removeGeometry() { XUnmapWindow(display_, window_); }

 private:
  int textWidth(const std::string& text) const {
    return XTextWidth(font_, text.data(), static_cast<int>(text.size()));
  }
  int entryHeight() const { return font_->ascent + font_->descent + 4; }
  void drawText(int x, int y, const std::string& text) {
    XDrawString(display_, window_, gc_, x, y, text.data(), static_cast<int>(text.size()));
  }

  Display* const display_;
  Pointer& pointer_;
  const int screen_width_, screen_height_;
  Window window_;
  XFontStruct* font_;
  GC gc_;  ///< exclusive or: what is drawn twice is gone
};
