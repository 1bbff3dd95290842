#include "common/log.h"

#include <poll.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace {

/// Also called by the audio threads: a terminal or pipe that takes no more text must not stop or
/// end them, so the text is dropped then.
void Print(const char* text) {
  pollfd out = {.fd = STDERR_FILENO, .events = POLLOUT, .revents = 0};
  if (poll(&out, 1, 0) == 1 && out.revents == POLLOUT) {
    [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, text, strlen(text));
  }
}

void PrintError(const char* text) {
  const size_t length = strlen(text);
  const bool ended = length > 0 && text[length - 1] == '\n';
  char line[302];
  snprintf(line, sizeof(line), "%s%s", text, ended ? "" : "\n");
  Print(line);
}

}  // namespace

std::atomic<int> jack_verbose = 0;
std::atomic<void (*)(const char*)> jack_error_callback = PrintError;

void jack_error(const char* fmt, ...) {
  char text[300];
  va_list arguments;
  va_start(arguments, fmt);
  vsnprintf(text, sizeof(text), fmt, arguments);
  va_end(arguments);
  const auto callback = jack_error_callback.load();
  (callback ? callback : PrintError)(text);
}

void JackLog(const char* fmt, ...) {
  if (!jack_verbose.load(std::memory_order_relaxed)) {
    return;
  }
  char text[1024] = "Jack: ";
  va_list arguments;
  va_start(arguments, fmt);
  vsnprintf(text + 6, sizeof(text) - 6, fmt, arguments);
  va_end(arguments);
  Print(text);
}
