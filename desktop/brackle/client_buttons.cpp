// What the mouse buttons do on a client's frame.

#include <algorithm>
#include <cstdint>

#include "desktop/brackle/client.h"
#include "desktop/brackle/manager.h"

void Client::buttonPress(const XButtonEvent& event) {
  // A second click may come from a time when the window was still shown.
  if (!isNormal()) return;
  // The actions below run their own event loops and return when the button is up or the action is
  // broken off, so the frame comes to the top before them and the focus follows after.
  raise();
  if (event.button == Button1) {
    switch (border_.partOf(event.window)) {
      case Border::Part::FRAME:
        // On an inactive client, a press on the frame just raises and activates it.
        if (isActive()) pressFrame(event);
        break;
      case Border::Part::TAB:
        move(event);
        break;
      case Border::Part::RESIZE_HANDLE:
        resize(event, true, true);
        break;
      case Border::Part::BUTTON:
        hideOrKill(event);
        break;
      case Border::Part::NONE:
        break;
    }
  }
  // The state is asked again because hideOrKill may have hidden the client. A press sent by
  // another program doesn't bring the focus.
  if (isNormal() && !event.send_event) activate();
}

void Client::pressFrame(const XButtonEvent& event) {
  const int left = border_.leftInset(), top = border_.topInset();
  if (isTransient()) {
    if (event.x < left || event.y < top) move(event);
  } else if (event.x < left && event.y > height_) {
    // The lower end of the left side changes the height, the right end of the top the width. With
    // insets of 20 and 4 and a window of 300 by 200, that is y above 200 or x above 316.
    resize(event, false, true);
  } else if (event.y < top && event.x > width_ + left - top) {
    resize(event, true, false);
  } else {
    move(event);
  }
}

bool Client::drag(const XButtonEvent& press, Pointer::Cursor cursor,
                  const std::function<void(int x, int y)>& moved) {
  Pointer& pointer = manager_.pointer;
  if (!pointer.grab(manager_.root(), press)) return false;
  pointer.setRootCursor(cursor);
  int last_x = press.x_root, last_y = press.y_root;
  const auto follow = [&](int x, int y) {
    if (x == last_x && y == last_y) return;
    // Remembering the place keeps moved from being called twice for the same one, as when the
    // release comes where the last motion ended.
    moved(last_x = x, last_y = y);
  };
  bool undisturbed = false;
  for (XEvent event; pointer.nextEvent(event);) {
    if (event.type == Expose) {
      // Frames uncovered during the drag must be drawn from here, as this loop takes the events
      // meanwhile.
      manager_.expose(event.xexpose);
    } else if (event.type == MotionNotify) {
      follow(event.xmotion.x_root, event.xmotion.y_root);
    } else if (event.type == ButtonPress) {
      XUngrabPointer(manager_.display(), event.xbutton.time);
      break;
    } else {
      undisturbed = !Pointer::othersHeld(event.xbutton);
      if (undisturbed) follow(event.xbutton.x_root, event.xbutton.y_root);
      pointer.releaseGrab(event);
      break;
    }
  }
  pointer.setRootCursor(Pointer::ARROW);
  manager_.menu.removeGeometry();
  return undisturbed;
}

void Client::move(const XButtonEvent& press) {
  const int old_x = x_, old_y = y_;
  if (!drag(press, Pointer::ARROW, [&](int x, int y) {
        // Counted from the start of the drag, so no error adds up: pressed at 500 with x_ at 100,
        // a pointer at 530 gives 130.
        x_ = old_x + x - press.x_root;
        y_ = old_y + y - press.y_root;
        border_.moveTo(x_, y_);
        manager_.menu.showGeometry(x_, y_);
      })) {
    x_ = old_x;
    y_ = old_y;
    border_.moveTo(x_, y_);
  }
  sendConfigureNotify();
}

void Client::resize(const XButtonEvent& press, bool horizontal, bool vertical) {
  if (fixed_size_) return;
  const Pointer::Cursor cursor = !vertical     ? Pointer::RIGHT
                                 : !horizontal ? Pointer::DOWN
                                               : Pointer::DOWN_RIGHT;
  const Size most = largestSize();
  drag(press, cursor, [&](int x, int y) {
    // The pointer marks the window's far corner. With x_ at 100, least 4 and step 10, a pointer at
    // 487 gives 387, which fit makes 384, shown as 38 steps. The screen's limit comes last and
    // wins.
    const int width = horizontal ? std::min(width_limits_.fit(x - x_), most.width) : width_;
    const int height = vertical ? std::min(height_limits_.fit(y - y_), most.height) : height_;
    if (width == width_ && height == height_) return;
    width_ = width;
    height_ = height;
    fitFrame();
    manager_.menu.showGeometry(width_limits_.shown(width), height_limits_.shown(height));
  });
  // During the drag just the frame follows; the program's window gets its size once, here. Unlike
  // move, a drag that was broken off keeps the size reached.
  XResizeWindow(manager_.display(), window_, width_, height_);
  sendConfigureNotify();
}

void Client::hideOrKill(const XButtonEvent& press) {
  using namespace std::chrono_literals;
  Display* const display = manager_.display();
  Pointer& pointer = manager_.pointer;
  if (!pointer.grab(press.window, press)) return;
  const int size = border_.buttonSize();
  XFillRectangle(display, press.window, manager_.border_style.gc, 0, 0, size, size);

  const auto is_inside = [size](int x, int y) { return x >= 0 && y >= 0 && x < size && y < size; };
  const auto kill_time = Pointer::Clock::now() + 1500ms;
  bool kills = false;
  XEvent event = {};
  do {
    // False means that 1.5 seconds have passed with the button held. From then on the wait has no
    // end, and a release on the button kills instead of hiding.
    if (!pointer.nextEvent(event, kills ? Pointer::Clock::time_point::max() : kill_time)) {
      kills = true;
      pointer.setRootCursor(Pointer::CROSS);
    } else if (event.type == Expose) {
      manager_.expose(event.xexpose);
    } else if (event.type == MotionNotify && kills) {
      const bool inside = is_inside(event.xmotion.x, event.xmotion.y);
      pointer.setRootCursor(inside ? Pointer::CROSS : Pointer::ARROW);
    }
  } while (event.type != ButtonRelease);

  const XButtonEvent release = event.xbutton;
  pointer.releaseGrab(event);
  XClearWindow(display, press.window);
  pointer.setRootCursor(Pointer::ARROW);
  // The server's clock has 32 bits. After five seconds the user has thought better of it.
  const auto held = static_cast<uint32_t>(release.time - press.time);
  // The cast makes the difference right when the clock wraps: from 4294967000 to 204 is 500
  // milliseconds. Letting go outside the button cancels, too.
  if (Pointer::othersHeld(release) || !is_inside(release.x, release.y) || held > 5000) return;
  if (kills) {
    kill();
  } else {
    hide();
  }
}
