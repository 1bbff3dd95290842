/*
 * Plays a sound card and its mixer by arithmetic on the monotonic clock: nothing runs in the
 * background, and progress is worked out when a method asks. Dsp compares two byte clocks (Stream)
 * with its running totals written_ and read_ to get the room for playback and the fill of the
 * recording. Written bytes go straight to a Recorder, and samples are drawn from a Source as they
 * are read. A change of format goes through Configure(), which stops both clocks until the next
 * write or capture. Blocking calls sleep for an estimated time and look again.
 */
#include <fcntl.h>
#include <linux/soundcard.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <mutex>

#include "hardware/device.h"
#include "soundcard/tape.h"

namespace {

// The monotonic clock doesn't jump when the system's time is set, which would move the card's
// position.
double Now() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec + now.tv_nsec * 1e-9;
}

/// One direction of a card: bytes that a clock takes out of a buffer, or puts in.
class Stream {
 public:
  void Configure(double bytes_per_second) {
    speed_ = bytes_per_second;
    running_ = false;
  }
  bool running() const { return running_; }
  // `at` puts the clock on the same scale as the caller's byte total. Started at 4096 with 8000
  // bytes a second, it stands at 8096 after half a second.
  void Start(uint64_t at) {
    running_ = true;
    start_ = Now();
    base_ = at;
  }
  void Stop() { running_ = false; }
  /// The byte at which the card is now.
  uint64_t Position() const {
    return base_ + (running_ ? static_cast<uint64_t>((Now() - start_) * speed_) : 0);
  }
  /// How long the card takes for so many bytes, in milliseconds, rounded up.
  int Milliseconds(double bytes) const { return static_cast<int>(bytes / speed_ * 1000) + 1; }

 private:
  double speed_ = 8000, start_ = 0;
  uint64_t base_ = 0;
  bool running_ = false;
};

/// /dev/dsp: one card that plays and records at its own pace.
class Dsp : public Device {
 public:
  // The eventfd gives the program a real descriptor, but nothing here signals it. It also holds
  // the O_NONBLOCK flag, which NonBlocking() reads back, so a later fcntl() by the program counts
  // as well.
  explicit Dsp(int flags)
      : descriptor_(eventfd(0, EFD_CLOEXEC)),
        writes_((flags & O_ACCMODE) != O_RDONLY),
        reads_((flags & O_ACCMODE) != O_WRONLY) {
    if (flags & O_NONBLOCK) fcntl(descriptor_, F_SETFL, O_NONBLOCK);
    Configure();
  }

  int descriptor() const override { return descriptor_; }

  ssize_t Write(const void* bytes, size_t size) override {
    if (!writes_) return -EBADF;
    size_t done = 0;
    while (done < size) {
      const int room = OutputRoom();
      if (room == 0) {
        // A partial write is reported as its count; the error is returned only when nothing was
        // taken.
        if (NonBlocking()) return done ? static_cast<ssize_t>(done) : -EAGAIN;
        usleep(1000 * output_.Milliseconds(fragment_));
        continue;
      }
      // Opened at the first write after a change of format, so that the recorder is told the
      // settings that the program ended up with.
      if (!open_) OpenRecorder();
      const size_t part = std::min<size_t>(room, size - done);
      recorder_.Write(static_cast<const char*>(bytes) + done, part);
      // This must come before written_ grows. The clock then starts at the first byte of this
      // part; started after it, the card would seem to have played everything already and
      // OutputRoom() would stop it.
      if (!output_.running()) output_.Start(written_);
      written_ += part;
      done += part;
    }
    return size;
  }

