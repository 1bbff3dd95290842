#pragma once

#include <vector>

#include "base/vmr-operator.h"
#include "qzinput.h"

class QGridLayout;
class QLabel;
class QLineEdit;
class QSlider;

/// Shows an operator's description and, for each of its parameters, a value, a slider and the
/// slider's range. The operator itself changes in update_results() only.
class QZOperatorConfiguration : public QZInput {
  Q_OBJECT

 public:
  QZOperatorConfiguration(OPERATOR* shown, QWidget* parent, const char* name);

  bool eventFilter(QObject* watched, QEvent* event) override;

 public Q_SLOTS:
  void update_results() override;
  /// The operator must outlive its being shown.
  void change_operator(OPERATOR* shown);

 Q_SIGNALS:
  /// The user has changed a value.
  void parameters_changed();

 private Q_SLOTS:
  void parameter_change_event();
  void range_change_event();
  void slider_change_event(int position);

 private:
  struct ROW {
    OPERATOR::PARAMETER_INFO info;
    QLabel* name;
    QLineEdit* value;
    QSlider* slider;
    QLineEdit* lower;
    QLineEdit* upper;
    QLabel* range;
    int last_position = 0;

    /// Slider steps per unit.
    int scale() const { return info.integer ? 1 : 100; }
    void set_visible(bool is_visible) const;
  };

  void add_row();
  void fill_row(ROW& row, int param, const std::string& name);
  void set_slider_range(ROW& row);
  void set_slider_position(ROW& row, int param);

  OPERATOR* operator_ = nullptr;
  /// As many as the largest operator so far had parameters; the first `count_` are in use.
  std::vector<ROW> rows_;
  int count_ = 0;
  QLabel* description_;
  QGridLayout* grid_;
};
