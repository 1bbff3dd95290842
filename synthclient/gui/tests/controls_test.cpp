// The controls of nodes and patches, under the user's hands and the engine's.
#include <gmock/gmock.h>
#include <gtkmm/radiobutton.h>

#include "basics/number_text.h"
#include "synthclient/gui/control_groups.hh"
#include "synthclient/gui/control_panel.hh"
#include "synthclient/gui/node_control_window.hh"
#include "synthclient/gui/patch_window.hh"
#include "synthclient/gui/pelo_port.hh"
#include "synthclient/gui/tests/client.h"
#include "synthclient/gui/tests/widgets.h"

using namespace PeloGtk;
using pointer::Do;
using pointer::kClick;
using testing::ElementsAre;
using testing::IsEmpty;
using widgets::In;
using widgets::To;

namespace {

// Builds a port model by hand, with no engine behind it. The port's own range and the user's range
// start out equal, so a later difference in user_min or user_max shows that a test has changed the
// range.
std::shared_ptr<PortModel> Port(const std::string& path, float value, float min, float max,
                                PortModel::Hint hint = PortModel::NONE) {
  auto port = std::make_shared<PortModel>();
  port->path = path;
  port->hint = hint;
  port->value = value;
  port->min = port->user_min = min;
  port->max = port->user_max = max;
  return port;
}

// The client is shared by the tests of a suite, and a derived suite gets one of its own because
// gtest runs SetUpTestSuite again for it. Requests therefore pile up from test to test unless they
// are dropped, which Show() and Sent() do.
class ControlsTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { client = new Client; }
  static void TearDownTestSuite() { delete client; }

  /// Shows a window with these controls.
  NodeControlWindow& Show(std::vector<std::shared_ptr<PortModel>> ports, uint32_t polyphony = 1) {
    auto node = std::make_shared<NodeModel>("/synth/lfo");
    node->ports = std::move(ports);
    node->set_polyphonic(polyphony > 1);
    // The new window replaces that of an earlier Show() in the same test, so references to the old
    // window or its widgets must not be used after this.
    window = std::make_unique<NodeControlWindow>(node, polyphony);
    window->show();
    // The pointer gestures go to real windows on the screen, so the window has to be there before
    // a test may click.
    client->Await([&] { return window->get_window()->is_viewable(); });
    pointer::Settle();
    // Whatever was requested while the window opened is dropped, so that Sent() reports only what
    // the test caused.
    client->engine.forget_requests();
    return *window;
  }

  /// What the engine was told, up to a request that the test makes itself.
  static std::vector<std::string> Sent() {
    // The request serves as an end mark. Once the engine has it, the requests made before it have
    // arrived too, so a test can show that nothing was sent without waiting for a fixed time.
    program.controller->disconnect_all("END");
    EXPECT_TRUE(client->engine.wait_for("/pelo/synth/disconnect_all END"));
    std::vector<std::string> texts;
    for (const auto& request : client->engine.requests()) texts.push_back(request.text);
    // Takes the end mark off again. This relies on nothing having been requested after it.
    texts.pop_back();
    client->engine.forget_requests();
    return texts;
  }

  static inline Client* client;
  std::unique_ptr<NodeControlWindow> window;
};

// The number entries of a slider group, found by their order: minimum, maximum, value. The group
// must hold at least three, as the indexing is unchecked, and it must outlive this object, which
// only refers to its widgets.
struct Entries {
  explicit Entries(Gtk::Widget& slider_group)
      : all(In<NumberEntry>(slider_group)), min(*all[0]), max(*all[1]), value(*all[2]) {}
  // Has to be declared before the references, since members are initialised in this order and the
  // references are taken from it.
  std::vector<NumberEntry*> all;
  NumberEntry &min, &max, &value;
};

