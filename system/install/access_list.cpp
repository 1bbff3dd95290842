#include "system/install/access_list.h"

#include <acl/libacl.h>
#include <sys/acl.h>

#include <cerrno>
#include <memory>

#include "system/tillbox/message.h"

namespace {

struct AclFreer {
  void operator()(acl_t acl) const { acl_free(acl); }
};
using Acl = std::unique_ptr<std::remove_pointer_t<acl_t>, AclFreer>;

constexpr mode_t SPECIAL_BITS = S_ISUID | S_ISGID | S_ISVTX;

/// The file system or the kernel has no access control lists.
bool is_unsupported(int error) { return error == ENOTSUP || error == ENOSYS; }

bool check(int result, const char* message, const std::string& name) {
  if (result == 0) return true;
  report(errno, message, {name});
  return false;
}

}  // namespace

bool set_permissions(const std::string& file, int descriptor, mode_t mode,
                     const std::string& shown) {
  const char* const path = file.c_str();
  const auto set_mode = [&] {
    return descriptor < 0 ? chmod(path, mode) : fchmod(descriptor, mode);
  };
  const Acl acl(acl_from_mode(mode));
  if (!acl) return check(-1, "%s", shown);
  if ((descriptor < 0 ? acl_set_file(path, ACL_TYPE_ACCESS, acl.get())
                      : acl_set_fd(descriptor, acl.get())) != 0) {
    const int result = is_unsupported(errno) ? set_mode() : -1;
    return check(result, "setting permissions for %s", shown);
  }
  if ((mode & SPECIAL_BITS) != 0) return check(set_mode(), "preserving permissions for %s", shown);
  return !S_ISDIR(mode) || check(acl_delete_def_file(path), "setting permissions for %s", shown);
}

bool copy_permissions(const std::string& source, const std::string& file, mode_t mode,
                      const std::string& shown) {
  const char* const path = file.c_str();
  const Acl acl(acl_get_file(source.c_str(), ACL_TYPE_ACCESS));
  if (!acl) {
    if (is_unsupported(errno)) return set_permissions(file, -1, mode, shown);
    return check(-1, "%s", source);
  }
  if (acl_set_file(path, ACL_TYPE_ACCESS, acl.get()) != 0) {
    const int error = errno, result = chmod(path, mode);
    // Three entries say no more than the mode.
    if (is_unsupported(error) && acl_entries(acl.get()) == 3)
      return check(result, "preserving permissions for %s", shown);
    errno = error;
    return check(-1, "preserving permissions for %s", shown);
  }
  if ((mode & SPECIAL_BITS) != 0)
    return check(chmod(path, mode), "preserving permissions for %s", shown);
  if (!S_ISDIR(mode)) return true;
  const Acl for_new_files(acl_get_file(source.c_str(), ACL_TYPE_DEFAULT));
  if (!for_new_files) return check(-1, "%s", source);
  return check(acl_set_file(path, ACL_TYPE_DEFAULT, for_new_files.get()),
               "preserving permissions for %s", shown);
}

int has_access_list(const std::string& file, const struct stat& status) {
  if (S_ISLNK(status.st_mode)) return 0;
  const int result = acl_extended_file(file.c_str());
  return result < 0 && is_unsupported(errno) ? 0 : result;
}
