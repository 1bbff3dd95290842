/*
 * Gives the real-time devices their status text and a test by dynamic type that tells them from
 * other objects. A device must be stopped before its destruction, since stop() takes back both
 * states checked there.
 */
#include "audioio/audioio-device.h"

#include "base/dbc.h"
#include "base/hxu_utils.h"

namespace {
constexpr char kUnit[] = "audioio-device";
}

AUDIO_IO_DEVICE::~AUDIO_IO_DEVICE() {
  DBC_CHECK(!prepared_, "is_prepared() != true");
  DBC_CHECK(!running_, "is_running() != true");
}

bool AUDIO_IO_DEVICE::is_realtime_object(const AUDIO_IO* object) {
  return dynamic_cast<const AUDIO_IO_DEVICE*>(object) != nullptr;
}

std::string AUDIO_IO_DEVICE::status() const {
  return (STRING_BUILDER() << "realtime-device; position " << position_in_samples() << ", delay "
                           << delay() << ".\n -> " << (is_open() ? "open, " : "closed, ")
                           << format_status())
      .text();
}
