// What the copy engine adds to reading and writing: it should be nothing.

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <functional>
#include <vector>

#include "support/scratch_folder.h"
#include "system/install/copy.h"

namespace {

// Times a 64 MB copy made by copy() against a plain read and write loop, and prints both with
// their ratio. Each side keeps its fastest turn, and main() removes the destination after each
// copy, so each run creates its file anew.
constexpr size_t BLOCK = 4096, MEGABYTES = 64;
constexpr int TURNS = 15;

void copy_bare(const std::string& from, const std::string& to) {
  const int source = open(from.c_str(), O_RDONLY);
  const int destination = open(to.c_str(), O_WRONLY | O_CREAT, 0600);
  std::vector<char> block(BLOCK);
  for (ssize_t size; (size = read(source, block.data(), block.size())) > 0;) {
    if (write(destination, block.data(), size) != size) std::perror("write");
  }
  close(source);
  close(destination);
}

double seconds(const std::function<void()>& job) {
  const auto start = std::chrono::steady_clock::now();
  job();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

}  // namespace

int main() {
  const house::ScratchFolder scratch;
  const std::string from = scratch.write("from", std::string(MEGABYTES << 20, 'x'));
  const std::string to = scratch.path("to");
  new_link_table();
  // A real run takes far less than 1e9 seconds, so the first turn replaces both.
  double ours = 1e9, bare = 1e9;
  for (int turn = 0; turn < TURNS; ++turn) {
    // The minimum drops turns that other work on the machine slowed down, and taking turns gives
    // both sides like conditions.
    bare = std::min(bare, seconds([&] { copy_bare(from, to); }));
    unlink(to.c_str());
    bool into_itself;
    ours = std::min(ours, seconds([&] { copy(from, to, false, {}, into_itself); }));
    unlink(to.c_str());
  }
  std::printf("%-28s %9.2f ms         bare %9.2f   ratio %5.2f   goal <= 1.10\n", "install, 64 MB",
              1000 * ours, 1000 * bare, ours / bare);
}
