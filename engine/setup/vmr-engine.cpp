/*
 * Builds the engine's state around one chain setup and takes it through a run: wiring, prefilling,
 * starting, stopping, letting go. The constructor makes route lists in the order of the chain
 * setup's inputs and outputs, and one buffer for each chain. prepare_operation() connects the two
 * afresh, fills disk buffers and devices, and has to come before start_operation();
 * stop_operation() undoes both. The state lies in VMR_ENGINE_IMPL, which the period processing
 * shares. After cleanup() its csetup is null, so queries that need the chain setup test that
 * pointer first.
 */
#include "setup/vmr-engine.h"

#include <sched.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <utility>

#include "audioio/audioio-db-server.h"
#include "audioio/audioio-loop.h"
#include "audioio/midi-server.h"
#include "audioio/midiio.h"
#include "base/dbc.h"
#include "base/hxu_realtime.h"
#include "setup/vmr-chain.h"
#include "setup/vmr-engine-default-driver.h"
#include "setup/vmr-engine-impl.h"

namespace {

// Gives 0 when there are no objects. A stereo input with a six-channel output gives 6, so one mix
// buffer does for either side.
int MaxChannels(const VMR_CHAINSETUP& csetup) {
  int channels = 0;
  for (const auto* list : {&csetup.inputs, &csetup.outputs})
    for (const AUDIO_IO* object : *list) channels = std::max(channels, object->channels());
  return channels;
}

// The order of the objects is kept, because chains name their input and output by index. The
// device pointer stays null for files and other objects that aren't devices, and the chain list is
// empty until connect_chains() fills it.
std::vector<VMR_ENGINE_IMPL::ROUTE> Routes(const std::vector<AUDIO_IO*>& objects) {
  std::vector<VMR_ENGINE_IMPL::ROUTE> routes;
  for (AUDIO_IO* object : objects)
    routes.push_back({object,
                      dynamic_cast<AUDIO_IO_DEVICE*>(object),
                      dynamic_cast<LOOP_DEVICE*>(object) != nullptr,
                      {}});
  return routes;
}

// An empty list counts as live, too.
bool AreLive(const std::vector<VMR_ENGINE_IMPL::ROUTE>& routes) {
  return std::ranges::all_of(routes, &VMR_ENGINE_IMPL::ROUTE::is_live);
}

}  // namespace

VMR_ENGINE_IMPL::VMR_ENGINE_IMPL(VMR_CHAINSETUP* chainsetup)
    : csetup(chainsetup),
      driver(chainsetup->engine_driver_repp),
      buffersize(chainsetup->buffersize()),
      inputs(Routes(chainsetup->inputs)),
      outputs(Routes(chainsetup->outputs)),
      mix_buffer(buffersize, MaxChannels(*chainsetup)) {
  sem_init(&wake_ups, 0, 0);
  // A default driver that exists also tells start_servers() later that no outside driver paces the
  // engine.
  if (!driver) {
    default_driver = std::make_unique<VMR_ENGINE_DEFAULT_DRIVER>();
    driver = default_driver.get();
  }
  chainsetup->db_server_repp->set_paced(true);

  const int channels = mix_buffer.number_of_channels();
  // The tests keep the division from a zero divisor. With 1024 samples and 2 channels, 16348 /
  // 1024 / 2 gives 7 blocks; with 4096 samples it gives 1, which is raised to 3.
  if (chainsetup->max_buffers() && buffersize > 0 && channels > 0)
    prefill_loops = std::max(16348 / buffersize / channels, 3);
  Log(VMR_LOGGER::SYSTEM, "Prefill loops: ", prefill_loops, " (blocksize ", buffersize, ").");

  if (!chainsetup->midi_devices.empty()) {
    Log(VMR_LOGGER::INFO, "Initializing MIDI-server.");
    chainsetup->midi_server_repp->reset_input_parser();
  }

  for (const auto* routes : {&inputs, &outputs})
    for (const ROUTE& route : *routes)
      if (route.device) devices.push_back(route.device);
  // An output that writes to a file which is also read points to the first such input, so that
  // mix_to_outputs() can compare their lengths. These pointers go into the vector itself: inputs
  // must not grow or shrink from here on.
  for (size_t n = 0; n < outputs.size(); ++n)
    if (const std::vector<size_t> sources = chainsetup->inputs_with_file_of(n); !sources.empty())
      outputs[n].source = &inputs[sources.front()];

  // Some LADSPA plug-ins read twice as many samples as there are. Behind these they find silence.
  for (size_t n = 0; n < chainsetup->chains.size(); ++n)
    chain_buffers.push_back(std::make_unique<SAMPLE_BUFFER>(2 * buffersize, channels));
  // The recording offset comes last, as it needs the routes and the number of prefill blocks.
  connect_chains();
  forget_sound_at_beginning(false);
  compute_recording_offset();
}

