#include "system/treemove/other_disk.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/statvfs.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <clocale>
#include <csignal>
#include <cstdio>
#include <deque>
#include <vector>

#include "system/install/copy.h"
#include "system/tillbox/io.h"
#include "system/tillbox/message.h"
#include "system/tillbox/names.h"
#include "system/treemove/attributes.h"
#include "system/treemove/messages.h"
#include "system/treemove/signal_delay.h"
#include "system/treemove/workshop.h"

namespace {

// What shares its flushes: each file counts for some bytes more than it has.
constexpr off_t MOST_BYTES = 256 << 20, BYTES_PER_FILE = 1 << 20;
constexpr fsfilcnt_t MOST_FILES = 2 * MOST_BYTES / BYTES_PER_FILE;  ///< with their workshops

struct File {
  std::string path, destination;
  struct stat status;  ///< from before it was copied
  std::string copy;    ///< in a workshop
  struct stat copied = {};
};

// All on one disk. Signal handlers read both lists: they change only while signals wait.
std::deque<Workshop> workshops;
std::vector<File> files;
off_t bytes = 0;

void remove_copies(int signal) {
  remove_unfinished_copy();
  for (const File& file : files) unlink(file.copy.c_str());
  for (Workshop& workshop : workshops) workshop.leave();
  raise(signal);
}

/// Whether somebody has the file open to write on: then it gets no lease.
bool is_written(const std::string& path) {
  const int descriptor = open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
  fcntl(descriptor, F_SETSIG, SIGURG);  // which is ignored, should somebody open it just now
  bool is_refused = fcntl(descriptor, F_SETLEASE, F_RDLCK) != 0 && errno == EAGAIN;
  struct statfs disk;
  // Servers refuse it for reasons of their own.
  if (is_refused && fstatfs(descriptor, &disk) == 0)
    is_refused = disk.f_type != NFS_SUPER_MAGIC && disk.f_type != CIFS_SUPER_MAGIC &&
                 disk.f_type != SMB2_SUPER_MAGIC;
  close(descriptor);
  return is_refused;
}

bool is_unchanged(const struct stat& before, const struct stat& now) {
  return now.st_size == before.st_size && now.st_mtim.tv_sec == before.st_mtim.tv_sec &&
         now.st_mtim.tv_nsec == before.st_mtim.tv_nsec;
}

/// Whether a file can go when it is copied. What was or will be written meanwhile would be lost.
bool may_go(const std::string& path, const struct stat& before) {
  struct stat now;
  if (lstat(path.c_str(), &now) != 0 || access(directory_name(path).c_str(), W_OK) != 0) {
    report("Could not remove %s: %s\n", path, errno);
    return false;
  }
  if (is_unchanged(before, now) && !(S_ISREG(now.st_mode) && is_written(path))) return true;
  std::fprintf(stderr, "Could not move %s: somebody writes to it\n", path.c_str());
  failed = true;
  return false;
}

/// Answers an error, or 0 when the disk has all that it was given.
int flush() {
  // It was opened before the first copy: a flush tells only of errors since.
  const Workshop& first = workshops.front();
  struct stat opened, there;
  if (fstat(first.descriptor(), &opened) != 0 || syncfs(first.descriptor()) != 0 ||
      lstat(first.folder().c_str(), &there) != 0)
    return errno;
  return opened.st_dev == there.st_dev ? 0 : ESTALE;  // a stick was pulled out, and put in again
}

/// Whether another copy may wait for the same flush.
bool can_join(const std::string& destination, off_t size) {
  struct stat folder, first;
  struct statvfs disk;
  const std::string path = directory_name(destination);
  // Each workshop keeps a descriptor, and the walk through the tree needs some, too.
  if (workshops.size() >= static_cast<size_t>(sysconf(_SC_OPEN_MAX)) / 4 ||
      stat(path.c_str(), &folder) != 0 || fstat(workshops.front().descriptor(), &first) != 0 ||
      folder.st_dev != first.st_dev)
    return false;
  // Where the sources are on the same disk, by another mount, they make room when they go. So do
  // the workshops, where the number of files is limited.
  return statvfs(path.c_str(), &disk) == 0 && (disk.f_files == 0 || disk.f_favail > MOST_FILES) &&
         static_cast<off_t>(disk.f_bavail * disk.f_frsize) > size + BYTES_PER_FILE;
}

/// A run that was killed has left copies. One whose source is gone may be all that is left of it.
void remove_leftovers(const std::string& workshop, const std::string& source_folder) {
  for (const std::string& name : read_directory(workshop).value_or(std::vector<std::string>())) {
    if (name.starts_with(UNFINISHED_COPY) || exists(join_names(source_folder, name)))
      std::remove(join_names(workshop, name).c_str());
  }
}

/// Puts the file on the list, with a place for its copy. Answers an error, or 0.
int find_place(File file) {
  const SignalDelay delay;
  const std::string source_folder = directory_name(file.path);
  const std::string folder = workshop_folder(source_folder, file.destination);
  const bool is_taken = exists(file.destination);
  if (std::ranges::find(workshops, folder, &Workshop::folder) == workshops.end()) {
    if (const int error = workshops.emplace_back(folder).enter(!is_taken)) {
      workshops.pop_back();
      return is_taken ? EEXIST : error;
    }
    remove_leftovers(folder, source_folder);
  }
  file.copy = join_names(folder, last_component(file.path));
  // Where case doesn't count, another file of this folder may have the name.
  if (is_taken || exists(file.copy)) return EEXIST;
  if (errno != ENOENT) return errno;
  files.push_back(std::move(file));
  return 0;
}

bool make_copy(File& file) {
  copy_options options;
  options.keep_context = true;
  bool into_itself;
  if (!copy(file.path, file.copy, true, options, into_itself)) return false;
  keep_attributes(file.path, file.status, file.copy, file.destination);
  lstat(file.copy.c_str(), &file.copied);
  return true;
}

/// The source stays, so the copy goes: unless somebody has removed the one, or written to the other
/// or put something else in its place. That can have the same inode number.
void keep_source(const File& file, const std::string& copy, int error) {
  if (error) report("Could not move to %s: %s\n", file.destination, error);
  struct stat now;
  const bool is_ours =
      copy == file.copy || (lstat(copy.c_str(), &now) == 0 && now.st_ino == file.copied.st_ino &&
                            is_unchanged(file.copied, now));
  if (is_ours && exists(file.path)) std::remove(copy.c_str());
}

}  // namespace

