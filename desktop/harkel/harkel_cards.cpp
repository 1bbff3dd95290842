// The devices: their rows in the dialog, the choice of the primary card, and what becomes of the
// others.
#include <QGridLayout>
#include <QLabel>
#include <QScrollArea>
#include <QToolButton>

#include "desktop/harkel/harkel.h"

namespace {

QString describeCategory(const QString& category) {
  constexpr const char* DESCRIPTIONS[][2] = {{"pro", "Professional or recording soundcard"},
                                             {"integrated", "Integrated sound chip"},
                                             {"consumer", "Enhanced consumer soundcard"},
                                             {"usb", "USB soundcard"},
                                             {"firewire", "FireWire soundcard"},
                                             {"unknown", "Soundcard"}};
  for (const auto& [name, description] : DESCRIPTIONS)
    if (category == name) return description;
  // A category that isn't in the table is shown with a capital: "other" becomes "Other soundcard".
  return category.left(1).toUpper() + category.mid(1) + " soundcard";
}

// Made of the same two values that isSameCard() compares, as in "alsa:0". It serves as the object
// name of a card's buttons, by which audioCardSelected() finds the card again.
QString buttonName(const SoundcardData& card) {
  return card.driver + ':' + QString::number(card.cardNumber);
}

void addSpace(QGridLayout* grid, int row, int height) {
  grid->addItem(new QSpacerItem(1, height), row, 0);
}

// A single dark pixel, stretched by the label to the full width of its columns and held to a
// height of 1.
void addLine(QGridLayout* grid, int row, int columns) {
  auto* line = new QLabel;
  QPixmap pixel(1, 1);
  pixel.fill(line->palette().color(QPalette::Dark));
  line->setPixmap(pixel);
  line->setScaledContents(true);
  line->setFixedHeight(1);
  grid->addWidget(line, row, 0, 1, columns);
}

void makeBold(QWidget* widget) {
  QFont font = widget->font();
  font.setBold(true);
  widget->setFont(font);
}

}  // namespace

void Harkel::addSoundcard(const SoundcardData& card) {
  const bool isFirst = m_soundcards.isEmpty();
  if (isFirst) addSpace(m_audioGrid, m_audioRow++, 6);
  // The test for an empty name keeps a card without a name from passing as the remembered one.
  const bool isPreferred = !m_preferredName.isEmpty() && m_preferredName == card.name;
  // If the settings name B and the cards are A, B and C, then A is primary for being first, B
  // replaces it, and C changes nothing.
  if (isFirst || isPreferred) m_primary = card;
  // With nothing remembered, the first card's name becomes what changed() compares with, so
  // keeping that card is no change. m_havePreference stays false, so havePreviousPreference()
  // doesn't take it for a stored choice.
  if (isFirst && m_preferredName.isEmpty()) m_preferredName = card.name;
  m_preferenceFound |= isPreferred;
  m_soundcards.append(card);

  addLine(m_audioGrid, m_audioRow++, 3);
  addSpace(m_audioGrid, m_audioRow++, 6);
  QToolButton* icon = makeCardButton(card);
  icon->setCheckable(true);
  // The icon spans two rows, with the name beside it in the first and the description in the
  // second. The row number therefore moves on only when the name has been added.
  m_audioGrid->addWidget(icon, m_audioRow, 0, 2, 1);
  // Has to grow in step with m_soundcards, because updateButtons() uses one index for both lists.
  m_iconButtons.append(icon);
  QToolButton* name = makeCardButton(card);
  // A single & in a button's text would mark a shortcut key and vanish; "R&&D" is shown as "R&D".
  // The replacement works on a copy, as it changes the string in place.
  name->setText(QString(card.name).replace('&', "&&"));
  name->setToolButtonStyle(Qt::ToolButtonTextOnly);
  name->setAutoRaise(true);
  makeBold(name);
  m_audioGrid->addWidget(name, m_audioRow++, 1, 1, 2);
  // Gives column 1 a width of at least 8 pixels. The name covers columns 1 and 2 but the
  // description only column 2, which indents it below the name.
  m_audioGrid->addItem(new QSpacerItem(8, 1), m_audioRow, 1);
  auto* description = new QLabel(describeCategory(card.category));
  description->setTextFormat(Qt::PlainText);
  m_audioGrid->addWidget(description, m_audioRow++, 2);
  addSpace(m_audioGrid, m_audioRow++, 6);
}

// A card's icon and its name are both made here and share an object name and a slot, so a click on
// either chooses the card.
QToolButton* Harkel::makeCardButton(const SoundcardData& card) {
  auto* button = new QToolButton;
  button->setObjectName(buttonName(card));
  connect(button, &QToolButton::clicked, this, &Harkel::audioCardSelected);
  return button;
}

