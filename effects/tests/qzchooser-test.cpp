/*
 * Drives the operator's settings and the chooser as a user would: widgets are found by their
 * object names, changed, and compared with what they show and what the operator holds. Knobs gives
 * the settings whatever values and bounds a test wants. What is typed or slid stays in the widgets
 * until update_results() hands it to the operator, so the tests call that before they read a
 * changed parameter back.
 */
#include <gmock/gmock.h>

#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QSlider>
#include <QTabWidget>
#include <cfloat>

#include "qzchainoperatorinput.h"
#include "qzoperatorconfiguration.h"

using testing::ElementsAre;

namespace {

/// An operator with any parameters.
class Knobs : public QZEmptyChainOperator {
 public:
  struct Knob {
    float value;
    PARAMETER_INFO info;
  };
  Knobs(std::initializer_list<Knob> knobs) : knobs_(knobs) {}

  std::string parameter_names() const override {
    std::string names;
    for (size_t i = 0; i < knobs_.size(); ++i) names += "knob,";
    return names;
  }
  // Parameters count from 1, knobs_ from 0.
  void set_parameter(int param, float value) override { knobs_[param - 1].value = value; }
  float get_parameter(int param) const override { return knobs_[param - 1].value; }
  void describe_parameter(int param, PARAMETER_INFO* info) const override {
    *info = knobs_[param - 1].info;
  }

