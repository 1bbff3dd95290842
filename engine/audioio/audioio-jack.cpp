/*
 * Makes one input or output of a chain setup out of a group of JACK ports. The object holds only
 * its settings; connection, ports and sample buffers belong to the manager, which it addresses by
 * the id received in set_manager(). Opening joins the shared connection, takes over its rate,
 * insists on its period and then registers ports; closing goes the opposite way. In between,
 * samples are passed straight to and from the manager's port buffers. Without a manager it opens
 * as a bare device that reads nothing and drops what is written.
 */
#include "audioio/audioio-jack.h"

#include <utility>

#include "audioio/audioio-jack-manager.h"
#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

namespace {

constexpr char kUnit[] = "audioio_jack";
constexpr MODULE_LOG Log(kUnit);

}  // namespace

AUDIO_IO_JACK::AUDIO_IO_JACK() { Log(VMR_LOGGER::FUNCTION, "constructor"); }

// Closing needs the manager and the id, so it comes before unregistering, which resets both
// through set_manager().
AUDIO_IO_JACK::~AUDIO_IO_JACK() {
  if (is_open()) AUDIO_IO_JACK::close();
  if (jackmgr_rep) jackmgr_rep->unregister_object(myid_rep);
}

std::string AUDIO_IO_JACK::parameter_names() const {
  if (label() == "jack_generic") return "label,portname";
  return label() == "jack_auto" ? "label,client" : "label";
}

// The second parameter is stored whatever the label is. What it means is decided in open_ports(),
// so the two can be set in either order.
void AUDIO_IO_JACK::set_parameter(int param, std::string value) {
  if (param == 1)
    set_label(std::move(value));
  else if (param == 2)
    second_parameter_ = std::move(value);
}

std::string AUDIO_IO_JACK::get_parameter(int param) const {
  if (param == 1) return label();
  return param == 2 ? second_parameter_ : "";
}

std::unique_ptr<AUDIO_IO_MANAGER> AUDIO_IO_JACK::create_object_manager() const {
  return std::make_unique<AUDIO_IO_JACK_MANAGER>();
}

// For the manager alone, which calls it on registering and, with null and -1, on unregistering.
void AUDIO_IO_JACK::set_manager(AUDIO_IO_JACK_MANAGER* manager, int id) {
  Log(VMR_LOGGER::SYSTEM, "setting manager to ", manager ? manager->name() : "null");
  jackmgr_rep = manager;
  myid_rep = id;
}

void AUDIO_IO_JACK::open() {
  Log(VMR_LOGGER::SYSTEM, "open");
  has_cut_ = false;
  // The manager's buffers hold floats, channel after channel. The casts in read_samples() and
  // write_samples() rely on this format.
  set_sample_format(sfmt_f32_le);
  set_interleaved_channels(false);
  if (jackmgr_rep) {
    jackmgr_rep->open(myid_rep);
    // A failed connection wasn't counted by the manager, so there is nothing to close before
    // throwing.
    if (!jackmgr_rep->is_open())
      throw SETUP_ERROR(SETUP_ERROR::unexpected, "AUDIOIO-JACK: Unable to open JACK-client");
    const int rate = jackmgr_rep->samples_per_second();
    if (AUDIO_IO::samples_per_second() != rate) {
      set_samples_per_second(rate);
      Log(VMR_LOGGER::SYSTEM, "Note! Locking to audio-server samplerate ", rate);
    }
    // The rate can be taken over, the period can't: 256 here against 1024 at the server is an
    // error. This opening was counted and has to be given back. The period is kept in a variable
    // because the manager reports 0 once its last user has left.
    if (const int period = jackmgr_rep->buffersize(); buffersize() != period) {
      jackmgr_rep->close(myid_rep);
      throw SETUP_ERROR(SETUP_ERROR::unexpected,
                        "AUDIOIO-JACK: Cannot connect open connection! Buffersize " +
                            hxu_number_to_string(buffersize()) +
                            " differs from JACK server's buffersize of " +
                            hxu_number_to_string(period) + ".");
    }
    open_ports();
  }
  AUDIO_IO_DEVICE::open();
}

