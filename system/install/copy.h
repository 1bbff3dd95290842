// Copies, moves or links one file, link, device or directory to another name. It can do more than
// `install` needs, so that tools for moving and linking can stand on it too.
#pragma once

#include <sys/types.h>

#include <functional>
#include <string>
#include <string_view>

#include "system/tillbox/backup.h"
#include "system/tillbox/hash.h"

struct NamedFile {
  std::string name;
  ino_t inode;
  dev_t device;
};
using NameTable = HashTable<NamedFile>;

enum FollowLinks { FOLLOW_NEVER = 2, FOLLOW_OPERANDS, FOLLOW_ALWAYS };
enum PromptMode { PROMPT_YES = 1, PROMPT_NO, PROMPT_ASK, PROMPT_UNSPECIFIED };
enum SparseMode { SPARSE_NEVER = 1, SPARSE_AUTO, SPARSE_ALWAYS };

struct copy_options {
  BackupType backup_type = no_backups;
  bool read_as_regular = false;  ///< devices and pipes are read, not made anew
  FollowLinks follow_links = FOLLOW_NEVER;
  bool remove_before_open = false;              ///< an old file is replaced, not written into
  bool remove_after_failed_open = false;        ///< the same, if it can't be written into
  bool hard_link = false;                       ///< makes hard links, no copies
  PromptMode prompt_mode = PROMPT_UNSPECIFIED;  ///< what to do about an old file
  bool move_mode = false;                       ///< renames, where possible
  bool owner_change_privileged = false;         ///< the user is root
  bool same_file_system_only = false;
  bool keep_owner = false, keep_mode = false, keep_times = false, keep_context = false;
  bool set_context = false;   ///< new files have the context that the process has set
  bool keep_links = false;    ///< hard links among the sources become hard links
  bool require_keep = false;  ///< what can't be kept is a failure
  bool recursive = false;
  bool force_mode = false;  ///< every copy gets exactly `mode`
  mode_t mode = 0;
  SparseMode sparse_mode = SPARSE_AUTO;
  bool symbolic_link = false;  ///< makes symbolic links, no copies
  bool update_only = false;    ///< leaves a file alone that is as new as its source
  bool verbose = false;
  bool stdin_is_tty = false;
  /// Gets the path of each complete copy before that has its name. Answers false when it may not
  /// get it: then all is as before.
  std::function<bool(const std::string&)> finish = {};
  NameTable* dest_table = nullptr;    ///< see `new_dest_table`
  NameTable* source_table = nullptr;  ///< see `new_source_table`
};

/// With it, a file that was made in this run is not overwritten by another source.
NameTable new_dest_table();
/// With it, a source that is named twice is copied once.
NameTable new_source_table();

/// Call it once before the first `copy`: forgets which files were copied already.
void new_link_table();

/// Reports what goes wrong and answers whether all went well. An old file that is to be replaced
/// keeps its name until the copy is complete. `copy_into_self` says that a directory was to go into
/// itself, `rename_succeeded` that the source of a move needs no removal.
bool copy(const std::string& source, const std::string& destination, bool destination_is_absent,
          const copy_options& options, bool& copy_into_self, bool* rename_succeeded = nullptr);

/// For a signal handler that ends the program: removes the copy that is not complete.
void remove_unfinished_copy();

/// What its name begins with. Programs that were killed leave it.
constexpr std::string_view UNFINISHED_COPY = ".tillbox-";
