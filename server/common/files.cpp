/*
 * Builds file names from client names and socket numbers without touching a file. A client name is
 * escaped first, then kept apart from the other kinds' names, then cut if it is too long; the
 * prefix comes last.
 */
#include "common/files.h"

#include <cstdint>
#include <cstdio>
#include <cstring>

namespace {

// A socket's path holds 107 characters.
constexpr size_t kLongestName = 107 - sizeof("/dev/shm/jack_fifo.") + 1;

std::string Escaped(char c) {
  char text[4];
  // The cast keeps a negative char from printing as eight digits; '/' gives %2F.
  snprintf(text, sizeof(text), "%%%02X", static_cast<unsigned char>(c));
  return text;
}

/// Cuts a long name and ends it with a hash of the whole, so that it still is the only one.
std::string Shortened(const std::string& name) {
  uint64_t hash = 0xcbf29ce484222325;
  for (const unsigned char c : name) {
    hash = (hash ^ c) * 0x100000001b3;
  }
  char text[18];
  snprintf(text, sizeof(text), "%%%016llx", static_cast<unsigned long long>(hash));
  // Keeps 71 characters: 88 less the 17 of % and its 16 digits.
  return name.substr(0, kLongestName - strlen(text)) + text;
}

}  // namespace

std::string JackFileName(JackFile kind, const char* client_name) {
  std::string name;
  for (const char* c = client_name; *c != 0; ++c) {
    name += *c == '/' || *c == '%' ? Escaped(*c) : std::string(1, *c);
  }
  if (kind == JackFile::Socket &&
      (name == "0" || name.starts_with("fifo.") || name.starts_with("sem."))) {
    // "0" becomes %30, or it would meet the server's jack_0; "fifo.a" becomes %66ifo.a.
    name.replace(0, 1, Escaped(name[0]));
  }
  if (name.size() > kLongestName) {
    name = Shortened(name);
  }
  const char* const prefix = kind == JackFile::Socket ? "jack_"
                             : kind == JackFile::Fifo ? "jack_fifo."
                                                      : "jack_sem.";
  return prefix + name;
}

std::string JackFileName(int socket) { return "jack_" + std::to_string(socket); }
