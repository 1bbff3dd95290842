/*
 * Steps the registered jobs in turn on one thread, with a 10 ms sleep between rounds. The
 * recursive lock is held during a step, so DelJob and RefDeleted wait for it when called from
 * another thread, yet a job can call them from inside its own step.
 */
#include "looper/core/gyrel_blockmanager.h"

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <thread>

BlockManager::BlockManager() {
  if (!thread_.Start("BLOCK", 0x20000, [this] { Run(); })) {
    std::puts("(blockmanager) pthread_create failed, exiting");
    std::exit(1);
  }
}

BlockManager::~BlockManager() {
  stop_ = true;
  thread_.Join();
}

void BlockManager::AddJob(Job& job) {
  const std::lock_guard lock(lock_);
  jobs_.push_back(&job);
}

void BlockManager::DelJob(Job& job) {
  const std::lock_guard lock(lock_);
  std::erase(jobs_, &job);
}

void BlockManager::ReportStatus() { report_ = true; }

void BlockManager::RefDeleted(const BlockChain& chain) {
  const std::lock_guard lock(lock_);
  for (size_t i = 0; i < jobs_.size(); ++i) jobs_[i]->RefDeleted(chain);
}

void BlockManager::Run() {
  while (!stop_) {
    for (size_t i = 0;; ++i) {
      // Taken anew for each job, so other threads can get in between two steps; the size is
      // therefore checked again under the lock.
      const std::lock_guard lock(lock_);
      if (i >= jobs_.size()) break;
      jobs_[i]->Manage();
    }
    if (report_.exchange(false)) {
      const std::lock_guard lock(lock_);
      std::puts("BLOCKMANAGER REPORT:");
      for (const Job* const job : jobs_) std::printf(" bmg mgr: type(%s)\n", job->GetType());
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
}
