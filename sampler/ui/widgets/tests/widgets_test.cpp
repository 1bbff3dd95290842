// The controls under the hand.

#include "sampler/ui/widgets.h"

#include <gmock/gmock.h>

#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "desk.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

/// One widget in a window, and what it said.
class Controls : public testing::Test {
 protected:
  ~Controls() override {
    InGtk([this] { gtk_widget_destroy(window_); });
  }

  /// Builds it in the GTK thread, 300 pixels wide, above a button that can take the focus.
  GtkWidget* Place(const std::function<GtkWidget*()>& make) {
    InGtk([&] {
      window_ = gtk_window_new(GTK_WINDOW_TOPLEVEL);
      // The wide spacing leaves room to drag below the widget without reaching the other button.
      GtkWidget* const rows = gtk_vbox_new(false, 100);
      gtk_container_add(GTK_CONTAINER(window_), rows);
      widget_ = make();
      gtk_widget_set_size_request(widget_, 300, -1);
      gtk_container_add(GTK_CONTAINER(rows), widget_);
      gtk_container_add(GTK_CONTAINER(rows), gtk_button_new_with_label("Elsewhere"));
    });
    Show(window_);
    return widget_;
  }

  GtkWidget *window_ = nullptr, *widget_ = nullptr;
};

class FanSlider : public Controls {
 protected:
  FanSlider() {
    Place([this] {
      GtkWidget* const slider = fan_slider_new(0.5, 0, 1, 0.1);
      on(slider, "value-changed", [this] { ++changes_; });
      return slider;
    });
  }
  double value() {
    return Ask([this] { return fan_slider_get_value(widget_); });
  }
  void set(double value) {
    InGtk([=, this] { fan_slider_set_value(widget_, value); });
  }

  // The way that makes a tenth of the range in this slider of 300 pixels.
  static constexpr int kTenth = 29;  // pixels
  int changes_ = 0;
};

TEST_F(FanSlider, FollowsTheMouse) {
  Click(widget_, 153);  // on the handle: it doesn't jump
  EXPECT_EQ(value(), 0.5);
  Click(widget_, 299);
  EXPECT_EQ(value(), 1);
  Click(widget_, 5);
  EXPECT_EQ(value(), 0);
  // The click on the handle changed nothing, so only the other two count.
  EXPECT_EQ(changes_, 2);
  // Goes to three tenths and back to two: the value follows the pointer rather than its farthest
  // point.
  Do(To(widget_, 5) + "mousedown 1 " + To(widget_, 5 + 3 * kTenth) + To(widget_, 5 + 2 * kTenth) +
     "mouseup 1");
  EXPECT_NEAR(value(), 0.2, 0.01);
}

TEST_F(FanSlider, GetsFinerWithTheDistance) {
  const int far = 24 + 12 + 90;  // where a pixel counts for a quarter
  // Moves straight down first, which leaves the value at 0.5. Then 4 * 29 pixels to the right
  // count for a quarter, which is one tenth.
  Do(To(widget_, 150) + "mousedown 1 " + To(widget_, 150, 30) + To(widget_, 150, far - 1) +
     To(widget_, 150, far) + To(widget_, 150 + 4 * kTenth, far) + "mouseup 1");
  EXPECT_NEAR(value(), 0.6, 0.01);
}

TEST_F(FanSlider, ObeysTheHandBeforeTheProgram) {
  Do(To(widget_, 150) + "mousedown 1");
  set(0.9);
  EXPECT_EQ(value(), 0.5);
  Do("mouseup 1");
  set(0.9);
  EXPECT_EQ(value(), 0.9);
  // Neither call by the program may reach the listeners.
  EXPECT_EQ(changes_, 0);

  // What takes the slider away ends the drag, too.
  Do(To(widget_, 150, 12) + "mousedown 1");
  // The mouse button is still down here, yet the program may set the value again.
  InGtk([this] { gtk_widget_set_sensitive(widget_, false); });
  set(0.3);
  EXPECT_EQ(value(), 0.3);
  // The mouse outlives the test, so its button has to be released for the next one.
  Do("mouseup 1");
}

TEST_F(FanSlider, StepsToRoundNumbers) {
  // Each key goes on from the value before it. Right leads from 0.437 to the next multiple, 0.5;
  // Left at 0 stays there; and a page is a single step, since a tenth of the ten steps is 1.
  const std::vector<std::pair<const char*, double>> kSteps = {
      {"key Right", 0.5}, {"key Up", 0.6}, {"key Left", 0.5}, {"key Home", 0},
      {"key Left", 0},    {"key End", 1},  {"key Next", 0.9}};
  set(0.437f);
  InGtk([this] { gtk_widget_grab_focus(widget_); });
  for (const auto& [key, expected] : kSteps) {
    Do(key);
    EXPECT_NEAR(value(), expected, 1e-9) << key;
  }
  // X reports the wheel as buttons 4 and 5: one step up from 0.9 and two down make 0.8.
  Do(To(widget_) + "click 4 click 5 click 5");
  EXPECT_NEAR(value(), 0.8, 1e-9);
}

