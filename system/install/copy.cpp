#include "system/install/copy.h"

#include <fcntl.h>
#include <libintl.h>
#include <linux/fs.h>
#include <selinux/selinux.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cassert>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <memory>
#include <optional>
#include <utility>

#include "system/install/access_list.h"
#include "system/install/file_times.h"
#include "system/tillbox/io.h"
#include "system/tillbox/message.h"
#include "system/tillbox/names.h"
#include "system/tillbox/quote.h"

namespace {

constexpr mode_t MODE_BITS = 07777, SPECIAL_BITS = 07000, SET_ID_BITS = 06000;

/// What a copied file was copied to first.
struct Link {
  ino_t inode;
  dev_t device;
  std::string name;
};

std::optional<HashTable<Link>> links;

/// For `remove_unfinished_copy`.
std::atomic<const char*> unfinished = nullptr;

bool is_same_file(const struct stat& a, const struct stat& b) {
  return a.st_ino == b.st_ino && a.st_dev == b.st_dev;
}

template <typename Hasher>
NameTable new_name_table(Hasher hasher) {
  return {61, hasher, [](const NamedFile& a, const NamedFile& b) {
            return a.inode == b.inode && a.device == b.device && same_name(a.name, b.name);
          }};
}

/// Ends the program for what no caller may ask for.
void valid_options(const copy_options& options) {
  assert(options.backup_type <= numbered_backups);
  assert(options.sparse_mode >= SPARSE_NEVER && options.sparse_mode <= SPARSE_ALWAYS);
  assert(!(options.hard_link && options.symbolic_link));
}

class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(int value) : value_(value) {}
  Descriptor(Descriptor&& other) noexcept : value_(std::exchange(other.value_, -1)) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(value_, other.value_);
    return *this;
  }
  ~Descriptor() {
    if (value_ >= 0) ::close(value_);
  }
  bool is_open() const { return value_ >= 0; }
  int get() const { return value_; }
  /// Answers what the system's `close` does.
  int close() { return ::close(std::exchange(value_, -1)); }

 private:
  int value_ = -1;
};

/// The security context for new files is the source's, as long as this exists.
class KeptContext {
 public:
  /// Reports a failure; false when nothing may be copied then.
  bool set(const std::string& source, bool is_required) {
    char* context = nullptr;
    if (lgetfilecon(source.c_str(), &context) < 0) {
      if (errno == ENOTSUP || errno == ENODATA) return true;
      report(errno, "cannot lgetfilecon %s", {source});
      return false;
    }
    is_set_ = setfscreatecon(context) == 0;
    if (!is_set_) report(errno, "cannot set setfscreatecon %s", {context});
    freecon(context);
    return is_set_ || !is_required;
  }
  ~KeptContext() {
    if (is_set_) setfscreatecon(nullptr);
  }

 private:
  bool is_set_ = false;
};

/// What the command line says, and what comes of it.
struct Operand {
  const std::string &source, &destination;
  bool into_itself = false, renamed = false;
};

/// A directory that is being copied, within those above it.
struct Ancestor {
  const struct stat& status;
  const Ancestor* parent;
};

enum Step { GO_ON, DONE, FAILED };

/// Reports why there is no copy.
Step refuse(int error, const char* message, std::initializer_list<std::string_view> names) {
  report(error, message, names);
  return FAILED;
}

/// One object on its way to its new name. The methods stand in the order of their use, and report
/// what fails.
class Copy {
 public:
  /// `parent`: nullptr for what the command line names.
  Copy(std::string source, std::string destination, bool is_new, const copy_options& options,
       Operand& operand, const Ancestor* parent)
      : source_(std::move(source)),
        destination_(std::move(destination)),
        path_(destination_),
        is_new_(is_new),
        options_(options),
        operand_(operand),
        parent_(parent) {}
  ~Copy() { remove_unfinished(); }
  Copy(const Copy&) = delete;
  Copy& operator=(const Copy&) = delete;

  bool run();

