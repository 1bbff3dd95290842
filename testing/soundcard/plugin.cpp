// An ALSA sound card that exists in time only: it plays into a file and records from one, at the
// pace of a clock of its own. asound.conf names it hw:, so that programs find it unchanged.
//
// SOUNDCARD_CLOCK names a file with the nanoseconds that have passed, a 64-bit number that somebody
// keeps up to date. Then the card keeps that time instead of the machine's, and a program that
// looks at its card in each period of the audio server finds it where it must be, however busy the
// machine is.
//
// SOUNDCARD_EVENTS makes it fail on request: a list such as "overrun@24000 suspend@48000 short@100"
// of what happens once a program has moved that many frames to or from the card. From `short` on,
// it moves no more than 7 frames in one transfer; after `unplug` it is gone until it is opened
// anew, and busy the first SOUNDCARD_UNREADY times. A test that isn't ready for them yet when the
// card starts names a file in SOUNDCARD_EVENTS_FROM: frames count once it exists.
// SOUNDCARD_FORMAT is the only sample format that it has, such as S24_3LE.

#include <alsa/asoundlib.h>
#include <alsa/pcm_external.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <memory>
#include <string>
#include <vector>

#include "soundcard/tape.h"

namespace {

const std::atomic<int64_t>* OpenClock() {
  const char* const path = std::getenv("SOUNDCARD_CLOCK");
  const int file = path ? open(path, O_RDONLY | O_CLOEXEC) : -1;
  if (file < 0) return nullptr;
  void* const clock = mmap(nullptr, sizeof(int64_t), PROT_READ, MAP_SHARED, file, 0);
  close(file);
  return clock == MAP_FAILED ? nullptr : static_cast<const std::atomic<int64_t>*>(clock);
}

int64_t Now() {
  static const std::atomic<int64_t>* const clock = OpenClock();
  if (clock) return *clock;
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec * 1'000'000'000LL + now.tv_nsec;
}

struct Incident {
  std::string kind;
  uint64_t frame;
};

std::vector<Incident> ReadIncidents() {
  std::vector<Incident> incidents;
  const char* text = std::getenv("SOUNDCARD_EVENTS");
  char kind[16];
  unsigned long frame;
  int length;
  while (text && std::sscanf(text, " %15[a-z]@%lu%n", kind, &frame, &length) == 2) {
    incidents.push_back({kind, frame});
    text += length;
  }
  return incidents;
}

bool IncidentsMayCome() {
  const char* file = std::getenv("SOUNDCARD_EVENTS_FROM");
  return !file || access(file, F_OK) == 0;
}

/// How often it will be busy, for playback and capture.
std::atomic<int> unready[2];

struct Card {
  snd_pcm_ioplug_t io{};
  int timer = -1;
  double rate = 0;      // frames a second, as this card's clock counts them
  int64_t started = 0;  // when the current run began
  uint64_t moved = 0;   // frames taken from the program or given to it, for the incidents
  snd_pcm_uframes_t stop_threshold = 0;
  std::vector<Incident> incidents = ReadIncidents();
  bool short_transfers = false;

  // Playback: what waits in the card's buffer can still be changed.
  soundcard::Recorder recorder;
  std::vector<char> buffer;
  size_t frame_bytes = 0;
  uint64_t played = 0;  // frames since the run began

  soundcard::Source source;
  uint64_t first = 0, next = 0;  // frames of the source: the run's first one, the program's next

