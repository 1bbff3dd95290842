// Moving a folder of small files to another disk, against copying it and waiting for the disk.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "basics/own_files.h"
#include "support/scratch_folder.h"

namespace {

constexpr int FILES = 3000, TURNS = 3;

double Milliseconds(const std::string& line) {
  const auto start = std::chrono::steady_clock::now();
  // Far longer than a real run, so a failed command loses against real times in the `min` below.
  if (std::system(line.c_str()) != 0) return 1e9;
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start)
      .count();
}

}  // namespace

int main() {
  const house::ScratchFolder disk;
  std::string memory = "/dev/shm/treemove-XXXXXX";
  // `mkdtemp` writes the name into the string itself, which is why `memory` isn't const.
  if (!mkdtemp(memory.data())) return 1;
  const std::string from = memory + "/from", copy = disk.path("copy"), moved = disk.path("moved");
  double bare = 1e9, ours = 1e9;
  for (int turn = 0; turn < TURNS; ++turn) {
    std::filesystem::create_directory(from);
    for (int i = 0; i < FILES; ++i)
      std::ofstream(from + '/' + std::to_string(i)) << std::string(2000, 'x');
    // `cp` alone may leave the data in memory. With `sync -f` it waits for the disk, too, as
    // treemove does with its flushes.
    bare = std::min(bare, Milliseconds("cp -a " + from + ' ' + copy + " && sync -f " + copy));
    ours = std::min(ours, Milliseconds("'" + OwnFile("bin/treemove") + "' " + from + ' ' + moved));
    // treemove has taken `from` away by now, which is no error for `remove_all`. The next turn
    // makes it anew.
    for (const std::string& folder : {from, copy, moved}) std::filesystem::remove_all(folder);
  }
  std::filesystem::remove_all(memory);
  std::printf("%-28s %9.2f ms         copy %9.2f   ratio %5.2f   goal <= 6.00\n",
              "treemove, 3000 files", ours, bare, ours / bare);
}
