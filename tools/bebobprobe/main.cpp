// Prints what FireWire audio interfaces with a BeBoB chip say of themselves, or sets their sample
// rate.

#include <argp.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <optional>
#include <string_view>

#include "tools/bebobprobe/dynamic_freebob.h"

// argp finds these two variables by their names, so they must stay outside the unnamed namespace.
// The first also gives the program its --version option.
const char* argp_program_version = "bebobprobe 1.0.0";
const char* argp_program_bug_address = "the workstation's developers";

namespace {

// An option takes a value when its third field is set. The alias shares the help text of the
// option above it, but comes to parse_option with its own key. The empty entry ends the list.
constexpr argp_option options[] = {
    {"quiet", 'q', nullptr, 0, "Don't produce any output", 0},
    {"silent", 's', nullptr, OPTION_ALIAS, nullptr, 0},
    {"verbose", 'v', "level", 0, "Produce verbose output", 0},
    {"node", 'n', "id", 0, "Node to use", 0},
    {"port", 'p', "nr", 0, "IEEE1394 Port to use", 0},
    {"time", 't', "time", 0, "Workaround: sleep <time> usec after AVC command\n", 0},
    {},
};

// Kept by hand beside `operations`: a new operation has to be added in both places to show up in
// --help.
constexpr char doc[] =
    "bebobprobe -- test application for BeBoB devices\n\n"
    "OPERATION: discover\n"
    "           odiscover\n"
    "           setsamplerate\n"
    "           xmldump\n"
    "           testmultidevicediscovery\n"
    "           streamformats\n";

// Filled by parse_option, which gets it as the parser's input. An empty `node` means every device
// on the port, so that node 0 can still be asked for. The texts point into the command line and
// aren't copied.
struct Arguments {
  int verbose = 0, port = 0, time = 0;
  std::optional<int> node;
  const char *operation = "", *operation_argument = "";
};

/// Behind what is printed so far, also in a file that takes both. Answers false.
bool complain(const char* text) {
  // Standard output is buffered when it goes to a file and standard error isn't, so the message
  // would otherwise come before earlier lines.
  std::fflush(stdout);
  std::fputs(text, stderr);
  return false;
}

/// Decimal, with 0x hexadecimal, with 0 octal.
std::optional<int> read_number(const char* text) {
  char* end;
  errno = 0;
  const long number = std::strtol(text, &end, 0);
  // Refuses what doesn't fit a long, a text without digits, anything behind the number (48000Hz),
  // negative numbers, and what an int can't hold. Without the last check, 4294967296 would be cut
  // down to 0 where long has 64 bits.
  if (errno != 0 || end == text || *end != '\0' || number < 0 || number > INT_MAX) return {};
  return number;
}

// argp calls this for each option and each other word, and also with keys of its own for the
// stages of parsing. Those go to the default case, where ARGP_ERR_UNKNOWN tells argp that they
// weren't used. Any other error ends argp_parse, which returns it to main.
error_t parse_option(int key, char* text, argp_state* state) {
  auto& arguments = *static_cast<Arguments*>(state->input);
  // Generic because `node` is an optional and the others are plain ints. The value keeps its
  // default when the text is no number.
  const auto read = [&](auto& value, const char* name) -> error_t {
    const std::optional<int> number = read_number(text);
    if (!number) {
      std::fprintf(stderr, "Could not parse '%s' argument\n", name);
      return EINVAL;
    }
    value = *number;
    return 0;
  };
  switch (key) {
    case 'q':
    case 's':
      return 0;  // What is asked for is printed all the same.
    case 'v':
      return read(arguments.verbose, "verbose");
    case 'n':
      return read(arguments.node, "node");
    case 'p':
      return read(arguments.port, "port");
    case 't':
      return read(arguments.time, "time");
    case ARGP_KEY_ARG:
      // arg_num counts from 0, so this is the third word. argp_usage prints the usage and ends the
      // program with status 64.
      if (state->arg_num > 1) argp_usage(state);
      (state->arg_num == 0 ? arguments.operation : arguments.operation_argument) = text;
      return 0;
    case ARGP_KEY_NO_ARGS:
      argp_usage(state);
      return 0;
    default:
      return ARGP_ERR_UNKNOWN;
  }
}

// What is done with a node, or with all devices (ALL_NODES). False when it fails.

constexpr int ALL_NODES = -1;

/// For both directions.
template <typename Get, typename Print, typename Free>
bool print_infos(Get get, Print print, Free free, freebob_handle* handle, int node,
                 const char* separator) {
  for (const int direction : {0, 1}) {
    // The infos are fetched, printed and freed one by one. When the second is missing, the first
    // has already been printed, but without the separator.
    auto* const info = get(handle, node, direction);
    if (!info) return complain("Could not get info\n");
    if (direction == 1) std::fputs(separator, stdout);
    print(info);
    free(info);
  }
  return true;
}

// The unnamed parameter is the rate; it is there so that the function fits Operation::act.
bool print_connections(freebob_handle* handle, int node, int) {
  return print_infos(dynamic_freebob_get_connection_info, dynamic_freebob_print_connection_info,
                     dynamic_freebob_free_connection_info, handle, node, "\n");
}

bool print_stream_formats(freebob_handle* handle, int node, int) {
  return print_infos(dynamic_freebob_get_supported_stream_format_info,
                     dynamic_freebob_print_supported_stream_format_info,
                     dynamic_freebob_free_supported_stream_format_info, handle, node, "");
}

// The library prints the text itself and returns nothing, so a node that doesn't exist can't be
// noticed here.
bool print_xml(freebob_handle* handle, int node, int) {
  for (const int direction : {0, 1}) dynamic_freebob_print_xml_description(handle, node, direction);
  return true;
}

bool set_samplerate(freebob_handle* handle, int node, int rate) {
  return dynamic_freebob_set_samplerate(handle, node, rate) != 0 ||
         complain("Could not set samplerate\n");
}

// One row of the table that main searches by exact name, so "Discover" isn't found. `run` also
// compares `act` with set_samplerate and print_xml to see what is special about an operation;
// putting another function around one of them would lose that treatment.
struct Operation {
  std::string_view name;
  bool (*act)(freebob_handle* handle, int node, int rate);  ///< null: devices are only discovered
  bool announces_node;                                      ///< the one that -n gives
  const char* announcement;  ///< of each device without -n; null: none
};
constexpr Operation operations[] = {
    {"discover", print_connections, true, "get info"},
    {"odiscover", nullptr, false, nullptr},
    {"setsamplerate", set_samplerate, false, "set samplerate"},
    {"xmldump", print_xml, false, nullptr},
    {"testmultidevicediscovery", print_connections, false, nullptr},
    {"streamformats", print_stream_formats, true, "get info"},
};

// Needs an operation with a function; `run` has returned before this for one without. The first
// device that fails ends the loop, and those after it aren't tried.
bool act_on_devices(const Operation& operation, freebob_handle* handle, int port, int rate) {
  const int count = dynamic_freebob_get_nb_devices_on_bus(handle);
  if (operation.announcement) std::printf("  port = %d, devices_on_bus = %d\n", port, count);
  for (int i = 0; i < count; ++i) {
    const int node = dynamic_freebob_get_device_node_id(handle, i);
    if (operation.announcement) {
      std::printf("  %s for device = %d, node = %d\n", operation.announcement, i, node);
    }
    if (!operation.act(handle, node, rate)) return false;
  }
  return true;
}

// Lets unique_ptr give the handle back on every way out of `run`; it isn't called for a null
// handle.
struct HandleCloser {
  void operator()(freebob_handle* handle) const { dynamic_freebob_destroy_handle(handle); }
};

bool run(const Operation& operation, const Arguments& arguments) {
  int rate = 0;
  // The rate is read before a handle is made, so a mistyped one never reaches the bus.
  if (operation.act == set_samplerate) {
    const auto number = read_number(arguments.operation_argument);
    if (!number) return complain("Could not parse samplerate argument\n");
    rate = *number;
  }
  const std::unique_ptr<freebob_handle, HandleCloser> handle(
      dynamic_freebob_new_handle(arguments.port));
  if (!handle) return complain("Could not create freebob handle\n");
  // What is discovered must not get into the XML text.
  const int verbose = operation.act == print_xml ? 0 : arguments.verbose;
  // Has to come before any question about nodes, since this is what fills the handle with devices.
  if (dynamic_freebob_discover_devices(handle.get(), verbose) != 0) {
    return complain("Could not discover devices\n");
  }
  if (!operation.act) return true;
  // Comes before the look at -n, which therefore has no effect on this operation.
  if (operation.name == "testmultidevicediscovery") {
    return operation.act(handle.get(), ALL_NODES, rate);
  }
  if (!arguments.node) return act_on_devices(operation, handle.get(), arguments.port, rate);
  if (operation.announces_node) {
    std::printf("  port = %d, node_id = %d\n", arguments.port, *arguments.node);
  }
  return operation.act(handle.get(), *arguments.node, rate);
}

}  // namespace