  /// Frames moved since this run began.
  uint64_t Elapsed() const { return static_cast<uint64_t>((Now() - started) * rate / 1e9); }
};

Card& CardOf(snd_pcm_ioplug_t* io) { return *static_cast<Card*>(io->private_data); }

/// Plays the buffer until that frame of the run. A program that is late hears old sound again.
void Play(snd_pcm_ioplug_t* io, uint64_t until) {
  Card& card = CardOf(io);
  while (card.played < until) {
    const uint64_t at = card.played % io->buffer_size;
    const uint64_t count = std::min(until - card.played, io->buffer_size - at);
    card.recorder.Write(&card.buffer[at * card.frame_bytes], count * card.frame_bytes);
    card.played += count;
  }
}

int Start(snd_pcm_ioplug_t* io) {
  Card& card = CardOf(io);
  card.started = Now();
  // A tick each quarter period: finer than any program asks for, and it stays readable until the
  // next transfer looks.
  const long tick = static_cast<long>(io->period_size * 1e9 / card.rate / 4) + 1;
  const itimerspec interval{{tick / 1'000'000'000, tick % 1'000'000'000},
                            {tick / 1'000'000'000, tick % 1'000'000'000}};
  return timerfd_settime(card.timer, 0, &interval, nullptr) == 0 ? 0 : -errno;
}

int Stop(snd_pcm_ioplug_t* io) {
  Card& card = CardOf(io);
  const itimerspec off{};
  timerfd_settime(card.timer, 0, &off, nullptr);
  if (io->stream == SND_PCM_STREAM_PLAYBACK) Play(io, io->appl_ptr);
  return 0;
}

int Prepare(snd_pcm_ioplug_t* io) {
  Card& card = CardOf(io);
  card.played = 0;
  card.first = card.next;
  return 0;
}

snd_pcm_sframes_t Pointer(snd_pcm_ioplug_t* io) {
  Card& card = CardOf(io);
  if (io->state != SND_PCM_STATE_RUNNING && io->state != SND_PCM_STATE_DRAINING) return io->hw_ptr;
  const bool playback = io->stream == SND_PCM_STREAM_PLAYBACK;
  if (!card.incidents.empty() && card.moved >= card.incidents.front().frame) {
    const std::string kind = card.incidents.front().kind;
    card.incidents.erase(card.incidents.begin());
    if (kind == "short") {
      card.short_transfers = true;
    } else {
      if (playback) Play(io, io->appl_ptr);
      if (kind != "suspend" && kind != "unplug") return -EPIPE;
      const char* const times = std::getenv("SOUNDCARD_UNREADY");
      if (kind == "unplug" && times) unready[io->stream] = std::atoi(times);
      snd_pcm_ioplug_set_state(
          io, kind == "suspend" ? SND_PCM_STATE_SUSPENDED : SND_PCM_STATE_DISCONNECTED);
      return io->hw_ptr;
    }
  }
  uint64_t position = card.Elapsed();
  const uint64_t limit = playback ? io->appl_ptr : io->appl_ptr + io->buffer_size;
  if (io->state == SND_PCM_STATE_DRAINING) position = std::min(position, limit);
  if (position > limit && soundcard::WaitsForProgram()) {
    card.started += static_cast<int64_t>((position - limit) * 1e9 / card.rate);
    position = limit;
  }
  const bool xrun = position > limit + (card.stop_threshold - io->buffer_size);
  if (playback) Play(io, xrun ? limit : position);
  return xrun ? -EPIPE : static_cast<snd_pcm_sframes_t>(position);
}

void Encode(int16_t sample, snd_pcm_format_t format, char* to) {
  const int32_t wide = sample * 65536;
  const float fraction = sample / 32768.0f;
  switch (format) {
    case SND_PCM_FORMAT_S16_LE:
      std::memcpy(to, &sample, 2);
      break;
    case SND_PCM_FORMAT_S24_3LE:
      std::memcpy(to, reinterpret_cast<const char*>(&wide) + 1, 3);
      break;
    case SND_PCM_FORMAT_S24_LE: {
      const int32_t narrow = wide / 256;
      std::memcpy(to, &narrow, 4);
      break;
    }
    case SND_PCM_FORMAT_S32_LE:
      std::memcpy(to, &wide, 4);
      break;
    default:
      std::memcpy(to, &fraction, 4);
  }
}

snd_pcm_sframes_t Transfer(snd_pcm_ioplug_t* io, const snd_pcm_channel_area_t* areas,
                           snd_pcm_uframes_t offset, snd_pcm_uframes_t size) {
  Card& card = CardOf(io);
  if (card.short_transfers) size = std::min<snd_pcm_uframes_t>(size, 7);
  const unsigned sample_bytes = snd_pcm_format_physical_width(io->format) / 8;
  for (snd_pcm_uframes_t i = 0; i < size; ++i) {
    uint64_t position = io->appl_ptr + i;
    char* buffered = &card.buffer[position % io->buffer_size * card.frame_bytes];
    if (io->hw_ptr > position + io->buffer_size) {  // newer sound has taken its place
      position += (io->hw_ptr - position - 1) / io->buffer_size * io->buffer_size;
    }
    card.source.Seek(card.first + position);
    for (unsigned channel = 0; channel < io->channels; ++channel) {
      const snd_pcm_channel_area_t& area = areas[channel];
      char* sample = static_cast<char*>(area.addr) + (area.first + (offset + i) * area.step) / 8;
      if (io->stream == SND_PCM_STREAM_PLAYBACK)
        std::memcpy(buffered + channel * sample_bytes, sample, sample_bytes);
      else
        Encode(card.source.Next(channel, io->channels), io->format, sample);
    }
    card.next = card.first + position + 1;
  }
  if (!card.incidents.empty() && IncidentsMayCome()) card.moved += size;
  return size;
}

int SetHardware(snd_pcm_ioplug_t* io, snd_pcm_hw_params_t*) {
  if (unready[io->stream] > 0) {
    --unready[io->stream];
    return -EBUSY;
  }
  Card& card = CardOf(io);
  card.rate = soundcard::TrueRate(io->rate);
  card.frame_bytes = io->channels * snd_pcm_format_physical_width(io->format) / 8;
  card.buffer.assign(io->buffer_size * card.frame_bytes, 0);
  if (io->stream == SND_PCM_STREAM_PLAYBACK)
    card.recorder.Open(io->format == SND_PCM_FORMAT_FLOAT_LE ? 3 : 1,
                       snd_pcm_format_physical_width(io->format), io->channels, io->rate);
  else
    card.source.Open();
  return 0;
}

int SetSoftware(snd_pcm_ioplug_t* io, snd_pcm_sw_params_t* params) {
  return snd_pcm_sw_params_get_stop_threshold(params, &CardOf(io).stop_threshold);
}

/// Goes on where the card was suspended. ALSA ignores a failure of this call.
int Resume(snd_pcm_ioplug_t* io) {
  Start(io);
  CardOf(io).started -= static_cast<int64_t>(io->hw_ptr * 1e9 / CardOf(io).rate);
  return snd_pcm_ioplug_set_state(io, SND_PCM_STATE_RUNNING);
}

int PollEvents(snd_pcm_ioplug_t* io, pollfd* entries, unsigned, unsigned short* events) {
  Card& card = CardOf(io);
  *events = 0;
  if (!(entries[0].revents & POLLIN)) return 0;
  uint64_t ticks;
  if (read(card.timer, &ticks, sizeof ticks) < 0) return 0;
  const snd_pcm_sframes_t available = snd_pcm_avail_update(io->pcm);
  const unsigned short ready = io->stream == SND_PCM_STREAM_PLAYBACK ? POLLOUT : POLLIN;
  if (available < 0 || io->state == SND_PCM_STATE_SUSPENDED ||
      io->state == SND_PCM_STATE_DISCONNECTED)
    *events = ready | POLLERR;
  else if (static_cast<snd_pcm_uframes_t>(available) >= io->period_size)
    *events = ready;
  return 0;
}

int Close(snd_pcm_ioplug_t* io) {
  std::unique_ptr<Card> card(&CardOf(io));
  close(card->timer);
  return 0;
}

constexpr snd_pcm_ioplug_callback_t MakeCallbacks() {
  snd_pcm_ioplug_callback_t callbacks{};
  callbacks.start = Start;
  callbacks.stop = Stop;
  callbacks.pointer = Pointer;
  callbacks.transfer = Transfer;
  callbacks.close = Close;
  callbacks.hw_params = SetHardware;
  callbacks.sw_params = SetSoftware;
  callbacks.prepare = Prepare;
  callbacks.resume = Resume;
  callbacks.poll_revents = PollEvents;
  return callbacks;
}

constexpr snd_pcm_ioplug_callback_t kCallbacks = MakeCallbacks();

int SetLimits(snd_pcm_ioplug_t& io) {
  constexpr unsigned kAccess[] = {SND_PCM_ACCESS_RW_INTERLEAVED, SND_PCM_ACCESS_RW_NONINTERLEAVED,
                                  SND_PCM_ACCESS_MMAP_INTERLEAVED,
                                  SND_PCM_ACCESS_MMAP_NONINTERLEAVED};
  std::vector<unsigned> formats = {SND_PCM_FORMAT_S16_LE, SND_PCM_FORMAT_S24_3LE,
                                   SND_PCM_FORMAT_S32_LE, SND_PCM_FORMAT_FLOAT_LE};
  if (const char* only = std::getenv("SOUNDCARD_FORMAT"))
    formats = {static_cast<unsigned>(snd_pcm_format_value(only))};
  const struct {
    int parameter;
    unsigned low, high;
  } ranges[] = {{SND_PCM_IOPLUG_HW_CHANNELS, 1, 8},
                {SND_PCM_IOPLUG_HW_RATE, 8000, 192000},
                {SND_PCM_IOPLUG_HW_PERIOD_BYTES, 64, 1 << 20},
                {SND_PCM_IOPLUG_HW_BUFFER_BYTES, 128, 1 << 22},
                {SND_PCM_IOPLUG_HW_PERIODS, 2, 64}};
  int error = snd_pcm_ioplug_set_param_list(&io, SND_PCM_IOPLUG_HW_ACCESS, 4, kAccess);
  if (!error)
    error = snd_pcm_ioplug_set_param_list(&io, SND_PCM_IOPLUG_HW_FORMAT, formats.size(),
                                          formats.data());
  for (const auto& range : ranges)
    if (!error)
      error = snd_pcm_ioplug_set_param_minmax(&io, range.parameter, range.low, range.high);
  return error;
}

}  // namespace

