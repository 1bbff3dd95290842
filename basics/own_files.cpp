#include "basics/own_files.h"

#include <cinttypes>
#include <cstdio>
#include <filesystem>
#include <fstream>

namespace {

/// The program or library that holds this code. Not by `dladdr`, which answers with the name that
/// it was loaded by: that may be relative to a working directory of long ago.
std::filesystem::path OwnBinary() {
  const auto here = reinterpret_cast<uintptr_t>(&OwnFile);
  std::ifstream maps("/proc/self/maps");
  for (std::string line; std::getline(maps, line);) {
    uintptr_t begin = 0, end = 0;
    std::sscanf(line.c_str(), "%" SCNxPTR "-%" SCNxPTR, &begin, &end);
    if (begin <= here && here < end) return line.substr(std::min(line.find('/'), line.size()));
  }
  return {};
}

}  // namespace

std::string OwnFile(std::string_view path) {
  // Beside bin/ and lib/.
  static const std::filesystem::path root = OwnBinary().parent_path().parent_path();
  return root / path;
}
