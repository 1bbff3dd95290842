/*
 * Takes a program's window through the states withdrawn, normal and iconic, and keeps its frame,
 * its place and its WM_STATE property in step with them. The event handlers in the second half
 * change the state through the methods above them: a map request leads into a frame or out of
 * hiding, an unmap event back to the root. Once there is a frame, x_ and y_ mean the window's own
 * corner on the screen; gravity turns the place a program asks for into that one and back. Clients
 * share the manager's pointer to the active client and its list of hidden ones.
 */
#include "desktop/brackle/client.h"

#include <X11/Xatom.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <utility>

#include "desktop/brackle/manager.h"
#include "desktop/brackle/properties.h"

Client::Client(Manager& manager, Window window, const XWindowAttributes& attributes)
    : manager_(manager),
      window_(window),
      border_(manager, *this),
      x_(attributes.x),
      y_(attributes.y),
      width_(attributes.width),
      height_(attributes.height),
      border_width_(attributes.border_width) {}

Client::~Client() {
  // The manager refers to this client by address, as the active one and in the list of hidden
  // ones. Both references must go now, or they would outlive it.
  if (isActive()) manager_.active = nullptr;
  if (state_ == IconicState) leaveMenu();
}

bool Client::owns(Window window) const {
  return window == window_ || border_.partOf(window) != Border::Part::NONE;
}

Window Client::parent() const {
  return state_ == WithdrawnState ? manager_.root() : border_.window();
}

bool Client::isActive() const { return manager_.active == this; }

bool Client::belongsToActive() const {
  return isTransient() && manager_.active && manager_.active->window_ == transient_for_;
}

// The order matters: gravity and the kind of frame must be known before applyGravity, the size
// before the place is bounded, and both before enterFrame. deactivate needs the frame, since it
// puts the button grab on it.
void Client::manage(bool is_mapped) {
  Display* const display = manager_.display();
  XSelectInput(display, window_,
               EnterWindowMask | FocusChangeMask | PropertyChangeMask | ColormapChangeMask);
  icon_name_ = read_text(display, window_, XA_WM_ICON_NAME);
  name_ = read_text(display, window_, XA_WM_NAME);
  setLabel();
  readColormaps();
  readProtocols();
  readTransientFor();
  readSizeHints();
  applyGravity(false);

  const int width = width_, height = height_;
  width_ = std::max(width_, width_limits_.least);
  height_ = std::max(height_, height_limits_.least);
  cutToScreen();
  // A window of fixed size that had to be changed may be resized after all: one 1200 wide on a
  // screen of 1024 is cut, and the user could not alter that otherwise.
  if (width != width_ || height != height_) fixed_size_ = false;
  // Keeps the window's corner on the screen, with room for the frame before it. With a screen of
  // 1000 and an inset of 20, an x of 1500 becomes 980 and one of -5 becomes 20, which puts the
  // frame's edge at 0.
  x_ = std::max(std::min(x_, manager_.screenWidth() - border_.leftInset()), border_.leftInset());
  y_ = std::max(std::min(y_, manager_.screenHeight() - border_.topInset()), border_.topInset());
  enterFrame();

  deactivate();
  if (startsHidden()) {
    hide();
  } else {
    // Its program may be hiding it just now, and ask for it again in a moment: Tk does that with
    // dialogs whose owner gets a frame.
    if (!is_mapped) XMapWindow(display, window_);
    border_.map();
    setState(NormalState);
    // A new dialog of the active window takes the focus at once; another new window is shown here
    // but leaves the focus where it is.
    if (belongsToActive()) {
      activate();
      raise();
    }
  }
  if (manager_.active && !isActive()) manager_.active->installColormaps();
}

void Client::enterFrame() {
  Display* const display = manager_.display();
  // The first configure makes the frame, so this must come before reparent.
  fitFrame();
  XResizeWindow(display, window_, width_, height_);
  XSetWindowBorderWidth(display, window_, 0);
  border_.reparent();
  // If the manager's connection ends, the server puts the windows of the save set back on the root
  // instead of destroying them with their frames.
  XAddToSaveSet(display, window_);
  sendConfigureNotify();
}

