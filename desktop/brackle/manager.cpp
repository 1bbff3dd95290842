/*
 * Runs the event loop of an X window manager and keeps a record for each window it handles. The
 * constructor claims the root window and then passes the windows already there to review. From
 * then on run takes one event at a time, and dispatch ignores it, answers it or passes it to
 * review or to the client that find returns. review asks the server where a window stands now and
 * begins or ends its record by the answer. Signals and the menu's exit entry set one shared flag
 * that ends the loop, after which the destructor gives the windows back.
 */
#include "desktop/brackle/manager.h"

#include <X11/Xproto.h>
#include <X11/extensions/shape.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "desktop/brackle/resources.h"

namespace {

// The handlers of signals and X errors have no other way to know.
volatile std::sig_atomic_t signalled = false;
int wake_up[2];  ///< a pipe that a signal writes to, so that none is missed just before a wait
// True until the constructor has claimed the root. Up to then an X error that isn't ignored ends
// the program.
bool initialising = true;
// A count and not a flag, so that GoneWindowsIgnored objects can nest: the end of an inner one
// leaves the outer one in force.
int gone_windows_ignored = 0;

void handle_signal(int) {
  // The handler can interrupt code that is about to test errno, as waitForEvent does after poll.
  const int error = errno;
  signalled = true;
  (void)!write(wake_up[1], "", 1);
  errno = error;
}

int handle_x_error(Display* display, XErrorEvent* event) {
  // The server lets one client at a time select SubstructureRedirectMask on the root and answers a
  // second one with BadAccess. XSelectInput is sent as this request.
  if (initialising && event->error_code == BadAccess &&
      event->request_code == X_ChangeWindowAttributes) {
    std::fputs("Brackle: another window manager running?\n", stderr);
    std::exit(1);
  }
  if (gone_windows_ignored && event->error_code == BadWindow) return 0;

  char text[100], request[100];
  XGetErrorText(display, event->error_code, text, sizeof text);
  const std::string code = std::to_string(event->request_code);
  XGetErrorDatabaseText(display, "XRequest", code.c_str(), "", request, sizeof request);
  if (!*request) std::snprintf(request, sizeof request, "<request-code-%s>", code.c_str());
  std::fprintf(stderr, "Brackle: %s (0x%lx): %s\n", request, event->resourceid, text);
  if (initialising) {
    std::fputs("Brackle: failure during initialisation, abandoning\n", stderr);
    std::exit(1);
  }
  return 0;
}

Display* open_display() {
  std::fputs(
      "\nBrackle, the workstation's window manager\n"
      "     Focus follows pointer.  Hidden clients only on menu.\n"
      "     Shape prodding off.  \n"
      "     (To reconfigure, simply edit and recompile.)\n\n",
      stderr);
  Display* const display = XOpenDisplay(nullptr);
  if (!display) fatal("can't open display");
  XSetErrorHandler(handle_x_error);

  // The pipe must exist before the handlers are installed, since they write to it. Non-blocking
  // keeps a full pipe from halting a handler, and close-on-exec keeps the pipe out of the started
  // terminal.
  if (pipe2(wake_up, O_CLOEXEC | O_NONBLOCK) < 0) fatal("can't open a pipe");
  struct sigaction action = {};
  action.sa_handler = handle_signal;
  for (const int signal : {SIGTERM, SIGINT, SIGHUP}) sigaction(signal, &action, nullptr);
  return display;
}

}  // namespace

Atoms::Atoms(Display* display) {
  const auto intern = [display](const char* name) { return XInternAtom(display, name, False); };
  wm_state = intern("WM_STATE");
  wm_change_state = intern("WM_CHANGE_STATE");
  wm_protocols = intern("WM_PROTOCOLS");
  wm_delete_window = intern("WM_DELETE_WINDOW");
  wm_take_focus = intern("WM_TAKE_FOCUS");
  wm_colormap_windows = intern("WM_COLORMAP_WINDOWS");
  running = intern("_BRACKLE_RUNNING");
}

GoneWindowsIgnored::GoneWindowsIgnored(Display* display) : display_(display) {
  ++gone_windows_ignored;
}
GoneWindowsIgnored::~GoneWindowsIgnored() {
  // Errors arrive some time after their requests. This round trip brings them to the handler while
  // the count still hides them.
  XSync(display_, False);
  --gone_windows_ignored;
}