 private:
  std::vector<Knob> knobs_;
};

using Info = OPERATOR::PARAMETER_INFO;

// Throws instead of answering null, so that a renamed widget fails the test by name and doesn't
// crash it.
template <typename Widget>
Widget* Find(const QWidget& window, const char* name) {
  auto* widget = window.findChild<Widget*>(name);
  if (!widget) throw std::runtime_error(std::string("no ") + name);
  return widget;
}

Info Default(float value) {
  Info info;
  info.default_value = value;
  return info;
}

Info Between(float lower, float upper) {
  Info info;
  info.bounded_below = info.bounded_above = true;
  info.lower_bound = lower;
  info.upper_bound = upper;
  return info;
}

TEST(OperatorConfiguration, SlidersCoverTheParametersRange) {
  Info whole = Between(0, 8), toggled = Default(7);
  whole.integer = toggled.toggled = true;
  // A position is the value in hundredths, or in units for an integer. Without bounds the range
  // spans 0 to three times the default, and its upper end is at least 1: 2 gives 0 to 600, -2
  // gives -600 to 100. A toggle goes from 0 to 1 whatever its default, here 7. A value out of
  // bounds, such as 5 in 0.5 to 1, puts the slider at the end, and 1e30 stops at 1000000000.
  const struct {
    float value;
    Info info;
    int begin, end, position;
    const char* range;
  } cases[] = {
      {2, Default(2), 0, 600, 200, "[0 -> 6]"},
      {-2, Default(-2), -600, 100, -200, "[-6 -> 1]"},
      {0, Default(0), 0, 100, 0, "[0 -> 1]"},
      {5, Between(0.5, 1), 50, 100, 100, "[0.5 -> 1]"},
      {3, whole, 0, 8, 3, "[0 -> 8]"},
      {1, toggled, 0, 100, 100, "[0 -> 1]"},
      {1e30f, Default(1e30f), 0, 1000000000, 1000000000, "[0 -> 3e+30]"},
  };
  for (const auto& expected : cases) {
    SCOPED_TRACE(expected.range);
    Knobs knobs{{expected.value, expected.info}};
    const QZOperatorConfiguration shown(&knobs, nullptr, "");
    const auto* slider = Find<QSlider>(shown, "slider1");
    EXPECT_EQ(slider->minimum(), expected.begin);
    EXPECT_EQ(slider->maximum(), expected.end);
    EXPECT_EQ(slider->value(), expected.position);
    EXPECT_EQ(Find<QLabel>(shown, "range1")->text().toStdString(), expected.range);
  }
}

TEST(OperatorConfiguration, ASliderChangesItsOwnValueOnly) {
  // 0.001 is less than a slider step of 0.01: were it read back from its slider, it would become
  // 0.
  Knobs knobs{{0.001f, {}}, {0.5f, {}}};
  QZOperatorConfiguration shown(&knobs, nullptr, "");
  int changes = 0;
  QObject::connect(&shown, &QZOperatorConfiguration::parameters_changed, [&] { ++changes; });
  shown.change_operator(&knobs);
  EXPECT_EQ(changes, 0);

  Find<QSlider>(shown, "slider2")->setValue(25);
  EXPECT_EQ(changes, 1);
  EXPECT_EQ(Find<QLineEdit>(shown, "value2")->text(), "0.25");
  // Sliding changes the text alone; the operator gets 0.25 with update_results().
  EXPECT_EQ(knobs.get_parameter(2), 0.5f);
  shown.update_results();
  EXPECT_EQ(knobs.get_parameter(1), 0.001f);
  EXPECT_EQ(knobs.get_parameter(2), 0.25f);

  // A smaller range moves the slider, but not the value.
  auto* upper = Find<QLineEdit>(shown, "upper2");
  upper->setText("0.1");
  Q_EMIT upper->returnPressed();
  // 10 is the new end, 0.1 in hundredths.
  EXPECT_EQ(Find<QSlider>(shown, "slider2")->value(), 10);
  EXPECT_EQ(Find<QLineEdit>(shown, "value2")->text(), "0.25");
  EXPECT_EQ(changes, 1);
}

TEST(OperatorConfiguration, ReadsWhatTheUserTypes) {
  Knobs knobs{{7, {}}};
  QZOperatorConfiguration shown(&knobs, nullptr, "");
  // A comma serves as decimal point, what is no number counts as 0, and what a float cannot hold
  // ends at FLT_MAX.
  const std::pair<const char*, float> cases[] = {{"0.5", 0.5f}, {"0,5", 0.5f}, {"-3", -3},
                                                 {"", 0},       {"loud", 0},   {"1e300", FLT_MAX}};
  for (const auto& [text, value] : cases) {
    Find<QLineEdit>(shown, "value1")->setText(text);
    shown.update_results();
    EXPECT_EQ(knobs.get_parameter(1), value) << text;
  }
}

TEST(Chooser, ShowsTheChosenOperator) {
  QZChainOperatorInput chooser(nullptr, "");
  auto* tabs = Find<QTabWidget>(chooser, "maptab");
  int changes = 0;
  QObject::connect(&chooser, &QZChainOperatorInput::operator_changed, [&] { ++changes; });
  const auto choose = [&](const char* name) {
    auto* list = Find<QListWidget>(*tabs->currentWidget(), "objlist");
    list->setCurrentItem(list->findItems(name, Qt::MatchExactly).value(0));
  };
  // Asks isHidden(), since isVisible() is false for every child of a window that was never shown.
  const auto rows = [&] {
    std::vector<std::string> names;
    for (const QLabel* label : chooser.findChildren<QLabel*>(QRegularExpression("^name\\d+$")))
      if (!label->isHidden()) names.push_back(label->text().trimmed().toStdString());
    return names;
  };
  EXPECT_EQ(chooser.current_operator().name(), "<none>");

  choose("Compressor");
  EXPECT_EQ(chooser.current_operator().name(), "Compressor");
  EXPECT_EQ(rows().size(), 2u);
  choose("Amplify");
  EXPECT_THAT(rows(), ElementsAre("1. amp-%"));
  Find<QLineEdit>(chooser, "value1")->setText("150");
  chooser.update_results();
  EXPECT_EQ(chooser.current_operator().get_parameter(1), 150);

  // Each page has a choice of its own, which begins anew when the user comes back to it.
  tabs->setCurrentIndex(1);
  EXPECT_EQ(chooser.current_operator().name(), "<none>");
  EXPECT_TRUE(rows().empty());
  tabs->setCurrentIndex(0);
  EXPECT_EQ(chooser.current_operator().name(), "Amplify");
  // Back at the start value: the 150 typed before is not kept.
  EXPECT_EQ(chooser.current_operator().get_parameter(1), 100);
  choose("<none>");
  EXPECT_EQ(chooser.current_operator().name(), "<none>");
  // Three choices and two changes of page; typing 150 without Return adds nothing.
  EXPECT_EQ(changes, 5);
}

}  // namespace