extern "C" {

SND_PCM_PLUGIN_DEFINE_FUNC(soundcard) {
  (void)root;
  snd_config_iterator_t i, next;
  snd_config_for_each(i, next, conf) {
    const char* id;
    if (snd_config_get_id(snd_config_iterator_entry(i), &id) < 0) continue;
    if (std::strcmp(id, "type") == 0 || std::strcmp(id, "comment") == 0 ||
        std::strcmp(id, "hint") == 0)
      continue;
    SNDERR("Unknown field %s", id);
    return -EINVAL;
  }
  auto card = std::make_unique<Card>();
  card->timer = timerfd_create(CLOCK_MONOTONIC, TFD_NONBLOCK | TFD_CLOEXEC);
  snd_pcm_ioplug_t& io = card->io;
  io.version = SND_PCM_IOPLUG_VERSION;
  io.name = "Stand-in sound card";
  io.flags = SND_PCM_IOPLUG_FLAG_BOUNDARY_WA;
  io.poll_fd = card->timer;
  io.poll_events = POLLIN;
  io.callback = &kCallbacks;
  io.private_data = card.get();
  int error = snd_pcm_ioplug_create(&io, name, stream, mode);
  if (error < 0) {
    close(card->timer);
    return error;
  }
  error = SetLimits(io);
  *pcmp = io.pcm;
  card.release();  // Close owns it from here on
  if (error < 0) snd_pcm_ioplug_delete(&io);
  return error;
}

SND_PCM_PLUGIN_SYMBOL(soundcard)
}
