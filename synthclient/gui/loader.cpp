/*
 * Runs queued jobs in order on one thread. Callers append under the mutex and wake that thread;
 * run takes a job out and executes it unlocked, so that pushing doesn't wait for a load.
 */
#include "synthclient/gui/loader.hh"

#include "synthclient/gui/session.hh"

namespace PeloGtk {

using namespace std::chrono_literals;

void Loader::load_patch(std::shared_ptr<PatchModel> patch, const std::string& folder) {
  push([this, patch, folder](const std::stop_token&) { librarian_.load_patch(*patch, folder); });
}

void Loader::load_session(const std::string& filename) {
  push([this, filename](const std::stop_token& stop) {
    for (const std::string& patch_file : read_session(filename, hooks_)) {
      // A stop between two files leaves the rest of the session unloaded.
      if (stop.stop_requested()) return;
      PatchModel patch("", 0);  // its file says the rest
      patch.filename = patch_file;
      librarian_.load_patch(patch);
    }
  });
}

void Loader::push(Job job) {
  std::lock_guard lock(mutex_);
  jobs_.push_back(std::move(job));
  has_job_.notify_one();
}

void Loader::run(const std::stop_token& stop) {
  const auto has_job = [this] { return !jobs_.empty(); };
  while (!stop.stop_requested()) {
    librarian_.finish_loads();
    std::unique_lock lock(mutex_);
    // Unfinished loads don't signal has_job_, so they are polled every 50 ms.
    if (librarian_.has_unfinished_loads()) {
      has_job_.wait_for(lock, stop, 50ms, has_job);
    } else {
      has_job_.wait(lock, stop, has_job);
    }
    // The timed wait can end without a job.
    if (jobs_.empty() || stop.stop_requested()) continue;
    const Job job = std::move(jobs_.front());
    jobs_.pop_front();
    lock.unlock();
    job(stop);
  }
}

}  // namespace PeloGtk