 private:
  bool is_operand() const { return !parent_; }
  bool is_directory() const { return S_ISDIR(status_.st_mode); }
  bool makes_backup() const { return options_.backup_type != no_backups; }
  int examine(const std::string& name, struct stat* status) const {
    return options_.follow_links == FOLLOW_NEVER ? lstat(name.c_str(), status)
                                                 : stat(name.c_str(), status);
  }
  Step done_without_copy() {
    if (is_operand()) operand_.renamed = true;
    return DONE;
  }

  Step examine_both();
  Step check_same_file();
  Step refuse_same_file() const;
  Step check_old_file();
  bool abandons_move() const;
  bool user_agrees() const;
  bool is_up_to_date() const;

  Step open_regular_source();
  Step open_source();
  Step plan_replacement();
  bool may_replace() const;
  void announce() const;
  Step find_earlier_copy();
  Step link_to_earlier_copy();
  Step move();
  Step refuse_target() const;

  Step create();
  Step create_directory();
  void copy_entries();
  Step create_link();
  Step create_special();
  Step copy_link();
  Step copy_content();
  Step open_destination(Descriptor& destination);
  bool set_context(const Descriptor& destination) const;
  Step copy_bytes(const Descriptor& destination);
  bool keep_content_attributes(const Descriptor& destination);

  bool keep_attributes();
  /// `descriptor`: the open copy's, or -1.
  bool keep_permissions(int descriptor);
  /// Reports, and answers whether the copy is good without it.
  bool lacks(const char* message) const {
    report(errno, message, {destination_});
    return !options_.require_keep;
  }
  bool may_lack_owner() const {
    return (errno == EPERM || errno == EINVAL) && !options_.owner_change_privileged;
  }
  bool needs_owner() const {
    return options_.keep_owner &&
           (is_new_ || old_.st_uid != status_.st_uid || old_.st_gid != status_.st_gid);
  }

  /// Has the copy made beside the destination. It takes the name when it is complete.
  void make_beside();
  std::string free_name() const;
  Step put_in_place();
  bool make_backup();
  bool replace_backup();
  void drop_backup() const;
  void remember_created() const;
  void remove_unfinished();
  bool undo();

  const std::string source_, destination_;
  std::string path_;    ///< where the copy is made
  std::string backup_;  ///< empty: none
  std::string earlier_copy_;
  bool is_new_;            ///< nothing is there, or it will be replaced
  bool replaces_ = false;  ///< an old file, by a new one
  bool crosses_devices_ = false;
  bool is_regular_copy_ = false, has_permissions_ = false;
  bool is_complete_ = true;
  std::optional<mode_t> mode_to_restore_;
  const copy_options& options_;
  Operand& operand_;
  const Ancestor* const parent_;
  struct stat status_ = {}, old_ = {};  ///< the source's, and the destination's unless it is new
  Descriptor content_;
};

bool Copy::run() {
  // What speaks against the copy comes before all changes.
  for (const auto step : {&Copy::examine_both, &Copy::check_same_file, &Copy::check_old_file,
                          &Copy::open_regular_source, &Copy::plan_replacement}) {
    const Step result = (this->*step)();
    if (result != GO_ON) return result == DONE;
  }
  if (options_.verbose && !is_directory()) announce();

  KeptContext context;
  for (const auto step : {&Copy::find_earlier_copy, &Copy::move}) {
    const Step result = (this->*step)();
    if (result != GO_ON) return result == DONE || undo();
  }
  if (options_.keep_context && is_selinux_enabled() > 0 &&
      !context.set(source_, options_.require_keep))
    return undo();
  const Step created = create();
  if (created == FAILED) return undo();
  if (created == GO_ON && !keep_attributes()) is_complete_ = false;
  if (options_.finish && !options_.finish(path_)) return undo();
  if (put_in_place() == FAILED) return undo();
  remember_created();
  return is_complete_;
}

Step Copy::examine_both() {
  if (examine(source_, &status_) != 0) return refuse(errno, "cannot stat %s", {source_});
  if (is_directory() && !options_.recursive) return refuse(0, "omitting directory %s", {source_});
  if (is_operand() && !is_directory() && options_.source_table) {
    const bool is_first =
        options_.source_table->insert({source_, status_.st_ino, status_.st_dev}).second;
    if (!is_first && !makes_backup()) {
      report(0, "warning: source file %s specified more than once", {source_});
      return DONE;
    }
  }
  if (!is_new_ && examine(destination_, &old_) != 0) {
    if (errno != ENOENT) return refuse(errno, "cannot stat %s", {destination_});
    // A link to nothing is replaced like others. Written through, it could make a file wherever its
    // owner wants one.
    is_new_ = !options_.remove_before_open || lstat(destination_.c_str(), &old_) != 0;
  }
  return GO_ON;
}

