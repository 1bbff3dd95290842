#pragma once

#include <poll.h>
#include <semaphore.h>

#include <atomic>
#include <cstdint>
#include <ctime>
#include <functional>

/// The object by which the clients of one cycle wake each other across processes: one for each
/// refnum, made by the server under the client's name, opened by everybody who must wake it.
/// Signal and the waits are for real-time threads. Answers are false on failure.
class JackSynchro {
 public:
  virtual ~JackSynchro() = default;

  /// Wakes the waiter; a signal that comes before the wait is not lost. Never blocks.
  virtual bool Signal() { return true; }
  virtual bool SignalAll() { return true; }  // for outside programs
  /// Waits for at least one signal and takes all that are there.
  virtual bool Wait() { return true; }
  virtual bool TimedWait(long /*usecs*/) { return true; }
  /// Whether there is a signal within that time. It stays for the next wait.
  virtual bool IsSignaled(long /*usecs*/) { return true; }
  /// Forgets signals that nobody has waited for. The drivers need it: a wake-up that came after
  /// their time-out must not count for the next cycle.
  virtual void Discard() {}

  /// A descriptor on which epoll reports each single signal (EPOLLET), waited for or not; -1: none.
  virtual int GetFd() const { return -1; }

  /// Creates the object of the client `name`, anew if an old one was left behind.
  virtual bool Allocate(const char* /*name*/, int /*value*/) { return true; }
  virtual bool Connect(const char* /*name*/) { return true; }
  /// The same for who only waits or only signals. Only outside programs use the second one.
  virtual bool ConnectInput(const char* name) { return Connect(name); }
  virtual bool ConnectOutput(const char* name) { return Connect(name); }
  virtual bool Disconnect() { return true; }
  /// Disconnects and removes the object; for who allocated it.
  virtual void Destroy() {}

  /// While set, Signal does nothing.
  void SetFlush(bool flush) { fFlush.store(flush, std::memory_order_relaxed); }

 protected:
  /// Writes the object's file name for the client `name` to `result`, which holds 256 characters.
  virtual void BuildName(const char* /*name*/, char* /*result*/) {}

  char fName[256] = {};
  std::atomic<bool> fFlush = false;
};

/// A named FIFO that carries a byte for each wake-up.
class JackFifo : public JackSynchro {
 public:
  ~JackFifo() override;

  bool Signal() override;
  bool SignalAll() override;
  bool Wait() override;
  bool TimedWait(long usecs) override;
  bool IsSignaled(long usecs) override;
  void Discard() override;
  int GetFd() const override { return fPoll.fd; }

  bool Allocate(const char* name, int value) override;
  bool Connect(const char* name) override;
  bool ConnectInput(const char* name) override;
  bool Disconnect() override;
  void Destroy() override;

 protected:
  void BuildName(const char* name, char* result) override;

 private:
  bool Write(const char* caller);
  bool Open();

  pollfd fPoll = {.fd = -1, .events = POLLIN, .revents = 0};
  int fBlocking = -1;  // for who waits without a time-out: saves it the poll
};

/// The same with a named POSIX semaphore, for outside programs. TimedWait knows no time-out.
class JackPosixSemaphore : public JackSynchro {
 public:
  ~JackPosixSemaphore() override;

  bool Signal() override;
  bool SignalAll() override;
  bool Wait() override;
  bool TimedWait(long usecs) override;
  void Discard() override;

  bool Allocate(const char* name, int value) override;
  bool Connect(const char* name) override;
  bool Disconnect() override;
  void Destroy() override;

 protected:
  void BuildName(const char* name, char* result) override;

 private:
  bool Post(const char* caller);

  sem_t* fSemaphore = nullptr;
};

/// A place inside one process where threads wait for something that another thread does again and
/// again, such as running a cycle.
class JackSyncInterface {
 public:
  virtual ~JackSyncInterface() = default;

  virtual bool Allocate(const char* /*name*/) { return true; }
  virtual bool Connect(const char* /*name*/) { return true; }
  virtual void Destroy() {}

  /// Wakes everybody who waits. Takes no lock, so a real-time thread may call it.
  virtual void SignalAll() = 0;
  /// Waits for the next signal.
  virtual void Wait() = 0;
  /// False when `usecs` microseconds passed without one.
  virtual bool TimedWait(long usecs) = 0;
  /// Asks `condition` now and after every signal, and waits until it answers true. No signal that
  /// follows a change of the condition is missed.
  virtual bool TimedWait(long usecs, const std::function<bool()>& condition) = 0;
};

class JackProcessSync : public JackSyncInterface {
 public:
  void SignalAll() override;
  void Wait() override;
  bool TimedWait(long usecs) override;
  bool TimedWait(long usecs, const std::function<bool()>& condition) override;

 private:
  /// `end` is a time of the monotonic clock; null: none.
  bool WaitUntil(const timespec* end, const std::function<bool()>& condition);

  std::atomic<uint32_t> fSignals = 0;  // counted, so that a waiter sees one that it didn't hear
  std::atomic<uint32_t> fWaiters = 0;
};
