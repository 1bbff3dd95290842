#pragma once

#include <gtest/gtest.h>

#include <initializer_list>
#include <string>

#include "support/command.h"
#include "support/scratch_folder.h"

/// A folder in which lines of shell text use `install` and `copy-driver`.
class WorkFolder : public house::ScratchFolder {
 public:
  /// Nobody can remove a folder in which something is mounted, and nobody but root what is in a
  /// closed one.
  ~WorkFolder() {
    house::Run("cd " + path() + R"(
      for place in $(cut -d ' ' -f 2 /proc/mounts | grep "^$PWD/"); do umount -l $place; done
      chmod -R u+rwx .)");
  }

  /// What the line and its programs print, and the last exit status.
  std::string operator()(const std::string& line) const {
    return house::Run("cd " + path() + R"(
      export PATH="$HOUSE_BUILD/system/bin:$HOUSE_BUILD/tests:$PATH"
      preloaded() {
        LD_LIBRARY_PATH=$HOUSE_BUILD/tests LD_PRELOAD=libinstall-preloaded.so \
          ASAN_OPTIONS=verify_asan_link_order=0 "$@"
      }
      # Root's rights to any file are gone, the user is the same.
      powerless() { setpriv --inh-caps=-all --bounding-set=-all -- "$@"; }
      umask 022
      )" + line + "\necho \"= $?\"")
        .output;
  }
};

/// Only root has files of other users.
inline bool CanGiveFilesAway() { return WorkFolder()("chown 1:2 .") == "= 0\n"; }

/// A line, and what it prints.
struct Case {
  const char* line;
  const char* output;
};

/// Each case has a folder of its own, where `setup` came first.
inline void CheckAfter(const std::string& setup, std::initializer_list<Case> cases) {
  for (const Case& one : cases) {
    const WorkFolder run;
    run(setup);
    EXPECT_EQ(run(one.line), one.output) << one.line;
  }
}
