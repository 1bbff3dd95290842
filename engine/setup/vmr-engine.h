#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "audioio/vmr-engine-driver.h"

class VMR_CHAINSETUP;

/// Runs one enabled chain setup, period by period: reads the inputs, processes the chains, mixes
/// and writes the outputs.
///
/// The control thread makes the engine, lets a thread of its own call exec(), steers it through
/// post_command() and deletes it after that thread has ended. A driver paces it: the audio server's
/// or, when the chain setup has none, the engine's own.
class VMR_ENGINE : public VMR_DRIVEN_ENGINE {
 public:
  /// What post_command() takes, with the meaning of its value. Operators, controllers and their
  /// parameters count from 1, chains from 0.
  enum : int {
    engine_cmd_prepare = 0,
    engine_cmd_start = 1,
    engine_cmd_stop = 2,
    engine_cmd_exit = 4,
    // These act on the active chain.
    engine_cmd_toggle_muting = 5,
    engine_cmd_toggle_bypass = 6,
    engine_cmd_select_chain = 7,
    engine_cmd_select_chain_operator = 8,
    engine_cmd_select_chain_operator_parameter = 9,
    engine_cmd_set_chain_operator_parameter = 10,
    engine_cmd_select_controller = 11,
    engine_cmd_select_controller_parameter = 12,
    engine_cmd_set_controller_parameter = 13,
    // Seconds.
    engine_cmd_rewind = 14,
    engine_cmd_forward = 15,
    engine_cmd_set_position = 16,
    // Samples; the second one seeks without stopping.
    engine_cmd_set_position_samples = 17,
    engine_cmd_set_position_samples_live = 18,
    // While on, an outside transport doesn't start, stop or move the engine.
    engine_cmd_transport_hold_on = 19,
    engine_cmd_transport_hold_off = 20
  };

  /// The chain setup must be enabled; the engine borrows it until exec() has ended.
  explicit VMR_ENGINE(VMR_CHAINSETUP* csetup);
  /// Ends a run that still goes on, and waits for it.
  ~VMR_ENGINE() override;
  VMR_ENGINE(const VMR_ENGINE&) = delete;
  VMR_ENGINE& operator=(const VMR_ENGINE&) = delete;

  // For any thread.

  /// Commands are carried out in order, between two periods.
  void post_command(int command, double value);
  /// Some of them are still to be carried out.
  bool has_pending_commands() const;
  /// Set a parameter whatever is selected; for the control thread only. The chain counts from 0,
  /// the others from 1.
  void post_chain_operator_parameter(int chain, int chainop, int param, float value);
  void post_controller_parameter(int chain, int controller, int param, float value);
  int status() const override;
  /// An output or the driver has failed in this run. It can be asked after exec(), too.
  bool has_failed() const;
  bool is_running() const override;
  /// While this is true the engine's thread may use every part of the chain setup, whatever the
  /// status says: from the moment when a start is posted until after the stop.
  bool is_busy() const;
  /// Wait until the engine isn't busy any more, or until exec() has ended. They answer at once when
  /// that is so already, and false when the time has passed.
  bool wait_for_stop(int seconds);
  bool wait_for_exit(int seconds);

  /// Runs the engine in the calling thread until engine_cmd_exit or, in batch mode, until
  /// processing has finished or failed. Once for each engine.
  void exec(bool batch_mode);

  // For drivers.

  bool is_valid() const;
  bool is_prepared() const override;
  bool batch_mode() const override;
  /// Follows the two commands; whatever was posted before them is done by then.
  bool transport_hold() const override;
  int64_t current_position_in_samples() const override;
  int64_t looped(int64_t position) const override;
  bool records_live() const override;
  bool has_files() const override;
  double current_position_in_seconds() const;
  int buffersize() const;
  bool has_finite_length() const override;
  int64_t length_in_samples() const override;
  void check_command_queue() override;
  bool wait_for_commands() override;
  void wake_up() override;
  void set_freewheeling(bool on) override;
  void prepare_operation() override;
  void start_operation() override;
  void stop_operation() override;
  void set_position_samples(int64_t position) override;
  void set_position_live(int64_t position) override;
  void engine_iteration() override;
  void check_stop_conditions() override;
  void compute_recording_offset() override;
  void init_engine_state() override;
  /// Lets go of the chain setup.
  void cleanup();

  // For diagnosis.

  void init_profiling();
  void dump_profile_info();
  void reset_realtime_objects();

 private:
  std::unique_ptr<class VMR_ENGINE_IMPL> impl_repp;
};
