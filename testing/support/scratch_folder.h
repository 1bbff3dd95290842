/*
 * Makes a uniquely named folder among the system's temporary files, writes and reads whole files
 * in it by name, and removes it with all its content at the end.
 */
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <string>

namespace house {

/// A new folder for one test, which is removed with the object.
class ScratchFolder {
 public:
  ScratchFolder() {
    std::string name = std::filesystem::temp_directory_path() / "house-XXXXXX";
    if (!mkdtemp(name.data())) throw std::runtime_error("No scratch folder can be made.");
    path_ = name;
  }
  ~ScratchFolder() {
    std::error_code ignored;
    // With the error code, a file system error doesn't throw, which would end the program from
    // within a destructor.
    std::filesystem::remove_all(path_, ignored);
  }
  ScratchFolder(const ScratchFolder&) = delete;
  ScratchFolder& operator=(const ScratchFolder&) = delete;

  std::string path() const { return path_; }
  std::string path(const std::string& name) const { return path_ / name; }

  /// Answers the new file's path.
  std::string write(const std::string& name, const std::string& content) const {
    std::ofstream(path(name), std::ios::binary) << content;
    return path(name);
  }
  std::string read(const std::string& name) const {
    std::ostringstream content;
    // A missing or empty file gives an empty string.
    content << std::ifstream(path(name), std::ios::binary).rdbuf();
    return content.str();
  }

 private:
  std::filesystem::path path_;
};

}  // namespace house
