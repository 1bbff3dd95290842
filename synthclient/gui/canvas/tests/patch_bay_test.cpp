/*
 * Moves the real pointer over a shown canvas and checks what the canvas asks for and how its items
 * lie. Area and Box override the requests with recorders, so a gesture that connects two ports
 * leaves a line of text but no connection; tests that need one add it themselves. TakeCalls
 * empties the record, so each check sees what came since the last one. Gestures are strings with
 * screen coordinates worked out when they are built, so zoom, scrolling and positions must have
 * settled before that.
 */
#include <gmock/gmock.h>
#include <gtkmm/scrolledwindow.h>
#include <gtkmm/window.h>

#include "synthclient/gui/canvas/connection.hh"
#include "synthclient/gui/canvas/tests/pointer.h"

using namespace PatchBay;
using pointer::Do;
using pointer::kClick;
using pointer::OpenMenu;
using pointer::Settle;
using pointer::To;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// Writes down what the user asks for.
class Area : public PatchBayArea {
 public:
  Area() : PatchBayArea(3200, 2400) {}

  std::vector<std::string> TakeCalls() { return std::exchange(calls, {}); }
  // The zoom that the canvas really uses, as opposed to the one last asked for.
  double shown_zoom() const { return GNOME_CANVAS(gobj())->pixels_per_unit; }

  std::vector<std::string> calls;

 private:
  static std::string Ends(const Port& a, const Port& b) {
    return a.module().name() + ":" + a.name() + " " + b.module().name() + ":" + b.name();
  }
  void connect(Port& a, Port& b) override { calls.push_back("connect " + Ends(a, b)); }
  void disconnect(Port& a, Port& b) override { calls.push_back("disconnect " + Ends(a, b)); }
  void show_menu(GdkEventButton*, Point at) override {
    calls.push_back("menu at " + std::to_string(int(at.x)) + " " + std::to_string(int(at.y)));
  }
};

class Box : public Module {
 public:
  Box(Area& area, const std::string& name, Point position) : Module(area, name, position) {}

 private:
  void store_location() override { Call("moved"); }
  void on_double_click() override { Call("opened"); }
  void show_menu(GdkEventButton*) override { Call("menu of"); }
  void Call(const std::string& what) {
    // The cast holds because the constructor takes an Area, so a Box is never put on another kind
    // of canvas.
    static_cast<Area&>(canvas()).calls.push_back(what + " " + name());
  }
};

class PatchBayTest : public testing::Test {
 protected:
  PatchBayTest() : area(std::make_unique<Area>()) {
    window.set_default_size(800, 600);
    window.add(scroll);
    scroll.add(*area);
    window.show_all();
    Settle();
    Add("osc", {100, 100}, {"freq", "out"});
    Add("amp", {300, 200}, {"in", "gain", "out"});
    Settle();
  }

  /// Ports whose names begin with "out" are outputs.
  Module& Add(const std::string& name, Point position, const std::vector<std::string>& ports) {
    auto module = std::make_unique<Box>(*area, name, position);
    for (const std::string& port : ports) {
      module->append_port(
          std::make_unique<Port>(*module, port, !port.starts_with("out"), 0x3f5885ff), false);
    }
    // The ports were appended with false, so this one call lays them all out.
    module->resize();
    area->add_module(std::move(module));
    // Finds the first module of that name, which is the new one only if the name was free.
    return *area->find_module(name);
  }
  Port& port(const std::string& module, const std::string& name) {
    return *area->find_port(module, name);
  }
  void ShowZoom(float zoom) {
    area->set_zoom(zoom);
    Settle();
  }

  // The order matters: GTK has to be started before the first widget is made, and the area,
  // declared last, goes before the scroller and window that show it. It is held by pointer so that
  // a test can destroy it early.
  pointer::Toolkit toolkit;
  Gtk::Window window;
  Gtk::ScrolledWindow scroll;
  std::unique_ptr<Area> area;
};