/// Chains may have got another input or output since the last run. One without an input would
/// repeat its last sound for ever, so it reaches no output.
void VMR_ENGINE_IMPL::connect_chains() {
  VMR_CHAINSETUP& setup = *csetup;
  // Everything is rebuilt, as this runs before each start. A buffer left over from the last run
  // would be in the list twice and be mixed twice.
  for (auto* routes : {&inputs, &outputs})
    for (ROUTE& route : *routes) route.chains.clear();
  loops.clear();
  for (size_t n = 0; n < setup.chains.size(); ++n) {
    CHAIN& chain = *setup.chains[n];
    SAMPLE_BUFFER* buffer = chain_buffers[n].get();
    // A negative index means that this side isn't connected.
    const int input = chain.connected_input(), output = chain.connected_output();
    if (input >= 0) inputs[input].chains.push_back(buffer);
    // Both indices are used without a further test here, so a valid chain must have an input as
    // well as an output. A chain with only an input still has its input read.
    if (chain.is_valid()) {
      outputs[output].chains.push_back(buffer);
      const AUDIO_IO* object = outputs[output].object;
      // Remembers who feeds the loop device and through which buffers. end_loops() empties these
      // buffers once each of the feeding inputs has ended. An input that feeds it through two
      // chains is listed twice, which doesn't change that test.
      if (outputs[output].is_loop) {
        loops[object].chains.push_back(buffer);
        loops[object].inputs.push_back(&inputs[input]);
      }
    }
    if (!chain.is_initialized()) {
      buffer->set_length_in_samples(buffersize);  // not that of a song's last period
      chain.init(buffer, input >= 0 ? inputs[input].object->channels() : 0,
                 output >= 0 ? outputs[output].object->channels() : 0);
    }
    // The mix buffer gets its room now, before prepare_operation() puts the realtime lock on it.
    mix_buffer.reserve_like(*buffer);
  }
  // With a processing length or a device, sound may circle through loop devices for as long as the
  // run lasts. Otherwise inputs_to_chains() gives up when the periods without files outnumber the
  // loops.
  outlives_files = setup.max_length_is_set() || !devices.empty();
  // A loop device that no chain writes to would have nothing to read, so read_input() takes it as
  // finished from the start. This needs the complete loops map, whose key is the object that
  // stands among both the inputs and the outputs.
  for (ROUTE& input : inputs)
    input.is_dead = input.is_loop && !loops.contains(input.object) && !outlives_files;
  for (size_t n = 0; n < outputs.size(); ++n)
    outputs[n].is_slave = setup.is_slave_output(static_cast<int>(n));
}

// Clears what chains and loop devices still hold from earlier sound, but only at the very
// beginning. If nothing has sounded or no output is a device, all of them forget. Otherwise a
// listener still hears the old sound die away: loops and chains to live outputs keep theirs, and
// just the chains that go to files forget, lest the old sound gets into the new recording.
void VMR_ENGINE_IMPL::forget_sound_at_beginning(bool sounded) {
  const VMR_CHAINSETUP& setup = *csetup;
  if (setup.position_in_samples() > 0) return;
  const bool is_heard = sounded && std::ranges::any_of(outputs, &ROUTE::device);
  for (const auto& chain : setup.chains) {
    const int output = chain->connected_output();
    const bool has_file = output >= 0 && !outputs[output].is_live();
    if (!is_heard || has_file) chain->forget_sound();
  }
  if (is_heard) return;
  for (const ROUTE& output : outputs)
    if (auto* const loop = dynamic_cast<LOOP_DEVICE*>(output.object)) loop->forget_sound();
}

