/*
 * Lets the user edit an operator's parameters in rows of fields and sliders. change_operator()
 * fills one row for each parameter, and the texts of the value fields are what update_results()
 * later writes to the operator. A moved slider first writes its value into the field; then, like
 * Return in a value field or a lost focus, it sends parameters_changed(). Sliders know whole steps
 * only, so ranges and positions are scaled by the row's scale(), and they are set with signals
 * blocked so as not to pass for the user's changes.
 */
#include "qzoperatorconfiguration.h"

#include <QEvent>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QScrollArea>
#include <QSignalBlocker>
#include <QSlider>
#include <algorithm>
#include <cfloat>

#include "base/hxu_utils.h"

namespace {

// Six significant digits are kept: 44100.123 is shown, and later read back, as 44100.1.
QString Text(float value) { return QString::number(value, 'g', 6); }

/// 0 when it doesn't hold a number. A decimal comma will do too.
float Number(const QLineEdit* field) {
  const QString text = field->text().replace(',', '.');
  // The limits are applied before the cast, because a double beyond the range of float can't be
  // converted reliably.
  return static_cast<float>(
      std::clamp<double>(hxu_string_to_double(text.toStdString()), -FLT_MAX, FLT_MAX));
}

/// Sliders work with the difference of two positions, which must be an int too.
int Position(double steps) { return static_cast<int>(std::clamp(steps, -1e9, 1e9)); }

}  // namespace

QZOperatorConfiguration::QZOperatorConfiguration(OPERATOR* shown, QWidget* parent, const char* name)
    : QZInput(parent, name) {
  auto* group = new QGroupBox(this);
  group->setObjectName("descgroup");
  description_ = new QLabel(group);
  description_->setObjectName("desc2");
  description_->setTextFormat(Qt::PlainText);
  description_->setWordWrap(true);

  // Some plug-ins have more parameters than fit on a screen.
  auto* area = new QScrollArea(group);
  area->setFrameShape(QFrame::NoFrame);
  area->setWidgetResizable(true);
  area->setFocusPolicy(Qt::NoFocus);
  auto* rows = new QWidget;
  auto* rows_layout = new QVBoxLayout(rows);
  rows_layout->setContentsMargins(0, 0, 5, 0);
  grid_ = new QGridLayout;
  grid_->setColumnStretch(2, 1);
  grid_->setVerticalSpacing(2);
  rows_layout->addLayout(grid_);
  rows_layout->addStretch(1);
  area->setWidget(rows);
  // Without this, the scrolled part would paint its own background over that of the group.
  for (QWidget* background : {area->viewport(), rows}) background->setAutoFillBackground(false);

  auto* group_layout = new QVBoxLayout(group);
  group_layout->setContentsMargins(5, 5, 5, 5);
  group_layout->addWidget(description_);
  group_layout->addWidget(area, 1);
  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins(0, 0, 0, 0);
  layout->addWidget(group);

  add_row();  // here, so that the keyboard reaches it before what comes below
  change_operator(shown);
}

// The operator must not be null. It is stored first because fill_row() reads the values through
// it. Rows are never removed: after an operator with five parameters, one with two hides rows 3 to
// 5 and keeps them for later.
void QZOperatorConfiguration::change_operator(OPERATOR* shown) {
  operator_ = shown;
  description_->setText(QString::fromStdString(shown->description()));
  const std::vector<std::string> names = hxu_get_arguments(shown->parameter_names());
  count_ = static_cast<int>(names.size());
  while (rows_.size() < names.size()) add_row();
  for (int i = 0; i < count_; ++i) fill_row(rows_[i], i + 1, names[i]);
  for (size_t i = 0; i < rows_.size(); ++i) rows_[i].set_visible(i < names.size());
}

void QZOperatorConfiguration::ROW::set_visible(bool is_visible) const {
  for (QWidget* widget : std::initializer_list<QWidget*>{name, value, slider, lower, upper, range})
    widget->setVisible(is_visible);
}

void QZOperatorConfiguration::add_row() {
  const int i = static_cast<int>(rows_.size());
  // The grid lies in the layout of the scrolled widget, which is therefore the parent of the row's
  // widgets. The constructor has to nest the layouts before it adds the first row.
  QWidget* parent = grid_->parentWidget();
  const auto add = [&](QWidget* widget, int column, const char* name) {
    widget->setObjectName(name + QString::number(i + 1));
    grid_->addWidget(widget, i, column);
  };
  const auto add_field = [&](int column, const char* name, const char* tip) {
    auto* field = new QLineEdit(parent);
    field->setFixedWidth(field->fontMetrics().averageCharWidth() * 11);
    field->setToolTip(tip);
    // The filter notices when the field loses the focus, so a value counts without Return too.
    field->installEventFilter(this);
    add(field, column, name);
    return field;
  };

  ROW row;
  row.name = new QLabel(parent);
  row.name->setTextFormat(Qt::PlainText);
  row.name->setMargin(5);
  row.name->setWordWrap(true);
  add(row.name, 0, "name");
  row.value = add_field(1, "value", "Value");
  row.slider = new QSlider(Qt::Horizontal, parent);
  row.slider->setMinimumWidth(100);
  row.slider->installEventFilter(this);
  add(row.slider, 2, "slider");
  row.lower = add_field(3, "lower", "Where the slider begins");
  row.upper = add_field(4, "upper", "Where the slider ends");
  row.range = new QLabel(parent);
  row.range->setTextFormat(Qt::PlainText);
  add(row.range, 5, "range");

  connect(row.value, &QLineEdit::returnPressed, this,
          &QZOperatorConfiguration::parameter_change_event);
  for (QLineEdit* field : {row.lower, row.upper})
    connect(field, &QLineEdit::returnPressed, this, &QZOperatorConfiguration::range_change_event);
  // The signal doesn't tell the row; slider_change_event() finds it by comparing positions.
  connect(row.slider, &QSlider::valueChanged, this, &QZOperatorConfiguration::slider_change_event);

  // The keyboard reaches the rows one after the other.
  QWidget* previous = rows_.empty() ? nullptr : rows_.back().upper;
  for (QWidget* next :
       std::initializer_list<QWidget*>{row.value, row.slider, row.lower, row.upper}) {
    if (previous) setTabOrder(previous, next);
    previous = next;
  }
  rows_.push_back(std::move(row));
}