TEST_F(PatchBayTest, AModuleIsAsWideAsItsNameAndPortsNeed) {
  Module& module = Add("m", {}, {});
  // The size without ports, to compare with once all the ports have been removed again.
  const double bare = module.width(), title = module.height();
  for (const char* name : {"in", "a longer input", "input", "out", "out"}) {
    module.append_port(std::make_unique<Port>(module, name, name[0] != 'o', 0x3f5885ff), true);
  }
  // Port 1 has the longest input name and port 3 is the first output.
  const double inputs = module.ports()[1]->width(), outputs = module.ports()[3]->width();
  EXPECT_GT(inputs, outputs);
  EXPECT_EQ(module.width(), inputs + 5);
  for (size_t i = 0; i < 5; i++) {
    const Port& port = *module.ports()[i];
    // Inputs start at the left edge, outputs end at the right one, and all share one column of
    // rows below the title: the third port lies two rows of height plus 2 down.
    EXPECT_EQ(port.position(), (Point{port.is_input() ? 0 : module.width() - outputs,
                                      title + i * (port.height() + 2)}));
    EXPECT_EQ(port.width(), port.is_input() ? inputs : outputs);
  }

  // Both ports called "out" go in one call, which leaves three of five.
  module.remove_port("out", true);
  EXPECT_EQ(module.ports().size(), 3u);
  // Shortens the widest port, so "input" now sets the width.
  module.ports()[1]->set_name("in");
  EXPECT_LT(module.width(), inputs);
  area->rename_module("m", "a name that is longer than all of its ports");
  EXPECT_GT(module.width(), inputs);
  // Two ports are called "in" by now, and the first round removes them both.
  for (const char* name : {"in", "input"}) module.remove_port(name, true);
  area->rename_module("a name that is longer than all of its ports", "m");
  EXPECT_EQ(module.width(), bare);
  EXPECT_EQ(module.height(), title);
}

TEST_F(PatchBayTest, ZoomGoesInStepsAndLeavesLayoutsAlone) {
  // Neighbouring cases end at different zooms. The check before Settle can therefore tell that
  // set_zoom alone hasn't touched the canvas yet.
  const struct {
    float asked, shown;
  } cases[] = {{1.3, 1.25}, {0.2, 0.25}, {3.99, 3.75}, {-1, 0.25}, {2, 2}};
  for (const auto& [asked, shown] : cases) {
    area->set_zoom(asked);
    EXPECT_NE(area->shown_zoom(), shown);
    Settle();
    EXPECT_EQ(area->shown_zoom(), shown);
  }
  // Lays out the same module afresh and removes it, so that the name is free for the next call.
  const auto layout = [&] {
    const Module& module = Add("m", {}, {"input", "out"});
    const std::pair sizes(module.width(), module.ports()[1]->position().y);
    area->remove_module("m");
    return sizes;
  };
  // The last case above left the zoom at 2.
  const auto at_two = layout();
  ShowZoom(1);
  EXPECT_EQ(layout(), at_two);
}

TEST_F(PatchBayTest, ClicksAndDragsConnectAndPart) {
  const std::string out = To(port("osc", "out")), in = To(port("amp", "in")),
                    gain = To(port("amp", "gain")), nowhere = To(*area, {500, 20});
  const std::string down = " mousedown 1 ", up = " mouseup 1 ";
  const struct {
    const char* what;
    std::string gestures;
    std::vector<std::string> calls;
  } cases[] = {
      {"two clicks", out + kClick + in + kClick, {"connect osc:out amp:in"}},
      {"the other way round", in + kClick + out + kClick, {"connect osc:out amp:in"}},
      {"two inputs", in + kClick + gain + kClick, {}},
      {"a click that is taken back", in + kClick + kClick + out + kClick + kClick, {}},
      {"a drag", in + down + nowhere + out + up, {"connect osc:out amp:in"}},
      {"a drag that comes back is a click",
       in + down + nowhere + in + up + out + kClick,
       {"connect osc:out amp:in"}},
      {"a drag that ends nowhere is remembered",
       in + down + nowhere + up + out + kClick,
       {"connect osc:out amp:in"}},
      {"a drag takes the place of a click",
       gain + kClick + in + down + nowhere + out + up + gain + kClick + kClick,
       {"connect osc:out amp:in"}},
  };
  // All cases share one area, so each has to end with no port selected, or its leftover would
  // disturb the next. In the last one, the drag drops the selected gain, and the two clicks at the
  // end select and release it again.
  for (const bool connected : {false, true}) {
    if (connected) area->add_connection("osc", "out", "amp", "in");
    for (const auto& [what, gestures, calls] : cases) {
      Do(gestures);
      std::vector<std::string> expected = calls;
      // Between ports that are already joined, the same gesture asks to part them: "connect
      // osc:out amp:in" turns into "disconnect osc:out amp:in". Area only records this, so the
      // connection lasts through all the cases.
      if (connected && !calls.empty()) expected = {"dis" + calls[0]};
      EXPECT_EQ(area->TakeCalls(), expected) << what;
    }
  }
}

