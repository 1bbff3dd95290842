/*
 * Opening configures the descriptor in a fixed order, fragments, sample format, channels and rate,
 * and a failure on the way closes it again and throws. Later prepare() holds the card, start()
 * lets it run and stop() drops what is queued. Reads and writes share one loop, transfer(), which
 * waits until all bytes have moved. When that fails it reports the error and closes the device
 * itself, which is why prepare(), start() and stop() look at is_open() first.
 */
#include "audioio/audioio-oss.h"

#include <fcntl.h>
#include <linux/soundcard.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include "base/vmr-logger.h"

namespace {

constexpr MODULE_LOG Log("audioio-oss");

// AFMT_QUERY isn't a sample format, so it can stand for "not supported"; configure() turns it into
// an error.
int DeviceFormat(const VMR_AUDIO_FORMAT& format) {
  switch (format.sample_format()) {
    case VMR_AUDIO_FORMAT::sfmt_u8:
      return AFMT_U8;
    case VMR_AUDIO_FORMAT::sfmt_s16_le:
      return AFMT_S16_LE;
    case VMR_AUDIO_FORMAT::sfmt_s16_be:
      return AFMT_S16_BE;
    default:
      return AFMT_QUERY;
  }
}

}  // namespace

OSSDEVICE::OSSDEVICE(const std::string& device, bool precise_sample_rates)
    : precise_sample_rates_(precise_sample_rates) {
  set_label(device);
}

OSSDEVICE::~OSSDEVICE() {
  if (is_open()) OSSDEVICE::close();
}

void OSSDEVICE::open() {
  Log(VMR_LOGGER::SYSTEM, "open ", label());
  // Without waiting: a card that another program uses is an error and not a frozen window.
  const int access = io_mode() == io_read ? O_RDONLY : O_WRONLY;
  descriptor_ = ::open(label().c_str(), access | O_NONBLOCK | O_CLOEXEC);
  if (descriptor_ < 0)
    throw SETUP_ERROR(SETUP_ERROR::io_mode,
                      "AUDIOIO-OSS: Unable to open " + label() + ": " + std::strerror(errno));
  // is_open() isn't true yet, so neither close() nor the destructor would give the descriptor
  // back.
  try {
    configure();
  } catch (...) {
    ::close(descriptor_);
    throw;
  }
  // From here on transfers wait for the card. Left non-blocking, a full or empty card buffer would
  // answer EAGAIN, which transfer() takes for an error that closes the device.
  fcntl(descriptor_, F_SETFL, fcntl(descriptor_, F_GETFL) & ~O_NONBLOCK);
  AUDIO_IO_DEVICE::open();
}

void OSSDEVICE::configure() {
  // Must come first. The size of a fragment is a power of two: the largest within one buffer.
  const unsigned bytes = std::max(buffersize() * frame_size(), 16);
  // The upper 16 bits hold the number of fragments, the lower ones the exponent of their size.
  // 1024 frames of 4 bytes are 4096 bytes, whose bit width is 13, so the exponent is 12 and a
  // fragment holds all 4096. 3000 bytes give 11, that is 2048. The driver may choose otherwise, so
  // prefill_space() asks what it really set up.
  int fragments = (max_buffers() ? 0x7fff : 3) << 16 | (std::bit_width(bytes) - 1);
  ioctl(descriptor_, SNDCTL_DSP_SETFRAGMENT, &fragments);

  const auto check = [this](unsigned long request, int wanted, int type, const char* what) {
    int value = wanted;
    // The driver may succeed with a value near the wanted one, which it writes back. Only the
    // comparison finds that out.
    if (ioctl(descriptor_, request, &value) < 0 || value != wanted)
      throw SETUP_ERROR(type, "AUDIOIO-OSS: " + label() + " doesn't support " + what + ".");
  };
  const int format = DeviceFormat(*this);
  if (format == AFMT_QUERY || !interleaved_channels())
    throw SETUP_ERROR(SETUP_ERROR::sample_format,
                      "AUDIOIO-OSS: Only interleaved samples of 8 or 16 bits are supported.");
  check(SNDCTL_DSP_SETFMT, format, SETUP_ERROR::sample_format, "the sample format");
  check(SNDCTL_DSP_CHANNELS, channels(), SETUP_ERROR::channels, "the channel count");

  const int asked_rate = AUDIO_IO::samples_per_second();
  int rate = asked_rate;
  if (ioctl(descriptor_, SNDCTL_DSP_SPEED, &rate) < 0 || rate <= 0)
    throw SETUP_ERROR(SETUP_ERROR::sample_rate,
                      "AUDIOIO-OSS: " + label() + " doesn't support the sample rate.");
  // Unlike format and channel count, a rate that is slightly off is tolerated: a card that answers
  // 44095 for 44100 is used with a warning, unless precise rates were asked for.
  if (rate == asked_rate) return;
  const std::string message = label() + " runs at " + hxu_number_to_string(rate) +
                              "Hz instead of " + hxu_number_to_string(asked_rate) + "Hz.";
  if (precise_sample_rates_) throw SETUP_ERROR(SETUP_ERROR::sample_rate, "AUDIOIO-OSS: " + message);
  Log(VMR_LOGGER::INFO, "Warning! ", message);
}

