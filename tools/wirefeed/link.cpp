#include "tools/wirefeed/link.h"

#include <endian.h>
#include <netinet/udp.h>
#include <tessaly/limits.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstddef>
#include <cstring>
#include <string>
#include <utility>

#include "tools/common/program.h"
#include "tools/common/udp.h"

namespace {

/// After so many packets the receiver gets time to read them: its system may have room for no more
/// than 184. One call can send them all.
constexpr size_t MOST_IN_A_ROW = 63;
constexpr useconds_t PAUSE = 1000;

/// What goes over the line, all numbers big-endian. The stream is cut without regard to frames.
struct Packet {
  uint32_t number;  // from 1
  uint16_t channels;
  uint16_t frames;
  std::array<uint32_t, 256> samples;
};
static_assert(sizeof(Packet) == 1032);

/// Turns so many samples around, those of whole frames. What is left travels in the sender's order.
void swap_samples(Packet& packet, size_t count) {
  count = std::min(count, packet.samples.size());
  for (size_t i = 0; i < count; ++i) packet.samples[i] = htobe32(packet.samples[i]);
}

/// Lets the system cut what it gets into datagrams of this size; 0 for no more.
bool cut_datagrams(int socket, int size) {
  return setsockopt(socket, SOL_UDP, UDP_SEGMENT, &size, sizeof size) == 0;
}

/// Answers 0, or the system's error number when there is no way to the address.
int send_packets(int socket, std::span<const Packet> packets, const sockaddr_in& address) {
  const auto send = [&](std::span<const Packet> part) {
    const auto* const bytes = reinterpret_cast<const char*>(part.data());
    return send_datagram(socket, {bytes, part.size_bytes()}, address, 0);
  };
  // One call costs a fraction of many, but not every network card and tunnel takes it.
  if (cut_datagrams(socket, sizeof(Packet)) && send(packets) == 0) return 0;
  cut_datagrams(socket, 0);
  int error = 0;
  for (const Packet& packet : packets) error = send({&packet, 1});
  return error;
}

/// What keeps a datagram from being a packet with so many channels; empty when it is one.
std::string find_fault(std::string_view datagram, int channels) {
  if (datagram.size() != sizeof(Packet)) {
    return "recv_exactly: partial recv (" + std::to_string(datagram.size()) +
           " != " + std::to_string(sizeof(Packet)) + ")\n";
  }
  uint16_t got;
  std::memcpy(&got, &datagram[offsetof(Packet, channels)], sizeof got);
  got = be16toh(got);
  if (got == channels) return "";
  return "Wirefeed recv: channel mismatch packet arrival (" + std::to_string(got) +
         " != " + std::to_string(channels) + ")\n";
}

/// With samples in this machine's order.
Packet read_packet(std::string_view datagram) {
  Packet packet;
  std::memcpy(&packet, datagram.data(), sizeof packet);
  swap_samples(packet, be16toh(packet.channels) * be16toh(packet.frames));
  return packet;
}

/// Puts frames together again. What is lost takes along only the frames that it had a part in.
class Frames {
 public:
  explicit Frames(size_t channels) : channels_(channels) {}

  /// Answers the whole frames that there are now. A packet that comes late brings none.
  std::span<const uint32_t> add(const Packet& packet, const sockaddr_in& sender);

  /// To be called now and then: says how many packets were lost, but not more than once a second.
  void tell_lost();

 private:
  using Time = std::chrono::steady_clock;

  const size_t channels_;
  sockaddr_in sender_ = {};  // One that starts anew has another port.
  uint64_t number_ = 0;      // the last packet's, which never wraps here
  std::vector<uint32_t> samples_;
  size_t whole_ = 0;   // samples of whole frames
  uint64_t lost_ = 0;  // packets that nobody was told of yet
  Time::time_point told_ = {};
};

std::span<const uint32_t> Frames::add(const Packet& packet, const sockaddr_in& sender) {
  uint64_t number = be32toh(packet.number);
  bool joins = false;
  if (sender.sin_addr.s_addr == sender_.sin_addr.s_addr && sender.sin_port == sender_.sin_port) {
    const auto step = static_cast<int32_t>(number - number_);
    if (step <= 0) return {};
    number = number_ + step;
    joins = step == 1;
    lost_ += step - 1;
  }
  sender_ = sender;
  number_ = number;

  samples_.erase(samples_.begin(), joins ? samples_.begin() + whole_ : samples_.end());
  const size_t begun = (number - 1) * packet.samples.size() % channels_;
  const size_t skipped = joins || begun == 0 ? 0 : channels_ - begun;
  samples_.insert(samples_.end(), packet.samples.begin() + skipped, packet.samples.end());
  whole_ = samples_.size() - samples_.size() % channels_;
  return std::span(samples_).first(whole_);
}

void Frames::tell_lost() {
  if (lost_ == 0 || Time::now() < told_ + std::chrono::seconds(1)) return;
  try_print(STDERR_FILENO, "Wirefeed recv: packets lost: %ju\n", uintmax_t{lost_});
  lost_ = 0;
  told_ = Time::now();
}

}  // namespace

