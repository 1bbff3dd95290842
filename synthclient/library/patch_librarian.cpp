/*
 * Loads patch files into the engine and saves patches to files. A load finds and parses the file,
 * creates the patch, waits for that one answer, and then sends the contents without waiting for
 * each; subpatches go the same way recursively. What is still to be answered is kept in `sent_`,
 * and `finish_loads` judges it later, so it has to be called again and again until it returns
 * false. `sent_` is used without a lock here, so loading and `finish_loads` belong on one thread.
 */
#include "synthclient/library/patch_librarian.hh"

#include <libxml/parser.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <iostream>
#include <thread>
#include <utility>

#include "basics/number_text.h"
#include "synthclient/library/patch_reader.hh"
#include "synthclient/library/patch_writer.hh"
#include "synthclient/library/text.hh"
#include "synthclient/library/xml.hh"

namespace LibPeloClient {

using namespace std::chrono_literals;

namespace {

bool is_readable_file(const std::string& path) {
  std::error_code ignored;
  return std::filesystem::is_regular_file(path, ignored) && access(path.c_str(), R_OK) == 0;
}

/// Those that differ from their files, at any depth, with a blank before each.
std::string changed_subpatches(const PatchModel& patch) {
  std::string paths;
  for (auto& [name, child] : patch.children) {
    const auto* subpatch = dynamic_cast<const PatchModel*>(child.get());
    if (!subpatch) continue;
    if (differs_from_file(*subpatch)) paths += " " + subpatch->path();
    // Goes deeper even when the subpatch equals its own file, as a changed one may lie further
    // down.
    paths += changed_subpatches(*subpatch);
  }
  return paths;
}

}  // namespace

PatchLibrarian::PatchLibrarian(const std::string& search_path, OSCController& sender,
                               ClientHooks& hooks)
    : sender_(sender), hooks_(hooks), search_path_(search_path) {
  xmlInitParser();  // before several threads use it
}

void PatchLibrarian::set_search_path(const std::string& search_path) {
  std::lock_guard lock(search_path_mutex_);
  search_path_ = search_path;
}

// Tries the folder, then the name as it stands, then the folders of the search path. With the
// folder "/p" and the search path "/a:/b", "x" is looked for as "/p/x", "x", "/a/x" and "/b/x".
// Returns an empty string when none is a readable regular file.
std::string PatchLibrarian::find_file(const std::string& filename,
                                      const std::string& folder) const {
  // A subpatch lies beside its parent, whatever else has its name where the program was started.
  if (!folder.empty() && !filename.starts_with("/")) {
    std::string beside = folder + "/" + filename;
    if (is_readable_file(beside)) return beside;
  }
  if (is_readable_file(filename)) return filename;

  // Copied under the lock, which is released before the disk is touched, so a slow disk doesn't
  // block `set_search_path`.
  std::unique_lock lock(search_path_mutex_);
  std::string folders = folder + ":" + search_path_;
  lock.unlock();
  while (!folders.empty()) {
    // The last folder has no colon after it, so the end is limited to the length. From "/a:/b",
    // the first round takes "/a" and leaves "/b", and the second leaves nothing.
    const size_t end = std::min(folders.find(':'), folders.size());
    std::string path = folders.substr(0, end) + "/" + filename;
    folders.erase(0, end + 1);
    const bool found = is_readable_file(path);
    std::cout << "[PatchLibrarian] Looking for patch file " << path << " ... "
              << (found ? "found." : "not found.") << std::endl;
    if (found) return path;
  }
  return {};
}

// Uses the pause to settle earlier loads. The running one can't be judged too early: it enters
// `sent_` only when all of it is sent.
bool PatchLibrarian::pause(std::chrono::milliseconds time, const std::string& patch) {
  std::this_thread::sleep_for(time);
  finish_loads();
  return sender_.goes_on(patch);
}

std::string PatchLibrarian::load_patch(PatchModel& patch, const std::string& folder) {
  std::vector<std::string> loading;
  return load(patch, folder, loading);
}

// Returns the patch's path, or an empty string when it wasn't created or has gone. A path doesn't
// mean that the load is complete: that shows only in `finish_loads`. `loading` holds the files of
// the patches around this one.
std::string PatchLibrarian::load(PatchModel& patch, const std::string& folder,
                                 std::vector<std::string>& loading) {
  const std::string file = find_file(original_text(patch.filename), folder);
  std::cerr << "[PatchLibrarian] Loading patch " << file << std::endl;
  const auto fail = [&](const std::string& text, const std::string& reason = {}) {
    std::cerr << text << std::endl;
    hooks_.error(clean_text((file.empty() ? patch.filename : file) + ": " + text + reason));
    return std::string();
  };
  // Compares the files themselves, so a link or another spelling of the path is recognized. Only
  // parents are listed, so two subpatches side by side may use the same file.
  if (std::ranges::any_of(loading, [&](const std::string& parent) {
        std::error_code ignored;
        return std::filesystem::equivalent(parent, file, ignored);
      })) {
    return fail("The patch file contains itself.");
  }
  if (file.empty()) return fail("There is no such patch file.");
  // With the whole path, for clients that work in another folder. Whoever writes the file while it
  // is being loaded has changed it.
  patch.set_file(std::filesystem::absolute(file));
  std::string error;
  const xml::Document document = xml::read(file, error);
  if (!document) return fail("Unable to parse patch file.", "\n" + error);
  const xmlNode* root = xmlDocGetRootElement(document.get());
  if (!root) return fail("Empty document.");
  if (xml::name(root) != "patch") {
    return fail("File is not an Pelo patch file, root node != patch");
  }

  // A name given by the caller goes before the one in the file, so the same file can be loaded
  // under several names.
  std::string name = last_path_component(patch.path());
  if (name.empty()) name = xml::child_text(root, "name");
  if (name.empty()) return fail("The patch in this file has no name.");
  patch.set_path(parent_path(patch.path()) + "/" + name);
  // Only 0 leaves the choice to the file. A number below 1 there becomes 1.
  if (patch.polyphony == 0) {
    patch.polyphony = std::max(leading_integer(xml::child_text(root, "polyphony")), 1);
  }
  patch.author = xml::child_text(root, "author");
  patch.description = xml::child_text(root, "description");

  const int id = sender_.next_id();
  // Armed before the request is sent, or a quick answer could come while nobody waits for it.
  sender_.set_wait_response_id(id);
  if (creating) creating(patch);
  sender_.create_patch(patch, id);
  // What was sent before may take as long as one waits for it.
  switch (sender_.wait_for_response(10s, 60s)) {
    case OSCController::Answer::OK:
      break;
    case OSCController::Answer::REFUSED:
      if (refused) refused(patch);
      return {};
    case OSCController::Answer::NONE:
      if (sender_.gave_up()) return {};
      // Perhaps the patch is there, and only the answer is lost.
      sender_.set_metadata(patch.path(), kPartlyLoadedFile, patch.filename);
      if (incomplete) incomplete(patch.path());
      return fail("The engine doesn't answer: this patch isn't loaded, or only as an empty one.");
  }

  // The one that had this name has gone. What is still answered to its load says nothing of this.
  std::erase_if(sent_, [&](const Replay& older) { return older.path == patch.path(); });
  sender_.begin_load(patch.path());
  Replay sent = {patch.path(), patch.filename};
  // The mark goes first and is cleared only by `finish_loads`, so a load that breaks off at any
  // later point leaves the patch marked as partly loaded.
  sender_.set_metadata(patch.path(), kPartlyLoadedFile, patch.filename, sent.details);
  sender_.set_metadata(patch.path(), kFileDigest, patch.file_digest(), sent.details);
  sender_.set_metadata(patch.path(), "filename", patch.filename, sent.details);
  loading.push_back(file);
  replay(patch, root, sent, loading);
  loading.pop_back();
  if (sender_.gave_up() || sender_.is_destroyed(patch.path())) return {};
  // The patch is enabled last, after its contents and metadata were sent. An engine that has ended
  // gets neither, since another one in its place doesn't have this patch.
  if (!sender_.is_lost(patch.path())) {
    sender_.set_all_metadata(patch, sent.details);
    sender_.enable_patch(patch.path(), sent.details);
  }
  // Kept even when the load was cut short, so that `finish_loads` reports it. Subpatches have
  // entries of their own, which come before their parent's.
  sent.is_whole &= sender_.goes_on(patch.path());
  sent_.push_back(std::move(sent));
  return patch.path();
}

// Goes through the children once for each kind, as connections and control values need the nodes
// and subpatches to exist, wherever they stand in the file. Nodes and connections are noted in
// `parts`, where a refusal makes the load incomplete. Metadata and values are noted in `details`,
// where only a missing answer matters.
void PatchLibrarian::replay(const PatchModel& patch, const xmlNode* root, Replay& sent,
                            std::vector<std::string>& loading) {
  for (const xmlNode* child = root->children; child; child = child->next) {
    if (xml::name(child) == "node") {
      const auto node = parse_node(patch, child);
      sender_.create_node(*node, sender_.next_id(sent.parts));
      sender_.set_all_metadata(*node, sent.details);
      for (auto& port : node->ports) {
        sender_.set_metadata(port->path, "user-min", NumberText(port->user_min, 6), sent.details);
        sender_.set_metadata(port->path, "user-max", NumberText(port->user_max, 6), sent.details);
      }
    }
    // Every child costs this pause, whatever its kind, so that the engine isn't flooded: 100
    // children take at least a second.
    if (!pause(10ms, patch.path())) return;
  }
  for (const xmlNode* child = root->children; child; child = child->next) {
    // A subpatch that fails makes the parent incomplete, but the remaining ones are still loaded.
    // No pause is needed, since each load waits for an answer of its own.
    if (xml::name(child) == "subpatch") sent.is_whole &= load_subpatch(patch, child, loading);
    if (!sender_.goes_on(patch.path())) return;
  }
  for (const xmlNode* child = root->children; child; child = child->next) {
    if (xml::name(child) == "connection") {
      const ConnectionModel connection = parse_connection(patch, child);
      sender_.connect(connection.source, connection.destination, sent.parts);
    }
    if (!pause(1ms, patch.path())) return;
  }
  for (const xmlNode* child = root->children; child; child = child->next) {
    if (xml::name(child) != "preset") continue;
    const PresetModel preset = parse_preset(patch, child, hooks_);
    if (preset.name == "default") sender_.set_preset(preset, sent.details);
  }
  sender_.set_preset(parse_older_controls(patch, root, hooks_), sent.details);
}

bool PatchLibrarian::load_subpatch(const PatchModel& parent, const xmlNode* element,
                                   std::vector<std::string>& loading) {
  const std::string polyphony = xml::child_text(element, "polyphony");  // 0: its own file decides
  // Without the element the polyphony is 1. With it, "4" gives 4, and "0" or "-2" gives 0, which
  // makes `load` take the number from the subpatch's file.
  PatchModel patch(parent.path() + "/" + xml::child_text(element, "name"),
                   polyphony.empty() ? 1 : std::max(leading_integer(polyphony), 0));
  patch.filename = xml::child_text(element, "filename");
  for (const xmlNode* child = element->children; child; child = child->next) {
    const std::string name = xml::name(child), text = xml::text(child);
    if (name.empty() || name == "name" || name == "polyphony" || name == "filename") continue;
    // Other elements with text become metadata, which `load` sends once the contents are through.
    if (!text.empty()) patch.metadata[name] = text;
  }
  return !load(patch, folder_of(parent.filename), loading).empty();
}

// Drops each load that is settled and tells whether it's worth waiting for others. The hooks and
// `incomplete` must not start a load from here, as that would change `sent_` while it is being
// gone through.
bool PatchLibrarian::finish_loads() {
  const auto now = std::chrono::steady_clock::now();
  bool waits = false;
  std::erase_if(sent_, [&](Replay& patch) {
    if (sender_.is_destroyed(patch.path)) return true;
    patch.is_whole &= !sender_.is_lost(patch.path);
    const int missing = patch.parts->missing + patch.details->missing;
    // Waiting makes sense only while the load can still become whole. One that was cut short, or
    // whose engine has ended, is reported at once, whatever is missing.
    if (missing > 0 && patch.is_whole) {
      // Each change of the count starts the time anew: if 12 missing answers become 11 after 20
      // seconds, another 30 seconds of silence are allowed from then on.
      if (std::exchange(patch.missing, missing) != missing) patch.time = now;
      const bool silent = now > patch.time + 30s;
      // Told once, but the entry stays: if the late answers do come, a later call still clears the
      // mark.
      if (silent && !std::exchange(patch.told, true)) {
        hooks_.error(clean_text(patch.file) +
                     ": The engine hasn't answered all that this patch takes to load. Until it "
                     "does, saving the patch will ask for a new name.");
        if (incomplete) incomplete(patch.path);
      }
      waits |= !silent;
      return false;
    }
    if (patch.is_whole && !patch.parts->refused) {
      sender_.set_metadata(patch.path, kPartlyLoadedFile, "");
    } else {
      hooks_.error(clean_text(patch.file) +
                   ": Only a part of this patch could be loaded. The file stays as it is: saving "
                   "the patch will ask for a new name.");
      if (incomplete) incomplete(patch.path);
    }
    return true;
  });
  return waits;
}

bool PatchLibrarian::save_patch(PatchModel& patch, const std::string& filename, bool recursive) {
  // The subpatches are compared only after writing, so the message names what still differs then.
  // It doesn't change the result: the patch itself is saved.
  if (!PatchWriter(hooks_, recursive).save(patch, original_text(filename))) return false;
  const std::string changed = changed_subpatches(patch);
  if (!changed.empty()) {
    hooks_.error(patch.path() +
                 " is saved, but not what was changed inside of its subpatches:" + changed +
                 ". Save them in their own windows, or all together by \"Save Patch As...\".");
  }
  return true;
}

}  // namespace LibPeloClient
