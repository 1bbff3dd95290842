/*
 * Wraps a stdio file so that errors in opening, reading and seeking go to `fail`, and callers have
 * only the short count at the file's end to handle.
 */
#include "tools/vcdmux/input.h"

#include "tools/common/program.h"

Input::Input(const char* path, const char* complaint) : path_(path), file_(std::fopen(path, "rb")) {
  if (!file_) fail("%s: %m\n", complaint);
}

size_t Input::read(std::span<uint8_t> bytes) {
  const size_t count = std::fread(bytes.data(), 1, bytes.size(), file_.get());
  if (count < bytes.size() && std::ferror(file_.get())) fail("Error reading %s\n", path());
  return count;
}

void Input::rewind() {
  if (std::fseek(file_.get(), 0, SEEK_SET) != 0) fail("Error reading %s\n", path());
}
