#pragma once

#include <cstdint>
#include <string>
#include <vector>

/// What a block holds or goes through. A cell of the map shows the first of its blocks' marks.
enum class Mark : uint8_t { READING, WRITING, SUPER_BLOCK, BITMAP, INODES, BAD, DATA, FREE };

/// How the user sees the work.
class Display {
 public:
  virtual ~Display() = default;

  /// What happens now; the next line may take its place.
  virtual void progress(const std::string& line) = 0;
  /// What the user must not miss.
  virtual void warn(const std::string& line) = 0;
  /// Up to four lines.
  virtual void table(const std::string& title, const std::vector<std::string>& lines) = 0;

  virtual void mark(int /*block*/, Mark) {}
  /// Brings the map up to date.
  virtual void draw() {}
  /// Throws when a signal wants the program to end: for work that may be cut off here.
  virtual void attend() {}
};

/// printf into a string.
[[gnu::format(printf, 1, 2)]] std::string text_of(const char* format, ...);