Step Copy::check_same_file() {
  if (is_new_) return GO_ON;
  const bool is_same = is_same_file(status_, old_), follows = options_.follow_links != FOLLOW_NEVER;
  if (is_same && options_.hard_link) return DONE;

  struct stat from = status_, to = old_;
  if (follows) {
    if (!is_same) return GO_ON;
    if (lstat(source_.c_str(), &from) != 0 || lstat(destination_.c_str(), &to) != 0) return GO_ON;
  }
  const bool from_link = S_ISLNK(from.st_mode), to_link = S_ISLNK(to.st_mode);
  if (from_link && to_link) {
    if (!follows) return same_name(source_, destination_) ? refuse_same_file() : GO_ON;
    if (options_.remove_before_open) return GO_ON;
  }

  const bool is_same_entry = is_same_file(from, to);
  if (makes_backup()) {
    // The backup takes the name away that the source's link leads to.
    const bool loses_source = is_same_entry
                                  ? same_name(source_, destination_)
                                  : !options_.move_mode && follows && from_link && !to_link;
    return loses_source ? refuse_same_file() : GO_ON;
  }
  if (options_.move_mode || options_.remove_before_open) {
    if (to_link) return GO_ON;
    if (is_same_entry && to.st_nlink > 1 && !same_name(source_, destination_)) {
      if (!options_.move_mode || abandons_move() || unlink(source_.c_str()) == 0)
        return options_.move_mode ? done_without_copy() : GO_ON;
      return refuse(errno, "cannot remove %s", {source_});
    }
  }
  if (!from_link && !to_link && !is_same_entry) return GO_ON;
  if (!follows) {
    if (stat(source_.c_str(), &from) != 0 || stat(destination_.c_str(), &to) != 0 ||
        !is_same_file(from, to))
      return GO_ON;
    if (options_.hard_link) return DONE;
  }
  return refuse_same_file();
}

Step Copy::refuse_same_file() const {
  return refuse(0, "%s and %s are the same file", {source_, destination_});
}

Step Copy::check_old_file() {
  if (is_new_) return GO_ON;
  if (S_ISDIR(old_.st_mode)) {
    if (is_directory()) return GO_ON;
    return refuse(0, "cannot overwrite directory %s with non-directory", {destination_});
  }
  if (is_directory())
    return refuse(0, "cannot overwrite non-directory %s with directory %s",
                  {destination_, source_});
  if (is_operand() && options_.backup_type != numbered_backups && options_.dest_table &&
      options_.dest_table->find({destination_, old_.st_ino, old_.st_dev}))
    return refuse(0, "will not overwrite just-created %s with %s", {destination_, source_});
  if (options_.update_only && is_up_to_date()) return done_without_copy();
  if (options_.move_mode) return abandons_move() ? done_without_copy() : GO_ON;
  if (options_.prompt_mode == PROMPT_NO) return DONE;
  return options_.prompt_mode == PROMPT_ASK && !user_agrees() ? DONE : GO_ON;
}

bool Copy::abandons_move() const {
  assert(options_.move_mode);
  if (options_.prompt_mode == PROMPT_NO) return true;
  const bool asks = options_.prompt_mode == PROMPT_ASK ||
                    (options_.prompt_mode == PROMPT_UNSPECIFIED && options_.stdin_is_tty &&
                     !S_ISLNK(old_.st_mode) && euidaccess(destination_.c_str(), W_OK) != 0);
  return asks && !user_agrees();
}

bool Copy::user_agrees() const {
  const std::string name = quote(destination_);
  std::fflush(stdout);
  if (euidaccess(destination_.c_str(), W_OK) != 0) {
    std::fprintf(stderr, gettext("%s: overwrite %s, overriding mode %04lo? "), program_name,
                 name.c_str(), static_cast<unsigned long>(old_.st_mode & MODE_BITS));
  } else {
    std::fprintf(stderr, gettext("%s: overwrite %s? "), program_name, name.c_str());
  }
  return read_yes();
}

