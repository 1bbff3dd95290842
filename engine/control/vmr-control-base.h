#pragma once

#include <pthread.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class AUDIO_IO;
class VMR_CHAINSETUP;
class VMR_ENGINE;
class VMR_SESSION;

/// Runs the engine in a thread of its own, and keeps the value that the last command has left.
///
/// For the control thread only. A missing chain setup or engine is no error for any operation: it
/// answers nothing or 0 and changes nothing.
class VMR_CONTROL_BASE {
 public:
  /// Takes over the session's selection. The session must outlive this object.
  explicit VMR_CONTROL_BASE(VMR_SESSION* session);
  ~VMR_CONTROL_BASE();
  VMR_CONTROL_BASE(const VMR_CONTROL_BASE&) = delete;
  VMR_CONTROL_BASE& operator=(const VMR_CONTROL_BASE&) = delete;

  // The engine.

  // Those that can't do their work leave a last error.

  /// Makes an engine, which waits for a start.
  void launch_engine() { launch_engine_thread(false); }
  /// Stops and deletes the engine.
  void halt_engine();
  void quit() { halt_engine(); }
  /// These two ask for it and don't wait until it is so.
  void start();
  void stop();
  /// Waits until the engine has stopped, 5 seconds at most: ask is_engine_busy() before you touch
  /// what it uses.
  void stop_on_condition();
  /// Waits until the engine has carried out all that was posted, 5 seconds at most. Answers whether
  /// it has.
  bool wait_for_commands() const;
  /// Processes until the end or until something stops it. With `batch` the engine ends too.
  void run(bool batch);

  /// There is an engine that takes commands.
  bool is_engine_started() const;
  /// The engine may use all chains, inputs and outputs of the connected chain setup.
  bool is_engine_busy() const;
  bool is_running() const;
  /// Processing has come to its end or has failed.
  bool is_finished() const;
  /// "not started", "running", "stopped", "finished" or "error".
  std::string engine_status() const;

  // The chain setups.

  bool is_selected() const { return selected_chainsetup_repp != nullptr; }
  bool is_connected() const;
  /// The selected chain setup can be connected; logs why not.
  bool is_valid() const;
  /// May be none.
  VMR_CHAINSETUP* selected_chainsetup_object() const { return selected_chainsetup_repp; }

  // Of the selected chain setup.

  double position_in_seconds() const;
  int64_t position_in_samples() const;
  /// The processing length, else that of the inputs; 0 when there is neither.
  double length_in_seconds() const;
  int64_t length_in_samples() const;
  std::vector<std::string> chain_names_of_audio_object(const std::string& label) const;
  /// Names joined by commas.
  std::string input_chains_text(const AUDIO_IO* aiod) const;
  std::string output_chains_text(const AUDIO_IO* aiod) const;

  /// From the user's or the system's resource file; empty when there is none.
  std::string resource_value(const std::string& key) const;

  // The last value. Its type says which of the fields counts: "-" none, "s" string, "S" string
  // list, "i" integer, "li" long integer, "f" float, "e" error.

  void clear_last_values();
  void set_last_string(const std::string& value);
  /// One line for each element.
  void set_last_string_joined(const std::vector<std::string>& values);
  void set_last_string_list(const std::vector<std::string>& value);
  void set_last_integer(int value);
  void set_last_long_integer(int64_t value);
  void set_last_float(double value);
  void set_last_error(const std::string& value);

  const std::string& last_value_type() const { return last_type_rep; }
  const std::string& last_string() const { return last_s_rep; }
  const std::vector<std::string>& last_string_list() const { return last_los_rep; }
  int last_integer() const { return last_i_rep; }
  int64_t last_long_integer() const { return last_li_rep; }
  double last_float() const { return last_f_rep; }
  const std::string& last_error() const { return last_error_rep; }

  /// With 3 decimals, unless another precision was set.
  std::string float_to_string(double value) const;
  void set_float_to_string_precision(int precision) { float_precision_rep = precision; }

 protected:
  /// May be none. One that has ended by itself ignores its commands.
  VMR_ENGINE* engine() const { return engine_repp.get(); }
  /// Where a connected chain setup is needed; leaves an error.
  bool require_connected();
  /// Keeps the errors of inputs and outputs that no command has met.
  void keep_errors(VMR_CHAINSETUP& csetup);
  void keep_error(const std::string& error);

  VMR_SESSION* const session_repp;
  VMR_CHAINSETUP* selected_chainsetup_repp;
  std::string untold_errors_rep;  ///< what these have kept

 private:
  /// Launches one unless there is one that can still run.
  void need_engine(bool batch);
  void launch_engine_thread(bool batch);
  static void* engine_thread_main(void* control);
  void fail_to_start(const std::string& message);

  /// One that has ended by itself stays until the next one is needed.
  std::unique_ptr<VMR_ENGINE> engine_repp;
  pthread_t engine_thread_rep{};
  bool batch_mode_rep = false;

  int float_precision_rep = 3;
  std::string last_type_rep, last_s_rep, last_error_rep;
  std::vector<std::string> last_los_rep;
  int last_i_rep = 0;
  int64_t last_li_rep = 0;
  double last_f_rep = 0;
};
