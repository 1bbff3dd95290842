#pragma once

#include <tcl.h>

/// Answers an interpreter with Tk, [incr Tcl] and [incr Tk], whose scripts come from inside the
/// program, with the arguments in `argv`. Null when it can't start: the user has been told then.
Tcl_Interp* StartInterpreter(int argc, char** argv);

/// Tells the user what went wrong: in a window if there can be one, else on standard error, and
/// then the program ends with status 1.
void ReportFailure(Tcl_Interp* interp);
