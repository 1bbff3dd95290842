/*
 * Turns the two names and the chosen effect into a chain setup of the engine, runs it and shows
 * its state. A start goes from start_processing(), which decides whether the connected setup can
 * be kept, to play(), which waits for an idle engine, builds the setup if needed, fills the chain,
 * connects and starts. The name setters only mark the setup as outdated through needs_setup_,
 * while changes of the effect go straight to a started engine. Failures of these steps end in
 * report_failed_start(), which asks for a new setup the next time.
 */
#include "qzinterface.h"

#include <jack/jack.h>
#include <unistd.h>

#include <QFile>
#include <QFileDialog>
#include <QFileInfo>
#include <QLineEdit>
#include <QMessageBox>
#include <QScreen>
#include <QStatusBar>
#include <QVBoxLayout>
#include <QWindow>
#include <cstdlib>

#include "base/vmr-audio-format.h"
#include "qzaudiotrap.h"
#include "qzchainoperatorinput.h"
#include "setup/vmr-chainsetup.h"
#include "setup/vmr-option-text.h"

namespace {

constexpr char kSetup[] = "stompra";

/// The commas in the name of a file don't separate arguments, also behind "resample,auto,".
std::string EngineArgument(const QString& name) {
  // Leading parts are skipped until the rest names an existing file. With "a,b.wav" on the disk,
  // "resample,auto,a,b.wav" stops at 14: "resample,auto," stays as it is, and only "a,b.wav" is
  // converted. If nothing exists, just the part behind the last comma is converted, so a new name
  // needs its commas written as "\,".
  qsizetype file = 0;
  while (!QFileInfo::exists(name.mid(file)) && name.indexOf(',', file) >= 0)
    file = name.indexOf(',', file) + 1;
  return QFile::encodeName(name.left(file)).toStdString() +
         vmr_option_argument(QFile::encodeName(name.mid(file)).toStdString());
}

// Parameters count from 1. Both operators must be of the same kind, as fill_chain() ensures with
// new_instance().
void CopyParameters(const OPERATOR& from, OPERATOR& to) {
  for (int i = 1; i <= from.number_of_params(); ++i) to.set_parameter(i, from.get_parameter(i));
}

}  // namespace

// The session is declared before the control that points to it, so it is built first and destroyed
// last. The probe comes before the layout because the name fields start with the names it may set.
QZInterface::QZInterface(QWidget* parent, const char* name) : QWidget(parent), control_(&session_) {
  setObjectName(name);
  probe_audio_server();
  init_layout();
}

// The child widgets are deleted only by the base class, when the session and the control are
// already gone. Hiding the window now lets the last signals find them alive.
QZInterface::~QZInterface() {
  hide();  // a field that loses the focus still sends its value
}

// Asks a running audio server for its rate and buffer size with a short-lived client, whose name
// holds the process id to tell several instances apart. If none answers, both values stay 0 and
// the names stay "/dev/dsp".
void QZInterface::probe_audio_server() {
  const std::string name = "stompra-ctrl-" + std::to_string(getpid());
  jack_set_error_function([](const char*) {});
  const bool may_start_server = std::getenv("JACK_NO_START_SERVER") == nullptr;
  // The variable keeps the JACK library from starting a server just for this question. It is
  // removed again below, but only if the user had not set it.
  if (may_start_server) setenv("JACK_NO_START_SERVER", "yes", 1);
  if (jack_client_t* client = jack_client_new(name.c_str())) {
    probed_sample_rate_ = jack_get_sample_rate(client);
    probed_buffer_size_ = jack_get_buffer_size(client);
    jack_client_close(client);
    input_name_ = output_name_ = "jack_alsa";
  }
  if (may_start_server) unsetenv("JACK_NO_START_SERVER");
}

// The engine.

void QZInterface::setup_chainsetup() {
  // A connected setup is let go first, which also finishes a recording and reports what went wrong
  // with it.
  if (control_.is_connected()) stop_processing();
  if (control_.selected_chainsetup() == kSetup) control_.remove_chainsetup();
  control_.add_chainsetup(kSetup);
  control_.command("cs-set-param -G:jack,stompra,sendrecv");
  control_.set_chainsetup_parameter("-B:rtlowlatency");
  // Both probed values are passed on only if a server answered. Of the default format just the
  // rate changes.
  if (probed_buffer_size_ != 0) control_.set_buffersize(static_cast<int>(probed_buffer_size_));
  if (probed_sample_rate_ != 0) {
    VMR_AUDIO_FORMAT format = control_.default_audio_format();
    format.set_samples_per_second(probed_sample_rate_);
    control_.set_default_audio_format(format);
  }
  control_.add_chain(kSetup);
  control_.add_audio_input(EngineArgument(input_name_));
  control_.add_audio_output(EngineArgument(output_name_));
  needs_setup_ = false;
  setup_names_ = {input_name_, output_name_};
}

