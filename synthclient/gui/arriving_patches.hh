#pragma once

#include <map>
#include <mutex>
#include <string>

#include "synthclient/gui/events.hh"

namespace PeloGtk {

/// The patches that are being loaded, from the request to create them until the GTK thread has
/// taken in all that the engine says of them. What the models lack meanwhile mustn't get into their
/// files. The engine answers in order, and a load ends by enabling its patch, subpatches too: that
/// notice is a patch's last one.
class ArrivingPatches {
 public:
  // Any thread.

  void begin(const std::string& path);
  void end(const std::string& path);
  /// The user has the patch enabled, too: there will be one notice more.
  void expect_enabling(const std::string& path);

  // The GTK thread.

  /// The engine has fallen silent: what is there is all that comes.
  void end_all();
  /// Has to see each event, once it is executed.
  void take_note(const Event& event);

  bool contains(const std::string& path) const;
  /// Whether a subpatch of this one is among them, at any depth.
  bool contains_part_of(const std::string& path) const;

 private:
  mutable std::mutex mutex_;              ///< guards what follows
  std::map<std::string, int> enablings_;  ///< by path: how many are to come
};

}  // namespace PeloGtk
