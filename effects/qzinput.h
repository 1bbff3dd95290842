#pragma once

#include <QWidget>

/// A part of the window in which the user sets something.
class QZInput : public QWidget {
  Q_OBJECT

 public:
  QZInput(QWidget* parent, const char* name) : QWidget(parent) { setObjectName(name); }

 public Q_SLOTS:
  virtual void enable() { setEnabled(true); }
  virtual void disable() { setEnabled(false); }
  /// Takes over what stands in the fields.
  virtual void update_results() = 0;

 Q_SIGNALS:
  void changed();
};
