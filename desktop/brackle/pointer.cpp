/*
 * Makes the cursors from pictures in text and runs the pointer grabs for menus and dragging. A
 * caller first calls grab, then reads events with nextEvent, and ends with releaseGrab, which
 * waits until no button is down. While it waits, nextEvent takes only button, motion and exposure
 * events, so others stay in Xlib's queue for the main loop.
 */
#include "desktop/brackle/pointer.h"

#include <poll.h>

#include <bit>
#include <string>

namespace {

constexpr int SIZE = 16;
constexpr long BUTTONS = ButtonPressMask | ButtonReleaseMask | ButtonMotionMask;

struct Picture {
  unsigned hot_x, hot_y;
  std::array<const char*, SIZE> rows;  // X is black, o white
};

// setCursor uses its argument as the index, so the pictures must stand in the order of the Cursor
// values. The two numbers are the hot spot's column and row, counted from 0.
constexpr Picture PICTURES[Pointer::CURSOR_COUNT] = {
    {1,
     1,
     {"ooo.............",    //
      "oXXoo...........",    //
      "oXXXXoo.........",    //
      ".oXXXXXoo.......",    //
      ".oXXXXXXXoo.....",    //
      "..oXXXXXXXXoo...",    //
      "..oXXXXXXXXXXo..",    //
      "...oXXXXXXXoo...",    //
      "...oXXXXXXo.....",    //
      "....oXXXXXXo....",    //
      "....oXXXoXXXo...",    //
      ".....oXo.oXXXo..",    //
      ".....oXo..oXXXo.",    //
      "......o....oXXXo",    //
      "............oXo.",    //
      ".............o.."}},  //
    {7,
     7,
     {"................",    //
      "...oo.......o...",    //
      "..oXXo.....oXo..",    //
      ".oXXXXo...oXXo..",    //
      "..oXXXo..oXXo...",    //
      "...oXXXooXXo....",    //
      "....oXXXXXXo....",    //
      ".....oXXXXo.....",    //
      ".....oXXXo......",    //
      "....oXXXXXo.....",    //
      "...oXXXooXXo....",    //
      "..oXXXo.oXXo....",    //
      ".oXXXo...oXXo...",    //
      "..oXo.....oXXo..",    //
      "...o.......oXo..",    //
      "............o..."}},  //
    {7,
     13,
     {".......oo.......",    //
      "......oXXo......",    //
      "......oXXo......",    //
      "......oXXo......",    //
      "......oXXo......",    //
      "....o.oXXo.o....",    //
      "...oXooXXooXo...",    //
      "...oXXXXXXXXo...",    //
      "....oXXXXXXo....",    //
      "....oXXXXXXo....",    //
      ".....oXXXXo.....",    //
      ".....oXXXXo.....",    //
      "......oXXo......",    //
      "......oXXo......",    //
      ".......oo.......",    //
      "................"}},  //
    {13,
     7,
     {"................",    //
      "................",    //
      "................",    //
      "......oo........",    //
      ".....oXXoo......",    //
      "......oXXXoo....",    //
      ".ooooooXXXXXoo..",    //
      "oXXXXXXXXXXXXXo.",    //
      "oXXXXXXXXXXXXXo.",    //
      ".ooooooXXXXXoo..",    //
      "......oXXXoo....",    //
      ".....oXXoo......",    //
      "......oo........",    //
      "................",    //
      "................",    //
      "................"}},  //
    {13,
     13,
     {"................",    //
      "................",    //
      "................",    //
      ".....o..........",    //
      "....oXo.........",    //
      "...oXXXo..o.....",    //
      "....oXXXooXo....",    //
      ".....oXXXoXo....",    //
      "......oXXXXXo...",    //
      "......ooXXXXo...",    //
      ".....oXXXXXXXo..",    //
      "......ooXXXXXo..",    //
      "........ooXXXXo.",    //
      "..........ooXXo.",    //
      "............ooo.",    //
      "................"}},  //
};

/// A bitmap of those characters of the picture.
Pixmap make_bitmap(Display* display, const Picture& picture, const std::string& characters) {
  // Sixteen rows of two bytes. The lowest bit of a byte is the leftmost pixel, as
  // XCreateBitmapFromData expects: "oXXoo..." gives 6 for "X" alone and 31 for "Xo".
  std::string bits;
  for (const char* row : picture.rows) {
    for (int byte = 0; byte < SIZE / 8; ++byte) {
      int value = 0;
      for (int bit = 0; bit < 8; ++bit) {
        if (characters.find(row[8 * byte + bit]) != std::string::npos) value |= 1 << bit;
      }
      bits += static_cast<char>(value);
    }
  }
  return XCreateBitmapFromData(display, DefaultRootWindow(display), bits.data(), SIZE, SIZE);
}

}  // namespace