// Every failure returns -1, which a shell sees as status 255.
int main(int argc, char** argv) {
  constexpr argp parser = {options, parse_option, "OPERATION", doc, nullptr, nullptr, nullptr};
  Arguments arguments;
  if (argp_parse(&parser, argc, argv, 0, nullptr, &arguments) != 0) {
    complain("Could not parse command line\n");
    return -1;
  }
  // Checked after parsing, so that --help and complaints about arguments also work without the
  // library, but before the first call through one of its pointers, which may be null.
  if (!dynamic_freebob_error.empty()) {
    std::fprintf(stderr, "bebobprobe needs the library libfreebob: %s\n",
                 dynamic_freebob_error.c_str());
    return -1;
  }
  std::printf("verbose level = %d\n", arguments.verbose);
  std::printf("Using freebob library version: %s\n\n", dynamic_freebob_get_version());
  // Only counts for later commands, so it must come before `run`.
  dynamic_freebob_sleep_after_avc_command(arguments.time);

  const auto* const operation =
      std::find_if(std::begin(operations), std::end(operations),
                   [&](const Operation& each) { return each.name == arguments.operation; });
  if (operation == std::end(operations)) {
    complain("unknown operation\n");
    return -1;
  }
  if (!run(*operation, arguments)) return -1;
  // Text in the buffer may fail to be written only now, for example on a full disk; without this
  // check the program would still report success.
  if (std::fflush(stdout) != 0 || std::ferror(stdout)) {
    std::perror("bebobprobe");
    return -1;
  }
  return 0;
}
