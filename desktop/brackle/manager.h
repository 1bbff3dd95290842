#pragma once

#include <X11/Xlib.h>

#include <memory>
#include <vector>

#include "desktop/brackle/border.h"
#include "desktop/brackle/client.h"
#include "desktop/brackle/list.h"
#include "desktop/brackle/menu.h"
#include "desktop/brackle/pointer.h"

struct Atoms {
  explicit Atoms(Display* display);
  Atom wm_state, wm_change_state, wm_protocols, wm_delete_window, wm_take_focus,
      wm_colormap_windows, running;
};

/// While one lives, nobody is told of requests for windows that have just gone.
class GoneWindowsIgnored {
 public:
  explicit GoneWindowsIgnored(Display* display);
  ~GoneWindowsIgnored();
  GoneWindowsIgnored(const GoneWindowsIgnored&) = delete;
  GoneWindowsIgnored& operator=(const GoneWindowsIgnored&) = delete;

 private:
  Display* const display_;
};

/// Manages the windows of one screen. There is one, and one thread.
class Manager {
  struct Close {
    void operator()(Display* display) const { XCloseDisplay(display); }
  };
  std::unique_ptr<Display, Close> connection_;  ///< first, since all others need it to their end

 public:
  /// Takes the windows that are there into frames. The program ends when it can't run here.
  Manager();
  /// Puts all windows back on the root.
  ~Manager();
  Manager(const Manager&) = delete;
  Manager& operator=(const Manager&) = delete;

  /// Until a signal comes or the user leaves by the menu.
  void run();

  Display* display() const { return connection_.get(); }
  Window root() const { return DefaultRootWindow(display()); }
  int screenWidth() const { return DisplayWidth(display(), 0); }
  int screenHeight() const { return DisplayHeight(display(), 0); }

  /// The client whose window or frame this is, or none.
  Client* find(Window window) const;
  /// None when the window is gone.
  Window parentOf(Window window) const;
  /// The server's present time.
  Time serverTime();
  /// None stands for the default one.
  void installColormap(Colormap colormap);
  void expose(const XExposeEvent& event);

  const Atoms atoms;
  Pointer pointer;
  Menu menu;
  const BorderStyle border_style;
  List<std::unique_ptr<Client>> clients;  ///< in the order in which they came
  ClientList hidden;                      ///< those in the menu, in the order they were hidden
  Client* active = nullptr;               ///< the one that has the focus

 private:
  bool waitForEvent(XEvent& event);
  void dispatch(XEvent& event);
  void review(Window window, bool destroyed = false);
  /// The lowest one first.
  std::vector<Window> windowsOnRoot() const;
  void buttonPress(const XButtonEvent& event);
  void cycleFocus(bool active_first);
  void activateUnderPointer();
  void openRootMenu(const XButtonEvent& press);
  void startTerminal();

  int shape_event_ = 0;
};