TEST_F(PatchBayTest, APortIsEasyToHitAtEveryZoom) {
  const Port& out = port("osc", "out");
  // At zoom 3 its old place, 300 units across, would be 900 pixels in and outside the 800 pixel
  // window; 200 units are 600 pixels.
  area->find_module("amp")->move_to({200, 100});
  for (const float zoom : {0.25f, 0.5f, 1.f, 3.f}) {
    ShowZoom(zoom);
    area->scroll_to({});
    Settle();
    // Four pixels to the right of the port at any zoom: 16 units at 0.25, but 4 at zoom 1.
    const Point beside = out.connection_point() + Point{4 / zoom, 0};
    Do(To(port("amp", "in")) + "mousedown 1" + To(*area, {180, 20}) + To(*area, beside) +
       "mouseup 1");
    EXPECT_THAT(area->TakeCalls(), ElementsAre("connect osc:out amp:in")) << zoom;
  }
}

TEST_F(PatchBayTest, DisconnectAllAsksForEachLineAndRemovesNone) {
  area->add_connection("osc", "out", "amp", "in");
  area->add_connection("osc", "out", "amp", "gain");
  OpenMenu(To(port("osc", "out")));
  // Down goes to the menu's first entry, "Disconnect All", and Return chooses it.
  Do("key Down Return");
  EXPECT_THAT(area->TakeCalls(),
              ElementsAre("disconnect osc:out amp:in", "disconnect osc:out amp:gain"));
  // Area merely noted the two requests, so both connections are still there.
  EXPECT_EQ(port("osc", "out").connections().size(), 2u);
}

TEST_F(PatchBayTest, ModulesFollowThePointer) {
  Module& osc = *area->find_module("osc");
  Module& amp = *area->find_module("amp");
  area->add_connection("osc", "out", "amp", "in");
  for (const float zoom : {1.f, 0.5f, 2.f}) {
    ShowZoom(zoom);
    area->scroll_to({});
    Settle();
    osc.move_to({100, 100});
    // Takes hold 4 units inside the corner and lets the pointer end at 204, 94, so the module has
    // to end at 200, 90 whatever the zoom.
    Do(To(*area, {104, 104}) + "mousedown 1" + To(*area, {150, 120}) + To(*area, {204, 94}));
    EXPECT_EQ(osc.position(), (Point{200, 90})) << zoom;
    // The new place is stored once, on release, and not for each step of the drag.
    EXPECT_THAT(area->TakeCalls(), IsEmpty());
    Do("mouseup 1");
    EXPECT_THAT(area->TakeCalls(), ElementsAre("moved osc"));
  }
  // The 0 0 is the corner of the screen and not of the canvas, so the pointer goes past the
  // canvas's top left, where the module must stop.
  Do(To(*area, {204, 94}) + "mousedown 1 mousemove 0 0 mouseup 1");
  EXPECT_EQ(osc.position(), (Point{1, 1}));  // it can be dragged back

  // The one that the pointer enters covers the others.
  ShowZoom(1);
  // Drops the "moved osc" that the drag to the corner has left.
  area->TakeCalls();
  amp.move_to({10, 10});
  Do(To(*area, {4, 4}) + To(*area, {osc.width() - 2, 4}) + "click 3");
  EXPECT_THAT(area->TakeCalls(), ElementsAre("menu of osc"));
}

TEST_F(PatchBayTest, OtherClicksReachWhoseTheyAre) {
  const int minute = 60'000;  // on a busy machine there may be seconds between two clicks
  // The fixture's Toolkit sets this to 0 again for the next test.
  g_object_set(gtk_settings_get_default(), "gtk-double-click-time", minute, nullptr);
  Do(To(port("osc", "freq")) + "click 2" + To(*area, {104, 104}) + "click 3" + kClick + kClick +
     To(*area, {500, 20}) + kClick + "click 2 click 3");
  // In order: the middle click on the port opens its module, the right click asks for the module's
  // menu, the first left click ends as a move, and the second counts as a double click before its
  // release ends as another move. On the empty canvas only the right click is reported.
  EXPECT_THAT(area->TakeCalls(), ElementsAre("opened osc", "menu of osc", "moved osc", "opened osc",
                                             "moved osc", "menu at 500 20"));
}

