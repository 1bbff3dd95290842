// A sound card: a thread of our own waits until it takes more.

#include <alsa/asoundlib.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <string>
#include <thread>
#include <vector>

#include "sampler/driver/driver_table.h"
#include "sampler/driver/panel.h"
#include "sampler/engine/mixer.h"
#include "sampler/engine/patch.h"

namespace {

// The most that is mixed at once. The device's buffer holds two of them, 4096 frames or about 93
// ms at 44100 Hz.
constexpr int PERIOD = 2048;    // frames
constexpr int PATIENCE = 1000;  // milliseconds until a card that takes nothing counts as lost

// What the panel said when the driver last started.
std::string device = "plughw:0";
// `process` reads this without a lock, as `start` changes it only while there is no playback
// thread.
snd_pcm_format_t format = SND_PCM_FORMAT_S16_LE;
int rate = 44100;

// Opened in the GTK thread before the playback thread starts; from then on that thread alone uses
// and closes it.
snd_pcm_t* pcm;
std::thread thread;
std::atomic<bool> running = false;  // until `stop`, even when the sound has ended by itself

// ---- Playback thread

/// Resonance can take the mix far beyond full scale.
template <typename T>
void convert(const float* from, void* to, int count, float most) {
  for (int i = 0; i < count; ++i) {
    // For 16 bits, 1.0 becomes 32767 and -1.5 stops at -32768. S24_LE keeps its 24 bits in the low
    // bytes of an int32_t, hence the limit of 8388607 there.
    static_cast<T*>(to)[i] = static_cast<T>(std::clamp(from[i] * most, -most - 1, most));
  }
}

/// Answers false: the device doesn't go on.
bool fail(const char* function, const std::string& step, int error) {
  driver_report(function, step + " (" + snd_strerror(error) + ")");
  return false;
}

/// Answers whether the device goes on after that error.
bool xrun(int error) {
  // The device ran dry. Prepared again, it takes frames in the next round of `process`.
  if (error == -EPIPE) {
    std::fputs("xrun: xrun\n", stderr);
    error = snd_pcm_prepare(pcm);
    return error >= 0 || fail("xrun", "Unable to recover from xrun", error);
  }
  if (error == -ESTRPIPE) {
    std::fputs("xrun: Suspended\n", stderr);
    // With -EAGAIN the device is still waking up. Looking at `running` keeps `stop` from waiting
    // for that without end.
    while ((error = snd_pcm_resume(pcm)) == -EAGAIN && running) {
      std::this_thread::sleep_for(std::chrono::seconds(1));
    }
    if (error < 0) error = snd_pcm_prepare(pcm);
    if (error < 0) return fail("xrun", "Failed to recover from suspend", error);
    std::fputs("xrun: Resumed\n", stderr);
    return true;
  }
  return fail("xrun", "Unrecognized error code", error);
}

// Each round waits for room, mixes a new block if the last one is all sent, and writes what is
// left. The loop ends by `stop`, a timeout or an error that `xrun` can't mend; in each case the
// device is closed here, and `running` isn't changed.
void process() {
  std::vector<float> mix(2 * PERIOD);
  std::vector<char> output(2 * PERIOD * sizeof(int32_t));  // enough for both formats
  int count = 0, sent = 0;  // frames in `output`, and how many of them the device has
  while (running) {
    int result = snd_pcm_wait(pcm, PATIENCE);
    if (result == 0) {
      driver_report("process", "Timed out somehow... odd");
      break;
    }
    // This can fail too; a negative result skips the writing and ends in `xrun` below.
    if (result > 0) result = static_cast<int>(snd_pcm_avail(pcm));
    if (result > 0) {
      // After an error the sound goes on with the frames that the device didn't take.
      if (sent == count) {
        count = std::min(result, PERIOD);
        sent = 0;
        mixer_mixdown(mix.data(), count);
        if (format == SND_PCM_FORMAT_S16_LE) {
          convert<int16_t>(mix.data(), output.data(), 2 * count, 32767);
        } else {
          convert<int32_t>(mix.data(), output.data(), 2 * count, 8388607);
        }
      }
      // The device doesn't block, so it may take less: if 1500 of 2048 frames go, the next round
      // sends 548 from byte 6000 on, at 16 bits.
      result = static_cast<int>(
          snd_pcm_writei(pcm, &output[snd_pcm_frames_to_bytes(pcm, sent)], count - sent));
      if (result >= 0 && result < count - sent) {
        std::fprintf(stderr, "process: %d frames written of %d expected\n", result, count - sent);
      }
      sent += std::max(result, 0);
    }
    if (result < 0 && !xrun(result)) break;
  }
  if (const int error = snd_pcm_close(pcm); error < 0) {
    std::fprintf(stderr, "process: Unable to close device (%s)\n", snd_strerror(error));
  }
}

// ---- GTK thread

GtkWidget *panel, *s16_button, *s24_button, *rate_44100_button, *rate_96000_button, *device_entry;

/// Answers whether that step worked, and says it when it didn't.
bool check(int error, const std::string& step) {
  return error >= 0 || fail("start", "Failed to " + step, error);
}

// Each step narrows `params`, and the chain stops at the first that fails, so just that one is
// reported. The values are exact: a card without that rate is refused rather than set to one
// nearby. The last call puts them into force and prepares the device.
bool set_up_device() {
  constexpr int CHANNELS = 2, BUFFER = 2 * PERIOD;
  const auto to = [](int value) { return " to " + std::to_string(value); };
  snd_pcm_hw_params_t* params;
  snd_pcm_hw_params_alloca(&params);
  return check(snd_pcm_hw_params_any(pcm, params), "initialize hardware parameters structure") &&
         check(snd_pcm_hw_params_set_access(pcm, params, SND_PCM_ACCESS_RW_INTERLEAVED),
               "set access mode") &&
         check(snd_pcm_hw_params_set_format(pcm, params, format), "set format") &&
         check(snd_pcm_hw_params_set_rate(pcm, params, rate, 0), "set sample rate" + to(rate)) &&
         check(snd_pcm_hw_params_set_channels(pcm, params, CHANNELS),
               "set channels" + to(CHANNELS)) &&
         check(snd_pcm_hw_params_set_buffer_size(pcm, params, BUFFER),
               "set buffer size" + to(BUFFER)) &&
         check(snd_pcm_hw_params_set_period_size(pcm, params, PERIOD, 0),
               "set period size" + to(PERIOD)) &&
         check(snd_pcm_hw_params(pcm, params), "apply hardware parameters");
}

bool open_device() {
  // With SND_PCM_NONBLOCK a busy device is an error at once, not a wait that would freeze the
  // panel.
  const int error = snd_pcm_open(&pcm, device.c_str(), SND_PCM_STREAM_PLAYBACK, SND_PCM_NONBLOCK);
  if (!check(error, "open device " + device + " for playback")) return false;
  if (set_up_device()) return true;
  snd_pcm_close(pcm);
  return false;
}

bool is_active(GtkWidget* button) {
  return gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(button));
}

