// What `start` asks of the system, by the names and numbers that Windows has for it. Here programs
// are started, and documents opened, as the Linux desktop does it.
#pragma once

#include <cstddef>
#include <cstdint>

using BOOL = int;
using DWORD = uint32_t;
using UINT = unsigned;
using HANDLE = void*;

constexpr DWORD SEE_MASK_NOCLOSEPROCESS = 0x40, SEE_MASK_FLAG_DDEWAIT = 0x100,
                SEE_MASK_FLAG_NO_UI = 0x400;
constexpr int SW_SHOWNORMAL = 1, SW_SHOWMINIMIZED = 2, SW_SHOWMAXIMIZED = 3;
constexpr DWORD STD_OUTPUT_HANDLE = static_cast<DWORD>(-11);
constexpr DWORD INFINITE = 0xffffffff, WAIT_OBJECT_0 = 0, WAIT_FAILED = 0xffffffff;
constexpr DWORD FORMAT_MESSAGE_ALLOCATE_BUFFER = 0x100, FORMAT_MESSAGE_FROM_SYSTEM = 0x1000;
/// Other errors have the numbers of `errno`.
constexpr DWORD ERROR_NO_ASSOCIATION = 1155;

struct SHELLEXECUTEINFOA {
  DWORD cbSize;  ///< of this record
  DWORD fMask;
  const char* lpVerb;
  const char* lpFile;
  const char* lpParameters;  ///< separated by spaces; one in double quotes may have some
  int nShow;
  HANDLE hProcess;  ///< with SEE_MASK_NOCLOSEPROCESS: the program that has started. Null when one
                    ///< that can only be called over the desktop's bus has taken the document
};

/// Runs a program, or opens a document with the program that the desktop has for it. A name without
/// a "/" is looked for among the system's programs first.
BOOL ShellExecuteExA(SHELLEXECUTEINFOA* request);
DWORD WaitForSingleObject(HANDLE process, DWORD milliseconds);
/// Only after the wait.
BOOL GetExitCodeProcess(HANDLE process, DWORD* code);
[[noreturn]] void ExitProcess(UINT code);

DWORD GetLastError();
void SetLastError(DWORD error);
/// Answers the length of a text for `LocalFree`, or 0 when there is none for this error.
DWORD FormatMessageA(DWORD flags, const void* source, DWORD error, DWORD language, char* text,
                     DWORD size, void* arguments);
void* LocalFree(void* memory);

HANDLE GetProcessHeap();
void* HeapAlloc(HANDLE heap, DWORD flags, size_t size);
BOOL HeapFree(HANDLE heap, DWORD flags, void* memory);

HANDLE GetStdHandle(DWORD which);
BOOL WriteFile(HANDLE file, const void* data, DWORD size, DWORD* written, void* overlapped);

/// One of the program's texts; the language is the first part of a locale's name.
struct StringResource {
  UINT id;
  const char* language;
  const char* text;
};
/// The program has this table, which ends with an empty entry.
extern const StringResource STRING_TABLE[];

HANDLE GetModuleHandleA(const char* name);
/// Answers the length of the text in the user's language, else in English, or 0 without one.
int LoadStringA(HANDLE module, UINT id, char* text, int size);
