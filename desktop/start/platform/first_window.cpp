/*
 * Changes the first window of a program from a second process, so that `start` needn't stay for
 * it. The constructor puts a mark into the environment, forks, and holds the caller back until the
 * child listens to the X server or has given up. The child's `Watcher` then takes each window that
 * appears, finds the process behind it and looks for the mark in that process's environment. The
 * first main window that has it is changed, and the child ends. The program must be started after
 * the constructor, to inherit the mark, and before the object goes, which kills the child unless
 * `wait_for_it` came first.
 */
#include "desktop/start/platform/first_window.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XRes.h>
#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <string>

#include "desktop/start/platform/platform.h"

namespace {

// The program's processes have this in their environment, also those that its scripts start.
constexpr char MARK[] = "DESKTOP_STARTUP_ID";

// Lives in the forked child with its own connection to the X server. Events are asked for in the
// constructor and queue up until `run` reads them, so a window that comes in between isn't lost.
class Watcher {
 public:
  Watcher(Display* display, int show, const std::string& mark)
      : display_(display), root_(DefaultRootWindow(display)), show_(show), mark_(mark) {
    // Xlib's own handler would end the process at the first request for a window that is gone.
    // With this one the request just fails, and `run` goes on to the next event.
    XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });  // windows go at any time
    // On the root window this reports the mapping and reparenting of its children, which top-level
    // windows are.
    XSelectInput(display_, root_, SubstructureNotifyMask);
    // Waits until the server has taken the request. The constructor's end lets the parent start
    // the program, whose window could otherwise come before anyone listens.
    XSync(display_, False);
  }

  void run() {
    for (;;) {
      XEvent event;
      XNextEvent(display_, &event);
      // A window manager puts the window into a frame; without one it shows up by itself.
      const Window window = event.type == ReparentNotify ? event.xreparent.window
                            : event.type == MapNotify    ? event.xmap.window
                                                         : None;
      // Frames, menus and the windows of other programs are passed over here. If no window ever
      // fits, the alarm set in `FirstWindow` ends the loop.
      if (window == None || !is_main_window(window) || !is_ours(window)) continue;
      // `FirstWindow` makes no watcher for a normal window, so what isn't minimised here is to be
      // maximised.
      show_ == SW_SHOWMINIMIZED ? minimise(window) : maximise(window);
      // The requests may still be in Xlib's buffer, and the process leaves by `_exit` without
      // closing the display, so they would be lost without this.
      XSync(display_, False);
      return;
    }
  }

 private:
  // Leaves out windows that bypass the window manager, such as menus, and dialogs that belong to
  // another window. A window that has gone fails the first call and doesn't count.
  bool is_main_window(Window window) const {
    XWindowAttributes attributes;
    Window owner;
    return XGetWindowAttributes(display_, window, &attributes) && !attributes.override_redirect &&
           !XGetTransientForHint(display_, window, &owner);
  }

  // Asks the server for the process that made the window, which works without the program's help,
  // and looks in its environment for a text like "DESKTOP_STARTUP_ID=start-4711".
  bool is_ours(Window window) const {
    XResClientIdSpec question = {window, XRES_CLIENT_ID_PID_MASK};
    long count = 0;
    XResClientIdValue* answers = nullptr;
    if (XResQueryClientIds(display_, 1, &question, &count, &answers) != Success) return false;
    // An answer without a process id gives -1, so the maximum picks a real one if there is one. If
    // it stays -1, the file below doesn't exist, the environment reads as empty and the window
    // isn't ours.
    pid_t process = -1;
    for (long i = 0; i < count; ++i) process = std::max(process, XResGetClientPid(&answers[i]));
    XResClientIdsDestroy(count, answers);
    std::ifstream file("/proc/" + std::to_string(process) + "/environ");
    // The entries are separated by zero bytes, which the string keeps, so the search covers the
    // whole block and not just its first entry.
    const std::string environment(std::istreambuf_iterator<char>(file), {});
    return environment.find(MARK + ("=" + mark_)) != environment.npos;
  }

  // Sends a message to the window manager; without one nothing happens.
  void minimise(Window window) { XIconifyWindow(display_, window, DefaultScreen(display_)); }

  void maximise(Window window) {
    const Atom state = XInternAtom(display_, "_NET_WM_STATE", False);
    const Atom wide = XInternAtom(display_, "_NET_WM_STATE_MAXIMIZED_HORZ", False);
    const Atom high = XInternAtom(display_, "_NET_WM_STATE_MAXIMIZED_VERT", False);
    // Without a window manager that knows this state nobody would act on the message, so the
    // window is moved to the corner and given the size of the screen.
    if (!manager_knows(wide)) {
      XMoveResizeWindow(display_, window, 0, 0, DisplayWidth(display_, DefaultScreen(display_)),
                        DisplayHeight(display_, DefaultScreen(display_)));
      return;
    }
    constexpr long ADD = 1, FROM_A_TOOL = 2;
    XEvent message = {};
    message.xclient.type = ClientMessage;
    message.xclient.window = window;
    message.xclient.message_type = state;
    message.xclient.format = 32;
    message.xclient.data.l[0] = ADD;
    message.xclient.data.l[1] = static_cast<long>(wide);
    message.xclient.data.l[2] = static_cast<long>(high);
    message.xclient.data.l[3] = FROM_A_TOOL;
    // The state of a window on the screen is the window manager's to change. It listens on the
    // root window with these masks, so the request goes there and not to the window itself.
    XSendEvent(display_, root_, False, SubstructureNotifyMask | SubstructureRedirectMask, &message);
  }

  // Reads the list of features that a window manager leaves on the root window. Without that
  // property `count` stays 0 or `data` null, and the answer is no.
  bool manager_knows(Atom wanted) const {
    Atom type;
    int format;
    unsigned long count = 0, rest;
    unsigned char* data = nullptr;
    XGetWindowProperty(display_, root_, XInternAtom(display_, "_NET_SUPPORTED", False), 0, 4096,
                       False, XA_ATOM, &type, &format, &count, &rest, &data);
    // Xlib hands out 32-bit items as an array of `long`, which has the size of an `Atom`, so the
    // cast also holds where `long` has 64 bits.
    const auto* const atoms = reinterpret_cast<const Atom*>(data);
    const bool found = data && std::find(atoms, atoms + count, wanted) != atoms + count;
    if (data) XFree(data);
    return found;
  }

  Display* const display_;
  const Window root_;
  const int show_;
  const std::string mark_;
};

}  // namespace

