// Runs a Tcl script from the disk in the interpreter that the wizard has, as `wish` does in its
// own.
//   desktop-quandor-wish SCRIPT

#include <cstdio>

#include "desktop/quandor/shell.h"

int main(int argc, char** argv) {
  Tcl_Interp* interp = StartInterpreter(argc, argv);
  if (!interp || argc != 2) return 1;
  if (Tcl_EvalFile(interp, argv[1]) == TCL_OK) return 0;
  std::puts(Tcl_GetVar(interp, "errorInfo", TCL_GLOBAL_ONLY));
  return 1;
}
