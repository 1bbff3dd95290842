// Prints a line for each sound card that the kernel drives:
//   alsa:NUMBER:CATEGORY:[audio]:[midi]:LONG NAME:NAME
// `audio` says that it plays sound, `midi` that it has a MIDI interface. No two names are the same.

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <set>
#include <string>

namespace {

/// By the beginning of the driver's name.
constexpr const char* CATEGORIES[][2] = {{"HDA", "integrated"},
                                         {"ICH", "integrated"},
                                         {"VIA", "integrated"},
                                         {"ATIIXP", "integrated"},
                                         {"NFORCE", "integrated"},
                                         {"SI7018", "integrated"},
                                         {"USB", "usb"},
                                         {"EMU10K1", "consumer"},
                                         {"Audigy", "consumer"},
                                         {"CA0106", "consumer"},
                                         {"SB", "consumer"},
                                         {"CMI8788", "consumer"},
                                         {"ICE17", "pro"},
                                         {"RME", "pro"},
                                         {"H-DSP", "pro"},
                                         {"Echo", "pro"},
                                         {"VX", "pro"}};

std::string category(const std::string& driver, const std::string& long_name) {
  if (driver.ends_with("MODEM")) return "modem";
  if (long_name.find(" at fw") != std::string::npos) return "firewire";
  for (const auto& [beginning, category] : CATEGORIES)
    if (driver.starts_with(beginning)) return category;
  return "unknown";
}

/// Takes what is before the delimiter, or all, off the text; without the blanks around it.
std::string cut(std::string& text, const std::string& delimiter) {
  const size_t end = std::min(text.find(delimiter), text.size());
  std::string part = text.substr(0, end);
  text.erase(0, end + delimiter.size());
  part.erase(part.find_last_not_of(' ') + 1);
  part.erase(0, part.find_first_not_of(' '));
  return part;
}

}  // namespace

int main() {
  std::set<std::string> names;
  std::ifstream cards("/proc/asound/cards");
  for (std::string line, long_name; std::getline(cards, line) && std::getline(cards, long_name);) {
    // " 0 [PCH            ]: HDA-Intel - HDA Intel PCH", and the long name
    const std::string number = cut(line, "["), id = cut(line, "]: "), driver = cut(line, " - ");
    std::string name = cut(line, "\n");
    long_name = cut(long_name, "\n");
    std::replace(name.begin(), name.end(), ':', ' ');
    if (!names.insert(name).second) name += " (" + id + ")";
    std::replace(long_name.begin(), long_name.end(), ':', ' ');

    bool plays = false, has_midi = false;
    std::error_code error;  // the card may have been unplugged
    for (const auto& entry :
         std::filesystem::directory_iterator("/proc/asound/card" + number, error)) {
      const std::string device = entry.path().filename();
      plays |= device.starts_with("pcm") && device.ends_with("p");
      has_midi |= device.starts_with("midi");
    }
    std::cout << "alsa:" << number << ':' << category(driver, long_name) << ':'
              << (plays ? "audio" : "") << ':' << (has_midi ? "midi" : "") << ':' << long_name
              << ':' << name << '\n';
  }
}