TEST_F(ControlsTest, WhatTheUserTypesIsSentOnce) {
  const auto rate = Port("/synth/lfo/Rate", 2, 0, 100);
  const auto shape = Port("/synth/lfo/Shape", 3, 0, 9, PortModel::INTEGER);
  const auto restart = Port("/synth/lfo/Restart", 0.5, 0, 1, PortModel::TOGGLE);
  NodeControlWindow& window = Show({rate, shape, restart});
  const auto groups = In<ControlGroup>(window);
  ASSERT_EQ(groups.size(), 3u);
  const Entries entries(*groups[0]);
  Gtk::HScale& slider = *In<Gtk::HScale>(window).at(0);

  // Return is what commits the text. The result is what that one entry caused, because Sent()
  // empties the list on the way out.
  const auto type = [](Gtk::Widget& entry, const std::string& text) {
    widgets::Type(entry, text);
    Do("key Return");
    return Sent();
  };
  EXPECT_THAT(type(entries.value, "7.5"),
              ElementsAre("/pelo/synth/set_port_value /synth/lfo/Rate 7.500000"));
  EXPECT_EQ(slider.get_value(), 7.5);
  // 150 lies above the maximum of 100, so the range is widened to hold it, and the range goes out
  // before the value. Both ends are sent although only one has moved.
  EXPECT_THAT(type(entries.value, "150"),
              ElementsAre("/pelo/metadata/set /synth/lfo/Rate user-min 0.000000",
                          "/pelo/metadata/set /synth/lfo/Rate user-max 150.000000",
                          "/pelo/synth/set_port_value /synth/lfo/Rate 150.000000"));
  EXPECT_EQ(slider.get_value(), 150);
  // The value of 150 still fits between -2.5 and 150, so this time the range is sent alone.
  EXPECT_THAT(type(entries.min, "-2.5"),
              ElementsAre("/pelo/metadata/set /synth/lfo/Rate user-min -2.500000",
                          "/pelo/metadata/set /synth/lfo/Rate user-max 150.000000"));
  EXPECT_EQ(rate->user_min, -2.5);
  EXPECT_EQ(rate->value, 150);
  // Text that is no number sends nothing, and the entry goes back to the value it had.
  EXPECT_THAT(type(entries.value, "q"), IsEmpty());
  EXPECT_EQ(entries.value.get_text(), "150.00000");

  // The click gives the entry the focus, and one step of an integer port is 1, which takes 3 to 4.
  Do(To(*In<NumberEntry>(*groups[1]).at(0), 0.1) + kClick + "key Up");
  EXPECT_THAT(Sent(), ElementsAre("/pelo/synth/set_port_value /synth/lfo/Shape 4.000000"));
  Gtk::CheckButton& button = *In<Gtk::CheckButton>(*groups[2]).at(0);
  // The value is 0.5, so a toggle counts as on without being exactly 1.
  EXPECT_TRUE(button.get_active());
  Do(To(button) + kClick);
  EXPECT_THAT(Sent(), ElementsAre("/pelo/synth/set_port_value /synth/lfo/Restart 0.000000"));

  // The engine has moved on meanwhile, so the same choice is news to it.
  window.panel().set_value("/synth/lfo/Restart", 1);
  Do(To(button) + kClick);
  EXPECT_THAT(Sent(), ElementsAre("/pelo/synth/set_port_value /synth/lfo/Restart 0.000000"));
}

TEST_F(ControlsTest, ASliderSendsWhereItIsDraggedAndStaysInTheUsersHand) {
  const std::string path = "/synth/lfo/Rate";
  const auto rate = Port(path, 2, 0, 100);
  NodeControlWindow& window = Show({rate});
  Gtk::HScale& slider = *In<Gtk::HScale>(window).at(0);
  // A value of 2 out of 100 puts the knob close to the left end, which is where the button is
  // pressed. It stays down through the moves that follow.
  Do(To(slider, 0.05) + "mousedown 1");
  Do(To(slider, 0.2));
  Do(To(slider, 0.5));
  const float chosen = rate->value;
  // The position in pixels gives the value only roughly. The exact one is taken from the model and
  // compared with the last request.
  EXPECT_NEAR(chosen, 50, 10);
  const auto sent = Sent();
  EXPECT_EQ(sent.back(), "/pelo/synth/set_port_value " + path + " " + NumberText(chosen, 6));
  // No two neighbouring requests are equal, so a value is not sent twice in a row.
  EXPECT_EQ(std::ranges::adjacent_find(sent), sent.end());

  window.panel().set_value(path, 7);  // was under way when the user took the slider
  EXPECT_FLOAT_EQ(slider.get_value(), chosen);
  Do("mouseup 1");
  // With the button released, the slider follows the engine again.
  window.panel().set_value(path, 8);
  EXPECT_EQ(slider.get_value(), 8);
}