bool Copy::is_up_to_date() const {
  const bool renames = options_.move_mode && old_.st_dev == status_.st_dev;
  return compare_times(destination_, old_, status_, options_.keep_times && !renames) >= SAME_TIME;
}

/// Before anything happens to the destination: a file that can't be read must not cost another.
Step Copy::open_regular_source() {
  const bool is_read = S_ISREG(status_.st_mode) && !options_.move_mode && !options_.hard_link &&
                       !options_.symbolic_link;
  return is_read ? open_source() : GO_ON;
}

Step Copy::open_source() {
  content_ = Descriptor(safe_open(source_, O_RDONLY | O_CLOEXEC));
  struct stat opened;
  if (!content_.is_open()) {
    report(errno, "cannot open %s for reading", {source_});
  } else if (fstat(content_.get(), &opened) != 0) {
    report(errno, "cannot fstat %s", {source_});
  } else if (!is_same_file(opened, status_)) {
    report(0, "skipping file %s, as it was replaced while being copied", {source_});
  } else {
    return GO_ON;
  }
  return FAILED;
}

Step Copy::plan_replacement() {
  if (is_new_ || S_ISDIR(old_.st_mode)) return GO_ON;
  if (makes_backup()) {
    backup_ = backup_name(destination_, options_.backup_type);
    if (same_name(backup_, source_)) {
      report(0,
             options_.move_mode ? "backing up %s would destroy source;  %s not moved"
                                : "backing up %s would destroy source;  %s not copied",
             {destination_, source_});
      return FAILED;
    }
  } else if (!options_.remove_before_open && !(options_.keep_links && old_.st_nlink > 1) &&
             (options_.move_mode || options_.follow_links != FOLLOW_NEVER ||
              !S_ISLNK(status_.st_mode))) {
    return GO_ON;
  }
  if (!may_replace()) return FAILED;
  replaces_ = is_new_ = true;
  return GO_ON;
}

bool Copy::may_replace() const {
  if (euidaccess(directory_name(destination_).c_str(), W_OK | X_OK) == 0) return true;
  report(errno, makes_backup() ? "cannot backup %s" : "cannot remove %s", {destination_});
  return false;
}

void Copy::announce() const {
  std::printf("%s -> %s", quote(source_).c_str(), quote(destination_).c_str());
  if (!backup_.empty()) std::printf(gettext(" (backup: %s)"), quote(backup_).c_str());
  std::putchar('\n');
}

Step Copy::find_earlier_copy() {
  const Link link = {status_.st_ino, status_.st_dev, destination_};
  const Link* earlier = nullptr;
  if (options_.move_mode && status_.st_nlink == 1) {
    earlier = links->find(link);
  } else if ((options_.keep_links &&
              (status_.st_nlink > 1 || options_.follow_links == FOLLOW_ALWAYS ||
               (is_operand() && options_.follow_links == FOLLOW_OPERANDS))) ||
             (options_.recursive && is_directory())) {
    const auto [stored, is_first] = links->insert(link);
    if (!is_first) earlier = stored;
  }
  if (!earlier) return GO_ON;
  earlier_copy_ = earlier->name;
  if (!is_directory()) return link_to_earlier_copy();

  if (same_name(source_, earlier_copy_)) {
    operand_.into_itself = true;
    return refuse(0, "cannot copy a directory, %s, into itself, %s",
                  {operand_.source, operand_.destination});
  }
  if (options_.follow_links == FOLLOW_ALWAYS) return GO_ON;
  return refuse(0, "will not create hard link %s to directory %s", {destination_, earlier_copy_});
}

Step Copy::link_to_earlier_copy() {
  if (replaces_ || !is_new_) make_beside();
  if (link(earlier_copy_.c_str(), path_.c_str()) == 0) return put_in_place();
  return refuse(errno, "cannot create hard link %s to %s", {destination_, earlier_copy_});
}

