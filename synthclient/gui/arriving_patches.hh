#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <string>

#include "synthclient/gui/events.hh"
#include "synthclient/library/osc_controller.hh"

namespace PeloGtk {

/// The patches of which more is to come: what their models lack mustn't get into their files. These
/// are the ones that any client is loading, which have the metadata `kPartlyLoadedFile`, and at
/// first all that the engine has. None counts any longer once nothing was heard of it for ten
/// seconds: then it is partly loaded for good, as far as anybody can tell. GTK thread only.
class ArrivingPatches {
 public:
  using Time = std::chrono::steady_clock::time_point;

  /// All patches count, until the engine has told of everything. `answers` notes the request that
  /// makes it do so; null: it isn't sent yet.
  void expect_everything(std::shared_ptr<const Answers> answers, Time now);
  bool everything_told() const { return everything_told_; }
  /// Whether the request has to be sent, perhaps once more.
  bool must_ask_for_everything() const;

  /// Has to see each event, once it is executed.
  void take_note(const Event& event, Time now);
  /// Whether any patch counts, or will.
  bool expects_news() const { return !everything_told_ || !last_news_.empty(); }
  /// To be called all the time. `heard`: what had arrived at this program by then is noted.
  void forget_silent_ones(Time heard);

  bool contains(const std::string& path) const;
  /// Whether a subpatch of this one is among them, at any depth.
  bool contains_part_of(const std::string& path) const;

 private:
  std::map<std::string, Time> last_news_;  ///< by path; "" stands for everything
  bool everything_told_ = true;
  std::shared_ptr<const Answers> everything_;
  bool answered_ = false;  ///< that request, when silence was last looked for
};

}  // namespace PeloGtk
