/*
 * Builds the sound card dialog around the stored options and carries each choice made in a list or
 * box into a member. Those members are the shared state: the slots write them, the card icons are
 * drawn from them, and saveSettings() and changed() read them. The constructor reads the settings
 * before it makes the option lists, and leaves the device rows empty. Those are added afterwards,
 * and done() must follow, because it hands the contents to the scroll area. accept() takes over a
 * typed sample rate or keeps the dialog open.
 */
#include "desktop/harkel/harkel.h"

#include <QCheckBox>
#include <QComboBox>
#include <QEvent>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QProcess>
#include <QPushButton>
#include <QRegularExpressionValidator>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>
#include <QSettings>
#include <QWheelEvent>
#include <algorithm>
#include <span>

namespace {

constexpr int SAMPLE_RATES[] = {44100, 48000, 88200, 96000, 192000};
constexpr int DEFAULT_SAMPLE_RATE = 48000, LOWEST_SAMPLE_RATE = 8000, HIGHEST_SAMPLE_RATE = 1024000;
constexpr char AUTOMATIC[] = "(auto)", HERTZ[] = " Hz";

bool isSampleRate(int rate) { return rate >= LOWEST_SAMPLE_RATE && rate <= HIGHEST_SAMPLE_RATE; }

/// 0 when the field holds no sample rate.
int readSampleRate(const QString& text) {
  // Zero can mean no rate because it lies below the lowest one. "44100 Hz" loses its unit and
  // gives 44100, and (auto) gives 48000; an empty field makes toInt return 0, and 7999 fails the
  // range test.
  const int rate = text == AUTOMATIC ? DEFAULT_SAMPLE_RATE : QString(text).remove(HERTZ).toInt();
  return isSampleRate(rate) ? rate : 0;
}

struct Choice {
  const char *text, *explanation;
};
// The position in this array is the number kept in m_jackOption and in the settings, so a new
// order would change what a stored number means.
constexpr Choice SERVERS[] = {
    {AUTOMATIC,
     "The JACK audio server to use will be chosen automatically by Larkwave!.\n"
     "The jackd server will normally be used with FireWire cards, and the tessaly\n"
     "server with most other cards."},
    {"jackd", "The official reference JACK audio server will be used."},
    {"tessaly", "The tessaly multiprocessor-optimised JACK audio server will be used."}};
constexpr Choice LATENCIES[] = {
    {AUTOMATIC,
     "JACK buffer settings will be chosen by Larkwave!.\n"
     "Lower latency settings will normally be used for pro audio cards or when running\n"
     "from hard disc, and longer buffers for consumer cards or when running from CD-ROM."},
    {"Lower", "Buffer settings will be chosen for low latency operation."},
    {"Higher",
     "Buffer settings will be chosen for the most reliable operation, at the\n"
     "expense of possibly higher latency."}};

/// The wheel scrolls the window, and changes no option on its way.
class List : public QComboBox {
 protected:
  void wheelEvent(QWheelEvent* event) override { event->ignore(); }
};

/// Its tooltip explains what is chosen. A stored choice may be none of these.
QComboBox* makeList(std::span<const Choice> choices, int chosen) {
  auto* list = new List;
  for (const Choice& choice : choices) list->addItem(choice.text);
  // The first addItem selects entry 0 by itself. Going back to -1 makes the selection below a real
  // change even for choice 0, so that the tooltip is set. It comes before the connection because
  // the handler would index the choices with -1.
  list->setCurrentIndex(-1);
  QObject::connect(list, &QComboBox::currentIndexChanged, list,
                   [=](int index) { list->setToolTip(choices[index].explanation); });
  // A number outside the list leaves nothing selected. The caller connects its own slot
  // afterwards, so such a number stays in its member until the user picks an entry.
  if (chosen >= 0 && chosen < list->count()) list->setCurrentIndex(chosen);
  return list;
}

/// As large as what is in it. On a small screen it scrolls, so that the buttons below stay in
/// reach.
class ScrollArea : public QScrollArea {
 public:
  // Needs the widget that done() sets, so the size must not be asked for earlier. With 1024 by 600
  // pixels available the room is 984 by 480; contents of 500 by 700 are widened by the scroll bar,
  // which would otherwise take its width from them, and then cut to a height of 480.
  QSize sizeHint() const override {
    const QSize around(40, 120);  // the buttons, the margins, and what a window manager adds
    const QSize room = screen()->availableSize() - around;
    QSize size = widget()->sizeHint();
    if (size.height() > room.height()) size.rwidth() += verticalScrollBar()->sizeHint().width();
    return size.boundedTo(room);
  }

