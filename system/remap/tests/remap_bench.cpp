// Overlayer on an image that lies in pieces of 64 KB all over its device, against copying as many
// bytes in order.

#include <fcntl.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "system/remap/relocation.h"
#include "system/remap/tests/layout.h"

namespace {

constexpr size_t SIZE = 256 << 20, STEP = 1 << 20;

struct CountingFile : File {
  using File::File;
  void read(uint64_t offset, std::span<std::byte> bytes) override {
    File::read(offset, bytes);
    count += bytes.size();
  }
  void write(uint64_t offset, std::span<const std::byte> bytes) override {
    File::write(offset, bytes);
    count += bytes.size();
  }
  size_t count = 0;
};

template <typename Work>
double Milliseconds(const Work& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start)
      .count();
}

}  // namespace

int main() {
  std::string folder = std::filesystem::temp_directory_path() / "remap-XXXXXX";
  if (!mkdtemp(folder.data())) return 1;
  std::string layout(SIZE, '\0'), image(SIZE, '\0');
  std::mt19937 random(1);
  MakeLayout(random, 4096, 16, 0.8, layout, image);

  double bare = 1e9, ours = 1e9;
  bool right = true;
  {
    CountingFile device("creating", (folder + "/device").c_str(), O_RDWR | O_CREAT, 0600);
    File copy("creating", (folder + "/copy").c_str(), O_RDWR | O_CREAT, 0600);
    const auto write = [](File& file, const std::string& content) {
      file.write(0, std::as_bytes(std::span(content)));
      file.sync();
      posix_fadvise(file.descriptor(), 0, 0, POSIX_FADV_DONTNEED);
    };
    std::FILE* const nowhere = std::fopen("/dev/null", "w");
    std::vector<std::byte> bytes(STEP), whole(SIZE);
    for (int turn = 0; turn < 3; ++turn) {
      write(device, layout);
      device.count = 0;
      ours = std::min(ours, Milliseconds([&] { relocate(device, nowhere); }));
      const size_t volume = device.count;
      device.read(0, whole);
      right &= std::memcmp(whole.data(), image.data(), SIZE) == 0;
      write(copy, image);
      bare = std::min(bare, Milliseconds([&] {
                        for (size_t at = 0; at < volume / 2; at += STEP) {
                          copy.read(at % SIZE, bytes);
                          device.write(at % SIZE, bytes);
                          if (at % SIZE == 0) device.sync();
                        }
                        device.sync();
                      }));
    }
    std::fclose(nowhere);
  }
  std::filesystem::remove_all(folder);
  if (!right) return 1;
  std::printf("%-28s %9.2f ms    a copy          %9.2f   ratio %5.2f\n",
              "Overlayer, 256 MB in pieces", ours, bare, ours / bare);
}
