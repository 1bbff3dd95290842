// What a module shows to programs: entries in /proc, character devices, and the programs' memory.
#pragma once

#include <cstddef>
#include <cstdint>

#include "drivers/kern/place.h"

namespace kern {

struct ProcEntry;

/// Writes up to `length` bytes of its text from `offset` on to `page` (a whole page), sets `*end`
/// when nothing follows, and answers how many it wrote. One that ignores the offset writes all at
/// once and sets `*end`.
using ProcReader = int (*)(char* page, char** start, long offset, int length, int* end,
                           void* context);

/// In `parent`, or in /proc itself. Null when it can't be made.
ProcEntry* make_proc_folder(const char* name, ProcEntry* parent, Place place = Place::current());
ProcEntry* make_proc_file(const char* name, int mode, ProcEntry* parent, ProcReader reader,
                          void* context, Place place = Place::current());
/// A folder must be empty.
void remove_proc_entry(const char* name, ProcEntry* parent);

/// What a program's call on a device file answers: 0 and more, or a negative error number.
struct CharacterDevice {
  int (*open)();
  int (*control)(unsigned command, uint32_t argument);  ///< an address in the program's memory
};

/// Answers its new major number, or a negative error number.
int register_character_device(const char* name, const CharacterDevice* device,
                              Place place = Place::current());
void unregister_character_device(int major, const char* name);

/// Whether the program that calls may administer the system.
bool caller_is_administrator();

/// Programs have 32-bit addresses. Both answer false when not all of it is there, and may sleep.
bool copy_from_user(void* out, uint32_t address, size_t size, Place place = Place::current());
bool copy_to_user(uint32_t address, const void* bytes, size_t size, Place place = Place::current());

}  // namespace kern
