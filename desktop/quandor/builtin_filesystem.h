#pragma once

#include <tcl.h>

/// Lets the interpreter find built-in files wherever it looks for a file to read. Whether such a
/// file can be written is asked of the disk.
void RegisterBuiltinFilesystem();

/// To be called when a built-in file has come: the interpreter remembers where names lead.
void BuiltinFilesChanged();

/// Whether the name is one of the interpreter's own library, all of which lies inside the program.
/// It is never looked for on the disk, where it would depend on the working directory.
bool IsInLibrary(const char* name);

/// A name for the file NAME on the disk, which is never that of a built-in file.
Tcl_Obj* NameOnDisk(const char* name);
