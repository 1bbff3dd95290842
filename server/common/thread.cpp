/*
 * Runs a runnable in a POSIX thread: Init once, then Execute until it returns false or the thread
 * is told to end. The object and its thread share a Run through shared pointers, so either may go
 * first. Start, Stop and Kill go through End, as does the destructor unless it runs on the thread
 * itself. An fThread of 0 means that there is nothing to join.
 */
#include "common/thread.h"

#include <sched.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <semaphore>

#include "common/log.h"
#include "common/time.h"

namespace {

// Bytes. Only real-time threads get this size; the others keep the system's default.
constexpr size_t kStackSize = 524288;

// The pthread functions return their error and don't set errno, so it has to be passed in.
int Failed(const char* message, int error) {
  jack_error("%s %d %s", message, error, strerror(error));
  return -1;
}

int SetScheduling(pthread_t thread, int policy, int priority) {
  const sched_param parameters = {.sched_priority = priority};
  return pthread_setschedparam(thread, policy, &parameters);
}

}  // namespace

/// What a thread and the object that started it share. The runnable may delete that object from
/// inside the thread.
struct JackPosixThread::Run {
  // Not owned: it has to live as long as the thread may call it.
  JackRunnableInterface* runnable;
  int cancellation;
  // Goes from true to false once. Another Start makes a new Run and doesn't set it back.
  std::atomic<bool> running = true;
  // Released when ThreadHandler comes to its end. A cancelled thread doesn't get there, so only
  // the join shows that it is gone.
  std::binary_semaphore ended{0};
};

JackPosixThread::JackPosixThread(JackRunnableInterface* runnable, bool real_time, int priority,
                                 int cancellation)
    : fRunnable(runnable), fPriority(priority), fRealTime(real_time), fCancellation(cancellation) {}

JackPosixThread::~JackPosixThread() {
  if (fThread != 0 && pthread_equal(fThread, pthread_self())) {
    fRun->running = false;
    // Nobody is left to join the thread, so the system must free it when it ends. ThreadHandler's
    // own pointer keeps the Run alive until then.
    pthread_detach(fThread);
  } else {
    End(false);
  }
}

void* JackPosixThread::ThreadHandler(void* arg) {
  // Takes over the pointer that Start made. From here on the thread uses the Run and not the
  // JackPosixThread, which may be deleted during Execute.
  const std::unique_ptr<std::shared_ptr<Run>> own(static_cast<std::shared_ptr<Run>*>(arg));
  Run& run = **own;
  const int error = pthread_setcanceltype(run.cancellation, nullptr);
  if (error != 0) {
    jack_error("pthread_setcanceltype err = %s", strerror(error));
  }
  if (!run.runnable->Init()) {
    jack_error("Thread init fails: thread quits");
  } else {
    JackLog("ThreadHandler: start\n");
    // The flag is looked at between two calls only, so a call of Execute that has begun runs to
    // its end unless the thread is cancelled.
    while (run.running && run.runnable->Execute()) {
    }
    JackLog("ThreadHandler: exit\n");
  }
  run.ended.release();
  return nullptr;
}

int JackPosixThread::Start() {
  // Joins the thread of an earlier Start, even one that ended by itself. Without one, End returns
  // -1 and changes nothing.
  End(false);
  fRun = std::make_shared<Run>(fRunnable, fCancellation);
  auto own = std::make_unique<std::shared_ptr<Run>>(fRun);
  if (StartImp(&fThread, fPriority, fRealTime, ThreadHandler, own.get()) < 0) {
    // A failed pthread_create leaves the handle undefined, and any other value than 0 would be
    // joined later.
    fThread = 0;
    return -1;
  }
  // The thread owns the pointer now. Had it not started, the unique_ptr would have freed it.
  own.release();
  return 0;
}

