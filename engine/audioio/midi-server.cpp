/*
 * Runs a thread that reads MIDI bytes from the first registered client, hands them to the handlers
 * and follows control changes; start and stop messages go to the same client from the caller's
 * thread. Clients and handlers are read without a lock, so they have to be registered before
 * enable() starts the thread. start() and stop() switch the listening on and off, and disable()
 * ends the thread. An eventfd wakes it when one of these changes a flag.
 */
#include "audioio/midi-server.h"

#include <poll.h>
#include <sched.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <system_error>

#include "audioio/midiio.h"
#include "base/dbc.h"
#include "base/hxu_realtime.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

namespace {

constexpr char kUnit[] = "midi-server";
constexpr int kIdleMilliseconds = 50;

constexpr MODULE_LOG Log(kUnit);

}  // namespace

// Nonblocking, because the thread reads it after each poll, also when only the time has run out.
MIDI_SERVER::MIDI_SERVER() : wake_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
  // -1 marks a pair that nobody tracks; parse() leaves it alone until set_last_controller_value()
  // gives it a value.
  for (auto& channel : controller_values_)
    for (auto& value : channel) value = -1;
}

MIDI_SERVER::~MIDI_SERVER() {
  if (is_enabled()) disable();
  close(wake_);
}

void MIDI_SERVER::register_client(MIDI_IO* device) {
  clients_rep.push_back(device);
  Log(VMR_LOGGER::OBJECTS, "Registering client ", clients_rep.size() - 1, ".");
}

void MIDI_SERVER::register_handler(MIDI_HANDLER* handler) {
  handlers_.push_back(handler);
  Log(VMR_LOGGER::OBJECTS, "Registering handler ", handlers_.size() - 1, ".");
}

void MIDI_SERVER::set_last_controller_value(int channel, int controller, int value) {
  if (channel >= 0 && channel < 16 && controller >= 0 && controller < 128)
    controller_values_[channel][controller] = value;
}

int MIDI_SERVER::last_controller_value(int channel, int controller) const {
  if (channel < 0 || channel >= 16 || controller < 0 || controller >= 128) return -1;
  return controller_values_[channel][controller];
}

void MIDI_SERVER::enable() {
  if (enabled_) return;
  // Parser and flags are reset while no thread runs; an exit_request_ left from disable() would
  // end the new one at once.
  reset_input_parser();
  exit_request_ = running_ = false;
  Log(VMR_LOGGER::OBJECTS, "enabling");
  try {
    thread_ = std::thread(&MIDI_SERVER::run, this);
  } catch (const std::system_error&) {
    Log(VMR_LOGGER::INFO, "pthread_create failed, exiting");
    std::exit(1);
  }
  enabled_ = true;
}

void MIDI_SERVER::disable() {
  DBC_REQUIRE(is_enabled(), "is_enabled() == true");
  if (!enabled_) return;
  Log(VMR_LOGGER::OBJECTS, "disabling");
  running_ = false;
  // Set before the wake-up: the other way round the thread could wake, find no request and sleep
  // again.
  exit_request_ = true;
  eventfd_write(wake_, 1);
  thread_.join();
  enabled_ = false;
}

void MIDI_SERVER::start() {
  running_ = true;
  eventfd_write(wake_, 1);
  Log(VMR_LOGGER::OBJECTS, "starting processing");
  send_mmc_command(3);  // deferred play
  if (send_sync_) send_midi_byte(0xfa, "start");
}

void MIDI_SERVER::stop() {
  running_ = false;
  eventfd_write(wake_, 1);
  Log(VMR_LOGGER::OBJECTS, "stopping processing");
  send_mmc_command(1);  // stop
  if (send_sync_) send_midi_byte(0xfc, "stop");
}

void MIDI_SERVER::send_mmc_command(int command) {
  for (const int id : mmc_send_ids_) {
    Log(VMR_LOGGER::SYSTEM, "Sending MMC message ", command, " to device-id ", id, ".");
    // For id 5 and command 3 this sends f0 7f 05 06 03 f7. An id must stay below 0x80, as higher
    // bytes are status bytes in MIDI.
    const unsigned char message[] = {
        0xf0, 0x7f, static_cast<unsigned char>(id), 6, static_cast<unsigned char>(command), 0xf7};
    send_midi_bytes(1, message, sizeof message);
  }
}

