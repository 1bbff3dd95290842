/*
 * Takes messages from all threads to one installed logger, which prints those of enabled levels
 * and keeps the latest in a history. A thread inside a period of audio takes another path: its
 * messages go into a fixed table without waiting or allocating. The next message logged outside a
 * period empties that table first, through the same logger. Loggers are replaced but not
 * destroyed, so a reference to one stays good.
 */
#include "base/vmr-logger.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <mutex>

#include "base/hxu_locks.h"
#include "base/hxu_utils.h"

namespace {

/// Of a message in the history, with a path in it.
constexpr size_t kUsualLength = 512;

// "vmr-chain.cpp" gives "vmr-chain"; a name without a dot stays whole.
std::string_view UnitOf(std::string_view module) { return module.substr(0, module.find('.')); }

struct Installation {
  /// Guards the installing and removing of loggers.
  std::mutex lock;
  // Atomic, so that `instance` can read it without the lock.
  std::atomic<VMR_LOGGER_INTERFACE*> current = nullptr;
  /// Every logger there ever was: other threads may still be inside an old one.
  std::vector<std::unique_ptr<VMR_LOGGER_INTERFACE>> all;

  // The caller holds `lock`. The logger is stored before it is published; when the vector grows,
  // only the owning pointers move.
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

using PIECES = std::initializer_list<std::string_view>;

std::string Joined(PIECES pieces) {
  std::string text;
  for (const std::string_view piece : pieces) text += piece;
  return text;
}

/// Stands for the level of warnings, which are always printed.
constexpr int kWarning = 0;

/// What periods had to say, each text once with the number of times.
class PERIOD_MESSAGES {
 public:
  /// Within a period. A text that finds no room is lost.
  void count(int level, std::string_view module, PIECES pieces) {
    // A text is also lost while another thread counts or prints, and when all 32 places are taken.
    const std::unique_lock lock(lock_, std::try_to_lock);
    if (!lock || size_ == kMost) return;
    // The first free place serves as scratch space. It becomes an entry only when `size_` grows
    // below; otherwise the next text overwrites it.
    MESSAGE& latest = messages_[size_];
    latest = {level, 1, {}, {}};
    // The place was zeroed just before, so leaving out the last byte keeps the text terminated.
    module.copy(latest.module, sizeof latest.module - 1);
    size_t length = 0;
    for (const std::string_view piece : pieces)
      length += piece.copy(latest.text + length, sizeof latest.text - 1 - length);
    // Texts are compared as cut to 223 bytes, and the module isn't compared: the first one's
    // module stands for all.
    const auto same = std::find_if(messages_.begin(), messages_.begin() + size_, [&](auto& each) {
      return each.level == level && std::string_view(each.text) == latest.text;
    });
    if (same == messages_.begin() + size_)
      ++size_;
    else
      ++same->times;
  }

  void print() {
    // Looks without the lock, since this runs before each message outside a period.
    if (size_ == 0) return;
    std::vector<MESSAGE> messages;
    {
      // Held only while copying. Printing below comes back here through `log_pieces`, which must
      // not find the lock held by its own thread.
      const std::unique_lock lock(lock_, std::try_to_lock);
      if (!lock) return;
      messages.assign(messages_.begin(), messages_.begin() + size_);
      size_ = 0;
    }
    for (const MESSAGE& each : messages) {
      const std::string text =
          each.text + (each.times > 1 ? " (" + std::to_string(each.times) + " times)" : "");
      if (each.level == kWarning)
        VMR_LOGGER::warn({text});
      else
        VMR_LOGGER::instance().log_message(each.level, each.module, text);
    }
  }

 private:
  // Fixed arrays, because a string could allocate within a period.
  struct MESSAGE {
    int level, times;
    char module[32], text[224];
  };
  static constexpr size_t kMost = 32;

