// The window's widgets and their places.
#include <QApplication>
#include <QDropEvent>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QMimeData>
#include <QPushButton>
#include <QScreen>
#include <QShortcut>
#include <QStatusBar>
#include <QTimer>

#include "basics/own_files.h"
#include "qzbuttonrow.h"
#include "qzchainoperatorinput.h"
#include "qzinterface.h"
#include "qzvumeter.h"
#include "stompra-version.h"

namespace {

constexpr int kMargin = 5;
/// A silent bar is empty only when its length is a whole number of these.
constexpr int kMeterStep = 91;
/// What the meter is wider than its bars.
constexpr int kMeterFrame = 10;

/// A file that is dropped here takes the place of the name.
class NameField : public QLineEdit {
 public:
  using QLineEdit::QLineEdit;

 protected:
  // Entering is judged like moving, so both events give the same answer for the same data.
  void dragEnterEvent(QDragEnterEvent* event) override { dragMoveEvent(event); }
  void dragMoveEvent(QDragMoveEvent* event) override {
    if (File(*event).isEmpty()) return QLineEdit::dragMoveEvent(event);
    event->acceptProposedAction();  // also without text beside it
  }
  void dropEvent(QDropEvent* event) override {
    const QString file = File(*event);
    if (file.isEmpty()) return QLineEdit::dropEvent(event);
    // setText() sends textChanged, through which the window learns of the new name just as when it
    // is typed.
    setText(file);
    event->acceptProposedAction();
  }

 private:
  static QString File(const QDropEvent& event) {
    // Only the first URL counts. Without one, value(0) is an empty QUrl, and a URL that is not
    // local gives an empty name too, so such drops are left to QLineEdit.
    return event.mimeData()->urls().value(0).toLocalFile();
  }
};

}  // namespace

void QZInterface::init_layout() {
  setWindowTitle(QString("Stompra v") + STOMPRA_VERSION + " - the real audio processor!");
  setContentsMargins(kMargin, kMargin, kMargin, 0);
  // The width is 8 * 91 + 10 + 2 * 5 = 748, which leaves 738 pixels for the meter and thus eight
  // whole steps. A small screen caps both sides at 40 pixels less than its free area.
  resize(QSize(8 * kMeterStep + kMeterFrame + 2 * kMargin, 690)
             .boundedTo(screen()->availableSize() - QSize(40, 40)));
  main_layout_ = new QVBoxLayout(this);
  main_layout_->setContentsMargins(0, 0, 0, 0);

  chooser_ = new QZChainOperatorInput(this, "qzchainop");
  connect(chooser_, &QZChainOperatorInput::parameters_changed, this,
          &QZInterface::update_processing_parameters);
  connect(chooser_, &QZChainOperatorInput::operator_changed, this,
          &QZInterface::update_processing_operator);
  main_layout_->addWidget(chooser_, 2);

  io_grid_ = new QGridLayout;
  io_grid_->setContentsMargins(kMargin, kMargin, kMargin, kMargin);
  main_layout_->addLayout(io_grid_);
  input_edit_ = init_name_row(0, "&Input: ", "inputrow_name", input_name_, "&Browse");
  connect(input_edit_, &QLineEdit::textChanged, this, &QZInterface::set_input_name);
  output_edit_ = init_name_row(1, "&Output: ", "outputrow_name", output_name_, "Bro&wse");
  connect(output_edit_, &QLineEdit::textChanged, this, &QZInterface::set_output_name);

  init_button_row();
  main_layout_->addWidget(button_row_, 0);

  vu_meter_ = new QZVUMeter(this);
  vu_meter_->set_peak_hold(500);
  // The meter takes the width up to the maximum that resizeEvent() sets. What is left goes to the
  // stretches on both sides and keeps it in the middle.
  auto* meter_line = new QHBoxLayout;
  meter_line->addStretch(0);
  meter_line->addWidget(vu_meter_, 1);
  meter_line->addStretch(0);
  main_layout_->addLayout(meter_line, 1);

  status_bar_ = new QStatusBar(this);
  status_bar_->setObjectName("qsbar");
  status_bar_->showMessage(QString("Stompra v") + STOMPRA_VERSION + " ready.");
  main_layout_->addWidget(status_bar_);
  // The engine is polled twice a second. The timer is a child of the window and goes with it.
  auto* timer = new QTimer(this);
  connect(timer, &QTimer::timeout, this, &QZInterface::update_statusbar);
  timer->start(500);

  init_shortcuts();
}