void begin_moves(const char* program) {
  std::setlocale(LC_CTYPE, "");  // for the names in messages
  program_name = program;
  new_link_table();
  std::signal(SIGXFSZ, SIG_IGN);  // only the file that is too large stays
  struct sigaction action = {}, old;
  action.sa_flags = SA_RESETHAND;
  action.sa_handler = remove_copies;
  for (const int signal : ENDING_SIGNALS) {
    if (sigaction(signal, nullptr, &old) == 0 && old.sa_handler != SIG_IGN)
      sigaction(signal, &action, nullptr);
  }
}

void move_to_other_disk(const std::string& path, const std::string& destination,
                        const struct stat& status) {
  if (!may_go(path, status)) return;
  if (!workshops.empty() && !can_join(destination, status.st_size)) finish_moves();
  int error;
  while ((error = find_place({path, destination, status, {}})) == EWOULDBLOCK) wait_for_other_run();
  if (error) return report("Could not move to %s: %s\n", destination, error);

  if (!make_copy(files.back())) {
    failed = true;
    const SignalDelay delay;
    files.pop_back();
  }
  bytes += status.st_size + BYTES_PER_FILE;
  if (bytes >= MOST_BYTES) finish_moves();
}

// After a kill or a power cut, a source is there yet, or its copy is on the disk under its name.
void finish_moves() {
  if (workshops.empty()) return;
  const SignalDelay delay;
  int error = files.empty() ? 0 : flush();
  std::erase_if(files, [&](const File& file) {
    const int reason = error ? error : rename_new(file.copy, file.destination);
    if (reason) keep_source(file, file.copy, reason);
    return reason != 0;
  });
  if (!files.empty()) error = flush();
  // When the disk's journal breaks off, the next change is refused, but not always the flush.
  for (Workshop& workshop : workshops) {
    const int reason = workshop.leave();
    if (!error) error = reason;
  }
  for (const File& file : files) {
    int reason = error;
    if (!reason && may_go(file.path, file.status)) {
      if (std::remove(file.path.c_str()) == 0) continue;
      reason = errno;
    }
    keep_source(file, file.destination, reason);
  }
  files.clear();
  workshops.clear();
  bytes = 0;
}

void wait_for_other_run() {
  finish_moves();
  usleep(10'000);
}
