/*
 * Sets up a program's locale and translations, prints its messages and settles its exit status.
 * `begin_program` has to come first, as it stores the name and status that the other functions use
 * and registers what runs on a lack of memory and at exit. `fail` goes through `report` and then
 * `std::exit`, so the check of standard output follows it too.
 */
#include "system/tillbox/message.h"

#include <libintl.h>
#include <stdio_ext.h>
#include <unistd.h>

#include <array>
#include <cassert>
#include <cerrno>
#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string>

#include "system/tillbox/quote.h"

const char* program_name = "";
int exit_failure = 1;
const char* output_name = nullptr;

namespace {

// Runs at exit, because a full disk may show only when `fclose` writes the last buffered bytes.
// What is pending has to be read before that call empties the buffer. EBADF with nothing pending
// passes: stdout was closed, but no text was lost.
void check_output() {
  const bool was_pending = __fpending(stdout) != 0, had_error = std::ferror(stdout) != 0;
  const int error = std::fclose(stdout) == 0 ? 0 : errno;
  if (!had_error && (error == 0 || (error == EBADF && !was_pending))) return;
  std::string text = gettext("write error");
  if (output_name) text = std::string(output_name) + ": " + text;
  if (error != 0) text = text + ": " + std::strerror(error);
  std::fprintf(stderr, "%s: %s\n", program_name, text.c_str());
  // A handler that `exit` runs must not call `exit` again.
  _exit(exit_failure);
}

}  // namespace

void begin_program(const char* name, int failure_status) {
  program_name = name;
  exit_failure = failure_status;
  std::setlocale(LC_ALL, "");
  bindtextdomain("tillbox", "/usr/share/locale");
  textdomain("tillbox");
  std::set_new_handler([] {
    // Otherwise an allocation that fails within `fail` would call this handler again, without end.
    std::set_new_handler(nullptr);
    fail(0, "memory exhausted");
  });
  std::atexit(check_output);
}

void report(int error, const char* message, std::initializer_list<std::string_view> names) {
  const int old_errno = errno;
  std::array<std::string, 3> quoted;
  assert(names.size() <= quoted.size());
  size_t count = 0;
  for (const std::string_view name : names) quoted[count++] = quote(name);
  std::fflush(stdout);
  std::fprintf(stderr, "%s: ", program_name);
  // All three are passed whatever the message needs: printf ignores surplus arguments, and missing
  // names are empty strings.
  std::fprintf(stderr, gettext(message), quoted[0].c_str(), quoted[1].c_str(), quoted[2].c_str());
  if (error != 0) std::fprintf(stderr, ": %s", std::strerror(error));
  std::fputc('\n', stderr);
  errno = old_errno;
}

void fail(int error, const char* message, std::initializer_list<std::string_view> names) {
  report(error, message, names);
  std::exit(exit_failure);
}

void print_version(const char* command, const char* product, const char* version,
                   std::initializer_list<const char*> authors) {
  constexpr size_t MOST_AUTHORS = 9;
  assert(authors.size() > 0);
  if (command) {
    std::printf("%s (%s) %s\n", command, product, version);
  } else {
    std::printf("%s %s\n", product, version);
  }
  std::printf("This program comes without any warranty.\n\nWritten by ");
  size_t count = 0;
  for (const char* author : authors) {
    if (count == MOST_AUTHORS) {
      std::printf(", and others");
      break;
    }
    if (count > 0) std::printf(authors.size() == 2 ? " " : ", ");
    // One author gets no "and". With ten, nine are printed plainly and the check above ends the
    // list.
    if (++count == authors.size() && count > 1) std::printf("and ");
    std::printf("%s", author);
  }
  std::printf(".\n");
}
