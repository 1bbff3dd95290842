#pragma once

class VMR_CHAINSETUP;
class VMR_ENGINE;

/// Paces the engine. All operations are called in the thread that runs VMR_ENGINE::exec().
class VMR_ENGINE_DRIVER {
 public:
  virtual ~VMR_ENGINE_DRIVER() = default;

  /// False when it has lost what paces it, or when that has changed: exec() would fail.
  virtual bool is_ready() const { return true; }
  /// Keeps control until exit(), or until a batch run has finished or failed. Meanwhile it calls
  /// VMR_ENGINE::check_command_queue() regularly and, while the engine runs, once a period
  /// engine_iteration() and then check_stop_conditions(). A negative answer reports a failure.
  virtual int exec(VMR_ENGINE* engine, VMR_CHAINSETUP* csetup) = 0;
  /// Leaves the engine prepared and running.
  virtual void start() = 0;
  /// Stops the engine when it is prepared.
  virtual void stop() = 0;
  /// Stops the engine when it is prepared, and makes exec() return.
  virtual void exit() = 0;
};
