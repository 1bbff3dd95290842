// Loads modules: shared objects with their own parameters and needs.

#include <dlfcn.h>
#include <elf.h>
#include <link.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <limits>

#include "basics/number_text.h"
#include "drivers/kern/internal.h"
#include "drivers/kern/module.h"

namespace kern {
namespace {

/// What other kernels load by itself and this one has built in.
constexpr std::string_view BUILT_IN[] = {"serial_core", "scsi_mod"};

struct Module {
  std::filesystem::path path;
  void* handle;
};
// In the order in which their `init_module` succeeded, so a module stands behind those it needs.
// `unload_modules` relies on this and starts at the back.
std::vector<Module> modules;
bool loading = false;

/// Texts of parameters stay as long as the process.
std::vector<std::unique_ptr<std::string>> parameter_texts;

/// A section of the file: where it is in it, and where in memory, from the module's base.
struct Section {
  size_t offset = 0, size = 0;
  uintptr_t address = 0;
};

// Walks the section headers of the ELF file. A section's name is an offset into the text of
// another section, the one that `e_shstrndx` selects. Without a match the answer is all zeros,
// which callers see as a section of size 0.
Section FindSection(const std::string& file, std::string_view name) {
  ElfW(Ehdr) header;
  if (file.size() < sizeof header) return {};
  std::memcpy(&header, file.data(), sizeof header);
  const auto read = [&](size_t index) {
    // Starts zeroed, so a header that would lie beyond the end of the file reads as an empty one.
    ElfW(Shdr) section{};
    const size_t offset = header.e_shoff + index * sizeof section;
    if (offset + sizeof section <= file.size())
      std::memcpy(&section, file.data() + offset, sizeof section);
    return section;
  };
  const ElfW(Shdr) names = read(header.e_shstrndx);
  for (size_t i = 0; i < header.e_shnum; ++i) {
    const ElfW(Shdr) section = read(i);
    const size_t text = names.sh_offset + section.sh_name;
    if (text < file.size() && name == file.c_str() + text &&
        section.sh_offset + section.sh_size <= file.size())
      return {section.sh_offset, section.sh_size, section.sh_addr};
  }
  return {};
}

std::string ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  // Opening a folder succeeds and only reading fails, so the first read decides. A missing, an
  // empty and an unreadable file all give the same empty text.
  if (file.peek() == std::ifstream::traits_type::eof()) return "";  // a folder opens, too
  return {std::istreambuf_iterator<char>(file), {}};
}

/// The modules that a line "depends=a,b" names.
std::vector<std::string> DependenciesOf(const std::string& file) {
  const Section info = FindSection(file, ".modinfo");
  std::vector<std::string> names;
  // The section is a row of texts that each end in a zero byte. `c_str() + at` yields one of them,
  // and the added 1 steps over its zero.
  for (size_t at = info.offset; at < info.offset + info.size;) {
    const std::string line = file.c_str() + at;
    at += line.size() + 1;
    if (!line.starts_with("depends=")) continue;
    // The names begin behind the 8 characters of "depends=". For "depends=a,b", `begin` 8 and
    // `end` 9 give "a", then 10 and 11 give "b". With nothing behind the equals sign the loop
    // doesn't run.
    for (size_t begin = 8; begin < line.size();) {
      const size_t end = std::min(line.find(',', begin), line.size());
      names.push_back(line.substr(begin, end - begin));
      begin = end + 1;
    }
  }
  return names;
}

template <typename Number>
bool SetNumber(void* variable, const std::string& text) {
  const char* end;
  const bool negative = text.starts_with('-');
  // `parse_number` takes no sign, so the minus is skipped here and applied afterwards. A number
  // too large for `int64_t` becomes negative in the cast, which the test of `magnitude` below
  // rejects.
  const auto magnitude = static_cast<int64_t>(parse_number(text.c_str() + negative, &end));
  const int64_t value = negative ? -magnitude : magnitude;
  // Refuses text without digits, text with anything behind the number, and values outside the
  // type: "-1" fails for an unsigned parameter, 65536 for a 16-bit one. The variable is written
  // only after all tests.
  if (end == text.c_str() + negative || *end != 0 || magnitude < 0 ||
      value < std::numeric_limits<Number>::min() || value > std::numeric_limits<Number>::max())
    return false;
  *static_cast<Number*>(variable) = static_cast<Number>(value);
  return true;
}

bool Set(const Parameter& parameter, const std::string& text) {
  switch (parameter.type) {
    case ParameterType::INT:
      return SetNumber<int>(parameter.value, text);
    case ParameterType::UNSIGNED:
      return SetNumber<unsigned>(parameter.value, text);
    case ParameterType::UNSIGNED_SHORT:
      return SetNumber<uint16_t>(parameter.value, text);
    case ParameterType::TEXT:
      // The module keeps a bare pointer to the characters. Each string has its own heap object, so
      // it stays in place when the vector grows.
      parameter_texts.push_back(std::make_unique<std::string>(text));
      *static_cast<const char**>(parameter.value) = parameter_texts.back()->c_str();
      return true;
  }
  return false;
}

// The file tells where the section with the table of parameters lies and how large it is; the
// entries themselves are read from the loaded image, where their pointers are relocated. Values
// set before an unknown name or a bad text is met stay set.
int SetParameters(void* handle, const std::string& file,
                  const std::map<std::string, std::string>& values) {
  const link_map* map;
  dlinfo(handle, RTLD_DI_LINKMAP, &map);
  const Section section = FindSection(file, "kern_parameters");
  const auto* const first = reinterpret_cast<const Parameter*>(map->l_addr + section.address);
  const auto* const last = first + section.size / sizeof(Parameter);
  for (const auto& [name, value] : values) {
    const Parameter* const parameter = std::find_if(
        first, last, [&](const Parameter& candidate) { return name == candidate.name; });
    if (parameter == last) return -ENOENT;
    if (!Set(*parameter, value)) return -EINVAL;
  }
  return 0;
}

}  // namespace

