/*
 * Offers the engine's registered objects in a list and keeps the chosen prototype. The constructor
 * fills the rows in the order of registered_objects(), and update_object() turns a row back into
 * an object by that same order, so the map's entries must not change while the list is in use.
 */
#include "qzobjectmap.h"

#include <QGroupBox>
#include <QListWidget>
#include <QVBoxLayout>

#include "base/dbc.h"
#include "base/vmr-object.h"
#include "setup/vmr-object-map.h"

namespace {
constexpr char kUnit[] = "qzobjectmap";
}

QZObjectMap::QZObjectMap(VMR_OBJECT_MAP* map, QWidget* parent, const char* name)
    : QZInput(parent, name), map_(map) {
  auto* group = new QGroupBox(this);
  group->setObjectName("objgroup");
  group->setFlat(true);
  list_ = new QListWidget(group);
  list_->setObjectName("objlist");
  list_->setUniformItemSizes(true);

  list_->addItem("<none>");
  if (map_)
    for (const std::string& keyword : map_->registered_objects()) {
      const VMR_OBJECT* object = map_->object(keyword);
      list_->addItem(QString::fromStdString(object ? object->name() : keyword));
    }
  list_->setCurrentRow(0);
  update_object(0);
  connect(list_, &QListWidget::currentRowChanged, this, &QZObjectMap::update_object);

  auto* group_layout = new QVBoxLayout(group);
  group_layout->setContentsMargins(0, 0, 0, 0);
  group_layout->addWidget(list_);
  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins(0, 0, 0, 0);
  layout->addWidget(group);
  setFocusProxy(list_);
}

void QZObjectMap::update_object(int index) {
  DBC_REQUIRE(index >= 0, "index >= 0");
  // Row 3 stands for registered_objects()[2]. Without a map there is only row 0, so map_ is not
  // used then.
  object_ = index > 0 ? map_->object(map_->registered_objects()[index - 1]) : nullptr;
  Q_EMIT changed();
}

void QZObjectMap::resizeEvent(QResizeEvent* /*event*/) {
  list_->scrollToItem(list_->currentItem());
}
