// The way into the audio thread, and the way out for what it has used.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <utility>

#include "looper/events/gyrel_mem.h"
#include "looper/events/gyrel_thread.h"

/// What the audio thread may be using. It ends by AudioQueue::Dispose and is destroyed in the
/// clean-up thread, where its destructor may wait.
class Disposable {
 public:
  virtual ~Disposable() = default;

 private:
  friend class AudioQueue;

  Disposable* next_disposed_ = nullptr;
};

/// Whoever wants to change something that the audio thread owns posts the change:
///
///   app.queue->Post([loop, vol] { loop->vol = vol; });
///
/// Changes run in the order of posting. So what is disposed of after a change was posted still
/// lives when that change runs.
class AudioQueue {
 public:
  /// Starts the clean-up thread. No period runs yet: changes are made at once, in the caller's
  /// thread.
  AudioQueue();
  /// Returns when everything disposed of is destroyed.
  ~AudioQueue();
  AudioQueue(const AudioQueue&) = delete;
  AudioQueue& operator=(const AudioQueue&) = delete;

  /// Runs `change` in the audio thread before the next period, or at once when called in a period.
  /// Never waits, however many are posted.
  template <typename Change>
  void Post(Change change) {
    if (AudioPeriod::Here()) return change();
    Push(std::make_unique<CommandOf<Change>>(std::move(change)));
  }

  /// What is posted while one lives is run before one and the same period.
  /// Any thread but the audio thread.
  class Together {
   public:
    explicit Together(AudioQueue& queue) : queue_(queue) { queue_.Hold(1); }
    ~Together() { queue_.Hold(-1); }
    Together(const Together&) = delete;
    Together& operator=(const Together&) = delete;

   private:
    AudioQueue& queue_;
  };

  /// Destroys the object when the audio thread has run everything posted before. Any thread.
  void Dispose(std::unique_ptr<Disposable> object);

  /// From here on periods run, and changes wait for them. Before the audio server starts to call.
  void Start();
  /// No period runs any more: makes the changes that wait, and later ones at once.
  void Stop();

  /// The audio thread's part, at the start of a period.
  void RunPosted();

 private:
  struct Command : Disposable {
    virtual void Run() {}

    Command* next = nullptr;
  };
  template <typename Change>
  struct CommandOf : Command {
    explicit CommandOf(Change its_change) : change(std::move(its_change)) {}
    void Run() override { change(); }

    Change change;
  };

  void Push(std::unique_ptr<Command> command);
  void Hold(int change);
  void HandOver(Disposable* disposed);
  void Destroy();

  std::mutex posting_;  ///< held while a change is posted, or made because no period runs
  bool running_ = false;
  int holds_ = 0;  ///< how many Together there are

  // A list from done_, the last one that was made, to the newest.
  Command* done_ = new Command;  ///< the audio thread's
  Command* newest_ = done_;
  std::atomic<Command*> ready_ = done_;  ///< the newest one that may be made

  Inbox<Disposable, &Disposable::next_disposed_> disposed_;  ///< wait for the next period
  Inbox<Disposable, &Disposable::next_disposed_> unused_;    ///< wait for the clean-up thread
  Worker cleanup_;
};