int JackPosixThread::StartImp(pthread_t* thread, int priority, int realtime,
                              void* (*routine)(void*), void* arg) {
  if (!realtime) {
    JackLog("Create non RT thread\n");
    const int error = pthread_create(thread, nullptr, routine, arg);
    return error == 0 ? 0 : Failed("Cannot set create thread", error);
  }
  JackLog("Create RT thread\n");
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  // Destroys the attributes on every way out below.
  const std::unique_ptr<pthread_attr_t, int (*)(pthread_attr_t*)> owner(&attributes,
                                                                        pthread_attr_destroy);
  const sched_param parameters = {.sched_priority = priority};
  int error;
  // Without this the new thread would inherit its creator's scheduling, and the policy and
  // priority set below would be ignored.
  if ((error = pthread_attr_setinheritsched(&attributes, PTHREAD_EXPLICIT_SCHED)) != 0) {
    return Failed("Cannot request explicit scheduling for RT thread ", error);
  }
  if ((error = pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_JOINABLE)) != 0) {
    return Failed("Cannot request joinable thread creation for RT thread ", error);
  }
  if ((error = pthread_attr_setscope(&attributes, PTHREAD_SCOPE_SYSTEM)) != 0) {
    return Failed("Cannot set scheduling scope for RT thread", error);
  }
  if ((error = pthread_attr_setschedpolicy(&attributes, SCHED_RR)) != 0) {
    return Failed("Cannot set FIFO scheduling class for RT thread ", error);
  }
  if ((error = pthread_attr_setschedparam(&attributes, &parameters)) != 0) {
    return Failed("Cannot set scheduling priority for RT thread", error);
  }
  if ((error = pthread_attr_setstacksize(&attributes, kStackSize)) != 0) {
    return Failed("setting thread stack size", error);
  }
  if ((error = pthread_create(thread, &attributes, routine, arg)) != 0) {
    return Failed("Cannot set create thread", error);
  }
  return 0;
}

int JackPosixThread::StartSync() {
  jack_error("Not implemented yet");
  return -1;
}

int JackPosixThread::Stop() {
  JackLog("JackPosixThread::Stop\n");
  return End(false);
}

int JackPosixThread::Kill() {
  JackLog("JackPosixThread::Kill\n");
  return End(true);
}

int JackPosixThread::End(bool cancel) {
  if (fThread == 0) {
    return -1;
  }
  // Cleared before WakeUp, so that a body which returns from its wait finds it false and isn't
  // called again.
  fRun->running = false;
  if (pthread_equal(fThread, pthread_self())) {
    return 0;  // joined by a later call from outside
  }
  // Succeeds if the thread has already left its loop; then there is nobody to wake or cancel.
  if (!fRun->ended.try_acquire()) {
    fRunnable->WakeUp();
    // Only Kill loses patience, after kPatience microseconds. Stop waits in the join for as long
    // as Execute takes.
    if (cancel && !fRun->ended.try_acquire_for(std::chrono::microseconds(kPatience))) {
      pthread_cancel(fThread);
    }
  }
  pthread_join(fThread, nullptr);
  fThread = 0;
  return 0;
}

int JackPosixThread::AcquireRealTime() {
  return fThread == 0 ? -1 : AcquireRealTimeImp(fThread, fPriority);
}

int JackPosixThread::AcquireRealTime(int priority) {
  // Kept even if no thread runs: a later real-time Start uses it.
  fPriority = priority;
  return AcquireRealTime();
}

int JackPosixThread::AcquireRealTimeImp(pthread_t thread, int priority) {
  const int error = SetScheduling(thread, SCHED_RR, priority);
  if (error != 0) {
    jack_error("Cannot use real-time scheduling (FIFO/%d) (%d: %s)", priority, error,
               strerror(error));
    return -1;
  }
  return 0;
}

int JackPosixThread::DropRealTime() { return fThread == 0 ? -1 : DropRealTimeImp(fThread); }

int JackPosixThread::DropRealTimeImp(pthread_t thread) {
  // Linux accepts no priority but 0 for SCHED_OTHER. fRealTime is unchanged, so the next Start of
  // a real-time object asks for real time again.
  const int error = SetScheduling(thread, SCHED_OTHER, 0);
  if (error != 0) {
    jack_error("Cannot switch to normal scheduling priority(%s)\n", strerror(error));
    return -1;
  }
  return 0;
}
