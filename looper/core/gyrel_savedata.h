// What the library's XML files say: the one beside each loop, and scenes.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "looper/core/gyrel_types.h"

/// Of a file that may hold anything. Nothing when it can't be read.
std::optional<std::string> ReadSmallFile(const std::string& path);

struct LoopData {
  int32_t nbeats = 0;
  nframes_t pulselen = 0;  ///< frames of its pulse, 0 for none
  bool is_smooth = true;   ///< its end already fits its beginning

  bool operator==(const LoopData&) const = default;
};

std::string GetLoopText(const LoopData& loop);
/// Nothing for any other text.
std::optional<LoopData> ReadLoopText(const std::string& text);

struct SceneLoop {
  std::optional<int32_t> loopid;  ///< its slot
  std::string hash;               ///< empty when it is missing
  float volume = 1;
  LoopData data = {};  ///< with a pulse: its tempo in this scene, where the loop's own file differs
};

std::string GetSceneText(const std::vector<SceneLoop>& loops);
/// Nothing, with a message about the file, for any other text.
std::optional<std::vector<SceneLoop>> ReadSceneText(const std::string& text,
                                                    const std::string& filename);
