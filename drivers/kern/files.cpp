/*
 * Keeps what a module shows to programs: /proc entries in a list searched by full path, character
 * devices in a map by major number, and the program's memory in pages made on demand. Making an
 * entry or registering a device first asks whether this acquisition shall fail, then takes a note
 * that the matching removal drops. The texts that the kernel itself adds to /proc take no notes
 * and are looked up before the module's entries. `control_device` plays the program: it opens a
 * device, puts a record into the program's memory, and hands the driver its address.
 */
#include "drivers/kern/files.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <memory>

#include "drivers/kern/internal.h"
#include "drivers/kern/machine.h"
#include "drivers/kern/memory.h"

namespace kern {

struct ProcEntry {
  std::string path;
  ProcReader reader;  ///< null for a folder
  void* context;
};

namespace {

struct ProcText {
  std::function<std::string()> read;
  std::function<int(const std::string&)> write;
};

// Held by pointer, since modules keep the address of an entry as a parent and for later calls, and
// its note is keyed by it; growing the list must not move entries.
std::vector<std::unique_ptr<ProcEntry>> entries;
std::map<std::string, ProcText> texts;

struct RegisteredDevice {
  const CharacterDevice* device;
  std::string name;
};
std::map<int, RegisteredDevice> devices;
constexpr int FIRST_DYNAMIC_MAJOR = 254;

/// A program's memory: there from its first use on, but for the first addresses, where null
/// pointers lead.
constexpr uint32_t USER_BEGIN = 0x10000, USER_END = 0xC0000000, RECORD = 0x08048000;
// Indexed by address divided by the page size. A page appears, filled with zeros, when one of its
// bytes is first touched, even by a read.
std::map<uint32_t, std::array<uint8_t, PAGE_SIZE>> user_pages;

// The sum is made in 64 bits so that it can't wrap: 0xFFFFFFFF with size 2 gives 0x100000001 and
// is refused. The end is exclusive: 0xBFFFFFF0 with size 16 just fits, with 17 it doesn't.
bool IsUserMemory(uint32_t address, size_t size) {
  return address >= USER_BEGIN && uint64_t{address} + size <= USER_END;
}

uint8_t& UserByte(uint32_t address) { return user_pages[address / PAGE_SIZE][address % PAGE_SIZE]; }

std::string PathOf(const char* name, const ProcEntry* parent) {
  return (parent ? parent->path : "/proc") + "/" + name;
}

ProcEntry* Make(const char* name, const ProcEntry* parent, ProcReader reader, void* context,
                Place place) {
  if (acquisition_fails()) return nullptr;
  entries.push_back(std::make_unique<ProcEntry>(PathOf(name, parent), reader, context));
  ProcEntry* const entry = entries.back().get();
  take_note("proc entry", key_of(entry), entry->path, place);
  return entry;
}

// Calls the reader again and again with the length of the text so far as the offset: after a first
// piece of 100 bytes the next call gets offset 100. It stops when the reader sets `end` or writes
// nothing.
std::string Read(const ProcEntry& entry) {
  std::string text;
  std::array<char, PAGE_SIZE> page;
  for (int end = 0; !end;) {
    char* start = nullptr;
    const int length = entry.reader(page.data(), &start, static_cast<long>(text.size()), PAGE_SIZE,
                                    &end, entry.context);
    if (length <= 0) break;
    if (length > static_cast<int>(PAGE_SIZE))
      fatal_finding("%s writes %d bytes into a page", entry.path.c_str(), length);
    // A reader may point `start` at the place in the page where its piece begins; otherwise the
    // piece begins with the page.
    text.append(start ? start : page.data(), length);
  }
  return text;
}

}  // namespace

ProcEntry* make_proc_folder(const char* name, ProcEntry* parent, Place place) {
  return Make(name, parent, nullptr, nullptr, place);
}

ProcEntry* make_proc_file(const char* name, int, ProcEntry* parent, ProcReader reader,
                          void* context, Place place) {
  return Make(name, parent, reader, context, place);
}

void remove_proc_entry(const char* name, ProcEntry* parent) {
  const std::string path = PathOf(name, parent);
  const auto entry = std::find_if(entries.begin(), entries.end(),
                                  [&](const auto& other) { return other->path == path; });
  if (entry == entries.end()) {
    finding("%s is removed but not there", path.c_str());
    return;
  }
  // Entries inside are reported but stay, and the removal goes on. The added slash keeps /proc/ab
  // from counting as a part of /proc/a.
  for (const auto& other : entries) {
    if (other->path.starts_with(path + "/"))
      finding("%s is removed, and %s is still in it", path.c_str(), other->path.c_str());
  }
  // The note's key is the entry's address, so it is dropped while the entry still exists.
  drop_note("proc entry", key_of(entry->get()));
  entries.erase(entry);
}

void add_proc_text(const std::string& path, std::function<std::string()> read,
                   std::function<int(const std::string&)> write) {
  texts[path] = {std::move(read), std::move(write)};
}

void remove_proc_text(const std::string& path) { texts.erase(path); }

int read_proc(const std::string& path, std::string& text) {
  if (const auto found = texts.find(path); found != texts.end()) {
    text = found->second.read();
    return 0;
  }
  for (const auto& entry : entries) {
    if (entry->path != path) continue;
    if (!entry->reader) return -EISDIR;
    text = Read(*entry);
    return 0;
  }
  return -ENOENT;
}

// Without a writer for this path, reading it tells which error fits: -ENOENT or -EISDIR from
// `read_proc`, or -EACCES for what can only be read. This does run the reader.
int write_proc(const std::string& path, const std::string& text) {
  const auto found = texts.find(path);
  if (found != texts.end() && found->second.write) return found->second.write(text);
  std::string ignored;
  const int result = read_proc(path, ignored);
  return result < 0 ? result : -EACCES;
}

int register_character_device(const char* name, const CharacterDevice* device, Place place) {
  if (acquisition_fails()) return -EBUSY;
  // Counts down to the first free number: the first device gets 254, the next 253, and a number
  // given back is used again.
  int major = FIRST_DYNAMIC_MAJOR;
  while (devices.contains(major)) --major;
  devices[major] = {device, name};
  take_note("device number", major, name, place);
  return major;
}

void unregister_character_device(int major, const char* name) {
  const auto device = devices.find(major);
  if (device == devices.end() || device->second.name != name) {
    finding("device number %d is given back but not held by %s", major, name);
    return;
  }
  devices.erase(device);
  drop_note("device number", major);
}

bool caller_is_administrator() { return true; }

bool copy_from_user(void* out, uint32_t address, size_t size, Place place) {
  // Checked before the address, so that a caller that may not sleep is reported even when the copy
  // is refused.
  check_sleep("a program's memory", place);
  if (!IsUserMemory(address, size)) return false;
  for (size_t i = 0; i < size; ++i)
    static_cast<uint8_t*>(out)[i] = UserByte(address + static_cast<uint32_t>(i));
  return true;
}

bool copy_to_user(uint32_t address, const void* bytes, size_t size, Place place) {
  check_sleep("a program's memory", place);
  if (!IsUserMemory(address, size)) return false;
  for (size_t i = 0; i < size; ++i)
    UserByte(address + static_cast<uint32_t>(i)) = static_cast<const uint8_t*>(bytes)[i];
  return true;
}

// Takes the device with the lowest major number. A driver without `open` counts as opened. The
// record is copied back even when `control` fails, and keeps its size.
int control_device(unsigned command, std::string& record) {
  if (devices.empty()) return -ENODEV;
  const CharacterDevice& device = *devices.begin()->second.device;
  if (const int result = device.open ? device.open() : 0; result < 0) return result;
  copy_to_user(RECORD, record.data(), record.size());
  const int result = device.control(command, RECORD);
  copy_from_user(record.data(), RECORD, record.size());
  return result;
}

}  // namespace kern
