/*
 * Shows one window either as a pop-up menu or as a small display of two numbers. choose places and
 * maps the window, grabs the pointer and runs its own event loop until the button is released,
 * while exposures of other windows go to the caller's function. All drawing is exclusive or, so
 * the window has to be cleared before it is drawn afresh, and a highlight is removed by painting
 * it again.
 */
#include "desktop/brackle/menu.h"

#include <algorithm>

#include "desktop/brackle/resources.h"

Menu::Menu(Display* display, Pointer& pointer)
    : display_(display),
      pointer_(pointer),
      screen_width_(DisplayWidth(display, 0)),
      screen_height_(DisplayHeight(display, 0)) {
  const unsigned long foreground = load_colour(display, "black", "menu foreground");
  const unsigned long background = load_colour(display, "gray80", "menu background");
  const unsigned long border = load_colour(display, "black", "menu border");
  const Window root = DefaultRootWindow(display);
  window_ = XCreateSimpleWindow(display, root, 0, 0, 1, 1, 1, border, background);
  if (DoesSaveUnders(DefaultScreenOfDisplay(display))) {
    XSetWindowAttributes attributes = {};
    attributes.save_under = True;
    XChangeWindowAttributes(display, window_, CWSaveUnder, &attributes);
  }
  XSelectInput(display, window_,
               ButtonPressMask | ButtonReleaseMask | ButtonMotionMask | ExposureMask);

  font_ = XLoadQueryFont(display, "-*-lucida-medium-r-*-*-14-*-75-75-*-*-*-*");
  if (!font_) font_ = XLoadQueryFont(display, "fixed");
  if (!font_) fatal("couldn't load default menu font\n");

  XGCValues values = {};
  values.function = GXxor;
  // Drawn on the background, this gives the foreground, and drawn again the background. With
  // pixels 12 and 5 the value is 9: 12 ^ 9 is 5, and 5 ^ 9 is 12.
  values.foreground = background ^ foreground;
  values.background = background;
  values.subwindow_mode = IncludeInferiors;
  values.font = font_->fid;
  gc_ = XCreateGC(display, root,
                  GCFunction | GCForeground | GCBackground | GCSubwindowMode | GCFont, &values);
}

Menu::~Menu() {
  XFreeGC(display_, gc_);
  XFreeFont(display_, font_);
}

// Leaves room for the 13 pixels that choose adds and for the border. On a screen 1000 high with
// entries of 20, 49 fit and make a menu 993 high.
int Menu::capacity() const { return (screen_height_ - 15) / entryHeight(); }

int Menu::choose(const XButtonEvent& press, const std::vector<std::string>& entries,
                 int right_aligned, const std::function<void(const XExposeEvent&)>& expose) {
  const int count = static_cast<int>(entries.size()), entry_height = entryHeight();
  int text_width = 10;
  for (const std::string& entry : entries) text_width = std::max(text_width, textWidth(entry));
  // Keeps the width at least two pixels below the screen's, so that a menu pushed left still
  // starts on the screen.
  text_width = std::min(text_width, screen_width_ - 34);
  const int width = text_width + 32, height = count * entry_height + 13;

  // The pointer goes with a menu that the screen's edge pushes aside.
  int left = press.x_root - width / 2, top = press.y_root - 2;
  int pointer_x = press.x_root, pointer_y = press.y_root;
  if (left < 0) {
    left = 0;
    pointer_x = width / 2;
  } else if (left + width >= screen_width_ - 1) {
    // Moves the pointer as far as the menu. On a screen 1000 wide, a menu of 200 opened at 950
    // goes from 850 to 799 and the pointer to 899, still at its middle.
    pointer_x -= left - (screen_width_ - width - 1);
    left = screen_width_ - width - 1;
  }
  if (top < 0) {
    top = 0;
    pointer_y = 2;
  } else if (top + height >= screen_height_ - 1) {
    top = screen_height_ - height - 1;
    pointer_y = top + 2;
  }
  if (pointer_x != press.x_root || pointer_y != press.y_root) {
    XWarpPointer(display_, None, press.root, 0, 0, 0, 0, pointer_x, pointer_y);
  }
  XMoveResizeWindow(display_, window_, left, top, width, height);
  // Mapped before the grab, because the server refuses a grab for a window that isn't viewable.
  XMapRaised(display_, window_);
  if (!pointer_.grab(window_, press)) {
    XUnmapWindow(display_, window_);
    return -1;
  }

  bool drawn = false;
  int highlighted = -1;
  const auto flip = [&](int entry) {
    if (entry < 0) return;
    XFillRectangle(display_, window_, gc_, 4, entry * entry_height + 9, text_width + 24,
                   entry_height);
  };
  const auto entry_at = [&](int x, int y) {
    y -= 11;
    // The highlighted entry reaches a little further than the others.
    if (x < 0 || x > width || y < -3) return -1;
    // With entries 20 high and entry 1 highlighted, a y of 17 here stays with entry 1, though 17 /
    // 20 would give 0. This keeps the highlight from flickering at the boundary.
    if (highlighted >= 0 && y >= highlighted * entry_height - 3 &&
        y <= (highlighted + 1) * entry_height - 3) {
      return highlighted;
    }
    // For y from -3 to -1 the division rounds towards zero, which gives the first entry.
    return y / entry_height < count ? y / entry_height : -1;
  };

  XEvent event;
  while (true) {
    pointer_.nextEvent(event);
    if (event.type == Expose && event.xexpose.window != window_) {
      expose(event.xexpose);
    } else if (event.type == Expose) {
      XClearWindow(display_, window_);
      XDrawRectangle(display_, window_, gc_, 2, 7, text_width + 27, count * entry_height + 3);
      for (int i = 0; i < count; ++i) {
        drawText(i == right_aligned ? width - textWidth(entries[i]) - 8 : 8,
                 i * entry_height + font_->ascent + 10, entries[i]);
      }
      // Clearing has wiped the highlight too, so it is painted anew; for -1 flip does nothing.
      flip(highlighted);
      drawn = true;
    } else if (event.type == MotionNotify && drawn) {
      const int entry = entry_at(event.xmotion.x, event.xmotion.y);
      if (entry == highlighted) continue;
      flip(highlighted);
      flip(highlighted = entry);
    } else if (event.type == ButtonRelease && (!drawn || event.xbutton.button == press.button)) {
      break;
    }
  }
  // Another button still held at the release cancels the choice.
  const int chosen = drawn && !Pointer::othersHeld(event.xbutton)
                         ? entry_at(event.xbutton.x, event.xbutton.y)
                         : -1;
  pointer_.releaseGrab(event);
  XUnmapWindow(display_, window_);
  return chosen;
}

void Menu::showGeometry(int first, int second) {
  const std::string text = std::to_string(first) + " " + std::to_string(second);
  const int width = textWidth(text), height = font_->ascent + font_->descent + 8;
  XMoveResizeWindow(display_, window_, (screen_width_ - width - 9) / 2,
                    (screen_height_ - height - 1) / 2, width + 8, height);
  // Old numbers must go first, or exclusive or would mix them with the new ones.
  XClearWindow(display_, window_);
  XMapRaised(display_, window_);
  drawText(4, font_->ascent + 4, text);
}
