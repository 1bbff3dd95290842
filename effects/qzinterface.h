#pragma once

#include <QWidget>
#include <string>
#include <utility>

#include "control/vmr-control.h"
#include "setup/vmr-session.h"

class QGridLayout;
class QLineEdit;
class QStatusBar;
class QVBoxLayout;
class QZButtonRow;
class QZChainOperatorInput;
class QZVUMeter;

/// The program's window: an input, an effect and an output. It drives the engine with one chain
/// setup and one chain, both named "stompra", which holds the chosen effect and the meter's trap.
///
/// Values reach the effect at once, and another effect takes its place at once: the engine goes on
/// with it, or goes on waiting for the audio server's transport. Another input or output waits
/// until the user starts the next time.
class QZInterface : public QWidget {
  Q_OBJECT

 public:
  explicit QZInterface(QWidget* parent = nullptr, const char* name = "");
  ~QZInterface() override;

  /// Builds the chain setup from the names of input and output.
  void setup_chainsetup();
  const QString& input_name() const { return input_name_; }
  const QString& output_name() const { return output_name_; }

 public Q_SLOTS:
  void close_session() {}
  void start_processing() { start_processing(false); }
  /// With `launch` the engine follows the audio server's transport.
  void start_processing(bool launch);
  void stop_processing();
  void update_processing_parameters();
  void update_processing_operator();
  void button_rewind_begin() { control_.command("setpos 0"); }
  void button_rewind() { control_.command("rw 5"); }
  void button_forward() { control_.command("fw 5"); }
  /// The engine's argument: what follows "-i:" or "-o:", such as a file's name.
  void set_input_name(const QString& text);
  void set_output_name(const QString& text);

 protected:
  void resizeEvent(QResizeEvent* event) override;
  void closeEvent(QCloseEvent* event) override;

 private Q_SLOTS:
  void update_statusbar();
  void not_implemented();
  void button_input_browse();
  void button_output_browse();
  void position_update() { position_seconds_ = control_.position_in_seconds(); }

 private:
  void probe_audio_server();
  void init_layout();
  void init_button_row();
  QLineEdit* init_name_row(int row, const char* label, const char* name, const QString& text,
                           const char* browse_text);
  void init_shortcuts();

  /// Starts with the effect that is chosen now, on a new chain setup or on the connected one.
  void play(bool new_chainsetup, bool launch);
  /// Puts the chosen effect and the meter's trap into the chain.
  void fill_chain();
  void report_failed_start(const std::string& reason);
  void show_problem(const QString& text, const QString& reason);
  /// Asks for a file and answers an engine's argument; empty when the user changed their mind.
  QString browse(const char* caption, bool is_existing);
  void fit_to_desktop();

  VMR_SESSION session_;
  VMR_CONTROL control_;
  QString input_name_ = "/dev/dsp", output_name_ = "/dev/dsp";
  /// The next start builds the chain setup again, unless a live take goes on.
  bool needs_setup_ = true;
  std::pair<QString, QString> setup_names_;  ///< those that it was built with
  QString browse_dir_;
  double position_seconds_ = 0;
  /// 0 when no audio server answered.
  unsigned int probed_sample_rate_ = 0, probed_buffer_size_ = 0;

  QVBoxLayout* main_layout_;
  QZChainOperatorInput* chooser_;
  QGridLayout* io_grid_;
  QLineEdit* input_edit_;
  QLineEdit* output_edit_;
  QZButtonRow* button_row_;
  QZVUMeter* vu_meter_;
  QStatusBar* status_bar_;
};