bool is_module_loading() { return loading; }

// Loads what the module needs first, by recursion and without parameters, from the same folder. A
// failure there ends the load before this module is opened.
int load_module(const std::string& path, const std::map<std::string, std::string>& parameters) {
  const std::string file = ReadFile(path);
  if (file.empty()) return -ENOENT;
  for (const std::string& name : DependenciesOf(file)) {
    const std::filesystem::path needed = std::filesystem::path(path).replace_filename(name + ".ko");
    if (std::find(std::begin(BUILT_IN), std::end(BUILT_IN), name) != std::end(BUILT_IN) ||
        std::any_of(modules.begin(), modules.end(), [&](const Module& module) {
          // Only the file name counts, so a module loaded from another folder under the same name
          // satisfies the need.
          return module.path.filename() == needed.filename();
        }))
      continue;
    if (const int result = load_module(needed, {}); result < 0) return result;
  }
  // A path without a slash would make `dlopen` search the library folders, hence the absolute one.
  // `RTLD_GLOBAL` offers the symbols to modules loaded later, and `RTLD_NOW` makes an unresolved
  // function fail here instead of at its first call.
  void* const handle = dlopen(std::filesystem::absolute(path).c_str(), RTLD_NOW | RTLD_GLOBAL);
  if (!handle) {
    std::fprintf(stderr, "%s\n", dlerror());
    return -ENOEXEC;
  }
  const auto init = reinterpret_cast<int (*)()>(dlsym(handle, "init_module"));
  // Parameters are set before `init` runs, so that it already sees their values.
  int result = init ? SetParameters(handle, file, parameters) : -ENOEXEC;
  if (result == 0) {
    loading = true;
    result = init();
    loading = false;
  }
  if (result == 0) modules.push_back({path, handle});
  return result;
}

void unload_modules() {
  for (; !modules.empty(); modules.pop_back()) {
    const auto cleanup =
        reinterpret_cast<void (*)()>(dlsym(modules.back().handle, "cleanup_module"));
    if (cleanup) cleanup();
  }
}

}  // namespace kern
