// Quandor is a wizard that writes the user's configuration for running Windows programs. It is made
// of Tcl scripts, which this program carries inside itself, and starts with Main.itcl.

#include "basics/usage.h"
#include "desktop/quandor/format.h"
#include "desktop/quandor/shell.h"

int main(int argc, char** argv) {
  if (AnswerHelp(argc, argv, "Usage: Quandor\n")) return 0;
  Tcl_Interp* interp = StartInterpreter(argc, argv);
  if (!interp) return 1;
  if (EvalFormatted(interp, "source \"%q\"", "Main.itcl") != TCL_OK) {
    ReportFailure(interp);
    return 1;
  }
  // The wizard has closed the window when it is done, and then there is nothing to wait for.
  EvalFormatted(interp, "bind . <Destroy> {if {{%%W} eq {.}} exit}; vwait forever");
  return 0;
}
