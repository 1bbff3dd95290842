#pragma once

#include <X11/Xlib.h>
#include <X11/Xutil.h>

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "desktop/brackle/border.h"
#include "desktop/brackle/pointer.h"

/// What is known of a top-level window of another program, and what can be done with it.
///
/// Its state is one of the ICCCM: a withdrawn window is out of the frame and not shown, a normal
/// one is shown in its frame, an iconic one is hidden and has an entry in the root menu.
class Client {
 public:
  Client(Manager& manager, Window window, const XWindowAttributes& attributes);
  /// The window must be out of the frame.
  ~Client();
  Client(const Client&) = delete;
  Client& operator=(const Client&) = delete;

  Window window() const { return window_; }
  /// Where the window is when no other program has moved it: in the frame or on the root.
  Window parent() const;
  /// Whether it is the program's window or part of its frame.
  bool owns(Window window) const;
  bool isActive() const;
  bool isNormal() const { return state_ == NormalState; }
  /// A dialog that belongs to another window.
  bool isTransient() const { return transient_for_ != None; }
  bool isFixedSize() const { return fixed_size_; }
  /// The window's name, else that of its icon, else "incognito".
  const std::string& label() const { return label_; }
  std::string iconName() const { return icon_name_.value_or("incognito"); }

  /// Takes the window into a frame.
  void manage(bool is_mapped);
  /// Gives it the focus. Nothing is raised.
  void activate();
  void deactivate();
  /// With its dialogs.
  void raise();
  void hide();
  void unhide();
  /// Asks the program to close the window; one that can't be asked is ended.
  void kill();
  /// Brings window and pointer together on the screen, and activates it.
  void warpTo();
  /// Puts the window back on the root when the manager ends.
  void giveBack();
  void installColormaps();

  void enter(const XCrossingEvent& event);
  void focusIn(const XFocusChangeEvent& event);
  void mapRequest();
  void unmap(const XUnmapEvent& event);
  void configureRequest(const XConfigureRequestEvent& event);
  void property(const XPropertyEvent& event);
  void colormap(const XColormapEvent& event);
  void buttonPress(const XButtonEvent& event);
  void expose(const XExposeEvent& event);

 private:
  /// What the size hints say of the width or the height.
  struct Limits {
    int least = 50, most = LONGEST;
    int step = 0;  ///< 0: any size

    int fit(int length) const;
    /// As the user counts it: in steps, where there are any.
    int shown(int length) const { return step ? (length - least) / step : length; }
  };
  struct Size {
    int width, height;
  };
  struct ColormapWindow {
    Window window;
    Colormap colormap;
  };
  /// X counts with 16 bits, and the frame adds something.
  static constexpr int LONGEST = 32000;

  /// Whether it is a dialog of the active window.
  bool belongsToActive() const;
  void readSizeHints();
  void readTransientFor();
  void readProtocols();
  void readColormaps();
  void setLabel();
  void setState(int state);
  bool startsHidden();
  void applyGravity(bool invert);
  /// With which it fits on the screen, frame and all.
  Size largestSize() const;
  /// Cuts a larger window to that. One that was cut lies wholly on the screen.
  void cutToScreen();
  void putOnScreen();
  void enterFrame();
  void fitFrame() { border_.configure(x_, y_, width_, height_); }
  void withdraw();
  void putOnRoot();
  void loseFocus();
  void leaveMenu();
  /// Of the type WM_PROTOCOLS.
  void sendMessage(Atom datum);
  void sendConfigureNotify();

  void pressFrame(const XButtonEvent& event);
  /// Follows the pointer until the button is up, with this cursor, and tells where on the screen it
  /// is. False when another button came in between.
  bool drag(const XButtonEvent& press, Pointer::Cursor cursor,
            const std::function<void(int x, int y)>& moved);
  void move(const XButtonEvent& press);
  void resize(const XButtonEvent& press, bool horizontal, bool vertical);
  void hideOrKill(const XButtonEvent& press);

  Manager& manager_;
  const Window window_;
  Window transient_for_ = None;
  Border border_;
  int x_, y_;  ///< of the window on the screen, without the frame
  int width_, height_;
  int border_width_;  ///< the window's own, which it gets back
  int gravity_ = NorthWestGravity;
  Limits width_limits_, height_limits_;
  bool fixed_size_ = false;
  int state_ = WithdrawnState;
  bool can_delete_ = false, takes_focus_ = false;  ///< messages that the program understands
  std::optional<std::string> name_, icon_name_;
  std::string label_ = "incognito";
  Colormap colormap_ = None;
  std::vector<ColormapWindow> colormap_windows_;
  bool raising_ = false;
};
