/*
 * Replaces Tcl's `source` and `file` commands with ones that know built-in files, and adds a
 * command that makes new ones. `source` runs scripts from the index alone. `file` handles a few
 * forms itself and passes the rest to the interpreter's own command, kept under another name,
 * after turning the names in changing subcommands into names on the disk.
 */
#include "desktop/quandor/commands.h"

#include <sys/stat.h>

#include <charconv>
#include <cstring>
#include <string>
#include <vector>

#include "desktop/quandor/builtin_files.h"
#include "desktop/quandor/builtin_filesystem.h"
#include "desktop/quandor/format.h"

namespace {

Tcl_Obj* Word(const char* text) { return Tcl_NewStringObj(text, -1); }

// The words go in as a list and are not parsed again, so spaces, brackets or dollar signs in a
// file name have no effect.
int EvalWords(Tcl_Interp* interp, const std::vector<Tcl_Obj*>& words) {
  return Tcl_EvalObjEx(interp, Tcl_NewListObj(words.size(), words.data()), TCL_EVAL_DIRECT);
}

bool StartsWith(const char* text, const char* start) {
  return std::strncmp(text, start, std::strlen(start)) == 0;
}

/// source ?-encoding ENCODING? FILENAME
int Source(ClientData, Tcl_Interp* interp, int argc, const char** argv) {
  const bool has_encoding = argc == 4 && std::strcmp(argv[1], "-encoding") == 0;
  if (argc != 2 && !has_encoding) {
    SetResultFormatted(interp, "wrong # args: should be \"%s FILENAME\"", argv[0]);
    return TCL_ERROR;
  }
  const std::string name = argv[argc - 1];
  int32_t length;
  const char* data = FindBuiltinFile(name.c_str(), &length);
  if (!data) {
    SetResultFormatted(interp, "no such file: \"%s\"", name.c_str());
    return TCL_ERROR;
  }
  Tcl_Encoding encoding = Tcl_GetEncoding(interp, has_encoding ? argv[2] : "utf-8");
  if (!encoding) return TCL_ERROR;
  Tcl_DString script;
  Tcl_ExternalToUtfDString(encoding, data, length, &script);
  Tcl_FreeEncoding(encoding);

  // Library scripts find their neighbours by `info script`.
  Tcl_Eval(interp, "::info script");
  // Copied at once, because the next evaluation replaces the interpreter's result.
  const std::string outer = Tcl_GetStringResult(interp);
  EvalWords(interp, {Word("::info"), Word("script"), Word(name.c_str())});
  int result = Tcl_EvalEx(interp, Tcl_DStringValue(&script), Tcl_DStringLength(&script), 0);
  Tcl_DStringFree(&script);
  if (result == TCL_ERROR) {
    Tcl_AppendObjToErrorInfo(interp, Tcl_ObjPrintf("\n    (file \"%.150s\" line %d)", name.c_str(),
                                                   Tcl_GetErrorLine(interp)));
  } else {
    // A `return` at the top of a script ends it with TCL_RETURN, which for the caller of `source`
    // is plain success.
    result = TCL_OK;
  }
  // Resetting the script's name overwrites result and error details, so they are put aside and
  // restored with the code. The outer name must come back after errors as well, or the caller's
  // script would look for its neighbours in the wrong folder.
  Tcl_InterpState state = Tcl_SaveInterpState(interp, result);
  EvalWords(interp, {Word("::info"), Word("script"), Word(outer.c_str())});
  return Tcl_RestoreInterpState(interp, state);
}

int CopyToDisk(Tcl_Interp* interp, const char* data, int32_t length, const char* destination) {
  // If the destination is also a built-in name, the altered name still leads to the disk.
  Tcl_Obj* path = NameOnDisk(destination);
  Tcl_IncrRefCount(path);
  Tcl_Channel channel = Tcl_FSOpenFileChannel(interp, path, "w", 0666);
  Tcl_DecrRefCount(path);
  if (!channel) {
    SetResultFormatted(interp, "error opening file \"%s\"", destination);
    return TCL_ERROR;
  }
  // Without this, line ends and characters would be converted and the copy would differ from the
  // data.
  Tcl_SetChannelOption(nullptr, channel, "-translation", "binary");
  const bool written = Tcl_Write(channel, data, length) == length;
  // What waits in the buffer can still meet a full disk.
  if (Tcl_Close(nullptr, channel) != TCL_OK || !written) {
    SetResultFormatted(interp, "error writing file \"%s\"", destination);
    return TCL_ERROR;
  }
  Tcl_ResetResult(interp);
  return TCL_OK;
}

int Umask(Tcl_Interp* interp, int argc, const char** argv) {
  if (argc > 3) {
    SetResultFormatted(interp, "wrong # args: should be %s umask [newmask]", argv[0]);
    return TCL_ERROR;
  }
  mode_t mask = 0;
  if (argc == 3) {
    const char* end = argv[2] + std::strlen(argv[2]);
    // A leading 0 means octal: "022" and "18" both give 18. Anything left over, as in "08" or
    // "12x", is refused, and so is an empty text.
    const auto [rest, error] = std::from_chars(argv[2], end, mask, *argv[2] == '0' ? 8 : 10);
    if (error != std::errc() || rest != end) {
      SetResultFormatted(interp, "%s umask: invalid umask value", argv[0]);
      return TCL_ERROR;
    }
  }
  // The mask can only be read by setting it, so a mere question sets 0 for a moment and puts the
  // old value back. The answer is in decimal.
  const mode_t old = umask(mask);
  if (argc == 2) umask(old);
  SetResultFormatted(interp, "%d", old);
  return TCL_OK;
}

/// Runs the interpreter's own command. Built-in files can't be changed: what would do so means the
/// disk.
int OwnFileCommand(Tcl_Interp* interp, int argc, const char** argv) {
  // Tcl's lookup needs the null at the end. It also accepts unambiguous short forms, so "mkd"
  // counts as mkdir.
  static const char* const FOR_DISK[] = {"attributes", "copy",     "delete", "link", "lstat",
                                         "mkdir",      "readlink", "rename", "type", nullptr};
  std::vector<Tcl_Obj*> words = {Word("Et_FileCmd")};
  if (argc > 1) words.push_back(Word(argv[1]));
  int index;
  const bool for_disk =
      argc > 2 && Tcl_GetIndexFromObj(nullptr, words[1], FOR_DISK, "", 0, &index) == TCL_OK;
  // Options pass through NameOnDisk too, which leaves every text alone that is not a built-in or
  // library name.
  for (int i = 2; i < argc; ++i) words.push_back(for_disk ? NameOnDisk(argv[i]) : Word(argv[i]));
  return EvalWords(interp, words);
}

/// file copy -force BUILTIN DESTINATION | file umask ?MASK? | file ...
int File(ClientData, Tcl_Interp* interp, int argc, const char** argv) {
  int32_t length;
  if (argc == 5 && StartsWith(argv[1], "copy") && StartsWith(argv[2], "-force")) {
    if (const char* data = FindBuiltinFile(argv[3], &length)) {
      return CopyToDisk(interp, data, length, argv[4]);
    }
  }
  // Message catalogues are looked for by their folder's full name.
  if (argc == 3 && std::strcmp(argv[1], "normalize") == 0 && IsInLibrary(argv[2])) {
    // The library's names are relative and matched by their beginning, so a full path would no
    // longer be recognized.
    SetResultFormatted(interp, "%s", argv[2]);
    return TCL_OK;
  }
  if (argc > 1 && StartsWith(argv[1], "umask")) return Umask(interp, argc, argv);
  return OwnFileCommand(interp, argc, argv);
}

/// Et_NewBuiltinFile FILENAME DATA
int NewBuiltinFile(ClientData, Tcl_Interp* interp, int objc, Tcl_Obj* const objv[]) {
  if (objc != 3) {
    Tcl_WrongNumArgs(interp, 1, objv, "filename data");
    return TCL_ERROR;
  }
  int length;
  const unsigned char* bytes = Tcl_GetByteArrayFromObj(objv[2], &length);
  // The index keeps pointing to this copy, so it is never freed here. The closing zero is not
  // counted in the length.
  if (char* data = Tcl_AttemptAlloc(length + 1)) {
    std::memcpy(data, bytes, length);
    data[length] = '\0';
    AddBuiltinFile(Tcl_GetString(objv[1]), data, length);
    // Comes after the file is added: Tcl may have remembered that this name leads to the disk.
    BuiltinFilesChanged();
  }
  return TCL_OK;
}

}  // namespace

void CreateCommands(Tcl_Interp* interp) {
  Tcl_CreateObjCommand(interp, "Et_NewBuiltinFile", NewBuiltinFile, nullptr, nullptr);
  // The rename has to come before the new `file` is created, which would otherwise replace the
  // interpreter's own command and leave OwnFileCommand nothing to call.
  Tcl_Eval(interp, "rename file Et_FileCmd");
  Tcl_CreateCommand(interp, "file", File, nullptr, nullptr);
  Tcl_CreateCommand(interp, "source", Source, nullptr, nullptr);
}
