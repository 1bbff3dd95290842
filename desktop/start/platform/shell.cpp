// Programs and documents.

#include <gio/gdesktopappinfo.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <memory>
#include <string>
#include <vector>

#include "desktop/start/platform/first_window.h"
#include "desktop/start/platform/platform.h"

namespace {

struct Process {
  pid_t id;
  int status;
};

struct Unref {
  void operator()(void* object) const { g_object_unref(object); }
};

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
  words.insert(words.begin(), request.lpFile);
  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  arguments.push_back(nullptr);
  return posix_spawnp(&id, request.lpFile, nullptr, nullptr, arguments.data(), environ);
}

int open_document(const char* name, pid_t& id) {
  const std::unique_ptr<GFile, Unref> file(g_file_new_for_commandline_arg(name));
  const std::unique_ptr<GFileInfo, Unref> info(
      g_file_query_info(file.get(), G_FILE_ATTRIBUTE_STANDARD_CONTENT_TYPE, G_FILE_QUERY_INFO_NONE,
                        nullptr, nullptr));
  if (!info) return ENOENT;
  const std::unique_ptr<GAppInfo, Unref> program(
      g_app_info_get_default_for_type(g_file_info_get_content_type(info.get()), FALSE));
  if (!program) return ERROR_NO_ASSOCIATION;
  const std::unique_ptr<char, void (*)(void*)> uri(g_file_get_uri(file.get()), g_free);
  GList documents = {uri.get(), nullptr, nullptr};
  const auto keep_id = [](GDesktopAppInfo*, GPid started, void* kept) {
    *static_cast<pid_t*>(kept) = started;
  };
  const auto flags = static_cast<GSpawnFlags>(G_SPAWN_SEARCH_PATH | G_SPAWN_DO_NOT_REAP_CHILD);
  GError* error = nullptr;
  if (g_desktop_app_info_launch_uris_as_manager(G_DESKTOP_APP_INFO(program.get()), &documents,
                                                nullptr, flags, nullptr, nullptr, keep_id, &id,
                                                &error))
    return 0;
  g_error_free(error);
  return ENOEXEC;
}

}  // namespace

BOOL ShellExecuteExA(SHELLEXECUTEINFOA* request) {
  if (request->cbSize != sizeof *request) {
    SetLastError(EINVAL);
    return 0;
  }
  FirstWindow window(request->nShow);
  pid_t id = 0;
  int error = start_program(*request, id);
  if (error == ENOENT || error == EACCES || error == ENOEXEC)
    error = open_document(request->lpFile, id);
  if (error) {
    SetLastError(static_cast<DWORD>(error));
    return 0;
  }
  window.wait_for_it();
  if (request->fMask & SEE_MASK_NOCLOSEPROCESS) request->hProcess = new Process{id, 0};
  return 1;
}

DWORD WaitForSingleObject(HANDLE process, DWORD) {
  auto& waited = *static_cast<Process*>(process);
  while (waitpid(waited.id, &waited.status, 0) < 0) {
    if (errno == EINTR) continue;
    SetLastError(static_cast<DWORD>(errno));
    return WAIT_FAILED;
  }
  return WAIT_OBJECT_0;
}

BOOL GetExitCodeProcess(HANDLE process, DWORD* code) {
  const int status = static_cast<Process*>(process)->status;
  *code = static_cast<DWORD>(WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status));
  return 1;
}
