#include "formats/audioio-forked-stream.h"

#include <fcntl.h>
#include <poll.h>
#include <sched.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <thread>
#include <utility>
#include <vector>

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

namespace {

constexpr size_t kMaxWords = 1024;
/// An encoder may take long to finish its file. It is ended by force only when it hangs.
constexpr int kEncoderLimit = 60000, kLimitAfterSignal = 3000;  // ms
/// While the disk thread waits for one program, all other recordings wait, too. So an encoder may
/// be late by this many bytes, a minute and a half of a usual recording, before anybody waits for
/// it.
constexpr size_t kMostKept = 16 << 20;
/// A program that takes or gives nothing for so long hangs.
constexpr int kTakingLimit = 30000, kGivingLimit = 15000;  // ms
constexpr char kHangs[] = "its program hangs";
constexpr int kPollInterval = 2;

constexpr MODULE_LOG Log("audioio-forked-stream");

void ReplaceFirst(std::string& text, const std::string& field, const std::string& value) {
  if (const size_t at = text.find(field); at != text.npos) text.replace(at, field.size(), value);
}

std::vector<std::string> CommandWords(const std::string& command, const std::string& file_name) {
  std::vector<std::string> words = hxu_split_words_quoted(command);
  if (words.size() > kMaxWords) {
    words.resize(kMaxWords);
    Log(VMR_LOGGER::INFO, "WARNING: too many arguments for external application, truncating.");
  }
  // Programs may take a name for an option, a command or, with a colon, an address.
  const bool is_plain = file_name.starts_with('/') || file_name.find("://") != file_name.npos;
  for (std::string& word : words) ReplaceFirst(word, "%f", (is_plain ? "" : "./") + file_name);
  return words;
}

/// What the engine's threads have and an outside program must not inherit: real-time priority,
/// blocked signals, ignored SIGPIPE.
class SPAWN_ATTRIBUTES {
 public:
  explicit SPAWN_ATTRIBUTES(bool own_group) {
    posix_spawnattr_init(&attributes_);
    short flags = POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF;
    sigset_t signals;
    sigemptyset(&signals);
    posix_spawnattr_setsigmask(&attributes_, &signals);
    sigaddset(&signals, SIGPIPE);
    posix_spawnattr_setsigdefault(&attributes_, &signals);
    const int policy = sched_getscheduler(0);
    if (policy == SCHED_FIFO || policy == SCHED_RR) {
      const sched_param none = {};
      posix_spawnattr_setschedpolicy(&attributes_, SCHED_OTHER);
      posix_spawnattr_setschedparam(&attributes_, &none);
      flags |= POSIX_SPAWN_SETSCHEDULER;
    }
    if (own_group) flags |= POSIX_SPAWN_SETPGROUP;
    posix_spawnattr_setflags(&attributes_, flags);
  }
  ~SPAWN_ATTRIBUTES() { posix_spawnattr_destroy(&attributes_); }
  SPAWN_ATTRIBUTES(const SPAWN_ATTRIBUTES&) = delete;
  SPAWN_ATTRIBUTES& operator=(const SPAWN_ATTRIBUTES&) = delete;

  const posix_spawnattr_t* get() const { return &attributes_; }

 private:
  posix_spawnattr_t attributes_;
};

}  // namespace

void AUDIO_IO_FORKED_STREAM::set_fork_field(const std::string& field, const std::string& value) {
  ReplaceFirst(command_rep, field, value);
}

void AUDIO_IO_FORKED_STREAM::set_fork_bits(int bits) {
  set_fork_field("%b", hxu_number_to_string(bits));
}

void AUDIO_IO_FORKED_STREAM::set_fork_channels(int channels) {
  set_fork_field("%c", hxu_number_to_string(channels));
}

void AUDIO_IO_FORKED_STREAM::set_fork_samples_per_second(long rate) {
  set_fork_field("%s", hxu_number_to_string(rate));
  set_fork_field("%S", hxu_number_to_string(static_cast<double>(rate) / 1000, 2));
}

void AUDIO_IO_FORKED_STREAM::set_fork_pipe_name() {
  use_fifo_rep = command_rep.find("%F") != command_rep.npos;
  if (!use_fifo_rep) return;
  const char* user = std::getenv("USER");
  const std::string name = std::string("volmira-") + (user ? user : "");
  if (user && !tmp_dir_rep.is_valid()) tmp_dir_rep.create_directory(name);
  if (!tmp_dir_rep.is_valid()) {
    Log(VMR_LOGGER::INFO, "WARNING: Unable to create temporary directory \"", name, "\".");
    return;
  }
  const std::string path = tmp_dir_rep.new_file_name("fork-pipe", ".raw");
  if (mkfifo(path.c_str(), 0700) != 0) return;
  fifo_name_rep = path;
  set_fork_field("%F", path);
}

