// Makes another sound card, which keeps time by its own clock, ports of the audio server.

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <optional>

#include "tools/common/program.h"
#include "tools/pcmtether/dynamic_jack.h"
#include "tools/pcmtether/settings.h"
#include "tools/pcmtether/stream.h"

namespace {

// How long the main thread sleeps at most between looks at the cards, and between tries to reach
// the server.
constexpr int LOOK_MS = 1000, RETRY_MS = 5000;

[[noreturn]] void usage() {
  std::fprintf(stderr,
               "usage: %s [options]\n\n"
               "  -j <jack name> - reports a different name to jack\n"
               "  -d <alsa_device> \n"
               "  -c <channels> \n"
               "  -p <period_size> \n"
               "  -n <num_period> \n"
               "  -r <sample_rate> \n"
               "  -m <max_diff> \n"
               "  -t <target_delay> \n"
               "  -f <catch_factor> \n"
               "  -P - playback only\n"
               "  -C - capture only\n"
               "  -v - verbose output\n"
               "  -z - reconnect after jack restart\n\n",
               program_invocation_name);
  std::exit(2);
}

void read_options(int argc, char** argv) {
  // The least is 1, so 0 keeps its meaning of not given in the settings.
  const auto number = [](int most) { return read_argument(optarg, usage, 1, most); };
  bool named = false, errors = false;
  // The colon in front makes getopt silent and lets it answer ':' for a missing operand, which the
  // default branch tells from an unknown option.
  for (int option; (option = getopt(argc, argv, ":j:r:c:p:n:d:m:t:f:CPvz")) != -1;) {
    switch (option) {
      case 'j':
        settings.jack_name = optarg;
        named = true;
        break;
      case 'd':
        settings.device = optarg;
        break;
      case 'c':
        settings.num_channels = number(128);
        break;
      case 'p':
        settings.period_size = number(1 << 16);
        break;
      case 'n':
        settings.num_periods = number(64);
        break;
      case 'r':
        settings.sample_rate = number(1'000'000);
        break;
      case 'm':
        settings.max_diff = number(1 << 20);
        break;
      case 't':
        settings.target_delay = number(1 << 20);
        break;
      case 'f':
        settings.catch_factor = number(1 << 30);
        break;
      case 'P':
        settings.playback_only = true;
        break;
      case 'C':
        settings.capture_only = true;
        break;
      case 'v':
        settings.debug_mode = true;
        break;
      case 'z':
        settings.reconnect = true;
        break;
      default:
        std::fprintf(
            stderr,
            option == ':' ? "Option -%c requires an operand\n" : "Unrecognized option: -%c\n",
            optopt);
        // The loop goes on, so that each wrong option is named before the usage ends the program.
        errors = true;
    }
  }
  if (errors || optind < argc) usage();
  if (settings.capture_only && settings.playback_only) {
    // Both together mean both directions, as if neither was given, and the default name stays.
    settings.capture_only = settings.playback_only = false;
  }
  if (!named && settings.capture_only) settings.jack_name = "alsa_capture";
  if (!named && settings.playback_only) settings.jack_name = "alsa_playback";
}

struct ClientCloser {
  void operator()(jack_client_t* client) const { dynamic_jack_client_close(client); }
};
using Client = std::unique_ptr<jack_client_t, ClientCloser>;

std::atomic<bool> processing = false;  // until the server is lost

/// A client that isn't active yet, or null.
Client jack_setup() {
  // Set before the shutdown handler is registered; later, it could overwrite the handler's false.
  processing = true;
  Client client(dynamic_jack_client_new(settings.jack_name.c_str()));
  if (!client) {
    std::fputs("duplicate client name, or jack server not running?\n", stderr);
    return client;
  }
  dynamic_jack_on_shutdown(
      client.get(),
      [](void*) {
        std::fputs("jack_shutdown called\n", stderr);
        processing = false;
        wake_up();
      },
      nullptr);
  const jack_nframes_t rate = dynamic_jack_get_sample_rate(client.get());
  const jack_nframes_t period = dynamic_jack_get_buffer_size(client.get());
  // 0 is also the fallback when the library lacks these functions. Returning null closes the
  // client; the streams divide by the rate.
  if (rate == 0 || period == 0) return nullptr;
  // A server that comes back with others finds the card as it was.
  if (!settings.sample_rate) settings.sample_rate = rate;
  if (!settings.period_size) settings.period_size = period;
  return client;
}

/// ALSA's own messages would only repeat what this program says.
void ignore_alsa(const char*, int, const char*, int, const char*, ...) {}

/// Carries sound until the server is lost or the program shall end.
void carry_sound(Client client) {
  struct {
    std::optional<Capture> capture;
    std::optional<Playback> playback;
  } streams;
  if (!settings.playback_only) streams.capture.emplace(client.get());
  if (!settings.capture_only) streams.playback.emplace(client.get());
  // A direction that was not asked for counts as missing, and so has no say in the check below.
  // One open card is enough to go on; with none, an unfit one ends the program, while cards that
  // are merely missing do not.
  const Card::Opening openings[] = {
      streams.playback ? streams.playback->open_card() : Card::MISSING,
      streams.capture ? streams.capture->open_card() : Card::MISSING};
  if (std::ranges::count(openings, Card::OPEN) == 0 &&
      std::ranges::count(openings, Card::UNFIT) > 0) {
    const bool plain = settings.device.starts_with("hw:");
    // hw:0 becomes plughw:0, ALSA's converting device.
    const std::string hint = plain ? "; this one converts: -d plug" + settings.device : "";
    fail("Pcmtether: %s doesn't offer what is needed%s\n", settings.device.c_str(), hint.c_str());
  }

  // Set after the cards were first opened and before activation, so the callback doesn't run into
  // that opening. It gets the address of streams, which must therefore outlive the client.
  dynamic_jack_set_process_callback(
      client.get(),
      [](jack_nframes_t frames, void* argument) {
        auto& [capture, playback] = *static_cast<decltype(streams)*>(argument);
        if (capture) capture->process_capture(frames);
        if (playback) playback->process_playback(frames);
        return 0;
      },
      &streams);
  // Two threads will call these.
  for (const char* name : {dynamic_jack_port_get_buffer.name, dynamic_jack_port_connected.name,
                           dynamic_jack_client_close.name}) {
    // The answer is now in the map, and later calls only read it.
    dynamic_jack_symbol(name);
  }
  if (dynamic_jack_activate(client.get()) != 0) fail("cannot activate client\n");

  // Ends when the server is gone or wait_for_events answers false, which here stands for the end
  // of the program. The shutdown handler and a card that must grow call wake_up, so as not to wait
  // out LOOK_MS.
  while (processing && wait_for_events({}, LOOK_MS)) {
    if (streams.playback) streams.playback->look_for_card();
    if (streams.capture) streams.capture->look_for_card();
  }
  // The client goes first: its callback uses the streams, and the library may only be unloaded
  // without clients.
  client.reset();
  // After a loss the library is let go, so that the next client loads the one that is installed
  // then.
  if (!processing) {
    std::fputs("unloading\n", stderr);
    if (dynamic_jack_unload() != 0) fail("failed to unload JACK\n");
  }
  if (const int error = streams.playback ? streams.playback->close_card() : 0) {
    fail("Playback ALSA close error: %s\n", snd_strerror(error));
  }
  if (const int error = streams.capture ? streams.capture->close_card() : 0) {
    fail("Capture ALSA close error: %s\n", snd_strerror(error));
  }
}

}  // namespace

int main(int argc, char** argv) {
  read_options(argc, argv);
  std::setvbuf(stdout, nullptr, _IOLBF, 0);  // whoever reads it wants to know now
  snd_lib_error_set_handler(ignore_alsa);
  signal_setup({SIGHUP, SIGINT, SIGQUIT, SIGTERM});
  while (true) {
    if (Client client = jack_setup()) {
      carry_sound(std::move(client));
      // If processing is still true, the loop ended by request and not by a lost server.
      if (processing || !settings.reconnect) return 0;
    } else {
      std::fputs("JACK setup failed", stderr);
      // Without -z the line ends here, and the program with it.
      if (!settings.reconnect) fail("\n");
      std::fputs(", waiting...\n", stderr);
      if (!wait_for_events({}, RETRY_MS)) return 0;
    }
  }
}
