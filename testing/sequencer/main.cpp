// sequencer-hub SOCKET PID: serves /dev/snd/seq to the programs that testing/with-hardware starts,
// until the process PID has ended. Returns to its caller once it listens.

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>

#include "sequencer/hub.h"

namespace {

using namespace sequencer;

/// The descriptors through which a program reads its events and learns that it may write.
class SocketInbox : public Hub::Inbox {
 public:
  SocketInbox(int events, int room) : events_(events), room_fd_(room) {}
  ~SocketInbox() override {
    close(events_);
    close(room_fd_);
  }
  bool Deliver(const std::vector<char>& bytes) override {
    // MSG_DONTWAIT makes a full socket fail instead of stalling the hub for everybody, and
    // MSG_NOSIGNAL keeps a vanished reader from ending the process.
    return send(events_, bytes.data(), bytes.size(), MSG_DONTWAIT | MSG_NOSIGNAL) >= 0;
  }
  void SetRoom(bool room) override {
    // Only a change touches the eventfd, so repeated calls with true do not add up. It is readable
    // while its counter is not zero, which is how a program sees that it has room.
    if (room == room_) return;
    room_ = room;
    eventfd_t value = 1;
    if (room)
      eventfd_write(room_fd_, value);
    else
      eventfd_read(room_fd_, &value);
  }

 private:
  const int events_, room_fd_;
  bool room_ = false;
};

bool SendDescriptors(int connection, int first, int second) {
  char byte = 0;
  iovec data{&byte, 1};
  // CMSG_SPACE includes the padding behind the data, while cmsg_len below must not. The receiver
  // gets its own duplicates, so the caller still has to close what it does not keep.
  alignas(cmsghdr) char control[CMSG_SPACE(2 * sizeof(int))]{};
  msghdr message{};
  message.msg_iov = &data;
  message.msg_iovlen = 1;
  message.msg_control = control;
  message.msg_controllen = sizeof control;
  cmsghdr* header = CMSG_FIRSTHDR(&message);
  header->cmsg_level = SOL_SOCKET;
  header->cmsg_type = SCM_RIGHTS;
  header->cmsg_len = CMSG_LEN(2 * sizeof(int));
  const int descriptors[] = {first, second};
  std::memcpy(CMSG_DATA(header), descriptors, sizeof descriptors);
  return sendmsg(connection, &message, MSG_NOSIGNAL) == 1;
}

/// Greets a program that has just connected. Answers its client number, or a negative error number.
int Accept(Hub& hub, int connection) {
  int events[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, events) != 0) return -errno;
  // Non-blocking, so that the read in SetRoom cannot stall the hub. It starts at zero, matching
  // room_ in the new Inbox.
  const int room = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  ucred peer{};
  socklen_t size = sizeof peer;
  getsockopt(connection, SOL_SOCKET, SO_PEERCRED, &peer, &size);
  // From here the Inbox owns events[0] and room, and closes them even if no number is free. Only
  // events[1] is left to close here.
  const int client = hub.AddClient(std::make_unique<SocketInbox>(events[0], room), peer.pid);
  if (client >= 0 && !SendDescriptors(connection, events[1], room)) {
    close(events[1]);
    hub.RemoveClient(client);
    return -EPIPE;
  }
  close(events[1]);
  return client;
}

/// Answers one request. False when the program has gone.
bool Serve(Hub& hub, int connection, int client) {
  static Request request;
  const ssize_t size = recv(connection, &request, sizeof request, 0);
  if (size < static_cast<ssize_t>(sizeof request.command)) return false;
  const size_t payload = size - sizeof request.command;
  Reply reply{};
  size_t answer = 0;
  // A write has no fixed length, so it is sorted out before the size check. That check is what
  // makes the record fit the casts in Control.
  if (request.command == kWrite) {
    reply.result = hub.Write(client, request.payload, payload);
  } else if (payload != _IOC_SIZE(request.command) || payload > sizeof reply.payload) {
    reply.result = -EINVAL;
  } else {
    reply.result = hub.Control(client, request.command, request.payload);
    // The record goes back even when the call failed, with whatever Control changed in it.
    std::memcpy(reply.payload, request.payload, payload);
    answer = payload;
  }
  return send(connection, &reply, sizeof reply.result + answer, MSG_NOSIGNAL) >= 0;
}

void Run(int listener, int watched) {
  Hub hub;
  std::map<int, int> connections;  // descriptor to client number
  for (;;) {
    const Nanoseconds due = hub.Run();
    std::vector<pollfd> waiting{{watched, POLLIN, 0}, {listener, POLLIN, 0}};
    for (const auto& [connection, client] : connections) waiting.push_back({connection, POLLIN, 0});
    // A time already past gives 0, so ppoll returns at once. A negative due also gives 0, but then
    // the timeout is not used and ppoll waits for a descriptor.
    const Nanoseconds left = std::max<Nanoseconds>(0, due - Now());
    const timespec timeout{left / 1'000'000'000, left % 1'000'000'000};
    if (ppoll(waiting.data(), waiting.size(), due < 0 ? nullptr : &timeout, nullptr) <= 0) continue;

    // A pidfd becomes readable when its process ends.
    if (waiting[0].revents) return;
    if (waiting[1].revents) {
      const int connection = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
      const int client = connection < 0 ? -errno : Accept(hub, connection);
      if (client >= 0)
        connections[connection] = client;
      else if (connection >= 0)
        close(connection);
    }
    // Goes through the list made before the accept, so a new connection is served from the next
    // round on. As nothing is closed before the accept, a new descriptor cannot share a number
    // with one in the list.
    for (size_t i = 2; i < waiting.size(); ++i) {
      const int connection = waiting[i].fd;
      if (!waiting[i].revents || Serve(hub, connection, connections[connection])) continue;
      hub.RemoveClient(connections[connection]);
      connections.erase(connection);
      close(connection);
    }
  }
}

}  // namespace

int main(int argc, char** argv) {
  sockaddr_un address{AF_UNIX, {}};
  if (argc != 3 || std::strlen(argv[1]) >= sizeof address.sun_path) {
    std::fprintf(stderr, "Usage: sequencer-hub SOCKET PID\n");
    return 2;
  }
  std::strcpy(address.sun_path, argv[1]);
  const int listener = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
  const int watched = static_cast<int>(syscall(SYS_pidfd_open, std::atoi(argv[2]), 0));
  // Binding and listening come before the step into the background, so errors still reach the
  // caller's terminal and exit status.
  if (watched < 0 || bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
      listen(listener, 16) != 0) {
    std::perror("sequencer-hub");
    return 1;
  }
  // The caller becomes the command that it runs, which must not inherit a child of ours.
  if (daemon(0, 0) != 0) {
    std::perror("sequencer-hub");
    return 1;
  }
  prctl(PR_SET_NAME, "sequencer-hub");
  Run(listener, watched);
  // Beside the socket: the levels of testing/soundcard, and the link of testing/stand-ins.
  for (const char* ending : {"", "-mixer", "-stand-ins"})
    unlink((std::string(argv[1]) + ending).c_str());
  // Cuts the path at its last slash, so /tmp/x/socket gives /tmp/x. It must come after the
  // unlinks, as rmdir removes only an empty directory. The path must be absolute, because daemon
  // has changed to the root directory.
  rmdir(std::string(argv[1], std::strrchr(argv[1], '/')).c_str());
}