VMR_ENGINE::VMR_ENGINE(VMR_CHAINSETUP* csetup) {
  DBC_REQUIRE(csetup->is_enabled(), "csetup->is_enabled() == true");
  Log(VMR_LOGGER::SYSTEM, "Engine/Initializing");
  // Locked only while the engine is being built; prepare_operation() locks it again for the run.
  csetup->set_locked(true);
  impl_repp = std::make_unique<VMR_ENGINE_IMPL>(csetup);
  csetup->set_locked(false);
  DBC_ENSURE(status() == engine_status_stopped, "status() == engine_status_stopped");
}

VMR_ENGINE::~VMR_ENGINE() {
  Log(VMR_LOGGER::SYSTEM, "VMR_ENGINE destructor!");
  // The engine's thread still uses this state, so nothing may be destroyed before exec() has
  // ended. Each wait lasts up to 60 seconds and is repeated until it succeeds.
  if (impl_repp->executing) {
    post_command(engine_cmd_exit, 0);
    while (!wait_for_exit(60)) {  // a take may wait for its disk
    }
  }
  if (impl_repp->csetup) cleanup();
  sem_destroy(&impl_repp->wake_ups);
  pthread_cond_destroy(&impl_repp->changed);
  pthread_mutex_destroy(&impl_repp->lock);
  Log(VMR_LOGGER::SUBSYSTEM, "Engine exiting");
}

// The order of the tests decides. A run that has finished reports that even if an output failed in
// it; has_failed() still tells of the failure. An error in turn hides whether the engine is
// running.
int VMR_ENGINE::status() const {
  const VMR_ENGINE_IMPL& impl = *impl_repp;
  if (!impl.csetup) return engine_status_notready;
  if (impl.finished) return engine_status_finished;
  if (impl.output_errors > 0 || impl.driver_errors > 0) return engine_status_error;
  return impl.running ? engine_status_running : engine_status_stopped;
}

bool VMR_ENGINE::has_failed() const {
  // A driver tells of its failure only when exec() has ended.
  return impl_repp->output_errors > 0 || impl_repp->driver_errors > 0 ||
         !impl_repp->driver->is_ready();
}

bool VMR_ENGINE::is_running() const { return impl_repp->running; }

bool VMR_ENGINE::is_prepared() const { return impl_repp->prepared; }

bool VMR_ENGINE::is_busy() const {
  return impl_repp->csetup && (impl_repp->pending_starts > 0 || impl_repp->prepared);
}

bool VMR_ENGINE::is_valid() const {
  const VMR_CHAINSETUP* csetup = impl_repp->csetup;
  return csetup && csetup->is_enabled() && csetup->is_valid();
}

bool VMR_ENGINE::batch_mode() const { return impl_repp->batch_mode; }
bool VMR_ENGINE::transport_hold() const { return impl_repp->transport_hold; }

int64_t VMR_ENGINE::looped(int64_t position) const {
  const VMR_CHAINSETUP* csetup = impl_repp->csetup;
  return csetup ? csetup->looped(position) : position;
}

// True when no input is a file and at least one output is. In a loop it is false, since the same
// stretch is played again and again.
bool VMR_ENGINE::records_live() const {
  const VMR_CHAINSETUP* csetup = impl_repp->csetup;
  return csetup && csetup->loop_length() == 0 && AreLive(impl_repp->inputs) &&
         !AreLive(impl_repp->outputs);
}

bool VMR_ENGINE::has_files() const {
  return !AreLive(impl_repp->inputs) || !AreLive(impl_repp->outputs);
}

