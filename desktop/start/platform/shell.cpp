// Programs and documents.

#include <gio/gdesktopappinfo.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "desktop/start/platform/first_window.h"
#include "desktop/start/platform/platform.h"

namespace {

// What `hProcess` points to. `WaitForSingleObject` fills in `status` and `GetExitCodeProcess`
// reads it, so the two must come in this order.
struct Process {
  pid_t id;
  int status;
};

// A key file is no GObject and has its own way to be freed. The pointer's type picks the overload,
// so other types held with this must be GObjects.
struct Free {
  void operator()(GKeyFile* file) const { g_key_file_free(file); }
  void operator()(void* object) const { g_object_unref(object); }
};
using Program = std::unique_ptr<GAppInfo, Free>;

// Cuts at spaces outside double quotes and drops the quotes: ` one "two three"` gives `one` and
// `two three`. Several spaces in a row make no empty words, but `""` makes one, because the word
// begins before the quote is looked at. An open quote reaches to the end.
std::vector<std::string> split(const char* parameters) {
  std::vector<std::string> words;
  bool in_word = false, in_quotes = false;
  for (const char* at = parameters; *at; ++at) {
    if (*at == ' ' && !in_quotes) {
      in_word = false;
      continue;
    }
    if (!in_word) words.emplace_back();
    in_word = true;
    if (*at == '"') {
      in_quotes = !in_quotes;
    } else {
      words.back() += *at;
    }
  }
  return words;
}

/// Answers an error number, or 0.
int start_program(const SHELLEXECUTEINFOA& request, pid_t& id) {
  std::vector<std::string> words = split(request.lpParameters);
  // A program expects its own name as the first argument.
  words.insert(words.begin(), request.lpFile);
  std::vector<char*> arguments;
  // These pointers go into the strings of `words`, which must not change or grow until the program
  // is started.
  for (std::string& word : words) arguments.push_back(word.data());
  arguments.push_back(nullptr);
  // Answers the error number itself and doesn't use `errno`. Passing `environ` hands on the mark
  // that `FirstWindow` has set.
  return posix_spawnp(&id, request.lpFile, nullptr, nullptr, arguments.data(), environ);
}

/// GIO calls a program over the bus wherever it can, and then nobody knows its process. This one is
/// described by the same desktop file and started by its command line. None when the file is gone.
Program without_bus(Program program) {
  auto* const info = G_DESKTOP_APP_INFO(program.get());
  if (!g_desktop_app_info_get_boolean(info, G_KEY_FILE_DESKTOP_KEY_DBUS_ACTIVATABLE))
    return program;
  const std::unique_ptr<GKeyFile, Free> file(g_key_file_new());
  // Errors aren't looked at: after a failed load the key file is empty, no program can be made of
  // it, and the null answer below says so.
  g_key_file_load_from_file(file.get(), g_desktop_app_info_get_filename(info), G_KEY_FILE_NONE,
                            nullptr);
  // Changes the copy in memory; the desktop file on the disk stays as it is.
  g_key_file_remove_key(file.get(), G_KEY_FILE_DESKTOP_GROUP,
                        G_KEY_FILE_DESKTOP_KEY_DBUS_ACTIVATABLE, nullptr);
  return Program(G_APP_INFO(g_desktop_app_info_new_from_keyfile(file.get())));
}

/// Answers when the program has.
bool call_over_bus(GAppInfo* program, GList* documents) {
  GAsyncResult* result = nullptr;
  // GIO drops the result after this callback, so a reference is kept for the finish call. The
  // lambda captures nothing, and gets the address of `result` as its last argument.
  const auto keep = [](GObject*, GAsyncResult* answer, void* kept) {
    *static_cast<GAsyncResult**>(kept) = G_ASYNC_RESULT(g_object_ref(answer));
  };
  // `result` is a local variable that the callback writes to, so the function must not return
  // before the loop below has seen it set.
  g_app_info_launch_uris_async(program, documents, nullptr, nullptr, keep, &result);
  while (!result) g_main_context_iteration(nullptr, TRUE);
  const std::unique_ptr<GAsyncResult, Free> answer(result);
  return g_app_info_launch_uris_finish(program, result, nullptr);
}

/// Answers an error number, or 0. A program that is called over the bus has no process id here.
int open_document(const char* name, pid_t& id) {
  // A file's name can look like the beginning of an address.
  const std::unique_ptr<GFile, Free> file(
      access(name, F_OK) == 0 ? g_file_new_for_path(name) : g_file_new_for_commandline_arg(name));
  // Serves two ends: the content type picks the program, and a failure shows that there is nothing
  // to open. Whatever the cause, that is reported as ENOENT.
  const std::unique_ptr<GFileInfo, Free> info(
      g_file_query_info(file.get(), G_FILE_ATTRIBUTE_STANDARD_CONTENT_TYPE, G_FILE_QUERY_INFO_NONE,
                        nullptr, nullptr));
  if (!info) return ENOENT;
  // FALSE also admits programs that take just paths, such as one with "%f" in its command line.
  Program program(g_app_info_get_default_for_type(g_file_info_get_content_type(info.get()), FALSE));
  if (!program) return ERROR_NO_ASSOCIATION;
  const std::unique_ptr<char, void (*)(void*)> uri(g_file_get_uri(file.get()), g_free);
  // A list of one element on the stack, which borrows the address. Both ways of launching are done
  // with it before this function returns.
  GList documents = {uri.get(), nullptr, nullptr};
  // Without a command line the bus is the one way to reach the program. `id` stays 0 then, and
  // there is nothing to wait for.
  if (!g_app_info_get_commandline(program.get()))
    return call_over_bus(program.get(), &documents) ? 0 : ENOEXEC;

  program = without_bus(std::move(program));
  if (!program) return ENOEXEC;
  const auto keep_id = [](GDesktopAppInfo*, GPid started, void* kept) {
    *static_cast<pid_t*>(kept) = started;
  };
  // Without G_SPAWN_DO_NOT_REAP_CHILD the program wouldn't be left as our child, and
  // `WaitForSingleObject` couldn't get its exit status.
  const auto flags = static_cast<GSpawnFlags>(G_SPAWN_SEARCH_PATH | G_SPAWN_DO_NOT_REAP_CHILD);
  return g_desktop_app_info_launch_uris_as_manager(G_DESKTOP_APP_INFO(program.get()), &documents,
                                                   nullptr, flags, nullptr, nullptr, keep_id, &id,
                                                   nullptr)
             ? 0
             : ENOEXEC;
}

}  // namespace

