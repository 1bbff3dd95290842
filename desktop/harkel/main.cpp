// Lets the user choose the primary sound card and how the audio server runs, and prints the choice
// for the script that starts the session.

#include <QApplication>
#include <QFont>
#include <QIcon>
#include <QProcess>
#include <iostream>

#include "basics/usage.h"
#include "desktop/harkel/harkel.h"

namespace {

constexpr char USAGE[] =
    "Usage: Harkel [--startup]\n"
    "  -s, --startup  ask only when no card was chosen before, or when that one is missing\n";

/// Adds the devices that `hwsniff` finds. False after saying why, when it doesn't work.
bool addDevices(Harkel& dialog) {
  // Applies to the start and to the run separately, so the two waits together can last a minute.
  constexpr int PATIENCE = 30'000;  // milliseconds
  QProcess hwsniff;
  hwsniff.start("hwsniff", QStringList(), QIODevice::ReadOnly);
  if (!hwsniff.waitForStarted(PATIENCE)) {
    std::cerr << "ERROR: Harkel: hwsniff failed to start" << std::endl;
    return false;
  }
  if (!hwsniff.waitForFinished(PATIENCE)) {
    std::cerr << "ERROR: Harkel: hwsniff failed" << std::endl;
    hwsniff.kill();
    // Waits until the killed process has really ended, before its QProcess is destroyed.
    hwsniff.waitForFinished();
    return false;
  }
  for (const QString& line : QString::fromUtf8(hwsniff.readAllStandardOutput()).split('\n')) {
    const QStringList fields = line.split(':');
    // The text after the last newline is empty and gives a single field, so it is dropped here.
    // The line "alsa:0:usb:audio:midi:Long:Short" gives card 0 with the detail "Long" and the name
    // "Short", and it enters both lists below.
    if (fields.size() < 7 || fields[2] == "modem") continue;
    const SoundcardData card = {fields[0], fields[1].toInt(), fields[2], fields[5], fields[6]};
    if (fields[3] == "audio") dialog.addSoundcard(card);
    if (fields[4] == "midi" && !card.name.isEmpty()) dialog.addMIDIInterface(card);
  }
  return true;
}

template <typename Value>
void print(const char* key, const Value& value) {
  std::cout << key << ':' << value << std::endl;
}

std::string address(const SoundcardData& card) {
  return card.driver.toStdString() + ':' + std::to_string(card.cardNumber);
}

void printChoice(const Harkel& dialog) {
  const SoundcardData& primary = dialog.getPrimarySoundcard();
  print("changed", dialog.changed() ? "true" : "false");
  // Indexed by the option, so the order must match the dialog's list. Only the automatic entry
  // depends on the card: jackd for FireWire, else tessaly.
  const char* const servers[] = {primary.isFireWire() ? "jackd" : "tessaly", "jackd", "tessaly"};
  // The settings may hold a number outside the list; then no server line is printed.
  if (const int option = dialog.getJackOption(); option >= 0 && option <= 2)
    print("server", servers[option]);
  const char* const latencies[] = {"auto", "low", "conservative"};
  if (const int option = dialog.getLatencyOption(); option >= 0 && option <= 2)
    print("latency", latencies[option]);
  print("samplerate", dialog.getSampleRate());
  if (dialog.getStartSynth()) print("startup", "synth");
  print("primary", address(primary));
  // The secondary cards are printed last, so returning here leaves out nothing else.
  if (!dialog.getUseSecondaryCards()) return;
  for (const SoundcardData& card : dialog.getSecondarySoundcards())
    print("secondary", address(card));
}

}  // namespace

int main(int argc, char** argv) {
  if (AnswerHelp(argc, argv, USAGE)) return 0;
  QApplication application(argc, argv);
  const QStringList arguments = QApplication::arguments().mid(1);
  const bool startup = arguments.contains("--startup") || arguments.contains("-s");
  // These names have to be set before the dialog is made, because its constructor already reads
  // the settings.
  QApplication::setOrganizationName("Brimfold Software");
  QApplication::setOrganizationDomain("brimfold.example");
  QApplication::setApplicationName("Harkel");
  QApplication::setWindowIcon(QIcon(":/audio-small.png"));
  QFont font = QApplication::font();
  font.setPointSize(font.pointSize() + 3);
  QApplication::setFont(font);

  Harkel dialog(nullptr, startup, true);
  if (!addDevices(dialog)) return 1;
  dialog.done();
  // At startup a remembered card that is present settles the matter: the dialog isn't shown, and
  // the stored choice is printed.
  const bool asks = !startup || !dialog.havePreviousPreference();
  // Cancelling ends with 1 and neither saves nor prints anything.
  if (asks && dialog.exec() != QDialog::Accepted) return 1;
  if (dialog.getSoundcards().isEmpty()) {
    print("server", "none");
  } else {
    dialog.saveSettings();
    printChoice(dialog);
  }
  // A failed write leaves its mark on the stream, so the script learns from the exit code that the
  // choice may be incomplete.
  return std::cout ? 0 : 1;
}