TEST_F(ControlsTest, KeysMoveASliderInRoundSteps) {
  // The page is what one press of Next should add, and steps is how many presses of Down should
  // take it back. For -12 to 12 the page is 2 and two steps of 1 undo it; for 0 to 1 it is 0.1 and
  // ten steps of 0.01.
  const struct {
    float min, max, page;
    int steps;
  } kCases[] = {
      {0, 1, 0.1, 10}, {0, 10, 1, 10}, {-3, 3, 0.5, 10}, {-12, 12, 2, 2}, {0, 127, 10, 10}};
  for (const auto& [min, max, page, steps] : kCases) {
    SCOPED_TRACE(max);
    const auto port = Port("/synth/lfo/Octave", min, min, max);
    NodeControlWindow& window = Show({port});
    Gtk::HScale& slider = *In<Gtk::HScale>(window).at(0);
    slider.grab_focus();
    Do(To(slider) + "key Next");  // as far as a click beside the knob
    // The comparison is exact on purpose: the value must be the round number itself, not one near
    // it.
    EXPECT_EQ(port->value, min + page);
    for (int i = 0; i < steps + 3; i++) {  // a held key: no release between them
      // Runs the key binding directly, as an event made by a press and release would end the
      // repetition.
      gtk_bindings_activate(GTK_OBJECT(Entries(window).value.gobj()), GDK_KEY_Down,
                            GdkModifierType());
    }
    // Three presses more than needed were made, and they stop at the minimum. Unlike a typed
    // number, a key does not widen the range, so user_min stays as well.
    EXPECT_EQ(port->value, min);
    EXPECT_EQ(port->user_min, min);
  }

  const auto gain = Port("/synth/amp/Gain", 1, 0, 0);  // The slider's range is our own.
  const Entries entries(Show({gain}));
  entries.value.grab_focus();
  Do("key Up");
  EXPECT_GT(gain->value, 1);
  Do("key ctrl+Prior");  // to the end, but there is none
  EXPECT_LT(gain->value, 1.1);
  // In the entry, Next goes down. Twelve pages are more than enough to reach 0, where the value
  // stops even without a range from the port.
  Do("key --delay 0 --repeat 12 Next");
  EXPECT_EQ(gain->value, 0);
  widgets::Type(entries.max, "1.05");  // Now it is the user's, in all panels.
  Do("key Return");
  // A new window on the same model. It knows the limit of 1.05 because that is kept in the port,
  // not in the panel where it was typed.
  Entries(Show({gain})).value.grab_focus();
  Do("key --delay 0 --repeat 12 Prior");
  EXPECT_EQ(gain->value, 1.05f);
}

TEST_F(ControlsTest, KeysReachAllOfALongPanelAndCloseIt) {
  std::vector<std::shared_ptr<PortModel>> ports;
  for (int i = 0; i < 40; i++) {
    ports.push_back(Port("/synth/lfo/" + std::to_string(i), 0, 0, 1, PortModel::TOGGLE));
  }
  NodeControlWindow& window = Show(ports);
  Gtk::CheckButton& last = *In<Gtk::CheckButton>(*In<ControlGroup>(window).back()).at(0);
  // The lower edge of the last button in the window's coordinates. It is computed anew at each
  // call, since scrolling moves it.
  const auto bottom = [&] {
    int x, y;
    last.translate_coordinates(window, 0, last.get_height(), x, y);
    return y;
  };
  // Without this the test would prove nothing: the last button has to start out below the visible
  // part.
  EXPECT_GT(bottom(), window.get_height());
  std::string tabs;
  // 39 tabs lead from the first of 40 buttons to the last.
  for (int i = 1; i < 40; i++) tabs += " Tab";
  Do(To(window) + "key --delay 0" + tabs);
  EXPECT_TRUE(last.has_focus());
  EXPECT_LE(bottom(), window.get_height());
  Do("key Escape");
  EXPECT_FALSE(window.get_visible());
}

