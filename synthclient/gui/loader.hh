#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "synthclient/gui/program.hh"
#include "synthclient/library/client_hooks.hh"
#include "synthclient/library/patch_librarian.hh"

namespace PeloGtk {

/// Replays patch files and sessions to the engine, one after another, on a thread of its own.
class Loader {
 public:
  using Job = std::function<void(const std::stop_token& stop)>;

  /// The destructor waits for the load that is going on: see `stop`.
  Loader(PatchLibrarian& librarian, ClientHooks& hooks) : librarian_(librarian), hooks_(hooks) {}

  /// See PatchLibrarian::load_patch.
  void load_patch(std::shared_ptr<PatchModel> patch, const std::string& folder);
  void load_session(const std::string& filename);
  /// For whatever else has to wait for the engine.
  void push(Job job);

  /// Begins no other load. The one that is going on ends as soon as the sender gives up.
  void stop() { thread_.request_stop(); }

 private:
  void run(const std::stop_token& stop);

  PatchLibrarian& librarian_;
  ClientHooks& hooks_;
  std::mutex mutex_;  ///< guards the jobs
  std::condition_variable_any has_job_;
  std::deque<Job> jobs_;
  std::jthread thread_{[this](const std::stop_token& stop) { run(stop); }};
};

}  // namespace PeloGtk