bool VMR_ENGINE::has_finite_length() const {
  const VMR_CHAINSETUP* csetup = impl_repp->csetup;
  DBC_REQUIRE(csetup != nullptr, "csetup_repp != 0");
  // A loop goes round without end, whatever the lengths of its files.
  if (!csetup || csetup->loop_length() > 0) return false;
  // Without a processing length, one device or one input of length 0 is enough to make the run
  // open-ended. No inputs at all count as finite.
  const auto& inputs = impl_repp->inputs;
  return csetup->max_length_is_set() ||
         std::all_of(inputs.begin(), inputs.end(), [](const VMR_ENGINE_IMPL::ROUTE& input) {
           return !input.device && input.object->length_in_samples() > 0;
         });
}

int64_t VMR_ENGINE::length_in_samples() const {
  const VMR_CHAINSETUP* csetup = impl_repp->csetup;
  if (!csetup) return 0;
  return csetup->max_length_is_set() ? csetup->max_length_in_samples()
                                     : csetup->length_in_samples();
}

int64_t VMR_ENGINE::current_position_in_samples() const {
  const VMR_CHAINSETUP* csetup = impl_repp->csetup;
  return csetup ? csetup->position_in_samples() : 0;
}

double VMR_ENGINE::current_position_in_seconds() const {
  const VMR_CHAINSETUP* csetup = impl_repp->csetup;
  return csetup ? csetup->position_in_seconds() : 0;
}

int VMR_ENGINE::buffersize() const { return impl_repp->buffersize; }

void VMR_ENGINE::init_engine_state() {
  impl_repp->finished = false;
  impl_repp->output_errors = 0;
  // Not 0, or check_stop_conditions() would take the run for finished before the first period has
  // counted its inputs.
  impl_repp->inputs_not_finished = 1;
}

void VMR_ENGINE::prepare_operation() {
  VMR_ENGINE_IMPL& impl = *impl_repp;
  DBC_REQUIRE(!is_running(), "is_running() != true");
  DBC_REQUIRE(!is_prepared(), "is_prepared() != true");
  impl.prepared = true;
  VMR_CHAINSETUP& csetup = *impl.csetup;
  csetup.set_locked(true);

  // Also brings is_slave up to date, which the loop below relies on.
  impl.connect_chains();
  // Behind a stop, too, they begin where the playback does.
  for (size_t n = 0; n < impl.outputs.size(); ++n)
    if (impl.outputs[n].is_slave && impl.recording_offset > 0) csetup.realign_output(n);
  // The last run may have ended with a shortened period. With 1024 samples a buffer and a
  // processing length of 1500, its second period read only 476.
  impl.set_input_length(impl.buffersize);
  // From here until stop_operation() the buffers are locked, so whatever changes their room has to
  // be done before, as in connect_chains().
  impl.mix_buffer.set_rt_lock(true);
  for (const auto& buffer : impl.chain_buffers) buffer->set_rt_lock(true);
  // This waits for the disk buffers, so it comes before the devices are prepared and prefilled.
  impl.start_servers();
  impl.prepare_realtime_objects();
  // Starts at one buffer, not at 0, so one period fewer is skipped than the offset has buffers.
  // With an offset of 3072 and 1024 samples a buffer, the counter goes 1024, 2048, 3072: slave
  // outputs miss two periods and are written from the third.
  impl.rt_target_counter = impl.buffersize;
  impl.stop_posted = false;

  // This concerns the calling thread, which is the one that processes. If it is refused, the run
  // goes on with normal scheduling.
  if (csetup.raised_priority()) {
    if (hxu_set_current_thread_scheduling(SCHED_FIFO, csetup.sched_priority()) != 0)
      Log(VMR_LOGGER::SYSTEM, "Unable to change scheduling policy!");
    else
      Log(VMR_LOGGER::INFO, "Using realtime-scheduling (SCHED_FIFO:", csetup.sched_priority(),
          ").");
  }
  init_engine_state();
}

