#pragma once

#include <cstdint>
#include <string>

#include "synthclient/gui/program.hh"

namespace PeloGtk {

/// The user's settings.
class StateManager {
 public:
  /// An empty name stands for .pelogtkrc in the user's home. A file that can't be read changes
  /// nothing; a save that fails leaves the old file. Both say so.
  void load(const std::string& filename = {});
  void save(const std::string& filename = {});
  /// Makes `patch_path` the one that patch files are looked for in.
  void apply_patch_path();

  /// 0xRRGGBBAA.
  uint32_t port_colour(const PortModel& port) const;

  /// Folders separated by ":".
  std::string patch_path = "/usr/share/pelo/patches:/usr/local/share/pelo/patches";
};

}  // namespace PeloGtk