Step Copy::move() {
  if (!options_.move_mode) return GO_ON;
  if (!make_backup()) return FAILED;
  if (rename(source_.c_str(), destination_.c_str()) == 0) {
    if (options_.verbose && is_directory()) announce();
    if (is_operand()) operand_.renamed = true;
    remember_created();
    return DONE;
  }
  const int error = errno;
  drop_backup();
  if (error == EINVAL || error == EIO || error == ENOTEMPTY) {
    report(0, "cannot move %s to a subdirectory of itself, %s",
           {operand_.source, operand_.destination});
    operand_.into_itself = true;
    return DONE;
  }
  if (error != EXDEV) return refuse(error, "cannot move %s to %s", {source_, destination_});
  crosses_devices_ = true;
  if (!is_new_) {
    if (S_ISDIR(old_.st_mode) && unlink(destination_.c_str()) != 0) return refuse_target();
    replaces_ = is_new_ = true;
  }
  return GO_ON;
}

Step Copy::refuse_target() const {
  report(errno, "inter-device move failed: %s to %s; unable to remove target",
         {source_, destination_});
  return FAILED;
}

/// GO_ON: the copy needs its attributes yet.
Step Copy::create() {
  if (is_directory()) return create_directory();
  if (replaces_) make_beside();
  if (options_.hard_link || options_.symbolic_link) return create_link();
  if (S_ISLNK(status_.st_mode)) return copy_link();
  return S_ISREG(status_.st_mode) || options_.read_as_regular ? copy_content() : create_special();
}

Step Copy::create_directory() {
  for (const Ancestor* above = parent_; above; above = above->parent) {
    if (!is_same_file(above->status, status_)) continue;
    return refuse(0, "cannot copy cyclic symbolic link %s", {source_});
  }
  if (is_new_) {
    const char* const path = destination_.c_str();
    struct stat created;
    if (mkdir(path, status_.st_mode & MODE_BITS) != 0)
      return refuse(errno, "cannot create directory %s", {destination_});
    if (lstat(path, &created) != 0) return refuse(errno, "cannot stat %s", {destination_});
    if ((created.st_mode & S_IRWXU) != S_IRWXU) {
      mode_to_restore_ = created.st_mode & MODE_BITS;
      if (chmod(path, *mode_to_restore_ | S_IRWXU) != 0)
        return refuse(errno, "setting permissions for %s", {destination_});
    }
    // Found among the sources, it would be copied into itself.
    links->insert({created.st_ino, created.st_dev, destination_});
    if (options_.verbose) announce();
  }
  const bool is_mount_point = parent_ && parent_->status.st_dev != status_.st_dev;
  if (!options_.same_file_system_only || !is_mount_point) copy_entries();
  return GO_ON;
}

void Copy::copy_entries() {
  const auto names = read_directory(source_);
  if (!names) {
    report(errno, "cannot access %s", {source_});
    is_complete_ = false;
    return;
  }
  copy_options options = options_;
  if (options.follow_links == FOLLOW_OPERANDS) options.follow_links = FOLLOW_NEVER;
  const Ancestor here = {status_, parent_};
  for (const std::string& name : *names) {
    Copy entry(join_names(source_, name), join_names(destination_, name), is_new_, options,
               operand_, &here);
    if (!entry.run()) is_complete_ = false;
  }
}

Step Copy::create_link() {
  if (options_.hard_link) {
    if (link(source_.c_str(), path_.c_str()) == 0) return DONE;
    return refuse(errno, "cannot create link %s", {destination_});
  }
  struct stat here, there;
  if (source_[0] != '/' &&
      (stat(".", &here) != 0 || stat(directory_name(destination_).c_str(), &there) != 0 ||
       !is_same_file(here, there)))
    return refuse(0, "%s: can make relative symbolic links only in current directory",
                  {destination_});
  if (symlink(source_.c_str(), path_.c_str()) == 0) return DONE;
  return refuse(errno, "cannot create symbolic link %s to %s", {destination_, source_});
}

Step Copy::copy_link() {
  const auto target = read_link(source_);
  if (!target) return refuse(errno, "cannot read symbolic link %s", {source_});
  if (symlink(target->c_str(), path_.c_str()) != 0) {
    const int error = errno;
    // Somebody else may have made the same one just now.
    if (!options_.update_only || read_link(destination_) != target)
      return refuse(error, "cannot create symbolic link %s", {destination_});
  }
  if (options_.keep_owner && lchown(path_.c_str(), status_.st_uid, status_.st_gid) != 0 &&
      !may_lack_owner())
    return refuse(errno, "failed to preserve ownership for %s", {destination_});
  return DONE;
}

