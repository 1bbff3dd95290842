#include "synthclient/gui/arriving_patches.hh"

#include <algorithm>

namespace PeloGtk {

void ArrivingPatches::begin(const std::string& path) {
  std::lock_guard lock(mutex_);
  enablings_[path] = 1;
}

void ArrivingPatches::end(const std::string& path) {
  std::lock_guard lock(mutex_);
  enablings_.erase(path);
}

void ArrivingPatches::expect_enabling(const std::string& path) {
  std::lock_guard lock(mutex_);
  const auto patch = enablings_.find(path);
  if (patch != enablings_.end()) patch->second++;
}

void ArrivingPatches::end_all() {
  std::lock_guard lock(mutex_);
  enablings_.clear();
}

void ArrivingPatches::take_note(const Event& event) {
  std::lock_guard lock(mutex_);
  if (const auto* enabled = std::get_if<PatchEnabledEvent>(&event)) {
    const auto patch = enablings_.find(enabled->path);
    if (patch != enablings_.end() && --patch->second == 0) enablings_.erase(patch);
  } else if (const auto* destroyed = std::get_if<PatchDestructionEvent>(&event)) {
    enablings_.erase(destroyed->path);
  } else if (const auto* renamed = std::get_if<ObjectRenamedEvent>(&event)) {
    // The rest of the load goes to the old path, so such a patch never gets whole.
    const auto& [old_path, new_path] = *renamed;
    decltype(enablings_) moved;
    for (auto& [path, count] : enablings_) {
      const bool follows = path == old_path || path.starts_with(old_path + "/");
      moved[follows ? new_path + path.substr(old_path.size()) : path] = count;
    }
    enablings_ = std::move(moved);
  }
}

bool ArrivingPatches::contains(const std::string& path) const {
  std::lock_guard lock(mutex_);
  return enablings_.contains(path);
}

bool ArrivingPatches::contains_part_of(const std::string& path) const {
  std::lock_guard lock(mutex_);
  return std::ranges::any_of(enablings_,
                             [&](auto& patch) { return patch.first.starts_with(path + "/"); });
}

}  // namespace PeloGtk