Manager::Manager()
    : connection_(open_display()),
      atoms(display()),
      pointer(display()),
      menu(display(), pointer),
      border_style(display()) {
  int shape_error;
  if (!XShapeQueryExtension(display(), &shape_event_, &shape_error)) {
    fatal("no shape extension, can't run without it");
  }
  // PropertyChangeMask also serves serverTime: without it the notice that it waits for would never
  // come.
  XSelectInput(display(), root(),
               ButtonPressMask | ButtonReleaseMask | SubstructureNotifyMask |
                   SubstructureRedirectMask | PropertyChangeMask | ColormapChangeMask);
  pointer.setRootCursor(Pointer::ARROW);
  XSync(display(), False);  // Another window manager shows here.
  XSetSelectionOwner(display(), atoms.running, menu.window(), serverTime());
  XSync(display(), False);
  // The flag may fall only after the round trip above, which brings in the errors of the claim.
  initialising = false;

  // Windows made before the root's events were selected sent no CreateNotify. One that is both
  // listed here and announced later does no harm, since review leaves an existing record alone.
  for (const Window window : windowsOnRoot()) review(window);
}

Manager::~Manager() {
  const GoneWindowsIgnored ignored(display());
  for (const auto& client : clients) {
    if (!client->isNormal()) client->giveBack();
  }
  // Those that are shown keep their order on the screen: each comes to lie on top.
  for (const Window frame : windowsOnRoot()) {
    Client* const client = find(frame);
    if (client && client->isNormal()) client->giveBack();
  }
  while (clients.count()) clients.remove(clients.count() - 1);
  // With PointerRoot the keyboard goes to whatever window is under the pointer, so it stays usable
  // without a manager.
  XSetInputFocus(display(), PointerRoot, RevertToPointerRoot, serverTime());
  installColormap(None);
}

void Manager::run() {
  for (XEvent event; waitForEvent(event);) {
    // Only the loss of an active client calls for a new one. If none was active before the event
    // either, the pointer isn't queried.
    const bool had_focus = active != nullptr;
    dispatch(event);
    if (had_focus && !active) activateUnderPointer();
  }
  std::fputs("Brackle: signal caught, exiting\n", stderr);
}

bool Manager::waitForEvent(XEvent& event) {
  while (!signalled) {
    // XPending also flushes the requests made so far and counts events that Xlib has already read.
    // poll sees only the socket, so without this test it could sleep while events lie in the
    // queue.
    if (XPending(display())) {
      XNextEvent(display(), &event);
      return true;
    }
    // A signal that comes between the test of the flag and poll has put a byte into the pipe, so
    // poll returns at once. Nobody needs to read the byte, as the flag then ends the loop.
    pollfd sources[] = {{ConnectionNumber(display()), POLLIN, 0}, {wake_up[0], POLLIN, 0}};
    if (poll(sources, std::size(sources), -1) < 0 && errno != EINTR) {
      std::perror("Brackle: select failed");
      break;
    }
  }
  return false;
}

void Manager::dispatch(XEvent& event) {
  // A request or notice about a window has that window's field, beside the one that it is sent to.
  Client* client = nullptr;
  switch (event.type) {
    case ButtonPress:
      buttonPress(event.xbutton);
      break;
    case ButtonRelease:
    case MotionNotify:
    case LeaveNotify:
    case FocusOut:
    case MapNotify:
    case ConfigureNotify:
    case MappingNotify:
      break;
    case EnterNotify:
      // Each crossing in the queue overwrites the one before. After a quick pass over three
      // windows, only the last crossing is acted on.
      while (XCheckTypedEvent(display(), EnterNotify, &event)) {
      }
      if ((client = find(event.xcrossing.window))) client->enter(event.xcrossing);
      break;
    case FocusIn:
      client = find(event.xfocus.window);
      if (client && event.xfocus.detail == NotifyNonlinear) client->focusIn(event.xfocus);
      break;
    case Expose:
      expose(event.xexpose);
      break;
    case CreateNotify:
      if (!event.xcreatewindow.override_redirect) review(event.xcreatewindow.window);
      break;
    case DestroyNotify:
      review(event.xdestroywindow.window, true);
      break;
    case ReparentNotify:
      if (!event.xreparent.override_redirect) review(event.xreparent.window);
      break;
    case UnmapNotify:
      if ((client = find(event.xunmap.window))) client->unmap(event.xunmap);
      break;
    case MapRequest:
      review(event.xmaprequest.window);
      // Looked up after review, which may have begun the record just now.
      if ((client = find(event.xmaprequest.window))) {
        client->mapRequest();
      } else {
        std::fprintf(stderr, "Brackle: bad map request for window %lx\n", event.xmaprequest.window);
      }
      break;
    case ConfigureRequest: {
      XConfigureRequestEvent& request = event.xconfigurerequest;
      if ((client = find(request.window))) {
        client->configureRequest(request);
        break;
      }
      XWindowChanges changes = {};
      changes.x = request.x;
      changes.y = request.y;
      changes.width = request.width;
      changes.height = request.height;
      // A window without a record gets the place and size it asks for, but its border is set to 0
      // and requests for stacking are dropped by the mask.
      XConfigureWindow(display(), request.window,
                       (request.value_mask & (CWX | CWY | CWWidth | CWHeight)) | CWBorderWidth,
                       &changes);
      break;
    }
    case PropertyNotify:
      if ((client = find(event.xproperty.window))) client->property(event.xproperty);
      break;
    case SelectionClear:
      std::fputs("Brackle: SelectionClear (this should not happen)\n", stderr);
      break;
    case SelectionRequest:
      std::fputs("Brackle: SelectionRequest (this should not happen)\n", stderr);
      break;
    case SelectionNotify:
      std::fputs("Brackle: SelectionNotify (this should not happen)\n", stderr);
      break;
    case ColormapNotify:
      // The notice also comes when a colormap is merely installed or uninstalled; c_new is set
      // only when the window's attribute has changed.
      if (!event.xcolormap.c_new) break;
      if ((client = find(event.xcolormap.window))) {
        client->colormap(event.xcolormap);
      } else {
        for (const auto& any : clients) any->colormap(event.xcolormap);
      }
      break;
    case ClientMessage: {
      const XClientMessageEvent& message = event.xclient;
      client = find(message.window);
      // This message is the standard way for a program to ask that its window be iconified. A
      // client that isn't normal is left as it is.
      if (client && message.message_type == atoms.wm_change_state && message.format == 32 &&
          message.data.l[0] == IconicState) {
        if (client->isNormal()) client->hide();
      } else {
        std::fprintf(stderr, "Brackle: unexpected XClientMessageEvent, type 0x%lx, window 0x%lx\n",
                     message.message_type, message.window);
      }
      break;
    }
    default:
      // The server assigns the numbers of extension events at run time, so this one can't be a
      // case label.
      if (event.type == shape_event_ + ShapeNotify) {
        std::fputs("Brackle: shaped windows are not supported\n", stderr);
      } else {
        std::fprintf(stderr, "Brackle: unsupported event type %d\n", event.type);
      }
  }
}