int start() {
  if (running) {
    std::fputs("start: Alsa Driver is already running, so not re-initializing\n", stderr);
    return -2;
  }
  format = is_active(s24_button) ? SND_PCM_FORMAT_S24_LE : SND_PCM_FORMAT_S16_LE;
  rate = is_active(rate_96000_button) ? 96000 : 44100;
  device = gtk_entry_get_text(GTK_ENTRY(device_entry));
  if (!open_device()) {
    std::fputs("start: Failed to initialize\n", stderr);
    return -1;
  }
  // These come before the thread, which calls the mixer on its own from then on.
  patch_set_samplerate(rate);
  mixer_flush();
  driver_set_status("running");
  // Set before the thread starts, or `process` could find it false and leave at once.
  running = true;
  thread = std::thread(process);
  return 0;
}

void stop() {
  if (!running) {
    std::fputs("stop: Not running, so not shutting down\n", stderr);
    return;
  }
  running = false;
  // Needed even when the sound has ended by itself: `start` assigns to `thread`, and doing that to
  // one not yet joined ends the program.
  thread.join();
  driver_set_status("not running");
}

void restart() {
  // Without a running driver this just prints a message, so the button also starts a stopped one.
  stop();
  start();
}

// Each time the panel appears, changes that no start has taken up are dropped.
void show_settings() {
  const auto activate = [](GtkWidget* button) {
    gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(button), TRUE);
  };
  activate(rate == 96000 ? rate_96000_button : rate_44100_button);
  activate(format == SND_PCM_FORMAT_S24_LE ? s24_button : s16_button);
  gtk_entry_set_text(GTK_ENTRY(device_entry), device.c_str());
  jack_sync = false;
}

void init() {
  const auto radio = [](GtkWidget* group, const char* label) {
    return gtk_radio_button_new_with_label_from_widget(group ? GTK_RADIO_BUTTON(group) : nullptr,
                                                       label);
  };
  // GTK activates the first button of a group, which fits the defaults above, so `start` finds a
  // choice even before the panel was shown.
  s16_button = radio(nullptr, "S16LE");
  s24_button = radio(s16_button, "S24LE");
  rate_44100_button = radio(nullptr, "44100");
  rate_96000_button = radio(rate_44100_button, "96000");
  device_entry = gtk_entry_new();
  gtk_entry_set_text(GTK_ENTRY(device_entry), device.c_str());

  panel = panel_new("ALSA");
  panel_add_row(panel, {gtk_label_new("Format:"), s16_button, s24_button});
  panel_add_row(panel, {gtk_label_new("Rate:"), rate_44100_button, rate_96000_button});
  panel_add_row(panel, {gtk_label_new("Device:"), device_entry});
  panel_add_row(panel, {panel_button_new("Restart", restart), panel_button_new("Stop", stop)});
  g_signal_connect(panel, "show", G_CALLBACK(show_settings), nullptr);
}

GtkWidget* get_widget() { return panel; }

}  // namespace

const Driver alsa_driver = {"ALSA", init, start, stop, get_widget};
