/*
 * Keeps the program's built-in files in a hash table of linked chains. The compiled-in table is
 * threaded into it once, and files added at run time join the same chains, where a lookup compares
 * names one by one. New entries go to the head of their chain, so the index has to be built before
 * files are added if those are to win over compiled-in ones.
 */
#include "desktop/quandor/builtin_files.h"

#include <tcl.h>

#include <cstring>
#include <iterator>
#include <new>

extern "C" BuiltinFileEntry BuiltinFileTable[], BuiltinFileTableEnd[];  // builtin_table.S

namespace {

BuiltinFileEntry* chains[269];

BuiltinFileEntry*& ChainOf(const char* name) {
  uint32_t hash = 0;
  for (; *name; ++name) hash ^= (hash << 5) ^ static_cast<signed char>(*name);
  // For example, "ab" hashes to 3107 and lands in chain 148.
  if (hash >> 31) hash = -hash;
  return chains[hash % std::size(chains)];
}

void Insert(BuiltinFileEntry* entry) {
  BuiltinFileEntry*& chain = ChainOf(entry->name);
  entry->next = chain;
  chain = entry;
}

}  // namespace

void BuildBuiltinFileIndex() {
  static bool built = false;
  if (built) return;
  built = true;
  for (BuiltinFileEntry* entry = BuiltinFileTable; entry != BuiltinFileTableEnd; ++entry) {
    Insert(entry);
  }
}

void AddBuiltinFile(const char* name, const char* data, int32_t length) {
  // Entry and name share one block, so the caller's name may go away afterwards, while the data
  // are only pointed to.
  const size_t name_size = std::strlen(name) + 1;
  char* memory = Tcl_AttemptAlloc(sizeof(BuiltinFileEntry) + name_size);
  if (!memory) return;
  char* own_name = memory + sizeof(BuiltinFileEntry);
  std::memcpy(own_name, name, name_size);
  Insert(new (memory) BuiltinFileEntry{own_name, data, length, 0, nullptr});
}

const char* FindBuiltinFile(const char* name, int32_t* length) {
  for (const BuiltinFileEntry* entry = ChainOf(name); entry; entry = entry->next) {
    if (std::strcmp(entry->name, name) == 0) {
      if (length) *length = entry->length;
      return entry->data;
    }
  }
  return nullptr;
}
