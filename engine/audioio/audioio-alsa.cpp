/*
 * Moves raw sample bytes between the engine and a sound card through ALSA's blocking calls. open()
 * gets a handle and settles the hardware parameters, then the software ones, which depend on the
 * buffer that was granted. read_samples() and write_samples() both go through transfer(), which
 * loops over partial transfers, fills gaps with silence and hands xruns to handle_xrun(). After
 * each part note_time() compares the card with the clock. Playing objects share one static time
 * with recording ones, so that a recording isn't padded for a time in which playback stood still
 * too.
 */
#include "audioio/audioio-alsa.h"

#include <alsa/asoundlib.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdio>

#include "base/dbc.h"
#include "base/vmr-logger.h"

namespace {

constexpr char kUnit[] = "audioio-alsa";
constexpr MODULE_LOG Log(kUnit);

void Print(const STRING_BUILDER& text) { std::fprintf(stderr, "%s\n", text.text().c_str()); }

/// Throws when ALSA has answered with an error.
void Check(int result, const std::string& message, int type = AUDIO_IO::SETUP_ERROR::unexpected) {
  // ALSA answers errors as negative numbers, so zero and positive results pass. A caller that has
  // found an error itself hands in -1.
  if (result < 0) throw AUDIO_IO::SETUP_ERROR(type, "AUDIOIO-ALSA: " + message);
}

// A suspended stream (-ESTRPIPE) and -EIO take the same way as a real xrun; handle_xrun() then
// asks for the stream's state and decides by that.
bool IsXrun(long result) { return result == -EPIPE || result == -ESTRPIPE || result == -EIO; }

}  // namespace

std::atomic<AUDIO_IO_ALSA_PCM::Clock::time_point> AUDIO_IO_ALSA_PCM::silent_from_;

void AUDIO_IO_ALSA_PCM::CLOSER::operator()(_snd_pcm* pcm) const { snd_pcm_close(pcm); }

AUDIO_IO_ALSA_PCM::AUDIO_IO_ALSA_PCM(int card, int device, int subdevice)
    : card_(card), device_(device), subdevice_(subdevice) {}

AUDIO_IO_ALSA_PCM::~AUDIO_IO_ALSA_PCM() {
  // Virtual calls in a destructor don't reach a derived class, so the class is named here.
  if (is_open()) AUDIO_IO_ALSA_PCM::close();
  const bool reads = io_mode() == io_read;
  // open() doesn't reset the count, so this sums up the object's whole life.
  if (xruns_ > 0)
    Print(STRING_BUILDER() << "WARNING! While " << (reads ? "reading from" : "writing to")
                           << " ALSA-pcm device C" << card_ << "D" << device_ << ", there were "
                           << xruns_ << (reads ? " overruns." : " underruns."));
}

void AUDIO_IO_ALSA_PCM::set_parameter(int param, std::string value) {
  // Converted first, because a label is moved out of `value` in the next line.
  const int number = hxu_string_to_int(value);
  if (param == 1) set_label(std::move(value));
  if (param == 2) card_ = number;
  if (param == 3) device_ = number;
  if (param == 4) subdevice_ = number;
}

std::string AUDIO_IO_ALSA_PCM::get_parameter(int param) const {
  if (param == 1) return label();
  if (param == 2) return hxu_number_to_string(card_);
  if (param == 3) return hxu_number_to_string(device_);
  if (param == 4) return hxu_number_to_string(subdevice_);
  return "";
}

std::string AUDIO_IO_ALSA_PCM::pcm_name() const {
  // Card 1, device 0 and subdevice -1 give "hw:1,0,-1", or "plughw:1,0,-1" when "alsaplugin"
  // stands anywhere in the label.
  const bool converts = label().find("alsaplugin") != std::string::npos;
  return (STRING_BUILDER() << (converts ? "plughw:" : "hw:") << card_ << "," << device_ << ","
                           << subdevice_)
      .text();
}

