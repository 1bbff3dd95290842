// The driver that a server inside a client's process asks for: the sound card where there is one,
// else the timer.

#include <unistd.h>

#include <cstdio>

#include "common/log.h"
#include "core/driver_loader.h"

namespace {

constexpr char kCard[] = "jack_alsa.so";
constexpr char kTimer[] = "jack_timer.so";

// Closed by the next start, when the driver is gone.
std::unique_ptr<jack_driver_info_t, DriverFileCloser> device;

}  // namespace

extern "C" __attribute__((visibility("default"))) jack_driver_desc_t* driver_get_descriptor() {
  jack_driver_desc_t* desc = jack_drivers_get_descriptor(nullptr, kTimer);
  if (desc) {
    snprintf(desc->name, sizeof desc->name, "portaudio");
  }
  return desc;
}

extern "C" __attribute__((visibility("default"))) JackDriverClientInterface* driver_initialize(
    JackEngine* engine, JackSynchro** table, const JSList* params) {
  for (const char* name : {kCard, kTimer}) {
    const std::string file = DriverFile(name);
    if (access(file.c_str(), R_OK) != 0) {
      continue;
    }
    jack_driver_desc_t desc = {};
    snprintf(desc.file, sizeof desc.file, "%s", file.c_str());
    device.reset(jack_load_driver(&desc));
    if (!device) {
      continue;
    }
    if (JackDriverClientInterface* driver = device->initialize(engine, table, params)) {
      if (name == kTimer) {
        jack_error("Nothing will be heard: a timer takes the place of the sound card");
      }
      return driver;
    }
  }
  return nullptr;
}