void QZInterface::init_button_row() {
  button_row_ = new QZButtonRow(this, "buttonrow");
  button_row_->setContentsMargins(kMargin, 0, kMargin, 0);  // in line with the rows above
  // Makes a button with its picture and hands it to the row with its key and its action. The
  // caller gets it back for further settings, as Begin does for its tooltip.
  const auto add = [this](const char* text, const char* pixmap, const QKeySequence& key,
                          const std::function<void()>& clicked) {
    auto* button = new QPushButton(
        QIcon(QString::fromStdString(OwnFile(std::string("share/stompra/pixmaps/") + pixmap))),
        text, button_row_);
    button_row_->add_button(button, key, clicked);
    return button;
  };
  add("Begin", "begin_idx.png", Qt::CTRL | Qt::Key_G, [this] {
    button_rewind_begin();
  })->setToolTip("Rewind begin (ctrl-g)");
  add("Rewind", "rewind_idx.png", Qt::Key_Less, [this] { button_rewind(); });
  add("Start", "start_idx.png", Qt::CTRL | Qt::Key_T, [this] { start_processing(); });
  add("Stop", "stop_idx.png", Qt::CTRL | Qt::Key_S, [this] { stop_processing(); });
  add("Forward", "forward_idx.png", Qt::Key_Greater, [this] { button_forward(); });
  // Quitting closes the windows instead of leaving the event loop directly, so that closeEvent()
  // stops the engine first.
  add("Quit", "quit_idx.png", Qt::CTRL | Qt::Key_Q, [] { QApplication::closeAllWindows(); });
}

QLineEdit* QZInterface::init_name_row(int row, const char* label, const char* name,
                                      const QString& text, const char* browse_text) {
  auto* title = new QLabel(label, this);
  auto* edit = new NameField(text, this);
  edit->setObjectName(name);
  title->setBuddy(edit);
  auto* browse = new QPushButton(browse_text, this);
  // The ampersand in the text has already set an Alt shortcut. The empty one removes it;
  // init_shortcuts() provides Ctrl+B and Ctrl+W for the same actions.
  browse->setShortcut({});
  connect(browse, &QPushButton::clicked, this,
          row == 0 ? &QZInterface::button_input_browse : &QZInterface::button_output_browse);
  io_grid_->addWidget(title, row, 0);
  io_grid_->addWidget(edit, row, 1);
  io_grid_->addWidget(browse, row, 3);
  return edit;
}

void QZInterface::init_shortcuts() {
  const auto add = [this](const QKeySequence& key, const auto& action) {
    connect(new QShortcut(key, this), &QShortcut::activated, this, action);
  };
  add(Qt::CTRL | Qt::Key_B, [this] { button_input_browse(); });
  add(Qt::CTRL | Qt::Key_W, [this] { button_output_browse(); });
  add(Qt::CTRL | Qt::Key_I, [this] { input_edit_->setFocus(Qt::ShortcutFocusReason); });
  add(Qt::CTRL | Qt::Key_O, [this] { output_edit_->setFocus(Qt::ShortcutFocusReason); });
}

// Limits the meter to whole steps plus its frame: 700 pixels of contents give (700 - 10) / 91 = 7
// steps and 647 pixels. The limit never falls below three steps, 283 pixels. init_layout() resizes
// the window before the meter is made, but Qt holds that event back until the hidden window is
// shown, so vu_meter_ is set here.
void QZInterface::resizeEvent(QResizeEvent* /*event*/) {
  const int steps = (contentsRect().width() - kMeterFrame) / kMeterStep;
  vu_meter_->setMaximumWidth(std::max(3, steps) * kMeterStep + kMeterFrame);
}
