// Devices with the ALSA interface.

#include <array>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "tools/zorbel/device.h"

// Where ALSA writes its descriptions, bound to standard output at the first need.
// `alsaChannelConfigure` uses it without a check, so `alsaDevOpen` has to set it up first.
snd_output_t* output;

namespace {

// Owns its open streams. A null pointer means that this direction isn't open.
struct Card {
  snd_pcm_t *capture, *playback;
};
std::array<Card, 32> cards;  // by `devID`

/// Null when there is no such number.
Card* find_card(const duplexDev* dev) {
  // A negative number turns into a huge one, -1 into 4294967295, so one comparison covers both
  // ends of the range.
  const auto number = static_cast<unsigned>(dev->devID);
  return number < cards.size() ? &cards[number] : nullptr;
}

/// After an underrun ALSA itself starts the stream, once the next writes have filled its buffer: an
/// empty stream can't be started.
void start_when_full(snd_pcm_t* playback) {
  snd_pcm_uframes_t buffer, period;
  snd_pcm_sw_params_t* params;
  snd_pcm_sw_params_alloca(&params);
  if (snd_pcm_get_params(playback, &buffer, &period) < 0 ||
      snd_pcm_sw_params_current(playback, params) < 0) {
    return;
  }
  // Replaces the threshold from `alsaChannelConfigure`, under which writes alone don't start the
  // stream.
  snd_pcm_sw_params_set_start_threshold(playback, params, buffer);
  snd_pcm_sw_params(playback, params);
  // Leaves the underrun state, in which further writes would fail.
  snd_pcm_prepare(playback);
}

// Takes a card that is open in both directions, in one or in none. Captured sound is thrown away,
// but closing waits until what was written for playback has been played.
void close_card(Card& card) {
  if (card.capture) {
    snd_pcm_drop(card.capture);
    snd_pcm_hw_free(card.capture);
    snd_pcm_close(card.capture);
  }
  if (card.playback) {
    snd_pcm_drain(card.playback);
    snd_pcm_hw_free(card.playback);
    snd_pcm_close(card.playback);
  }
  // Forgets the closed handles, so that a second call does nothing.
  card = {};
}

}  // namespace

// Opens playback when `streams` has the bit 0x1000, and capture when it has one of the bits in
// 0xb. Answers 0, or -1 with everything closed again and both descriptors at -1.
int alsaDevOpen(duplexDev* dev, int, int streams, int fragSize) {
  Card* const card = find_card(dev);
  if (!card) return -1;
  // A number that is still open is closed first, or its handles would be overwritten and never
  // released.
  close_card(*card);
  dev->fd = dev->fd2 = -1;
  dev->fragSize = fragSize;
  if (dev->channels <= 0) dev->channels = 2;
  if (dev->readSampleRate <= 0) dev->readSampleRate = 44100;
  if (dev->writeSampleRate <= 0) dev->writeSampleRate = 44100;
  if (!output) snd_output_stdio_attach(&output, stdout, 0);

  snd_pcm_hw_params_t* hardware;
  snd_pcm_hw_params_alloca(&hardware);
  snd_pcm_sw_params_t* software;
  snd_pcm_sw_params_alloca(&software);
  // The handle goes straight into the card, even when a later step of the configuration fails.
  // That is how `close_card` finds it below.
  const auto open = [&](snd_pcm_t** handle, const char* direction) {
    return alsaChannelConfigure(dev, handle, hardware, software, direction) == 0;
  };
  if ((streams & 0x1000 && !open(&card->playback, "playback")) ||
      (streams & 0xb && !open(&card->capture, "capture")) || !replace_buffer(dev, dev->fragSize)) {
    close_card(*card);
    dev->fd = dev->fd2 = -1;
    return -1;
  }
  return 0;
}