Step Copy::create_special() {
  if (S_ISFIFO(status_.st_mode)) {
    if (mkfifo(path_.c_str(), status_.st_mode & MODE_BITS) == 0) return GO_ON;
    return refuse(errno, "cannot create fifo %s", {destination_});
  }
  if (S_ISBLK(status_.st_mode) || S_ISCHR(status_.st_mode) || S_ISSOCK(status_.st_mode)) {
    if (mknod(path_.c_str(), status_.st_mode, status_.st_rdev) == 0) return GO_ON;
    return refuse(errno, "cannot create special file %s", {destination_});
  }
  return refuse(0, "%s has unknown file type", {source_});
}

Step Copy::copy_content() {
  is_regular_copy_ = true;
  if (!content_.is_open() && open_source() == FAILED) return FAILED;
  Descriptor destination;
  if (open_destination(destination) == FAILED || copy_bytes(destination) == FAILED ||
      !keep_content_attributes(destination))
    return FAILED;
  if (!has_permissions_ && !keep_permissions(destination.get())) is_complete_ = false;
  has_permissions_ = true;
  if (destination.close() != 0) return refuse(errno, "closing %s", {destination_});
  if (content_.close() != 0) return refuse(errno, "closing %s", {source_});
  return GO_ON;
}

Step Copy::open_destination(Descriptor& destination) {
  if (!is_new_) {
    destination = Descriptor(safe_open(destination_, O_WRONLY | O_TRUNC | O_CLOEXEC));
    if (destination.is_open()) return set_context(destination) ? GO_ON : FAILED;
    if (!options_.remove_after_failed_open)
      return refuse(errno, "cannot create regular file %s", {destination_});
    if (!may_replace()) return FAILED;
    is_new_ = replaces_ = true;
    make_beside();
  }
  // What a link names is made where the link says.
  struct stat status;
  if (!replaces_ && lstat(destination_.c_str(), &status) != 0) make_beside();
  const int flags = path_ == destination_ ? O_TRUNC : O_EXCL;
  const mode_t mode = options_.force_mode ? options_.mode : status_.st_mode;
  destination =
      Descriptor(safe_open(path_, O_WRONLY | O_CREAT | O_CLOEXEC | flags, mode & MODE_BITS));
  if (destination.is_open()) return GO_ON;
  return refuse(errno, "cannot create regular file %s", {destination_});
}

/// A file that is written into has the context of a new one, too.
bool Copy::set_context(const Descriptor& destination) const {
  if ((!options_.keep_context && !options_.set_context) || is_selinux_enabled() <= 0) return true;
  char* context = nullptr;
  if (getfscreatecon(&context) != 0) return false;
  const bool success = !context || fsetfilecon(destination.get(), context) == 0;
  freecon(context);
  return success;
}