 protected:
  // QScrollArea filters the events of its widget. A LayoutRequest there means that the contents
  // may need another size, as when the advanced part is hidden, and updateGeometry makes the
  // dialog's layout ask sizeHint() again.
  bool eventFilter(QObject* object, QEvent* event) override {
    if (event->type() == QEvent::LayoutRequest) updateGeometry();
    return QScrollArea::eventFilter(object, event);
  }
};

}  // namespace

Harkel::Harkel(QWidget* parent, bool startup, bool advanced)
    : QDialog(parent, Qt::Dialog | Qt::WindowStaysOnTopHint) {
  setWindowTitle("Larkwave!");
  readSettings();

  auto* audioGroup = new QGroupBox("Audio cards");
  m_audioGrid = new QGridLayout(audioGroup);
  m_audioGrid->setColumnStretch(2, 10);
  m_audioHeading = new QLabel;
  m_audioGrid->addItem(new QSpacerItem(1, 4), m_audioRow++, 0);
  m_audioGrid->addWidget(m_audioHeading, m_audioRow++, 0, 1, 3);

  auto* midiGroup = new QGroupBox("MIDI interfaces");
  m_midiGrid = new QGridLayout(midiGroup);
  m_midiGrid->setColumnStretch(1, 10);
  m_midiHeading = new QLabel;
  m_midiGrid->addWidget(m_midiHeading, m_midiRow++, 0, 1, 3);
  for (QGridLayout* grid : {m_audioGrid, m_midiGrid}) {
    grid->setSpacing(2);
    grid->setContentsMargins(8, 8, 8, 8);
  }

  m_advancedFrame = new QFrame;
  auto* advancedLayout = new QVBoxLayout(m_advancedFrame);
  advancedLayout->setContentsMargins(0, 0, 0, 0);
  advancedLayout->addWidget(midiGroup);
  // Without these options m_sampleRateList stays null, which accept() checks, and the stored
  // values remain in force.
  if (advanced) advancedLayout->addWidget(makeOptions());

  m_groups = new QWidget(this);
  auto* groupsLayout = new QVBoxLayout(m_groups);
  groupsLayout->setContentsMargins(0, 0, 0, 0);
  groupsLayout->addWidget(audioGroup);
  groupsLayout->addWidget(m_advancedFrame);
  m_scrollArea = new ScrollArea;
  m_scrollArea->setFrameStyle(QFrame::NoFrame);
  m_scrollArea->setFocusPolicy(Qt::NoFocus);
  m_scrollArea->setWidgetResizable(true);

  auto* buttons = new QHBoxLayout;
  const auto addButton = [&](const char* text, auto slot) {
    auto* button = new QPushButton(text);
    connect(button, &QPushButton::clicked, this, slot);
    buttons->addWidget(button);
    return button;
  };
  m_moreButton = addButton("More >>", &Harkel::advancedToggled);
  m_moreButton->setCheckable(true);
  buttons->addStretch(10);
  addButton("Help", &Harkel::help);
  m_okButton = addButton("OK", &Harkel::accept);
  if (!startup) addButton("Cancel", &Harkel::reject);

  auto* layout = new QVBoxLayout(this);
  // The dialog follows its size hint and can't be resized by hand, so it grows and shrinks with
  // the advanced part.
  layout->setSizeConstraint(QLayout::SetFixedSize);
  layout->addWidget(m_scrollArea);
  layout->addLayout(buttons);
}

