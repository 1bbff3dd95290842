#pragma once

#include <cstdint>

/// A file that the program carries inside itself. Scripts find it by exactly this name: "./a" is
/// not "a".
struct BuiltinFileEntry {
  const char* name;
  const char* data;
  int32_t length;
  int32_t flag;  ///< always 0
  BuiltinFileEntry* next;
};

/// Makes the files known that are compiled into the program. Further calls do nothing.
void BuildBuiltinFileIndex();

/// Adds a file, in front of others of the same name. The data must stay where they are. Without
/// memory nothing is added.
void AddBuiltinFile(const char* name, const char* data, int32_t length);

/// Answers the file's data, or null when there is none of this name.
const char* FindBuiltinFile(const char* name, int32_t* length = nullptr);
