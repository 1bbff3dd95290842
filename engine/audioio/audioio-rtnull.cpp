/*
 * Imitates a sound card's timing with a steady clock: the sound moved so far, kept as time in
 * transferred_, is compared with the time since start(). open() derives the buffer times,
 * prepare() clears the count, and an output may then be filled without waiting before start() sets
 * the clock going. From then on each transfer sleeps until the clock allows one more buffer.
 */
#include "audioio/audioio-rtnull.h"

#include <algorithm>
#include <cstdio>

#include "base/dbc.h"
#include "base/hxu_realtime.h"
#include "base/vmr-logger.h"

namespace {

constexpr char kUnit[] = "audioio-rtnull";
constexpr MODULE_LOG Log(kUnit);

}  // namespace

REALTIME_NULL::REALTIME_NULL(const std::string&) {}

REALTIME_NULL::~REALTIME_NULL() {
  if (is_open()) {
    if (is_running()) REALTIME_NULL::stop();
    close();
  }
  if (xruns_ > 0)
    std::fprintf(stderr, "(audioio-rtnull) WARNING! There were %d xruns while %s.\n", xruns_,
                 io_mode() == io_read ? "reading" : "writing");
}

void REALTIME_NULL::open() {
  Log(VMR_LOGGER::OBJECTS, "open");
  buffer_count_ = max_buffers() ? 8 : 3;
  // 1024 samples at 44100 Hz give 23219954 ns. The long long factor keeps the product from
  // overflowing an int, and a rate of 0 doesn't divide by zero.
  buffer_time_ =
      std::chrono::nanoseconds(1'000'000'000LL * buffersize() / std::max(samples_per_second(), 1));
  total_buffering_ = buffer_count_ * buffer_time_;
  AUDIO_IO_DEVICE::open();
}

int REALTIME_NULL::prefill_space() const {
  return io_mode() == io_read ? 0 : buffer_count_ * buffersize();
}

void REALTIME_NULL::prepare() {
  Log(VMR_LOGGER::OBJECTS, "prepare");
  transferred_ = Clock::duration::zero();
  AUDIO_IO_DEVICE::prepare();
}

void REALTIME_NULL::start() {
  Log(VMR_LOGGER::OBJECTS, "start");
  start_ = Clock::now();
  AUDIO_IO_DEVICE::start();
}

void REALTIME_NULL::stop() {
  Log(VMR_LOGGER::OBJECTS, "stop");
  AUDIO_IO_DEVICE::stop();
}

// An output with 3 buffers of 20 ms, all filled before start(), has 60 - 60 = 0 ms of room at the
// start and 20 ms of it 20 ms later.
REALTIME_NULL::Clock::duration REALTIME_NULL::available() const {
  const Clock::duration recorded = Clock::now() - start_ - transferred_;
  const Clock::duration result = io_mode() == io_read ? recorded : total_buffering_ + recorded;
  if (result > total_buffering_) ++xruns_;
  return result;
}

void REALTIME_NULL::transfer() {
  if (is_running()) {
    for (Clock::duration missing; (missing = buffer_time_ - available()).count() > 0;)
      hxu_sleep(missing / std::chrono::seconds(1), (missing % std::chrono::seconds(1)).count());
  }
  transferred_ += buffer_time_;
}

int REALTIME_NULL::read_samples(unsigned char* target, int frames) {
  DBC_CHECK(is_running(), "is_running() == true");
  std::fill_n(target, static_cast<size_t>(frames) * frame_size(), silent_byte());
  transfer();
  return frames;
}

// The count of frames plays no part: a short write takes a whole buffer's time too.
void REALTIME_NULL::write_samples(const unsigned char*, int) { transfer(); }

int REALTIME_NULL::delay() const {
  if (!is_running()) return 0;
  const std::chrono::duration<double> time = available();
  const int delay = static_cast<int>(time.count() * samples_per_second());
  DBC_CHECK(delay >= 0, "delay >= 0");
  return delay;
}