void VMR_ENGINE_IMPL::start_servers() {
  VMR_CHAINSETUP& setup = *csetup;
  if (setup.double_buffering()) {
    // The engine's own driver leaves it to devices, if there are any.
    const auto is_device = [](const ROUTE& route) { return route.device && !route.chains.empty(); };
    // With an outside driver the pace stays as it is, for set_freewheeling() to change.
    if (default_driver)
      setup.db_server_repp->set_paced(std::any_of(inputs.begin(), inputs.end(), is_device) ||
                                      std::any_of(outputs.begin(), outputs.end(), is_device));
    setup.db_server_repp->start();
    Log(VMR_LOGGER::OBJECTS, "prefilling i/o buffers.");
    setup.db_server_repp->wait_for_full();
    Log(VMR_LOGGER::OBJECTS, "i/o buffers prefilled.");
  }
  if (!setup.midi_devices.empty()) setup.midi_server_repp->start();
}

void VMR_ENGINE::set_freewheeling(bool on) {
  if (const VMR_CHAINSETUP* csetup = impl_repp->csetup) csetup->db_server_repp->set_paced(!on);
}

void VMR_ENGINE_IMPL::stop_servers() {
  VMR_CHAINSETUP& setup = *csetup;
  // The condition has to match that in start_servers(). The wait matters to stop_operation(),
  // which flushes the outputs next and must not meet the server still at work on them.
  if (setup.double_buffering()) {
    setup.db_server_repp->stop();
    setup.db_server_repp->wait_for_stop();
  }
  if (!setup.midi_devices.empty()) setup.midi_server_repp->stop();
}

void VMR_ENGINE_IMPL::prepare_realtime_objects() {
  for (AUDIO_IO_DEVICE* device : devices) device->prepare();

  // The mix buffer serves as one block of silence here; the first period overwrites it.
  mix_buffer.set_length_in_samples(buffersize);
  mix_buffer.silence();
  for (const ROUTE& output : outputs) {
    const int space = output.device ? output.device->prefill_space() : 0;
    if (space <= 0) continue;
    // For 7 blocks of 1024 and a space of 5000, 7168 is too much and the number drops to 4. A
    // space smaller than one block gives 0, and nothing is written. The lower number stays for the
    // outputs that follow and for later runs.
    if (space < prefill_loops * buffersize) {
      Log(VMR_LOGGER::OBJECTS, "audio output '", output.object->name(), "' only offers ", space,
          " frames of prefill space. Decreasing amount of prefill.");
      prefill_loops = space / buffersize;
    }
    Log(VMR_LOGGER::OBJECTS, "prefilling rt-outputs with ", prefill_loops, " blocks.");
    for (int n = 0; n < prefill_loops; ++n) output.object->write_buffer(&mix_buffer);
  }
}

void VMR_ENGINE::start_operation() {
  DBC_REQUIRE(is_prepared(), "is_prepared() == true");
  DBC_REQUIRE(!is_running(), "is_running() != true");
  Log(VMR_LOGGER::SYSTEM, "starting engine operation!");
  for (AUDIO_IO_DEVICE* device : impl_repp->devices) device->start();
  impl_repp->running = true;
  // Stays false until engine_iteration() has processed a first period.
  impl_repp->sounds = false;
}

/// A device drops what it holds when it is stopped. At the end of a song that is still to be heard.
void VMR_ENGINE_IMPL::play_out() {
  // After an underrun it waits for the next period, and there is none.
  for (AUDIO_IO_DEVICE* device : devices)
    if (device->is_prepared() && !device->is_running()) device->start();
  // The output with the longest delay decides. 72000 samples at 48000 a second make 1.5 seconds,
  // passed on as 1 second and 500000000 nanoseconds. A rate of 0 is taken as 1, to avoid dividing
  // by it.
  double seconds = 0;
  for (const ROUTE& output : outputs)
    if (output.device)
      seconds = std::max(seconds, static_cast<double>(output.device->delay()) /
                                      std::max(output.object->samples_per_second(), 1));
  hxu_sleep(static_cast<long>(seconds), static_cast<long>(std::fmod(seconds, 1) * 1e9));
}

