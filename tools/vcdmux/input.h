#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <span>
#include <string>

/// A file that is read from front to back. Whatever fails ends the program.
class Input {
 public:
  /// `complaint` stands before the reason when the file can't be opened.
  Input(const char* path, const char* complaint);

  /// Answers how many bytes there were: fewer than asked for only at the end of the file.
  size_t read(std::span<uint8_t> bytes);
  void rewind();

  const char* path() const { return path_.c_str(); }

 private:
  struct Closer {
    void operator()(std::FILE* file) const { std::fclose(file); }
  };
  const std::string path_;
  std::unique_ptr<std::FILE, Closer> file_;
};
