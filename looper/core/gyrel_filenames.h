// The library's files by their names: a loop or scene is named after the digest of its content.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct hash_hd_st;

using Digest = std::array<uint8_t, 16>;

/// MD5 of any number of pieces.
class DigestMaker {
 public:
  DigestMaker();
  ~DigestMaker();
  DigestMaker(const DigestMaker&) = delete;
  DigestMaker& operator=(const DigestMaker&) = delete;

  void Add(const void* data, size_t size);
  /// Once, at the end.
  Digest Get();

 private:
  hash_hd_st* hash_;
};

/// 32 hexadecimal digits.
std::string GetHashText(const Digest& digest);
/// Nothing for any other text.
std::optional<Digest> ReadHashText(std::string_view text);

/// "base-hash" or "base-hash-name": a file's path without its extension.
struct SavedName {
  std::string base;  ///< the folder, "/", and "loop" or "scene"
  std::string hash;  ///< see GetHashText
  std::string name;  ///< empty when the user gave none

  std::string GetFilename() const { return base + "-" + hash + (name.empty() ? "" : "-" + name); }
};

/// Nothing, and a message, when the digest is missing.
std::optional<SavedName> SplitFilename(const std::string& base, const std::string& filename);
/// Whether files can have this name in theirs. Else it prints why.
bool IsNameAllowed(const std::string& name);

/// The paths that begin and end so, in alphabetical order and without the end.
std::vector<std::string> ListFiles(const std::string& begin, std::string_view end);

/// Removes what killed programs have left half written. What is still being written stays.
void RemoveRemains(const std::string& folder);

struct FoundFile {
  std::string filename;  ///< without the extension
  size_t extension;      ///< its number among those asked for
};
/// The first one of `extensions` (without the dot) that exists for this filename. Without any, the
/// first one that has the same digest and another name.
std::optional<FoundFile> FindFile(const std::string& base, const std::string& filename,
                                  std::span<const char* const> extensions);

/// For reading, and a plain file, so that opening and reading never wait for another program.
class InputFile {
 public:
  explicit InputFile(const std::string& path);
  ~InputFile();
  InputFile(const InputFile&) = delete;
  InputFile& operator=(const InputFile&) = delete;

  /// -1 when there is no such file.
  int descriptor() const { return descriptor_; }

 private:
  int descriptor_;
};
