#pragma once

#include <filesystem>
#include <set>
#include <string>

#include "synthclient/library/client_hooks.hh"
#include "synthclient/library/model.hh"

namespace LibPeloClient {

/// Where a file lies; "." when its name doesn't say.
std::string folder_of(const std::string& file);

/// Writes a patch and, where needed, the files of its subpatches: see PatchLibrarian::save_patch.
/// An object serves one save, in which no two patches get the same file.
class PatchWriter {
 public:
  PatchWriter(ClientHooks& hooks, bool recursive) : hooks_(hooks), recursive_(recursive) {}

  bool save(PatchModel& patch, const std::string& filename);

 private:
  using Files = std::set<std::filesystem::path>;  ///< without links and detours

  bool write(PatchModel& patch, const std::string& filename);
  /// Writes the subpatch's file if it must. Answers the name by which a patch in `folder` finds it,
  /// "" on failure. `old_folder` is where a relative file name of the subpatch has led so far.
  std::string write_subpatch(PatchModel& patch, const std::string& old_folder,
                             const std::string& folder);
  static void collect_files(const PatchModel& patch, const std::string& file, Files& files);

  ClientHooks& hooks_;
  const bool recursive_;
  Files owned_;  ///< by the patches so far
  Files taken_;  ///< by this save
};

}  // namespace LibPeloClient
