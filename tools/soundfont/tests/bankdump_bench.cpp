// A SoundFont with 1 GB of samples against the same one without: only its tables are read.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "basics/own_files.h"

namespace {

// Appends only the header: the id and the size's four bytes as they lie in memory, which gives
// RIFF's little-endian order on a little-endian machine. The caller writes the content.
std::string Chunk(const std::string& id, uint32_t size) {
  return id + std::string(reinterpret_cast<const char*>(&size), 4);
}

void WriteFont(const std::string& path, uint32_t sample_bytes) {
  constexpr uint32_t PRESETS = 10000;
  std::ofstream file(path, std::ios::binary);
  file << Chunk("RIFF", sample_bytes + 36 + PRESETS * 38) << "sfbk"
       << Chunk("LIST", 12 + sample_bytes) << "sdta" << Chunk("smpl", sample_bytes);
  // The next write lands behind the gap, which reads as zeros and need not take room on the disk
  // where the file system stores holes.
  file.seekp(sample_bytes, std::ios::cur);  // a hole
  // 12 is the four letters "pdta" and the eight bytes of the header of "phdr"; each preset takes
  // 38 bytes.
  file << Chunk("LIST", 12 + PRESETS * 38) << "pdta" << Chunk("phdr", PRESETS * 38)
       << std::string(PRESETS * 38, 'x');
}

// The shortest of 20 runs counts, since other load can only make a run longer. Starting the shell
// and the program is part of the time. One failed run gives -1.
double Milliseconds(const std::string& font) {
  double best = 1e9;
  for (int i = 0; i < 20; ++i) {
    const auto start = std::chrono::steady_clock::now();
    if (std::system(("'" + OwnFile("bin/Bankdump") + "' " + font + " >/dev/null 2>&1").c_str()) !=
        0)
      return -1;
    best = std::min(
        best, std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start)
                  .count());
  }
  return best;
}

}  // namespace

int main() {
  std::string folder = std::filesystem::temp_directory_path() / "bankdump-XXXXXX";
  // mkdtemp() puts the folder's real name in place of the X's, so it needs the string's own
  // characters.
  if (!mkdtemp(folder.data())) return 1;
  WriteFont(folder + "/small.sf2", 0);
  WriteFont(folder + "/large.sf2", 1 << 30);
  const double bare = Milliseconds(folder + "/small.sf2");
  const double ours = Milliseconds(folder + "/large.sf2");
  std::filesystem::remove_all(folder);
  std::printf("%-28s %9.2f ms    without samples %9.2f   ratio %5.2f   goal <= 1.50\n",
              "Bankdump, 1 GB of samples", ours, bare, ours / bare);
}
