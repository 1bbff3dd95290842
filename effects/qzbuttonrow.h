#pragma once

#include <QFont>
#include <QKeySequence>
#include <QWidget>
#include <functional>
#include <vector>

class QHBoxLayout;
class QPushButton;

/// A row of buttons with keys and one font.
class QZButtonRow : public QWidget {
  Q_OBJECT

 public:
  QZButtonRow(QWidget* parent, const char* name);

  /// The key presses the button, anywhere in the window.
  void add_button(QPushButton* button, const QKeySequence& key,
                  const std::function<void()>& clicked);
  /// This one takes its share of the free room.
  void add_button(QPushButton* button, const QKeySequence& key);

  void set_font(const QFont& font);
  /// For rows that are made later.
  static void set_default_font(const QFont& font) { default_font() = font; }

 private:
  static QFont& default_font();
  void add(QPushButton* button, const QKeySequence& key, int stretch);

  QFont font_;
  QHBoxLayout* layout_;
  std::vector<QPushButton*> buttons_;
};
