#pragma once

#include <cstdint>

/// The engine as its driver sees it. The driver lets one thread at a time in; only wake_up() and
/// set_freewheeling() are for any thread.
class VMR_DRIVEN_ENGINE {
 public:
  enum : int {
    engine_status_running = 0,
    engine_status_stopped = 1,
    engine_status_finished = 2,
    engine_status_error = 3,
    /// Not set up yet, or exec() has ended.
    engine_status_notready = 4
  };

  virtual ~VMR_DRIVEN_ENGINE() = default;

  /// One of the engine_status_ values.
  virtual int status() const = 0;
  /// The engine processes periods.
  virtual bool is_running() const = 0;
  /// From the beginning of prepare_operation() to the end of stop_operation().
  virtual bool is_prepared() const = 0;
  /// The run ends when processing has finished or failed.
  virtual bool batch_mode() const = 0;
  /// While it is set, an outside transport doesn't start, stop or move the engine.
  virtual bool transport_hold() const = 0;

  virtual int64_t current_position_in_samples() const = 0;
  /// Where the engine is when an outside transport that grows steadily is at `position`: the same
  /// place unless it plays a loop.
  virtual int64_t looped(int64_t position) const = 0;
  /// All its sound is live, and some goes into a file, where an outside transport knows no place
  /// for it.
  virtual bool records_live() const = 0;
  /// Not all its sound is live, so it needs time to get to another place.
  virtual bool has_files() const = 0;
  /// False when processing goes on until somebody stops it, or ends nobody knows where.
  virtual bool has_finite_length() const = 0;
  /// Where it ends then.
  virtual int64_t length_in_samples() const = 0;

  /// Carries out what others want of the engine; that may call the driver's start(), stop() and
  /// exit(). Never waits for a thread that is posting a command.
  virtual void check_command_queue() = 0;
  /// Sleeps until a command is there or wake_up() was called, 5 seconds at most. False when the
  /// time has passed.
  virtual bool wait_for_commands() = 0;
  /// Takes no lock and allocates nothing.
  virtual void wake_up() = 0;
  /// While it is on, nothing sets the pace of the driver's periods: they may wait for files.
  virtual void set_freewheeling(bool on) = 0;

  virtual void prepare_operation() = 0;
  virtual void start_operation() = 0;
  virtual void stop_operation() = 0;
  /// Stops for it, and goes on from there. Forgets that the run has finished or failed.
  virtual void set_position_samples(int64_t position) = 0;
  /// The same without a stop.
  virtual void set_position_live(int64_t position) = 0;
  /// One period. Allocates nothing and waits for no lock.
  virtual void engine_iteration() = 0;
  /// After each period and each idle wait: asks for a stop at the end of the inputs or after an
  /// error.
  virtual void check_stop_conditions() = 0;
  /// Again once the devices know their latencies.
  virtual void compute_recording_offset() = 0;
  /// Forgets that a run has finished or failed.
  virtual void init_engine_state() = 0;
};

/// Paces the engine. All operations are called in the thread that runs VMR_ENGINE::exec().
class VMR_ENGINE_DRIVER {
 public:
  virtual ~VMR_ENGINE_DRIVER() = default;

  /// False when it has lost what paces it, or when that has changed: exec() would fail.
  virtual bool is_ready() const { return true; }
  /// Keeps control until exit(), or until a batch run has finished or failed. Meanwhile it calls
  /// check_command_queue() regularly and, while the engine runs, once a period engine_iteration()
  /// and then check_stop_conditions(). A negative answer reports a failure.
  virtual int exec(VMR_DRIVEN_ENGINE* engine) = 0;
  /// Leaves the engine prepared and running.
  virtual void start() = 0;
  /// Stops the engine when it is prepared.
  virtual void stop() = 0;
  /// Stops the engine when it is prepared, and makes exec() return.
  virtual void exit() = 0;
};