void VMR_ENGINE::stop_operation() {
  VMR_ENGINE_IMPL& impl = *impl_repp;
  DBC_REQUIRE(is_prepared(), "is_prepared() == true");
  VMR_CHAINSETUP& csetup = *impl.csetup;
  Log(VMR_LOGGER::SYSTEM, "stopping engine operation!");

  // Only a run that came to its end is played out, and it must happen before the devices are
  // stopped. A stop in the middle cuts the sound off at once.
  if (impl.finished) impl.play_out();
  impl.running = false;
  for (AUDIO_IO_DEVICE* device : impl.devices)
    if (device->is_prepared() || device->is_running()) device->stop();
  impl.mix_buffer.set_rt_lock(false);
  for (const auto& buffer : impl.chain_buffers) buffer->set_rt_lock(false);
  impl.stop_servers();
  // A recording goes on when its lost sound card is back.
  const bool has_ended = impl.finished && !csetup.has_lost_objects();
  // The servers have stopped by now, so the outputs can be flushed and reported on from this
  // thread.
  for (size_t n = 0; n < impl.outputs.size(); ++n) {
    VMR_ENGINE_IMPL::ROUTE& output = impl.outputs[n];
    output.object->flush(has_ended);
    // Reading the mark also clears it, so the error is reported once and the next run tries the
    // output again.
    const bool is_out_of_place = std::exchange(output.is_out_of_place, false);
    if (is_out_of_place)
      output.object->report_error("Effects that change the length can't work in place: \"" +
                                  output.object->file_name() + "\" isn't processed any further.");
    // These outputs have missed periods while the position moved on, so they are set right before
    // another run.
    if (is_out_of_place || csetup.has_failed(n)) csetup.realign_output(n);
  }

  if (csetup.raised_priority()) {
    if (hxu_set_current_thread_scheduling(SCHED_OTHER, 0) != 0)
      Log(VMR_LOGGER::INFO, "Unable to change scheduling back to SCHED_OTHER!");
    else
      Log(VMR_LOGGER::SYSTEM, "Changed back to non-realtime scheduling SCHED_OTHER.");
  }
  csetup.set_locked(false);
  // Comes last: while the engine is prepared, is_busy() tells other threads to keep off the chain
  // setup.
  impl.end("Signaling stop", impl.prepared);
}

void VMR_ENGINE::cleanup() {
  if (VMR_CHAINSETUP* csetup = impl_repp->csetup) {
    csetup->set_locked(true);
    // The buffers belong to the engine and go with it, while the chains live on in the chain setup
    // and must not keep pointing to them.
    for (const auto& chain : csetup->chains) chain->disconnect_buffer();
    csetup->set_locked(false);
  }
  // From now on status() is engine_status_notready, and the destructor doesn't clean up a second
  // time.
  impl_repp->csetup = nullptr;
  impl_repp->end("Signaling stop", impl_repp->prepared);
}

void VMR_ENGINE::compute_recording_offset() { impl_repp->compute_recording_offset(); }

void VMR_ENGINE_IMPL::compute_recording_offset() {
  const VMR_CHAINSETUP& setup = *csetup;
  recording_offset = setup.multitrack_mode_rep ? setup.multitrack_offset_rep : 0;
  // An offset of -1 asks for the calculation below; any other value is used as it is.
  if (recording_offset != -1) return;

  // Gives the latency of the first device on this side, or -1 if there is none. Devices that
  // differ from it cause a warning and nothing more. For outputs the prefilled silence counts as
  // well, as far as the device has space for it.
  const auto common_latency = [&](const std::vector<ROUTE>& routes, const char* side,
                                  bool prefill) {
    int latency = -1;
    for (const ROUTE& route : routes) {
      if (!route.device) continue;
      int own = route.device->latency();
      if (prefill)
        own += std::min(prefill_loops * buffersize, std::max(route.device->prefill_space(), 0));
      if (latency == -1) latency = own;
      if (latency != own)
        Log(VMR_LOGGER::INFO, "WARNING: Latency mismatch between ", side, "put objects!");
      Log(VMR_LOGGER::OBJECTS, prefill ? "Out" : "In", "put latency for '", route.object->name(),
          "' is ", own, ".");
    }
    return latency;
  };
  recording_offset = common_latency(inputs, "in", false);
  // The larger side wins. An input with 1024 against an output with 1024 and 3 prefilled blocks of
  // 1024 gives 4096. Without any device it stays -1, and no output is held back.
  recording_offset = std::max(recording_offset, common_latency(outputs, "out", true));
  if (recording_offset % buffersize != 0)
    Log(VMR_LOGGER::INFO, "WARNING: Recording offset not divisible with chainsetup buffersize.");
  Log(VMR_LOGGER::OBJECTS, "recording offset is ", recording_offset, " samples.");
}