QWidget* Harkel::makeOptions() {
  auto* group = new QGroupBox("Advanced options");
  auto* grid = new QGridLayout(group);

  QComboBox* servers = makeList(SERVERS, m_jackOption);
  // Connected after makeList() has selected the stored entry, so that building the dialog doesn't
  // run the slot.
  connect(servers, &QComboBox::currentIndexChanged, this, &Harkel::jackOptionChanged);
  QComboBox* latencies = makeList(LATENCIES, m_latencyOption);
  connect(latencies, &QComboBox::currentIndexChanged, this, &Harkel::latencyOptionChanged);

  m_sampleRateList = new List;
  m_sampleRateList->addItem(AUTOMATIC);
  for (const int rate : SAMPLE_RATES) m_sampleRateList->addItem(QString::number(rate) + HERTZ);
  const QString rate =
      m_sampleRate == DEFAULT_SAMPLE_RATE ? AUTOMATIC : QString::number(m_sampleRate) + HERTZ;
  // A stored rate that isn't offered, such as 32000, gets an entry of its own.
  if (m_sampleRateList->findText(rate) < 0) m_sampleRateList->addItem(rate);
  // Selects the entry only while the list isn't editable; later it would just change the text in
  // the field.
  m_sampleRateList->setCurrentText(rate);
  m_sampleRateList->setEditable(true);
  m_sampleRateList->setCompleter(nullptr);  // it would make 96000 of a typed 9600
  m_sampleRateList->setInsertPolicy(QComboBox::NoInsert);
  m_sampleRateList->setToolTip(QString::number(LOWEST_SAMPLE_RATE) + " to " +
                               QString::number(HIGHEST_SAMPLE_RATE) + HERTZ);
  // Limits the form only: seven digits are enough for 1024000, yet 5 passes too. The range is
  // checked by readSampleRate().
  const QRegularExpression characters(R"(\(auto\)|\d{1,7}( Hz)?)");
  m_sampleRateList->setValidator(new QRegularExpressionValidator(characters, m_sampleRateList));
  connect(m_sampleRateList, &QComboBox::textActivated, this, &Harkel::sampleRateChanged);

  auto* secondary = new QCheckBox("Make additional cards appear to JACK as secondary cards");
  secondary->setChecked(m_useSecondaryCards);
  connect(secondary, &QCheckBox::stateChanged, this, &Harkel::useSecondaryChanged);
  auto* synth = new QCheckBox("Start a software MIDI synth");
  synth->setChecked(m_startSynth);
  connect(synth, &QCheckBox::stateChanged, this, &Harkel::startSynthChanged);

  grid->addWidget(new QLabel("JACK audio server:"), 0, 0);
  grid->addWidget(servers, 0, 1);
  grid->addWidget(new QLabel("Latency preference:"), 1, 0);
  grid->addWidget(latencies, 1, 1);
  grid->addWidget(new QLabel("Sample rate:"), 2, 0);
  grid->addWidget(m_sampleRateList, 2, 1);
  grid->addWidget(secondary, 3, 0, 1, 3);
  grid->addWidget(synth, 4, 0, 1, 3);
  return group;
}

void Harkel::accept() {
  if (m_sampleRateList) {
    // A rate that was typed counts without Enter, too.
    const QString rate = m_sampleRateList->currentText();
    if (!readSampleRate(rate)) {
      // This gives the focus to the OK button, so the field has to take it afterwards.
      setAdvancedVisible(true);
      m_sampleRateList->setFocus();
      m_sampleRateList->lineEdit()->selectAll();
      return;
    }
    sampleRateChanged(rate);
  }
  QDialog::accept();
}

// The options.

void Harkel::jackOptionChanged(int index) {
  m_jackOption = index;
  updateButtons();
}

// No card's icon depends on the latency, so unlike the server it needs no updateButtons().
void Harkel::latencyOptionChanged(int index) { m_latencyOption = index; }

void Harkel::sampleRateChanged(const QString& text) {
  if (const int rate = readSampleRate(text)) m_sampleRate = rate;
}

