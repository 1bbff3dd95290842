/*
 * Runs bebobprobe as a user would and compares its exit status and its text. RunWithDevices names
 * a file of simulated FireWire devices in the environment, which the program inherits. The first
 * test goes through the operations with a good file. The second covers wrong arguments, the absent
 * library, unusable device files and output that can't be written.
 */
#include <gmock/gmock.h>

#include "support/command.h"
#include "support/scratch_folder.h"

using testing::HasSubstr;

namespace {

/// On a computer with the FireWire devices that the file names.
house::Outcome RunWithDevices(const std::string& file, const std::string& arguments) {
  // Taken back below, so that later runs in this process don't inherit it. The arguments go
  // through a shell, which lets a test redirect the output.
  setenv("FREEBOB_DEVICES", file.c_str(), 1);
  // A program built with AddressSanitizer refuses to start when another library is loaded ahead of
  // the sanitizer's own; the option turns this check off.
  const auto outcome = house::RunWithHardware(
      "export ASAN_OPTIONS=verify_asan_link_order=0; bebobprobe " + arguments);
  unsetenv("FREEBOB_DEVICES");
  return outcome;
}

}  // namespace

TEST(Bebobprobe, Operations) {
  const house::ScratchFolder scratch;
  // Port 0 has nodes 2 and 5, and port 3 has node 1. So "discover -n 1" finds nothing on the
  // default port 0, and node 5 refuses 44100.
  scratch.write("devices", "0 2 44100,48000 A\n0 5 48000 B\n3 1 44100 C\n");
  const struct {
    const char* arguments;
    int status;
    std::string output;  // behind the version
  } cases[] = {
      {"discover", 0,
       "  port = 0, devices_on_bus = 2\n"
       "  get info for device = 0, node = 2\nA: capture\n\nA: playback\n"
       "  get info for device = 1, node = 5\nB: capture\n\nB: playback\n"},
      {"discover -n 0x5", 0, "  port = 0, node_id = 5\nB: capture\n\nB: playback\n"},
      {"discover -n 1", 255, "  port = 0, node_id = 1\nCould not get info\n"},
      {"odiscover -qs", 0, ""},
      {"odiscover -v 1 -p 03", 0, "found node 1: C\n"},
      {"testmultidevicediscovery", 0, "A: capture\nB: capture\n\nA: playback\nB: playback\n"},
      {"xmldump -v 1 -p 3", 0,
       "<device node=\"1\" direction=\"capture\"/>\n<device node=\"1\" direction=\"playback\"/>\n"},
      {"streamformats -n 5", 0, "  port = 0, node_id = 5\ncapture: 48000 Hz\nplayback: 48000 Hz\n"},
      {"streamformats -p 1", 0, "  port = 1, devices_on_bus = 0\n"},
      {"setsamplerate 48000", 0,
       "  port = 0, devices_on_bus = 2\n"
       "  set samplerate for device = 0, node = 2\n"
       "  set samplerate for device = 1, node = 5\n"},
      {"setsamplerate 96000", 255,  // The second isn't tried.
       "  port = 0, devices_on_bus = 2\n"
       "  set samplerate for device = 0, node = 2\nCould not set samplerate\n"},
      {"setsamplerate -n 2 44100", 0, ""},
      {"setsamplerate -n 5 44100", 255, "Could not set samplerate\n"},
      {"setsamplerate", 255, "Could not parse samplerate argument\n"},
      {"setsamplerate 48000Hz", 255, "Could not parse samplerate argument\n"},
      {"Discover", 255, "unknown operation\n"},
  };
  for (const auto& [arguments, status, output] : cases) {
    const auto outcome = RunWithDevices(scratch.path("devices"), arguments);
    EXPECT_EQ(outcome.status, status) << arguments;
    // The verbose level and the version come first and end with an empty line; only what follows
    // it is compared.
    EXPECT_EQ(outcome.output.substr(outcome.output.find("\n\n") + 2), output) << arguments;
  }
}

// Wrong arguments are reported before the library is missed, so only the last of these cases,
// whose arguments are right, gets as far as its message. Status 64 comes from argp's usage, 255
// from main's -1.
TEST(Bebobprobe, WhatGoesWrong) {
  const struct {
    const char* arguments;
    int status;
    const char* message;
  } cases[] = {
      {"", 64, "Usage: bebobprobe [OPTION...] OPERATION\n"},
      {"discover 1 2", 64, "Usage: "},
      {"discover -v abc", 255,
       "Could not parse 'verbose' argument\nCould not parse command line\n"},
      {"discover -n 4294967296", 255, "Could not parse 'node' argument\n"},
      {"discover --port=", 255, "Could not parse 'port' argument\n"},
      {"discover -t -1", 255, "Could not parse 'time' argument\n"},
      {"setsamplerate 48000", 255,  // Debian doesn't have the library.
       "bebobprobe needs the library libfreebob: libfreebob.so.0: cannot "
       "open shared object file: No such file or directory\n"},
  };
  for (const auto& [arguments, status, message] : cases) {
    const auto outcome = house::Run(std::string("bebobprobe ") + arguments);
    EXPECT_EQ(outcome.status, status) << arguments;
    EXPECT_THAT(outcome.output, HasSubstr(message)) << arguments;
  }
  const house::ScratchFolder scratch;
  // The second line has a "B" where the node number belongs, so the search fails although the
  // first line is good.
  const std::string damaged = scratch.write("damaged", "0 1 44100 A\n0 B\n");
  // A file without devices is valid, which leaves the full disk as the only thing that can fail.
  const std::string empty = scratch.write("empty", "");
  for (const auto& [devices, arguments, message] :
       {std::tuple("/none", "discover", "Could not create freebob handle\n"),
        std::tuple(damaged.c_str(), "discover", "Could not discover devices\n"),
        std::tuple(empty.c_str(), "discover >/dev/full", "No space left on device")}) {
    const auto outcome = RunWithDevices(devices, arguments);
    EXPECT_EQ(outcome.status, 255);
    EXPECT_THAT(outcome.output, HasSubstr(message));
  }
}
