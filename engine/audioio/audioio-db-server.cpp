/*
 * Moves audio between the registered objects and their rings on a thread of its own: it fills an
 * input's ring ahead of the reader and empties an output's ring behind the writer. run() makes
 * pass after pass over the clients, one slot for each at a time, and sleeps after two passes that
 * moved nothing. A mutex guards the thread's state but is released during i/o. Work on the client
 * list or on an object from another thread needs a PAUSE, which keeps further passes from
 * starting.
 */
#include "audioio/audioio-db-server.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <system_error>

#include "audioio/audioio.h"
#include "base/dbc.h"
#include "base/hxu_realtime.h"
#include "base/hxu_utils.h"
#include "base/vmr-error.h"
#include "base/vmr-logger.h"

namespace {

constexpr char kUnit[] = "audioio-db-server";
constexpr std::chrono::seconds kWait(5);
constexpr int kFirstSlots = 8;

constexpr MODULE_LOG Log(kUnit);

bool IsInput(const AUDIO_IO& object) { return object.io_mode() == AUDIO_IO::io_read; }

/// Moves one slot between the object and its ring. An object that fails is given up.
void Transfer(AUDIO_IO& object, AUDIO_IO_DB_BUFFER& ring) {
  std::string reason;
  try {
    if (IsInput(object)) {
      object.read_buffer(&ring.write_slot());
      ring.advance_write_pointer();
      if (object.finished()) ring.set_finished();
    } else {
      // The silence goes out before the slot, so that what follows it keeps its place. It comes
      // before the test for an empty ring because a gap may also lie behind the last slot.
      if (const int64_t gap = ring.take_gap(); gap > 0) object.write_silence(gap);
      if (ring.read_space() == 0) return;
      object.write_buffer(&ring.read_slot());
      // The pointer stays when the object has finished, so write_out() still counts this slot
      // among those that could not be written.
      if (object.finished())
        ring.set_finished();
      else
        ring.advance_read_pointer();
    }
    return;
  } catch (const VMR_ERROR& error) {
    reason = error.message();
  } catch (const AUDIO_IO::SETUP_ERROR& error) {
    reason = error.message();
  } catch (const std::exception& error) {
    reason = error.what();
  } catch (...) {
    reason = "unknown error";
  }
  // An exception that left the disk thread would end the program. The finished ring is passed over
  // afterwards, so a failing object isn't tried again for each slot.
  object.report_error("Disk i/o of \"" + object.label() + "\" failed: " + reason);
  ring.set_finished();
}

}  // namespace

AUDIO_IO_DB_SERVER::PAUSE::PAUSE(AUDIO_IO_DB_SERVER& server) : server_(server) {
  std::unique_lock lock(server_.mutex_);
  ++server_.pauses_;
  // The count has gone up first, so run() can't begin another pass and only the current one is
  // waited for. Inside another PAUSE this returns at once.
  server_.changed_.wait(lock, [this] { return !server_.serving_; });
}

AUDIO_IO_DB_SERVER::PAUSE::~PAUSE() {
  std::lock_guard lock(server_.mutex_);
  --server_.pauses_;
  server_.idle_passes_ = 0;
  server_.changed_.notify_all();
  server_.signal_client_activity();
}

AUDIO_IO_DB_SERVER::AUDIO_IO_DB_SERVER() { Log(VMR_LOGGER::SYSTEM, "constructor"); }

AUDIO_IO_DB_SERVER::~AUDIO_IO_DB_SERVER() {
  Log(VMR_LOGGER::SYSTEM, "destructor");
  {
    std::lock_guard lock(mutex_);
    exit_request_ = true;
    changed_.notify_all();
  }
  signal_client_activity();
  if (thread_.joinable()) thread_.join();
  // exit_request_ ends the loop even if outputs still hold slots, so these are written here by the
  // caller's thread. Objects that are still registered must therefore still exist.
  flush();
}

void AUDIO_IO_DB_SERVER::set_buffer_defaults(int count, int buffersize,
                                             std::chrono::seconds output_time) {
  DBC_REQUIRE(!is_running(), "is_running() != true");
  // A ring needs a slot to fill, one to empty and one between them.
  buffercount_ = std::max(count, 3);
  buffersize_ = std::max(buffersize, 1);
  output_time_ = output_time;
}

std::vector<AUDIO_IO_DB_SERVER::CLIENT>::iterator AUDIO_IO_DB_SERVER::find(const AUDIO_IO* object) {
  return std::find_if(clients_.begin(), clients_.end(),
                      [object](const CLIENT& client) { return client.object == object; });
}

