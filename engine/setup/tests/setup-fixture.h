/*
 * Gives the tests of chain setups a clean home directory, small WAV files and a logger that
 * collects its messages in a string.
 */
#pragma once

#include <gmock/gmock.h>

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <string>
#include <vector>

#include "base/vmr-logger.h"
#include "setup/vmr-chainsetup.h"
#include "support/scratch_folder.h"

/// Takes the messages instead of the terminal.
class TEST_LOGGER : public VMR_LOGGER_INTERFACE {
 public:
  /// Installs one for everything from `level` bits.
  static TEST_LOGGER& install(int levels) {
    auto logger = std::make_unique<TEST_LOGGER>();
    // Taken before the move: the logging system owns the object afterwards, and the reference
    // lasts only as long as it stays attached.
    TEST_LOGGER& installed = *logger;
    VMR_LOGGER::attach_logger(std::move(logger));
    installed.set_level_mask(levels);
    return installed;
  }
  std::string text;

 protected:
  void output_message(int, const std::string&, const std::string& message) override {
    text += message + "\n";
  }
};

/// A user without settings of his own, in a directory of his own.
class SETUP_TEST : public testing::Test {
 protected:
  // The variable holds for the whole process, so chain setups must be made after this.
  SETUP_TEST() { setenv("HOME", directory.path().c_str(), 1); }

  std::string wav(const std::string& name, int rate, uint32_t frames = 1000) const {
    // Takes the lowest bytes first, which is right for WAV on a little-endian machine.
    const auto number = [](uint32_t value, int bytes) {
      return std::string(reinterpret_cast<const char*>(&value), bytes);
    };
    // Silence in 16-bit stereo, so a frame has 4 bytes. 1000 frames make 4000 bytes of data, a
    // RIFF size of 4036 and a file of 4044.
    return directory.write(name, "RIFF" + number(36 + frames * 4, 4) + "WAVEfmt " + number(16, 4) +
                                     number(1, 2) + number(2, 2) + number(rate, 4) +
                                     number(rate * 4, 4) + number(4, 2) + number(16, 2) + "data" +
                                     number(frames * 4, 4) + std::string(frames * 4, '\0'));
  }

  static std::unique_ptr<VMR_CHAINSETUP> make(const std::vector<std::string>& options) {
    return std::make_unique<VMR_CHAINSETUP>(options);
  }

  house::ScratchFolder directory;
};
