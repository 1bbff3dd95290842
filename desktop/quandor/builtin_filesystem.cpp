/*
 * Presents built-in files to Tcl as a read-only file system. Tcl first asks whether a path belongs
 * here, then sends status, access and open requests for it to these functions, which look the name
 * up in the index. An opened file becomes a channel that reads straight from the program's memory
 * and keeps only a position. Questions about writing go to the disk under an altered name that
 * this file system doesn't claim.
 */
#include "desktop/quandor/builtin_filesystem.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string_view>

#include "desktop/quandor/builtin_files.h"
#include "desktop/quandor/format.h"

namespace {

// ---- an open built-in file ----

struct BuiltinChannel {
  const char* data;
  int32_t length;
  int32_t position = 0;
};

int Close(ClientData data, Tcl_Interp*) {
  delete static_cast<BuiltinChannel*>(data);
  return 0;
}

int Input(ClientData data, char* buffer, int size, int* error) {
  auto* channel = static_cast<BuiltinChannel*>(data);
  // At the end the count is 0, which Tcl takes for the end of the file.
  const int count = std::min(size, channel->length - channel->position);
  std::memcpy(buffer, channel->data + channel->position, count);
  channel->position += count;
  *error = 0;
  return count;
}

int Seek(ClientData data, long offset, int whence, int* error) {
  auto* channel = static_cast<BuiltinChannel*>(data);
  const long length = channel->length;
  const long base = whence == SEEK_CUR ? channel->position : whence == SEEK_END ? length : 0;
  // The offset is limited first so that the sum can't overflow. With length 10 and position 4, a
  // step of 100 becomes 10, the sum is 14, and the position ends at 10.
  channel->position = std::clamp(base + std::clamp(offset, -length, length), 0L, length);
  *error = 0;
  return channel->position;
}

// There is nothing to wait for, since data in memory can be read at once.
void Watch(ClientData, int) {}

// No descriptor of the operating system stands behind the channel.
int GetHandle(ClientData, int, ClientData*) { return TCL_ERROR; }

const Tcl_ChannelType CHANNEL_TYPE = [] {
  Tcl_ChannelType type = {};
  type.typeName = "builtin";
  type.version = TCL_CHANNEL_VERSION_5;
  type.closeProc = Close;
  type.inputProc = Input;
  type.seekProc = Seek;
  type.watchProc = Watch;
  type.getHandleProc = GetHandle;
  return type;
}();

// ---- the interpreter's questions ----

bool IsOurs(const char* name) { return FindBuiltinFile(name) || IsInLibrary(name); }

// Answering -1 lets Tcl try its other file systems. Library names are claimed even when no such
// file exists, so they end in ENOENT here.
int PathInFilesystem(Tcl_Obj* path, ClientData*) {
  return IsOurs(Tcl_GetString(path)) ? TCL_OK : -1;
}

int NoSuchFile() {
  Tcl_SetErrno(ENOENT);
  return -1;
}

int Stat(Tcl_Obj* path, Tcl_StatBuf* status) {
  int32_t length;
  if (!FindBuiltinFile(Tcl_GetString(path), &length)) return NoSuchFile();
  *status = {};
  status->st_mode = S_IRUSR;
  status->st_size = length;
  return 0;
}

int Access(Tcl_Obj* path, int mode) {
  const char* name = Tcl_GetString(path);
  if (!(mode & (W_OK | X_OK))) return FindBuiltinFile(name) ? 0 : NoSuchFile();
  // The altered name is not claimed by PathInFilesystem, so the call below doesn't come back to
  // this function.
  Tcl_Obj* on_disk = NameOnDisk(name);
  // A new object has no references, and Tcl may keep or release it during the call.
  Tcl_IncrRefCount(on_disk);
  const int result = Tcl_FSAccess(on_disk, mode);
  Tcl_DecrRefCount(on_disk);
  return result;
}

Tcl_Channel Open(Tcl_Interp* interp, Tcl_Obj* path, int, int) {
  static unsigned opened = 0;
  int32_t length;
  const char* name = Tcl_GetString(path);
  const char* data = FindBuiltinFile(name, &length);
  if (!data) {
    NoSuchFile();
    if (interp) {
      SetResultFormatted(interp, "couldn't open \"%s\": %s", name, Tcl_PosixError(interp));
    }
    return nullptr;
  }
  // The counter keeps channel names apart: the first is etbi_51ad_0.
  char* channel_name = FormatToNewString("etbi_%x_%x", 0x51ad, opened++);
  Tcl_Channel channel = Tcl_CreateChannel(&CHANNEL_TYPE, channel_name,
                                          new BuiltinChannel{data, length}, TCL_READABLE);
  Tcl_Free(channel_name);
  return channel;
}

const Tcl_Filesystem FILESYSTEM = [] {
  Tcl_Filesystem filesystem = {};
  filesystem.typeName = "builtin";
  filesystem.structureLength = sizeof(Tcl_Filesystem);
  filesystem.version = TCL_FILESYSTEM_VERSION_1;
  filesystem.pathInFilesystemProc = PathInFilesystem;
  filesystem.statProc = Stat;
  filesystem.accessProc = Access;
  filesystem.openFileChannelProc = Open;
  return filesystem;
}();

}  // namespace

void RegisterBuiltinFilesystem() { Tcl_FSRegister(nullptr, &FILESYSTEM); }

void BuiltinFilesChanged() { Tcl_FSMountsChanged(&FILESYSTEM); }

bool IsInLibrary(const char* name) {
  return std::string_view(name).starts_with("../tcltk-quandor-0.7/");
}

Tcl_Obj* NameOnDisk(const char* name) {
  if (!IsOurs(name)) return Tcl_NewStringObj(name, -1);
  // "a" becomes "./a" and "/a" becomes "//a": the same place on the disk, but different text from
  // the index's exact names.
  return Tcl_ObjPrintf("%s%s", *name == '/' ? "/" : "./", name);
}
