/*
 * Connects a program's sequencer device to a hub behind a Unix socket. OpenSequencer() connects
 * and receives two descriptors with the greeting: one carries events and becomes the program's own
 * descriptor, the other turns readable when there is room for writing. Control() and Write() send
 * their requests through Ask(), which waits for one reply to each, while Read() takes events
 * straight from their descriptor.
 */
#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/uio.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <mutex>

#include "hardware/device.h"
#include "sequencer/protocol.h"

namespace {

using namespace sequencer;

class Sequencer : public Device {
 public:
  Sequencer(int hub, int events, int room) : hub_(hub), events_(events), room_(room) {}
  // events_ is left out because it is the program's descriptor, which the intercepted close()
  // closes after deleting the device.
  ~Sequencer() override {
    close(hub_);
    close(room_);
  }

  int descriptor() const override { return events_; }

  int Control(unsigned long command, void* record) override {
    // The record is both the request and the place for the answer; its size is encoded in the
    // command.
    return Ask(static_cast<uint32_t>(command), record, _IOC_SIZE(command), record);
  }

  ssize_t Write(const void* bytes, size_t size) override {
    const char* next = static_cast<const char*>(bytes);
    size_t left = size;
    while (left > 0) {
      // The hub may take less than it was offered, so the loop goes on from what it took. A result
      // of 0 is treated like -EAGAIN, as a lack of room.
      const int taken = Ask(kWrite, next, std::min<size_t>(left, kMaxPayload), nullptr);
      // Once some bytes have been taken, their count is returned instead of the error.
      if (taken < 0 && taken != -EAGAIN) return left < size ? size - left : taken;
      if (taken > 0) {
        next += taken;
        left -= taken;
        continue;
      }
      if (fcntl(events_, F_GETFL) & O_NONBLOCK) return left < size ? size - left : -EAGAIN;
      pollfd room{room_, POLLIN, 0};
      poll(&room, 1, -1);
    }
    return size;
  }

  ssize_t Read(void* bytes, size_t size) override {
    const ssize_t result = recv(events_, bytes, size, 0);
    // Negated for Answer(), which puts it back into errno.
    return result < 0 ? -errno : result;
  }

  int Prepare(short events, pollfd (&entries)[2]) override {
    if (events & POLLIN) entries[0] = {events_, POLLIN, 0};
    // Room for writing shows as readable input on room_, which Ready() turns back into POLLOUT.
    if (events & POLLOUT) entries[1] = {room_, POLLIN, 0};
    return -1;
  }

  short Ready(short events, const pollfd (&entries)[2]) override {
    // Hang-ups and errors are reported even when not asked for, as poll() does.
    short ready = static_cast<short>(entries[0].revents & (events | POLLHUP | POLLERR));
    if (entries[1].revents & POLLIN) ready |= POLLOUT;
    return ready;
  }

 private:
  int Ask(uint32_t command, const void* payload, size_t size, void* answer) {
    const std::lock_guard lock(mutex_);
    // One writev() on a SOCK_SEQPACKET socket sends command and payload as a single message, so
    // the hub can't see half a request.
    iovec parts[] = {{&command, sizeof command}, {const_cast<void*>(payload), size}};
    Reply reply;
    if (writev(hub_, parts, 2) < 0) return -ENODEV;
    const ssize_t received = recv(hub_, &reply, sizeof reply, 0);
    if (received < static_cast<ssize_t>(sizeof reply.result)) return -ENODEV;
    // Copies as much as arrived after the result, so `answer` must have space for the hub's
    // longest reply to this command.
    if (answer) std::memcpy(answer, reply.payload, received - sizeof reply.result);
    return reply.result;
  }

  std::mutex mutex_;  // keeps a request and its reply together
  const int hub_, events_, room_;
};

/// Receives the two descriptors of the hub's greeting.
bool ReceiveDescriptors(int hub, int (&descriptors)[2]) {
  char byte;
  iovec data{&byte, 1};
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof descriptors)];
  msghdr message{};
  message.msg_iov = &data;
  message.msg_iovlen = 1;
  message.msg_control = control;
  message.msg_controllen = sizeof control;
  // The descriptors travel beside one byte of data. The flag marks them close-on-exec as they
  // arrive, leaving no gap for another thread's exec.
  if (recvmsg(hub, &message, MSG_CMSG_CLOEXEC) != 1) return false;
  const cmsghdr* header = CMSG_FIRSTHDR(&message);
  if (!header || header->cmsg_len != CMSG_LEN(sizeof descriptors)) return false;
  std::memcpy(descriptors, CMSG_DATA(header), sizeof descriptors);
  return true;
}

}  // namespace

std::unique_ptr<Device> OpenSequencer(int flags) {
  const char* path = std::getenv(kHubVariable);
  sockaddr_un address{AF_UNIX, {}};
  // Equal length is refused too, because strcpy() below also needs space for the final zero.
  if (!path || std::strlen(path) >= sizeof address.sun_path) {
    errno = ENOENT;
    return nullptr;
  }
  std::strcpy(address.sun_path, path);
  const int hub = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
  int descriptors[2];
  // A failed socket() gives -1, with which connect() fails as well, so one test covers both.
  if (connect(hub, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
      !ReceiveDescriptors(hub, descriptors)) {
    close(hub);
    // Set after close(), which may change errno itself.
    errno = ENODEV;
    return nullptr;
  }
  // The flag goes on the events descriptor, where recv() obeys it and Write() looks for it.
  if (flags & O_NONBLOCK) fcntl(descriptors[0], F_SETFL, O_NONBLOCK);
  return std::make_unique<Sequencer>(hub, descriptors[0], descriptors[1]);
}
