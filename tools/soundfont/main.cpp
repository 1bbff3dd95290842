// Lists the presets of a SoundFont: bank, preset number and name.

#include <cstdio>
#include <cstring>
#include <memory>
#include <string>

#include "tools/common/program.h"
#include "tools/soundfont/soundfont.h"

namespace {

/// Brackets have a meaning in the menus that are made from the list.
std::string ListedName(const StoredName& stored) {
  std::string name(stored.data(), strnlen(stored.data(), stored.size()));
  for (char& letter : name) {
    if (letter == '[') letter = '(';
    if (letter == ']') letter = ')';
    if (letter < ' ' || letter > '~' || letter == '{' || letter == '}') letter = ' ';
  }
  return name;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) fail("usage: bankdump soundfont\n");
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(argv[1], "r"), std::fclose);
  if (!file) fail("can't open soundfont file\n");
  SoundFont font;
  if (!LoadSoundFont(font, file.get(), true)) fail("fail to read soundfont file\n");
  for (size_t i = 0; i + 1 < font.presets.size(); ++i) {
    const Preset& preset = font.presets[i];
    std::printf("%d %d %s\n", preset.bank, preset.preset, ListedName(preset.name).c_str());
  }
  if (std::fflush(stdout) != 0 || std::ferror(stdout))
    fail("bankdump: the list can't be written: %m\n");
  if (font.is_cut_off) fail("the soundfont file is cut off: there may be more presets\n");
}