TEST_F(Controls, ASliderFindsItsMiddleAgain) {
  Place([] { return fan_slider_new(0.8, -1, 1, 0.1); });
  Click(widget_, 149);
  // Exactly 0, not just close to it.
  EXPECT_EQ(Ask([this] { return fan_slider_get_value(widget_); }), 0);
}

class SliderButton : public Controls {
 protected:
  SliderButton() {
    Place([this] {
      GtkWidget* const button = slider_button_new(12, -48, 48, 0.1, 1, "", "Semitones");
      on(button, "value-changed", [this] { ++changes_; });
      return button;
    });
  }
  double value() {
    return Ask([this] { return slider_button_get_value(widget_); });
  }
  void set(double value) {
    InGtk([=, this] { slider_button_set_value(widget_, value); });
  }
  int changes_ = 0;
};

TEST_F(SliderButton, TakesTypedNumbers) {
  // The cases build on each other: "high" can't be read and Escape rejects the 5, so both keep the
  // 48 to which 1000 was limited. Tab accepts the number by leaving the entry.
  const std::tuple<const char*, const char*, double> kCases[] = {
      {"7", "Return", 7},     {"-3.25", "Return", -3.2}, {"2,5", "Return", 2.5},
      {"1000", "Return", 48}, {"high", "Return", 48},    {"5", "Escape", 48},
      {"5", "Tab", 5},
  };
  for (const auto& [text, end, expected] : kCases) {
    Click(widget_);
    // The two dashes keep xdotool from taking -3.25 for an option.
    Do("type -- " + std::string(text));
    Do(std::string("key ") + end);
    EXPECT_NEAR(value(), expected, 1e-9) << text;
  }
  // By keys alone; the first digit takes the place of the old number.
  Do("key shift+Tab 1 2 Return Up");
  // Tab had moved the focus to the button below, so shift+Tab comes first. Return accepts 12 and
  // Up adds a tenth.
  EXPECT_NEAR(value(), 12.1, 1e-9);
  Click(widget_);
  // The first Down accepts 7 and already steps to 6.9; the second reaches the button itself.
  Do("key 7 Down Down");
  EXPECT_NEAR(value(), 6.8, 1e-9);
}

TEST_F(SliderButton, IsReplacedAfterADoubleClick) {
  // Only the first case is a double click: the number stays selected and 3 replaces it. In the
  // others, the second press puts the cursor before the 2, and the 3 makes it 32.
  const struct {
    unsigned time;  // of the second press, in milliseconds
    int x;
    double expected;
  } cases[] = {{200, 0, 3}, {200, 40, 32}, {600, 0, 32}};
  // Hand-made events give exact times, which real clicks on a busy machine wouldn't. They go to
  // whatever has the focus: first the button, then the entry that has replaced it.
  const auto press = [this](unsigned time, int x) {
    GtkWidget* const focus = gtk_window_get_focus(GTK_WINDOW(window_));
    GdkEventButton event{};
    event.type = GDK_BUTTON_PRESS;
    // An entry only heeds presses in its inner text window.
    event.window =
        GTK_IS_ENTRY(focus) ? gtk_entry_get_text_window(GTK_ENTRY(focus)) : focus->window;
    event.time = time;
    event.button = 1;
    event.x_root = x;
    gtk_widget_event(focus, reinterpret_cast<GdkEvent*>(&event));
    return focus;
  };
  for (const auto& [time, x, expected] : cases) {
    set(2);
    InGtk([&] { gtk_button_clicked(GTK_BUTTON(press(0, 0))); });
    InGtk([&, time = time, x = x] { press(time, x); });  // puts the cursor before the number
    Do("key 3 Return");
    EXPECT_EQ(value(), expected) << time << " ms, " << x << " pixels";
  }
}

TEST_F(SliderButton, CountsWhileItIsDragged) {
  // 18 pixels stay below the threshold of 20. At 130 there are 10 pixels beyond it, each worth one
  // step of 0.1.
  Do(To(widget_, 100) + "mousedown 1 " + To(widget_, 118));
  EXPECT_EQ(value(), 12);
  Do(To(widget_, 130));
  EXPECT_NEAR(value(), 13, 1e-9);
  set(5);
  // At 90 the pointer is back within the threshold, and at 70 it is 10 pixels beyond it on the
  // other side. Counting starts from 12, so the 5 set in between has left no trace.
  Do(To(widget_, 90) + To(widget_, 70));
  EXPECT_NEAR(value(), 11, 1e-9);
  Do("mouseup 1");
  set(5);
  EXPECT_EQ(value(), 5);
  // The mouse was released over the button, but after a drag that must not open the entry.
  EXPECT_TRUE(Ask([this] { return !GTK_IS_ENTRY(gtk_window_get_focus(GTK_WINDOW(window_))); }));
}