void Harkel::addMIDIInterface(const SoundcardData& card) {
  // Only the first interface brings the wider margins and the line below the heading. Without any
  // interface the heading stands alone in the narrow layout from the constructor.
  if (m_midiInterfaces.isEmpty()) {
    m_midiGrid->setSpacing(6);
    m_midiGrid->setContentsMargins(12, 12, 12, 12);
    addLine(m_midiGrid, m_midiRow++, 2);
    addSpace(m_midiGrid, m_midiRow++, 6);
  }
  m_midiInterfaces.append(card);

  auto* icon = new QLabel;
  icon->setPixmap(QPixmap(":/midi-small.png"));
  icon->setAlignment(Qt::AlignCenter);
  icon->setFixedWidth(60);
  icon->setToolTip("This MIDI interface will be enabled and available for use.");
  m_midiGrid->addWidget(icon, m_midiRow, 0);
  auto* name = new QLabel(card.name);
  // Keeps a name with characters like < from being read as markup.
  name->setTextFormat(Qt::PlainText);
  makeBold(name);
  m_midiGrid->addWidget(name, m_midiRow++, 1);
}

void Harkel::done() {
  // The icons get their pictures and fixed sizes here, before the scroll area first asks how large
  // its contents are.
  updateButtons();
  addSpace(m_audioGrid, m_audioRow++, 10);
  const qsizetype cards = m_soundcards.size(), interfaces = m_midiInterfaces.size();
  // The text with tags is recognised by the label as rich text and needs <br> for its line breaks;
  // the plain ones use \n.
  m_audioHeading->setText(cards == 0   ? "<b>No audio cards have been detected.</b><br><br>"
                                         "Either no compatible audio hardware is installed,<br>"
                                         "or autodetection or driver initialisation failed.<br><br>"
                                         "Please consult the Larkwave! documentation<br>"
                                         "for information about supported audio hardware,<br>"
                                         "or contact Brimfold Software for support."
                          : cards == 1 ? "The following audio card will be configured:"
                                       : "The following audio cards have been found.\n"
                                         "Please select your preferred primary audio card:");
  m_midiHeading->setText(interfaces == 0   ? "No compatible MIDI interfaces have been detected."
                         : interfaces == 1 ? "The following MIDI interface has been configured:"
                                           : "The following MIDI interfaces have been configured:");
  if (interfaces == 0) addSpace(m_midiGrid, m_midiRow++, 10);
  // The scroll area takes over ownership from the dialog and begins to watch the contents for
  // changes of layout.
  m_scrollArea->setWidget(m_groups);
  setAdvancedVisible(m_advancedVisible);
}

// Works out each icon anew from m_primary, m_jackOption and m_useSecondaryCards, so it has to run
// after a change to any of them.
void Harkel::updateButtons() {
  // The position of tessaly in the server list, which is what m_jackOption holds.
  constexpr int TESSALY = 2;
  for (qsizetype i = 0; i < m_soundcards.size(); ++i) {
    const SoundcardData& card = m_soundcards[i];
    const bool isPrimary = card.isSameCard(m_primary);
    // A FireWire card loses its tick only when tessaly is chosen expressly. With the automatic
    // choice it keeps it, since printChoice() then names jackd.
    const bool isChecked = isPrimary && !(card.isFireWire() && m_jackOption == TESSALY);
    const char *image = ":/audio-cross.png", *explanation;
    if (isChecked) {
      image = ":/audio-tick.png";
      explanation = "This card will be your primary soundcard for audio applications.";
    } else if (isPrimary) {
      explanation =
          "This card will not be available for use.\n"
          "FireWire cards cannot be used with the tessaly server.\n"
          "Please change the advanced option for the JACK server to \"Auto\" to use this card.";
    } else if (card.isFireWire()) {
      explanation = m_useSecondaryCards ? "This card will not be available for use, unless you\n"
                                          "make it your primary soundcard.\n"
                                          "FireWire cards cannot be used as secondary soundcards."
                                        : "This card will not be available for use.";
    } else if (m_useSecondaryCards) {
      image = ":/audio-small.png";
      explanation = "This card will be available as a secondary soundcard.";
    } else {
      explanation =
          "This card will not be available for use by JACK audio applications.\n"
          "Please enable secondary soundcards in the advanced options\n"
          "if you wish to make this card available as a secondary card.";
    }
    const QPixmap pixmap(image);
    QToolButton* button = m_iconButtons[i];
    button->setIcon(pixmap);
    button->setIconSize(pixmap.size());
    button->setFixedSize(pixmap.size() + QSize(20, 20));
    button->setToolTip(explanation);
    // A click toggles a checkable button by itself. Setting the state again keeps the tick on a
    // primary card that is clicked twice, and off a card that can't be used.
    button->setChecked(isChecked);
  }
}

void Harkel::audioCardSelected() {
  for (const SoundcardData& card : m_soundcards) {
    // sender() is known only while a signal runs this slot, so the method can't be called
    // directly.
    if (buttonName(card) == sender()->objectName()) {
      m_primary = card;
      break;
    }
  }
  updateButtons();
}

// Doesn't look at m_useSecondaryCards; the caller has to ask getUseSecondaryCards() first, as
// printChoice() does.
QList<SoundcardData> Harkel::getSecondarySoundcards() const {
  QList<SoundcardData> secondary;
  for (const SoundcardData& card : m_soundcards)
    if (!card.isSameCard(m_primary) && !card.isFireWire()) secondary.append(card);
  return secondary;
}
