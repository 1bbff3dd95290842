// Gives tests every option of the copy engine:
//   copy-driver [FLAG | NUMBER=VALUE]... -- SOURCE DESTINATION...
// The names are those of `copy_options`; "tables" makes both tables.

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <map>
#include <string>

#include "system/install/copy.h"
#include "system/tillbox/message.h"

namespace {

// Turns the words of the command line into `copy_options` and runs copy() on each pair of source
// and destination. Flags are found by name in a table of member pointers, and set() also handles
// the options with a value. One set of options and tables serves the whole run, so a later pair
// can meet what an earlier one left there.
const std::map<std::string, bool copy_options::*> FLAGS = {
    {"read_as_regular", &copy_options::read_as_regular},
    {"remove_before_open", &copy_options::remove_before_open},
    {"remove_after_failed_open", &copy_options::remove_after_failed_open},
    {"hard_link", &copy_options::hard_link},
    {"move_mode", &copy_options::move_mode},
    {"owner_change_privileged", &copy_options::owner_change_privileged},
    {"same_file_system_only", &copy_options::same_file_system_only},
    {"keep_owner", &copy_options::keep_owner},
    {"keep_mode", &copy_options::keep_mode},
    {"keep_times", &copy_options::keep_times},
    {"keep_context", &copy_options::keep_context},
    {"set_context", &copy_options::set_context},
    {"keep_links", &copy_options::keep_links},
    {"require_keep", &copy_options::require_keep},
    {"recursive", &copy_options::recursive},
    {"force_mode", &copy_options::force_mode},
    {"symbolic_link", &copy_options::symbolic_link},
    {"update_only", &copy_options::update_only},
    {"verbose", &copy_options::verbose},
    {"stdin_is_tty", &copy_options::stdin_is_tty},
};

void set(copy_options& options, const std::string& word) {
  const size_t equals = word.find('=');
  if (equals == word.npos) {
    // at() throws for a name that isn't in the table, so a misspelt flag doesn't pass unnoticed.
    options.*FLAGS.at(word) = true;
    return;
  }
  const std::string name = word.substr(0, equals);
  // Base 0 lets the digits choose: `mode=0600` is octal and gives 384, `sparse_mode=2` is decimal.
  const long value = std::strtol(word.c_str() + equals + 1, nullptr, 0);
  if (name == "backup_type") options.backup_type = static_cast<BackupType>(value);
  if (name == "follow_links") options.follow_links = static_cast<FollowLinks>(value);
  if (name == "prompt_mode") options.prompt_mode = static_cast<PromptMode>(value);
  if (name == "sparse_mode") options.sparse_mode = static_cast<SparseMode>(value);
  if (name == "mode") options.mode = value;
}

}  // namespace

int main(int argc, char** argv) {
  begin_program("copy");
  copy_options options;
  NameTable created = new_dest_table(), sources = new_source_table();
  int i = 1;
  for (; std::string(argv[i]) != "--"; ++i) {
    if (std::string(argv[i]) == "tables") {
      options.dest_table = &created;
      options.source_table = &sources;
    } else {
      set(options, argv[i]);
    }
  }
  // Made once for all pairs: `keep_links -- f d/1 hard d/2` can link `d/2` to `d/1` only if the
  // first copy is remembered.
  new_link_table();
  bool success = true;
  for (++i; i + 1 < argc; i += 2) {
    bool into_itself, renamed;
    // A failed pair makes the exit status 1, but the pairs after it are still tried.
    success &= copy(argv[i], argv[i + 1], false, options, into_itself, &renamed);
    if (into_itself) std::puts("into itself");
    if (renamed) std::puts("renamed");
  }
  return success ? 0 : 1;
}
