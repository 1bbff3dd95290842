/*
 * Builds and takes apart file names of the form base-DIGEST-name, and lists, finds and opens files
 * by them. SplitFilename relies on ReadHashText to tell a proper name, and FindFile uses both to
 * look for the same digest under another name. ListFiles does the directory scan for FindFile and
 * RemoveRemains. Failures come back as empty results or a descriptor of -1, not as exceptions of
 * their own.
 */
#include "looper/core/gyrel_filenames.h"

#include <fcntl.h>
#include <gnutls/crypto.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <filesystem>
#include <system_error>
#include <utility>

#include "basics/number_text.h"

DigestMaker::DigestMaker() { gnutls_hash_init(&hash_, GNUTLS_DIG_MD5); }

DigestMaker::~DigestMaker() {
  if (hash_) gnutls_hash_deinit(hash_, nullptr);
}

void DigestMaker::Add(const void* data, size_t size) { gnutls_hash(hash_, data, size); }

// Closing the handle is what yields the digest. The member becomes null, so that the destructor
// doesn't close it a second time.
Digest DigestMaker::Get() {
  Digest digest;
  gnutls_hash_deinit(std::exchange(hash_, nullptr), digest.data());
  return digest;
}

std::string GetHashText(const Digest& digest) {
  constexpr std::string_view kDigits = "0123456789ABCDEF";
  std::string text;
  for (const uint8_t byte : digest) text += {kDigits[byte >> 4], kDigits[byte & 15]};
  return text;
}

std::optional<Digest> ReadHashText(std::string_view text) {
  Digest digest;
  if (text.size() != 2 * digest.size()) return {};
  for (size_t i = 0; i < digest.size(); ++i) {
    const char* const end = text.data() + 2 * i + 2;
    // Both characters must be digits: in "4G" reading stops behind the 4, short of end. Small
    // letters are accepted too.
    if (std::from_chars(end - 2, end, digest[i], 16).ptr != end) return {};
  }
  return digest;
}

std::optional<SavedName> SplitFilename(const std::string& base, const std::string& filename) {
  if (filename.size() <= base.size() || !filename.starts_with(base)) {
    std::printf("SAVEABLE: Invalid filename for extracting hash/name: '%s'\n", filename.c_str());
    return {};
  }
  // Only the first hyphen behind the digest separates, so "loop-DIGEST-a-b" has the name "a-b".
  // Without one, end is the length of the filename and the name stays empty.
  const size_t begin = base.size() + 1, end = std::min(filename.find('-', begin), filename.size());
  SavedName parts{base, filename.substr(begin, end - begin), {}};
  if (filename[base.size()] != '-' || !ReadHashText(parts.hash)) {
    std::printf("SAVEABLE: Invalid hash within filename: '%s'\n", filename.c_str());
    return {};
  }
  if (end < filename.size()) parts.name = filename.substr(end + 1);
  return parts;
}

bool IsNameAllowed(const std::string& name) {
  // A file's name has 255 bytes. Digest, extensions, and what is put behind them while a file is
  // written take up to 60.
  constexpr size_t kMaxLength = 195;
  if (name.size() <= kMaxLength && name.find('/') == name.npos) return true;
  std::printf("SAVEABLE: Can't rename to '%s'- too long, or has a '/'.\n", name.c_str());
  return false;
}

std::vector<std::string> ListFiles(const std::string& begin, std::string_view end) {
  std::vector<std::string> files;
  // Without a "/" rfind gives npos, and adding 1 wraps it to 0: the folder is empty then, and the
  // whole text is the prefix.
  const size_t name = begin.rfind('/') + 1;
  const std::string folder = begin.substr(0, name), prefix = begin.substr(name);
  std::error_code error;
  for (std::filesystem::directory_iterator entry(folder, error), last; !error && entry != last;
       entry.increment(error)) {
    const std::string file = entry->path().filename().string();
    // The sum of both lengths keeps the beginning and the end from sharing characters.
    if (file.size() >= prefix.size() + end.size() && file.starts_with(prefix) &&
        file.ends_with(end))
      files.push_back(folder + file.substr(0, file.size() - end.size()));
  }
  std::sort(files.begin(), files.end());
  return files;
}

void RemoveRemains(const std::string& folder) {
  for (const std::string& begin : {folder + "/loop-", folder + "/scene-"}) {
    for (const std::string& file : ListFiles(begin, "")) {
      // FileReplacement puts ".new" and a number behind a name, and keeps a lock on its file.
      const size_t mark = file.rfind(".new");
      if (mark == file.npos || !ReadNumber<int>(file.substr(mark + 4)) ||
          !ReadHashText(file.substr(begin.size(), 32)))
        continue;
      // A file that couldn't be opened has the descriptor -1, so flock fails and it stays.
      // Otherwise the lock is held until after unlink.
      const InputFile remains(file);
      if (flock(remains.descriptor(), LOCK_EX | LOCK_NB) == 0) unlink(file.c_str());
    }
  }
}

std::optional<FoundFile> FindFile(const std::string& base, const std::string& filename,
                                  std::span<const char* const> extensions) {
  std::error_code ignored;
  for (size_t i = 0; i < extensions.size(); ++i) {
    if (std::filesystem::is_regular_file(filename + "." + extensions[i], ignored))
      return {{filename, i}};
  }
  std::optional<SavedName> parts = SplitFilename(base, filename);
  if (!parts) return {};
  // With the name cleared, ListFiles finds this digest under whatever name it has now.
  parts->name.clear();
  const std::string unnamed = parts->GetFilename();
  for (size_t i = 0; i < extensions.size(); ++i) {
    for (std::string& found : ListFiles(unnamed, std::string(".") + extensions[i])) {
      // Behind the digest comes either the extension or a hyphen and a name; anything else is
      // another file.
      if (found.size() == unnamed.size() || found[unnamed.size()] == '-')
        return {{std::move(found), i}};
    }
  }
  return {};
}

// O_NONBLOCK keeps open from waiting for the other end of a pipe. What turns out not to be a plain
// file is closed again.
InputFile::InputFile(const std::string& path)
    : descriptor_(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC)) {
  struct stat status;
  if (descriptor_ < 0 || (fstat(descriptor_, &status) == 0 && S_ISREG(status.st_mode))) return;
  close(std::exchange(descriptor_, -1));
}

InputFile::~InputFile() {
  if (descriptor_ >= 0) close(descriptor_);
}
