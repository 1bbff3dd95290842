#pragma once

#include <memory>

#include "qzemptychainoperator.h"
#include "qzinput.h"

class QTabWidget;
class QZOperatorConfiguration;

/// Chooses an effect among the engine's chain operators, effect presets and LADSPA plug-ins, and
/// sets its parameters. It edits an operator of its own, not one of a running chain.
class QZChainOperatorInput : public QZInput {
  Q_OBJECT

 public:
  QZChainOperatorInput(QWidget* parent, const char* name);
  ~QZChainOperatorInput() override;

  /// Has what stood in the fields at the last update_results().
  const CHAIN_OPERATOR& current_operator() const {
    if (chosen_) return *chosen_;
    return placeholder_;
  }

  bool eventFilter(QObject* tab_bar, QEvent* event) override;

 public Q_SLOTS:
  void update_results() override;

 Q_SIGNALS:
  void parameters_changed();
  void operator_changed();

 private Q_SLOTS:
  void parameter_change_event();
  void operator_change_event();

 private:
  std::unique_ptr<CHAIN_OPERATOR> new_choice() const;

  QZEmptyChainOperator placeholder_;
  /// None: the placeholder.
  std::unique_ptr<CHAIN_OPERATOR> chosen_;
  QTabWidget* map_tabs_;
  QZOperatorConfiguration* configuration_;
};