  ssize_t Read(void* bytes, size_t size) override {
    if (!reads_) return -EBADF;
    if (!input_.running()) StartCapture();
    size_t done = 0;
    while (done < size) {
      // Rounded down to whole frames, so channels stay in step: with frames of 4 bytes, 10 bytes
      // give 8.
      const size_t part = std::min<size_t>(InputFill(), size - done) / FrameBytes() * FrameBytes();
      if (part == 0) {
        // A rest smaller than a frame can't be filled by waiting, so even a blocking read ends
        // here instead of sleeping forever.
        if (NonBlocking() || size - done < FrameBytes())
          return done ? static_cast<ssize_t>(done) : -EAGAIN;
        usleep(1000 * input_.Milliseconds(std::min<double>(fragment_, size - done)));
        continue;
      }
      Capture(static_cast<char*>(bytes) + done, part);
      read_ += part;
      done += part;
    }
    return size;
  }

  int Control(unsigned long command, void* record) override {
    int& value = *static_cast<int*>(record);
    // Cases that break have changed the format or the buffer and go on to Configure() below; cases
    // that return leave the clocks' speed alone.
    switch (command) {
      case OSS_GETVERSION:
        value = SOUND_VERSION;
        return 0;
      case SNDCTL_DSP_SPEED:
        // The value is written back so that the program learns what it got: asking for 1000 gives
        // 4000.
        rate_ = std::clamp(value, 4000, 192000);
        value = rate_;
        break;
      case SNDCTL_DSP_SETFMT:
        // An unknown format keeps the current one and reports it. AFMT_QUERY, which is 0, gets its
        // answer in the same way.
        if (value == AFMT_U8 || value == AFMT_S16_LE) format_ = value;
        value = format_;
        break;
      case SNDCTL_DSP_CHANNELS:
        channels_ = std::clamp(value, 1, 8);
        value = channels_;
        break;
      case SNDCTL_DSP_STEREO:
        channels_ = value ? 2 : 1;
        break;
      case SNDCTL_DSP_SETFRAGMENT:
        // The low half is the exponent of the size, the high half the count: 0x0004000c gives 4
        // fragments of 1 << 12 = 4096 bytes.
        fragment_ = 1 << std::clamp(value & 0xffff, 4, 16);
        fragments_ = std::clamp(value >> 16, 2, 64);
        break;
      case SNDCTL_DSP_GETBLKSIZE:
        value = fragment_;
        return 0;
      case SNDCTL_DSP_GETFMTS:
        value = AFMT_U8 | AFMT_S16_LE;
        return 0;
      case SNDCTL_DSP_GETCAPS:
        value = DSP_CAP_DUPLEX | DSP_CAP_TRIGGER;
        return 0;
      case SNDCTL_DSP_GETOSPACE:
        *static_cast<audio_buf_info*>(record) = BufferInfo(OutputRoom());
        return 0;
      case SNDCTL_DSP_GETISPACE:
        *static_cast<audio_buf_info*>(record) = BufferInfo(InputFill());
        return 0;
      case SNDCTL_DSP_GETODELAY:
        // What has been written but not yet played.
        value = BufferBytes() - OutputRoom();
        return 0;
      case SNDCTL_DSP_GETOPTR:
      case SNDCTL_DSP_GETIPTR: {
        InputFill();  // which stops a patient card
        // The record holds the total, the whole fragments in it and the place in the buffer. With
        // 16 fragments of 4096, position 70000 gives 17 fragments and place 70000 - 65536 = 4464.
        const uint64_t position = (command == SNDCTL_DSP_GETOPTR ? output_ : input_).Position();
        *static_cast<count_info*>(record) = {static_cast<int>(position),
                                             static_cast<int>(position / fragment_),
                                             static_cast<int>(position % BufferBytes())};
        return 0;
      }
      case SNDCTL_DSP_SETTRIGGER:
        // Only capture needs a trigger here, since playback starts with the first write.
        if ((value & PCM_ENABLE_INPUT) && reads_ && !input_.running()) StartCapture();
        return 0;
      case SNDCTL_DSP_SYNC:
        // Ends when the card has run dry, as OutputRoom() then stops the clock and reports the
        // whole buffer.
        while (OutputRoom() < BufferBytes())
          usleep(1000 * output_.Milliseconds(BufferBytes() - OutputRoom()));
        return 0;
      case SNDCTL_DSP_RESET:
        // Stopping drops what is buffered: the next start counts from written_ or read_, so
        // unplayed and unread bytes no longer matter.
        output_.Stop();
        input_.Stop();
        return 0;
      case SNDCTL_DSP_NONBLOCK:
        fcntl(descriptor_, F_SETFL, O_NONBLOCK);
        return 0;
      case SNDCTL_DSP_POST:
      case SNDCTL_DSP_SETDUPLEX:
        return 0;
      default:
        return -EINVAL;
    }
    Configure();
    return 0;
  }

