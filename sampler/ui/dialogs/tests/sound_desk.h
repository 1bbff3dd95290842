// A desk with sound files and patches, and somebody who listens in place of the sound card.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "sampler/engine/mixer.h"
#include "sampler/engine/patch.h"
#include "sampler/engine/tests/sound_file.h"
#include "sampler/ui/widgets/tests/desk.h"
#include "support/scratch_folder.h"
#include "support/wait_for.h"

class SoundDesk : public testing::Test {
 protected:
  SoundDesk() {
    InGtk([] { patch_destroy_all(); });
  }

  /// A file of one level throughout, in the test's own folder.
  std::string Sound(const std::string& name, int frames = 44100, float level = 0.5f) {
    return WriteSound(folder_.path(name), std::vector<float>(2 * frames, level));
  }

  static bool IsLoud() {
    std::vector<float> sound(2 * 1024);
    mixer_mixdown(sound.data(), 1024);
    return std::ranges::any_of(sound, [](float value) { return value != 0; });
  }
  static bool Sounds() { return house::WaitFor(IsLoud); }
  static bool FallsSilent() {
    return house::WaitFor([] { return !IsLoud(); });
  }

  house::ScratchFolder folder_;
};
