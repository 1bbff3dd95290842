/*
 * Wakes threads that wait, across processes through a named FIFO or semaphore, and within one
 * process through a futex. For the named kinds one side calls Allocate and the other Connect with
 * the same name; a signal is then stored until a wait takes it, together with all others pending,
 * so several signals may end just one wait. While `fFlush` is set, their signals succeed without
 * being sent. The futex kind stores nothing to take: it counts signals, and a waiter compares the
 * count or tests a condition of its own.
 */
#include "common/synchro.h"

#include <fcntl.h>
#include <linux/futex.h>
#include <semaphore.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <climits>
#include <cstdio>
#include <cstring>
#include <string>

#include "common/files.h"
#include "common/log.h"

using std::chrono::steady_clock;

// --- JackFifo ---
//
// Every descriptor is open for reading and writing, so the other side may be stopped or gone. They
// never block, and a wait is a poll; only a client's own real-time thread waits in a read.

JackFifo::~JackFifo() { Disconnect(); }

void JackFifo::BuildName(const char* name, char* result) {
  snprintf(result, sizeof(fName), "%s/%s", SERVER_DIR, JackFileName(JackFile::Fifo, name).c_str());
}

// Opening for both directions succeeds on Linux even without a peer, where a non-blocking open for
// writing alone would fail. A symbolic link in place of the FIFO is refused.
bool JackFifo::Open() {
  fPoll.fd = open(fName, O_RDWR | O_NONBLOCK | O_CLOEXEC | O_NOFOLLOW);
  return fPoll.fd >= 0;
}

// Makes a new, empty FIFO, so the start value has no use. Whoever has the old one open keeps it,
// but no longer shares it with anyone who opens the name from now on.
bool JackFifo::Allocate(const char* name, int /*value*/) {
  Disconnect();
  BuildName(name, fName);
  JackLog("JackFifo::Allocate name = %s\n", fName);
  struct stat status;
  // `lstat` looks at the entry itself, so a link to a FIFO doesn't pass for one.
  if (lstat(fName, &status) == 0) {
    if (!S_ISFIFO(status.st_mode)) {
      jack_error("FIFO (%s) already exists, but is not a FIFO!\n", fName);
      return false;
    }
    // A client of a server that died may still read from the old one.
    unlink(fName);
  } else if (errno != ENOENT) {
    jack_error("Cannot check on FIFO %s\n", fName);
    return false;
  }
  if (mkfifo(fName, 0666) < 0) {
    jack_error("Cannot create inter-client FIFO [%s] (%s)\n", fName, strerror(errno));
    return false;
  }
  if (!Open()) {
    jack_error("Cannot open fifo [%s] (%s)", fName, strerror(errno));
    return false;
  }
  return true;
}

bool JackFifo::Connect(const char* name) {
  BuildName(name, fName);
  JackLog("JackFifo::ConnectAux name = %s\n", fName);
  if (fPoll.fd >= 0) {
    JackLog("Already connected name = %s\n", fName);
    return true;
  }
  if (!Open()) {
    jack_error("Connect: can't connect named fifo name = %s err = %s", fName, strerror(errno));
    return false;
  }
  return true;
}

bool JackFifo::ConnectInput(const char* name) {
  if (!Connect(name)) {
    return false;
  }
  if (fBlocking < 0) {
    // Needs an `open` of its own: the non-blocking flag belongs to the open file, and a duplicate
    // of the first descriptor would share it.
    fBlocking = open(fName, O_RDWR | O_CLOEXEC | O_NOFOLLOW);
  }
  return fBlocking >= 0;
}

bool JackFifo::Disconnect() {
  if (fBlocking >= 0) {
    close(fBlocking);
    fBlocking = -1;
  }
  if (fPoll.fd < 0) {
    return true;
  }
  JackLog("JackFifo::Disconnect %s\n", fName);
  const bool closed = close(fPoll.fd) == 0;
  fPoll.fd = -1;
  if (!closed) {
    jack_error("Disconnect: can't disconnect named fifo name = %s err = %s", fName,
               strerror(errno));
  }
  return closed;
}

void JackFifo::Destroy() {
  if (fPoll.fd < 0) {
    jack_error("JackFifo::Destroy fifo < 0");
    return;
  }
  JackLog("JackFifo::Destroy name = %s\n", fName);
  // A name that is already gone is no failure. Removal doesn't disturb processes that have the
  // FIFO open.
  if (unlink(fName) < 0 && errno != ENOENT) {
    jack_error("Destroy: can't destroy fifo name = %s err = %s", fName, strerror(errno));
  }
  Disconnect();
}

// One byte is one wake-up; its value means nothing.
bool JackFifo::Write(const char* caller) {
  if (fFlush.load(std::memory_order_relaxed)) {
    return true;
  }
  const char wake_up = 0;
  if (write(fPoll.fd, &wake_up, 1) == 1) {
    return true;
  }
  if (errno == EAGAIN) {
    // Full, since the client doesn't run. The server, which plays in its place, hears new ones
    // only.
    Discard();
    // If it is full again, another writer was quicker, and its wake-ups serve as well as this one.
    if (write(fPoll.fd, &wake_up, 1) == 1 || errno == EAGAIN) {
      return true;
    }
  }
  jack_error("JackFifo::%s name = %s err = %s", caller, fName, strerror(errno));
  return false;
}

