/*
 * Keeps the voices in memory and their files in step. Beside the voices stands a second copy with
 * the bytes that count as saved, and for each slot the path of its file. Loading and saving bring
 * both up to date, and any difference between the copies means unsaved voices. Loading makes its
 * checks and reads into a buffer before it touches a slot. Saving and the rescue at the program's
 * end both write through ReplaceFile.
 */
#include "tools/opvoicer/library.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string_view>

#include "basics/safe_file.h"

namespace {

std::string_view Bytes(const PackedVoice* voices, size_t count) {
  return {reinterpret_cast<const char*>(voices), count * sizeof(PackedVoice)};
}

/// The same for all names of a file.
std::string WholePath(const std::string& path) {
  std::error_code error;
  return std::filesystem::weakly_canonical(path, error);
}

/// False when the file could not even be begun.
bool FailedWhileWriting(std::error_code error) {
  // EDQUOT, a used-up quota, has no name in std::errc, so its number is compared.
  return error == std::errc::no_space_on_device || error == std::errc::io_error ||
         error == std::errc::file_too_large || error == std::errc::broken_pipe ||
         error.value() == EDQUOT;
}

class File {
 public:
  /// Doesn't wait for somebody at the other end of a pipe.
  explicit File(const std::string& path)
      : descriptor_(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)) {}
  ~File() {
    if (descriptor_ >= 0) close(descriptor_);
  }
  File(const File&) = delete;
  File& operator=(const File&) = delete;

  bool is_open() const { return descriptor_ >= 0; }
  /// -1 when it has none.
  off_t Length() const {
    struct stat status;
    if (fstat(descriptor_, &status) != 0) return -1;
    if (S_ISREG(status.st_mode)) return status.st_size;
    // fstat has succeeded, so errno must be set by hand; Load prints it.
    errno = S_ISDIR(status.st_mode) ? EISDIR : ESPIPE;
    return -1;
  }
  /// The whole file; an error's number in `errno` when that isn't as long.
  bool Read(std::string& content) const {
    for (size_t done = 0; done < content.size();) {
      const ssize_t size = pread(descriptor_, &content[done], content.size() - done, done);
      // The file ended before the length that was asked for, which pread reports without an error
      // number.
      if (size == 0) errno = EIO;
      if (size <= 0) return false;
      done += size;
    }
    return true;
  }

 private:
  const int descriptor_;
};

}  // namespace

int Library::Load(const std::string& path) {
  const auto fail = [&](const char* what) {
    // Taken first, as printing may change errno.
    const int error = errno;
    console_.Print(" Load - Error %s file '%s':\n", what, ShortPath(path).c_str());
    console_.Print(" '%s'!\n", std::strerror(error));
    console_.PressAnyKey();
    return -1;
  };
  const File file(path);
  if (!file.is_open()) return fail("opening");
  const off_t length = file.Length();
  if (length < 0) return fail("reading");
  if (length > static_cast<off_t>((VoiceData.size() - Voice_Cursor) * sizeof(PackedVoice))) {
    console_.Print(" File '%s' is too big to load%s\n", ShortPath(path).c_str(),
                   Voice_Cursor > 0 ? " at this position" : "");
    console_.PressAnyKey();
    return -1;
  }
  std::string content(length, '\0');
  if (!file.Read(content)) return fail("reading");
  // Both copies get the bytes, so that whole voices count as saved. Behind a part of a voice, each
  // copy keeps its own former bytes.
  for (std::vector<PackedVoice>* slots : {&VoiceData, &on_disk_}) {
    std::memcpy(slots->data() + Voice_Cursor, content.data(), content.size());
  }
  // Rounded up: 260 bytes, two voices of 128 and a part, cover (260 + 127) / 128 = 3 slots.
  const int slots = (length + sizeof(PackedVoice) - 1) / sizeof(PackedVoice);
  std::fill_n(files_.begin() + Voice_Cursor, slots, WholePath(path));
  return slots;
}

bool Library::Save(int first, int last) {
  const size_t count = last - first + 1;
  if (const auto error = ReplaceFile(FNameBuff, Bytes(&VoiceData[first], count))) {
    console_.Print("Save - Error %s file '%s':\n",
                   FailedWhileWriting(error) ? "writing" : "opening", ShortPath(FNameBuff).c_str());
    console_.Print(" '%s'!\n", error.message().c_str());
    console_.PressAnyKey();
    return false;
  }
  const std::string file = WholePath(FNameBuff);
  // Other slots whose voices were in the replaced file become unsaved, unless they hold InitVoice.
  // This must come before the new bytes are noted, or the slots just saved could be reset too.
  for (size_t i = 0; i < files_.size(); ++i) {
    if (files_[i] == file) on_disk_[i] = InitVoice;  // It was in the file that is replaced.
  }
  std::copy_n(&VoiceData[first], count, &on_disk_[first]);
  std::fill_n(&files_[first], count, file);
  return true;
}

std::string Library::Rescue() const {
  // Initial voices at the end are left out, down to one slot; those between other voices stay, so
  // that the positions are kept.
  size_t used = VoiceData.size();
  while (used > 1 && VoiceData[used - 1] == InitVoice) --used;

  const char* home = std::getenv("HOME");
  for (const std::string folder : {home ? home : ".", ".", "/tmp"}) {
    // Several programs may end at once, with the windows of one desktop.
    std::string path;
    int descriptor = -1;
    for (int number = 1; descriptor < 0; ++number) {
      path = folder + "/opvoicer-unsaved-" + std::to_string(number);
      // O_EXCL reserves the name for this program: one that exists leads to the next number, any
      // other error to the next folder.
      descriptor = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
      if (descriptor < 0 && errno != EEXIST) break;
    }
    if (descriptor < 0) continue;
    close(descriptor);
    if (!ReplaceFile(path, Bytes(VoiceData.data(), used))) return path;
    // Removes the file that only reserved the name.
    unlink(path.c_str());
  }
  return "";
}
