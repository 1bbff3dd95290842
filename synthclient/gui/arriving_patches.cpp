/*
 * Keeps, by path, the time of the last news of each patch that is still arriving; the key ""
 * stands for all that the engine has. Executed events pass through take_note, which starts, ends
 * or moves entries and refreshes the ones that the event lies in. forget_silent_ones drops entries
 * that have been quiet for too long. When "" goes after the request was answered, everything
 * counts as told; when it goes unanswered, must_ask_for_everything turns true again.
 */
#include "synthclient/gui/arriving_patches.hh"

#include <algorithm>

namespace PeloGtk {

using namespace std::chrono_literals;

namespace {

/// What the event is news of. Nothing for control changes: they come all the time.
std::string subject(const Event& event) {
  // The first of these members that the event's type has decides. Types with none of them give an
  // empty string, at which take_note stops.
  return std::visit(
      [](const auto& event) -> std::string {
        if constexpr (requires { event.path; }) return event.path;
        if constexpr (requires { event.new_path; }) return event.new_path;
        if constexpr (requires { event.source; }) return event.source;
        if constexpr (requires { event.connection; }) return event.connection.source;
        if constexpr (requires { event.metadata; }) return event.metadata.path;
        if constexpr (requires { event.patch; }) return event.patch->path();
        if constexpr (requires { event.node; }) return event.node->path();
        if constexpr (requires { event.port; }) return event.port->path;
        return {};
      },
      event);
}

// The added slash keeps "/ab" out of "/a", while "/a/b" is in it. With an empty `patch`, every
// path that begins with a slash is inside, so the entry "" is refreshed by news of any of them.
bool is_in(const std::string& path, const std::string& patch) {
  return path == patch || path.starts_with(patch + "/");
}

}  // namespace

void ArrivingPatches::expect_everything(std::shared_ptr<const Answers> answers, Time now) {
  everything_told_ = false;
  everything_ = std::move(answers);
  answered_ = false;
  last_news_[""] = now;
}

bool ArrivingPatches::must_ask_for_everything() const {
  return !everything_told_ && (!everything_ || !last_news_.contains(""));
}

void ArrivingPatches::take_note(const Event& event, Time now) {
  const std::string path = subject(event);
  if (path.empty()) return;
  if (const auto* added = std::get_if<NewPatchEvent>(&event)) {
    // This merely creates the entry; the loop at the end gives it the time, as a path is in
    // itself.
    if (added->patch->metadata.contains(kPartlyLoadedFile)) last_news_[path];
  } else if (const auto* update = std::get_if<MetadataUpdateEvent>(&event)) {
    if (update->metadata.key == kPartlyLoadedFile) {
      if (update->metadata.value.empty()) {
        last_news_.erase(path);
      } else {
        last_news_[path];
      }
    }
  } else if (std::holds_alternative<PatchDestructionEvent>(event) ||
             std::holds_alternative<IncompletePatchEvent>(event)) {
    last_news_.erase(path);
  } else if (const auto* renamed = std::get_if<ObjectRenamedEvent>(&event)) {
    decltype(last_news_) moved;
    for (auto& [patch, time] : last_news_) {
      const bool follows = is_in(patch, renamed->old_path);
      // When "/a" becomes "/b", the entry "/a/c" becomes "/b/c".
      moved[follows ? path + patch.substr(renamed->old_path.size()) : patch] = time;
    }
    last_news_ = std::move(moved);
  }
  // News may come after "" has lapsed; it brings the entry back, so the request isn't sent again.
  if (!everything_told_) last_news_[""];
  for (auto& [patch, time] : last_news_) {
    if (is_in(path, patch)) time = now;
  }
}

void ArrivingPatches::forget_silent_ones(Time heard) {
  std::erase_if(last_news_, [&](auto& patch) {
    // Once the request is answered, one quiet second is enough for ""; every other entry has ten.
    return heard > patch.second + (answered_ && patch.first.empty() ? 1s : 10s);
  });
  if (answered_ && !last_news_.contains("")) everything_told_ = true;
  // An answer that has just come may have brought news along, which only the next time covers.
  answered_ = everything_ && everything_->missing == 0;
}

bool ArrivingPatches::contains(const std::string& path) const {
  return last_news_.contains(path) || last_news_.contains("");
}

bool ArrivingPatches::contains_part_of(const std::string& path) const {
  return std::ranges::any_of(last_news_,
                             [&](auto& patch) { return patch.first.starts_with(path + "/"); });
}

}  // namespace PeloGtk