void Harkel::useSecondaryChanged(int state) {
  m_useSecondaryCards = state == Qt::Checked;
  updateButtons();
}

void Harkel::startSynthChanged(int state) { m_startSynth = state == Qt::Checked; }

void Harkel::advancedToggled() { setAdvancedVisible(!m_advancedVisible); }

void Harkel::setAdvancedVisible(bool visible) {
  m_advancedVisible = visible;
  m_advancedFrame->setVisible(visible);
  m_moreButton->setText(visible ? "More <<" : "More >>");
  // A click has already toggled the button, but accept() and done() get here without one.
  m_moreButton->setChecked(visible);
  m_okButton->setDefault(true);
  m_okButton->setFocus();
}

void Harkel::resizeEvent(QResizeEvent* event) {
  QDialog::resizeEvent(event);
  // Only the overhang is taken back. If the frame ends at 1179 and the screen at 1079, the window
  // moves up by 100; one that fits gives a negative number, which max turns into 0.
  const QPoint hidden = frameGeometry().bottomRight() - screen()->availableGeometry().bottomRight();
  if (isVisible()) move(pos() - QPoint(std::max(0, hidden.x()), std::max(0, hidden.y())));
}

void Harkel::help() {
  const QString page = "file:///usr/share/doc/lkw/Harkel.html";
  QProcess browser;
  if (!qEnvironmentVariableIsEmpty("KDE_FULL_SESSION")) {
    browser.setProgram("kfmclient");
    browser.setArguments({"exec", page});
  } else {
    browser.setProgram(qEnvironmentVariable("BROWSER"));
    if (browser.program().isEmpty()) browser.setProgram("firefox");
    browser.setArguments({page});
  }
  // It goes on when this program has ended, and scripts wait for the end of our output.
  browser.setStandardOutputFile(QProcess::nullDevice());
  browser.startDetached();
}

// The settings.

void Harkel::readSettings() {
  // Where the settings are kept follows from the organisation and application names, which main()
  // sets before it makes the dialog.
  QSettings settings;
  settings.beginGroup("Options");
  m_preferredName = settings.value("selectedcard").toString();
  // Fixed here, since addSoundcard() may later fill an empty m_preferredName with the first card's
  // name.
  m_havePreference = !m_preferredName.isEmpty();
  m_jackOption = m_initialJackOption = settings.value("jackserver", 0).toInt();
  m_latencyOption = m_initialLatencyOption = settings.value("latencypreference", 0).toInt();
  m_sampleRate = settings.value("samplerate", DEFAULT_SAMPLE_RATE).toInt();
  // Replaced before the initial value is copied, so that changed() doesn't report the replacement
  // as the user's choice.
  if (!isSampleRate(m_sampleRate)) m_sampleRate = DEFAULT_SAMPLE_RATE;
  m_initialSampleRate = m_sampleRate;
  m_useSecondaryCards = m_initialUseSecondaryCards = settings.value("secondary", true).toBool();
  m_startSynth = m_initialStartSynth = settings.value("startsynth", true).toBool();
}

// Leaves the initial values as they were, so changed() still compares with the former settings
// when main() prints the choice after saving.
void Harkel::saveSettings() const {
  QSettings settings;
  settings.beginGroup("Options");
  settings.setValue("selectedcard", m_primary.name);
  settings.setValue("startsynth", m_startSynth);
  settings.setValue("secondary", m_useSecondaryCards);
  settings.setValue("jackserver", m_jackOption);
  settings.setValue("latencypreference", m_latencyOption);
  settings.setValue("samplerate", m_sampleRate);
}

bool Harkel::changed() const {
  // When the remembered card is missing, the first card has become the primary one under another
  // name, so this is true without a click.
  return m_primary.name != m_preferredName || m_jackOption != m_initialJackOption ||
         m_latencyOption != m_initialLatencyOption || m_sampleRate != m_initialSampleRate ||
         m_useSecondaryCards != m_initialUseSecondaryCards || m_startSynth != m_initialStartSynth;
}
