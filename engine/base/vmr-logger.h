// Where all messages of the engine go.
#pragma once

#include <pthread.h>

#include <atomic>
#include <deque>
#include <memory>
#include <string>
#include <vector>

/// A way to print messages. Any thread may log.
class VMR_LOGGER_INTERFACE {
 public:
  virtual ~VMR_LOGGER_INTERFACE();
  VMR_LOGGER_INTERFACE();
  VMR_LOGGER_INTERFACE(const VMR_LOGGER_INTERFACE&) = delete;
  VMR_LOGGER_INTERFACE& operator=(const VMR_LOGGER_INTERFACE&) = delete;

  /// `level` is one of `VMR_LOGGER::Level`, `module` the caller's source file. The message is
  /// printed when its level is enabled, and kept in the history in any case.
  void log_message(int level, const std::string& module, const std::string& text);

  /// All enabled levels, one bit each; at first none.
  int level_mask() const { return mask_.load(std::memory_order_relaxed); }
  void set_level_mask(int mask) { mask_.store(mask, std::memory_order_relaxed); }
  void set_log_level(int level, bool enabled);
  void disable_all_log_levels() { set_level_mask(0); }
  /// Ask before building a text that is only worth it when somebody reads it.
  bool is_enabled(int level) const { return (level_mask() & level) > 0; }

  void set_log_history_length(int length);
  /// The latest messages, the oldest first.
  std::vector<std::string> log_history() const;

 protected:
  virtual void output_message(int level, const std::string& module, const std::string& text) = 0;

 private:
  std::atomic<int> mask_ = 0;
  /// Guards the history.
  mutable pthread_mutex_t lock_;
  int history_length_ = 5;
  std::deque<std::string> history_;
};

/// Readable lines on standard error.
class VMR_LOGGER_DEFAULT : public VMR_LOGGER_INTERFACE {
 protected:
  void output_message(int level, const std::string& module, const std::string& text) override;
};

/// Records on standard output for a program that controls this one.
class VMR_LOGGER_WELLFORMED : public VMR_LOGGER_INTERFACE {
 public:
  static std::string format_record(int level, const std::string& text);

 protected:
  void output_message(int level, const std::string& module, const std::string& text) override;
};

/// The process's one logger.
class VMR_LOGGER {
 public:
  enum Level {
    ERROR = 1,
    INFO = 2,
    SUBSYSTEM = 4,
    MODULE = 8,
    OBJECTS = 16,
    SYSTEM = 32,
    FUNCTION = 64,
    CONTINUOUS = 128,
    IAMODE = 256,
  };

  VMR_LOGGER() = delete;

  /// The installed logger; the default one when there is none. It stays valid until the program
  /// ends, also after another one has taken its place.
  static VMR_LOGGER_INTERFACE& instance();
  /// Installs a logger, which gets the old one's levels.
  static void attach_logger(std::unique_ptr<VMR_LOGGER_INTERFACE> logger);
  static void detach_logger();

  /// "INFO" of 2, and so on.
  static const char* level_to_string(int level);
};
