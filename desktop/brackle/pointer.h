#pragma once

#include <X11/Xlib.h>

#include <array>
#include <chrono>

/// The mouse pointer: how it looks, and what it does while a button is held.
class Pointer {
 public:
  enum Cursor { ARROW, CROSS, DOWN, RIGHT, DOWN_RIGHT, CURSOR_COUNT };
  using Clock = std::chrono::steady_clock;

  explicit Pointer(Display* display);
  ~Pointer();
  Pointer(const Pointer&) = delete;
  Pointer& operator=(const Pointer&) = delete;

  void setCursor(Window window, Cursor cursor);
  void setRootCursor(Cursor cursor) { setCursor(DefaultRootWindow(display_), cursor); }

  /// From the press of a button on, all that the pointer does is reported to this window. False
  /// when another program has the pointer.
  bool grab(Window window, const XButtonEvent& press);

  /// Waits for a button, a motion or an exposure, and leaves all other events in the queue. Of
  /// motions in a row it answers the last. False when nothing has come in time.
  bool nextEvent(XEvent& event, Clock::time_point deadline = Clock::time_point::max());

  /// Whether other buttons were still held at this release.
  static bool othersHeld(const XButtonEvent& release);

  /// Waits until no button is held, then ends the grab. The event is the last one that was taken.
  void releaseGrab(XEvent event);

 private:
  Display* const display_;
  std::array<::Cursor, CURSOR_COUNT> cursors_;
};
