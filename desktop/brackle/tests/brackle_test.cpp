/*
 * Tests a window manager from outside, as a running program on a real X server, and its list class
 * directly. The fixture opens a connection, starts the manager and gives the tests ways to make
 * windows, to move the mouse through xdotool and to ask the server for the result. As the manager
 * works in its own process, results are mostly polled for; a mouse action without a button left
 * pressed ends with a round trip through the manager, after which a test may look at once. The
 * numbers assume a screen of 1024 by 768.
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "support/command.h"
#include "support/running_program.h"

// Last, since they define words such as None.
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/Xfixes.h>

#include "desktop/brackle/list.h"

using house::WaitFor;
using namespace std::string_literals;
using testing::EndsWith;
using testing::HasSubstr;

namespace {

// With the font that the tabs are written in.
constexpr int TAB = 19;
constexpr int ENTRY = 19;  // of the menu
// From the frame's upper left corner to the window inside it: a window that asks for 100, 50 comes
// to 127, 58.
constexpr int LEFT = TAB + 8, TOP = 8;

// The size is that inside the border. When a window is created, x and y are the border's outer
// corner; when it is measured, they are the corner inside the border.
struct Place {
  int x, y, width, height;
  bool operator==(const Place&) const = default;
};
// The frame's last line is on the screen too.
constexpr Place LARGEST = {LEFT, TOP, 1024 - LEFT - 1, 768 - TOP - 1};

// Lets a failed expectation print places in the usual X form, such as 300x200+127+58.
std::ostream& operator<<(std::ostream& out, const Place& place) {
  return out << place.width << 'x' << place.height << '+' << place.x << '+' << place.y;
}

/// Windows that have gone are part of these tests.
int IgnoreError(Display*, XErrorEvent*) { return 0; }

// Gives each test a manager of its own. Helpers that assert return early when they fail, but the
// test that called them goes on.
class Brackle : public testing::Test {
 protected:
  Brackle() {
    // Xlib's own handler would end the test program at the first request for a window that is
    // gone.
    XSetErrorHandler(IgnoreError);
    // Not black, since the tests recognise the menu by a black pixel of its outline.
    XSetWindowBackground(display_, root_, 0x507090);
    XClearWindow(display_, root_);
    // A test that failed halfway may have left a button pressed or the pointer on a spot where the
    // next one opens a window.
    house::Run("xdotool mouseup 1 mouseup 2 mouseup 3 mousemove 1000 740");
    Start();
  }
  ~Brackle() override {
    // The manager goes first. Closing the connection then destroys the windows that the test made
    // through it.
    manager_.reset();
    XCloseDisplay(display_);
  }

  void Start(const std::string& line = "Brackle") {
    manager_.emplace(line);
    const Atom running = XInternAtom(display_, "_BRACKLE_RUNNING", False);
    // The selection tells that the manager is ready. The server drops it when its owner's
    // connection closes, so an earlier manager must have ended before this call, or the wait could
    // end on the old one's selection.
    ASSERT_TRUE(WaitFor([&] { return XGetSelectionOwner(display_, running) != None; }));
  }

  // Leaves the window unmapped, so that a test can set further properties before the manager first
  // sees it.
  Window Create(const Place& place, const std::string& name, XSizeHints hints = {}) {
    const Window window = XCreateSimpleWindow(display_, root_, place.x, place.y, place.width,
                                              place.height, 2, 0, 0xadd8e6);
    XStoreName(display_, window, name.c_str());
    XSetWMNormalHints(display_, window, &hints);
    // With this protocol the manager can ask for the window to be closed; the last part of the
    // button test has a window without it.
    XSetWMProtocols(display_, window, &delete_window_, 1);
    return window;
  }
  void Map(Window window) {
    XMapWindow(display_, window);
    // Mapping is left to the manager, so the window appears some time after the request.
    ASSERT_TRUE(WaitFor([&] { return IsShown(window); }));
  }
  Window Open(const Place& place, const std::string& name = "name", XSizeHints hints = {}) {
    const Window window = Create(place, name, hints);
    Map(window);
    return window;
  }

  // From the lowest to the highest, as the server lists them. Empty when the window is gone.
  std::vector<Window> Children(Window window) const {
    Window root, parent, *list = nullptr;
    unsigned count = 0;
    XQueryTree(display_, window, &root, &parent, &list, &count);
    std::vector<Window> children(list, list + count);
    if (list) XFree(list);
    return children;
  }
  // None when the window is gone, because a failed query leaves the initial value.
  Window Parent(Window window) const {
    Window root, parent = None, *list = nullptr;
    unsigned count = 0;
    XQueryTree(display_, window, &root, &parent, &list, &count);
    if (list) XFree(list);
    return parent;
  }
  /// On the screen.
  Place Where(Window window) const {
    XWindowAttributes attributes = {};
    XGetWindowAttributes(display_, window, &attributes);
    Place place = {0, 0, attributes.width, attributes.height};
    Window child;
    // The attributes have the position within the parent, which is the frame for a managed window;
    // hence the way through the root.
    XTranslateCoordinates(display_, window, root_, 0, 0, &place.x, &place.y, &child);
    return place;
  }
  // True once the manager has framed the window and shown the frame: a window is viewable when its
  // ancestors are mapped too, and one directly on the root has no frame.
  bool IsShown(Window window) const {
    XWindowAttributes attributes = {};
    return XGetWindowAttributes(display_, window, &attributes) &&
           attributes.map_state == IsViewable && Parent(window) != root_;
  }
  // Compares the frames, since the windows themselves are not siblings. Both must be framed.
  bool IsAbove(Window one, Window other) const {
    const std::vector<Window> frames = Children(root_);
    return std::find(frames.begin(), frames.end(), Parent(one)) >
           std::find(frames.begin(), frames.end(), Parent(other));
  }
  void ExpectPlace(Window window, const Place& place) {
    EXPECT_TRUE(WaitFor([&] { return Where(window) == place; }))
        << Where(window) << " instead of " << place;
  }
  unsigned long PixelAt(int x, int y) const {
    XImage* const image = XGetImage(display_, root_, x, y, 1, 1, AllPlanes, ZPixmap);
    // Leaves red, green and blue, so that results compare with values such as 0xffffff.
    const unsigned long pixel = XGetPixel(image, 0, 0) & 0xffffff;
    XDestroyImage(image);
    return pixel;
  }
  Window Focus() const {
    Window focus = None;
    int revert_to;
    XGetInputFocus(display_, &focus, &revert_to);
    return focus;
  }

  /// Unless a button stays pressed, the manager has done what follows before this returns: the next
  /// press would still belong to what it does for the last one.
  void Mouse(const std::string& actions) {
    // Any output of xdotool is taken as a failure.
    ASSERT_EQ(house::Run("xdotool " + actions).output, "");
    Window window;
    int x, y;
    unsigned buttons;
    // Only the buttons are of interest; the other answers overwrite one another.
    XQueryPointer(display_, root_, &window, &window, &x, &y, &x, &y, &buttons);
    // With a button held the manager may be in the middle of a move, where it leaves requests of
    // other windows in the queue, and the wait would run out.
    if (!(buttons & (Button1Mask | Button2Mask | Button3Mask))) AwaitManager();
  }
  /// Until the manager has answered all events so far. It moves even windows that aren't shown.
  void AwaitManager() {
    // Made at 0, so that x = 1 can come only from the manager, to which the server hands the move
    // instead of doing it. By then the manager has got to this request in its queue.
    const Window window = Create({0, 0, 1, 1}, "");
    XWindowAttributes attributes;
    ASSERT_TRUE(WaitFor([&] {
      XMoveWindow(display_, window, 1, 1);
      return XGetWindowAttributes(display_, window, &attributes) && attributes.x == 1;
    }));
    XDestroyWindow(display_, window);
  }
  /// Presses the button of a tab until the pointer shows that a release will close the window.
  void HoldButton(const std::string& button) {
    // The serial number changes with the cursor's image, so two calls tell whether the cursor has
    // changed.
    const auto pointer = [&] {
      XFixesCursorImage* const image = XFixesGetCursorImage(display_);
      const unsigned long serial = image->cursor_serial;
      XFree(image);
      return serial;
    };
    Mouse(button);
    // Taken after the move to the button, as the move itself may change the cursor.
    const unsigned long before = pointer();
    Mouse("mousedown 1");
    ASSERT_TRUE(WaitFor([&] { return pointer() != before; }));
  }
  // The blanks at both ends let the pieces be joined with other actions without further care.
  static std::string At(int x, int y) {
    return " mousemove " + std::to_string(x) + " " + std::to_string(y) + " ";
  }
  /// Moves the pointer into a window, which gets the focus.
  void Enter(Window window) {
    const Place place = Where(window);
    // This spot must lie inside the window and not be covered by another. No click is needed,
    // since the focus follows the pointer.
    Mouse(At(place.x + 10, place.y + 30));
    ASSERT_TRUE(WaitFor([&] { return Focus() == window; }));
  }
  std::string ButtonOf(Window window) {
    // The middle of the square at the tab's upper end: for a window at 227, 108 the frame begins
    // at 200, 100 and the button is hit at 209, 109.
    const Place place = Where(window);
    return At(place.x - LEFT + TAB / 2, place.y - TOP + TAB / 2);
  }
  bool IsDeleted(Window window) {
    XEvent event;
    // Takes the message out of the queue. If none comes in time, the event stays unset and the
    // right side of the && is not evaluated.
    return WaitFor(
               [&] { return XCheckTypedWindowEvent(display_, window, ClientMessage, &event); }) &&
           static_cast<Atom>(event.xclient.data.l[0]) == delete_window_;
  }

  // Must stay ahead of the next two members, which are initialised with it.
  Display* const display_ = XOpenDisplay(nullptr);
  const Window root_ = DefaultRootWindow(display_);
  Atom delete_window_ = XInternAtom(display_, "WM_DELETE_WINDOW", False);
  std::optional<house::RunningProgram> manager_;
};

// Equal least and greatest sizes tell the manager that the window can't be resized.
XSizeHints FixedSize(int width, int height) {
  XSizeHints hints = {};
  hints.flags = PMinSize | PMaxSize;
  hints.min_width = hints.max_width = width;
  hints.min_height = hints.max_height = height;
  return hints;
}

}  // namespace

TEST(BrackleList, KeepsItsOrderAndItsBounds) {
  List<int> list;
  for (const int item : {1, 2, 3, 4}) list.append(item);
  // The arguments are positions: 1 2 3 4 becomes 3 1 2 4, and removing position 1 leaves 3 2 4.
  list.move_to_start(2);
  list.remove(1);
  EXPECT_THAT(std::vector(list.begin(), list.end()), testing::ElementsAre(3, 2, 4));
  // Position 3 is one past the end by now.
  EXPECT_DEATH(list.item(3), "index >= 0 && index < m_count");
  EXPECT_DEATH(list.remove(-1), "index >= 0 && index < m_count");
}

TEST_F(Brackle, ItsCommandLineAndItsSecondStart) {
  const house::Outcome wrong = house::Run("Brackle -v");
  EXPECT_EQ(wrong.output, "usage: Brackle\n");
  EXPECT_EQ(wrong.status, 2);
  // The fixture's manager is running already, so this one must give up.
  const house::Outcome second = house::Run("Brackle");
  EXPECT_THAT(second.output, EndsWith("\nBrackle: another window manager running?\n"));
  EXPECT_EQ(second.status, 1);
  const house::Outcome blind = house::Run("DISPLAY=:nowhere Brackle");
  // Not compared to the end, since the text of errno follows the colon.
  EXPECT_THAT(blind.output, HasSubstr("\nBrackle: can't open display: "));
  EXPECT_EQ(blind.status, 1);
}

TEST_F(Brackle, FramesGoAroundTheWindows) {
  XSizeHints minimum = {};
  minimum.flags = PMinSize;
  minimum.min_width = 120;
  minimum.min_height = 90;
  // Without hints a window gets at least 50 by 50, while its own minimum or fixed size goes before
  // that. A place beyond the lower right corner is drawn back to 997, 760, so that the frame, from
  // 970, 752 on, can still be reached. In the last row the full width forces x to 27, and y
  // becomes 667: 100 lines and the frame's last one then end at 768.
  const struct {
    Place asked;
    XSizeHints hints;
    Place given;
  } cases[] = {
      {{100, 50, 300, 200}, {}, {100 + LEFT, 50 + TOP, 300, 200}},
      {{100, 50, 20, 10}, {}, {100 + LEFT, 50 + TOP, 50, 50}},
      {{100, 50, 20, 10}, minimum, {100 + LEFT, 50 + TOP, 120, 90}},
      {{100, 50, 24, 10}, FixedSize(24, 10), {100 + LEFT, 50 + TOP, 24, 10}},
      {{-200, -300, 100, 100}, {}, {LEFT, TOP, 100, 100}},
      {{2000, 2000, 100, 100}, {}, {1024 - LEFT, 768 - TOP, 100, 100}},
      {{0, 0, 3000, 2000}, {}, LARGEST},
      {{0, 0, 3000, 2000}, FixedSize(3000, 2000), LARGEST},
      {{200, 700, 3000, 100}, {}, {LEFT, 768 - 1 - 100, LARGEST.width, 100}},
  };
  for (const auto& [asked, hints, given] : cases) {
    const Window window = Open(asked, "name", hints);
    ExpectPlace(window, given);
    XDestroyWindow(display_, window);
  }

  const Window window = Open({100, 50, 300, 200});
  // That a program names a window which isn't its own harms nobody.
  XSetWMColormapWindows(display_, window, const_cast<Window*>(&root_), 1);
  const Window dialog = Create({200, 100, 100, 100}, "dialog");
  // Set before the mapping, for the frame of a dialog is only 5 wide at the left and the top.
  XSetTransientForHint(display_, dialog, window);
  Map(dialog);
  ExpectPlace(dialog, {205, 105, 100, 100});
  // The same dialog may become a window of its own.
  XDeleteProperty(display_, dialog, XA_WM_TRANSIENT_FOR);
  // The content stays where it is and the frame grows around it, to 205 - 27 = 178.
  EXPECT_TRUE(WaitFor([&] { return Where(Parent(dialog)).x == 205 - LEFT; }));
  ExpectPlace(dialog, {205, 105, 100, 100});

  // A program's later requests also name the frame's corner: 300 becomes 327.
  XMoveResizeWindow(display_, window, 300, 200, 310, 220);
  ExpectPlace(window, {300 + LEFT, 200 + TOP, 310, 220});
  XResizeWindow(display_, window, 1024, 768);
  ExpectPlace(window, LARGEST);
  EXPECT_EQ(Where(Parent(window)), (Place{0, 0, 1024, 768}));
  // Also when it comes back.
  XWithdrawWindow(display_, window, 0);
  // Once the window is back on the root the manager no longer frames it, and the next request sets
  // the place for its return.
  ASSERT_TRUE(WaitFor([&] { return Parent(window) == root_; }));
  XMoveResizeWindow(display_, window, 100, 50, 300, 768);
  Map(window);
  // The height is cut to 759, which leaves no room for a y other than 8.
  ExpectPlace(window, {100 + LEFT, TOP, 300, LARGEST.height});
  EXPECT_EQ(Where(Parent(window)), (Place{100, 0, 300 + LEFT + 1, 768}));
  const Window placed_late = Create({0, 0, 100, 100}, "name");
  // What counts is the place at the time of mapping, not that of creation.
  XMoveWindow(display_, placed_late, 300, 200);
  Map(placed_late);
  ExpectPlace(placed_late, {300 + LEFT, 200 + TOP, 100, 100});
}

TEST_F(Brackle, ADialogWhoseOwnerIsNotThereHasATab) {
  const Window owner = Create({100, 50, 300, 200}, "owner");
  const Window dialog = Create({200, 100, 100, 100}, "dialog");
  XSetTransientForHint(display_, dialog, owner);
  Map(dialog);
  ExpectPlace(dialog, {200 + LEFT, 100 + TOP, 100, 100});
  XWithdrawWindow(display_, dialog, 0);
  ASSERT_TRUE(WaitFor([&] { return Parent(dialog) == root_; }));
  // With the owner on the screen, the same dialog gets the narrow frame when it is mapped again.
  Map(owner);
  Map(dialog);
  ExpectPlace(dialog, {205, 105, 100, 100});
}

TEST_F(Brackle, TabsShowWhatTheyCanOfEveryName) {
  // The label's length shows in that of the tab, the frame's lower child on the left.
  const auto tab_length = [&](Window window) {
    // The tab's button is a child of the frame too, but a shorter one, so the greatest height is
    // the tab's.
    int length = 0;
    for (const Window child : Children(Parent(window))) {
      if (child != window) length = std::max(length, Where(child).height);
    }
    return length;
  };
  // Two blanks, because that is what remains of the names below once the dash between their blanks
  // is dropped.
  const Window model = Open({100, 50, 300, 300}, "Take 1  loud");
  const int length = tab_length(model);
  const Window window = Open({500, 50, 300, 300}, "other");
  const auto rename = [&](const char* type, const std::string& name) {
    XChangeProperty(display_, window, XA_WM_NAME, XInternAtom(display_, type, False), 8,
                    PropModeReplace, reinterpret_cast<const unsigned char*>(name.data()),
                    static_cast<int>(name.size()));
  };
  const auto expect_length = [&](int wanted) {
    EXPECT_TRUE(WaitFor([&] { return tab_length(window) == wanted; })) << tab_length(window);
  };
  rename("UTF8_STRING", "Take 1 \u2013 lo\u00fcud");  // a dash and a letter that aren't drawn
  expect_length(length);
  rename("STRING", "x");
  // A shorter name in between: without it the tab would have the wanted length before the next
  // name is read.
  EXPECT_TRUE(WaitFor([&] { return tab_length(window) < length; }));
  // The escape sequences switch to UTF-8 for the dash and back.
  rename("COMPOUND_TEXT", "Take 1 \x1b%G\u2013\x1b%@ loud");
  expect_length(length);

  // Without a readable name it is the icon's.
  XSetIconName(display_, window, "Take 1  loud");
  // Both characters lie outside Latin-1, so nothing is left of the name and it counts as missing.
  rename("UTF8_STRING", "\u65e5\u672c");
  expect_length(length);
  // What doesn't fit is cut.
  const std::string endless(5000, 'M');
  XSetIconName(display_, window, endless.c_str());
  // The icon's name is as long, so the result is the same whichever name is used. The window is
  // 300 high, and the tab has to end with it.
  rename("STRING", endless);
  EXPECT_TRUE(WaitFor([&] { return tab_length(window) > 250; }));
  EXPECT_LE(tab_length(window), 302);
}

TEST_F(Brackle, TheMouseMovesAndResizes) {
  const Window below = Open({100, 50, 300, 200}, "below");
  const Window window = Open({200, 100, 300, 200}, "window");
  Enter(window);
  const Place place = Where(window);
  const std::string tab = At(205, 130), corner = At(place.x + 295, place.y + 195);
  const Place moved = {place.x + 40, place.y + 30, 300, 200};
  // From 205, 130 to 245, 160 is 40 to the right and 30 down. The stop in between makes it more
  // than one motion.
  Mouse(tab + "mousedown 1" + At(215, 150) + At(245, 160) + "mouseup 1");
  ExpectPlace(window, moved);
  // A second button puts it back.
  Mouse(At(245, 160) + "mousedown 1" + At(300, 300) + "mousedown 3 mouseup 3 mouseup 1");
  ExpectPlace(window, moved);
  Mouse(At(245, 160) + "mousedown 1" + At(205, 130) + "mouseup 1");
  ExpectPlace(window, place);

  // The corner goes to the pointer itself: it was taken 5 inside the window, yet the new size is
  // 350 by 260 and not 355 by 265.
  Mouse(corner + "mousedown 1" + At(place.x + 350, place.y + 260) + "mouseup 1");
  ExpectPlace(window, {place.x, place.y, 350, 260});
  // From the frame's corners only one side moves.
  Mouse(At(place.x - 3, place.y + 255) + "mousedown 1" + At(300, place.y + 200) + "mouseup 1");
  ExpectPlace(window, {place.x, place.y, 350, 200});
  Mouse(At(place.x + 350, place.y - 3) + "mousedown 1" + At(place.x + 10, 400) + "mouseup 1");
  // The pointer stops 10 from the left edge, but the width doesn't go below 50.
  ExpectPlace(window, {place.x, place.y, 50, 200});
  // A click changes nothing.
  Mouse(At(place.x + 46, place.y + 196) + "mousedown 1 mouseup 1" + At(place.x + 10, place.y + 30));
  // Had the click resized, the window would now follow the pointer to 46 by 196.
  EXPECT_EQ(Where(window), (Place{place.x, place.y, 50, 200}));

  // On an inactive window it raises and activates.
  Enter(below);
  // Getting the focus through the pointer doesn't raise a window.
  EXPECT_FALSE(IsAbove(below, window));
  Mouse(At(place.x + 10, place.y + 190));
  ASSERT_TRUE(WaitFor([&] { return Focus() == window; }));
}

TEST_F(Brackle, TheFocusComesBackFromADialog) {
  const Window window = Open({100, 50, 300, 200});
  Enter(window);
  const Window dialog = Create({600, 400, 100, 100}, "dialog");
  XSetTransientForHint(display_, dialog, window);
  // Unmapping comes first, since the dialog is needed once more for the second round.
  for (const auto close : {XUnmapWindow, XDestroyWindow}) {
    Map(dialog);
    // The pointer still rests on the owner, so the dialog gets the focus by being mapped, and the
    // owner gets it back without a motion.
    ASSERT_TRUE(WaitFor([&] { return Focus() == dialog; }));
    close(display_, dialog);
    EXPECT_TRUE(WaitFor([&] { return Focus() == window; }));
  }
}

TEST_F(Brackle, TheTabsButtonHidesAndCloses) {
  const Window window = Open({200, 100, 300, 200});
  const auto is_hidden = [&] {
    XWindowAttributes attributes;
    XGetWindowAttributes(display_, window, &attributes);
    return attributes.map_state == IsUnmapped;
  };
  const std::string button = ButtonOf(window), beside = At(205, 160);
  Enter(window);
  // Released off the button, on the rest of the tab, the press has no effect.
  Mouse(button + "mousedown 1" + beside + "mouseup 1");
  EXPECT_FALSE(is_hidden());
  // The second click of two hits a window that is hidden by then, and must not bring its frame
  // back.
  Mouse(button + "mousedown 1 mouseup 1 mousedown 1 mouseup 1");
  EXPECT_TRUE(WaitFor(is_hidden));
  // A hidden window keeps its frame, which must be unmapped along with it.
  const Window frame = Parent(window);
  XWindowAttributes attributes;
  XGetWindowAttributes(display_, frame, &attributes);
  EXPECT_EQ(attributes.map_state, IsUnmapped);

  // The program itself can bring its window back by mapping it.
  XMapWindow(display_, window);
  EXPECT_TRUE(WaitFor([&] { return IsShown(window); }));
  Enter(window);
  HoldButton(button);
  // Leaving the button and coming back before the release still closes.
  Mouse(beside + button + "mouseup 1");
  EXPECT_TRUE(IsDeleted(window));
  // The manager only asks. This test doesn't act on the message, so the window stays.
  EXPECT_TRUE(IsShown(window));

  // A program that doesn't know the message is ended.
  house::Process deaf([] {
    Display* const display = XOpenDisplay(nullptr);
    const Window own = XCreateSimpleWindow(display, DefaultRootWindow(display), 600, 100, 200, 200,
                                           0, 0, 0xffffff);
    XMapWindow(display, own);
    for (XEvent event;;) XNextEvent(display, &event);
  });
  ASSERT_TRUE(WaitFor([&] { return PixelAt(700, 200) == 0xffffff; }));
  Mouse(At(700, 200));
  // The test doesn't know this window's number and finds it through the focus. It must wait until
  // the focus has left the first window, or it would close that one.
  ASSERT_TRUE(WaitFor([&] { return Focus() != window && Focus() != PointerRoot; }));
  HoldButton(ButtonOf(Focus()));
  Mouse("mouseup 1");
  EXPECT_TRUE(WaitFor([&] { return deaf.HasEnded(); }));
}

TEST_F(Brackle, TheRootMenu) {
  const house::ScratchFolder scratch;
  // A script under the terminal's name, found first in the PATH, which writes down the display it
  // was given. It must be executable to be started.
  std::filesystem::permissions(
      scratch.write("x-terminal-emulator", "#!/bin/sh\necho $DISPLAY >" + scratch.path("started")),
      std::filesystem::perms::owner_all);
  // The running manager must end before another can start with the changed PATH.
  manager_.reset();
  Start("env \"PATH=" + scratch.path() + ":$PATH\" Brackle");

  const Window first = Open({100, 50, 300, 200}, "first"), second = Open({500, 50, 300, 200}, "2");
  const auto is_hidden = [&](Window window) { return WaitFor([&] { return !IsShown(window); }); };
  const auto press = [&](const std::string& place, int outline_x, int outline_y) {
    Mouse(place + "mousedown 1");
    // The release must not come before the menu is drawn.
    ASSERT_TRUE(WaitFor([&] { return PixelAt(outline_x, outline_y) == 0; }));
  };
  for (const Window window : {first, second}) {
    Enter(window);
    Mouse(ButtonOf(window) + "mousedown 1 mouseup 1");
    ASSERT_TRUE(is_hidden(window));
  }
  press(At(500, 400), 500, 406);
  // The entries are 19 apart: 410 hits the terminal's, 429 the first hidden window's and 448 the
  // second's.
  Mouse(At(500, 410 + 2 * ENTRY) + "mouseup 1");
  EXPECT_TRUE(WaitFor([&] { return IsShown(second); }));
  EXPECT_FALSE(IsShown(first));

  press(At(500, 400), 500, 406);
  Mouse("mousemove 500 200 mouseup 1");  // beside the menu
  press(At(500, 400), 500, 406);
  // The menu opens a little below the pointer, so a release without a motion chooses nothing.
  Mouse("mouseup 1");  // above the first entry
  press(At(500, 400), 500, 406);
  Mouse(At(500, 410) + "mouseup 1");
  EXPECT_TRUE(WaitFor([&] { return scratch.read("started") == getenv("DISPLAY") + "\n"s; }));
  // None of the releases without a choice has brought the other window back.
  EXPECT_FALSE(IsShown(first));

  // In the corner the menu has one entry more, and leaves the program.
  press(At(1022, 766), 1000, 705);
  Mouse(At(1000, 755) + "mouseup 1");
  EXPECT_EQ(manager_->Wait(), 0);
  EXPECT_THAT(manager_->Output(), EndsWith("\nBrackle: signal caught, exiting\n"));
}

TEST_F(Brackle, TheRightButtonGoesFromWindowToWindow) {
  Mouse(At(800, 600) + "mousedown 3 mouseup 3");  // nobody is there
  const Window first = Open({100, 50, 300, 200}), second = Open({150, 80, 300, 200});
  const Window hidden = Create({100, 50, 300, 200}, "hidden");
  // It is asked to be hidden from the start, and the button must pass over it.
  XIconifyWindow(display_, hidden, 0);
  const auto expect_focus = [&](Window window) {
    EXPECT_TRUE(WaitFor([&] { return Focus() == window; }));
    EXPECT_TRUE(IsAbove(window, window == first ? second : first));
  };
  Mouse(At(800, 600) + "mousedown 3 mouseup 3");
  expect_focus(first);
  Mouse("mousedown 3 mouseup 3");  // The pointer is on its tab.
  expect_focus(second);
  Mouse(At(800, 600) + "mousedown 3 mouseup 3");
  // Pressed on the root, the button first goes back to the window that had the focus last; the
  // next press goes on to the other.
  expect_focus(second);
  Mouse("mousedown 3 mouseup 3");
  expect_focus(first);
}

TEST_F(Brackle, WindowsOutliveIt) {
  const Place asked = {100, 50, 300, 200};
  const Window shown = Open(asked), hidden = Open(asked), withdrawn = Open(asked);
  for (const int signal : {SIGTERM, SIGKILL}) {
    XIconifyWindow(display_, hidden, 0);
    XWithdrawWindow(display_, withdrawn, 0);
    ASSERT_TRUE(WaitFor([&] { return !IsShown(hidden) && Parent(withdrawn) == root_; }));
    // After SIGTERM the manager exits by itself with 0; SIGKILL leaves it no chance to clean up,
    // and the result is -1.
    EXPECT_EQ(manager_->End(signal), signal == SIGTERM ? 0 : -1);
    for (const Window window : {shown, hidden, withdrawn}) {
      EXPECT_TRUE(WaitFor([&] { return Parent(window) == root_; }));
      XWindowAttributes attributes;
      // The server shows the hidden one, a moment after the manager's end.
      EXPECT_TRUE(WaitFor([&] {
        XGetWindowAttributes(display_, window, &attributes);
        // A hidden window would be out of reach without a manager, so it must be shown again. One
        // that its program withdrew must stay away.
        return attributes.map_state == (window == withdrawn ? IsUnmapped : IsViewable);
      }));
      // Only an orderly end can restore the border of 2 and the first place: 100, 50 plus the
      // border is 102, 52.
      if (signal == SIGTERM) {
        EXPECT_EQ(attributes.border_width, 2);
        EXPECT_EQ(Where(window), (Place{102, 52, 300, 200}));
      }
    }
    Start();
    EXPECT_TRUE(WaitFor([&] { return IsShown(shown); }));
    // Makes all three windows shown and framed again for the next round.
    Map(withdrawn);
    Map(hidden);
  }
}

TEST_F(Brackle, ItsNextStartLeavesThePileAsItWas) {
  const Window owner = Open({100, 50, 300, 200}), other = Open({150, 80, 300, 200});
  const Window dialog = Create({200, 100, 100, 100}, "dialog");
  XSetTransientForHint(display_, dialog, owner);
  Map(dialog);
  XRaiseWindow(display_, owner);
  // The order has to be settled before the end, as it is what the next start finds.
  ASSERT_TRUE(WaitFor([&] { return IsAbove(owner, other); }));
  manager_->End(SIGTERM);
  Start();
  ASSERT_TRUE(WaitFor([&] { return IsShown(owner) && IsShown(other) && IsShown(dialog); }));
  EXPECT_TRUE(IsAbove(owner, other));
  EXPECT_TRUE(IsAbove(dialog, owner));
  // The place must not drift by the width of a frame with a restart.
  ExpectPlace(dialog, {205, 105, 100, 100});
}

TEST_F(Brackle, AWindowMayHaveTheNumberOfOneThatIsGone) {
  const Window window = Open({100, 50, 300, 200});
  Enter(window);
  // While a frame is moved, all that happens to other windows waits.
  Mouse(At(105, 90) + "mousedown 1");
  ASSERT_TRUE(WaitFor([&] {
    // Repeated until the window follows, which proves that the manager is in the middle of the
    // move.
    Mouse("mousemove_relative 1 1");
    return Where(window).x > 100 + LEFT;
  }));
  const auto open_elsewhere = [](Display* display) {
    const Window other =
        XCreateSimpleWindow(display, DefaultRootWindow(display), 500, 50, 200, 200, 0, 0, 0);
    XMapWindow(display, other);
    // The server has to know the window before the connection may be closed.
    XSync(display, False);
    return other;
  };
  Display* const first_display = XOpenDisplay(nullptr);
  const Window first = open_elsewhere(first_display);
  // Destroys the first window while the manager, busy with the move, has yet to read that it ever
  // existed.
  XCloseDisplay(first_display);
  ASSERT_TRUE(WaitFor([&] { return Parent(first) == None; }));  // its number is free
  Display* const second_display = XOpenDisplay(nullptr);
  const Window second = open_elsewhere(second_display);
  // The server gives the freed range of numbers to the next connection. The test rests on this.
  ASSERT_EQ(first, second);
  // Now the manager works off what has piled up: the mapping and the end of the first window, then
  // the mapping of the second under the same number.
  Mouse("mouseup 1");
  EXPECT_TRUE(WaitFor([&] { return IsShown(second); }));
  Enter(second);
  EXPECT_TRUE(IsShown(second));
  XCloseDisplay(second_display);
}

TEST_F(Brackle, NoWindowIsLost) {
  // A fixed seed, so that a failure can be repeated.
  std::mt19937 random(1);
  const auto any = [&](int end) { return static_cast<int>(random() % end); };
  std::vector<Window> windows;
  for (int step = 0; step < 1000; ++step) {
    // Refilled before each step, so that positions below 8 are valid even after a window was
    // destroyed.
    while (windows.size() < 8) {
      windows.push_back(Create({any(900), any(700), 1 + any(400), 1 + any(300)}, "name"));
      XMapWindow(display_, windows.back());
    }
    const int index = any(8);
    const Window window = windows[index];
    switch (any(9)) {
      case 0:
        XWithdrawWindow(display_, window, 0);
        break;
      case 1:
        XUnmapWindow(display_, window);
        break;
      case 2:
        XIconifyWindow(display_, window, 0);
        break;
      case 3:
      case 4:
        XMapRaised(display_, window);
        break;
      case 5:
        XMoveResizeWindow(display_, window, any(900), any(700), 1 + any(400), 1 + any(300));
        break;
      case 6:
        // The owner may be the window itself, and owners may form a circle; the manager has to
        // cope with both.
        XSetTransientForHint(display_, window, windows[any(8)]);
        break;
      case 7:
        // On a window that isn't viewable the server answers with an error, which the handler
        // ignores.
        XSetInputFocus(display_, window, RevertToPointerRoot, CurrentTime);
        break;
      case 8:
        XDestroyWindow(display_, window);
        windows.erase(windows.begin() + index);
        break;
    }
    // Without a sync, requests collect and reach the server in bursts, so the manager reads of
    // windows that have changed again or are gone by then.
    if (any(4) == 0) XSync(display_, False);
    if (any(50) == 0)
      Mouse(At(any(1000), any(700)) + "mousedown 1 mouseup 1" + At(any(1000), any(700)) +
            "mousedown 3 mouseup 3");
  }
  for (const Window window : windows) {
    EXPECT_TRUE(WaitFor([&] {
      // Asked again in each pass, since an earlier request to hide the window may still be on its
      // way and undo the first.
      XMapWindow(display_, window);
      return IsShown(window);
    }));
  }
  // Nor does an empty frame stay behind.
  for (const Window window : windows) XDestroyWindow(display_, window);
  EXPECT_TRUE(WaitFor([&] { return Children(root_).size() == 1; }));  // the menu
}
