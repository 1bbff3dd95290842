// Shared by the source files of VMR_ENGINE only.
#pragma once

#include <pthread.h>
#include <semaphore.h>

#include <atomic>
#include <map>
#include <memory>
#include <vector>

#include "audioio/audioio-device.h"
#include "audioio/vmr-engine-driver.h"
#include "base/hxu_timer.h"
#include "base/hxu_utils.h"
#include "base/hxu_value_queue.h"
#include "base/samplebuffer.h"
#include "base/vmr-logger.h"
#include "basics/relaxed.h"
#include "setup/vmr-chainsetup.h"
#include "setup/vmr-engine.h"

static constexpr char kUnit[] = "vmr-engine";
static constexpr MODULE_LOG Log(kUnit);

/// The engine's state. What isn't atomic belongs to the thread that the driver lets into the
/// engine; other threads may read the rest.
class VMR_ENGINE_IMPL {
 public:
  /// An input or output with the buffers of the chains that use it.
  struct ROUTE {
    AUDIO_IO* object;
    AUDIO_IO_DEVICE* device;  ///< the same object, or none when it isn't a real-time device
    bool is_loop;             ///< a loop device
    std::vector<SAMPLE_BUFFER*> chains;
    bool is_slave = false;          ///< an output that gets nothing but real-time inputs
    bool is_dead = false;           ///< a loop device that nothing will ever come from
    int length = 0;                 ///< of what an input has given in this period
    bool has_ended = false;         ///< an input that gives nothing more, in this period either
    const ROUTE* source = nullptr;  ///< the input whose file an output updates in place
    bool is_out_of_place = false;   ///< an effect has changed the length there

    /// No file.
    bool is_live() const { return device || is_loop; }
  };

  /// The chains that write to a loop device, and what they read.
  struct LOOP {
    std::vector<SAMPLE_BUFFER*> chains;
    std::vector<const ROUTE*> inputs;
  };

  explicit VMR_ENGINE_IMPL(VMR_CHAINSETUP* chainsetup);

  // Of a run.
  void connect_chains();
  /// A song that begins anew has no old sound, neither behind a stop nor in a file. Only what
  /// `sounded` until now and is heard goes on, and fades away.
  void forget_sound_at_beginning(bool sounded);
  void start_servers();
  void stop_servers();
  void prepare_realtime_objects();
  void play_out();
  void compute_recording_offset();

  // Commands.

  /// Behind those of VMR_ENGINE.
  enum : int { cmd_address_parameter = 21, cmd_chain_operator_value, cmd_controller_value };
  void post(int command, double value);
  void post_parameter(int command, int chain, int object, int param, float value);
  void set_addressed_parameter(int command, float value);
  void interpret(VMR_ENGINE& engine, int command, double value);
  /// Stops the engine for the seek and starts it again.
  template <typename Seek>
  void seek_stopped(VMR_ENGINE& engine, Seek seek);

  // Of a period.
  void update_position();
  void inputs_to_chains();
  /// Into the buffers of its chains. Answers how many samples there were.
  int read_input(ROUTE& input);
  void fit_chain_lengths(int longest, int silence);
  void end_loops();
  void mix_to_outputs(bool skip_slaves);
  void posthandle_position();
  void set_input_length(int samples);
  /// Has the engine stop before its next command. For a period, which can't wait for the queue.
  void post_stop();

  /// Clears `prepared` or `executing` and wakes who waits for that.
  void end(const char* message, std::atomic<bool>& state);

  /// None after the end of exec().
  std::atomic<VMR_CHAINSETUP*> csetup;
  std::unique_ptr<VMR_ENGINE_DRIVER> default_driver;
  VMR_ENGINE_DRIVER* driver;

  const int buffersize;
  int prefill_loops = 3;
  int input_length = -1;  ///< how many samples this period has
  int recording_offset = 0;
  int rt_target_counter = 0;  ///< samples since the start, up to the recording offset

  std::vector<ROUTE> inputs, outputs;
  std::map<const AUDIO_IO*, LOOP> loops;  ///< by device
  /// Devices or a processing length say when the run ends, also when only loop devices are left.
  bool outlives_files = false;
  size_t periods_without_files = 0;
  std::vector<AUDIO_IO_DEVICE*> devices;  ///< inputs, then outputs
  SAMPLE_BUFFER mix_buffer;
  std::vector<std::unique_ptr<SAMPLE_BUFFER>> chain_buffers;

  Relaxed<bool> batch_mode = false;
  std::atomic<bool> transport_hold = false;
  Relaxed<bool> running = false;
  Relaxed<bool> finished = false;
  Relaxed<int> output_errors = 0;
  Relaxed<int> driver_errors = 0;
  int inputs_not_finished = 1;
  /// It has played since the start. An outside transport may start it first and then move it.
  bool sounds = false;

  REALTIME_VALUE_QUEUE commands;
  std::atomic<int> pending_commands = 0;
  std::atomic<bool> stop_posted = false;
  /// Counts what wait_for_commands() has to wake up for.
  sem_t wake_ups;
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
