/*
 * Finds the configuration's folders, reads its files whole and cuts their text into pieces.
 * RemoveSpaces and Split copy nothing: their views point into the caller's text, which has to
 * outlive them. A missing HOME ends the process, while an unreadable file is left to the caller.
 */
#include "looper/ui/gyrel_configreader.h"

#include <libxml/parser.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>

#include "basics/own_files.h"

std::string GetHomeFolder() {
  const char* const home = std::getenv("HOME");
  if (!home) {
    std::puts("INIT: ERROR: HOME isn't set: there is no folder for the configuration.");
    std::exit(1);
  }
  return home;
}

std::string GetSharedFolder() { return OwnFile("share/gyrel"); }

std::string GetUserFolder() { return GetHomeFolder() + "/.gyrel"; }

bool FileExists(const std::string& path) { return access(path.c_str(), F_OK) == 0; }

std::optional<std::string> ReadFile(const std::string& path) {
  std::ostringstream content;
  content << std::ifstream(path, std::ios::binary).rdbuf();
  // Inserting a buffer that yields no characters sets the stream's failbit, so a failed opening
  // and an empty file both end up as nothing.
  return content ? std::optional(content.str()) : std::nullopt;
}

XmlFile ReadXmlFile(const std::string& path) {
  const std::string content = ReadFile(path).value_or("");
  return XmlFile(xmlReadMemory(content.data(), static_cast<int>(content.size()), path.c_str(),
                               nullptr, XML_PARSE_NONET));
}

std::string_view RemoveSpaces(std::string_view text) {
  const size_t begin = text.find_first_not_of(' ');
  if (begin == text.npos) return {};
  return text.substr(begin, text.find_last_not_of(' ') + 1 - begin);
}

// "a,,b" gives "a", "" and "b", and an empty text gives one empty part. The delimiter must not be
// empty: it would be found at 0 forever.
std::vector<std::string_view> Split(std::string_view text, std::string_view delimiter) {
  std::vector<std::string_view> parts;
  for (size_t end; (end = text.find(delimiter)) != text.npos;) {
    parts.push_back(text.substr(0, end));
    text.remove_prefix(end + delimiter.size());
  }
  parts.push_back(text);
  return parts;
}

void PrintWarning(const char* format, ...) {
  std::printf("\033[31;1m");
  va_list arguments;
  va_start(arguments, format);
  std::vprintf(format, arguments);
  va_end(arguments);
  std::printf("\033[0m");
}
