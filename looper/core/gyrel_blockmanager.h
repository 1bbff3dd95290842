// Long work on chains, done in small steps beside the music.
#pragma once

#include <atomic>
#include <mutex>
#include <vector>

#include "looper/events/gyrel_thread.h"

class BlockChain;

/// All its functions run in the block manager's thread, or with that thread kept out.
class Job {
 public:
  virtual ~Job() = default;

  /// One step of a few milliseconds. Called every 10 ms.
  virtual void Manage() = 0;
  /// That chain is about to be freed: forget it.
  virtual void RefDeleted(const BlockChain& chain) = 0;
  /// For the status report.
  virtual const char* GetType() const = 0;
};

class BlockManager {
 public:
  /// Starts the thread.
  BlockManager();
  /// Ends it. There are no jobs any more.
  ~BlockManager();
  BlockManager(const BlockManager&) = delete;
  BlockManager& operator=(const BlockManager&) = delete;

  /// Jobs are borrowed. When DelJob returns, the job isn't running and won't run again.
  void AddJob(Job& job);
  void DelJob(Job& job);

  /// Has the thread print its jobs once. Any thread, never waits.
  void ReportStatus();

  /// Tells every job. When this returns, none uses the chain. The caller holds no lock and may wait
  /// for a step, which can be long when the disk is slow; in the manager's own thread it acts at
  /// once.
  void RefDeleted(const BlockChain& chain);

 private:
  void Run();

  std::recursive_mutex lock_;  ///< held during a step
  std::vector<Job*> jobs_;
  std::atomic<bool> report_ = false, stop_ = false;
  Thread thread_;
};