// Tries the name as a program first and as a document second. `hProcess` is written only when a
// process was asked for and is known, so the caller must have set it to null before.
BOOL ShellExecuteExA(SHELLEXECUTEINFOA* request) {
  if (request->cbSize != sizeof *request) {
    SetLastError(EINVAL);
    return 0;
  }
  // Stands before the start so that the program inherits the mark. On the error path below its
  // destructor stops the watcher again.
  FirstWindow window(request->nShow);
  pid_t id = 0;
  int error = start_program(*request, id);
  // These say that the name is no program that can run: not found, not executable, or of no known
  // format. Other errors, such as a lack of memory, go to the caller without a try as a document.
  if (error == ENOENT || error == EACCES || error == ENOEXEC)
    error = open_document(request->lpFile, id);
  if (error) {
    SetLastError(static_cast<DWORD>(error));
    return 0;
  }
  // Must come before the return, where the destructor would kill the watcher while the window is
  // still to come.
  window.wait_for_it();
  if (request->fMask & SEE_MASK_NOCLOSEPROCESS && id) request->hProcess = new Process{id, 0};
  return 1;
}

// Waits without a limit, whatever time is given. A first successful wait uses up the process, so a
// second one on the same handle fails with ECHILD.
DWORD WaitForSingleObject(HANDLE process, DWORD) {
  auto& waited = *static_cast<Process*>(process);
  while (waitpid(waited.id, &waited.status, 0) < 0) {
    if (errno == EINTR) continue;
    SetLastError(static_cast<DWORD>(errno));
    return WAIT_FAILED;
  }
  return WAIT_OBJECT_0;
}

// An exit with 3 gives 3; an end by signal 9 gives 128 + 9 = 137, as in a shell. The wait reports
// only processes that have ended, so there is no third case.
BOOL GetExitCodeProcess(HANDLE process, DWORD* code) {
  const int status = static_cast<Process*>(process)->status;
  *code = static_cast<DWORD>(WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status));
  return 1;
}
