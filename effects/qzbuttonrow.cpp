/*
 * Lays out buttons side by side and gives them a common font. Each row copies the default font
 * when it is made, so a later default leaves existing rows alone; set_font() changes one row
 * through its list of buttons.
 */
#include "qzbuttonrow.h"

#include <QApplication>
#include <QHBoxLayout>
#include <QPushButton>

QFont& QZButtonRow::default_font() {
  // Made at the first call, which must come after the QApplication exists.
  static QFont font = QApplication::font();
  return font;
}

QZButtonRow::QZButtonRow(QWidget* parent, const char* name)
    : QWidget(parent), font_(default_font()), layout_(new QHBoxLayout(this)) {
  setObjectName(name);
  layout_->setContentsMargins(0, 0, 0, 0);
}

void QZButtonRow::add(QPushButton* button, const QKeySequence& key, int stretch) {
  button->setFont(font_);
  button->setShortcut(key);
  layout_->addWidget(button, stretch);
  buttons_.push_back(button);
}

void QZButtonRow::add_button(QPushButton* button, const QKeySequence& key,
                             const std::function<void()>& clicked) {
  connect(button, &QPushButton::clicked, this, clicked);
  add(button, key, 0);
}

void QZButtonRow::add_button(QPushButton* button, const QKeySequence& key) { add(button, key, 1); }

void QZButtonRow::set_font(const QFont& font) {
  font_ = font;
  for (QPushButton* button : buttons_) button->setFont(font);
}