void AUDIO_IO_ALSA_PCM::open() {
  Log(VMR_LOGGER::SYSTEM, "open");
  // A PCM handle runs in one direction, so both at once are refused before anything is opened.
  if (io_mode() == io_readwrite)
    Check(-1, "Simultaneous input/output not supported.", SETUP_ERROR::io_mode);
  const bool reads = io_mode() == io_read;
  // Without waiting: a card that another program uses is an error and not a frozen window.
  snd_pcm_t* opened = nullptr;
  const int error =
      snd_pcm_open(&opened, pcm_name().c_str(),
                   reads ? SND_PCM_STREAM_CAPTURE : SND_PCM_STREAM_PLAYBACK, SND_PCM_NONBLOCK);
  Check(error,
        (reads ? "Unable to open ALSA--device for capture; error: "
               : "Unable to open ALSA-device for playback; error: ") +
            std::string(snd_strerror(error)),
        SETUP_ERROR::io_mode);
  // Owns the handle while the parameters are set: when one of these steps throws, the device is
  // closed again and pcm_ stays as it was.
  std::unique_ptr<_snd_pcm, CLOSER> pcm(opened);
  // Only the opening must not wait. The transfers are to block until the card is ready for them.
  snd_pcm_nonblock(opened, 0);
  set_hardware_parameters(opened);
  set_software_parameters(opened);
  pcm_ = std::move(pcm);
  gap_ = lost_ = 0;
  AUDIO_IO_DEVICE::open();
}

// A format without an ALSA counterpart comes out as SND_PCM_FORMAT_UNKNOWN, which
// set_hardware_parameters() turns into a SETUP_ERROR.
int AUDIO_IO_ALSA_PCM::pcm_format() const {
  switch (sample_format()) {
    case sfmt_u8:
      return SND_PCM_FORMAT_U8;
    case sfmt_s16_le:
      return SND_PCM_FORMAT_S16_LE;
    case sfmt_s16_be:
      return SND_PCM_FORMAT_S16_BE;
    // The 3LE and 3BE formats pack a sample into three bytes; ALSA's plain S24 formats take four.
    case sfmt_s24_le:
      return SND_PCM_FORMAT_S24_3LE;
    case sfmt_s24_be:
      return SND_PCM_FORMAT_S24_3BE;
    case sfmt_s32_le:
      return SND_PCM_FORMAT_S32_LE;
    case sfmt_s32_be:
      return SND_PCM_FORMAT_S32_BE;
    default:
      // s8 has no number of its own.
      return sample_coding() == sc_signed && bytes_per_sample() == 1 ? SND_PCM_FORMAT_S8
                                                                     : SND_PCM_FORMAT_UNKNOWN;
  }
}

void AUDIO_IO_ALSA_PCM::set_hardware_parameters(_snd_pcm* pcm) {
  Log(VMR_LOGGER::SYSTEM, "set_audio_format_params");
  const auto format = static_cast<snd_pcm_format_t>(pcm_format());
  Check(format == SND_PCM_FORMAT_UNKNOWN ? -1 : 0,
        "Error when setting audio format not supported (1)", SETUP_ERROR::sample_format);

  Log(VMR_LOGGER::SYSTEM, "fill_and_set_hw_params");
  snd_pcm_hw_params_t* params;
  snd_pcm_hw_params_alloca(&params);
  const auto check = [](int result, const char* step) {
    Check(result, std::string(step) + snd_strerror(result));
  };
  // Starts with everything the device can do. Each setting below narrows that down, so a step can
  // also fail because of an earlier choice. Nothing reaches the device before snd_pcm_hw_params().
  check(snd_pcm_hw_params_any(pcm, params), "Error when setting up hwparams/any: ");
  const bool interleaved = interleaved_channels();
  Log(VMR_LOGGER::OBJECTS, "Using ", interleaved ? "inter" : "noninter", "leaved stream format.");
  check(snd_pcm_hw_params_set_access(
            pcm, params,
            interleaved ? SND_PCM_ACCESS_RW_INTERLEAVED : SND_PCM_ACCESS_RW_NONINTERLEAVED),
        "Error when setting up hwparams/access: ");
  Check(snd_pcm_hw_params_set_format(pcm, params, format), "Audio format not supported.",
        SETUP_ERROR::sample_format);
  Check(snd_pcm_hw_params_set_channels(pcm, params, channels()),
        "Channel count " + hxu_number_to_string(channels()) + " is out of range!",
        SETUP_ERROR::channels);
  const int asked_rate = AUDIO_IO::samples_per_second();
  // ALSA overwrites this with the nearest rate it can give. A different rate is only logged, and
  // samples_per_second() isn't adjusted here.
  unsigned rate = asked_rate;
  Check(snd_pcm_hw_params_set_rate_near(pcm, params, &rate, nullptr),
        "Sample rate " + hxu_number_to_string(asked_rate) + " is out of range!",
        SETUP_ERROR::sample_rate);
  if (rate != static_cast<unsigned>(asked_rate))
    Log(VMR_LOGGER::INFO, "Warning! The device runs at ", rate, "Hz instead of ", asked_rate,
        "Hz.");
  // transfer_part() stores one pointer per channel in here, so the size must be right before the
  // first non-interleaved transfer.
  channel_pointers_.resize(channels());

  snd_pcm_uframes_t period = buffersize();
  Check(snd_pcm_hw_params_set_period_size_near(pcm, params, &period, nullptr),
        "buffersize " + hxu_number_to_string(buffersize()) + " is out of range!",
        SETUP_ERROR::buffersize);
  // Asks for three periods, or for 1024 when max_buffers() is set: a buffersize of 256 makes 768
  // or 262144 frames. ALSA replaces the number by the nearest one it can give.
  granted_buffer_ = static_cast<unsigned long>(buffersize()) * (max_buffers() ? 1024 : 3);
  check(snd_pcm_hw_params_set_buffer_size_near(pcm, params, &granted_buffer_),
        max_buffers() ? "Error when setting up hwparams/btime (1):"
                      : "Error when setting up hwparams/btime (2): ");
  check(snd_pcm_hw_params(pcm, params), "Error when setting up hwparams: ");

  unsigned period_time = 0, buffer_time = 0;
  snd_pcm_hw_params_get_period_time(params, &period_time, nullptr);
  snd_pcm_hw_params_get_buffer_time(params, &buffer_time, nullptr);
  snd_pcm_hw_params_get_period_size(params, &period, nullptr);
  // Read back after the parameters are installed, because the start threshold, prefill_space() and
  // note_time() all count on the size that is really in force.
  snd_pcm_hw_params_get_buffer_size(params, &granted_buffer_);
  Log(VMR_LOGGER::SYSTEM, "period time set to ", period_time, " usecs. period size set to ", period,
      " frames. buffer time set to ", buffer_time, " usecs. buffer size set to ", granted_buffer_,
      " frames. total latency is ", latency(), " frames.");
  if (period != static_cast<snd_pcm_uframes_t>(buffersize()))
    Log(VMR_LOGGER::INFO, "Warning! Period-size differs from current client buffersize.");
}

