/*
 * Runs one direction of an ALSA device in non-blocking mode. The main thread opens it: parameters
 * are set, the stream is started, and the complaints of one opening are gathered and printed
 * together. On the audio thread, measuring, reading and writing go through attempt, which recovers
 * once from an xrun or a suspend. When that fails, lost_ is set and the handle passes to the main
 * thread, which closes and reopens the device in look_for_lost; clearing lost_ hands it back.
 */
#include "tools/pcmtether/card.h"

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <utility>
#include <vector>

#include "tools/common/program.h"
#include "tools/pcmtether/settings.h"

/// Whether ALSA's answer is no error. If it is one, `errno` has it, and the message is kept.
bool Card::works(int answer, const char* message, ...) {
  if (answer >= 0) return true;
  // glibc's %m takes its text from errno. It is set again below because formatting may change it,
  // and open reads it to tell UNFIT from MISSING.
  errno = -answer;
  char text[256];
  va_list arguments;
  va_start(arguments, message);
  std::vsnprintf(text, sizeof text, message, arguments);
  va_end(arguments);
  complaints_ += text;
  errno = -answer;
  return false;
}

Card::Opening Card::open_audiofd(int period, int periods) {
  period_ = period;
  periods_ = periods;
  return open();
}

void Card::look_for_lost() {
  // A card whose first opening failed is not lost and not tried again here; a failed reopening
  // leaves lost_ true for the next call.
  if (!lost_) return;
  close();
  open();
}

Card::Opening Card::open() {
  // Kept to compare at the end: a card that stays away gives the same text at each try and is
  // mentioned once. An opening without complaints empties the text, so a later loss is announced
  // anew.
  const std::string known = std::exchange(complaints_, "");
  Opening result = MISSING;
  if (!works(snd_pcm_open(&pcm_, settings.device.c_str(), direction_, SND_PCM_NONBLOCK),
             "Capture open error: %m\n")) {
    pcm_ = nullptr;
  } else if (!set_hwparams()) {
    if (errno == EINVAL) result = UNFIT;
    works(-errno, "Setting of hwparams failed: %m\n");
  } else if (!set_swparams()) {
    works(-errno, "Setting of swparams failed: %m\n");
  } else {
    result = OPEN;
    // Comes last, since clearing lost_ lets the audio thread use pcm_ and buffer_size_. If
    // starting fails, the card counts as open but lost, and look_for_lost tries again.
    lost_ = !start();
  }
  if (result != OPEN) close();
  if (complaints_ != known) std::fputs(complaints_.c_str(), stderr);
  return result;
}

int Card::close() {
  snd_pcm_t* const pcm = std::exchange(pcm_, nullptr);
  return pcm ? snd_pcm_close(pcm) : 0;
}

bool Card::set_hwparams() {
  const int channels = settings.num_channels, rate = settings.sample_rate;
  const unsigned long period = period_, buffer = period * periods_;
  const auto microseconds = [rate](unsigned long frames) {
    return static_cast<unsigned>(frames * 1'000'000 / rate);
  };
  unsigned got_rate = rate, buffer_time = microseconds(buffer), period_time = microseconds(period);
  snd_pcm_hw_params_t* params;
  snd_pcm_hw_params_alloca(&params);
  // Each call narrows what is left in params, so the order counts. The chain ends at the first
  // failure, whose errno open looks at. A rate that is merely near is refused, as the streams
  // compute their conversion from the one in the settings.
  if (!works(snd_pcm_hw_params_any(pcm_, params),
             "Broken configuration: no configurations available: %m\n") ||
      !works(snd_pcm_hw_params_set_access(pcm_, params, SND_PCM_ACCESS_RW_INTERLEAVED),
             "Access type not available: %m\n") ||
      !works(snd_pcm_hw_params_set_format(pcm_, params, SND_PCM_FORMAT_S16_LE),
             "Sample format not available: %m\n") ||
      !works(snd_pcm_hw_params_set_channels(pcm_, params, channels),
             "Channel count (%i) not available: %m\n", channels) ||
      !works(snd_pcm_hw_params_set_rate_near(pcm_, params, &got_rate, nullptr),
             "Rate %iHz not available: %m\n", rate) ||
      !works(static_cast<int>(got_rate) == rate ? 0 : -EINVAL,
             "Rate doesn't match (requested %iHz, got %uHz)\n", rate, got_rate) ||
      !works(snd_pcm_hw_params_set_buffer_time_near(pcm_, params, &buffer_time, nullptr),
             "Unable to set buffer time %u: %m\n", microseconds(buffer)) ||
      !works(snd_pcm_hw_params_set_period_time_near(pcm_, params, &period_time, nullptr),
             "Unable to set period time %u: %m\n", microseconds(period)) ||
      !works(snd_pcm_hw_params(pcm_, params), "Unable to set hw params: %m\n")) {
    return false;
  }
  snd_pcm_uframes_t got_buffer = buffer, got_period = period;
  snd_pcm_hw_params_get_buffer_size(params, &got_buffer);
  snd_pcm_hw_params_get_period_size(params, &got_period, nullptr);
  // Other sizes only bring a warning: the answer of works is ignored. The size that was really got
  // is kept, because delay subtracts from it.
  works(got_buffer == buffer ? 0 : -EINVAL,
        "WARNING: buffer size does not match: (requested %lu, got %lu)\n", buffer, got_buffer);
  works(got_period == period ? 0 : -EINVAL,
        "WARNING: period size does not match: (requested %lu, got %lu)\n", period, got_period);
  buffer_size_ = static_cast<long>(got_buffer);
  return true;
}