/// Begins, keeps or ends a window's record by where the window is now. The events tell less: when
/// one is read, its window may be gone, and the same number stand for another program's window.
void Manager::review(Window window, bool destroyed) {
  Client* client = find(window);
  // The menu's window belongs to the manager, and find also answers for frames; neither may get a
  // record of its own.
  if (window == menu.window() || (client && client->window() != window)) return;
  const GoneWindowsIgnored ignored(display());
  const Window parent = parentOf(window);
  // A record ends when the window no longer has the parent on record. If a destroyed window's
  // number is found on the root, it names a newer window: the old record ends here, and the code
  // below can begin a fresh one.
  if (client && (parent != client->parent() || (destroyed && parent == root()))) {
    // The window lives on inside some other window, so its events no longer matter here, and the
    // server must not put it back when the manager's connection closes.
    if (parent != None && parent != root()) {
      XSelectInput(display(), window, NoEventMask);
      XRemoveFromSaveSet(display(), window);
    }
    // The client came from this list, so the search is sure to end. Removing the entry destroys
    // the object, hence the cleared pointer.
    int index = clients.count() - 1;
    while (clients.item(index).get() != client) --index;
    clients.remove(index);
    client = nullptr;
  }
  XWindowAttributes attributes;
  // The attributes are asked for last, and that can still fail if the window has vanished since
  // parentOf.
  if (client || parent != root() || !XGetWindowAttributes(display(), window, &attributes) ||
      attributes.override_redirect) {
    return;
  }
  clients.append(std::make_unique<Client>(*this, window, attributes));
  // A window that isn't shown yet is only recorded; its MapRequest comes later.
  if (attributes.map_state == IsViewable) clients.item(clients.count() - 1)->manage(true);
}

Client* Manager::find(Window window) const {
  if (window == None) return nullptr;
  const auto owns = [window](const auto& client) { return client->owns(window); };
  const auto found = std::find_if(clients.rbegin(), clients.rend(), owns);
  return found == clients.rend() ? nullptr : found->get();
}

std::vector<Window> Manager::windowsOnRoot() const {
  Window ignored, *children = nullptr;
  unsigned count = 0;
  XQueryTree(display(), root(), &ignored, &ignored, &children, &count);
  // The preset null and zero make a failed query yield an empty list. The server names the lowest
  // child first, and the destructor relies on that order.
  const std::vector<Window> windows(children, children + count);
  if (children) XFree(children);
  return windows;
}

Window Manager::parentOf(Window window) const {
  Window root, parent, *children = nullptr;
  unsigned count;
  if (!XQueryTree(display(), window, &root, &parent, &children, &count)) return None;
  if (children) XFree(children);
  return parent;
}

