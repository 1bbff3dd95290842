// Stands in for libfreebob where FREEBOB_DEVICES names a file (see testing/stand-ins). Each of its
// lines is a device: port, node, sample rates, name.
//   0 1 44100,48000 Small mixer

#include "tools/bebobprobe/freebob.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <sstream>
#include <string>
#include <vector>

namespace {

// One line of the file. Reading adds to `rates`, so each line needs a fresh Device.
struct Device {
  int port, node;
  std::vector<int> rates;
  std::string name;
};

// The rates are a single word without spaces, and the name is all the rest: "0 1 44100,48000 Small
// mixer" gives port 0, node 1, two rates and "Small mixer". A line without a name fails too, as
// getline then finds nothing.
std::istream& operator>>(std::istream& line, Device& device) {
  std::string rates;
  line >> device.port >> device.node >> rates >> std::ws;
  std::istringstream list(rates);
  // ignore() drops the comma. The list ends at the first thing that is no number, without an
  // error.
  for (int rate; list >> rate; list.ignore()) device.rates.push_back(rate);
  return std::getline(line, device.name);
}

// Indexed by the library's `direction`.
constexpr const char* kDirections[] = {"capture", "playback"};

}  // namespace

// The file is opened with the handle but read only by freebob_discover_devices; until then
// `devices` is empty. A complete search leaves the file at its end, so another one with the same
// handle adds nothing.
struct freebob_handle {
  int port;
  std::ifstream file;
  std::vector<Device> devices;

  /// What `describe` says of the node, or of all with -1; empty when there is none.
  std::string Describe(int node, const std::function<std::string(const Device&)>& describe) const {
    std::string text;
    for (const Device& device : devices) {
      if (node == -1 || node == device.node) text += describe(device);
    }
    return text;
  }
};

struct freebob_connection_info {
  std::string text;
};

struct freebob_supported_stream_format_info {
  std::string text;
};

const char* freebob_get_version() { return "simulated"; }

void freebob_sleep_after_avc_command(int) {}

// Any port gets a handle as long as the file opens. One that no line names simply has no devices.
freebob_handle* freebob_new_handle(int port) {
  const char* const path = std::getenv("FREEBOB_DEVICES");
  std::ifstream file(path ? path : "");
  return file ? new freebob_handle{port, std::move(file), {}} : nullptr;
}

void freebob_destroy_handle(freebob_handle* handle) { delete handle; }

int freebob_discover_devices(freebob_handle* handle, int verbose) {
  for (std::string line; std::getline(handle->file, line);) {
    if (line.empty() || line.starts_with('#')) continue;
    std::istringstream words(line);
    Device device;
    // Lines are read in full before their port is looked at, so a damaged line fails the search
    // for every port.
    if (!(words >> device)) return -1;
    if (device.port != handle->port) continue;
    if (verbose > 0) std::printf("found node %d: %s\n", device.node, device.name.c_str());
    handle->devices.push_back(device);
  }
  return 0;
}

int freebob_get_nb_devices_on_bus(freebob_handle* handle) { return handle->devices.size(); }

int freebob_get_device_node_id(freebob_handle* handle, int index) {
  // at() throws for an index out of range.
  return handle->devices.at(index).node;
}

// Node -1 joins the lines of all devices into one info: "A: capture" and then "B: capture". The
// caller owns the info and gives it back to freebob_free_connection_info.
freebob_connection_info* freebob_get_connection_info(freebob_handle* handle, int node,
                                                     int direction) {
  const std::string text = handle->Describe(node, [&](const Device& device) {
    return device.name + ": " + kDirections[direction] + "\n";
  });
  return text.empty() ? nullptr : new freebob_connection_info{text};
}

void freebob_print_connection_info(freebob_connection_info* info) {
  std::fputs(info->text.c_str(), stdout);
}

void freebob_free_connection_info(freebob_connection_info* info) { delete info; }

// A device without rates adds no text, so the answer can be null although the node exists.
freebob_supported_stream_format_info* freebob_get_supported_stream_format_info(
    freebob_handle* handle, int node, int direction) {
  const std::string text = handle->Describe(node, [&](const Device& device) {
    std::string formats;
    for (const int rate : device.rates) {
      formats += std::string(kDirections[direction]) + ": " + std::to_string(rate) + " Hz\n";
    }
    return formats;
  });
  return text.empty() ? nullptr : new freebob_supported_stream_format_info{text};
}

void freebob_print_supported_stream_format_info(freebob_supported_stream_format_info* info) {
  std::fputs(info->text.c_str(), stdout);
}

void freebob_free_supported_stream_format_info(freebob_supported_stream_format_info* info) {
  delete info;
}

// Prints nothing for an unknown node.
void freebob_print_xml_description(freebob_handle* handle, int node, int direction) {
  const std::string text = handle->Describe(node, [&](const Device& device) {
    return "<device node=\"" + std::to_string(device.node) + "\" direction=\"" +
           kDirections[direction] + "\"/>\n";
  });
  std::fputs(text.c_str(), stdout);
}

// Nothing is stored: the answer is 1 when the node lists this rate and 0 otherwise. Node -1 has no
// special meaning here.
int freebob_set_samplerate(freebob_handle* handle, int node, int rate) {
  return std::any_of(handle->devices.begin(), handle->devices.end(), [&](const Device& device) {
    return device.node == node && std::count(device.rates.begin(), device.rates.end(), rate) > 0;
  });
}