bool Client::startsHidden() {
  const auto state =
      read_items(manager_.display(), window_, manager_.atoms.wm_state, manager_.atoms.wm_state, 2);
  // A state already written on the window goes before the program's hint, so a window that was in
  // use isn't hidden by a wish about its first showing.
  if (!state.empty()) return state[0] == IconicState;
  XWMHints* const hints = XGetWMHints(manager_.display(), window_);
  if (!hints) return false;
  const bool hidden = hints->flags & StateHint && hints->initial_state == IconicState;
  XFree(hints);
  return hidden;
}

void Client::readSizeHints() {
  XSizeHints hints = {};
  long supplied;
  if (!XGetWMNormalHints(manager_.display(), window_, &hints, &supplied)) return;
  // The base size goes before the least size, because steps are counted from it. Clamping turns a
  // step of 0 or less into 1; what isn't supplied keeps the default of Limits.
  const auto limits = [&](int base, int least, int most, int step) {
    Limits limits;
    if (hints.flags & PBaseSize) {
      limits.least = std::clamp(base, 1, LONGEST);
    } else if (hints.flags & PMinSize) {
      limits.least = std::clamp(least, 1, LONGEST);
    }
    if (hints.flags & PMaxSize) limits.most = std::clamp(most, 1, LONGEST);
    if (hints.flags & PResizeInc) limits.step = std::clamp(step, 1, LONGEST);
    return limits;
  };
  width_limits_ = limits(hints.base_width, hints.min_width, hints.max_width, hints.width_inc);
  height_limits_ = limits(hints.base_height, hints.min_height, hints.max_height, hints.height_inc);
  fixed_size_ = hints.flags & PMinSize && hints.flags & PMaxSize &&
                hints.min_width == hints.max_width && hints.min_height == hints.max_height;
  if (hints.flags & PWinGravity) gravity_ = hints.win_gravity;
}

// Rounds down to whole steps above the least length: with least 4 and step 10, 87 becomes 84.
// Lengths under 50 are raised first, but rounding may go below that again, as 50 gives 44. The
// least length is applied last, so it wins where a program's limits contradict each other.
int Client::Limits::fit(int length) const {
  length = std::max(length, 50);
  if (step) length = least + (length - least) / step * step;
  return std::max(std::min(length, most), least);
}

void Client::readTransientFor() {
  transient_for_ = None;
  Window owner_window = None;
  XGetTransientForHint(manager_.display(), window_, &owner_window);
  const Client* const owner = manager_.find(owner_window);
  if (owner == this) {
    std::fprintf(stderr,
                 "Brackle: warning: client \"%s\" thinks it's a transient for\n"
                 "itself -- ignoring WM_TRANSIENT_FOR property...\n",
                 label_.c_str());
  } else if (owner && owner->state_ != WithdrawnState) {
    // An owner that the manager doesn't know or that is withdrawn doesn't count; the window then
    // gets a full frame.
    transient_for_ = owner_window;
  }
}

void Client::readProtocols() {
  can_delete_ = takes_focus_ = false;
  const Atoms& atoms = manager_.atoms;
  for (const Atom atom : read_items(manager_.display(), window_, atoms.wm_protocols, XA_ATOM, 20)) {
    if (atom == atoms.wm_delete_window) can_delete_ = true;
    if (atom == atoms.wm_take_focus) takes_focus_ = true;
  }
}

void Client::readColormaps() {
  Display* const display = manager_.display();
  XWindowAttributes attributes;
  // Once there is a frame, the colormap events keep colormap_ up to date, so the window isn't
  // asked again.
  if (!border_.exists() && XGetWindowAttributes(display, window_, &attributes)) {
    colormap_ = attributes.colormap;
  }
  colormap_windows_.clear();
  for (const Window window :
       read_items(display, window_, manager_.atoms.wm_colormap_windows, XA_WINDOW, 100)) {
    // The client's own window keeps the event mask that manage has chosen, and its colormap is
    // known already.
    if (window == window_) {
      colormap_windows_.push_back({window, colormap_});
    } else if (XGetWindowAttributes(display, window, &attributes)) {
      // A program may list any window, the root too: what is selected on it stays.
      XSelectInput(display, window, attributes.your_event_mask | ColormapChangeMask);
      colormap_windows_.push_back({window, attributes.colormap});
    }
  }
}