/// Starts the program with `child_end`, when there is one, as its descriptor `child_fd`.
bool AUDIO_IO_FORKED_STREAM::spawn(int child_end, int child_fd) {
  const std::vector<std::string> words = CommandWords(command_rep, file_name_rep);
  if (words.empty()) {
    error_ = "no program is set for it";
    return false;
  }
  std::vector<char*> arguments;
  arguments.reserve(words.size() + 1);
  for (const std::string& word : words) arguments.push_back(const_cast<char*>(word.c_str()));
  arguments.push_back(nullptr);

  // An encoder in a group of its own doesn't get the Ctrl-C that ends the engine: its file would
  // lose its end.
  const SPAWN_ATTRIBUTES attributes(writes_);
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  if (child_end >= 0) posix_spawn_file_actions_adddup2(&files, child_end, child_fd);
  messages_ = memfd_create("messages", MFD_CLOEXEC);
  posix_spawn_file_actions_adddup2(&files, messages_, STDERR_FILENO);
  posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
  const int error = posix_spawnp(&pid_of_child_rep, arguments[0], &files, attributes.get(),
                                 arguments.data(), environ);
  posix_spawn_file_actions_destroy(&files);
  pid_of_parent_rep = getpid();
  if (error == 0) return true;
  pid_of_child_rep = 0;
  error_ = "\"" + words[0] + "\" doesn't start: " + std::strerror(error);
  return false;
}

void AUDIO_IO_FORKED_STREAM::fork_child_for_read() {
  writes_ = false;
  error_.clear();
  if (use_fifo_rep) {
    Log(VMR_LOGGER::OBJECTS, "Fork child-for-fifo-read: '", command_rep, "'");
    if (!fifo_name_rep.empty() && spawn(-1, -1)) open_fifo();
    return;
  }
  Log(VMR_LOGGER::OBJECTS, "Fork child-for-read: '", command_rep, "'");
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return;
  const bool started = spawn(ends[1], STDOUT_FILENO);
  close(ends[1]);
  if (started)
    fd_rep = ends[0];
  else
    close(ends[0]);
}

void AUDIO_IO_FORKED_STREAM::fork_child_for_write() {
  writes_ = true;
  last_fed_ = std::chrono::steady_clock::now();
  error_.clear();
  Log(VMR_LOGGER::OBJECTS, "Fork child-for-write: '", command_rep, "'");
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return;
  const bool started = spawn(ends[0], STDIN_FILENO);
  close(ends[0]);
  if (started && fcntl(ends[1], F_SETFL, O_NONBLOCK) == 0)
    fd_rep = ends[1];
  else
    close(ends[1]);
}