Pointer::Pointer(Display* display) : display_(display) {
  XColor black = {}, white = {};
  white.red = white.green = white.blue = 0xffff;
  for (int i = 0; i < CURSOR_COUNT; ++i) {
    const Pixmap bitmap = make_bitmap(display, PICTURES[i], "X");
    const Pixmap mask = make_bitmap(display, PICTURES[i], "Xo");
    // The mask holds both letters and the bitmap only X. So X shows in the first colour, o in the
    // second, and a dot lets the screen show through.
    cursors_[i] = XCreatePixmapCursor(display, bitmap, mask, &black, &white, PICTURES[i].hot_x,
                                      PICTURES[i].hot_y);
    // The cursor no longer needs its pixmaps once it has been created.
    XFreePixmap(display, bitmap);
    XFreePixmap(display, mask);
  }
}

Pointer::~Pointer() {
  for (const ::Cursor cursor : cursors_) XFreeCursor(display_, cursor);
}

void Pointer::setCursor(Window window, Cursor cursor) {
  XDefineCursor(display_, window, cursors_[cursor]);
}

bool Pointer::grab(Window window, const XButtonEvent& press) {
  // False for owner_events has the events reported relative to the grabbing window, even when the
  // pointer is over another one. Menu::choose relies on this for its coordinates.
  return XGrabPointer(display_, window, False, BUTTONS, GrabModeAsync, GrabModeAsync, None, None,
                      press.time) == GrabSuccess;
}

bool Pointer::nextEvent(XEvent& event, Clock::time_point deadline) {
  // Looks in the queue before the clock, so an event that is already there is delivered even after
  // the deadline. A failed check also flushes the requests before the wait.
  while (!XCheckMaskEvent(display_, BUTTONS | ExposureMask, &event)) {
    int milliseconds = -1;
    if (deadline != Clock::time_point::max()) {
      // Rounded up: with 0.4 ms left poll waits 1 ms, while rounding down would end the wait too
      // early.
      milliseconds = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now()).count();
      if (milliseconds <= 0) return false;
    }
    pollfd connection = {ConnectionNumber(display_), POLLIN, 0};
    // The result doesn't matter, since the loop checks the queue and the deadline again. Events of
    // other kinds can wake it as well.
    poll(&connection, 1, milliseconds);
  }
  // Skips motion that is out of date. Of two motions and a release in the queue, the release is
  // returned, and it has its own coordinates.
  while (event.type == MotionNotify && XCheckMaskEvent(display_, BUTTONS | ExposureMask, &event)) {
  }
  return true;
}

bool Pointer::othersHeld(const XButtonEvent& release) {
  const unsigned buttons = Button1Mask | Button2Mask | Button3Mask | Button4Mask | Button5Mask;
  // The state is that from just before the release, so it still includes the released button. If
  // button 1 goes up while 3 is down, two bits are set and the answer is true; alone, it leaves
  // one bit.
  return std::popcount(release.state & buttons) > 1;
}

void Pointer::releaseGrab(XEvent event) {
  // The type is tested first, as only a button event has the state that othersHeld reads. A last
  // release passed in ends the loop at once; otherwise this blocks until one comes. Exposures stay
  // queued meanwhile.
  while (event.type != ButtonRelease || othersHeld(event.xbutton)) {
    XMaskEvent(display_, BUTTONS, &event);
  }
  XUngrabPointer(display_, event.xbutton.time);
}