void MIDI_SERVER::send_midi_byte(unsigned char byte, const char* name) {
  Log(VMR_LOGGER::SYSTEM, "Sending MIDI-", name, " message.");
  send_midi_bytes(1, &byte, 1);
}

void MIDI_SERVER::send_midi_bytes(int device, const unsigned char* data, int bytes) {
  DBC_REQUIRE(is_enabled(), "is_enabled() == true");
  // Devices count from 1, so device 1 is clients_rep[0], the one that the input thread reads. An
  // unknown or closed device is passed over in silence.
  if (device < 1 || device > static_cast<int>(clients_rep.size())) return;
  MIDI_IO* const client = clients_rep[device - 1];
  if (!client->is_open()) return;
  DBC_CHECK(client->supports_nonblocking_mode(),
            "clients_rep[dev_id - 1]->supports_nonblocking_mode() == true");
  const long written = client->write_bytes(data, bytes);
  DBC_CHECK(written == bytes, "err == bytes");
}

// The input thread.

void MIDI_SERVER::run() {
  hxu_leave_interrupts();
  if (raised_priority_) {
    if (hxu_set_current_thread_scheduling(SCHED_FIFO, priority_) != 0)
      Log(VMR_LOGGER::SYSTEM, "Unable to change scheduling policy!");
    else
      Log(VMR_LOGGER::INFO, "Using realtime-scheduling (SCHED_FIFO:", priority_, ").");
  }
  Log(VMR_LOGGER::OBJECTS, "Hey, in the I/O loop!");

  // Once a read has failed, the device is left alone until enable() starts a new thread.
  bool failed = false;
  while (!exit_request_) {
    MIDI_IO* const device = clients_rep.empty() ? nullptr : clients_rep[0];
    const bool listens = running_ && !failed && device && device->is_readable();
    // At the end of its input a device is readable for ever; it may go on later.
    const bool ended = listens && device->finished();
    // poll() skips a negative descriptor, so without listening only a wake-up or the timeout ends
    // the wait.
    pollfd entries[2] = {{wake_, POLLIN, 0}, {listens ? device->poll_descriptor() : -1, POLLIN, 0}};
    poll(entries, ended ? 1 : 2, listens && !ended ? 1000 : kIdleMilliseconds);
    eventfd_t ignored;
    // Empties the counter; otherwise each later poll would return at once.
    eventfd_read(wake_, &ignored);
    // An ended device wasn't polled, so it is tried again after each wait in case more has come.
    if (listens && (ended || entries[1].revents)) failed = !read_input(device);
  }
  Log(VMR_LOGGER::SYSTEM, "exiting MIDI-server thread");
}

bool MIDI_SERVER::read_input(MIDI_IO* device) {
  unsigned char bytes[16];
  long count;
  // 40 bytes come as 16, 16 and 8, and the short read ends the loop.
  do {
    count = device->read_bytes(bytes, sizeof bytes);
    if (count < 0) {
      std::fprintf(stderr, "ERROR: Can't read from MIDI-device: %s.\n", device->label().c_str());
      return false;
    }
    for (long n = 0; n < count; ++n) {
      for (MIDI_HANDLER* handler : handlers_)
        if (handler) handler->insert(bytes[n]);
      parse(bytes[n]);
    }
  } while (count == sizeof bytes);  // the device may hold more without being readable again
  return true;
}

void MIDI_SERVER::reset_input_parser() { current_channel_ = current_controller_ = -1; }

// The bytes b2 07 64 store 100 for channel 2, controller 7, if that pair is tracked. A following
// 07 50 stores 80, since the channel is kept and only the controller is forgotten.
void MIDI_SERVER::parse(unsigned char byte) {
  if (byte >= 0xf8) return;  // a clock byte may come inside a message
  if (byte >= 0x80) {
    // Of all messages only control changes are followed, also through running status.
    current_channel_ = (byte & 0xf0) == 0xb0 ? byte & 0x0f : -1;
    current_controller_ = -1;
  } else if (current_channel_ != -1 && current_controller_ == -1) {
    current_controller_ = byte;
  } else if (current_channel_ != -1) {
    // Somebody else may begin to track the pair meanwhile, but nobody ends it.
    std::atomic<int>& value = controller_values_[current_channel_][current_controller_];
    if (value != -1) value = byte;
    current_controller_ = -1;
  }
}