bool JackFifo::Signal() { return Write("Signal"); }

bool JackFifo::SignalAll() { return Write("SignalAll"); }

// Empties the FIFO through the non-blocking descriptor. A short read means that nothing is left:
// 5000 bytes take two reads, of 4096 and 904. After exactly 4096 the second read fails and ends
// the loop.
void JackFifo::Discard() {
  char wake_ups[4096];
  while (read(fPoll.fd, wake_ups, sizeof(wake_ups)) == sizeof(wake_ups)) {
  }
}

bool JackFifo::Wait() { return TimedWait(-1); }

// A negative time waits without limit, in a plain read if ConnectInput opened the blocking
// descriptor. Otherwise it polls, and takes all pending wake-ups on success.
bool JackFifo::TimedWait(long usecs) {
  if (usecs < 0 && fBlocking >= 0) {
    char wake_ups[4096];
    ssize_t count;
    while ((count = read(fBlocking, wake_ups, sizeof(wake_ups))) < 0 && errno == EINTR) {
    }
    // A full buffer may have left more behind; a shorter read has emptied the FIFO.
    if (count == sizeof(wake_ups)) {
      Discard();
    }
    return count > 0;
  }
  // `poll` counts in milliseconds: 2500 becomes 2, and 300 becomes 1 rather than 0, which wouldn't
  // wait at all.
  const int time_out = usecs < 0 ? -1 : std::clamp<long>(usecs / 1000, 1, INT_MAX);
  const auto end = steady_clock::now() + std::chrono::milliseconds(time_out);
  int left = time_out;
  int count;
  // A signal handler, or a stop and continue, is no time-out.
  while ((count = poll(&fPoll, 1, left)) < 0 && errno == EINTR) {
    if (time_out > 0) {
      // Rounded up, so that a remaining 0.4 ms still waits 1 ms. Once the end has passed, 0 makes
      // `poll` look one last time.
      left = std::max<long>(
          0, std::chrono::ceil<std::chrono::milliseconds>(end - steady_clock::now()).count());
    }
  }
  if (count > 0 && fPoll.revents & POLLIN) {
    Discard();
    return true;
  }
  if (usecs < 0) {
    jack_error("JackFifo::Wait name = %s err = %s", fName, strerror(errno));
  } else if (count < 0) {
    jack_error("JackFifo::TimedWait name = %s err = %s", fName, strerror(errno));
  } else {
    jack_error("JackFifo::TimedWait name = %s usec = %ld revents %ld ", fName, usecs,
               static_cast<long>(fPoll.revents));
  }
  return false;
}

// Only looks: the wake-ups stay for the next wait. 1'500'000 splits into 1 s and 500'000'000 ns.
bool JackFifo::IsSignaled(long usecs) {
  const timespec time = {usecs / 1'000'000, usecs % 1'000'000 * 1000};
  return ppoll(&fPoll, 1, &time, nullptr) > 0;
}

// --- JackPosixSemaphore ---

JackPosixSemaphore::~JackPosixSemaphore() { Disconnect(); }

void JackPosixSemaphore::BuildName(const char* name, char* result) {
  // The system puts its files into SERVER_DIR by itself.
  snprintf(result, sizeof(fName), "/%s", JackFileName(JackFile::Semaphore, name).c_str());
}

bool JackPosixSemaphore::Allocate(const char* name, int value) {
  Disconnect();
  BuildName(name, fName);
  JackLog("JackPosixSemaphore::Allocate name = %s val = %ld\n", fName, static_cast<long>(value));
  // Removing the name first lets the exclusive creation succeed and gives the semaphore the value
  // asked for, not a count left from earlier use. Processes that have the old one open keep it.
  sem_unlink(fName);
  fSemaphore = sem_open(fName, O_CREAT | O_EXCL, 0777, value);
  if (fSemaphore == SEM_FAILED) {
    // Null is the one mark for "not open" that the other methods test.
    fSemaphore = nullptr;
    jack_error("Allocate: can't check in named semaphore name = %s err = %s", fName,
               strerror(errno));
  }
  return fSemaphore != nullptr;
}

bool JackPosixSemaphore::Connect(const char* name) {
  BuildName(name, fName);
  if (fSemaphore) {
    JackLog("Already connected name = %s\n", fName);
    return true;
  }
  fSemaphore = sem_open(fName, 0);
  if (fSemaphore == SEM_FAILED) {
    fSemaphore = nullptr;
    jack_error("Connect: can't connect named semaphore name = %s err = %s", fName, strerror(errno));
    return false;
  }
  // Read for the log only.
  int value = 0;
  sem_getvalue(fSemaphore, &value);
  JackLog("JackPosixSemaphore::Connect sem_getvalue %ld\n", static_cast<long>(value));
  return true;
}

