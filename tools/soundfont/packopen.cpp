// build/lib/packopen.o, for outside SoundFont tools: opens files that may be compressed. A file
// name's end picks the command whose output is read.

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>

extern "C" {

// Of the program that this is linked into. Both end it when there is no memory.
void* safe_malloc(int size);
char* safe_strdup(const char* text);

struct decoder_entry {
  const char* extension;
  /// Has "%s" where the file's name belongs; without it, the name follows.
  const char* command;
  decoder_entry* next;
};

/// What the program has added, newest first.
decoder_entry* decopts = nullptr;

decoder_entry declist[] = {
    {".gz", "gunzip -c", nullptr},    {".z", "gunzip -c", nullptr}, {".Z", "zcat", nullptr},
    {".zip", "unzip -p", nullptr},    {".lha", "lha -pq", nullptr}, {".lzh", "lha -pq", nullptr},
    {".bz2", "bzip2 -d -c", nullptr},
};

}  // extern "C"

namespace {

enum OpenMode { PLAIN_FILE, COMMAND, STANDARD_INPUT };

bool EndsWith(const char* path, const char* extension) {
  const size_t length = std::strlen(path), end = std::strlen(extension);
  return end < length && std::strcmp(path + length - end, extension) == 0;
}

/// The quote in which the shell is after reading this text, or 0.
char OpenQuote(const char* text, const char* end) {
  char quote = 0;
  for (; text < end; ++text) {
    if (*text == '\\' && quote != '\'') {
      ++text;
    } else if (quote ? *text == quote : *text == '"' || *text == '\'') {
      quote = quote ? 0 : *text;
    }
  }
  return quote;
}

char* Append(char* out, const char* text, size_t length) {
  std::memcpy(out, text, length);
  return out + length;
}

/// As one word that the shell leaves as it is and the command takes for no option.
char* AppendQuoted(char* out, const char* path) {
  *out++ = '\'';
  if (*path == '-') out = Append(out, "./", 2);
  for (; *path; ++path) {
    if (*path == '\'') {
      out = Append(out, "'\\''", 4);
    } else {
      *out++ = *path;
    }
  }
  *out++ = '\'';
  return out;
}

/// The shell's line, to be freed; null when the command has the name inside a longer quoted text,
/// where the shell would read it.
char* CommandLine(const char* command, const char* path) {
  const char* end = command + std::strlen(command);
  const char* place = std::strstr(command, "%s");
  const char* rest = place ? place + 2 : end;
  if (place) {
    const char quote = OpenQuote(command, place);
    if (quote) {  // ours take the place of quotes around the name alone
      if (place[-1] != quote || *rest != quote) return nullptr;
      --place;
      ++rest;
    }
  }
  // A quote in the path becomes four characters.
  char* const line =
      static_cast<char*>(safe_malloc(static_cast<int>(end - command + 4 * std::strlen(path) + 8)));
  char* out = Append(line, command, (place ? place : end) - command);
  if (!place) *out++ = ' ';
  out = AppendQuoted(out, path);
  out = Append(out, rest, end - rest);
  *out = 0;
  return line;
}

}  // namespace

extern "C" {

void PkzAddList(const char* extension, const char* command) {
  auto* const entry = static_cast<decoder_entry*>(safe_malloc(sizeof(decoder_entry)));
  if (*extension == '.') {
    entry->extension = safe_strdup(extension);
  } else {
    const size_t length = std::strlen(extension);
    char* const copy = static_cast<char*>(safe_malloc(static_cast<int>(length + 2)));
    *copy = '.';
    std::memcpy(copy + 1, extension, length + 1);
    entry->extension = copy;
  }
  entry->command = safe_strdup(command);
  entry->next = decopts;
  decopts = entry;
}

/// Null for a file that can't be read or that no command is for.
decoder_entry* PkzSearchFile(const char* path) {
  if (access(path, R_OK) != 0) return nullptr;
  for (decoder_entry* entry = decopts; entry; entry = entry->next) {
    if (EndsWith(path, entry->extension)) return entry;
  }
  for (decoder_entry& entry : declist) {
    if (EndsWith(path, entry.extension)) return &entry;
  }
  return nullptr;
}

/// The path's end from the dot on; null when it has none.
const char* PkzGetExtension(const char* path) {
  if (const decoder_entry* entry = PkzSearchFile(path))
    return path + std::strlen(path) - std::strlen(entry->extension);
  return std::strrchr(path, '.');
}

/// PkzCloseFile wants the mode back.
std::FILE* PkzOpenFile(const char* path, int* mode) {
  *mode = PLAIN_FILE;
  if (std::strcmp(path, "-") == 0) {
    *mode = STANDARD_INPUT;
    return stdin;
  }
  if (const decoder_entry* entry = PkzSearchFile(path)) {
    char* const line = CommandLine(entry->command, path);
    std::FILE* const pipe = line ? popen(line, "r") : nullptr;
    std::free(line);
    if (pipe) {
      *mode = COMMAND;
      return pipe;
    }
  }
  return std::fopen(path, "r");
}

int PkzCloseFile(std::FILE* stream, int mode) {
  switch (mode) {
    case PLAIN_FILE:
      return std::fclose(stream);
    case COMMAND:
      return pclose(stream);
    default:
      return mode - 1;
  }
}

}  // extern "C"