  int Prepare(short events, pollfd (&)[2]) override {
    // Our entries stay unused, as there is no descriptor to wait on; ppoll() is given a time
    // instead.
    if (Ready(events, {})) return 0;
    // One whole fragment, even if part of it has passed: 4096 bytes at 8000 a second are 512 ms,
    // rounded up to 513. When both directions are asked for, the playback clock decides.
    return (events & POLLOUT ? output_ : input_).Milliseconds(fragment_);
  }

  short Ready(short events, const pollfd (&)[2]) override {
    // Polling for input starts the recording. Otherwise a program that polls before its first read
    // would wait for bytes that no clock produces.
    if ((events & POLLIN) && !input_.running()) StartCapture();
    short ready = 0;
    // Readiness means a whole fragment, though Write() and Read() also move smaller parts.
    if ((events & POLLOUT) && OutputRoom() >= fragment_) ready |= POLLOUT;
    if ((events & POLLIN) && InputFill() >= fragment_) ready |= POLLIN;
    return ready;
  }

 private:
  unsigned FrameBytes() const { return channels_ * (format_ == AFMT_U8 ? 1 : 2); }
  int BufferBytes() const { return fragment_ * fragments_; }
  bool NonBlocking() const { return fcntl(descriptor_, F_GETFL) & O_NONBLOCK; }

  void Configure() {
    const double speed = soundcard::TrueRate(rate_) * FrameBytes();
    output_.Configure(speed);
    input_.Configure(speed);
    open_ = false;
  }

  void OpenRecorder() {
    recorder_.Open(1, format_ == AFMT_U8 ? 8 : 16, channels_, rate_);
    open_ = true;
  }

  /// Bytes that fit into the playback buffer. A card that has run dry stands until the next write.
  int OutputRoom() {
    if (!output_.running()) return BufferBytes();
    const uint64_t position = output_.Position();
    if (position >= written_) {
      output_.Stop();
      return BufferBytes();
    }
    // With a buffer of 65536, 10000 bytes written and 4000 played, 6000 are waiting and 59536 fit.
    return std::max<int64_t>(0, BufferBytes() - static_cast<int64_t>(written_ - position));
  }

  void StartCapture() {
    source_.Open();
    input_.Start(read_);
  }

  /// Bytes recorded and not yet read. What does not fit into the buffer is lost.
  int InputFill() {
    if (!input_.running()) return 0;
    // A source that waits for the program is held after one fragment instead of a full buffer.
    const int most = soundcard::WaitsForProgram() ? fragment_ : BufferBytes();
    const uint64_t fill = input_.Position() - read_;
    if (fill <= static_cast<uint64_t>(most)) return static_cast<int>(fill);
    // Puts the clock back to the limit, so the surplus is forgotten. With a limit of 4096, nothing
    // read and the clock at 5000, the answer is 4096 and 904 bytes are lost.
    input_.Start(read_ + most);
    return most;
  }

  void Capture(char* bytes, size_t size) {
    const unsigned sample_bytes = format_ == AFMT_U8 ? 1 : 2;
    // Read() passes whole frames, so i starts on channel 0 and i % channels_ is the sample's
    // channel.
    for (size_t i = 0; i < size / sample_bytes; ++i) {
      const int16_t sample = source_.Next(i % channels_, channels_);
      // Signed 16 bits become unsigned 8 bits with silence at 128: -32768 gives 0, 0 gives 128 and
      // 32767 gives 255.
      if (sample_bytes == 1)
        bytes[i] = static_cast<char>((sample >> 8) + 128);
      else
        std::memcpy(bytes + 2 * i, &sample, 2);
    }
  }

