#pragma once

#include <sys/types.h>

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "base/private-temp-directory.h"

/// An outside program that produces or consumes raw samples through a pipe.
///
/// Give it a command, then the values of its fields, then start it. %f stands for the file's name
/// and %F for a named pipe that the program writes to instead of its standard output. Each field is
/// replaced where it first occurs.
class AUDIO_IO_FORKED_STREAM {
 public:
  AUDIO_IO_FORKED_STREAM() = default;
  ~AUDIO_IO_FORKED_STREAM() { clean_child(); }
  AUDIO_IO_FORKED_STREAM(const AUDIO_IO_FORKED_STREAM&) = delete;
  AUDIO_IO_FORKED_STREAM& operator=(const AUDIO_IO_FORKED_STREAM&) = delete;

  void set_fork_command(const std::string& command) { command_rep = command; }
  const std::string& fork_command() const { return command_rep; }
  void set_fork_file_name(const std::string& name) { file_name_rep = name; }
  void set_fork_field(const std::string& field, const std::string& value);
  void set_fork_bits(int bits);
  void set_fork_channels(int channels);
  void set_fork_samples_per_second(long rate);
  /// Makes the named pipe if the command asks for one.
  void set_fork_pipe_name();

  // The program from before must have been cleaned up. When the new one doesn't start, there are no
  // bytes to read and none can be written.

  void fork_child_for_read();
  void fork_child_for_write();

  /// 0 when there is none.
  int pid_of_child() const { return pid_of_child_rep; }

  /// Waits for all that was asked for or the end; answers how many bytes there were. A program that
  /// gives nothing for long counts as one that has ended.
  size_t read_bytes(void* target, size_t bytes);
  /// Drops what comes next; false when it ends before that.
  bool skip_bytes(int64_t bytes);
  /// Keeps what the program has no time for yet, and waits only when that becomes very much. False
  /// when the program takes nothing more.
  bool write_bytes(const void* source, size_t bytes);

  /// Behind the last byte of a program that writes to us: take_error() is final then.
  void wait_for_end();
  /// Ends the program: one that reads from us gets the rest and may finish its file first.
  void clean_child();
  /// Why the program didn't start or has failed, told once. Empty for one that was ended before it
  /// had written everything.
  std::string take_error() { return std::exchange(error_, {}); }

 private:
  bool spawn(int child_end, int child_fd);
  bool child_running();
  std::string last_message() const;
  void open_fifo();
  bool wait_for_child(int milliseconds);
  bool feed(size_t most_kept);
  bool wait_for_room();

  pid_t pid_of_parent_rep = 0, pid_of_child_rep = 0;
  int fd_rep = -1;     ///< our end of the pipe
  int messages_ = -1;  ///< what the program says on its standard error
  bool writes_ = false, use_fifo_rep = false;
  std::string command_rep, file_name_rep, error_;
  std::string fifo_name_rep;  ///< empty when there is none
  std::vector<char> kept_;    ///< for a program that reads from us; the first `fed_` bytes it has
  size_t fed_ = 0;
  std::chrono::steady_clock::time_point last_fed_;
  bool hangs_ = false;
  PRIVATE_TEMP_DIRECTORY tmp_dir_rep;
};