class Keyboard : public Controls {
 protected:
  Keyboard() {
    Place([this] {
      scroll_ = GTK_ADJUSTMENT(gtk_adjustment_new(0, 0, 0, 0, 0, 0));
      GtkWidget* const keyboard = keyboard_new(scroll_);
      // The plus turns the lambda into a plain function pointer, which G_CALLBACK can cast.
      g_signal_connect(
          keyboard, "key-pressed",
          G_CALLBACK(+[](GtkWidget*, int key, Keyboard* test) { test->said_.push_back(key); }),
          this);
      g_signal_connect(
          keyboard, "key-released",
          G_CALLBACK(+[](GtkWidget*, int key, Keyboard* test) { test->said_.push_back(-key); }),
          this);
      return keyboard;
    });
    // Puts key 60 at the left edge. This has to wait until the keyboard is in place: with its
    // first limits, both 0, the adjustment would clamp the value to 0.
    InGtk([this] { gtk_adjustment_set_value(scroll_, 60 * KEY_WIDTH); });
  }
  /// Pressed keys since the last call, and released ones with a minus.
  std::vector<int> said() {
    return Ask([this] { return std::exchange(said_, {}); });
  }
  GtkAdjustment* scroll_;
  std::vector<int> said_;
};

TEST_F(Keyboard, PlaysWhatIsUnderTheMouse) {
  // At x 18 the upper part belongs to key 61 and the lower part to key 60; x 21 is already key 62.
  // Each key is released before the next one sounds.
  Do(To(widget_, 3, 60) + "mousedown 1 " + To(widget_, 18, 10) + To(widget_, 18, 60) +
     To(widget_, 21, 60) + "mouseup 1");
  EXPECT_THAT(said(), ElementsAre(60, -60, 61, -61, 60, -60, 62, -62));
  // Scrolled to the end, the last pixel of the 300 belongs to key 127.
  InGtk([this] { gtk_adjustment_set_value(scroll_, KEY_WIDTH * KEY_COUNT - 300); });
  Click(widget_, 299, 60);
  EXPECT_THAT(said(), ElementsAre(127, -127));
  Do("click 4");
  // One turn of the wheel moves the view by twelve keys.
  EXPECT_EQ(Ask([this] { return scroll_->value; }), KEY_WIDTH * (KEY_COUNT - 12) - 300);
}

TEST_F(Keyboard, ReleasesEveryKey) {
  const auto press = To(widget_, 3, 60) + "mousedown 1 ";
  Do(press + To(widget_, 3, 90));  // below the keys
  EXPECT_THAT(said(), ElementsAre(60, -60));
  // The button is still held from the step before, so it is released before the next press.
  Do("mouseup 1 " + press);
  InGtk([this] { gtk_widget_set_sensitive(widget_, false); });
  EXPECT_THAT(said(), ElementsAre(60, -60));
  InGtk([this] { gtk_widget_set_sensitive(widget_, true); });
  Do("mouseup 1 " + press);
  InGtk([this] { gtk_widget_hide(window_); });
  EXPECT_THAT(said(), ElementsAre(60, -60));
  Do("mouseup 1");
}

TEST_F(Keyboard, PlaysByKeys) {
  Click(widget_, 3, 60);
  // Drops what the click played; it was only there for the focus and to make 60 the current key.
  said();
  Do("keydown space key Right keyup space key Up keydown space");
  // Right moves the held note from 60 to 61. Up without space is silent and moves twelve keys on,
  // to 73.
  EXPECT_THAT(said(), ElementsAre(60, -60, 61, -61, 73));
  Do("key Tab");
  // Losing the focus releases the key although space is still down.
  EXPECT_THAT(said(), ElementsAre(-73));
  Do("keyup space");
}

TEST_F(Controls, WriteOnlyWhatTheUserChanges) {
  int written = 0, heard = 0;
  Place([&] {
    GtkWidget* const button = gtk_check_button_new();
    on_change(button, "toggled", [&] { ++written; });
    on(button, "toggled", [&] { ++heard; });
    return button;
  });
  // A change by the program reaches the handler of on() but not that of on_change().
  InGtk([this] { show_active(widget_, true); });
  EXPECT_EQ(written, 0);
  EXPECT_EQ(heard, 1);
  Click(widget_, 5);
  // An empty round through the GTK thread: the click has been handled when it returns, so the
  // counter can be read here.
  InGtk([] {});
  EXPECT_EQ(written, 1);
}

}  // namespace