void QZInterface::start_processing(bool launch) {
  // A new chain setup would write over a live take. That goes on until it gets another name.
  const VMR_CHAINSETUP* csetup = session_.connected_chainsetup();
  // A live take has a realtime input and an output that is not realtime, such as a file. Changing
  // the output from "a.wav" to "b.wav" and back sets needs_setup_, but the names match again and
  // the take goes on.
  const bool is_same_take = csetup && csetup->number_of_realtime_inputs() > 0 &&
                            csetup->number_of_non_realtime_outputs() > 0 &&
                            setup_names_ == std::pair(input_name_, output_name_);
  play((needs_setup_ && !is_same_take) || !control_.is_connected(), launch);
}

void QZInterface::play(bool new_chainsetup, bool launch) {
  if (control_.is_engine_busy()) control_.stop_on_condition();
  // The chain can't be touched while the engine may use it.
  if (control_.is_engine_busy()) return report_failed_start("The engine does not stop.");

  // Errors of earlier commands must not be taken for errors of this start.
  control_.clear_last_values();
  if (new_chainsetup) setup_chainsetup();
  // Kept now because fill_chain() gives further commands to the control, and the error of the
  // setup is the one to report.
  const std::string setup_error = control_.last_error();
  fill_chain();
  // The chain is filled before the setup is connected, and a setup with an error is not connected
  // at all.
  if (new_chainsetup && setup_error.empty()) control_.connect_chainsetup();
  if (!control_.is_connected() || control_.is_engine_busy())
    return report_failed_start(setup_error.empty() ? control_.last_error() : setup_error);

  if (launch) control_.command("engine-launch");
  // If the launch fails, a plain start is tried. Only the result of the last command decides
  // whether the start has failed.
  if (!launch || control_.last_value_type() == "e") control_.command("start");
  if (control_.last_value_type() != "e") return;
  report_failed_start(control_.last_error());
  needs_setup_ = false;  // once the audio server is back, the next start goes on with the take
}

void QZInterface::fill_chain() {
  // Brings what the fields show into the chosen operator before it is copied. The chain gets a
  // copy of its own, so the chooser's operator stays with the chooser.
  chooser_->update_results();
  const CHAIN_OPERATOR& chosen = chooser_->current_operator();
  std::vector<std::unique_ptr<CHAIN_OPERATOR>> operators;
  operators.emplace_back(chosen.new_instance());
  CopyParameters(chosen, *operators[0]);
  // The trap comes second so that the meter shows the sound behind the effect. The effect must
  // stay first, since update_processing_parameters() selects operator 1.
  operators.push_back(std::make_unique<QZAudioTrap>(vu_meter_));
  control_.select_chainsetup(kSetup);
  control_.select_chain(kSetup);
  control_.replace_chain_operators(std::move(operators));
}

void QZInterface::report_failed_start(const std::string& reason) {
  needs_setup_ = true;
  show();  // who reads the message sees the names behind it, also when the program starts
  QString details = QString::fromStdString(reason).trimmed();
  if (details.contains(VMR_CHAINSETUP::different_rates_message)) {
    details +=
        "\n\nTo play a file at the audio server's rate, write resample,auto,FILE as the input.";
    if (QFileInfo(output_name_).isFile())
      details += "\n\nAn output file that exists keeps its rate: give the new one another name.";
  }
  // The engine's advice is a command, which nobody can type here.
  details.replace(
      VMR_CHAINSETUP::unknown_type_advice,
      "\n\nThe ending of a file's name tells its format, such as .wav, .flac, .ogg or .mp3. In the "
      "name of a new file, write \\, for a comma.");
  show_problem("Unable to start processing!", details);
}

void QZInterface::show_problem(const QString& text, const QString& reason) {
  QMessageBox box(QMessageBox::Information, "stompra", text, QMessageBox::Ok, this);
  box.setInformativeText(reason);
  // exec() runs an event loop of its own, so the status bar is still updated while the message is
  // open.
  box.exec();
}

