#pragma once

#include <pthread.h>

#include <cstdint>
#include <memory>

/// What a JackThread runs.
class JackRunnableInterface {
 public:
  virtual ~JackRunnableInterface() = default;

  /// Runs once in the thread. False: Execute is never called.
  virtual bool Init() { return true; }
  /// Runs again and again until it answers false or the thread is stopped.
  virtual bool Execute() = 0;
  /// Called by the thread that stops this one: makes an Execute that waits return soon, for
  /// example by a signal to its FIFO or by shutting its socket down.
  virtual void WakeUp() {}
};

/// A thread that runs a JackRunnableInterface. Start, Stop, Kill and the rest are for one thread at
/// a time; Stop, Kill and the destructor may also be called by the thread itself, which then ends
/// after its Execute has returned.
class JackThread {
 public:
  virtual ~JackThread() = default;

  /// Answers are 0, or -1 on failure and when there is no thread.
  virtual int Start() = 0;
  virtual int StartSync() = 0;  // for outside programs
  /// Ends the thread after its current Execute and waits for it.
  virtual int Stop() = 0;
  /// The same, but an Execute that hasn't returned after some seconds is cancelled: for threads
  /// that run an application's code.
  virtual int Kill() = 0;

  virtual int AcquireRealTime() = 0;
  virtual int AcquireRealTime(int priority) = 0;
  virtual int DropRealTime() = 0;
  /// Has no effect on this platform.
  virtual void SetParams(uint64_t /*period*/, uint64_t /*computation*/, uint64_t /*constraint*/) {}

  virtual pthread_t GetThreadID() = 0;
};

class JackPosixThread : public JackThread {
 public:
  /// `cancellation` is the thread's cancellation type.
  explicit JackPosixThread(JackRunnableInterface* runnable, bool real_time = false,
                           int priority = 0, int cancellation = PTHREAD_CANCEL_ASYNCHRONOUS);
  /// Stops the thread if it still runs.
  ~JackPosixThread() override;

  int Start() override;
  int StartSync() override;
  int Stop() override;
  int Kill() override;
  int AcquireRealTime() override;
  int AcquireRealTime(int priority) override;
  int DropRealTime() override;
  pthread_t GetThreadID() override { return fThread; }

  /// Starts `routine` in a joinable thread, with round-robin scheduling if `realtime` is set.
  static int StartImp(pthread_t* thread, int priority, int realtime, void* (*routine)(void*),
                      void* arg);
  /// The same as the members above for any thread.
  static int AcquireRealTimeImp(pthread_t thread, int priority);
  static int DropRealTimeImp(pthread_t thread);

 private:
  struct Run;

  static void* ThreadHandler(void* arg);
  int End(bool cancel);

  JackRunnableInterface* const fRunnable;
  int fPriority;
  const bool fRealTime;
  const int fCancellation;
  pthread_t fThread = 0;      // 0: not running
  std::shared_ptr<Run> fRun;  // also the thread's own, which may outlive this object
};
