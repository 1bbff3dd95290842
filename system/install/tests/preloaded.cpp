// For programs that are started with this library in LD_PRELOAD: a kernel with SELinux, which
// prints what it is told, and somebody who puts the file $REPLACEMENT in the place of $REPLACED
// just before that is opened.

#include <fcntl.h>
#include <selinux/selinux.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

namespace {
std::string creation_context;
}

extern "C" {

int is_selinux_enabled() { return 1; }

int lgetfilecon(const char* path, char** context) {
  if (std::strstr(path, "unlabelled")) {
    errno = std::strstr(path, "broken") ? EIO : ENODATA;
    return -1;
  }
  *context = strdup((std::string("label-of-") + path).c_str());
  return static_cast<int>(std::strlen(*context));
}

int setfscreatecon(const char* context) {
  if (context && std::strstr(context, "refused")) {
    errno = EINVAL;
    return -1;
  }
  creation_context = context ? context : "";
  std::fprintf(stderr, "[create as '%s']\n", creation_context.c_str());
  return 0;
}

int getfscreatecon(char** context) {
  *context = creation_context.empty() ? nullptr : strdup(creation_context.c_str());
  return 0;
}

int fsetfilecon(int, const char* context) {
  std::fprintf(stderr, "[open file becomes '%s']\n", context);
  return 0;
}

int matchpathcon(const char* path, mode_t, char** context) {
  *context = strdup(std::strstr(path, "none") ? "<<none>>" : "default");
  return 0;
}

int lsetfilecon(const char* path, const char* context) {
  std::fprintf(stderr, "[%s becomes '%s']\n", path, context);
  if (!std::strstr(path, "locked")) return 0;
  errno = EACCES;
  return -1;
}

int open(const char* path, int flags, ...) {
  va_list arguments;
  va_start(arguments, flags);
  const mode_t mode = (flags & O_CREAT) != 0 ? va_arg(arguments, mode_t) : 0;
  va_end(arguments);
  const char* const replaced = std::getenv("REPLACED");
  if (replaced && std::strcmp(path, replaced) == 0) std::rename(std::getenv("REPLACEMENT"), path);
  return static_cast<int>(syscall(SYS_openat, AT_FDCWD, path, flags, mode));
}

}  // extern "C"
