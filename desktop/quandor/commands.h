#pragma once

#include <tcl.h>

/// Gives the interpreter the commands `source` and `file` that know the built-in files, and
/// `Et_NewBuiltinFile`. Its own `file` becomes `Et_FileCmd`.
void CreateCommands(Tcl_Interp* interp);
