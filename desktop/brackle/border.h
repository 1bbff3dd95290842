#pragma once

#include <X11/Xlib.h>

#include <memory>
#include <string>

#include "desktop/brackle/list.h"
#include "desktop/brackle/rotated_font.h"

class Client;
class Manager;

/// What all frames share: the font of the tabs and the colours.
class BorderStyle {
 public:
  explicit BorderStyle(Display* display);
  ~BorderStyle();
  BorderStyle(const BorderStyle&) = delete;
  BorderStyle& operator=(const BorderStyle&) = delete;

  const std::unique_ptr<RotatedFont> font;
  const int tab_width;
  const unsigned long tab_background, frame_background, button_background, border;
  const GC gc;

 private:
  Display* const display_;
};

/// The frame around a client's window, with a tab on its left side that shows the label, a button
/// at the top of the tab and a handle in the window's bottom right corner. A transient has only a
/// thin edge. The active client's frame shows some parts more.
class Border {
 public:
  enum class Part { NONE, FRAME, TAB, BUTTON, RESIZE_HANDLE };

  Border(Manager& manager, const Client& client) : manager_(manager), client_(client) {}
  /// The client's window must be out of the frame, or it is lost with it.
  ~Border();
  Border(const Border&) = delete;
  Border& operator=(const Border&) = delete;

  /// From the first `configure` on.
  bool exists() const { return frame_ != None; }
  Window window() const { return frame_; }
  Part partOf(Window window) const;

  /// How far the client's window is from the frame's left and top.
  int leftInset() const;
  int topInset() const;
  /// The side of the square button.
  int buttonSize() const;

  /// Fits the frame to a client's window of this size at this place of the screen, and to the
  /// client's label.
  void configure(int x, int y, int width, int height);
  void moveTo(int x, int y);
  /// Puts the client's window into the frame.
  void reparent();
  void map();
  void mapRaised();
  void unmap();
  /// After the client has become active or inactive.
  void showActiveParts();
  void drawLabel();

 private:
  void create();
  /// Complains when a function is called too early.
  bool existsFor(const char* function) const;
  /// Cuts the label to what fits beside a window of this height.
  void fitLabel(int height);
  void shapeFrame();
  void shapeTab();
  void shapeResizeHandle();
  void setShape(Window window, const RectangleList& bounding, const RectangleList& clip);

  Manager& manager_;
  const Client& client_;
  Window frame_ = None, tab_ = None, button_ = None, resize_handle_ = None;
  std::string label_;
  int tab_height_ = 0;          ///< of the tab's part with the label
  int width_ = 0, height_ = 0;  ///< of the client's window
};
