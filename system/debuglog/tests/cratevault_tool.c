/* A program of the backup suite with its own routines as small as they can be. Each argument is a
 * step: open[=SUBDIR], reopen=FILE, rename=CONFIG, close, or anything else, which is logged. Times
 * of files are seconds. */
#include <errno.h>
#include <stdarg.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

#include "system/debuglog/cratevault.h"
#include "system/debuglog/debug.h"

uid_t client_uid = 0;
gid_t client_gid = 0;

const char* get_pname(void) { return "tool"; }

const char* construct_timestamp(const time_t* time) {
  static char text[32];
  snprintf(text, sizeof text, "%012lld", (long long)*time);
  return text;
}

const char* sanitise_filename(const char* name) {
  static char text[64];
  snprintf(text, sizeof text, "%s", name);
  for (char* letter = text; *letter; ++letter) {
    if (*letter == '/') *letter = '_';
  }
  return text;
}

int clock_is_running(void) { return 1; }
struct timeval curclock(void) {
  const struct timeval time = {1, 500000};
  return time;
}
const char* walltime_str(struct timeval time) { return time.tv_sec == 1 ? "1.500" : "?"; }

int mkpdir(const char* path, mode_t mode, uid_t owner, gid_t group) {
  char part[512];
  (void)owner, (void)group;
  for (const char* end = strchr(path + 1, '/'); end; end = strchr(end + 1, '/')) {
    snprintf(part, sizeof part, "%.*s", (int)(end - path), path);
    if (mkdir(part, mode) != 0 && errno != EEXIST) return -1;
  }
  return 0;
}

void error(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  vfprintf(stderr, format, arguments);
  va_end(arguments);
  exit(7);
}

int main(int argc, char** argv) {
  for (int i = 1; i < argc; ++i) {
    char* value = strchr(argv[i], '=');
    if (value) *value++ = 0;
    errno = 77;
    if (strcmp(argv[i], "open") == 0) {
      debug_open(value);
    } else if (strcmp(argv[i], "reopen") == 0) {
      debug_reopen(value, "continuation");
    } else if (strcmp(argv[i], "rename") == 0) {
      debug_rename(value, NULL);
    } else if (strcmp(argv[i], "close") == 0) {
      debug_close();
    } else {
      set_debug_prefix_pid(i);
      debug_printf("%s says %s\n", debug_prefix_time("!"), argv[i]);
    }
    if (errno != 77) return 1;
    if (debug_fn()) printf("%d %s\n", debug_fd() > 9, debug_fn());
  }
  return 0;
}
