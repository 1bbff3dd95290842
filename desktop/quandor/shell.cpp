#include "desktop/quandor/shell.h"

#include <tk.h>

#include <cstdio>
#include <cstdlib>

#include "desktop/quandor/builtin_files.h"
#include "desktop/quandor/builtin_filesystem.h"
#include "desktop/quandor/commands.h"
#include "desktop/quandor/format.h"

#define TCL_LIBRARY "../tcltk-quandor-0.7/local/lib/tcl" TCL_VERSION
#define TK_LIBRARY "../tcltk-quandor-0.7/local/lib/tk" TK_VERSION

extern "C" {
extern const char ConsoleScript[], ConsoleScriptEnd[];  // builtin_table.S

// Declared here since the extensions' headers need private ones of the interpreter.
int Itcl_Init(Tcl_Interp* interp);
int Itcl_SafeInit(Tcl_Interp* interp);
int Itk_Init(Tcl_Interp* interp);
}

namespace {

// A window needs Tk, which may be what has failed. `Et_MessageBox` is for a system that has a
// message box of its own.
constexpr char BGERROR[] = R"(
  proc Et_Bgerror err {
    set info ""
    catch {set info $::errorInfo}
    if {![catch {bgerror $err}]} return
    if {$info ne ""} {set err $info}
    if {[catch {Et_MessageBox {Error} $err}]} {puts stderr $err}
    exit 1
  }
)";

void SetVariables(Tcl_Interp* interp, int argc, char** argv) {
  Tcl_Obj* arguments = Tcl_NewListObj(0, nullptr);
  Tcl_DString text;
  for (int i = 1; i < argc; ++i) {
    Tcl_ExternalToUtfDString(nullptr, argv[i], -1, &text);
    Tcl_ListObjAppendElement(nullptr, arguments, Tcl_NewStringObj(Tcl_DStringValue(&text), -1));
    Tcl_DStringFree(&text);
  }
  Tcl_SetVar2Ex(interp, "argv", nullptr, arguments, TCL_GLOBAL_ONLY);
  Tcl_SetVar2Ex(interp, "argc", nullptr, Tcl_NewIntObj(argc - 1), TCL_GLOBAL_ONLY);
  Tcl_ExternalToUtfDString(nullptr, argv[0], -1, &text);
  Tcl_SetVar(interp, "argv0", Tcl_DStringValue(&text), TCL_GLOBAL_ONLY);
  Tcl_DStringFree(&text);
  Tcl_SetVar(interp, "tcl_interactive", "0", TCL_GLOBAL_ONLY);
  Tcl_SetVar(interp, "tcl_library", TCL_LIBRARY, TCL_GLOBAL_ONLY);
  Tcl_SetVar(interp, "tcl_libPath", TCL_LIBRARY, TCL_GLOBAL_ONLY);
  Tcl_SetVar(interp, "tk_library", TK_LIBRARY, TCL_GLOBAL_ONLY);
}

/// Lets the interpreter find a library's commands when they are first used. The scripts change
/// `auto_path`, by which it would find them otherwise.
void LoadIndex(Tcl_Interp* interp, const char* library) {
  GlobalEvalFormatted(interp, "set dir %s;source $dir/tclIndex;unset dir", library);
}

int Et_AppInit(Tcl_Interp* interp) {
  if (Itcl_Init(interp) != TCL_OK) {
    std::fputs("Et_AppInit(): Itcl initialization error.\n", stderr);
    return TCL_ERROR;
  }
  Tcl_StaticPackage(interp, "Itcl", Itcl_Init, Itcl_SafeInit);
  if (Itk_Init(interp) != TCL_OK) {
    std::fputs("Et_AppInit(): Itk initialization error.\n", stderr);
    return TCL_ERROR;
  }
  Tcl_StaticPackage(interp, "Itk", Itk_Init, nullptr);
  LoadIndex(interp, "$itk::library");
  return TCL_OK;
}

int Initialize(Tcl_Interp* interp) {
  if (Tcl_Init(interp) != TCL_OK) return TCL_ERROR;
  LoadIndex(interp, "$tcl_library");
  // Tk would look for this package on the disk.
  GlobalEvalFormatted(interp, "source $tcl_library/msgcat.tcl");
  if (Tk_Init(interp) != TCL_OK) return TCL_ERROR;
  Tcl_StaticPackage(interp, "Tk", Tk_Init, Tk_SafeInit);
  LoadIndex(interp, "$tk_library");
  Tcl_LinkVar(interp, "Et_EvalTrace", reinterpret_cast<char*>(&Et_EvalTrace), TCL_LINK_BOOLEAN);
  Tcl_SetVar(interp, "et_version", "3.11", TCL_GLOBAL_ONLY);
  return Et_AppInit(interp);
}

}  // namespace

Tcl_Interp* StartInterpreter(int argc, char** argv) {
  setenv("TCL_LIBRARY", TCL_LIBRARY, 1);
  setenv("TK_LIBRARY", TK_LIBRARY, 1);
  Tcl_FindExecutable(argv[0]);
  Tcl_Interp* interp = Tcl_CreateInterp();
  BuildBuiltinFileIndex();
  AddBuiltinFile("builtin:/console.tcl", ConsoleScript, ConsoleScriptEnd - ConsoleScript);
  RegisterBuiltinFilesystem();
  CreateCommands(interp);
  SetVariables(interp, argc, argv);
  Tcl_Eval(interp, BGERROR);
  // The library's scripts are those of this very version, and ask for it too.
  if (!Tcl_PkgRequire(interp, "Tcl", TCL_PATCH_LEVEL, 1)) {
    EvalFormatted(interp,
                  "Et_Bgerror \"Tcl header version (%s) does not match  Tcl library "
                  "($tcl_version)\"",
                  TCL_VERSION);
    return nullptr;
  }
  if (Initialize(interp) != TCL_OK) {
    ReportFailure(interp);
    return nullptr;
  }
  return interp;
}

void ReportFailure(Tcl_Interp* interp) {
  Tcl_Obj* const command[] = {Tcl_NewStringObj("Et_Bgerror", -1), Tcl_GetObjResult(interp)};
  Tcl_EvalObjEx(interp, Tcl_NewListObj(2, command), TCL_EVAL_DIRECT);
}