TEST_F(ControlsTest, WhatTheEngineSaysIsShownAndNotSentBack) {
  // The name holds characters that are special in Pango markup, and the label must show them as
  // they are.
  const auto rate = Port("/synth/lfo/Rate <Hz> & more", 2, 0, 100);
  const auto shape = Port("/synth/lfo/Shape", 3, 0, 9, PortModel::INTEGER);
  const auto restart = Port("/synth/lfo/Restart", 0, 0, 1, PortModel::TOGGLE);
  NodeControlWindow& window = Show({rate, shape, restart});
  ControlPanel& panel = window.panel();
  const auto groups = In<ControlGroup>(window);
  const Entries entries(*groups[0]);
  Gtk::HScale& slider = *In<Gtk::HScale>(window).at(0);
  EXPECT_EQ(In<Gtk::Label>(*groups[0]).at(0)->get_text(), "Rate <Hz> & more");

  panel.set_value(rate->path, 70);
  // The slider can only show 50, but the model keeps 70. That is why the slider returns to 70 once
  // the maximum is raised to 200000.
  panel.set_range_max(rate->path, 50);  // less than the value, which stays
  EXPECT_EQ(rate->value, 70);
  EXPECT_EQ(slider.get_value(), 50);
  panel.set_range_min(rate->path, 60);  // no range at all
  EXPECT_EQ(entries.min.get_text(), "60.00000");
  panel.set_range_max(rate->path, 200000);
  EXPECT_EQ(entries.max.get_text(), "200000.00000");
  EXPECT_EQ(slider.get_value(), 70);
  panel.set_value(shape->path, 5);
  panel.set_value(restart->path, 0.5);
  EXPECT_EQ(In<NumberEntry>(*groups[1]).at(0)->get_text(), "5");
  EXPECT_TRUE(In<Gtk::CheckButton>(*groups[2]).at(0)->get_active());

  panel.disable_port(rate->path);
  EXPECT_FALSE(slider.is_sensitive());
  panel.enable_port(rate->path);
  EXPECT_TRUE(slider.is_sensitive());
  // Nothing so far came from the user, so nothing may go back to the engine, or the two could
  // answer each other without end.
  EXPECT_THAT(Sent(), IsEmpty());

  panel.rename_port(rate->path, "/synth/lfo/Speed");
  EXPECT_EQ(In<Gtk::Label>(*groups[0]).at(0)->get_text(), "Speed");
  panel.remove_port(rate->path);
  // This port already has its controls, so adding it again makes no second group: three less the
  // removed one leaves two.
  panel.add_port(shape);
  EXPECT_EQ(In<ControlGroup>(window).size(), 2u);
}

TEST_F(ControlsTest, WhatTheEngineSaysLeavesTheUsersTypingAlone) {
  const auto rate = Port("/synth/lfo/Rate", 2, 0, 100);
  NodeControlWindow& window = Show({rate});
  const Entries entries(*In<ControlGroup>(window).at(0));
  const auto engine_says = [&](float value) { window.panel().set_value(rate->path, value); };
  // Typed but not yet committed. The value that arrives next must update its own entry without
  // disturbing this one.
  widgets::Type(entries.max, "200");
  engine_says(7);
  Do("key Return");
  EXPECT_EQ(rate->user_max, 200);
  EXPECT_EQ(entries.value.get_text(), "7.00000");
  widgets::Type(entries.value, "7");
  engine_says(8);
  EXPECT_EQ(entries.value.get_text(), "7");
  // Drops the requests made for the new maximum, leaving only what the next Return sends.
  Sent();
  // The typed 7 was the current value when typing began, but the engine has since said 8, so it is
  // a change and has to be sent.
  Do("key Return");
  EXPECT_THAT(Sent(), ElementsAre("/pelo/synth/set_port_value /synth/lfo/Rate 7.000000"));
}

// These values do not survive being shown: five decimals cannot hold 0.0000123, and an integer
// entry cannot hold 3.7. Writing the shown text back when an entry loses the focus would alter
// them.
TEST_F(ControlsTest, LookingAtControlsChangesNothing) {
  const auto large = Port("/synth/lfo/Large", 150000, 0, 192000);
  const auto small = Port("/synth/lfo/Small", 0.0000123f, 0.000001f, 1);
  const auto whole = Port("/synth/lfo/Whole", 3.7, 0, 9, PortModel::INTEGER);
  const auto none = Port("/synth/lfo/None", 0, 0, 0);
  NodeControlWindow& window = Show({large, small, whole, none});
  Do(To(window, 0.99) + "key --delay 0 --repeat 40 Tab");
  // Buttons 4 and 5 are the mouse wheel. Turning it over a control must not change its value.
  for (Gtk::Widget* widget : In<Gtk::Widget>(window)) {
    Do(To(*widget) + "mousedown 5 mouseup 5 mousedown 4 mouseup 4");
  }
  EXPECT_THAT(Sent(), IsEmpty());
  EXPECT_EQ(large->value, 150000);
  EXPECT_EQ(large->user_max, 192000);
  EXPECT_EQ(small->value, 0.0000123f);
  EXPECT_EQ(small->user_min, 0.000001f);
  EXPECT_EQ(whole->value, 3.7f);
  // A port with the empty range 0 to 0 is given a maximum of 1, and the engine is not told.
  EXPECT_EQ(none->user_max, 1);
}

