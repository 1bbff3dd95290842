#include "system/treemove/attributes.h"

#include <fcntl.h>
#include <linux/limits.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string_view>

#include "system/install/access_list.h"
#include "system/treemove/messages.h"

namespace {

void keep_extended_attributes(const std::string& path, const std::string& copy,
                              const std::string& shown) {
  static char names[XATTR_LIST_MAX], value[XATTR_SIZE_MAX];
  const ssize_t length = llistxattr(path.c_str(), names, sizeof names);
  for (const char* name = names; name < names + length; name += std::strlen(name) + 1) {
    // Access lists and security contexts are kept by other means.
    if (std::string_view(name).starts_with("system.") || std::strcmp(name, "security.selinux") == 0)
      continue;
    const ssize_t size = lgetxattr(path.c_str(), name, value, sizeof value);
    if (size < 0 || lsetxattr(copy.c_str(), name, value, size, 0) != 0)
      warn("Could not set attributes of %s: %s\n", shown, errno);
  }
}

}  // namespace

void keep_attributes(const std::string& path, const struct stat& status, const std::string& copy,
                     const std::string& shown) {
  const bool is_link = S_ISLNK(status.st_mode);
  mode_t mode = status.st_mode & 07777;
  // Set-id bits would give rights of this user away, and what is read-only takes no attributes.
  if (!is_link) chmod(copy.c_str(), S_IRUSR | S_IWUSR);
  const auto give_to = [&](uid_t owner) { return lchown(copy.c_str(), owner, status.st_gid) == 0; };
  if (!give_to(status.st_uid)) {
    // Others than root know that they can't give files away.
    if (geteuid() == 0) warn("Could not set owner of %s: %s\n", shown, errno);
    give_to(-1);  // the group alone is often possible
    mode &= ~(S_ISUID | S_ISGID);
  }
  keep_extended_attributes(path, copy, shown);
  // Some disks give all files to somebody else, and the mode, too.
  struct stat now;
  const bool is_ours =
      geteuid() == 0 || (lstat(copy.c_str(), &now) == 0 && now.st_uid == geteuid());
  if (!is_link && is_ours) copy_permissions(path, copy, mode, shown);
  const timespec times[] = {status.st_atim, status.st_mtim};
  if (utimensat(AT_FDCWD, copy.c_str(), times, AT_SYMLINK_NOFOLLOW) != 0)
    warn("Could not set times of %s: %s\n", shown, errno);
}
