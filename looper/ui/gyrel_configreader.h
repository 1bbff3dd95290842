// The readers of the configuration's sections, and what they share.
#pragma once

#include <charconv>
#include <cmath>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "looper/core/gyrel_browser.h"
#include "looper/core/gyrel_xml.h"

class ConfigFile;
struct GyrScreen;

void ConfigureVideo(const xmlNode& video, ConfigFile& config);
/// The banks that the display of the patches names.
std::vector<PatchBank> ReadPatchBanks(const xmlNode& display);
/// A comment may be a line of the help pages: "HELP:left column:right column".
void CheckForHelp(const xmlNode& node, GyrScreen& screen);

/// Where the installed files are.
std::string GetSharedFolder();
/// $HOME. Without it, the process ends.
std::string GetHomeFolder();
/// Where the user's files are.
std::string GetUserFolder();
bool FileExists(const std::string& path);
/// Nothing when it can't be read or is empty.
std::optional<std::string> ReadFile(const std::string& path);

/// Null when the file can't be read or isn't well-formed; the library then says where.
XmlFile ReadXmlFile(const std::string& path);

/// Without the blanks at both ends.
std::string_view RemoveSpaces(std::string_view text);
/// One part for each delimiter, and one more.
std::vector<std::string_view> Split(std::string_view text, std::string_view delimiter);

/// The number that the text begins with; 0 when there is none, or none that fits.
template <typename Number>
Number LeadingNumber(std::string_view text) {
  text = RemoveSpaces(text);
  if (text.starts_with('+')) text.remove_prefix(1);
  Number value = 0;
  std::from_chars(text.data(), text.data() + text.size(), value);
  return std::isfinite(static_cast<double>(value)) ? value : 0;
}

template <typename Number>
std::optional<Number> GetNumber(const xmlNode& element, const char* name) {
  const auto text = GetAttribute(element, name);
  return text ? std::optional(LeadingNumber<Number>(*text)) : std::nullopt;
}

/// "1,2,3" as numbers.
template <typename Number>
std::vector<Number> ExtractArray(std::string_view text, std::string_view delimiter = ",") {
  std::vector<Number> values;
  for (const std::string_view part : Split(text, delimiter)) {
    values.push_back(LeadingNumber<Number>(part));
  }
  return values;
}

/// In bold red.
[[gnu::format(printf, 1, 2)]] void PrintWarning(const char* format, ...);
