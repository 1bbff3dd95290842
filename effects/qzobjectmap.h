#pragma once

#include "qzinput.h"

class QListWidget;
class VMR_OBJECT;
class VMR_OBJECT_MAP;

/// Lists what a map of the engine holds; one object or "<none>" is chosen.
class QZObjectMap : public QZInput {
  Q_OBJECT

 public:
  /// The map may be none, and must outlive the list.
  QZObjectMap(VMR_OBJECT_MAP* map, QWidget* parent, const char* name);

  /// The chosen prototype, or none.
  const VMR_OBJECT* object() const { return object_; }

 public Q_SLOTS:
  void update_results() override {}

 protected:
  void resizeEvent(QResizeEvent* event) override;

 private Q_SLOTS:
  /// 0 is "<none>".
  void update_object(int index);

 private:
  VMR_OBJECT_MAP* const map_;
  const VMR_OBJECT* object_ = nullptr;
  QListWidget* list_;
};
