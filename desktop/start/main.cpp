// start runs a program, or opens a document with the program that goes with it, as its namesake
// does at the Windows prompt.

#include <cstdio>
#include <cstring>

#include "desktop/start/platform/platform.h"
#include "desktop/start/texts.h"

namespace {

// Writes past stdio, so what `printf` still holds is flushed first; the line about an unknown
// option would otherwise come after the usage text.
void output(const char* text) {
  std::fflush(stdout);
  DWORD written;
  WriteFile(GetStdHandle(STD_OUTPUT_HANDLE), text, static_cast<DWORD>(std::strlen(text)), &written,
            nullptr);
}

// The error comes as an argument because `output` can itself change the last error. The text
// arrives through a `char*` whose address is passed in place of a buffer, hence the cast; it is
// freed here.
[[noreturn]] void fail(const char* text, DWORD error) {
  output(text);
  output(": ");
  char* message;
  if (FormatMessageA(FORMAT_MESSAGE_ALLOCATE_BUFFER | FORMAT_MESSAGE_FROM_SYSTEM, nullptr, error, 0,
                     reinterpret_cast<char*>(&message), 0, nullptr) == 0) {
    output("FormatMessage failed\n");
  } else {
    output(message);
    LocalFree(message);
    output("\n");
  }
  ExitProcess(1);
}

// Holds a copy of one text from the table, cut to 2047 bytes and the terminator. A missing text
// ends the program through `fail`, which needs no `Text` itself.
struct Text {
  explicit Text(UINT id) {
    if (LoadStringA(GetModuleHandleA(nullptr), id, characters, sizeof characters) == 0)
      fail("LoadString failed", GetLastError());
  }
  char characters[2048];
};

// Doesn't return and ends with status 1, for the licence too, so the cases in `parse_options` that
// call it need no `break`.
[[noreturn]] void show(UINT id) {
  output(Text(id).characters);
  ExitProcess(1);
}

/// One argument can hold several options: "/M/W".
void parse_options(const char* argument, SHELLEXECUTEINFOA& request) {
  // `option` stands on a slash and the letter after it decides; the rest up to the next slash is
  // skipped. "/Wait/M" is read as "/Wait/M", then as "/M". A lone "/" has the terminator as its
  // letter and ends in the usage text.
  for (const char* option = argument; option; option = std::strchr(option + 1, '/')) {
    switch (option[1]) {
      case 'l':
      case 'L':
        show(LICENCE);
      case 'm':
      case 'M':
        // The second letter separates the two: "/MAX" has an "A" there, "/M" and "/Min" don't. It
        // can be read even in "/M", where it is the terminator.
        request.nShow = option[2] == 'a' || option[2] == 'A' ? SW_SHOWMAXIMIZED : SW_SHOWMINIMIZED;
        break;
      case 'r':
      case 'R':
        break;
      case 'w':
      case 'W':
        request.fMask |= SEE_MASK_NOCLOSEPROCESS;
        break;
      default:
        // Prints the rest of the argument, not just the one option: "/W/Xy/L" gives '/Xy/L'.
        std::printf("Option '%s' not recognized\n", option);
        show(USAGE);
    }
  }
}

/// Each with a space before it, for `HeapFree`.
char* join(char** arguments) {
  // One byte for the terminator, then a space and the length for each argument: "one" and "two
  // three" need 1 + 4 + 10 = 15. The quotes of the shell are gone by now, so `split` later makes
  // three words of these two.
  size_t size = 1;
  for (char** argument = arguments; *argument; ++argument) size += std::strlen(*argument) + 1;
  auto* const joined = static_cast<char*>(HeapAlloc(GetProcessHeap(), 0, size));
  if (!joined) fail("HeapAlloc", GetLastError());
  // With no arguments the second loop does nothing, and the terminator set here makes the result
  // an empty string.
  char* end = joined;
  *end = '\0';
  for (char** argument = arguments; *argument; ++argument) {
    // `sprintf` doesn't count the terminator it writes, so `end` stays on it and the next argument
    // overwrites it.
    end += std::sprintf(end, " %s", *argument);
  }
  return joined;
}

}  // namespace

// Ends with the started program's exit code after "/W", with 0 when there is no process to wait
// for, and with 1 when `start` itself fails or shows a text.
int main(int, char** argv) {
  SHELLEXECUTEINFOA request = {};
  // `ShellExecuteExA` refuses a record of any other size with EINVAL. The zeroed record also
  // matters for `hProcess`, which that call leaves alone when it has no process to give.
  request.cbSize = sizeof request;
  request.lpVerb = "open";
  request.nShow = SW_SHOWNORMAL;
  request.fMask = SEE_MASK_FLAG_DDEWAIT | SEE_MASK_FLAG_NO_UI;

  // The null pointer at the end of `argv` stops this loop, and `join` as well.
  char** argument = argv + 1;
  while (*argument && **argument == '/') parse_options(*argument++, request);
  if (!*argument) show(USAGE);
  // From here on nothing is read as an option of `start`: in "start ./count /W" the "/W" goes to
  // the program.
  request.lpFile = *argument;
  char* const parameters = join(argument + 1);
  request.lpParameters = parameters;

  if (!ShellExecuteExA(&request)) {
    // Taken before the text is loaded, so that loading can't put another error in its place.
    const DWORD error = GetLastError();
    fail(Text(START_FAILURE).characters, error);
  }
  HeapFree(GetProcessHeap(), 0, parameters);
  // Null without "/W", and also with it when the document went to a program over the bus.
  if (!request.hProcess) ExitProcess(0);

  if (WaitForSingleObject(request.hProcess, INFINITE) != WAIT_OBJECT_0)
    fail("WaitForSingleObject", GetLastError());
  DWORD code;
  if (!GetExitCodeProcess(request.hProcess, &code)) fail("GetExitCodeProcess", GetLastError());
  ExitProcess(code);
}