void VMR_ENGINE::reset_realtime_objects() {
  // All are closed before the first is opened again. The second loop also opens those that weren't
  // open before.
  for (AUDIO_IO_DEVICE* device : impl_repp->devices) {
    if (!device->is_open()) continue;
    Log(VMR_LOGGER::OBJECTS, "Reseting rt-object ", device->label());
    device->close();
  }
  for (AUDIO_IO_DEVICE* device : impl_repp->devices) device->open();
}

void VMR_ENGINE::init_profiling() {
  VMR_ENGINE_IMPL& impl = *impl_repp;
  const VMR_CHAINSETUP* csetup = impl.csetup;
  // At 1024 samples and a rate of 48000 a period lasts 21.3 ms; with 7 prefilled blocks the
  // buffering covers 149.3 ms. The chain setup is needed here, so this has to come before
  // cleanup().
  impl.period_seconds = static_cast<double>(impl.buffersize) / csetup->samples_per_second();
  impl.buffering_seconds = impl.period_seconds * impl.prefill_loops;
  impl.loop_timer.set_lower_bound_seconds(impl.period_seconds);
  impl.loop_timer.set_upper_bound_seconds(impl.buffering_seconds);
  // Both bounds are the same, because one timer has only two and this one just counts the periods
  // that take more than twice their time.
  impl.slow_loop_timer.set_lower_bound_seconds(2 * impl.period_seconds);
  impl.slow_loop_timer.set_upper_bound_seconds(2 * impl.period_seconds);
  impl.profiling = true;
}

void VMR_ENGINE::dump_profile_info() {
  const VMR_ENGINE_IMPL& impl = *impl_repp;
  const EVENT_DURATION_TIMER& loops = impl.loop_timer;
  const auto ms = [](double seconds) { return hxu_number_to_string(seconds * 1000, 1); };
  // Holds the closing bracket and the line end, too, for the two lines that use it.
  const std::string period = ms(impl.period_seconds) + " msec)\n";
  // What is neither fast nor slow lies between one period and the whole buffering: of 100 loops
  // with 90 fast and 2 slow ones, 8. These three add up to the total; the count from the slow
  // timer overlaps them.
  const long fast = loops.events_under_lower_bound(), slow = loops.events_over_upper_bound();
  STRING_BUILDER text;
  text << "*** profile begin ***\n"
       << "Loops faster than realtime: " << fast << " (<" << period
       << "Loops slower than realtime: " << loops.event_count() - fast - slow << " (>=" << period
       << "Loops slower than realtime: " << impl.slow_loop_timer.events_over_upper_bound() << " (>"
       << ms(2 * impl.period_seconds) << " msec)\n"
       << "Loops exceeding all buffering: " << slow << " (>" << ms(impl.buffering_seconds)
       << " msec)\n"
       << "Total loops: " << loops.event_count() << "\n"
       << "Fastest/slowest/average loop time: " << ms(loops.min_duration_seconds()) << "/"
       << ms(loops.max_duration_seconds()) << "/" << ms(loops.average_duration_seconds())
       << " msec.\n"
       << "*** profile end   ***\n";
  std::fputs(text.text().c_str(), stderr);
}
