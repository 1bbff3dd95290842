// Plays DSSI and LADSPA plug-ins live: synthesizers by MIDI, effects on the audio server's sound.
//
// Each plug-in has a MIDI channel and ports in the audio server, and its GUI is started with it.

#include <dlfcn.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>
#include <vector>

#include "basics/cut_text.h"
#include "basics/number_text.h"
#include "tools/common/audio_client.h"
#include "tools/common/program.h"
#include "tools/rackhold/gui_server.h"
#include "tools/rackhold/message_buffer.h"
#include "tools/rackhold/midi_input.h"
#include "tools/rackhold/plugin.h"
#include "tools/rackhold/rack.h"
#include "tools/rackhold/rack_client.h"
#include "tools/rackhold/say.h"

namespace {

constexpr int WRONG_USAGE = 2;  // exit status

// Set by JACK's shutdown callback, which doesn't run on the main thread, and read by play and
// main.
std::atomic<bool> server_lost = false;

struct Options {
  bool autoconnect = true;
  bool load_guis = true;
  std::string projectDirectory;
  std::vector<const host_plugin_t*> channels;  // who plays on which
};

[[noreturn]] void usage() {
  const char* const name = program_invocation_short_name;
  std::fprintf(stderr,
               "\nUsage: %s [-v] [-a] [-n] [-p <projdir>] [-<i>] <libname>[:<label>] [...]\n"
               "\n  -v        Verbose mode\n"
               "  -a        Don't autoconnect outputs to JACK physical outputs\n"
               "  -n        Don't automatically start plugin GUIs\n"
               "  <projdir> Project directory to pass to plugin and UI\n"
               "  <i>       Number of instances of each plugin to run (max %zu total, default 1)\n"
               "  <libname> DSSI plugin library .so to load (searched for in $DSSI_PATH)\n"
               "  <label>   Label of plugin to load from library\n"
               "  [...]     Optionally more instance counts, plugins and labels\n"
               "\nExample: %s -2 lib1.so -1 lib2.so:fuzzy\n"
               "  run two instances of the first plugin found in lib1.so, assigned to MIDI\n"
               "  channels 0 and 1 and connected to the first available JACK outputs, and one\n"
               "  instance of the \"fuzzy\" plugin in lib2.so with MIDI channels 2 and 3 and\n"
               "  connected to the next available JACK outputs.\n"
               "\nAs a special case, if this program is started with a name other than\n"
               "Rackhold, and if that name (plus .so suffix) can be found in the DSSI path\n"
               "as a valid plugin library, and if no further command line arguments are given,\n"
               "then the first plugin in that library will be loaded automatically.\n\n",
               name, MOST_INSTANCES, name);
  std::exit(WRONG_USAGE);
}

/// "-2" and the like; a library may be called "-foo".
bool is_count(std::string_view argument) {
  // Digits must follow, and nothing else: "-2" is a count, "-" and "-2b" are not. The size is
  // tested first, since an empty argument has no first character.
  return argument.size() > 1 && argument[0] == '-' &&
         argument.find_first_not_of("0123456789", 1) == argument.npos;
}

// Switches hold for the whole run wherever they stand, but a count holds only for the next
// library: "-2 a.so b.so" fills the channels with a.so, a.so, b.so.
Options read_command_line(const std::vector<std::string>& arguments, Plugins& plugins) {
  Options options;
  size_t count = 1;
  for (size_t i = 0; i < arguments.size(); ++i) {
    const std::string& argument = arguments[i];
    if (argument == "-v") {
      verbose = true;
    } else if (argument == "-a") {
      options.autoconnect = false;
    } else if (argument == "-n") {
      options.load_guis = false;
    } else if (argument == "-p") {
      // Takes the next argument whatever it looks like, even "-v".
      if (++i == arguments.size()) {
        say(stderr, "project directory expected after -p\n");
        std::exit(WRONG_USAGE);
      }
      options.projectDirectory = arguments[i];
    } else if (options.channels.size() == MOST_INSTANCES) {
      // Tested after the switches, so that they may still follow the last possible instance; a
      // further count or library ends the program.
      say(stderr, "too many plugin instances specified (max is %zu)\n", MOST_INSTANCES);
      std::exit(WRONG_USAGE);
    } else if (is_count(argument)) {
      // A count is held to the places that are left, so inserting that many can't exceed
      // MOST_INSTANCES.
      const size_t most = MOST_INSTANCES - options.channels.size();
      const auto number = ReadNumber<size_t>(argument.substr(1), 0, most);
      if (!number) {
        say(stderr, "too many plugin instances specified\n");
        std::exit(WRONG_USAGE);
      }
      // "-0" still loads one instance.
      count = std::max<size_t>(*number, 1);
    } else {
      options.channels.insert(options.channels.end(), count, &plugins.find(argument));
      count = 1;
    }
  }
  if (options.channels.empty()) {
    say(stderr, "No plugin specified\n");
    std::exit(WRONG_USAGE);
  }
  return options;
}

Client open_client(const Options& options) {
  const std::string name(
      options.channels.size() > 1 ? "Rackhold" : CutText(options.channels[0]->ladspa().Name, 32));
  Client client = client_open(name.c_str());
  if (!client) {
    // The second try adds the process number, which tells two running programs apart. 22
    // characters, 3 for the blank and the brackets and up to 7 digits make 32, the limit of the
    // first try.
    const std::string begin(CutText(name, 22));
    client = client_open((begin + " (" + std::to_string(getpid()) + ")").c_str());
  }
  if (!client) {
    fail("\n%s: Error: Failed to connect to JACK server\n", program_invocation_short_name);
  }
  // JACK calls this on a thread of its own, so it only sets the flag and wakes the main loop, in
  // this order: the loop must find the flag set when it wakes.
  jack_on_shutdown(
      client.get(),
      [](void*) {
        server_lost = true;
        wake_up();
      },
      nullptr);
  return client;
}

/// Plays until somebody ends it.
void play(const Options& options) {
  Client client = open_client(options);
  // JACK may have given another name than the one asked for. It is read here because the client
  // moves into rack_client below.
  const std::string name = jack_get_client_name(client.get());
  Rack rack(options.channels, jack_get_sample_rate(client.get()), options.projectDirectory);
  for (const host_instance_t& instance : rack.instances) {
    if (verbose) {
      say(stderr, "instance %2d on channel %2d, plugin %2d is \"%s\"\n", instance.number,
          instance.channel, instance.plugin.number, instance.friendly_name.c_str());
    }
  }
  // Fills the rack's queue from its own thread, so it is declared after the rack and gone before
  // it.
  const MidiInput midi(name.c_str(), rack.sequencer_events);
  RackClient rack_client(std::move(client), rack);
  GuiServer guis(rack, options.projectDirectory);  // ends first: an audio server may hang
  if (options.autoconnect) rack_client.connect_outputs();
  if (options.load_guis) guis.start_guis();
  add_message("Ready\n");

  // The flag is tested before each wait, so a server lost during the setup ends the loop at once.
  // receive doesn't block, so after a wake-up without a message send_news still runs.
  while (!server_lost && !guis.exiting() && wait_for_events({guis.socket()})) {
    guis.receive();
    guis.send_news();
  }
  if (const int signal = end_signal()) {
    say(stderr, "signal %d caught, trying to clean up and exit\n", signal);
  }
  if (server_lost) say(stderr, "Error: The JACK server has ended\n");
}

}  // namespace

int main(int argc, char** argv) {
  std::setvbuf(stdout, nullptr, _IOLBF, 0);  // whoever reads it wants to know now
  std::vector<std::string> arguments(argv + 1, argv + argc);
  if (arguments.empty()) {
    // Started under the name foo, perhaps through a link, the program plays foo.so.
    const std::string library = program_invocation_short_name + std::string(".so");
    void* handle;
    if (library == "Rackhold.so" || !load(library, handle, true)) usage();
    // Loading was only a test whether the library exists; read_command_line looks it up again by
    // its name.
    dlclose(handle);
    arguments.push_back(library);
  }

  signal_setup({SIGHUP, SIGINT, SIGQUIT, SIGTERM});
  mb_init("host: ");
  Plugins plugins;
  play(read_command_line(arguments, plugins));
  // An end by a signal or by the GUIs counts as success; wrong usage has left with its own status
  // before.
  return server_lost ? 1 : 0;
}
