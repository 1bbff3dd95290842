/*
 * A save passes through three places: requests_ has the bare wish, saves_ the copies made of it,
 * and current_ the one that the other thread is writing. advance moves it along, and end_current
 * carries the results from the copies back to the models, which the writing thread leaves alone.
 * Since advance both collects a finished save and starts the next, it must be called repeatedly;
 * finish does so until nothing is left.
 */
#include "synthclient/gui/saver.hh"

#include <algorithm>
#include <iostream>
#include <utility>

#include "basics/safe_file.h"
#include "synthclient/gui/session.hh"
#include "synthclient/library/patch_reader.hh"
#include "synthclient/library/text.hh"

namespace PeloGtk {

using namespace std::chrono_literals;

void Saver::save_patch(std::shared_ptr<PatchModel> patch) {
  requests_.push_back({std::move(patch)});
}

void Saver::save_patch_as(std::shared_ptr<PatchModel> patch, const std::string& filename,
                          bool recursive) {
  requests_.push_back({std::move(patch), filename, recursive, true});
}

void Saver::save_session(const std::string& filename, const std::vector<std::string>& patch_files) {
  std::cout << "Saving session..." << std::endl;
  saves_.push_back({.filename = filename, .session = session_text(filename, patch_files, hooks_)});
}

void Saver::drop_requests(const std::string& path) {
  std::erase_if(requests_, [&](const Save& save) {
    const std::string& own_path = save.patch->path();
    // The added slashes make it a test of whole names: for "/a", both "/a" and "/a/b" are dropped,
    // but "/ab" isn't.
    if (!(own_path + "/").starts_with(path + "/")) return false;
    hooks_.error(own_path + " isn't saved: the engine has destroyed it.");
    failed_.insert(save.patch);
    return true;
  });
}

void Saver::add_copies(const std::shared_ptr<PatchModel>& original,
                       const std::shared_ptr<PatchModel>& copy, std::vector<Copy>& copies) {
  copies.push_back({original, copy, nullptr});
  for (auto& [name, child] : copy->children) {
    if (auto subpatch = std::dynamic_pointer_cast<PatchModel>(child)) {
      add_copies(std::dynamic_pointer_cast<PatchModel>(original->get_node(name)), subpatch, copies);
    }
  }
}

std::string& Saver::file_of(PatchModel& patch) {
  // The oldest waiting save knows best: with a.pelo on disk and saves to b.pelo and c.pelo
  // waiting, the model says c.pelo, but the first old_filename is a.pelo.
  const auto next = std::ranges::find(saves_, &patch, [](auto& save) { return save.patch.get(); });
  return next == saves_.end() ? patch.filename : next->old_filename;
}

void Saver::move_file(PatchModel& patch, const std::string& filename) {
  // This must be a copy, since follow changes the very string that file_of refers to.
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
  for (Save& save : std::exchange(requests_, {})) {
    // Earlier requests have already put their names into the model, so a plain save that follows
    // "save as b.pelo" goes to b.pelo.
    if (!save.is_chosen) save.filename = save.patch->filename;
    std::cout << "[Loader] Saving patch " << save.filename << std::endl;
    add_copies(save.patch, save.patch->copy(), save.copies);
    save.old_filename = std::exchange(save.patch->filename, save.filename);
    saves_.push_back(std::move(save));
  }
  if (current_) {
    // Only a look, without waiting. The requests above are copied even while a save is running, so
    // later changes to the models don't reach them.
    if (result_.wait_for(0s) == std::future_status::timeout) return;
    end_current(result_.get());
  }
  if (saves_.empty()) return;
  // Saves that came before may have given the patches their files.
  for (Copy& copy : saves_.front().copies) {
    copy.copy->filename = file_of(*copy.original);
    // Both pointers are equal before the save; end_current takes a different one in the copy as
    // the sign that the file was written.
    copy.copy->file_text = copy.old_text = copy.original->file_text;
  }
  current_ = std::move(saves_.front());
  saves_.pop_front();
  result_ = std::async(&Saver::write, this, std::ref(*current_));
}

bool Saver::write(Save& save) {
  if (save.patch) {
    PatchModel& patch = *save.copies.front().copy;
    // Noted even if the user chose the file, because end_current then declares the patch whole.
    save.replaces_rest = patch.is_part_of(save.filename);
    const bool replaces_other = patch.file_has_changed() && differs_from_file(patch);
    if (save.is_chosen || !(save.replaces_rest || replaces_other)) {
      return librarian_.save_patch(patch, save.filename, save.recursive);
    }
    hooks_.error(patch.path() + " isn't saved to " + clean_text(save.filename) + ": " +
                 (save.replaces_rest ? "the patch isn't complete here, and the file may have more."
                                     : "another patch or program has written that file since."));
    hooks_.events.push(NewNameEvent{patch.path()});
    return false;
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
  for (const auto& [original, copy, old_text] : save.copies) {
    if (original == save.patch) {
      // With no other save waiting, this sets the model's name: after a failed save to b.pelo it
      // is a.pelo again. Otherwise it corrects the old name of the next save.
      file_of(*original) = copy->filename;
    } else {
      move_file(*original, copy->filename);
    }
    if (copy->file_text == old_text) continue;  // it wasn't written
    original->file_text = copy->file_text;
    // The user wants it so: the file has no more than the patch now.
    const bool is_whole = original == save.patch && save.replaces_rest;
    if (is_whole) {
      original->is_arriving = false;
      original->metadata[kPartlyLoadedFile].clear();
    }
    if (!original->in_engine) continue;
    if (is_whole) sender_.set_metadata(original->path(), kPartlyLoadedFile, "");
    // Other clients that have the patch may go on saving it there. Later ones learn its file.
    std::string& name = original->metadata["filename"] = clean_text(copy->filename);
    sender_.set_metadata(original->path(), kFileDigest, copy->file_digest());
    sender_.set_metadata(original->path(), "filename", name);
  }
  if (success) {
    // A later success makes up for an earlier failure of the same patch. Sessions share the null
    // pointer, so for them any session counts.
    failed_.erase(save.patch);
  } else {
    failed_.insert(save.patch);
  }
}

bool Saver::finish() {
  // After the wait, advance ends that save and starts another, so current_ is empty only when
  // nothing is left.
  for (advance(); current_; advance()) result_.wait();
  if (failed_.empty()) return true;
  std::string patches;
  for (auto& patch : failed_) patches += " " + (patch ? patch->path() : "the session");
  hooks_.error("Not everything is saved:" + patches + ". Quit once more to leave nevertheless.");
  // Forgotten once told, so that the next call succeeds unless something fails anew.
  failed_.clear();
  return false;
}

}  // namespace PeloGtk
