/*
 * Carries changes into the audio thread through a linked list, and used objects out of it to the
 * clean-up thread. Posters append under a lock; RunPosted follows the list up to ready_ without
 * one. What it has finished with goes through HandOver to the worker, which runs Destroy.
 */
#include "looper/core/gyrel_audioqueue.h"

#include <cstdio>
#include <cstdlib>
#include <utility>

AudioQueue::AudioQueue() {
  if (!cleanup_.Start("CLEANUP", 0x10000, [this] { Destroy(); })) {
    std::puts("(rootprocessor) pthread_create failed, exiting");
    std::exit(1);
  }
}

AudioQueue::~AudioQueue() {
  Stop();
  // The worker ends first, so that Destroy has what is left to itself. done_ was never handed over
  // and is deleted here.
  cleanup_.Stop();
  Destroy();
  delete done_;
}

void AudioQueue::Push(std::unique_ptr<Command> command) {
  const std::lock_guard lock(posting_);
  if (running_) {
    newest_ = newest_->next = command.release();
    if (holds_ == 0) ready_ = newest_;
    return;
  }
  // A change that posts another one now runs it directly; Push would lock posting_ a second time.
  const AudioPeriod as_audio_thread;
  command->Run();
  HandOver(disposed_.TakeAll());
}

void AudioQueue::Hold(int change) {
  const std::lock_guard lock(posting_);
  holds_ += change;
  if (holds_ == 0) ready_ = newest_;
}

// The disposal is itself a change, which puts it behind everything posted before.
void AudioQueue::Dispose(std::unique_ptr<Disposable> object) {
  Post([this, object = object.release()] { disposed_.Push(object); });
}

void AudioQueue::Start() {
  const std::lock_guard lock(posting_);
  running_ = true;
}

void AudioQueue::Stop() {
  const std::lock_guard lock(posting_);
  running_ = false;
  ready_ = newest_;
  const AudioPeriod as_audio_thread;
  RunPosted();
  HandOver(disposed_.TakeAll());
}

void AudioQueue::RunPosted() {
  // Taken before the changes run: what they dispose of stays until the next period.
  Disposable* const disposed = disposed_.TakeAll();
  Command* const end = ready_;
  const bool any = done_ != end;
  while (done_ != end) {
    // The last command made stays in the list, because a poster may still write its next. It is
    // given up only when its successor is reached.
    unused_.Push(std::exchange(done_, done_->next));
    done_->Run();
  }
  if (any || disposed) HandOver(disposed);
}

void AudioQueue::HandOver(Disposable* disposed) {
  while (disposed) unused_.Push(std::exchange(disposed, disposed->next_disposed_));
  cleanup_.WakeUp();
}

void AudioQueue::Destroy() {
  // Asks again until nothing is left, as more may arrive while destructors run.
  while (Disposable* object = unused_.TakeAll()) {
    while (object) delete std::exchange(object, object->next_disposed_);
  }
}