TEST_F(PatchBayTest, AnythingMayGoInTheMiddleOfAGesture) {
  const std::string gestures[] = {
      To(port("osc", "out")),                                          // hovering
      To(port("osc", "out")) + kClick,                                 // selected
      To(port("osc", "out")) + "click 3",                              // its menu is open
      To(port("osc", "out")) + "mousedown 1",                          // pressed
      To(port("osc", "out")) + "mousedown 1" + To(*area, {500, 20}),   // dragged
      To(port("osc", "out")) + "mousedown 1" + To(port("amp", "in")),  // over another
      To(port("osc", "out")) + "mousedown 1" + To(*area, {500, 20}) + "mouseup 1",  // remembered
      To(*area, {104, 104}) + "mousedown 1" + To(*area, {150, 120}),  // the module dragged
  };
  // Each ending is tried in the middle of each gesture: it takes away the port, its module, the
  // module at the other end, or just the line.
  const std::function<void()> endings[] = {
      [&] { area->find_module("osc")->remove_port("out", true); },
      [&] { area->remove_module("osc"); },
      [&] { area->remove_module("amp"); },
      [&] { area->remove_connection("osc", "out", "amp", "in"); },
  };
  // Passes over the places of both modules, releases the button, closes a menu that may be open
  // and clicks twice on a port that may be gone. Anything that still pointed to a removed item
  // would be used here. The coordinates stay right because each round puts the modules back where
  // they were.
  const std::string all_over = To(*area, {110, 130}) + To(*area, {320, 230}) +
                               " mouseup 1 key Escape" + To(port("amp", "gain")) + kClick + kClick;
  for (const std::string& gesture : gestures) {
    for (const auto& end : endings) {
      area->add_connection("osc", "out", "amp", "in");
      Do(gesture);
      end();
      Do(all_over);
      // Whichever modules the ending has left are removed too, so that the next round starts with
      // new ones.
      for (const char* name : {"osc", "amp"}) {
        if (area->find_module(name)) area->remove_module(name);
      }
      area->TakeCalls();
      Add("osc", {100, 100}, {"freq", "out"});
      Add("amp", {300, 200}, {"in", "gain", "out"});
      Settle();
      // The next gesture starts afresh.
      Do(To(port("osc", "out")) + kClick + To(port("amp", "in")) + kClick);
      // Hearing "connect" and not "disconnect" also shows that no line of the old ports has
      // survived.
      EXPECT_THAT(area->TakeCalls(), ElementsAre("connect osc:out amp:in"));
    }
  }
  Do(To(port("osc", "out")) + "click 3");
  // Here the whole canvas goes while its port's menu is open. There is nothing left to ask, so the
  // test is that the pointer can go on without a crash.
  area.reset();
  Do("mousemove 100 100 click 1");
}

TEST_F(PatchBayTest, LinesJoinTwoPortsOnceAndFollowThem) {
  Port& out = port("osc", "out");
  Port& in = port("amp", "in");
  ASSERT_TRUE(area->add_connection(out, in));
  // The other way round is the same connection, so it is refused.
  EXPECT_FALSE(area->add_connection(in, out));
  EXPECT_FALSE(area->remove_connection("osc", "freq", "amp", "in"));

  const auto ends = [&] {
    GnomeCanvasPoints* points;
    // Reading the property hands over a copy, which has to be freed. Its coordinates are flat: x
    // and y of the start, then x and y of the end.
    g_object_get(out.connections()[0]->gobj(), "points", &points, nullptr);
    const std::array<Point, 2> ends = {Point{points->coords[0], points->coords[1]},
                                       Point{points->coords[2], points->coords[3]}};
    gnome_canvas_points_free(points);
    return ends;
  };
  area->find_module("osc")->move_to({50, 60});
  // The longer name widens the whole module and so shifts the output at its right edge; the line
  // has to follow that as well as the move.
  port("osc", "freq").set_name("a longer frequency");
  const Module& osc = *area->find_module("osc");
  const Point start{osc.width(), out.position().y + out.height() / 2}, end{0, in.height() / 2};
  EXPECT_EQ(ends()[0], osc.position() + start);
  EXPECT_EQ(ends()[1], in.module().position() + in.position() + end);

  EXPECT_TRUE(area->remove_connection("osc", "out", "amp", "in"));
  EXPECT_THAT(out.connections(), IsEmpty());
}

TEST_F(PatchBayTest, NamesAreFoundOrReported) {
  Module& osc = *area->find_module("osc");
  Module& amp = *area->find_module("amp");
  testing::internal::CaptureStderr();
  // Names are matched with their case, so "Out" isn't "out".
  EXPECT_FALSE(area->find_port("osc", "Out"));
  // One missing port gives two lines: one from the lookup and one from the attempt to connect.
  EXPECT_FALSE(area->add_connection("osc", "out", "amp", "none"));
  area->remove_module("none");
  area->rename_module("none", "osc");
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[PatchBayArea::find_port] Failed to find port osc:Out\n"
            "[PatchBayArea::find_port] Failed to find port amp:none\n"
            "Unable to find port amp:none to make connection.\n"
            "[PatchBayArea::remove_module] Unable to find module!\n"
            "[PatchBayArea::rename_module] Failed to find module none\n");

  area->rename_module("osc", "amp");  // the name is taken for as long as the other is there
  EXPECT_EQ(area->find_module("amp"), &amp);
  EXPECT_FALSE(area->find_module("osc"));
  // Removes the module that had the name first, which brings the renamed one to light. The
  // reference amp must not be followed after this.
  area->remove_module("amp");
  EXPECT_EQ(area->find_module("amp"), &osc);
}

}  // namespace