// Must run after set_hardware_parameters(), which finds granted_buffer_. With 3072 frames granted
// the threshold is 6144, so even a completely prefilled buffer doesn't start playback by itself.
void AUDIO_IO_ALSA_PCM::set_software_parameters(_snd_pcm* pcm) {
  Log(VMR_LOGGER::SYSTEM, "fill_and_set_sw_params");
  snd_pcm_sw_params_t* params;
  snd_pcm_sw_params_alloca(&params);
  snd_pcm_sw_params_current(pcm, params);
  // More than the buffer holds: only start() starts the stream.
  int result = snd_pcm_sw_params_set_start_threshold(pcm, params, 2 * granted_buffer_);
  Check(result, std::string("Error when setting up pcm_sw_params/start_threshold: ") +
                    snd_strerror(result));
  result = snd_pcm_sw_params(pcm, params);
  Check(result, std::string("Error when setting up pcm_sw_params_repp:") + snd_strerror(result));
}

void AUDIO_IO_ALSA_PCM::close() {
  Log(VMR_LOGGER::OBJECTS, "close - ", label(), ".");
  // stop() still needs the handle, so it comes before pcm_ is released.
  if (is_prepared() || is_running()) stop();
  pcm_.reset();
  AUDIO_IO_DEVICE::close();
}

int AUDIO_IO_ALSA_PCM::prefill_space() const {
  return io_mode() == io_read ? 0 : static_cast<int>(granted_buffer_);
}

int AUDIO_IO_ALSA_PCM::delay() const {
  snd_pcm_sframes_t frames = 0;
  // A stream that doesn't run and a failed query both count as no delay.
  if (!is_running() || !pcm_ || snd_pcm_delay(pcm_.get(), &frames) < 0) return 0;
  return static_cast<int>(frames);
}

// After an error the device is closed, and the engine may not know it yet.

void AUDIO_IO_ALSA_PCM::prepare() {
  if (!is_open()) return;
  Log(VMR_LOGGER::OBJECTS, "prepare - ", label(), ".");
  restart_pending_ = false;
  const int result = snd_pcm_prepare(pcm_.get());
  if (result < 0) Log(VMR_LOGGER::INFO, "Error when preparing stream: ", snd_strerror(result));
  AUDIO_IO_DEVICE::prepare();
}

void AUDIO_IO_ALSA_PCM::start() {
  if (!is_open()) return;
  Log(VMR_LOGGER::OBJECTS, "start - ", label(), ".");
  // Drops silence that is still owed from before. handle_xrun() therefore sets gap_ only after its
  // own start().
  gap_ = 0;
  snd_pcm_start(pcm_.get());
  // No frames have moved yet, but this sets the time base. For playback, 3072 prefilled frames at
  // 48000 Hz put silent_from_ 64 ms ahead.
  note_time(0);
  AUDIO_IO_DEVICE::start();
}

