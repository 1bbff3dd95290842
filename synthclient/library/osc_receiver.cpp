/*
 * Moves datagrams from the server's socket to its handlers by two threads. `take` appends them to
 * `datagrams_`, and `dispatch` swaps out the whole batch and runs the handlers without the lock,
 * so a slow handler doesn't hold up receiving. `changed_` serves both directions: it tells of new
 * data, of room and of the end.
 */
#include "synthclient/library/osc_receiver.hh"

#include <netinet/in.h>
#include <pthread.h>
#include <sys/socket.h>

#include <cerrno>
#include <memory>
#include <utility>

namespace LibPeloClient {

namespace {

// No UDP payload over IPv4 is larger than 65507 bytes, so none is cut off.
constexpr size_t kDatagramSize = 65536;
/// An engine that sends faster than anybody can listen loses datagrams from here on.
constexpr size_t kMostBytes = 256 << 20;

}  // namespace

OSCReceiver::OSCReceiver(lo_server server, ClientHooks& hooks, std::function<void()> refused)
    : server_(server),
      hooks_(hooks),
      refused_(std::move(refused)),
      taker_([this] { take(); }),
      dispatcher_([this] { dispatch(); }) {}

OSCReceiver::~OSCReceiver() {
  {
    // The flag must be set before the socket is shut down: the taker, woken from its call, looks
    // at it and would otherwise go on receiving. Datagrams still queued are dropped.
    std::lock_guard lock(mutex_);
    ending_ = true;
    changed_.notify_all();
  }
  shutdown(lo_server_get_socket_fd(server_), SHUT_RD);  // ends the taker's recv
  taker_.join();
  dispatcher_.join();
}

void OSCReceiver::take() {
  const int socket = lo_server_get_socket_fd(server_);
  const int buffer_size = 4 << 20, yes = 1;  // the kernel may allow less
  setsockopt(socket, SOL_SOCKET, SO_RCVBUF, &buffer_size, sizeof buffer_size);
  setsockopt(socket, SOL_SOCKET, SO_RXQ_OVFL, &yes, sizeof yes);
  // Without this, Linux doesn't report a closed port to an unconnected UDP socket.
  setsockopt(socket, IPPROTO_IP, IP_RECVERR, &yes, sizeof yes);
  const sched_param lowest = {.sched_priority = 1};
  pthread_setschedparam(pthread_self(), SCHED_RR, &lowest);  // where the user may

  const auto buffer = std::make_unique_for_overwrite<char[]>(kDatagramSize);
  while (true) {
    // Beside each datagram comes how many were lost before it, if any.
    alignas(cmsghdr) char losses[CMSG_SPACE(sizeof(uint32_t))];
    iovec place = {buffer.get(), kDatagramSize};
    msghdr message = {};
    message.msg_iov = &place;
    message.msg_iovlen = 1;
    message.msg_control = losses;
    message.msg_controllen = sizeof losses;
    const ssize_t size = recvmsg(socket, &message, 0);
    if (size < 0 && errno == ECONNREFUSED) {
      recv(socket, buffer.get(), kDatagramSize, MSG_ERRQUEUE | MSG_DONTWAIT);  // it is kept there
      refused_();
    }

    std::unique_lock lock(mutex_);
    // When the queue is full, the taker stops reading, and the kernel's buffer has to hold what
    // comes meanwhile.
    changed_.wait(lock, [&] { return bytes_ < kMostBytes || ending_; });
    if (ending_) return;
    if (size <= 0) continue;
    datagrams_.emplace_back(buffer.get(), size);
    // The string object counts, too, so that many tiny datagrams can't outgrow the limit: with
    // strings of 32 bytes, one of 8 bytes counts as 40.
    bytes_ += size + sizeof(std::string);
    lost_ |= message.msg_controllen > 0;
    changed_.notify_all();
  }
}

void OSCReceiver::dispatch() {
  std::vector<std::string> datagrams;
  for (bool lost = false, told = false;; datagrams.clear()) {
    {
      std::unique_lock lock(mutex_);
      changed_.wait(lock, [&] { return !datagrams_.empty() || ending_; });
      if (ending_) return;
      // The queue gets back the emptied vector of the last round, along with its capacity.
      datagrams.swap(datagrams_);
      bytes_ = 0;
      lost = lost_;
      changed_.notify_all();
    }
    for (std::string& datagram : datagrams) {
      lo_server_dispatch_data(server_, datagram.data(), datagram.size());
    }
    // Told after the batch was handled, and once in the receiver's life, as `lost_` is never
    // reset.
    if (lost && !told) {
      told = true;
      hooks_.error(
          "The engine has told more at once than this computer could take in. Patches may be "
          "incomplete here: start this program anew before you save any.");
    }
  }
}

}  // namespace LibPeloClient