/// A patch with a control of its own, which two panels show: its own window's and the main one's.
class PatchControlsTest : public ControlsTest {
 protected:
  // Builds the patch by way of the engine, waiting after each message because the client handles
  // them later, from its main loop. The order matters: the port needs its patch, and the sliders
  // need the port.
  void SetUp() override {
    program.controller->create_patch(std::make_shared<PatchModel>("/synth", 4));
    ASSERT_TRUE(client->Await([] {
      const PatchController* patch = program.app->patch_controller("/synth");
      return patch && patch->model()->enabled;
    }));
    client->engine.notify("/pelo/new_port",
                          {"/synth/Volume", "CONTROL", "INPUT", "NONE", 0.5f, 0.f, 1.f});
    ASSERT_TRUE(client->Await([] { return program.app->port("/synth/Volume"); }));
    PatchController& patch = *program.app->patch_controller("/synth");
    volume = program.app->port("/synth/Volume")->model();
    patch.window()->hide();
    patch.control_window()->move(400, 300);
    patch.control_window()->show();
    // A fixed place on the screen. Choosing the patch there makes the main window show its
    // controls, without which main_slider could not be found.
    Do(" mousemove 60 65" + kClick);  // the first row of the tree
    pointer::Settle();
    slider = In<Gtk::HScale>(*patch.control_window()).at(0);
    main_slider = In<Gtk::HScale>(program.app->main_window()).at(0);
    client->engine.forget_requests();
  }
  // Waits until the patch is really gone, so that the next test can create one with the same path.
  // It also checks that the main window has dropped the controls.
  void TearDown() override {
    client->engine.destroy_patch("/synth");
    EXPECT_TRUE(client->Await([] { return !program.app->patch_controller("/synth"); }));
    EXPECT_THAT(In<Gtk::HScale>(program.app->main_window()), IsEmpty());
  }

  std::shared_ptr<PortModel> volume;
  // Owned by the two windows, and dangling once the patch is destroyed. SetUp() finds them anew.
  Gtk::HScale *slider, *main_slider;
};

TEST_F(PatchControlsTest, BothPanelsOfAPatchShowTheSame) {
  Do(To(*slider) + "mousedown 1" + To(*slider, 0.8) + "mouseup 1");
  EXPECT_GT(volume->value, 0.6);
  EXPECT_FLOAT_EQ(main_slider->get_value(), volume->value);
  // Two parents up from a slider is the group that holds its entries as well.
  const Entries entries(*main_slider->get_parent()->get_parent());
  widgets::Type(entries.max, "2");
  Do("key Return");
  EXPECT_EQ(slider->get_adjustment()->get_upper(), 2);
}

TEST_F(PatchControlsTest, VoicesAreSetTogetherOrAlone) {
  const auto type = [&](const std::string& value) {
    widgets::Type(Entries(*slider->get_parent()->get_parent()).value, value);
    Do("key Return");
    return Sent();
  };
  EXPECT_THAT(type("0.25"), ElementsAre("/pelo/synth/set_port_value /synth/Volume 0.250000"));
  // The second radio button chooses a single voice, and the spin button then says which. From here
  // on the request carries the voice number between path and value.
  Do(To(*In<Gtk::RadioButton>(*slider->get_toplevel()).at(1)) + kClick);
  widgets::Type(*In<Gtk::SpinButton>(*slider->get_toplevel()).back(), "3");
  EXPECT_THAT(type("0.75"), ElementsAre("/pelo/synth/set_port_value /synth/Volume 3 0.750000"));
}

TEST_F(PatchControlsTest, AHeldSliderIgnoresTheEngineUntilItGoes) {
  const auto engine_says = [&](float value) {
    client->engine.notify("/pelo/control_change", {"/synth/Volume", value});
    // The plugin message is an end mark in the other direction. Once the list has grown, the
    // control change sent before it has been handled, even if it was ignored. Using the current
    // count in the name makes the plugin a new one each time.
    const size_t plugins = program.app->plugins().size();
    client->engine.notify("/pelo/plugin", {"a.so", std::to_string(plugins), "A", "LADSPA"});
    EXPECT_TRUE(client->Await([&] { return program.app->plugins().size() > plugins; }));
  };
  Do(To(*slider) + "mousedown 1");
  const float chosen = volume->value;
  engine_says(0.1);
  EXPECT_EQ(volume->value, chosen);
  // The port goes while its slider is held, and the button is released only afterwards. The new
  // port has the same path and must not be taken for one still held. SetUp() also leaves a patch
  // for the TearDown() that gtest calls at the end.
  TearDown();
  Do("mouseup 1");
  SetUp();
  engine_says(0.1);
  EXPECT_FLOAT_EQ(volume->value, 0.1);
}

}  // namespace