Link::Link(int channels, int ring_frames)
    : channels_(channels),
      frame_bytes_(channels * sizeof(float)),
      ring_bytes_(ring_frames * frame_bytes_),
      buffer_(xmalloc<float>(ring_bytes_ / sizeof(float))),
      ring_(ring_create(ring_bytes_)) {}

void Link::send(const char* host, int port) {
  const int socket = socket_udp("socket() failed");
  const auto address = init_sockaddr_in(host, port);
  if (!address) fail("gethostbyname() faile: %s.\n", host);

  const Client client = client_open_unique("Wirefeed");
  client_set_process<&Link::process_send>(client, this);
  ports_ = ports_register(client, channels_, JackPortIsInput);
  client_activate(client);

  std::vector<Packet> packets(MOST_IN_A_ROW);
  constexpr size_t BYTES = sizeof(Packet::samples);
  const int frames = packets[0].samples.size() / channels_;
  uint32_t number = 0;
  int error = 0;
  while (wait_for_events()) {
    while (const size_t ready = jack_ringbuffer_read_space(ring_.get()) / BYTES) {
      const auto row = std::span(packets).first(std::min(ready, MOST_IN_A_ROW));
      for (Packet& packet : row) {
        packet.number = htobe32(++number);
        packet.channels = htobe16(channels_);
        packet.frames = htobe16(frames);
        jack_ringbuffer_read(ring_.get(), reinterpret_cast<char*>(packet.samples.data()), BYTES);
        swap_samples(packet, channels_ * frames);
      }
      const int last_error = std::exchange(error, send_packets(socket, row, *address));
      if (error != 0 && error != last_error) {
        try_print(STDERR_FILENO, "sendto() failed: %s\n", std::strerror(error));
      }
      if (ready > row.size()) usleep(PAUSE);
    }
  }
}

void Link::process_send(jack_nframes_t frames) {
  const size_t bytes = frames * frame_bytes_;
  if (bytes > std::min(ring_bytes_, jack_ringbuffer_write_space(ring_.get()))) {
    report([](int, int) {
      try_print(STDOUT_FILENO, "Wirefeed send: buffer overflow error (UDP thread late)\n");
    });
    return;
  }
  ports_read(ports_, frames, buffer_.data());
  jack_ringbuffer_write(ring_.get(), reinterpret_cast<const char*>(buffer_.data()), bytes);
  wake_up();
}

void Link::receive(int port) {
  const int socket = socket_udp("socket() failed");
  // Several of the longest periods come while other programs keep this one from reading. The system
  // doubles the number, since it also counts what it needs itself.
  const int room = 4 * BUFFER_SIZE_MAX * frame_bytes_;
  setsockopt(socket, SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
  bind_inet(socket, port, "bind() failed");

  const Client client = client_open_unique("Wirefeed");
  client_set_process<&Link::process_receive>(client, this);
  ports_ = ports_register(client, channels_, JackPortIsOutput);
  std::array<char, 65536> buffer;  // longer than any datagram
  // What came before would stay in the ring, and the sound that late.
  while (receive_datagram(socket, buffer)) {
  }
  client_activate(client);

  Frames frames(channels_);
  bool has_begun = false;
  std::string last_fault;
  while (wait_for_events({socket})) {
    frames.tell_lost();
    sockaddr_in sender;
    const auto datagram = receive_datagram(socket, buffer, &sender);
    if (!datagram) continue;
    if (const std::string fault = find_fault(*datagram, channels_); !fault.empty()) {
      // At first the two ends don't fit. Later nobody in the network may end the sound.
      if (!has_begun) fail("%s", fault.c_str());
      if (fault != last_fault) try_print(STDERR_FILENO, "%s", fault.c_str());
      last_fault = fault;
      continue;
    }
    has_begun = true;
    const auto samples = frames.add(read_packet(*datagram), sender);
    if (samples.empty()) continue;
    const size_t space = jack_ringbuffer_write_space(ring_.get());
    if (space >= samples.size_bytes()) {
      jack_ringbuffer_write(ring_.get(), reinterpret_cast<const char*>(samples.data()),
                            samples.size_bytes());
    } else {
      try_print(STDERR_FILENO, "Wirefeed recv: buffer overflow (%zu > %zu)\n", samples.size_bytes(),
                space);
    }
  }
}

void Link::process_receive(jack_nframes_t frames) {
  const size_t needed = frames * frame_bytes_;
  const size_t ready = jack_ringbuffer_read_space(ring_.get());
  size_t played = std::min(needed, ready);
  if (needed >= ring_bytes_) {
    report([](int, int) { fail("Wirefeed recv: JACK buffer size exceeds limit\n"); });
    played = 0;
  } else if (ready < needed) {
    report(
        [](int needed, int ready) {
          try_print(STDERR_FILENO, "Wirefeed recv: buffer underflow (%d > %d)\n", needed, ready);
        },
        needed, ready);
    // While packets come, it becomes the reserve for those that are late.
    if (ready > rest_) played = 0;
  }
  jack_ringbuffer_read(ring_.get(), reinterpret_cast<char*>(buffer_.data()), played);
  rest_ = ready - played;
  ports_write(ports_, frames, buffer_.data(), played / frame_bytes_);
}
