// Where all messages of the engine go.
#pragma once

#include <pthread.h>

#include <atomic>
#include <concepts>
#include <initializer_list>
#include <list>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/hxu_utils.h"

/// A way to print messages. Any thread may log.
class VMR_LOGGER_INTERFACE {
 public:
  virtual ~VMR_LOGGER_INTERFACE();
  VMR_LOGGER_INTERFACE();
  VMR_LOGGER_INTERFACE(const VMR_LOGGER_INTERFACE&) = delete;
  VMR_LOGGER_INTERFACE& operator=(const VMR_LOGGER_INTERFACE&) = delete;

  /// `level` is one of `VMR_LOGGER::Level`, `module` the caller's source file. The message is
  /// printed when its level is enabled, and kept in the history in any case.
  void log_message(int level, std::string_view module, std::string_view text) {
    log_pieces(level, module, {text});
  }
  /// The same with a text in pieces. They are only joined to be printed: a message whose level is
  /// off allocates nothing once the history is full, unless it is uncommonly long.
  void log_pieces(int level, std::string_view module,
                  std::initializer_list<std::string_view> pieces);

  /// All enabled levels, one bit each; at first none.
  int level_mask() const { return mask_.load(std::memory_order_relaxed); }
  void set_level_mask(int mask) { mask_.store(mask, std::memory_order_relaxed); }
  void set_log_level(int level, bool enabled);
  void disable_all_log_levels() { set_level_mask(0); }
  bool is_enabled(int level) const { return (level_mask() & level) > 0; }

  void set_log_history_length(int length);
  /// The latest messages, the oldest first.
  std::vector<std::string> log_history() const;

 protected:
  /// Called for enabled levels only.
  virtual void output_message(int level, const std::string& module, const std::string& text) = 0;

 private:
  std::atomic<int> mask_ = 0;
  /// Guards the history.
  mutable pthread_mutex_t lock_;
  int history_length_ = 5;
  std::list<std::string> history_;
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

  /// Prints a line on standard error whatever the levels are.
  static void warn(std::initializer_list<std::string_view> pieces);

  /// "INFO" of 2, and so on.
  static const char* level_to_string(int level);
};

/// While one lives, its thread runs a period of audio and may neither wait nor allocate. Messages
/// and warnings are only counted then; the next message from outside a period prints them.
class PERIOD_SCOPE {
 public:
  PERIOD_SCOPE();
  ~PERIOD_SCOPE();
  PERIOD_SCOPE(const PERIOD_SCOPE&) = delete;
  PERIOD_SCOPE& operator=(const PERIOD_SCOPE&) = delete;

 private:
  const bool is_inner_;
};

/// The messages of one source file, which begins with `constexpr MODULE_LOG Log("vmr-chain");` and
/// then says `Log(VMR_LOGGER::INFO, "Chain ", name, " has ", count, " operators.")`. Fractions get
/// three decimals. Hand over pieces instead of joining them: see `log_pieces`.
class MODULE_LOG {
 public:
  /// Each text begins with the prefix.
  explicit constexpr MODULE_LOG(const char* module, const char* prefix = "")
      : module_(module), prefix_(prefix) {}

  template <typename... PIECES>
  void operator()(int level, const PIECES&... pieces) const {
    VMR_LOGGER::instance().log_pieces(level, module_, {prefix_, std::string_view(Text(pieces))...});
  }

 private:
  static std::string_view Text(std::string_view text) { return text; }
  static std::string_view Text(const STRING_BUILDER& text) { return text.text(); }
  static std::string Text(double value) { return hxu_number_to_string(value, 3); }
  template <std::integral INTEGER>
  static std::string Text(INTEGER value) {
    return hxu_number_to_string(value);
  }

  const char* module_;
  const char* prefix_;
};
