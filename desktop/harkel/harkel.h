// The dialog in which the user chooses the primary sound card and how the audio server runs.
#pragma once

#include <QDialog>
#include <QList>
#include <QString>

class QComboBox;
class QFrame;
class QGridLayout;
class QLabel;
class QPushButton;
class QScrollArea;
class QToolButton;

/// A device as `hwsniff` describes it. Its driver and number tell it from all others.
struct SoundcardData {
  QString driver;
  int cardNumber = -1;
  QString category;
  QString detail;
  QString name;  ///< what the user sees, and by which the settings remember a card

  bool isFireWire() const { return driver == "freebob"; }
  bool isSameCard(const SoundcardData& other) const {
    return driver == other.driver && cardNumber == other.cardNumber;
  }
};

/// It begins with the choice that the user's settings hold. Add the devices, then call `done`.
class Harkel : public QDialog {
  Q_OBJECT

 public:
  /// While the computer starts, there is no Cancel button. `advanced` adds the server's options.
  Harkel(QWidget* parent, bool startup, bool advanced);

  /// The primary card is the last one with the remembered name, else the first.
  void addSoundcard(const SoundcardData& card);
  void addMIDIInterface(const SoundcardData& card);
  /// After the last device.
  void done();
  using QDialog::done;

  void accept() override;
  /// For the next start.
  void saveSettings() const;

  /// The settings name a card, and it is there.
  bool havePreviousPreference() const { return m_havePreference && m_preferenceFound; }
  /// Whether any choice is another than the settings held.
  bool changed() const;

  const QList<SoundcardData>& getSoundcards() const { return m_soundcards; }
  const SoundcardData& getPrimarySoundcard() const { return m_primary; }
  /// All others that can be used beside the primary card; FireWire cards can't.
  QList<SoundcardData> getSecondarySoundcards() const;
  int getJackOption() const { return m_jackOption; }
  int getLatencyOption() const { return m_latencyOption; }
  int getSampleRate() const { return m_sampleRate; }
  bool getUseSecondaryCards() const { return m_useSecondaryCards; }
  bool getStartSynth() const { return m_startSynth; }

 protected:
  /// Keeps the buttons below on the screen.
  void resizeEvent(QResizeEvent* event) override;

 private Q_SLOTS:
  void audioCardSelected();
  void advancedToggled();
  void jackOptionChanged(int index);
  void latencyOptionChanged(int index);
  void sampleRateChanged(const QString& text);
  void useSecondaryChanged(int state);
  void startSynthChanged(int state);
  void help();

 private:
  void readSettings();
  QWidget* makeOptions();
  QToolButton* makeCardButton(const SoundcardData& card);
  /// Shows on each card's icon what will become of it.
  void updateButtons();
  void setAdvancedVisible(bool visible);

  int m_audioRow = 0, m_midiRow = 0;  ///< the next free ones
  QGridLayout *m_audioGrid, *m_midiGrid;
  bool m_advancedVisible = false;
  QPushButton *m_moreButton, *m_okButton;
  QScrollArea* m_scrollArea;
  QWidget* m_groups;
  QFrame* m_advancedFrame;
  QLabel *m_audioHeading, *m_midiHeading;
  QComboBox* m_sampleRateList = nullptr;
  QList<QToolButton*> m_iconButtons;  ///< one for each sound card

  QList<SoundcardData> m_soundcards, m_midiInterfaces;
  SoundcardData m_primary;

  // What the settings held is kept beside the present choice.
  bool m_havePreference, m_preferenceFound = false;
  QString m_preferredName;                      ///< the first card's when the settings name none
  int m_jackOption, m_initialJackOption;        ///< 0: automatic, 1: jackd, 2: tessaly
  int m_latencyOption, m_initialLatencyOption;  ///< 0: automatic, 1: lower, 2: higher
  int m_sampleRate, m_initialSampleRate;
  bool m_useSecondaryCards, m_initialUseSecondaryCards;
  bool m_startSynth, m_initialStartSynth;
};