void AUDIO_IO_ALSA_PCM::stop() {
  if (is_open()) {
    // Back to "none plays", so that no recording is measured against a stopped card. A recording
    // leaves the time alone: handle_xrun() stops it and reads the time just after.
    if (io_mode() != io_read) silent_from_ = Clock::time_point();
    snd_pcm_drop(pcm_.get());
    Log(VMR_LOGGER::OBJECTS, "stop - ", label(), ".");
  }
  AUDIO_IO_DEVICE::stop();
}

int AUDIO_IO_ALSA_PCM::read_samples(unsigned char* target, int frames) {
  DBC_REQUIRE(frames <= buffersize(), "samples <= buffersize()");
  return transfer(target, frames);
}

void AUDIO_IO_ALSA_PCM::write_samples(const unsigned char* source, int frames) {
  // An underrun has left the stream prepared but not running, with the rest of the last period in
  // its buffer.
  if (restart_pending_) {
    restart_pending_ = false;
    start();
  }
  transfer(const_cast<unsigned char*>(source), frames);  // ALSA only reads it
}

int AUDIO_IO_ALSA_PCM::transfer(unsigned char* bytes, int frames) {
  const bool reads = io_mode() == io_read;
  int done = 0;
  bool recovered = false;
  // give_up() closes the device, which ends the loop. The frames that were moved until then are
  // still answered.
  while (is_open() && done < frames) {
    // Silence that is owed goes before new frames, and may span several calls: with 1024 frames
    // per call, 2400 lost ones become 1024, 1024 and 352 frames of silence, and the third call
    // reads only 672 from the card.
    if (gap_ > 0) {
      done = fill_gap(bytes, frames, done);
      continue;
    }
    const long moved = transfer_part(bytes, frames, done);
    if (moved == 0) break;  // a stream that doesn't run yet is full
    if (moved > 0) {
      done += static_cast<int>(moved);
      note_time(moved);
      // Progress allows another recovery. Only a second xrun before ALSA has moved any frame ends
      // the call.
      recovered = false;
    } else if (!IsXrun(moved)) {
      const std::string code = " (" + hxu_number_to_string(moved) + ")";
      if (reads)
        give_up("Read error" + (interleaved_channels() ? code : "") + "! Stopping operation.");
      else if (interleaved_channels())
        give_up("Write error! Stopping operation" + code + ".");
      else
        give_up("Write  error! Stopping operation.");
    } else if (!ignore_xruns()) {
      give_up(reads ? "Overrun! Stopping operation!" : "Underrun! Stopping operation!");
    } else if (recovered) {
      Print(STRING_BUILDER() << "Xrun handling failed!");
      break;
    } else {
      handle_xrun();
      recovered = true;
    }
  }
  return done;
}

long AUDIO_IO_ALSA_PCM::transfer_part(unsigned char* bytes, int frames, int done) {
  const bool reads = io_mode() == io_read;
  const snd_pcm_uframes_t rest = frames - done;
  if (interleaved_channels()) {
    unsigned char* part = bytes + static_cast<size_t>(done) * frame_size();
    return reads ? snd_pcm_readi(pcm_.get(), part, rest) : snd_pcm_writei(pcm_.get(), part, rest);
  }
  // Each channel has a block of `frames` samples. With 256 frames of 16-bit stereo and 64 of them
  // done, channel 1 goes on at byte (1 * 256 + 64) * 2 = 640.
  for (size_t channel = 0; channel < channel_pointers_.size(); ++channel)
    channel_pointers_[channel] = bytes + (channel * frames + done) * bytes_per_sample();
  return reads ? snd_pcm_readn(pcm_.get(), channel_pointers_.data(), rest)
               : snd_pcm_writen(pcm_.get(), channel_pointers_.data(), rest);
}

