// The configuration as the looper's core sees it: plain settings.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <variant>
#include <vector>

#include "basics/relaxed.h"
#include "looper/core/gyrel_types.h"

constexpr char kGyrelleVersion[] = "0.5.5";

/// The format of sound files.
enum class codec { UNKNOWN = -1, VORBIS, WAV, FLAC, AU };

/// In the order in which the library is searched. A file's extension is "." and the name.
constexpr std::array<const char*, 4> kCodecNames = {"ogg", "wav", "flac", "au"};

/// A setting that the SoundFont synthesizer's library gets by its name.
struct FluidSynthParam {
  std::string name;
  std::variant<int, double, std::string> val;
};

/// Filled by the main thread before any other starts, and only read from then on; what changes
/// while the looper runs is atomic.
struct GyrConfig {
  std::string librarypath;  ///< without a "/" at its end; empty when none is set

  Relaxed<int32_t> midiouts = 1;
  std::vector<int> msouts;  ///< the outputs that get MIDI clock, from 0

  /// Which inputs are stereo: the external ones, then the built-in synthesizer. Never empty.
  std::vector<bool> ms_inputs = {false};
  bool fsstereo = true;  ///< the synthesizer is stereo when another input is
  int GetExtAudioIns() const { return static_cast<int>(ms_inputs.size()) - 1; }
  bool IsStereoMaster() const {
    for (const bool stereo : ms_inputs) {
      if (stereo) return true;
    }
    return false;
  }

  float maxplayvol = 5;
  float maxlimitergain = 1;
  float limiterthreshhold = 0.9f;
  float limiterreleaserate = 0.00002f;

  codec loopoutformat = codec::VORBIS;
  codec streamoutformat = codec::VORBIS;
  float vorbis_encode_quality = 0.5f;

  int num_triggers = 1024;                   ///< slots for loops, at least 1
  nframes_t loop_peaksavgs_chunksize = 500;  ///< frames for each value of a loop's picture

  int fsinterp = 4;
  int fschannel = 0;
  std::vector<FluidSynthParam> fsparam;
  std::vector<std::string> fsfont;  ///< paths of SoundFonts

  Relaxed<char> showdebug = 0;
  Relaxed<int32_t> transpose = 0;  ///< semitones
};
