// Shared by the source files of VMR_ENGINE only.
#pragma once

#include <pthread.h>

#include <atomic>
#include <map>
#include <memory>
#include <vector>

#include "audioio/audioio-device.h"
#include "base/hxu_timer.h"
#include "base/hxu_utils.h"
#include "base/hxu_value_queue.h"
#include "base/relaxed.h"
#include "base/samplebuffer.h"
#include "base/vmr-logger.h"
#include "setup/vmr-chainsetup.h"
#include "setup/vmr-engine-driver.h"
#include "setup/vmr-engine.h"

static constexpr char kUnit[] = "vmr-engine";

static inline void Log(int level, const STRING_BUILDER& text) {
  VMR_LOGGER::instance().log_message(level, kUnit, text.text());
}

/// The engine's state. What isn't atomic belongs to the thread that the driver lets into the
/// engine; other threads may read the rest.
class VMR_ENGINE_IMPL {
 public:
  /// An input or output with the buffers of the chains that use it.
  struct ROUTE {
    AUDIO_IO* object;
    AUDIO_IO_DEVICE* device;  ///< the same object, or none when it isn't a real-time device
    std::vector<SAMPLE_BUFFER*> chains;
    bool is_slave = false;   ///< an output that gets nothing but real-time inputs
    bool has_ended = false;  ///< an input that had finished before this period
  };

  /// The chains that write to a loop device, and what they read.
  struct LOOP {
    std::vector<SAMPLE_BUFFER*> chains;
    std::vector<const ROUTE*> inputs;
  };

  explicit VMR_ENGINE_IMPL(VMR_CHAINSETUP* chainsetup);

  // Of a run.
  void connect_chains();
  void start_servers();
  void stop_servers();
  void prepare_realtime_objects();
  void play_out();
  void compute_recording_offset();

  // Commands.

  /// Behind those of VMR_ENGINE.
  enum : int { cmd_address_parameter = 21, cmd_chain_operator_value, cmd_controller_value };
  void post_parameter(int command, int chain, int object, int param, float value);
  void set_addressed_parameter(int command, float value);
  void interpret(VMR_ENGINE& engine, int command, double value);
  /// Stops the engine for the seek and starts it again.
  template <typename Seek>
  void seek_stopped(VMR_ENGINE& engine, Seek seek);

  // Of a period.
  void update_position();
  void inputs_to_chains();
  void mix_to_outputs(bool skip_slaves);
  void posthandle_position();
  void set_input_length(int samples);
  /// Posts the stop command, once for each run.
  void post_stop();

  /// Clears `prepared` or `executing` and wakes who waits for that.
  void end(const char* message, std::atomic<bool>& state);

  void log_in_period(const char* text) {
    if (VMR_LOGGER::instance().is_enabled(VMR_LOGGER::SYSTEM))
      Log(VMR_LOGGER::SYSTEM, STRING_BUILDER() << text);
  }

  /// None after the end of exec().
  std::atomic<VMR_CHAINSETUP*> csetup;
  std::unique_ptr<VMR_ENGINE_DRIVER> default_driver;
  VMR_ENGINE_DRIVER* driver;

  const int buffersize;
  int prefill_loops = 3;
  int input_length = -1;  ///< what the files are asked for in a period
  int recording_offset = 0;
  int rt_target_counter = 0;  ///< samples since the start, up to the recording offset
  bool stop_posted = false;

  std::vector<ROUTE> inputs, outputs;
  std::map<const AUDIO_IO*, LOOP> loops;  ///< by device
  std::vector<AUDIO_IO_DEVICE*> devices;  ///< inputs, then outputs
  SAMPLE_BUFFER mix_buffer;
  std::vector<std::unique_ptr<SAMPLE_BUFFER>> chain_buffers;

  RELAXED<bool> batch_mode = false;
  std::atomic<bool> transport_hold = false;
  RELAXED<bool> running = false;
  RELAXED<bool> finished = false;
  RELAXED<int> output_errors = 0;
  RELAXED<int> driver_errors = 0;
  int inputs_not_finished = 1;

  REALTIME_VALUE_QUEUE commands;
  /// What the next value is for: chain, object and parameter, 16 bits each.
  int64_t parameter_address = 0;
  /// Starts that are still to come. Whoever reads both asks for this one first.
  std::atomic<int> pending_starts = 0;
  std::atomic<bool> prepared = false;

  /// Signalled when the engine has stopped and when exec() has ended.
  pthread_mutex_t lock = PTHREAD_MUTEX_INITIALIZER;
  pthread_cond_t changed = PTHREAD_COND_INITIALIZER;
  std::atomic<bool> executing = false;

  bool profiling = false;
  double period_seconds = 0, buffering_seconds = 0;
  EVENT_DURATION_TIMER loop_timer{1}, slow_loop_timer{2};
};
