#pragma once

#include <lo/lo.h>

#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "synthclient/library/client_hooks.hh"

namespace LibPeloClient {

/// Runs a server on UDP. An engine that tells of all its objects at once sends thousands of
/// datagrams within milliseconds, but the kernel keeps only some hundred for a socket. So one
/// thread does nothing but take them, and another one calls the server's handlers.
class OSCReceiver {
 public:
  /// The hooks are told when datagrams were lost nevertheless. `refused` is called, on a thread of
  /// its own, when nobody is there to take what the server's socket has sent.
  OSCReceiver(lo_server server, ClientHooks& hooks, std::function<void()> refused);
  /// Returns when no handler runs any more.
  ~OSCReceiver();

 private:
  void take();
  void dispatch();

  const lo_server server_;
  ClientHooks& hooks_;
  const std::function<void()> refused_;
  std::mutex mutex_;  ///< guards what follows
  std::condition_variable changed_;
  std::vector<std::string> datagrams_;
  size_t bytes_ = 0;  ///< that they take
  bool lost_ = false, ending_ = false;

  std::thread taker_, dispatcher_;
};

}  // namespace LibPeloClient
