#pragma once

#include <filesystem>
#include <set>
#include <string>

#include "synthclient/library/client_hooks.hh"
#include "synthclient/library/model.hh"
#include "synthclient/library/xml.hh"

namespace LibPeloClient {

/// Where a file lies; "." when its name doesn't say.
std::string folder_of(const std::string& file);

/// What the patch's file says when it lies in that folder. Metadata that a file can't hold is
/// reported.
xml::Document patch_document(const PatchModel& patch, const std::string& folder,
                             ClientHooks& hooks);

/// Writes a patch and, where needed, the files of its subpatches: see PatchLibrarian::save_patch.
/// An object serves one save, in which no two patches get the same file.
class PatchWriter {
 public:
  PatchWriter(ClientHooks& hooks, bool recursive) : hooks_(hooks), recursive_(recursive) {}

  bool save(PatchModel& patch, const std::string& filename);

 private:
  using Files = std::set<std::filesystem::path>;  ///< without links and detours

  bool write(PatchModel& patch, const std::string& filename);
  /// Whether no file is there, and no patch has it.
  bool is_free(const std::string& file) const;
  /// What a save does with a subpatch whose parent looks for it in `file`: leaves that as it is,
  /// writes the subpatch there, or writes it to another one.
  enum class Place { STAYS, HERE, ANOTHER };
  Place place_for(const PatchModel& patch, const std::string& file) const;
  /// Writes the subpatch's file if it must, so that a patch in `folder` finds it. `old_folder` is
  /// where a relative file name of the subpatch has led so far.
  bool write_subpatch(PatchModel& patch, const std::string& old_folder, const std::string& folder);
  static void collect_files(const PatchModel& patch, const std::string& file, Files& files);

  ClientHooks& hooks_;
  const bool recursive_;
  Files owned_;  ///< by the patches so far
  Files taken_;  ///< by this save
};

}  // namespace LibPeloClient