  audio_buf_info BufferInfo(int bytes) const {
    // Whole fragments, their total, their size and the exact bytes: 10000 bytes in fragments of
    // 4096 count as 2.
    return {bytes / fragment_, fragments_, fragment_, bytes};
  }

  const int descriptor_;
  const bool writes_, reads_;
  int rate_ = 8000, format_ = AFMT_U8, channels_ = 1, fragment_ = 4096, fragments_ = 16;
  Stream output_, input_;
  // Totals since the device was opened. They only grow; neither Configure() nor a reset clears
  // them, because each start of a clock takes its base from them.
  uint64_t written_ = 0, read_ = 0;
  bool open_ = false;
  soundcard::Recorder recorder_;
  soundcard::Source source_;
};

/// /dev/mixer: levels that stay as they are set while the program runs.
class Mixer : public Device {
 public:
  Mixer() : descriptor_(eventfd(0, EFD_CLOEXEC)) {}

  int descriptor() const override { return descriptor_; }
  ssize_t Write(const void*, size_t) override { return -EINVAL; }
  ssize_t Read(void*, size_t) override { return -EINVAL; }
  // No limit on the wait and nothing ever ready: polling the mixer alone lasts until the caller's
  // timeout.
  int Prepare(short, pollfd (&)[2]) override { return -1; }
  short Ready(short, const pollfd (&)[2]) override { return 0; }

  int Control(unsigned long command, void* record) override {
    constexpr int kDevices =
        SOUND_MASK_VOLUME | SOUND_MASK_PCM | SOUND_MASK_LINE | SOUND_MASK_MIC | SOUND_MASK_IGAIN;
    constexpr int kSources = SOUND_MASK_LINE | SOUND_MASK_MIC;
    // Handled before the switch because its record is a structure, not an int.
    if (command == SOUND_MIXER_INFO) {
      auto& info = *static_cast<mixer_info*>(record);
      info = {};
      std::strcpy(info.id, "STANDIN");
      std::strcpy(info.name, "Stand-in sound card");
      return 0;
    }
    if (_IOC_TYPE(command) != 'M') return -EINVAL;
    int& value = *static_cast<int*>(record);
    const unsigned channel = _IOC_NR(command);
    // Reading and setting a level share a number and differ in the direction bits. Both answer
    // with the value now in force.
    const bool writes = _IOC_DIR(command) & _IOC_WRITE;
    switch (channel) {
      case SOUND_MIXER_DEVMASK:
      case SOUND_MIXER_STEREODEVS:
        value = kDevices;
        return 0;
      case SOUND_MIXER_RECMASK:
        value = kSources;
        return 0;
      case SOUND_MIXER_CAPS:
        value = 0;
        return 0;
      case SOUND_MIXER_RECSRC:
        // Sources that the card doesn't have are dropped from the mask.
        if (writes) source_ = value & kSources;
        value = source_;
        return 0;
      default:
        // The size is checked first, as the number can reach 255 and the shift is valid only for
        // small ones.
        if (channel >= levels_.size() || !(kDevices & (1 << channel))) return -EINVAL;
        if (writes)
          levels_[channel] = std::min(value & 0xff, 100) | std::min(value >> 8 & 0xff, 100) << 8;
        value = levels_[channel];
        return 0;
    }
  }

 private:
  const int descriptor_;
  int source_ = SOUND_MASK_MIC;
  std::array<int, SOUND_MIXER_NRDEVICES> levels_{};
};

}  // namespace

std::unique_ptr<Device> OpenDsp(int flags) { return std::make_unique<Dsp>(flags); }

std::unique_ptr<Device> OpenMixer(int) { return std::make_unique<Mixer>(); }