void AUDIO_IO_ALSA_PCM::note_time(long frames) {
  const Clock::time_point now = Clock::now();
  const auto time = [this](int64_t count) {
    return std::chrono::nanoseconds(count * 1'000'000'000 / AUDIO_IO::samples_per_second());
  };
  const bool reads = io_mode() == io_read;
  // For a recording these are the frames that wait to be read, for playback the free space in the
  // buffer.
  const int64_t available = snd_pcm_avail_update(pcm_.get());
  if (available < 0) {  // an xrun has cut the transfer short
    // The fill level is unknown now, so the time moves on by the length of what was just read.
    // handle_xrun() measures the loss from there.
    if (reads) read_until_ += time(frames);
  } else if (reads) {
    // What still waits in the buffer came in after the last frame that was read. With 480 frames
    // waiting at 48000 Hz, that one is 10 ms old.
    read_until_ = now - time(available);
  } else {
    // The buffer less its free part is still to be played: 3072 - 1024 = 2048 frames last about 43
    // ms at 48000 Hz.
    silent_from_ = now + time(static_cast<int64_t>(granted_buffer_) - available);
  }
}

int AUDIO_IO_ALSA_PCM::fill_gap(unsigned char* bytes, int frames, int done) {
  const int count = static_cast<int>(std::min<int64_t>(gap_, frames - done));
  gap_ -= count;
  // `start` counts in units of `frame_bytes`: whole frames when interleaved, otherwise samples of
  // one channel's block, laid out as in transfer_part().
  const auto fill = [&](size_t start, int frame_bytes) {
    std::fill_n(bytes + start * frame_bytes, static_cast<size_t>(count) * frame_bytes,
                silent_byte());
  };
  if (interleaved_channels())
    fill(done, frame_size());
  else
    for (int channel = 0; channel < channels(); ++channel)
      fill(static_cast<size_t>(channel) * frames + done, bytes_per_sample());
  return done + count;
}

// Leaves pcm_ empty, so a caller must ask is_open() before it touches the stream again.
void AUDIO_IO_ALSA_PCM::give_up(const std::string& message) {
  Print(STRING_BUILDER() << message);
  report_error("\"" + label() + "\": " + message);
  close();
}

void AUDIO_IO_ALSA_PCM::handle_xrun() {
  snd_pcm_status_t* status;
  snd_pcm_status_alloca(&status);
  if (snd_pcm_status(pcm_.get(), status) < 0) {
    Log(VMR_LOGGER::INFO, "snd_pcm_status() failed!");
    return;
  }
  const snd_pcm_state_t state = snd_pcm_status_get_state(status);
  if (state == SND_PCM_STATE_SUSPENDED) {
    give_up("Device suspended! Stopping operation!");
    return;
  }
  // The stream stays as it is. transfer() tries once more, and ends the call when that brings an
  // xrun code again.
  if (state != SND_PCM_STATE_XRUN) {
    Print(STRING_BUILDER() << "Unknown device state '" << static_cast<int>(state) << "'");
    return;
  }

  // Both stamps come from the same clock, whichever that is.
  snd_htimestamp_t now, broken;
  snd_pcm_status_get_htstamp(status, &now);
  snd_pcm_status_get_trigger_htstamp(status, &broken);
  // A negative nanosecond part evens out: from 11.9 s to 12.1 s it is 1000 - 800 = 200 ms.
  const double milliseconds = static_cast<double>(now.tv_sec - broken.tv_sec) * 1e3 +
                              static_cast<double>(now.tv_nsec - broken.tv_nsec) * 1e-6;
  const bool reads = io_mode() == io_read;
  Print(STRING_BUILDER(2) << "warning! " << (reads ? "capture overrun" : "playback underrun")
                          << " - samples lost!  Break was at least " << milliseconds
                          << " ms long.");
  ++xruns_;
  stop();
  prepare();
  if (!reads) {
    // Started now, the empty buffer would run dry again. transfer() first writes the rest of the
    // period, and the next write_samples() starts the stream. This must follow prepare(), which
    // clears the flag.
    restart_pending_ = true;
    return;
  }
  // Copied before start(), which overwrites read_until_ through note_time().
  const Clock::time_point read_until = read_until_, silent_from = silent_from_;
  start();
  // Where a card plays at the same time, the tracks have stood still with it. More than that would
  // fill its buffer, and cause the next overrun.
  Clock::time_point end = read_until_;
  if (silent_from != Clock::time_point()) end = std::min(end, silent_from);
  // If the last frame came in at 10.00 s and the restarted stream begins at 10.05 s, 2400 frames
  // are lost at 48000 Hz. If playback ran dry at 10.02 s, only 960 count. Zero is the least, for
  // playback that ran dry before the last frame was read.
  const std::chrono::duration<double> lost = std::max(end - read_until, Clock::duration::zero());
  gap_ = std::llround(lost.count() * AUDIO_IO::samples_per_second());
  lost_ += gap_;
}

void AUDIO_IO_ALSA_PCM_NAMED::set_parameter(int param, std::string value) {
  // Parameter 2 is a name here and not a card number, and the numbers of the base class can't be
  // reached. An empty name falls back to "default".
  if (param == 1)
    set_label(std::move(value));
  else if (param == 2)
    pcm_name_ = value.empty() ? "default" : std::move(value);
}

std::string AUDIO_IO_ALSA_PCM_NAMED::get_parameter(int param) const {
  if (param == 1) return label();
  return param == 2 ? pcm_name_ : "";
}
