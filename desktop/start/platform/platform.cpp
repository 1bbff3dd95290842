/*
 * Carries out the smaller Windows calls with the C library, POSIX and GLib. Memory comes from
 * `malloc`, output goes through `write`, and texts are looked up in the program's `STRING_TABLE`
 * by the user's languages. The heap and module handles are null and nobody looks at them, while
 * the output handle is really a `FILE*`. Errors are shared through `last_error`, mostly as numbers
 * of `errno`, which `FormatMessageA` turns into words.
 */
#include "desktop/start/platform/platform.h"

#include <glib.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace {

// One value for the whole process. Success doesn't clear it, so it means something only right
// after a call that failed and set it.
DWORD last_error;

// Wants the exact language, so "sv_FI" doesn't find "sv"; `LoadStringA` tries the shorter names.
// The first match counts, and the entry with a null text ends the search.
const char* find_text(UINT id, const char* language) {
  for (const StringResource* entry = STRING_TABLE; entry->text; ++entry) {
    if (entry->id == id && std::strcmp(entry->language, language) == 0) return entry->text;
  }
  return nullptr;
}

}  // namespace

// Runs exit handlers and flushes stdio, but not the destructors of the callers' local objects. The
// parent process sees just the low eight bits of the code.
void ExitProcess(UINT code) { std::exit(static_cast<int>(code)); }

DWORD GetLastError() { return last_error; }
void SetLastError(DWORD error) { last_error = error; }

// Knows a single way of working: `text` is the address of a `char*`, and the flags aren't looked
// at. The message is copied because the caller frees it, which neither a literal nor the buffer of
// `strerror` would stand.
DWORD FormatMessageA(DWORD, const void*, DWORD error, DWORD, char* text, DWORD, void*) {
  const char* const message = error == ERROR_NO_ASSOCIATION
                                  ? "No program is associated with this kind of file."
                                  : std::strerror(static_cast<int>(error));
  char* const copy = strdup(message);
  if (!copy) return 0;
  *reinterpret_cast<char**>(text) = copy;
  return static_cast<DWORD>(std::strlen(copy));
}

void* LocalFree(void* memory) {
  std::free(memory);
  return nullptr;
}

HANDLE GetProcessHeap() { return nullptr; }
void* HeapAlloc(HANDLE, DWORD, size_t size) { return std::malloc(size); }
BOOL HeapFree(HANDLE, DWORD, void* memory) {
  std::free(memory);
  return 1;
}

// Gives standard output whichever number is asked for.
HANDLE GetStdHandle(DWORD) { return stdout; }

// `write` may take just a part: if 4 of 10 bytes went out, the next round starts at byte 4 with 6
// to go. On failure `written` tells how much got through.
BOOL WriteFile(HANDLE file, const void* data, DWORD size, DWORD* written, void*) {
  *written = 0;
  while (*written < size) {
    const ssize_t count = write(fileno(static_cast<FILE*>(file)),
                                static_cast<const char*>(data) + *written, size - *written);
    // A signal came before anything was written, which is no error.
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) {
      last_error = static_cast<DWORD>(errno);
      return 0;
    }
    *written += static_cast<DWORD>(count);
  }
  return 1;
}

HANDLE GetModuleHandleA(const char*) { return nullptr; }

// GLib lists the user's languages from the most to the least wanted, with shorter forms after
// longer ones. For "sv_FI:de" that puts "sv_FI" and "sv" before "de", so the Swedish text is
// found.
int LoadStringA(HANDLE, UINT id, char* text, int size) {
  const char* found = nullptr;
  for (const char* const* name = g_get_language_names(); !found && *name; ++name) {
    found = find_text(id, *name);
  }
  // Applies to each text by itself: the licence exists just in English and is shown so to a
  // Swedish user, whose usage text is Swedish.
  if (!found && !(found = find_text(id, "en"))) return 0;
  // Leaves a byte for the terminator, so `size` must be at least 1. A longer text is cut without
  // an error.
  const size_t length = std::min(std::strlen(found), static_cast<size_t>(size) - 1);
  std::memcpy(text, found, length);
  text[length] = '\0';
  return static_cast<int>(length);
}
