/*
 * Keeps a record of what has been taken and not given back, and counts the findings. `take_note`
 * and `drop_note` keep `held`, where kind and key together name an entry, so one number can stand
 * under two kinds; `notes` lists what is left. `finding` and `fatal_finding` share one printer, so
 * both are counted, but the fatal one then ends the process.
 */
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "drivers/kern/internal.h"
#include "drivers/kern/machine.h"

namespace kern {
namespace {

struct Note {
  std::string what;
  Place place;
};
std::map<std::pair<std::string, uint64_t>, Note> held;
int acquisitions = 0, finding_count = 0;

void print_finding(const char* format, va_list arguments) {
  ++finding_count;
  std::fprintf(stderr, "finding: ");
  std::vfprintf(stderr, format, arguments);
  std::fputc('\n', stderr);
}

}  // namespace

Settings settings;

// Counts each call, so exactly one attempt fails: with a setting of 3 the third call answers true
// and the fourth false again.
bool acquisition_fails() { return ++acquisitions == settings.failing_acquisition; }

void take_note(const char* kind, uint64_t key, std::string what, Place place) {
  held[{kind, key}] = {std::move(what), place};
}

bool drop_note(const char* kind, uint64_t key) {
  if (held.erase({kind, key}) > 0) return true;
  finding("%s %#lx is given back but not held", kind, key);
  return false;
}

bool has_note(const char* kind, uint64_t key) { return held.contains({kind, key}); }

std::vector<std::string> notes() {
  std::vector<std::string> lines;
  for (const auto& [key, note] : held)
    lines.push_back(key.first + " " + note.what + ", taken at " + text_of(note.place));
  return lines;
}

int findings() { return finding_count; }

void finding(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  print_finding(format, arguments);
  va_end(arguments);
}

void fatal_finding(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  print_finding(format, arguments);
  va_end(arguments);
  // `_Exit` flushes no streams, so buffered output would be lost without this.
  std::fflush(stdout);
  std::_Exit(3);
}

std::string text_of(Place place) {
  std::string file = place.file_name();
  file = file.substr(file.rfind('/') + 1);
  return file + ":" + std::to_string(place.line());
}

}  // namespace kern
