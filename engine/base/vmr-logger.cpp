#include "base/vmr-logger.h"

#include <algorithm>
#include <cstdio>
#include <mutex>

#include "base/hxu_locks.h"
#include "base/hxu_utils.h"

namespace {

std::string UnitOf(const std::string& module) { return module.substr(0, module.find('.')); }

struct Installation {
  /// Guards the installing and removing of loggers.
  std::mutex lock;
  std::atomic<VMR_LOGGER_INTERFACE*> current = nullptr;
  /// Every logger there ever was: other threads may still be inside an old one.
  std::vector<std::unique_ptr<VMR_LOGGER_INTERFACE>> all;

  void Install(std::unique_ptr<VMR_LOGGER_INTERFACE> logger) {
    all.push_back(std::move(logger));
    current = all.back().get();
  }
};

/// Never destroyed: threads may log until the very end.
Installation& Installed() {
  static Installation& installation = *new Installation;
  return installation;
}

}  // namespace

VMR_LOGGER_INTERFACE::VMR_LOGGER_INTERFACE() { hxu_init_realtime_mutex(&lock_); }
VMR_LOGGER_INTERFACE::~VMR_LOGGER_INTERFACE() { pthread_mutex_destroy(&lock_); }

void VMR_LOGGER_INTERFACE::log_message(int level, const std::string& module,
                                       const std::string& text) {
  output_message(level, module, text);
  if (level == VMR_LOGGER::IAMODE) return;
  STRING_BUILDER entry;
  entry << "[" << VMR_LOGGER::level_to_string(level) << "] (" << UnitOf(module) << ") " << text;
  SCOPED_MUTEX_LOCK lock(&lock_);
  if (history_length_ <= 0) return;
  history_.push_back(entry.text());
  while (history_.size() > static_cast<size_t>(history_length_)) history_.pop_front();
}

void VMR_LOGGER_INTERFACE::set_log_level(int level, bool enabled) {
  if (enabled)
    mask_ |= level;
  else
    mask_ &= ~level;
}

void VMR_LOGGER_INTERFACE::set_log_history_length(int length) {
  SCOPED_MUTEX_LOCK lock(&lock_);
  history_length_ = length;
}

std::vector<std::string> VMR_LOGGER_INTERFACE::log_history() const {
  SCOPED_MUTEX_LOCK lock(&lock_);
  return {history_.begin(), history_.end()};
}

void VMR_LOGGER_DEFAULT::output_message(int level, const std::string& module,
                                        const std::string& text) {
  if (!is_enabled(level)) return;
  // In one piece, so that other threads' messages don't get between.
  STRING_BUILDER line;
  if (level == VMR_LOGGER::SUBSYSTEM)
    line << "[* " << text << " *]\n";
  else if (is_enabled(VMR_LOGGER::MODULE) && level != VMR_LOGGER::IAMODE)
    line << "(" << UnitOf(module) << ") " << text << "\n";
  else
    line << text << "\n";
  std::fwrite(line.text().data(), 1, line.text().size(), stderr);
}

std::string VMR_LOGGER_WELLFORMED::format_record(int level, const std::string& text) {
  STRING_BUILDER record;
  record << level << " ";
  if (level == VMR_LOGGER::IAMODE) {
    // The first word says what the rest is: a number, a text and so on.
    const size_t space = std::min(text.find_first_of(" \t\n\v\f\r"), text.size());
    const std::string rest = text.substr(std::min(space + 1, text.size()));
    record << rest.size() << " " << text.substr(0, space) << "\r\n" << rest;
  } else {
    record << text.size() << "\r\n" << text;
  }
  record << "\r\n\r\n";
  return record.text();
}

void VMR_LOGGER_WELLFORMED::output_message(int level, const std::string&, const std::string& text) {
  if (!is_enabled(level)) return;
  const std::string record = format_record(level, text);
  std::fwrite(record.data(), 1, record.size(), stdout);
  std::fflush(stdout);
}

VMR_LOGGER_INTERFACE& VMR_LOGGER::instance() {
  Installation& installed = Installed();
  if (VMR_LOGGER_INTERFACE* logger = installed.current) return *logger;
  std::lock_guard lock(installed.lock);
  if (installed.current == nullptr) installed.Install(std::make_unique<VMR_LOGGER_DEFAULT>());
  return *installed.current;
}

void VMR_LOGGER::attach_logger(std::unique_ptr<VMR_LOGGER_INTERFACE> logger) {
  Installation& installed = Installed();
  std::lock_guard lock(installed.lock);
  if (const VMR_LOGGER_INTERFACE* old = installed.current)
    logger->set_level_mask(old->level_mask());
  installed.Install(std::move(logger));
}

void VMR_LOGGER::detach_logger() {
  std::lock_guard lock(Installed().lock);
  Installed().current = nullptr;
}

const char* VMR_LOGGER::level_to_string(int level) {
  switch (level) {
    case ERROR:
      return "ERROR";
    case INFO:
      return "INFO";
    case SUBSYSTEM:
      return "SUBSYSTEM";
    case MODULE:
      return "MODULE";
    case OBJECTS:
      return "OBJECTS";
    case SYSTEM:
      return "SYSTEM";
    case FUNCTION:
      return "FUNCTION";
    case CONTINUOUS:
      return "CONTINUOUS";
    case IAMODE:
      return "IAMODE";
  }
  return "UNKNOWN";
}
