#include "system/sealpipe/log.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <pthread.h>
#include <syslog.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <ctime>

#include "system/sealpipe/settings.h"

namespace {

std::FILE* output = stderr;  // none: the system log
/// Whoever starts a daemon sees why it can't start. From then on its standard error leads nowhere.
bool shows_errors = false;

}  // namespace

void open_log() {
  if (!settings.foreground) output = nullptr;
  shows_errors = !settings.foreground && settings.listen;
  if (!settings.log_file.empty()) {
    const int file =
        open(settings.log_file.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0640);
    if (file >= 0) output = fdopen(file, "a");
  }
  if (!output) openlog("sealpipe", LOG_PID | LOG_CONS | LOG_NDELAY, settings.log_facility);
  if (!settings.log_file.empty() && (!output || output == stderr))
    write_log(LOG_ERR, "Unable to open output file: %s", settings.log_file.c_str());
}

void close_log() {
  if (!output) {
    closelog();
  } else if (output != stderr) {
    std::fclose(output);
    output = stderr;
  }
}

void write_log(int level, const char* format, ...) {
  const bool is_shown = shows_errors && level <= LOG_ERR;
  if (level > settings.log_level && !is_shown) return;
  char text[256];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  if (is_shown) std::fprintf(stderr, "sealpipe: %s\n", text);
  if (level > settings.log_level) return;
  if (!output) {
    syslog(level, "%s", text);
    return;
  }
  const std::time_t now = std::time(nullptr);
  std::tm date;
  localtime_r(&now, &date);
  std::fprintf(output, "%04d.%02d.%02d %02d:%02d:%02d LOG%d[%lu:%lu]: %s\n", date.tm_year + 1900,
               date.tm_mon + 1, date.tm_mday, date.tm_hour, date.tm_min, date.tm_sec, level,
               static_cast<unsigned long>(getpid()), pthread_self(), text);
  std::fflush(output);
}

void log_errno(const char* text, int level) {
  const int number = errno;
  char reason[128];
  write_log(level, "%s: %s (%d)", text, strerror_r(number, reason, sizeof reason), number);
}

std::string printable(std::string_view text) {
  std::string result(text);
  std::replace_if(
      result.begin(), result.end(), [](char c) { return c < ' ' || c > '~'; }, '.');
  return result;
}

std::string address_text(in_addr address) {
  char text[INET_ADDRSTRLEN];
  return inet_ntop(AF_INET, &address, text, sizeof text);
}