  /// Nobody waits for it: the audio thread would lose a period.
  std::mutex lock_;
  std::array<MESSAGE, kMost> messages_;
  std::atomic<size_t> size_ = 0;
};

PERIOD_MESSAGES period_messages;
// One per thread: a period on the audio thread leaves the others printing as usual.
thread_local bool in_period = false;

}  // namespace

VMR_LOGGER_INTERFACE::VMR_LOGGER_INTERFACE() { hxu_init_realtime_mutex(&lock_); }
VMR_LOGGER_INTERFACE::~VMR_LOGGER_INTERFACE() { pthread_mutex_destroy(&lock_); }

// Printing comes before the history's lock is taken, so slow output doesn't keep other threads
// from the history. Within a period a message of a disabled level is dropped altogether and
// doesn't reach the history.
void VMR_LOGGER_INTERFACE::log_pieces(int level, std::string_view module, PIECES pieces) {
  if (in_period) {
    if (is_enabled(level)) period_messages.count(level, module, pieces);
    return;
  }
  period_messages.print();
  if (is_enabled(level)) output_message(level, std::string(module), Joined(pieces));
  if (level == VMR_LOGGER::IAMODE) return;
  SCOPED_MUTEX_LOCK lock(&lock_);
  // With a length of 0 the list may be empty, and the splice below would have no entry to move.
  if (history_length_ <= 0) return;
  // The oldest entry becomes the newest, with its memory.
  if (history_.size() < static_cast<size_t>(history_length_))
    history_.emplace_back().reserve(kUsualLength);
  else
    history_.splice(history_.end(), history_, history_.begin());
  // Assigning to the reused string keeps its capacity, so an entry of usual length allocates
  // nothing.
  std::string& entry = history_.back();
  entry = "[";
  entry.append(VMR_LOGGER::level_to_string(level)).append("] (").append(UnitOf(module)) += ") ";
  for (const std::string_view piece : pieces) entry += piece;
  while (history_.size() > static_cast<size_t>(history_length_)) history_.pop_front();
}

void VMR_LOGGER_INTERFACE::set_log_level(int level, bool enabled) {
  if (enabled)
    mask_ |= level;
  else
    mask_ &= ~level;
}

// Takes effect with the next message: going from 5 entries to 2, that message reuses the oldest
// and the three oldest then left are dropped.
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
  // In one piece, so that other threads' messages don't get between.
  STRING_BUILDER line;
  if (level == VMR_LOGGER::SUBSYSTEM)
    line << "[* " << text << " *]\n";
  else if (is_enabled(VMR_LOGGER::MODULE) && level != VMR_LOGGER::IAMODE)
    line << "(" << std::string(UnitOf(module)) << ") " << text << "\n";
  else
    line << text << "\n";
  std::fwrite(line.text().data(), 1, line.text().size(), stderr);
}

// Level 2 with "Hi" gives "2 2", a line end, "Hi" and two line ends. At level IAMODE "i 42" gives
// "256 2 i" and then "42"; a lone word gets size 0 and an empty rest. Sizes count bytes.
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
  const std::string record = format_record(level, text);
  std::fwrite(record.data(), 1, record.size(), stdout);
  // Without this a record could stay in the buffer while the reading program waits for it.
  std::fflush(stdout);
}

VMR_LOGGER_INTERFACE& VMR_LOGGER::instance() {
  Installation& installed = Installed();
  if (VMR_LOGGER_INTERFACE* logger = installed.current) return *logger;
  std::lock_guard lock(installed.lock);
  // Asked again under the lock, as another thread may have installed one since the first look.
  if (installed.current == nullptr) installed.Install(std::make_unique<VMR_LOGGER_DEFAULT>());
  return *installed.current;
}

void VMR_LOGGER::attach_logger(std::unique_ptr<VMR_LOGGER_INTERFACE> logger) {
  Installation& installed = Installed();
  std::lock_guard lock(installed.lock);
  // Copied before installing, so that no message meets the new logger without its levels. With no
  // old logger it keeps its own.
  if (const VMR_LOGGER_INTERFACE* old = installed.current)
    logger->set_level_mask(old->level_mask());
  installed.Install(std::move(logger));
}

void VMR_LOGGER::detach_logger() {
  std::lock_guard lock(Installed().lock);
  // The logger itself stays in `all`. The next call of `instance` installs a new default one, with
  // no level enabled.
  Installed().current = nullptr;
}

// Remembers whether a period was already running, so the end of a nested scope doesn't end the
// outer one.
PERIOD_SCOPE::PERIOD_SCOPE() : is_inner_(in_period) { in_period = true; }
PERIOD_SCOPE::~PERIOD_SCOPE() { in_period = is_inner_; }

void VMR_LOGGER::warn(PIECES pieces) {
  // Counted without asking for the level: 0 has no bit, so `is_enabled` would refuse it.
  if (in_period)
    period_messages.count(kWarning, "", pieces);
  else
    std::fprintf(stderr, "%s\n", Joined(pieces).c_str());
}

// Expects a single level: a mask such as 3 is "UNKNOWN".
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
