/*
 * Builds the frame around a client's window: a thin line, and on the left a tab with a rotated
 * label below a button. The first configure() makes the windows; each one stores the size, fits
 * the label and then shapes frame and tab from these values, which later calls use again. A shape
 * is a pair of rectangle lists: bounding is the outline, clip the inside, and what lies in the
 * first alone shows the border's colour. Transient clients get a plain frame, without tab and
 * button. Fonts, colours and the GC come from the manager's BorderStyle.
 */
#include "desktop/brackle/border.h"

#include <X11/Xutil.h>
#include <X11/extensions/shape.h>

#include <cstdio>

#include "desktop/brackle/client.h"
#include "desktop/brackle/manager.h"
#include "desktop/brackle/resources.h"

namespace {

// Side of the resize handle's square in pixels, of which the lower right triangle is shown.
constexpr int HANDLE = 14;

std::unique_ptr<RotatedFont> load_tab_font(Display* display) {
  auto font = RotatedFont::load(display, "-*-lucida-bold-r-*-*-14-*-75-75-*-*-*-*");
  if (!font) font = RotatedFont::load(display, "fixed");
  if (!font) fatal("couldn't load default rotated font, bailing out");
  return font;
}

GC make_gc(Display* display, unsigned long foreground, unsigned long background) {
  XGCValues values = {};
  values.foreground = foreground;
  values.background = background;
  values.subwindow_mode = IncludeInferiors;
  const GC gc = XCreateGC(display, DefaultRootWindow(display),
                          GCForeground | GCBackground | GCSubwindowMode, &values);
  if (!gc) fatal("couldn't allocate border GC");
  return gc;
}

/// A rectangle without an area is left out: a client can be lower than the tab is wide.
void append(RectangleList& shape, int x, int y, int width, int height) {
  // This also protects the casts below: as an unsigned short, a width of -3 would be 65533.
  if (width <= 0 || height <= 0) return;
  shape.append({static_cast<short>(x), static_cast<short>(y), static_cast<unsigned short>(width),
                static_cast<unsigned short>(height)});
}

/// The tab's outline: a bar on top, the square around the button, and the label's part, which ends
/// in a slant.
void append_tab(RectangleList& shape, int width, int tab_width, int tab_height) {
  append(shape, 0, 0, width + tab_width + 1, 4);
  append(shape, 0, 3, 4, tab_width - 5);
  append(shape, tab_width - 2, 3, 4, tab_width - 5);
  append(shape, 0, tab_width - 2, tab_width + 2, tab_height - tab_width + 2);
  // Each row begins one pixel further right, while the right end stays at tab_width + 2. The last
  // one is row tab_height + tab_width - 3.
  for (int i = 1; i <= tab_width - 2; ++i) {
    append(shape, i, i + tab_height - 1, tab_width - i + 2, 1);
  }
}

}  // namespace

// Members are initialized in the order of their declaration: the font has to come before
// tab_width, and tab_background before gc. The minimum of 12 leaves the button 4 pixels, since X
// allows no window of size 0.
BorderStyle::BorderStyle(Display* display)
    : font(load_tab_font(display)),
      tab_width(std::max(font->height() + 4, 12)),
      tab_background(load_colour(display, "gray80", "tab background")),
      frame_background(load_colour(display, "gray95", "frame background")),
      button_background(load_colour(display, "gray95", "button background")),
      border(load_colour(display, "black", "border")),
      gc(make_gc(display, load_colour(display, "black", "tab foreground"), tab_background)),
      display_(display) {}

BorderStyle::~BorderStyle() { XFreeGC(display_, gc); }

// The resize handle is a child of the client's window and needs its own call, while tab and button
// go with the frame. So would a client still inside it: one that is to live on must be reparented
// before.
Border::~Border() {
  if (!exists()) return;
  XDestroyWindow(manager_.display(), resize_handle_);
  XDestroyWindow(manager_.display(), frame_);
}

Border::Part Border::partOf(Window window) const {
  if (window == None) return Part::NONE;
  if (window == frame_) return Part::FRAME;
  if (window == tab_) return Part::TAB;
  if (window == button_) return Part::BUTTON;
  return window == resize_handle_ ? Part::RESIZE_HANDLE : Part::NONE;
}

// With topInset, the client's place in the frame. shapeFrame cuts its opening at the same numbers,
// so they must change together.
int Border::leftInset() const {
  return client_.isTransient() ? 5 : manager_.border_style.tab_width + 8;
}
int Border::topInset() const { return client_.isTransient() ? 5 : 8; }
int Border::buttonSize() const { return manager_.border_style.tab_width - 8; }