// Answers 0 or -1. After a failure the stream may still be open in `*handle`, and closing it is
// left to the caller. `direction` both chooses the stream and fills in the messages.
int alsaChannelConfigure(duplexDev* dev, snd_pcm_t** handle, snd_pcm_hw_params_t* hwParams,
                         snd_pcm_sw_params_t* swParams, const char* direction) {
  const bool plays = std::strcmp(direction, "playback") == 0;
  // Answers -1 in each case, so callers can return it at once. A complaint without %s simply
  // leaves the extra argument unused, which `printf` allows.
  const auto fail = [direction](const char* complaint) {
    std::printf(complaint, direction);
    return -1;
  };
  if (dev->fragSize <= 0) dev->fragSize = 1024;
  if (snd_pcm_open(handle, dev->devName, plays ? SND_PCM_STREAM_PLAYBACK : SND_PCM_STREAM_CAPTURE,
                   0) < 0) {
    *handle = nullptr;
    std::fprintf(stderr, "Error opening PCM device %s\n", dev->devName);
    return -1;
  }
  snd_pcm_t* const pcm = *handle;

  if (snd_pcm_hw_params_any(pcm, hwParams) < 0) return fail("Cound not get %s any params\n");
  if (snd_pcm_hw_params_set_access(pcm, hwParams, SND_PCM_ACCESS_RW_INTERLEAVED) < 0) {
    return fail("Could not set %s access methods\n");
  }
  if (snd_pcm_hw_params_set_format(pcm, hwParams, SND_PCM_FORMAT_S16_LE) < 0) {
    return fail("Could not set %s format\n");
  }
  if (snd_pcm_hw_params_set_channels(pcm, hwParams, dev->channels) < 0) {
    return fail("Could not set channels\n");
  }
  if (snd_pcm_hw_params_set_rate(pcm, hwParams, dev->writeSampleRate, 0) < 0) {
    std::printf("Could not set %s rate to %i\n", direction, dev->writeSampleRate);
    return -1;
  }
  // In frames: a `fragSize` of 1024 with a `preLoad` of 4 gives 1024, and periods of 512. The
  // product is taken in 64 bits because two large ints could overflow.
  const snd_pcm_uframes_t buffer = static_cast<int64_t>(dev->fragSize) * dev->preLoad / 4;
  if (snd_pcm_hw_params_set_buffer_size(pcm, hwParams, buffer) < 0) {
    return fail("Could not configure %s buffer size\n");
  }
  snd_pcm_uframes_t period = buffer / 2;
  if (snd_pcm_hw_params_set_period_size(pcm, hwParams, period, 0) < 0) {
    // Only finds out which size the device would have taken, for the message. The configuration
    // fails all the same.
    snd_pcm_hw_params_set_period_size_near(pcm, hwParams, &period, nullptr);
    fail("Could not configure %s period size\n");
    std::printf("period size is %i\n", static_cast<int>(period));
    return -1;
  }
  // Must come before the software parameters, which ALSA accepts only for a stream whose hardware
  // is set up.
  if (const int error = snd_pcm_hw_params(pcm, hwParams); error < 0) {
    std::printf("Could not set %s hardware parameters: %s\n", direction, snd_strerror(error));
    return -1;
  }

  if (snd_pcm_sw_params_current(pcm, swParams) < 0) {
    return fail("Could not get %s current configuration\n");
  }
  // Far more frames than a usual buffer holds, so writing ahead doesn't start the stream.
  // `alsaDevAudioStart` does that.
  if (snd_pcm_sw_params_set_start_threshold(pcm, swParams, 0x7fffffff) < 0) {
    return fail("Could not set %s start threshold\n");
  }
  if (snd_pcm_sw_params_set_avail_min(pcm, swParams, 4) < 0) {
    return fail("Could not set %s avail min\n");
  }
  if (snd_pcm_sw_params(pcm, swParams) < 0) {
    return fail("Could not configure %s software parameters\n");
  }

  snd_pcm_dump(pcm, output);
  // Takes only the first descriptor. It stays -1 when ALSA gives none.
  pollfd first = {.fd = -1, .events = 0, .revents = 0};
  snd_pcm_poll_descriptors(pcm, &first, 1);
  (plays ? dev->fd : dev->fd2) = first.fd;
  snd_pcm_prepare(pcm);
  return 0;
}

// Playback needs some written sound before this call. With both directions, capture starts only
// when playback has started.
int alsaDevAudioStart(duplexDev* dev) {
  const Card* const card = find_card(dev);
  const auto start = [](snd_pcm_t* pcm, const char* name, const char* complaint) {
    std::puts(name);
    // A stream that isn't open takes the same way as an error from ALSA, with a message and the
    // answer -1.
    const int error = pcm ? snd_pcm_start(pcm) : -EBADFD;
    if (error < 0) std::printf(complaint, snd_strerror(error));
    return error >= 0;
  };
  if (!card) return -1;
  if ((dev->flags == DEV_PLAYS || dev->flags == DEV_DUPLEX) &&
      !start(card->playback, "Start playback", "Playback start error: %s\n")) {
    return -1;
  }
  if ((dev->flags == DEV_CAPTURES || dev->flags == DEV_DUPLEX) &&
      !start(card->capture, "Start capture", "Record start error: %s\n")) {
    return -1;
  }
  return 0;
}

// Answers 0 even for a number without a card, and may be called again.
int alsaDevClose(duplexDev* dev) {
  if (Card* const card = find_card(dev)) {
    std::printf("\talsaDevClose(%08lx): %08lx, %08lx\n", reinterpret_cast<uintptr_t>(dev),
                reinterpret_cast<uintptr_t>(card->capture),
                reinterpret_cast<uintptr_t>(card->playback));
    close_card(*card);
  }
  dev->fd = dev->fd2 = -1;
  return 0;
}

int alsa_read(const duplexDev* dev, void* buffer, int frames) {
  const Card* const card = find_card(dev);
  if (!card || !card->capture) return -EBADFD;
  const auto result = static_cast<int>(snd_pcm_readi(card->capture, buffer, frames));
  // After an overrun the stream stands still. It is started here because the high threshold keeps
  // reads from doing so. The caller still gets the error, and `buffer` holds no new frames.
  if (result < 0 && snd_pcm_prepare(card->capture) == 0) snd_pcm_start(card->capture);
  return result;
}

// Answers the number of frames written, or a negative error.
int alsa_write(const duplexDev* dev, const void* buffer, int frames) {
  const Card* const card = find_card(dev);
  if (!card || !card->playback) return -EBADFD;
  int result;
  while ((result = static_cast<int>(snd_pcm_writei(card->playback, buffer, frames))) == -EAGAIN) {
    std::puts("Do again");
  }
  if (result < 0) {
    std::printf("\tWrite Error: %s %i\n", snd_strerror(result), result);
    // The frames that failed aren't written again. Sound returns once later calls have filled the
    // buffer.
    start_when_full(card->playback);
  }
  return result;
}

duplexDev* alsaChannelStatus(duplexDev* dev) { return dev; }
duplexDev* alsaHeadStatus(duplexDev* dev) { return dev; }

// Ends the program with status 1 when the stream can't tell its status.
int showstat(snd_pcm_t* handle, long frames) {
  std::printf("*** frames = %li ***\n", frames);
  snd_pcm_status_t* status;
  snd_pcm_status_alloca(&status);
  if (const int error = snd_pcm_status(handle, status); error < 0) {
    std::printf("Stream status error: %s\n", snd_strerror(error));
    std::exit(1);
  }
  // This may be called before `alsaDevOpen` has set up the output.
  if (!output) snd_output_stdio_attach(&output, stdout, 0);
  snd_pcm_status_dump(status, output);
  return 0;
}