// Ports come first, since targets are stored in them. A "jack_generic" object with "synth" gets
// "synth_1" and so on. A reading "jack_alsa" object with two channels aims at "alsa_pcm:capture_1"
// and "alsa_pcm:capture_2". Other labels than "jack_auto" and "jack_alsa" set no targets.
void AUDIO_IO_JACK::open_ports() {
  const bool reads = io_mode() == io_read;
  jackmgr_rep->register_jack_ports(myid_rep, channels(),
                                   label() == "jack_generic" ? second_parameter_
                                   : reads                   ? "in"
                                                             : "out");
  if (label() == "jack_auto")
    jackmgr_rep->auto_connect_jack_port_client(myid_rep, second_parameter_, channels());
  if (label() == "jack_alsa")
    for (int n = 1; n <= channels(); ++n)
      jackmgr_rep->auto_connect_jack_port(
          myid_rep, n,
          (reads ? "alsa_pcm:capture_" : "alsa_pcm:playback_") + hxu_number_to_string(n));
}

void AUDIO_IO_JACK::close() {
  Log(VMR_LOGGER::SYSTEM, "close");
  if (is_prepared() || is_running()) stop();
  if (jackmgr_rep) {
    // The ports go while the client still exists, as the manager's close() may end the connection.
    jackmgr_rep->unregister_jack_ports(myid_rep);
    jackmgr_rep->close(myid_rep);
  }
  AUDIO_IO_DEVICE::close();
}

// A live port has no end of its own; it is over when the object or the connection is closed.
bool AUDIO_IO_JACK::finished() const {
  return !is_open() || !jackmgr_rep || !jackmgr_rep->is_open();
}

void AUDIO_IO_JACK::write_buffer(SAMPLE_BUFFER* buffer) {
  if (jackmgr_rep && buffer->length_in_samples() > jackmgr_rep->buffersize()) {
    // A port buffer holds one period, so of 1500 samples with a period of 1024 the last 476 are
    // dropped. The warning comes once per opening.
    buffer->set_length_in_samples(jackmgr_rep->buffersize());
    if (!std::exchange(has_cut_, true))
      Log(VMR_LOGGER::INFO, "Warning! An effect gives \"", label(),
          "\" more samples than there is time for; the rest is cut.");
  }
  AUDIO_IO_DEVICE::write_buffer(buffer);
}

int AUDIO_IO_JACK::latency() const {
  return jackmgr_rep ? jackmgr_rep->client_latency(myid_rep) : 0;
}

// What an input missed is gone for good. An output has a gap only if the engine follows the
// transport; otherwise it goes on where it stopped and reports 0.
int64_t AUDIO_IO_JACK::lost_samples() const {
  const bool skips = io_mode() == io_read || (jackmgr_rep && jackmgr_rep->follows_transport());
  return jackmgr_rep && skips ? jackmgr_rep->lost_samples() : 0;
}

void AUDIO_IO_JACK::prepare() {
  Log(VMR_LOGGER::SYSTEM, "prepare / ", label());
  AUDIO_IO_DEVICE::prepare();
}

void AUDIO_IO_JACK::start() {
  Log(VMR_LOGGER::SYSTEM, "start / ", label());
  AUDIO_IO_DEVICE::start();
}

void AUDIO_IO_JACK::stop() {
  Log(VMR_LOGGER::SYSTEM, "stop / ", label());
  AUDIO_IO_DEVICE::stop();
}

int AUDIO_IO_JACK::read_samples(unsigned char* target, int frames) {
  if (!jackmgr_rep) return 0;
  DBC_CHECK(frames == jackmgr_rep->buffersize(), "samples == jackmgr_rep->buffersize()");
  return jackmgr_rep->read_samples(myid_rep, reinterpret_cast<float*>(target), frames);
}

// Fewer frames than a period are allowed here, unlike in read_samples(); the manager fills the
// rest with silence.
void AUDIO_IO_JACK::write_samples(const unsigned char* source, int frames) {
  if (!jackmgr_rep) return;
  DBC_CHECK(frames <= jackmgr_rep->buffersize(), "samples <= jackmgr_rep->buffersize()");
  jackmgr_rep->write_samples(myid_rep, reinterpret_cast<const float*>(source), frames);
}