Step Copy::copy_bytes(const Descriptor& destination) {
  struct stat from, to;
  if (fstat(destination.get(), &to) != 0) return refuse(errno, "cannot fstat %s", {destination_});
  if (fstat(content_.get(), &from) != 0) return refuse(errno, "cannot fstat %s", {source_});
  const bool has_holes = S_ISREG(from.st_mode) && from.st_blocks < from.st_size / 512;
  const bool makes_holes =
      S_ISREG(to.st_mode) &&
      (options_.sparse_mode == SPARSE_ALWAYS || (options_.sparse_mode == SPARSE_AUTO && has_holes));

  // Within one file system, both files may be able to share the content.
  if (options_.sparse_mode == SPARSE_AUTO && ioctl(destination.get(), FICLONE, content_.get()) == 0)
    return GO_ON;

  constexpr blksize_t LARGEST_BLOCK = 4 << 20, FAST_BLOCK = 128 << 10;
  blksize_t size = to.st_blksize > 0 && to.st_blksize <= LARGEST_BLOCK ? to.st_blksize : 512;
  if (!makes_holes) size = std::max(size, FAST_BLOCK);  // small ones find more holes
  const auto block = std::make_unique_for_overwrite<char[]>(size);
  off_t total = 0;
  bool ends_in_hole = false;
  while (const ssize_t length = read(content_.get(), block.get(), size)) {
    if (length < 0) {
      if (errno == EINTR) continue;
      return refuse(errno, "reading %s", {source_});
    }
    total += length;
    // Nothing but zeros: the first byte is one, and each is like the one before it.
    ends_in_hole =
        makes_holes && block[0] == 0 && std::memcmp(block.get(), block.get() + 1, length - 1) == 0;
    if (ends_in_hole) {
      // What follows may be a hole, too, and needs no reading.
      off_t next = lseek(content_.get(), total, SEEK_DATA);
      // Its end may have moved on by now, with data behind the old one.
      if (next < 0 && errno == ENXIO)
        next = lseek(content_.get(), std::max(total, from.st_size), SEEK_SET);
      total = std::max(total, next);
      if (lseek(destination.get(), total, SEEK_SET) >= 0) continue;
      return refuse(errno, "cannot lseek %s", {destination_});
    }
    const std::string_view data(block.get(), length);
    if (full_write(destination.get(), data) != data.size())
      return refuse(errno, "writing %s", {destination_});
  }
  if (!ends_in_hole || ftruncate(destination.get(), total) == 0) return GO_ON;
  return refuse(errno, "writing %s", {destination_});
}

bool Copy::keep_content_attributes(const Descriptor& destination) {
  const timespec times[] = {status_.st_atim, status_.st_mtim};
  if (options_.keep_times && set_times(destination.get(), path_.c_str(), times) != 0 &&
      !lacks("preserving times for %s"))
    return false;

  bool has_owner = false;
  if (needs_owner()) {
    has_owner = fchown(destination.get(), status_.st_uid, status_.st_gid) == 0;
    if (!has_owner && !may_lack_owner() && !lacks("failed to preserve ownership for %s"))
      return false;
  }

  // A new owner takes the special bits away from a new file.
  if (is_new_ && !(has_owner && (status_.st_mode & SPECIAL_BITS) != 0)) return true;
  has_permissions_ = true;
  const bool is_required = options_.force_mode || options_.require_keep;
  struct stat now;
  if (options_.keep_mode || options_.move_mode) {
    if (copy_permissions(source_, path_, status_.st_mode, destination_)) return true;
    report(errno, "preserving ACL for %s", {destination_});
    return !is_required;
  }
  if (options_.force_mode) {
    if (set_permissions(path_, destination.get(), options_.mode, destination_)) return true;
    report(errno, "setting ACL for %s", {destination_});
    return false;
  }
  const mode_t set_id = status_.st_mode & SET_ID_BITS;
  if (set_id == 0 || (fstat(destination.get(), &now) == 0 &&
                      fchmod(destination.get(), (now.st_mode & MODE_BITS) | set_id) == 0))
    return true;
  report(errno, "setting permissions for %s", {destination_});
  return !is_required;
}

bool Copy::keep_attributes() {
  const char* const path = path_.c_str();
  bool is_good = true;
  if (!is_regular_copy_) {
    const timespec times[] = {status_.st_atim, status_.st_mtim};
    if (options_.keep_times && set_times(-1, path, times) != 0)
      is_good &= lacks("preserving times for %s");
    if (needs_owner()) {
      struct stat now;
      if ((status_.st_mode & SET_ID_BITS) != 0 && !mode_to_restore_ && lstat(path, &now) == 0)
        mode_to_restore_ = now.st_mode & MODE_BITS;
      if (chown(path, status_.st_uid, status_.st_gid) != 0 && !may_lack_owner())
        is_good &= lacks("failed to preserve ownership for %s");
    }
  }
  return (has_permissions_ || keep_permissions(-1)) && is_good;
}

bool Copy::keep_permissions(int descriptor) {
  bool has_mode = true;
  if (options_.keep_mode || options_.move_mode) {
    has_mode = copy_permissions(source_, path_, status_.st_mode, destination_);
  } else if (options_.force_mode) {
    has_mode = set_permissions(path_, descriptor, options_.mode, destination_);
  } else if (mode_to_restore_ && chmod(path_.c_str(), *mode_to_restore_) != 0) {
    has_mode = lacks("preserving permissions for %s");
  }
  return has_mode || !options_.require_keep;
}