void Client::setLabel() { label_ = name_.value_or(iconName()); }

// The property stays on the window, where startsHidden finds it if a manager takes the window in
// later. The second item is the icon window, of which there is none.
void Client::setState(int state) {
  state_ = state;
  const Atom wm_state = manager_.atoms.wm_state;
  const long data[] = {state, None};  // Xlib takes 32-bit items as longs.
  XChangeProperty(manager_.display(), window_, wm_state, wm_state, 32, PropModeReplace,
                  reinterpret_cast<const unsigned char*>(data), 2);
}

// Moves x_ and y_ from the outer corner that a program speaks of to the window's corner in the
// frame, or back with invert. The way back is exact while gravity, border width and kind of frame
// are unchanged, so mapRequest and configureRequest invert before they take new values. A bad
// gravity moves nothing in either direction.
void Client::applyGravity(bool invert) {
  if (gravity_ < NorthWestGravity || gravity_ > StaticGravity) {
    std::fprintf(stderr, "Brackle: bad window gravity %d for window 0x%lx\n", gravity_, window_);
    return;
  }
  // The other gravities are three rows of three.
  const int place = (gravity_ == StaticGravity ? CenterGravity : gravity_) - NorthWestGravity;
  // The remainder of place gives the column, the quotient the row: NorthEastGravity is 3, so place
  // is 2, column 2 and row 0. With a border of 1, x grows by 2 * 1 - 1 = 1 and y by the top inset.
  // StaticGravity counts as the centre: adding just the border's width leaves the window's inside
  // where it was.
  const int far = 2 * border_width_ - 1;
  const int dx = std::array{border_.leftInset(), border_width_, far}[place % 3];
  const int dy = std::array{border_.topInset(), border_width_, far}[place / 3];
  x_ += invert ? -dx : dx;
  y_ += invert ? -dy : dy;
}

void Client::activate() {
  if (!border_.exists()) {
    std::fputs("Brackle: warning: bad parent in Client::activate\n", stderr);
    return;
  }
  if (!isNormal() || isActive()) return;
  // The pointer changes before the other client hears of it, because its deactivate calls
  // showActiveParts, which must run after the change.
  if (Client* const before = std::exchange(manager_.active, this)) before->deactivate();
  Display* const display = manager_.display();
  // Takes back the grab made by deactivate, so that clicks reach the program again.
  XUngrabButton(display, AnyButton, AnyModifier, border_.window());
  XSetInputFocus(display, window_, RevertToPointerRoot, manager_.serverTime());
  if (takes_focus_) sendMessage(manager_.atoms.wm_take_focus);
  border_.showActiveParts();
  installColormaps();
}

void Client::deactivate() {
  if (!border_.exists()) {
    std::fputs("Brackle: warning: bad parent in Client::deactivate\n", stderr);
    return;
  }
  // A click anywhere on an inactive window comes to the manager.
  XGrabButton(manager_.display(), AnyButton, AnyModifier, border_.window(), False,
              ButtonPressMask | ButtonReleaseMask, GrabModeAsync, GrabModeSync, None, None);
  border_.showActiveParts();
}

void Client::loseFocus() {
  if (!isActive()) return;
  // deactivate doesn't clear this pointer but updates the frame by it, so it has to be cleared
  // first.
  manager_.active = nullptr;
  deactivate();
}

void Client::sendMessage(Atom datum) {
  XEvent event = {};
  event.xclient.type = ClientMessage;
  event.xclient.window = window_;
  event.xclient.message_type = manager_.atoms.wm_protocols;
  event.xclient.format = 32;
  event.xclient.data.l[0] = static_cast<long>(datum);
  event.xclient.data.l[1] = static_cast<long>(manager_.serverTime());
  if (!XSendEvent(manager_.display(), window_, False, NoEventMask, &event)) {
    std::fputs("Brackle: warning: Client::sendMessage failed\n", stderr);
  }
}