bool Card::set_swparams() {
  snd_pcm_uframes_t boundary = 0;
  snd_pcm_sw_params_t* params;
  snd_pcm_sw_params_alloca(&params);
  // A stop threshold at the boundary keeps the stream running through an underrun or overrun.
  // Playback starts by itself once period_ frames are written.
  return works(snd_pcm_sw_params_current(pcm_, params),
               "Unable to determine current swparams: %m\n") &&
         works(snd_pcm_sw_params_set_start_threshold(pcm_, params, period_),
               "Unable to set start threshold mode: %m\n") &&
         works(snd_pcm_sw_params_get_boundary(params, &boundary),
               "Unable to retrieve ringbuffer boundary: %m\n") &&
         works(snd_pcm_sw_params_set_stop_threshold(pcm_, params, boundary),
               "Unable to set stop threshold mode: %m\n") &&
         works(snd_pcm_sw_params_set_avail_min(pcm_, params, 1), "Unable to set avail min: %m\n") &&
         works(snd_pcm_sw_params(pcm_, params), "Unable to set sw params: %m\n");
}

bool Card::start() {
  if (direction_ == SND_PCM_STREAM_CAPTURE) {
    if (!works(snd_pcm_start(pcm_), "Unable to start capture: %m\n")) return false;
    snd_pcm_wait(pcm_, 200);
    return true;
  }
  const std::vector<int16_t> silence(size_t{1} * period_ * periods_ * settings.num_channels);
  // A whole buffer of silence reaches the start threshold and so sets playback going.
  return works(snd_pcm_writei(pcm_, silence.data(), period_ * periods_),
               "Unable to start playback: %m\n");
}

// ---- Audio thread

bool Card::xrun_recovery(int error) {
  if (error != -EPIPE && error != -ESTRPIPE) return false;
  report(
      [](int error, int capture) {
        std::printf("Pcmtether: ALSA buffer %s in %s for %s\n",
                    error == -EPIPE ? "underrun" : "suspend", capture ? "capture" : "playback",
                    settings.jack_name.c_str());
      },
      error, direction_ == SND_PCM_STREAM_CAPTURE);
  if (error == -ESTRPIPE && snd_pcm_resume(pcm_) == 0) return true;
  const int failure = snd_pcm_prepare(pcm_);
  if (failure < 0) {
    report(
        [](int error, int failure) {
          std::fprintf(stderr, "Can't recover from %s, prepare failed: %s\n",
                       error == -EPIPE ? "underrun" : "suspend", snd_strerror(failure));
        },
        error, failure);
    return false;
  }
  // Playback needs no such call; it starts again with the next writes.
  if (direction_ == SND_PCM_STREAM_CAPTURE) snd_pcm_start(pcm_);
  return true;
}

template <class Step>
std::optional<long> Card::attempt(Step step) {
  // An empty answer means that there is no card, 0 that nothing can be moved right now.
  if (lost_ || !pcm_) return {};
  long answer = step();
  if (answer < 0 && answer != -EAGAIN) {
    const int error = static_cast<int>(answer);
    if (settings.debug_mode)
      report([](int error, int) { std::printf("err = %d\n", error); }, error);
    // Once and no more, since the whole graph waits.
    if (xrun_recovery(error)) answer = step();
  }
  if (answer == -EAGAIN) return 0;
  if (answer >= 0) return answer;
  // From here on pcm_ belongs to the main thread, so the report below doesn't touch it.
  lost_ = true;
  report(
      [](int error, int capture) {
        std::fprintf(stderr, "Pcmtether: ALSA %s device lost for %s: %s\n",
                     capture ? "capture" : "playback", settings.jack_name.c_str(),
                     snd_strerror(error));
      },
      static_cast<int>(answer), direction_ == SND_PCM_STREAM_CAPTURE);
  return {};
}

// Not snd_pcm_delay: for some cards that includes what has left the buffer and can't be steered.
std::optional<long> Card::delay() {
  const auto available = attempt([this] { return snd_pcm_avail(pcm_); });
  // For playback ALSA tells the free space: with a buffer of 2048, 1536 free frames mean a delay
  // of 512, and 2148 mean -100.
  return available && direction_ == SND_PCM_STREAM_PLAYBACK ? buffer_size_ - *available : available;
}

long Card::read(int16_t* samples, long frames) {
  return attempt([&] { return snd_pcm_readi(pcm_, samples, frames); }).value_or(0);
}

void Card::write(const int16_t* samples, long frames) {
  attempt([&] { return snd_pcm_writei(pcm_, samples, frames); });
}

void Card::skip(long frames) {
  if (lost_ || !pcm_) return;
  // If it can't, the next read or write says why.
  if (frames > 0) {
    snd_pcm_forward(pcm_, frames);
  } else {
    snd_pcm_rewind(pcm_, -frames);
  }
}

bool Card::grow(int periods) {
  if (periods <= periods_) return false;
  // Must be stored before lost_ is set, since the main thread may reopen the card as soon as it
  // sees that. Waking it saves the wait for its next look.
  periods_ = periods;
  lost_ = true;
  wake_up();
  return true;
}