void Border::create() {
  Display* const display = manager_.display();
  const BorderStyle& style = manager_.border_style;
  frame_ = XCreateSimpleWindow(display, manager_.root(), 1, 1, 1, 1, 0, style.border,
                               style.frame_background);
  // The frame is now the client's parent, so the redirect has to be asked for here: by it, the
  // client's requests to map or configure itself reach the window manager.
  XSelectInput(
      display, frame_,
      ButtonPressMask | ButtonReleaseMask | SubstructureRedirectMask | SubstructureNotifyMask);
  tab_ = XCreateSimpleWindow(display, frame_, 0, 0, 1, 1, 0, style.border, style.tab_background);
  XSelectInput(display, tab_, ButtonPressMask | ButtonReleaseMask | EnterWindowMask | ExposureMask);
  button_ = XCreateSimpleWindow(display, frame_, 4, 4, buttonSize(), buttonSize(), 0, style.border,
                                style.button_background);
  XSelectInput(display, button_, ButtonPressMask | ButtonReleaseMask);
  resize_handle_ = XCreateSimpleWindow(display, client_.window(), 0, 0, HANDLE, HANDLE, 0,
                                       style.border, style.frame_background);
  XSelectInput(display, resize_handle_, ButtonPressMask | ButtonReleaseMask);
  manager_.pointer.setCursor(resize_handle_, Pointer::DOWN_RIGHT);
  shapeResizeHandle();
}

void Border::configure(int x, int y, int width, int height) {
  Display* const display = manager_.display();
  if (!exists()) create();
  width_ = width;
  height_ = height;
  const std::string old_label = label_;
  // Sets tab_height_, on which the frame's size and both shapes below depend.
  fitLabel(height);

  // The tab of a very low window reaches further down than the window does.
  const int left = leftInset(), top = topInset();
  // With a tab 18 wide and a client 10 high, fitLabel leaves a tab_height_ of 18. The tab then
  // ends at 36, and the frame is 36 high instead of 19.
  const int tab_end = client_.isTransient() ? 0 : tab_height_ + manager_.border_style.tab_width;
  XMoveResizeWindow(display, frame_, x - left, y - top, width + left + 1,
                    std::max(height + top + 1, tab_end));
  XMoveWindow(display, resize_handle_, width - HANDLE, height - HANDLE);
  shapeFrame();
  if (client_.isTransient()) {
    XUnmapWindow(display, tab_);
    XUnmapWindow(display, button_);
    return;
  }
  XResizeWindow(display, tab_, width + left, tab_end + 2);
  shapeTab();
  XMapWindow(display, tab_);
  XMapWindow(display, button_);
  if (label_ != old_label) drawLabel();
}

void Border::moveTo(int x, int y) {
  XMoveWindow(manager_.display(), frame_, x - leftInset(), y - topInset());
}

void Border::reparent() {
  XReparentWindow(manager_.display(), client_.window(), frame_, leftInset(), topInset());
}

bool Border::existsFor(const char* function) const {
  if (!exists()) std::fprintf(stderr, "Brackle: bad parent in Border::%s()\n", function);
  return exists();
}

void Border::map() {
  if (existsFor("map")) XMapWindow(manager_.display(), frame_);
}

void Border::mapRaised() {
  if (existsFor("mapRaised")) XMapRaised(manager_.display(), frame_);
}

void Border::unmap() {
  if (existsFor("unmap")) XUnmapWindow(manager_.display(), frame_);
}

// The frame's shape depends on whether the client is active, so this is needed after each change
// of that. The handle is raised to lie above the client's other child windows.
void Border::showActiveParts() {
  shapeFrame();
  if (client_.isActive() && !client_.isTransient() && !client_.isFixedSize()) {
    XMapRaised(manager_.display(), resize_handle_);
  } else {
    XUnmapWindow(manager_.display(), resize_handle_);
  }
}

void Border::drawLabel() {
  const BorderStyle& style = manager_.border_style;
  XClearWindow(manager_.display(), tab_);
  // The text starts at the tab's lower end and runs up. If 60 long in a tab 18 wide, it goes from
  // 83 to 23, just below the button's square.
  style.font->draw(tab_, style.gc, style.font->ascent() + 2, tab_height_ - 1, label_);
  // What is too long even for the shortest label must not run around the button.
  XClearArea(manager_.display(), tab_, 0, 0, style.tab_width, style.tab_width - 2, False);
}

// Tries the label, then the icon's name, then that name cut shorter and shorter, down to two
// characters and dots. For a height of 100 and a tab 18 wide, the room is 82, which leaves 58 for
// the text.
void Border::fitLabel(int height) {
  const int tab_width = manager_.border_style.tab_width, room = height - tab_width;
  // Keeps what it tries even when it answers false, so the last attempt stays if nothing fits.
  const auto take = [&](std::string label) {
    label_ = std::move(label);
    tab_height_ = manager_.border_style.font->width(label_) + tab_width + 6;
    return tab_height_ <= room;
  };
  if (take(client_.label())) return;
  const std::string name = client_.iconName();
  if (take(name)) return;
  for (int length = static_cast<int>(name.size()) - 1; length >= 2; --length) {
    if (take(name.substr(0, length) + "...")) return;
  }
  // At least tab_width, so that the label's part in append_tab keeps a height above 0.
  tab_height_ = std::max(room, tab_width);
}