bool JackPosixSemaphore::Disconnect() {
  if (!fSemaphore) {
    return true;
  }
  const bool closed = sem_close(fSemaphore) == 0;
  fSemaphore = nullptr;
  if (!closed) {
    jack_error("Disconnect: can't disconnect named semaphore name = %s err = %s", fName,
               strerror(errno));
  }
  return closed;
}

void JackPosixSemaphore::Destroy() {
  if (!fSemaphore) {
    jack_error("JackPosixSemaphore::Destroy semaphore == NULL");
    return;
  }
  if (sem_unlink(fName) < 0 && errno != ENOENT) {
    jack_error("Destroy: can't destroy semaphore name = %s err = %s", fName, strerror(errno));
  }
  Disconnect();
}

bool JackPosixSemaphore::Post(const char* caller) {
  if (fFlush.load(std::memory_order_relaxed) || sem_post(fSemaphore) == 0) {
    return true;
  }
  jack_error("JackPosixSemaphore::%s name = %s err = %s", caller, fName, strerror(errno));
  return false;
}

bool JackPosixSemaphore::Signal() { return Post("Signal"); }

bool JackPosixSemaphore::SignalAll() { return Post("SignalAll"); }

// Takes posts until none is left. After three posts, one Wait returns and the other two are
// dropped here.
void JackPosixSemaphore::Discard() {
  while (sem_trywait(fSemaphore) == 0) {
  }
}

bool JackPosixSemaphore::Wait() {
  while (sem_wait(fSemaphore) < 0) {
    if (errno != EINTR) {
      jack_error("JackPosixSemaphore::Wait name = %s err = %s", fName, strerror(errno));
      return false;
    }
  }
  Discard();
  return true;
}

// The limit isn't applied: this returns on a post or a failure.
bool JackPosixSemaphore::TimedWait(long /*usecs*/) { return Wait(); }

// --- JackProcessSync ---

namespace {

// The private flag confines the futex to threads of this process. With FUTEX_WAIT_BITSET `time` is
// a point on the monotonic clock, not a duration, and null waits without end; the wake operation
// ignores the last arguments.
int Futex(std::atomic<uint32_t>& word, int operation, uint32_t value, const timespec* time) {
  return syscall(SYS_futex, &word, operation | FUTEX_PRIVATE_FLAG, value, time, nullptr,
                 FUTEX_BITSET_MATCH_ANY);
}

}  // namespace

// Whatever a waiter's condition reads must be changed before this call. The count goes up before
// `fWaiters` is read, while a waiter enters itself before it reads the count: so either the waiter
// sees the new count or this thread sees the waiter. With nobody waiting the system call is saved.
void JackProcessSync::SignalAll() {
  fSignals.fetch_add(1);
  if (fWaiters.load() > 0) {
    Futex(fSignals, FUTEX_WAKE, INT_MAX, nullptr);
  }
}

// `condition` runs in the calling thread, possibly many times, since a wake-up doesn't prove it
// true.
bool JackProcessSync::WaitUntil(const timespec* end, const std::function<bool()>& condition) {
  fWaiters.fetch_add(1);
  bool done, in_time = true;
  for (;;) {
    // Must be read before the condition is tested. If `seen` is 7 and a signal makes it 8 after
    // the test, the futex refuses to sleep and the loop tests again; read later, 8 would hide that
    // signal.
    const uint32_t seen = fSignals.load();
    done = condition();
    // After a time-out the condition has been tested once more, so a change at the last moment
    // still counts as success.
    if (done || !in_time) {
      break;
    }
    // Returns at once if a signal came since `seen`.
    in_time = Futex(fSignals, FUTEX_WAIT_BITSET, seen, end) == 0 || errno != ETIMEDOUT;
  }
  fWaiters.fetch_sub(1);
  return done;
}

void JackProcessSync::Wait() {
  JackLog("JackProcessSync::Wait...\n");
  // The count is taken at the call, so only later signals end the wait.
  WaitUntil(nullptr, [this, start = fSignals.load()] { return fSignals.load() != start; });
  JackLog("JackProcessSync::Wait finished\n");
}

bool JackProcessSync::TimedWait(long usecs) {
  return TimedWait(usecs, [this, start = fSignals.load()] { return fSignals.load() != start; });
}

// Returns at once if the condition already holds, without needing a signal.
bool JackProcessSync::TimedWait(long usecs, const std::function<bool()>& condition) {
  JackLog("JackProcessSync::Wait time out = %ld\n", usecs);
  const auto start = steady_clock::now();
  // A fixed end rather than a duration, so that repeated waits don't extend the total.
  // 5'250'000'000 ns on the clock splits into 5 s and 250'000'000 ns.
  const auto end =
      std::chrono::nanoseconds((start + std::chrono::microseconds(usecs)).time_since_epoch());
  const timespec time = {.tv_sec = end.count() / 1000000000, .tv_nsec = end.count() % 1000000000};
  const bool done = WaitUntil(&time, condition);
  if (!done) {
    jack_error("pthread_cond_timedwait error usec = %ld err = %s", usecs, strerror(ETIMEDOUT));
  }
  const std::chrono::duration<double, std::micro> waited = steady_clock::now() - start;
  JackLog("JackProcessSync::Wait finished delta = %5.1lf\n", waited.count());
  return done;
}