// The server's own events give a framed window's place relative to the frame, and none comes when
// just the frame moves. This one tells the program its place on the screen, and the border width
// it asked for, though the border is 0 in the frame.
void Client::sendConfigureNotify() {
  XEvent event = {};
  event.xconfigure.type = ConfigureNotify;
  event.xconfigure.event = event.xconfigure.window = window_;
  event.xconfigure.x = x_;
  event.xconfigure.y = y_;
  event.xconfigure.width = width_;
  event.xconfigure.height = height_;
  event.xconfigure.border_width = border_width_;
  XSendEvent(manager_.display(), window_, False, StructureNotifyMask, &event);
}

void Client::installColormaps() {
  // A dialog without a list of its own uses that of the nearest owner that has one, or else the
  // colormap of the last owner found.
  const Client* owner = this;
  // The count ends a circle of transients.
  for (int i = 0; i < manager_.clients.count() && owner->colormap_windows_.empty(); ++i) {
    const Client* const next = manager_.find(owner->transient_for_);
    if (!next) break;
    owner = next;
  }
  bool own = false;
  // The list begins with the most important window. Going backwards installs that one last, so it
  // is the one to stay when the screen can't hold them all.
  for (int i = std::ssize(owner->colormap_windows_) - 1; i >= 0; --i) {
    manager_.installColormap(owner->colormap_windows_[i].colormap);
    if (owner->colormap_windows_[i].window == owner->window_) own = true;
  }
  // A window that its own list leaves out ranks before those listed, and so comes last here.
  if (!own) manager_.installColormap(owner->colormap_);
}

void Client::raise() {
  // Dialogs can belong to one another in a circle.
  if (!isNormal() || raising_) return;
  raising_ = true;
  // This maps the frame as well, which unhide and mapRequest rely on: they map just the window
  // themselves.
  border_.mapRaised();
  Client* first = nullptr;  // comes to lie on top
  for (const auto& other : manager_.clients) {
    if (!other->isTransient() || !owns(other->transient_for_)) continue;
    // With the normal dialogs A, B and C in the list, A is held back while B and C are raised.
    // From the top the order is then A, C, B and this window.
    if (first) {
      other->raise();
    } else if (other->isNormal()) {
      first = other.get();
    }
  }
  if (first) first->raise();
  raising_ = false;
}

void Client::hide() {
  if (state_ == IconicState) {
    std::fputs("Brackle: Client already hidden in Client::hide\n", stderr);
    return;
  }
  border_.unmap();
  // When the event of this unmapping arrives, the state is iconic, and unmap doesn't take it for a
  // wish of the program.
  XUnmapWindow(manager_.display(), window_);
  loseFocus();
  setState(IconicState);
  manager_.hidden.append(this);
}

void Client::unhide() {
  if (state_ != IconicState) {
    std::fputs("Brackle: Client not hidden in Client::unhide\n", stderr);
    return;
  }
  leaveMenu();
  // raise does nothing for a client that isn't normal, so the state must change before it.
  setState(NormalState);
  XMapWindow(manager_.display(), window_);
  raise();
}

// The client must be in the list. That holds while it is iconic: hide sets the state and adds the
// entry together, and unhide and unmap take the entry out before the state changes.
void Client::leaveMenu() {
  ClientList& hidden = manager_.hidden;
  hidden.remove(static_cast<int>(std::find(hidden.begin(), hidden.end(), this) - hidden.begin()));
}

void Client::withdraw() {
  const GoneWindowsIgnored ignored(manager_.display());
  loseFocus();
  // The frame is hidden but kept, so that mapRequest can use it again.
  border_.unmap();
  // A program that embeds the window has taken it out already.
  if (manager_.parentOf(window_) == border_.window()) {
    // The server maps a window again after reparenting if it was mapped before; without this it
    // would show up on the root.
    XUnmapWindow(manager_.display(), window_);
    putOnRoot();
  }
  XRemoveFromSaveSet(manager_.display(), window_);
  setState(WithdrawnState);
}

