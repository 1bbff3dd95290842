#pragma once

#include <optional>
#include <string>

/// How the engine buffers audio. Each value may be missing.
class VMR_BUFFERING_PARAMETERS {
 public:
  /// The length of a period, in samples.
  std::optional<int> buffersize() const { return buffersize_rep; }
  std::optional<bool> raised_priority() const { return raised_priority_rep; }
  std::optional<int> sched_priority() const { return sched_priority_rep; }
  /// A thread of their own reads and writes the files.
  std::optional<bool> double_buffering() const { return double_buffering_rep; }
  /// In samples.
  std::optional<int> double_buffer_size() const { return double_buffer_size_rep; }
  /// Real-time devices use all the buffering they have.
  std::optional<bool> max_buffers() const { return max_buffers_rep; }

  void set_buffersize(int value) { buffersize_rep = value; }
  void set_raised_priority(bool value) { raised_priority_rep = value; }
  void set_sched_priority(int value) { sched_priority_rep = value; }
  void set_double_buffering(bool value) { double_buffering_rep = value; }
  void set_double_buffer_size(int value) { double_buffer_size_rep = value; }
  void set_max_buffers(bool value) { max_buffers_rep = value; }

  /// All six in this order, such as "1024,true,50,true,100000,true".
  void set_all(const std::string& text);

  int number_of_set_values() const;
  bool are_all_set() const { return number_of_set_values() == 6; }

  /// For the log: a line for each value, every one after a line end.
  std::string to_string() const;

 private:
  std::optional<int> buffersize_rep;
  std::optional<bool> raised_priority_rep;
  std::optional<int> sched_priority_rep;
  std::optional<bool> double_buffering_rep;
  std::optional<int> double_buffer_size_rep;
  std::optional<bool> max_buffers_rep;
};
