#pragma once

#include <initializer_list>
#include <memory>

#include "core/driver.h"

/// What every driver of a sound card can be asked for.
struct DeviceOptions {
  jack_nframes_t frames = 1024;  // of a period
  jack_nframes_t rate = 48000;
  int inputs = 2;
  int outputs = 2;
};

/// A driver of the machine's sound card, or of what stands in for it. Whatever the device, its
/// ports have the same names: alsa_pcm:capture_1, alsa_pcm:playback_1 and so on.
class DeviceDriver : public JackAudioDriver {
 public:
  DeviceDriver(JackEngine* engine, JackSynchro** table)
      : JackAudioDriver("alsa_pcm", engine, table) {}

  int Attach() override;
};

/// The descriptor of such a driver: -p, -r, -i and -o, then the driver's own options.
jack_driver_desc_t* MakeDeviceDescriptor(const char* name,
                                         std::initializer_list<jack_driver_option_desc_t> own);

/// Reads -p, -r, -i and -o.
DeviceOptions ReadDeviceOptions(const JSList* params);
/// Any other option; null when it wasn't given.
const jack_driver_option_value_t* FindDriverOption(const JSList* params, char letter);

/// Opens the driver with a thread of its own. Null, after saying why, when the options are out of
/// range or the engine refuses.
JackDriverClientInterface* OpenDeviceDriver(std::unique_ptr<DeviceDriver> driver,
                                            const DeviceOptions& options, const char* device,
                                            jack_nframes_t captureLatency,
                                            jack_nframes_t playbackLatency);