FirstWindow::FirstWindow(int show) {
  if (show == SW_SHOWNORMAL) return;
  // Made before the fork, so it has the number of `start` itself. Two that run at once have
  // different marks and don't touch each other's windows.
  const std::string mark = "start-" + std::to_string(getpid());
  // Set in this process, from which the program inherits it. A value from whoever called `start`
  // is replaced.
  setenv(MARK, mark.c_str(), 1);
  int ready[2];
  // `watcher_` is still 0 here, so the program starts all the same and its window stays as it
  // comes.
  if (pipe2(ready, O_CLOEXEC) != 0) return;
  // If this fails, the parent goes on below: with its own writing end closed the read ends at
  // once, and the destructor ignores the -1.
  watcher_ = fork();
  if (watcher_ == 0) {
    // Whoever reads our output doesn't wait for this.
    const int nothing = open("/dev/null", O_RDWR);
    for (int standard = 0; standard < 3; ++standard) dup2(nothing, standard);
    // The signal ends the process, so a program that never opens a window doesn't leave a watcher
    // behind for good.
    alarm(60);
    if (Display* const display = XOpenDisplay(nullptr)) {
      Watcher watcher(display, show, mark);
      // Closing the writing end is the sign to the parent that the watcher listens. Without a
      // display `_exit` closes it, so the parent isn't held up then either.
      close(ready[0]);
      close(ready[1]);
      watcher.run();
    }
    // Not `exit`, which would run the parent's exit handlers and write out its copied stdio
    // buffers a second time.
    _exit(0);
  }
  // As long as the parent held this end itself, the read below would never come to an end.
  close(ready[1]);
  char nothing;
  // No byte is ever sent; the read answers 0 when the child has closed its end. Only a signal
  // makes it try again.
  while (read(ready[0], &nothing, 1) < 0 && errno == EINTR) {
  }
  close(ready[0]);
}

// 0 stands for no watcher, or one released by `wait_for_it`, and -1 for a failed fork. `kill` must
// not get these, since to it they mean whole groups of processes.
FirstWindow::~FirstWindow() {
  if (watcher_ <= 0) return;
  kill(watcher_, SIGKILL);
  // Takes the ended child off the process table; the signal before can't be ignored, so this is a
  // short wait.
  waitpid(watcher_, nullptr, 0);
}