Time Manager::serverTime() {
  // Even replacing the property with no data makes the server send a PropertyNotify, which carries
  // its clock.
  XChangeProperty(display(), root(), atoms.running, atoms.running, 8, PropModeReplace, nullptr, 0);
  // Other windows' properties change meanwhile; their events stay in the queue.
  const auto is_answer = [](Display*, XEvent* event, XPointer self) -> Bool {
    const auto& manager = *reinterpret_cast<const Manager*>(self);
    return event->type == PropertyNotify && event->xproperty.window == manager.root() &&
           event->xproperty.atom == manager.atoms.running;
  };
  XEvent event;
  XIfEvent(display(), &event, is_answer, reinterpret_cast<XPointer>(this));
  return event.xproperty.time;
}

void Manager::installColormap(Colormap colormap) {
  XInstallColormap(display(), colormap ? colormap : DefaultColormap(display(), 0));
}

void Manager::expose(const XExposeEvent& event) {
  // The count says how many exposures of the same window still follow, so only the last of a
  // series causes drawing.
  if (event.count) return;
  if (Client* const client = find(event.window)) client->expose(event);
}

void Manager::buttonPress(const XButtonEvent& event) {
  if (event.button == Button3) {
    cycleFocus(event.window == root());
  } else if (event.window == root()) {
    if (event.button == Button1) openRootMenu(event);
  } else if (Client* const client = find(event.window)) {
    client->buttonPress(event);
  }
}

void Manager::cycleFocus(bool active_first) {
  if (active_first && active) {
    active->warpTo();
    return;
  }
  // The search starts behind the active client and wraps round. With three clients and the one at
  // 1 active, it tries 2, 0 and then 1; with none active it starts at 0.
  const int count = clients.count();
  int start = 0;
  for (int i = 0; i < count; ++i) {
    if (clients.item(i).get() == active) start = i + 1;
  }
  for (int i = start; i < start + count; ++i) {
    Client& client = *clients.item(i % count);
    if (!client.isNormal() || client.isTransient()) continue;
    client.warpTo();
    return;
  }
}

void Manager::openRootMenu(const XButtonEvent& press) {
  // The exit entry appears only for a press in the last three pixels of both axes: on a screen
  // 1000 wide, x must be 997 or more.
  const bool exit = press.x_root > screenWidth() - 4 && press.y_root > screenHeight() - 4;
  // Of more windows than the screen has room for, the last ones are shown.
  ClientList listed = hidden;
  while (listed.count() && 1 + listed.count() + exit > menu.capacity()) listed.remove(0);

  std::vector<std::string> entries = {"New"};
  for (const Client* client : listed) entries.push_back(client->label());
  // Entry 0 is "New", the hidden clients follow from 1, and the exit entry comes last. With 8
  // clients listed it has index 9, and entry 3 means listed item 2.
  const int exit_entry = exit ? static_cast<int>(entries.size()) : -1;
  if (exit) entries.push_back("[Exit Brackle]");
  const int chosen =
      menu.choose(press, entries, exit_entry, [this](const XExposeEvent& event) { expose(event); });
  if (chosen < 0) return;
  if (chosen == 0) {
    startTerminal();
  } else if (chosen == exit_entry) {
    // The same flag that a signal sets, so run leaves its loop at the next wait.
    signalled = true;
  } else {
    listed.item(chosen - 1)->unhide();
  }
}

/// The pointer may have been there all the time, so that no event tells of it.
void Manager::activateUnderPointer() {
  Window ignored, frame = None;
  int x, y;
  unsigned buttons;
  // The frame is the root's child under the pointer, or None over the bare root, for which find
  // returns no client.
  XQueryPointer(display(), root(), &ignored, &frame, &x, &y, &x, &y, &buttons);
  if (Client* const client = find(frame)) client->activate();
}

/// In a process that belongs to nobody: it outlives the manager.
void Manager::startTerminal() {
  // The first child exits at once and is reaped here, so waitpid hardly delays the manager. The
  // second child loses its parent, and so the manager never has to reap the terminal.
  const pid_t child = fork();
  if (child > 0) waitpid(child, nullptr, 0);
  if (child != 0) return;
  if (fork() != 0) _exit(0);
  setsid();
  // The terminal must not inherit the manager's connection to the server. This closes only the
  // child's copy of the descriptor.
  close(ConnectionNumber(display()));
  if (const char* name = DisplayString(display()); *name) setenv("DISPLAY", name, true);
  execlp("x-terminal-emulator", "x-terminal-emulator", nullptr);
  std::fputs("Brackle: exec x-terminal-emulator", stderr);
  std::perror(" failed");
  // Reached only if the first exec failed, since a successful one doesn't return.
  execlp("xterm", "xterm", "-ut", nullptr);
  std::perror("Brackle: exec xterm failed");
  _exit(1);
}