void QZOperatorConfiguration::fill_row(ROW& row, int param, const std::string& name) {
  const QString number = QString::number(param) + ". ";
  const QString title = (number + QString::fromStdString(name)).leftJustified(12);
  row.name->setText(title);
  // Long names take two lines.
  row.name->setMinimumWidth(std::min(row.name->fontMetrics().horizontalAdvance(title) + 12, 200));
  row.value->setText(Text(operator_->get_parameter(param)));

  // The description starts out empty, with the current value as the default, so whatever
  // describe_parameter() leaves untouched still has a sensible content.
  OPERATOR::PARAMETER_INFO& info = row.info = {};
  info.default_value = operator_->get_parameter(param);
  operator_->describe_parameter(param, &info);
  const float initial = info.default_value;
  // Without bounds the range is guessed from the default: 2 gives 0 to 6, -2 gives -6 to 1, and 0
  // gives 0 to 1. Known bounds replace either end, and a switch always gets 0 to 1.
  float lower = initial >= 0 ? 0 : 3 * initial;
  float upper = initial > 0 ? 3 * initial : 1;
  if (info.bounded_below) lower = info.lower_bound;
  if (info.bounded_above) upper = info.upper_bound;
  if (info.toggled) {
    lower = 0;
    upper = 1;
  }
  row.lower->setText(Text(lower));
  row.upper->setText(Text(upper));
  row.range->setText("[" + Text(lower) + " -> " + Text(upper) + "]");

  // The range is read from the two fields just filled and uses the scale from row.info. It comes
  // before the position, which the slider would otherwise force into the old range.
  set_slider_range(row);
  set_slider_position(row, param);
}

// A range of 0 to 6 becomes 0 to 600 with steps of 6 and 60, or 0 to 6 for an integer parameter. A
// new range may push the slider to another position. That is recorded in last_position, so it
// never overwrites the value field.
void QZOperatorConfiguration::set_slider_range(ROW& row) {
  const QSignalBlocker blocker(row.slider);
  const int lower = Position(Number(row.lower) * row.scale());
  const int upper = Position(Number(row.upper) * row.scale());
  row.slider->setRange(lower, upper);
  row.slider->setSingleStep(std::max(1, (upper - lower) / 100));
  row.slider->setPageStep(std::max(1, (upper - lower) / 10));
  row.last_position = row.slider->value();
}

void QZOperatorConfiguration::set_slider_position(ROW& row, int param) {
  const QSignalBlocker blocker(row.slider);
  float value = operator_->get_parameter(param);
  // Only the slider is held within its range. With a range of 0 to 6, a value of 8 puts it at 600,
  // while the field still shows 8.
  if (value > Number(row.upper)) value = Number(row.upper);
  if (value < Number(row.lower)) value = Number(row.lower);
  row.slider->setValue(Position(value * row.scale()));
  row.last_position = row.slider->value();
}

void QZOperatorConfiguration::update_results() {
  for (int i = 0; i < count_; ++i) operator_->set_parameter(i + 1, Number(rows_[i].value));
}

void QZOperatorConfiguration::parameter_change_event() { Q_EMIT parameters_changed(); }

void QZOperatorConfiguration::range_change_event() {
  // The slot isn't told which field has changed, so the ranges of all rows in use are read again.
  for (int i = 0; i < count_; ++i) set_slider_range(rows_[i]);
}

void QZOperatorConfiguration::slider_change_event(int /*position*/) {
  bool is_changed = false;
  for (int i = 0; i < count_; ++i) {
    ROW& row = rows_[i];
    // A row has moved if its position differs from the recorded one. Position 250 is shown as 2.5,
    // or as 250 for an integer. One signal is enough for all rows.
    const int position = row.slider->value();
    if (position == row.last_position) continue;
    row.last_position = position;
    row.value->setText(QString::number(row.info.integer ? position : position * 0.01, 'g', 6));
    is_changed = true;
  }
  if (is_changed) Q_EMIT parameters_changed();
}

// Watches the fields and sliders of the rows, which are all widgets, as the cast below requires.
bool QZOperatorConfiguration::eventFilter(QObject* watched, QEvent* event) {
  // Who scrolls through the rows must not change the sliders on the way.
  if (event->type() == QEvent::Wheel && !static_cast<QWidget*>(watched)->hasFocus()) {
    // The slider doesn't see the event, and because it stays ignored, Qt offers it to the parents,
    // where the scroll area can use it.
    event->ignore();
    return true;
  }
  if (event->type() == QEvent::FocusOut) {
    // Text that was typed without Return is taken over here, both values and ranges. The widget
    // still handles the event itself, since the filter returns false.
    Q_EMIT parameters_changed();
    range_change_event();
  }
  return false;
}
