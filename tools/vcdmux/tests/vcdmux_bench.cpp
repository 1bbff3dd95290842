// A film of 1 GB becomes a Video CD's file, beside `cat` with the same film and sound, in memory.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <random>
#include <string>

#include "basics/own_files.h"

using namespace std::string_literals;

namespace {

double Milliseconds(const std::string& folder, const std::string& command) {
  double best = 1e9;
  for (int i = 0; i < 5; ++i) {
    const auto start = std::chrono::steady_clock::now();
    if (std::system(("cd " + folder + " && " + command + " >/dev/null 2>&1").c_str()) != 0)
      return -1;
    best = std::min(
        best, std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start)
                  .count());
    std::remove((folder + "/out").c_str());
  }
  return best;
}

}  // namespace

int main() {
  std::string folder = "/dev/shm/vcdmux-XXXXXX";
  if (!mkdtemp(folder.data())) return 1;
  // Pictures as large as on a Video CD; random bytes without a start code.
  std::minstd_rand random;
  std::string picture = "\0\0\1\0\0\x08"s;
  while (picture.size() < 5760) picture += static_cast<char>(random() % 255 + 1);
  std::ofstream film(folder + "/film", std::ios::binary);
  film << "\0\0\1\xb3\x16\x01\x20\x13\xb4\0\x20\xa0"s;
  for (size_t size = 0; size < 1 << 30; size += picture.size()) film << picture;
  film.close();
  std::ofstream(folder + "/sound", std::ios::binary)
      << "\xff\xfd\xb0\0"s << std::string(200 << 20, 'x');

  const double bare = Milliseconds(folder, "cat film sound > out; :");
  const double ours = Milliseconds(folder, "'" + OwnFile("bin/vcdmux") + "' film sound out");
  (void)!std::system(("rm -r " + folder).c_str());
  std::printf("%-28s %9.2f ms    cat              %9.2f   ratio %5.2f   goal <= 3.00\n",
              "vcdmux, 1 GB of film", ours, bare, ours / bare);
}
