/*
 * Gives a test a freshly made directory below the system's temporary path, with helpers that write
 * and read whole files in it.
 */
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

/// A directory of a test's own, gone with everything in it at the end.
class TEST_DIRECTORY {
 public:
  TEST_DIRECTORY() {
    // mkdtemp replaces the six X in place, so it needs a writable string.
    std::string name = std::filesystem::temp_directory_path() / "engine-test-XXXXXX";
    path_ = mkdtemp(name.data());
  }
  ~TEST_DIRECTORY() { std::filesystem::remove_all(path_); }
  TEST_DIRECTORY(const TEST_DIRECTORY&) = delete;
  TEST_DIRECTORY& operator=(const TEST_DIRECTORY&) = delete;

  std::string path(const std::string& name = "") const { return path_ / name; }

  std::string write(const std::string& name, const std::string& content) const {
    // The temporary stream closes at the end of this statement, so the content is written out
    // before the path is returned.
    std::ofstream(path(name), std::ios::binary) << content;
    return path(name);
  }
  std::string read(const std::string& name) const {
    std::ostringstream content;
    content << std::ifstream(path(name), std::ios::binary).rdbuf();
    return content.str();
  }

 private:
  std::filesystem::path path_;
};
