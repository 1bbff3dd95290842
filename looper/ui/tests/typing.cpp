/*
 * Turns key names into synthetic X events and sends them straight to the window under the mouse, a
 * press and its release for each name.
 */
#include "looper/ui/tests/typing.h"

#include <X11/XKBlib.h>
#include <X11/Xlib.h>

#include <sstream>

void Type(const std::string& keys) {
  Display* const display = XOpenDisplay(nullptr);
  const Window root = DefaultRootWindow(display);
  Window same_root, window;
  int x, y, window_x, window_y;
  unsigned buttons;
  XQueryPointer(display, root, &same_root, &window, &x, &y, &window_x, &window_y, &buttons);
  std::istringstream names(keys);
  for (std::string name; names >> name;) {
    const KeySym symbol = XStringToKeysym(name.c_str());
    const KeyCode code = XKeysymToKeycode(display, symbol);
    XEvent event = {};
    event.xkey.display = display;
    event.xkey.root = root;
    event.xkey.window = window;
    event.xkey.same_screen = True;
    event.xkey.keycode = code;
    // "l" is on the key's first level and needs no modifier; "L" isn't, so it goes out with Shift.
    event.xkey.state = XkbKeycodeToKeysym(display, code, 0, 0) == symbol ? 0 : ShiftMask;
    for (const int type : {KeyPress, KeyRelease}) {
      event.type = type;
      XSendEvent(display, window, False, type == KeyPress ? KeyPressMask : KeyReleaseMask, &event);
    }
    // Waits until the server has taken both events.
    XSync(display, False);
  }
  XCloseDisplay(display);
}