void Border::shapeFrame() {
  const int tab_width = manager_.border_style.tab_width;
  RectangleList bounding, clip;
  if (client_.isTransient()) {
    append(bounding, 4, 4, width_ + 2, height_ + 2);
    append(clip, 5, 5, width_, height_);
    if (client_.isActive()) {
      append(bounding, 0, 0, width_ + 1, 4);
      append(bounding, 0, 4, 4, height_ - 3);
      // Slants at the right end of the upper band and the lower end of the left one. The upper
      // grows from 2 to 5 pixels, where it meets the line around the client.
      for (int i = 1; i <= 4; ++i) {
        append(bounding, width_ + 1, i - 1, i + 1, 1);
        append(bounding, i - 1, height_, 1, i + 2);
      }
      append(clip, 1, 1, width_, 3);
      append(clip, 1, 4, 3, height_ - 4);
      for (int i = 2; i <= 4; ++i) {
        append(clip, width_ + 1, i - 1, i, 1);
        append(clip, i - 1, height_, 1, i + 1);
      }
    }
  } else {
    append_tab(bounding, width_, tab_width, tab_height_);
    append_tab(clip, width_, tab_width, tab_height_);
    // One pixel more than the clip on each side, which makes the line around the client.
    append(bounding, tab_width + 7, 7, width_ + 2, height_ + 2);
    append(clip, tab_width + 8, 8, width_, height_);
    if (client_.isActive()) {
      append(bounding, width_ + tab_width + 1, 0, 8, 7);
      append(bounding, tab_width + 2, 4, width_, 3);
      // Fills the square that append_tab leaves open. Without it the frame has a hole there, so
      // the button of an inactive client can't be seen.
      append(bounding, 5, 5, tab_width - 8, tab_width - 8);
      // The strip between tab and client, in two parts that must meet. For a tab 18 wide,
      // tab_height_ 84 and height 200, this one covers rows 7 to 99 and the next 100 to 208.
      // Beside a low window the second has no height and is left out.
      append(bounding, tab_width + 2, 7, 5, std::min(tab_width + tab_height_ - 9, height_ + 2));
      append(bounding, tab_width + 1, tab_width + tab_height_ - 2, 6,
             height_ - tab_width - tab_height_ + 11);
      append(clip, width_ + tab_width + 1, 1, 7, 6);
      append(clip, tab_width + 2, 4, width_, 3);
      append(clip, 6, 6, tab_width - 10, tab_width - 10);
      append(clip, tab_width + 2, 7, 5, height_ - 7);
      append(clip, tab_width + 2, height_, 5, 8);
    }
  }
  setShape(frame_, bounding, clip);
}

void Border::shapeTab() {
  const int tab_width = manager_.border_style.tab_width;
  RectangleList bounding, clip;
  // The tab's window is a rectangle that reaches across the client and the button; this outline
  // keeps it off both.
  append_tab(bounding, width_, tab_width, tab_height_);
  append(clip, 1, 1, width_ + tab_width - 1, 2);
  append(clip, 1, 3, 2, tab_width - 4);
  append(clip, tab_width - 1, 3, 2, tab_width - 4);
  append(clip, 1, tab_width - 1, tab_width, tab_height_ - tab_width + 1);
  for (int i = 1; i <= tab_width - 3; ++i) {
    append(clip, i + 1, i + tab_height_ - 1, tab_width - i, 1);
  }
  setShape(tab_, bounding, clip);
}

void Border::shapeResizeHandle() {
  RectangleList bounding, clip;
  for (int i = 0; i < HANDLE; ++i) append(bounding, HANDLE - 1 - i, i, i + 1, 1);
  // Two lines of the border's colour are left, along the slant.
  for (int row = 1; row < HANDLE; ++row) {
    // In row 5 the outline covers pixels 8 to 13. These two calls fill 9, 10, 12 and 13, so 8 and
    // 11 stay in the border's colour.
    append(clip, HANDLE - row, row, std::min(row, 2), 1);
    append(clip, HANDLE - row + 3, row, row - 3, 1);
  }
  setShape(resize_handle_, bounding, clip);
}

void Border::setShape(Window window, const RectangleList& bounding, const RectangleList& clip) {
  // Xlib only reads them.
  const auto set = [&](int kind, const RectangleList& shape) {
    // ShapeSet replaces the former shape, so each call has to bring the whole one. The rectangles
    // overlap and follow no order, hence Unsorted.
    XShapeCombineRectangles(manager_.display(), window, kind, 0, 0,
                            const_cast<XRectangle*>(shape.data()), shape.count(), ShapeSet,
                            Unsorted);
  };
  set(ShapeBounding, bounding);
  set(ShapeClip, clip);
}
