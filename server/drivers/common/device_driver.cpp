/*
 * Does the work that drivers of a sound card have in common, from describing their options to
 * registering their ports. MakeDeviceDescriptor lists the options with their defaults;
 * ReadDeviceOptions and FindDriverOption later pick the given values out of the parameter list,
 * and OpenDeviceDriver checks their ranges before it opens the driver. The descriptor and the
 * parser both take the defaults from DeviceOptions, so what is advertised is also what applies
 * when an option is left out.
 */
#include "drivers/common/device_driver.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "common/log.h"

namespace {

constexpr int kMaxChannels = 256;
// At this rate a period of 8192 frames lasts about 8.2 seconds, which bounds how long a stop can
// take.
constexpr jack_nframes_t kMinRate = 1000;  // the server can only stop at the end of a period

// Describes an option with a numeric default. snprintf cuts text that is too long for the fixed
// arrays and still terminates it.
jack_driver_option_desc_t Number(const char* name, char letter, jack_driver_option_type_t type,
                                 int value, const char* description) {
  jack_driver_option_desc_t option = {};
  snprintf(option.name, sizeof option.name, "%s", name);
  option.character = letter;
  option.type = type;
  option.value.i = value;
  snprintf(option.short_desc, sizeof option.short_desc, "%s", description);
  snprintf(option.long_desc, sizeof option.long_desc, "%s", description);
  return option;
}

}  // namespace

// Registers the ports, numbered from 1. The directions are those seen by the clients: a capture
// port is an output because clients read from it, a playback port an input. The first port that
// can't be added ends the work with -1.
int DeviceDriver::Attach() {
  constexpr unsigned kDevice = JackPortIsPhysical | JackPortIsTerminal;
  for (int i = 1; i <= fCaptureChannels; i++) {
    if (!AddPort(fCapturePortList, "alsa_pcm:capture_" + std::to_string(i),
                 kDevice | JackPortIsOutput, fCaptureLatency)) {
      return -1;
    }
  }
  for (int i = 1; i <= fPlaybackChannels; i++) {
    if (!AddPort(fPlaybackPortList, "alsa_pcm:playback_" + std::to_string(i),
                 kDevice | JackPortIsInput, fPlaybackLatency)) {
      return -1;
    }
  }
  return 0;
}

jack_driver_desc_t* MakeDeviceDescriptor(const char* name,
                                         std::initializer_list<jack_driver_option_desc_t> own) {
  const DeviceOptions defaults;
  std::vector<jack_driver_option_desc_t> params = {
      Number("period", 'p', JackDriverParamUInt, static_cast<int>(defaults.frames),
             "Frames per period, 1 to 8192"),
      Number("rate", 'r', JackDriverParamUInt, static_cast<int>(defaults.rate),
             "Frames per second, from 1000"),
      Number("inchannels", 'i', JackDriverParamInt, defaults.inputs, "Number of capture channels"),
      Number("outchannels", 'o', JackDriverParamInt, defaults.outputs,
             "Number of playback channels")};
  params.insert(params.end(), own);

  // The receiver frees them with free().
  auto* desc = static_cast<jack_driver_desc_t*>(calloc(1, sizeof(jack_driver_desc_t)));
  snprintf(desc->name, sizeof desc->name, "%s", name);
  desc->nparams = static_cast<uint32_t>(params.size());
  desc->params = static_cast<jack_driver_option_desc_t*>(
      calloc(params.size(), sizeof(jack_driver_option_desc_t)));
  std::copy(params.begin(), params.end(), desc->params);
  return desc;
}

// The result points into the list, so it is valid only as long as `params` is. After -p 256 -p 512
// it is the value 512; an empty list gives null.
const jack_driver_option_value_t* FindDriverOption(const JSList* params, char letter) {
  const jack_driver_option_value_t* value = nullptr;
  for (; params; params = params->next) {
    const auto* option = static_cast<const jack_driver_option_t*>(params->data);
    if (option->character == letter) {
      value = &option->value;  // the last one counts
    }
  }
  return value;
}

// Takes the values as they are given; their ranges are checked in OpenDeviceDriver.
DeviceOptions ReadDeviceOptions(const JSList* params) {
  DeviceOptions options;
  if (const auto* value = FindDriverOption(params, 'p')) {
    options.frames = value->ui;
  }
  if (const auto* value = FindDriverOption(params, 'r')) {
    options.rate = value->ui;
  }
  if (const auto* value = FindDriverOption(params, 'i')) {
    options.inputs = value->i;
  }
  if (const auto* value = FindDriverOption(params, 'o')) {
    options.outputs = value->i;
  }
  return options;
}

// Owns the driver from the call on: each early return destroys it. On success it passes to the
// JackThreadedDriver around it, which the caller receives as a raw pointer and has to delete.
JackDriverClientInterface* OpenDeviceDriver(std::unique_ptr<DeviceDriver> driver,
                                            const DeviceOptions& options, const char* device,
                                            jack_nframes_t captureLatency,
                                            jack_nframes_t playbackLatency) {
  if (options.frames < 1 || options.frames > BUFFER_SIZE_MAX) {
    jack_error("A period must have 1 to %u frames, not %u", BUFFER_SIZE_MAX, options.frames);
    return nullptr;
  }
  if (options.rate < kMinRate) {
    jack_error("The sample rate must be at least %u Hz, not %u", kMinRate, options.rate);
    return nullptr;
  }
  for (const int channels : {options.inputs, options.outputs}) {
    if (channels < 0 || channels > kMaxChannels) {
      jack_error("A device has 0 to %d channels in each direction, not %d", kMaxChannels, channels);
      return nullptr;
    }
  }
  // A direction with 0 channels is not opened at all. The same device name serves for capture and
  // playback.
  if (driver->Open(options.frames, options.rate, options.inputs > 0, options.outputs > 0,
                   options.inputs, options.outputs, false, device, device, captureLatency,
                   playbackLatency) < 0) {
    return nullptr;
  }
  return std::make_unique<JackThreadedDriver>(std::move(driver)).release();
}
