#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "support/command.h"
#include "support/scratch_folder.h"

/// The stand-in sound card with controls of the test's own (see testing/soundcard/mixer.cpp).
class SoundCard {
 public:
  explicit SoundCard(const std::string& controls) {
    Change(controls);
    setenv("SOUNDCARD_MIXER", path_.c_str(), 1);
    std::filesystem::remove(std::string(std::getenv("SEQUENCER_HUB")) + "-mixer");  // old levels
  }
  ~SoundCard() { unsetenv("SOUNDCARD_MIXER"); }

  void Change(const std::string& controls) { std::ofstream(path_) << controls; }

  /// A control's raw values, as others see them: "-20,-20" or "on,off".
  std::string Values(const std::string& control) const {
    const std::string output = house::Run("amixer cget name='" + control + "'").output;
    const size_t at = output.find(": values=") + 9;
    return output.substr(at, output.find('\n', at) - at);
  }

 private:
  house::ScratchFolder scratch_;
  const std::string path_ = scratch_.path("controls");
};