void AUDIO_IO_DB_SERVER::register_client(AUDIO_IO* object) {
  DBC_REQUIRE(object != nullptr, "aobject != 0");
  // For 16 seconds at 48000 samples per second and slots of 1024, an output gets 750 slots instead
  // of the default 32; an input stays at 32.
  const int64_t late = output_time_.count() * object->samples_per_second() / buffersize_;
  const int count =
      IsInput(*object) ? buffercount_ : std::max(buffercount_, static_cast<int>(late));
  auto ring = std::make_unique<AUDIO_IO_DB_BUFFER>(
      count, std::max(buffersize_, object->buffersize()), object->channels());
  Log(VMR_LOGGER::SYSTEM, "Registering client ", clients_.size(), ". Buffer count ", count, ".");
  PAUSE pause(*this);
  // The list may move its entries as it grows, but a ring stays where it is, so pointers from
  // get_client_buffer() hold until the object is unregistered.
  clients_.push_back({object, std::move(ring)});
}

void AUDIO_IO_DB_SERVER::unregister_client(AUDIO_IO* object) {
  PAUSE pause(*this);
  const auto client = find(object);
  if (client == clients_.end()) {
    Log(VMR_LOGGER::SYSTEM, "unregister_client failed (2)");
    return;
  }
  Log(VMR_LOGGER::SYSTEM, "unregister_client ", object->name(), ".");
  write_out(*client);
  clients_.erase(client);
}

AUDIO_IO_DB_BUFFER* AUDIO_IO_DB_SERVER::get_client_buffer(const AUDIO_IO* object) const {
  for (const CLIENT& client : clients_)
    if (client.object == object) return client.ring.get();
  return nullptr;
}

void AUDIO_IO_DB_SERVER::seek_client(AUDIO_IO* object, int64_t position) {
  PAUSE pause(*this);
  const auto client = find(object);
  // What an output's ring holds belongs to the old position and must be written before the object
  // moves. For an input nothing is written, and the reset below drops what was read ahead.
  if (client != clients_.end()) write_out(*client);
  object->seek_position_in_samples(position);
  if (client != clients_.end()) client->ring->reset();
}

void AUDIO_IO_DB_SERVER::flush_client(AUDIO_IO* object, bool ended) {
  PAUSE pause(*this);
  if (const auto client = find(object); client != clients_.end()) write_out(*client);
  object->flush(ended);
}

void AUDIO_IO_DB_SERVER::start() {
  DBC_REQUIRE(!is_running(), "is_running() != true");
  Log(VMR_LOGGER::SYSTEM, "start");
  if (!thread_.joinable()) {
    try {
      thread_ = std::thread(&AUDIO_IO_DB_SERVER::run, this);
    } catch (const std::system_error&) {
      Log(VMR_LOGGER::INFO, "pthread_create failed, exiting");
      std::exit(1);
    }
  }
  {
    std::lock_guard lock(mutex_);
    stop_request_ = false;
    running_ = true;
    idle_passes_ = 0;
    changed_.notify_all();
  }
  Log(VMR_LOGGER::SYSTEM, "starting processing");
}

void AUDIO_IO_DB_SERVER::stop() {
  Log(VMR_LOGGER::SYSTEM, "stop");
  {
    std::lock_guard lock(mutex_);
    stop_request_ = running_;
  }
  signal_client_activity();
}

bool AUDIO_IO_DB_SERVER::is_running() const {
  std::lock_guard lock(mutex_);
  return running_;
}

template <typename Done>
void AUDIO_IO_DB_SERVER::wait(const char* what, Done done) {
  std::unique_lock lock(mutex_);
  const bool in_time = changed_.wait_for(lock, kWait, [&] { return !running_ || done(); });
  lock.unlock();
  if (!in_time) Log(VMR_LOGGER::INFO, what, " failed; timeout");
}

void AUDIO_IO_DB_SERVER::wait_for_stop() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return !running_; });
}

void AUDIO_IO_DB_SERVER::wait_for_slot(const AUDIO_IO_DB_BUFFER& ring, bool is_input) {
  signal_client_activity();  // the caller may have filled the whole ring while the thread slept
  std::unique_lock lock(mutex_);
  // The disk thread changes the rings without the mutex but takes it before it notifies, so no
  // change slips in between this test and the wait. A finished ring gets no more slots, so it ends
  // the wait, too.
  changed_.wait(lock, [&] {
    return !running_ || ring.finished() || (is_input ? ring.read_space() : ring.write_space()) > 0;
  });
}