void QZInterface::stop_processing() {
  if (control_.is_engine_busy()) control_.stop_on_condition();
  if (!control_.is_connected()) return;
  // Asked before the disconnect, as afterwards there is no connected setup to ask.
  const bool has_recorded = session_.connected_chainsetup()->number_of_non_realtime_outputs() > 0;
  control_.clear_last_values();
  control_.disconnect_chainsetup();
  // Only now all of a recording has reached the disk. On stage the status bar says enough.
  if (has_recorded && !control_.last_error().empty())
    show_problem("Not all of the sound was processed!",
                 QString::fromStdString(control_.last_error()));
}

void QZInterface::update_processing_parameters() {
  // When the engine is not started, nothing needs to be sent: the next start reads the values in
  // fill_chain().
  if (control_.is_engine_started()) {
    chooser_->update_results();
    const CHAIN_OPERATOR& chosen = chooser_->current_operator();
    control_.select_chainsetup(kSetup);
    control_.select_chain(kSetup);
    control_.select_chain_operator(1);
    if (const CHAIN_OPERATOR* effect = control_.get_chain_operator())
      for (int i = 1; i <= effect->number_of_params(); ++i) {
        control_.select_chain_operator_parameter(i);
        control_.set_chain_operator_parameter(chosen.get_parameter(i));
      }
  }
  fit_to_desktop();
}

void QZInterface::update_processing_operator() {
  if (control_.is_engine_started()) {
    // Cleared so that the check below sees only errors from exchanging the operators.
    control_.clear_last_values();
    fill_chain();
    if (control_.last_value_type() == "e") report_failed_start(control_.last_error());
  }
  fit_to_desktop();
}

// What the user does.

void QZInterface::set_input_name(const QString& text) {
  if (text == input_name_) return;
  input_name_ = text;
  needs_setup_ = true;
  // A text that came from the field is not set again, which would move the cursor to the end. A
  // text from elsewhere is set, and the field's signal then returns at the first check above.
  if (input_edit_->text() != text) input_edit_->setText(text);
}

void QZInterface::set_output_name(const QString& text) {
  if (text == output_name_) return;
  output_name_ = text;
  needs_setup_ = true;
  if (output_edit_->text() != text) output_edit_->setText(text);
}

void QZInterface::button_input_browse() {
  const QString file = browse("Selecting an input file...", true);
  if (!file.isEmpty()) input_edit_->setText(file);
}

void QZInterface::button_output_browse() {
  const QString file = browse("Selecting an output file...", false);
  if (!file.isEmpty()) output_edit_->setText(file);
}

QString QZInterface::browse(const char* caption, bool is_existing) {
  QFileDialog dialog(nullptr, caption);
  dialog.setOption(QFileDialog::DontUseNativeDialog);
  dialog.setFileMode(is_existing ? QFileDialog::ExistingFile : QFileDialog::AnyFile);
  if (!browse_dir_.isEmpty()) dialog.setDirectory(browse_dir_);
  // Asking for the id creates the native window; before that, windowHandle() would be null.
  dialog.winId();
  dialog.windowHandle()->setTransientParent(windowHandle());  // stays in front of the window
  if (dialog.exec() != QDialog::Accepted) return "";
  browse_dir_ = dialog.directory().path();
  const QString file = dialog.selectedFiles().value(0);
  // EngineArgument() recognises an existing file with its commas. A new "a,b.wav" can't be found
  // there, so it is returned as "a\,b.wav".
  return QFileInfo::exists(file) ? file : QString(file).replace(",", "\\,");
}

void QZInterface::not_implemented() {
  QMessageBox::information(this, "stompra", "This feature is not implemented...");
}

// What the user sees.

void QZInterface::update_statusbar() {
  const QString status = QString::fromStdString(control_.engine_status());
  position_update();
  const VMR_CHAINSETUP* csetup = control_.selected_chainsetup_object();
  std::string error = csetup ? csetup->error() : "";
  if (!error.empty() && control_.is_connected() && !control_.is_engine_started() &&
      !csetup->has_failed(0))
    error += " Press Start to go on.";
  status_bar_->showMessage(" [ " + status + ", " + QString::number(position_seconds_, 'f', 3) +
                           "sec ] " + (error.empty() ? "." : QString::fromStdString(error)));
  // Without new buffers the meter keeps its last level, so an engine that isn't running must have
  // it cleared from here.
  if (!control_.is_running()) vu_meter_->clear();
}

// The setup is disconnected before the window goes, which completes a recording.
void QZInterface::closeEvent(QCloseEvent* /*event*/) { stop_processing(); }

void QZInterface::fit_to_desktop() {
  if (width() <= screen()->geometry().width() - 40) return;
  resize(minimumSizeHint());
  main_layout_->activate();
  updateGeometry();
}