void OSSDEVICE::close() {
  Log(VMR_LOGGER::SYSTEM, "close ", label());
  // Has to come before the descriptor is closed, because stop() resets the card through it.
  if (is_prepared() || is_running()) stop();
  ::close(descriptor_);
  descriptor_ = -1;
  AUDIO_IO_DEVICE::close();
}

int OSSDEVICE::prefill_space() const {
  audio_buf_info info{};
  if (io_mode() == io_read || ioctl(descriptor_, SNDCTL_DSP_GETOSPACE, &info) < 0) return 0;
  // Bytes of the whole card buffer in frames: 3 fragments of 4096 bytes with 4-byte frames are
  // 3072.
  return info.fragstotal * info.fragsize / frame_size();
}

// For an input, the frames recorded but not yet read; for an output, those written but not yet
// played. A failed query counts as 0.
int OSSDEVICE::delay() const {
  if (!is_running()) return 0;
  if (io_mode() == io_read) {
    audio_buf_info info{};
    return ioctl(descriptor_, SNDCTL_DSP_GETISPACE, &info) < 0 ? 0 : info.bytes / frame_size();
  }
  int bytes = 0;
  return ioctl(descriptor_, SNDCTL_DSP_GETODELAY, &bytes) < 0 ? 0 : bytes / frame_size();
}

// prepare() passes false, so that an output's buffer can be filled before start() sets the card
// going.
void OSSDEVICE::trigger(bool on) {
  // Cards that can't be held run from the first transfer on.
  int bits = !on ? 0 : io_mode() == io_read ? PCM_ENABLE_INPUT : PCM_ENABLE_OUTPUT;
  ioctl(descriptor_, SNDCTL_DSP_SETTRIGGER, &bits);
}

// After an error the device is closed, and the engine may not know it yet.

void OSSDEVICE::prepare() {
  if (!is_open()) return;
  trigger(false);
  AUDIO_IO_DEVICE::prepare();
}

void OSSDEVICE::start() {
  if (!is_open()) return;
  trigger(true);
  AUDIO_IO_DEVICE::start();
}

void OSSDEVICE::stop() {
  // Ends at once and throws away queued samples, instead of playing them out.
  if (is_open()) ioctl(descriptor_, SNDCTL_DSP_RESET, nullptr);
  AUDIO_IO_DEVICE::stop();
}

int OSSDEVICE::read_samples(unsigned char* target, int frames) {
  return transfer(target, frames, [](int descriptor, unsigned char* bytes, size_t size) {
    return ::read(descriptor, bytes, size);
  });
}

void OSSDEVICE::write_samples(const unsigned char* source, int frames) {
  transfer(source, frames, [](int descriptor, const unsigned char* bytes, size_t size) {
    return ::write(descriptor, bytes, size);
  });
}

// The card may take or give fewer bytes than asked, so the loop continues behind those already
// moved. A call interrupted by a signal is repeated. At any other failure close() makes is_open()
// false, which ends the loop.
template <typename Byte, typename Call>
int OSSDEVICE::transfer(Byte* bytes, int frames, Call call) {
  const size_t size = static_cast<size_t>(frames) * frame_size();
  size_t done = 0;
  while (is_open() && done < size) {
    const ssize_t moved = call(descriptor_, bytes + done, size - done);
    if (moved > 0) {
      done += moved;
    } else if (moved == 0 || errno != EINTR) {
      // The text is put together before close(), whose calls could overwrite errno.
      const std::string error = std::string("Error when ") +
                                (io_mode() == io_read ? "reading from " : "writing to ") + label() +
                                ": " + (moved == 0 ? "no more data" : std::strerror(errno)) +
                                "! Stopping operation.";
      std::fprintf(stderr, "%s\n", error.c_str());
      report_error(error);
      close();
    }
  }
  // Whole frames only: 10 bytes of 4-byte frames count as 2.
  return static_cast<int>(done / frame_size());
}