/// Waits until the program has written something or has ended.
void AUDIO_IO_FORKED_STREAM::open_fifo() {
  const int fifo = open(fifo_name_rep.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  if (fifo < 0) return;
  pollfd event = {fifo, POLLIN, 0};
  for (int i = 0; i < kGivingLimit / kPollInterval; ++i)
    if (poll(&event, 1, kPollInterval) > 0 || !child_running()) break;
  // It may have written and ended in between.
  if (poll(&event, 1, 0) > 0 && fcntl(fifo, F_SETFL, 0) == 0)
    fd_rep = fifo;
  else
    close(fifo);
}

size_t AUDIO_IO_FORKED_STREAM::read_bytes(void* target, size_t bytes) {
  size_t done = 0;
  while (fd_rep >= 0 && done < bytes) {
    pollfd event = {fd_rep, POLLIN, 0};
    if (poll(&event, 1, kGivingLimit) == 0) {
      error_ = kHangs;
      break;
    }
    const ssize_t count = read(fd_rep, static_cast<char*>(target) + done, bytes - done);
    if (count > 0)
      done += count;
    else if (count == 0 || errno != EINTR)
      break;
  }
  return done;
}

bool AUDIO_IO_FORKED_STREAM::skip_bytes(int64_t bytes) {
  char dropped[65536];
  while (bytes > 0) {
    const size_t part = std::min<int64_t>(bytes, sizeof dropped);
    if (read_bytes(dropped, part) < part) return false;
    bytes -= static_cast<int64_t>(part);
  }
  return true;
}

bool AUDIO_IO_FORKED_STREAM::write_bytes(const void* source, size_t bytes) {
  const char* const begin = static_cast<const char*>(source);
  kept_.insert(kept_.end(), begin, begin + bytes);
  return feed(kMostKept);
}

/// Hands over what the program takes at once, and waits while more than that is left. When it takes
/// nothing more, the rest is dropped and the answer false.
bool AUDIO_IO_FORKED_STREAM::feed(size_t most_kept) {
  while (fed_ < kept_.size()) {
    const ssize_t count = write(fd_rep, kept_.data() + fed_, kept_.size() - fed_);
    if (count >= 0) {
      fed_ += count;
      last_fed_ = std::chrono::steady_clock::now();
      continue;
    }
    if (errno == EINTR) continue;
    if (errno == EAGAIN) {
      if (kept_.size() - fed_ <= most_kept) break;
      if (wait_for_room()) continue;
    }
    kept_.clear();
    fed_ = 0;
    return false;
  }
  if (fed_ > kept_.size() / 2) {  // not each time, as the rest has to move
    kept_.erase(kept_.begin(), kept_.begin() + static_cast<ptrdiff_t>(fed_));
    fed_ = 0;
  }
  return true;
}

bool AUDIO_IO_FORKED_STREAM::wait_for_room() {
  const std::chrono::duration<double, std::milli> late =
      std::chrono::steady_clock::now() - last_fed_;
  pollfd event = {fd_rep, POLLOUT, 0};
  hangs_ = poll(&event, 1, static_cast<int>(std::max(kTakingLimit - late.count(), 0.0))) == 0;
  return !hangs_;
}

/// Answers whether it has ended in that time.
bool AUDIO_IO_FORKED_STREAM::wait_for_child(int milliseconds) {
  for (int i = 0; i < milliseconds / kPollInterval && child_running(); ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(kPollInterval));
  return !child_running();
}

bool AUDIO_IO_FORKED_STREAM::child_running() {
  if (pid_of_child_rep == 0) return false;
  int status = 0;
  const pid_t ended = waitpid(pid_of_child_rep, &status, WNOHANG);
  if (ended == 0) return true;
  pid_of_child_rep = 0;
  if (ended > 0 && status != 0)
    error_ =
        "its program has failed (exit status " +
        hxu_number_to_string(WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status)) +
        ")" + last_message();
  return false;
}

/// The last line of what the program has said, with a colon before it.
std::string AUDIO_IO_FORKED_STREAM::last_message() const {
  char text[500];
  const off_t end = lseek(messages_, 0, SEEK_END);
  const ssize_t size = pread(messages_, text, sizeof text, std::max<off_t>(end - sizeof text, 0));
  const std::string_view said(text, std::max<ssize_t>(size, 0));
  const size_t last = said.find_last_not_of('\n') + 1;
  const size_t first = said.substr(0, last).rfind('\n') + 1;
  return last == 0 ? "" : ": " + std::string(said.substr(first, last - first));
}

void AUDIO_IO_FORKED_STREAM::wait_for_end() { wait_for_child(kLimitAfterSignal); }

void AUDIO_IO_FORKED_STREAM::clean_child() {
  if (pid_of_child_rep != 0 && pid_of_parent_rep != getpid()) {
    Log(VMR_LOGGER::SYSTEM, "WARNING: Parent-pid changed!");
    pid_of_child_rep = 0;
    kept_.clear();
    fed_ = 0;
  }
  const bool is_interrupted = child_running() && !writes_;
  const bool has_all = feed(0);
  if (fd_rep >= 0) close(fd_rep);
  fd_rep = -1;
  if (child_running() && !(writes_ && !hangs_ && wait_for_child(kEncoderLimit))) {
    const pid_t target = writes_ ? -pid_of_child_rep : pid_of_child_rep;  // its group, or it alone
    kill(target, SIGTERM);
    if (!wait_for_child(kLimitAfterSignal)) {
      kill(target, SIGKILL);
      wait_for_child(kLimitAfterSignal);
    }
  }
  if (is_interrupted) error_.clear();
  if (std::exchange(hangs_, false))
    error_ = kHangs;
  else if (!has_all && error_.empty())
    error_ = "its program has ended too early";
  if (messages_ >= 0) close(messages_);
  messages_ = -1;
  if (!fifo_name_rep.empty()) unlink(fifo_name_rep.c_str());
  fifo_name_rep.clear();
}
