#include "synthclient/gui/saver.hh"

#include <algorithm>
#include <iostream>
#include <utility>

#include "basics/safe_file.h"
#include "synthclient/gui/session.hh"
#include "synthclient/library/text.hh"

namespace PeloGtk {

using namespace std::chrono_literals;

void Saver::save_patch(std::shared_ptr<PatchModel> patch, const std::string& filename,
                       bool recursive) {
  std::cout << "[Loader] Saving patch " << filename << std::endl;
  for (Save& save : saves_) {  // the same once more, while the first one waits
    if (save.waits() && save.patch == patch && save.recursive == recursive &&
        save.filename == filename && patch->filename == filename) {
      save.events = hooks_.events.pushed();
      return;
    }
  }
  Save save;
  save.filename = filename;
  save.recursive = recursive;
  save.old_filename = patch->filename;
  save.events = hooks_.events.pushed();
  patch->filename = filename;
  save.patch = std::move(patch);
  saves_.push_back(std::move(save));
  take_copies();
  advance();
}

void Saver::save_session(const std::string& filename, const std::vector<std::string>& patch_files) {
  std::cout << "Saving session..." << std::endl;
  Save save;
  save.filename = filename;
  save.session = session_text(filename, patch_files, hooks_);
  saves_.push_back(std::move(save));
  advance();
}

void Saver::take_copies(bool leaving) {
  for (auto save = saves_.begin(); save != saves_.end();) {
    const auto next = std::next(save);
    if (save->waits() && hooks_.events.popped() >= save->events) take_copy(save, leaving);
    save = next;
  }
}

void Saver::take_copy(std::list<Save>::iterator save, bool leaving) {
  const std::string path = save->patch->path();
  if (arriving_.contains(path) || (!leaving && arriving_.contains_part_of(path))) {
    if (std::chrono::steady_clock::now() > save->time + 10s && !std::exchange(save->told, true)) {
      hooks_.error(path + " isn't saved yet: the engine is still telling what is in it.");
    }
    return;
  }
  if (save->patch->is_part_of(save->filename) ||
      (!arriving_.everything_told() && save->filename == save->old_filename)) {
    drop(save, "only a part of the patch has come from the engine, and the file has more");
    hooks_.events.push(NewNameEvent{path});
    return;
  }
  add_copies(save->patch, save->patch->copy(), save->copies);
}

void Saver::add_copies(const std::shared_ptr<PatchModel>& original,
                       const std::shared_ptr<PatchModel>& copy, std::vector<Copy>& copies) {
  copies.push_back({original, copy});
  for (auto& [name, child] : copy->children) {
    if (auto subpatch = std::dynamic_pointer_cast<PatchModel>(child)) {
      add_copies(std::dynamic_pointer_cast<PatchModel>(original->get_node(name)), subpatch, copies);
    }
  }
}

bool Saver::is_waiting() const { return std::ranges::any_of(saves_, &Save::waits); }

void Saver::drop_waiting(const std::string& path, const std::string& reason) {
  for (auto save = saves_.begin(); save != saves_.end();) {
    const auto next = std::next(save);
    const std::string own_path = save->patch ? save->patch->path() : "";
    if (save->waits() && (own_path == path || own_path.starts_with(path + "/"))) drop(save, reason);
    save = next;
  }
}

void Saver::drop(std::list<Save>::iterator save, const std::string& reason) {
  const Save dropped = std::move(*save);
  saves_.erase(save);
  hooks_.error(dropped.patch->path() + " isn't saved to " + clean_text(dropped.filename) + ": " +
               reason + ".");
  file_of(*dropped.patch) = dropped.old_filename;
  failed_.insert(dropped.patch);
}

std::string& Saver::file_of(PatchModel& patch) {
  const auto next = std::ranges::find(saves_, &patch, [](auto& save) { return save.patch.get(); });
  return next == saves_.end() ? patch.filename : next->old_filename;
}

void Saver::move_file(PatchModel& patch, const std::string& filename) {
  const std::string old_filename = file_of(patch);
  const auto follow = [&](std::string& name) {
    if (name == old_filename) name = filename;
  };
  follow(patch.filename);
  for (Save& save : saves_) {
    if (save.patch.get() != &patch) continue;
    follow(save.filename);
    follow(save.old_filename);
  }
}

void Saver::advance() {
  if (current_) {
    if (result_.wait_for(0s) == std::future_status::timeout) return;
    end_current(result_.get());
  }
  const auto next = std::ranges::find_if(saves_, [](auto& save) { return !save.waits(); });
  if (next == saves_.end()) return;
  // Saves that came before may have given the subpatches their files.
  for (Copy& copy : next->copies) {
    copy.copy->filename = file_of(*copy.original);
    copy.copy->file_version = copy.original->file_version;
  }
  if (next->patch && next->filename == next->old_filename &&
      next->copies.front().copy->file_has_changed()) {
    const std::string path = next->patch->path();
    drop(next, "another patch or program has written that file since");
    hooks_.events.push(NewNameEvent{path});
    return advance();
  }
  current_ = std::move(*next);
  saves_.erase(next);
  result_ = std::async(&Saver::write, this, std::cref(*current_));
}

bool Saver::write(const Save& save) {
  if (save.patch) {
    return librarian_.save_patch(*save.copies.front().copy, save.filename, save.recursive);
  }
  if (const std::error_code error = ReplaceFile(save.filename, save.session)) {
    std::cout << "[Loader] Unable to write to session file " << save.filename << std::endl;
    hooks_.error("Unable to write to session file " + clean_text(save.filename) + ": " +
                 error.message());
    return false;
  }
  std::cout << "[Loader] Saving session to " << save.filename << std::endl;
  return true;
}

void Saver::end_current(bool success) {
  const Save save = *std::exchange(current_, {});
  for (const auto& [original, copy] : save.copies) {
    if (original == save.patch) {
      file_of(*original) = copy->filename;
    } else {
      move_file(*original, copy->filename);
    }
    original->file_version = copy->file_version;
    // The engine tells clients that come later. With the old name they would save over that file.
    const std::string name = clean_text(copy->filename);
    const auto known = original->metadata.find("filename");
    if (!name.empty() && (known == original->metadata.end() || known->second != name)) {
      sender_.set_metadata(original->path(), "filename", name);
    }
  }
  if (success) {
    failed_.erase(save.patch);
  } else {
    failed_.insert(save.patch);
  }
}

bool Saver::finish() {
  take_copies(true);
  for (advance(); current_; advance()) result_.wait();
  drop_waiting("", "it is still being loaded");
  if (failed_.empty()) return true;
  std::string patches;
  for (auto& patch : failed_) patches += " " + (patch ? patch->path() : "the session");
  hooks_.error("Not everything is saved:" + patches + ". Quit once more to leave nevertheless.");
  failed_.clear();
  return false;
}

}  // namespace PeloGtk