// Puts the window where the program counts its outer corner, then restores x_ and y_: even for a
// withdrawn window, mapRequest and configureRequest expect gravity to be counted in.
void Client::putOnRoot() {
  applyGravity(true);
  XReparentWindow(manager_.display(), window_, manager_.root(), x_, y_);
  applyGravity(false);
}

void Client::giveBack() {
  if (state_ != WithdrawnState) putOnRoot();
  XSetWindowBorderWidth(manager_.display(), window_, border_width_);
}

void Client::kill() {
  if (can_delete_) {
    sendMessage(manager_.atoms.wm_delete_window);
  } else {
    // This ends the program's whole connection to the server, and its other windows go with it.
    XKillClient(manager_.display(), window_);
  }
}

void Client::warpTo() {
  raise();
  putOnScreen();
  border_.moveTo(x_, y_);
  sendConfigureNotify();
  const int tab = border_.leftInset();
  // The place is relative to the frame: with a tab 20 wide the pointer goes to (10, 28), on the
  // tab. A transient has no tab, so it gets a fixed place.
  XWarpPointer(manager_.display(), None, border_.window(), 0, 0, 0, 0, isTransient() ? 2 : tab / 2,
               isTransient() ? 13 : tab + 8);
  activate();
}

Client::Size Client::largestSize() const {
  constexpr int LINE = 1;  // at the right and at the bottom
  return {manager_.screenWidth() - border_.leftInset() - LINE,
          manager_.screenHeight() - border_.topInset() - LINE};
}

void Client::cutToScreen() {
  const Size most = largestSize();
  if (width_ <= most.width && height_ <= most.height) return;
  width_ = std::min(width_, most.width);
  height_ = std::min(height_, most.height);
  putOnScreen();
}

// Bounds the frame's corner, not the window's. With a screen of 1000 and an inset of 20, the
// largest width is 979; a window 500 wide at 900 goes to 20 + 479 = 499 and ends at 999. One that
// is too large starts at the left or top edge.
void Client::putOnScreen() {
  const Size most = largestSize();
  x_ = border_.leftInset() + std::max(0, std::min(x_ - border_.leftInset(), most.width - width_));
  y_ = border_.topInset() + std::max(0, std::min(y_ - border_.topInset(), most.height - height_));
}

void Client::enter(const XCrossingEvent& event) {
  // The active client's button shines through where other frames have a hole.
  const Client* const active = manager_.active;
  if (active && active != this && !active->isTransient()) {
    // Turns the pointer's place into one relative to the active frame. With a tab 20 wide, x and y
    // from 2 to 17 count as the button, and the focus stays.
    const int x = event.x_root - active->x_ + active->border_.leftInset();
    const int y = event.y_root - active->y_ + active->border_.topInset();
    const int end = manager_.border_style.tab_width - 2;
    if (x > 1 && y > 1 && x < end && y < end) return;
  }
  activate();
}

void Client::focusIn(const XFocusChangeEvent& event) {
  if (event.window != window_ || isActive() || !isNormal()) return;
  // By now the focus may be elsewhere again: without this question two windows could go on taking
  // it from one another.
  Window focus;
  int revert_to;
  XGetInputFocus(manager_.display(), &focus, &revert_to);
  if (focus != window_) return;
  activate();
  raise();
}

void Client::mapRequest() {
  if (state_ == IconicState) {
    unhide();
  } else if (!border_.exists()) {
    manage(false);
  } else {
    if (state_ == WithdrawnState) {
      // Meanwhile the window may have another size, and its owner have come or gone.
      applyGravity(true);
      // The old frame's inset had to come off first, as this may change the kind of frame. With
      // northwest gravity and insets of 20 before and 4 after, an x of 120 goes to 100 and then to
      // 104.
      readTransientFor();
      applyGravity(false);
      cutToScreen();
      enterFrame();
      setState(NormalState);
    }
    XMapWindow(manager_.display(), window_);
    raise();
    if (belongsToActive()) activate();
  }
}