void AUDIO_IO_DB_SERVER::wait_for_full() {
  if (!is_running() || clients_.empty()) {
    Log(VMR_LOGGER::SYSTEM, "wait_for_full failed; not running");
    return;
  }
  {
    // A pass that is under way may have missed the latest change, so two idle ones must follow.
    std::lock_guard lock(mutex_);
    idle_passes_ = 0;
  }
  signal_client_activity();
  wait("wait_for_full", [this] { return idle_passes_ > 1; });
}

void AUDIO_IO_DB_SERVER::wait_for_input() {
  const auto is_ready = [](const CLIENT& client) {
    const AUDIO_IO_DB_BUFFER& ring = *client.ring;
    // A ring of three slots can't hold kFirstSlots, so a full ring counts as ready as well.
    return !IsInput(*client.object) || ring.finished() || ring.read_space() >= kFirstSlots ||
           ring.write_space() == 0;
  };
  // During a PAUSE no ring would fill, and the wait would only run into its timeout.
  wait("wait_for_input",
       [&] { return pauses_ > 0 || std::all_of(clients_.begin(), clients_.end(), is_ready); });
}

void AUDIO_IO_DB_SERVER::signal_client_activity() {
  if (drowsy_.exchange(0) == 1) drowsy_.notify_one();
}

void AUDIO_IO_DB_SERVER::write_out(CLIENT& client) {
  AUDIO_IO_DB_BUFFER& ring = *client.ring;
  client.slots = 0;
  if (IsInput(*client.object)) return;
  report_xruns(client);
  // Each Transfer() frees a slot or marks the ring as finished, so this ends.
  while (!ring.finished() && ring.read_space() > 0) {
    Log(VMR_LOGGER::INFO, "Flushing buffer ", ring.read_pointer(), " of client ",
        &client - clients_.data(), " read_space: ", ring.read_space(), ".");
    Transfer(*client.object, ring);
  }
  if (!ring.finished()) Transfer(*client.object, ring);  // a gap behind the last slot
  if (ring.read_space() > 0)
    Log(VMR_LOGGER::ERROR, "Error! ", ring.read_space(), " buffers could not be written to \"",
        client.object->label(), "\".");
}

void AUDIO_IO_DB_SERVER::report_xruns(CLIENT& client) {
  const bool is_input = IsInput(*client.object);
  for (; client.reported_xruns < client.ring->xruns(); ++client.reported_xruns)
    std::fprintf(stderr, "(audioio-db-client) WARNING: %s \"%s\". Trying to recover.\n",
                 is_input ? "Underrun in reading from" : "Overrun in writing to",
                 client.object->label().c_str());
}

void AUDIO_IO_DB_SERVER::flush() {
  PAUSE pause(*this);
  for (CLIENT& client : clients_) {
    write_out(client);
    client.ring->reset();
  }
}

bool AUDIO_IO_DB_SERVER::serve_clients(bool outputs_only) {
  bool moved = false;
  for (CLIENT& client : clients_) {
    AUDIO_IO_DB_BUFFER& ring = *client.ring;
    const bool input = IsInput(*client.object);
    report_xruns(client);
    if (ring.finished() || (input && outputs_only)) continue;
    // Counted anew only when the last count is used up: with 30 slots ready, the ring gets one
    // turn in each of 30 passes, and the other clients get theirs in between.
    if (client.slots == 0) client.slots = input ? ring.write_space() : ring.read_space();
    if (client.slots == 0) continue;
    --client.slots;
    Transfer(*client.object, ring);
    moved = true;
  }
  return moved;
}

void AUDIO_IO_DB_SERVER::run() {
  hxu_leave_interrupts();
  Log(VMR_LOGGER::SYSTEM, "Hey, in the I/O loop!");

  std::unique_lock lock(mutex_);
  while (!exit_request_) {
    if (!running_ || pauses_ > 0) {
      changed_.wait(lock);
      continue;
    }
    const bool stopping = stop_request_;
    // The first idle pass makes idle_passes_ 1, so the second sets drowsy_ before it looks at the
    // rings. A signal during that pass sets it back to 0, and the wait below returns at once.
    if (idle_passes_ > 0) drowsy_.exchange(1);
    serving_ = true;
    lock.unlock();
    const bool moved = serve_clients(stopping);
    lock.lock();
    serving_ = false;
    idle_passes_ = moved ? 0 : idle_passes_ + 1;
    // Only a pass that began under the request counts: it left out the inputs, which could go on
    // reading ahead, and found no slot to write.
    if (stopping && stop_request_ && !moved) running_ = stop_request_ = false;
    changed_.notify_all();

    if (running_ && !stop_request_ && !exit_request_ && idle_passes_ > 1) {
      lock.unlock();
      drowsy_.wait(1);
      lock.lock();
    }
  }
}