void Copy::make_beside() {
  path_ = free_name();
  unfinished = path_.c_str();
}

std::string Copy::free_name() const {
  const std::string begin = join_names(
      directory_name(destination_), std::string(UNFINISHED_COPY) + std::to_string(getpid()) + "-");
  struct stat status;
  for (int i = 0;; ++i) {
    std::string name = begin + std::to_string(i);
    if (lstat(name.c_str(), &status) != 0) return name;
  }
}

Step Copy::put_in_place() {
  if (path_ == destination_) return DONE;
  if (!make_backup()) return FAILED;
  if (rename(path_.c_str(), destination_.c_str()) != 0) {
    const int error = errno;
    drop_backup();
    errno = error;
    if (crosses_devices_) return refuse_target();
    return refuse(error, replaces_ ? "cannot remove %s" : "cannot create regular file %s",
                  {destination_});
  }
  unlink(path_.c_str());  // `rename` does nothing between two names of one file
  unfinished = nullptr;
  path_ = destination_;
  return DONE;
}

/// The old file keeps its own name, too, where there are hard links: it is never missing.
bool Copy::make_backup() {
  if (backup_.empty()) return true;
  while (link(destination_.c_str(), backup_.c_str()) != 0) {
    // Another process may have taken the number just now.
    const std::string next = backup_name(destination_, options_.backup_type);
    if (next == backup_) return replace_backup();
    backup_ = next;
  }
  return true;
}

bool Copy::replace_backup() {
  const std::string second_name = free_name();
  const bool is_linked = link(destination_.c_str(), second_name.c_str()) == 0;
  const int result = rename((is_linked ? second_name : destination_).c_str(), backup_.c_str());
  const int error = errno;
  if (is_linked) unlink(second_name.c_str());
  if (result == 0) return true;
  if (error == ENOENT) {
    backup_.clear();
    return true;
  }
  report(error, "cannot backup %s", {destination_});
  return false;
}

void Copy::drop_backup() const {
  if (backup_.empty()) return;
  if (rename(backup_.c_str(), destination_.c_str()) == 0) {
    unlink(backup_.c_str());  // as in `put_in_place`
  } else {
    report(errno, "cannot un-backup %s", {destination_});
  }
}

void Copy::remember_created() const {
  struct stat status;
  if (is_operand() && options_.dest_table && examine(destination_, &status) == 0)
    options_.dest_table->insert({destination_, status.st_ino, status.st_dev});
}

void Copy::remove_unfinished() {
  if (path_ == destination_) return;
  unlink(path_.c_str());
  unfinished = nullptr;
}

bool Copy::undo() {
  if (earlier_copy_.empty()) links->remove({status_.st_ino, status_.st_dev, {}});
  if (!backup_.empty() && options_.verbose) {
    std::printf(gettext("%s -> %s (unbackup)\n"), quote(backup_).c_str(),
                quote(destination_).c_str());
  }
  return false;
}

}  // namespace

NameTable new_dest_table() {
  return new_name_table([](const NamedFile& file, size_t buckets) {
    return (rotating_hash(file.name, buckets) | file.inode) % buckets;
  });
}

NameTable new_source_table() {
  return new_name_table([](const NamedFile& file, size_t buckets) { return file.inode % buckets; });
}

void new_link_table() {
  links.emplace(
      103, [](const Link& link, size_t buckets) { return link.inode % buckets; },
      [](const Link& a, const Link& b) { return a.inode == b.inode && a.device == b.device; });
}

bool copy(const std::string& source, const std::string& destination, bool destination_is_absent,
          const copy_options& options, bool& copy_into_self, bool* rename_succeeded) {
  valid_options(options);
  Operand operand = {source, destination};
  const bool success =
      Copy(source, destination, destination_is_absent, options, operand, nullptr).run();
  copy_into_self = operand.into_itself;
  if (rename_succeeded) *rename_succeeded = operand.renamed;
  return success;
}

void remove_unfinished_copy() {
  if (const char* path = unfinished) unlink(path);
}