void Client::unmap(const XUnmapEvent& event) {
  if (event.window != window_) return;
  // The real event comes from hide. A program that withdraws an iconic window, which is unmapped
  // already, has to send an artificial one.
  if (state_ == IconicState && event.send_event) {
    leaveMenu();
    withdraw();
  } else if (isNormal()) {
    // Reparenting and hiding unmap it, too; it is shown again then.
    XWindowAttributes attributes;
    const GoneWindowsIgnored ignored(manager_.display());
    // An artificial event is believed at once. After a real one the window is asked; if it can't
    // answer, it is treated as withdrawn.
    if (!event.send_event && XGetWindowAttributes(manager_.display(), window_, &attributes) &&
        attributes.map_state != IsUnmapped) {
      return;
    }
    withdraw();
  }
}

void Client::configureRequest(const XConfigureRequestEvent& event) {
  if (event.window != window_) return;
  const bool had_frame = border_.exists();  // else `manage` counts in gravity
  // The request speaks of the outer corner, so the old gravity offset comes off before the new
  // values, and the new one goes on after them, with the new border width.
  if (had_frame) applyGravity(true);
  if (event.value_mask & CWX) x_ = event.x;
  if (event.value_mask & CWY) y_ = event.y;
  if (event.value_mask & CWWidth) width_ = event.width;
  if (event.value_mask & CWHeight) height_ = event.height;
  if (event.value_mask & CWBorderWidth) border_width_ = event.border_width;
  const int outer_x = x_, outer_y = y_;
  if (had_frame) applyGravity(false);

  const bool framed = state_ != WithdrawnState;
  if (framed) cutToScreen();
  XWindowChanges changes = {};
  // In a frame the window sits at the insets, and the frame carries the place on the screen; on
  // the root it goes where the program asked.
  changes.x = framed ? border_.leftInset() : outer_x;
  changes.y = framed ? border_.topInset() : outer_y;
  changes.width = width_;
  changes.height = height_;
  XConfigureWindow(manager_.display(), window_, CWX | CWY | CWWidth | CWHeight | CWBorderWidth,
                   &changes);
  if (!framed) return;
  fitFrame();
  sendConfigureNotify();
  if (event.value_mask & CWStackMode && event.detail == Above) raise();
}

void Client::property(const XPropertyEvent& event) {
  Display* const display = manager_.display();
  if (event.atom == XA_WM_NAME || event.atom == XA_WM_ICON_NAME) {
    (event.atom == XA_WM_NAME ? name_ : icon_name_) = read_text(display, window_, event.atom);
    setLabel();
    if (border_.exists()) fitFrame();
  } else if (event.atom == XA_WM_TRANSIENT_FOR) {
    if (state_ == WithdrawnState) return;  // it is read when the window is shown
    const bool was_transient = isTransient();
    readTransientFor();
    // Another owner is simply remembered; the rest is needed when the kind of frame changes.
    if (isTransient() == was_transient) return;
    // The two kinds of frames are of different widths.
    cutToScreen();
    fitFrame();
    border_.showActiveParts();
    // The insets are different now, so the window has to move within its frame, and cutToScreen
    // may have changed its size.
    XMoveResizeWindow(display, window_, border_.leftInset(), border_.topInset(), width_, height_);
  } else if (event.atom == manager_.atoms.wm_colormap_windows) {
    readColormaps();
    if (isActive()) installColormaps();
  }
}

void Client::colormap(const XColormapEvent& event) {
  if (owns(event.window)) colormap_ = event.colormap;
  for (ColormapWindow& listed : colormap_windows_) {
    if (listed.window == event.window) listed.colormap = event.colormap;
  }
  if (isActive()) installColormaps();
}

void Client::expose(const XExposeEvent& event) {
  if (border_.partOf(event.window) == Border::Part::TAB) border_.drawLabel();
}
