// An editor without a window: sounds and plug-in objects. It has the services of plugin_api.h that
// concern the sound; the program has `perform_...` and `sample_set_progress_percent`.
#pragma once

#include <sndfile.h>

#include <string>
#include <string_view>
#include <vector>

#include "tools/sndedit/plugin_api.h"

/// A WAV file in memory, selected as a whole. Whatever fails ends the program.
class Sound {
 public:
  explicit Sound(const std::string& path);
  ~Sound();
  Sound(const Sound&) = delete;
  Sound& operator=(const Sound&) = delete;

  Sample* sample() { return &sample_; }
  const SoundData& data() const { return data_; }

  /// Samples are stored as in the file that it comes from, and its tags and cue points come along.
  /// Samples that are too loud are clipped. An old file stays until the new one is whole.
  void write(const std::string& path) const;

 private:
  SF_INFO info_ = {};
  std::vector<float> samples_;
  std::string further_chunks_;
  SoundData data_ = {};
  Sample sample_ = {};
};

/// An object of plug-ins; the program ends when it is none.
class PluginObject {
 public:
  explicit PluginObject(const char* path);
  ~PluginObject();
  PluginObject(const PluginObject&) = delete;
  PluginObject& operator=(const PluginObject&) = delete;

  const std::vector<const Procedure*>& procedures() const { return procedures_; }
  /// The first one with this name; null when there is none.
  const Procedure* find(std::string_view name) const;

 private:
  void* const library_;
  const Plugin* plugin_;
  std::vector<const Procedure*> procedures_;
};
